// What the mail program sets up before its work and gives back after it.
#include "mail/desk/program/run.h"

#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "display/process/notifications.h"
#include "lib/program_hooks.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "mail/desk/panes/panes.h"
#include "mail/desk/picking/pick_list.h"
#include "mail/desk/picking/recipient_prompt.h"
#include "mail/desk/program/defaults.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/boxes/folders.h"
#include "mail/store/boxes/mail_lock.h"
#include "mail/store/boxes/mailbox.h"
#include "mail/store/delivery/daemon_client.h"
#include "mail/store/session.h"

using namespace oldscreen;

std::string whoami;

void end_mail_program(int status) {
    static bool ending = false;
    const bool by_signal = status > 0;
    drop_lock_files();
    if (!std::exchange(ending, true)) {
        on_new_mail = [] {};
        if (by_signal) must_backout = 1;  // nobody is asked anything any more
        save_open_folder();
        end_utab();
        log_off_daemon();
        if (use_curses) WL_end_win();
        if (stdscr && !by_signal) ackmsg();
    }
    if (stdscr) endwin();
    std::exit(status);
}

// Without a screen nothing waits for a key, where a flag could be seen; and the store holds these signals
// back while it writes.
static void end_by_signal(int signal_number) {
    drop_lock_files();
    _exit(signal_number);
}

void start_without_screen() {
    std::signal(SIGPIPE, SIG_IGN);
    for (const int signal_number : {SIGINT, SIGHUP, SIGQUIT, SIGALRM, SIGTERM})
        if (std::signal(signal_number, end_by_signal) == SIG_IGN) std::signal(signal_number, SIG_IGN);
    zor_ctrl();
    start_command_line_session();
}

static int give_mail_help() {
    if (list_help) {
        give_list_help();
    } else if (ret_help) {
        return -1;
    } else {
        info_str(helpline.empty() ? "Sorry, no more help available" : std::exchange(helpline, ""));
    }
    return 0;
}

static void speak_on_screen() {
    use_curses = true;
    dialogue = {
        .message = [](const std::string& text) { text.empty() ? void(clrmsg()) : void(message_str(text)); },
        .acknowledged = [](const std::string& text) { dispmsg("%s", text.c_str()); },
        .box = [](const std::string& text) { message_box(text); },
        .retry = [](const std::string& text) { return retry_cancel_box(0, text) == 0; }};
    hooks.give_help = give_mail_help;
}

// An alarm that no wait has asked for ends the program at the next safe point.
static void stray_alarm(int) {
    di_timeout_in_backout = 1;
    wake_key_read();
}

void start_with_screen() {
    std::signal(SIGPIPE, SIG_IGN);
    end_tidily_on_signals();
    set_alarm_proc(stray_alarm);
    zor_ctrl();
    zor_user();
    startcurses();
    speak_on_screen();
    start_mail_session();
    if (!is_user_home && !log_on_to_daemon(whoami)) tidy_up(-1);
    setup_diary(false);
    if (!claim_notedir()) tidy_up(-1);
    recover_mail();
    move_private_inbox();
    create_new_folder("general", false);
    read_defaults();
    load_user_folders();
}
