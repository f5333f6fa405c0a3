// CONFIRM, for screens, procedures and menus: the question, the work that it allows, and its sections.
#include "display/display.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/entry/confirmation.h"
#include "runtime/screens/entry/field_entry.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/entry/step_progress.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/showing/record_fields.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/file_work.h"
#include "runtime/screens/steps/forms.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/screens/steps/steps.h"

// Takes a step from its last field to its end: checks of the form, the BEFORE section, the
// question, the work, then the section for the answer and AFTER. proc_confirm does this for modes
// and ends in proc_file; confirm_option does it for a menu and ends in run_option. Each stage
// hands back a walk_stop: `walk_ended` lets the next one start, and other stops mostly go straight
// to the caller. The stages also share re_enter, escape, sub_screen, iserrno and the flags of
// `scr`, so their order matters.
op_link confirm_of(op_link routine) {
    const op_link operation = table_get(routine, screen_rec::s_confirm);
    return operation ? table_get(operation, op_confirm_operands::record) : 0;
}

bool mode_trigger(std::uint32_t point) {
    if (!scr->customisation || !scr->mode) return true;
    return call_trigger(scr->customisation, static_cast<cust_flag>(point), scr->mode->name);
}

walk_stop last_checks(op_link routine, bool& clicked, step_progress* progress) {
    // A pending key needs a current field to act on; without one the checks start at once.
    walk_stop stop = have_pending_key && scr->field ? proc_pending_key(clicked) : walk_ended;
    if (stop == walk_ended && progress) {
        // The first check that stops wins, and the later ones don't run. An input found at fault
        // must be entered again, unless re_enter is already set or the user is going back.
        if (is_form(routine)) stop = pass_rest_of_form(routine, *progress);
        if (stop == walk_ended) stop = old_value_in_copy(routine);
        if (re_enter == 0 && is_input_operation(stop.code()) && !progress->is_going_back)
            re_enter = re_enter_mandatory;
    }
    if (stop != walk_ended)
        stop_finishing();
    else if (progress)
        progress->reach();
    // With a CONFIRM record, proc_confirm shows these fields itself, after the BEFORE section.
    if (stop == walk_ended && confirm_of(routine) == 0) show_opened_fields();
    return stop;
}

namespace {

// All bits of -1 are set, so a test such as `mode_flags & input_modes` would succeed in a menu.
// Compare with in_menu before testing a flag.
constexpr int in_menu = -1;  // in place of mode flags

struct confirmation {
    op_link record, routine;
    int mode_flags;
    // Tells after_answer whether it has buttons to enable again.
    bool buttons_disabled = false;

    bool takes_input() const { return mode_flags != in_menu && (mode_flags & input_modes); }
    op_link last_field() const { return table_get(record, confirm_rec::input); }
    // RE-ENTER in a mode that enters nothing: there is no field to go back to.
    bool drops_re_enter(walk_stop stop) const {
        // Besides answering, this clears re_enter, so call it once for a stop and treat a dropped
        // one as ended.
        if (mode_flags == in_menu || takes_input() || !is_input_operation(stop.code())) return false;
        re_enter = 0;
        return true;
    }
    bool trigger(cust_flag point) const { return mode_flags == in_menu || mode_trigger(point); }

    walk_stop run(be24_at section) const {
        return proc_group(routine, table_get(record, section),
                          mode_flags == in_menu ? mode_rec::entry : mode_flags);
    }
    // OK and Cancel have no meaning while a section behind the answer runs.
    void disable_buttons_for(be24_at section) {
        if ((scr->flags & frame_has_buttons) && table_get(record, section) != 0 &&
            show_ok_cancel(ok_cancel_disable))
            buttons_disabled = true;
    }
};

}  // namespace

static walk_stop go_back(const confirmation& confirm) {
    // The caller gets the last input as the stop; re_enter stays as it was if there is none.
    if (confirm.last_field() != 0) re_enter = re_enter_optional;
    return walk_stop(confirm.last_field());
}

