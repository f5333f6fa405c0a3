#include "lib/file_contents.h"

#include <fcntl.h>

#include "lib/descriptor.h"
#include "lib/rightful_names.h"

std::optional<std::string> file_contents(const std::string& path) {
    const file_descriptor file(open_rightly_named(path, O_RDONLY));
    std::string text;
    const auto take = [&](std::string_view block) {
        text += block;
        return true;
    };
    if (!file || !read_blocks(file.get(), take)) return std::nullopt;
    return text;
}
