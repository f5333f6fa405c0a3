// The display interface: windows, fields, texts and input, the same on every kind of terminal and in batch
// runs. Menus are in menus.h, boxes and forms in dialogs.h, lists in review_list.h and its neighbours.
//
// Common to all calls: a window of nullptr is the standard window; a row or column below 0 is "not given" and
// means, by call, centred, unchanged, or the window's text cursor. The _fp forms take fractions of cells,
// which only the workstation client can show.
#pragma once

#include <csignal>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "curses/client_mode.h"
#include "display/keys.h"
#include "lib/letters.h"

struct WINDOW;
struct di_field;
struct shown_input;  // this and the next are what the runtime's screens note here
struct closed_inputs;

// A text argument that may be left out: nullptr (or {}) means "no text", which is not the same as
// an empty one.
struct di_text : std::string_view {
    constexpr di_text() = default;
    constexpr di_text(std::nullptr_t) {}
    constexpr di_text(const char* text)
        : std::string_view(text ? std::string_view(text) : std::string_view()) {}
    constexpr di_text(std::string_view text) : std::string_view(text) {}
    di_text(const std::string& text) : std::string_view(text) {}
    constexpr bool given() const { return data() != nullptr; }
};

// --- windows ---

constexpr std::uint32_t di_win_frameless = 0x4;
constexpr std::uint32_t di_win_popup = 0x8;
constexpr std::uint32_t di_win_message = 0x10;
constexpr std::uint32_t di_win_main = 0x40;
constexpr std::uint32_t di_win_one_to_many = 0x100;
constexpr std::uint32_t di_win_arrow_options = 0x400;
constexpr std::uint32_t di_win_dialog = 0x800;
constexpr std::uint32_t di_win_own_close = 0x2000;
constexpr std::uint32_t di_win_full_size = 0x200000;
constexpr std::uint32_t di_win_ends_stop_all = 0x08000000;
constexpr std::uint32_t di_win_hidden = 0x40000000;  // neither refreshed nor repainted

struct di_window {
    // The message window's parent follows the window on top; the tree's main window still owns it.
    di_window* parent = nullptr;
    std::vector<std::unique_ptr<di_window>> children;  // newest first, which is also topmost first
    std::uint32_t style = 0;
    std::vector<std::unique_ptr<di_field>> fields;  // in order of definition; searches run from the last
    di_field* current_field = nullptr;              // the one the workstation client activated last

    std::uint8_t width = 0, height = 0, col = 0, row = 0;        // whole cells of the screen
    double width_fp = 0, height_fp = 0, col_fp = 0, row_fp = 0;  // the same in the caller's units
    std::uint8_t cursor_col = 0, cursor_row = 0;
    std::uint16_t foreground = 0, background = 0;  // 0 = default

    std::string tag;
    std::int16_t client_value = 0;  // passed to the workstation client when the window is created there
    std::uint32_t client_id = 0;
    int field_counter = 0;
    std::shared_ptr<closed_inputs> closed;

    WINDOW* body = nullptr;  // both belong to the character back end, null until the window is activated
    WINDOW* frame = nullptr;

    di_window() = default;
    di_window(const di_window&) = delete;
    di_window& operator=(const di_window&) = delete;
    ~di_window();
};

extern di_window* main_win;  // root of the tree; null while the interface is not started
extern di_window* _msg_win;
extern di_window* std_win;
extern di_window* _top_win;
extern di_window* _curr_win;
extern int DISP_LINES, DISP_COLS, DISP_WLINES, DISP_WCOLS;
extern int di_wide_count;
extern std::uint8_t di_ended;
extern std::uint8_t di_send_mail_notify;

// Lets the libraries below show their messages here. Programs call install_user_interface in its place, which
// also makes the print keys work.
void di_install_hooks();
void init_disp_int();
void end_disp_int();
void tmp_end_disp_int();
void di_set_size(int rows, int cols);
void di_set_size_fp(double rows, double cols);
di_window* di_get_std_win(std::string_view title = {});
di_window* define_window(di_window* parent, std::uint32_t style, int height, int width, int row, int col);
di_window* define_window_fp(di_window* parent, std::uint32_t style, double height, double width, double row,
                            double col);
int activate_window(di_window* window, std::string_view title = {});
void destroy_window(di_window* window);
// Sets the style bits; clears them when mode has bit 2.
di_window* update_window(di_window* window, int mode, std::uint32_t bits, int row = -1, int col = -1,
                         di_text title = {});
