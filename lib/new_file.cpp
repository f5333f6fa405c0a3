#include "lib/new_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <utility>

#include "lib/access_grants.h"
#include "lib/file_rights.h"
#include "lib/file_writers.h"
#include "lib/held_file.h"
#include "lib/lock_wait.h"
#include "lib/open_to_others.h"
#include "lib/rightful_names.h"
#include "lib/site/processes.h"
#include "lib/text.h"

std::string working_name(const std::string& path) {
    return path + ".new~";
}

bool sync_file(const std::string& path) {
    const file_descriptor file(path, O_RDONLY | O_NONBLOCK);  // a colleague's pipe may have the name by now
    return file && fsync(file.get()) == 0;
}

// A directory that can't be read, or a file system that doesn't sync them, is no reason to give up.
bool sync_directory_of(const std::string& path) {
    return sync_file(directory_of(path) + '.') || errno == EACCES || errno == EINVAL;
}

// Another user's may be closed to this one for the moment until it has its rights.
static file_descriptor open_unfinished(const std::string& name) {
    file_descriptor file;
    const auto open_it = [&] {
        file = file_descriptor(open_rightly_named(name, O_RDWR | O_NOFOLLOW));
        if (!file && errno == EACCES) errno = EAGAIN;
        return file ? 0 : -1;
    };
    if (!wait_for_lock(open_it, std::chrono::milliseconds(100)) && is_lock_of_another(errno)) errno = EACCES;
    return file;
}

std::string behind_links(const std::string& path) {
    std::error_code missing;
    const std::string resolved = std::filesystem::canonical(path, missing);
    struct stat status;
    if (missing) {
        const file_descriptor directory(open_rightly_named(directory_of(path) + '.', O_PATH));
        return directory || errno != EACCES ? path : std::string();
    }
    if (stat(resolved.c_str(), &status) != 0 || S_ISDIR(status.st_mode)) return path;
    const file_descriptor found(resolved, O_PATH | O_NOFOLLOW);
    if (S_ISREG(status.st_mode) && is_rightly_named(found.get(), path)) return resolved;
    struct stat now;  // another program may just have put a new one there
    if (stat(resolved.c_str(), &now) != 0 || now.st_ino != status.st_ino) return behind_links(path);
    errno = S_ISREG(status.st_mode) ? EACCES : EINVAL;
    return {};
}

// Always a file of its own: whoever has an earlier one open would see what is written now, or write to it.
new_file::new_file(const std::string& final_path) : path(behind_links(final_path)) {
    if (path.empty()) return;
    const std::string name = working_name(path);
    constexpr std::chrono::minutes long_output{1};
    for (;;) {
        struct stat locked, named;
        const mode_t mode = stat(path.c_str(), &named) == 0 ? 0600 : 0666;
        file_descriptor opened(open_rightly_named(name, O_RDWR | O_CREAT | O_EXCL, mode));
        const bool is_own = static_cast<bool>(opened);
        if (!is_own) {
            if (errno != EEXIST) return;
            opened = open_unfinished(name);
            if (!opened && errno == ENOENT) continue;
        }
        const auto take = [&] { return flock(opened.get(), LOCK_EX | LOCK_NB); };
        if (!opened || !wait_for_lock(take, long_output) || fstat(opened.get(), &locked) != 0) return;
        // The writer who had the lock before may have put this very file in place.
        if (lstat(name.c_str(), &named) != 0 || named.st_ino != locked.st_ino) continue;
        if (is_own) file = std::move(opened);
        if (is_own || unlink_rightly_named(name) != 0) return;
    }
}

std::string note_on_obstacle(const std::string& path) {
    const std::string name = working_name(behind_links(path));
    struct stat found;
    const bool is_others = lstat(name.c_str(), &found) == 0 && found.st_uid != geteuid();
    return is_others ? ": '" + name + "' is in the way" + name_of_owner(name) : "";
}

new_file::~new_file() {
    if (file) unlink_rightly_named(working_name(path));
}

bool new_file::put_in_place(int (*rename_it)(const std::string& from, const std::string& to)) {
    if (fsync(file.get()) != 0 || rename_it(working_name(path), path) != 0) return false;
    file.close();
    return sync_directory_of(path);
}

bool new_file::put_in_place() {
    return put_in_place(rename_rightly_named);
}

bool new_file::put_in_free_place() {
    return put_in_place(rename_to_free_name);
}

namespace {

enum class content { of_the_file, output };

}  // namespace

