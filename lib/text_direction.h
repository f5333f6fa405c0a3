// Terminals and browsers order each line by Unicode's rules: Hebrew and Arabic run from right to left, and
// numbers behind them on the line belong to them and change places with them. A left-to-right mark behind the
// text ends that. It takes no column, and belongs to what is shown, never to stored texts.
#pragma once

#include <string>
#include <string_view>

inline constexpr std::string_view left_to_right_mark = "\u200E";

constexpr bool runs_right_to_left(unsigned code) {
    return (code >= 0x590 && code < 0x900) || (code >= 0xFB1D && code < 0xFE00) ||
           (code >= 0xFE70 && code < 0xFEFF) || (code >= 0x10800 && code < 0x11000) ||
           (code >= 0x1E800 && code < 0x1F000);
}

// Marks that turn all that stands behind them on the line. They are shown as control characters are.
constexpr bool turns_direction(unsigned code) {
    return (code >= 0x202A && code <= 0x202E) || (code >= 0x2066 && code <= 0x2069);
}

// For the lines of a web page, by the codes of its letters: whether a mark belongs before the next one. A
// text ends where two blanks follow; tags are none of it.
class right_to_left_texts {
  public:
    bool end_before(unsigned code);

  private:
    bool in_tag = false, in_text = false, behind_blank = false;
};
std::string with_texts_ended(std::string_view html);  // in the site's data
