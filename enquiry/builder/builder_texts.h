// The numbered texts of zorenq by name.
#pragma once

#include "lib/site/message_texts.h"

namespace zorenq {

#define TEXT_NAMES builder_text
#define TEXT_TABLE builder_texts
#define TEXT_ROWS "enquiry/builder/builder_texts.inc"
#include "lib/site/text_table.inc"

}  // namespace zorenq
