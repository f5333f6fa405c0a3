// Each turn of the walk takes one input operation and says where to go on: with the same one, another one, or
// an operation that is none and so ends the walk. Statements that run in between may send it anywhere.
#include "runtime/screens/entry/field_entry.h"

#include <optional>
#include <utility>

#include "curses/curses.h"
#include "lib/text.h"
#include "lib/values/value_stack.h"
#include "runtime/functions/functions.h"
#include "runtime/program/procedures.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/entry/cursor_movement.h"
#include "runtime/screens/entry/field_checks.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/entry/pending_keys.h"
#include "runtime/screens/entry/step_progress.h"
#include "runtime/screens/help/help.h"
#include "runtime/screens/lists/find.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/record_fields.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/forms.h"
#include "runtime/screens/steps/step_record.h"

namespace {

using rec = accept_rec;
using maybe_stop = std::optional<walk_stop>;  // none: the turn goes on

constexpr int closed = rec::suppress | rec::read_only;
constexpr int button_pending = di_pending_clicked | di_pending_hot_key;

std::uint32_t inputs_asked = 0;

struct entry_walk {
    const op_link routine;
    const int mode;
    bool* const changed;
    bool going_back, redisplay;
    step_progress* const progress;
    bool by_mouse = false;
    bool whens_stale = true;
    op_link chosen_for = 0;   // the input whose own help has given it a value
    op_link refused_for = 0;  // the input whose refused value its own help has left as it is
    op_link keeps_value = 0;  // the input that Enter alone leaves as it is, until another has its turn
    op_link accepted_for = 0;
    checked_value accepted = {};  // what that input held before a value that its VALIDATIONS have refused

    // Of this turn
    accept_desc input = {};
    bool is_refused = false;  // what it holds; it must be entered again
    op_link field_before = 0;
    int pending_before = 0;

    walk_stop turn(op_link operation);

  private:
    walk_stop again() const { return walk_stop(input.operation); }
    walk_stop onwards() const { return walk_stop(behind_input(input.operation)); }
    walk_stop error_block() const { return walk_stop(table_get(input.operation, op_record::next)); }
    bool is_on_form() const { return progress && is_form(routine) && mode == free_movement; }
    // The fields of a loop, whose statements go on behind each line; or of VALIDATIONS and the like.
    bool is_in_group() const { return !progress || progress->pass != 0; }
    // In a loop of a form, where the user finds again what he has entered there.
    bool keeps_line() const {
        return progress && is_form(routine) && mode != free_movement && progress->holds_users_line(input);
    }
    op_link statements() const { return table_get(routine, screen_rec::s_detail); }
    walk_stop run(op_link chain) const;
    walk_stop run_before() const;
    void leave_field(bool with_value);
    bool moves_by_place() const { return mode == free_movement && !input.has(rec::conditional); }
    bool pending_key_goes_back() const {
        return (have_pending_key & (di_pending_up | di_pending_back_tab)) && mode != free_movement &&
               !is_form(routine);
    }
    void note_change() {
        whens_stale = true;
        if (changed) *changed = true;
    }

    maybe_stop serve_pending_key();
    maybe_stop pass_over();
    bool trigger_refuses_value() const;
    walk_stop finish_from(walk_stop from) const;
    maybe_stop finish_field(const seen_text& in_sight);
    walk_stop enter_field();
    void show_for_input();
    bool takes_new_value(input_end end) const;
    std::optional<input_end> take_unchanged(input_end end) const;
    input_end read_key();
    bool may_leave(input_end end) const;
    bool give_own_help();
    walk_stop after_enter(bool stored);
    walk_stop end_in_line();
    walk_stop backwards();
    walk_stop after_finish_key();
    walk_stop after_mouse();
    walk_stop after_button(int hot_key, int pending_kind) const;
    walk_stop act_on(input_end end);
    walk_stop act_on_key(int key);
};

}  // namespace

static bool goes_back(int key) {
    return key == di_key_up || key == di_key_left || key == di_key_back_tab;
}

