// The built-in functions of the 4GL: codes, results and arguments. The compiler checks calls with this table,
// and every run time dispatches on its codes.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "language/keywords.h"
#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

// fn_abs, fn_upper_case and so on, as the function operation carries them.
enum function_code : std::uint16_t {
#define FUNCTION(code, name, ...) fn_##name = code,
#include "language/functions.inc"
#undef FUNCTION
};
inline constexpr int function_codes[] = {
#define FUNCTION(code, ...) code,
#include "language/functions.inc"
#undef FUNCTION
};
inline constexpr int function_code_count = std::ranges::max(function_codes) + 1;

// What an argument may be. A negative kind stands last and repeats, also zero times.
enum argument_kind : std::int8_t {
    arg_none = 0,
    arg_number = 1,
    arg_alpha = 2,
    arg_any = 3,            // the result takes its shape, except for count and format_pic
    arg_field = 4,          // by reference, like all that follow
    arg_shaping_field = 5,  // the result takes the field's shape
    arg_numeric_array = 6,
    arg_object = 8,
    arg_report = 9,  // may be left out, brackets and all
};

enum class function_use : std::uint8_t {
    anywhere,  // in enquiries and SQL, too: it changes nothing, doesn't wait, and looks at no files or
               // screens
    program,
    compiled  // no program calls it: the compiler makes something else of it
};

struct func_entry {
    word_id id;
    function_code code;
    field_desc result;  // 0: the argument's
    column_type type;   // of the result; `numeric` leaves the expression's unchanged, `none`: the argument's
    function_use use;
    std::array<std::int8_t, 7> arguments;  // ends with arg_none
};

extern const std::span<const func_entry> func_table;

// The function that a keyword names, nullptr when nothing implements it.
const func_entry* find_function(word_id id);
