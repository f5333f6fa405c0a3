// The questions before and after a statement runs, and the start of the list or report generator.
#include <sys/wait.h>

#include <array>
#include <csignal>
#include <ctime>
#include <utility>

#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "enquiry/runner/run.h"
#include "enquiry/runner/runner_texts.h"
#include "language/error_file.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "spool/spool.h"
#include "spool/xml/stylesheets.h"

// A missing WHERE picks the wording for all rows. Whatever is neither an update nor a remove is
// worded as an insert, so ask this only about statements that change data.
static runner_text change_of(const query_head& head) {
    if (head.kind == statement_kind::update)
        return head.where ? runner_text::update_some : runner_text::update_all;
    if (head.kind == statement_kind::remove)
        return head.where ? runner_text::delete_some : runner_text::delete_all;
    return runner_text::insert_into;
}

// Any answer but yes shows the aborted message and gives false; the caller must then not run the
// statement.
bool get_confirmation() {
    constexpr int yes = 0, no = 1;
    const query_head& head = enquiry.statement();
    // The first object stands in when the statement has no target, so one of the two must be
    // there.
    mess(text_format("%s %s %s %s.", text_of(runner_text::this_will), text_of(change_of(head)),
                     text_of(runner_text::object_word),
                     (head.target ? head.target : head.objects[0])->name.c_str()));
    if (yes_no_box(text_of(runner_text::get_confirmation), no, text_of(runner_text::wish_to_continue)) == yes)
        return true;
    mess(text_of(runner_text::aborted));
    return false;
}

static void ask_view_or_spool() {
    constexpr int height = 3, width = 30, button_row = 1, view = 0, to_spool = 1;
    di_window* const window = define_window(_curr_win, 0, height, width, -1, -1);
    if (!window || activate_window(window, text_of(runner_text::view_or_spool)) < 0)
        fail(text_of(runner_text::cant_allocate_window));
    // The order of the buttons must follow the constants, because the number of the chosen one is
    // compared with view (0) and to_spool (1).
    std::array<menu_button, 2> choices{
        menu_button{.row = button_row, .label = text_of(runner_text::view_only)},
        menu_button{
            .row = button_row,
            .label = text_of(sf_xml_reports() ? runner_text::spool_and_view : runner_text::spool_only)}};
    center_menu(window, choices, 0);
    int choice;
    do {
        choice = di_get_mode(window, choices, run.develop_mode ? view : to_spool, true, 0);
    } while (choice != view && choice != to_spool && choice != di_key_cancel);
    destroy_window(window);
    if (choice == di_key_cancel) {
        run.has_run = false;
        run.no_pause = true;
        // This call must not come back: a cancel is not view, so the last line would take it for
        // the spool file.
        end_enquiry(0);
    }
    run.to = choice == view ? destination::screen : destination::spool_file;
}

// Only its number is taken here; the generator writes it anew.
static std::string new_spool_file() {
    spool_ctx report;
    report.flags = sf_spool_only;
    if (spool(report, nullptr) != 0)
        fail(text_format("%s '%s'", text_of(runner_text::no_spool_file), report.path.c_str()));
    // Noted before the generator starts, so that a run that fails still knows which file is
    // unfinished. run_generator clears the name after success.
    run.unfinished_spool_file = report.path;
    if (sf_xml_reports()) run.unfinished_stylesheet = stylesheet_path(report);
    fin_sf(report);
    return run.unfinished_spool_file;
}

static std::string generator_path() {
    return talvenbin + (enquiry.format == output_format::report ? "zorrpt" : "zorlst");
}

// A batch list in plain HTML that goes to no spool file gives zorlst -b -h -f, then the shown
// name, source, preprocessed text and extract. Output and HTML format file follow only when there
// are such, always in this order.
static arg_vector generator_command(const std::string& output) {
    arg_vector command{generator_path()};
    if (run.check_only || _batched) command.push_back(run.check_only ? "-c" : "-b");
    if (run.html != html_form::none) command.push_back(run.html == html_form::plain ? "-h" : "-H");
    command.insert(command.end(),
                   {"-f", run.shown_name(), pass_source(*run.source), run.preprocessed, run.extract});
    if (run.to == destination::spool_file) command.push_back(output);
    if (!run.html_format_file.empty()) command.push_back(run.html_format_file);
    return command;
}

