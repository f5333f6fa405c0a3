// The numbered texts of zorsql by name, and the forms in which its messages are shown.
#pragma once

#include <cerrno>
#include <string>

#include "display/widgets/dialogs.h"
#include "lib/site/message_texts.h"
#include "lib/text.h"

enum class runner_text {
    cant_create = 6021,  // one of the libraries' own
#define RUNNER_TEXT(name, number, text) name = number,
#include "enquiry/runner/runner_texts.inc"
#undef RUNNER_TEXT
};

inline constexpr message_text runner_texts[] = {
// for `hooks.texts`
#define RUNNER_TEXT(name, number, text) {number, text},
#include "enquiry/runner/runner_texts.inc"
#undef RUNNER_TEXT
};

inline const char* text_of(runner_text name) {
    return lang_trans(static_cast<int>(name));
}

inline void mess(const std::string& text) {
    message_box(text_of(runner_text::message_box), text);
}

// "Can't create 'sales.prn' (errno=13)"
inline std::string file_error_text(runner_text what, const std::string& name, int error = errno) {
    return text_format("%s '%s' (%s=%d)", text_of(what), name.c_str(), text_of(runner_text::error_number),
                       error);
}
