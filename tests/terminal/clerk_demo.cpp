// A clerk's small program, for the tests of menus, forms, lists, boxes, children and notices as a user meets
// them. Its menu stands on the last line of the window; every answer is told on the message line.
#include <signal.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "display/widgets/dialogs.h"
#include "lib/program_hooks.h"

// Shows a menu on a standard window and runs one scene for each choice, until Quit or an unknown
// choice ends the loop. Each scene opens what it needs, lets the user work in it and reports the
// outcome with info_msg, so a test can wait for that text before it sends more keys. Started with
// an argument, the program skips the menu and only draws a flood of text. The window is shared
// because both main and the flood draw on it.
static di_window* desk;

static void fill_form() {
    std::string name, city = "Bern";
    screen_text prompts[] = {{.row = 1, .col = 2, .text = "Name"}, {.row = 2, .col = 2, .text = "City"}};
    // The fields point to the local strings, so what the user enters is read from name and city
    // after get_form returns.
    screen_field fields[] = {
        {.row = 1, .col = 10, .value = &name, .width = 16, .help = "The customer's name"},
        {.row = 2, .col = 10, .value = &city, .width = 4}};  // a letter less
    menu_button buttons[] = {{.row = 5, .label = "Accept"}, {.row = 5, .label = "Correct"}};
    const int result = get_form(7, 40, 5, 20, "Customer", prompts, fields, buttons, 10, default_form_proc, 1);
    // The brackets make blanks and empty values visible to the test.
    info_msg("form %d [%s] [%s]", result, name.c_str(), city.c_str());
}

// A text that wraps in its field, and a box around it.
static void edit_note() {
    // The text has 18 characters at the start. The input may use 90 of the 100 bytes, so there is
    // room to type more.
    char note[100] = "one two three four";
    di_window* window = define_window(nullptr, 0, 6, 30, 6, 25);
    activate_window(window, "Note");
    disp_box(window, 0, 0, 0, 5, 20);
    const int result = di_input_ex(window, 0, 1, 2, note, 90, 0, 3, 12);
    destroy_window(window);
    info_msg("note %d [%s]", result, note);
}

static std::string item(int subscript) {
    return "item " + std::to_string(subscript);
}

static void single_list() {
    menu_button buttons[] = {
        {.row = 9, .label = "Next"}, {.row = 9, .label = "Prev"}, {.row = 9, .label = "Take"}};
    // A negative subscript stands for a line without an item, which is drawn with an empty text.
    const auto line = [](int subscript, int row, di_window* window) {
        disp_text_sz(window, 0, row, 3, subscript < 0 ? "" : item(subscript), 20);
    };
    // The buttons Next and Prev do the same as the arrow keys. Take is turned into -1; other
    // choices are handed back as they came.
    const auto choose = [](di_window*, int choice) {
        if (choice == 0 || choice == di_key_down) rev_next_line();
        if (choice == 1 || choice == di_key_up) rev_prev_line();
        return choice == 2 ? -1 : choice;
    };
    get_review(10, 40, 4, 20, "Items", {}, buttons, 8, 1, 7, 12, 0, 1, line, choose, false);
    info_msg("list done");
}

static void column_list() {
    menu_button buttons[] = {{.row = 6, .label = "Done"}};
    const auto line = [](bool current, int subscript, int row, int col, di_window* window) {
        disp_text_sz(window, current ? di_fld_reverse : 0, row, col, subscript < 0 ? "" : item(subscript), 9);
    };
    // Outlives the list because the callback writes to it by reference. It stays -1 if the
    // callback is never called.
    int chosen = -1;
    const auto choose = [&](di_window*, int choice, int) {
        if (choice == di_key_down) mc_rev_next_line();
        if (choice == di_key_up) mc_rev_prev_line();
        if (choice == di_key_right) mc_rev_right_line();
        if (choice == di_key_left) mc_rev_left_line();
        // Read after the move, so it names the item that the key led to. Done, close and cancel
        // pass here too, and the message then tells the last position.
        chosen = mc_rev_subscript();
        return choice == 0 || choice == di_key_close || choice == di_key_cancel ? -1 : choice;
    };
    get_mc_review(7, 40, 4, 20, "Files", {}, buttons, 8, {1, 1, 10, 4, 3, 20}, 0, false, line, choose, false);
    info_msg("file %d", chosen);
}

