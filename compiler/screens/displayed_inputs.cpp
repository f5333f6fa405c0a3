// DISPLAYs in data grids whose field the screen selects are compiled as inputs that can't be entered.
#include "compiler/clauses.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/screens/inputs.h"
#include "compiler/screens/print_items.h"
#include "compiler/select/selects.h"

using rec = display_item_rec;

// A DISPLAY qualifies only outside an IF, outside other_section, in a data grid that has a SELECT
// and no CONFIRM yet. Its value must be a plain field without a subscript, and the SELECT must
// have fetched that field under the same object.
static bool is_column(const item_to_show& item) {
    const code_link push = item.value.field;
    if (compiling.scr == 0 || compiling.in_if != 0 || compiling.in_detail == other_section) return false;
    if (!(get_code(compiling.scr, screen_rec::s_review) & screen_rec::data_grid)) return false;
    const code_link select = get_code(compiling.scr, screen_rec::s_select);
    if (select == 0 || get_code(compiling.scr, screen_rec::s_confirm) != 0) return false;
    if (push == 0 || get_code(push, op_push_field_operands::subscript) != 0) return false;
    // in_section is set when coordinates are read by display_coordinates, so an item placed by
    // column alone stays a DISPLAY. Background texts carry the dim bit and drop out here too.
    if (!item.has_flag(rec::in_section) || item.has_flag(rec::prompt) || item.has_flag(rec::dim) ||
        item.get(rec::scale) != 0)
        return false;
    return was_field_selected(select, get_code(push, op_push_field_operands::object),
                              get_code(push, op_push_field_operands::field));
}

// Fills a field of the record, which is stored only as far as it is used.
static void put_used(accept_in_progress& accept, be24_at place, std::uint32_t value) {
    if (value != 0) accept.put(place, value);
}

static accept_in_progress column_of(const item_to_show& item) {
    // Look bits outside this mask, such as right, centre, italic and underline, are not carried
    // over to the input.
    constexpr int kept_look = rec::left | rec::bold | rec::blink | rec::inverse | rec::fixed_width;
    accept_in_progress accept;
    std::uint8_t* record = accept.record.data();
    const code_link push = item.value.field;
    put(record, accept_rec::row, item.get(rec::row));
    put(record, accept_rec::column, item.get(rec::column));
    // Links to the input compiled before this one, so it has to be read before procaccept is moved
    // on in conv_disp_to_accept.
    put(record, accept_rec::previous, compiling.procaccept);
    put(record, accept_rec::field, get_code(push, op_push_field_operands::field));
    put(record, accept_rec::mask, item.get(rec::mask));
    // With read_only and from_display set, find_accept passes over this input unless it is called
    // with `any`.
    put(record, accept_rec::input_flags,
        accept_rec::in_detail | accept_rec::read_only | accept_rec::from_display);
    put(record, accept_rec::attributes, item.get(rec::flags) & kept_look);
    put(record, accept_rec::desc, item.get(rec::desc));
    put(record, accept_rec::width, item.get(rec::width));
    put_used(accept, accept_rec::foreground, item.get(rec::foreground));
    put_used(accept, accept_rec::background, item.get(rec::background));
    put_used(accept, accept_rec::title, item.get(rec::title));
    put_used(accept, accept_rec::title_row, item.get(rec::title_row));
    put_used(accept, accept_rec::title_column, item.get(rec::title_column));
    put_used(accept, accept_rec::object, get_code(push, op_push_field_operands::object));
    accept.no_title = item.no_title;
    // have_pic still describes the item read last, so the conversion must come before another item
    // is read. A mask made by a blank-when-zero clause counts as a picture as well.
    accept.have_picture = have_pic || item.get(rec::mask) != 0;
    return accept;
}

// Returns false before any operation is generated, which leaves the caller free to compile a
// normal DISPLAY.
bool conv_disp_to_accept(const item_to_show& item) {
    if (!is_column(item)) return false;
    genop(op_no_operation);
    gendeb(kw_accept);
    accept_in_progress accept = column_of(item);
    accept.operation = genop(op_accept);
    complete_accept(accept);
    // The operation becomes the head of the input chain only once complete_accept has stored its
    // record, because find_accept reads that record.
    compiling.procaccept = accept.operation;
    return true;
}
