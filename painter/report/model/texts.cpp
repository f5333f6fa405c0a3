/*
 * Clears the message line, writes the text and marks it through `session.msg`.
 */
#include "painter/report/model/texts.h"

#include "display/display.h"
#include "painter/report/model/model.h"

namespace painter::report {

void cmessage(std::string_view text) {
    clrmsg();
    message_str(text);
    session.msg = true;
}

}  // namespace painter::report