static void pane_lists() {
    o2m_rev_pane folders{
        .top_row = 1, .col = 1, .rows = 4, .width = 10, .elements = 6, .line = {}, .focus = {}, .select = {}};
    o2m_rev_pane letters{
        .top_row = 1, .col = 20, .rows = 4, .width = 10, .row = 1, .line = {}, .focus = {}, .select = {}};
    const auto line = [](bool current, int element, int row, int col, di_window* window) {
        disp_text_sz(window, current ? di_fld_reverse : 0, row, col, element < 0 ? "" : item(element), 9);
    };
    folders.line = letters.line = line;
    // Ties the two panes together: the number of letters follows from the current folder, so
    // folder 0 has 1 letter and folder 3 has 4. Calls with after at 0 change nothing.
    folders.select = [&](o2m_rev_pane& pane, int after) {
        if (after) letters.elements = pane.current + 1;
    };
    di_window* window = define_window(nullptr, di_win_one_to_many, 7, 40, 4, 20);
    activate_window(window, "Mail");
    // Holds pointers to the two local panes, so they must live as long as the review is in use.
    o2m_rev_ctl review{.window = window, .one = &folders, .many = &letters, .focused = nullptr, .host = {}};
    start_o2m_array(review, 0);
    o2m_rev_refresh_scr();
    menu_button buttons[] = {{.row = 6, .label = "Done"}};
    center_menu(window, buttons, 8);
    di_get_review_arrow(
        window, buttons, 0, 8,
        [](di_window*, int choice, int) {
            // Up and down move in whichever pane has the focus at that moment, so o2m_focused is
            // read anew for each key.
            if (choice == di_key_down) o2m_rev_next_line(o2m_focused);
            if (choice == di_key_up) o2m_rev_prev_line(o2m_focused);
            if (choice == di_key_right) o2m_rev_right_line();
            if (choice == di_key_left) o2m_rev_left_line();
            return choice == 0 || choice == di_key_close ? -1 : choice;
        },
        false);
    info_msg("folder %d letter %d", folders.current, letters.current);
    destroy_window(window);
}

static void pop_up() {
    menu_button options[] = {
        {.row = 0, .label = "Red"}, {.row = 1, .label = "Green"}, {.row = 2, .label = "Blue"}};
    const int colour = get_popup(
        3, 10, 8, 30, "Colour", {}, options, 10, [](di_window*, int choice) { return choice; }, 0);
    info_msg("colour %d", colour);
}

// A long computation that lets notices through only at its end. It goes on for a while after a signal.
static void compute() {
    not_safe();
    // Signals are blocked before "computing" appears, because a test may send one as soon as it
    // sees that text. Such a signal stays pending until sigsuspend opens the mask and waits in a
    // single step. Without the block it could arrive just before the wait, which would then have
    // no end.
    sigset_t all, usual;
    sigfillset(&all);
    sigprocmask(SIG_BLOCK, &all, &usual);
    info_msg("computing");
    sigsuspend(&usual);
    // sigsuspend comes back with everything blocked again, so the usual mask has to be restored
    // here.
    sigprocmask(SIG_SETMASK, &usual, nullptr);
    // About 0.4 seconds in 40 short sleeps. A signal that interrupts usleep costs at most one step
    // of 10 milliseconds, not the whole delay.
    for (int i = 0; i < 40; i++) usleep(10000);
    info_msg("computed");
    safe();
}

// Waits at most a second for a key.
static void wait_shortly() {
    temp_timeout = 1;
    info_msg("waiting");
    leave_helpline = 1;
    const int key = di_input_char(nullptr);
    leave_helpline = 0;
    info_msg("key %d", key);
}

