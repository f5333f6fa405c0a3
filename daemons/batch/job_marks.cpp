// What shows that a job was queued by its owner, as rule 2 in batch_files.h says.
#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>

#include "daemons/batch/batch_files.h"
#include "lib/text.h"

constexpr char word_file[] = "word";
constexpr std::size_t word_length = 32;

static std::string folder_prefix(const std::string& user) {
    return "KEY_" + user + '.';
}

// The word in a folder that only its owner can have put there, and only he can read; else nothing.
static std::string word_in(const std::string& folder, uid_t owner) {
    const file_descriptor place(batch_directory() + folder, O_PATH | O_DIRECTORY | O_NOFOLLOW);
    struct stat status {};
    if (!place || fstat(place.get(), &status) != 0 || status.st_uid != owner ||
        (status.st_mode & (S_IRWXG | S_IRWXO)))
        return {};
    const file_descriptor file(
        openat(place.get(), word_file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    std::array<char, word_length> word;
    const bool is_whole = file && read(file.get(), word.data(), word.size()) == std::ssize(word);
    return is_whole ? std::string(word.data(), word.size()) : std::string();
}

static bool make_word(const std::string& path) {
    std::array<unsigned char, word_length / 2> bytes;
    if (getrandom(bytes.data(), bytes.size(), 0) != std::ssize(bytes)) return false;
    std::string word;
    for (const unsigned char byte : bytes) word += text_format("%02x", byte);
    const file_descriptor file(path, O_WRONLY | O_CREAT | O_EXCL, 0600);
    return file && write_all(file.get(), word) && fsync(file.get()) == 0;
}

// It gets its name when it is whole. False, with EEXIST, when the name is taken.
static bool make_folder(const std::string& folder) {
    std::string made = batch_directory() + "TmpXXXXXX";
    if (!mkdtemp(made.data())) return false;
    const std::string path = batch_directory() + folder, word = made + '/' + word_file;
    if (make_word(word) && renameat2(AT_FDCWD, made.c_str(), AT_FDCWD, path.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    const int error = errno;
    unlink(word.c_str());
    rmdir(made.c_str());
    errno = error;
    return false;
}

std::string make_job_mark(const std::string& user) {
    constexpr int most_taken_by_others = 1000;
    for (int number = 0; number < most_taken_by_others; ++number) {
        const std::string folder = folder_prefix(user) + std::to_string(number);
        std::string word = word_in(folder, getuid());
        if (word.empty() && !make_folder(folder) && errno != EEXIST) return {};
        if (word.empty()) word = word_in(folder, getuid());
        if (!word.empty()) return folder + ' ' + word;
    }
    return {};
}

bool is_job_mark_of(const std::string& mark, const std::string& user, uid_t number) {
    const std::size_t end = mark.find(' ');
    const std::string folder = mark.substr(0, end);
    if (end == mark.npos || !folder.starts_with(folder_prefix(user)) || folder.find('/') != folder.npos)
        return false;
    const std::string word = word_in(folder, number);
    return !word.empty() && mark.substr(end + 1) == word;
}
