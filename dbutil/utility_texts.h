// The numbered texts of zorcopy and objfiles by name: `text_of(tx::finished)`.
#pragma once

#include "lib/site/message_texts.h"

#define TEXT_NAMES tx
#define TEXT_TABLE utility_texts
#define TEXT_ROWS "dbutil/utility_texts.inc"
#include "lib/site/text_table.inc"
