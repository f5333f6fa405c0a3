// zorspl, the runtime of 4GL programs, at a terminal and in batch.
#include <exception>

#include "curses/curses.h"
#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/standard_files.h"
#include "runtime/debugger/debugger.h"
#include "runtime/program/program_end.h"
#include "runtime/program/signals.h"
#include "runtime/program/table_loader.h"
#include "runtime/run_start.h"

static void run(main_program& main) {
    // A negative result of loading ends the run here, before a routine is looked for.
    if (loadop(main.arguments[0], false, true) < 0) tidy_up(-1);
    if (run_signal != 0) tidy_up(run_signal);  // interrupted while it started
    if (started_with.logs_keys) open_log(main.arguments[0]);
    trap_sigs();
    clrmsg();
    // A table without this routine runs nothing, but the screen is still dumped if asked for and
    // the run ends with the usual status.
    if (const op_link routine = get(head, op_header::h_main)) run_program(routine);
    if (!started_with.screen_file.empty()) dump_screen(started_with.screen_file.c_str());
}

int main(int argc, char** argv) {
    fill_standard_files();
    // This stands outside the try block, so only what loading and running throw is reported as a
    // damaged table.
    main_program& main = start_run(argc, argv);
    try {
        run(main);
    } catch (const std::exception&) {  // a damaged table
        message("Internal error in operations table - aborting");
        tidy_up(-1);
    }
    tidy_up(status_of_main());
}
