/*
 * Lets the user find a record by typing its key into the screen's own fields. `find` clears a
 * review list, then ask_for_key walks through the screen's accept operations, stops at those that
 * order the selection and notes in given_parts which parts were typed or fixed. A typed key goes
 * to position_at_key, which searches with the leading parts; the row keys go to step_out instead.
 * All of it works on the selection of the current screen, `scr`, and on the globals re_enter and
 * have_pending_key, through which help and input report back.
 */
#include "runtime/screens/lists/find.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "curses/curses.h"
#include "display/client/client_info.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/program/procedures.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/entry/cursor_movement.h"
#include "runtime/screens/entry/field_checks.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/help/help.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/show.h"
#include "runtime/statements/statements.h"

// An explicit order decides alone: a field that isn't in it is no key, whatever its item says.
// Only without one are the objects' items searched, and there the first item of the field decides
// by its order_key flag.
static const sel_item* ordering_item(op_link field) {
    const auto names_field = [&](const sel_item* item) { return item->field.field == field; };
    const sel_state& select = *scr->selection;
    if (!select.order.empty()) {
        const auto found = std::ranges::find_if(select.order, names_field);
        return found == select.order.end() ? nullptr : *found;
    }
    for (const sel_object* object : select.objects)
        if (const auto found = std::ranges::find_if(object->items, names_field); found != object->items.end())
            return (*found)->has(sel_item_rec::order_key) ? *found : nullptr;
    return nullptr;
}

// Gives 1 for an ascending part, -1 for a descending one and 0 for a field that isn't asked as
// key. A part with one_equality is left out, as is one whose condition doesn't hold at the moment.
int keyfield(op_link field, op_link when_chain) {
    const sel_item* const item = scr->selection ? ordering_item(field) : nullptr;
    if (!item || item->has(sel_item_rec::one_equality) || !condition_holds(when_chain)) return 0;
    return item->has(sel_item_rec::descending) ? -1 : 1;
}

static bool has_default(const accept_desc& input) {
    return input.custom->default_text || input.get(accept_rec::default_value) != 0;
}

// A read-only part without a default isn't fixed: nothing would give it a value, so the user is
// asked for it.
bool is_fixed_key_part(const accept_desc& input) {
    return input.has(accept_rec::suppress) || (input.has(accept_rec::read_only) && has_default(input));
}

namespace {

constexpr int ends_the_key = di_pending_close | di_pending_down;

// The parts of the key that have a value by themselves; all others still hold that of the record shown.
struct given_parts {
    std::vector<op_link> typed, fixed;  // fields

    // Behind the last typed part, and the program's own that follow it, a record can have any value.
    // Without a typed one the record shown is meant.
    int leading() const {
        // Take the order A, B, C, D with A typed and B and D fixed. A gives 1, B follows directly
        // and gives 2, C has nothing, and D no longer follows, so the result is 2. If only C is
        // typed the result is 3, and A and B count with the values of the record shown.
        if (typed.empty()) return sel_whole_key;
        int parts = 0;
        for (int place = 0; const sel_item* const item : scr->selection->order) {
            const op_link field = item->field.field;
            const bool follows = parts == place && std::ranges::count(fixed, field) != 0;
            ++place;
            if (follows || std::ranges::count(typed, field) != 0) parts = place;
        }
        return parts;
    }
    bool leave_open(op_link field) const {
        // With A typed in the order A, B, C one part leads, so B and C, at places 1 and 2, are
        // open and A isn't.
        const auto& order = scr->selection->order;
        const auto names_field = [&](const sel_item* item) { return item->field.field == field; };
        return std::ranges::find_if(order, names_field) - order.begin() >= leading();
    }
};

// How the user leaves the key fields.
enum class find_outcome { key_typed, cancelled, next_row, previous_row };

}  // namespace

static bool is_key(const accept_desc& input) {
    return keyfield(input.field(), input.get(accept_rec::when)) != 0;
}

// In place of the value of the record shown.
static bool offers_default(const accept_desc& input) {
    // Narrower than has_default: a default_text from the customisation isn't offered to the user
    // here.
    return input.get(accept_rec::default_value) != 0;
}

// Without a default the field keeps the value it has.
static void store_default_part(const accept_desc& input) {
    if (!has_default(input)) return;
    constexpr std::size_t size = 256;
    valid_default(input, put_default(input, size), true);
    show_field(input, true);
}

// True when the field is to be entered again.
static bool find_help(op_link routine, accept_desc& input, std::span<mode_entry> modes) {
    // ask_for_key has emptied the list of modes for the typing; help runs with the screen's own
    // list again. re_enter starts at 0, so that its value afterwards comes from the help that ran.
    const scoped_value list(scr->modes, modes);
    re_enter = 0;
    if (const std::optional<bool> answered = help_by_trigger(input)) {
        // re_enter_optional makes read_key_field show the stored value on the next round, where it
        // would otherwise put the default over it.
        if (*answered) re_enter = re_enter_optional;
        return true;
    }
    if (const op_link screen = input.get(accept_rec::help_screen)) {
        do_procedure(screen);
    } else if (const auto statements = on_key_statements(input, di_key_help)) {
        proc_group(routine, *statements, mode_rec::entry);
    } else {
        di_call_help(prg->help_file.empty() ? "talven" : prg->help_file, static_cast<int>(prg->help_id));
    }
    return re_enter != 0;
}

