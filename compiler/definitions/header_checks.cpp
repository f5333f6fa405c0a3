// How the clauses of a routine's header go together.
#include "compiler/clauses.h"
#include "compiler/definitions/objects.h"
#include "compiler/definitions/routine_headers.h"
#include "compiler/screens/screens.h"
#include "compiler/select/selects.h"

static int review(code_link routine) {
    return get_code(routine, screen_rec::s_review);
}

// Without a primary object a WHERE has nothing to apply to, and a review area has no source of
// rows unless a SELECT supplies them. A SELECT doesn't excuse the WHERE.
static void check_objects(code_link routine) {
    const bool primary = get_code(routine, screen_rec::s_primary) != 0;
    const bool select = get_code(routine, screen_rec::s_select) != 0;
    const bool has_review = (review(routine) & screen_rec::has_review) != 0;
    if (!primary && (get_code(routine, screen_rec::s_where) != 0 || (has_review && !select)))
        outerr(ce_primary_object_required);
}

// A list that the routine's record holds though this header gave none must have come from
// elsewhere, so the two disagree. Lists that the header does give aren't compared here.
static void check_lists(const routine_header& header) {
    if (!header.params_given && get_code(header.routine, screen_rec::s_params) != 0)
        outerr(ce_parameter_list_mismatch);
    if (!header.returns_given && get_code(header.routine, screen_rec::s_returns) != 0)
        outerr(ce_parameter_list_mismatch);
}

static void check_window(const routine_header& header) {
    const code_link routine = header.routine;
    if (header.negative_position && header.whole_screen) {
        put_code(routine, screen_rec::s_window_bottom, 255);
        put_code(routine, screen_rec::s_window_right, 255);
    }
    // The main routine is exempt from the warnings below, as is one that has a window.
    if (get_code(routine, screen_rec::s_window) != 0 || get_code(0, op_header::h_main) == routine) return;
    if (get_code(routine, screen_rec::s_colour) != 0 || get_code(routine, screen_rec::s_background) != 0)
        warn_msg("COLOR requires WINDOW to be specified");
    if (get_code(routine, screen_rec::s_title) != 0) warn_msg("TITLE requires WINDOW to be specified");
}

// An absent entry counts as a mode without flags, so order_modes needs no check of its own for
// lists of fewer than two modes.
static int mode_flags(code_link entry) {
    return entry == 0 ? 0 : get_code(get_code(entry, list_rec::item), mode_rec::m_flags);
}

// A review area that grows upwards offers the previous records first.
static void order_modes(code_link routine) {
    if (!(review(routine) & (screen_rec::bottom_to_top | screen_rec::from_end))) return;
    const code_link first = get_code(routine, screen_rec::s_modes);
    const code_link second = first == 0 ? 0 : get_code(first, list_rec::next);
    if (!(mode_flags(first) & mode_rec::next_scr) || !(mode_flags(second) & mode_rec::prev_scr)) return;
    // Only the items change places, not the entries, so the list's head and the rest of the list
    // stay as they are: next, previous, entry becomes previous, next, entry.
    const code_link mode = get_code(first, list_rec::item);
    put_code(first, list_rec::item, get_code(second, list_rec::item));
    put_code(second, list_rec::item, mode);
}

static void settle_primary(code_link routine) {
    const code_link primary = get_code(routine, screen_rec::s_primary);
    if (primary == 0) return;
    // While the header was read, getmode gathered in obj_modes what its modes do to the object.
    // Without a mode list there is nothing to go by, so every access is assumed.
    if (get_code(routine, screen_rec::s_modes) == 0) obj_modes = any_access;
    add_object_flags(primary, obj_modes);
    if (get_code(routine, screen_rec::s_select) == 0) finish_conv_primary();
}

// Called when the clauses are stored in the routine's record, since what matters is their
// combination and not the order in which they were written.
void check_routine_header(const routine_header& header) {
    constexpr int review_options =
        screen_rec::bottom_to_top | screen_rec::from_end | screen_rec::from_current | screen_rec::from_start;
    const code_link routine = header.routine;
    check_objects(routine);
    check_lists(header);
    check_window(header);
    order_modes(routine);
    if ((review(routine) & review_options) && !(review(routine) & screen_rec::has_review))
        warn_msg("REVIEW options on non-REVIEW screen");
    settle_primary(routine);
}
