// The user on the mode bar: reads his keys and runs the modes that they choose.
#include <algorithm>

#include "dbaccess/scroll_log.h"
#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/site/user_registration.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/entry/field_entry.h"
#include "runtime/screens/entry/pending_keys.h"
#include "runtime/screens/grids/grid_export.h"
#include "runtime/screens/grids/grid_requests.h"
#include "runtime/screens/help/quick_links.h"
#include "runtime/screens/lists/list_ends.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/modes/mode_bar.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/steps/forms.h"
#include "runtime/screens/steps/steps.h"

// --- running a mode ---

static void run_custom_mode(op_link routine) {
    mode_trigger(trigger_confirmed);
    // Asked after the trigger, which may have changed the record or the selection. The row is read
    // again without a lock, so that the screen shows what the trigger has left.
    const bool had_row =
        primary_object(routine) && scr->selection && sel_status(scr->selection) != sel_no_row;
    if (had_row && reread_row(routine, false)) show_row(routine);
}

static step_end perform(op_link routine, op_link start_field = 0) {
    const mode_entry& mode = *scr->mode;
    // Keys get here without going through a button, so the WHEN is tested again. A mode that finds
    // its record first is let through, since the row now in the fields is not the one it will work
    // on.
    if (!finds_record_first(routine, mode.flags) && !mode_condition_holds(mode)) {
        disp_beep();
        return step_end::done;
    }
    if (!mode_trigger(trigger_validate_mode)) return step_end::done;
    // Moving modes leave the buttons alone, so paging doesn't switch them off and on for each key.
    // For the others, refresh_states makes them usable again in the loop. Input modes hide them
    // where the screen has OK and Cancel buttons of its own to show.
    if (!(mode.flags & mode_rec::moves)) {
        const bool makes_way = (mode.flags & input_modes) && (scr->flags & frame_has_buttons);
        mode_buttons_state(routine, makes_way ? modes_hidden : modes_disabled);
    }
    disp_flush();
    if (!mode.custom) return run_mode(routine, mode.flags, {.start_field = start_field});
    run_custom_mode(routine);
    return step_end::done;
}

static step_end choose(op_link routine) {
    mark_current_mode(routine, true);
    return perform(routine);
}

// Runs the first mode with this flag and leaves the bar as it is.
static step_end shortcut(op_link routine, int flag, op_link start_field = 0) {
    // perform() takes its mode from scr->mode, so the mode is changed for this call only and put
    // back on return.
    const scoped_value mode(scr->mode);
    return mode_np(flag, false) ? perform(routine, start_field) : step_end::done;
}

// A Find that the screen itself has asked for stays the current mode.
static step_end find_key(op_link routine) {
    // mode_np makes Find the current mode, so the old one is kept for afterwards.
    mode_entry* const before = scr->mode;
    const bool stays = scr->flags & frame_to_find;
    step_end result = step_end::done;
    // A screen without a Find mode can still search, by find_and_show. Otherwise Find is marked on
    // the bar only if it is to stay current.
    if (!mode_np(mode_rec::find, true))
        find_and_show(routine);
    else
        result = stays ? choose(routine) : perform(routine);
    if (!stays) scr->mode = before;
    // next_key gives Find for as long as this flag is set, so without this line the loop would
    // never wait for the user.
    scr->flags &= ~frame_to_find;
    return result;
}

static step_end go_to_end(op_link routine, bool top) {
    if (!scr->selection) return step_end::done;
    // The top of a list that runs bottom to top and the bottom of any other both lie at the end of
    // the selection's order; in these two cases the last argument is true.
    sel_restart(scr->selection, false, top == runs_bottom_to_top(routine));
    step_end result = step_end::done;
    if (has_review(routine))
        show_end_page(routine, top);
    else
        result = shortcut(routine, top ? mode_rec::next_record : mode_rec::previous_record);
    top ? at_start() : at_end();
    return result;
}

// --- the mouse ---

static step_end screen_button(int hot_key, bool& found) {
    const step_end end =
        run_between_steps(scr->routine, [&] { return do_screen_button(hot_key, true, &found); });
    re_enter = 0;
    // Only an exit or a break leaves the bar. However else the button's steps end, the user stays
    // on it.
    return end == step_end::by_exit || end == step_end::by_break ? end : step_end::done;
}

// A click makes a mode current, or presses a button of the screen.
static step_end mode_click(bool& on_button) {
    // The client names the clicked field; failing that, the mouse position decides. A click on no
    // mode, or on a disabled one, is offered to the screen's own buttons.
    auto clicked = std::ranges::find(scr->modes, x_field_id, &mode_entry::key);
    if (clicked == scr->modes.end()) clicked = std::ranges::find_if(scr->modes, is_under_mouse);
    if (clicked == scr->modes.end() || mode_disabled(*clicked)) return screen_button(0, on_button);
    scr->mode = &*clicked;
    return step_end::done;
}

