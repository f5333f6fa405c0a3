// Characters beyond ASCII in HTML pages: how xsltpage writes them and pagetext reads them.
#pragma once

#include <string>
#include <string_view>

// Turns UTF-8, which may come cut anywhere, into ASCII with references. A byte that belongs to no UTF-8
// character counts as Latin-1.
class ascii_html {
  public:
    std::string take(std::string_view bytes);
    std::string finish();

  private:
    std::string begun;  // the first bytes of a character
};

// A text with its references replaced by Latin-1 bytes; the euro sign is 0x80, what else Latin-1 lacks is
// '?'.
std::string decode_references(std::string_view text);
