#include "lib/file_contents.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "lib/descriptor.h"
#include "lib/rightful_names.h"

std::optional<std::string> file_contents(const std::string& path) {
    constexpr std::int64_t longest = 1 << 28;
    const file_descriptor file(open_rightly_named(path, O_RDONLY));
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
