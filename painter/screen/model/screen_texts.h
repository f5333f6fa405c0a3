// The numbered texts of zorpaint by name.
#pragma once

#include "lib/site/message_texts.h"

namespace painter::screen {

enum class screen_text {
#define SCREEN_TEXT(name, number, text) name = number,
#include "painter/screen/model/screen_texts.inc"
#undef SCREEN_TEXT
};

inline constexpr message_text screen_texts[] = {
// for `hooks.texts`
#define SCREEN_TEXT(name, number, text) {number, text},
#include "painter/screen/model/screen_texts.inc"
#undef SCREEN_TEXT
#define BROWSER_TEXT(name, number, text) {number, text},
#include "painter/common/browsing/browser_texts.inc"
#undef BROWSER_TEXT
};

inline const char* text_of(screen_text name) {
    return lang_trans(static_cast<int>(name));
}

}  // namespace painter::screen
