// How a text that the user typed is written into the source. An empty text stays empty; there is no result
// for one that no pair of quotes can hold.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace painter::screen {

std::optional<std::string> plain_literal(std::string_view text, char quote = '"');
// The user may have typed the quotes himself, or the first of them.
std::optional<std::string> log_literal(std::string_view text);
// For options and help texts, which may also be one whole call of a function that gives a text.
std::optional<std::string> fmt_expr_lit(std::string_view text);

bool starts_with_quote(std::string_view text);

}  // namespace painter::screen
