// The numbered texts of the pick lists by name.
#pragma once

#include "lib/site/message_texts.h"

namespace painter {

enum class browser_text {
#define BROWSER_TEXT(name, number, text) name = number,
#include "painter/common/browsing/browser_texts.inc"
#undef BROWSER_TEXT
};

inline const char* text_of(browser_text name) {
    return lang_trans(static_cast<int>(name));
}

}  // namespace painter
