// Windows in memory: cells, cursor, change ranges, subwindows, copying and scrolling. Nothing here draws; the
// next refresh does, except that batch runs print what is added as a stream of text.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "curses/curses.h"
#include "curses/extras.h"
#include "lib/ascii.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"

int LINES = 24, COLS = 80, WLINES = 24, WCOLS = 80;
WINDOW* curscr = nullptr;
WINDOW* stdscr = nullptr;

// Where the text stream of a batch run stands.
static struct {
    int row = 0, col = 0;
    // True while nothing stands on the stream's current line. batch_newline then prints no second
    // newline, so empty lines are left out of the stream.
    bool after_newline = true;
} batch;

static void batch_newline() {
    if (!batch.after_newline) std::putchar('\n');
    std::fflush(stdout);
    batch.after_newline = true;
    batch.col = 0;
}

// Brings the stream to the window's cursor.
static void batch_move(const WINDOW* window) {
    // A stream can't go back. From column 10, a cursor at column 4 means a new line and four
    // spaces. A jump over several rows still gives a single newline.
    if (window->cur_col < batch.col || window->cur_row != batch.row) batch_newline();
    batch.row = window->cur_row;
    for (; batch.col < window->cur_col; batch.col++) {
        std::putchar(' ');
        batch.after_newline = false;
    }
}

static void batch_put(cell character) {
    std::putchar(character & A_CHARTEXT);
    _putchar_output = true;
    batch.col++;
    batch.after_newline = false;
}

// For windows that own their cells. All lines lie in one block, and the line pointers can change
// places without moving a cell. The change store holds the first columns, then the last ones, with
// -1 for an unchanged line. Subwindows point into these vectors, so they must not be reallocated
// while subwindows exist.
static void allocate_lines(WINDOW* window) {
    std::size_t lines = window->lines, cols = window->cols;
    window->cells.assign(lines * cols, BLANK);
    window->change_store.assign(2 * lines, -1);
    window->first_changed = window->change_store.data();
    window->last_changed = window->first_changed + lines;
    window->line.resize(lines);
    for (std::size_t i = 0; i < lines; i++) window->line[i] = window->cells.data() + i * cols;
}

// Checks the size and fills in the geometry, but gives the window no lines; newwin and subwin do
// that. The limits come from the 16-bit fields. Negative positions are allowed.
static std::unique_ptr<WINDOW> makenew(int lines, int cols, int beg_row, int beg_col) {
    constexpr int largest = INT16_MAX;
    if (lines <= 0 || cols <= 0 || lines > largest || cols > largest) return nullptr;
    if (std::abs(beg_row) > largest || std::abs(beg_col) > largest) return nullptr;
    auto window = std::make_unique<WINDOW>();
    window->lines = static_cast<std::int16_t>(lines);
    window->cols = static_cast<std::int16_t>(cols);
    window->beg_row = static_cast<std::int16_t>(beg_row);
    window->beg_col = static_cast<std::int16_t>(beg_col);
    // A window and its subwindows form a ring through next_sub; alone, it points to itself.
    window->next_sub = window.get();
    _swflags_(window.get());
    return window;
}

// Points a subwindow's lines and change ranges into its parent's, from the given line of the subwindow on.
static void set_subwin(const WINDOW* parent, WINDOW* sub, int from) {
    int row = sub->beg_row - parent->beg_row;
    sub->col_offset = static_cast<std::int16_t>(sub->beg_col - parent->beg_col);
    sub->first_changed = parent->first_changed + row;
    sub->last_changed = parent->last_changed + row;
    for (int i = from; i < sub->lines; i++) sub->line[i] = parent->line[row + i] + sub->col_offset;
}

// After lines of a window have changed places: its subwindows follow from its cursor line down.
static void _id_subwins(const WINDOW* window) {
    int from = window->beg_row + window->cur_row;
    for (WINDOW* sub = window->next_sub; sub != window; sub = sub->next_sub)
        set_subwin(window, sub, std::max(from - sub->beg_row, 0));
}

static void blank_line(WINDOW* window, int row) {
    std::fill_n(window->line[row], window->cols, BLANK);
}

