/*
 * Writes, clears and frames cells of a window for callers who give terminal positions. These are
 * turned by `own_row` and `own_col` into places counted from 0 inside the window, which is what
 * `put_text` and the band clearing expect. Texts end up in `add_text`, which starts at the
 * window's cursor, so the move must come first. Calls without a window argument draw on `stdscr`,
 * fetched through `standard_window` so that the screen library is running by then.
 */
#include "mail/oldscreen/output.h"

#include <algorithm>
#include <string>

#include "display/character/character.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "mail/oldscreen/internal.h"
#include "mail/oldscreen/message_line.h"

namespace oldscreen {

static WINDOW* standard_window() {
    need_screen();
    return stdscr;
}

// False for a place outside the window.
static bool move_to(WINDOW* window, int row, int col) {
    return row == 0 || col == 0 || move_within(window, own_row(window, row), own_col(window, col));
}

// Cut at the window's edge, behind which it would go on in the next row.
static void add_text(WINDOW* window, cell attributes, std::string_view text) {
    // With the cursor in column 70 of an 80-column window, 10 columns are left. In batch mode the
    // text is passed on uncut.
    if (!_batched) text = text_in_columns(text, static_cast<std::size_t>(window->cols - window->cur_col));
    wattron(window, attributes);
    waddstr(window, text);
    wattroff(window, attributes);
}

void put_text(WINDOW* window, cell attributes, int row, int col, std::string_view text) {
    if (move_within(window, row, col)) add_text(window, attributes, text);
}

void wdisplay(WINDOW* window, cell attributes, int row, int col, std::string_view text) {
    if (move_to(window, row, col)) add_text(window, attributes, text);
    wrefresh(window);
}

// Exactly `width` cells from the column on, whatever control characters a stranger's text holds.
static std::string as_cells(std::string_view text, int col, std::size_t width) {
    constexpr std::size_t tab_stop = 8;
    std::string cells;
    for (std::size_t at = 0; at < text.size(); at++) {
        if (text[at] == '\t') {
            // Tab stops count from the window's left edge, not from the start of the text: a text
            // at column 3 with two letters written gets 8 - 5 % 8 = 3 blanks and goes on at column
            // 8.
            cells.append(tab_stop - static_cast<std::size_t>(col + text_columns(cells)) % tab_stop, ' ');
        } else {
            // The cast matters where `char` is signed: bytes from 0x80 on, as in UTF-8 letters,
            // would be negative and turn into blanks.
            cells += static_cast<unsigned char>(text[at]) < ' ' ? ' ' : text[at];
        }
    }
    return fitted_columns(cells, width);
}

void wsdisplay(WINDOW* window, cell attributes, int row, int col, std::string_view text, int width) {
    // The move must stay the first condition, because `cur_col` is read afterwards to place the
    // tab stops.
    if (move_to(window, row, col) && width > 0)
        add_text(window, attributes, as_cells(text, window->cur_col, static_cast<std::size_t>(width)));
    wrefresh(window);
}

void display(cell attributes, int row, int col, std::string_view text) {
    wdisplay(standard_window(), attributes, row, col, text);
}

void sdisplay(cell attributes, int row, int col, std::string_view text, int width) {
    wsdisplay(standard_window(), attributes, row, col, text, width);
}

void dispnumb(cell attributes, int row, int col, unsigned number) {
    display(attributes, row, col, std::to_string(number));
}

void sdispnumb(cell attributes, int row, int col, unsigned number, int width) {
    sdisplay(attributes, row, col, std::to_string(number), width);
}

// --- clearing ---

static void clear_band(WINDOW* window, int first, int last) {
    if (first > last) return;
    // The first row decides for the whole band. The width check keeps `cols - 2` from going
    // negative.
    const bool boxed = has_left_border(window, first) && window->cols >= 2;
    for (int row = first; row <= last; row++) {
        if (boxed) {
            put_text(window, 0, row, 1, std::string(static_cast<std::size_t>(window->cols - 2), ' '));
        } else {
            window->clear_ok = false;
            wmove(window, row, 0);
            wclrtoeol(window);
        }
    }
}

static void clear_to_bottom(WINDOW* window, int first) {
    // Such a window covers the message line too, so a pending error is confirmed before it is
    // wiped out.
    if (window->beg_row + window->lines >= LINES) ackmsg();
    if (first == 0) return void(wclear(window));
    window->clear_ok = false;
    if (wmove(window, first, 0)) wclrtobot(window);
}

// A band that stops above the window's last row is cleared row by row, which spares the box's
// sides. In a window of 10 rows, own rows 3 to 8 go that way, while 3 to 9 includes the last row
// and clears everything from row 3 down. A first row above the window counts as its top row.
void clr_ft(WINDOW* window, int first_row, int last_row) {
    const bool whole = first_row == 0 || last_row == 0;
    const int first = whole ? 0 : std::max(own_row(window, first_row), 0);
    if (!whole && own_row(window, last_row) < window->lines - 1) {
        clear_band(window, first, own_row(window, last_row));
    } else {
        clear_to_bottom(window, first);
    }
    wrefresh(window);
}

void clr_scr() {
    wclear(standard_window());
    wrefresh(stdscr);
}

void clr_eos(int row, int col) {
    if (wmove(standard_window(), row - 1, col - 1)) wclrtobot(stdscr);
    wrefresh(stdscr);
}

void clr_eol(int row, int col) {
    if (wmove(standard_window(), row - 1, col - 1)) wclrtoeol(stdscr);
    wrefresh(stdscr);
}

void clr_line(int row) {
    clr_eol(row, 1);
}

void cursor(int row, int col) {
    wmove(standard_window(), row - 1, col - 1);
    wrefresh(stdscr);
}

// --- boxes and fields ---

static void draw_lines(WINDOW* window, int row1, int row2, int col1, int col2, int style) {
    if (_batched) return;
    // Row 0 selects the window's border; the other three positions are then ignored.
    if (row1 == 0) {
        di_curses_draw_box(window, 0, 0, 0, 0, style);
    } else {
        di_curses_draw_box(window, own_row(window, row1), own_row(window, row2), own_col(window, col1),
                           own_col(window, col2), style);
    }
    wrefresh(window);
}

void draw_box(WINDOW* window, int row1, int row2, int col1, int col2) {
    draw_lines(window, row1, row2, col1, col2, 0);
}

void draw_dbox(WINDOW* window, int row1, int row2, int col1, int col2) {
    draw_lines(window, row1, row2, col1, col2, box_double);
}

cell norm_attr() {
    return _draw_data_borders ? A_DATA_AREA : 0;
}

cell und_attr() {
    return editing_attributes();
}

void underline(WINDOW* window, int row, int col, int count) {
    const bool at_cursor = row == 0 || col == 0;
    row = at_cursor ? window->cur_row : own_row(window, row);
    col = at_cursor ? window->cur_col : own_col(window, col);
    // Needed before `window->line` is indexed below. It also covers a cursor place, which skips
    // the conversion.
    if (row < 0 || col < 0 || row >= window->lines || col >= window->cols) return;
    wattrset(window, 0);
    put_text(window, und_attr(), row, col, std::string(static_cast<std::size_t>(std::max(count, 0)), ' '));
    // Comes after the blanks, which would otherwise overwrite the cell, and adds the border to
    // what the cell holds by then. Only the field's first cell gets it.
    if (_draw_data_borders) put_cell(window, row, col, window->line[row][col] | A_LEFT_BORDER);
    wrefresh(window);
}

void ref_all(WINDOW* window) {
    // The message window is left out when it is the one passed in, so that it is not drawn twice.
    for (WINDOW* shown : {window, msgwin != window ? msgwin : nullptr}) {
        if (!shown) continue;
        // Marks the whole window as changed; a plain refresh would send only what differs from the
        // last one.
        touchwin(shown);
        wrefresh(shown);
    }
}

}  // namespace oldscreen
