/*
 * Keeps, for each storage that inputs write to, the value it holds now, where that came from, and
 * a chain of turns with what it held before each input. Going back moves a turn into `aside` by
 * put_aside(), which restores the earlier value; reaching the input again moves it back by
 * put_in(). begin_turn() and end_turn() frame an input, while run() and validate() frame
 * statements and settle afterwards the pages and loop lines that weren't reached. A stored value
 * that differs from `now` counts as the program's, so `now` has to be brought up to date after a
 * store made for the user.
 */
#include "runtime/screens/entry/step_progress.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>
#include <vector>

#include "lib/text.h"
#include "runtime/assignments.h"
#include "runtime/program/table_access.h"
#include "runtime/screens/entry/field_checks.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/showing/record_fields.h"

step_progress::field_values* step_progress::find(const accept_desc& input) {
    const auto at = fields.find(input_storage(input));
    return at == fields.end() ? nullptr : &at->second;
}

step_progress::field_values& step_progress::values_of(const accept_desc& input) {
    if (field_values* const known = find(input)) return *known;
    return fields[input_storage(input)] = {.input = input, .now = {stored_value(input)}};
}

void step_progress::forget_changed() {
    // A subscript may have changed since, so that the input leads to another storage than the one
    // it is noted under.
    std::erase_if(fields, [](const auto& field) {
        const accept_desc& input = field.second.input;
        return input_storage(input) != field.first || field.second.now.value != stored_value(input);
    });
}

// What the program has stored there since isn't taken back. False when it has left the field alone.
bool step_progress::note_program(const accept_desc& input, field_values& field) {
    checked_value stored = stored_value(input);
    if (stored == field.now.value) return false;
    field.now = {std::move(stored), by_program};
    // With 5 noted and 8 stored, 8 becomes `now`. Dropping the turns keeps a later put_aside()
    // from bringing back what was there before the program's value.
    field.turns.clear();
    return true;
}

// --- the inputs of a field ---

// The buttons of a radio group are one input.
static op_link input_place(const accept_desc& input) {
    return input.radio_group != 0 ? table_get(input.radio_group, radio_group_rec::first) : input.operation;
}

// What the field held behind an input, which is what it held before the next one.
static step_progress::held_value& held_from(step_progress::field_values& field,
                                            std::map<op_link, step_progress::turn>::iterator next) {
    // With turns at 10 and 20 that began with 1 and 2, and 3 held now, the input at 10 gave 2,
    // kept in the turn at 20, and the one at 20 gave 3.
    return next == field.turns.end() ? field.now : next->second.before;
}

// Outside a loop, an element that the program chooses by a variable may be another one by now: what it holds
// stays.
static bool has_own_place(const accept_desc& input) {
    const op_link subscript = input.get(accept_rec::subscript);
    // A subscript of one literal and nothing more means the same element whenever it is worked
    // out.
    return subscript == 0 || input.element != 0 ||
           (table_get(subscript, op_record::code) == op_push_literal &&
            table_get(subscript, op_record::next) == 0);
}

di_field* field_in_sight(const accept_desc& input) {
    di_field* const field = data_field_at(in_window(input.row, input.column), di_text_field);
    // Another input may be drawn at the same place, hence the comparison of keys. A read-only
    // input has a plain text field there instead.
    const bool is_own =
        field && (input.has(accept_rec::read_only) ? field->type == di_text_field
                                                   : field->key == static_cast<di_key>(input.key));
    return is_own ? field : nullptr;
}

static void clear_from_sight(const accept_desc& input) {
    if (di_field* const field = field_in_sight(input); field && field->type == di_input_field)
        destroy_field(field);
}

// Else it has been shown since, as it is closed now.
static bool is_empty_in_sight(const accept_desc& input) {
    di_field* const field = field_in_sight(input);
    return field && strip_trail(text_in_sight(*field)).empty();
}

