// The preprocessor's macros and their replacement in source lines. Texts in quotes and // comments stay as
// they are.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "lib/text.h"

struct macro {
    std::string text;
    bool takes_arguments = false;
    std::vector<std::string> parameters;
};
using macro_table = std::map<std::string, macro, std::less<>>;

// One piece of a source line: a name, a quoted text, a comment to the end of the line, or anything else.
enum class piece_kind { name, quoted, comment, other };
struct line_piece {
    piece_kind kind;
    std::string_view text;
};
// Takes the next piece off the line. Names may hold hyphens, as in the language itself.
line_piece take_piece(std::string_view& line, char before);

// "NAME text" or "NAME(a, b) text"; false when there is no name or the parameters are wrong.
bool define_macro(macro_table& macros, std::string_view definition);

// The line with every macro replaced. Empty and `sound` false when a call is wrong or the result grows beyond
// all measure.
std::string replace_macros(const macro_table& macros, std::string_view line, bool& sound);
