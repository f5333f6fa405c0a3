// The steps of the comparison, drawn with the system's own display interface.
#include <vector>

#include "bench/screen_texts.h"
#include "display/display.h"

static di_window* form;
// Null while no menu is open; main uses this to choose the window that reads the next key.
static di_window* menu;

static void show_value(int field, int record) {
    screen_place at = value_place(field);
    disp_text_ex(form, di_fld_underline, at.row, at.col, value(field, record), value_width);
}

static void show_form() {
    disp_text(form, di_fld_bold, 0, 30, "Customer accounts");
    for (int field = 0; field < form_fields; field++) {
        disp_text(form, 0, label_place(field).row, label_place(field).col, labels[field]);
        show_value(field, 0);
    }
}

static void edit(int field) {
    // The vector starts as zeros and `copy` adds no terminator, so the extra byte ends even a
    // value of full width. "Smith & Sons" fills 12 of the 21 bytes. What is typed stays in this
    // buffer and is dropped on return.
    std::vector<char> buffer(value_width + 1);
    value(field, 0).copy(buffer.data(), value_width);
    screen_place at = value_place(field);
    di_input_ex(form, di_fld_underline, at.row, at.col, buffer, value_width, 0);
}

static void open_menu() {
    menu = define_window(form, 0, menu_entries, menu_width, menu_place.row, menu_place.col);
    activate_window(menu);
    // Rows and columns count from the menu's own corner: entry 0 at column 1 lands at row 6,
    // column 27 of the screen.
    for (int entry = 0; entry < menu_entries; entry++) disp_text(menu, 0, entry, 1, entries[entry]);
}

static void show_list(int first) {
    for (int line = 0; line < list_lines; line++)
        disp_text(form, 0, list_place.row + line, list_place.col, list_line(first + line));
}

// Expects the list to be shown from `first` - 1. Rows 3 to 18 move up by one and only the last is
// written anew: with `first` = 1 that is list_line(16), which begins with 10017.
static void scroll_list(int first) {
    disp_scroll(form, list_place.row, list_place.row + list_lines - 1, 1);
    disp_text(form, 0, list_place.row + list_lines - 1, list_place.col, list_line(first + list_lines - 1));
}

int main() {
    form = define_window(nullptr, 0, 23, 80, 0, 0);
    activate_window(form);
    // The comparison waits for this word before it sends the first key.
    disp_text(form, 0, 22, 0, "ready");
    for (;;) {
        switch (di_input_char(menu ? menu : form)) {
            case 'f': show_form(); break;
            case 'e':
                // Each call handles its own keys until its field is left, so the first Return
                // leads to the second field and the next one back to this loop.
                edit(0);
                edit(1);
                break;
            case 'r':
                for (int field = 0; field < record_fields; field++) show_value(field, 1);
                break;
            case 'm': open_menu(); break;
            case 'c':
                destroy_window(menu);
                // Without this the next key would be read through a destroyed window.
                menu = nullptr;
                break;
            case 'l':
                // The form has texts outside the list's rows and columns, which would otherwise
                // remain.
                disp_clear(form);
                show_list(0);
                break;
            case 's': scroll_list(1); break;
            default: end_disp_int(); return 0;
        }
    }
}
