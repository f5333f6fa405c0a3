// A page of text that is filled in any order, with marks for bold, underlined and italic texts. In a file the
// marks are those of `page_marks`; they take no room on the line.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "lib/letters.h"
#include "spool/line_code.h"

struct page_mark {
    report_attr attribute;
    std::string_view on, off;
};
inline constexpr page_mark page_marks[] = {
    {attr_bold, "<B>", "<b>"}, {attr_underline, "<U>", "<u>"}, {attr_italic, "<I>", "<i>"}};
inline constexpr std::string_view page_break_mark = "<br>";

// Letters, and marks, which no letter's bytes could be: so a text may look like a mark without being one.
using marked_text = std::u32string;
marked_text with_marks(std::string_view text, report_attr attributes);
int visible_length(std::u32string_view text);

class text_page {
  public:
    // Over what stands there; the rest of the line stays when it is longer.
    void put(int line, int column, std::u32string_view text);
    void replace(int line, std::u32string_view text);
    void put_break(int line);  // there, or below all texts
    // The lines as they go into a file, which empties the page. `plain`: no marks, a form feed for the break.
    std::string take(bool plain);

  private:
    marked_text& line_at(int line);
    std::vector<marked_text> lines;
};
