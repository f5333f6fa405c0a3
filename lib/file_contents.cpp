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
