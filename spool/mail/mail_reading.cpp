// The user's mail for a program: zormail copies the next message into a temporary file, which is read here.
#include <unistd.h>

#include <array>
#include <cstdio>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "display/process/child_process.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "spool/mail/mail.h"

namespace {

struct close_file {
    void operator()(std::FILE* file) const { std::fclose(file); }
};

struct mail_read_ctx {
    std::string path;  // the same for every message
    std::unique_ptr<std::FILE, close_file> file;
    std::optional<std::string> next_line;
} reading;

bool open_message() {
    reading.file.reset(std::fopen(reading.path.c_str(), "re"));
    return reading.file != nullptr;
}

}  // namespace

int mail_logon(std::string_view user) {
    constexpr std::size_t longest_name = 29;
    user = strip_trail(user.substr(0, longest_name));
    if (!user.empty() && user != std::string_view(user_name).substr(0, longest_name)) return -1;
    return mail_logoff();
}

int mail_logoff() {
    reading.file.reset();
    reading.next_line.reset();
    if (!reading.path.empty()) unlink(reading.path.c_str());
    return 0;
}

int mail_read() {
    mail_logoff();
    if (talvendir.empty()) get_talven();
    if (reading.path.empty() && get_tmp_name(reading.path) != 0) return -1;
    const std::string program = talvenbin + "zormail";
    if (fexecw(program, {program, "-f", reading.path}) != 0) return -1;
    if (open_message()) return 0;
    for (const int count : {1, 0}) {
        close_one(count, false);
        if (open_message()) return 0;
    }
    return -1;
}

int mail_at_end() {
    if (reading.next_line) return 0;
    std::array<char, 300> line;
    if (reading.file && std::fgets(line.data(), line.size(), reading.file.get())) {
        reading.next_line = strip_trail(std::string_view(line.data()));
        return 0;
    }
    if (reading.file) mail_logoff();
    return 1;
}

std::string mail_read_line() {
    return mail_at_end() ? std::string() : *std::exchange(reading.next_line, std::nullopt);
}

std::optional<std::string> mail_read_subject() {
    return std::nullopt;
}
