// From the HTML of a report, whose texts are placed by their styles, back to lines and columns.
#pragma once

#include <functional>
#include <istream>
#include <string_view>

// Hands `write` one page after the other, as `text_page` gives them. False as soon as `write` is.
bool html_to_text(std::istream& html, bool plain, const std::function<bool(std::string_view)>& write);
