// The numbered texts of the pick lists by name.
#pragma once

#include "lib/site/message_texts.h"

namespace painter {

#define TEXT_NAMES browser_text
#define TEXT_TABLE browser_texts
#define TEXT_ROWS "painter/common/browsing/browser_texts.inc"
#include "lib/site/text_table.inc"

}  // namespace painter
