#include "runtime/screens/lists/list_ends.h"

#include <algorithm>

#include "dbaccess/dbaccess.h"
#include "display/widgets/menus.h"
#include "lib/site/message_texts.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/screen_state.h"
#include "runtime/select/select.h"

static constexpr int text_at_start = 1, text_at_end = 2;
static constexpr int text_cancel = 7, text_find = 11, text_go_to_start = 22;
static constexpr int help_find = 1011, help_go_to_start = 1022, help_cancel = 10000;
static constexpr int text_earlier_rows = 10001, text_index_changed = 10004, text_row_changed = 10005;
static constexpr int text_list_begins = 10006;

enum reposition { to_find, to_start, stay };

static reposition reposition_question() {
    constexpr int least_columns = 80, least_lines = 10;
    if (DISP_COLS < least_columns || DISP_LINES < least_lines) return stay;
    di_window* const window =
        define_window(scr->window, di_win_dialog | di_win_popup, 3, 70, main_win->height - 8, 5);
    if (!window) return stay;
    menu_button choices[] = {{1, 15, text_find, help_find},
                             {1, 30, text_go_to_start, help_go_to_start},
                             {1, 49, text_cancel, help_cancel}};
    int answer = activate_window(window, lang_trans(text_earlier_rows)) < 0 ? stay : -1;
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
    scr->selection->flags &= ~(sel_log_reset | sel_restart_wanted);
    if (answer == to_start) scr->selection->flags |= sel_restart_wanted;
}

static void at_beginning_of_log() {
    const object_info* const object = primary_object(scr->routine);
    if (object && !(object->o_flags & ob_all_keys)) return;
    info_str(lang_trans(text_list_begins));
    if (scr->selection && scr->selection->has(sel_log_reset)) ask_reposition();
}

static void at_end_start(const char* text) {
    switch (const int error = iserrno) {
        case err_index_changed: return info_str(lang_trans(text_index_changed));
        case err_current_changed: return info_str(lang_trans(text_row_changed));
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
    at_end_start(lang_trans(text_at_start));
}

void at_end() {
    set_scroll_bar(scroll_bar_bottom);
    at_end_start(lang_trans(text_at_end));
}

void pos_at_start(op_link routine, bool rebuild) {
    if (!scr->selection) return;
    sel_restart(scr->selection, rebuild);
    const bool from_end = table_get(routine, screen_rec::s_review) & screen_rec::from_end;
    if (has_review(routine)) {
        show_end_page(routine, !from_end && !runs_bottom_to_top(routine));
        return;
    }
    const object_info* const object = primary_object(routine);
    const bool backwards = from_end && !(object && (object->o_flags & ob_all_keys));
    if ((backwards ? get_prev_row(routine) : get_next_row(routine)) != no_row) show_row(routine);
}
