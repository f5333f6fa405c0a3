// What the painters learn from the preprocessor's lines: which names are macros. They never expand one.
#pragma once

#include <string>
#include <string_view>

#include "language/keywords.h"

namespace painter {

inline constexpr int cant_open_include_file = 19110;  // a text of the program that collects macros

// Forgets all macro names and collects them anew as words are read: from #define lines, also those of the
// files that #include lines name beside `source_path`, unless these are to be skipped. Without this call no
// word is a macro's name.
void collect_macros(const std::string& source_path, bool skip_include_files);
// The same for a painter that takes a macro in a value for a name: only those that stand for a statement or a
// clause are read as macros. An include file that is missing is passed over in silence.
void collect_structure_macros(const std::string& source_path);
bool macro_lit(std::string_view name);

// The keyword that the macro's text begins with, or 0. It tells a macro that stands for a statement or a
// clause from a value, so that it isn't taken for a part of what precedes it.
word_id macro_start(std::string_view name);

std::string directive_name(std::string_view line);  // in small letters

}  // namespace painter
