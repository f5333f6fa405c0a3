// A form in a framed window over a full screen, whose fields editing_test edits. The result of each goes to
// the message line.
#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "display/display.h"
#include "display/process/notifications.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"

// Set once in main, then used by draw and by each edit.
static di_window* form;

static void report(const char* what, int result, std::string_view text) {
    info_msg("%s %d [%.*s]", what, result, static_cast<int>(text.size()), text.data());
}

static void edit(const char* what, std::uint32_t flags, int row, std::string_view text, int length,
                 int height, int width) {
    // Filled with zeros and longer than the longest field, which takes 100, so that a zero follows
    // the text.
    std::vector<char> buffer(200);
    text.copy(buffer.data(), text.size());
    int result = di_input_ex(form, flags, row, 10, buffer, length, 0, height, width);
    // The message line is a single row, so line breaks in a result are shown as slashes.
    for (char& character : buffer)
        if (character == '\n') character = '/';
    // With a result of 0 or less the whole buffer is passed on, and the format stops at the first
    // zero: an edit given up reports -1 and still shows the text, as in "line -1 [old]".
    report(what, result, std::string_view(buffer.data()).substr(0, result > 0 ? result : buffer.size()));
}

static void draw() {
    // The byte E9 is é in Latin-1, one byte for one column; the test expects it as é on a UTF-8
    // terminal.
    disp_text(form, di_fld_bold, 0, 2, "Customer caf\xE9");
    disp_text(form, di_fld_reverse, 0, 20, "late");
    disp_text(form, 0, 1, 2, "Name");
    disp_box(form, 0, 8, 1, 5, 30);
    // This lies across the box above, at row 10 of the form, which is row 15 of the screen, and
    // makes the joined line that the test looks for.
    disp_box(form, 0, 10, 1, 1, 30);
}

int main() {
    // Set before the signals are caught, so that a signal finds it. The screen is given back
    // before the exit.
    hooks.tidy_up = [](int status) {
        end_disp_int();
        std::exit(status);
    };
    end_tidily_on_signals();
    // KEYS is the log of the keys; without a terminal for input they come from such a log.
    if (const char* log = std::getenv("KEYS")) log_file = open(log, O_WRONLY | O_CREAT | O_TRUNC, 0600);
    if (std::getenv("UTF8_DATA")) _multi_byte_data = 'M';
    not_tty = !isatty(STDIN_FILENO);
    di_window* back = define_window(nullptr, 0, 23, 80, 0, 0);
    activate_window(back);
    // The letters fill everything but the message line, so a frame or window that draws too far or
    // too little shows.
    for (int row = 0; row < 22; row++) disp_text(back, 0, row, 0, std::string(79, 'x'));
    form = define_window(back, 0, 14, 40, 5, 10);
    activate_window(form, "Orders");
    draw();
    info_msg("ready");
    for (;;) {
        // Keys without a case are ignored. Each edit starts again from the text given here, not
        // from the last result.
        switch (di_input_char(form)) {
            case 'l': edit("line", 0, 1, "old", 12, 1, 12); break;
            case 'n': edit("narrow", 0, 2, "é€ßab cd", 20, 1, 5); break;
            case 's': edit("secret", di_fld_no_echo, 2, "", 8, 1, 8); break;
            // Three rows of ten can't show the 100 characters allowed, so this field has to
            // scroll.
            case 't': edit("text", 0, 4, "one two three four", 100, 3, 10); break;
            case 'q': end_disp_int(); return 0;
        }
    }
}