step_progress::turns::iterator step_progress::put_aside(field_values& field, turns::iterator at) {
    const auto [operation, given] = std::move(*at);
    const auto next = field.turns.erase(at);
    // Takes one turn out of the chain: what the input gave goes aside, and what it found takes
    // that place. With turns at 10 and 20 that began with 1 and 2, and 3 now, taking out 20 leaves
    // 2 as `now`; taking out 10 leaves 3 and makes 1 the start of 20.
    held_value held = std::exchange(held_from(field, next), given.before);
    if (field.now.value != stored_value(given.input)) store_input(given.input, field.now.value);
    // Before the statements draw in its place. The lines of a loop stay in sight until it has ended.
    di_field* const shown = given.pass == 0 ? field_in_sight(given.input) : nullptr;
    aside[{operation, input_storage(given.input)}] = {given.input, std::move(held), given.pass,
                                                      shown != nullptr};
    if (shown) update_field(shown, 0, 0, -1, -1, "");
    return next;
}

void step_progress::put_in(const given_value& given) {
    field_values& field = values_of(given.input);
    // A value that the program has stored meanwhile wins. The given one is then lost, as the
    // callers erase it from `aside`.
    if (note_program(given.input, field)) return;
    const op_link place = input_place(given.input);
    held_value& held = held_from(field, field.turns.lower_bound(place));
    field.turns.emplace(place, turn{given.input, std::exchange(held, given.held), given.pass});
    if (field.now.value != stored_value(given.input)) store_input(given.input, field.now.value);
}

void step_progress::put_aside_behind(op_link from, const std::function<bool(const turn&)>& may_be_left_out) {
    for (auto& [storage, field] : fields) {
        for (auto at = field.turns.end(); at != field.turns.upper_bound(from);) {
            if (!may_be_left_out((--at)->second)) continue;
            // note_program() has cleared the turns, so `at` is no longer valid.
            if (note_program(at->second.input, field)) break;
            at = put_aside(field, at);
        }
    }
}

bool step_progress::come_back(op_link place, const std::uint8_t* storage) {
    const auto given = aside.find({place, storage});
    if (given == aside.end()) return false;
    put_in(given->second);
    aside.erase(given);
    return true;
}

// --- the turns ---

void step_progress::begin_turn(const accept_desc& input) {
    const op_link place = input_place(input);
    if (pass != 0) return begin_line(of_this_element(input), place);
    reach(place);
    for (further_page& page : pages)
        if (page.place == 0) page.is_due = true;  // what belongs to the input may call it again
    field_values& field = values_of(input);
    note_program(input, field);
    field.input = input;
    // A correction shows there what a later input of the field has given.
    held_value before = field.now;
    // Later turns of the same field are undone from the last one back. In a new record they go
    // aside, to return when reached; otherwise they are dropped and the field keeps its value,
    // while `before` goes back to what the earliest of them found.
    while (!field.turns.empty() && field.turns.rbegin()->first > place) {
        const auto last = std::prev(field.turns.end());
        if (is_new_record) {
            put_aside(field, last);
            before = field.now;
        } else {
            before = std::move(last->second.before);
            field.turns.erase(last);
        }
    }
    if (has_own_place(input)) field.turns.try_emplace(place, turn{input, std::move(before)});
}

// What the user has entered behind it in this pass comes back when he reaches that.
void step_progress::begin_line(const accept_desc& input, op_link place) {
    put_aside_behind(place, [&](const turn& behind) { return behind.pass >= pass; });
    const bool comes_back = come_back(place, input_storage(input));
    field_values& field = values_of(input);
    note_program(input, field);
    field.input = input;
    if (field.is_shared) return;
    const auto [at, is_first] = field.turns.try_emplace(place, turn{input, field.now, pass});
    if (is_first) return;
    at->second.is_again = comes_back || at->second.pass == pass;
    at->second.pass = pass;
    if (at->second.is_again) return;
    // The turn stems from another pass and nothing was put aside for this one, so the lines write
    // to one field and not to an element each. From now on begin_line() gives it no turns.
    field.is_shared = true;
    field.turns.erase(at);
}

void step_progress::end_turn(const accept_desc& input) {
    field_values* const field = find(input);
    if (field) field->now.value = stored_value(input);
}

void step_progress::give_default(const accept_desc& input) {
    field_values& field = values_of(input);
    if (has_own_place(input)) field.turns.try_emplace(input_place(input), turn{input, field.now});
    store_default(input);
    field.now.value = stored_value(input);
}

void step_progress::note_users_value(const accept_desc& input) {
    // The ends noted from here on were reached with the old value.
    went_on.erase(went_on.lower_bound(input.operation), went_on.end());
    values_of(input).now = {stored_value(input), by_user};
}

