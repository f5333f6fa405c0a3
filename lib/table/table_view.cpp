/*
 * Turns the bytes of a file into a table_view that borrows them, and reads texts through it, so
 * those bytes must stay in place while the view is used.
 */
#include "lib/table/table_view.h"

#include <algorithm>
#include <string>

bad_table_link::bad_table_link(std::uint32_t where)
    : std::runtime_error("operations table damaged at " + std::to_string(where)), link(where) {}

table_status view_table(const_bytes file, table_view& view) {
    if (file.size() < op_header::size) return table_status::short_header;
    const std::uint8_t* header = file.data();
    const std::uint32_t length = get(header, op_header::h_length);
    const std::uint32_t data_length = get(header, op_header::h_dlength);
    if (!std::equal(std::begin(table_magic), std::end(table_magic), header + op_header::h_magic.at) ||
        length <= op_header::size || length > numeric_is_chain * 2)
        return table_status::not_a_table;
    if (file.size() < length) return table_status::short_code;
    // The check before this one keeps the difference from wrapping. Adding the two lengths could
    // wrap in 32 bits: 160 + 0xFFFFFFFF gives 159.
    if (file.size() - length < data_length) return table_status::short_data;
    const int version = get(header, op_header::h_version);
    if (version < oldest_table_version || version > newest_table_version) return table_status::wrong_version;
    // Reached only after every check, so on a failure the caller's view keeps what it held.
    view = {header, length, header + length, data_length};
    return table_status::good;
}

std::string_view table_view::text(std::uint32_t link) const {
    if (link == 0) return {};
    const std::uint8_t* start = record(link, 1);
    // record() has shown that link < code_length, so there is at least one byte to search, and the
    // search stops where the code area ends.
    const void* end = std::memchr(start, 0, code_length - link);
    if (!end) throw bad_table_link(link);
    return {reinterpret_cast<const char*>(start),
            static_cast<std::size_t>(static_cast<const std::uint8_t*>(end) - start)};
}
