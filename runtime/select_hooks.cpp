/*
 * Fills the table of hooks through which the SELECT engine calls the interpreter. Most entries are
 * the interpreter's own functions; the rest adapt the running screen's frame or the evaluator to
 * what a hook takes.
 */
#include "runtime/select_hooks.h"

#include "runtime/dispatch.h"
#include "runtime/expressions.h"
#include "runtime/program/errors.h"
#include "runtime/program/signals.h"
#include "runtime/program/text_items.h"
#include "runtime/screens/lists/list_ends.h"
#include "runtime/screens/lists/user_filters.h"
#include "runtime/select/select.h"

// Without the dispatch loop, for as long as the chain is an expression.
static void evaluate_onto_stack(op_link chain) {
    // A result that isn't null is where evaluate stopped; proc goes on from there, with the place
    // turned back into an offset from head.
    if (const std::uint8_t* const rest = evaluate(table_at(chain))) proc(static_cast<op_link>(rest - head));
}

// A procedure that a screen performs changes the screen's rows.
static sel_state* nearest_selection() {
    const scr_frame* frame = scr;
    while (frame && !frame->selection) frame = frame->caller;
    return frame ? frame->selection : nullptr;
}

void install_select_hooks() {
    sel_hooks.user_filter = scr_user_filter;
    // The lambdas read scr when they are called, not now, so they act on the frame that is current
    // then and need one.
    sel_hooks.pos_at_start = [] { pos_at_start(scr->routine, true); };
    sel_hooks.evaluate = evaluate_onto_stack;
    sel_hooks.evaluate_part = evaluate_part;
    sel_hooks.holds = holds_with;
    sel_hooks.divided_by_zero = report_zero_division;
    sel_hooks.field_addr = field_addr;
    sel_hooks.field_places = field_places;
    sel_hooks.copyout = copyout;
    sel_hooks.serve_signals = serve_run_signals;
    sel_hooks.text_item = ti_p;
    sel_hooks.screen_select = nearest_selection;
    sel_hooks.re_sort_requested = [] { return (scr->flags & frame_resort) != 0; };
    sel_hooks.request_re_sort = [](bool wanted) {
        scr->flags = wanted ? scr->flags | frame_resort : scr->flags & ~frame_resort;
    };
}
