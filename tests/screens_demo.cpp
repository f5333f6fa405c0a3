// A small application for screens_test: a form in a framed window over a full screen. Each key opens one kind
// of dialog, which reports its result on the message line.
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "display/child_process.h"
#include "display/dialogs.h"
#include "display/notifications.h"
#include "lib/program_hooks.h"

namespace {

// Runs a small screen program that waits for a key over this window, opens the matching dialog and
// then waits again. `main` sets up the way out, the key log and the windows before the first key
// is read. The functions for the dialogs share this window and end in `report`, whose line with a
// name, a number and a text in brackets is what the tests wait for.
di_window* form;

void report(const char* what, int result, std::string_view text = {}) {
    info_msg("%s %d [%.*s]", what, result, static_cast<int>(text.size()), text.data());
}

void edit(const char* what, std::uint32_t flags, int row, std::string_view text, int length, int height,
          int width) {
    // The vector starts as zeros, so the copied text is terminated as long as it is shorter than
    // 200 bytes.
    std::vector<char> buffer(200);
    text.copy(buffer.data(), text.size());
    int result = di_input_ex(form, flags, row, 10, buffer, length, 0, height, width);
    for (char& character : buffer)
        if (character == '\n') character = '/';
    // A positive result cuts the text there: "ab" typed over "old" leaves "abd" with result 2 and
    // is reported as "ab". For 0 or a negative result the text is shown up to its terminating
    // zero, so a plain Enter reports "old". Line breaks became "/" above to keep the report on one
    // line.
    report(what, result, std::string_view(buffer.data()).substr(0, result > 0 ? result : buffer.size()));
}

// Side by side on one row, or one below the other when the step is 0.
std::vector<menu_button> buttons(int row, int step, std::initializer_list<const char*> labels) {
    std::vector<menu_button> table;
    int col = 2;
    for (const char* label : labels) {
        table.push_back(
            {.row = static_cast<std::int16_t>(row), .col = static_cast<std::int16_t>(col), .label = label});
        // buttons(8, 8, ...) puts two labels on row 8 at columns 2 and 10. With step 0 the column
        // stays at 2 and the comparison adds 1 to the row.
        col += step;
        row += step == 0;
    }
    return table;
}

void choose_from_menu() {
    auto options = buttons(1, 0, {"&Apples", "&Bananas", "&Cherries"});
    int choice = get_popup(5, 14, 6, 30, "Fruit", {}, options, 0, nullptr, 0);
    report("menu", choice);
}

std::uint32_t look(bool current) {
    return current ? std::uint32_t{di_fld_reverse} : 0;
}

std::string item(int number) {
    return "item " + std::to_string(100 + number);
}

// What the keys of a list do; the first button takes the current element.
struct list_keys {
    int (*up)();
    int (*down)();
    int (*left)();
    int (*right)();
    int (*current)();
    int taken = -1;

