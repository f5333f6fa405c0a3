// Characters beyond ASCII in HTML pages, as xsltpage writes them.
#pragma once

#include <string>
#include <string_view>

#include "lib/letters.h"

// Turns UTF-8, which may come cut anywhere, into ASCII with references. A byte that belongs to no UTF-8
// character counts as Latin-1.
class ascii_html {
  public:
    std::string take(std::string_view bytes);
    std::string finish();

  private:
    utf8_reader letters;
};
