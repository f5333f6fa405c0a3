// The numbered texts of zorlst by name: `text_of(list_text::usage)`.
#pragma once

#include "lib/site/message_texts.h"

#define TEXT_NAMES list_text
#define TEXT_TABLE list_texts
#define TEXT_ROWS "reports/list/list_texts.inc"
#include "lib/site/text_table.inc"