static bool finishes(int key) {
    return key == di_key_finish || key == di_key_close ||
           (key == di_key_field_clicked && x_field_id == di_ok_button_key);
}

static bool is_empty(const checked_value& value) {
    return value.compares(cmp_equal, {.numeric = value.numeric});
}

static walk_stop cancelled() {
    escape = 1;
    re_enter = 0;
    return backed_out;
}

// A screen that the user has left for good takes the step with it.
static walk_stop unless_left(walk_stop stop) {
    return stop == walk_ended && std::exchange(sub_screen, 0) ? cancelled() : stop;
}

walk_stop entry_walk::run(op_link chain) const {
    const seen_value seen(input);
    const walk_stop stop = unless_left(proc_group(routine, chain, mode & mode_rec::entry));
    if (stop != backed_out) seen.renew();
    return stop;
}

walk_stop entry_walk::run_before() const {
    if (have_pending_key & button_pending) return walk_ended;
    return unless_left(is_on_form() ? run_before_accept(routine, input, *progress)
                                    : proc_group(routine, input.get(rec::before), mode & mode_rec::entry));
}

// --- before the input ---

maybe_stop entry_walk::serve_pending_key() {
    if (have_pending_key == 0 || scr->field == 0) return std::nullopt;
    if (re_enter == re_enter_mandatory && !pending_key_goes_back()) {
        have_pending_key = 0;
        return std::nullopt;
    }
    re_enter = 0;
    const walk_stop target = proc_pending_key(redisplay);
    if (!target) return std::nullopt;
    going_back = true;
    return target;
}

maybe_stop entry_walk::pass_over() {
    const bool returning = going_back || re_enter != 0;
    if (when(input.get(rec::when)) && !input.has(rec::from_display) && !(returning && input.has(closed)))
        return std::nullopt;
    if (!returning) {
        show_passed(input, progress);
        return onwards();
    }
    if (const op_link previous = input.get(rec::previous)) return walk_stop(previous);
    return std::exchange(going_back, false) ? again() : cancelled();
}

bool entry_walk::trigger_refuses_value() const {
    if (!scr->customisation || call_accept_trigger(scr->customisation, input, trigger_after_accept))
        return false;
    re_enter = re_enter_mandatory;
    return true;
}

// Statements that send the user back to an earlier field end the finishing.
walk_stop entry_walk::finish_from(walk_stop from) const {
    const auto statements = [&] { return proc_behind(input.operation, from.operation()); };
    const walk_stop stop = progress ? progress->run(from.operation(), statements) : statements();
    if (stop.at_operation() && stop.operation() < input.operation) stop_finishing();
    return stop;
}

// After the finish key, the fields that need no input take their defaults, or keep what they hold.
maybe_stop entry_walk::finish_field(const seen_text& in_sight) {
    const bool passes_line = (scr->flags & frame_finishing) || finish_key_pending() ||
                             (progress && progress->passes_lines && re_enter == 0);
    if (mode == free_movement && is_in_group() && passes_line) {
        show_passed(input, progress);
        return onwards();
    }
    if (!(scr->flags & frame_finishing)) return std::nullopt;
    if (mode == free_movement) {  // of a form, behind a loop
        const walk_stop stop = after_finish_key();
        show_field(input, true);
        in_sight.ask_again_if_replaced();
        return stop;
    }
    const bool keeps = keeps_line();
    if (!keeps && !input.has(rec::optional | closed)) return std::nullopt;
    const bool has_error_block = error_block_end(input.operation) != 0;
    const check_result checked = keeps ? valid_as_stored(input, has_error_block) : store_default(input);
    if (checked == check_refused || (checked == check_overruled && !has_error_block)) return std::nullopt;
    show_passed(input, nullptr);
    in_sight.ask_again_if_replaced();
    leave_field(false);
    if (checked == check_overruled) return finish_from(error_block());
    walk_stop stop = run(input.get(rec::validations));
    if (stop == walk_ended && trigger_refuses_value()) stop = again();
    if (stop == walk_ended) return finish_from(onwards());
    stop_finishing();
    return stop;
}

