#include "runtime/program/signals.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <string>

#include "curses/curses.h"
#include "dbaccess/isam/isam.h"
#include "display/client/client_info.h"
#include "display/display.h"
#include "display/kept_message.h"
#include "display/process/notifications.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/terminal_text.h"
#include "lib/values/value_stack.h"
#include "runtime/program/errors.h"
#include "runtime/program/program_end.h"
#include "runtime/select/select.h"

volatile std::sig_atomic_t run_signal = 0;

constexpr int fatal_signals[] = {SIGSEGV, SIGFPE, SIGILL, SIGBUS, SIGSYS};
// The last ones come from a limit on the program's time, or from outside.
constexpr int ending_signals[] = {SIGTERM, SIGHUP,    SIGPIPE, SIGTSTP, SIGXCPU,
                                  SIGALRM, SIGVTALRM, SIGPROF, SIGIO,   SIGPWR};

static void install(int signal_number, void (*handler)(int)) {
    struct sigaction action {};
    action.sa_handler = handler;  // blocking calls are interrupted, so that the request is noticed
    action.sa_flags = SA_ONSTACK;
    sigaction(signal_number, &action, nullptr);
}

// --- signals that end the run in order ---

static void wake_again(int) {
    alarm(5);
}

static void backout_signal(int signal_number) {
    // An input call that gives up raises SIGHUP: behind another signal that doesn't mean that the terminal,
    // which must get its modes back, is gone.
    const bool first = run_signal == 0 || run_signal == SIGINT;
    if (first && (signal_number == SIGHUP || signal_number == SIGPIPE)) {
        _batched = 1;
        zorclient_mode = 0;
    }
    if (first) run_signal = signal_number;
    must_backout = 1;
    _no_output = 1;
    backout_eintr = 1;
    input_timeout = temp_timeout = 0;
    wake_key_read();
    install(SIGALRM, wake_again);
    alarm(5);
}

static void note_interrupt(int signal_number) {
    if (_batched) must_backout = 1;  // nobody will be asked
    run_signal = signal_number;
    if (are_sorting == 0) wake_key_read();  // else a sort is cancelled, and no key awaited
}

// A second interrupt in the question is an answer, too.
static bool user_wants_to_abort() {
    constexpr int columns = 50;
    static bool asked = false;
    if (_batched || asked || DISP_COLS < columns) return true;
    const scoped_value asking(asked, true);
    const di_kept_message message;
    clrmsg();
    di_window* const window = define_window(main_win, di_win_dialog, 3, columns, main_win->height - 5, 14);
    if (!window) return true;
    activate_window(window, "");
    const int timeout = temp_timeout;  // of the input that was interrupted
    di_reset_timeout();
    di_drop_typed_ahead();
    disp_beep();
    disp_text(window, di_fld_right, 1, 2, "Really abort program [Y/N] ?");
    helpline = "Enter Y to ABORT program, N to CONTINUE";
    char answer[1] = {'N'};
    di_input(window, 0, 1, 31, answer, 1);
    temp_timeout = timeout;
    destroy_window(window);
    disp_flush();
    return answer[0] == 'Y' || answer[0] == 'y';
}

void end_on_signal() {
    const int signal_number = run_signal;
    alarm(0);
    // The request stays: when a child in this process ends, the program that called it must end, too.
    if (signal_number != SIGINT) tidy_up(signal_number == SIGHUP ? 1 : signal_number);
    run_signal = 0;
    if (are_sorting > 0) {  // the interrupt is meant for a sort that the user asked for
        di_cancel_sort = 1;
        return;
    }
    if (_batched) must_backout = 0;
    if (user_wants_to_abort()) report_signal(signal_number, "(keyboard interrupt)");
}

// --- signals that end the process at once ---

// Everything that the handler needs is made beforehand. The transaction log lets the roll-back utility do the
// rest.
static std::string crash_log;
static char crash_text[256];

static void end_at_once(int signal_number, std::string_view reason) {
    const int log = open(crash_log.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0666);
    if (log >= 0) {
        crash_text[std::strlen(crash_text) - 3] = static_cast<char>('0' + signal_number / 10);
        crash_text[std::strlen(crash_text) - 2] = static_cast<char>('0' + signal_number % 10);
        if (write(log, crash_text, std::strlen(crash_text)) >= 0 &&
            write(log, reason.data(), reason.size()) >= 0)
            close(log);
    }
    install(signal_number, SIG_DFL);
    raise(signal_number);
}

static void fatal_signal(int signal_number) {
    end_at_once(signal_number, {});
}

// Whoever may write a data file can take its pages from under a program. That interrupts nothing but the
// reading or writing of a record, so that there is time to leave the screen and to tell the user.
static void lose_page(int signal_number, siginfo_t* fault, void*) {
    const std::string path = fault->si_code == BUS_ADRERR ? isfileat(fault->si_addr) : "";
    if (path.empty()) return end_at_once(signal_number, {});
    constexpr unsigned longest = 5;  // for a terminal that takes nothing
    install(SIGALRM, SIG_DFL);
    alarm(longest);
    const std::string reason =
        terminal_text("'" + path + "' was cut short while it was in use, or its disk fails") + '\n';
    tmp_end_disp_int();
    std::fputs(reason.c_str(), stderr);
    end_at_once(signal_number, reason);
}

// Routines that call each other without end use up the stack: the handler needs one of its own.
static void prepare_handler_stack() {
    static char memory[64 * 1024];
    stack_t handler_stack{};
    handler_stack.ss_sp = memory;
    handler_stack.ss_size = sizeof memory;
    sigaltstack(&handler_stack, nullptr);
}

static void prepare_crash_report() {
    crash_log = nettalvenlib + "error.log";
    std::snprintf(crash_text, sizeof crash_text,
                  "================================================\n"
                  "***  PROGRAM ABNORMALLY TERMINATED  ***\nPROGRAM %.120s, PROCESS %d\n"
                  "TERMINATION SIGNAL: 00\n",
                  prg_main ? prg_main->path.c_str() : "", static_cast<int>(getpid()));
}

void trap_sigs() {
    prepare_crash_report();
    prepare_handler_stack();
    for (const int signal_number : fatal_signals) {
        struct sigaction current {};
        sigaction(signal_number, nullptr, &current);
        if (current.sa_handler != SIG_DFL) continue;  // a sanitizer has its own
        install(signal_number, fatal_signal);
        if (signal_number != SIGBUS) continue;
        current.sa_sigaction = lose_page;
        current.sa_flags = SA_ONSTACK | SA_SIGINFO;
        sigaction(signal_number, &current, nullptr);
    }
    install(SIGINT, note_interrupt);
    serve_noted_signals = [] {
        if (run_signal == SIGINT) end_on_signal();  // the others have ended the wait itself
    };
    install(SIGQUIT, SIG_IGN);
    for (const int signal_number : ending_signals) install(signal_number, backout_signal);
    tell_waits_of_signals();
    zero_div_proc = zero_div_error;
}
