/*
 * Locks a report's file while the claim lives, and from the handover to the destructor puts off
 * the signals that would end the program. The handler notes the signal, and the destructor raises
 * it again once the outer handlers are back.
 */
#include "printmgr/output/print_claim.h"

#include <cerrno>

#include "display/process/notifications.h"

static volatile std::sig_atomic_t waiting_signal;

// A lost line is told several times.
static void put_off(int signal_number) {
    // With one signal already waiting, a second interrupt gets the default action and ends the
    // program without the mark.
    if (waiting_signal != 0 && signal_number != SIGHUP) {
        std::signal(signal_number, SIG_DFL);
        std::raise(signal_number);
    }
    waiting_signal = signal_number;
}

print_claim::print_claim(const std::string& report)
    : file(report, stored_file::alone), refused(!file && errno == EWOULDBLOCK) {}

void print_claim::hand_over() {
    // A second call would save put_off as the outer handler, and the destructor would then leave
    // it in place.
    if (handed_over) return;
    serve_signals();  // one that has come already ends the program before the job is out
    handed_over = true;
    for (std::size_t at = 0; at < ending_signals.size(); ++at) {
        sigaction(ending_signals[at], nullptr, &outer_handlers[at]);
        // A signal that the caller had ignored, as under nohup, stays ignored.
        if (outer_handlers[at].sa_handler != SIG_IGN) std::signal(ending_signals[at], put_off);
    }
}

print_claim::~print_claim() {
    if (!handed_over) return;
    for (std::size_t at = 0; at < ending_signals.size(); ++at)
        sigaction(ending_signals[at], &outer_handlers[at], nullptr);
    if (const int came = waiting_signal) {
        waiting_signal = 0;
        std::raise(came);
    }
}