// --- the input ---

void entry_walk::show_for_input() {
    using look = display_item_rec;
    if (is_form(routine) && std::exchange(whens_stale, false)) refresh_whens(routine);
    going_back = false;
    scr->flags &= ~frame_finishing;
    if (scr->shown_in_pass) *scr->shown_in_pass += text_format("asked %u\n", ++inputs_asked);
    field_before = std::exchange(scr->field, input.operation);
    if (mode != free_movement && re_enter >= 0)
        show_field_ex(input, false, 0, value_triggered_default, true);
    else if (!input.has(rec::blank))
        show_field_ex(input, false, look::underline | (input.attributes & look::dim), value_stored, false);
}

bool must_be_new(const accept_desc& input) {
    return (scr->mode_flags() & mode_rec::duplicate) && input.has(rec::look_up_not) && !input.has(closed);
}

// On a form also Enter alone takes a new record's value, which statements behind the field may count with.
bool entry_walk::takes_new_value(input_end end) const {
    if (end.how != accept_unchanged) return false;
    const bool is_new = is_on_form() && progress->is_new_record && !input.has(closed) && !input.is_control();
    return is_new || must_be_new(input);
}

// A value from the field's own help is taken by every key that leaves the field forwards, as by Enter, and on
// a form by all. Where Enter keeps the value, as on the way back from the CONFIRM, the finish key does it,
// too. None when it is refused.
std::optional<input_end> entry_walk::take_unchanged(input_end end) const {
    const int key = end.key;
    const bool leads_on = (mode != free_movement && finishes(key)) ||
                          (keeps_line() && (key == di_key_down || key == di_key_right));
    const bool is_chosen = re_enter == re_enter_optional && (chosen_for == input.operation || leads_on);
    if (end.how != accept_by_key && end.how != accept_unchanged) return end;
    if (!is_chosen && !takes_new_value(end)) return end;
    if (mode != free_movement && goes_back(key)) return end;
    if (end.how == accept_by_key) end = exit_key_pending(key);
    if (end.how == accept_by_key) return end;
    if (!moves_by_place() && (key == di_key_down || key == di_key_right) && !on_key_listed(input, key))
        have_pending_key = 0;
    const check_result checked = valid_as_stored(input, error_block_end(input.operation) != 0);
    if (checked == check_passed) return is_chosen ? accept_stored : accept_unchanged;
    if (checked == check_overruled) return accept_failed;
    have_pending_key = 0;
    return look_up_wants_help ? std::optional(input_end(di_key_help)) : std::nullopt;
}

// As accept_field; a pending key that belongs to this field takes the place of Enter.
input_end entry_walk::read_key() {
    pending_before = have_pending_key;
    if (have_pending_key & button_pending) {
        const bool clicked = std::exchange(have_pending_key, 0) & di_pending_clicked;
        return input_end(clicked ? +di_key_field_clicked : static_cast<std::int16_t>(pending_hot_key));
    }
    const scoped_value help(dont_help, has_own_help(input));
    const scoped_value mouse(x_mouse_allowed, 1);
    keep_own_record();
    std::optional<input_end> taken;
    while (!taken)
        taken = take_unchanged(
            accept_field(input, mode, error_block_end(input.operation) != 0, by_mouse, redisplay));
    const input_end end = *taken;
    note_left_fields();
    if (end.how != accept_unchanged && end.how != accept_stored) return end;
    const int pending = movement_key(have_pending_key);
    if (pending == 0 || !(on_key_listed(input, pending) || pending_key_goes_back())) return end;
    have_pending_key = 0;
    return input_end(pending);
}

// A field that must be entered again can be left with a value, for help, backwards, or for good.
bool entry_walk::may_leave(input_end end) const {
    if (re_enter != re_enter_mandatory || end.how == accept_stored || end.how == accept_failed ||
        input.is_control() || on_key_listed(input, end.key))
        return true;
    switch (end.key) {
        case di_key_help:
        case di_key_cancel:
        case di_key_previous: return true;
        case di_key_field_clicked: return x_field_id == di_cancel_button_key;
        default: return mode != free_movement && goes_back(end.key);
    }
}

