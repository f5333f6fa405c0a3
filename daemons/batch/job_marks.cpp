// What shows that a job was queued by its owner, as rule 2 in batch_files.h says.
#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <filesystem>
#include <set>
#include <utility>

#include "daemons/batch/batch_files.h"
#include "dbaccess/remote/accounts.h"
#include "lib/terminal_text.h"
#include "lib/text.h"

// Makes and checks the marks of queued jobs: the name of a folder, a blank, and the random word
// kept in that folder. make_job_mark uses a folder that the caller has already or makes one, and
// is_job_mark_of reads the word again and compares. What counts is who owns the folder and that
// group and others have no rights to it, both read from the opened folder and not by its name.
// remove_false_marks clears away folders that bear the name of another user than their owner.
constexpr char word_file[] = "word";
// Twice the count of random bytes: make_word writes each of its 16 as two hex digits.
constexpr std::size_t word_length = 32;

constexpr std::string_view folder_mark = "KEY_";

static std::string user_of_folder(const std::string& folder) {
    // The last dot is the one that counts, as a user's name may have dots itself: "KEY_a.b.x1Y2z3"
    // gives "a.b". An empty result means that this is no such folder.
    const std::size_t end = folder.rfind('.');
    if (end == folder.npos || !folder.starts_with(folder_mark)) return {};
    return folder.substr(folder_mark.size(), end - folder_mark.size());
}

// What only its owner can have put there, and nobody else can enter.
static file_descriptor open_closed_folder(const std::string& folder, struct stat& status) {
    // O_PATH needs no right to read the folder, and with O_NOFOLLOW a symbolic link is not
    // accepted in its place.
    file_descriptor place(batch_directory() + folder, O_PATH | O_DIRECTORY | O_NOFOLLOW);
    if (place && (fstat(place.get(), &status) != 0 || (status.st_mode & (S_IRWXG | S_IRWXO)))) place.close();
    return place;
}

// The word in such a folder of this owner's; else nothing.
static std::string word_in(const std::string& folder, uid_t owner) {
    struct stat status {};
    const file_descriptor place = open_closed_folder(folder, status);
    if (!place || status.st_uid != owner) return {};
    // Opened from the folder just examined, since its name may lead elsewhere by now. O_NONBLOCK
    // keeps a pipe of that name from blocking the open.
    const file_descriptor file(
        openat(place.get(), word_file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    std::array<char, word_length> word;
    // A file with fewer than 32 bytes gives no word.
    const bool is_whole = file && read(file.get(), word.data(), word.size()) == std::ssize(word);
    return is_whole ? std::string(word.data(), word.size()) : std::string();
}

static bool make_word(const std::string& path) {
    std::array<unsigned char, word_length / 2> bytes;
    if (getrandom(bytes.data(), bytes.size(), 0) != std::ssize(bytes)) return false;
    std::string word;
    for (const unsigned char byte : bytes) word += text_format("%02x", byte);
    const file_descriptor file(path, O_WRONLY | O_CREAT | O_EXCL, 0600);
    // The word has to be on the disk before make_folder gives the folder its final name.
    return file && write_all(file.get(), word) && fsync(file.get()) == 0;
}

// It gets its name when it is whole. The end of that is chance, so that nobody else can have taken it.
static std::string make_folder(const std::string& user) {
    constexpr std::size_t chance = 6;
    std::string made = batch_directory() + "TmpXXXXXX";
    if (!mkdtemp(made.data())) return {};
    // The six characters that mkdtemp put in place of the X's become the end of the final name.
    const std::string folder = std::string(folder_mark) + user + '.' + made.substr(made.size() - chance);
    const std::string path = batch_directory() + folder, word = made + '/' + word_file;
    // A plain rename would replace an empty folder of that name; with this flag it fails instead.
    if (make_word(word) && renameat2(AT_FDCWD, made.c_str(), AT_FDCWD, path.c_str(), RENAME_NOREPLACE) == 0)
        return folder;
    // The clean-up may set errno anew, and the caller should get the first error.
    const int error = errno;
    unlink(word.c_str());
    rmdir(made.c_str());
    errno = error;
    return {};
}

std::string make_job_mark(const std::string& user) {
    std::error_code error;
    for (std::filesystem::directory_iterator entry(batch_directory(), error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string folder = entry->path().filename();
        // word_in also asks for the caller as owner, so a folder that somebody else made under
        // this user's name is passed over.
        const std::string word = user_of_folder(folder) == user ? word_in(folder, getuid()) : "";
        if (!word.empty()) return folder + ' ' + word;
    }
    const std::string folder = make_folder(user);
    return folder.empty() ? "" : folder + ' ' + word_in(folder, getuid());
}

bool is_job_mark_of(const std::string& mark, const std::string& user, uid_t number) {
    const std::size_t end = mark.find(' ');
    const std::string folder = mark.substr(0, end);
    // A slash would let the mark name a folder outside the batch directory.
    if (end == mark.npos || user_of_folder(folder) != user || folder.find('/') != folder.npos) return false;
    const std::string word = word_in(folder, number);
    // An empty word means that the folder is another's or can't be read. It must not equal a mark
    // with nothing behind its blank.
    return !word.empty() && mark.substr(end + 1) == word;
}

void remove_false_marks() {
    // Kept from call to call, so that a folder found right doesn't need its owner looked up again.
    static std::set<std::pair<uid_t, std::string>> right_ones;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(batch_directory(), error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string folder = entry->path().filename(), user = user_of_folder(folder);
        struct stat status {};
        const file_descriptor place = user.empty() ? file_descriptor() : open_closed_folder(folder, status);
        // Root's folders are passed over, and so are those that an earlier call took over but
        // couldn't remove.
        if (!place || status.st_uid == 0 || right_ones.contains({status.st_uid, folder})) continue;
        const std::optional<account> owner = find_account(status.st_uid);
        if (!owner) continue;  // whoever knows the users may be away
        if (owner->name == user) {
            right_ones.emplace(status.st_uid, folder);
        } else if (fchownat(place.get(), "", 0, 0, AT_EMPTY_PATH) == 0) {  // from now on it stays as it is
            log_error("'%s' was made by '%s': removed\n", terminal_text(folder).c_str(), owner->name.c_str());
            // rmdir removes only an empty folder, so one with other files in it stays, now owned
            // by root.
            unlinkat(place.get(), word_file, 0);
            rmdir(entry->path().c_str());
        }
    }
}
