// zorpwd USER: gives a registered user the password with which he logs in to the SQL server. The program has
// no rights of its own: it serves whoever may replace lib/zoruser.
#include <fcntl.h>
#include <sys/stat.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <stdexcept>

#include "lib/new_file.h"
#include "lib/site/passwords.h"
#include "lib/site/paths.h"
#include "lib/standard_files.h"

[[noreturn]] static void refuse(const std::string& why) {
    throw std::runtime_error(why);
}

[[noreturn]] static void fail_to(const char* what, const std::string& path, int error) {
    refuse(std::string("can't ") + what + " '" + path + "': " + std::strerror(error));
}

// --- the new password

static std::string read_line() {
    std::string line;
    std::getline(std::cin, line);
    return line;
}

// The interrupt key is an ordinary character meanwhile, so the terminal is never left without its echo.
static std::string ask_unseen(const char* prompt, const termios& modes) {
    termios silent = modes;
    silent.c_lflag &= ~static_cast<tcflag_t>(ECHO | ISIG);
    tcsetattr(STDIN_FILENO, TCSANOW, &silent);
    std::fputs(prompt, stderr);
    std::string answer = read_line();
    tcsetattr(STDIN_FILENO, TCSANOW, &modes);
    std::fputs("\n", stderr);
    return answer;
}

static std::string read_password() {
    termios modes{};
    const bool on_terminal = tcgetattr(STDIN_FILENO, &modes) == 0;
    const std::string password = on_terminal ? ask_unseen("New password: ", modes) : read_line();
    if (password.empty() || password.size() > longest_password ||
        !std::ranges::all_of(password, [](char c) { return c >= ' ' && c <= '~'; }))
        refuse("a password has 1 to " + std::to_string(longest_password) + " printable ASCII characters");
    if (on_terminal && ask_unseen("Once more: ", modes) != password) refuse("the two passwords differ");
    return password;
}

// --- the file

static std::string read_users(const std::string& path, struct stat& status) {
    const file_descriptor file(path, O_RDONLY);
    std::string text;
    const auto take = [&](std::string_view block) {
        text += block;
        return true;
    };
    if (!file || fstat(file.get(), &status) != 0 || !read_blocks(file.get(), take))
        fail_to("read", path, errno);
    return text;
}

static std::string_view find_line(std::string_view users, const std::string& user) {
    while (!users.empty() && !user.empty()) {
        const std::string_view line = users.substr(0, users.find('\n'));
        if (line.substr(0, line.find(':')) == user) return line;
        users.remove_prefix(std::min(line.size() + 1, users.size()));
    }
    refuse("user '" + user + "' is not registered");
}

static std::string with_password(std::string line, const std::string& stored) {
    constexpr int fields_before = 10;
    std::size_t start = 0;
    for (int field = 0; field < fields_before; ++field) {
        if (line.find(':', start) == line.npos) line += ':';
        start = line.find(':', start) + 1;
    }
    return line.replace(start, line.find(':', start) - start, stored);
}

static void set_password(const std::string& user) {
    get_talven();
    const std::string path = std::filesystem::weakly_canonical(talvenlib + "zoruser");
    struct stat old {};
    find_line(read_users(path, old), user);
    const std::string stored = zor_pwd_encrypt(zor_encrypt_seed(), read_password());

    umask(077);
    new_file replacement(path);  // from here on nobody else changes a password
    if (!replacement) fail_to("write", path, errno);
    std::string users = read_users(path, old);
    const std::string_view line = find_line(users, user);
    users.replace(static_cast<std::size_t>(line.data() - users.data()), line.size(),
                  with_password(std::string(line), stored));
    const int file = replacement.descriptor();
    if (fchown(file, old.st_uid, old.st_gid) != 0 || fchmod(file, old.st_mode & ALLPERMS) != 0 ||
        !write_all(file, users) || !replacement.put_in_place())
        fail_to("write", path, errno);
}

int main(int count, char** arguments) {
    fill_standard_files();
    if (count != 2) {
        std::fputs("Usage: zorpwd USER\n", stderr);
        return 1;
    }
    try {
        set_password(arguments[1]);
        return 0;
    } catch (const std::runtime_error& fault) {
        std::fprintf(stderr, "zorpwd: %s\n", fault.what());
        return 1;
    }
}
