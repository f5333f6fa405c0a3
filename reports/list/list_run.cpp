// The walk over the records: detail lines and labels.
#include "reports/list/list_run.h"

#include <algorithm>
#include <array>
#include <utility>

#include "display/display.h"
#include "display/process/notifications.h"
#include "enquiry/common/generator.h"
#include "lib/program_hooks.h"
#include "reports/list/list_output.h"
#include "reports/list/list_records.h"
#include "reports/list/list_section.h"
#include "reports/list/list_texts.h"
#include "reports/list/list_totals.h"

// --- labels ---

static std::array<std::u32string, most_heading_lines> label_row;
// Labels collected side by side in `label_row` and not yet printed, from 0 to a full row.
static int labels_waiting;

void printlab() {
    if (labels_waiting == 0) return;
    // Leaves an empty string behind, so that the next row starts at the left edge again.
    for (int i = 0; i < section.heading_line_count; ++i) out_label_line(std::exchange(label_row[i], {}));
    labels_waiting = 0;
}

static void add_label() {
    // A full row is printed only when another label arrives. With 3 in a row and 7 records, rows
    // go out at the 4th and the 7th label, and the last single one is left to `genreport`.
    if (labels_waiting == section.labels_in_row) printlab();
    fill_in_heading();
    for (int i = 0; i < section.heading_line_count; ++i)
        label_row[i].append(section.heading[i].text, 0, section.label_width);
    ++labels_waiting;
}

// --- detail lines ---

static void detail_line() {
    if (section.order.empty()) return;  // only sums are wanted, and no pages of blank lines
    for (const list_column* column : section.order) {
        // The line is blank to begin with, so leaving the column out is enough.
        if (column->repeats) continue;
        if (column->shows_subtotal)
            put_group_sum(*column, column->subtotal->sum.value());
        else
            putval(*column);
        if (section.no_headings) put_bar_behind(*column);
    }
    outline();
}

// The line of `shown_record`. `above` is the record of the line before it, if there is one.
static void procline(const std::uint8_t* above) {
    if (above) {
        for (const field_set& set : section.new_page_sets)
            if (testset(set, above, shown_record)) ask_new_page();
        for (const field_set& set : section.unique_sets) {
            // `testset` is true when the fields differ. The mark is set anew for each line, and a
            // column in several sets goes by the last of them.
            const bool repeats = !testset(set, above, shown_record);
            for (list_column* column : set) column->repeats = repeats;
        }
    }
    section.has_labels ? add_label() : detail_line();
}

// --- the records ---

// `current` is the first record. Both walks leave the last one in `previous`.
static void list_each_record(list_record& previous, list_record& current) {
    bool is_first = true;
    do {
        serve_signals();
        shown_record = current.data();
        // Comes before `addtots`, so that a break between the two records is dealt with before the
        // new one enters the sums.
        procsubs(previous.data(), current.data());
        addtots(current.data());
        procline(std::exchange(is_first, false) ? nullptr : previous.data());
        check_output();
        // Only the buffers change places: `shown_record` still points at the same record, and
        // `getdatarec` fills the older one.
        previous.swap(current);
    } while (getdatarec(current, previous));
}

// A run of records ends only with the record after it, so all is printed one record late.
static void list_last_of_each_run(list_record& previous, list_record& current) {
    // A copy, because the line above may lie many records back and its buffer is used again.
    list_record above;
    shown_record = current.data();
    procsubs(previous.data(), current.data());
    for (bool more = true; more;) {
        serve_signals();
        // From here `previous` is the record in hand and `current` the one read ahead.
        previous.swap(current);
        more = getdatarec(current, previous);
        shown_record = previous.data();
        addtots(previous.data());
        // The end is tested first, since `current` then holds no new record to compare with. For
        // the keys A, A, B lines are printed for the second A and for B.
        if (!more || testset(section.record_set, previous.data(), current.data()) ||
            ends_shown_subtotal(previous.data(), current.data())) {
            procline(above.empty() ? nullptr : above.data());
            above = previous;
        }
        // Waits until the run's line is out and its last record is in the sums.
        if (more) procsubs(previous.data(), current.data());
        check_output();
    }
}

void genreport() {
    start_output();
    start_records();
    list_record previous = empty_record(), current = previous;
    const bool has_records = getdatarec(current, previous);
    // The first record is compared with itself and so finds no break. Without records both stay
    // blank.
    previous = current;
    start_totals(current.data());
    if (has_records) (section.unique_records ? list_last_of_each_run : list_each_record)(previous, current);
    // Headings that the closing totals bring about take their values from the last record, or from
    // the blank one if there was none.
    shown_record = previous.data();
    if (section.has_labels) printlab();
    finish_totals();
    if (generator.on_screen() && sf.line_no > 1) page_sf(sf);
    // Tested after the totals, so what could be read is printed before the message.
    if (reading_failed()) {
        dispmsg("%s: %s", generator.whoami.c_str(), text_of(list_text::read_error));
        tidy_up(-1);
    }
    close_output();
}
