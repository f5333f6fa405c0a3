// Characters beyond ASCII in HTML pages, as xsltpage writes them.
#pragma once

#include <string>
#include <string_view>

#include "lib/letters.h"
#include "lib/text_direction.h"

// A left-to-right mark behind Hebrew and Arabic, for browsers alone.
inline constexpr std::string_view end_of_text = "&#8206;";

// Turns UTF-8, which may come cut anywhere, into ASCII with references. A byte that belongs to no UTF-8
// character counts as Latin-1.
class ascii_html {
  public:
    std::string take(std::string_view bytes);
    std::string finish();

  private:
    std::string in_ascii(const std::u32string& codes);

    utf8_reader letters;
    right_to_left_texts texts;
};
