// What a program does while somebody else has its record locked: it tries again, and asks the user every ten
// seconds whether to go on. LOCK-METHOD can change that, and nobody is asked in a batch run.
//
// Most locks are gone within milliseconds, and records such as the next order's number are wanted by
// everybody. So the first looks follow each other quickly, and the pauses between them grow to a second. Who
// has waited long must still get his turn among those who have just come: so they grow slowly.
#include "dbaccess/lock_waits.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <optional>
#include <utility>

#include "dbaccess/isam/isam.h"
#include "dbaccess/record_layer.h"
#include "display/display.h"
#include "display/widgets/dialogs.h"
#include "lib/lock_wait.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/processes.h"

using namespace std::chrono_literals;
using clock_type = std::chrono::steady_clock;

constexpr std::chrono::milliseconds ask_after = 10s,
                                    show_after = 100ms;  // a shorter text would only flicker

void (*before_lock_wait)() = [] {};
static std::optional<clock_type::time_point> waiting_since;
static bool is_shown = false;

static void show_wait(const std::string& what, std::int32_t holder) {
    const scoped_value<int> kept_iserrno(iserrno);
    ackmsg();
    info_str("WAITING FOR " + what + name_of_process(holder));
    disp_flush();
    is_shown = true;
}

bool tells_of_file_waits = false;

// A driver must not wait for the key that takes away an earlier message.
void show_file_wait(std::string_view path, std::int32_t holder) {
    if (tells_of_file_waits && !is_shown && msgflag <= 0)
        show_wait(std::string(path.substr(path.rfind('/') + 1)), holder);
}

void end_file_wait() {
    if (!is_shown) return;
    const scoped_value<int> kept_iserrno(iserrno);
    clrmsg();
    is_shown = false;
}

void end_lock_wait() {
    waiting_since.reset();
    end_file_wait();
}

// By the clock that nobody sets: tests tell these waits from all others by it. A signal ends the pause.
static void pause_between_looks(clock_type::duration waited) {
    const auto pause = std::clamp<clock_type::duration>(waited / 16, 1ms, 1s);
    const timespec length{pause / 1s, std::chrono::nanoseconds(pause % 1s).count()};
    clock_nanosleep(CLOCK_MONOTONIC, 0, &length, nullptr);
}

bool lock_wait(object_info& object, bool application_lock) {
    const std::int32_t holder = std::exchange(islockholder, 0);
    const int setting = object.program->lock_wait;
    if (setting == lock_wait_never || must_backout > 0 || program_is_ending()) return false;
    const int error = iserrno;
    before_lock_wait();
    helpline.clear();
    const auto now = clock_type::now();
    if (!waiting_since) waiting_since = now;
    const auto waited = now - *waiting_since;
    if (!is_shown && waited >= show_after)
        show_wait(object.layout.name + (application_lock ? " (App. Lock)" : ""), holder);
    if (setting == lock_wait_always || _batched || waited < ask_after) {
        pause_between_looks(waited);
        return true;
    }
    if (must_backout != 0) return false;
    end_lock_wait();
    di_drop_typed_ahead();
    const bool again = confirm_box("Retry Confirmation", 0, "Retry lock?", false, true) == 1;
    iserrno = error;
    return again;
}