    // Returns 0 to keep the dialog open and -1 to end it. Only button 0 sets `taken`, so a
    // cancelled list reports -1.
    int operator()(int choice) {
        switch (choice) {
            case di_key_up: up(); return 0;
            case di_key_down: down(); return 0;
            case di_key_left: left(); return 0;
            case di_key_right: right(); return 0;
            case 0: taken = current(); return -1;
            default: return choice == di_key_cancel ? -1 : 0;
        }
    }
};

void choose_from_list() {
    auto options = buttons(8, 8, {"&Take", "&Leave"});
    // The eight blanks are as wide as "item 100", so a row without an element wipes what stood
    // there.
    auto line = [](int subscript, int row, di_window* window) {
        disp_text(window, 0, row, 3, subscript < 0 ? std::string(8, ' ') : item(subscript));
    };
    // A single column has nowhere to go sideways, so left and right get `rev_subscript`, whose
    // result is dropped. The callback holds `keys` by reference, because `taken` is read after the
    // dialog has returned.
    list_keys keys{rev_prev_line, rev_next_line, rev_subscript, rev_subscript, rev_subscript};
    get_review(
        10, 24, 6, 30, "List", {}, options, 0, 1, 5, 12, 0, 1, line,
        [&keys](di_window*, int choice) { return keys(choice); }, false);
    report("list", keys.taken);
}

void draw_item(bool current, int subscript, int row, int col, di_window* window) {
    disp_text(window, look(current), row, col, subscript < 0 ? std::string(8, ' ') : item(subscript));
}

void choose_from_columns() {
    auto options = buttons(6, 8, {"&Take"});
    // Six of the nine elements fit, and they run down the first column before the second. From
    // element 0, down and then right leads to 1 + 3 = 4.
    mc_rev_layout layout{
        .first_row = 1, .first_col = 2, .col_width = 10, .rows = 3, .cols = 2, .elements = 9};
    list_keys keys{mc_rev_prev_line, mc_rev_next_line, mc_rev_left_line, mc_rev_right_line, mc_rev_subscript};
    get_mc_review(
        8, 30, 6, 30, "Columns", {}, options, 0, layout, 0, false, draw_item,
        [&keys](di_window*, int choice, int) { return keys(choice); }, false);
    report("columns", keys.taken);
}

void choose_from_details() {
    auto options = buttons(6, 8, {"&Take"});
    o2m_rev_pane one, many;
    for (o2m_rev_pane* pane : {&one, &many}) {
        pane->top_row = 1;
        pane->col = pane == &one ? 2 : 16;
        pane->rows = 4;
        pane->width = 10;
        pane->elements = 6;
        pane->line = draw_item;
    }
    // The review holds pointers to both panes, so they must live until `end_o2m_array`.
    o2m_rev_ctl review;
    review.one = &one;
    review.many = &many;
    // Up and down move in the pane that has the focus, but Take reads the subscript of `many`,
    // wherever the focus is. These functions need the pane as an argument, so lambdas without
    // captures fit them to the plain pointers.
    list_keys keys{[] { return o2m_rev_prev_line(o2m_focused); },
                   [] { return o2m_rev_next_line(o2m_focused); }, o2m_rev_left_line, o2m_rev_right_line,
                   [] { return o2m_rev_subscript(o2m_many); }};
    review.window = define_window(form, 0, 8, 32, 6, 30);
    activate_window(review.window, "Details");
    start_o2m_array(review, 0);
    o2m_rev_disp_scr(one, 0);
    o2m_rev_disp_scr(many, 0);
    di_get_review_arrow(
        review.window, options, 0, 0, [&keys](di_window*, int choice, int) { return keys(choice); }, false);
    end_o2m_array();
    destroy_window(review.window);
    report("details", keys.taken);
}

void run_child() {
    // The exit status is that of grep, so 0 also says that the child found echo switched on in its
    // terminal.
    std::vector<std::string> command{"sh", "-c", "echo the child writes; stty -a | grep -o ' echo '"};
    report("child", do_childw(command));
}

// Works through signals: only `safe` lets them act.
void compute() {
    // From here to `safe` a signal has to wait. If one came meanwhile, the program ends in `safe`
    // and the report after it doesn't appear.
    not_safe();
    info_msg("computing");
    for (int key = 0; key != 'e'; key = std::getchar())
        if (key == 'p') info_msg("still here");
    safe();
    report("computed", 0);
}

void draw() {
    // \xE9 is an accented e in Latin-1, which the screen is expected to show as UTF-8.
    disp_text(form, di_fld_bold, 0, 2, "Customer caf\xE9");
    disp_text(form, di_fld_reverse, 0, 20, "late");
    disp_text(form, 0, 1, 2, "Name");
    disp_box(form, 0, 8, 1, 5, 30);
    disp_box(form, 0, 10, 1, 1, 30);
}

}  // namespace

int main() {
    // Gives the terminal back before the process exits. The status is passed on, and the tests
    // find the number of the signal in it. The hook is set before signals are handled, so that one
    // arriving early finds it.
    hooks.tidy_up = [](int status) {
        end_disp_int();
        std::exit(status);
    };
    end_tidily_on_signals();
    // KEYS is the log of the keys; without a terminal for input they come from such a log.
    if (const char* log = std::getenv("KEYS")) log_file = open(log, O_WRONLY | O_CREAT | O_TRUNC, 0600);
    not_tty = !isatty(STDIN_FILENO);
    di_window* back = define_window(nullptr, 0, 23, 80, 0, 0);
    activate_window(back);
    for (int row = 0; row < 22; row++) disp_text(back, 0, row, 0, std::string(79, 'x'));
    form = define_window(back, 0, 14, 40, 5, 10);
    activate_window(form, "Orders");
    draw();
    // Comes after all drawing, as the tests take this line as the sign that they may type.
    info_msg("ready");
    for (;;) {
        // Looked at before each key: a dialog that the user left by stopping everything returns to
        // this loop, which goes on with the next key.
        if (must_backout < 0) stop_exit_all();
        switch (di_input_char(form)) {
            case 'l': edit("line", 0, 1, "old", 12, 1, 12); break;
            case 's': edit("secret", di_fld_no_echo, 2, "", 8, 1, 8); break;
            case 't': edit("text", 0, 4, "one two three four", 100, 3, 10); break;
            case 'm': choose_from_menu(); break;
            case 'r': choose_from_list(); break;
            case 'c': choose_from_columns(); break;
            case 'o': choose_from_details(); break;
            case 'y': report("answer", yes_no_box("Question", 1, "Delete this order?")); break;
            case 'x': run_child(); break;
            case 'z':
                // Must be set right before the read that it is meant for; the result then tells of
                // the timeout instead of a key.
                temp_timeout = 1;
                report("timeout", di_input_char(form));
                break;
            case 'w': compute(); break;
            case 'q': end_disp_int(); return 0;
            default: report("unknown", 0);
        }
    }
}
