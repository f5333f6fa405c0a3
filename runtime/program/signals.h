// How signals end a run. Handlers only set flags; the run acts on them where nothing is half done: at every
// loop pass, wherever a chain of operations begins, around statements, and in input calls and lock waits,
// which give up.
#pragma once

#include <csignal>

extern volatile std::sig_atomic_t run_signal;  // the signal that asks the run to end, 0 for none

void trap_sigs();
void end_on_signal();

inline void serve_run_signals() {
    if (run_signal != 0) [[unlikely]]
        end_on_signal();
}
