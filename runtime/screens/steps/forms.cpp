/*
 * Goes through the operations of a DETAIL without the user standing at its fields: to give
 * defaults, to check what he hasn't passed himself before the CONFIRM, and to enable fields and
 * buttons by their WHEN. pass_rest_of_form is the core: it alternates between run_once for
 * statements and pass_field for inputs until it meets the CONFIRM, an error or the end. The
 * step_progress that it shares with the entry of fields remembers where each value came from and,
 * in went_on, how each piece ended, so that statements don't run twice. kept_values protects the
 * user's values from those statements.
 */
#include "runtime/screens/steps/forms.h"

#include <utility>
#include <vector>

#include "runtime/control_flow.h"
#include "runtime/functions/functions.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/entry/field_checks.h"
#include "runtime/screens/entry/field_entry.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/options.h"

// Conditions are evaluated at the moment of the call, so the way can change with the fields. A
// target is itself stepped over: an IF whose false target is 70, with 80 behind that, leads to 80
// when it fails, and to its own next operation when it holds.
op_link next_on_way(op_link operation) {
    switch (table_get(operation, op_record::code)) {
        case op_if:
            if (!condition_holds(table_get(operation, op_if_operands::condition)))
                operation = table_get(operation, op_if_operands::false_target);
            break;
        case op_jump: operation = table_get(operation, op_jump_operands::target); break;
        case op_switch: operation = switch_case(table_at(operation)); break;
        default: return behind_input(operation);
    }
    return table_get(operation, op_record::next);
}

static bool has_turn(const accept_desc& input) {
    return !input.has(accept_rec::from_display) && condition_holds(input.get(accept_rec::when));
}

// `next` is behind_input, or next_on_way to leave out what stands in an IF that doesn't hold.
template <class Action>
static void for_each_open_field(op_link routine, op_link (*next)(op_link), Action action) {
    for (op_link operation = table_get(routine, screen_rec::s_detail); operation != 0;
         operation = next(operation)) {
        if (!is_input_operation(table_get(operation, op_record::code))) continue;
        const accept_desc input = get_acc(operation, false);
        // A group of radio buttons gets one action, through its first button. WHEN is judged only
        // on arrival, so an action can open or close the fields behind it.
        if (!is_further_button(input) && has_turn(input)) action(input);
    }
}

walk_stop old_value_in_copy(op_link routine) {
    walk_stop found = walk_ended;
    for_each_open_field(routine, next_on_way, [&](const accept_desc& input) {
        // After the first refusal the walk goes on without checking. Fields with an ON ERROR are
        // left out, as a refusal there isn't a stop.
        if (found != walk_ended || !must_be_new(input) || error_block_end(input.operation) != 0) return;
        if (valid_as_stored(input, false) == check_refused) found = walk_stop(input.operation);
    });
    return found;
}

// --- values before the user's ---

walk_stop run_before_accept(op_link routine, const accept_desc& input, step_progress& progress) {
    // Asked first, because the BEFORE statements may assign to the field. The default comes last,
    // so it can build on what they have worked out.
    const bool follows_default = progress.follows_default(input);
    const walk_stop stop = proc_group(routine, input.get(accept_rec::before), 0);
    if (follows_default) progress.give_default(input);
    return stop;
}

void preset_form_defaults(op_link routine, step_progress& progress) {
    // Called only for its effect on `progress`, for fields in all branches of an IF, before any
    // BEFORE statement can change a value.
    for_each_open_field(routine, behind_input, [&](const accept_desc& input) { progress.values_of(input); });
    for_each_open_field(routine, next_on_way,
                        [&](const accept_desc& input) { run_before_accept(routine, input, progress); });
}

void renew_form_defaults(op_link routine, step_progress& progress) {
    for_each_open_field(routine, next_on_way, [&](const accept_desc& input) {
        // BEFORE sections don't run again here. Values that no longer follow a default are just
        // shown.
        if (progress.follows_default(input)) progress.give_default(input);
        show_field(get_acc(input.operation, true), false);
    });
}

