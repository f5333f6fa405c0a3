// How the screen painter tells the user of refusals and failures.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include "display/widgets/dialogs.h"
#include "lib/program_hooks.h"
#include "painter/screen/model/screen_texts.h"

namespace painter::screen {

inline void cmessage(std::string_view text) {
    clrmsg();
    message_str(text);
}
inline void cmessage(screen_text text) {
    cmessage(text_of(text));
}

// A message that is acknowledged before the program goes on.
inline void acknowledge(std::string_view text) {
    message_str(text);
    ackmsg();
}

// The same in a box.
inline void mess(std::string_view text) {
    if (_batched)
        std::fprintf(stderr, "%s\n", std::string(text).c_str());
    else
        message_box(text_of(screen_text::message_box_title), text);
}

// A box with the two buttons; when it is left by a key, that key's code.
enum yes_or_no { yes, no };
inline int ask_yes_no(screen_text question, yes_or_no preset) {
    return yes_no_box(text_of(screen_text::question_title), preset, text_of(question));
}

}  // namespace painter::screen
