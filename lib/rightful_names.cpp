// A path without links is opened in one call. Otherwise each name is opened from the folder before it: what
// was looked at can't be exchanged for another one.
#include "lib/rightful_names.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <string_view>
#include <vector>

#include "lib/file_rights.h"
#include "lib/file_writers.h"
#include "lib/held_file.h"
#include "lib/open_to_others.h"

static bool is_strangers(uid_t owner) {
    return owner != 0 && owner != geteuid();
}

static int refuse(int file) {
    if (file >= 0) close(file);
    errno = EACCES;
    return -1;
}

// --- pipes and devices

static bool came_as_standard_file(const struct stat& file) {
    struct stat own;
    return std::ranges::any_of(std::array{STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}, [&](int number) {
        return fstat(number, &own) == 0 && is_same_file(own, file);
    });
}

constexpr uid_t unmapped_owner = 65534;  // so the host's pipes and devices appear in a container

static bool leads_to_stranger(const struct stat& status) {
    return is_strangers(status.st_uid) && status.st_uid != unmapped_owner && !came_as_standard_file(status);
}

bool is_strangers_pipe(int file) {
    struct stat status;
    return fstat(file, &status) == 0 && S_ISFIFO(status.st_mode) && leads_to_stranger(status);
}

// A colleague's terminal shows him what is written there. The one where this program runs may have been his
// before `su`.
static bool is_strangers_device(int file, const struct stat& status) {
    return (S_ISCHR(status.st_mode) || S_ISBLK(status.st_mode)) && status.st_uid >= first_person &&
           leads_to_stranger(status) && tcgetsid(file) != getsid(0);
}

static int open_from(int folder, const std::string& path, int flags, mode_t mode, std::uint64_t resolve) {
    if (resolve == 0) return openat(folder, path.c_str(), flags, mode);
    const open_how how{.flags = static_cast<std::uint32_t>(flags),
                       .mode = flags & O_CREAT ? mode & 07777U : 0,
                       .resolve = resolve};
    return static_cast<int>(syscall(SYS_openat2, folder, path.c_str(), &how, sizeof how));
}

// Waits for the other end of a pipe, or for whoever has the file on lease. `found` is the file without an
// end, or with one that the process at the other end may have seen.
static int open_waiting(const file_descriptor& found, int flags) {
    if (!found) return -1;
    if (is_strangers_pipe(found.get())) return refuse(-1);
    return open(system_name(found.get()).c_str(), flags & ~(O_CREAT | O_EXCL | O_NOFOLLOW));
}

