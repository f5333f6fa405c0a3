// The numbered texts of zorrpt by name.
#pragma once

#include "lib/site/message_texts.h"

enum class report_text {
#define REPORT_TEXT(name, number, text) name = number,
#include "reports/report/report_texts.inc"
#undef REPORT_TEXT
};

inline constexpr message_text report_texts[] = {
// for `hooks.texts`
#define REPORT_TEXT(name, number, text) {number, text},
#include "reports/report/report_texts.inc"
#undef REPORT_TEXT
};

inline const char* text_of(report_text name) {
    return lang_trans(static_cast<int>(name));
}
