#include "dbutil/new_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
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
