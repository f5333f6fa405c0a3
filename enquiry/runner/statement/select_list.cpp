// The select list: fields, whole objects and calculated columns.
#include <algorithm>
#include <utility>

#include "compiler/clauses.h"
#include "compiler/definitions/name_checks.h"
#include "compiler/expressions/expressions.h"
#include "enquiry/common/evaluator.h"
#include "enquiry/common/made_texts.h"
#include "enquiry/common/result_size.h"
#include "enquiry/runner/statement/statement_parts.h"
#include "language/function_table.h"
#include "lib/scoped_value.h"
#include "lib/values/value_format.h"

// An amount keeps more decimals than it shows: a picture and the sums of a list go by its true value.
static field_desc amount_desc(int digits) {
    constexpr int digits_of_a_double = 7;  // a shorter float has only half its bytes
    // With 2 decimals and 3 digits before the point, max(3, 7 - 2) gives 5 digits before it and 7
    // in all, enough for the longer float.
    return result_desc(fd_float | fd_rounded, std::max(digits, digits_of_a_double - shape.decs), shape.decs);
}

// Only a float can hold what is divided by zero, and a product, which outgrows the digits of its factors.
static bool needs_float(code_link chain) {
    const auto is_float = [](const query_field* field) { return (field->desc & fd_float) != 0; };
    const auto is_literal = [](code_link op) {
        // A literal of 0 doesn't count, so that dividing by it still asks for a float.
        return op != 0 && get_code(op, op_record::code) == op_push_literal && literal_value(op) != 0;
    };
    code_link divisor = 0;
    return std::ranges::any_of(code_list(chain, op_record::next), [&](code_link op) {
        // Operands stand before their operation, so the one just before a division is the last
        // step of its divisor. In A / 4 that is the literal 4 and no float is needed for it; in A
        // / B it is a field that could be zero. In A / (2 + 2) it is an addition, which is treated
        // like a field.
        const code_link before = std::exchange(divisor, op);
        switch (get_code(op, op_record::code)) {
            case op_multiply: return true;
            case op_divide:
            case op_remainder: return !is_literal(before);
            // Arguments and aggregates have chains of their own, which are searched in the same
            // way, however deep they go.
            case op_argument: return needs_float(get_code(op, op_argument_operands::chain));
            case op_push_aggregate:
                return needs_float(
                    enquiry.aggregates[get_code(op, op_aggregate_operands::aggregate) - 1].argument);
            case op_push_field: return is_float(&field_numbered(get_code(op, op_push_field_operands::field)));
            case op_select:
                return std::ranges::any_of(
                    enquiry.heads[get_code(op, op_select_operands::select) - 1].selected, is_float);
            default: return false;
        }
    });
}

// The field when the chain pushes it, without a subscript, and does nothing else.
static query_field* only_field_of(code_link chain) {
    // A subscript means one element of an array, which is not the field as it stands.
    if (!is_only(chain, op_push_field) || get_code(chain, op_push_field_operands::subscript) != 0)
        return nullptr;
    return &field_numbered(get_code(chain, op_push_field_operands::field));
}

// A greatest or least value is some record's own, with the decimals that its field keeps beyond those shown.
static const query_field* field_of_extreme(code_link chain) {
    if (!is_only(chain, op_push_aggregate)) return nullptr;
    const query_aggr& found = enquiry.aggregates[get_code(chain, op_aggregate_operands::aggregate) - 1];
    const aggregate_function function = found.total.function;
    const bool is_extreme =
        function == aggregate_function::minimum || function == aggregate_function::maximum;
    // Only MIN or MAX of a bare field qualifies. MIN(A + B) gives null, as no single field holds
    // that value.
    return is_extreme ? only_field_of(found.argument) : nullptr;
}

static void take_shape(query_field& column) {
    // The descriptor of a text is its length, and values from fd_packed on mean numbers. A longer
    // text is therefore cut to this length, and an empty one gets 1.
    constexpr int longest_text = fd_packed - 1;  // that a descriptor can tell
    column.type = column.dtype = shape.type;
    column.about = shape.about;
    if (shape.numeric()) {
        constexpr int digits_of_seconds = 12;  // behind 2037, and below zero where an end isn't known yet
        const bool is_day_or_time = is_date_or_time(shape.type);  // their fields have no room for a sign
        // More than one operation can carry into a new digit: with one digit each, 9 + 1 needs
        // two. A field or literal on its own can't, so it keeps its digits.
        const bool may_grow = get_code(column.expression, op_record::next) != 0 || is_day_or_time;
        const int calculated = shape.ints + may_grow;
        const int digits = has_date_and_time(shape.type) ? digits_of_seconds : calculated;
        // Decimals alone don't make a date or time an amount, but a division or product in its
        // expression still does.
        const bool is_amount = (shape.decs > 0 && !is_day_or_time) || needs_float(column.expression);
        column.desc = is_amount ? amount_desc(digits) : result_desc(fd_binary, digits, shape.decs);
        // A sub-select's MIN or MAX of an amount is compared with stored values. With the
        // descriptor of the field it came from, it keeps all decimals and can equal them.
        const bool is_compared_with_fields = is_amount && column.head->parent;
        if (const auto* const own = is_compared_with_fields ? field_of_extreme(column.expression) : nullptr)
            column.desc = own->desc;
    } else {
        column.desc = static_cast<field_desc>(std::clamp(shape.size, 1, longest_text));
        if (column.type != column_type::string) column.type = column.dtype = column_type::alpha;
        if (makes_text(column.expression)) column.dtype = column_type::none;
    }
    // Comes last, since each branch above may still change the descriptor.
    column.length = bytesize(column.desc);
}

