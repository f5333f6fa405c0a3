#include "runtime/screens/entry/step_progress.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

#include "runtime/program/table_access.h"
#include "runtime/screens/entry/field_checks.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/drawing.h"

step_progress::field_values* step_progress::find(const accept_desc& input) {
    const auto at = fields.find(input_storage(input));
    return at == fields.end() ? nullptr : &at->second;
}

step_progress::field_values& step_progress::values_of(const accept_desc& input) {
    if (field_values* const known = find(input)) return *known;
    return fields[input_storage(input)] = {.input = input.operation, .now = {stored_value(input)}};
}

void step_progress::forget_changed() {
    std::erase_if(fields, [](const auto& field) {
        const accept_desc input = get_acc(field.second.input, false);
        return input_storage(input) != field.first || field.second.now.value != stored_value(input);
    });
}

// What the program has stored there since isn't taken back. False when it has left the field alone.
bool step_progress::note_program(const accept_desc& input, field_values& field) {
    checked_value stored = stored_value(input);
    if (stored == field.now.value) return false;
    field.now = {std::move(stored), by_program};
    field.before.clear();
    return true;
}

// --- the inputs of a field ---

// The buttons of a radio group are one input.
static op_link input_place(const accept_desc& input) {
    return input.radio_group != 0 ? table_get(input.radio_group, radio_group_rec::first) : input.operation;
}

// What the field held behind an input, which is what it held before the next one.
static step_progress::held_value& held_from(step_progress::field_values& field,
                                            std::map<op_link, step_progress::held_value>::iterator next) {
    return next == field.before.end() ? field.now : next->second;
}

// An element that the program chooses by a variable may be another one by now: what it holds stays.
static bool has_own_place(const accept_desc& input) {
    const op_link subscript = input.get(accept_rec::subscript);
    return subscript == 0 || (table_get(subscript, op_record::code) == op_push_literal &&
                              table_get(subscript, op_record::next) == 0);
}

// None when something else stands in its place by now.
static di_field* field_in_sight(const accept_desc& input) {
    di_field* const field = data_field_at(in_window(input.row, input.column), di_text_field);
    const bool is_own =
        field && (input.has(accept_rec::read_only) ? field->type == di_text_field
                                                   : field->key == static_cast<di_key>(input.key));
    return is_own ? field : nullptr;
}

void step_progress::put_aside(const accept_desc& input, field_values& field) {
    const auto turn = field.before.find(input.operation);
    held_value given = std::exchange(held_from(field, std::next(turn)), std::move(turn->second));
    field.before.erase(turn);
    if (field.now.value != stored_value(input)) store_input(input, field.now.value);
    di_field* const shown = field_in_sight(input);
    aside[input.operation] = {std::move(given), shown != nullptr};
    if (shown) update_field(shown, 0, 0, -1, -1, "");  // before the statements draw in its place
}

void step_progress::put_in(const accept_desc& input, const held_value& given) {
    field_values& field = values_of(input);
    if (note_program(input, field)) return;
    held_value& held = held_from(field, field.before.lower_bound(input.operation));
    const held_value before = std::exchange(held, given);
    field.before.emplace(input.operation, before);
    if (field.now.value != stored_value(input)) store_input(input, field.now.value);
}

// --- the turns ---

void step_progress::begin_turn(const accept_desc& input) {
    const op_link place = input_place(input);
    reach(place);
    for (further_page& page : pages)
        if (page.place == 0) page.is_due = true;  // the input's VALIDATIONS may call it again
    field_values& field = values_of(input);
    note_program(input, field);
    field.input = input.operation;
    while (is_new_record && !field.before.empty() && field.before.rbegin()->first > place)
        put_aside(get_acc(field.before.rbegin()->first, false), field);
    if (has_own_place(input)) field.before.try_emplace(place, field.now);
}

void step_progress::end_turn(const accept_desc& input) {
    field_values* const field = find(input);
    if (field) field->now.value = stored_value(input);
}

void step_progress::give_default(const accept_desc& input) {
    field_values& field = values_of(input);
    if (has_own_place(input)) field.before.try_emplace(input_place(input), field.now);
    store_default(input);
    field.now.value = stored_value(input);
}

void step_progress::note_users_value(const accept_desc& input) {
    went_on.erase(went_on.lower_bound(input.operation), went_on.end());
    values_of(input).now = {stored_value(input), by_user};
}

// Whether an IF may leave out that operation. None when it doesn't stand in the DETAIL itself.
static std::optional<bool> may_leave_out(op_link routine, op_link call) {
    op_link end = 0;  // the last operation that a condition may pass over
    for (const op_link operation :
         table_list(prg->table, table_get(routine, screen_rec::s_detail), op_record::next)) {
        if (operation == call) return call <= end;
        switch (table_get(operation, op_record::code)) {
            case op_if:
                end = std::max<op_link>(end, table_get(operation, op_if_operands::false_target));
                break;
            case op_jump: end = std::max<op_link>(end, table_get(operation, op_jump_operands::target)); break;
            case op_switch: end = ~op_link{}; break;
            default: break;
        }
    }
    return std::nullopt;
}

void step_progress::leave(op_link from) {
    if (is_new_record) put_aside_behind(from);
}

void step_progress::begin_again() {
    leave(0);
    for (auto& [operation, given] : aside) given.is_shown = false;
}

