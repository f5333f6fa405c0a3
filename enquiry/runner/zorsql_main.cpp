// zorsql runs one enquiry: it preprocesses and compiles the text, selects or changes the records, and hands
// the rows to a file, to standard output, or to the list or report generator.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "curses/client_mode.h"
#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/remote/server_link.h"
#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "enquiry/common/exit_status.h"
#include "enquiry/runner/run.h"
#include "enquiry/runner/runner_texts.h"
#include "enquiry/runner/selection/authors.h"
#include "enquiry/runner/selection/selection.h"
#include "enquiry/runner/statement/statement.h"
#include "language/error_file.h"
#include "language/scanner.h"
#include "language/screen_messages.h"
#include "lib/file_rights.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "runtime/program/working_directory.h"
#include "spool/spool.h"
#include "spool/user_interface.h"

// The libraries give a status above 0 for a signal only.
static void end_early(int status) {
    status > 0 ? end_by_signal(status) : end_enquiry(status);
}

static void start_program() {
    hooks.texts = runner_texts;
    install_user_interface();
    db_install_hooks();
    hooks.tidy_up = end_early;
    get_talven();
    zor_ctrl();
    zor_user();
    end_tidily_on_signals();
}

static void open_window() {
    if (!run.has_window()) return;
    di_get_std_win(text_of(runner_text::title) + (" - " + run.shown_name()));
    dmove(2, 0);
}

// The daemon's is root's. Anybody may make files there.
static bool is_batch_served() {
    struct stat lock {};
    return lstat((talvendir + "batch/LOCK_A").c_str(), &lock) == 0 && S_ISREG(lock.st_mode) &&
           (lock.st_uid == 0 || lock.st_uid == geteuid());
}

static void find_enquiry() {
    change_ext(run.filename, ".enq");
    const bool names_folder = run.filename.starts_with("./") || run.filename.starts_with("../");
    const std::string found = findfile(run.filename, names_folder ? "" : environment_text("ZORPATH"));
    // Under another name it is a copy of the user's own. Until a queued one runs, the folder for temporary
    // files may have been emptied, and somebody else's have its name.
    struct stat file {};
    const bool is_copy = !run.display_name.empty();
    const held_file& source = run.source.emplace(found);
    if (found.empty() || (is_copy && (fstat(source.file.get(), &file) != 0 || file.st_uid != geteuid())))
        fail(text_of(runner_text::no_enquiry_file));
    run.filename = found;
    run.is_found = true;
    gw_err_file = run.shown_name();
    unlink_rightly_named(change_ext(gw_err_file, ".err"));
}

static bool preprocess() {
    constexpr int first_row = 3;
    if (get_tmp_name_ext(run.preprocessed, "", "", true) != 0)
        fail(file_error_text(runner_text::cant_create, get_tmp_dir()));
    const held_file& source = *run.source;
    keep_messages_as_private_as(source.path());
    const arg_vector command{talvenbin + "zorpp", pass_source(source), "-p", run.filename, run.preprocessed};
    const int result = _batched ? fexecw(command[0], command)
                                : run_child(command, DISP_LINES - first_row, DISP_COLS, first_row, 0, 0);
    if (result != 0) show_failure(text_of(runner_text::preprocessing_failed));
    return result == 0;
}

static bool open_preprocessed() {
    if (open_spec(run.preprocessed) == 0) return true;
    show_failure(text_format("%s '%s'", text_of(runner_text::cant_open), run.preprocessed.c_str()));
    return false;
}

static bool is_printed() {
    return enquiry.format == output_format::list || enquiry.format == output_format::report;
}

// An option behind the enquiry's name is such an argument, too, and so is the rest of a name without quotes.
static void warn_of_idle_arguments() {
    if (std::ssize(run.arguments) > gw_used_parameters)
        warn_msg("The enquiry has no use for this argument", run.arguments[gw_used_parameters]);
}

static void compile() {
    open_dict("", true);
    find_enquiry();
    if (!preprocess() || !open_preprocessed()) {
        errflg = -1;
        return;
    }
    gw_argc = static_cast<int>(run.arguments.size());
    gw_argv = run.arguments;
    gw_argv.insert(gw_argv.begin(), run.filename);
    parse_enquiry();
    if (errflg == 0) warn_of_idle_arguments();
    if (run.html != html_form::none && !is_printed()) enquiry.format = output_format::list;
    close_spec(0);
    close_dict();
}

static void check_enquiry() {
    if (enquiry.statement().kind != statement_kind::select) return;
    extract_no_rows();
    if (is_printed()) have_generator_check();
}

static void tell_cut_fields() {
    std::string names;
    for (const std::string& name : run.cut_fields) names += (names.empty() ? "'" : ", '") + name + '\'';
    show_failure("Texts were cut to the length of " + names);
}

static void run_enquiry() {
    const bool is_warned = err_curr != 0;
    const std::vector<input_answer> answers = ask_inputs();
    show_line(text_of(runner_text::recognised), true);
    const bool selects = enquiry.statement().kind == statement_kind::select;
    if (!selects && security < highest_level) fail(text_of(runner_text::level_9_required));
    if (!selects && !_batched && !get_confirmation()) end_enquiry(-1);
    if (run.send_to_batch) {
        run.authors = authors_for_job();
        if (selects) {  // what the job would be refused, too
            check_result_file();
        } else {
            open_data(report_directory());
            close_data();
        }
        put_in_batch({run.filename, run.preprocessed, run.arguments, answers, run.is_debug, run.authors,
                      run.display_name});
        end_enquiry(0);
    }
    const long rows = extract();
    if (!run.cut_fields.empty()) tell_cut_fields();
    if (!selects || !is_printed() || run.is_filter()) return;
    // The list would take the screen before anybody has read the warnings there.
    const bool is_read = isatty(STDIN_FILENO) || zorclient_mode || hooks.x_windows();
    if (is_warned && is_read && run.has_window() && run.to == destination::screen && !run.ask_to_screen)
        press_return(std_win);
    start_generator_on_extract(rows);
}

int main(int argc, char** argv) {
    fill_standard_files();
    run.whoami = argv[0];
    const bool is_usable = read_command_line({argv + 1, argv + argc});
    start_program();
    if (!is_usable) {
        init_disp_int();
        show_enquiry_usage();
    }
    start_enquiry_clock();
    if (!is_batch_served()) run.send_to_batch = false;
    conn_server();
    const std::string directory = start_directory();
    if (!run.checks_text_only()) {
        zor_utab(run.filename, directory);
        zor_db();
    }
    init_disp_int();
    open_window();
    install_enquiry_reports();

    compile();
    end_compile_reports();
    if (errflg == 0) run.checks_text_only() ? check_enquiry() : run_enquiry();
    if (!run.checks_text_only()) write_cpu_stats(directory);
    if (run.cut_by != 0) end_enquiry(run.cut_by);
    end_enquiry(run.cut_fields.empty() ? error_status() : -1);
}
