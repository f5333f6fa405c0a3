// SET and IF: reading them, and running them.
#include "reports/list/calculations.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "compiler/clauses.h"
#include "compiler/definitions/name_checks.h"
#include "compiler/expressions/expressions.h"
#include "enquiry/common/evaluator.h"
#include "enquiry/common/extract.h"
#include "enquiry/common/made_texts.h"
#include "enquiry/common/result_size.h"
#include "language/compile_messages.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "reports/list/list_section.h"
#include "reports/list/section_words.h"

namespace {

// Reads SET and IF statements into stored calculations and later runs them against records.
// Statements for every record go into one list in the order they were written, which calcfld
// walks; those for totals and subtotals are kept by target column and looked up when a sum is due.
// Reading relies on shared state: the current word, and the shape left by the expression read
// last, which gives a new column its form. Running passes values over the shared value stack, from
// push_result to the code that stores them.
struct assignment {
    list_column* target = nullptr;
    void (*combine)() = nullptr;  // of += and its kind, on the value stack
    list_expression value{};
};

struct calculation;
using calculations = std::vector<calculation>;

struct if_branch {
    std::optional<list_expression> condition;  // ELSE has none
    calculations body;
};

// A SET, or with branches an IF.
struct calculation {
    // One of the two is in use: an IF leaves the target null, and a SET leaves the branches empty.
    // run relies on this to tell them apart.
    assignment set{};
    std::vector<if_branch> branches{};
};

}  // namespace

static calculations for_each_record;
// Keyed by the column's address, which works because list_columns never moves its elements. A
// second SET TOTAL for the same column replaces the first.
static std::map<const list_column*, assignment> total_calculations, subtotal_calculations;

// --- SET ---

namespace {

enum class set_kind { record, total, subtotal };

}  // namespace

// Until its first expression is read, it is a number without digits.
static list_column* new_column() {
    std::string name = word;
    // COUNT is accepted as a column name although it is a keyword; other names have to pass the
    // check.
    if (wordid != kw_count && checkname(name) != name_good) outerr(ce_name_invalid);
    name = name.substr(0, xtr_descriptor::name_size);
    list_column& column = list_columns.emplace_back();
    column.name = name;
    // Stays so if only SET TOTAL or SET SUBTOTAL names the column; read_assignment changes it for
    // a SET that runs for each record.
    column.origin = column_origin::summary;
    column.desc = column.shown.desc = fd_binary;
    column.titles = {name};
    column.title_width = static_cast<int>(name.size());
    return &column;
}

// A number keeps more decimals than it shows: a picture and the sums go by its true value.
static void newfield(list_column& column) {
    column.shown = form_of_value(fd_float);
    const int places = decimals(column.shown.desc);
    column.desc = result_desc(fd_float | fd_rounded, most_result_digits, places);
    if (shape.alpha()) column.desc = column.shown.desc = 1;  // until make_room
}

static std::multimap<const list_column*, list_column*> text_copies;  // by the column that is copied

// A later text may be longer than the first: cut, it would join groups that differ behind the cut.
static void lengthen(list_column& column, field_desc made, field_desc shown) {
    const auto before = std::pair(column.desc, column.shown.desc);
    const bool has_picture = column.shown.mask_width > 0;
    column.desc = std::max(column.desc, made);
    if (!has_picture) column.shown.desc = std::max(column.shown.desc, shown);
    // Stopping when nothing has grown also ends the recursion for columns copied from each other.
    // If A and B both hold 10 characters and A grows to 25, B follows; the call back to A changes
    // nothing and returns.
    if (before == std::pair(column.desc, column.shown.desc)) return;
    const auto [first, last] = text_copies.equal_range(&column);
    for (const auto& [copied, copy] : std::ranges::subrange(first, last)) lengthen(*copy, made, shown);
}

static void make_room(list_column& column, code_link text) {
    const field_desc made = form_of_value(fd_float).desc;
    // A plain copy of a column without a picture is shown as wide as that column. The copy is also
    // recorded below, so that a later, longer text in the source widens this column too.
    const list_column* const copied = only_column_of(text);
    const bool is_shown_alike = copied && copied->shown.mask_width == 0;
    lengthen(column, made,
             is_shown_alike     ? copied->shown.desc
             : makes_text(text) ? shown_length(made)
                                : made);
    if (copied) text_copies.emplace(copied, &column);
}

static bool read_operator(assignment& set) {
    const std::optional<stack_operation> operation = assignment_operation(getword());
    if (!operation) return reject(ce_syntax);
    set.combine = *operation;
    // A null operation is plain assignment, which suits any target; the combining ones work on
    // numbers only.
    return !set.combine || set.target->numeric() || reject(ce_operator_invalid);
}

static bool read_assignment(assignment& set, set_kind kind) {
    if (getword() & endstat) return reject(ce_field_name_expected);
    // Has to be asked before new_column adds the name to the list, since afterwards the column
    // would be found.
    const bool is_new = !find_column(word);
    set.target = is_new ? new_column() : getfield();
    if (!set.target) return false;
    list_column& target = *set.target;
    if (kind == set_kind::record) {
        // Columns of the extract keep the values they were read with; a SET for each record may
        // change only columns that SET itself has added.
        if (target.origin == column_origin::extract) return reject(list_text::extracted_field);
        target.origin = column_origin::calculated;
    } else {
        target.suppressed = true;
    }
    if (!read_operator(set) || !read_value(set.value, is_new ? column_type::none : target.shown.type))
        return false;
    // A new column that combines with a text is left as a number, so the next test refuses it as
    // mixed operands.
    if (is_new && !(set.combine && shape.alpha())) newfield(target);
    // Equal answers mean a mismatch: a number column given a text, or a text column given a
    // number.
    if (target.numeric() == shape.alpha()) return reject(ce_mixed_operands);
    if (shape.alpha()) make_room(target, set.value.chain);
    const reports_behind place;
    if (!is_new && !set.combine) check_taken(target.shown.type, target.name);
    // The result of a total or subtotal is put back into a running sum, which holds only numbers.
    return kind == set_kind::record || target.numeric() || reject(ce_field_must_be_numeric);
}

