/*
 * Reads a compiled program whole and has view_table judge the bytes, so that a tool can ask for
 * the status before it looks inside.
 */
#include "dbutil/tools/table_file.h"

#include <fcntl.h>

#include <cerrno>

#include "lib/rightful_names.h"
#include "lib/text.h"

table_file::table_file(std::string program)
    : path(change_ext(program, ".op6")), file(open_rightly_named(path, O_RDONLY)) {
    // Without a file, bytes stays empty and status keeps its first value, short_header.
    if (!file) {
        open_error = errno;
        return;
    }
    const auto add = [&](std::string_view block) {
        bytes.insert(bytes.end(), block.begin(), block.end());
        return true;
    };
    if (!read_blocks(file.get(), add)) read_error = errno;
    table_view ignored;
    status = view_table(bytes, ignored);
}

bool table_file::has_known_version() const {
    const int version = get(bytes.data(), op_header::h_version);
    return version >= oldest_table_version && version <= newest_table_version;
}

// The view points into bytes and is good only while this table_file lives.
table_view table_file::view() const {
    return {.code = bytes.data(), .code_length = get(bytes.data(), op_header::h_length)};
}
