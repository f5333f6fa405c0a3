/*
 * Turns the key that ended a field into a pending code, and that code later into the place where
 * the walk goes on. exit_key_pending() leaves the code in `have_pending_key`, and a hot key itself
 * in `pending_hot_key`; proc_pending_key() reads them and gives the operation to go to, or
 * `walk_ended`. `x_field_id`, which tells what was clicked, is read at both ends and has to stay
 * the same between them.
 */
#include "runtime/screens/entry/pending_keys.h"

#include "display/display.h"
#include "runtime/screens/entry/cursor_movement.h"
#include "runtime/screens/entry/field_entry.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/screen_state.h"

constexpr std::int16_t pending_finish = 0x1, pending_ok = 0x2;
constexpr std::int16_t left_to_on_clause = -0x8000;  // the field is entered again, to get this key

constexpr struct {
    std::int16_t pending;
    di_key_code key;
} movements[] = {{di_pending_down, di_key_down},
                 {di_pending_up, di_key_up},
                 {di_pending_left, di_key_left},
                 {di_pending_right, di_key_right},
                 {di_pending_back_tab, di_key_back_tab}};

int movement_key(int pending) {
    for (const auto& movement : movements)
        if (movement.pending == pending) return movement.key;
    return 0;
}

bool finish_key_pending() {
    return (have_pending_key & di_pending_close) != 0;
}

static std::int16_t pending_form(int key) {
    for (const auto& movement : movements)
        if (movement.key == key) return movement.pending;
    switch (key) {
        case di_key_field_clicked: return x_field_id == di_ok_button_key ? pending_ok : +di_pending_clicked;
        case di_key_mouse_select: return di_pending_select;
        case di_key_finish:
        case di_key_close: return pending_finish;
        default: return is_hot_key(key) ? di_pending_hot_key : 0;
    }
}

input_end exit_key_pending(int key) {
    // A click on Cancel doesn't wait: it ends the input as the cancel key would.
    if (key == di_key_field_clicked && x_field_id == di_cancel_button_key) return input_end(di_key_cancel);
    const std::int16_t pending = pending_form(key);
    if (pending == 0) return input_end(key);
    // Hot keys share one pending code, so the key itself is kept beside it.
    if (pending == di_pending_hot_key) pending_hot_key = key;
    have_pending_key = pending;
    return accept_stored;
}

static walk_stop button_or_field(int key) {
    // Key 0 looks for the OPTION under the mouse. Unless its statements lead elsewhere, the same
    // field is entered again.
    if (const walk_stop stop = do_screen_button(key, false)) return stop;
    re_enter = re_enter_optional;  // with what was typed there
    return walk_stop(scr->field);
}

static walk_stop target_of_pending_key(const accept_desc& input, bool& redisplay) {
    const op_link list = table_get(scr->routine, screen_rec::s_detail);
    const bool moves_by_place = !input.has(accept_rec::conditional);
    switch (have_pending_key) {
        case di_pending_down:
        case di_pending_up:
        case di_pending_left:
        case di_pending_right:
            if (!moves_by_place) return walk_ended;
            return walk_stop(arrow_target(movement_key(have_pending_key), list, scr->field, op_accept));
        case di_pending_select:
            if (!moves_by_place) return walk_ended;
            redisplay = true;
            return walk_stop(mouse_moved(scr->routine, list, scr->field, op_accept));
        case di_pending_clicked:
            return x_field_id == di_ok_button_key || x_field_id == di_cancel_button_key ? walk_ended
                                                                                        : button_or_field(0);
        case di_pending_back_tab: return walk_stop(input.get(accept_rec::previous));
        case di_pending_hot_key: return button_or_field(static_cast<std::int16_t>(pending_hot_key));
        default: have_pending_key &= any_pending_key; return walk_ended;
    }
}

walk_stop proc_pending_key(bool& redisplay) {
    if (scr->field == 0) return walk_ended;
    const accept_desc input = get_acc(scr->field, false);
    // An arrow that the input lists sends the walk back to the same field. The mark makes the code
    // match no movement, so the next call comes to the default above, which takes the mark off,
    // keeps the arrow pending and ends the walk.
    if (const int key = movement_key(have_pending_key); key != 0 && on_key_listed(input, key)) {
        have_pending_key |= left_to_on_clause;
        return walk_stop(scr->field);
    }
    const walk_stop target = target_of_pending_key(input, redisplay);
    // Without a target the key stays pending after the walk has ended, as with a click on OK.
    if (target) have_pending_key = 0;
    return target;
}
