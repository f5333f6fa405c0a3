// Totals, subtotals and breaks.
#include "reports/list/list_totals.h"

#include <algorithm>
#include <ranges>
#include <vector>

#include "enquiry/common/evaluator.h"
#include "lib/values/value_stack.h"
#include "reports/list/list_output.h"
#include "reports/list/list_run.h"
#include "reports/list/list_section.h"
#include "reports/list/list_texts.h"

// Adds up the columns with totals or subtotals, and prints the sums where groups end and at the
// end of the list. start_totals collects the columns in `summed`, addtots adds a record to their
// sums, procsubs compares two neighbouring records and ends groups, and finish_totals prints what
// is left. procsubs has to see a record before addtots does, or its values would count in the
// group that ends. The levels stand in `section.subtotals` from the outermost inwards, and a break
// at one ends all those inside it.
static field_set summed;

// A level and all inside it.
static auto levels_from(std::size_t first) {
    // This is a view of the deque and no copy, so changes made through it reach the section's own
    // nodes.
    return section.subtotals | std::views::drop(first);
}

// --- breaks ---

static std::ptrdiff_t limits_reached(const subtotal_node& node, const std::uint8_t* record) {
    // Counts the limits that the record's value has reached, a value equal to a limit included:
    // with limits 10, 20 and 30, the value 5 gives 0, 20 gives 2 and 25 gives 2. The first break
    // column is taken before the limits are looked at, so a node without limits needs one too.
    const list_column& column = *node.breaks[0];
    return std::ranges::count_if(node.limits, [&](const subtotal_node::limit& limit) {
        return column.numeric()
                   ? numbers_stand(column.number_in(record), cmp_greater | cmp_equal, limit.number)
                   : cmp(column.text_in(record), limit.text) >= 0;
    });
}

// With limits 10 and 20, going from 12 to 18 keeps the count at 1 and the group goes on, while 25
// makes it 2 and breaks. A fall in the count breaks as well.
static bool testbreak(const subtotal_node& node, const std::uint8_t* previous, const std::uint8_t* current) {
    return node.limits.empty() ? testset(node.breaks, previous, current)
                               : limits_reached(node, current) != node.limits_reached;
}

bool ends_shown_subtotal(const std::uint8_t* previous, const std::uint8_t* current) {
    bool breaks = false;
    return std::ranges::any_of(section.subtotals, [&](const subtotal_node& node) {
        // Once a level breaks, `breaks` stays true for the levels inside it, so a shown subtotal
        // ends with its outer group even if its own columns agree. A break further inside than the
        // shown level doesn't count.
        breaks = breaks || testbreak(node, previous, current);
        return breaks && node.column->shows_subtotal;
    });
}

// The inner levels begin with the range that the record lies in.
static void start_groups(std::size_t level, const std::uint8_t* record) {
    for (subtotal_node& node : levels_from(level)) node.sum = {};
    for (subtotal_node& node : levels_from(level + 1)) node.limits_reached = limits_reached(node, record);
}

// --- lines ---

static std::string dashes(const list_column& column) {
    return std::string(column.width, '-');
}

static void out_summary(const list_column& column, double value, const char* align = " RIGHT",
                        std::string text = {}) {
    // Title lines NET and PAY give the label "NET PAY =  ". The first empty line ends the label.
    for (const std::string& title : column.titles) {
        if (title.empty()) break;
        text += title + ' ';
    }
    out_summary_line(text + "=  ", column.shown.whole_text(value), align);
}

// Columns that aren't suppressed share a block of dashes and sums, except those whose group line
// has the subtotal already. Suppressed ones have no place in the block and get a summary line
// each. Calculated subtotals come last and are worked out from `shown_record`, which the caller
// must have set to a record of the ending group.
static void out_subtotals(std::size_t level) {
    field_set block;
    for (const subtotal_node& node : levels_from(level))
        if (!node.column->suppressed && !node.column->shows_subtotal) block.push_back(node.column);
    if (!block.empty()) {
        for (const list_column* column : block) put_sum(*column, dashes(*column));
        outline(line_place::on_this_page);
        for (const list_column* column : block)
            put_sum(*column, number_text(*column, column->subtotal->sum.value()));
        outline(line_place::on_this_page);
    }
    for (const subtotal_node& node : levels_from(level))
        if (node.column->suppressed && node.column->subtotalled) out_summary(*node.column, node.sum.value());
    for (subtotal_node& node : levels_from(level))
        if (calculate_subtotal(*node.column, shown_record)) out_summary(*node.column, node.sum.value());
}

static void out_totals_block() {
    if (std::ranges::none_of(section.order, &list_column::totalled)) return;
    // The first pass prints the dashes and the second the totals. A column without a total puts
    // blanks of its own width in both.
    for (const bool underline : {true, false}) {
        for (const list_column* column : section.order)
            put_sum(*column, !column->totalled ? std::string(column->width, ' ')
                             : underline       ? dashes(*column)
                                               : number_text(*column, column->total.value()));
        outline(line_place::on_this_page);
    }
}

// --- the run ---

void start_totals(const std::uint8_t* first_record) {
    for (list_column& column : list_columns)
        if (column.totalled || column.subtotalled) summed.push_back(&column);
    start_groups(0, first_record);
}

void addtots(const std::uint8_t* record) {
    for (list_column* column : summed) {
        // The value is read once and may go into both sums, which are restarted independently: a
        // break clears the subtotal and leaves the total.
        const double value = column->number_in(record);
        if (column->totalled) column->total.add(value);
        if (column->subtotalled) column->subtotal->sum.add(value);
    }
}

void procsubs(const std::uint8_t* previous, const std::uint8_t* current) {
    std::size_t level = 0;
    for (subtotal_node& node : section.subtotals) {
        if (testbreak(node, previous, current)) {
            // Labels may still wait in a row that isn't full, and they belong above the subtotals.
            if (section.has_labels) printlab();
            shown_record = previous;  // has the values of the groups that end
            out_subtotals(level);
            shown_record = current;
            // start_groups renews the counts of the levels inside this one, so this level's own
            // count is set here.
            node.limits_reached = limits_reached(node, current);
            start_groups(level, current);
            // The outermost break has dealt with all inner levels, so the loop must not go on to
            // them.
            return turn_full_page();
        }
        ++level;
    }
}

void finish_totals() {
    out_subtotals(0);
    out_totals_block();
    // Suppressed columns get their totals as summary lines below the block, with the word for a
    // total before the title.
    for (const list_column& column : list_columns)
        if (column.totalled && column.suppressed)
            out_summary(column, column.total.value(), "LEFT ", text_of(list_text::total));
    for (list_column& column : list_columns)
        if (calculate_total(column, shown_record)) out_summary(column, column.total.value());
}
