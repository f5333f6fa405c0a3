// Small services that the desk's screens share. Rows and columns count from 1.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "curses/curses.h"

// Asks for a text in a field; `width` 0 reaches to column 80. An empty answer takes the default. Gives the
// answer's length, or the key code: -1 to -5, or -7 for Up and Left. Without `underlined` the default is not
// shown first.
int getdanswer(WINDOW* window, int row, int column, int width, std::string_view default_answer,
               std::string& answer, bool underlined = true);
void clr_mail(WINDOW* window, int first_row, int last_row);
// Rows 3 to 20 get the lines from `top` on.
void display_subject(WINDOW* window, std::span<const std::string> lines, std::size_t top);
// Gives a child program the whole screen. One that is not of this system gets a terminal window under X.
bool do_mail_child(const std::vector<std::string>& arguments, bool is_foreign);
