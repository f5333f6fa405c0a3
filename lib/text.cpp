// Small functions for texts and case mapping. The wildcard search is in match.cpp.
#include "lib/text.h"

#include <algorithm>
#include <cstdio>

#include "lib/character_columns.h"
#include "lib/site/settings.h"

std::string text_vformat(const char* format, std::va_list arguments) {
    // The first vsnprintf only measures and uses up `arguments`, so the second, which writes,
    // needs a copy. If measuring fails, the text is empty.
    std::va_list again;
    va_copy(again, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, arguments);
    std::string text(length > 0 ? static_cast<std::size_t>(length) : 0, '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    return text;
}

std::string text_format(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    std::string text = text_vformat(format, arguments);
    va_end(arguments);
    return text;
}

// Without the cast, a byte such as 0xE9 would be negative where char is signed, and would be cut
// off as if it were a blank.
std::string_view strip_trail(std::string_view text) {
    while (!text.empty() && static_cast<std::uint8_t>(text.back()) <= ' ') text.remove_suffix(1);
    return text;
}

std::string& strip_trail(std::string& text) {
    text.resize(strip_trail(std::string_view(text)).size());
    return text;
}

std::string sascii(std::uint32_t value, int width) {
    const std::string digits = std::to_string(value);
    // Clamped before the conversion, as a negative width would become a huge size. 42 in width 5
    // gets three blanks; in width 1 it keeps both digits.
    const auto columns = static_cast<std::size_t>(std::clamp(width, 0, 19));
    return std::string(columns > digits.size() ? columns - digits.size() : 0, ' ') + digits;
}

std::string& remove_ext(std::string& path) {
    // Looking for separators too keeps a dot in a directory name from counting: "a.b/c" stops at
    // the '/' and stays whole, while "a/b.tar.gz" becomes "a/b.tar". A name like ".profile"
    // becomes empty.
    const std::size_t end = path.find_last_of("./\\");
    if (end != std::string::npos && path[end] == '.') path.resize(end);
    return path;
}

std::string& change_ext(std::string& path, std::string_view extension) {
    return remove_ext(path).append(extension);
}

int leading_number(std::string_view text) {
    std::size_t at = 0;
    while (at < text.size() && (text[at] == ' ' || text[at] == '\t')) ++at;
    const bool negative = at < text.size() && text[at] == '-';
    if (at < text.size() && (text[at] == '-' || text[at] == '+')) ++at;
    std::int64_t number = 0;
    // Limiting after each digit keeps the product far inside 64 bits however many digits follow.
    // So 99999999999 gives 2147483647, and with a minus sign -2147483647.
    for (; at < text.size() && text[at] >= '0' && text[at] <= '9'; ++at)
        number = std::min<std::int64_t>(number * 10 + (text[at] - '0'), INT32_MAX);
    return static_cast<int>(negative ? -number : number);
}

void put_text(byte_span field, std::string_view text) {
    // The fill starts where the copy ended: "abc" in a field of five bytes is followed by two
    // NULs. fitting_text must give no more than the field holds, since the copy has no check of
    // its own.
    std::fill(std::ranges::copy(fitting_text(text, field.size()), field.begin()).out, field.end(),
              std::uint8_t{0});
}

std::string_view get_text(const_bytes field) {
    // Without a NUL, `end` is the end of the field, so a full field is read whole. The result
    // points into the field.
    const auto end = std::find(field.begin(), field.end(), std::uint8_t{0});
    return {reinterpret_cast<const char*>(field.data()), static_cast<std::size_t>(end - field.begin())};
}

// Moves the letters from `first` to `last` by `distance`.
static bool map_case(std::span<char> text, char first, char last, int distance) {
    bool changed = false;
    for (std::size_t i = 0; i < text.size() && text[i] != '\0'; ++i) {
        // The second byte of a double-byte character can have the code of a letter: in 0x83 0x41
        // the 0x41 is no 'A'. Both are passed over, one here and one by the loop; a lead byte at
        // the end just ends the loop.
        if (_multi_byte_data == 'D' && (text[i] & 0x80)) {
            ++i;
        } else if (text[i] >= first && text[i] <= last) {
            text[i] = static_cast<char>(text[i] + distance);
            changed = true;
        }
    }
    return changed;
}

bool map2lower(std::span<char> text) {
    return map_case(text, 'A', 'Z', 'a' - 'A');
}

bool map2upper(std::span<char> text) {
    // The distance is -32 here, so 'g' (103) becomes 'G' (71).
    return map_case(text, 'a', 'z', 'A' - 'a');
}

std::string_view trimmed(std::string_view text) {
    while (!text.empty() && static_cast<unsigned char>(text.front()) <= ' ') text.remove_prefix(1);
    return strip_trail(text);
}

std::string fitted(std::string_view text, std::size_t width) {
    std::string field(fitting_text(text, width));
    // Fills up whatever fitting_text left short, so the result has exactly `width` bytes.
    field.resize(width, ' ');
    return field;
}

std::string html_escaped(std::string_view text) {
    std::string escaped;
    // Each character of the input is looked at once, so the '&' of an added entity is not escaped
    // again: "a<b&c" gives "a&lt;b&amp;c". Quotes stay as they are.
    for (const char c : text) {
        switch (c) {
            case '&': escaped += "&amp;"; break;
            case '<': escaped += "&lt;"; break;
            case '>': escaped += "&gt;"; break;
            default: escaped += c;
        }
    }
    return escaped;
}
