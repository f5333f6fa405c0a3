/*
 * Finds the column that a key or a field name stands for by walking the operations of the running
 * screen's DETAIL. Each lookup walks the list anew and turns one operation at a time into a
 * field_column, or into nothing where it shows no plain field; the first that fits is the answer.
 * The lookups read scr and prg, so a screen must be running, and an empty result is left to the
 * caller, who can report it through refuse_column.
 */
#include "runtime/screens/grids/grid_columns.h"

#include "runtime/program/runtime_texts.h"
#include "runtime/screens/entry/accept_desc.h"
#include "runtime/screens/showing/display_item.h"
#include "runtime/select/select.h"

bool field_column::is_selected() const {
    return in_select(get(scr->record(), screen_rec::s_select), field);
}

static std::optional<field_column> column_of_input(op_link operation) {
    const accept_desc input = get_acc(operation, false);
    if (input.get(accept_rec::subscript) != 0) return std::nullopt;
    return field_column{.key = static_cast<di_key>(input.key),
                        .field = input.field(),
                        .title = input.get(accept_rec::title),
                        .custom_title = input.custom->title,
                        .upper_case = input.has(accept_rec::upper_case),
                        .lower_case = input.has(accept_rec::lower_case)};
}

// The key of a DISPLAY is the link of its item, not that of the operation, whereas an ACCEPT
// brings a key of its own. Both must agree with the keys that column_with_key is asked for.
static std::optional<field_column> column_of_display(op_link link) {
    const display_item item = get_disp_print(link);
    const std::uint8_t* const value = item.plain_value(op_push_field);
    if (!value || get(value, op_push_field_operands::subscript) != 0) return std::nullopt;
    return field_column{.key = static_cast<di_key>(link),
                        .field = get(value, op_push_field_operands::field),
                        .title = item.get(display_item_rec::title),
                        .custom_title = item.custom ? item.custom->title : std::nullopt};
}

static std::optional<field_column> column_of(op_link operation) {
    switch (table_get(operation, op_record::code)) {
        case op_accept: return column_of_input(operation);
        case op_display: return column_of_display(table_get(operation, op_display_operands::item));
        default: return std::nullopt;
    }
}

// The test sees real columns only, as the empty ones are passed over first. Where a field is shown
// twice, the earlier operation in the list wins.
static std::optional<field_column> first_column(auto is_wanted) {
    const op_link detail = get(scr->record(), screen_rec::s_detail);
    for (const auto operation : table_list(prg->table, detail, op_record::next))
        if (auto column = column_of(operation); column && is_wanted(*column)) return column;
    return std::nullopt;
}

std::optional<field_column> column_with_key(di_key key) {
    return first_column([&](const field_column& column) { return column.key == key; });
}

std::optional<field_column> column_of_field(std::string_view name) {
    return first_column([&](const field_column& column) { return column.field_name() == name; });
}

void refuse_column(std::string_view name) {
    std::string text = text_of(runtime_text::cannot_use_column);
    if (!name.empty()) text.append(": ").append(name);
    message_str(text);
    ackmsg();
}
