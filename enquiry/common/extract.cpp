/*
 * Writes the heading of an extract and reads extracts back. `put_column` and `get_column` are
 * mirror images and must change together, along with the offsets in `xtr_descriptor`. In reading,
 * `open` takes the counts from the header, and `read_columns` relies on them to find the
 * descriptors, check them and set up the reader of the records behind them.
 */
#include "enquiry/common/extract.h"

#include <fcntl.h>

#include <array>
#include <string_view>
#include <utility>

#include "lib/bytes.h"
#include "lib/descriptor.h"
#include "lib/rightful_names.h"
#include "lib/text.h"
#include "lib/values/value_format.h"

// Numbers are cut to their low 16 bits. The title is given one byte less than its place, and an
// empty one is replaced by the name, so it comes back as the name when read.
static void put_column(const xtr_column& column, byte_span to) {
    namespace at = xtr_descriptor;
    const auto put_number = [&](int place, int value) {
        put_be16(&to[place], static_cast<std::uint16_t>(value));
    };
    put_text(to.subspan(at::name, at::name_size), column.name);
    put_number(at::occurs, column.occurs);
    put_number(at::desc, column.desc);
    put_number(at::length, column.length);
    to[at::type] = static_cast<std::uint8_t>(column.type);
    to[at::dtype] = static_cast<std::uint8_t>(column.dtype);
    put_text(to.subspan(at::title, at::title_size - 1), column.title.empty() ? column.name : column.title);
    put_text(to.subspan(at::drill, at::drill_size), column.drill);
    put_number(at::offset, column.offset);
}

static xtr_column get_column(const_bytes from) {
    namespace at = xtr_descriptor;
    return {.name = std::string(get_text(from.subspan(at::name, at::name_size))),
            .occurs = Get_S(&from[at::occurs]),
            .desc = get_be16(&from[at::desc]),
            .length = Get_S(&from[at::length]),
            .type = static_cast<column_type>(from[at::type]),
            .dtype = static_cast<column_type>(from[at::dtype]),
            .title = std::string(get_text(from.subspan(at::title, at::title_size - 1))),
            .drill = std::string(get_text(from.subspan(at::drill, at::drill_size))),
            .offset = Get_S(&from[at::offset])};
}

std::vector<std::uint8_t> xtr_heading(std::span<const xtr_column> columns, int record_length) {
    // The bytes start as zeros, which leaves the record count and the reserved bytes at 0. Two
    // columns make 12 + 2 * 160 = 332 bytes.
    std::vector<std::uint8_t> bytes(xtr_header::size + columns.size() * xtr_descriptor::size);
    put_be16(&bytes[xtr_header::magic], xtr_header::magic_value);
    put_be16(&bytes[xtr_header::column_count], static_cast<std::uint16_t>(columns.size()));
    put_be16(&bytes[xtr_header::record_length], static_cast<std::uint16_t>(record_length));
    byte_span rest = byte_span(bytes).subspan(xtr_header::size);
    for (const xtr_column& column : columns) {
        put_column(column, rest);
        rest = rest.subspan(xtr_descriptor::size);
    }
    return bytes;
}

xtr_fault xtr_reader::open(const std::string& path) {
    file = file_descriptor(open_rightly_named(path, O_RDONLY));
    if (!file) return xtr_fault::cant_open;
    std::array<std::uint8_t, xtr_header::size> header;
    if (read_at(file.get(), 0, header) != xtr_header::size) return xtr_fault::short_header;
    if (get_be16(&header[xtr_header::magic]) != xtr_header::magic_value) return xtr_fault::wrong_magic;
    count = Get_S(&header[xtr_header::column_count]);
    length = get_be16(&header[xtr_header::record_length]);
    return xtr_fault::none;
}

// Expects `occurs` to be at least 1, as a negative one could make the sum pass. In a record of 10
// bytes, three values of 2 bytes fit at offset 4, since 4 + 6 = 10, but not at 5. Tying the length
// to the descriptor ensures that a value decoded by its form stays within the bytes checked here.
static bool is_sound(const xtr_column& column, int record_length) {
    return column.length > 0 && column.length == bytesize(column.desc) && column.offset >= 0 &&
           column.offset + column.occurs * column.length <= record_length;
}

xtr_fault xtr_reader::read_columns() {
    std::int64_t position = xtr_header::size;
    for (int i = 0; i < count; ++i, position += xtr_descriptor::size) {
        std::array<std::uint8_t, xtr_descriptor::size> descriptor;
        if (read_at(file.get(), position, descriptor) != xtr_descriptor::size) return xtr_fault::short_column;
        xtr_column column = get_column(descriptor);
        // Left out before the check, but the loop still moves `position` on by a descriptor. After
        // the loop it therefore points to the first record.
        if (column.occurs < 1) continue;
        if (!is_sound(column, length)) return xtr_fault::bad_column;
        described.push_back(std::move(column));
    }
    // Records of no length can't be stepped through, so `records` then stays as it was
    // constructed.
    if (length > 0) records = block_reader(file.get(), static_cast<std::size_t>(length), position);
    return xtr_fault::none;
}
