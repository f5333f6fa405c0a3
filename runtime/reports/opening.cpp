// REPORT and REPORT FINISH. A program may have many reports open; one is current.
#include <algorithm>
#include <cerrno>
#include <optional>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "lib/character_columns.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/functions/functions.h"
#include "runtime/program/errors.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/reports/active_report.h"

using rec = report_rec;

// A report's record gives the writer its flags as they are.
static_assert(rec::no_xml == sf_plain_text && rec::spool_only == sf_spool_only &&
              rec::full_xml == sf_full_xml && rec::full_page == sf_full_page &&
              rec::to_screen == sf_view_only && rec::to_file == sf_to_file && rec::direct == sf_to_printer);
// Where the output goes. new_context leaves these flags out, and take_target sets them only when a
// target is named.
constexpr std::uint32_t target_flags = sf_to_file | sf_to_printer;

// Gives the slot itself and not a copy, so that callers can fill or empty it. An empty slot means
// that the report has not been started or is finished.
static std::shared_ptr<spool_ctx>& context_of(op_link record) {
    const std::size_t number = table_get(record, rec::number);
    if (number >= prg->reports.size()) throw bad_table_link(record);
    return prg->reports[number];
}

static bool is_to_screen(op_link record) {
    return table_get(record, rec::flags) & rec::to_screen;
}

// --- failures ---

static std::string output_name(const spool_ctx& report) {
    return report.path.empty() ? report.printer : report.path;
}

// Each name but the last becomes a message; the last ends the run through miscerror, which doesn't
// return. With {a, b}, a is shown and b is the error. While an error is already being handled, all
// of them are only messages.
void report_lost_output(const std::vector<std::string>& lost) {
    for (const std::string& name : lost) {
        const std::string text = "Error writing to spool file - " + name;
        // Compares addresses, so a name that occurs twice doesn't end the loop early.
        if (&name == &lost.back() && !_in_error) miscerror("%s", text.c_str());
        message_str(text);
    }
}

// The report is closed first, so that the end of the run doesn't meet the same failure.
void report_write_failed(const active_report& report) {
    // Only the slot is emptied. `report` shares the context, which therefore lasts for the two
    // lines below.
    context_of(report.record).reset();
    fin_sf(*report);
    miscerror("Error writing to spool file - %s", output_name(*report).c_str());
}

// --- opening ---

static void leave_current_report() {
    // No report is current any more before the old one is set aside, so a write error there, which
    // ends the run, doesn't find it as the current one.
    const op_link record = std::exchange(prg->current_report, 0);
    if (record == 0) return;
    if (const active_report current{record, context_of(record)}; current.context) {
        set_aside_sf(*current);
        check_written(current);
    }
}

// Depth, length, width and margin are worked out here only, so a REPORT for a report that is
// already open doesn't change them.
static std::shared_ptr<spool_ctx> new_context(op_link record) {
    const auto lines = [&](be24_at place) {
        const int given = get_nexpr(table_get(record, place), 0);
        // -1 stands for unlimited in the context.
        return given == rec::unlimited ? -1 : given;
    };
    auto report = std::make_shared<spool_ctx>();
    report->flags = table_get(record, rec::flags) & ~target_flags;
    report->depth = lines(rec::depth);
    report->length = lines(rec::length);
    report->width = get_nexpr(table_get(record, rec::width), rec::most_columns);
    report->margin = get_nexpr(table_get(record, rec::margin), rec::most_columns);
    // A page can't print more lines than it has: length 60 and depth 66 give depth 60. A length of
    // 0 or -1 leaves the depth alone.
    if (report->length > 0 && report->length < report->depth) report->depth = report->length;
    return report;
}

// Nothing when the statement has no such operand, but an empty text when the operand is blank;
// take_settings needs the difference to keep an earlier form type. The text is cut to `longest`
// columns and loses its trailing blanks.
static std::optional<std::string> text_operand(op_link record, be24_at place, std::size_t longest) {
    const op_link chain = table_get(record, place);
    if (chain == 0) return {};
    return std::string(strip_trail(text_in_columns(chain_text(chain), longest)));
}

// What every REPORT statement says anew, also for a report that is open. Gives the title.
static std::optional<std::string> take_settings(op_link record, spool_ctx& report) {
    constexpr std::size_t longest_title = 79, longest_form_type = 29;
    report.def_attr = get_nexpr(table_get(record, rec::font), rec::last_font) & attr_font;
    report.pitch = static_cast<float>(get_dexpr(table_get(record, rec::pitch)));
    report.point = static_cast<float>(get_dexpr(table_get(record, rec::point)));
    report.fg_colour = get_nexpr(table_get(record, rec::foreground), 0);
    report.bg_colour = get_nexpr(table_get(record, rec::background), 0);
    // Stays without a value when no title is given, which report() announces as "<no title>".
    std::optional<std::string> title = text_operand(record, rec::title, longest_title);
    report.form_type = text_operand(record, rec::form, longest_form_type).value_or(report.form_type);
    return title;
}

