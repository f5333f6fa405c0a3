// Makes the calls of the display interface that its argument names, and tells their results on the client's
// status line, for protocol_test.
#include <cstdlib>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "curses/curses.h"
#include "curses/pass_through.h"
#include "display/client/client_info.h"
#include "display/client/grid_view.h"
#include "display/client/services.h"
#include "display/display.h"
#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "display/widgets/review_list.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/text.h"

// Results travel as the name of the program, which the client shows, so no channel of its own is
// needed for them.
static void tell(const std::string& text) {
    di_program_name(text);
}

// Comparisons come here too: a bool is promoted to int and told as 1 or 0.
static void tell(int number) {
    tell(std::to_string(number));
}

static di_window* open_window() {
    di_window* const window = define_window(main_win, 0, 10, 40, 3, 5);
    activate_window(window, "Menu");
    return window;
}

// The grid key is set between definition and activation, so that it is there when the field is
// activated. It is 50 for whatever type is added; draw gives its grid that same key, which ties
// the column to it.
static di_field* add_field(di_window* window, di_field_type type, di_key key, int row, di_text text) {
    di_field* const field = define_field(type, window, key, 0, 1, 8, row, 2);
    field->grid_key = 50;
    return activate_field(field, text);
}

static void draw() {
    di_window* const window = open_window();
    di_field* const text =
        activate_field(define_field_fp(di_text_field, window, 0, 0, 1, 9, 1.5, 0.00005), "ab  ");
    // The text with control characters comes twice with a long one in between, so the second time
    // it again differs from what the field holds. The first text differs from the one before just
    // by its trailing blanks.
    for (const std::string& shown :
         std::vector<std::string>{"ab", "a\rb\033c", std::string(256, 'x'), "a\rb\033c"})
        activate_field(text, shown);
    update_field(text, di_upd_clear_bits, di_fld_bold, 2, -1, {});
    di_field* const grid = add_field(window, di_data_grid, 50, 0, {});
    di_field* const column = add_field(window, di_grid_column, 51, 0, "x");
    update_field(column, 0, 0, 0, -1, "x");
    disp_rev_scroll(window, grid, 0, 4, 0);
    // The same update as before the scrolling, made once more so that its effect can be compared
    // on both sides of it.
    update_field(column, 0, 0, 0, -1, "x");
    di_col_sort_order(column, -1);
    di_field* const button = define_field(di_button_field, window, di_ok_button_key, 0, 1, 4, 9, 0);
    // The images have to be set before the activation below. One of them contains an escape
    // character, as the button's text contains a carriage return.
    button->images = {"file", "f,C:\033up", "", "f,C:focus", "", ""};
    button->extra_value = 2;
    activate_field(button, "Go\r");
    destroy_field(text);
    destroy_window(define_window(window, 0, 1, 1, 1, 1));  // never shown
    // The characters "[(OFF])" are divided between this call and the next, so neither call has
    // them complete.
    wrt_slave("pa\033d~[(OF");
    wrt_slave("F])per");  // must not end the printer's part
    activate_window(di_window_tag(define_window(window, di_win_dialog, 2, 3, 0, 0), "/a/b/c.op6", "main"),
                    "T");
    do_child({"true"});
    info_str("Wait");
}

// What forms do with the texts, inputs and lists that are there already. A key ends it.
static void change() {
    di_window* const window = define_window(main_win, 0, 14, 44, 2, 4);
    activate_window(window, "Stock");
    disp_text_ex(window, di_fld_bold, 0, 2, "Shelf", 9, 50, 3, 4);
    di_field* const total =
        define_field(di_text_field, window, 0, di_fld_aligned | di_fld_right | di_fld_underline, 1, 6, 0, 40);
    activate_field(total, "  12.5");
    di_field_help(total, "Pieces");
    // The rows are filled first, because the two scrolls below need texts to move. They overlap in
    // rows 2 to 4.
    for (int row = 1; row < 5; row++) disp_textf(window, 0, row, 2, "part %d", row);
    disp_scroll(window, 1, 4, 1);
    disp_scroll(window, 2, 4, 0);
    disp_box_ex(window, "Order", 0, 5, 0, 4, 36);

    di_field* const amount = define_field(di_input_field, window, 7, di_fld_reverse, 1, 6, 6, 2);
    activate_field(amount, "100", 1);
    disp_text(window, di_fld_permanent, 6, 12, "each");
    disp_text(window, 0, 6, 20, "by hand");
    disp_clear_area_ex(window, 6, 1, 1, 30, di_clear_texts, 5, 0);  // keeps the first two, without a text
    // A shorter text than the 100 before it, so nothing of the old one may be left in the field.
    activate_field(amount, "7");
    update_field_attr(amount, di_fld_bold);
    update_field_attr(amount, di_fld_underline);
    update_field(amount, 0, 0, 6, 4, {});
    disp_text(window, 0, 7, 2, "gone");
    disp_text(window, 0, 7, 9, "stays");
    // The area covers columns 1 to 8. "gone" lies within it, and "stays" begins in column 9, the
    // first one outside.
    disp_clear_area(window, 7, 1, 1, 8, di_clear_all);

    di_field* const list = define_field(di_review_area, window, 9, 0, 3, 20, 10, 1);
    // Marks are set without naming a list, and store_rev_marks then gives them to one. So they are
    // cleared first, set next and stored last; otherwise marks from before would be stored with
    // them.
    clear_rev_marks();
    for (int column : {1, 9, 14}) set_rev_mark(column, 4);
    store_rev_marks(list);
    activate_field(list, {});
    for (int row = 10; row < 13; row++) disp_textf(window, di_fld_dim, row, 3, "row %d", row);
    // Two rows become current in turn, so the second call has an earlier current row to deal with.
    for (int row : {12, 11}) disp_rev_curr(window, list, row);
    disp_rev_scroll(window, list, 10, 12, 1);
    disp_rev_clear(window, list, 11, 11);
    disp_set_scroll_bar(window, list, 40);

    update_window(window, 0, 0, 3, 0, "Stock of parts");
    di_cursor cursor{.window = window};
    di_cursor_create(cursor);
    di_cursor_pos(window, 3, 5);
    di_cursor_destroy(cursor);
    disp_text(window, 0, 13, 0, "End");
    di_input_char(window);
}