void note_form_values(op_link routine, step_progress& progress) {
    for_each_open_field(routine, behind_input, [&](const accept_desc& input) {
        // Marked as the user's, these values are then protected by kept_values. A read-only field
        // can't hold anything he has entered.
        if (!input.has(accept_rec::read_only)) progress.values_of(input).now.source = step_progress::by_user;
    });
}

// --- before the CONFIRM ---

namespace {

// What the user has given stays as he sees it while statements run without him. An input on another screen is
// his, too.
class kept_values {
  public:
    explicit kept_values(const step_progress& progress) {
        for (const auto& [storage, field] : progress.fields) {
            if (field.now.source != step_progress::by_user || field.is_in_loop()) continue;
            // The input may by now address another place than the one noted; its present value
            // would then belong to something else.
            if (input_storage(field.input) != storage) continue;
            values.push_back({field.input, stored_value(field.input), field, field.now});
        }
    }
    void put_back() const {
        // The count was taken at construction. If it has gone from 7 to 8, somebody has entered
        // something since, and the old values must not overwrite that.
        if (inputs != inputs_taken) return;
        for (const kept_value& kept : values) {
            // Left alone if `progress` has noted a new value or source meanwhile, or if nothing
            // has changed and a redraw would be wasted.
            if (kept.field.now != kept.given || kept.value == stored_value(kept.input)) continue;
            store_input(kept.input, kept.value);
            show_field(kept.input, true);
        }
    }

  private:
    struct kept_value {
        accept_desc input;
        checked_value value;
        // Refers into `progress`, which must outlive this object; `given` is a copy, to compare
        // with.
        const step_progress::field_values& field;
        step_progress::held_value given;  // by the user: elsewhere in the DETAIL it may hold something else
    };
    std::vector<kept_value> values;
    std::uint32_t inputs = inputs_taken;
};

}  // namespace

// A stop; `walk_ended` when the field is in order, or has led into its ON ERROR: `from` is what follows then.
static walk_stop pass_field(op_link routine, const accept_desc& input, step_progress& progress,
                            const kept_values& kept, op_link& from) {
    const bool closed = input.has(accept_rec::read_only);
    // A new record has all its open fields checked, read-only ones too. In an existing one, only
    // fields that can be entered and aren't as they were left are checked; the others are just
    // shown.
    const bool checked = has_turn(input) && !is_further_button(input) &&
                         (progress.is_new_record || (!closed && !progress.is_as_left(input)));
    if (!checked) {
        show_passed(input, &progress);
        return walk_ended;
    }
    // Must be made before BEFORE or the check can replace the text that the user sees.
    const seen_text in_sight(input);
    progress.begin_turn(input);
    if (progress.follows_default(input)) run_before_accept(routine, input, progress);
    const bool has_error_block = error_block_end(input.operation) != 0;
    // A read-only field gets its BEFORE and validations, but its stored value isn't tested, as the
    // user couldn't correct it.
    const check_result checked_as = closed ? check_passed : valid_as_stored(input, has_error_block);
    show_field(input, true);
    in_sight.ask_again_if_replaced();
    const walk_stop itself(input.operation);
    if (checked_as == check_refused) return itself;
    progress.leave(input.operation);
    if (checked_as == check_overruled) {
        // The caller goes on inside the ON ERROR, and the validations are left out.
        from = table_get(input.operation, op_record::next);
        progress.values_of(input).now.source = step_progress::by_program;  // that may give it a good one
        return walk_ended;
    }
    const seen_value seen(input);
    const walk_stop stop =
        progress.validate(input, [&] { return proc_group(routine, input.get(accept_rec::validations), 0); });
    // The turn is closed before the stop is looked at, so a validation that fails also restores
    // the user's values and ends the turn.
    seen.renew();
    kept.put_back();
    progress.end_turn(input);
    if (stop) return stop;
    return call_accept_trigger(scr->customisation, input, trigger_after_accept) ? walk_ended : itself;
}

