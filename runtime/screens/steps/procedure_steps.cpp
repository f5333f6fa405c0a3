// The bodies of procedures and statement groups: runs them and carries out the user's steps that stop the
// walk.
#include "runtime/functions/functions.h"
#include "runtime/program/procedures.h"
#include "runtime/program/table_access.h"
#include "runtime/screens/entry/field_entry.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/steps.h"

static int resume(int stop) {
    return stop > 0 ? proc(static_cast<op_link>(stop)) : stop;
}

static int enter_fields(op_link routine, int stop, bool& prompts_shown) {
    if (!std::exchange(prompts_shown, true))
        show_prompts_ex(routine, table_get(routine, screen_rec::s_detail));
    have_pending_key = 0;
    const int next = proc_entry(routine, stop, new_entry);
    if (next != backed_out) have_pending_key = 0;
    return next;
}

static int procedure_body(op_link routine) {
    bool prompts_shown = false, clicked = false;
    int stop = proc(table_get(routine, screen_rec::s_detail));
    while (stop > 0) {
        reset_cbuf();
        const op_code code = operation_code(stop);
        if (is_input_operation(code))
            stop = resume(enter_fields(routine, stop, prompts_shown));
        else if (code == op_confirm)
            stop = resume(proc_confirm(confirm_of(routine), routine, mode_rec::entry, clicked));
        else
            return code;
    }
    if (stop == backed_out || std::exchange(sub_screen, 0)) return backed_out;
    if (stop != declined) escape = 0;
    conf_esc = escape;
    return 0;
}

int procedure(op_link routine) {
    scr->flags |= frame_review_line;
    stop_finishing();
    const int result = procedure_body(routine);
    scr->flags &= ~frame_review_line;
    return result;
}

static int enter_or_show(op_link routine, int stop, int mode_flags) {
    if (mode_flags & input_modes)
        return proc_entry(routine, stop, mode_flags & mode_rec::entry ? new_entry : free_movement);
    const auto input = static_cast<op_link>(stop);
    show_field(get_acc(input, true), true);
    return static_cast<int>(behind_input(input));
}

// Procedures and menus enter their fields in whatever mode they run, so they do in their loops, too.
static int flags_of_current_mode(op_link routine) {
    const bool is_screen = is_kind(routine, screen_rec::screen);
    const int flags = scr->mode_flags();
    return is_screen || !scr->has_modes() || (flags & input_modes) ? flags : mode_rec::entry;
}

int take_user_steps(op_link routine, op_link first, int stop, int mode_flags) {
    while (stop > 0) {
        reset_cbuf();
        if (!is_input_operation(operation_code(stop)) || static_cast<op_link>(stop) < first) return stop;
        if (mode_flags == 0) mode_flags = flags_of_current_mode(routine);
        stop = resume(enter_or_show(routine, stop, mode_flags));
    }
    return stop;
}