static bool has_open_field(op_link last) {
    // Goes backwards from the last input. One open field is enough, and each WHEN is judged by the
    // values of now.
    for (op_link operation = last; operation != 0;) {
        const accept_desc input = get_acc(operation, false);
        if (!input.has(never_entered) && condition_holds(input.get(accept_rec::when))) return true;
        operation = input.get(accept_rec::previous);
    }
    return false;
}

// Where only further pages, IFs and loops have fields to be entered, these come again.
static walk_stop go_back_from_question(const confirmation& confirm) {
    const op_link last = confirm.last_field();
    // Both ways stop at the same operation; only go_back also asks for an optional re-entry.
    return has_open_field(last) ? go_back(confirm) : walk_stop(last);
}

// The stop that the CONFIRM ends with before it asks anything, if any. What it shows for the question goes
// with the record if `drawing` says for which one.
static walk_stop before_question(const confirmation& confirm, std::uint32_t drawing = 0) {
    const scoped_value drawn(di_drawing_for, drawing ? drawing : di_drawing_for);
    // An OK given in the fields is wiped here, so a caller that needs to know of it must read
    // frame_ok first.
    scr->flags &= ~(frame_finishing | frame_ok | frame_by_mouse);
    scr->field = 0;
    if (const walk_stop stop = confirm.run(confirm_rec::before)) return stop;
    // A trigger that refuses counts only where there is input to go back to; other modes go on to
    // the question.
    if (!confirm.trigger(trigger_before_confirm) && confirm.takes_input()) return go_back(confirm);
    return walk_ended;
}

// As ok_cancel_step.
static walk_stop wait_for_button(const confirmation& confirm, bool& clicked) {
    const cust_entry* const custom =
        find_confirm_override(scr->customisation, scr->mode ? std::string_view(scr->mode->name) : "");
    // In these cases nobody is asked, and proc_confirm takes `walk_ended` as a Yes.
    if ((table_get(confirm.record, confirm_rec::flags) & confirm_rec::is_auto) || is_suppressed(custom) ||
        !condition_holds(table_get(confirm.record, confirm_rec::when)) ||
        (have_pending_key & di_pending_close))
        return walk_ended;
    // OK is first unless the record says 'N'. A customised text overrides that by its first
    // letter: 'N' with "Yes" puts OK first, while "Maybe" leaves Cancel first.
    bool ok_first = table_get(confirm.record, confirm_rec::default_answer) != 'N';
    if (custom && custom->default_text) {
        const char letter = custom->default_text->c_str()[0];
        if (letter == 'y' || letter == 'Y') ok_first = true;
        if (letter == 'n' || letter == 'N') ok_first = false;
    }
    return ok_cancel_step(ok_first, &clicked);
}

// NOT-CONFIRMED learns the error of the change that has failed, and none after a No.
static walk_stop after_answer(confirmation& confirm, bool confirmed, int error = 0) {
    const be24_at section = confirmed ? confirm_rec::confirmed : confirm_rec::not_confirmed;
    confirm.disable_buttons_for(section);
    if (!confirmed) {
        // Set before the scoped value below, so that the caller still finds 1 after the sections
        // have run.
        escape = 1;
        proc_unlock(confirm.routine, confirm.mode_flags, true);
        // Must follow proc_unlock, which may read the record again and so change iserrno.
        iserrno = error;
    }
    const scoped_value answer(escape);  // whatever the sections call
    const auto run = [&](be24_at statements) {
        const walk_stop stop =
            confirmed ? confirm.run(statements)
                      : run_not_confirmed(confirm.routine, [&] { return confirm.run(statements); });
        return confirm.drops_re_enter(stop) ? walk_ended : stop;
    };
    walk_stop stop = run(section);
    confirm.trigger(confirmed ? trigger_confirmed : trigger_not_confirmed);
    // AFTER runs only if the section for the answer has ended normally; a dropped RE-ENTER counts
    // as that.
    if (stop == walk_ended) {
        confirm.disable_buttons_for(confirm_rec::after);
        stop = run(confirm_rec::after);
    }
    if (confirm.buttons_disabled) show_ok_cancel(ok_cancel_enable);
    if (!confirmed) sub_screen = 0;  // nothing cancels the step once more
    // A plain No becomes `backed_out` in a correction and `declined` in other modes. A stop from a
    // section goes before both.
    if (stop != walk_ended || confirmed || confirm.mode_flags == in_menu) return stop;
    return confirm.mode_flags & mode_rec::correct ? backed_out : declined;
}