// The statements behind a field, unless they have run.
static walk_stop run_once(op_link from, step_progress& progress, const kept_values& kept) {
    if (from == 0) return walk_ended;
    // An input is never run from here: it is handed back as the stop, for pass_field.
    if (is_input_operation(table_get(from, op_record::code))) return walk_stop(from);
    if (const auto known = progress.went_on.find(from); known != progress.went_on.end()) return known->second;
    const scoped_value drawing(di_drawing_for, progress.drawing);
    const walk_stop stop = progress.run(from, [&] { return proc(from); });
    kept.put_back();
    progress.note_end(from, stop);
    return stop;
}

walk_stop pass_rest_of_form(op_link routine, step_progress& progress) {
    // Taken before any statement runs, as it must hold what the user has left.
    const kept_values kept(progress);
    const scoped_value unasked(progress.passes_lines, !progress.is_new_record);
    op_link from = table_get(routine, screen_rec::s_detail);
    progress.leave(0);
    for (;;) {
        const walk_stop stop = run_once(from, progress, kept);
        // A stop in front of `from` leads back up the form and is the caller's business: from 50,
        // a stop at 30 is returned, one at 60 is dealt with here.
        if (!stop.at_operation() || stop.operation() < from) return stop;
        reset_cbuf();
        const op_link operation = stop.operation();
        const op_code code = stop.code();
        if (code == op_confirm) return walk_ended;
        // The usual way on; pass_field changes it when the field leads into its ON ERROR.
        from = behind_input(operation);
        if (code == op_option) continue;
        if (!is_input_operation(code)) return stop;
        const accept_desc input = get_acc(operation, true);
        if (has_turn(input)) progress.reach(operation, operation);
        if (const auto known = progress.went_on.find(operation); known != progress.went_on.end()) {
            from = known->second.operation();
        } else {
            if (const walk_stop failed = pass_field(routine, input, progress, kept, from)) return failed;
            // Noted only once the field is in order or in its ON ERROR, so a later pass takes the
            // same way without checking again. A field that failed isn't noted and gets checked
            // anew.
            progress.went_on[operation] = walk_stop(from);
        }
        progress.leave(operation);
    }
}

// --- fields that follow their WHEN ---

static void enable(di_field* field, bool enabled) {
    // Nothing is sent to the display if the field is already in that state.
    if (enabled == !(field->flags & di_fld_disabled)) return;
    update_field(field, enabled ? di_upd_clear_bits : 0, di_fld_disabled, -1, -1, {});
}

static di_field* field_with_key(di_field_type type, op_link record) {
    // Fields and buttons carry the link of their record as key. The result may be null, which the
    // callers check.
    return find_field(scr->window, type, static_cast<di_key>(record), -1, -1);
}

// `enabled` carries the answer of a radio group's first button on to the others.
static void refresh_input(const accept_desc& input, bool& enabled) {
    const op_link condition = input.get(accept_rec::when);
    if (input.has(never_entered) || !input.has(accept_rec::show_value) || condition == 0) return;
    di_field* const field = field_with_key(di_any_type, input.key);
    if (!field) return;
    // A further button doesn't evaluate its own WHEN, so a whole group is enabled or disabled
    // together.
    if (!is_further_button(input)) enabled = condition_holds(condition);
    enable(field, enabled);
}

static void refresh_option(op_link option) {
    const op_link condition = table_get(option, option_rec::when);
    // An option that isn't permitted keeps its state, even if its WHEN holds.
    if (condition == 0 || !option_permitted(option)) return;
    if (di_field* const button = field_with_key(di_button_field, option))
        enable(button, condition_holds(condition));
}

void refresh_whens(op_link routine) {
    bool enabled = true;
    // Follows behind_input, not next_on_way: fields in an IF that doesn't hold need the right
    // state, too. What stands behind the CONFIRM isn't touched.
    for (op_link operation = table_get(routine, screen_rec::s_detail); operation != 0;
         operation = behind_input(operation)) {
        const int code = table_get(operation, op_record::code);
        if (code == op_confirm) return;
        if (code == op_option) refresh_option(option_of(operation));
        if (is_input_operation(code)) refresh_input(get_acc(operation, false), enabled);
    }
}
