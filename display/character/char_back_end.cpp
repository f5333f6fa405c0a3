// The character back end, as the display interface calls it: the screen library on a terminal.
#include <cstdio>

#include "display/character/character.h"

static void start() {
    winitscr();
    DISP_COLS = COLS;
    DISP_LINES = LINES;
    DISP_WCOLS = WCOLS;
    DISP_WLINES = WLINES;
    keypad(stdscr, true);
    nonl();
    cbreak();
    noecho();
    def_prog_mode();
}

static void resize(bool wide) {
    if (wide) {
        make_wide_scr();
    } else {
        make_norm_scr();
    }
    if (_msg_win && _msg_win->body) _msg_win->body->cols = _msg_win->width;
}

const di_back_end_operations di_character_back_end = {
    .start = start,
    .end = endwin,
    .suspend = tmp_endwin,
    .resize = resize,
    .activate_window = di_curses_act_win,
    .update_window = [](di_window* window, int mode, std::uint32_t bits, int, int,
                        di_text) { di_curses_upd_win(window, mode, bits); },
    .destroy_window =
        [](di_window* window) {
            if (window->body) di_curses_dest_win(window);
        },
    .tag_window = nullptr,
    .activate_field = [](di_field* field, di_text text, int) { return di_curses_act_fld(field, text); },
    .update_field =
        [](di_field* field, int mode, std::uint32_t bits, double row, double col, std::uint16_t,
           std::uint16_t, di_text text) {
            return di_curses_upd_fld(field, mode, bits, static_cast<int>(row), static_cast<int>(col), text);
        },
    .destroy_field = [](di_field* field, int flag) { di_curses_dest_fld(field, flag); },
    .field_help = nullptr,
    .clear_area =
        [](di_window* window, double row, double col, double rows, double cols, int, std::uint16_t,
           std::uint16_t) {
            di_curses_clear_area(window, static_cast<int>(row), static_cast<int>(col), static_cast<int>(rows),
                                 static_cast<int>(cols));
        },
    .scroll = nullptr,  // the fields have moved with what they show
    .move_cursor = di_curses_move,
    .refresh = di_curses_refresh,
    .refresh_all = di_curses_refresh_all,
    .clear_on_refresh = [](int flag) { curscr->clear_ok = flag != 0; },
    .flush = flush_terminal,
    .terminal_cursor =
        [](int& row, int& col) {
            row = curscr->cur_row;
            col = curscr->cur_col;
        },
    .set_terminal_cursor = record_cursor,
    .input_field = di_curses_input,
    .input_grid_column = nullptr,
    .input_char = di_curses_input_char,
    .button = di_curses_button,
    .check_box = nullptr,
    .field_text = di_curses_get_fld_text,
    .current_review_row = di_curses_upd_rev,
    .highlight_grid_row = nullptr,
    .scroll_review = nullptr,
    .clear_review = nullptr,
    .set_scroll_bar = nullptr,
    .set_message = nullptr,
    .notify_mail = nullptr,
};