// --- after the input ---

// Statements run behind it.
void entry_walk::leave_field(bool with_value) {
    if (!progress) return;
    if (with_value) progress->note_users_value(input);
    progress->leave(input.operation);
}

bool entry_walk::give_own_help() {
    if (const std::optional<bool> answered = help_by_trigger(input)) {
        if (*answered) re_enter = re_enter_optional;
    } else if (const op_link screen = input.get(rec::help_screen)) {
        do_procedure(screen);
        if (exit_status != 0) re_enter = re_enter_optional;  // a value was chosen: Enter keeps it
    } else {
        return false;
    }
    note_change();
    if (progress) progress->note_users_value(input);
    return true;
}

walk_stop entry_walk::after_enter(bool stored) {
    object_info* const primary = primary_object(routine);
    if (stored && !(mode & mode_rec::entry) && primary && has_review(routine) &&
        keyfield(input.field(), input.get(rec::when)) != 0)
        note_move_in_list(*primary);
    whens_stale = true;
    ++inputs_taken;
    scr->flags &= ~frame_ok;  // pressed before he was asked for this
    if (!input.has(closed)) note_change();
    leave_field(stored);
    if (const op_link validations = input.get(rec::validations)) {
        const std::int16_t pending = std::exchange(have_pending_key, 0);
        const di_key pointed_at = x_field_id;
        const walk_stop stop =
            progress ? progress->validate(input, [&] { return run(validations); }) : run(validations);
        // A form's new record is checked again before the CONFIRM.
        const bool checked_later = is_on_form() && progress->is_new_record;
        if (stop == walk_ended || re_enter == 0 || (checked_later && re_enter == re_enter_automatic)) {
            have_pending_key = pending;
            x_field_id = pointed_at;
            x_mouse_row = x_mouse_col = 0;
        }
        if (stop != walk_ended) return stop;
    }
    if (trigger_refuses_value()) return again();
    if (progress) progress->went_on[input.operation] = onwards();
    return is_in_group() ? end_in_line() : onwards();
}

// Behind a loop's last line there is no such field any more, to which the key that has ended it could lead
// back.
walk_stop entry_walk::end_in_line() {
    if (have_pending_key & button_pending) {
        const bool clicked = std::exchange(have_pending_key, 0) & di_pending_clicked;
        const int hot_key = clicked ? 0 : static_cast<std::int16_t>(pending_hot_key);
        if (const walk_stop stop = do_screen_button(hot_key, false)) return stop;
        re_enter = re_enter_optional;  // with what was typed there
        return again();
    }
    if (mode != free_movement || !finish_key_pending()) return onwards();
    have_pending_key = 0;
    return after_finish_key();  // it leads to the next line
}

walk_stop entry_walk::backwards() {
    going_back = true;
    const op_link previous = input.get(rec::previous);
    return walk_stop(previous != 0 ? previous : input.operation);
}

walk_stop entry_walk::after_finish_key() {
    if (scr->flags & frame_has_buttons) {
        release_button(di_ok_button_key);
        scr->flags |= frame_ok;
    }
    if (mode != free_movement || is_in_group()) {
        scr->flags |= frame_finishing;
        return mode == free_movement ? onwards() : again();
    }
    // The user may just have opened or closed by a WHEN or IF what he passes over. A form passes its fields
    // before the CONFIRM.
    const auto pass = [&] {
        walk_stop at = onwards();
        for (; at && at.code() != op_confirm; at = walk_stop(next_on_way(at.operation()))) {
            if (!is_form(routine)) progress->leap_over(at.operation());
            if (is_input_operation(at.code())) show_passed(get_acc(at.operation(), true), progress);
        }
        return at;
    };
    if (is_form(routine)) {
        pass();
        scr->flags |= frame_finishing;  // also in the loops on the way
    } else {
        progress->run(onwards().operation(), pass);
    }
    for (const op_link operation : table_list(prg->table, input.operation, op_record::next))
        if (table_get(operation, op_record::code) == op_confirm) return walk_stop(operation);
    return walk_ended;
}