static std::string wanted_target(op_link record) {
    return text_operand(record, rec::target, std::string::npos).value_or("");
}

// REPORT goes on with a report that is open, but what is meant for another file must not get into this one.
static bool goes_elsewhere(op_link record, const std::string& target) {
    const std::shared_ptr<spool_ctx>& open = context_of(record);
    // A REPORT without a target also differs from an open one that has a target: "" against
    // printer "lp" finishes the old report. Two without a target match, since take_target leaves
    // `printer` empty.
    return open && open->is_open() && target != (open->flags & sf_to_file ? open->path : open->printer);
}

// Sets flags, path and printer together, so nothing is left of an earlier target. Without a name
// both target flags stay off and both texts are empty. report() calls it only while the report
// isn't open.
static void take_target(op_link record, spool_ctx& report, const std::string& name) {
    report.flags &= ~target_flags;
    if (!name.empty()) report.flags |= table_get(record, rec::flags) & target_flags;
    report.path = report.flags & sf_to_file ? name : "";
    report.printer = report.flags & sf_to_printer ? name : "";
}

// Each report on the screen has a window of its own, which goes with it: a called program may show another one.
static di_window* new_window() {
    if (!main_win) init_disp_int();
    di_window* const window = define_window(main_win, di_win_dialog, DISP_LINES - 1, DISP_COLS, 0, 0);
    // Without a window the caller goes on with a null pointer.
    if (window) activate_window(window, {});
    return window;
}

// Tries again as long as the process has too many files open and close_one can still close
// something. Gives false with `errno` set for the caller's message.
static bool open_output(op_link record, spool_ctx& report, di_text title) {
    // Each new attempt starts from this path again, whatever the failed one has left in the
    // context.
    const std::string wanted = report.path;
    for (int round = 1;; --round) {
        di_window* const window =
            is_to_screen(record) && !_batched && !report.is_open() ? new_window() : nullptr;
        // spool() gets the window through this global, which is reset at once so that no other
        // report picks it up.
        sf_window = window;
        const int result = spool(report, title);
        sf_window = nullptr;
        if (window && report.window != window) destroy_window(window);  // the workstation shows XML elsewhere
        if (result == 0 || errno != EMFILE) return result == 0;
        if (!close_one(round, false)) {
            // close_one may have changed it, and report() prints it.
            errno = EMFILE;
            return false;
        }
        report.path = wanted;
    }
}

static void announce(const spool_ctx& report, const std::string& title) {
    const bool direct = report.flags & sf_to_printer;
    info_str(direct ? std::string(text_of(runtime_text::printing)) + ": " + title + " - " + report.path
                    : std::string(text_of(runtime_text::spooling)) + ": " + report.path + " - " + title);
    msgflag = 1;
}

[[noreturn]] static void not_active(op_link record) {
    // The context exists but is not open, as after a REPORT that could not open its output and
    // went to its error end.
    if (context_of(record)) miscerror("Report is not active");
    const op_link name = table_get(record, rec::name);
    if (name == 0) miscerror("There is no active unnamed report");
    miscerror("Report '%s' is not active", std::string(table_text(name)).c_str());
}

// A routine may print an unnamed report of its own while its caller prints another.
static void enter_default_report(op_link record) {
    if (record == prg->default_report) return;
    // Taken out first, so that no report is listed twice. With A outside and B as the default,
    // entering A again leaves B outside and A as the default.
    std::erase(prg->outer_reports, record);
    if (prg->default_report != 0) prg->outer_reports.push_back(prg->default_report);
    prg->default_report = record;
}

static void leave_default_report() {
    prg->default_report = 0;
    while (prg->default_report == 0 && !prg->outer_reports.empty()) {
        const op_link outer = prg->outer_reports.back();
        prg->outer_reports.pop_back();
        // A report that was finished while it was an outer one is still listed, but its slot is
        // empty, so it is passed over.
        if (context_of(outer)) prg->default_report = outer;
    }
}

// Makes a report the current one. As a REPORT statement it may open it and takes its settings; for
// other statements, which come through select_report, the report must be open already. Gives 0, or
// -1 when the output can't be opened and the statement has an error end; without one the run ends.
int report(op_link record, bool show_message, op_link error_end, bool from_statement) {
    if (record == 0) miscerror("No active report for report operation");
    const std::string target = from_statement ? wanted_target(record) : "";
    // Must come before the slot is looked at below: finishing empties it, so that the report then
    // starts with a new context and the new target.
    if (from_statement && goes_elsewhere(record, target)) rep_finish(record);
    // The old report is set aside while it is still recorded as the current one.
    if (record != prg->current_report) leave_current_report();
    prg->current_report = record;
    if (table_get(record, rec::name) == 0) enter_default_report(record);

    std::shared_ptr<spool_ctx>& context = context_of(record);
    const bool was_open = context && context->is_open();
    if (!was_open && !from_statement) not_active(record);
    if (!context) context = new_context(record);
    std::optional<std::string> title;
    if (from_statement) title = take_settings(record, *context);
    // An open report keeps its target; a different one has been dealt with above.
    if (!was_open) take_target(record, *context, target);

    // A report that goes on is not announced again, and one on the screen is seen anyway. Neither
    // passes its title to spool().
    const bool quiet = was_open || (is_to_screen(record) && !_batched);
    if (!open_output(record, *context, title && !quiet ? di_text(*title) : di_text())) {
        if (error_end != 0) return -1;
        miscerror("CAN'T CREATE SPOOL FILE '%s' (errno=%d)", output_name(*context).c_str(), errno);
    }
    if (show_message && !quiet) announce(*context, title.value_or("<no title>"));
    return 0;
}

