/*
 * Measures text in columns and cuts it between characters, so that a letter keeps its marks.
 * Tables of code ranges tell whether a letter takes 0, 1 or 2 columns; measured() adds these up
 * for the functions that count, cut and fill. Where _multi_byte_data isn't 'M', each byte is a
 * character of one column.
 */
#include "lib/character_columns.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "lib/site/settings.h"

namespace {

struct code_range {
    unsigned first, last;
};

}  // namespace

// The same list is included twice; each time one macro yields ranges and the other nothing.
#define COMBINES(first, last) {first, last},
#define WIDE(first, last)
constexpr code_range combining[] = {
#include "lib/letter_widths.inc"
};
#undef COMBINES
#undef WIDE
#define COMBINES(first, last)
#define WIDE(first, last) {first, last},
constexpr code_range wide[] = {
#include "lib/letter_widths.inc"
};

template <std::size_t count>
static bool is_in(const code_range (&ranges)[count], unsigned code) {
    // The first range that ends at or after the code is the only one that can hold it, provided
    // that the ranges are sorted and don't overlap.
    const auto* const range = std::ranges::lower_bound(ranges, code, {}, &code_range::last);
    return range != std::end(ranges) && range->first <= code;
}

int columns_of_letter(unsigned code) {
    if (code < combining[0].first) return 1;
    return is_in(combining, code) ? 0 : is_in(wide, code) ? 2 : 1;
}

std::size_t character_bytes(std::string_view text) {
    if (_multi_byte_data != 'M') return 1;
    std::size_t length = first_utf8_letter(text).bytes;
    // ASCII doesn't combine, so it ends the character without being decoded.
    while (length < text.size() && (text[length] & 0x80)) {
        const coded_letter next = first_utf8_letter(text.substr(length));
        if (columns_of_letter(next.code) > 0) break;
        length += next.bytes;
    }
    return length;
}

std::string completed_letters(utf8_reader& reader, char byte) {
    if (_multi_byte_data != 'M') return {byte};
    std::string letters;
    for (const char32_t code : reader.take(byte)) append_utf8(letters, code);
    return letters;
}

// The start of a text that has room, and its columns.
static std::pair<std::string_view, std::size_t> measured(std::string_view text, std::size_t most) {
    if (_multi_byte_data != 'M') {
        text = text.substr(0, most);
        return {text, text.size()};
    }
    std::size_t bytes = 0, columns = 0;
    while (bytes < text.size()) {
        const std::string_view rest = text.substr(bytes);
        // A mark gets here only without a letter before it, as character_bytes takes the others
        // along.
        const auto width =
            static_cast<std::size_t>(std::max(columns_of_letter(first_utf8_letter(rest).code), 1));
        // A wide letter may leave a column free: in 5 columns, two of them fit and use 4, and
        // fitted_columns adds a blank.
        if (columns + width > most) break;
        columns += width;
        bytes += character_bytes(rest);
    }
    return {text.substr(0, bytes), columns};
}

int text_columns(std::string_view text) {
    return static_cast<int>(measured(text, text.npos).second);
}

std::string_view text_in_columns(std::string_view text, std::size_t columns) {
    return measured(text, columns).first;
}

std::string_view end_in_columns(std::string_view text, std::size_t columns) {
    while (static_cast<std::size_t>(text_columns(text)) > columns) text.remove_prefix(character_bytes(text));
    return text;
}

std::string fitted_columns(std::string_view text, std::size_t columns) {
    const auto [fitting, used] = measured(text, columns);
    // measured() never uses more than columns, so the subtraction can't wrap.
    return std::string(fitting).append(columns - used, ' ');
}
