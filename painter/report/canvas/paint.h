// The command loop of the paint window.
#pragma once

#include "painter/report/model/model.h"

namespace painter::report {

enum class paint_answer { discard, save, discard_and_relay, save_and_relay };

// Lets the user paint the range that `parse` has laid out, in a window of 23 rows and `session.screensize`
// columns, and asks whether to save. With `session.changesize` set afterwards the answer means nothing: the
// caller clears that, makes the window anew and calls again.
paint_answer paint(di_window* window);

void mackmsg();   // acknowledges a message that waits for it, or clears an information text
int give_help();  // for `hooks.give_help`

}  // namespace painter::report
