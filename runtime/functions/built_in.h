// What the files of this folder share: each holds one family of functions and lists it for the dispatcher.
//
// A function gets the stack entry of its first argument and the number of arguments. It puts its result
// there; the dispatcher takes care of `sp`, and has checked that texts are texts and numbers numbers.
#pragma once

#include <algorithm>
#include <span>
#include <string_view>

#include "lib/values/column_type.h"
#include "lib/values/dates.h"
#include "lib/values/value_stack.h"
#include "runtime/functions/functions.h"

struct built_in {
    function_code code;
    void (*run)(int at, int count);
};
extern const std::span<const built_in> number_functions, text_functions, number_text_functions,
    date_functions, field_functions, report_functions, session_functions, environment_functions,
    file_functions, mail_functions, workstation_functions;
extern const std::array<std::span<const built_in>, 11> function_families;

inline std::int32_t whole_number(int entry) {
    return double2long(stack[entry].number);
}
// A place among so many characters or elements, from 1: 0 before them, and one more than their number behind.
inline std::size_t position_at(int entry, std::size_t count) {
    const double position = stack[entry].number;
    if (cmp(position, 1.0) < 0) return 0;
    return position >= static_cast<double>(count) + 0.5 ? count + 1
                                                        : static_cast<std::size_t>(whole_number(entry));
}
inline bool is_text_entry(int entry) {
    return !is_numeric(st_desc[entry]);
}

// No field holds more text than its type word can say, and the rest of the system sees no more of a result.
// Functions hand each other all of it.
inline constexpr std::size_t longest_field_text = 2047;
struct long_text {
    const std::uint8_t* text;
    std::size_t length;
};
extern long_text long_texts[stack_size];  // of the stack's entries

inline std::string_view text_at(int entry) {
    const bool is_long = st_desc[entry] == longest_field_text && long_texts[entry].text == stack[entry].text;
    return is_long ? text_view(long_texts[entry].text, static_cast<int>(long_texts[entry].length))
                   : stack_text(entry);
}
// A text up to its first NUL byte, at most so long.
inline std::string_view text_to_nul(int entry, std::size_t longest = longest_expr_text) {
    const std::string_view text = text_at(entry).substr(0, longest);
    return text.substr(0, text.find('\0'));
}
// A path or name: also without the blanks behind it, which fields add.
inline std::string_view name_text(int entry, std::size_t longest = longest_expr_text) {
    const std::string_view text = text_to_nul(entry, longest);
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

inline void give_number(int at, double value, field_desc desc = fd_float,
                        column_type type = column_type::numeric) {
    stack[at].number = value;
    st_desc[at] = desc;
    st_type[at] = type;
}
// Refers to bytes that outlive the expression.
inline void give_text(int at, std::string_view text, column_type type = column_type::alpha) {
    stack[at].text = reinterpret_cast<const std::uint8_t*>(text.data());
    st_desc[at] = static_cast<field_desc>(std::min(text.size(), longest_field_text));
    long_texts[at] = text.size() > longest_field_text ? long_text{stack[at].text, text.size()} : long_text{};
    st_type[at] = type;
}
// Copies the bytes into the expression buffer first.
void give_copy(int at, std::string_view text, column_type type = column_type::alpha);
