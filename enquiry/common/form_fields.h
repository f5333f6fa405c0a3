// The input fields of forms, for the programs that edit sources.
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "display/widgets/dialogs.h"
#include "lib/letter_case.h"

// A field of so many characters. A longer value stays whole until it is typed over.
inline screen_field text_field(int row, int column, std::string& value, int characters,
                               field_check validate = {}) {
    return {
        .row = row, .col = column, .value = &value, .width = characters + 1, .validate = std::move(validate)};
}
template <class Text>  // the program's enumeration of its numbered texts
screen_field text_field(int row, int column, std::string& value, int characters, field_check validate,
                        Text help) {
    screen_field field = text_field(row, column, value, characters, std::move(validate));
    field.help_number = static_cast<int>(help);
    return field;
}

inline const char* yes_no(bool yes) {
    return yes ? "Y" : "N";
}
inline bool is_yes(std::string_view text) {
    return upper_case(text) == "Y";
}
