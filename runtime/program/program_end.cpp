// The end of a run goes through stages. Each is begun at most once: when one fails and leads here again, the
// next one follows, so that a run always ends. A program that runs inside another's process ends by an
// exception that its caller takes.
#include "runtime/program/program_end.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <string>

#include "dbaccess/dbaccess.h"
#include "dbaccess/remote/server_link.h"
#include "dbaccess/scroll_log.h"
#include "display/client/services.h"
#include "display/display.h"
#include "lib/descriptor.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/site/release.h"
#include "lib/site/session_table.h"
#include "lib/standard_files.h"
#include "lib/values/value_stack.h"
#include "runtime/debugger/debugger.h"
#include "runtime/program/errors.h"
#include "runtime/program/run_statistics.h"
#include "runtime/reports/reports.h"
#include "runtime/select/select.h"
#include "runtime/statements/statements.h"
#include "spool/mail/mail.h"

std::string status_file;
bool zor_api_server = false, api_jmp_ok = false;

bool is_beta_release() {
    static const bool is_beta = std::string_view(release).find("BETA") != std::string_view::npos ||
                                std::string_view(release).find("Beta") != std::string_view::npos;
    return is_beta;
}

// --- one program ---

static void release_prg_rec(std::vector<std::string>& lost_reports) {
    if (!_fatal_io && !_fatal_error) sel_finish_all();
    close_scroll_logs(prg->db);
    free_debug_environ();
    if (!head) return;
    audit_off(0);
    try {
        finish_reports(lost_reports);
    } catch (const bad_table_link&) {
        // the run of a damaged program still ends in order
    }
}

// Takes the main program and its libraries off `db_programs` by address and keeps the others, such
// as those of a calling program in the same process. It has to run while `main.loaded` still holds
// the libraries, or their addresses would stay in the list after the records are gone.
static void leave_programs(const main_program& main) {
    std::erase_if(db_programs, [&](const db_program* program) {
        if (program == &main.db) return true;
        for (const auto& library : main.loaded)
            if (program == &library->db) return true;
        return false;
    });
    db_current = nullptr;
}

void close_program_files() {
    if (prg_main && !_fatal_io && !_fatal_error) close_all(true);
}

// Releases the libraries in the order they were loaded, then the main program. Each is made
// current first, because `release_prg_rec` works on `prg` and `head`. Lost reports are gathered
// across all of them and reported once at the end. Without a main program nothing happens.
void free_program() {
    if (!prg_main) return;
    main_program& main = *prg_main;
    std::vector<std::string> lost_reports;
    for (const auto& library : main.loaded) {
        set_prg_ptrs(library.get());
        release_prg_rec(lost_reports);
    }
    set_prg_ptrs(&main);
    release_prg_rec(lost_reports);
    mail_cancel();
    dde_terminate_all();
    if (use_network == 0) io_net(0, {.op = io_op::disconnect});  // servers that names of files led to
    leave_programs(main);
    main.loaded.clear();
    // It may still name a library that the line above has destroyed.
    main.current = &main;
    report_lost_output(lost_reports);
}

// A library is entered in its caller's list only when it is ready.
static bool is_in_use(const main_program& main, const prg_rec* library) {
    const auto uses = [&](const prg_rec& user) {
        return std::ranges::count(user.libraries, library, &used_library::program) > 0;
    };
    return uses(main) || std::ranges::any_of(main.loaded, [&](const auto& other) { return uses(*other); });
}

void free_unfinished_libraries(main_program& main) {
    std::vector<std::string> lost_reports;  // of a start that has failed
    // `i` is raised when a library is fetched and lowered again when it is erased, so that the one
    // sliding into its place comes next. With A, B and C loaded and only B unused, `i` goes 1, 2,
    // 1, and then C is looked at.
    for (std::size_t i = 0; i < main.loaded.size();) {
        prg_rec* const library = main.loaded[i++].get();
        if (is_in_use(main, library)) continue;
        set_prg_ptrs(library);
        close_all_prg(library->db, true);
        release_prg_rec(lost_reports);
        // The list entry goes before the record that it points into, and the globals return to the
        // main program before the library's memory is freed.
        std::erase(db_programs, &library->db);
        set_prg_ptrs(&main);
        main.loaded.erase(main.loaded.begin() + static_cast<std::ptrdiff_t>(--i));
    }
}

// --- the stages ---

namespace {

enum stage {
    running,
    leaving_routines,
    closing_files,
    releasing_programs,
    leaving_session,
    closing_database,
    ending_display
};

}  // namespace

static stage reached = running;

static void close_windows() {
    const di_window* closed = nullptr;
    for (const scr_frame* frame = scr; frame; frame = frame->caller) {
        if (frame->window && frame->window != closed &&
            (!frame->caller || frame->window != frame->caller->window))
            destroy_window(frame->window);
        closed = frame->window;
    }
}

static void leave_routines() {
    if (!prg_main || _fatal_error < 0) return;
    if (!prg) set_prg_ptrs(prg_main);
    if (prg_main->run_statistics) write_cpu_stats();
    close_windows();
    // Both are cleared before `set_prg_ptrs`, which would otherwise load the old frame into `scr`
    // again.
    scr = prg_main->frame = nullptr;
    set_prg_ptrs(prg_main);
    // A child program or a service goes back to its caller here, and the later stages are not run.
    // `reached` returns to `running` so that the next end in this process starts from the first
    // stage. After a fatal error nothing is thrown and the stages go on.
    if ((prg_main->caller || api_jmp_ok) && !_fatal_error) {
        _in_error = 0;
        leave_lost_files();
        reached = running;
        exit_status = -2;
        throw run_ended{};
    }
}

// Where a script names it, others may have put a link there.
static void write_status_file(int status) {
    if (status_file.empty()) return;
    const file_descriptor file(open_rightly_named(status_file, O_WRONLY));
    struct stat state;
    if (file && fstat(file.get(), &state) == 0 && state.st_size == 0)
        write_all(file.get(), std::to_string(status));
}

// A case label is the stage begun last; the code under it marks the next one before doing its work
// and falls through to the rest. If `close_program_files` fails and leads here again, `reached` is
// `closing_files`, so the second call starts with `free_program`.
void end_run(int status) {
    switch (reached) {
        case running:
            reached = leaving_routines;
            def_cmp_collate = 0;
            ackmsg();
            leave_routines();
            [[fallthrough]];
        case leaving_routines:
            reached = closing_files;
            close_program_files();
            [[fallthrough]];
        case closing_files:
            reached = releasing_programs;
            if (_fatal_error >= 0) free_program();
            [[fallthrough]];
        case releasing_programs:
            reached = leaving_session;
            end_utab();
            [[fallthrough]];
        case leaving_session:
            reached = closing_database;
            if (!_fatal_io) io_terminate(status);
            [[fallthrough]];
        case closing_database:
            reached = ending_display;
            end_disp_int();
            // Output or mail that fails turns a successful status into -1, and `mail_logoff` is
            // called only while the status is still 0. The status file is written after both, so
            // it gets the final value.
            if (status == 0 && !output_arrived()) status = -1;
            if (status == 0 && mail_logoff() != 0) status = -1;  // its message will come again
            if (status != 0) mail_give_back();
            write_status_file(status);
            [[fallthrough]];
        case ending_display: std::exit(status);
    }
}
