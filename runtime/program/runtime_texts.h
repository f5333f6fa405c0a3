// The numbered texts of zorspl by name: `text_of(runtime_text::not_found)`.
#pragma once

#include "lib/site/message_texts.h"

#define TEXT_NAMES runtime_text
#define TEXT_TABLE runtime_texts
#define TEXT_ROWS "runtime/program/runtime_texts.inc"
#include "lib/site/text_table.inc"
