// Runs the service's program: its loading, its procedure api-server-init, and each call. What would end
// another program's run comes back here, and the next call finds nothing of it.
#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "dbaccess/record_layer.h"
#include "display/display.h"
#include "display/process/notifications.h"
#include "lib/descriptor.h"
#include "lib/rightful_names.h"
#include "lib/scoped_value.h"
#include "lib/site/error_log.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/program/errors.h"
#include "runtime/program/procedures.h"
#include "runtime/program/program_end.h"
#include "runtime/program/signals.h"
#include "runtime/program/table_loader.h"
#include "runtime/program/working_directory.h"
#include "runtime/qob/protocol/api_routines.h"
#include "runtime/qob/protocol/command.h"
#include "runtime/qob/service.h"
#include "runtime/reports/reports.h"
#include "runtime/screens/screen_state.h"
#include "runtime/select/select.h"
#include "spool/mail/mail.h"

namespace {

// The name is a view and not a copy, so it is valid only as long as the text that table_text gave.
struct qob_api_entry {
    op_link procedure;
    std::string_view name;
};

}  // namespace

static std::vector<qob_api_entry> api_list;  // the one called last comes first
static file_descriptor request_log;

// --- fatal errors

static spool_reports begun_reports(const main_program& main) {
    spool_reports reports = main.reports;
    for (const auto& library : main.loaded)
        reports.insert(reports.end(), library->reports.begin(), library->reports.end());
    // Null entries stand for no report and would spare nothing.
    std::erase(reports, nullptr);
    return reports;
}

// The next caller's lines must not follow those of this one. A report that the service had before the call,
// or a library from its beginning, such as a journal, stays open.
static void finish_reports_of_call(prg_rec& program, const spool_reports& earlier_reports,
                                   std::vector<std::string>& lost) {
    set_prg_ptrs(&program);
    spool_reports spared = program.initial_reports;
    spared.insert(spared.end(), earlier_reports.begin(), earlier_reports.end());
    // A program without a table has a null head, and there is nothing to finish for it.
    if (head) finish_reports(lost, spared);
}

static void forget_routines_of(prg_rec& program, const spool_reports& earlier_reports) {
    set_prg_ptrs(&program);
    program.db.screen = nullptr;
    sel_finish_all();
    std::vector<std::string> lost;  // the call is answered as failed in any case
    // A bad link met while finishing must not escape, or the rest of start_clean would be left
    // undone.
    try {
        finish_reports_of_call(program, earlier_reports, lost);
    } catch (const bad_table_link&) {  // has been the fatal error
    }
}

// Brings the service back to where it stood before the failed work. The frame is cleared first
// because set_prg_ptrs copies it into scr. The libraries come before the main program, so that the
// main program is the current one at the end.
static void start_clean(main_program& main, const spool_reports& earlier_reports, const std::string& folder) {
    main.frame = nullptr;
    main.current = &main;
    for (const auto& library : main.loaded) forget_routines_of(*library, earlier_reports);
    forget_routines_of(main, earlier_reports);
    mail_cancel();
    mail_give_back();
    rollback_trans();  // only a report has done so, and a signal makes none
    unlockall();
    end_lock_wait();
    free_unfinished_libraries(main);
    // main.directory differs when the work has changed the data directory, and then the full
    // change back is needed. Otherwise only the directory of the process may have moved.
    if (main.directory != folder)
        change_data_directory(folder, true, false);
    else
        changedir(folder);  // the error may have come on the way to a child's
    // An exception leaves these as they were in the middle of the work, and the next call would
    // start from them.
    sp = -1;
    curr_sub = no_sub_error = escape = sub_screen = _in_error = 0;
    lu_fld = lu_ob = 0;
    iserrno = errno = 0;
    if (run_signal == SIGALRM) run_signal = 0;  // it was meant for the call alone
    // A signal other than SIGALRM stays pending, and must_backout stays with it.
    if (run_signal == 0) must_backout = 0;
    safe();
}

// False when a fatal error has ended the work.
template <typename Work>
static bool survives(Work work) {
    // The reports and the folder are noted before the work, because start_clean must tell what the
    // work has added or changed. Leaving the try block destroys returns_here before a handler
    // runs, so the cleaning up is no longer under it.
    main_program& main = *prg_main;
    const spool_reports earlier_reports = begun_reports(main);
    const std::string folder = main.directory;
    try {
        const scoped_value returns_here(api_jmp_ok, true);
        work();
        return true;
    } catch (const run_ended&) {  // has been reported
    } catch (const std::exception&) {
        error_log().add("zorapi", "Internal error in operations table - '" +
                                      (main.current ? main.current : &main)->path + "'");
    }
    start_clean(main, earlier_reports, folder);
    return false;
}

// --- the start

static std::string_view routine_name(op_link routine) {
    return table_text(table_get(routine, screen_rec::s_name)).substr(0, longest_api_name);
}

// Fills api_list once, in the order of the table; qob_find_procedure reorders it later.
static bool load() {
    if (loadop(prg_main->arguments[0], false, true) < 0) return false;
    for (const op_link routine : api_routines(prg->table))
        api_list.push_back({routine, routine_name(routine)});
    return true;
}

// A program without api-server-init counts as initialised. With one, a negative exit_status means
// failure; it is read before close_all, so that closing cannot influence the answer.
static bool initialise() {
    for (const auto routine : table_list(prg->table, get(head, op_header::h_screens), screen_rec::s_next)) {
        if (routine_name(routine) != "api-server-init") continue;
        do_procedure(routine);
        const bool succeeded = exit_status >= 0;
        close_all(false);
        return succeeded;
    }
    return true;
}