void step_progress::leave(op_link from) {
    if (!is_new_record || pass != 0) return;
    put_aside_behind(from, [](const turn& behind) { return behind.may_be_left_out(); });
    for (further_page& page : pages)
        if (page.place > from) page.leave();
}

void step_progress::begin_again() {
    leave(0);
    // reach() then puts the values back without drawing them.
    for (auto& [place, given] : aside) given.is_shown = false;
}

void step_progress::pass_closed(const accept_desc& input) {
    const input_and_storage itself{input_place(input), input_storage(input)};
    if (pass == 0) {
        field_values* const field = find(input);
        if (!field || !field->turns.contains(itself.first) || note_program(input, *field)) return;
        // Tries the condition without the typed value. If it holds then, that value is what closed
        // the input, and it comes back; if not, it is dropped below.
        put_aside(*field, field->turns.find(itself.first));
        // Only the typed value itself closes it.
        if (when(input.get(accept_rec::when))) return void(come_back(itself.first, itself.second));
    }
    aside.erase(itself);
}

bool step_progress::has_turn_before(op_link place, const std::uint8_t* storage) const {
    const auto field = fields.find(storage);
    return field != fields.end() && !field->second.turns.empty() &&
           field->second.turns.begin()->first < place;
}

void step_progress::reach(op_link stop, op_link last_ahead) {
    if (pass != 0) return;
    for (further_page& page : pages)
        if (page.place <= last_ahead) page.reach();
    if (aside.empty()) return;
    // In the order of the operations up to `last_ahead`: what lies before `stop` was passed over
    // and is dropped, and what lies at it or behind is put in, though in a new record it waits
    // while an earlier input has given the field its value. With `stop` and `last_ahead` both 50,
    // 30 is dropped, 50 is put in or waits, and 70 stays aside.
    for (auto at = aside.begin(); at != aside.end() && at->first.first <= last_ahead;) {
        const auto [place, storage] = at->first;
        if (place > stop && is_new_record && has_turn_before(place, storage)) {
            ++at;  // until he reaches it, the field holds what that one has given
            continue;
        }
        if (place >= stop) {
            put_in(at->second);
            if (at->second.is_shown) show_field(get_acc(place, true), false);
        } else {
            const accept_desc& input = at->second.input;
            if (is_empty_in_sight(input))
                input.has(accept_rec::conditional) ? clear_from_sight(input) : show_field(input, false);
            went_on.erase(went_on.lower_bound(stop), went_on.end());  // may have counted with it
        }
        at = aside.erase(at);
    }
    refresh_window();
}

void step_progress::note_end(op_link from, walk_stop end) {
    // An end that leads back, or one with a re-entry or a sub screen asked for, isn't kept as the
    // way on from here.
    const bool leads_back = end == backed_out || re_enter != 0 || sub_screen != 0 ||
                            (end.at_operation() && end.operation() < from);
    if (leads_back)
        went_on.erase(from);  // a loop's lines may count another way by now
    else
        went_on[from] = end;
}

bool step_progress::follows_default(const accept_desc& input) {
    const field_values* const field = is_new_record ? find(input) : nullptr;
    return field && field->now.source == by_default && field->now.value == stored_value(input);
}

bool step_progress::is_as_left(const accept_desc& input) {
    const field_values* const field = is_new_record ? nullptr : find(input);
    return field && field->now.value == stored_value(input);
}

bool step_progress::holds_users_line(const accept_desc& input) {
    const field_values* const field = pass != 0 ? find(input) : nullptr;
    if (!field || field->now.source != by_user) return false;
    const auto at = field->turns.find(input_place(input));
    return at != field->turns.end() && at->second.is_again;
}

// --- statements ---

static bool lies_ahead(walk_stop stop, op_link place) {
    return stop == backed_out || (stop.at_operation() && stop.operation() < place);
}

// What the user has entered there is dropped where a loop hasn't come to it any more.
void step_progress::end_loops(walk_stop stop) {
    for (auto at = aside.begin(); at != aside.end();) {
        // Entries of pass 0 don't belong to a loop and stay aside for reach().
        if (at->second.pass == 0) {
            ++at;
            continue;
        }
        if (lies_ahead(stop, at->first.first))
            put_in(at->second);
        else
            clear_from_sight(at->second.input);
        at = aside.erase(at);
    }
    refresh_window();
}