void step_progress::put_aside_behind(op_link from) {
    for (auto& [storage, field] : fields) {
        std::vector<op_link> behind;
        for (auto turn = field.before.upper_bound(from); turn != field.before.end(); ++turn)
            behind.insert(behind.begin(), turn->first);
        for (const op_link operation : behind) {
            const accept_desc input = get_acc(operation, false);
            const bool may_be_left_out =
                is_new_record ? input.has(accept_rec::conditional) || input.get(accept_rec::when) != 0
                              : may_leave_out(scr->routine, operation).value_or(false);
            if (!may_be_left_out || input_storage(input) != storage) continue;
            if (note_program(input, field)) break;
            put_aside(input, field);
        }
    }
}

void step_progress::drop_correction(const accept_desc& input) {
    field_values* const field = is_new_record ? nullptr : find(input);
    if (!field || field->input != input.operation || field->now.value != stored_value(input)) return;
    const auto turn = field->before.find(input.operation);
    if (turn == field->before.end()) return;
    store_input(input, turn->second.value);
    if (when(input.get(accept_rec::when))) {  // only the typed value itself closes it
        store_input(input, field->now.value);
        return;
    }
    field->now = std::move(turn->second);
    field->before.erase(turn);
}

void step_progress::reach(op_link stop, op_link last_ahead) {
    if (aside.empty()) return;
    for (auto at = aside.begin(); at != aside.end() && at->first <= last_ahead; at = aside.erase(at)) {
        const accept_desc input = get_acc(at->first, true);
        if (at->first >= stop) {
            put_in(input, at->second.held);
            if (at->second.is_shown) show_field(input, false);
            continue;
        }
        if (di_field* const field = field_in_sight(input); field && field->type == di_input_field)
            destroy_field(field);
        went_on.erase(went_on.lower_bound(stop), went_on.end());  // may have counted with it
    }
    refresh_window();
}

void step_progress::note_end(op_link from, walk_stop end) {
    const bool leads_back = end == backed_out || re_enter != 0 || sub_screen != 0 ||
                            (end.at_operation() && end.operation() < from);
    if (!leads_back) went_on[from] = end;
}

bool step_progress::follows_default(const accept_desc& input) {
    const field_values* const field = is_new_record ? find(input) : nullptr;
    return field && field->now.source == by_default && field->now.value == stored_value(input);
}

bool step_progress::is_as_left(const accept_desc& input) {
    const field_values* const field = is_new_record ? nullptr : find(input);
    return field && field->now.value == stored_value(input);
}

// --- further pages ---

// Else a library has the page: its fields are its own, and it gives values back by its RETURNING.
static bool is_in_current_table(const std::uint8_t* operation) {
    return operation >= head && operation < head + head_length;
}

further_page& step_progress::page_of(const std::uint8_t* call) {
    const auto known = std::ranges::find_if(pages, [&](const further_page& page) {
        return page.call == call && page.is_due && (page.place == 0) == (runs_from == 0);
    });
    if (known != pages.end()) {
        known->is_due = false;
        known->come_back();
        return *known;
    }
    further_page page{.call = call, .place = runs_from};
    if (runs_from != 0 && is_in_current_table(call)) {
        const auto operation = static_cast<op_link>(call - head);
        const std::optional<bool> in_detail = may_leave_out(scr->caller->routine, operation);
        page.may_be_left_out = in_detail.value_or(is_new_record);
        if (in_detail) page.place = operation;
    }
    return pages.emplace_back(std::move(page));
}

walk_stop step_progress::run(op_link from, const std::function<walk_stop()>& statements) {
    for (further_page& page : pages) {
        if (page.place == 0) continue;
        page.is_due = from != 0 && page.place >= from;
        if (page.is_due) page.put_aside();
    }
    if (from != 0 && !is_new_record) put_aside_behind(from);
    const scoped_value running(runs_from, from);
    const walk_stop stop = statements();
    for (auto page = pages.begin(); page != pages.end();) {
        const auto due = page++;
        if (due->place == 0 || !std::exchange(due->is_due, false)) continue;
        const bool lies_ahead = stop == backed_out || (stop.at_operation() && stop.operation() < due->place);
        if (lies_ahead || !due->may_be_left_out) {
            due->come_back();
        } else {
            due->drop();
            pages.erase(due);
        }
    }
    return stop;
}

void step_progress::leap_over(op_link operation) {
    if (is_input_operation(table_get(operation, op_record::code))) {
        if (when(get_acc(operation, false).get(accept_rec::when))) reach(operation, operation);
        return;
    }
    for (further_page& page : pages)
        if (page.place == operation && std::exchange(page.is_due, false)) page.come_back();
}

void further_page::note_values() {
    values.clear();
    if (!is_in_current_table(call)) return;
    for (const auto& [storage, field] : progress.fields) {
        if (field.before.empty()) continue;
        accept_desc input = get_acc(field.before.begin()->first, false);
        if (input_storage(input) != storage || is_local(table_at(input.field()))) continue;
        checked_value given = stored_value(input);
        values.push_back({std::move(input), field.before.begin()->second.value, std::move(given)});
    }
    for (const further_page& page : progress.pages)
        values.insert(values.end(), page.values.begin(), page.values.end());
}

void further_page::show() const {
    for (const given_value& value : values) show_field(value.input, true);
}

void further_page::put_aside() {
    if (!may_be_left_out) return;
    std::erase_if(values, [](const given_value& value) { return value.given != stored_value(value.input); });
    for (const given_value& value : values) store_input(value.input, value.before);
}

void further_page::come_back() {
    if (!may_be_left_out) return;
    for (const given_value& value : values)
        if (value.before == stored_value(value.input)) store_input(value.input, value.given);
}

void further_page::drop() {
    for (const given_value& value : values)
        if (di_field* const field = field_in_sight(value.input))
            field->type == di_input_field ? destroy_field(field)
                                          : void(update_field(field, 0, 0, -1, -1, ""));
    refresh_window();
}
