// Each link is read through a descriptor of its own: what was looked at can't be exchanged for another one.
#include "lib/rightful_names.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdint>
#include <vector>

#include "lib/descriptor.h"

namespace {

struct link_in_folder {
    uid_t maker = 0;
    std::string target;
    bool is_the_systems = false;  // /proc/self/fd/1 has no name to be followed
};

bool is_link(int file) {
    struct stat status;
    return fstat(file, &status) == 0 && S_ISLNK(status.st_mode);
}

// Gives ELOOP for a link in any place of the path. Systems that can't look at the folders look at its end.
int open_without_links(const std::string& path, int flags, mode_t mode) {
    open_how how{};
    how.flags = static_cast<std::uint64_t>(flags | O_CLOEXEC);
    how.mode = flags & O_CREAT ? mode : 0;
    how.resolve = RESOLVE_NO_SYMLINKS;
    const auto file = static_cast<int>(syscall(SYS_openat2, AT_FDCWD, path.c_str(), &how, sizeof how));
    if (file >= 0 || (errno != ENOSYS && errno != EPERM)) return file;
    const int opened = open(path.c_str(), flags | O_NOFOLLOW | O_CLOEXEC, mode);
    if (opened < 0 || !(flags & O_PATH) || !is_link(opened)) return opened;
    close(opened);
    errno = ELOOP;
    return -1;
}

// False with `errno` 0 when it is no link.
bool read_link(const std::string& path, link_in_folder& found) {
    const file_descriptor link(path, O_PATH | O_NOFOLLOW);
    struct stat status;
    struct statfs system;
    if (!link || fstat(link.get(), &status) != 0 || fstatfs(link.get(), &system) != 0) return false;
    errno = 0;
    if (!S_ISLNK(status.st_mode)) return false;
    found = {status.st_uid, std::string(PATH_MAX, '\0'), system.f_type == PROC_SUPER_MAGIC};
    const ssize_t length = readlinkat(link.get(), "", found.target.data(), found.target.size());
    found.target.resize(static_cast<std::size_t>(std::max<ssize_t>(length, 0)));
    return length > 0;
}

// The length of the path up to its first link; 0 when there is none, with `errno` 0, or after an error.
std::size_t find_link(const std::string& path, link_in_folder& found) {
    std::size_t end = 0;
    do {
        end = std::min(path.find('/', end + 1), path.size());
        if (read_link(path.substr(0, end), found)) return end;
    } while (errno == 0 && end < path.size());
    return 0;
}

// Whoever lays a link to a folder must own that.
bool owns(uid_t user, const std::string& folder) {
    struct stat status;
    return stat(folder.c_str(), &status) == 0 && status.st_uid == user;
}

// A stranger may name these, as /dev/stdout does where root is one, but nothing else that this process has
// open.
bool is_standard_file(const std::string& path) {
    return path == "/proc/self/fd/0" || path == "/proc/self/fd/1" || path == "/proc/self/fd/2";
}

int refuse(int file) {
    if (file >= 0) close(file);
    errno = EACCES;
    return -1;
}

// Behind the links of these strangers.
int open_for_strangers(const std::string& path, int flags, const std::vector<uid_t>& strangers) {
    const int file = open_without_links(path, flags & ~(O_CREAT | O_TRUNC), 0);
    struct stat status;
    if (file < 0 || fstat(file, &status) != 0)
        return flags & O_CREAT && errno == ENOENT ? refuse(file) : file;
    const bool all_own_it =
        std::ranges::all_of(strangers, [&](uid_t stranger) { return stranger == status.st_uid; });
    if (!all_own_it || (flags & O_TRUNC && ftruncate(file, 0) != 0)) return refuse(file);
    return file;
}

}  // namespace

int open_rightly_named(std::string path, int flags, mode_t mode) {
    constexpr int most_links = 40;
    std::vector<uid_t> strangers;
    for (int links = 0; links < most_links; ++links) {
        const int file = strangers.empty() ? open_without_links(path, flags, mode)
                                           : open_for_strangers(path, flags, strangers);
        if (file >= 0 || errno != ELOOP) return file;
        link_in_folder link;
        const std::size_t end = find_link(path, link);
        if (end == 0) {
            if (errno != 0) return -1;
            continue;  // it is none any more
        }
        if (link.is_the_systems)
            return strangers.empty() || is_standard_file(path) ? open(path.c_str(), flags | O_CLOEXEC, mode)
                                                               : refuse(-1);
        const std::string name = path.substr(0, end);
        const bool is_folder = end < path.size();
        if (link.maker != 0 && link.maker != geteuid()) {
            if (is_folder && !owns(link.maker, name)) return refuse(-1);
            if (!is_folder) strangers.push_back(link.maker);
        }
        path = (link.target[0] == '/' ? "" : name.substr(0, name.rfind('/') + 1)) + link.target +
               path.substr(end);
    }
    errno = ELOOP;
    return -1;
}

bool is_rightly_named(int file, const std::string& name) {
    const file_descriptor named(open_rightly_named(name, O_PATH));
    struct stat opened, found;
    return named && fstat(file, &opened) == 0 && fstat(named.get(), &found) == 0 &&
           opened.st_dev == found.st_dev && opened.st_ino == found.st_ino;
}
