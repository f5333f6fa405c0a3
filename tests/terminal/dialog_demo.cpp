// Shows the dialog that its argument names, for dialogs_test.
#include <unistd.h>

#include <string>

#include "curses/curses.h"
#include "display/display.h"
#include "display/widgets/dialogs.h"

// The answer becomes the exit status; the test expects 1 for n.
static int question_after_a_wait() {
    disp_text(nullptr, 0, 1, 1, "Read this");
    press_return(nullptr);
    return yes_no_box("", 0, "Go on?");
}

static int list_with_buttons() {
    menu_button buttons[] = {{.row = 6, .col = 2, .label_number = 3}};
    // The callbacks only return fixed values, 0 and -1, since the test looks at nothing but the
    // place of the button.
    get_review(
        8, 40, 5, 10, "", {}, buttons, 8, 0, 4, 0, 0, 0, [](auto...) { return 0; },
        [](di_window*, int) { return -1; }, false);
    return 0;
}

// Waits outside the screen library, as a child program would.
static int cursor_for_a_child() {
    disp_text(nullptr, 0, 1, 1, "Read this");
    // No read through the library follows that could bring the cursor to its place, so the move
    // itself has to do it.
    disp_move(nullptr, 7, 12);
    char key;
    return read(STDIN_FILENO, &key, 1) == 1 ? 0 : 1;
}

int main(int, char** arguments) {
    // An argument is required; a name that is neither question nor list selects the cursor's case.
    const std::string name = arguments[1];
    init_disp_int();
    const int result = name == "question" ? question_after_a_wait()
                       : name == "list"   ? list_with_buttons()
                                          : cursor_for_a_child();
    end_disp_int();
    return result;
}