static bool take_over_rights(int file, const std::string& path, mode_t new_mode, content kind) {
    file_rights old;
    if (!read_rights(path, old)) return fstat(file, &old) == 0 && fchmod(file, old.st_mode & new_mode) == 0;
    if (faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0) return false;
    return kind == content::output ? give_rights_of_replaced(old, file) : give_rights_of(old, file);
}

// New room on the disk is taken first, and given back when there is not enough.
static bool overwrite_locked(int file, std::string_view content) {
    const off_t old_size = lseek(file, 0, SEEK_END);
    if (old_size < 0) return false;
    std::string padded(content);
    padded.resize(std::max(content.size(), static_cast<std::size_t>(old_size)), '\n');
    if (!write_all(file, std::string(padded.size() - static_cast<std::size_t>(old_size), '\n')) ||
        fsync(file) != 0) {
        const int reason = errno;
        if (ftruncate(file, old_size) == 0) errno = reason;
        return false;
    }
    return lseek(file, 0, SEEK_SET) == 0 && write_all(file, padded) &&
           ftruncate(file, std::ssize(content)) == 0 && fsync(file) == 0;
}

bool overwrite_file(int file, std::string_view content) {
    wait_for_lock([&] { return flock(file, LOCK_EX | LOCK_NB); }, std::chrono::seconds(1));
    const bool written = overwrite_locked(file, content);
    const int reason = errno;
    flock(file, LOCK_UN);
    errno = reason;
    return written;
}

// `old` leads to the file whose rights the new one gets, and then `made` to the new one.
static bool replace(const std::string& path, const std::string& old, std::string_view text, mode_t new_mode,
                    content kind, file_descriptor* made = nullptr) {
    int reason = 0;
    {
        new_file file(path);
        file_descriptor place;
        if (made && file) place = file_descriptor(system_name(file.descriptor()), O_PATH);
        if (file && (!made || place) && take_over_rights(file.descriptor(), old, new_mode, kind) &&
            write_all(file.descriptor(), text) && file.put_in_place()) {
            if (made) *made = std::move(place);
            return true;
        }
        reason = errno;
    }
    errno = reason;
    return false;
}

bool replace_file(const std::string& path, std::string_view text, mode_t new_mode) {
    return replace(path, path, text, new_mode, content::of_the_file);
}

// What is written over keeps its rights, and another user may have put it there to read what comes out,
// whatever its mode says just now. He could give it to a group only where he is in it.
static bool is_more_open(const file_rights& old, const std::string& path) {
    const mode_t given = mode_of_new_file();
    const bool all_read = given & S_IROTH;
    const bool group_reads = given & (group_of_new_file(path) == old.st_gid ? S_IRGRP : S_IROTH);
    const bool is_read = old.st_uid != geteuid() || (old.st_mode & 060);
    return (!all_read && ((old.st_mode & 06) || !old.list.empty())) || (!group_reads && is_read);
}

static bool replace_or_overwrite(const std::string& path, const std::string& old, std::string_view text,
                                 mode_t new_mode, content kind, file_descriptor* made = nullptr) {
    if (replace(path, old, text, new_mode, kind, made)) return true;
    const int reason = errno;
    if (reason == EACCES || reason == EPERM) {
        // By its name, as a link that leads a reader here may not count for a writer.
        const file_descriptor file(open_rightly_named(path, O_WRONLY));
        struct stat there, meant;
        const bool is_old = file && fstat(file.get(), &there) == 0 && stat(old.c_str(), &meant) == 0 &&
                            is_same_file(there, meant);
        if (is_old && (kind != content::output || may_hold_output(file.get(), path)))
            return overwrite_file(file.get(), text);
    }
    errno = reason;
    return false;
}

bool replace_or_overwrite_file(const std::string& path, std::string_view text, mode_t new_mode) {
    return replace_or_overwrite(path, path, text, new_mode, content::of_the_file);
}

bool replace_held_file(held_file& held, std::string_view text) {
    return replace_or_overwrite(held.name, held.path(), text, 0666, content::of_the_file, &held.file);
}

// Nothing can be put in the place of a device or a pipe. Neither of the file behind /dev/stdout, which its
// caller goes on writing. Gives nothing for other files.
static std::optional<file_descriptor> open_stream(const std::string& path) {
    struct stat file, output;
    if (stat(path.c_str(), &file) != 0) return std::nullopt;
    if (fstat(STDOUT_FILENO, &output) == 0 && is_same_file(output, file))
        return file_descriptor(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0));
    if (S_ISREG(file.st_mode)) return std::nullopt;
    file_descriptor stream(open_rightly_named(path, O_WRONLY | O_NOCTTY));
    const bool is_exchanged = stream && fstat(stream.get(), &file) == 0 && S_ISREG(file.st_mode);
    return is_exchanged ? std::nullopt : std::optional(std::move(stream));
}

