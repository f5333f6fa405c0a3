// For work that would leave the files half done.
#pragma once

#include <signal.h>

#include <array>
#include <cstddef>

// Neither a key nor a lost line stops it. SIGTERM does.
class uninterrupted {
  public:
    uninterrupted() {
        struct sigaction ignore {};
        ignore.sa_handler = SIG_IGN;
        for (std::size_t i = 0; i < signals.size(); ++i) sigaction(signals[i], &ignore, &before[i]);
    }
    ~uninterrupted() {
        for (std::size_t i = 0; i < signals.size(); ++i) sigaction(signals[i], &before[i], nullptr);
    }
    uninterrupted(const uninterrupted&) = delete;
    uninterrupted& operator=(const uninterrupted&) = delete;

  private:
    static constexpr std::array signals{SIGHUP, SIGINT, SIGQUIT};
    std::array<struct sigaction, signals.size()> before;
};
