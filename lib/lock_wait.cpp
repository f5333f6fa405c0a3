/*
 * Repeats `take` until it gives 0, fails with an errno other than EAGAIN, or patience runs out;
 * errno then tells which. Pauses double from 50us up to 5ms.
 */
#include "lib/lock_wait.h"

#include <algorithm>
#include <cerrno>
#include <thread>

using namespace std::chrono_literals;

bool (*program_is_ending)() = [] { return false; };
std::chrono::milliseconds lock_patience = 10s;

bool wait_for_lock(const std::function<int()>& take, std::chrono::milliseconds patience) {
    using clock = std::chrono::steady_clock;
    constexpr std::chrono::microseconds longest_pause = 5ms;
    const auto start = clock::now();
    std::chrono::microseconds pause = 50us;
    while (take() != 0) {
        if (errno != EAGAIN) return false;
        // What a program saves on its way out is worth some more tries.
        const bool is_ending = program_is_ending();
        // Counts from the first try: a program that has waited 3s when its end begins gives up
        // after the next failed one.
        if (clock::now() - start > (is_ending ? std::min(patience, 1000ms) : patience)) {
            errno = is_ending ? EINTR : EAGAIN;
            return false;
        }
        std::this_thread::sleep_for(pause);
        pause = std::min(2 * pause, longest_pause);
    }
    return true;
}
