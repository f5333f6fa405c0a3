// The operands that an enquiry supplies to the expression compiler: fields, aggregates and sub-selects.
#include <algorithm>
#include <optional>

#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "compiler/expressions/operand_counts.h"
#include "enquiry/common/evaluator.h"
#include "enquiry/runner/selection/values.h"
#include "enquiry/runner/statement/statement_parts.h"
#include "lib/scoped_value.h"

// --- fields ---

static void widen_shape(const query_field& field) {
    // The global shape gathers what the expression read so far needs. A sub-select counts as an
    // operand too, so put_select passes its selected field through here as well.
    shape.add_field(field.name, field.desc, field.type);
    shape.about = std::max(shape.about, field.about);
}

// Returns 0 when the field may stand here. The order of the tests matters: inside an aggregate's
// argument the rules of the clause no longer count, so HAVING SUM(A) takes the plain field A that
// HAVING A alone would refuse. An undefined field passes every test, since nothing is known about
// it.
static int check_place_of(const query_field& field) {
    if (field.is_undefined) return 0;
    if (in_aggregate) return field.has_aggregate ? outerr(ce_aggregates_nested) : 0;
    if (scope->clause == select_scope::having && !field.has_aggregate)
        return outerr(ce_having_only_aggregates);
    return field.has_aggregate && !aggregate_ok ? outerr(ce_aggregates_invalid) : 0;
}

// Both put_field and field_reference bring their names through here, so the rules on aggregates
// and the notes for the column in progress hold for either. Null means that the name can't be used
// and the caller must give up.
static query_field* use_field(std::string_view name) {
    query_field* const field = add_field(split_name(name));
    if (!field || check_place_of(*field)) return nullptr;
    if (scope->clause != select_scope::where) field->serves_groups = true;
    if (scope->clause == select_scope::where && field->is_calculated) scope->head->where_uses_columns = true;
    // While sel_expr compiles a column, that column takes over what its operands depend on. A
    // column built on another one thus has the other's inputs, and counts as an aggregate if the
    // other does.
    if (query_field* const column = scope->column) {
        column->has_aggregate |= field->has_aggregate;
        column->inputs.insert(column->inputs.end(), field->inputs.begin(), field->inputs.end());
    }
    widen_shape(*field);
    return field;
}

int field_subscript(const query_field& field, code_link& chain) {
    // Success is judged by the count of errors, because both subscript readers return a chain and
    // not an outcome. An undefined field has no known number of elements, so its subscript is read
    // without that limit.
    const int errors = error_cnt;
    chain = field.is_undefined ? getsub() : subscript(field.occurs);
    return error_cnt != errors;
}

static int put_field(std::string_view name) {
    const query_field* const field = use_field(name);
    if (!field) return 1;
    const code_link operation = genop(op_push_field);
    put_code(operation, op_push_field_operands::field, field->number);
    if (!field->is_calculated) put_code(operation, op_push_field_operands::desc, field->desc);
    // A field that occurs once goes this way even without a bracket. One that occurs 12 times
    // needs the bracket here; without it the whole array is meant, which only a column of the
    // select list may name.
    if (field->occurs == 1 || next_is(kw_left_bracket)) {
        code_link chain;
        const int failed = field_subscript(*field, chain);
        put_code(operation, op_push_field_operands::subscript, chain);
        return failed;
    }
    if (!scope->column) return err_msg("Can't reference entire array here", field->name);
    // Whether the array stands alone is not known until the expression ends, so sel_expr decides
    // with this flag.
    scope->names_whole_array = true;
    return 0;
}

static std::uint32_t field_reference(std::string_view name) {
    const query_field* const field = use_field(name);
    return field ? field->number : 0;
}

// The number returned counts from 1: the first aggregate gets 1, and whoever looks it up in
// enquiry.aggregates subtracts 1. The head keeps the element's address, so elements must not move
// when the list grows.
static std::uint32_t add_aggregate(word_id function, bool distinct, code_link argument) {
    query_aggr& aggregate = enquiry.aggregates.emplace_back();
    aggregate.total.function = aggregate_of_word(function);
    // The field number is read from the first operation of the argument, which therefore has to be
    // a field push when DISTINCT is given.
    if (distinct)
        aggregate.distinct_field = &field_numbered(get_code(argument, op_push_field_operands::field));
    aggregate.argument = argument;
    scope->head->aggregates.push_back(&aggregate);
    if (scope->column) scope->column->has_aggregate = true;
    return static_cast<std::uint32_t>(enquiry.aggregates.size());
}

// --- sub-selects ---

// Under NOT the relation is inverted, so what had to hold for one row must fail for all.
static select_mode as_emitted(select_mode mode) {
    // With this, NOT (A = ANY (...)) becomes a test for unequal that ALL rows must pass. EXISTS
    // and a plain value keep their mode.
    if (!(level().expr_flags & ex_not)) return mode;
    return mode == select_mode::all ? select_mode::any : mode == select_mode::any ? select_mode::all : mode;
}

