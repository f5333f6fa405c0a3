/*
 * Settles which window a routine runs in and gets it ready for drawing. A routine without corners
 * that has a caller shares the caller's window and origins; any other gets a window of its own,
 * which is defined, coloured, titled and activated in that order. The style bits are worked out
 * from the routine's record before a window exists, and a customisation may then change the size
 * and title. Both paths, except for a procedure in its caller's window, end by checking that the
 * review area fits.
 */
#include "runtime/screens/routine_windows.h"

#include <cerrno>
#include <cmath>
#include <cstring>

#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "runtime/dispatch.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/steps/labels.h"

std::int16_t need_ref_all = 0;

constexpr std::uint32_t screen_style = 0x62000, menu_style = 0x43000, procedure_style = 0x42000;
constexpr std::uint32_t tree_menu_style = 0x4B000, staying_menu_style = 0x63000;
constexpr std::uint32_t grid_style = 0x10000;

// Starts from the procedure style and replaces it for screens and menus. For a menu, tree_view is
// tested before no_hide, so one with both flags gets the tree style, though no_hide still picks
// di_win_dialog instead of di_win_hidden below. A window position that evaluates below 0 asks for
// full size; dress_window handles 1 to 9.
static std::uint32_t window_style(const std::uint8_t* routine) {
    const int flags = get(routine, screen_rec::s_flags), review = get(routine, screen_rec::s_review);
    std::uint32_t style = procedure_style;
    if ((flags & screen_rec::kind) == screen_rec::screen) {
        style = screen_style;
        if (review & screen_rec::has_review) style |= di_win_main;
        if (get(routine, screen_rec::s_select) != 0 && (review & screen_rec::data_grid)) style |= grid_style;
    } else if ((flags & screen_rec::kind) == screen_rec::menu) {
        style = flags & screen_rec::tree_view ? tree_menu_style
                : flags & screen_rec::no_hide ? staying_menu_style
                                              : menu_style;
    }
    style |= flags & screen_rec::no_hide ? di_win_dialog : di_win_hidden;
    if (const auto place = get(routine, screen_rec::s_winpos); place != 0 && get_nexpr(place, -1) < 0)
        style |= di_win_full_size;
    return style;
}

// A program's first routine has no calling frame, so the search goes on to the frame of the
// program that called this one, and ends at the main window.
static di_window* parent_window(const scr_frame& frame) {
    if (frame.caller) return frame.caller->window;
    if (prg_main->caller && prg_main->caller->frame) return prg_main->caller->frame->window;
    return main_win;
}

// Doesn't return, so the code after a failed check can rely on the window being there.
[[noreturn]] static void give_up(const char* why) {
    message("%s", why);
    tidy_up(-1);
}

// Each size is replaced separately, and only by a value above 0; otherwise the caller's number
// stays.
static void customise_size(const scr_frame& frame, double& rows, double& columns) {
    const cust_entry* const custom = find_window_override(frame.customisation);
    if (custom && custom->orig_row > 0) rows = custom->orig_row;
    if (custom && custom->orig_col > 0) columns = custom->orig_col;
}

// For a routine with neither corners nor a caller: 23 rows by 80 columns at the top left, unless
// customised. The frame gets frame_own_window here unconditionally, which gives check_review_area
// its extra row.
static void first_window(scr_frame& frame, di_window* parent, std::uint32_t style) {
    double rows = 23, columns = 80;
    customise_size(frame, rows, columns);
    frame.window = define_window_fp(parent, style | di_win_main, rows, columns, 0, 0);
    if (!frame.window) miscerror("Can't allocate initial window (%s)", std::strerror(errno));
    frame.flags |= frame_own_window;
}

namespace {

struct extent {
    double start, length;  // the start from 0
};

}  // namespace

// The corners may come in either order. Converted positions 10 and 5 give start 4 and length 6, as
// both ends count. With fractions the start is rounded down: 2.5 and 4.5 give start 1 and length
// 3.
static extent between(std::uint32_t one, std::uint32_t other) {
    const double a = row_col_fp(one), b = row_col_fp(other);
    return {std::floor(std::min(a, b) - 1), std::fabs(a - b) + 1};
}

