// The run of the main statement, from opening its files to the line that counts its records.
#include <csignal>

#include "dbaccess/drivers/plain_files.h"
#include "display/process/notifications.h"
#include "enquiry/runner/plan/planner.h"
#include "enquiry/runner/run.h"
#include "enquiry/runner/runner_texts.h"
#include "enquiry/runner/selection/authors.h"
#include "enquiry/runner/selection/selection.h"
#include "enquiry/runner/selection/values.h"
#include "lib/values/value_stack.h"
#include "spool/spool.h"

namespace {

// Passes rows on and counts them. The signal check comes first, so a row at which the run is
// stopped is neither counted nor written. `count` refers to a variable of the caller, which must
// outlive this object.
class counted_rows final : public row_output {
  public:
    counted_rows(std::unique_ptr<row_output> output, long& counter)
        : next(std::move(output)), count(counter) {}
    void write(const std::uint8_t* row) override {
        check_for_signal();
        ++count;
        next->write(row);
    }
    void finish() override { next->finish(); }

  private:
    std::unique_ptr<row_output> next;
    long& count;
};

}  // namespace

static std::unique_ptr<row_output> result_file(const xtr_columns& columns, separated_by separator) {
    check_result_file();
    return make_extern(columns, separator, run.shown_name());
}

// A check must leave the file or sheet of the last run alone.
static std::unique_ptr<row_output> chosen_output(const xtr_columns& columns) {
    // A filter writes text lines whatever format the enquiry names, so this is asked before the
    // format.
    if (run.is_filter())
        return text_lines(columns,
                          run.to == destination::bars_on_output ? separated_by::bars : separated_by::commas);
    switch (run.check_only ? output_format::list : enquiry.format) {
        case output_format::commas: return result_file(columns, separated_by::commas);
        case output_format::bars: return result_file(columns, separated_by::bars);
        case output_format::spreadsheet: return initiate_excel(columns, enquiry.sheet_name);
        default: return make_xtr(columns, run.extract);
    }
}

static std::string place_of_result() {
    // The HTML file goes before the format of the enquiry, as the caller named it on the command
    // line.
    if (run.html != html_form::none) return run.html_file;
    switch (enquiry.format) {
        case output_format::commas: return extern_file(separated_by::commas, run.shown_name());
        case output_format::bars: return extern_file(separated_by::bars, run.shown_name());
        default: return report_directory();
    }
}

// Other programs go on with these rows, so half of them is no result.
static bool is_exported() {
    const output_format format = enquiry.format;
    return run.is_filter() ||
           (!run.check_only && format != output_format::list && format != output_format::report);
}

// An interrupt ends the reading only: what was read for a list or report is still sorted and shown. Behind a
// hang-up nobody would see that it is only a part.
template <class Reading>
static void read_until_interrupted(Reading read) {
    try {
        // A check reads no records, but the caller goes on as after an empty result, so the later
        // steps still run.
        if (!run.check_only) read();
    } catch (const interruption&) {
        // Kept before it is cleared, as the note and `cut_by` need the number. Other signals leave
        // `stop_signal` set and go on to run_statement(), which ends the run.
        const int signal_number = stop_signal;
        if (signal_number != SIGINT && signal_number != SIGQUIT) throw;
        // Left set, the signal would stop the run again at the next check, while the rows already
        // read are being delivered.
        stop_signal = 0;
        must_backout = 0;
        // A select for a list or report leaves `cut_by` at 0 and so counts as complete for the
        // steps that follow.
        if (enquiry.statement().kind != statement_kind::select || is_exported()) run.cut_by = signal_number;
        show_note(text_format("%s %d", text_of(runner_text::interrupted), signal_number));
    }
}

static void select_rows(query_head& head, row_output& output) {
    row_stages stages(head, output);
    bool has_rows = false;
    read_until_interrupted([&] {
        read_objects(head, [&] {
            fill_row(head);
            stages.first().write(head.row.data());
            return has_rows = true;
        });
    });
    // Shown only if a row came in and the statement has an order or groups; otherwise there is
    // nothing to wait for.
    if (has_rows && run.has_window() && !(head.row_order.empty() && head.group_order.empty())) {
        disp_clear_area(std_win, 0, 0, 1, std_win->width, di_clear_all);
        disp_text(std_win, di_fld_bold | di_fld_dim, 0, 0, text_of(runner_text::sorting));
        drefresh();
    }
    // A select whose rows are exported is not finished after an interrupt. An insert is, although
    // `cut_by` is set for it too.
    if (run.cut_by == 0 || head.kind != statement_kind::select) stages.first().finish();
}

static long run_statement(query_head& head) {
    // Declared before `output`, which may hold a reference to it, and therefore destroyed after
    // it.
    long count = 0;
    std::unique_ptr<row_output> output;
    if (head.kind == statement_kind::insert) output = inserted_rows(head, count);
    if (head.kind == statement_kind::select)
        output = std::make_unique<counted_rows>(chosen_output(visible_columns(head)), count);
    show_line(text_of(runner_text::processing), true);
    try {
        // Lives within the try block, so it is gone before the handler calls end_by_signal().
        const signals_noted flag_only;
        // Updates and deletions have no output; change_records() counts for them.
        if (output)
            select_rows(head, *output);
        else
            read_until_interrupted([&] { change_records(head, count); });
        // Notices a signal that came after the last row, when no further write() would look for
        // it.
        check_for_signal();
    } catch (const interruption&) {
        must_backout = 0;
        end_by_signal(stop_signal);
    }
    return count;
}

static runner_text verb_of(statement_kind kind) {
    switch (kind) {
        case statement_kind::insert: return runner_text::inserted;
        case statement_kind::update: return runner_text::updated;
        case statement_kind::remove: return runner_text::deleted;
        default: return runner_text::extracted;
    }
}

void extract_no_rows() {
    // The columns need their places before visible_columns() describes them. finish() without a
    // write() before it then gives an extract without rows.
    place_columns(enquiry.statement());
    make_xtr(visible_columns(enquiry.statement()), run.extract)->finish();
}

void check_result_file() {
    // Goes by the format alone; lists, reports and spreadsheets pass without a check.
    const bool is_file = enquiry.format == output_format::commas || enquiry.format == output_format::bars;
    if (is_file) check_result_for_authors(place_of_result());
}

long extract() {
    def_cmp_collate = cmp_collating;
    // Reading ahead is switched on for a select and off for statements that change records. It is
    // set before the files are opened.
    io_reads_ahead = enquiry.statement().kind == statement_kind::select;
    open_data(place_of_result());
    // All heads are made ready before the main statement runs, not just its own. The row is laid
    // out last, after the joins and cursors of the same head.
    for (query_head& head : enquiry.heads) {
        join_objs(head);
        open_cursors(head);
        lay_out_row(head);
    }
    const long count = run_statement(enquiry.statement());
    close_data();
    run.has_run = true;
    show_line(text_of(runner_text::finished_query), true);
    // Only a count of exactly 1 takes the singular, so 0 is shown with the plural. The second
    // number is that of the records tested, which can be larger than the count.
    show_line(text_format("%ld %s %s (%s %ld %s)", count,
                          text_of(count == 1 ? runner_text::record : runner_text::records),
                          text_of(verb_of(enquiry.statement().kind)), text_of(runner_text::from), recs_tested,
                          text_of(runner_text::records_tested)));
    return count;
}
