// The one way out of zorsql, which leaves no work file behind, and the line of statistics before it.
#include <fcntl.h>
#include <sys/times.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <utility>

#include "dbaccess/dictionary/dictionary.h"
#include "display/process/notifications.h"
#include "enquiry/common/exit_status.h"
#include "enquiry/runner/run.h"
#include "enquiry/runner/runner_texts.h"
#include "enquiry/runner/selection/selection.h"
#include "language/compile_messages.h"
#include "language/scanner.h"
#include "lib/descriptor.h"
#include "lib/file_rights.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/statistics_file.h"
#include "lib/site/user_registration.h"
#include "lib/values/dates.h"
#include "spool/screen_print.h"

// --- statistics ---

static std::int64_t start_time;
// times() counts from an arbitrary point, so this number means nothing until it is subtracted from
// a later one.
static std::clock_t start_ticks;

void start_enquiry_clock() {
    tms unused{};
    start_ticks = times(&unused);
    start_time = ztime();
}

void write_cpu_stats(const std::string& directory) {
    constexpr std::size_t longest_line = 512, unused_fields = 18;
    const std::string path = environment_text("ZORCPUSTATS");
    // Without ZORCPUSTATS in the environment no statistics are written.
    if (path.empty()) return;
    tms used{};
    // One call gives both measures: its return value is the clock time, less that of the start,
    // and `used` gets the processor time of this process and of the children it has waited for.
    const std::clock_t elapsed = times(&used) - start_ticks;
    std::string line = user_name + '|' + directory + (_batched ? "|S|B|" : "|S|I|") + run.shown_name() + '|' +
                       date_and_time_fields(start_time) +
                       text_format("|%g|%g|%g|", seconds_of_ticks(elapsed),
                                   seconds_of_ticks(used.tms_utime + used.tms_cutime),
                                   seconds_of_ticks(used.tms_stime + used.tms_cstime)) +
                       std::string(unused_fields, '|');
    // The arguments get what is left of 512 characters after the line so far and its newline: a
    // line of 200 leaves 311. The inner minimum keeps the unsigned subtraction from wrapping: a
    // line of 600 leaves 0.
    line += parameter_fields(run.arguments, longest_line - std::min(line.size() + 1, longest_line));
    append_statistics(path, line + '\n');
}

// --- the end ---

// Others may exchange what lies in the current directory, so the run itself never goes by what is kept there.
static void keep_copy(const std::string& path, const char* name) {
    // A path that has been emptied doesn't open, so a second clean-up leaves the copy made by the
    // first as it is.
    const file_descriptor file(path, O_RDONLY);
    if (!file) return;  // the run hasn't come so far
    const file_descriptor copy = create_for_user_alone(name);
    const auto add = [&](std::string_view block) { return write_all(copy.get(), block); };
    if (!copy || !read_blocks(file.get(), add))
        show_note(file_error_text(runner_text::error_writing_to, name));
}

// Runs twice when a signal ends the run, from end_by_signal and again from end_enquiry. Each name
// is cleared as its file goes, so the second pass removes nothing that may have been created under
// that name since.
static void remove_work_files() {
    const auto remove_file = [](std::string& path) {
        if (!path.empty()) unlink(std::exchange(path, "").c_str());
    };
    remove_file(run.unfinished_spool_file);
    remove_file(run.unfinished_stylesheet);
    // The copies must be taken before the two files are removed below.
    if (run.is_debug) {
        keep_copy(run.preprocessed, "Spreproc");
        keep_copy(run.extract, "Sextract");
    }
    remove_file(run.extract);
    remove_file(run.preprocessed);
    // Without a display name `filename` is the user's own enquiry and must stay. The name itself
    // is kept, since messages may still need it, so `is_found` is what stops a second removal.
    if (!run.display_name.empty() && std::exchange(run.is_found, false)) unlink(run.filename.c_str());
}

static void say_what_was_made() {
    constexpr int completed_row = 20, completed_column = 27;
    // `has_run` is tested first because statement() takes the front of a deque, which must not be
    // empty.
    if (!run.has_run || run.to != destination::spool_file || run.check_only ||
        enquiry.statement().kind != statement_kind::select)
        return;
    const bool has_commas = enquiry.format == output_format::commas;
    if (has_commas || enquiry.format == output_format::bars)
        message("%s '%s' %s", text_of(has_commas ? runner_text::lotus_file : runner_text::external_file),
                extern_file(has_commas ? separated_by::commas : separated_by::bars, run.shown_name()).c_str(),
                text_of(runner_text::created));
    else
        disp_textf(std_win, di_fld_bold, completed_row, completed_column, "*** %s ***",
                   text_of(runner_text::completed));
}

// The first call cleans up and then may wait for the user; a call that comes during that wait
// skips to restoring the terminal and leaving. The files go and the data is closed before the
// wait, so nothing is held up by a user who doesn't answer.
void end_enquiry(int status) {
    static bool is_leaving;  // a signal may come while the user is asked
    if (!std::exchange(is_leaving, true)) {
        remove_work_files();
        close_excel();
        close_dict();
        close_spec(0);
        close_err_file();
        close_data();
        end_utab();
        fin_print_screen(0);
        if (std_win && run.has_window()) {
            if (status == 0) say_what_was_made();
            drefresh();
            // `no_pause` is also set by show_failure and end_by_signal, whose message has been
            // shown by then.
            if (!run.no_pause) press_return(std_win);
        }
    }
    end_disp_int();
    io_terminate(status);
    std::exit(status);
}

// The signal number becomes the exit status: SIGTERM ends the run with 15. As that isn't 0,
// end_enquiry doesn't announce a result.
void end_by_signal(int signal_number) {
    // The message waits for a user who may be gone: no record stays locked for it, and no rows lie about.
    close_data();
    remove_work_files();
    temp_timeout = seconds_to_read;
    show_note(text_format("*** %s %d ***", text_of(runner_text::terminated), signal_number));
    run.no_pause = true;
    end_enquiry(signal_number);
}

// --- signals ---

static bool ignores_hang_up() {
    // With a null new action sigaction changes nothing and just tells the present one.
    struct sigaction action {};
    return sigaction(SIGHUP, nullptr, &action) == 0 && action.sa_handler == SIG_IGN;
}

signals_noted::signals_noted() {
    // This has to be asked before the handlers are set, for afterwards the action for SIGHUP may
    // no longer show what nohup had chosen.
    const bool is_under_nohup = ignores_hang_up();
    back_out_on_signals();
    if (is_under_nohup) std::signal(SIGHUP, SIG_IGN);
}

signals_noted::~signals_noted() {
    for (const int signal_number : {SIGINT, SIGQUIT, SIGTERM, SIGXCPU}) std::signal(signal_number, SIG_DFL);
    // The constructor put SIG_IGN back under nohup, so the present action still tells whether a
    // hang-up is to be ignored.
    if (!ignores_hang_up()) std::signal(SIGHUP, SIG_DFL);
    end_tidily_on_signals();
}