// The character as this terminal can show it: capitals stand for reverse, underscores for underlined blanks.
static cell displayable(const WINDOW* window, cell character) {
    int code = character & A_CHARTEXT;
    if (code < ' ') character = (character & A_ATTRIBUTES) | (code = ' ');
    // The whole cell is compared, so a letter that brings attribute bits of its own isn't changed.
    if ((window->attrs & A_REVERSE) && !(_avail_attrs & A_REVERSE) && character >= 'a' && character <= 'z')
        return character - 'a' + 'A';
    if ((window->attrs & A_UNDERLINE) && !(_avail_attrs & A_UNDERLINE) && character == ' ') return '_';
    return character;
}

// Past the end of a line: to the next one, scrolling or wrapping at the bottom.
static void next_line(WINDOW* window) {
    window->cur_col = 0;
    if (++window->cur_row < window->lines) return;
    // Without scrolling the cursor wraps to the top. Batch runs do so too, since their text has
    // already gone out.
    if (!window->scroll_ok || _batched) {
        window->cur_row = 0;
        return;
    }
    // Back onto the last line first, because scroll saves the cursor and returns to it.
    window->cur_row--;
    scroll(window);
    // A full-screen window takes the terminal along, so curscr keeps matching what the terminal
    // shows.
    if ((window->flags & W_FULL_SCREEN) && curscr->scroll_ok && window != curscr) scroll(curscr);
}

// When the driver adds a return to each newline, the terminal's cursor is in column 0 after one,
// and the window's record has to follow.
static void scrolled_terminal(WINDOW* window) {
    if (newline_returns()) window->cur_col = 0;
}

// The tests build on each other: a window that misses the right edge gets no flag, and one that
// doesn't start in column 0 can't be full screen or full line. The last flag also needs a terminal
// that can insert and delete lines.
void _swflags_(WINDOW* window) {
    window->flags = 0;
    if (window->beg_col + window->cols < WCOLS) return;
    window->flags |= W_RIGHT_EDGE;
    if (window->beg_row + window->lines >= LINES) window->flags |= W_BOTTOM;
    if (window->beg_col != 0) return;
    if (window->beg_row == 0 && window->lines >= LINES) window->flags |= W_FULL_SCREEN;
    if (cur_term && cur_term->str("il1") && cur_term->str("dl1")) window->flags |= W_FULL_LINE;
}

// Zero lines or columns mean the rest of the screen from the given position. Returns null for a
// size or position that makenew refuses. The caller owns the window and ends it with delwin.
WINDOW* newwin(int lines, int cols, int beg_row, int beg_col) {
    auto window = makenew(lines ? lines : LINES - beg_row, cols ? cols : COLS - beg_col, beg_row, beg_col);
    if (!window) return nullptr;
    allocate_lines(window.get());
    return window.release();
}

WINDOW* subwin(WINDOW* parent, int lines, int cols, int beg_row, int beg_col) {
    // The limits come from the window that was passed, before the climb to the owner of the cells.
    // In a subwindow at column 7 with 4 columns, zero columns from column 8 mean 11 - 8 = 3.
    int last_row = parent->beg_row + parent->lines, last_col = parent->beg_col + parent->cols;
    if (!lines) lines = last_row - beg_row;
    if (!cols) cols = last_col - beg_col;
    if (beg_row < parent->beg_row || beg_col < parent->beg_col) return nullptr;
    if (beg_row + lines > last_row || beg_col + cols > last_col) return nullptr;
    auto window = makenew(lines, cols, beg_row, beg_col);
    if (!window) return nullptr;
    // A subwindow of a subwindow shares the cells of the window that owns them.
    while (parent->parent) parent = parent->parent;
    window->parent = parent;
    window->next_sub = parent->next_sub;
    // set_subwin writes into these entries, so they have to exist before the call.
    window->line.resize(lines);
    set_subwin(parent, window.get(), 0);
    return parent->next_sub = window.release();
}

// A subwindow is only taken out of the ring, and its cells stay with the owner. An owner first
// deletes its subwindows, whose lines point into its cells, so pointers to them are invalid
// afterwards. Null is accepted.
void delwin(WINDOW* window) {
    std::unique_ptr<WINDOW> owned(window);
    if (!window) return;
    WINDOW* before = window;
    while (before->next_sub != window) before = before->next_sub;
    if (window->parent) {
        before->next_sub = window->next_sub;
    } else {
        while (window->next_sub != window) delwin(window->next_sub);
    }
}

