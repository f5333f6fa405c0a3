// What the WHERE condition tells the planner: which columns are equal in every row, and within which ranges a
// column lies. The condition is still tested on each row, so whatever isn't understood here is passed over.
#include <algorithm>
#include <utility>

#include "compiler/expressions/operand_counts.h"
#include "compiler/select/key_ranges.h"
#include "compiler/select/select_parts.h"
#include "lib/text.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"

namespace {

// Counts the partners gathered for one item, repeats included: 40 still pass and the 41st goes to
// abort_msg.
constexpr std::size_t most_joins = 40;

// A comparison, AND or OR, in postfix order.
struct condition_step {
    // Is op_compare, op_and or op_or, since read_condition stores no other code; flags has a
    // meaning just for op_compare.
    int code;
    int flags = 0;
    code_link left = 0, right = 0;  // the operation that is the whole operand; 0 for anything computed
};
using condition = std::vector<condition_step>;

}  // namespace

// Maps 0 to op_none, so that a computed operand can be asked for its code without reading a record
// that doesn't exist.
static int code_of(code_link operation) {
    return operation == 0 ? int{op_none} : get_code(operation, op_record::code);
}

// Follows the chain as the value stack will. The result is empty unless the chain is exactly one condition.
static condition read_condition(code_link chain) {
    condition steps;
    std::vector<code_link> values;
    // Truth values are counted apart from the operands in values. For a = 1 AND b = 2 each
    // comparison empties values and raises the count, to 1 and then 2; AND brings it back to 1,
    // and the chain is accepted.
    int truths = 0;
    for (code_link operation : code_list(chain, op_record::next)) {
        const int code = code_of(operation);
        if (code == op_and || code == op_or) {
            // AND and OR take two truths and leave one, hence a single decrement. With just one
            // truth pending the count falls to 0 and the chain is refused.
            if (--truths < 1) return {};
            steps.push_back({code});
        } else if (code == op_compare) {
            if (values.size() < 2) return {};
            const int flags = get_code(operation, op_condition::flags);
            steps.push_back({code, flags, values[values.size() - 2], values.back()});
            // With keep_left the left operand stays for a later comparison to use. If nothing
            // takes it, values isn't empty at the end and the whole chain is refused.
            values.resize(values.size() - (flags & op_condition::keep_left ? 1 : 2));
            truths++;
        } else {
            // An operation that takes operands leaves 0 in their place, so in a + 1 = b the left
            // side is 0 and gives neither a join nor a range. One that takes none stands for
            // itself.
            const std::size_t taken = operands_taken(operation);
            if (values.size() < taken) return {};
            values.resize(values.size() - taken);
            values.push_back(taken == 0 ? operation : 0);
        }
    }
    return truths == 1 && values.empty() ? steps : condition{};
}

// Works a condition out in another algebra than that of truth values.
template <class Value, class Test, class Combine>
static Value evaluate(const condition& steps, Test test, Combine combine) {
    // Needs steps that read_condition accepted and that aren't empty: its counting guarantees two
    // values under each AND or OR and one at the end, and nothing is checked again here.
    std::vector<Value> values;
    for (const condition_step& step : steps) {
        if (step.code == op_compare) {
            values.push_back(test(step));
            continue;
        }
        // The later operand lies on top, so it must be popped first for combine to get the two in
        // the order of the source.
        const Value second = std::move(values.back());
        values.pop_back();
        values.back() = combine(step.code == op_and, std::move(values.back()), second);
    }
    return std::move(values.back());
}

static code_link pushed_item(code_link operation) {
    return code_of(operation) == op_push_column ? get_code(operation, op_column_operands::item) : 0;
}

// Join partners, range columns and the items that analyse_where passes on must all meet this, so
// the checks below needn't ask it of their own item.
static bool can_be_key(code_link item) {
    return item != 0 && is_stored(item) && !is_array(field_of(item));
}

// --- joins ---

static void check_join(code_link item, const condition& where) {
    using partners = std::vector<code_link>;
    const auto test = [item](const condition_step& step) {
        const code_link left = pushed_item(step.left), right = pushed_item(step.right);
        const code_link other = left == item ? right : right == item ? left : 0;
        // The masked flags must be exactly equal: a comparison that accepts another outcome as
        // well, or that is a LIKE, doesn't make the two columns the same.
        const bool equality =
            (step.flags & (op_condition::outcomes | op_condition::like)) == op_condition::equal;
        return equality && can_be_key(other) ? partners{other} : partners{};
    };
    // Under AND the equalities of both sides hold in each accepted row, under OR neither side's is
    // certain. So a = b AND (a = c OR a = d) gives {b}: the OR turns {c} and {d} into nothing, and
    // the AND adds that to {b}.
    const auto combine = [](bool both_hold, partners first, const partners& second) {
        if (!both_hold) return partners{};
        first.insert(first.end(), second.begin(), second.end());
        if (first.size() > most_joins) abort_msg("Too many field joins in condition");
        return first;
    };
    for (code_link other : evaluate<partners>(where, test, combine))
        if (join_rings(item, other)) trace_select(column_name(item) + " JOINED TO " + column_name(other));
}

// --- ranges ---

// Whether an operation pushes the same whatever the row.
static bool is_fixed(code_link operation) {
    // A column counts only if it is a host item whose subscripts are fixed too, which is asked
    // recursively; without subscripts the host item alone decides. A computed operand, 0, has the
    // code op_none and is refused.
    const int code = code_of(operation);
    if (code != op_push_column)
        return code == op_push_literal || code == op_push_typed || code == op_push_text;
    return is_host(pushed_item(operation)) &&
           std::ranges::all_of(code_list(get_code(operation, op_column_operands::subscript), op_record::next),
                               is_fixed);
}

