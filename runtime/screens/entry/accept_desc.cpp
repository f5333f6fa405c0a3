/*
 * Turns an ACCEPT, a check box or a radio button into one accept_desc and works with the value
 * behind it. get_acc copies the record into an image laid out as an accept_rec, then lets the
 * customisation change the flags, the place, the look and at last the help and the picture. The
 * later steps read what the earlier ones have left in the same accept_desc, so their order
 * matters. The other functions walk the chain of operations around an input, or fetch and store
 * its value. Values pass through the global value stack, which these functions empty without
 * regard to what a caller has on it.
 */
#include "runtime/screens/entry/accept_desc.h"

#include <algorithm>

#include "lib/program_hooks.h"
#include "lib/text.h"
#include "lib/values/pictures.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/steps/labels.h"

using rec = accept_rec;

// --- the three kinds of records ---

static void read_accept(accept_desc& input) {
    // The record may be shorter than the image. What it lacks stays zero from the initialisation
    // of the image, so such items read as not given; what goes beyond rec::size is cut off.
    input.key = table_get(input.operation, op_stored_operands::record);
    const int length = std::min<int>(table_get(input.operation, op_stored_operands::length), rec::size);
    std::copy_n(table_at(input.key), length, input.image.begin());
}

// The types of both places have to agree, as the value is passed on just as it is read.
static void move_item(accept_desc& input, be24_at to, op_link record, be24_at from) {
    put(input.image.data(), to, table_get(record, from));
}

// What check boxes and radio groups have in common.
template <class Control>
static void read_control(accept_desc& input, op_link record) {
    // Each pair names the place in the image and the place in the control's own record. An item
    // left out here would read as zero for controls, whatever their record says.
    constexpr std::pair<be24_at, be24_at> items[] = {{rec::previous, Control::previous},
                                                     {rec::field, Control::field},
                                                     {rec::object, Control::object},
                                                     {rec::subscript, Control::subscript},
                                                     {rec::help, Control::help},
                                                     {rec::default_value, Control::default_value},
                                                     {rec::validations, Control::validations},
                                                     {rec::before, Control::before},
                                                     {rec::when, Control::when}};
    for (const auto& [to, from] : items) move_item(input, to, record, from);
    std::uint8_t* const image = input.image.data();
    // Of the control's flags only read_only is taken over; code that needs another one has to ask
    // the record itself, as row_on_screen does.
    put(image, rec::input_flags, (table_get(record, Control::flags) & rec::read_only) | rec::show_value);
    // This relies on the loop above, which has put the field into the image.
    put(image, rec::desc, descriptor(input.field()));
    put(image, rec::width, 1);
}

// Reads from input.key, which has to be set before. For a radio button that is the button's
// record, while the items in read_control come from its group.
template <class Shown>
static void read_place_and_title(accept_desc& input) {
    move_item(input, rec::row, input.key, Shown::row);
    move_item(input, rec::column, input.key, Shown::column);
    move_item(input, rec::title, input.key, Shown::title);
}

// Sets key and the links that tell the kinds apart: is_control and the functions below go by
// check_box and radio_group being nonzero.
static void read_record(accept_desc& input) {
    switch (table_get(input.operation, op_record::code)) {
        case op_accept: return read_accept(input);
        case op_check_box:
            input.key = input.check_box = table_get(input.operation, op_check_box_operands::record);
            read_control<check_box_rec>(input, input.check_box);
            return read_place_and_title<check_box_rec>(input);
        case op_radio_button:
            input.key = input.radio_button = table_get(input.operation, op_radio_button_operands::button);
            input.radio_group = table_get(input.operation, op_radio_button_operands::group);
            read_control<radio_group_rec>(input, input.radio_group);
            return read_place_and_title<radio_button_rec>(input);
        default: miscerror("Internal error in get_acc");
    }
}

// --- what a customisation may change ---

// A customisation says anew whether the field is hidden or read-only.
static void find_customisation(accept_desc& input) {
    // One entry serves all fields that have no customisation, so nothing may be written through
    // input.custom: it would show up in every one of them.
    static cust_entry none;
    input.custom = scr->customisation ? find_accept_override(scr->customisation, input) : nullptr;
    if (input.custom) {
        // Both flags are cleared first, so an entry can also open a field that was compiled as
        // read-only.
        input.flags &= ~(rec::suppress | rec::read_only);
        if (input.custom->flags & cust_suppress) input.flags |= rec::suppress;
        if (input.custom->flags & cust_read_only) input.flags |= rec::read_only;
    } else {
        input.custom = &none;
    }
    // Has to come after the flags are settled, since it tests the new ones: a field that a
    // customisation hides becomes optional as well.
    if (input.custom->default_text || input.has(rec::suppress | rec::read_only)) input.flags |= rec::optional;
}

