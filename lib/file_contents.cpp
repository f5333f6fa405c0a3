/*
 * Reads whole files into strings. Three functions open a file in different ways, one of them
 * waiting for a shared lock and one checking the owner and mode, and all leave the reading and the
 * limit of size to `contents_of`.
 */
#include "lib/file_contents.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>

#include "lib/descriptor.h"
#include "lib/lock_wait.h"
#include "lib/rightful_names.h"

static std::optional<std::string> contents_of(const file_descriptor& file) {
    constexpr std::int64_t longest = 1 << 28;
    struct stat status {};
    std::string text;
    const auto fits = [](std::int64_t size) {
        if (size > longest) errno = EFBIG;
        return size <= longest;
    };
    // The size that `fstat` gave isn't enough: files in /proc tell 0, and others grow meanwhile.
    // So the sum is checked with each block, and the text passes the limit by one block at most.
    const auto take = [&](std::string_view block) { return fits(std::ssize(text += block)); };
    if (!file || fstat(file.get(), &status) != 0 || !fits(status.st_size) || !read_blocks(file.get(), take))
        return std::nullopt;
    return text;
}

std::optional<std::string> file_contents(const std::string& path) {
    return contents_of(file_descriptor(open_rightly_named(path, O_RDONLY)));
}

std::optional<std::string> settled_contents(const std::string& path, std::chrono::milliseconds patience) {
    const file_descriptor file(open_rightly_named(path, O_RDONLY));
    if (file) wait_for_lock([&] { return flock(file.get(), LOCK_SH | LOCK_NB); }, patience);
    return contents_of(file);
}

std::optional<std::string> secret_contents(const std::string& path, uid_t owner) {
    // O_NONBLOCK keeps a FIFO from holding up the opening until somebody writes to it. The checks
    // below ask the open file, not its name, which may lead elsewhere by then.
    const file_descriptor file(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    struct stat status {};
    if (file && fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == owner &&
        (status.st_mode & (S_IRWXG | S_IRWXO)) == 0)
        return contents_of(file);
    if (file) errno = EPERM;
    return std::nullopt;
}
