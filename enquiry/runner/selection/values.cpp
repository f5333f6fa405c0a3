/*
 * Lays out the row of a statement and moves values between its fields, the evaluator's stack and
 * that row. lay_out_row gives the fields their offsets and places, on which value_of then relies
 * when push_field and the other callbacks in enquiry_values fetch a value. calculate_column and
 * assign evaluate an expression and store the top of the stack; a number that doesn't fit gives
 * false, and a column also keeps it in `excess`.
 */
#include "enquiry/runner/selection/values.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "enquiry/common/result_size.h"
#include "enquiry/runner/run.h"
#include "enquiry/runner/selection/selection.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"

// Selected columns come first and without gaps, then what only grouping or sorting needs. A field
// that is already marked in_row adds nothing to the length, so the marks must be clear before this
// runs.
void place_columns(query_head& head) {
    int length = 0;
    const auto carry = [&length](query_field& field) {
        if (std::exchange(field.in_row, true)) return;
        field.offset = length;
        length += field.width();
    };
    for (query_field* const column : head.selected) carry(*column);
    // Checked here because the limit concerns the selected columns, not the fields carried after
    // them.
    if (length > xtr_longest_record) fail("The selected fields are too long for one row");
    for (const auto* list : {&head.group, &head.row_order, &head.group_order})
        for (const order_entry& entry : *list) carry(*entry.field);
    for (query_field* const field : head.fields)
        if (field->serves_groups && head.is_grouped()) carry(*field);
    head.row.resize(static_cast<std::size_t>(length));
}

// The places of calculated fields point into head.row, so they are taken after it has its size,
// and it must not be resized later.
void lay_out_row(query_head& head) {
    place_columns(head);
    for (query_field* const field : head.fields) {
        if (field->is_calculated) field->place = head.row.data() + field->offset;
        if (field->object) field->place = field->object->cursor.record() + field->record_offset;
    }
}

std::vector<xtr_column> visible_columns(const query_head& head) {
    std::vector<xtr_column> columns;
    for (const xtr_column* const column : head.selected) columns.push_back(*column);
    return columns;
}

static long element_offset(const query_field& field, code_link subscript) {
    if (subscript == 0) return 0;
    const long element = subscript_value(subscript);
    if (element < 1 || element > field.occurs) suberror(field, element);
    // Subscripts count from 1: the third element of a field with length 4 lies at offset 8.
    return (element - 1) * field.length;
}

static void push_field(std::uint32_t number, code_link subscript) {
    const query_field& field = field_numbered(number);
    // WHERE and HAVING judge the true value, so that a row which is too large can't vanish unnoticed.
    if (field.excess && (field.has_aggregate || !field.head->group_row))
        return push_number(*field.excess, field.type);
    // While objects are being joined, a field of an object that is null gives the value of the
    // field it was sought by.
    if (field.sought && field.object->is_null && field.head->is_joining && subscript == 0)
        return push_field(field.sought->number, 0);
    push_column(value_of(field) + element_offset(field, subscript), field.desc, field.type);
}

static field_argument load_top_field(std::uint32_t number, bool) {
    const query_field& field = field_numbered(number);
    return argument_for(value_of(field), field.occurs, field.desc, field.type);
}

const program_values enquiry_values{
    .push_field = push_field,
    .push_aggregate = [](std::uint32_t number) { enquiry.aggregates[number - 1].total.push(); },
    .field = load_top_field,
    .own_operation = pushselect,
};

// The outcome also stays in `excess`: the true number when the bytes can't hold it, nothing once a
// later row fits. push_field reads it there. Floating columns count as fitting, and texts return
// before the check.
bool calculate_column(query_field& column, std::uint8_t* row) {
    evaluate(column.expression);
    if (column.desc & fd_rounded) stack[sp].number = calculated_amount(stack[sp].number, column.desc);
    const double wanted = is_numeric(column.desc) ? stack[sp].number : 0;
    store(row + column.offset, column.desc, column.type);
    if (!is_numeric(column.desc)) return true;
    const bool fits = column.desc & fd_float || holds_number(row + column.offset, column.desc, wanted);
    column.excess = fits ? std::nullopt : std::optional(wanted);
    return fits;
}

void column_overflow(const query_field& column) {
    const std::vector<query_field*>& selected = column.head->selected;
    // An unnamed column is told by its position in the select list, counted from 1.
    const std::string number = std::to_string(std::ranges::find(selected, &column) - selected.begin() + 1);
    fail("Value does not fit in column " + (column.name.empty() ? number : '\'' + column.name + '\''));
}

bool put_top_value(std::uint8_t* place, field_desc desc, column_type type, std::string_view name,
                   bool is_calculated) {
    const double number = is_numeric(desc) ? stack[sp].number : 0;
    // A copied time of 25 hours passes, a calculated one is refused before anything is stored.
    if (is_calculated && type == column_type::time && number >= seconds_per_day) return false;
    // For a text, desc is its length. Trailing spaces don't count, so "AB  " goes into two places
    // without being noted as cut.
    if (!is_numeric(desc) && strip_trail(get_text({stack[sp].text, st_desc[sp]})).size() > desc)
        run.cut_fields.emplace(name);
    store(place, desc, type);
    return !is_numeric(desc) || holds_number(place, desc, number);
}

bool assign(const field_assignment& set) {
    sp = -1;
    std::uint8_t* const element = set.field->place + element_offset(*set.field, set.subscript);
    evaluate(set.value);
    // A copy is an expression that consists of one field of the same type; anything else counts as
    // calculated.
    const bool is_copied =
        is_only(set.value, op_push_field) &&
        field_numbered(get_code(set.value, op_push_field_operands::field)).type == set.field->type;
    return put_top_value(element, set.field->desc, set.field->type, set.field->name, !is_copied);
}
