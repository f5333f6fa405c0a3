// TOTAL ON and SUBTOTAL ON, and the breaks of a subtotal.
#include <utility>

#include "language/compile_messages.h"
#include "lib/values/dates.h"
#include "lib/values/value_stack.h"
#include "reports/list/list_section.h"
#include "reports/list/section_words.h"

// Reads TOTAL and SUBTOTAL statements. A total is just a flag on its column, while a subtotal adds
// a node to `section.subtotals` and links node and column to each other. Nodes are appended as the
// statements come, so the first SUBTOTAL is the outermost level. Errors go through reject, whose
// false turns into a null column or a failed read.
static list_column* read_numeric_column() {
    skip_word(kw_on);
    list_column* const column = read_column();
    return column && (column->numeric() || reject(ce_field_must_be_numeric)) ? column : nullptr;
}

void total_statement() {
    list_column* const column = read_numeric_column();
    if (column && std::exchange(column->totalled, true)) reject(ce_clause_duplicate);
}

// A day begins at midnight for a column of moments, too.
static double limit_for(const list_column& column) {
    const column_type type = column.shown.type;
    // A plain date column compares day numbers, so the date stays as it was read.
    if (wordid != w_date || !has_date_and_time(type)) return word_num;
    return to_moment({.day = static_cast<std::int32_t>(word_num)}, type);
}

static bool read_limit(subtotal_node& node) {
    const list_column& column = *node.breaks[0];
    getword();
    if (column.numeric()) {
        if (wordid != w_number && wordid != w_date && wordid != w_time)
            return reject(ce_numeric_literal_expected);
        const double limit = limit_for(column);
        // Limits must rise strictly, so 10, 20, 20 is refused. 10, 20 and 30 make four ranges:
        // below 10, from 10, from 20, and from 30 on.
        if (!node.limits.empty() && limit <= node.limits.back().number) return reject(ce_break_list_order);
        node.limits.push_back({limit, {}});
    } else {
        if (wordid != w_string) return reject(ce_alpha_literal_expected);
        if (word.size() > column.desc) return reject(ce_literal_not_compatible);
        if (!node.limits.empty() && cmp(word, node.limits.back().text) <= 0)
            return reject(ce_break_list_order);
        node.limits.push_back({0, word});
    }
    return true;
}

bool read_breaks(list_column& column) {
    if (column.subtotal) return reject(ce_clause_duplicate);
    // The second getword runs only if the first gave WITH.
    if (getword() != kw_with || getword() != kw_breaks) return reject(ce_with_breaks_needed);
    skip_word(kw_on);
    // The column keeps a pointer to the node. That holds because adding at the end of a deque
    // doesn't move its elements; a vector's could move.
    subtotal_node& node = section.subtotals.emplace_back(subtotal_node{.column = &column, .breaks = {}});
    column.subtotal = &node;
    if (!getset(node.breaks)) return false;
    if (!skip_word(kw_within)) return true;
    // A limit is compared with the value of one column, the first of the set, so a set of several
    // can't have limits.
    if (node.breaks.size() != 1) return reject(list_text::within_one_field);
    do {
        if (!read_limit(node)) return false;
    } while (!at_statement_end());
    return true;
}

void subtotal_statement() {
    list_column* const column = read_numeric_column();
    if (!column) return;
    read_breaks(*column);
    column->subtotalled = true;
}
