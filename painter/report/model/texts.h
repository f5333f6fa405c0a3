// The numbered texts of zorr_pnt by name.
#pragma once

#include <string_view>

#include "lib/site/message_texts.h"

namespace painter::report {

#define TEXT_NAMES pnt_text
#define TEXT_TABLE pnt_texts
#define TEXT_ROWS "painter/report/model/texts.inc"
#define SHARED_TEXT_ROWS "painter/common/browsing/browser_texts.inc"
#include "lib/site/text_table.inc"

// What a command has to say, on the message line; the help text doesn't replace it.
void cmessage(std::string_view text);
inline void cmessage(pnt_text name) {
    cmessage(text_of(name));
}

}  // namespace painter::report
