// The numbered texts of zorpaint by name.
#pragma once

#include "lib/site/message_texts.h"

namespace painter::screen {

#define TEXT_NAMES screen_text
#define TEXT_TABLE screen_texts
#define TEXT_ROWS "painter/screen/model/screen_texts.inc"
#define SHARED_TEXT_ROWS "painter/common/browsing/browser_texts.inc"
#include "lib/site/text_table.inc"

}  // namespace painter::screen