bool write_named_output(const std::string& path, std::string_view text, mode_t widest) {
    const narrower_mask mask(widest);  // also of what takes the place of a colleague's
    std::optional<file_descriptor> stream = open_stream(path);
    if (!stream) return replace_or_overwrite(path, path, text, widest, content::output);
    return *stream && write_all(stream->get(), text) && stream->close();
}

// The access list and another group can name people who can't read what is written there.
static mode_t widest_of_replaced_program(const file_rights& replaced, int file) {
    struct stat own;
    if (!(mode_of_new_file() & S_IRGRP) || fstat(file, &own) != 0) return 0700;
    const bool all_read = widest_of_new_files & S_IROTH;
    const bool group_reads = all_read || (own.st_gid == replaced.st_gid && replaced.list.empty());
    return 0700u | (group_reads ? 050u : 0u) | (all_read ? 05u : 0u);
}

// The super-user leaves a colleague only what lies in that one's own folder, and whose source he may read.
// There his mask says nothing: it is for its owner to say who uses the program. Where others may write, one
// of the user's own can be any open file of his that they have moved there: like a new one, it lets in nobody
// who can't read the source.
bool give_rights_of_program(file_rights replaced, const std::string& path, const std::string& source,
                            int file) {
    if (replaced.st_uid != geteuid() || !is_in_users_place(path)) {
        struct stat folder;
        const bool is_his = stat((directory_of(path) + '.').c_str(), &folder) == 0 &&
                            folder.st_uid == replaced.st_uid &&
                            (geteuid() != 0 || may_read(replaced.st_uid, source));
        const bool stays_his = is_his && geteuid() == 0;
        replaced.st_mode &= stays_his ? 0755 : widest_of_replaced_program(replaced, file);
        if (!is_his) replaced.st_uid = geteuid();
    }
    return give_rights_of(replaced, file);
}

// An open file is judged, as a colleague can exchange what has the name. The super-user and the
// installation's owner may offer one to all. One of the user's own may have been moved there. He has chosen
// it where nobody else can do that, but not for records or texts that are closed to others. A list is its
// folder's, and the mode says whether it counts.
bool may_hold_output(int file, const std::string& path) {
    file_rights old;
    if (!read_rights(file, old) || !S_ISREG(old.st_mode)) return true;
    if (old.st_uid != geteuid()) return !is_colleague(old.st_uid) || !is_more_open(old, path);
    old.list.clear();
    return !is_more_open(old, path) || ((widest_of_new_files & 0666) == 0666 && is_in_users_place(path));
}

file_descriptor open_to_append(const std::string& path) {
    constexpr int flags = O_WRONLY | O_APPEND | O_CREAT | O_NOCTTY;
    file_descriptor file(open_rightly_named(path, flags));
    if (!file || may_hold_output(file.get(), path)) return file;
    do {
        if (unlink_rightly_named(path) != 0 && errno != ENOENT) return {};
        file = file_descriptor(open_rightly_named(path, flags | O_EXCL));
    } while (!file && errno == EEXIST);
    return file;
}

// In a sticky directory only its owner can put something in a file's place.
static bool is_kept_for_its_owner(const std::string& path) {
    struct stat file, directory;
    return geteuid() != 0 && stat(path.c_str(), &file) == 0 && file.st_uid != geteuid() &&
           stat((directory_of(path) + '.').c_str(), &directory) == 0 && (directory.st_mode & S_ISVTX);
}

bool named_output::open(const std::string& path) {
    beside.reset();
    if (std::optional<file_descriptor> stream = open_stream(path)) {
        direct = std::move(*stream);
        return static_cast<bool>(direct);
    }
    const std::string target = behind_links(path);
    if (target.empty()) return false;
    int reason = EPERM;
    if (!is_kept_for_its_owner(target)) {
        if (beside.emplace(target) && take_over_rights(beside->descriptor(), target, 0666, content::output))
            return true;
        reason = errno;
        beside.reset();
    }
    errno = reason;
    if (reason != EACCES && reason != EPERM) return false;
    direct = file_descriptor(open_rightly_named(path, O_WRONLY | O_CREAT));
    if (!direct) return false;
    if (may_hold_output(direct.get(), path)) return ftruncate(direct.get(), 0) == 0;
    direct.close();
    errno = reason;
    return false;
}

bool named_output::finish() {
    return beside ? beside->put_in_place() : direct.close();
}