walk_stop step_progress::run(op_link from, const std::function<walk_stop()>& statements) {
    if (runs_from != 0) return statements();  // behind a field of a loop
    // Pages and loop lines behind `from` are put aside before the statements run. Those not
    // reached are settled afterwards by where `stop` leads: with a stop at 30, a page at 50 lies
    // ahead again and comes back.
    expect_pages([&](const further_page& page) { return from != 0 && page.place >= from; });
    if (from != 0)
        put_aside_behind(from, [&](const turn& behind) {
            return behind.pass != 0 || (!is_new_record && behind.input.has(accept_rec::conditional));
        });
    const scoped_value running(runs_from, from);
    passes = 0;
    const walk_stop stop = statements();
    end_pages([&](const further_page& page) { return lies_ahead(stop, page.place); });
    end_loops(stop);
    return stop;
}

// F4 and the arrows pass over the lines ahead, which then keep what was typed there: a total counts with
// that.
walk_stop step_progress::validate_line(const accept_desc& input,
                                       const std::function<walk_stop()>& validations) {
    const op_link here = input_place(input);
    std::vector<std::pair<input_and_storage, checked_value>> lent;  // with what the field holds until then
    for (auto& [at, given] : std::views::reverse(aside)) {
        const bool is_ahead =
            given.pass > pass || (at.first > here && (given.pass == pass || given.pass == 0));
        checked_value stored = stored_value(given.input);
        // Where the field doesn't hold what was noted, the program has changed it or another line
        // has already lent its value, and nothing is lent.
        if (!is_ahead || values_of(given.input).now.value != stored) continue;
        store_input(given.input, given.held.value);
        lent.emplace_back(at, std::move(stored));
    }
    const walk_stop stop = validations();
    for (const auto& [at, before] : lent) {
        const auto known = aside.find(at);
        if (known == aside.end()) continue;
        given_value& given = known->second;
        checked_value left = stored_value(given.input);
        // Say 7 was lent over 0. If 7 is still there, 0 goes back; if the VALIDATIONS made it 9, 9
        // stays in the field and becomes what is held for the line.
        if (left == given.held.value)
            store_input(given.input, before);
        else
            given.held = {std::move(left), by_program};
    }
    return stop;
}

walk_stop step_progress::validate(const accept_desc& input, const std::function<walk_stop()>& validations) {
    if (runs_from != 0) return is_new_record ? validations() : validate_line(input, validations);
    expect_pages([&](const further_page& page) { return page.validates == input.operation; });
    const scoped_value running(validates, input.operation);
    const noted_assignments set;
    const walk_stop stop = validations();
    if (!is_new_record) forget_given(set, input_place(input));
    end_pages([&](const further_page&) { return stop != walk_ended; });
    return stop;
}

void step_progress::forget_given(const noted_assignments& set, op_link from) {
    for (auto& [storage, field] : fields) {
        const bool is_behind = !field.turns.empty() && field.turns.rbegin()->first > from;
        const bool has_ended = from == 0 && is_local(table_at(field.input.field()));  // with its page
        if (!is_behind || field.is_in_loop() || !set.have_filled(storage) || has_ended) continue;
        // An assignment of the very value that the field held shows no difference to
        // note_program(), so `set` has to tell of it: the value is the program's from then on, and
        // no turn may take it back. A different value is left to note_program().
        if (field.now.value == stored_value(field.input)) field.turns.clear();
    }
    for (further_page& page : pages)
        if (!page.is_in_library) page.progress.forget_given(set, 0);
}

// For an operation that is passed over: what was put aside there goes back in, so that it counts
// although nobody stops at it. An input whose WHEN doesn't hold is left as it is.
void step_progress::leap_over(op_link operation) {
    if (is_input_operation(table_get(operation, op_record::code))) {
        const accept_desc input = get_acc(operation, false);
        if (!when(input.get(accept_rec::when))) return;
        if (pass != 0)
            come_back(operation, input_storage(input));
        else
            reach(operation, operation);
        return;
    }
    // The lines of a loop stand before what follows it.
    const op_link next = table_get(operation, op_record::next);
    for (auto line = aside.lower_bound({operation, nullptr});
         line != aside.end() && (next == 0 || line->first.first < next); line = aside.erase(line))
        put_in(line->second);
    // Taking the mark off keeps end_pages() from dropping the page as one that wasn't called.
    for (further_page& page : pages)
        if (page.place == operation && std::exchange(page.is_due, false)) page.come_back();
}
