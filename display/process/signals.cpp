// Protected sections, alarms, and the signals that end a program. The rules are in notifications.h.
#include <unistd.h>

#include <algorithm>
#include <atomic>

#include "display/internal.h"
#include "display/process/notices.h"
#include "display/process/notifications.h"
#include "lib/lock_wait.h"

std::int16_t is_safe = 1;
volatile std::sig_atomic_t io_processing;
void (*volatile io_sig_proc)(int);
volatile std::sig_atomic_t io_sig;
volatile std::sig_atomic_t di_timeout_in_backout;
volatile std::sig_atomic_t stop_signal;

constexpr int ending_signals[] = {SIGINT,  SIGQUIT,   SIGHUP, SIGTERM, SIGXCPU,
                                  SIGPROF, SIGVTALRM, SIGIO,  SIGPWR};
static std::atomic<std::uint64_t> let_through;  // bit per signal that may interrupt an I/O section
static volatile std::sig_atomic_t end_signal;   // ends a screen program at the next safe point
static volatile std::sig_atomic_t stop_all_over;

void di_install_handler(int signal_number, void (*handler)(int), int flags) {
    struct sigaction action {};
    action.sa_handler = handler;
    action.sa_flags = flags;  // without SA_RESTART, whatever waits ends its wait
    sigemptyset(&action.sa_mask);
    sigaction(signal_number, &action, nullptr);
}

static bool has_default_action(int signal_number) {
    struct sigaction action {};
    return sigaction(signal_number, nullptr, &action) == 0 && action.sa_handler == SIG_DFL;
}

static void end_at_once(int signal_number) {
    di_install_handler(signal_number, SIG_DFL);
    raise(signal_number);
}

static void end_after_io(int signal_number) {
    const bool waits = io_processing && !(let_through & (std::uint64_t{1} << signal_number));
    if (!waits) {
        end_at_once(signal_number);
    } else if (!io_sig_proc) {
        io_sig = signal_number;
        io_sig_proc = end_at_once;
    }
}

static void end_tidily(int signal_number) {
    // A lost line is told several times: by the system, and by the reader that finds it gone.
    if (end_signal && signal_number == SIGHUP) return;
    // Nor is it a first request to end: when a session is shut down, both come at once and in either order.
    if (end_signal && end_signal != SIGHUP) {
        end_after_io(signal_number);
        return;
    }
    end_signal = signal_number;
    wake_key_read();
}

static bool is_ending() {
    return end_signal || io_sig_proc || must_backout > 0;
}

void tell_waits_of_signals() {
    program_is_ending = is_ending;
}

void end_tidily_on_signals() {
    tell_waits_of_signals();
    for (int signal_number : ending_signals)
        if (has_default_action(signal_number)) di_install_handler(signal_number, end_tidily);
}

void note_stop_signal(int signal_number) {
    stop_signal = signal_number;
    must_backout = 1;
    wake_key_read();
}

void back_out_on_signals() {
    tell_waits_of_signals();
    for (int signal_number : ending_signals) di_install_handler(signal_number, note_stop_signal);
}

int not_safe(int value) {
    is_safe = 0;
    return value;
}

// Apart from what runs for every record.
[[gnu::noinline]] static void end_after_io_on_signals() {
    tell_waits_of_signals();
    for (int signal_number : ending_signals)
        if (has_default_action(signal_number)) di_install_handler(signal_number, end_after_io);
    // A file that may not grow is a write that fails, and undoes its transaction. Children don't inherit a
    // handler.
    if (has_default_action(SIGXFSZ))
        di_install_handler(
            SIGXFSZ, [](int) {}, SA_RESTART);
}

void no_io_sig() {
    static bool handlers_installed;
    if (!handlers_installed) {
        handlers_installed = true;
        end_after_io_on_signals();
    }
    if (io_processing != 1) {
        io_sig_proc = nullptr;
        if (let_through != 0) let_through = 0;  // a store to it is slow, and this runs for every record
        io_processing = 1;
    }
    is_safe = 0;
}

int unblock_sig(int signal_number) {
    if (io_processing && signal_number > 0 && signal_number < 64)
        let_through |= std::uint64_t{1} << signal_number;
    return signal_number;
}

void safe() {
    io_processing = 0;
    if (auto deferred = io_sig_proc) {
        io_sig_proc = nullptr;
        deferred(io_sig);
    }
    is_safe = 1;
    serve_signals();
}

void serve_signals() {
    const int ended_by = end_signal ? int{end_signal} : di_timeout_in_backout ? SIGALRM : 0;
    if (ended_by && !io_processing) {
        end_signal = 0;
        di_timeout_in_backout = 0;
        tidy_up(ended_by);
    }
    if (stop_all_over) stop_exit_all();
}

void (*serve_noted_signals)() = nullptr;

void serve_signals_in_wait() {
    serve_signals();
    di_show_notices();
    if (serve_noted_signals) serve_noted_signals();
}

void set_alarm_proc(void (*handler)(int)) {
    di_install_handler(SIGALRM, handler ? handler : SIG_IGN);
}

alarm_guard::alarm_guard(void (*handler)(int), unsigned seconds)
    : previous(), seconds_left(alarm(0)), started(std::time(nullptr)), in_place(true) {
    if (seconds_left && seconds_left <= seconds) {
        in_place = false;
        alarm(seconds_left);
        return;
    }
    sigaction(SIGALRM, nullptr, &previous);
    di_install_handler(SIGALRM, handler);
    alarm(seconds);
}

alarm_guard::~alarm_guard() {
    if (!in_place) return;
    alarm(0);
    sigaction(SIGALRM, &previous, nullptr);
    if (!seconds_left) return;
    const auto passed = static_cast<unsigned>(std::max<std::time_t>(std::time(nullptr) - started, 0));
    alarm(seconds_left > passed ? seconds_left - passed : 1);
}

static void stop_all_rang(int) {
    stop_all_over = 1;
    wake_key_read();
}

void di_request_stop_all() {
    di_reset_timeout();
    must_backout = -1;
    _no_output = 1;
    set_alarm_proc(stop_all_rang);
    alarm(10);
}

void stop_exit_all() {
    struct sigaction action {};
    sigaction(SIGALRM, nullptr, &action);
    if (action.sa_handler == stop_all_rang) {
        alarm(0);
        set_alarm_proc(nullptr);
    }
    stop_all_over = 0;
    if (must_backout >= 0) return;
    must_backout = 0;
    _no_output = 0;
    disp_refresh_all(1);
}