walk_stop entry_walk::after_mouse() {
    if (mode != free_movement && input.radio_group == 0) return again();
    const op_link target = mouse_moved(routine, statements(), input.operation, op_accept);
    const bool same_group = table_get(target, op_record::code) == op_radio_button &&
                            table_get(target, op_radio_button_operands::group) == input.radio_group;
    if (mode == free_movement ? target != scr->field : same_group) {
        show_field(input, true);
        redisplay = true;
    }
    if (mode == free_movement) scr->flags |= frame_by_mouse;
    return walk_stop(target);
}

// A button that was pressed in the field before this one leads back there.
walk_stop entry_walk::after_button(int hot_key, int pending_kind) const {
    if (const walk_stop stop = do_screen_button(hot_key, false)) return stop;
    if (pending_before != pending_kind || field_before == 0) return again();
    re_enter = re_enter_optional;  // with what was typed there
    return walk_stop(field_before);
}

walk_stop entry_walk::act_on_key(int key) {
    if (key == di_key_lookup && is_pointed_at(input)) key = di_key_help;
    const checked_value before = stored_value(input);
    // In an entry F4 would replace what the field shows by its default.
    const auto note_choice = [&] {
        const checked_value now = stored_value(input);
        const bool is_given = now != before || (mode != free_movement && !is_empty(now));
        if (is_refused && now == before) refused_for = input.operation;
        if (re_enter == re_enter_optional && (refused_for != 0 || (key == di_key_help && is_given)))
            chosen_for = input.operation;
    };
    if (key == di_key_help && give_own_help()) {
        note_choice();
        if (refused_for != 0 && re_enter == 0) re_enter = re_enter_mandatory;
        return again();
    }
    if (const std::optional<op_link> block = on_key_statements(input, key)) {
        note_change();
        leave_field(true);
        const walk_stop stop = run(*block);
        note_choice();
        if (stop != walk_ended) return stop;
        if (refused_for == 0) return onwards();
        re_enter = re_enter_automatic;  // the statements may have made it a good one
        return again();
    }
    if (progress) progress->reach(0);  // what he jumps over isn't left out
    switch (key) {
        case di_key_cancel:
        case di_key_previous: return cancelled();
        case di_key_close:
        case di_key_finish: return after_finish_key();
        case di_key_up:
        case di_key_left:
        case di_key_down:
        case di_key_right:
            if (moves_by_place())
                return walk_stop(arrow_target(key, statements(), input.operation, op_accept));
            if (key == di_key_up || key == di_key_left) return backwards();
            return mode == free_movement ? onwards() : again();
        case di_key_back_tab: return backwards();
        case di_key_mouse_moved: by_mouse = true; [[fallthrough]];
        case di_key_mouse_select: return after_mouse();
        case di_key_field_clicked:
            if (x_field_id == di_ok_button_key) return after_finish_key();
            if (x_field_id != di_cancel_button_key) return after_button(0, di_pending_clicked);
            release_button(di_cancel_button_key);
            return cancelled();
        default: return is_hot_key(key) ? after_button(key, di_pending_hot_key) : again();
    }
}

walk_stop entry_walk::act_on(input_end end) {
    switch (end.how) {
        case accept_by_key: return act_on_key(end.key);
        case accept_failed:
            leave_field(true);
            if (progress) progress->went_on[input.operation] = error_block();
            return error_block();
        default: return after_enter(end.how == accept_stored);
    }
}

