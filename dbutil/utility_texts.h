// The numbered texts of zorcopy and objfiles by name: `text_of(tx::finished)`.
#pragma once

#include "lib/site/message_texts.h"

enum class tx {
#define UTILITY_TEXT(name, number, text) name = number,
#include "dbutil/utility_texts.inc"
#undef UTILITY_TEXT
};

inline constexpr message_text utility_texts[] = {
// for `hooks.texts`
#define UTILITY_TEXT(name, number, text) {number, text},
#include "dbutil/utility_texts.inc"
#undef UTILITY_TEXT
};

inline const char* text_of(tx name) {
    return lang_trans(static_cast<int>(name));
}
