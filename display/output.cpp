// Texts, boxes and the text cursor: thin layers over fields.
#include <algorithm>

#include "curses/pass_through.h"
#include "curses/x11/x11.h"
#include "display/client/services.h"
#include "display/internal.h"
#include "display/text_width.h"
#include "lib/ascii.h"
#include "lib/program_hooks.h"
#include "lib/text.h"

int di_cmp_fp(double a, double b) {
    const double difference = a - b;
    if (difference > 0.000001) return 1;
    return difference < -0.000001 ? -1 : 0;
}

void disp_text(di_window* window, std::uint32_t flags, int row, int col, std::string_view text) {
    disp_text_fp(window, flags, row, col, text);
}

void disp_text_ex(di_window* window, std::uint32_t flags, int row, int col, std::string_view text, int length,
                  int size_percent, std::uint16_t foreground, std::uint16_t background) {
    disp_text_fp(window, flags, row, col, text, length, size_percent, foreground, background);
}

// A negative coordinate leaves that one as it is, so row -1 and col -1 continue where the last
// text ended.
static void set_cursor(di_window* window, double row, double col) {
    if (row >= 0) window->cursor_row = di_cells(row);
    if (col >= 0) window->cursor_col = di_cells(col);
}

// Nothing here checks the window's width: a long text can leave the cursor column beyond the right
// edge.
static void advance_cursor(di_window* window, double columns) {
    window->cursor_col = di_cells(window->cursor_col + columns);
}

// A TAB at the start of a piece of text moves it right.
static std::string_view skip_tabs(di_window* window, std::string_view piece) {
    // Each leading TAB adds a fixed 4 columns and doesn't go to a tab stop: from column 3, one TAB
    // leads to 7. TABs further inside the text stay in it.
    while (piece.starts_with('\t')) {
        advance_cursor(window, 4);
        piece.remove_prefix(1);
    }
    return piece;
}

// Splits the text at line feeds. Finished lines go through disp_text_sz, which takes whole
// columns; what follows the last line feed becomes a field of its own here and may have a
// fractional length.
void disp_text_fp(di_window* window, std::uint32_t flags, double row, double col, std::string_view text,
                  double length, int size_percent, std::uint16_t foreground, std::uint16_t background) {
    if (!window && !(window = di_get_std_win())) return;
    set_cursor(window, row, col);
    // 0 stands for "no length given"; each line is then as wide as its own text. A fraction is cut
    // for finished lines: 10.5 gives them 10 columns.
    const std::size_t given_length = length > 0 ? static_cast<std::size_t>(length) : 0;
    bool one_line = true;
    // For "ab\ncd" the loop shows "ab" and leaves "cd" for the code below, with one_line now
    // false.
    for (std::size_t end; (end = text.find('\n')) != text.npos; one_line = false) {
        const std::string_view piece = skip_tabs(window, text.substr(0, end));
        if (!piece.empty())
            disp_text_sz(window, flags, -1, -1, piece,
                         given_length ? static_cast<int>(given_length) : text_width(piece));
        // A new line starts at column 0, not at the column where the text began. Below the last
        // row it goes on at row 0: in a window of 24 rows, row 23 is followed by row 0.
        window->cursor_col = 0;
        if (++window->cursor_row >= window->height) window->cursor_row = 0;
        text.remove_prefix(end + 1);
    }
    text = skip_tabs(window, text);
    // Reached with nothing left when the text is empty or ends in a line feed or TABs; the cursor
    // has still moved.
    if (text.empty()) return;
    if (length <= 0) length = text_width(text);
    // Control characters must not get into a field, and disp_text_sz cuts or replaces them.
    if (std::ranges::any_of(text, is_below_blank)) {
        disp_text_sz(window, flags, -1, -1, text, static_cast<int>(length));
        return;
    }
    const int at_row = window->cursor_row, at_col = window->cursor_col;
    // Plain blanks need no field: clearing the area looks the same. Flags other than
    // di_fld_permanent would be lost that way, so such blanks still become a field.
    if (one_line && (flags & ~di_fld_permanent) == 0 && text.find_first_not_of(' ') == text.npos) {
        disp_clear_area_fp(window, at_row, at_col, 1, length, di_clear_all, foreground, background);
        advance_cursor(window, length);
        return;
    }
    di_field* field = define_field_fp(di_text_field, window, 0, flags, 1, length, at_row, at_col,
                                      size_percent, foreground, background);
    // Without a given length the field was measured from this very text, so there is nothing to
    // cut. Go on with the returned pointer only; when it is null, the cursor stays where it was.
    field = activate_field(field, given_length ? text_of_width(text, given_length) : text);
    if (!field) return;
    advance_cursor(window, field->width_fp);
    disp_refresh(window);
}

// The text is formatted before it is split, so line feeds and leading TABs that come from the
// arguments work like those in the format.
void disp_textf(di_window* window, std::uint32_t flags, int row, int col, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    disp_text(window, flags, row, col, text);
}

// Shows a single line in a field of `length` columns. The cursor is set before the length is
// checked, so a length of 0 draws nothing but still moves it.
void disp_text_sz(di_window* window, std::uint32_t flags, int row, int col, std::string_view text,
                  int length) {
    if (!window && !(window = di_get_std_win())) return;
    set_cursor(window, row, col);
    // A longer field is cut to 511 columns without notice: 600 becomes 511.
    length = std::min(length, 511);
    if (length <= 0) return;
    // The count of 3 is needed because the set itself holds a NUL, at which a plain C string would
    // end. "ab\rcd" shows only "ab".
    std::string shown(text.substr(0, text.find_first_of(std::string_view("\n\r\0", 3))));
    std::ranges::replace_if(shown, is_below_blank, ' ');
    shown = zorclient_mode ? fitted(shown, length) : fitted_columns(shown, length);
    di_field* field =
        define_field(di_text_field, window, 0, flags, 1, length, window->cursor_row, window->cursor_col);
    field = activate_field(field, shown);
    if (!field) return;
    advance_cursor(window, field->width_fp);
    disp_refresh(window);
}