active_report select_report(op_link record) {
    if (record == 0) record = prg->default_report;
    // The usual case, a report that is current already, skips report(). A record that is still 0
    // goes there to end the run with a message.
    if (record == 0 || record != prg->current_report) report(record, true, 0, false);
    return {record, context_of(record)};
}

// --- finishing ---

// Gives the name of its output when that is not complete.
static std::optional<std::string> finish(op_link record) {
    // The slot is emptied before anything is written, so a failure below can't lead to finishing
    // the same report twice. The local pointer keeps the context until the end.
    const std::shared_ptr<spool_ctx> report = std::exchange(context_of(record), nullptr);
    if (record == prg->default_report) leave_default_report();
    if (record == prg->current_report) prg->current_report = 0;
    if (!report || !report->is_open()) return {};
    // The last line may still wait to be written; without this it would be missing from the
    // output.
    if (report->flags & sf_line_pending) {
        put_sf(*report);
        skip_sf(*report, 1);
    }
    // Read before fin_sf, because it is needed after the report has been closed.
    di_window* const window = report->window;
    if (fin_sf(*report) != 0) return output_name(*report);
    if (window) {
        info_str("Report finished");
        msgflag = 1;
        if (zorclient_mode) press_return(window);  // its message line has no button
        ackmsg();
        destroy_window(window);  // it covers the program's screens
    }
    return {};
}

// Finishes the given report, or the default one for 0, and ends the run if its output is
// incomplete.
void rep_finish(op_link record) {
    if (record == 0) record = prg->default_report;
    if (record != 0)
        if (const std::optional<std::string> lost = finish(record)) report_lost_output({*lost});
    // Also when another report was finished: afterwards none is current, and the next statement
    // has to select its own.
    leave_current_report();
}

// Finishes the program's reports except those whose context is in `spared`. Lost outputs are
// collected and not reported here, so that one failure doesn't keep the remaining reports from
// being finished; report_lost_output takes such a list.
void finish_reports(std::vector<std::string>& lost, const spool_reports& spared) {
    for (const auto record : table_list(prg->table, get(head, op_header::h_reports), rec::next)) {
        if (std::ranges::find(spared, context_of(record)) != spared.end()) continue;
        if (const std::optional<std::string> name = finish(record)) lost.push_back(*name);
    }
}

// --- settings and functions ---

void set_report_value(op_link record, op_link value, int target) {
    // The default report goes first here, while report_state prefers the current one.
    if (record == 0) record = prg->default_report != 0 ? prg->default_report : prg->current_report;
    // Holds a share of the context, since evaluating the value may run code that finishes the
    // report. Without a context the value is not evaluated at all.
    if (const std::shared_ptr<spool_ctx> report = record ? context_of(record) : nullptr) {
        if (report->is_open()) select_report(record);  // `page-no` in the value is its own
        proc(value);
        // The expression has left no value on the stack.
        if (sp < 0) operror();
        const double number = stack[sp].number;
        const int whole = double2long(number);
        switch (target) {
            case op_set_value_operands::default_font:
                // A font outside 0 to `last_font` becomes 0.
                report->def_attr = whole >= 0 && whole <= rec::last_font ? whole : 0;
                break;
            case op_set_value_operands::default_pitch: report->pitch = static_cast<float>(number); break;
            case op_set_value_operands::default_point: report->point = static_cast<float>(number); break;
            case op_set_value_operands::page_number: report->page_no = whole; break;
            default: break;
        }
    }
    // Leaves the value stack empty, also when there was no report.
    sp = -1;
}

// Only looks: it neither selects a report nor ends the run. Without an open report it gives the
// default values, so `open` has to be tested first.
report_argument report_state(op_link record) {
    if (record == 0) record = prg->current_report != 0 ? prg->current_report : prg->default_report;
    const spool_ctx* const report = record ? context_of(record).get() : nullptr;
    if (!report || !report->is_open()) return {};
    return {.open = true,
            .plain_text = !report->is_xml(),
            .direct = (report->flags & sf_to_printer) != 0,
            .page = report->page_no,
            .line = report->line_no,
            .spool_file = report->path,
            .printer = report->printer};
}