walk_stop proc_confirm(op_link record, op_link routine, int mode_flags, bool& clicked,
                       step_progress* progress, std::uint32_t drawing) {
    confirmation confirm{record, routine, mode_flags};
    if (confirm.takes_input())
        if (const walk_stop stop = last_checks(routine, clicked, progress)) return stop;
    if (sub_screen != 0) return walk_ended;
    // An OK pressed in the fields is already the answer: neither the buttons nor get_conf ask
    // again.
    const bool ok_pressed = confirm.takes_input() && (scr->flags & frame_ok);
    // Where nothing is entered, a RE-ENTER in BEFORE works as a No.
    if (const walk_stop stop = before_question(confirm, drawing))
        return confirm.drops_re_enter(stop) ? after_answer(confirm, false) : stop;
    // Asked a second time because the BEFORE section may have set it.
    if (sub_screen != 0) return walk_ended;
    keep_own_record();
    const leave_answer leaving = leaves_step(mode_flags);
    if (leaving == leave_answer::leaves) return after_answer(confirm, false);
    if (leaving == leave_answer::stays && confirm.last_field() != 0) return go_back(confirm);

    if (confirm.takes_input()) {
        show_changed_fields();
        show_opened_fields();
    }
    confirm_answer answer = confirm_yes;
    if (!ok_pressed && confirm.takes_input() && (scr->flags & frame_has_buttons)) {
        const walk_stop chosen = wait_for_button(confirm, clicked);
        // A stop at an operation is no answer, so no section runs for it. Any other stop but
        // `walk_ended` is a No.
        if (chosen.at_operation()) return chosen;
        answer = chosen == walk_ended ? confirm_yes : confirm_no;
    } else if (!ok_pressed) {
        do {
            answer = get_conf(record, mode_flags);
        } while (answer == confirm_no && leaves_step(mode_flags) == leave_answer::stays);
    }
    // Without a field to return to, going back falls through to the next line and counts as a No.
    if (answer == confirm_go_back && confirm.last_field() != 0) return go_back_from_question(confirm);
    if (answer != confirm_yes) return after_answer(confirm, false);
    const bool done = proc_file(routine, mode_flags);
    // Work that fails is handled like a No, but with its error, which is read here before
    // proc_unlock can replace it.
    return after_answer(confirm, done, iserrno);
}

walk_stop confirm_option(op_link record, op_link routine, op_link option_operation) {
    confirmation confirm{record, routine, in_menu};
    if (const walk_stop stop = before_question(confirm)) return stop;
    const confirm_answer answer = get_conf(record, in_menu);
    // Going back leaves the menu without NOT-CONFIRMED or AFTER.
    if (answer == confirm_go_back) return walk_ended;
    if (answer == confirm_yes) {
        const walk_stop stop = run_option(routine, option_operation);
        if (stop == backed_out) return stop;
        // Stops at an OPTION or a CONFIRM are the normal end of an option's work, so CONFIRMED
        // still follows them.
        if (stop.at_operation() && stop.code() != op_option && stop.code() != op_confirm) return stop;
    }
    return after_answer(confirm, answer == confirm_yes);
}