int wmove(WINDOW* window, int row, int col) {
    // A column left of the line borrows from the row: in a window of 10 columns, (1, -1) becomes
    // (0, 9), and (0, 10) becomes (1, 0) below.
    for (; col < 0; row--) col += window->cols;
    row += col / window->cols;
    // A target outside leaves the cursor where it was.
    if (row < 0 || row >= window->lines) return 0;
    window->cur_row = static_cast<std::int16_t>(row);
    window->cur_col = static_cast<std::int16_t>(col % window->cols);
    return 1;
}

// Stores nothing: it compares with the old cell and marks the change. Callers must therefore write
// the cell after this call, not before.
void set_ch(WINDOW* window, int row, int col, cell character) {
    if (window->line[row][col] != character) touchline(window, row, col, col);
}

static void put_next(WINDOW* window, cell value) {
    value |= window->attrs;
    set_ch(window, window->cur_row, window->cur_col, value);
    window->line[window->cur_row][window->cur_col] = value;
    if (++window->cur_col >= window->cols) next_line(window);
}

int waddch(WINDOW* window, int character) {
    // A negative character code arrives sign-extended.
    cell value = static_cast<std::uint16_t>(character);
    // -23 arrives as 0xFFE9, and its high byte would pass for attributes; the mask leaves 0xE9.
    if (value > 0xFEFF) value &= A_CHARTEXT;
    if (_batched) batch_move(window);
    switch (value) {
        // Stops at column 0 and doesn't go back to the previous line.
        case '\b': window->cur_col = static_cast<std::int16_t>(std::max(window->cur_col - 1, 0)); return 1;
        case '\t':
            // At least one blank, up to the next multiple of 8: from column 1 it writes seven. At
            // the end of a line the wrap to column 0 ends the loop as well.
            do {
                if (!waddch(window, ' ')) return 0;
            } while (window->cur_col % 8);
            return 1;
        case '\n':
            if (_batched) {
                // The row recorded for the stream stays behind here. The next batch_move sees the
                // difference and calls batch_newline again, which prints nothing because the line
                // is still empty.
                batch_newline();
            } else {
                wclrtoeol(window);
            }
            next_line(window);
            return 1;
        case '\r': window->cur_col = 0; return 1;
    }
    value = displayable(window, value);
    // Printed before put_next moves the cursor, while stream and window stand at the same column.
    if (_batched) batch_put(value);
    put_next(window, value);
    return 1;
}

void waddstr(WINDOW* window, std::string_view text) {
    if (_multi_byte_data != 'M' || _batched || is_ascii(text)) {
        for (unsigned char character : text) waddch(window, character);
        return;
    }
    // waddch cuts its argument to 16 bits and masks the highest values, so cells with more than
    // character bits go straight to put_next. Plain ones still need waddch for control characters.
    for (const cell character : cells_of(text))
        if (character <= A_CHARTEXT)
            waddch(window, static_cast<int>(character));
        else
            put_next(window, character);
}

void wattrset(WINDOW* window, int attrs) {
    window->attrs = attrs & A_ATTRIBUTES;
}
void wattron(WINDOW* window, int attrs) {
    window->attrs |= attrs & A_ATTRIBUTES;
}
void wattroff(WINDOW* window, int attrs) {
    window->attrs &= ~(attrs & A_ATTRIBUTES);
}

// Marks the rest of the line as changed even where it was blank already. The cursor stays.
void wclrtoeol(WINDOW* window) {
    _attroff();
    cell* line = window->line[window->cur_row];
    std::fill(line + window->cur_col, line + window->cols, BLANK);
    touchline(window, window->cur_row, window->cur_col, window->cols - 1);
}

void wclrtobot(WINDOW* window) {
    _attroff();
    // The first line is cleared from the cursor on, later ones from column 0. In contrast to
    // wclrtoeol, cells that are already blank aren't marked.
    for (int row = window->cur_row, first = window->cur_col; row < window->lines; row++, first = 0) {
        for (int col = first; col < window->cols; col++) {
            set_ch(window, row, col, BLANK);
            window->line[row][col] = BLANK;
        }
    }
}

void werase(WINDOW* window) {
    _attroff();
    for (int row = 0; row < window->lines; row++) blank_line(window, row);
    touchwin(window);
    window->cur_row = window->cur_col = 0;
}

int wclear(WINDOW* window) {
    werase(window);
    window->clear_ok = true;
    return 1;
}