// SELECT is the current word; the closing bracket stays to be read.
static int put_select(select_mode mode) {
    consume();
    const int errors = error_cnt;
    query_head& head = enquiry.heads.emplace_back();
    head.parent = scope->head;
    head.mode = as_emitted(mode);
    put_code(genop(op_select), op_select_operands::select, static_cast<std::uint32_t>(enquiry.heads.size()));
    {
        // All scoped values end with this block. The steps behind it therefore work on the shape
        // of the enclosing expression again, not on that of the sub-select.
        select_scope inner{.head = &head, .outer = scope};
        const scoped_value current(scope, &inner);
        const scoped_value own_shape(shape, value_shape{});
        const scoped_value no_aggregates(aggregate_ok, false), outside_aggregate(in_aggregate, false);
        if (do_select()) {
            // Tells the enclosing select that the text stopped somewhere inside, so that
            // skip_clause doesn't take the rest of the inner clauses for its own. Each level that
            // fails marks the one around it in turn.
            inner.outer->has_broken_sub_select = true;
            return 1;
        }
        // Has to run while scope still points to the inner select.
        end_query();
    }
    if (mode == select_mode::exists) {
        // EXISTS yields a truth value, so one digit is enough whatever the inner list selects.
        shape = {.ints = 1};
        return 0;
    }
    if (error_cnt != errors) return 0;  // its column is not known
    // Of a whole array only the first element would be compared.
    if (head.selected.size() != 1 || head.selected[0]->occurs > 1)
        return err_msg("Sub-query must only SELECT one field", word);
    widen_shape(*head.selected[0]);
    return 0;
}

static int illegal_select() {
    return err_msg("Illegal use of SELECT statement", word);
}

// EXISTS, ALL or ANY is the current word.
static int put_quantified(std::uint32_t mode) {
    const select_mode kind = wordid == kw_exists ? select_mode::exists
                             : wordid == kw_all  ? select_mode::all
                                                 : select_mode::any;
    const bool exists = kind == select_mode::exists;
    if (exists && (mode & (em_value | em_compared)))
        return err_msg("EXISTS is not a relational operand", word);
    // ALL and ANY need the opposite of EXISTS: they stand only as the right side of a comparison,
    // and not where a number is asked for.
    if (!exists && (mode & (em_value | em_compared | em_numeric)) != em_compared) return illegal_select();
    if (level().expr_flags & ex_arithmetic) return illegal_select();
    getword();
    // Catches two quantifiers in a row, such as ALL ANY.
    if (wordid == kw_exists || wordid == kw_all || wordid == kw_any) return outerr(ce_clause_duplicate);
    if (wordid != kw_left_paren || getword() != kw_select) return err_msg("SELECT statement expected", word);
    if (put_select(kind)) return 1;
    return getword() == kw_right_paren ? 0 : outerr(ce_operator_invalid);
}

// Follows the chain as the stack would see it: an operation takes its operands and leaves one
// value. If a value it takes came straight from a sub-select, the chain is refused. For A +
// (SELECT B ...) the stack holds false, true when the addition takes both, so it fails; a
// sub-select that is still on the stack at the end passes.
int check_sub_selects(code_link chain) {
    std::vector<bool> is_select;  // for each value on the stack
    for (const code_link op : code_list(chain, op_record::next)) {
        const int code = get_code(op, op_record::code);
        const auto taken = static_cast<std::ptrdiff_t>(std::min(operands_taken(op), is_select.size()));
        if (std::count(is_select.end() - taken, is_select.end(), true) > 0) return illegal_select();
        is_select.erase(is_select.end() - taken, is_select.end());
        is_select.push_back(code == op_select);
    }
    return 0;
}

// --- the supplier ---

static std::optional<int> put_operand(std::uint32_t mode) {
    // An empty result means that the word is no operand of an enquiry and the caller must deal
    // with it; otherwise 0 is success.
    switch (wordid) {
        // The copy keeps the name alive while a subscript behind it is read, which changes word.
        case w_name: return put_field(std::string(word));
        case kw_input: return putinput();
        case kw_exists:
        case kw_all:
        case kw_any: return put_quantified(mode);
        case kw_select:
            if (!(mode & (em_value | em_compared))) return err_msg("EXISTS required", word);
            return put_select(select_mode::value);
        case kw_sum_array: warn_msg("SUM-ARRAY not implemented for SELECT"); return std::nullopt;
        default: return std::nullopt;
    }
}

static bool changes_records() {
    // The first head belongs to the statement itself, as sub-selects are added behind it.
    return enquiry.heads.front().kind != statement_kind::select;
}

void install_operands() {
    // Static, so that the table outlives this call. A set is compiled as ANY, which as_emitted
    // turns into ALL under NOT.
    static const operand_supplier operands{.put_operand = put_operand,
                                           .field_reference = field_reference,
                                           .put_aggr = add_aggregate,
                                           .put_field = put_field,
                                           .put_select_set = [] { return put_select(select_mode::any); },
                                           .changes_records = changes_records};
    start_evaluator(operands, enquiry_values);
}
