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

// Accents, points of Hebrew and vowels of Arabic and Thai, inner letters of Korean syllables, and what only
// directs or joins letters.
constexpr code_range combining[] = {
    {0x0300, 0x036F}, {0x0483, 0x0489}, {0x0591, 0x05BD}, {0x05BF, 0x05BF}, {0x05C1, 0x05C2},
    {0x05C4, 0x05C5}, {0x05C7, 0x05C7}, {0x0610, 0x061A}, {0x064B, 0x065F}, {0x0670, 0x0670},
    {0x06D6, 0x06DC}, {0x06DF, 0x06E4}, {0x06E7, 0x06E8}, {0x06EA, 0x06ED}, {0x0E31, 0x0E31},
    {0x0E34, 0x0E3A}, {0x0E47, 0x0E4E}, {0x1160, 0x11FF}, {0x1AB0, 0x1ACE}, {0x1DC0, 0x1DFF},
    {0x200B, 0x200F}, {0x202A, 0x202E}, {0x2060, 0x2064}, {0x20D0, 0x20F0}, {0x302A, 0x302D},
    {0x3099, 0x309A}, {0xFE00, 0xFE0F}, {0xFE20, 0xFE2F}, {0xFEFF, 0xFEFF}};
constexpr code_range wide[] = {{0x1100, 0x115F}, {0x2E80, 0x303E},   {0x3041, 0xA4CF},  {0xA960, 0xA97C},
                               {0xAC00, 0xD7A3}, {0xF900, 0xFAFF},   {0xFE30, 0xFE6F},  {0xFF00, 0xFF60},
                               {0xFFE0, 0xFFE6}, {0x1F300, 0x1FAFF}, {0x20000, 0x3FFFD}};

template <std::size_t count>
static bool is_in(const code_range (&ranges)[count], unsigned code) {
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
        const auto width =
            static_cast<std::size_t>(std::max(columns_of_letter(first_utf8_letter(rest).code), 1));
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
    return std::string(fitting).append(columns - used, ' ');
}