void qob_load_program() {
    // A step fails either by returning false or by a fatal error, and both come out as false here.
    // The result starts as false because a step that is broken off never sets it.
    const auto succeeds = [](bool (*step)()) {
        bool result = false;
        return survives([&] { result = step(); }) && result;
    };
    // The second step runs only when the first has succeeded, as it needs the loaded table. The
    // log is opened in either case.
    if (!succeeds(load))
        qob.start_failure = "Could not load API program";
    else if (!succeeds(initialise))
        qob.start_failure = "api-server-init failed";
    const std::string log = environment_text("ZORAPILOG");
    if (log.empty()) return;
    request_log = file_descriptor(open_rightly_named(log, O_WRONLY | O_APPEND | O_CREAT));
    if (!request_log)
        error_log().add("zorapi", text_format("Can't open ZORAPILOG '%s' (errno=%d)", log.c_str(), errno));
}

// --- a call

op_link qob_find_procedure(std::string_view name) {
    // Moves the entry found to the front and keeps the order of the others: after a call of c the
    // list a, b, c is c, a, b. Procedures in frequent use are thus found early. An unknown name
    // gives 0 and changes nothing.
    const auto found = std::ranges::find(api_list, name, &qob_api_entry::name);
    if (found == api_list.end()) return 0;
    std::rotate(api_list.begin(), found, found + 1);
    return api_list[0].procedure;
}

// The returned values lie in one row, and `next` runs on from field to field. A field price with
// one element and a field size with two take values 0, 1 and 2, named price, size[0] and size[1].
// An empty value is left out of the list but still counted, so the later ones keep their names.
// When there are fewer values than elements, the rest is omitted.
static ZorAPIProperties returned_items(op_link returns) {
    ZorAPIProperties items;
    std::size_t next = 0;
    for (const auto entry : table_list(prg->table, returns, param_rec::next)) {
        const op_link field = table_get(entry, param_rec::field);
        const op_link other_name = table_get(field, field_rec::f_dbname);
        const std::string name(table_text(other_name ? other_name : table_get(field, field_rec::f_name)));
        const int count = element_count(field);
        for (int element = 0; element < count && next < prg_main->returned.size(); ++element)
            ZorAPIProperties_AddElementByKeyValue(
                items, count > 1 ? ZorAPIProperty_SetIndexOfKey(name, element) : name,
                strip_trail(prg_main->returned[next++]));
    }
    return items;
}

// A negative exit_status is sent without values. A reply that is too long, its line feed included,
// is replaced as a whole by a refusal, since a cut one could not be read as a list.
static std::string reply_of(op_link procedure) {
    constexpr std::size_t longest_reply = 32786;
    std::string reply = "status=" + std::to_string(exit_status);
    const op_link returns = table_get(procedure, screen_rec::s_returns);
    if (returns != 0 && exit_status >= 0)
        reply += " (" + ZorAPIProperties_ToString(returned_items(returns), ",") + ')';
    reply += '\n';
    return reply.size() <= longest_reply ? reply : refusal("Return buffer overflow");
}

static std::string run_call(op_link procedure, std::string_view parameters) {
    main_program& main = *prg_main;
    // Faulty parameters are answered before anything has run, so there is nothing to clean up.
    if (const std::string fault = qob_set_params(procedure, parameters, main.arguments); !fault.empty())
        return refusal(fault);
    const spool_reports earlier_reports = begun_reports(main);
    do_procedure(procedure);
    // Must be asked before the rollback, which ends the transaction. A call that leaves one open
    // is refused even if its exit_status is 0.
    const bool left_open = in_a_trans();
    if (rollback_trans() != 0 && tr_half_undone) ioerror("ROLLBACK TRANS", nullptr, iserrno);
    unlockall();
    // The reply is built before the reports are finished, because the links of the procedure are
    // read through prg, and finishing switches prg to each library in turn. The main program comes
    // last and so is current again for the next call.
    const std::string reply = left_open ? refusal("Transaction not comitted") : reply_of(procedure);
    std::vector<std::string> lost;
    for (const auto& library : main.loaded) finish_reports_of_call(*library, earlier_reports, lost);
    finish_reports_of_call(main, earlier_reports, lost);
    report_lost_output(lost);
    // A positive exit_status still returns values to the caller, but for the mail it counts like a
    // failure.
    if (exit_status == 0 && !left_open)
        mail_logoff();
    else
        mail_give_back();
    return reply;
}

// The call gets a list of arguments with only arguments[0] in it, which qob_set_params then
// extends. Refused and failed calls are logged too, each as name, time in seconds and duration in
// microseconds, such as "price,1000,2500" for one that took 2.5 milliseconds. The duration comes
// from the steady clock, so setting the system time does not distort it.
std::string qob_call(op_link procedure, std::string_view name, std::string_view parameters) {
    using std::chrono::steady_clock;
    const steady_clock::time_point start = steady_clock::now();
    const scoped_value<std::vector<std::string>> own_arguments(prg_main->arguments, {prg_main->arguments[0]});
    std::string reply;
    qob_busy = 1;
    if (!survives([&] { reply = run_call(procedure, parameters); }))
        reply = refusal("Fatal application error");
    if (request_log) {
        const long took = (steady_clock::now() - start) / std::chrono::microseconds(1);
        write_all(request_log.get(),
                  std::string(name) + text_format(",%ld,%ld\n", long{std::time(nullptr)}, took));
    }
    qob_busy = 0;
    return reply;
}
