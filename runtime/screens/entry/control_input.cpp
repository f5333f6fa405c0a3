/*
 * Lets the user operate a check box or a radio button and stores the value that goes with the
 * choice. accept_control finds the control's field in the window and hands it to the loop for its
 * kind, which reads keys until one below the space character ends the input. Every choice is shown
 * first and then stored through take_value, so the field's di_fld_chosen bit serves as the current
 * state. The value functions at the top compute what each state stands for, from chains in the
 * records.
 */
#include "runtime/screens/entry/control_input.h"

#include <algorithm>

#include "curses/curses.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/entry/pending_keys.h"
#include "runtime/screens/help/help.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/forms.h"
#include "runtime/screens/steps/labels.h"

// --- values ---

checked_value check_box_value(const accept_desc& input, bool checked) {
    // Each state may have a chain for its value. Without one a numeric field gets 1 or 0 and a
    // text field "Y" or "N".
    const op_link chain =
        table_get(input.check_box, checked ? check_box_rec::checked : check_box_rec::unchecked);
    if (chain != 0) return chain_value(chain);
    if (is_numeric(descriptor(input.field()))) return {.numeric = true, .number = checked ? 1.0 : 0.0};
    return {.text = checked ? "Y" : "N"};
}

static op_link button_of(op_link operation) {
    return table_get(operation, op_radio_button_operands::button);
}

// Unlike a check box, a button has no value to fall back on: its chain is always evaluated.
static checked_value button_value(op_link operation) {
    return chain_value(table_get(button_of(operation), radio_button_rec::value));
}

// Tells whether the control can show the value at all. The chains are evaluated one after another
// until one matches, and a value of the wrong kind matches none.
bool control_value_ok(const accept_desc& input, const checked_value& value) {
    if (input.check_box != 0)
        return value.compares(cmp_equal, check_box_value(input, false)) ||
               value.compares(cmp_equal, check_box_value(input, true));
    return std::ranges::any_of(radio_buttons(input.radio_group), [&](op_link button) {
        return value.compares(cmp_equal, button_value(button));
    });
}

checked_value control_default(const accept_desc& input) {
    // The default counts only if one of the states stands for it; otherwise the box starts
    // unchecked and the group with its first button.
    if (const op_link chain = input.get(accept_rec::default_value))
        if (checked_value value = chain_value(chain); control_value_ok(input, value)) return value;
    if (input.check_box != 0) return check_box_value(input, false);
    return button_value(table_get(input.radio_group, radio_group_rec::first));
}

// --- choosing ---

static di_field* control_field(di_field_type type, op_link key) {
    return find_field(scr->window, type, static_cast<di_key>(key), -1, -1);
}

// The callers read this bit back from the field, so it has to be changed on every choice and not
// only for the display.
static void show_chosen(di_field* field, bool chosen) {
    update_field(field, chosen ? 0 : di_upd_clear_bits, di_fld_chosen, -1, -1, {});
}

// The store has to come first, so that conditions which depend on this field are worked out with
// the new value.
static void take_value(const accept_desc& input, const checked_value& value) {
    store_input(input, value);
    refresh_whens(scr->routine);
}

static void set_check_box(const accept_desc& input, di_field* box, bool checked) {
    show_chosen(box, checked);
    take_value(input, check_box_value(input, checked));
}

static void select_radio_button(const accept_desc& input) {
    for (const op_link operation : radio_buttons(input.radio_group)) {
        di_field* const button = control_field(di_radio_button, button_of(operation));
        const bool chosen = operation == input.operation;
        // Only the new button and those still marked as chosen are redrawn. A button without a
        // field in the window is passed over, but the value is stored all the same.
        if (button && (chosen || (button->flags & di_fld_chosen))) show_chosen(button, chosen);
    }
    take_value(input, button_value(input.operation));
}

// A click on the control itself is the space bar.
static int read_key(const accept_desc& input, di_field_type type) {
    const int key = di_check_box(scr->window, static_cast<di_key>(input.key), type);
    const bool clicked = key == di_key_field_clicked || key == di_key_mouse_select;
    // A click on any other field keeps its key code, so it ends up with the caller as a way out of
    // this control.
    return clicked && x_field_id == static_cast<di_key>(input.key) ? ' ' : key;
}

// A negative key leaves the control and is itself the result if nothing was chosen. After a change
// it goes through exit_key_pending instead, since a value has been stored by then.
static input_end result_of(int key, bool changed) {
    if (key >= 0) return changed ? accept_stored : accept_unchanged;
    return changed ? exit_key_pending(key) : input_end(key);
}

static input_end accept_check_box(const accept_desc& input, di_field* box, bool at_once) {
    bool changed = at_once;
    // The first toggle comes before any key is read, for an input entered by the very act that
    // chooses it.
    if (at_once) set_check_box(input, box, !(box->flags & di_fld_chosen));
    pass_thru_pending_key = any_pending_key;
    int key;
    do {
        key = read_key(input, di_check_box_field);
        const bool checked = box->flags & di_fld_chosen;
        // Space always toggles, the letters only away from the present state: 'Y' on a checked box
        // does nothing. The state is read anew in each round because set_check_box changes it.
        const bool toggles = key == ' ' || (checked ? key == 'N' || key == 'n' : key == 'Y' || key == 'y');
        if (toggles) set_check_box(input, box, !checked);
        // Stays set once it is: toggling twice restores the old value but still counts as a
        // change, since both were stored.
        changed = changed || toggles;
    } while (key >= ' ');
    return result_of(key, changed);
}

// The letter of this button chooses it; that of another one goes there, as a click would.
static int radio_hot_key(const accept_desc& input, int key) {
    for (const op_link operation : radio_buttons(input.radio_group)) {
        // The titles are evaluated for each key, and the first button in the group's order that
        // has the letter wins.
        if (!has_hot_letter(eval_text(table_get(button_of(operation), radio_button_rec::title)), key))
            continue;
        if (operation == input.operation) return ' ';
        // Names the other button as the target, just as read_key finds it after a real click.
        x_field_id = static_cast<di_key>(button_of(operation));
        x_mouse_row = x_mouse_col = 0;
        return di_key_mouse_select;
    }
    return key;
}

static input_end accept_radio_button(const accept_desc& input, const di_field* button, bool at_once) {
    if (button->flags & di_fld_disabled) show_radio_button_group(input);
    bool changed = at_once;
    if (at_once) select_radio_button(input);
    pass_thru_pending_key = any_pending_key;
    int key;
    do {
        key = read_key(input, di_radio_button);
        // Space is already a choice and negative keys are no letters, so neither is looked up
        // among the titles.
        if (key > 0 && key != ' ') key = radio_hot_key(input, key);
        if (key == ' ') select_radio_button(input);
        // Space on the button that is already chosen stores its value again and counts as a
        // change.
        changed = changed || key == ' ';
    } while (key >= ' ');
    return result_of(key, changed);
}

input_end accept_control(const accept_desc& input, bool at_once) {
    // A hidden or read-only control is passed without reading a key, even when at_once is set.
    if (input.has(accept_rec::suppress | accept_rec::read_only)) return accept_unchanged;
    di_field* const field = control_field(input.check_box ? di_check_box_field : di_radio_button, input.key);
    // Without a field in the window there is nothing to operate, which the caller sees as a
    // cancel.
    if (!field) return input_end(di_key_cancel);
    // Set only while the control is being operated; both kinds return here, so the reset below is
    // reached after either.
    helpfield = input.field();
    const input_end result = input.check_box ? accept_check_box(input, field, at_once)
                                             : accept_radio_button(input, field, at_once);
    helpfield = 0;
    return result;
}