static input_end read_key_field(accept_desc& input) {
    // A read-only part that gets here has no default, and the user must be able to type it.
    input.flags &= ~accept_rec::read_only;
    const bool with_default = offers_default(input) && re_enter != re_enter_optional;
    if (with_default)
        show_default(input);
    else
        show_field_ex(input, true, display_item_rec::underline, value_stored, true);
    // A field with help of its own gets the help key back as the end of its input, and
    // enter_key_field then calls find_help.
    const scoped_value own_help(dont_help, has_own_help(input));
    const scoped_value mouse(x_mouse_allowed, 1);
    const input_end end = accept_field(input, with_default ? new_entry : free_movement, false, false, false);
    re_enter = 0;
    return end.key == di_key_lookup && is_pointed_at(input) ? input_end(di_key_help) : end;
}

// `input` is a copy, so the flag that read_key_field clears stays set in the caller's. Mouse and
// review keys that mean nothing in a key field just start the input again. A help key whose help
// doesn't ask for the field again ends it as unchanged, and ask_for_key then compares values to
// see whether the help chose one.
static input_end enter_key_field(op_link routine, accept_desc input, std::span<mode_entry> modes) {
    for (;;) {
        const input_end end = read_key_field(input);
        if (end.key == di_key_help && find_help(routine, input, modes)) continue;
        switch (end.key) {
            case di_key_mouse_select:
            case di_key_mouse_moved:
            case di_key_lookup:
            case di_key_review_click:
            case di_key_review_double_click: continue;
            default: show_field(input, true); return end.key == di_key_help ? accept_unchanged : end;
        }
    }
}

static bool is_asked(const accept_desc& input) {
    return !input.is_control() && is_key(input) && !is_fixed_key_part(input);
}

// Follows the links backwards past controls, fixed parts and fields that are no key. 0 means that
// the field was the first one asked for.
static op_link previous_key_field(const accept_desc& from) {
    for (op_link operation = from.get(accept_rec::previous); operation != 0;) {
        const accept_desc input = get_acc(operation, false);
        if (is_asked(input)) return operation;
        operation = input.get(accept_rec::previous);
    }
    return 0;
}

bool asks_for_key(op_link routine) {
    for (const auto operation :
         table_list(prg->table, table_get(routine, screen_rec::s_detail), op_record::next))
        if (table_get(operation, op_record::code) == op_accept && is_asked(get_acc(operation, false)))
            return true;
    return false;
}

// None for a key that leads to another field.
static std::optional<find_outcome> outcome_of(int key) {
    // The selection is set to its start or end first, so the step that step_out takes from there
    // reaches the first or last row.
    if (key == di_key_first_row || key == di_key_last_row)
        sel_restart(scr->selection, false, key == di_key_last_row);
    switch (key) {
        case di_key_cancel: return find_outcome::cancelled;
        case di_key_first_row:
        case di_key_down:
        case di_key_finish: return find_outcome::next_row;
        case di_key_last_row:
        case di_key_up:
        case di_key_previous: return find_outcome::previous_row;
        default: return {};
    }
}

// Without a list of modes nothing that is typed must pass the fields' edit checks.
static find_outcome ask_for_key(op_link routine, given_parts& given) {
    const scoped_value modes(scr->modes, {});
    bool finished = false;  // behind a typed value: the parts that follow aren't asked for
    op_link operation = table_get(routine, screen_rec::s_detail);
    while (operation != 0) {
        // The next operation is fetched before anything else, so each `continue` moves on; only a
        // key that leads back replaces it, at the end of the loop.
        const op_link here = std::exchange(operation, table_get(operation, op_record::next));
        if (table_get(here, op_record::code) != op_accept) continue;
        const accept_desc input = get_acc(here, true);
        if (!is_key(input)) continue;
        // This comes before the test of `finished`, because fixed parts behind the last typed one
        // must still be stored and noted for leading().
        if (is_fixed_key_part(input)) {
            store_default_part(input);
            if (has_default(input)) given.fixed.push_back(input.field());
            continue;
        }
        if (finished) continue;
        // The value of the record shown would look like a part of the key that has been begun.
        if (given.leave_open(input.field())) store_input(input, {.numeric = is_numeric(input.desc)});
        // Help can change the field without the input reporting a typed value, so the old value is
        // kept for comparison.
        const checked_value before = stored_value(input);
        const input_end end = enter_key_field(routine, input, modes.before);
        const bool has_value = end.how != accept_by_key;
        const bool chosen_in_help =
            (has_value || end.key == di_key_finish) && !stored_value(input).compares(cmp_equal, before);
        // A field that is entered again after going back is listed twice, which does no harm as
        // only its presence is tested. A field passed unchanged isn't listed.
        if (end.how == accept_stored || chosen_in_help) given.typed.push_back(input.field());
        // Once a part is typed, the finish key ends the key; with none typed it goes on to
        // outcome_of and means the next row. A default on display is stored only if its field lies
        // within the leading parts.
        if (end.key == di_key_finish && !given.typed.empty()) {
            have_pending_key = di_pending_close;
            if (!chosen_in_help && offers_default(input) && !given.leave_open(input.field()))
                store_default_part(input);
        }
        finished = (has_value || end.key == di_key_finish) && (have_pending_key & ends_the_key);
        if (has_value || finished) continue;
        if (const auto outcome = outcome_of(end.key)) return *outcome;
        // Going back from the first key field cancels the search.
        if ((operation = previous_key_field(input)) == 0) return find_outcome::cancelled;
    }
    return find_outcome::key_typed;
}