// `first_name` is the expression's first word when that is read already.
static int sel_expr(const std::string& name, const std::string& first_name) {
    query_head& head = *scope->head;
    // Stands in for the column while its expression is read: use_field and add_aggregate note
    // aggregates and inputs in it. If the item proves to be a plain field, these notes are
    // dropped.
    query_field made;
    const scoped_value collecting(scope->column, &made);
    // An earlier item may have left this set.
    scope->names_whole_array = false;
    const std::size_t at = head.selected.size();
    // In an INSERT the third item, at 2, goes into the third target field and is compiled for its
    // type. Behind a star the position no longer tells the target, so no type is given.
    const bool goes_into_field = at < head.target_fields.size() && scope->stars.empty();
    const column_type target = goes_into_field ? head.target_fields[at].type : column_type::none;
    startproc();
    const int failed = (first_name.empty() ? getexpr(target) : getexpr1(first_name, target)) || flushop();
    // Called after a failure too, so that every startproc has its end.
    const code_link chain = endproc();
    if (failed || check_sub_selects(chain)) return 1;
    if (goes_into_field) check_taken(target, head.target_fields[at].name);
    const reports_behind place;
    // A bare field without a new name is selected itself. X = F makes a calculated column even
    // though it only copies F, and for that reason an array can't be renamed: it would fall
    // through to the refusal below.
    if (query_field* const field = name.empty() ? only_field_of(chain) : nullptr) {
        select_field(*field, head.selected.size());
        return 0;
    }
    if (scope->names_whole_array) return err_msg("Can't reference entire array here", word);
    if (shape.mixed()) return outerr(ce_mixed_operands);
    query_field& column = new_field(head);
    column.name = name;
    column.is_calculated = true;
    column.expression = chain;
    column.has_aggregate = made.has_aggregate;
    column.inputs = made.inputs;
    // Reads the expression and the global shape, so the expression must be set before and no other
    // may be compiled in between.
    take_shape(column);
    select_field(column, head.selected.size());
    return 0;
}

static int sel_field() {
    std::string written = word;
    const qualified_name named = split_name(written);
    if (named.name == "*") {
        // Notes how many fields stand before the star, which is where its own fields belong.
        scope->stars.push_back({named.prefix, scope->head->selected.size()});
        return 0;
    }
    // The first word of the expression is already read, so it is handed on.
    if (!skip_word(kw_equal)) return sel_expr("", written);
    if (!named.prefix.empty()) return err_msg("Object prefix not allowed", written);
    if (checkname(written) != name_good) return outerr_ex(ce_name_invalid, written);
    const auto is_taken = [&named](const query_field* field) {
        // A name that only an inner select uses doesn't block a column of the same name.
        return field->name == named.name && !field->serves_inner_only;
    };
    if (std::ranges::any_of(scope->head->fields, is_taken)) return outerr_ex(ce_field_defined, written);
    return sel_expr(named.name, "");
}

static int select_item() {
    switch (wordid) {
        case w_name: return sel_field();
        case kw_set: return err_msg("SET is not required in SELECT clause", word);
        case w_number:
        case w_string:
        case w_date:
        case w_time:
        case kw_left_paren: break;
        default:
            // Other words can begin an expression only if they are special or name a function.
            if (!(wordid & special) && !find_function(wordid)) return outerr(ce_field_name_expected);
    }
    // The word belongs to the expression, which reads it again from its start.
    put_back();
    return sel_expr("", "");
}

int do_fld_select() {
    const scoped_value in_list(scope->clause, select_scope::select_list);
    const scoped_value aggregates(aggregate_ok, true);
    scope->head->is_distinct = skip_word(kw_distinct);
    if (skip_word(kw_star)) {
        // A star without a prefix means all objects and must be the whole list, so nothing can
        // stand before it.
        scope->stars.push_back({"", 0});
        return peek_word() & endstat ? 0 : err_msg("No other selections allowed", word);
    }
    if (peek_word() & endstat) return outerr(ce_field_name_expected);
    while (!(getword() & endstat))
        if (select_item()) return 1;
    return 0;
}
