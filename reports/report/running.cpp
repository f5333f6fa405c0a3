// Runs the sections of a report over the rows of its extract.
#include <algorithm>
#include <optional>

#include "display/display.h"
#include "display/process/notifications.h"
#include "enquiry/common/generator.h"
#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"
#include "reports/report/printing.h"
#include "reports/report/report_texts.h"
#include "reports/report/values.h"

namespace rpt {

// --- statements ---

static void run(const rpt_print_item& item) {
    print(item);
}
static void run(const skip_lines& lines) {
    skip(lines.count);
}
static void run(const skip_to_line& target) {
    skip_to(target.line);
}
static void run(const need_lines& lines) {
    need(lines.count);
}
static void run(const new_page& without) {
    page(without.no_header, without.no_footer);
}

static double number_in(const assignment& set) {
    // Goes through the stack to get a field of whatever numeric type as a double, and leaves the
    // stack as it was.
    push_value(*set.target, fld_addr(*set.target, set.subscript));
    return stack[sp--].number;
}

static void run(const assignment& set) {
    std::uint8_t* const field = fld_addr(*set.target, set.subscript);
    if (set.apply) {
        // The operand is worked out before the field is pushed, so that its own evaluation can't
        // get between the two. For a field of 10 and an operand of 3 the operator finds 10 with 3
        // above it.
        const double operand = number_of(set.value);
        push_value(*set.target, field);
        push_number(operand);
        set.apply();
    } else {
        evaluate(set.value);
    }
    store_value(*set.target, field);
}

static void run(const if_statement& choice) {
    // The first branch that holds is the one that runs. Without ELSE it may be none.
    for (const if_statement::branch& branch : choice.branches)
        if (branch.condition == 0 || chain_holds(branch.condition)) return proc(branch.body);
}

static void run(const while_statement& loop) {
    while (chain_holds(loop.condition)) {
        // Served on each pass, since a loop may run long without reading another row.
        serve_signals();
        proc(loop.body);
    }
}

// The test takes the counter's next value as it was worked out: counting down to 0 ends also in a field
// without a sign.
static void run(const for_statement& loop) {
    const assignment& counter = loop.start;
    const int direction = loop.down ? -1 : 1, within = cmp_equal | (loop.down ? cmp_greater : cmp_less);
    run(counter);
    // Limit and step are evaluated again on each pass, so the body can change them. FOR from 1 TO
    // 3 runs three times and leaves 4 in the counter.
    for (double value = number_in(counter); numbers_stand(value, within, number_of(loop.limit));) {
        serve_signals();
        proc(loop.body);
        // Starts from the field and not from the last `value`, so that what the body assigns to
        // the counter counts.
        value = number_in(counter) + direction * (loop.step ? number_of(loop.step) : 1);
        // The body may have changed the subscript, so the address is found again.
        std::uint8_t* const field = fld_addr(*counter.target, counter.subscript);
        push_number(value);
        store_value(*counter.target, field);
    }
}

static const statements& proc_switch(const switch_statement& choice) {
    evaluate(choice.value);
    // The entry is taken off but still read by the two tests below, so nothing may be pushed
    // before a case is chosen.
    const int top = sp--;
    const auto is_number = [&](double number) {
        return numbers_stand(compared_number(top), cmp_equal, number);
    };
    const auto is_text = [&](const std::string& text) {
        return (choice.by_bytes ? cmpalpha : hooks.io_sort_cmp_str)(stack_text(top), text) == 0;
    };
    for (const switch_statement::choice& one : choice.cases)
        if (std::ranges::any_of(one.numbers, is_number) || std::ranges::any_of(one.texts, is_text))
            return one.body;
    return choice.otherwise;
}

static void run(const switch_statement& choice) {
    proc(proc_switch(choice));
}

// --- rows ---

namespace {

// Hands out the rows in the order of the report. With an ORDER the constructor reads and sorts the
// whole extract before the first row comes out; without one, each call reads the next row straight
// from it.
class row_source {
  public:
    explicit row_source(xtr_reader& from) : extract(from) {
        if (report.order.empty()) return;
        sorted.emplace(extract.record_length(), report.order);
        while (const std::uint8_t* const row = extract.next()) {
            serve_signals();
            sorted->add(row);
        }
    }
    const std::uint8_t* getdatarec() { return sorted ? sorted->next() : extract.next(); }

  private:
    xtr_reader& extract;
    std::optional<row_sort> sorted;
};

}  // namespace

static bool group_changed(const rpt_group& group, const std::uint8_t* next) {
    // The offsets fit both records because new_group lets in extracted columns only, and these
    // stand at the front of `record`. It must be called while `record` still holds the old row.
    return std::ranges::any_of(group.keys, [next](const rpt_column* key) {
        return !same_value(&record[key->offset], next + key->offset, key->desc);
    });
}

// Ends the groups of the current row that the next one doesn't belong to.
static void end_groups(const std::uint8_t* next) {
    // Remembered for proc_row, which runs after the new row has replaced the old one and could no
    // longer compare them. The AFTER sections run here, while the old row's values can still be
    // printed.
    for (rpt_group& group : report.before) group.has_changed = group_changed(group, next);
    for (const rpt_group& group : report.after) {
        if (!group_changed(group, next)) continue;
        proc(group.body);
        reset_aggr(group.aggregates);
    }
}

// The row enters the totals after its detail has printed. A page that turns within the detail
// therefore has footer totals without this row.
static void proc_row() {
    // For the first row `has_changed` is still true from the start, so each BEFORE section runs.
    for (const rpt_group& group : report.before)
        if (group.has_changed) proc(group.body);
    firsttime = false;
    proc(report.detail.body);
    for (const rpt_group& group : report.after) proc_aggr(group.aggregates);
    proc_aggr(report.rep_footer.aggregates);
    proc_aggr(report.page_footer.aggregates);
}

void proc(const statements& block) {
    // The type of the statement picks the `run` to call. Those with blocks call proc again, and so
    // does page for its header and footer.
    for (const statement& one : block) std::visit([](const auto& what) { run(what); }, one.what);
}

void gen_report(xtr_reader& extract) {
    record.resize(static_cast<std::size_t>(report.record_size));
    const auto make_current = [&](const std::uint8_t* row) {
        // Copies just the extract's part. The defined fields behind it keep their values from row
        // to row, which is what lets a report count in them.
        std::copy_n(row, extract.record_length(), record.data());
    };
    row_source rows(extract);
    start_rep();

    const std::uint8_t* row = rows.getdatarec();
    // The report header can already print fields of the first row. The loop makes the same row
    // current once more.
    if (row) make_current(row);
    title_line = true;
    proc(report.rep_header.body);
    title_line = false;
    for (; row; row = rows.getdatarec()) {
        serve_signals();
        // The first row has no row before it whose groups could end.
        if (!firsttime) end_groups(row);
        make_current(row);
        proc_row();
    }
    // No next row comes to end the last groups, so they all end here. Without rows there are none
    // to end, and the report still gets its header and footer.
    if (!firsttime)
        for (const rpt_group& group : report.after) proc(group.body);
    proc(report.rep_footer.body);
    finish_rep();

    // The loop knows only a null row. Whether reading broke off is asked here, after the rows that
    // did arrive have printed.
    if (extract.failed()) {
        dispmsg("%s: %s", text_of(report_text::read_error), generator.whoami.c_str());
        tidy_up(-1);
    }
    close_output();
}

}  // namespace rpt