// A signal that ends this program ends the generator too, which may otherwise print for hours. It is passed
// on after a moment: one for the whole process group has reached the generator already.
static int wait_for_generator(pid_t child) {
    constexpr timespec moment{.tv_sec = 0, .tv_nsec = 200'000'000};
    sigset_t child_end;
    sigemptyset(&child_end);
    sigaddset(&child_end, SIGCHLD);
    // While SIGCHLD is blocked, a generator that ends between waitpid and sigtimedwait leaves the
    // signal pending, and the wait returns at once. Unblocked, that end would be missed and the
    // full 200 ms would pass.
    sigprocmask(SIG_BLOCK, &child_end, nullptr);
    int status = 0;
    bool is_due = false, is_passed_on = false;
    while (waitpid(child, &status, WNOHANG) == 0) {
        // The round that first sees stop_signal only sets is_due. If the generator still runs in
        // the next round, after a wait of up to 200 ms, the signal is sent, and the exchange keeps
        // it to one time.
        if (is_due && !std::exchange(is_passed_on, true)) kill(child, stop_signal);
        is_due = stop_signal != 0;
        sigtimedwait(&child_end, nullptr, &moment);
    }
    sigprocmask(SIG_UNBLOCK, &child_end, nullptr);
    return status;
}

static int generator_status(const arg_vector& command) {
    std::signal(SIGCHLD, SIG_DFL);  // a child whose end is ignored can't be waited for
    const signals_noted flag_only;
    serve_signals();  // one that came just before
    const ignored_interrupts for_the_generator;
    const pid_t child = fexec(command[0], command);
    return child < 0 ? -1 : wait_for_generator(child);
}

// Comes back only when the generator succeeded and no stop signal came; every other result ends
// the run here.
static void run_generator(const arg_vector& command) {
    tmp_end_disp_int();
    const int status = generator_status(command);
    must_backout = 0;
    if (status == 0) {
        // Cleared before the signal is looked at, so that a report already complete no longer
        // counts as unfinished when the run ends by that signal.
        run.unfinished_spool_file.clear();
        run.unfinished_stylesheet.clear();
    }
    if (stop_signal != 0 && (status == 0 || WIFSIGNALED(status))) end_by_signal(stop_signal);
    if (status == 0) return;
    // Here -1 is no wait status but means that no generator was started, so nobody has told the
    // user why yet.
    if (status == -1) fail(run.whoami + ": " + text_of(runner_text::cant_execute) + ' ' + command[0]);
    if (WIFSIGNALED(status))
        fail(text_format("%s '%s' %s %d", text_of(runner_text::program), command[0].c_str(),
                         text_of(runner_text::aborted_with_signal), WTERMSIG(status)));
    run.no_pause = true;  // the generator has told why
    end_enquiry(stop_signal != 0 ? stop_signal : -1);
}

// In batch a generator wants an output, though a check never opens it.
void have_generator_check() {
    run_generator({generator_path(), "-b", "-c", "-f", run.shown_name(), pass_source(*run.source),
                   run.preprocessed, run.extract, "/dev/null"});
}

void start_generator_on_extract(long rows) {
    if (run.ask_to_screen) ask_view_or_spool();
    // HTML has its own file name in run.html_file, so no spool number is taken for it even when
    // the destination is the spool file. The question above must come first, since it sets run.to.
    const bool spools = run.to == destination::spool_file && run.html == html_form::none;
    const std::string output = spools ? new_spool_file() : run.html_file;
    show_line(text_of(runner_text::spooling) + (spools ? " - " + output : "") + " ...");
    // A list without rows isn't shown: then the user reads here that it is so.
    const bool is_shown = rows > 0 || enquiry.format != output_format::list || run.html != html_form::none;
    // A list for the screen with 0 rows and no HTML leaves no_pause as it was; with 5 rows it is
    // set.
    if (!spools && is_shown) run.no_pause = true;
    run_generator(generator_command(output));
    if (spools && !_batched) show_line(text_of(runner_text::finished), true);
}
