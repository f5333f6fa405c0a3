#include "runtime/screens/steps/forms.h"

#include "runtime/functions/functions.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/entry/field_checks.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/options.h"

// The next operation of the DETAIL itself, not of an input's ON ERROR block.
static op_link following(op_link operation) {
    return is_input_operation(table_get(operation, op_record::code)) ? behind_input(operation)
                                                                     : table_get(operation, op_record::next);
}

static bool takes_value(const accept_desc& input) {
    return !input.has(accept_rec::read_only | accept_rec::from_display) &&
           condition_holds(input.get(accept_rec::when));
}

void preset_form_defaults(op_link routine) {
    for (op_link operation = table_get(routine, screen_rec::s_detail); operation != 0;
         operation = following(operation)) {
        if (!is_input_operation(table_get(operation, op_record::code))) continue;
        const accept_desc input = get_acc(operation, false);
        if (is_further_button(input) || !takes_value(input)) continue;
        proc_group(routine, input.get(accept_rec::before), 0);
        store_default(input);
    }
}

// A stop; `walk_ended` when the field is in order.
static walk_stop check_field(op_link routine, const accept_desc& input) {
    if (is_further_button(input)) return walk_ended;
    const bool checked = takes_value(input);
    const bool good = !checked || valid_as_stored(input, false) == check_passed;
    show_field(input, true);
    if (!checked) return walk_ended;
    const walk_stop itself(input.operation);
    if (!good) return itself;
    if (const walk_stop stop = proc_group(routine, input.get(accept_rec::validations), 0)) return stop;
    return call_accept_trigger(scr->customisation, input, trigger_after_accept) ? walk_ended : itself;
}

walk_stop check_form_fields(op_link routine) {
    walk_stop stop = proc(table_get(routine, screen_rec::s_detail));
    while (stop.at_operation()) {
        reset_cbuf();
        const op_link operation = stop.operation();
        const op_code code = stop.code();
        if (code == op_confirm) return walk_ended;
        if (is_input_operation(code)) {
            if (const walk_stop failed = check_field(routine, get_acc(operation, true))) return failed;
        } else if (code != op_option) {
            return stop;
        }
        stop = proc(following(operation));
    }
    return stop;
}

static void enable(di_field* field, bool enabled) {
    if (enabled == !(field->flags & di_fld_disabled)) return;
    update_field(field, enabled ? di_upd_clear_bits : 0, di_fld_disabled, -1, -1, {});
}

static di_field* field_with_key(di_field_type type, op_link record) {
    return find_field(scr->window, type, static_cast<di_key>(record), -1, -1);
}

// `enabled` carries the answer of a radio group's first button on to the others.
static void refresh_input(const accept_desc& input, bool& enabled) {
    const op_link condition = input.get(accept_rec::when);
    if (input.has(never_entered) || !input.has(accept_rec::show_value) || condition == 0) return;
    di_field* const field = field_with_key(di_any_type, input.key);
    if (!field) return;
    if (!is_further_button(input)) enabled = condition_holds(condition);
    enable(field, enabled);
}

static void refresh_option(op_link option) {
    const op_link condition = table_get(option, option_rec::when);
    if (condition == 0 || !option_permitted(option)) return;
    if (di_field* const button = field_with_key(di_button_field, option))
        enable(button, condition_holds(condition));
}

void refresh_whens(op_link routine) {
    bool enabled = true;
    for (op_link operation = table_get(routine, screen_rec::s_detail); operation != 0;
         operation = following(operation)) {
        const int code = table_get(operation, op_record::code);
        if (code == op_confirm) return;
        if (code == op_option) refresh_option(option_of(operation));
        if (is_input_operation(code)) refresh_input(get_acc(operation, false), enabled);
    }
}
