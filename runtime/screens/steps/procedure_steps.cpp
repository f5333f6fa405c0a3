// The bodies of procedures and statement groups: runs them and carries out the user's steps that stop the
// walk.
#include <memory>

#include "runtime/functions/functions.h"
#include "runtime/program/procedures.h"
#include "runtime/program/table_access.h"
#include "runtime/screens/entry/field_entry.h"
#include "runtime/screens/entry/step_progress.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/screens/steps/steps.h"

// Walks on behind an operation that has been dealt with. A stop that is at no operation, such as
// backed_out, passes through unchanged and so ends the caller's loop.
static walk_stop resume(walk_stop stop) {
    return stop.at_operation() ? proc_behind(scr->field, stop.operation()) : stop;
}

// `progress` is made for the first field: few procedures have any.
static walk_stop enter_fields(op_link routine, walk_stop stop, std::unique_ptr<step_progress>& progress) {
    if (!progress) {
        progress = std::make_unique<step_progress>();
        show_prompts_ex(routine, table_get(routine, screen_rec::s_detail));
    }
    have_pending_key = 0;
    const walk_stop next = proc_entry(routine, stop, new_entry, {.progress = progress.get()});
    // A pending key outlives the entry only when the user has backed out; otherwise it would reach
    // whatever asks for a key next.
    if (next != backed_out) have_pending_key = 0;
    return next;
}

static void procedure_body(op_link routine) {
    std::unique_ptr<step_progress> progress;
    bool clicked = false;
    walk_stop stop = proc(table_get(routine, screen_rec::s_detail));
    while (stop.at_operation()) {
        reset_cbuf();
        // An operation that is neither input nor CONFIRM ends the body at once, and escape and
        // conf_esc keep their values.
        const op_code code = stop.code();
        if (is_input_operation(code))
            stop = resume(enter_fields(routine, stop, progress));
        else if (code == op_confirm)
            stop =
                resume(proc_confirm(confirm_of(routine), routine, mode_rec::entry, clicked, progress.get()));
        else
            return;
    }
    // When the user has backed out, the second test isn't reached, so sub_screen isn't reset then.
    if (stop == backed_out || std::exchange(sub_screen, 0)) return;
    if (stop != declined) escape = 0;
    conf_esc = escape;
}

void procedure(op_link routine) {
    scr->flags |= frame_review_line;
    stop_finishing();
    procedure_body(routine);
    scr->flags &= ~frame_review_line;
}

static walk_stop enter_or_show(op_link routine, op_link first, walk_stop stop, int mode_flags,
                               step_progress* progress) {
    if (mode_flags & input_modes) {
        entry_start start;
        if (progress)
            start = {.changed = &running_step->changed,
                     .going_back = std::exchange(progress->is_going_back, false),
                     .progress = progress,
                     .first = first};
        const walk_stop next =
            proc_entry(routine, stop, mode_flags & mode_rec::entry ? new_entry : free_movement, start);
        // Within a loop of a screen that stays in entry, backing out becomes a stop at the current
        // field, so that the walk isn't given up.
        return progress && next == backed_out && stays_in_entry(scr->routine) ? walk_stop(scr->field) : next;
    }
    const accept_desc input = get_acc(stop.operation(), true);
    show_field(input, true);
    note_passed(input);
    return walk_stop(behind_input(input.operation));
}

// Procedures and menus enter their fields in whatever mode they run, so they do in their loops, too.
static int flags_of_current_mode(op_link routine) {
    const bool is_screen = is_kind(routine, screen_rec::screen);
    const int flags = scr->mode_flags();
    return is_screen || !scr->has_modes() || (flags & input_modes) ? flags : mode_rec::entry;
}

// Of the step whose DETAIL runs a loop now.
static step_progress* progress_in_loop() {
    // A result that isn't null also means that running_step is set; enter_or_show relies on that
    // when it takes the address of `changed`.
    step_progress* const progress =
        running_step && running_step->frame == scr ? running_step->progress : nullptr;
    return progress && progress->runs_from != 0 ? progress : nullptr;
}

walk_stop take_user_steps(op_link routine, op_link first, walk_stop stop, int mode_flags) {
    const auto comes_to_input = [&] {
        if (stop.at_operation()) reset_cbuf();
        // An input operation before `first` lies outside this loop, so the stop goes back to the
        // caller as it is.
        return is_input_operation(stop.code()) && stop.operation() >= first;
    };
    if (!comes_to_input()) return stop;
    step_progress* const progress = progress_in_loop();
    int outside = 0;
    // Each call gets a number of its own, and the outer one comes back afterwards. If the outer
    // loop runs as pass 3, an inner one gets 4; then pass is 3 again, but passes stays 4, so the
    // next gets 5.
    const scoped_value pass(progress ? progress->pass : outside, progress ? ++progress->passes : 0);
    if (mode_flags == 0) mode_flags = flags_of_current_mode(routine);
    // In a correction the finish key leads from one line of a loop to the next.
    const std::uint32_t finished_line = mode_flags & mode_rec::entry ? 0U : +frame_finishing;
    scr->flags &= ~finished_line;
    do {
        stop = resume(enter_or_show(routine, first, stop, mode_flags, progress));
    } while (comes_to_input());
    scr->flags &= ~finished_line;
    return stop;
}
