/*
 * Tells the user that the rows have run out, and starts a list over. at_start and at_end move the
 * scroll bar, then at_end_start picks the message from iserrno, which must still hold the error
 * that ended the rows. Running off the front of a log can also raise a question. Its answer is
 * left as a flag, frame_to_find on the screen or sel_restart_wanted on the selection; the paging
 * code reads the latter and calls pos_at_start.
 */
#include "runtime/screens/lists/list_ends.h"

#include <algorithm>

#include "dbaccess/dbaccess.h"
#include "display/widgets/menus.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/screen_state.h"
#include "runtime/select/select.h"

namespace {

// The values double as positions in the button array of reposition_question, so both must keep the
// same order.
enum reposition { to_find, to_start, stay };

}  // namespace

static reposition reposition_question() {
    constexpr int least_columns = 80, least_lines = 10;
    if (DISP_COLS < least_columns || DISP_LINES < least_lines) return stay;
    di_window* const window =
        define_window(scr->window, di_win_dialog | di_win_popup, 3, 70, main_win->height - 8, 5);
    if (!window) return stay;
    menu_button choices[] = {
        {.row = 1, .col = 15, .label = text_of(runtime_text::find), .help = text_of(runtime_text::find_help)},
        {.row = 1,
         .col = 30,
         .label = text_of(runtime_text::go_to_start),
         .help = text_of(runtime_text::go_to_start_help)},
        {.row = 1,
         .col = 49,
         .label_number = common_text::cancel,
         .help = text_of(runtime_text::stay_here_help)}};
    // A window that can't be activated counts as "stay", which skips the loop; -1 enters it, and
    // the menu is repeated until the answer is 0 to 2.
    int answer = activate_window(window, text_of(runtime_text::earlier_rows)) < 0 ? stay : -1;
    for (int current = to_find; answer < 0 || answer > stay; current = current_menu_opt) {
        answer = di_get_mode(window, choices, current, true, 0);
        if (answer == di_key_cancel || answer == di_key_finish) answer = stay;
    }
    destroy_window(window);
    disp_flush();
    return static_cast<reposition>(answer);
}

// A list that FIND has positioned knows nothing of the rows before that place.
static void ask_reposition() {
    const bool can_find =
        std::ranges::any_of(scr->modes, [](const mode_entry& mode) { return mode.flags & mode_rec::find; });
    const reposition answer = can_find ? reposition_question() : to_start;
    if (answer == to_find) {
        scr->flags |= frame_to_find;
        return;
    }
    // Both flags go first, so "stay" leaves neither set and the question isn't put again until
    // sel_log_reset is set anew.
    scr->selection->flags &= ~(sel_log_reset | sel_restart_wanted);
    if (answer == to_start) scr->selection->flags |= sel_restart_wanted;
}

static void at_beginning_of_log() {
    const object_info* const object = primary_object(scr->routine);
    if (object && !(object->o_flags & ob_all_keys)) return;
    info_str(text_of(runtime_text::list_begins));
    if (scr->selection && scr->selection->has(sel_log_reset)) ask_reposition();
}

static void at_end_start(const char* text) {
    switch (const int error = iserrno) {
        case err_index_changed: return info_str(text_of(runtime_text::index_changed));
        case err_current_changed: return info_str(text_of(runtime_text::row_changed));
        // The usual text still follows the log's own message and the question.
        case err_before_first: at_beginning_of_log(); [[fallthrough]];
        case -1:
        case 0:
        case ISERR_END:
        case ISERR_NOT_FOUND: return info_str(text);
        default: info_msg("%s (%s)", text, err_desc(error));
    }
}

void at_start() {
    set_scroll_bar(scroll_bar_top);
    at_end_start(text_of(runtime_text::at_start));
}

void at_end() {
    set_scroll_bar(scroll_bar_bottom);
    at_end_start(text_of(runtime_text::at_end));
}

void pos_at_start(op_link routine, bool rebuild) {
    if (!scr->selection) return;
    sel_restart(scr->selection, rebuild);
    const bool from_end = table_get(routine, screen_rec::s_review) & screen_rec::from_end;
    if (has_review(routine)) {
        // The top page needs a list that runs downwards and no from_end; either of the two, or
        // both together, give the foot.
        show_end_page(routine, !from_end && !runs_bottom_to_top(routine));
        return;
    }
    const object_info* const object = primary_object(routine);
    const bool backwards = from_end && !(object && (object->o_flags & ob_all_keys));
    // When there is no row the step has already reported the end, so nothing is left to show.
    if ((backwards ? get_prev_row(routine) : get_next_row(routine)) != no_row) show_row(routine);
}