// A translatable text counts as unknown: the run may use another language.
static bound_value value_of(code_link operation) {
    // Column and text operations carry just their identity; literals also carry a string or a
    // number, which is known while compiling.
    if (code_of(operation) != op_push_literal && code_of(operation) != op_push_typed) return {operation};
    const std::uint8_t* const literal = code_at(get_code(operation, op_literal_operands::literal));
    const field_desc desc = get_code(operation, op_literal_operands::desc);
    if (!is_numeric(desc)) return {operation, std::string(text_view(literal, desc))};
    double number = 0;
    get_val(literal, desc, number);
    return {operation, number};
}

// Tries the column on the left, then on the right. For 5 < a the second turn finds column a and
// value 5, and reversed tells range_from_test that the unchanged flags are to be read from the
// other side. Through is_join a test on a joined column counts for this item as well.
static range_list ranges_of_test(code_link item, const condition_step& step) {
    for (const bool reversed : {false, true}) {
        const code_link column = pushed_item(reversed ? step.right : step.left);
        const code_link value = reversed ? step.left : step.right;
        if (can_be_key(column) && is_join(item, column) && is_fixed(value))
            return range_from_test(value_of(value), step.flags, reversed);
    }
    return {};
}

static std::string bound_text(const range_bound& bound) {
    std::string relation;
    if (bound.flags & key_bound_rec::upper) relation += '<';
    if (bound.flags & key_bound_rec::lower) relation += '>';
    if (bound.flags & key_bound_rec::inclusive) relation += '=';
    // Replaces whatever relation the other bits have built up.
    if (bound.flags & key_bound_rec::like) relation = "LIKE";
    const code_link operation = bound.value.id;
    // Must come before the literal's operands are read, as a column operation has an item in their
    // stead.
    if (const code_link host = pushed_item(operation)) return relation + ' ' + column_name(host);
    const field_desc desc = get_code(operation, op_literal_operands::desc);
    const code_link literal = code_of(operation) == op_push_text
                                  ? ti_str_offs(get_code(operation, op_text_operands::number))
                                  : get_code(operation, op_literal_operands::literal);
    return relation + ' ' +
           fmt_fld(code_at(literal), desc, is_numeric(desc) ? column_type::numeric : column_type::alpha);
}

static void trace_ranges(code_link item, const range_list& ranges) {
    trace_select("Range list : " + column_name(item));
    for (std::size_t i = 0; i < ranges.size(); i++) {
        trace_select(text_format(" RANGE %zu", i + 1));
        for (const range_bound& bound : ranges[i]) trace_select("  " + bound_text(bound));
    }
}

// Writes the ranges, and gives them to all of the item's ring.
static void keep_ranges(code_link item, const range_list& ranges) {
    int flags = is_one_equality(ranges) ? sel_item_rec::one_equality : 0;
    for (const range_entry& range : ranges) {
        const code_link record = getbss(key_range_rec::size);
        append_record(code_at(item, sel_item_rec::ranges), key_range_rec::next, record);
        for (const range_bound& bound : range) {
            const code_link kept = getbss(key_bound_rec::size);
            put_code(kept, key_bound_rec::value, bound.value.id);
            put_code(kept, key_bound_rec::flags, bound.flags);
            append_record(code_at(record, key_range_rec::bounds), key_bound_rec::next, kept);
            // Bounds come from operations that passed is_fixed, so a column here is a host item,
            // whose value isn't known while compiling.
            if (pushed_item(bound.value.id) != 0) flags |= sel_item_rec::run_time_range;
        }
    }
    // The members share one list of records, not copies, so a change to it shows in each of them.
    // The loop ends on coming back to item, so the ring must be closed, even for an item that is
    // alone in it.
    code_link member = item;
    do {
        put_code(member, sel_item_rec::ranges, get_code(item, sel_item_rec::ranges));
        add_bits(member, sel_item_rec::flags, flags);
        member = get_code(member, sel_item_rec::ring);
    } while (member != item);
}

static void check_range(code_link item, const condition& where) {
    // An earlier member of the same ring has already stored the ranges here through keep_ranges;
    // going on would append them a second time.
    if (get_code(item, sel_item_rec::ranges) != 0) return;
    bool overflow = false;
    const auto test = [item](const condition_step& step) { return ranges_of_test(item, step); };
    const auto combine = [&overflow](bool both_hold, const range_list& first, const range_list& second) {
        // Once a list has grown too complicated the result is no longer used, so the remaining
        // steps just pass empty lists along to keep evaluate's stack in order.
        if (overflow) return range_list{};
        range_list ranges = both_hold ? range_and(first, second) : range_or(first, second);
        overflow = is_too_complicated(ranges);
        return ranges;
    };
    const range_list ranges = evaluate<range_list>(where, test, combine);
    if (overflow) {
        warn_msg("Range expressions too complicated to optimise", column_name(item));
    } else if (!ranges.empty()) {
        trace_ranges(item, ranges);
        keep_ranges(item, ranges);
    }
}

// After an error the chain may be anything, and no table will be written.
void analyse_where() {
    if (errflg != 0) return;
    // Empty both when there is no condition and when the chain wasn't understood; evaluate can't
    // take either.
    const condition where = read_condition(get_code(current_select, select_rec::where));
    if (where.empty()) return;
    std::vector<code_link> items = items_of(current_select);
    std::erase_if(items, [](code_link item) { return !can_be_key(item); });
    // All joins have to be made before the first range is sought. In a = b AND b = c AND c = 5,
    // column a gets the range of c only because the calls for a and b have already put the three
    // in one ring.
    for (code_link item : items) check_join(item, where);
    for (code_link item : items) check_range(item, where);
}
