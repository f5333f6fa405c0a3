// The numbered texts of zorsql by name, and the forms in which its messages are shown.
#pragma once

#include <cerrno>
#include <string>

#include "display/widgets/dialogs.h"
#include "lib/site/message_texts.h"
#include "lib/text.h"

#define TEXT_NAMES runner_text
#define TEXT_TABLE runner_texts
#define TEXT_ROWS "enquiry/runner/runner_texts.inc"
#include "lib/site/text_table.inc"

inline void mess(const std::string& text) {
    message_box(text_of(runner_text::message_box), text);
}

// "Can't create 'sales.prn' (errno=13)"
inline std::string file_error_text(runner_text what, const std::string& name, int error = errno) {
    return text_format("%s '%s' (%s=%d)", text_of(what), name.c_str(), text_of(runner_text::error_number),
                       error);
}
