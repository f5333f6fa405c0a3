// The user's mail for a program: zormail copies the next message into a temporary file, which is read here.
// The message itself stays in the Inbox until the program is done with it.
#include <unistd.h>

#include <array>
#include <cstdio>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "display/process/child_process.h"
#include "lib/letters.h"
#include "lib/site/mail_in_hand.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "spool/mail/mail.h"

namespace {

struct file_closer {
    void operator()(std::FILE* file) const { std::fclose(file); }
};

}  // namespace

static struct mail_read_ctx {
    std::string path;  // the same for every message
    std::unique_ptr<std::FILE, file_closer> file;
    std::optional<std::string> next_line;
} reading;

static mail_note in_hand;

static bool open_message() {
    reading.file.reset(std::fopen(reading.path.c_str(), "re"));
    return reading.file != nullptr;
}

static void close_message() {
    reading.file.reset();
    reading.next_line.reset();
    if (!reading.path.empty()) unlink(reading.path.c_str());
}

// Tells zormail that the program is done with the last message, and fetches the next one if there is a path.
static bool run_zormail(const std::string& path) {
    if (talvendir.empty()) get_talven();
    const std::string program = talvenbin + "zormail";
    std::vector<std::string> arguments{program, "-k", in_hand.path()};
    if (!path.empty()) arguments.push_back(path);
    return fexecw(program, arguments) == 0;
}

int mail_logon(std::string_view user) {
    constexpr std::size_t longest_name = 29;
    user = strip_trail(user.substr(0, longest_name));
    if (!user.empty() && user != std::string_view(user_name).substr(0, longest_name)) return -1;
    return mail_logoff();
}

int mail_logoff() {
    close_message();
    if (in_hand.holds_message() && !run_zormail("")) return -1;  // still in hand, to be tried again
    in_hand.drop();
    return 0;
}

void mail_give_back() {
    close_message();
    in_hand.drop();
}

int mail_read() {
    close_message();
    if (reading.path.empty() && get_tmp_name(reading.path) != 0) return -1;
    if (!in_hand.make() || !run_zormail(reading.path)) return -1;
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
        const std::string_view text = line.data(), whole = whole_characters(text, text.size());
        const bool is_cut = !whole.empty() && whole.size() < text.size();  // a long line, within a letter
        if (is_cut) std::fseek(reading.file.get(), std::ssize(whole) - std::ssize(text), SEEK_CUR);
        reading.next_line = strip_trail(is_cut ? whole : text);
        return 0;
    }
    if (reading.file) close_message();
    return 1;
}

std::string mail_read_line() {
    return mail_at_end() ? std::string() : *std::exchange(reading.next_line, std::nullopt);
}

std::optional<std::string> mail_read_subject() {
    return std::nullopt;
}