static step_end click(op_link routine, bool chooses) {
    bool on_button = false;
    if (const step_end result = mode_click(on_button); result != step_end::done) return result;
    // mode_click has already made a clicked mode current, so only that one is compared.
    // `on_button` keeps a press of a screen's button from running the current mode, too.
    const bool on_mode = !on_button && (scr->mode->key == x_field_id || is_under_mouse(*scr->mode));
    return chooses && on_mode ? choose(routine) : step_end::done;
}

static step_end scroll_bar(op_link routine) {
    constexpr int modes[] = {mode_rec::previous_record, mode_rec::next_record, mode_rec::prev_scr,
                             mode_rec::next_scr};
    // The buttons count from 1: button 1 is previous_record and button 4 next_scr. Other numbers
    // do nothing and must not reach the array.
    const bool known = x_scroll_bar_button >= 1 && x_scroll_bar_button <= std::ssize(modes);
    return known ? shortcut(routine, modes[x_scroll_bar_button - 1]) : step_end::done;
}

// --- data grids ---

static void export_grid(op_link routine, int key) {
    if (!scr->selection || !is_data_grid(routine)) return disp_beep();
    export_and_show_rows(key);
    at_start();
}

static bool may_use_columns(const char* refusal) {
    if (!(zoruser_flags & right_no_grid_sort)) return true;
    // Otherwise the refused request would still be there for a later selection to find.
    drop_column_requests();
    message_str(refusal);
    ackmsg();
    return false;
}

static void sort_or_filter(op_link routine, bool sort) {
    if (!may_use_columns("Sorry, you do not have Column Sort/Filter privilege - see Administrator")) return;
    sort ? sel_set_col_sort() : sel_set_col_filter();
    show_rows(routine);
}

static void column_aggregate(op_link routine) {
    if (!may_use_columns("Sorry, you do not have Column Sort/Filter/Aggregate privilege")) return;
    if (!has_review(routine)) return;
    sel_give_col_aggr();
    // Shows the page where the selection ends, which is the top one in a list that runs bottom to
    // top.
    show_end_page(routine, runs_bottom_to_top(routine));
    at_end();
}

// --- keys ---

static bool move_along_bar(int key) {
    // True tells the loop that only the current mode has changed, so the states that depend on the
    // row need no refresh.
    if (key == di_key_right || key == ' ' || key == di_key_tab)
        next_mode();
    else if (key == di_key_left || key == di_key_back_tab || key == di_key_backspace)
        prev_mode();
    else
        return false;
    return true;
}

static step_end act_on_key(op_link routine, int key) {
    const bool review = has_review(routine);
    switch (key) {
        case di_key_enter:
        case di_key_close: return choose(routine);
        case di_key_up: return shortcut(routine, mode_rec::previous_record);
        case di_key_down: return shortcut(routine, mode_rec::next_record);
        case di_key_previous:
            // Without a review area a page is a single record.
            return shortcut(routine, review ? mode_rec::prev_scr : mode_rec::previous_record);
        case di_key_finish: return shortcut(routine, review ? mode_rec::next_scr : mode_rec::next_record);
        case di_key_find: return find_key(routine);
        case di_key_field_clicked:
        case di_key_mouse_select: return click(routine, true);
        case di_key_mouse_moved: return click(routine, false);
        case di_key_review_click: return review ? review_click(routine) : step_end::done;
        case di_key_review_double_click:
            return review && review_row_click(routine) ? choose(routine) : step_end::done;
        case di_key_scroll_bar: return scroll_bar(routine);
        case di_key_first_row: return go_to_end(routine, true);
        case di_key_last_row: return go_to_end(routine, false);
        case di_key_correct_field:
            // The id of the clicked field is where Correct starts; without one there is nothing to
            // correct.
            return x_field_id ? shortcut(routine, mode_rec::correct, static_cast<op_link>(x_field_id))
                              : step_end::done;
        case di_key_export:
        case di_key_export_report:
        case di_key_export_custom: export_grid(routine, key); break;
        case di_key_column_sort:
        case di_key_column_filter: sort_or_filter(routine, key == di_key_column_sort); break;
        case di_key_column_aggregate: column_aggregate(routine); break;
        case di_key_column_highlight:
            message("Sorry, column highlights are not supported in this version");
            break;
        case di_key_nothing: break;
        default:
            // A key above the space is taken as the letter of a mode and runs it only if no other
            // has that letter. Hot keys of the screen's buttons are therefore looked up just for
            // codes that are not above the space.
            if (key > ' ') return find_mode(key) ? choose(routine) : step_end::done;
            if (bool found = false; is_hot_key(key)) return screen_button(key, found);
            disp_beep();
    }
    return step_end::done;
}

