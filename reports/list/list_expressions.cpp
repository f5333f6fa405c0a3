// The list's columns and sums as the expression compiler and the evaluator see them.
#include "reports/list/list_expressions.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "compiler/expressions/expressions.h"
#include "enquiry/common/evaluator.h"
#include "enquiry/common/made_texts.h"
#include "enquiry/common/result_size.h"
#include "language/compile_messages.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "reports/list/list_section.h"
#include "reports/list/section_words.h"

namespace {

// Ties the expression compiler and the evaluator to the list's columns. While an expression is
// compiled, each column, total or subtotal that it mentions becomes an entry of `operands`, and
// the chain carries just the entry's number. When the chain runs, `push_operand` turns that number
// back into a value, from the current record or from the running sums. `start_expressions` hands
// both halves to the evaluator, so it comes before any compiling, and `push_value` and `holds` set
// the record before a chain runs.
struct operand {
    enum kind_type { value, total, subtotal };
    const list_column* column;
    kind_type kind;
};

}  // namespace

// Entries are added and not removed, so a number inside a chain keeps its meaning; a column named
// twice gets two entries. They hold addresses, so the columns must stay where they are in memory
// while chains refer to them.
static std::vector<operand> operands;  // chains number them from 1
static const std::uint8_t* current_record;

// --- compiling ---

static std::uint32_t add_operand(const list_column& column, operand::kind_type kind) {
    operands.push_back({&column, kind});
    // The shape is told what will be pushed: a sum is a plain number, whatever type its column
    // shows.
    shape.add_field(column.name, column.desc,
                    kind == operand::value ? column.shown.type : column_type::numeric);
    // The size after the push is the new entry's number. The first operand is 1, which leaves 0
    // for `column_reference` to say that the name is unknown.
    return static_cast<std::uint32_t>(operands.size());
}

static int put_push(const list_column& column, operand::kind_type kind) {
    put_code(genop(op_push_field), op_push_field_operands::field, add_operand(column, kind));
    return 0;
}

static int put_column() {
    const list_column* const column = getfield();
    return column ? put_push(*column, operand::value) : 1;
}

// TOTAL or SUBTOTAL is the current word.
static int totsub() {
    // Taken before `read_column`, which moves on to other words.
    const bool is_total = wordid == kw_total;
    gwflag = 0;
    const list_column* const column = read_column();
    if (!column) return 1;
    // A sum can be named only where the list keeps one. `push_operand` relies on this, since it
    // follows `subtotal` for a subtotal without a test.
    if (is_total ? !column->totalled : !column->subtotal) {
        reject(is_total ? list_text::not_totalled : list_text::not_subtotalled);
        return 1;
    }
    return put_push(*column, is_total ? operand::total : operand::subtotal);
}

static int refuse_sub_select() {
    err_msg(wordid == kw_select ? "Illegal use of SELECT statement" : "SELECT statement expected", word);
    return nextstat();
}

// An empty result says that the word is no operand of the list, which differs from 1, an operand
// that failed.
static std::optional<int> put_operand(std::uint32_t) {
    switch (wordid) {
        case kw_total:
        case kw_sub_total: return totsub();
        case kw_select:
        case kw_exists:
        case kw_any:
        case kw_all: return refuse_sub_select();
        default: return is_column_name() ? std::optional(put_column()) : std::nullopt;
    }
}

static std::uint32_t column_reference(std::string_view name) {
    const list_column* const column = known_column(name);
    return column ? add_operand(*column, operand::value) : 0;
}

// Collects what occurs anywhere in the chain, without regard to order. With a subtotalled AMOUNT,
// AMOUNT / TOTAL AMOUNT sets all three flags; with * in place of / `divides` stays false, and
// without the subtotal `has_part` does.
bool is_share_of_total(code_link chain) {
    bool divides = false, has_part = false, has_total = false;
    for (const code_link op : code_list(chain, op_record::next)) {
        divides |= get_code(op, op_record::code) == op_divide;
        if (get_code(op, op_record::code) != op_push_field) continue;
        const auto& [column, kind] = operands[get_code(op, op_push_field_operands::field) - 1];
        has_total |= kind == operand::total;
        has_part |= kind == operand::subtotal || (kind == operand::value && column->subtotal);
    }
    return divides && has_part && has_total;
}

