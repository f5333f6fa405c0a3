// How long an input call may wait: the caller's own timeout, or the installation's general one,
// after which the session backs out.
#include <optional>

#include "display/internal.h"
#include "display/process/notifications.h"
#include "lib/site/settings.h"

std::int16_t backout_eintr;
int temp_timeout;
volatile std::sig_atomic_t have_timeout;

static std::optional<alarm_guard> timeout_alarm;
static volatile std::sig_atomic_t general_timeout;
static bool armed_in_backout;

static void timeout_rang(int) {
    // A second one during a back-out means that the program doesn't come to its end by itself.
    if (must_backout) di_timeout_in_backout = 1;
    have_timeout = 1;
    if (general_timeout) must_backout = 1;
    alarm(10);
    wake_key_read();
}

void di_set_timeout() {
    have_timeout = 0;
    if (must_backout || _batched) {
        temp_timeout = 0;
        return;
    }
    if (input_timeout > 0 && !temp_timeout) temp_timeout = -60 * input_timeout;
    if (armed_in_backout) timeout_alarm.reset();
    armed_in_backout = false;
    if (!temp_timeout || timeout_alarm) return;
    general_timeout = temp_timeout < 0;
    timeout_alarm.emplace(timeout_rang, std::abs(temp_timeout));
}

void di_reset_timeout() {
    temp_timeout = 0;
    have_timeout = 0;
    if (must_backout) {
        // It goes on ringing, and ends a program that doesn't back out.
        armed_in_backout = timeout_alarm.has_value();
        return;
    }
    timeout_alarm.reset();
    backout_eintr = 0;
}