static int next_key() {
    // Requests of the screen itself come before the keyboard: first a Find, then the return to the
    // first row after an abandoned filter. The filter's flag is cleared here, the one for Find in
    // find_key.
    if (scr->flags & frame_to_find) return di_key_find;
    if (!(scr->flags & frame_filter_abandoned)) return wait_on_button(scr->mode->key);
    scr->flags &= ~frame_filter_abandoned;
    return di_key_first_row;
}

// --- the loop ---

static void fill_review_area(op_link routine) {
    const int review = table_get(routine, screen_rec::s_review),
              flags = table_get(routine, screen_rec::s_flags);
    const bool on_current = flags & screen_rec::start_on_current_record;
    // No mode is current while the rows are filled in; the old one comes back when the function
    // ends.
    const scoped_value mode(scr->mode, nullptr);
    set_review_line(-1);
    // The first setting that applies wins, so from_start counts even together with bottom_to_top
    // or from_end.
    if (review & screen_rec::from_start) {
        show_end_page(routine, true);
        set_scroll_bar(scroll_bar_top);
    } else if (review & (screen_rec::bottom_to_top | screen_rec::from_end)) {
        show_end_page(routine, false);
        set_scroll_bar(scroll_bar_bottom);
    } else {
        on_current || (review & screen_rec::from_current) ? show_page(routine, 0) : show_first_page(routine);
        set_scroll_bar((flags & screen_rec::same) && !on_current ? scroll_bar_top : scroll_bar_middle);
    }
}

// What depends on the current row.
static void refresh_states(op_link routine) {
    mode_buttons_state(routine, modes_as_usable);
    if (scr->selection) quick_links_lookup(scr->selection, links_of_record);
    if (!is_form(routine)) return;
    {
        // scr->mode points into scr->modes, so both are taken away and put back together. The
        // block ends before mark_current_mode, which needs them again.
        const scoped_value list(scr->modes, {});
        const scoped_value mode(scr->mode, nullptr);
        refresh_whens(routine);
    }
    mark_current_mode(routine, false);  // where the cursor belongs
}

// A database gateway can't read backwards, so the rows that were shown are logged.
static void keep_scroll_log(op_link routine) {
    object_info* const object = primary_object(routine);
    if (!object || !(object->o_flags & ob_all_keys)) return;
    // Without a selection a log is opened once and starts with the record now shown, if there is
    // one. If opening fails, the next key tries again, as `scroll` is still empty.
    if (!scr->selection && !object->scroll) {
        object->scroll = open_scroll_log(sizeof(row_id));
        object->o_flags = (object->o_flags | ob_scroll_reset) & ~ob_scroll_stale;
        if (object->scroll && !(object->o_flags & ob_no_record))
            add_scroll_rec(*object->scroll, object->rowid.data(), scroll_append);
    } else if (scr->selection && (object->o_flags & ob_scroll_stale)) {
        // With a selection, a stale object has its selection restarted, and the page is shown
        // again with the current row on the same line as before.
        sel_restart_si(table_get(routine, screen_rec::s_primary), scr->selection);
        has_review(routine) ? show_page(routine, scr->review_line) : show_row(routine);
    }
}

static step_end choose_modes(op_link routine, bool fill) {
    // The rows come before the bar, since the WHENs that decide which modes are shown may depend
    // on the current row.
    if (fill && has_review(routine)) fill_review_area(routine);
    show_modes(routine);
    // In a batch run nobody can press a key, so the wait below would not end.
    if (_batched && must_backout == 0) miscerror("Screen mode entry in batch queue");
    // False at first, so that the states are set before the first key is read.
    for (bool only_moved = false;;) {
        if (ref_rev) {
            redraw_rows(routine);
            mark_current_mode(routine, false);  // where the cursor belongs
        }
        if (!only_moved) refresh_states(routine);
        const int key = next_key();
        if (key == di_key_cancel) {
            escape = 0;  // a step that was cancelled here doesn't take the caller's with it
            return step_end::done;
        }
        only_moved = move_along_bar(key);
        // From a key, `done` means that the user stays on the bar; any other end leaves the loop
        // and goes to the caller. Cancel above is the one way out with `done`.
        if (!only_moved)
            if (const step_end result = act_on_key(routine, key); result != step_end::done) return result;
        mark_current_mode(routine, false);
        keep_scroll_log(routine);
    }
}

step_end get_mode(op_link routine, bool fill) {
    // The caller's bar must go before this one is drawn in the same window. Clearing the own bar
    // at the end leaves that place empty, and the caller draws its bar again when
    // mark_current_mode misses its buttons. With no such caller, the bar stays visible.
    const bool is_in_callers_window = clear_callers_bar();
    const step_end result = choose_modes(routine, fill);
    if (is_in_callers_window) clear_own_bar();
    return result;
}