const list_column* only_column_of(code_link chain) {
    if (!is_only(chain, op_push_field)) return nullptr;
    const operand& only = operands[get_code(chain, op_push_field_operands::field) - 1];
    // A lone TOTAL or SUBTOTAL is a single push too, but not of the column's value.
    return only.kind == operand::value ? only.column : nullptr;
}

// --- running ---

// The name of a calculated total or subtotal stands for its latest result.
static void push_operand(std::uint32_t number, code_link) {
    const auto& [column, kind] = operands[number - 1];
    const bool is_summary = kind == operand::value && column->origin == column_origin::summary;
    // Both tests of `is_summary` need the kind `value`, so an explicit TOTAL gets the total even
    // where the column has a subtotal as well. The bare name prefers the subtotal.
    if (kind == operand::subtotal || (is_summary && column->subtotal))
        push_number(column->subtotal->sum.value());
    else if (kind == operand::total || is_summary)
        push_number(column->total.value());
    else
        push_column(current_record + column->offset, column->desc, column->shown.type);
}

static field_argument load_top_field(std::uint32_t number, bool) {
    const list_column& column = *operands[number - 1].column;
    return argument_for(current_record + column.offset, column.occurs, column.desc, column.shown.type);
}

void start_expressions() {
    static constexpr operand_supplier supplier{put_operand, column_reference};
    start_evaluator(supplier, {.push_field = push_operand, .field = load_top_field});
}

bool read_value(list_expression& value, column_type target) {
    // `skip_statement` and `reject` stand in the results because they give false once the error is
    // dealt with. Whether the operands are mixed can be judged only when the whole expression has
    // been read.
    if (value_chain(value.chain, target) != 0) return skip_statement();
    return !shape.mixed() || reject(ce_mixed_operands);
}

bool read_condition(list_expression& condition) {
    return condition_chain(condition.chain) == 0 || skip_statement();
}

shown_form form_of_value(field_desc storage_kind) {
    constexpr int longest_text = fd_packed - 1;  // that a descriptor can tell
    shown_form form;
    if (shape.alpha()) {
        // A text's descriptor is its length, and from `fd_packed` on descriptors mean something
        // else, so a longer text is cut to the last length below that.
        form.desc = static_cast<field_desc>(std::min(shape.size, longest_text));
        form.type = column_type::alpha;
    } else {
        // With 5 digits before the point and 2 behind it, the descriptor is asked for 6 and 2.
        form.desc = result_desc(storage_kind, shape.ints + 1, shape.decs);
        form.type = shape.type;
    }
    return form;
}

bool read_shown_expression(list_expression& value, shown_form& shown) {
    if (!read_value(value)) return false;
    const list_column* const column = only_column_of(value.chain);
    // A lone column keeps its own form. Otherwise the form comes from `shape`, so this must happen
    // before another expression is compiled.
    shown = column ? column->shown : form_of_value(fd_float);
    if (!column && makes_text(value.chain)) shown.desc = shown_length(shown.desc);
    return true;
}

void push_value(const list_expression& value, const std::uint8_t* record) {
    current_record = record;
    evaluate(value.chain);
}

bool holds(const list_expression& condition, const std::uint8_t* record) {
    current_record = record;
    return chain_holds(condition.chain);
}

std::string shown_text(const list_expression& value, const shown_form& shown, const std::uint8_t* record) {
    push_value(value, record);
    // Empties the stack by its index alone; entry 0 still holds the result and is read before
    // anything else is evaluated.
    sp = -1;
    return is_numeric(st_desc[0]) ? shown.text(stack[0].number) : shown.text(stack_text(0));
}