// Gives the sorting and the filters as text to be added to a key. Column 71 sorted upwards is "
// +71", downwards " -71"; a filter has its four parts between slashes. With neither the text is
// empty.
static std::string grid_view() {
    std::string view;
    // The ids end at the first zero, or at the end of the array when it is full.
    for (std::size_t i = 0; i < di_sort_ids.size() && di_sort_ids[i]; i++)
        view += text_format(" %c%d", di_sort_asc[i] ? '+' : '-', di_sort_ids[i]);
    for (const di_filter& one : di_filters.value_or(std::vector<di_filter>()))
        view += text_format(" %d/%d/%s/%d", one.column, one.operation, one.value.c_str(), one.background);
    return view;
}

// Fields 1 and 2 have the keys 70 and 71; the third is the input.
static void read_keys(bool in_field) {
    di_window* const window = open_window();
    add_field(window, di_button_field, 70, 0, "A");
    add_field(window, di_grid_column, 71, 1, "B");
    while (must_backout <= 0) {
        // These globals are cleared before each call, so that what is told belongs to this key and
        // isn't left over from the one before.
        x_field_id = x_mouse_row = x_mouse_col = have_pending_key = 0;
        di_sort_ids = {};
        di_filters.reset();
        std::vector<char> text(4);
        const int key = in_field ? di_input(window, 0, 2, 2, text, 4) : di_button(window, 70);
        std::string result = std::to_string(key);
        // A positive result is used as the number of characters entered, so "ab" is told as "2
        // ab". Zero and negative results are told without a text.
        if (in_field && key > 0) result += ' ' + std::string(text.data(), key);
        if (x_field_id) result += text_format(" #%d@%d,%d", x_field_id, x_mouse_row, x_mouse_col);
        tell(result + grid_view());
        stop_exit_all();
    }
}

static void use_services() {
    std::vector<char> data(4);
    tell(dde_request(1, std::string(99, 'x'), data));
    tell(dde_initiate("calc  ", "sheet "));
    // The number that opening returns names the file in the calls that follow, and at the end in
    // the one that closes the viewer.
    const int file = di_serv_file_trans(0, di_ft_open);
    di_serv_file_trans(file, di_ft_text, "a\r\n ");
    di_serv_file_trans(file, di_ft_text, "\1");
    di_serv_file_trans(file, di_ft_acknowledged_text, "b");
    tell(di_serv_file_trans(0, di_ft_open_named));
    tell(di_set_reg_val("key", "value"));
    // The arguments contain blanks, both kinds of quotes and an empty one, which must keep its
    // place among the others.
    tell(di_serv_exec_task(std::vector<std::string>{"my prog.exe", "a.b c", "", "'x y'", "\"a\" /b"},
                           "C:", false));
    tell(di_serv_exec_task(std::vector<std::string>{"a\r\033vx;;b"}, "", true));
    tell(di_serv_exec_task(std::vector<std::string>{"a"}, ";b", true));
    tell(di_serv_end_xml_view(file, data) == di_viewer_request(2));
}

static void send_pictures() {
    // "logo" is asked for twice in a row to show what a picture gives that was loaded before.
    for (const char* path : {"logo", "logo", "C:\\logo", "missing", "/dev/tty", "huge"})
        tell(di_load_bitmap(path, path, 0));
    std::string bytes(200000, 0);
    // The pattern repeats after 251 bytes, which is no divisor of the usual block sizes: byte 256
    // has the value 5 and not 0. A block that is lost or out of place therefore changes the
    // contents.
    for (std::size_t i = 0; i < bytes.size(); i++) bytes[i] = static_cast<char>(i % 251);
    di_serv_file_trans(di_serv_file_trans(0, di_ft_open), di_ft_bytes, bytes);
}

// One more than the program remembers, then the one that it still knows and the one that it has forgotten.
static void send_many_pictures() {
    // These are 51 pictures, from 0 to 50.
    for (int number = 0; number <= 50; number++)
        di_load_bitmap(std::to_string(number), std::to_string(number), 0);
    // The 1 is asked for first, because loading the forgotten 0 again could push it out.
    for (const char* path : {"1", "0"}) tell(di_load_bitmap(path, path, 0));
}

int main(int, char** arguments) {
    const std::map<std::string, std::function<void()>> calls = {
        {"draw", draw},
        {"change", change},
        {"button", [] { read_keys(false); }},
        {"field", [] { read_keys(true); }},
        {"utf8-field",
         [] {
             // Has to be set before the keys are read, since the reading goes on until the program
             // is told to back out.
             _multi_byte_data = 'M';
             read_keys(true);
         }},
        {"services", use_services},
        {"pictures", send_pictures},
        {"many-pictures", send_many_pictures},
        {"viewer", [] { tell(di_serv_end_xml_view(1, {})); }},
    };
    // The hooks, the signals and the display are set up in this order before the chosen call,
    // which needs all of them.
    di_install_hooks();
    zor_signal();
    init_disp_int();
    // An unknown name makes at() throw, so a misspelt call can't pass as one that had nothing to
    // tell.
    calls.at(arguments[1])();
    tidy_up(0);
}
