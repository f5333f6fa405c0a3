/*
 * Translates between plain report text or attributes and the coded bytes of a line.
 * coded_attributes and coded_text produce code, and line_decoder turns it back into items. Both
 * directions of the attributes use one table, so its order is part of the stored format. The
 * decoder keeps a pending count and prefix between calls, and gives an item only when the last
 * byte of it has come.
 */
#include "spool/line_code.h"

#include <algorithm>
#include <utility>

// In the order of their bits in the coded byte, from the lowest.
constexpr report_attr coded_order[] = {attr_underline, attr_bold,        attr_italic,      attr_dim,
                                       attr_subscript, attr_superscript, attr_line_drawing};

// Underline and bold give 0x80 + 1 + 2 = 0x83. The seven attributes fill the bits below 0x80; font
// bits are ignored.
std::uint8_t coded_attributes(report_attr attributes) {
    std::uint8_t coded = 0x80;  // so that it is never taken for the end of a line
    for (std::size_t bit = 0; bit < std::size(coded_order); ++bit)
        if (attributes & coded_order[bit]) coded |= 1 << bit;
    return coded;
}

std::string coded_text(std::string_view plain) {
    std::string line;
    for (const unsigned char byte : plain) {
        // A bare byte from 0x80 up would be read as a count, so it gets a count of one: 0xE4
        // becomes 0x81 0xE4.
        if (byte >= code_repeat) line += static_cast<char>(code_repeat + 1);
        line += byte < ' ' ? ' ' : static_cast<char>(byte);
    }
    return line;
}

static report_attr decoded_attributes(std::uint8_t coded) {
    report_attr attributes = 0;
    for (std::size_t bit = 0; bit < std::size(coded_order); ++bit)
        if (coded & (1 << bit)) attributes |= coded_order[bit];
    return attributes;
}

char plain_character(std::uint8_t control) {
    switch (control) {
        case 0: return ' ';
        case box_vertical: return '|';
        case box_old_horizontal:
        case box_horizontal: return '-';
        case box_diamond: return '*';
        default: return '+';
    }
}

// Only a literal keeps the count. The font is the low four bits, so 0x43 gives font 3.
static line_item behind_prefix(std::uint8_t prefix, std::uint8_t byte, int times) {
    switch (prefix) {
        case code_attributes: return {line_item::attributes, decoded_attributes(byte)};
        case code_font: return {line_item::font, static_cast<std::uint16_t>(byte & attr_font)};
        case code_level: return {line_item::level, byte};
        default: return {line_item::literal, byte, times};
    }
}

std::optional<line_item> line_decoder::take(std::uint8_t byte) {
    // While a prefix waits, this test is skipped, so that its byte may have any value, even that
    // of another prefix.
    if (!prefix && byte >= code_attributes && byte <= code_level) {
        prefix = byte;
        return {};
    }
    // With a count pending, a byte from 0x80 up is the character to repeat: 0x83 0xE4 gives 0xE4
    // three times.
    if (!prefix && byte >= code_repeat && count == 0) {
        count = byte - code_repeat;
        return {};
    }
    // The count is used up here, so it can't reach a later item; none, or a count of 0, means
    // once. A prefix returned earlier and left it standing: 0x85 0x03 0x07 is the literal 7 five
    // times.
    const int times = std::max(std::exchange(count, 0), 1);
    if (prefix) return behind_prefix(std::exchange(prefix, 0), byte, times);
    switch (byte) {
        case code_reset: return line_item{line_item::reset};
        case '\t': return line_item{line_item::tab, byte, times};
        case '\n': return line_item{line_item::line_end, byte, times};
        case '\f': return line_item{line_item::page_end, byte, times};
        case '\r': return {};
        default: return line_item{byte < ' ' ? line_item::control : line_item::character, byte, times};
    }
}
