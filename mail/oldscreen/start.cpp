// The start of the layer, and what it shows when other sessions send a notice.
#include <algorithm>
#include <cctype>

#include "curses/x11/x11.h"
#include "display/process/notices.h"
#include "display/process/notifications.h"
#include "lib/program_hooks.h"
#include "lib/site/session_table.h"
#include "lib/text.h"
#include "mail/oldscreen/internal.h"
#include "mail/oldscreen/oldscreen.h"

namespace oldscreen {

std::function<void()> on_new_mail;

static void new_mail() {
    if (on_new_mail) return on_new_mail();
    const bool is_at_desk = get_utab_entry(tab_rec).program == "zormail";
    di_tell_notice(is_at_desk ? "New mail received" : "New mail received - F12 to read");
}

// Asks again after an empty or different answer, in either case of letters. Escape and a timeout
// both end it without an answer.
static conversation_answer ask_for_conversation(const std::string& caller) {
    const std::string question =
        text_format("Request for conversation from %s - accept (Y/N)? ", caller.c_str());
    // The column counts from 1, so a question of 52 characters puts the input in column 53; on a
    // narrow terminal it stays one short of the right edge.
    const int col = std::min(static_cast<int>(question.size()) + 1, COLS - 1);
    for (;;) {
        // Drops a standing error unasked, since `info_str` would otherwise wait for its
        // confirmation first. That call also makes sure `msgwin` exists before `get_input` uses
        // it.
        clrmsg();
        info_str(question);
        beep();
        std::string answer;
        const int key = get_input(msgwin, LINES, col, answer, 1, false);
        if (key == key_escape || key == key_timeout) return conversation_answer::none;
        map2upper(answer);
        if (answer == "Y") return conversation_answer::accepted;
        if (answer == "N") return conversation_answer::refused;
    }
}

void install() {
    hooks.own_screens = true;
    hooks.own_message = show_message;
    hooks.own_info = show_info;
    hooks.own_ackmsg = acknowledge;
    hooks.own_clrmsg = clear_message;
    hooks.own_refresh_all = WL_refresh_all;
    // A notice would take the line from the message that the user is asked to confirm.
    hooks.notices_wait = is_acknowledging;
    hooks.new_mail = new_mail;
    hooks.ask_for_conversation = ask_for_conversation;
    hooks.message = [](const std::string& text) { message_str(text); };
    hooks.press_return = ackmsg;
    hooks.do_child = [](const arg_vector& arguments) { return do_child(arguments); };
    hooks.zor_signal = zor_signal;
}

// The order matters: `stdscr` exists only once the terminal is open, and `def_prog_mode` records
// the modes in force at that moment, so it must follow the calls that set them.
static void start(WINDOW* (*open_terminal)()) {
    install();
    open_terminal();
    nonl();
    cbreak();
    noecho();
    keypad(stdscr, true);
    def_prog_mode();
    end_tidily_on_signals();
    if (x_windows) set_utab_tty(x_disp_name);
}

void startcurses() {
    start(initscr);
}

void wstartcurses() {
    start(winitscr);
}

// Does nothing once a screen exists, so drawing calls can run it freely. A program that wants the
// wide mode must call `wstartcurses` before the first of them.
void need_screen() {
    if (!stdscr) startcurses();
}

}  // namespace oldscreen
