// The bodies of procedures and statement groups: runs them and carries out the user's steps that stop the
// walk.
#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/site/user_registration.h"
#include "runtime/dispatch.h"
#include "runtime/functions/functions.h"
#include "runtime/program/procedures.h"
#include "runtime/screens/entry/field_entry.h"
#include "runtime/screens/screens.h"
#include "runtime/statements/statement_operations.h"

static bool is_entry_step(op_code code) {
    return code == op_accept || code == op_check_box || code == op_radio_button;
}

// What one stop of a procedure's body comes to: the walk goes on, or the body ends with a result.
struct step {
    int resumed;  // result of the resumed walk, when it was
    std::int16_t ended = 0;
    bool keeps_escape = false;
};

static step entry_step(op_link routine, int stop, bool& prompts_shown) {
    if (!std::exchange(prompts_shown, true)) show_prompts(routine);
    have_pending_key = 0;
    const int next = proc_entry(routine, stop, mode_rec::entry);
    if (next == backed_out) return {.resumed = 0, .ended = backed_out};
    have_pending_key = 0;
    return {.resumed = proc(static_cast<op_link>(next))};
}

static step confirm_step(op_link routine, int stop) {
    const op_link record = table_get(static_cast<op_link>(stop), op_confirm_operands::record);
    const int next = proc_confirm(record, routine, mode_rec::entry);
    if (next == backed_out) return {.resumed = 0, .ended = backed_out};
    if (next == declined) return {.resumed = 0, .keeps_escape = true};
    return {.resumed = proc(static_cast<op_link>(next))};
}

int procedure(op_link routine) {
    scr->flags = (scr->flags | frame_review_line) & ~(frame_finishing | frame_ok);
    bool prompts_shown = false, keeps_escape = false;
    int result = 0;
    int stop = proc(table_get(routine, screen_rec::s_detail));
    while (stop != walk_ended) {
        reset_cbuf();
        if (stop == backed_out) {
            result = backed_out;
            break;
        }
        const op_code code = operation_code(stop);
        if (!is_entry_step(code) && code != op_confirm) {
            result = code;
            break;
        }
        const step taken =
            code == op_confirm ? confirm_step(routine, stop) : entry_step(routine, stop, prompts_shown);
        keeps_escape = keeps_escape || taken.keeps_escape;
        if (taken.ended) {
            result = taken.ended;
            break;
        }
        stop = taken.resumed;
    }
    if (stop == walk_ended) {
        if (sub_screen) {
            sub_screen = 0;
            result = backed_out;
        } else {
            if (!keeps_escape) escape = 0;
            conf_esc = escape;
        }
    }
    scr->flags &= ~frame_review_line;
    return result;
}

static int flags_of_mode() {
    return scr->mode_flags();
}

int proc_group(op_link routine, op_link first, int mode_flags) {
    if (first == 0) return walk_ended;
    int stop = proc(first);
    while (stop > 0) {
        reset_cbuf();
        if (!is_entry_step(operation_code(stop)) || static_cast<op_link>(stop) < first) return stop;
        if (mode_flags == 0) mode_flags = flags_of_mode();
        const int next = proc_entry(routine, stop, mode_flags & mode_rec::entry ? mode_rec::entry : 0);
        if (next == backed_out) return backed_out;
        stop = proc(static_cast<op_link>(next));
    }
    return stop;
}

// --- modes ---

// A screen offers only the modes that its records and the user's rights allow; other routines have all of
// them.
static bool usable(op_link mode, bool is_screen) {
    if (!is_screen) return true;
    return security >= table_get(mode, mode_rec::m_security) &&
           condition_holds(table_get(mode, mode_rec::m_where));
}

static bool only_moves(const std::uint8_t* routine, int flags) {
    constexpr int rows = mode_rec::show | mode_rec::next_record | mode_rec::previous_record;
    constexpr int pages = mode_rec::next_scr | mode_rec::prev_scr;
    const bool pages_hidden = (get(routine, screen_rec::s_flags) & screen_rec::no_prompt_for_search) != 0;
    return (flags & rows) != 0 || (pages_hidden && (flags & pages));
}

static void choose_first_mode(const std::uint8_t* routine) {
    scr->mode = &scr->modes[0];
    if (get(routine, screen_rec::s_flags) & screen_rec::prompt_search) return;
    for (std::size_t i = 0; i < scr->modes.size(); ++i) {
        if (only_moves(routine, table_get(scr->modes[i].mode, mode_rec::m_flags))) continue;
        scr->mode = &scr->modes[i];
        return;
    }
}

void mode_list(op_link routine, int call_flags, op_link modes) {
    if ((call_flags & do_flags::show) || (scr->caller && scr->caller->modes.empty())) return;
    const std::uint8_t* const record = table_at(routine);
    const bool is_screen = (get(record, screen_rec::s_flags) & screen_rec::kind) == screen_rec::screen;
    if (call_flags & do_flags::same) {
        if (!scr->caller || !scr->caller->mode) return;
        const mode_entry same = *scr->caller->mode;
        if (usable(same.mode, is_screen)) scr->own_modes.push_back(same);
    } else {
        if (modes == 0) modes = get(record, screen_rec::s_modes);
        for (const auto item : table_list(prg->table, modes, list_rec::next)) {
            const op_link mode = table_get(item, list_rec::item);
            if (usable(mode, is_screen))
                scr->own_modes.push_back({mode, prg, table_get(mode, mode_rec::m_flags)});
        }
    }
    scr->modes = scr->own_modes;
    if (scr->modes.empty()) return;
    choose_first_mode(record);
    for (const mode_entry& entry : scr->modes)
        if (table_get(entry.mode, mode_rec::m_flags) & mode_rec::find) scr->flags |= frame_can_find;
}
