// What a program does while somebody else has its record locked: it tries again each second, and asks the
// user every ten whether to go on. LOCK-METHOD can change that, and nobody is asked in a batch run.
#include "dbaccess/lock_waits.h"

#include <unistd.h>

#include <ctime>

#include "dbaccess/record_layer.h"
#include "display/display.h"
#include "display/widgets/dialogs.h"
#include "lib/lock_wait.h"
#include "lib/program_hooks.h"

static constexpr int ask_after = 10;  // seconds

void (*before_lock_wait)() = [] {};
static bool is_waiting = false;
static std::time_t waiting_since = 0;

void end_lock_wait() {
    if (!is_waiting) return;
    const int error = iserrno;
    clrmsg();
    is_waiting = false;
    iserrno = error;
}

bool lock_wait(object_info& object, bool application_lock) {
    const int setting = object.program->lock_wait;
    if (setting == lock_wait_never || must_backout > 0 || program_is_ending()) return false;
    const std::time_t now = std::time(nullptr);
    const int error = iserrno;
    before_lock_wait();
    helpline.clear();
    if (!is_waiting) {
        ackmsg();
        info_str("WAITING FOR " + object.layout.name + (application_lock ? " (App. Lock)" : ""));
        disp_flush();
        is_waiting = true;
        waiting_since = now;
        iserrno = error;
    }
    if (setting == lock_wait_always || _batched || now - waiting_since < ask_after) {
        sleep(1);
        return true;
    }
    waiting_since = now;
    if (must_backout != 0) return false;
    end_lock_wait();
    const bool again = confirm_box("Retry Confirmation", 0, "Retry lock?", false, true) == 1;
    iserrno = error;
    return again;
}
