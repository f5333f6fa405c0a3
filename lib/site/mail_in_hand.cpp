#include "lib/site/mail_in_hand.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <numeric>

#include "lib/file_contents.h"
#include "lib/site/mailbox_path.h"

constexpr std::string_view prefix = ".in-hand";

static std::string notes_directory() {
    const std::string inbox = private_inbox_path();
    return inbox.substr(0, inbox.rfind('/'));
}

// Others can make the folder of a user who has none yet.
static bool is_own(int file) {
    struct stat status {};
    return fstat(file, &status) == 0 && status.st_uid == geteuid();
}

bool mail_note::make() {
    if (file) return true;
    const std::string directory = notes_directory();
    mkdir(directory.c_str(), 0700);
    if (!is_own(file_descriptor(directory, O_RDONLY | O_DIRECTORY | O_NOFOLLOW).get())) {
        errno = EACCES;
        return false;
    }
    do {  // who finds the file before it is locked removes it
        name = (directory + '/').append(prefix) + "XXXXXX";
        file = file_descriptor(mkostemp(name.data(), O_CLOEXEC));
        if (!file || flock(file.get(), LOCK_EX) != 0) return false;
    } while (access(name.c_str(), F_OK) != 0);
    return true;
}

void mail_note::drop() {
    if (file) unlink(name.c_str());
    file.close();
}

bool mail_note::holds_message() const {
    struct stat status {};
    return file && fstat(file.get(), &status) == 0 && status.st_size > 0;
}

// A program that is still there keeps its note locked.
static bool is_left_behind(int note) {
    return flock(note, LOCK_SH | LOCK_NB) == 0;
}

std::vector<std::string> mail_in_hand() {
    std::vector<std::string> messages;
    const std::string directory = notes_directory();
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(directory, error)) {
        if (!entry.path().filename().string().starts_with(prefix)) continue;
        const file_descriptor note(entry.path(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
        if (!note || !is_own(note.get())) continue;
        if (is_left_behind(note.get()))
            unlink(entry.path().c_str());
        else if (std::string text = file_contents(entry.path()).value_or(""); !text.empty())
            messages.push_back(std::move(text));
    }
    return messages;
}

bool is_all_in_hand(const std::string& inbox, std::size_t size) {
    constexpr std::size_t longest_frame = 4096;  // of lines between messages
    const std::vector<std::string> messages = mail_in_hand();
    const std::size_t known =
        std::transform_reduce(messages.begin(), messages.end(), std::size_t{}, std::plus{},
                              [](const std::string& message) { return message.size(); });
    if (messages.empty() || size > known + longest_frame) return false;
    std::string rest = file_contents(inbox).value_or("");
    for (const std::string& message : messages)
        if (const std::size_t at = rest.find(message); at != rest.npos) rest.erase(at, message.size());
    return !rest.starts_with("From ") && rest.find("\nFrom ") == rest.npos;
}
