// CALL of another 4GL program in this process. What the caller had open or in progress is set aside while the
// child runs, and comes back in the reverse order.
#include <optional>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "dbaccess/log/trans_log.h"
#include "dbaccess/remote/server_link.h"
#include "dbaccess/running_loops.h"
#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/values/value_stack.h"
#include "runtime/debugger/debugger.h"
#include "runtime/field_addressing.h"
#include "runtime/function_hooks.h"
#include "runtime/functions/functions.h"
#include "runtime/program/command_words.h"
#include "runtime/program/errors.h"
#include "runtime/program/procedures.h"
#include "runtime/program/program_end.h"
#include "runtime/program/run_statistics.h"
#include "runtime/program/table_loader.h"
#include "runtime/program/working_directory.h"
#include "runtime/screens/routine_windows.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/statements/statements.h"
#include "spool/mail/mail.h"
#include "spool/spool.h"

namespace {

// What belongs to the caller alone while its child runs. The child closes and releases only its own.
class caller_state {
  public:
    caller_state() : program(prg), programs(std::exchange(db_programs, {})), mail(set_mail_pointer(nullptr)) {
        if (tr_is_open())
            transaction = std::move(_trans_def);
        else if (_trans_def)
            log_serial = _trans_def->serial;
    }
    ~caller_state() {
        sp = -1;
        db_programs = std::move(programs);
        set_mail_pointer(std::move(mail));
        set_prg_ptrs(program);
    }
    caller_state(const caller_state&) = delete;
    caller_state& operator=(const caller_state&) = delete;

    // True when the child's directory had another log.
    bool restore_log() {
        const bool replaced = _trans_def && _trans_def->serial != log_serial;
        if (replaced) free_trans_def();
        if (transaction && !_trans_def) _trans_def = std::move(transaction);
        return replaced || (log_serial != 0 && !_trans_def);
    }

  private:
    prg_rec* program;
    std::vector<db_program*> programs;
    std::unique_ptr<mail_pointer> mail;
    std::unique_ptr<trans_def> transaction;
    std::int32_t log_serial = 0;
    const scoped_value<step_record*> step{running_step, nullptr};  // it doesn't call the child's screens
};

}  // namespace

static void prepare_child(child_program& child, std::string name, const std::string& directory) {
    child.main = &child;
    child.current = &child;
    child.caller = prg_main;
    child.help_file = prg->help_file;
    child.help_id = prg->help_id;
    child.data_area = prg_main->data_area;
    child.directory = directory;
    child.arguments = texts_of(child.parameters);
    child.arguments.insert(child.arguments.begin(), std::move(name));
}

// True when the child was loaded and ran to its end.
static bool run_child(main_program& child, bool quiet, bool other_directory) {
    bool ran = false;
    try {
        prg_main = &child;
        prg = &child;
        scr = nullptr;
        if (loadop(child.arguments[0], quiet, other_directory) == 0) {
            if (const op_link main = get(head, op_header::h_main)) run_program(main);
            ran = true;
            exit_status = status_of_main();
            if (child.run_statistics) write_cpu_stats();
        }
        ackmsg();
    } catch (const run_ended&) {
        ran = false;
    } catch (const std::exception&) {  // a damaged table
        ran = false;
        message("Internal error in operations table - aborting");
    }
    const std::int16_t status = exit_status;
    for (const auto step : {close_program_files, free_program}) {
        try {
            step();
        } catch (const run_ended&) {  // an error, which has been reported
            ran = false;
        }
    }
    exit_status = ran ? status : std::int16_t{-2};
    return ran;
}

static void return_to_directory(folder_number folder, bool other_directory, bool other_log) {
    if (other_directory || use_network <= 0) return_to_folder(folder);
    zor_utab(prg->path, prg_main->directory);
    if (!other_directory && !other_log) return;
    zor_db();
    ck_db_locked();
}

static bool run_in_process(op_link record, bool quiet) {
    flush_reports();
    exit_status = -2;
    ackmsg();
    close_all(false);
    const waiting_loops loops;
    const op_link home = table_get(record, run_rec::home);
    const std::string directory = home ? cmd_move(home) : prg_main->directory;
    const folder_number folder = current_folder();
    if (home) change_or_fail(directory);

    child_program child;
    std::string name = cmd_move(table_get(record, run_rec::name));
    child.parameters = parameter_words(record, array_counts::as_one);
    prepare_child(child, std::move(name), home ? start_directory() : directory);
    bool ran, other_log;
    std::optional<function_scope> functions(std::in_place);
    {
        const saved_debug stepping;
        caller_state caller;
        ran = run_child(child, quiet, home != 0);
        other_log = caller.restore_log();
    }
    if (_fatal_error) tidy_up(-1);
    if (must_backout < 0 && (get(scr->record(), screen_rec::s_flags) & screen_rec::stop_exit_all_key)) {
        stop_exit_all();
        need_ref_all = 1;
    }
    return_to_directory(folder, home != 0, other_log);
    functions.reset();  // a directory search goes on, which may have a relative place
    send_program_codes();
    const op_link returning = table_get(record, run_rec::returning);
    if (ran && returning != 0) {
        if (child.results.empty()) miscerror("Return values expected from child program but not received");
        take_words(returning, child.results);
    }
    return ran;
}

int run_child_program(op_link record, op_link error_end) {
    constexpr int outside =
        run_rec::background | run_rec::batch | run_rec::leave_files_open | run_rec::external;
    const int flags = table_get(record, run_rec::flags);
    if (!(flags & outside)) return run_in_process(record, error_end != 0);
    if (flags & run_rec::external) close_all(false);
    return run_external(op_call, record, error_end);
}