di_window* di_window_tag(di_window* window, std::string_view program_path, std::string_view suffix);
void di_set_top_win(di_window* window);

// --- fields ---

enum di_field_type : std::uint8_t {
    di_any_type = 0,
    di_input_field = 1,
    di_text_field = 2,
    di_button_field = 3,
    di_box_field = 4,
    di_review_area = 5,
    di_bitmap_field = 7,
    di_area_field = 9,
    di_data_grid = 10,
    di_grid_column = 11,
    di_radio_button = 12,
    di_check_box_field = 13,
};

constexpr std::uint32_t di_fld_dim = 0x10;
constexpr std::uint32_t di_fld_reverse = 0x20;
constexpr std::uint32_t di_fld_underline = 0x40;
constexpr std::uint32_t di_fld_bold = 0x80;
constexpr std::uint32_t di_fld_blink = 0x100;
constexpr std::uint32_t di_fld_chosen = 0x800;  // a button, together with di_fld_highlighted
constexpr std::uint32_t di_fld_highlighted = 0x1000;
constexpr std::uint32_t di_fld_permanent = 0x2000;  // clearing an area empties the field and keeps it
constexpr std::uint32_t di_fld_centred = 0x4000;    // with di_fld_aligned; on buttons: mode-bar style
constexpr std::uint32_t di_fld_ok_button = 0x8000;
constexpr std::uint32_t di_fld_right = 0x20000;  // with di_fld_aligned
constexpr std::uint32_t di_fld_hidden = 0x400000;
constexpr std::uint32_t di_fld_aligned =
    0x800000;  // the column is where the text's end or centre goes; cleared once applied
constexpr std::uint32_t di_fld_disabled = 0x1000000;
constexpr std::uint32_t di_fld_no_echo = 0x4000000;
constexpr std::uint32_t di_fld_current_row = 0x08000000;  // on the current row of a review area

// Of input fields, for the workstation client
constexpr std::uint32_t di_fld_upper_case = 0x8000, di_fld_lower_case = 0x10000;
constexpr std::uint32_t di_fld_has_look_up = 0x100000;
constexpr std::uint32_t di_fld_date = 0x200000;
constexpr std::uint32_t di_fld_side_arrows = 0x10000000;  // the left and right arrows leave the field

constexpr std::uint32_t di_fld_button_states = 0x1C00;
constexpr std::uint32_t di_fld_attributes =
    0x1E0;  // the display attributes that update_field_attr reconciles
constexpr std::uint16_t di_default_colour = 0x4000;  // "back to the default"; a colour of 0 means "keep"

using di_key = std::int32_t;  // a caller's own number for a field; 0 = none
constexpr di_key di_ok_button_key = 0x7F000001, di_cancel_button_key = 0x7F000002;

struct di_field {
    di_window* window = nullptr;
    di_key key = 0;
    di_key grid_key = 0;  // of a grid column: the key of its data grid

    std::uint8_t width = 0, height = 0, col = 0, row = 0;  // whole cells inside the window
    double width_fp = 0, height_fp = 0, col_fp = 0, row_fp = 0;
    std::uint32_t flags = 0;
    std::int32_t extra_value = 0;  // passed to the workstation client
    std::uint8_t extra_byte = 0;   // likewise (its parameter A)

    std::string column_marks;         // of a review area: the columns that start a data column
    std::vector<std::string> images;  // of a button or bitmap on the workstation client
    std::string help;
    std::uint16_t foreground = 0, background = 0;
    std::int16_t size_percent = 0;  // part of the width in use; 0 = all of it
    std::int16_t current_row = 0;   // of a review area or data grid; 0 = none
    di_field_type type = di_any_type;
    std::uint32_t client_id = 0;
    std::uint8_t cached_row = 0;
    std::string text;             // what the back end last stored, see di_serv_fld_data
    std::uint32_t drawn_for = 0;  // as di_drawing_for was when the field was last drawn; a 0 leaves it
    std::shared_ptr<const shown_input> source;  // whose value the text is, until another one comes
};

// A caller's own number for what it is drawing now, so that it finds it again; 0 = none.
extern std::uint32_t di_drawing_for;

di_field* define_field(di_field_type type, di_window* window, di_key key, std::uint32_t flags, int height,
                       int width, int row, int col);
di_field* define_field_ex(di_field_type type, di_window* window, di_key key, std::uint32_t flags, int height,
                          int width, int row, int col, int size_percent, std::uint16_t foreground,
                          std::uint16_t background);
