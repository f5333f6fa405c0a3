/*
 * Nests scopes through `current` and tells a name's finished parts from values by where a text
 * starts in memory, not by what it says.
 */
#include "runtime/functions/file_names.h"

#include <algorithm>
#include <functional>
#include <utility>

file_name_scope::file_name_scope(std::string_view table)
    : outer(std::exchange(current, this)), program(table) {}

bool file_name_scope::is_done(std::string_view text) const {
    const char* const at = text.data();
    const bool is_programs =
        std::greater_equal<>()(at, program.data()) && std::less<>()(at, program.data() + program.size());
    return is_programs || std::ranges::find(done, at) != done.end();
}
