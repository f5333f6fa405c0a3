// The paint window: the part of the canvas that it shows, the cursor, and the mode line below.
#pragma once

#include <optional>

#include "painter/report/model/model.h"

namespace painter::report {

// --- drawing ---

void show_scr();
void mode(bool inserting = false);  // the mode line, and the help text on the message line

void showtext();                 // pages the painted text
void whatsect();                 // names the section of the object under the cursor
std::optional<int> whichline();  // lists the painted text and asks for the number of a line

// --- the cursor; the view follows it. While an object is carried it stays on its row. ---

void start_cursor();
void follow_cursor();
int view_left();  // the first and the last column of the view to which the cursor can go
int view_right();

void uparrow();
void downarrow();
void leftarrow();
void rightarrow();
void newline();
void uppage();
void downpage();
void next_prev(int direction);  // to the next or previous item in the view
void mouse_move();

}  // namespace painter::report
