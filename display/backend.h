// What a back end does for the display interface, and the one place where it is chosen. Front-end code asks
// di_back_end() and never calls a back end by name. In batch runs no operation is called.
#pragma once

#include "display/display.h"

// Geometry comes in the caller's units; the character back end takes whole cells. An operation that a back
// end does not offer is null and counts as done (input: -1).
struct di_back_end_operations {
    void (*start)();    // opens the terminal and sets DISP_LINES, DISP_COLS, DISP_WLINES and DISP_WCOLS
    void (*end)();      // gives the terminal back
    void (*suspend)();  // the same for a while; the next refresh takes it again
    void (*resize)(bool wide);

    int (*activate_window)(di_window* window, std::string_view title);
    void (*update_window)(di_window* window, int mode, std::uint32_t bits, int row, int col, di_text title);
    void (*destroy_window)(di_window* window);
    void (*tag_window)(di_window* window);

    di_field* (*activate_field)(di_field* field, di_text text, int focus);
    di_field* (*update_field)(di_field* field, int mode, std::uint32_t bits, double row, double col,
                              std::uint16_t foreground, std::uint16_t background, di_text text);
    void (*destroy_field)(di_field* field, int flag);
    int (*field_help)(di_field* field, di_text text);
    void (*clear_area)(di_window* window, double row, double col, double rows, double cols, int mode,
                       std::uint16_t foreground, std::uint16_t background);
    void (*scroll)(di_window* window, int first_row, int last_row, int up);
    void (*move_cursor)(di_window* window);
    void (*refresh)(di_window* window);
    void (*refresh_all)(int clear);
    void (*clear_on_refresh)(int flag);
    void (*flush)();
    void (*terminal_cursor)(int& row, int& col);    // where the terminal's cursor stands
    void (*set_terminal_cursor)(int row, int col);  // what is recorded about it; moves nothing

    int (*input_field)(di_field* field, std::span<char> buffer, int length, int flags);
    int (*input_grid_column)(di_field* column, int row, std::span<char> buffer, int length, int flags);
    int (*input_char)(di_window* window);
    int (*button)(di_window* window, di_key current);
    int (*check_box)(di_field* field);
    int (*field_text)(di_field* field, std::span<char> buffer);

    void (*current_review_row)(di_field* review, int row);
    void (*highlight_grid_row)(di_field* grid, int row, int flag);
    void (*scroll_review)(di_window* window, di_field* review, int first_row, int last_row, int up);
    void (*clear_review)(di_window* window, di_field* review, int first_row, int last_row);
    void (*set_scroll_bar)(di_window* window, di_field* review, int position);

    void (*set_message)(std::string_view text);  // null: the message line is a window
    void (*notify_mail)(int flag);

    void (*show_sort_order)(di_field* column, int order) = nullptr;
    void (*create_cursor)(di_window* window) = nullptr;
    void (*destroy_cursor)(di_window* window) = nullptr;
    void (*place_cursor)(di_window* window, int row, int col) = nullptr;
};

extern const di_back_end_operations di_character_back_end, di_client_back_end;
const di_back_end_operations& di_back_end();
// Sets zorclient_mode, and with it the back end. That one stays when a hang-up clears the mode.
void di_choose_back_end(bool client);
// Puts another back end in the chosen one's place; null puts it back. For tests.
void di_replace_back_end(const di_back_end_operations* operations);

// The character back end's own operations, which di_character_back_end is made of.
int di_curses_act_win(di_window* window, std::string_view title);
void di_curses_dest_win(di_window* window);
void di_curses_upd_win(di_window* window, int mode, std::uint32_t bits);
di_field* di_curses_act_fld(di_field* field, di_text text);
di_field* di_curses_upd_fld(di_field* field, int mode, std::uint32_t bits, int row, int col, di_text text);
int di_curses_dest_fld(di_field* field, int keep);
int di_curses_clear_area(di_window* window, int row, int col, int rows, int cols);
void di_curses_move(di_window* window);
void di_curses_refresh(di_window* window);
void di_curses_refresh_all(int clear);
// Among the flags of an entry: on a terminal its length is in columns, and the buffer has room for any
// letters.
inline constexpr int di_in_by_columns = 0x40;
int di_curses_input(di_field* field, std::span<char> buffer, int length, int flags);
int di_curses_input_char(di_window* window);
int di_curses_button(di_window* window, di_key current);
int di_curses_get_fld_text(di_field* field, std::span<char> buffer);
void di_curses_upd_rev(di_field* review, int row);

// The text that a field shows, kept so that an unchanged one is not sent or lost: one line, at most 255
// characters, without trailing blanks. Taller fields and those with marks or images keep none.
void di_serv_fld_data(di_field* field, di_text text, int row);
bool di_serv_same_data(const di_field* field, di_text text, int row);
