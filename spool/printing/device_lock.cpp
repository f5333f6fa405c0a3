#include "spool/printing/device_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

constexpr std::string_view job_mark = "TALVEN print job\n";

static bool is_marked(const file_descriptor& lock) {
    return read_blocks(lock.get(), 0, std::ssize(job_mark),
                       [](std::string_view start) { return start == job_mark; });
}

// Its job may have ended in order since it was opened.
static bool still_stands(const file_descriptor& lock) {
    struct stat status {};
    return fstat(lock.get(), &status) == 0 && status.st_nlink > 0;
}

file_descriptor take_device_lock(const std::string& path) {
    if (file_descriptor made(path, O_WRONLY | O_CREAT | O_EXCL); made || errno != EEXIST) {
        // Unmarked it locks all the same. Whoever finds it must be able to read the mark.
        if (made) fchmod(made.get(), 0644);
        if (made && flock(made.get(), LOCK_EX | LOCK_NB) == 0) write_all(made.get(), job_mark);
        return made;
    }
    file_descriptor found(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    if (found && is_marked(found) && flock(found.get(), LOCK_EX | LOCK_NB) == 0 && still_stands(found))
        return found;
    found.close();
    errno = EEXIST;
    return {};
}

void release_device_lock(file_descriptor& lock, const std::string& path) {
    if (lock) unlink(path.c_str());
    lock.close();
}
