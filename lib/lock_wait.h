// Waits for locks that other users can take. None of them may stop a program for good, so each wait has a
// limit, and ends when the program is to end.
#pragma once

#include <chrono>
#include <functional>

// Whether a signal has asked the program to end. Those that catch signals set it.
extern bool (*program_is_ending)();

// Long enough for whoever holds a lock only while he reads or writes something.
extern std::chrono::milliseconds lock_patience;

// Tries until `take`, a lock call that doesn't wait itself, gives 0. EAGAIN says that the lock is another's.
// False with EAGAIN when it still is after that time, with EINTR when the program is to end, else with the
// reason of `take`.
bool wait_for_lock(const std::function<int()>& take, std::chrono::milliseconds patience = lock_patience);

inline bool is_lock_of_another(int reason) {
    return reason == EAGAIN || reason == EINTR;
}
