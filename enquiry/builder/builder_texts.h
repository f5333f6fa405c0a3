// The numbered texts of zorenq by name.
#pragma once

#include "lib/site/message_texts.h"

namespace zorenq {

enum class builder_text {
    // Of the libraries' own
    yes_label = 4,
    no_label = 5,
    cancel_label = 7,
    correct_label = 9,
    remove_label = 10,
    find_label = 11,
    next_screen_label = 14,
    previous_screen_label = 15,
    select_label = 17,
    directory_label = 18,
    type_label = 19,
    accept_label = 21,
    correct_hint = 1009,
    next_screen_hint = 1014,
    previous_screen_hint = 1015,
    accept_hint = 1021,
#define BUILDER_TEXT(name, number, text) name = number,
#include "enquiry/builder/builder_texts.inc"
#undef BUILDER_TEXT
};

inline constexpr message_text builder_texts[] = {
// for `hooks.texts`
#define BUILDER_TEXT(name, number, text) {number, text},
#include "enquiry/builder/builder_texts.inc"
#undef BUILDER_TEXT
};

inline const char* text_of(builder_text name) {
    return lang_trans(static_cast<int>(name));
}

}  // namespace zorenq
