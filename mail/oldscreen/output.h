// Texts, lines and boxes of the mail program's screens, drawn straight into windows of the screen library.
// Every call refreshes its window, and starts the screen library when nobody has yet.
//
// Rows and columns are those of the terminal and count from 1, whatever window they lie in. Where a text has
// row 0 or column 0, it goes to the window's cursor.
#pragma once

#include <string_view>

#include "curses/extras.h"

namespace oldscreen {

// From here on the message calls, child programs, notices and hot keys of the libraries below use this layer
// in place of the display interface. Draws nothing yet.
void install();
void startcurses();   // installs the layer and takes the terminal
void wstartcurses();  // the same with the wide mode allowed

void display(cell attributes, int row, int col, std::string_view text);
void wdisplay(WINDOW* window, cell attributes, int row, int col, std::string_view text);
// Cut or padded to the width.
void sdisplay(cell attributes, int row, int col, std::string_view text, int width);
void wsdisplay(WINDOW* window, cell attributes, int row, int col, std::string_view text, int width);
void dispnumb(cell attributes, int row, int col, unsigned number);
void sdispnumb(cell attributes, int row, int col, unsigned number, int width);

// Clears rows, the whole window for row 0. The sides of a box stay unless the rows reach the window's bottom.
void clr_ft(WINDOW* window, int first_row, int last_row);
void clr_scr();
void clr_eos(int row, int col);
void clr_line(int row);
void clr_eol(int row, int col);
void cursor(int row, int col);

// A box, or a line where the rows or the columns are equal; row1 0 is the window's border. Lines that meet
// are joined (see `box_no_cross`).
void draw_box(WINDOW* window, int row1, int row2, int col1, int col2);
void draw_dbox(WINDOW* window, int row1, int row2, int col1, int col2);

// The look of a field at rest and of the one that is being edited.
cell norm_attr();
cell und_attr();
void underline(WINDOW* window, int row, int col, int count);  // an empty field

void ref_all(WINDOW* window);  // draws the window, which may be null, and the message line anew

}  // namespace oldscreen
