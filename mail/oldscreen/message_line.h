// The terminal's last line. An error stays there until the next input ends; whatever needs the line before
// that makes the user confirm it first. Information is simply overwritten.
//
// The calls are those of the display interface, which hands them to this layer once it is installed.
#pragma once

#include "curses/curses.h"
#include "display/display.h"

namespace oldscreen {

using ::ackmsg;       // waits until an error is confirmed: -1 for Escape and F1, else 0
using ::clrmsg;       // without asking
using ::dispmsg;      // `message`, `ackmsg`, and keys typed ahead are dropped
using ::info_msg;     // information
using ::info_str;     // the same without a format
using ::message;      // an error, with a beep
using ::message_str;  // the same without a format
using ::msgflag;

extern WINDOW* msgwin;  // null until the line is first used

}  // namespace oldscreen