// Widens the line's range to take in the new columns: 3 to 5 touched at 8 becomes 3 to 8. An
// unchanged line takes both ends as they are. The offset turns a subwindow's columns into the
// owner's, because both use the same entry.
void touchline(WINDOW* window, int row, int first_col, int last_col) {
    auto first = static_cast<std::int16_t>(first_col + window->col_offset);
    auto last = static_cast<std::int16_t>(last_col + window->col_offset);
    bool unchanged = window->first_changed[row] == -1;
    if (unchanged || first < window->first_changed[row]) window->first_changed[row] = first;
    if (unchanged || last > window->last_changed[row]) window->last_changed[row] = last;
}

void touchwin(WINDOW* window) {
    for (int row = 0; row < window->lines; row++) touchline(window, row, 0, window->cols - 1);
}

void touchwin23(WINDOW* window) {
    // A window as tall as the screen keeps its last line out: with 24 lines, rows 0 to 22 are
    // marked.
    int lines = window->lines >= LINES ? window->lines - 1 : window->lines;
    for (int row = 0; row < lines; row++) touchline(window, row, 0, window->cols - 1);
}

// Works out the common rectangle in screen coordinates. Windows of 3 by 4 at (1, 1) and (2, 3)
// share rows 2 to 3 and columns 3 to 4. Without a common row the loop doesn't run.
void overwrite(const WINDOW* source, WINDOW* destination) {
    int top = std::max(source->beg_row, destination->beg_row);
    int bottom = std::min(source->beg_row + source->lines, destination->beg_row + destination->lines);
    int left = std::max(source->beg_col, destination->beg_col);
    int right = std::min(source->beg_col + source->cols, destination->beg_col + destination->cols);
    if (left >= right) return;
    for (int row = top; row < bottom; row++) {
        const cell* from = source->line[row - source->beg_row] + (left - source->beg_col);
        std::copy_n(from, right - left,
                    destination->line[row - destination->beg_row] + (left - destination->beg_col));
        touchline(destination, row - destination->beg_row, left - destination->beg_col,
                  right - 1 - destination->beg_col);
    }
}

int wdeleteln(WINDOW* window) {
    int from = window->cur_row;
    // A subwindow covers just part of the owner's lines, so its cells are copied and its pointers
    // stay. An owner rotates its pointers: the deleted line comes last and is blanked for reuse.
    if (window->parent) {
        for (int row = from; row < window->lines - 1; row++)
            std::copy_n(window->line[row + 1], window->cols, window->line[row]);
    } else {
        std::rotate(window->line.begin() + from, window->line.begin() + from + 1, window->line.end());
    }
    blank_line(window, window->lines - 1);
    for (int row = from; row < window->lines; row++) touchline(window, row, 0, window->cols - 1);
    // The subwindows still point at the lines' old places and have to be set again.
    if (!window->parent) _id_subwins(window);
    return 1;
}

void winsertln(WINDOW* window) {
    int from = window->cur_row;
    if (window->parent) {
        // From the bottom up, so that each line is copied before it is overwritten.
        for (int row = window->lines - 1; row > from; row--)
            std::copy_n(window->line[row - 1], window->cols, window->line[row]);
    } else {
        // The last line's storage moves to the cursor, where it is blanked; its text is lost.
        std::rotate(window->line.begin() + from, window->line.end() - 1, window->line.end());
    }
    blank_line(window, from);
    for (int row = from; row < window->lines; row++) touchline(window, row, 0, window->cols - 1);
    if (!window->parent) _id_subwins(window);
}

// Moves the contents up by one line and keeps the cursor position. Returns 0 and does nothing
// unless scroll_ok is set. For curscr a newline goes to the terminal as well, so the record and
// the screen move together.
int scroll(WINDOW* window) {
    if (!window->scroll_ok) return 0;
    int row = window->cur_row, col = window->cur_col;
    wmove(window, 0, 0);
    wdeleteln(window);
    wmove(window, window->lines - 1, 0);
    wclrtoeol(window);
    wmove(window, row, col);
    if (window == curscr) {
        _putchar('\n');
        scrolled_terminal(window);
    }
    return 1;
}

// Copies cells instead of moving pointers, so subwindows stay valid without an update. It sends
// nothing to the terminal; for curscr it just corrects the recorded column.
int scroll_down(WINDOW* window) {
    if (!window->scroll_ok) return 0;
    for (int row = window->lines - 1; row > 0; row--)
        std::copy_n(window->line[row - 1], window->cols, window->line[row]);
    blank_line(window, 0);
    touchwin(window);
    if (window == curscr) scrolled_terminal(window);
    return 1;
}
