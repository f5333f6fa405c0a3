// Between what is typed for an input and what the model holds.
#include "enquiry/builder/forms/input_rules.h"

#include "lib/letter_case.h"
#include "lib/text.h"

namespace zorenq {

// D, A, S, T and N are the values of column_type themselves, so they are cast straight across,
// while M has to be turned into money by name. "d" gives 'D', nothing gives none, and "DA" or "X"
// gives nullopt.
std::optional<column_type> type_of_letter(std::string_view typed) {
    const std::string letter = upper_case(typed);
    if (letter.empty()) return column_type::none;
    if (letter.size() > 1 || letter.find_first_of("MDASTN") != 0) return std::nullopt;
    return letter == "M" ? column_type::money : static_cast<column_type>(letter[0]);
}

// Undoes type_of_letter. Money must be caught before the cast, as its value is not the letter M.
std::string letter_of_type(column_type type) {
    if (type == column_type::none) return "";
    return type == column_type::money ? "M" : std::string(1, static_cast<char>(type));
}

std::optional<letter_case> case_of_letter(std::string_view typed) {
    // Looks for the case whose own letter was typed, so letter_of_case alone fixes the letters;
    // empty text matches as_typed.
    for (const letter_case known : {letter_case::as_typed, letter_case::upper, letter_case::lower})
        if (letter_of_case(known) == upper_case(typed)) return known;
    return std::nullopt;
}

std::string letter_of_case(letter_case wanted) {
    return wanted == letter_case::upper ? "U" : wanted == letter_case::lower ? "L" : "";
}

std::optional<int> justify_of(std::string_view typed) {
    const int length = leading_number(std::string(typed));
    return length >= 0 && length <= widest_justify ? std::optional(length) : std::nullopt;
}

}  // namespace zorenq
