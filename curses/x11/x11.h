// The terminal in an X11 window of the program's own. The refresh keeps curscr as it does for any terminal,
// and sends nothing; the window then draws what has changed there. Without a window all calls do nothing.
#pragma once

#include <string>

extern bool x_windows;  // the window is open
extern std::string x_disp_name;

int x_setup(const std::string& display_name);  // 0, also when it is open already; -1 without that display
bool x_open_display();                         // that of DISPLAY, unless the run is a batch run
void x_endwin();

void x_refresh();  // shows curscr
void x_make_wide();
void x_make_norm();
void x_beep();

// As wgetch. A lost connection is the end of the input.
int x_getchar();
void x_drop_keys();  // and clicks, that have been typed or pasted, and not read yet
int x_descriptor();  // where they come from
// What is left of a pasted text doesn't become keys. Gives those that it would have been.
std::string x_drop_paste();
