// The rate limit of a service: its bytes are averaged since the start of a window, which begins anew after an
// idle minute and after an hour.
#pragma once

#include <cstdint>
#include <ctime>
#include <utility>

struct qob_throttle {
    std::int64_t bytes_a_second = 0;  // 0: no limit
    std::time_t window_start = 0, last_call = 0;
    std::int64_t bytes = 0;
    bool last_waited = false;

    // The seconds to pause after a call whose request and reply had that size.
    unsigned pause_after(std::size_t exchanged, std::time_t now) {
        constexpr int minute = 60, hour = 3600, head_start = 30;
        if (bytes_a_second <= 0) return 0;
        if (now - std::exchange(last_call, now) > minute || now - window_start > hour ||
            now <= window_start) {
            window_start = now - head_start;
            bytes = 0;
        }
        bytes += static_cast<std::int64_t>(exchanged);
        const bool waits = bytes / (now - window_start) > bytes_a_second;
        const bool again = std::exchange(last_waited, waits);
        return !waits ? 0 : again ? 2 : 1;
    }
};
