// Runs the scene that its argument names, again and again, for layer_test. The top line counts the rounds and
// shows what the last one gave.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <map>

#include "display/process/notifications.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "mail/oldscreen/file_browser.h"
#include "mail/oldscreen/oldscreen.h"
#include "spool/spool.h"

using namespace oldscreen;
using std::to_string;

// The screen shows "old text" where the variable holds "-", so a result tells which of them
// get_input took: Enter alone gives "0 -", while N and F11 keep the shown letters and give "8 Nld
// text".
static std::string field() {
    std::string text = "-";
    display(0, 5, 10, "old text  ");
    helpline = "Type a name";
    // With this set, F4 after a typed letter first ends the field with its text, and the next
    // round's input then returns -4 without another key.
    pass_thru_pending_f4 = true;
    const int result = get_input(stdscr, 5, 10, text, 10, false);
    return to_string(result) + " " + text;
}

static std::string timed_field() {
    std::string text;
    temp_timeout = 1;
    return to_string(get_input(stdscr, 5, 10, text, 10, false));
}

static std::string messages() {
    message("First %s", std::string(100, 'x').c_str());
    info_str("100% done");
    return to_string(get_char(stdscr));
}

// The result is the option's index in the table. Secret keeps index 0 though it isn't offered, so
// Enter at the start gives 1 for file, and Quit gives 4.
static std::string menu(int (*choose)(WINDOW*, menu_table, int, bool)) {
    security = 3;
    // A single & marks the hot letter and && shows one, so the fourth option reads "Copy & go" and
    // is taken with p. Secret asks for level 5 and the user has 3.
    menu_option options[] = {{0, 0, "Secret", "", 5},
                             {0, 0, "file", "Files it"},
                             {0, 0, "Find"},
                             {0, 0, "Co&py && go"},
                             {23, 9, "Quit"}};
    return to_string(choose(stdscr, menu_table(options), 0, true));
}

static std::string form() {
    std::string name, hidden = "hidden", town, code = "7890";  // of which two digits are shown
    const int never = -1;
    const auto filled = [](std::string& text) {
        return text.empty() ? field_verdict::missing : field_verdict::accepted;
    };
    // The comma stores Paris before the lambda returns 1. F2 on Town gets here, and typing then
    // goes on in Code.
    const auto pick = [&](int) { return town = "Paris", 1; };
    const form_text texts[] = {{1, 2, 0, "Name"}, {3, 2, 0, "Town"}, {4, 2, 0, "Code"}};
    wscreen_field fields[] = {{2, 9, &name, 9, filled},
                              {3, 9, &hidden, 9, {}, "", &never},
                              {4, 9, &town, 9, filled, "", nullptr, pick},
                              {5, 9, &code, 3, filled}};
    menu_option options[] = {{7, 0, "Accept"}, {7, 0, "Correct"}};
    const int result = get_form({8, 30}, texts, fields, options, default_form_proc, form_input_first);
    return to_string(result) + " " + name + "," + town + "," + code + " " + to_string(fields[0].row);
}

static std::string list() {
    std::vector<int> items = {0, 1, 2, 3, 4, 5, 6};
    menu_option options[] = {{6, 3, "Take"}, {6, 10, "Remove"}};
    const auto line = [&](int subscript, int row, WINDOW* window) {
        wdisplay(window, 0, window->beg_row + row, window->beg_col + 3,
                 "item " + to_string(items.at(subscript)));
    };
    int taken = -1;
    const auto handle = [&](int choice) {
        if (choice == 0) taken = items.at(rev_subscript());
        // The subscript is asked before rev_remove changes the list, and rows drawn later read the
        // shortened vector: after item 1 is removed, Take on the same row gives 2.
        if (choice == 1) items.erase(items.begin() + rev_subscript()), rev_remove();
        move_review(choice);
        return choice;
    };
    get_review({7, 20, 2, 0}, {}, options, {2, 4, 7}, line, handle, true);
    return to_string(taken);
}

static std::string browser() {
    static const file_type types[] = {{"^[~.]?*", "All Files (*)"}, {"#P*", "Spool Files (#P*)"}};
    static browse_request request{.types = types};
    const int result = file_browser(request);
    message_box("Chosen: " + request.directory.substr(request.directory.rfind('/')) + "/" + request.file);
    return to_string(result);
}

static std::string stacked() {
    const int lower = WL_create_win(single_border, 5, 20, 2, 2),
              middle = WL_create_win(single_border, 5, 20, 3, 4);
    const int upper = WL_create_win(double_border, 5, 20, 4, 6);
    WL_destroy_win(middle);
    clr_ft(WL_get_win(upper), 6, 7);
    get_char(WL_get_win(upper));
    WL_destroy_win(upper);
    // The new window gets the handle that middle had, one above lower, hence 1. Eighty-one columns
    // don't fit on the screen, hence -1.
    return to_string(WL_create_win(no_border, 1, 1, 9, 0) - lower) + " " +
           to_string(WL_create_win(no_border, 1, 81, 0, 0));
}

static std::string report() {
    WINDOW* const window = oldscreen::sf_window = newwin(4, 12, 3, 0);
    spool_ctx lines;
    open_report(lines, "Not shown");
    // The two control characters after "two" come out as | and -, the third line loses its twelfth
    // letter, and "four" has to wait because one of the window's four rows is kept for the prompt.
    for (const std::string_view text : {"one", "two\31\34", "three is cut", "four"}) {
        put_letters(lines.line, text);
        put_sf(lines);
        skip_sf(lines, 1);
    }
    fin_sf(lines);
    get_char(window);
    delwin(window);
    return to_string(lines.length) + " " + to_string(lines.width) + lines.path;
}

int main(int, char** arguments) {
    // The argument must be one of these names, as the lookup with at throws for another. The shell
    // scene shifts the wait status by 8 to get the exit code.
    const std::map<std::string, std::function<std::string()>> scenes = {
        {"field", field},
        {"timed", timed_field},
        {"messages", messages},
        {"bar", [] { return menu(wget_mode); }},
        {"block", [] { return menu(wget_option); }},
        {"arrow", [] { return menu(wget_mode_arrow); }},
        {"box", [] { return to_string(yes_no_box(1, "Delete?")); }},
        {"form", form},
        {"list", list},
        {"browser", browser},
        {"stacked", stacked},
        {"report", report},
        {"shell", [] { return get_char(stdscr), to_string(shell("read word; exit ${#word}") >> 8); }},
    };
    hooks.tidy_up = [](int status) {
        endwin();
        _exit(status);
    };
    hooks.give_help = [] { return message_box("Some help") < 0 ? -1 : 0; };
    zor_ctrl();
    zoruser_flags = right_command_window;
    startcurses();
    zor_signal();
    if (const char* log = getenv("KEY_LOG")) log_file = creat(log, 0600);
    // dup2 returns the descriptor it filled, 0 here, so not_tty holds only if the log could be
    // opened and put in place of the keyboard.
    if (const char* log = getenv("KEY_REPLAY")) not_tty = dup2(open(log, O_RDONLY), STDIN_FILENO) == 0;
    std::string result = "ready";
    for (int round = 0;; round++) {
        sdisplay(0, 1, 1, "#" + to_string(round) + " " + result + ".", 60);
        // A log serves a single round, whose result is already on the top line at this point.
        if (not_tty && round > 0) return 0;
        result = scenes.at(arguments[1])();
    }
}