static void tell_answer(int answer) {
    info_msg("answer %d", answer);
}

// More than a line takes at once, drawn while alarms ring.
static void flood() {
    set_alarm_proc(catch_alarm);
    // Draws 90,000 characters, with each of the 20 rows written 75 times. As 7 and 20 have no
    // common factor, a row gets another letter each time: row 0 gets a, g, f and so on. At the end
    // row 0 shows d and row 19 shows b, so a test can tell whether the last drawing arrived.
    for (int n = 0; n < 1500; n++)
        disp_text(desk, 0, n % 20, 0, std::string(60, static_cast<char>('a' + n % 7)));
    info_msg("drawn");
    // Keeps the finished picture on the screen until the test presses a key.
    di_input_char(desk);
    tidy_up(0);
}

int main(int argc, char**) {
    di_install_hooks();
    not_tty = !isatty(STDIN_FILENO);
    zor_signal();
    desk = di_get_std_win("Desk");
    if (argc > 1) flood();
    // Numbered rows let a test see whether a closed window gives back exactly what it covered. Row
    // 21 is left free above the menu.
    for (int row = 0; row < 21; row++) disp_text(desk, 0, row, 0, "desk " + std::to_string(row));
    // The order must match the case numbers below: Form is 0, Endless is 12. Quit is 13 and has no
    // case, so it reaches the default.
    menu_button menu[] = {
        {.row = 22, .label = "&Form"},    {.row = 22, .label = "&Items"}, {.row = 22, .label = "Fi&les"},
        {.row = 22, .label = "&Mail"},    {.row = 22, .label = "&Popup"}, {.row = 22, .label = "&Ask"},
        {.row = 22, .label = "&Tell"},    {.row = 22, .label = "&Run"},   {.row = 22, .label = "&Output"},
        {.row = 22, .label = "&Comp"},    {.row = 22, .label = "&Note"},  {.row = 22, .label = "&Wait"},
        {.row = 22, .label = "&Endless"}, {.row = 22, .label = "&Quit"}};
    center_menu(desk, menu, 0);
    const std::string long_text =
        "A message that is too long for one line of the box goes on in the next line of it, "
        "and nothing of what it says is lost.";
    for (int choice = 0; choice >= 0;) {
        // The last choice is passed in again, so the menu starts from where the user was.
        choice = di_get_mode(desk, menu, choice, true, 0);
        if (must_backout < 0) {
            stop_exit_all();
            info_msg("stopped");
            // A negative choice would end the loop at continue, so it is set to a valid one. The
            // continue keeps the stopped choice from being run.
            choice = 0;
            continue;
        }
        switch (choice) {
            case 0: fill_form(); break;
            case 1: single_list(); break;
            case 2: column_list(); break;
            case 3: pane_lists(); break;
            case 4: pop_up(); break;
            case 5: tell_answer(yes_no_box("Question", 0, "Is it right?")); break;
            case 6:
                message_str(long_text);
                info_msg("told");
                break;
            case 7:
                // stty writes " echo " only while echo is on and "-echo" otherwise, so the output
                // shows whether the child got the line in a shell's state. The read holds the
                // output there until the user presses Enter.
                do_child({"sh", "-c", "echo child on the line; stty -a | grep -o ' echo '; read answer"});
                info_msg("back");
                break;
            case 8:
                // Thirty lines are more than a terminal of 24 rows can hold, so the output can't
                // all be seen at once.
                run_child({"seq", "30"}, 10, 30, 5, 20, 1);
                info_msg("shown");
                break;
            case 9: compute(); break;
            case 10: edit_note(); break;
            case 11: wait_shortly(); break;
            case 12:
                // With exec, sleep takes the shell's place in the same process, so a signal to the
                // child reaches it directly and no sleep is left behind.
                info_msg("stopped by %d",
                         run_child({"sh", "-c", "echo endless; exec sleep 100"}, 5, 30, 5, 20, 1));
                break;
            default: choice = -1;
        }
    }
    tidy_up(0);
}