di_field* define_field_fp(di_field_type type, di_window* window, di_key key, std::uint32_t flags,
                          double height, double width, double row, double col, int size_percent = 0,
                          std::uint16_t foreground = 0, std::uint16_t background = 0);
// Shows the field; null when the back end could not. The text {} keeps what is there.
di_field* activate_field(di_field* field, di_text text, int focus = 0);

enum di_update_mode { di_upd_move = 1, di_upd_clear_bits = 2, di_upd_resend = 4 };
di_field* update_field(di_field* field, int mode, std::uint32_t bits, int row, int col, di_text text);
di_field* update_field_ex(di_field* field, int mode, std::uint32_t bits, int row, int col,
                          std::uint16_t foreground, std::uint16_t background, di_text text);
// Returns the field, which is a new one when it was moved.
di_field* update_field_fp(di_field* field, int mode, std::uint32_t bits, double row, double col,
                          std::uint16_t foreground, std::uint16_t background, di_text text);
void update_field_attr(di_field* field, std::uint32_t flags);
void destroy_field(di_field* field, int flag = 0);
int di_field_help(di_field* field, di_text text);
di_field* find_field(di_window* window, di_field_type type, di_key key, int row, int col);
di_field* find_field_ex(di_window* window, di_field_type type, di_key key, int row, int col, int height,
                        int width, std::uint32_t flags);
di_field* find_field_fp(di_window* window, di_field_type type, di_key key, double row, double col,
                        double height, double width, std::uint32_t flags);
di_field* di_find_column(di_window* window, di_key grid_key, int col);
void di_col_sort_order(di_field* field, int order);
int di_get_field_text(di_field* field, std::span<char> buffer);
std::string di_get_field_text(di_field* field);

// --- output ---

void disp_text(di_window* window, std::uint32_t flags, int row, int col, std::string_view text);
void disp_text_ex(di_window* window, std::uint32_t flags, int row, int col, std::string_view text, int length,
                  int size_percent = 0, std::uint16_t foreground = 0, std::uint16_t background = 0);
void disp_text_fp(di_window* window, std::uint32_t flags, double row, double col, std::string_view text,
                  double length = 0, int size_percent = 0, std::uint16_t foreground = 0,
                  std::uint16_t background = 0);
[[gnu::format(printf, 5, 6)]] void disp_textf(di_window* window, std::uint32_t flags, int row, int col,
                                              const char* format, ...);
void disp_text_sz(di_window* window, std::uint32_t flags, int row, int col, std::string_view text,
                  int length);
void dtext(std::uint32_t flags, std::string_view text);
[[gnu::format(printf, 2, 3)]] void dtextf(std::uint32_t flags, const char* format, ...);
void dclear();
void dmove(int row, int col);
void drefresh();
void disp_clear(di_window* window);

// What a clear does with the fields and the screen. di_clear_scroll blanks even when no field is inside.
enum di_clear_mode {
    di_clear_overlapping = -1,
    di_clear_texts = 0,
    di_clear_all = 1,
    di_clear_fields = 2,
    di_clear_scroll = 11
};
void disp_clear_area(di_window* window, int row, int col, int rows, int cols, int mode);
void disp_clear_area_ex(di_window* window, int row, int col, int rows, int cols, int mode,
                        std::uint16_t foreground, std::uint16_t background);
void disp_clear_area_fp(di_window* window, double row, double col, double rows, double cols, int mode,
                        std::uint16_t foreground, std::uint16_t background);
void disp_move(di_window* window, int row, int col);
void disp_refresh(di_window* window);
void disp_refresh_all(int clear);
void disp_flush();
void disp_beep();
void disp_clear_ok(int flag);
void disp_scroll(di_window* window, int first_row, int last_row, int up);
void disp_box(di_window* window, std::uint32_t flags, int row, int col, int height, int width);
void disp_box_ex(di_window* window, std::string_view label, std::uint32_t flags, int row, int col, int height,
                 int width);
void disp_box_fp(di_window* window, std::string_view label, std::uint32_t flags, double row, double col,
                 double height, double width, std::uint16_t foreground = 0, std::uint16_t background = 0);

struct di_cursor {
    di_window* window = nullptr;
    std::uint32_t client_id = 0;
};
void di_cursor_create(di_cursor& cursor);
void di_cursor_destroy(di_cursor& cursor);
void di_cursor_pos(di_window* window, int row, int col);
int di_get_curr_x();
int di_get_curr_y();
void di_set_curr_yx(int row, int col);
std::string di_load_bitmap(const std::string& path, std::string_view name, int flag);
int di_cmp_fp(double a, double b);  // -1, 0 or 1; equal within 0.000001

