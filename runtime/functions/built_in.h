// What the files of this folder share: each holds one family of functions and lists it for the dispatcher.
//
// A function gets the stack entry of its first argument and the number of arguments. It puts its result
// there; the dispatcher takes care of `sp`, and has checked that texts are texts and numbers numbers.
#pragma once

#include <algorithm>
#include <span>
#include <string_view>

#include "lib/dates.h"
#include "lib/value_stack.h"
#include "runtime/functions/functions.h"

struct built_in {
    function_code code;
    void (*run)(int at, int count);
};
extern const std::span<const built_in> number_functions, text_functions, number_text_functions,
    date_functions, field_functions, report_functions, session_functions, environment_functions,
    file_functions;

inline std::int32_t whole_number(int entry) {
    return double2long(stack[entry].number);
}
inline bool is_text_entry(int entry) {
    // Long texts have lengths that look like a numeric type word.
    return !is_numeric(st_desc[entry]) || st_type[entry] == 'A' || st_type[entry] == 'S';
}
// A text up to its first NUL byte, at most so long.
inline std::string_view text_to_nul(int entry, std::size_t longest = longest_expr_text) {
    const std::string_view text = stack_text(entry).substr(0, longest);
    return text.substr(0, text.find('\0'));
}
// A path or name: also without the blanks behind it, which fields add.
inline std::string_view name_text(int entry, std::size_t longest = longest_expr_text) {
    const std::string_view text = text_to_nul(entry, longest);
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

inline void give_number(int at, double value, field_desc desc = fd_float, char type = 'N') {
    stack[at].number = value;
    st_desc[at] = desc;
    st_type[at] = type;
}
// Refers to bytes that outlive the expression.
inline void give_text(int at, std::string_view text, char type = 'A') {
    stack[at].text = reinterpret_cast<const std::uint8_t*>(text.data());
    st_desc[at] = static_cast<field_desc>(std::min<std::size_t>(text.size(), longest_expr_text));
    st_type[at] = type;
}
// Copies the bytes into the expression buffer first.
void give_copy(int at, std::string_view text, char type = 'A');