// Writes at the cursor of the standard window, so texts from successive calls follow each other.
void dtext(std::uint32_t flags, std::string_view text) {
    disp_text(nullptr, flags, -1, -1, text);
}

void dtextf(std::uint32_t flags, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    dtext(flags, text);
}

void dclear() {
    disp_clear(nullptr);
}

void dmove(int row, int col) {
    disp_move(nullptr, row, col);
}

void drefresh() {
    disp_refresh(nullptr);
}

// The window's own cursor is set first, since the back end gets only the window and no
// coordinates.
void disp_move(di_window* window, int row, int col) {
    if (!window && !(window = di_get_std_win())) return;
    set_cursor(window, row, col);
    di_tell(&di_back_end_operations::move_cursor, window);
}

// Takes std_win as it stands, not di_get_std_win as the drawing functions do; without one there is
// nothing to refresh.
void disp_refresh(di_window* window) {
    if (window || (window = std_win)) di_tell(&di_back_end_operations::refresh, window);
}

// A program with its own screens redraws everything itself and isn't told `clear`.
void disp_refresh_all(int clear) {
    if (hooks.own_screens) return hooks.own_refresh_all();
    if (main_win) di_tell(&di_back_end_operations::refresh_all, clear);
}

void disp_flush() {
    di_tell(&di_back_end_operations::flush);
}

// The order matters: a program with its own screens beeps before the batch and output flags are
// looked at, and the terminal gets the character only when there are no X windows.
void disp_beep() {
    if (hooks.own_screens) return beep();
    if (_batched || _no_output) return;
    if (x_windows) return x_beep();
    slave_off();
    std::fputc('\a', stdout);
    flush_terminal();
}

void disp_clear_ok(int flag) {
    di_tell(&di_back_end_operations::clear_on_refresh, flag);
}

void disp_box(di_window* window, std::uint32_t flags, int row, int col, int height, int width) {
    disp_box_fp(window, {}, flags, row, col, height, width);
}

void disp_box_ex(di_window* window, std::string_view label, std::uint32_t flags, int row, int col, int height,
                 int width) {
    disp_box_fp(window, label, flags, row, col, height, width);
}

// Unlike the text functions, this doesn't turn to the standard window when it gets null; it draws
// nothing.
void disp_box_fp(di_window* window, std::string_view label, std::uint32_t flags, double row, double col,
                 double height, double width, std::uint16_t foreground, std::uint16_t background) {
    if (_batched || !window) return;
    if (di_character_mode()) {
        // In character mode a size of 0 or less reaches to the window's edge: row 4 in a window of
        // 24 rows gives a height of 20. Elsewhere such a box isn't drawn.
        if (height <= 0) height = window->height - row;
        if (width <= 0) width = window->width - col;
    }
    if (height <= 0 || width <= 0) return;
    // Sizes are compared with di_cmp_fp's tolerance, so a rounding error doesn't make a full box
    // look smaller than its window.
    const bool whole_window = di_same(row, 0) && di_same(col, 0) &&
                              di_cmp_fp(height, window->height_fp) >= 0 &&
                              di_cmp_fp(width, window->width_fp) >= 0;
    if (di_client_mode() && whole_window) return;
    disp_clear_area_fp(window, row, col, 1, width, di_clear_all, 0, 0);
    // The last row of a box at row 2 with height 5 is 2 + 5 - 1 = 6. With height 1 it is the first
    // row, already cleared.
    if (di_cmp_fp(height, 1) > 0)
        disp_clear_area_fp(window, row + height - 1, col, 1, width, di_clear_fields, 0, 0);
    di_field* box =
        define_field_fp(di_box_field, window, 0, flags, height, width, row, col, 0, foreground, background);
    // A default string_view, as disp_box passes, has a null data pointer; the field gets an empty
    // text with a real one instead.
    activate_field(box, label.data() ? label : std::string_view(""));
}

// The workstation client draws text cursors of its own; elsewhere the terminal's cursor serves.
void di_cursor_create(di_cursor& cursor) {
    if (cursor.window) di_tell(&di_back_end_operations::create_cursor, cursor.window);
}

void di_cursor_destroy(di_cursor& cursor) {
    if (cursor.window) di_tell(&di_back_end_operations::destroy_cursor, cursor.window);
}

void di_cursor_pos(di_window* window, int row, int col) {
    if (!window && !(window = di_get_std_win())) return;
    di_tell(&di_back_end_operations::place_cursor, window, row, col);
    // On a terminal the cursor shows only once the window's own cursor is moved there and the
    // window refreshed.
    if (!di_character_mode()) return;
    disp_move(window, row, col);
    disp_refresh(window);
}

static std::pair<int, int> terminal_cursor() {
    int row = 0, col = 0;
    // The operation is called directly, so its pointer is checked here. Where there is no terminal
    // cursor to ask, the answer is row 0, column 0.
    if (main_win && di_character_mode() && di_back_end().terminal_cursor)
        di_back_end().terminal_cursor(row, col);
    return {row, col};
}

int di_get_curr_x() {
    return terminal_cursor().second;
}

int di_get_curr_y() {
    return terminal_cursor().first;
}

void di_set_curr_yx(int row, int col) {
    di_tell(&di_back_end_operations::set_terminal_cursor, row, col);
}

std::string di_load_bitmap(const std::string& path, std::string_view, int) {
    return di_client_mode() ? di_serv_encode_file(true, path) : "";  // only the client shows pictures
}
