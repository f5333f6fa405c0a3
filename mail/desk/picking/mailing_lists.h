// Choosing, making, changing and deleting mailing lists. Questions stand on rows 22 and 23 of the window.
#pragma once

#include <string>

#include "curses/curses.h"

struct mailing_list {
    std::string name;  // empty: none
    bool is_private = false;

    std::string path() const;
};

extern mailing_list current_list;

bool select_list();             // true when the chosen list has become the current one
bool new_list(WINDOW* window);  // likewise
bool del_list(WINDOW* window);  // true when a list was removed
void add_to_list();             // of the current list
void del_from_list();
void display_list(WINDOW* window, const mailing_list& list);  // its members, on rows 5 to 19