// Zero or less means that the customisation gives no place. With 12 compiled, a customised 5 gives
// 5 and a customised 0 gives 12.
static std::uint32_t place_operand(std::int16_t customised, std::uint32_t compiled) {
    return customised > 0 ? customised : compiled;
}

// A button without a row stands below the one before it, in the column of the last one that has a row.
static void place_below_anchor(accept_desc& input) {
    // With buttons A in row 4, B and C without a row, the walk for C meets A (below becomes 1) and
    // B (below becomes 2) and stops at C, which comes two rows under A. A group whose first
    // buttons have no row gives them no anchor, which is an internal error.
    op_link anchor = 0;
    int below = 0;
    for (const op_link operation : radio_buttons(input.radio_group)) {
        if (operation == input.operation) break;
        const op_link button = table_get(operation, op_radio_button_operands::button);
        if (table_get(button, radio_button_rec::row) != 0) anchor = button, below = 0;
        ++below;
    }
    if (anchor == 0) miscerror("Internal error in get_rb_acc");
    input.row = row_col_fp(table_get(anchor, radio_button_rec::row)) + scr->row + below;
    input.column = row_col_fp(table_get(anchor, radio_button_rec::column)) + scr->column;
}

// A check box is asked for its flags in its own record because its image only holds read_only and
// show_value.
static double row_on_screen(const accept_desc& input, std::uint32_t operand) {
    const int flags = input.check_box ? table_get(input.check_box, check_box_rec::flags) : input.flags;
    const bool in_review_area = (flags & rec::in_detail) && has_review(scr->routine);
    // A negative row means that the review area has none for this operand; the ordinary screen row
    // is used then.
    const double row = in_review_area ? get_rev_row(scr->routine, operand) : -1;
    return row >= 0 ? row : screen_row(operand);
}

static void find_place(accept_desc& input) {
    const std::uint32_t row = place_operand(input.custom->row, input.get(rec::row));
    const std::uint32_t column = place_operand(input.custom->col, input.get(rec::column));
    // A row from the customisation counts here too: it takes the button out of its sequence.
    const bool follows_on = input.radio_group != 0 && row == 0;
    if (follows_on)
        place_below_anchor(input);
    else
        input.row = row_on_screen(input, row);
    // A button that follows on but has a column of its own keeps that column; only without one
    // does the anchor's column, set by place_below_anchor, remain.
    if (column != 0 || !follows_on) input.column = row_col_fp(column) + scr->column;
}

static void find_look(accept_desc& input) {
    const cust_entry& custom = *input.custom;
    // Zero stands for "not customised". The compiled operand is an expression and is evaluated
    // only in that case.
    const auto chosen = [&](int customised, be24_at compiled) {
        return customised != 0 ? customised : get_nexpr(input.get(compiled), 0);
    };
    input.foreground = static_cast<std::uint16_t>(chosen(custom.foreground, rec::foreground));
    input.background = static_cast<std::uint16_t>(chosen(custom.background, rec::background));
    input.size_percent = static_cast<std::int16_t>(chosen(custom.scale, rec::scale));
    // Customised attributes replace the compiled ones as a whole, except in_section, which is kept
    // from the record.
    if (custom.attributes != 0)
        input.attributes = custom.attributes | (input.attributes & display_item_rec::in_section);
}

// A picture that is invalid, or of the wrong kind for the field, leaves the plain format.
static void apply_picture(accept_desc& input, std::string_view written) {
    // Nothing in input is touched until the picture has passed every test, so a refused one leaves
    // no half-changed format. The kind is compared with the descriptor from the record, which
    // therefore has to be in place already.
    constexpr std::size_t longest = 99;
    std::string text(strip_trail(written.substr(0, longest)));
    map2lower(text);
    picture_form form;
    if (text.empty() || picture(text, form) < 0 || is_numeric(form.desc) != is_numeric(input.desc)) return;
    input.desc = form.desc;
    input.width = form.size;
    if (is_numeric(form.desc)) input.edit_mask = form.edit_mask;
    if (form.dr) input.flags |= rec::sign_dr;
}

// The customised picture goes first, then one computed by a chain; both are parsed and may change
// descriptor and width. A mask from the table is taken as it stands and changes neither.
static void find_picture(accept_desc& input) {
    const std::uint32_t mask = input.get(rec::mask);
    if (!input.custom->picture.empty())
        apply_picture(input, input.custom->picture);
    else if (is_chain(mask))
        apply_picture(input, chain_text(chain_of(mask)));
    else
        input.edit_mask = table_text(mask);
}

