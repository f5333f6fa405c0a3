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

std::string working_name(const std::string& path) {
    return path + ".new~";
}

bool sync_file(const std::string& path) {
    const file_descriptor file(path, O_RDONLY);
    return file && fsync(file.get()) == 0;
}

// A directory that can't be read, or a file system that doesn't sync them, is no reason to give up.
bool sync_directory_of(const std::string& path) {
    return sync_file(path.substr(0, path.rfind('/') + 1) + ".") || errno == EACCES || errno == EINVAL;
}

new_file::new_file(const std::string& final_path) : path(final_path) {
    const std::string name = working_name(path);
    for (;;) {
        file_descriptor opened(name, O_RDWR | O_CREAT | O_NOFOLLOW);
        struct stat locked, named;
        if (!opened || flock(opened.get(), LOCK_EX) != 0 || fstat(opened.get(), &locked) != 0) return;
        // The writer who had the lock before may have put this very file in place.
        if (lstat(name.c_str(), &named) != 0 || named.st_ino != locked.st_ino) continue;
        if (ftruncate(opened.get(), 0) == 0) file = std::move(opened);
        return;
    }
}

new_file::~new_file() {
    if (file) unlink(working_name(path).c_str());
}

bool new_file::put_in_place() {
    if (fsync(file.get()) != 0 || std::rename(working_name(path).c_str(), path.c_str()) != 0) return false;
    file.close();
    return sync_directory_of(path);
}

static bool take_over_rights(int file, const std::string& path, mode_t new_mode) {
    struct stat old;
    if (stat(path.c_str(), &old) != 0)
        return fstat(file, &old) == 0 && fchmod(file, old.st_mode & new_mode) == 0;
    if (faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0) return false;
    // Only the super-user can give a file away; others may at least keep its group.
    [[maybe_unused]] const bool kept =
        fchown(file, old.st_uid, old.st_gid) == 0 || fchown(file, static_cast<uid_t>(-1), old.st_gid) == 0;
    return fchmod(file, old.st_mode & 0777) == 0;
}

// The part that needs new room on the disk is written first, and taken back when there is none.
static bool overwrite_file(const std::string& path, std::string_view content) {
    const file_descriptor opened(path, O_WRONLY);
    const int file = opened.get();
    const off_t old_size = opened ? lseek(file, 0, SEEK_END) : -1;
    if (old_size < 0) return false;
    const std::size_t common = std::min(content.size(), static_cast<std::size_t>(old_size));
    if (!write_all(file, content.substr(common)) || fsync(file) != 0) {
        const int reason = errno;
        if (ftruncate(file, old_size) == 0) errno = reason;
        return false;
    }
    return lseek(file, 0, SEEK_SET) == 0 && write_all(file, content.substr(0, common)) &&
           ftruncate(file, std::ssize(content)) == 0 && fsync(file) == 0;
}

bool replace_file(const std::string& path, std::string_view content, mode_t new_mode) {
    std::error_code missing;
    const std::string resolved = std::filesystem::canonical(path, missing);
    const std::string& target = missing ? path : resolved;
    int reason = 0;
    {
        new_file file(target);
        if (file && take_over_rights(file.descriptor(), target, new_mode) &&
            write_all(file.descriptor(), content) && file.put_in_place())
            return true;
        reason = errno;
    }
    errno = reason;
    return false;
}

bool replace_or_overwrite_file(const std::string& path, std::string_view content, mode_t new_mode) {
    if (replace_file(path, content, new_mode)) return true;
    const int reason = errno;
    if ((reason == EACCES || reason == EPERM) && access(path.c_str(), F_OK) == 0)
        return overwrite_file(path, content);
    errno = reason;
    return false;
}
