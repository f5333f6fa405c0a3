// The text being painted, line by line, and the one way to change it. The text is the painters' model: what
// no splice touches stays byte for byte.
#pragma once

#include <compare>
#include <string>
#include <string_view>
#include <vector>

namespace painter {

inline constexpr int longest_line = 298;  // without its line feed

// Both from 0. The end of the text is column 0 of the line behind the last.
struct text_position {
    int line = 0, column = 0;
    auto operator<=>(const text_position&) const = default;
};

struct text_span {
    text_position start, end;  // `end` lies behind the last character
    bool empty() const { return start >= end; }
    bool holds(text_position place) const { return start <= place && place < end; }
    bool operator==(const text_span&) const = default;
};

// Every line ends with its one line feed; a carriage return before it stays. A copy is an undo copy.
class line_store {
  public:
    line_store() = default;
    // `first_line` is the number that the text's first line has in its source, for error reports.
    explicit line_store(std::string_view text, int first_line = 1);

    int size() const { return static_cast<int>(lines.size()); }
    std::string_view line(int index) const;  // empty behind the last
    int first_line() const { return first_number; }
    text_position end() const { return {size(), 0}; }

    std::string text() const;
    std::string text(text_span span) const;
    int long_lines() const;             // how many are longer than `longest_line`
    std::string_view line_end() const;  // "\r\n" when the first line ends so, else "\n"

    // Puts `text`, as it is, in place of the span and returns the position behind it. The painters change
    // `atext` through splicing.h, which keeps marks and line ends right.
    text_position splice(text_span span, std::string_view text);

    bool operator==(const line_store&) const = default;

  private:
    text_position within(text_position place) const;

    std::vector<std::string> lines;
    int first_number = 1;
};

// What the reader, the walker and the splices work on: the painted range, or the whole source while its
// units and definitions are listed.
extern line_store atext;

// One of its lines for a row of a window: tabs become blanks, and it is cut to the width.
std::string shown_line(int index, int width, int tab_width);

// A change of `atext` that happens wholly or not at all: unless it is kept, the text comes back as it was.
// Never kept, it lends the store to another text for a while.
class text_change {
  public:
    text_change() : before(atext) {}
    ~text_change();
    text_change(const text_change&) = delete;
    text_change& operator=(const text_change&) = delete;

    // False, and the old text is back, when the change has made a line too long.
    [[nodiscard]] bool keep();
    bool changed() const { return !(atext == before); }

  private:
    line_store before;
    bool settled = false;
};

}  // namespace painter