static int open_no_strangers(int folder, const std::string& path, int flags, mode_t mode,
                             std::uint64_t resolve) {
    if (flags & O_PATH) return open_from(folder, path, flags, mode, resolve);
    flags |= O_NOCTTY;  // or a terminal became the program's own
    const bool may_wait = !(flags & O_NONBLOCK), writes = (flags & O_ACCMODE) != O_RDONLY;
    const auto found = [&] {
        return file_descriptor(open_from(folder, path, O_PATH | O_NOFOLLOW | O_CLOEXEC, 0, resolve));
    };
    struct stat status;
    // A reader without patience would let a writer in, who may be gone when the patient one comes.
    if (may_wait && !writes && fstatat(folder, path.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
        S_ISFIFO(status.st_mode))
        return open_waiting(found(), flags);
    file_descriptor file(open_from(folder, path, flags | O_NONBLOCK, mode, resolve));
    if (!file && may_wait && (errno == ENXIO || errno == EAGAIN)) return open_waiting(found(), flags);
    if (!file || fstat(file.get(), &status) != 0 || S_ISREG(status.st_mode))
        return file.release();  // it may have been made or emptied
    if (may_wait && S_ISFIFO(status.st_mode)) return open_waiting(file, flags);
    if (writes && is_strangers_device(file.get(), status)) return refuse(file.release());
    if (may_wait) fcntl(file.get(), F_SETFL, fcntl(file.get(), F_GETFL) & ~O_NONBLOCK);
    return file.release();
}

// --- links

static bool is_the_systems(int file) {  // /proc/self/fd/1 has no name to be followed
    struct statfs system;
    return fstatfs(file, &system) == 0 && system.f_type == PROC_SUPER_MAGIC;
}

static bool is_link(int file) {
    struct stat status;
    return fstat(file, &status) == 0 && S_ISLNK(status.st_mode);
}

namespace {

class walk {
  public:
    walk(const std::string& path, mode_t wanted) : use(wanted) { go_on_to(path); }
    int open_end(int flags, mode_t mode);

  private:
    // A folder's name, or the demand that the link which led here counts.
    struct step {
        std::string name;
        uid_t link_maker = 0;
    };

    void go_on_to(std::string_view path);
    bool follow(const std::string& name, const file_descriptor& link, uid_t maker);
    bool link_counts(uid_t maker);
    bool is_for_guests(const struct stat& status) const;
    void note_shared_places(uid_t maker);
    bool own_links_count(int file) const;
    int open_last(const std::string& name, int flags, mode_t mode) const;
    bool is_standard_file(const std::string& name) const;
    int open_by_system(const std::string& name, int flags, mode_t mode) const;

    file_descriptor folder;
    std::vector<step> ahead;                     // the next one last
    bool is_strangers_way = false;               // a link of theirs has led here
    std::vector<uid_t> strangers;                // whose links lead to the file itself
    std::vector<uid_t> guests;                   // whose links lead into a folder of the super-user's
    std::vector<file_descriptor> shared_places;  // where others may write, with links of the user's own below
    mode_t use;                                  // of the file, as all others may: S_IROTH or S_IWOTH
};

}  // namespace

void walk::go_on_to(std::string_view path) {
    if (path.starts_with('/') || !folder)
        folder = file_descriptor(path.starts_with('/') ? "/" : ".", O_PATH | O_DIRECTORY);
    if (path.ends_with('/')) ahead.push_back({"."});
    while (!path.empty()) {
        const std::size_t slash = path.rfind('/'), start = slash == path.npos ? 0 : slash + 1;
        if (start < path.size()) ahead.push_back({std::string(path.substr(start))});
        path = path.substr(0, slash == path.npos ? 0 : slash);
    }
}

// Nobody but the super-user loses a secret that lies in a folder of his. Others have theirs below, as in
// /home.
bool walk::link_counts(uid_t maker) {
    struct stat status;
    if (is_the_systems(folder.get())) return strangers.push_back(maker), true;
    if (fstat(folder.get(), &status) != 0) return false;
    if (status.st_uid == maker) return true;
    guests.push_back(maker);
    return status.st_uid == 0 && geteuid() != 0 && use == S_IROTH;
}

bool walk::is_for_guests(const struct stat& status) const {
    return status.st_uid == 0 ||
           std::ranges::all_of(guests, [&](uid_t guest) { return guest == status.st_uid; });
}

// Where others may write, a link can have been theirs until `chown` or a restored backup gave it to the user.
// So can the folder in which it lies, where they may write above that. And they can have moved the link to a
// folder such as /tmp, but no folder that they may not write.
void walk::note_shared_places(uid_t maker) {
    if (maker == 0 || maker != geteuid()) return;
    const auto note = [&](int place, mode_t safe_mode) {
        struct stat status;
        if (fstat(place, &status) == 0 && (status.st_mode & (S_IWGRP | S_IWOTH)) &&
            !(status.st_mode & safe_mode))
            shared_places.emplace_back(fcntl(place, F_DUPFD_CLOEXEC, 0));
        return true;
    };
    note(folder.get(), 0);
    pass_folders(folder.get(), [&](int place) { return note(place, S_ISVTX); });
}

// So it leads him only to what they can get at, too. `file` is none where one is to be made.
bool walk::own_links_count(int file) const {
    return std::ranges::all_of(shared_places, [&](const file_descriptor& place) {
        return is_open_to_writers_of(place.get(), folder.get(), file, use);
    });
}

// A stranger may name these, as /dev/stdout does where root is one, but nothing else that this process has
// open.
bool walk::is_standard_file(const std::string& name) const {
    struct stat here, own;
    return (name == "0" || name == "1" || name == "2") && fstat(folder.get(), &here) == 0 &&
           stat("/proc/self/fd", &own) == 0 && here.st_ino == own.st_ino;
}

bool walk::follow(const std::string& name, const file_descriptor& link, uid_t maker) {
    const bool is_last = ahead.empty();
    if (is_the_systems(link.get())) {
        // In the folders of a process, its user can have mounted anything.
        const std::uint64_t resolve = is_strangers_way ? RESOLVE_NO_MAGICLINKS : 0;
        constexpr int how = O_PATH | O_DIRECTORY | O_CLOEXEC;
        folder = file_descriptor(open_from(folder.get(), name, how, 0, resolve));
        if (!folder && resolve != 0) errno = EACCES;
        return static_cast<bool>(folder);
    }
    std::string target(PATH_MAX, '\0');
    const ssize_t length = readlinkat(link.get(), "", target.data(), target.size());
    if (length <= 0) return false;
    target.resize(static_cast<std::size_t>(length));
    note_shared_places(maker);
    if (is_strangers(maker)) {
        is_strangers_way = true;
        if (is_last)
            strangers.push_back(maker);
        else
            ahead.push_back({"", maker});
    }
    go_on_to(target);
    return true;
}

int walk::open_last(const std::string& name, int flags, mode_t mode) const {
    const auto open_it = [&](int how) { return open_no_strangers(folder.get(), name, how, mode, 0); };
    if (strangers.empty() && guests.empty() && shared_places.empty()) return open_it(flags);
    if (flags & O_EXCL) return strangers.empty() && own_links_count(-1) ? open_it(flags) : refuse(-1);
    const int file = open_it(flags & ~(O_CREAT | O_TRUNC));
    struct stat status;
    if (file < 0 || fstat(file, &status) != 0) {
        if (!(flags & O_CREAT) || errno != ENOENT) return file;
        if (!strangers.empty() || !own_links_count(-1)) return refuse(file);
        errno = 0;
        return open_it(flags);
    }
    if (S_ISLNK(status.st_mode)) return file;
    const bool all_own_it =
        std::ranges::all_of(strangers, [&](uid_t stranger) { return stranger == status.st_uid; });
    if (!all_own_it || !is_for_guests(status) || !own_links_count(file) ||
        (flags & O_TRUNC && ftruncate(file, 0) != 0))
        return refuse(file);
    errno = 0;
    return file;
}

// A file that is held as a place, or a standard one. The place can be a colleague's pipe.
int walk::open_by_system(const std::string& name, int flags, mode_t mode) const {
    const file_descriptor place(openat(folder.get(), name.c_str(), O_PATH | O_CLOEXEC));
    if (!(flags & (O_PATH | O_NONBLOCK)) && is_strangers_pipe(place.get())) return refuse(-1);
    return openat(folder.get(), name.c_str(), flags | O_CLOEXEC, mode);
}

int walk::open_end(int flags, mode_t mode) {
    constexpr int most_links = 40;
    for (int links = 0; links < most_links && folder && !ahead.empty();) {
        const step next = std::move(ahead.back());
        ahead.pop_back();
        if (next.name.empty()) {
            if (!link_counts(next.link_maker)) return refuse(-1);
            continue;
        }
        if (ahead.empty()) {
            file_descriptor file(open_last(next.name, flags | O_NOFOLLOW | O_CLOEXEC, mode));
            const bool is_at_link = file ? flags & O_PATH && is_link(file.get()) : errno == ELOOP;
            if (!is_at_link || flags & O_NOFOLLOW) return file.release();
        }
        file_descriptor found(openat(folder.get(), next.name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct stat status;
        if (!found || fstat(found.get(), &status) != 0) return -1;
        if (S_ISLNK(status.st_mode)) {
            ++links;
            errno = 0;
            if (ahead.empty() && is_the_systems(found.get()))
                return strangers.empty() || is_standard_file(next.name)
                           ? open_by_system(next.name, flags, mode)
                           : refuse(-1);
            if (!follow(next.name, found, status.st_uid)) return -1;
        } else if (ahead.empty()) {  // it was a link a moment ago
            ++links;
            ahead.push_back(next);
        } else {  // named as a folder, one that is mounted only when used gets mounted
            constexpr int how = O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
            folder = file_descriptor(openat(folder.get(), next.name.c_str(), how));
            if (!is_for_guests(status)) return refuse(-1);
        }
    }
    if (folder) errno = ahead.empty() ? ENOENT : ELOOP;
    return -1;
}

static int open_for(mode_t use, const std::string& path, int flags, mode_t mode = 0) {
    mode &= widest_of_new_files;
    // A folder's default access list makes the system ignore the mask, and a colleague can have made the
    // folder.
    if (flags & O_CREAT && !(mode_of_new_file() & S_IRGRP)) mode &= 0600;
    const int file =
        open_no_strangers(AT_FDCWD, path, flags | O_NOFOLLOW | O_CLOEXEC, mode, RESOLVE_NO_SYMLINKS);
    const bool may_be_link =
        file < 0 ? errno == ELOOP || errno == ENOSYS || errno == EPERM : (flags & O_PATH) && is_link(file);
    if (!may_be_link) return file;
    if (file >= 0) close(file);
    errno = 0;
    return walk(path, use).open_end(flags, mode);
}

int open_rightly_named(const std::string& path, int flags, mode_t mode) {
    const mode_t use = (flags & O_ACCMODE) == O_RDONLY ? S_IROTH : S_IWOTH;
    return open_for(use, path, flags & O_PATH ? flags & ~O_ACCMODE : flags, mode);
}

file_descriptor open_regular(const std::string& path, int flags, mode_t mode) {
    file_descriptor file(path, flags | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY, mode);
    struct stat status {};
    if (!file || (fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode))) return file;
    file.close();
    errno = EINVAL;
    return file;
}

// Whoever may only read there may not use it for what is made, removed or renamed.
static int open_folder_to_change(const std::string& path) {
    return open_for(S_IWOTH, path + '.', O_PATH | O_DIRECTORY);
}

rightful_place::rightful_place(const std::string& path) {
    const std::size_t end = path.find_last_not_of('/');  // `mkdir` takes slashes behind the name
    const std::size_t start = end == path.npos ? 0 : path.rfind('/', end) + 1;
    name = path.substr(start);
    folder = file_descriptor(open_folder_to_change(path.substr(0, start)));
}

int unlink_rightly_named(const std::string& path) {
    const rightful_place place(path);
    return place.folder ? unlinkat(place.folder.get(), place.name.c_str(), 0) : -1;
}

template <typename Rename>
static int rename_between(const std::string& from, const std::string& to, Rename rename_it) {
    const rightful_place old_place(from);
    if (!old_place.folder) return -1;
    const rightful_place new_place(to);
    if (!new_place.folder) return -1;
    return rename_it(old_place.folder.get(), old_place.name.c_str(), new_place.folder.get(),
                     new_place.name.c_str());
}

int rename_rightly_named(const std::string& from, const std::string& to) {
    return rename_between(from, to, renameat);
}

int rename_to_free_name(const std::string& from, const std::string& to) {
    return rename_between(from, to, [](int folder, const char* name, int new_folder, const char* new_name) {
        const int result = renameat2(folder, name, new_folder, new_name, RENAME_NOREPLACE);
        struct stat status;
        if (result == 0 || errno != EINVAL) return result;  // a file system that doesn't know the flag
        if (fstatat(new_folder, new_name, &status, AT_SYMLINK_NOFOLLOW) == 0) return errno = EEXIST, -1;
        return renameat(folder, name, new_folder, new_name);
    });
}

int chdir_by_outside_name(const std::string& path) {
    constexpr int how = O_PATH | O_DIRECTORY | O_CLOEXEC;
    const file_descriptor folder(open_from(AT_FDCWD, path, how, 0, RESOLVE_NO_MAGICLINKS));
    if (!folder && errno == ENOSYS) return chdir(path.c_str());
    return folder ? fchdir(folder.get()) : -1;
}

int chdir_rightly_named(const std::string& path) {
    if (path.empty()) return errno = ENOENT, -1;
    const file_descriptor folder(open_folder_to_change(path + '/'));
    return folder ? fchdir(folder.get()) : -1;
}

bool is_rightly_named(int file, const std::string& name) {
    const bool is_read = (fcntl(file, F_GETFL) & (O_ACCMODE | O_PATH)) == O_RDONLY;
    const file_descriptor named(open_for(is_read ? S_IROTH : S_IWOTH, name, O_PATH));
    struct stat opened, found;
    return named && fstat(file, &opened) == 0 && fstat(named.get(), &found) == 0 &&
           is_same_file(opened, found);
}
