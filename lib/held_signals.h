// Signals that wait until the end of the scope: for what must be whole, or for a sleep that none may be
// missed by.
#pragma once

#include <csignal>
#include <initializer_list>

class held_signals {
  public:
    held_signals(std::initializer_list<int> numbers) {
        sigset_t held;
        sigemptyset(&held);
        for (const int number : numbers) sigaddset(&held, number);
        sigprocmask(SIG_BLOCK, &held, &before);
    }
    ~held_signals() { sigprocmask(SIG_SETMASK, &before, nullptr); }
    held_signals(const held_signals&) = delete;
    held_signals& operator=(const held_signals&) = delete;

    const sigset_t& usual() const { return before; }  // for `ppoll`, which lets them in while it waits

  private:
    sigset_t before;
};
