#include "runtime/screens/entry/step_progress.h"

#include <iterator>
#include <utility>

#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/drawing.h"

step_progress::field_value* step_progress::find(const accept_desc& input) {
    const auto at = fields.find(input_storage(input));
    return at == fields.end() ? nullptr : &at->second;
}

step_progress::field_value& step_progress::value_of(const accept_desc& input) {
    if (field_value* const known = find(input)) return *known;
    const checked_value now = stored_value(input);
    return fields[input_storage(input)] = {.input = input.operation, .at_first = now, .left = now};
}

void step_progress::forget_changed() {
    std::erase_if(fields, [](const auto& field) {
        const accept_desc input = get_acc(field.second.input, false);
        return input_storage(input) != field.first || field.second.left != stored_value(input);
    });
}

// Another input may stand in its place by now.
static void remove_field(const accept_desc& input) {
    const window_place place = in_window(input.row, input.column);
    destroy_field(find_field_fp(scr->window, di_input_field, static_cast<di_key>(input.key), place.row,
                                place.column, 0, 0, 0));
    refresh_window();
}

void step_progress::begin_turn(const accept_desc& input) {
    field_value& value = value_of(input);
    value.input = input.operation;
    value.had_turn = value.was_reached = true;
    if (const auto aside = std::exchange(value.aside, {}); aside && value.left == stored_value(input))
        store_input(input, *aside);
    if (value.left != stored_value(input)) value.source = by_program;
}

void step_progress::end_turn(const accept_desc& input) {
    field_value* const value = find(input);
    if (value && value->had_turn) value->left = stored_value(input);
}

void step_progress::open_behind(op_link input) {
    went_on.erase(went_on.lower_bound(input), went_on.end());
    for (auto& [storage, value] : fields)
        if (value.input > input) value.had_turn = false;
}

// Not what the program has stored there since.
bool step_progress::take_back(const accept_desc& input, field_value& value) const {
    if (!is_new_record || value.had_turn || value.left != stored_value(input)) return false;
    value.source = by_default;
    if (value.left == value.at_first) return false;
    store_input(input, value.at_first);
    value.left = value.at_first;
    return true;
}

void step_progress::put_aside_behind(op_link from) {
    for (auto& [storage, value] : fields) {
        if (value.input <= from || !value.had_turn) continue;
        const accept_desc input = get_acc(value.input, false);
        if (!input.has(accept_rec::conditional | accept_rec::no_clear) || input_storage(input) != storage)
            continue;
        value.had_turn = false;
        checked_value typed = value.left;
        if (take_back(input, value)) value.aside = std::move(typed);
        clear_input(value.input, false);
    }
}

void step_progress::pass_by(const accept_desc& input) {
    field_value* const value = find(input);
    if (!value || value->input != input.operation) return;  // another input of the field has taken it
    value->had_turn = false;
    if (take_back(input, *value)) remove_field(input);  // also where it is shown with NO-CLEAR
}

bool step_progress::take_back_values() {
    bool has_changed = false;
    for (auto& [storage, value] : fields) {
        const accept_desc input = get_acc(value.input, false);
        if (input_storage(input) != storage || !take_back(input, value)) continue;
        remove_field(input);
        const auto behind = went_on.upper_bound(value.input);
        if (!value.was_reached || behind == went_on.begin()) continue;
        went_on.erase(std::prev(behind), went_on.end());  // the statements that have passed it by run again
        has_changed = true;
    }
    return has_changed;
}

void step_progress::note_end(op_link from, walk_stop end) {
    const bool leads_back = end == backed_out || re_enter != 0 || sub_screen != 0 ||
                            (end.at_operation() && end.operation() < from);
    if (!leads_back) went_on[from] = end;
}

bool step_progress::follows_default(const accept_desc& input) {
    const field_value* const value = is_new_record ? find(input) : nullptr;
    return value && value->source == by_default && value->left == stored_value(input);
}

bool step_progress::is_as_left(const accept_desc& input) {
    const field_value* const value = is_new_record ? nullptr : find(input);
    return value && value->left == stored_value(input);
}