// The members copied from the image are the ones later steps may change; the image itself keeps
// the compiled values. find_customisation must run before the place and the look are sought, since
// both read through input.custom without a test for null.
accept_desc get_acc(op_link operation, bool with_help) {
    accept_desc input;
    input.operation = operation;
    read_record(input);
    input.flags = input.get(rec::input_flags);
    input.attributes = input.get(rec::attributes);
    input.desc = input.get(rec::desc);
    input.width = input.get(rec::width);
    find_customisation(input);
    find_place(input);
    find_look(input);
    input.help = input.custom->helpline;
    if (!with_help) return input;
    // A customised help line wins even when it is empty, so the test is whether there is one, not
    // whether it has text.
    if (!input.help && input.get(rec::help) != 0) input.help = eval_text(input.get(rec::help));
    if (!input.is_control()) find_picture(input);
    return input;
}

// --- an input among its neighbours ---

op_link error_block_end(op_link operation) {
    if (table_get(operation, op_record::code) != op_accept) return 0;
    return table_get(operation, op_stored_operands::error_end);
}

// For an input 10 whose ON ERROR block ends with operation 14, this is the successor of 14;
// without a block it is the successor of 10.
op_link behind_input(op_link operation) {
    const op_link end = error_block_end(operation);
    return table_get(end != 0 ? end : operation, op_record::next);
}

// Markers between the buttons are passed over. The first other operation, or a button of another
// group, ends the list, so a group's buttons have to stand together.
std::vector<op_link> radio_buttons(op_link group) {
    std::vector<op_link> buttons;
    for (const op_link operation :
         table_list(prg->table, table_get(group, radio_group_rec::first), op_record::next)) {
        const int code = table_get(operation, op_record::code);
        if (code == op_marker) continue;
        if (code != op_radio_button || table_get(operation, op_radio_button_operands::group) != group) break;
        buttons.push_back(operation);
    }
    return buttons;
}

bool is_further_button(const accept_desc& input) {
    return input.radio_group != 0 && table_get(input.radio_group, radio_group_rec::first) != input.operation;
}

// The stored key is read as a signed 16-bit number so that negative key codes match: 0xFFFE is
// compared as -2. The first entry for a key wins.
std::optional<op_link> on_key_statements(const accept_desc& input, int key) {
    for (const op_link entry : table_list(prg->table, input.get(rec::on_keys), on_key_rec::next))
        if (static_cast<std::int16_t>(table_get(entry, on_key_rec::key)) == key)
            return table_get(entry, on_key_rec::statements);
    return std::nullopt;
}

// --- its value ---

std::uint8_t* input_storage(const accept_desc& input) {
    // A fixed element takes the place of the subscript, which is then not evaluated again and
    // can't lead to another element.
    const op_link subscript = input.element == 0 ? input.get(rec::subscript) : 0;
    return field_addr_ex(nullptr, input.field(), input.get(rec::object), subscript, input.element);
}

// input_storage is called for its side effect alone: it leaves the chosen element in curr_sub,
// counted from 0, while element counts from 1. A curr_sub of 2 becomes element 3.
accept_desc of_this_element(accept_desc input) {
    if (input.get(rec::subscript) == 0) return input;
    input_storage(input);
    input.element = curr_sub + 1;
    return input;
}

// Uses the field's own descriptor, not input.desc, which a picture may have changed for the
// display.
checked_value stored_value(const accept_desc& input) {
    const field_desc desc = descriptor(input.field());
    if (!is_numeric(desc)) return {.text = std::string(text_view(input_storage(input), desc))};
    checked_value value{.numeric = true};
    get_val(input_storage(input), desc, value.number);
    return value;
}

// The address is found before the value is pushed, because evaluating a subscript would disturb
// the stack. The old bytes have to be taken before the store, as join_entered needs them
// afterwards.
void store_input(const accept_desc& input, const checked_value& value) {
    std::uint8_t* const storage = input_storage(input);
    const std::vector<std::uint8_t> before = bytes_of(input.field(), input.get(rec::object));
    value.push();
    store(storage, descriptor(input.field()), type_letter(input.field()));
    join_entered(input.field(), input.get(rec::object), before);
}

void checked_value::push() const {
    if (numeric) return push_number(number);
    push_text(reinterpret_cast<const std::uint8_t*>(text.data()), static_cast<field_desc>(text.size()));
}

// A number and a text never compare as true, whatever outcomes are asked for. Otherwise this value
// is the left operand and the other one the right.
bool checked_value::compares(int outcomes, const checked_value& other) const {
    if (numeric != other.numeric) return false;
    push();
    other.push();
    const bool holds = compare(static_cast<std::uint16_t>(outcomes)) != 0;
    sp = -1;
    return holds;
}

// The stack is emptied first so that the result of the chain lies in entry 0.
checked_value chain_value(op_link chain) {
    sp = -1;
    proc(chain);
    if (sp < 0) operror();
    // Only the index is reset. Entry 0 still holds the result, which is copied out below before
    // anything else is pushed.
    sp = -1;
    if (is_numeric(st_desc[0])) return {.numeric = true, .number = stack[0].number};
    return {.text = std::string(stack_text(0))};
}
