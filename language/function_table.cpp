/*
 * Expands functions.inc into one constant array and finds an entry by scanning it from the front,
 * so the first entry with the id wins.
 */
#include "language/function_table.h"

constexpr func_entry functions[] = {
#define FUNCTION(code, name, result, type, use, ...) \
    {kw_##name, fn_##name, result, column_type::type, function_use::use, {__VA_ARGS__}},
#include "language/functions.inc"
#undef FUNCTION
};

const std::span<const func_entry> func_table{functions};

const func_entry* find_function(word_id id) {
    for (const func_entry& entry : functions)
        if (entry.id == id) return &entry;
    return nullptr;
}