// What is typed only seeks a record: to the loops and steps around the screen that is one more read.
static find_outcome seek_by_key(op_link routine, given_parts& given) {
    // The image of the fields is taken only where a row_keeper needs it; otherwise the key is
    // asked for directly.
    object_info* const object = row_keeper::is_needed() ? primary_object(routine) : nullptr;
    if (!object) return ask_for_key(routine, given);
    const record_image before = image_of_fields(*object);
    const find_outcome outcome = ask_for_key(routine, given);
    count_as_read(*object, before);
    return outcome;
}

// Enter wants the key itself; the finish key is content with the next one.
static find_result position_at_key(op_link routine, const given_parts& given) {
    // The pending key is taken away here, so that it doesn't act again on what follows. If 1005 is
    // typed and missing, Enter reports it as not found, while the finish key takes the next row,
    // perhaps 1006.
    const bool or_next = std::exchange(have_pending_key, 0) & ends_the_key;
    const int result = sel_find_key(scr->selection, given.leading());
    scr->selection->flags |= sel_log_reset;
    set_scroll_bar(scroll_bar_middle);
    if (result == 0 || (or_next && get_next_row(routine) != no_row)) return find_result::found;
    message_str(text_of(runtime_text::not_found));
    clr_data(routine, 1);
    return find_result::not_found;
}

static find_result step_out(op_link routine, bool down) {
    if (has_review(routine)) {
        clr_rev(routine, 0, 0);
        if (down) set_review_line(-1);
    }
    if ((down ? get_next_row(routine) : get_prev_row(routine)) != no_row) return find_result::found;
    // In a review list the line is empty already, so only a screen without one has its fields
    // cleared.
    if (!has_review(routine)) clr_data(routine, 1);
    return find_result::not_found;
}

// A list on the help key may have gone through the same object.
static find_outcome ask_at_record(op_link routine, object_info& object, given_parts& given) {
    // Place and record must be noted before the user is asked, since help may move the object. A
    // typed key makes the return needless, as position_at_key searches anew. If return_to fails,
    // the file is positioned with the bytes of the record last seen, provided there are any.
    const record_place place = record_place_of(object);
    const std::vector<std::uint8_t> seen = as_last_seen(object);
    const find_outcome outcome = seek_by_key(routine, given);
    if (outcome == find_outcome::key_typed || !is_used_since(place)) return outcome;
    if (!return_to(place, seen, false) && !seen.empty()) pos_file(object, 0, std::vector(seen).data());
    forget_reads(place);
    return outcome;
}

find_result find(op_link routine) {
    if (has_review(routine)) {
        set_review_line(0);
        clr_rev(routine, 0, review_occurs(routine) - 1);
        arrowoff(routine);
    }
    if (!scr->selection) return find_result::cancelled;
    // The current row survives a cancelled search unless the screen is flagged find_for_currency.
    const bool keeps_row = has_current_row(routine) &&
                           !(table_get(routine, screen_rec::s_flags) & screen_rec::find_for_currency);
    withdraw_quick_links();
    re_enter = 0;
    given_parts given;
    object_info* const object = keeps_row ? primary_object(routine) : nullptr;
    switch (object ? ask_at_record(routine, *object, given) : seek_by_key(routine, given)) {
        case find_outcome::key_typed: return position_at_key(routine, given);
        case find_outcome::next_row: return step_out(routine, true);
        case find_outcome::previous_row: return step_out(routine, false);
        case find_outcome::cancelled: break;
    }
    // A part of the key may have been typed over.
    if (object) return find_result::cancelled_on_row;
    // Reached with a row to keep but no primary object to return to: the fields are filled from
    // the current row again, and only if that fails are they cleared.
    if (keeps_row && current_row_into_fields(routine)) return find_result::found;
    clr_data(routine, 1);
    return find_result::cancelled;
}
