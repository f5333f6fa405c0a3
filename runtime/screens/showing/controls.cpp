// Check boxes and radio buttons, which the workstation client draws.
#include <utility>

#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/entry/control_input.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/showing/drawing.h"

// A value not marked numeric is parsed from its text. The description that get_num delivers with
// it is dropped, as only the number is compared.
static double as_number(const checked_value& value) {
    double number = value.number;
    field_desc desc;
    if (!value.numeric) get_num(value.text, number, desc);
    return number;
}

// The field's type decides, not the values': for a numeric field the text "1" equals the number 1,
// while for other fields only the texts count.
static bool same_value(const accept_desc& input, const checked_value& a, const checked_value& b) {
    if (is_numeric(descriptor(input.field()))) return cmp(as_number(a), as_number(b)) == 0;
    return cmp(a.text, b.text) == 0;
}

// The first source that exists wins: the customised default text, then the default in the program,
// then the value of the unchecked box. input.custom is read without a test, so it must be set.
static checked_value default_of_box(const accept_desc& input, bool with_trigger) {
    constexpr std::size_t number_length = 20;
    const field_desc desc = descriptor(input.field());
    const std::size_t length = is_numeric(desc) ? number_length : desc;
    checked_value value;
    if (with_trigger) input.custom->triggered_default.reset();
    if (input.custom->default_text) {
        value.text = put_co_default(*input.custom, length + 1, input.field());
    } else {
        const op_link chain = table_get(input.check_box, check_box_rec::default_value);
        value = chain ? chain_value(chain) : check_box_value(input, false);
    }
    if (!with_trigger || !scr->customisation) return value;
    // The trigger reads and changes a text, so a number is formatted first. as_number parses the
    // result again when a numeric field is compared.
    if (value.numeric) value = {.text = fmt_val(value.number, desc, column_type::numeric)};
    call_accept_trigger(scr->customisation, input, trigger_before_accept, &value.text);
    return value;
}

// Whatever isn't a default is read from the field. A blank box never gets here, because
// show_check_box tests for that first.
static checked_value value_of_box(const accept_desc& input, field_value value) {
    if (value == value_default || value == value_triggered_default)
        return default_of_box(input, value == value_triggered_default);
    return stored_value(input);
}

// `may_be_missing`: a control that is only being cleared isn't made for that.
static void draw_control(const accept_desc& input, bool chosen, di_text label, bool may_be_missing) {
    const di_field_type type = input.check_box != 0 ? di_check_box_field : di_radio_button;
    const bool usable = when(input.get(accept_rec::when)) && !input.has(accept_rec::read_only);
    const std::uint32_t flags = (chosen ? di_fld_chosen : 0) | (usable ? 0 : di_fld_disabled);
    const window_place place = in_window(input.row, input.column);
    const auto key = static_cast<di_key>(input.key);
    // A control is looked up by type, key and place before one is defined, so that drawing again
    // changes the existing one instead of adding a second.
    di_field* control = find_field_fp(scr->window, type, key, place.row, place.column, 0, 0, 0);
    if (!control && may_be_missing) return;
    if (!control) control = define_field_fp(type, scr->window, key, flags, 1, 1, place.row, place.column);
    if (!control) return;
    // Drawing the labels again says nothing about the values.
    set_field_flags(control, (label.given() ? 0 : di_fld_chosen) | di_fld_disabled, flags);
    set_colours(control, {input.foreground, input.background});
    // A control that isn't on the client yet is activated only now, with its flags and colours
    // already set. The label goes out with this call alone, so a control already on the client
    // keeps its own.
    if (!is_on_client(control)) activate_field(control, label);
    if (input.help) di_field_help(control, *input.help);
}

void show_check_box(const accept_desc& input, bool refresh, field_value value, di_text label) {
    if (exporting()) return;
    // This comes before the test for suppression, so asking for the triggered default calls the
    // trigger even for a box that isn't drawn.
    const bool chosen =
        value != value_blank && same_value(input, value_of_box(input, value), check_box_value(input, true));
    if (input.has(accept_rec::suppress) || in_grid(input.row)) return;
    draw_control(input, chosen, label, value == value_blank && !label.given());
    if (refresh) refresh_window();
}

// A request for a default leaves the button as it is; only blanking and the stored value change
// it.
void show_radio_button(const accept_desc& input, bool refresh, field_value value, di_text label) {
    if (exporting() || value == value_default || value == value_triggered_default ||
        input.has(accept_rec::suppress))
        return;
    const op_link own = table_get(input.radio_button, radio_button_rec::value);
    const bool chosen = value != value_blank && same_value(input, stored_value(input), chain_value(own));
    draw_control(input, chosen, label, value == value_blank && !label.given());
    if (refresh) refresh_window();
}

// Each button is drawn, not just the chosen one, because the one chosen before has to lose its
// mark.
void show_radio_button_group(const accept_desc& input) {
    for (const op_link button : radio_buttons(input.radio_group))
        show_radio_button(get_acc(button, true), true, value_stored);
}
