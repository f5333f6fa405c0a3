// The numbered texts of zorr_pnt by name.
#pragma once

#include <string_view>

#include "lib/site/message_texts.h"

namespace painter::report {

enum class pnt_text {
    command_state = 5016,  // of the libraries' own
#define PNT_TEXT(name, number, text) name = number,
#include "painter/report/model/texts.inc"
#undef PNT_TEXT
};

inline constexpr message_text pnt_texts[] = {
// for `hooks.texts`
#define PNT_TEXT(name, number, text) {number, text},
#include "painter/report/model/texts.inc"
#undef PNT_TEXT
#define BROWSER_TEXT(name, number, text) {number, text},
#include "painter/common/browsing/browser_texts.inc"
#undef BROWSER_TEXT
};

inline const char* text_of(pnt_text name) {
    return lang_trans(static_cast<int>(name));
}

// What a command has to say, on the message line; the help text doesn't replace it.
void cmessage(std::string_view text);
inline void cmessage(pnt_text name) {
    cmessage(text_of(name));
}

}  // namespace painter::report