static void read_set(calculations& into, bool in_if) {
    const set_kind kind = skip_word(kw_total)       ? set_kind::total
                          : skip_word(kw_sub_total) ? set_kind::subtotal
                                                    : set_kind::record;
    // Totals and subtotals are worked out once per sum, outside the statements for each record, so
    // a condition on a record has no place for them.
    if (in_if && kind != set_kind::record) return void(reject(ce_statement_not_conditional));
    assignment set;
    if (!read_assignment(set, kind)) return;
    if (kind == set_kind::subtotal && is_share_of_total(set.value.chain))
        return void(reject(list_text::not_whole_yet));
    if (kind == set_kind::record) into.push_back({.set = set});
    if (kind == set_kind::total) total_calculations[set.target] = set;
    // Only SET SUBTOTAL goes on to read breaks, and it is kept only if that succeeds.
    if (kind == set_kind::subtotal && read_breaks(*set.target)) subtotal_calculations[set.target] = set;
}

// --- IF ---

static void read_if(calculations& into, int depth);

// Gives the word that ends the branch.
static word_id read_body(calculations& body, int depth) {
    for (;;) {
        if (getword() == w_end) return w_end;
        gwflag = 0;
        switch (wordid) {
            case kw_set: read_set(body, true); break;
            case kw_if: read_if(body, depth + 1); break;
            case kw_else_if:
            case kw_else:
            case kw_end:
            case kw_end_if: return wordid;
            // Reading goes on after a wrong word, so that later mistakes in the same IF are
            // reported too.
            default: reject(list_text::invalid_in_if);
        }
    }
}

static void read_if(calculations& into, int depth) {
    constexpr int deepest = 199;
    // The outermost IF has depth 1, so 199 levels are accepted and the 200th ends the reading.
    // This bounds the recursion here and in run.
    if (depth > deepest) aborterr(ce_too_many_nested_procedures);
    calculation choice;
    word_id next = kw_else_if;
    while (next == kw_else_if) {
        // The reference holds only until the next branch is added, which may move the vector's
        // elements. Nested statements go into this branch's own body and leave the vector alone.
        if_branch& conditional = choice.branches.emplace_back();
        read_condition(conditional.condition.emplace());
        next = read_body(conditional.body, depth);
    }
    // ELSE can come only once and last: another ELSE or ELSE IF after it ends this body and is
    // then reported as a missing end.
    if (next == kw_else) next = read_body(choice.branches.emplace_back().body, depth);
    if (next != kw_end && next != kw_end_if) outerr(ce_end_missing);
    into.push_back(std::move(choice));
}

// --- running ---

// Leaves the target's new value on the stack.
static void push_result(const assignment& set, double old_value, const std::uint8_t* record) {
    push_value(set.value, record);
    if (!set.combine) return;
    // Puts the old value beneath the new one, as left and right operand. With an old value of 10
    // and an expression of 3, the top becomes 10 and 3 is pushed above it, before the operation
    // combines them.
    push_number(std::exchange(stack[sp].number, old_value));
    set.combine();
}

static void run(const calculations& statements, std::uint8_t* record) {
    for (const auto& [set, branches] : statements) {
        if (const list_column* const target = set.target) {
            // The result is stored before the next statement runs, so later statements and
            // conditions see the changed column.
            push_result(set, set.combine ? target->number_in(record) : 0, record);
            if (target->numeric()) stack[sp].number = calculated_amount(stack[sp].number, target->desc);
            store(record + target->offset, target->desc, target->shown.type);
        }
        // Conditions are tried in order and the first that holds wins; ELSE has none and so is
        // always taken when reached. If no branch fits, the record stays as it is.
        const auto taken = std::ranges::find_if(branches, [record](const if_branch& one) {
            return !one.condition || holds(*one.condition, record);
        });
        if (taken != branches.end()) run(taken->body, record);
    }
}

static void calculate_sum(const assignment& set, running_sum& sum, const std::uint8_t* record) {
    // The old sum has to be read before it is cleared. Since the result replaces it, a second call
    // would combine again: 100 with += 5 gives 105, then 110. Call it once for each finished sum.
    push_result(set, sum.value(), record);
    sum = {};
    sum.add(stack[sp--].number);
}

void set_statement() {
    read_set(for_each_record, false);
}

void if_statement() {
    read_if(for_each_record, 1);
}

void calcfld(std::uint8_t* record) {
    run(for_each_record, record);
}

bool calculate_total(list_column& column, const std::uint8_t* record) {
    const auto set = total_calculations.find(&column);
    if (set != total_calculations.end()) calculate_sum(set->second, column.total, record);
    return set != total_calculations.end();
}

bool calculate_subtotal(list_column& column, const std::uint8_t* record) {
    const auto set = subtotal_calculations.find(&column);
    // A column with a calculated subtotal must have its subtotal node set before this is called.
    if (set != subtotal_calculations.end()) calculate_sum(set->second, column.subtotal->sum, record);
    return set != subtotal_calculations.end();
}
