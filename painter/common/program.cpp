/*
 * Wraps a painter's work between setting up and closing down. Library code that wants to end the
 * program calls `hooks.tidy_up`, which here throws to `run_painter`, so an early end and a normal
 * return go through the same closing steps.
 */
#include "painter/common/program.h"

#include <cstdlib>

#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary.h"
#include "display/display.h"
#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "language/screen_messages.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "spool/user_interface.h"

namespace painter {

namespace {

// Carries the exit status from `tidy_up` to the catch in `run_painter`.
struct program_end {
    int status;
};

}  // namespace

static void install_hooks(int (*give_help)()) {
    install_user_interface();
    db_install_hooks();
    hooks.tidy_up = [](int status) { throw program_end{status}; };
    hooks.give_help = hooks.give_phelp = give_help;
    show_reports_on_screen();
}

int run_painter(int (*give_help)(), const std::function<int()>& work) {
    install_hooks(give_help);
    int status = 0;
    try {
        get_talven();
        end_tidily_on_signals();
        status = work();
    } catch (const program_end& end) {
        status = end.status;
    }
    // The catch is behind us now, so a throw from the closing steps would find no handler here;
    // from now on `tidy_up` exits at once.
    hooks.tidy_up = [](int late_status) { std::exit(late_status); };
    close_dict();
    end_disp_int();
    end_utab();
    io_terminate(status);
    return status;
}

void begin_session(const std::string& program) {
    zor_ctrl();
    zor_user();
    zor_utab(program, current_directory());
}

bool dictionary_is_named() {
    return !environment_text("ZORDICT").empty() || !environment_text("ZORUSRDICT").empty();
}

}  // namespace painter
