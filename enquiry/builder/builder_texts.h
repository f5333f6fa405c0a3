// The numbered texts of zorenq by name.
#pragma once

#include "lib/site/message_texts.h"

namespace zorenq {

enum class builder_text {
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
