// The steps of a pick list's cursor.
#include "mail/desk/picking/pick_cursor.h"

#include <algorithm>

int pick_cursor::entry_at(int at_row, int at_column) const {
    if (at_row < 0 || at_row >= rows || at_column < 0 || at_column >= columns) return -1;
    const int entry = top + at_column * rows + at_row;
    return entry < count ? entry : -1;
}

bool pick_cursor::move_to(int at_row, int at_column) {
    if (entry_at(at_row, at_column) < 0) return false;
    cursor_row = at_row;
    cursor_column = at_column;
    return true;
}

void pick_cursor::up() {
    if (move_to(cursor_row - 1, cursor_column)) return;
    while (entry_at(cursor_row + 1, cursor_column) >= 0) cursor_row++;
}

void pick_cursor::down() {
    if (!move_to(cursor_row + 1, cursor_column)) cursor_row = 0;
}

void pick_cursor::left() {
    if (move_to(cursor_row, cursor_column - 1)) return;
    if (page_precedes()) return previous_page();
    cursor_row = std::max(cursor_row - 1, 0);
    move_to(cursor_row, columns - 1);
}

void pick_cursor::right() {
    if (move_to(cursor_row, cursor_column + 1)) return;
    if (cursor_column == columns - 1 && page_follows()) return next_page();
    if (!move_to(cursor_row + 1, 0)) cursor_column = 0;
}

void pick_cursor::start_page(int entry) {
    top = entry;
    cursor_row = cursor_column = 0;
}

void pick_cursor::previous_page() {
    if (page_precedes()) start_page(std::max(top - page_size(), 0));
}

// The last page is a full one, so it repeats entries of the page before.
void pick_cursor::next_page() {
    if (page_follows()) start_page(std::min(top + page_size(), count - page_size()));
}

void pick_cursor::show_entry(int entry) {
    top = entry - entry % page_size();
    cursor_row = (entry - top) % rows;
    cursor_column = (entry - top) / rows;
}
