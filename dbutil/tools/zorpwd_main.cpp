// zorpwd USER: gives a registered user the password with which he logs in to the SQL server. The program has
// no rights of its own: it serves who runs that server.
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iostream>
#include <stdexcept>

#include "lib/site/password_file.h"
#include "lib/site/passwords.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"

[[noreturn]] static void refuse(const std::string& why) {
    throw std::runtime_error(why);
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

static void set_password(const std::string& user) {
    get_talven();
    user_entry entry;
    if (user.empty() || get_zor_user(user, entry) != 0) refuse("user '" + user + "' is not registered");
    const bool is_ready = move_old_passwords() != old_passwords::failed;
    if (!is_ready || !put_password(user, zor_pwd_encrypt(zor_encrypt_seed(), read_password())))
        refuse("can't write '" + password_file() + "': " + std::strerror(errno));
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
        std::fprintf(stderr, "zorpwd: %s\n", terminal_text(fault.what()).c_str());
        return 1;
    }
}