// --- input ---

enum di_input_flag {
    di_in_keep_text = 0x2,  // start with the text that the field shows
    di_in_mandatory = 0x4,  // an empty entry is refused
    di_in_read_back = 0x8,  // an unchanged field gives its text
    di_in_again = 0x1,      // these three are passed on to the workstation client
    di_in_clicked = 0x10,
    di_in_row_arrows = 0x20,  // the up and down arrows leave the field
    di_in_client_bits = di_in_again | di_in_clicked | di_in_row_arrows
};

// Edit one field. The buffer holds the text to start with, ended by NUL where it is shorter than the buffer.
// The result is a key code, or above 0 the length of the text entered, which then stands at the buffer's
// start without a NUL. Never writes past the buffer.
int di_input(di_window* window, std::uint32_t flags, int row, int col, std::span<char> buffer, int length);
int di_input_ex(di_window* window, std::uint32_t flags, int row, int col, std::span<char> buffer, int length,
                int input_flags, int height = 0, int width = 0);
int di_input_fp(di_window* window, std::uint32_t flags, double row, double col, std::span<char> buffer,
                int length, int input_flags, double height = 0, double width = 0, int size_percent = 0,
                std::uint16_t foreground = 0, std::uint16_t background = 0);
int di_input_col(di_field* column, int input_flags, int row, std::span<char> buffer, int length);
int di_input_char(di_window* window);
int di_button(di_window* window, di_key current);
int di_check_box(di_window* window, di_key key, int type = 0);
int di_list_input(di_field* field, std::string_view text, int length);
// Before a question or notice that the user doesn't expect: his keys were meant for the screen without it.
// What follows from keys of his own goes on taking those that he has typed ahead.
void di_drop_typed_ahead();
int di_list_ctrl(int a, int b, std::string_view text, int length);
void di_set_timeout();
void di_reset_timeout();
// The keys that work everywhere (help, print, mail, commands, stop all): 0 when this was one of
// them and is done.
int disp_proc_fn(int key);

enum di_pending_bit {
    di_pending_close = 0x3,
    di_pending_down = 0x4,
    di_pending_up = 0x8,
    di_pending_left = 0x10,
    di_pending_right = 0x20,
    di_pending_select = 0x40,
    di_pending_clicked = 0x80,
    di_pending_back_tab = 0x100,
    di_pending_hot_key = 0x200,
};
extern std::int16_t have_pending_key, pass_thru_pending_key;
extern int pending_hot_key;

extern std::string helpline;     // shown by the next input call, empty = none
extern std::string oldhelpline;  // shown now
extern volatile std::sig_atomic_t
    must_backout;  // above 0 all input is aborted, below 0 the user asked to stop all
extern volatile std::sig_atomic_t have_timeout;  // the input timeout has run out
extern std::int16_t backout_eintr, return_help_key, leave_helpline, can_tab, return_when_full;
// How the last text of one line came about at a terminal.
struct di_entry_origin {
    // What the field had no room for. With its separators or the name of its month a value may be longer than
    // its field, so whoever reads a value adds this to the text.
    std::string past_end;
    bool unchanged = false;  // the user has only taken over what stood there
    std::size_t taken = 0;   // so many characters at the end are those that stood there
};
extern di_entry_origin di_entered;
// The key that `di_button` has given last, if it typed a letter. One of UTF-8 has further bytes, which
// are no keys of their own then.
extern std::string di_typed_letter;
extern int temp_timeout;      // above 0 the caller's own, in seconds; below 0 the general one
extern std::uint8_t not_tty;  // keys come from a pipe as signed key codes
extern int log_file;          // descriptor of the keystroke log, -1 = none
extern di_key x_field_id;     // the field that the mouse points at or clicked
extern int x_scroll_bar_button;

// --- message line ---

extern std::int16_t msgflag;  // above 0 a message waits for OK, below 0 an information text is shown

[[gnu::format(printf, 1, 2)]] void message(const char* format, ...);
void message_str(std::string_view text, bool bell = true);
[[gnu::format(printf, 1, 2)]] void dispmsg(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void info_msg(const char* format, ...);
void info_str(std::string_view text);
int ackmsg();  // -1 when cancelled
void clrmsg();
int press_return(di_window* window);
void notify_mail(int flag);
// The user asks to stop all: every input call gives -1 and nothing is drawn, so that the open screens unwind,
// until stop_exit_all runs: at a window that ends the request, or at the first input call after 10 seconds.
void di_request_stop_all();
void stop_exit_all();