walk_stop entry_walk::turn(op_link operation) {
    reset_cbuf();
    input = get_acc(operation, true);
    if (const maybe_stop stop = serve_pending_key()) return *stop;
    if (const maybe_stop stop = pass_over()) return *stop;
    if (!progress) return enter_field();
    if (progress->is_new_record && going_back) note_way_back();
    progress->begin_turn(input);
    // Statements that finish a loop's line may already count on to the next one.
    const accept_desc entered = progress->pass != 0 ? of_this_element(input) : input;
    const walk_stop stop = enter_field();
    progress->end_turn(entered);
    return stop;
}

walk_stop entry_walk::enter_field() {
    const seen_text in_sight(input);
    if (const walk_stop stop = run_before()) {
        stop_finishing();
        return stop;
    }
    if (const maybe_stop stop = finish_field(in_sight)) return *stop;

    const bool keeps = keeps_value == input.operation && !(scr->flags & frame_finishing);
    if (re_enter == 0 && (keeps || keeps_line())) re_enter = re_enter_optional;
    show_for_input();
    if (finish_key_pending()) in_sight.ask_again_if_replaced();
    is_refused = re_enter == re_enter_mandatory || refused_for == input.operation;
    refused_for = 0;
    if (!is_refused) {
        accepted_for = input.operation;
        accepted = stored_value(input);
    }
    const input_end end = read_key();
    redisplay = by_mouse = false;
    if (!may_leave(end)) {
        message_str(text_of(runtime_text::re_entry_mandatory));
        return again();
    }
    // What it holds, not its default: who leaves it by a key has taken no value.
    if (end.key != di_key_mouse_moved) show_field(input, true);
    keeps_value = std::exchange(re_enter, 0) == re_enter_optional ? input.operation : 0;
    if (is_refused && accepted_for == input.operation &&
        (end.key == di_key_cancel || end.key == di_key_previous)) {
        store_input(input, accepted);  // a further page leaves in its fields what they hold
        show_field(input, true);
    }
    if (end.key != di_key_help && end.key != di_key_lookup) chosen_for = 0;
    return act_on(end);
}

void note_passed(const accept_desc& input) {
    if (!scr->shown_in_pass) return;
    const checked_value value = stored_value(input);
    *scr->shown_in_pass +=
        text_format("%g,%g %.17g%s\n", input.row, input.column, value.number, value.text.c_str());
}

void show_passed(const accept_desc& input, step_progress* progress) {
    note_passed(input);
    const bool is_cleared = !input.has(rec::no_clear) && !when(input.get(rec::when));
    if (progress && is_cleared) progress->pass_closed(input);
    show_field(input, true);
}

seen_value::seen_value(const accept_desc& input)
    : field(input), storage(input_storage(input)), value(stored_value(input)) {}

void seen_value::renew() const {
    if (input_storage(field) == storage && stored_value(field) != value) show_field(field, true);
}

static std::string text_now(const accept_desc& input) {
    di_field* const field = field_in_sight(input);
    return field ? std::string(strip_trail(text_in_sight(*field))) : std::string();
}

seen_text::seen_text(const accept_desc& input) : field(input), text(text_now(input)) {}

void seen_text::ask_again_if_replaced() const {
    if (!(scr->flags & frame_has_buttons) || text.empty() || text == text_now(field)) return;
    scr->flags &= ~frame_ok;
    if (finish_key_pending()) have_pending_key = 0;
}

walk_stop proc_behind(op_link left, op_link from) {
    const bool has_failed =
        left != 0 && error_block_end(left) != 0 && table_get(left, op_record::next) == from;
    if (!has_failed) return proc(from);
    const accept_desc input = get_acc(left, true);
    const seen_value seen(input);
    const walk_stop stop = proc(from);
    if (stop != backed_out) seen.renew();
    return stop;
}

walk_stop proc_entry(op_link routine, walk_stop from, int mode, entry_start start) {
    entry_walk walk{routine, mode, start.changed, start.going_back, start.redisplay, start.progress};
    while (is_input_operation(from.code())) {
        if (from.operation() < start.first) {
            start.progress->is_going_back = walk.going_back;
            break;
        }
        from = walk.turn(from.operation());
    }
    return from;
}
