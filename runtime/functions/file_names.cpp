#include "runtime/functions/file_names.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "lib/site/given_names.h"

file_name_scope::file_name_scope(std::string_view table)
    : outer(std::exchange(current, this)), program(table) {}

std::string file_name_scope::part(std::string_view text, bool begins_name) const {
    const char* const at = text.data();
    const bool is_programs =
        std::greater_equal<>()(at, program.data()) && std::less<>()(at, program.data() + program.size());
    if (is_programs || std::ranges::find(joined, at) != joined.end()) return std::string(text);
    return as_it_stands(text, begins_name);
}
