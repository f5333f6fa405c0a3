// How the screen painter tells the user that a command was refused.
#pragma once

#include "display/widgets/dialogs.h"
#include "painter/screen/model/screen_texts.h"

namespace zorpaint {

inline void cmessage(std::string_view text) {
    clrmsg();
    message_str(text);
}
inline void cmessage(screen_text text) {
    cmessage(text_of(text));
}

}  // namespace zorpaint
