// The code in which the lines of a text report are kept in a spool file and handed to a printer.
//
//   a printable byte     itself
//   0x80 + n, item       the item n times; a character from 0x80 up always has a count before it
//   0x01, 0x80 + bits    the attributes from here on (`coded_attributes`)
//   0x02, 0x40 + font    the font from here on
//   0x03, byte           a control byte that is to be taken as it is
//   0x04, byte           the line's drill-down level; only read, in old reports
//   16 to 28             box characters
//   LF, FF               end of the line, of the page
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// How a column of a report looks.
using report_attr = std::uint16_t;
inline constexpr report_attr attr_font = 0x0F, attr_subscript = 0x10, attr_superscript = 0x20,
                             attr_dim = 0x40, attr_line_drawing = 0x80, attr_italic = 0x100,
                             attr_bold = 0x200, attr_underline = 0x400;

enum line_code : std::uint8_t {
    code_reset = 0,
    code_attributes = 1,
    code_font = 2,
    code_literal = 3,
    code_level = 4,
    code_font_base = 0x40,
    code_repeat = 0x80,
};
inline constexpr int longest_run = 127;

enum box_code : std::uint8_t {
    box_upper_left = 16,
    box_upper_right,
    box_lower_left,
    box_lower_right,
    box_top_tee,
    box_bottom_tee,
    box_left_tee,
    box_right_tee,
    box_cross,
    box_vertical,
    box_old_horizontal,
    box_diamond,
    box_horizontal,
};

std::uint8_t coded_attributes(report_attr attributes);  // the byte behind code_attributes; without the font
std::string coded_text(std::string_view plain);         // without control characters

// What stands for a control byte where there are only plain characters: | - * or +, and a blank for NUL.
char plain_character(std::uint8_t control);

struct line_item {
    enum kind_type {
        character,   // `value` is a byte from the blank up
        literal,     // `value` stood behind code_literal
        control,     // `value` is a box_code, or a control byte without a meaning
        attributes,  // `value` is a report_attr without a font
        font,        // `value` is its number
        level,       // `value` is the byte behind code_level
        reset,       // no attributes, font 0
        tab,
        line_end,
        page_end,
    };
    kind_type kind;
    std::uint16_t value = 0;
    int count = 1;  // at least 1
};

// Takes coded text byte by byte, so a caller may cut it anywhere. A copy goes on from the same place.
class line_decoder {
  public:
    // The item that this byte completes. A carriage return is no item.
    std::optional<line_item> take(std::uint8_t byte);

  private:
    std::uint8_t prefix = 0;  // the code whose byte comes next
    int count = 0;
};
