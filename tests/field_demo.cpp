// A small form in windows, for the tests of the character back end: framed windows over each other, boxes
// that join, a line of input and a wrapped text. Every step ends with a word on the message line.
#include <cstdio>
#include <string>

#include "display/display.h"

namespace {

void show_result(const char* what, int key, std::string_view text) {
    info_msg("%s %d [%.*s]", what, key, static_cast<int>(text.size()), text.data());
}

void edit_line(di_window* window) {
    std::vector<char> buffer(20);
    std::string("old").copy(buffer.data(), 3);
    disp_text(window, 0, 1, 2, "Name");
    int key = di_input(window, 0, 1, 10, buffer, 12);
    show_result("line", key, buffer.data());
}

void edit_secret(di_window* window) {
    std::vector<char> buffer(20);
    int key = di_input(window, di_fld_no_echo, 2, 10, buffer, 8);
    show_result("secret", key, buffer.data());
}

void edit_text(di_window* window) {
    std::vector<char> buffer(200);
    std::string("one two three four").copy(buffer.data(), 18);
    int key = di_input_ex(window, 0, 4, 10, buffer, 100, 0, 3, 10);
    for (char& character : buffer)
        if (character == '\n') character = '/';
    show_result("text", key, buffer.data());
}

void draw(di_window* window) {
    disp_text(window, di_fld_bold, 0, 2, "Customer caf\xE9");
    disp_text(window, di_fld_reverse, 0, 20, "late");
    disp_box(window, 0, 8, 1, 5, 30);
    disp_box(window, 0, 10, 1, 1, 30);
}

}  // namespace

int main() {
    di_window* back = define_window(nullptr, 0, 23, 80, 0, 0);
    activate_window(back);
    for (int row = 0; row < 22; row++) disp_text(back, 0, row, 0, std::string(79, 'x'));
    di_window* form = define_window(back, 0, 14, 40, 5, 10);
    activate_window(form, "Orders");
    draw(form);
    info_msg("ready");
    for (;;) {
        int key = di_input_char(form);
        if (key == 'l') edit_line(form);
        if (key == 's') edit_secret(form);
        if (key == 't') edit_text(form);
        if (key == 'p') {
            di_window* popup = define_window(form, di_win_message, 3, 20, 8, 20);
            activate_window(popup);
            disp_text(popup, 0, 1, 1, "on top");
            di_input_char(popup);
            destroy_window(popup);
            info_msg("closed");
        }
        if (key == di_key_finish || key == di_key_cancel) break;
    }
    end_disp_int();
    std::puts("the end");
}
