// The numbered texts of zorrpt by name.
#pragma once

#include "lib/site/message_texts.h"

#define TEXT_NAMES report_text
#define TEXT_TABLE report_texts
#define TEXT_ROWS "reports/report/report_texts.inc"
#include "lib/site/text_table.inc"
