// The keys that work wherever the user is: help, commands, printing, information, stop all, and the pause of
// a keystroke log.
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "display/character/character.h"
#include "display/process/notifications.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "mail/oldscreen/internal.h"
#include "mail/oldscreen/oldscreen.h"
#include "spool/screen_print.h"

namespace oldscreen {

constexpr int served = 0;

// An action that is running already beeps.
template <class Action>
static void run_once(bool& running, Action action) {
    if (running) return beep();
    const scoped_value<bool> guard(running, true);
    action();
}

static int give_help_for(int key) {
    static bool in_help;
    if (key == key_help && return_help_key) return key;
    int result = served;
    run_once(in_help, [&] {
        clrmsg();
        if ((key == key_help ? hooks.give_help() : hooks.give_nhelp()) < 0) result = key;
        ref_all(current_input.window);
    });
    return result;
}

// The command window has a message line of its own, so that what stands on this one is still there after it.
static void offer_commands() {
    {
        const owned_window own_line(newwin(1, COLS, LINES - 1, 0));
        const scoped_value<WINDOW*> line(msgwin, own_line.get());
        const scoped_value<std::int16_t> state(msgflag, 0);
        clrmsg();
        command_window();
    }
    ref_all(current_input.window);
}

// A log holds a pause as the pause key, its seconds, and the pause key again; a replay waits that long.
static int note_pause() {
    constexpr int longest = 60;
    static bool in_pause;
    if (in_pause) return di_key_ctrl_w;
    if (log_file < 0 && !not_tty) return served;
    const scoped_value<bool> guard(in_pause, true);
    if (log_file >= 0) {
        clrmsg();
        info_str("Enter pause amount in seconds followed by another ^W");
    }
    int seconds = 0;
    for (int key; !must_backout && (key = get_a_chr()) != di_key_ctrl_w;)
        if (key >= '0' && key <= '9') seconds = std::min(seconds * 10 + key - '0', longest);
    if (not_tty) {
        sleep(static_cast<unsigned>(seconds));
    } else {
        clrmsg();
    }
    return served;
}

static void print_reports() {
    clrmsg();
    print_util();
}

static int act_on(int key) {
    static bool in_cmnd, in_prt_util;
    switch (key) {
        case key_help:
        case key_next_help: return give_help_for(key);
        case di_key_ctrl_w: return note_pause();
        case di_key_stop_all: di_request_stop_all(); return key_escape;
        case di_key_command: run_once(in_cmnd, offer_commands); break;
        case di_key_print_util: run_once(in_prt_util, print_reports); break;
        case di_key_print_screen: print_screen(current_input.window); break;
        case di_key_info: hooks.give_info(); break;
        case di_key_mail:  // the user is in the mail program already
            clrmsg();
            beep();
            break;
        case di_key_run_command:
            clrmsg();
            run_talven_cmnd();
            break;
        default: return key;
    }
    return served;
}

int serve_hot_key(int key) {
    // The time-out belongs to the input that goes on afterwards, not to those of the action.
    const int timeout = std::exchange(temp_timeout, 0);
    const int result = act_on(key);
    temp_timeout = timeout;
    return result;
}

}  // namespace oldscreen