static void window_with_corners(scr_frame& frame, const std::uint8_t* routine, di_window* parent,
                                std::uint32_t style) {
    extent rows = between(get(routine, screen_rec::s_window), get(routine, screen_rec::s_window_bottom));
    extent columns =
        between(get(routine, screen_rec::s_window_left), get(routine, screen_rec::s_window_right));
    // Kept in the frame as an offset from 0, so a relative position of 1 moves nothing. The
    // corners below and the review area's base are both counted from it.
    if (get(routine, screen_rec::s_relpos) != 0) {
        frame.row = row_col_int(get(routine, screen_rec::s_relpos)) - 1;
        frame.column = row_col_int(get(routine, screen_rec::s_relpos_column)) - 1;
    }
    // Changes the lengths but not the start, and comes before the checks so that a customised size
    // has to fit the display too.
    customise_size(frame, rows.length, columns.length);
    const double top = rows.start + frame.row, left = columns.start + frame.column;
    if (top < 0 || left < 0 || rows.length <= 0 || columns.length <= 0)
        miscerror("Invalid coordinates for window");
    if (top + rows.length > DISP_WLINES || left + columns.length > DISP_WCOLS)
        miscerror("Window falls outside screen bounds");
    // A window that would reach the display's last line gives that line up. With 24 lines, top 4
    // and length 20 become length 19.
    if (top + rows.length == DISP_WLINES) rows.length -= 1;
    if (!zorclient_mode) style |= di_win_frameless;
    frame.window = define_window_fp(parent, style, rows.length, columns.length, top, left);
    if (!frame.window) give_up("Can't define new window - aborting");
    // The window can turn out taller than was asked for. Only then does a window with corners get
    // frame_own_window, and with it the extra row for its review area.
    if (frame.window->row_fp + frame.window->height_fp > top + rows.length) frame.flags |= frame_own_window;
}

// An operand of 0 leaves the window's own colour. Positions outside 1 to 9 are not passed on; a
// negative one has already become di_win_full_size in window_style.
static void dress_window(di_window* window, const std::uint8_t* routine) {
    if (const auto colour = get(routine, screen_rec::s_colour))
        window->foreground = static_cast<std::uint16_t>(get_nexpr(colour, 0));
    if (const auto colour = get(routine, screen_rec::s_background))
        window->background = static_cast<std::uint16_t>(get_nexpr(colour, 0));
    const auto place = get(routine, screen_rec::s_winpos);
    const int position = place ? get_nexpr(place, -1) : 0;
    if (position >= 1 && position <= 9) window->client_value = static_cast<std::int16_t>(position);
}

static void show_window(const scr_frame& frame, const std::uint8_t* routine) {
    di_window* const window = frame.window;
    di_window_tag(window, prg->path, table_text(get(routine, screen_rec::s_name)));
    const cust_entry* const custom = find_window_override(frame.customisation);
    // A customised title wins even when it is empty, and the routine's own title is then not
    // evaluated.
    const std::string text =
        custom && custom->title ? *custom->title : eval_text(get(routine, screen_rec::s_title));
    if (activate_window(window, text) < 0) give_up("Can't activate new window - aborting");
}

// With base 5, frame row 0 and 9 occurrences of 2 lines, last is 23. In a window at row 0 with
// height 23 that is refused without slack and accepted with it. Slack is 1 at most, even when both
// conditions hold.
static void check_review_area(const scr_frame& frame, const std::uint8_t* routine) {
    const int review = get(routine, screen_rec::s_review);
    if (!(review & screen_rec::has_review)) return;
    const int slack = (frame.flags & frame_own_window) || (review & screen_rec::data_grid);
    const int last = get(routine, screen_rec::s_base) + frame.row +
                     get(routine, screen_rec::s_occurs) * get(routine, screen_rec::s_lines);
    if (last >= frame.window->row + frame.window->height + slack)
        miscerror("Review area too large for window");
}

routine_window open_routine_window(scr_frame& frame) {
    // Expressions evaluated before the real window exists, such as the window position, find the
    // parent here through the current frame.
    frame.window = parent_window(frame);
    const scoped_value<scr_frame*> running(scr, &frame);  // its parameters may say where, and the title
    const std::uint8_t* const routine = table_at(frame.routine);
    const bool has_corners = get(routine, screen_rec::s_window) != 0;
    const bool is_procedure = (get(routine, screen_rec::s_flags) & screen_rec::kind) == screen_rec::procedure;
    if (!has_corners && frame.caller) {
        frame.window = frame.caller->window;
        frame.row = frame.caller->row;
        frame.column = frame.caller->column;
        // Only these two flags are inherited; whatever else the frame's flags held is dropped.
        frame.flags = frame.caller->flags & (frame_own_window | frame_exporting);
        if (is_procedure) return routine_window::callers;
        // These three bits concern how a window is opened, so they are not added to the caller's
        // window. The other bits are added if one is missing, and none is taken away. The
        // routine's colours are not applied to a shared window.
        const std::uint32_t wanted = window_style(routine) & ~(di_win_main | di_win_dialog | di_win_hidden);
        // A page that is only shown doesn't hold up who leaves all screens.
        if (must_backout >= 0 || frame.caller->has_modes()) show_window(frame, routine);
        if ((frame.window->style & wanted) != wanted) update_window(frame.window, 0, wanted);
        check_review_area(frame, routine);
        return routine_window::callers;
    }
    const std::uint32_t style = window_style(routine);
    if (has_corners)
        window_with_corners(frame, routine, parent_window(frame), style);
    else
        first_window(frame, parent_window(frame), style);
    dress_window(frame.window, routine);
    show_window(frame, routine);
    check_review_area(frame, routine);
    return routine_window::own;
}
