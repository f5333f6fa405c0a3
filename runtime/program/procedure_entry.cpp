// One entry for every routine: its frame, its window, its modes, and what it hands back.
#include <cerrno>
#include <cmath>
#include <cstring>

#include "display/display.h"
#include "lib/program_hooks.h"
#include "runtime/dispatch.h"
#include "runtime/program/procedures.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/routine_windows.h"
#include "runtime/screens/showing/record_fields.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/screens/steps/steps.h"
#include "runtime/select/select.h"
#include "runtime/statements/statement_operations.h"
#include "runtime/statements/statements.h"

// Takes a routine from its call to its return. `do_procedure` passes calls that lead to a library
// on; for the rest it loads the parameters, opens a window, makes the new frame current and lets
// `run_routine` choose by modes and kind. Afterwards it goes back to the caller's frame and hands
// over the results. Parameters are loaded before the new frame becomes current and results are
// stored after it has ceased to be, so the caller's fields are found in the caller's frame both
// times.
static bool leads_to_library(op_link routine, int call_flags) {
    const std::uint8_t* const record = table_at(routine);
    if ((get(record, screen_rec::s_flags) & screen_rec::kind) == 0 || (call_flags & do_flags::next))
        return true;
    // An exported routine goes the external way only if a program other than `prg_main` calls it
    // without `local`.
    const bool replaceable = (get(record, screen_rec::s_options) & screen_rec::exported) != 0;
    return replaceable && !(call_flags & do_flags::local) && prg != prg_main;
}

// Counts the run, and the database calls made until the routine ends.
static io_counters* count_run(op_link routine) {
    const std::size_t number = table_get(routine, screen_rec::s_number);
    // A number outside the list gives null, and the run isn't counted.
    if (number >= prg->screens.size()) return nullptr;
    ++prg->screens[number].runs;
    // The pointer stays in `prg->db.screen` during the run, so `prg->screens` must not be resized
    // meanwhile.
    return &prg->screens[number].io;
}

static void run_screen(op_link routine, const call_settings& how) {
    if (has_review(routine)) draw_review_area();
    show_prompts(routine);
    proc_screen(routine, how.flags, how.initial_mode);
    if (scr->selection) sel_finish(scr->selection);
    scr->selection = nullptr;
}

// Without modes a routine is shown, not run.
static void show_only(op_link routine) {
    ref(routine, true);
    show(routine, table_get(routine, screen_rec::s_after));
    // A window of the routine's own is destroyed on return, so the user is given time to read it.
    if (scr->caller && scr->window != scr->caller->window) press_return(scr->window);
}

static void run_routine(op_link routine, const call_settings& how) {
    mode_list(routine, how.flags, how.modes);
    if (scr->modes.empty()) return show_only(routine);
    const op_link before = table_get(routine, screen_rec::s_before);
    if (before) {
        scr->before_entry = found_at_call(routine);
        show_prompts_ex(routine, before);
        // If the entry group ends in any other way, the routine itself doesn't run.
        if (proc_group(routine, before, mode_rec::entry) != walk_ended) return;
        // The exchange also clears the request, so it isn't met again after the return.
        if (std::exchange(sub_screen, 0)) return;  // the rest, such as a check of a password, hasn't run
    }
    switch (table_get(routine, screen_rec::s_flags) & screen_rec::kind) {
        case screen_rec::screen: run_screen(routine, how); break;
        case screen_rec::menu: menu(routine); break;
        default: procedure(routine);
    }
}

static void make_current(scr_frame* frame) {
    scr = prg_main->frame = frame;
}

// After a screen of its own: whoever called must show itself again, and a request to stop all screens may end
// here.
static void back_to_caller(const scr_frame& frame) {
    // Copied only when set, so a redraw already due in the caller isn't lost.
    if (frame.redraw) frame.caller->redraw = frame.redraw;
    const int kind = get(frame.caller->record(), screen_rec::s_flags);
    // If the caller lacks this flag, the request is left standing for the routines further out.
    if (must_backout < 0 && (kind & screen_rec::stop_exit_all_key)) {
        stop_exit_all();
        if (need_ref_all == 0) need_ref_all = 1;
    }
    if (need_ref_all) disp_flush();
}

namespace {

// Leaves the frame when a damaged table ends the routine by an exception. The end of a run has left it
// before.
struct abandoned_frame {
    const scr_frame& frame;
    routine_window window;

    ~abandoned_frame() {
        // After a normal end the caller's frame is current again, so the test fails and the window
        // isn't destroyed twice.
        if (prg_main->frame != &frame) return;
        make_current(frame.caller);
        if (window == routine_window::own) destroy_window(frame.window);
    }
};

}  // namespace

void do_procedure(op_link routine, const call_settings& how) {
    if (leads_to_library(routine, how.flags)) return do_external_procedure(routine, how);

    scr_frame frame;
    frame.caller = scr;
    frame.routine = routine;
    frame.program = prg;
    frame.drawn_before = last_drawing();
    const bool has_locals = table_get(routine, screen_rec::s_locsize) != 0;
    if (has_locals) load_params(routine, frame, how.arguments, how.caller);
    // Kept for the return: calls nest, and the caller's database calls must count for the caller
    // again.
    io_counters* const outer_counters = prg->db.screen;
    prg->db.screen = count_run(routine);

    if (!prg->customisations.empty())
        frame.customisation = find_scr_cust(table_text(table_get(routine, screen_rec::s_name)));
    const routine_window window = open_routine_window(frame);
    // Declared after `frame`, so it is destroyed first and its reference is still valid.
    const abandoned_frame guard{frame, window};
    make_current(&frame);
    exit_status = 0;
    // Restored at the end of the scope, so the caller finds its own value again.
    const scoped_value<std::int16_t> of_callers_field(re_enter, 0);
    if (frame.customisation) call_trigger(frame.customisation, trigger_screen_load);
    run_routine(routine, how);
    if (frame.customisation) call_trigger(frame.customisation, trigger_screen_exit);

    if (window == routine_window::callers) leave_drawn_to_caller();
    // Set after the exit trigger, since calls made during the run change `exit_status` too.
    exit_status = frame.status;
    prg->db.screen = outer_counters;
    make_current(frame.caller);
    if (window == routine_window::own) {
        ackmsg();
        destroy_window(frame.window);
        need_ref_all = 1;
    }
    if (frame.caller) back_to_caller(frame);
    if (has_locals && table_get(routine, screen_rec::s_returns) != 0)
        return_params(routine, frame, how.targets, how.caller);
    // Comes last, because `return_params` still reads the results from these locals.
    keep_for_next_call(std::move(frame.locals));
}
