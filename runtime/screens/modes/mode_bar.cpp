/*
 * Lays out and draws the buttons of a screen's modes, moves the current mode among them and keeps
 * their state in step with the current row. The layout writes row, column and width into each
 * entry of scr->modes, and a row of 0 means that the mode is not on the bar. Drawing, clearing,
 * mouse and key handling all go by these values, so show_modes comes before them. Whether a button
 * still exists is asked of the window, because another screen in the same window may have removed
 * it.
 */
#include "runtime/screens/modes/mode_bar.h"

#include <algorithm>

#include "curses/curses.h"
#include "display/client/client_styles.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/steps/labels.h"

std::string mode_prompt(const mode_entry& mode) {
    return mode.text.empty() ? eval_text(table_get(mode.mode, mode_rec::m_prompt)) : mode.text;
}

static bool is_shown(const mode_entry& mode) {
    return mode.row != 0;
}

static di_field* button_of(const mode_entry& mode) {
    return is_shown(mode) ? find_field(scr->window, di_button_field, mode.key, -1, -1) : nullptr;
}

// Clears in the running screen's window, so the frame must share that window. Modes count rows and
// columns from 1 on the screen, the area counts from 0 in the window: row 5 in a window with
// row_fp 2 becomes 2.
static void clear_bar(const scr_frame& frame) {
    const di_window& window = *scr->window;
    for (const mode_entry& mode : frame.modes)
        if (button_of(mode))
            disp_clear_area_fp(scr->window, mode.row - window.row_fp - 1, mode.column - window.col_fp - 1, 1,
                               mode.width, di_clear_all, 0, 0);
}

bool clear_callers_bar() {
    const auto has_bar = [](const scr_frame& frame) { return std::ranges::any_of(frame.modes, is_shown); };
    // Screens in between that have no bar are passed over. The search ends at the first frame in
    // another window, whose bar is not in the way.
    const scr_frame* below = scr->caller;
    while (below && below->window == scr->window && !has_bar(*below)) below = below->caller;
    if (!below || below->window != scr->window) return false;
    clear_bar(*below);
    return true;
}

void clear_own_bar() {
    clear_bar(*scr);
}

// A mode without a button counts as disabled. Callers rely on this: after a false result button_of
// is not null.
bool mode_disabled(const mode_entry& mode) {
    const di_field* const button = button_of(mode);
    return !button || (button->flags & di_fld_disabled);
}

bool is_under_mouse(const mode_entry& mode) {
    // The mouse counts from 0, the modes from 1. A button of length 6 at column 10 is hit by mouse
    // columns 9 to 14.
    const int column = x_mouse_col + 1;
    return mode.row == x_mouse_row + 1 && column >= mode.column &&
           column < mode.column + buttonlen(mode_prompt(mode));
}

// --- layout ---

// Modes that move between records have their keys, and need no button.
static bool belongs_on_bar(op_link routine, const mode_entry& mode, bool show_all) {
    const int flags = table_get(routine, screen_rec::s_flags);
    // This comes before `show_all`, so even a full bar leaves the page modes out.
    if ((flags & screen_rec::no_prompt_for_search) && (mode.flags & mode_rec::page_moves)) return false;
    return show_all || (flags & screen_rec::prompt_search) ||
           !(mode.flags & (mode_rec::moves | mode_rec::show));
}

namespace {

// Sets prompts one behind the other, in rows and columns of the screen.
struct bar_layout {
    double top, left;
    // `right` is the first column behind the widest row. While it equals `left`, nothing has been
    // placed.
    double row = top, column = left, right = left;

    void place(int width) {
        const di_window& window = *scr->window;
        const bool may_wrap = !zorclient_mode || row + 1 <= window.row_fp + window.height_fp;
        // The first prompt of a row never wraps, however wide it is, or it would leave an empty
        // row. In a window 80 wide at col_fp 0, a prompt of 10 still fits at column 71 and wraps
        // at 72. With the client, a row below the window is not begun.
        if (column > left && column + width - 1 > window.col_fp + window.width_fp && may_wrap) {
            row += 1;
            column = left;
        }
        right = std::max(right, column + width);
        column += width + 1;
    }
};

}  // namespace

static bar_layout start_of_bar(op_link routine) {
    const auto row = table_get(routine, screen_rec::s_prompt);
    const auto column = table_get(routine, screen_rec::s_prompt_column);
    if (row != 0 || column != 0) return {row_col_fp(row) + scr->row, row_col_fp(column) + scr->column};
    return {scr->window->row_fp + scr->window->height_fp, scr->window->col_fp + 2};
}

// The room of a mode whose WHEN is false is cleared, too: it may have been shown before.
static void lay_out(op_link routine, bool show_all) {
    // Two layouts run side by side: `all` also counts the modes hidden by their WHEN and gives the
    // area to clear, `shown` gives the real positions.
    bar_layout shown = start_of_bar(routine), all = shown;
    for (mode_entry& mode : scr->modes) {
        // Reset first, so that a mode skipped below counts as not on the bar.
        mode.row = mode.column = 0;
        if (!belongs_on_bar(routine, mode, show_all)) continue;
        const int width = buttonlen(mode_prompt(mode));
        all.place(width);
        if (!(mode.flags & mode_rec::no_hide) && !mode_condition_holds(mode)) continue;
        shown.place(width);
        mode.row = shown.row;
        mode.width = width;
        // Known only after place(), which may have wrapped. From left 3, widths 4 and 6 leave the
        // column at 15, so the second prompt stands at 15 - 6 - 1 = 8.
        mode.column = shown.column - width - 1;
    }
    if (all.right == all.left) return;
    disp_clear_area_fp(scr->window, all.top - scr->window->row_fp - 1, all.left - scr->window->col_fp - 1,
                       all.row - all.top + 1, all.right - all.left, di_clear_all, 0, 0);
}

// --- drawing ---

static void draw_mode(const mode_entry& mode, option_state state) {
    constexpr std::size_t longest_prompt = 79;
    constexpr int usual_icon = 4;
    constexpr int known_actions = mode_rec::duplicate | mode_rec::process | mode_rec::show | mode_rec::lock |
                                  mode_rec::find | mode_rec::remove | mode_rec::correct | mode_rec::entry |
                                  mode_rec::moves;
    const int icon = table_get(mode.mode, mode_rec::m_icon);
    const std::string help =
        mode.help.empty() ? eval_text(table_get(mode.mode, mode_rec::m_help)) : mode.help;
    disp_option({.key = mode.key,
                 .row = mode.row,
                 .column = mode.column,
                 .text = mode_prompt(mode).substr(0, longest_prompt),
                 .state = state,
                 .style = mode.flags & known_actions ? option_as_mode : option_second_style,
                 .icon = icon != 0 ? icon : usual_icon,
                 .foreground = colour_operand(table_get(mode.mode, mode_rec::m_colour)),
                 .background = colour_operand(table_get(mode.mode, mode_rec::m_background)),
                 .help = help});
}

static bool make_shown_mode_current() {
    if (is_shown(*scr->mode)) return true;
    const auto first = std::ranges::find_if(scr->modes, is_shown);
    if (first != scr->modes.end()) scr->mode = &*first;
    return first != scr->modes.end();
}

static void rest_cursor() {
    disp_move(scr->window, scr->window->height - 1, 0);
}

void show_modes(op_link routine, bool show_all) {
    if (scr->modes.size() < 2 || !scr->mode) return;
    lay_out(routine, show_all);
    for (const mode_entry& mode : scr->modes)
        if (is_shown(mode)) draw_mode(mode, option_plain);
    // When nothing was left to show, the bar is laid out once more with the moving modes. That
    // call passes true and so can't repeat itself; if it finds nothing either, the cursor goes to
    // the bottom line.
    if (make_shown_mode_current())
        draw_mode(*scr->mode, option_current);
    else if (!show_all)
        return show_modes(routine, true);
    else
        rest_cursor();
    disp_refresh(scr->window);
}

void mark_current_mode(op_link routine, bool chosen) {
    // A screen that was called into the same window may have taken buttons away.
    if (!chosen &&
        std::ranges::any_of(scr->modes, [](auto& mode) { return is_shown(mode) && !button_of(mode); }))
        return show_modes(routine);
    // A mode that is being run stays current even when it has no button, as happens with one
    // chosen by key.
    if (!chosen) make_shown_mode_current();
    // Only buttons that are still highlighted go back to plain. mode_disabled comes first because
    // it guards the access to the button.
    for (const mode_entry& mode : scr->modes)
        if (&mode != scr->mode && !mode_disabled(mode) && (button_of(mode)->flags & di_fld_highlighted))
            draw_mode(mode, option_plain);
    if (is_shown(*scr->mode))
        draw_mode(*scr->mode, chosen ? option_pressed : option_current);
    else
        rest_cursor();
    disp_refresh(scr->window);
}

// --- moving ---

// The enabled modes, from the one behind the current mode round to that itself.
static std::vector<mode_entry*> modes_in_turn() {
    std::vector<mode_entry*> modes;
    for (mode_entry& mode : scr->modes) modes.push_back(&mode);
    // With modes A B C D and B current this gives C D A B.
    if (const auto current = std::ranges::find(modes, scr->mode); current != modes.end())
        std::ranges::rotate(modes, current + 1);
    // Disabled modes go only after the turn, so that a current mode which is itself disabled still
    // marks where to start.
    std::erase_if(modes, [](const mode_entry* mode) { return mode_disabled(*mode); });
    return modes;
}

void next_mode() {
    if (const auto modes = modes_in_turn(); !modes.empty()) scr->mode = modes.front();
}

void prev_mode() {
    auto modes = modes_in_turn();
    // The current mode stands last in turn; without it, the last is the one before it. With B
    // current, C D A remain and A is taken. When no other mode is enabled, nothing changes.
    std::erase(modes, scr->mode);
    if (!modes.empty()) scr->mode = modes.back();
}

// Among several modes with the same letter the next one in turn is taken, so pressing the letter
// again steps through them.
bool find_mode(int letter) {
    auto modes = modes_in_turn();
    std::erase_if(modes, [&](const mode_entry* mode) { return !has_hot_letter(mode_prompt(*mode), letter); });
    if (modes.empty())
        disp_beep();
    else
        scr->mode = modes.front();
    return modes.size() == 1;
}

// --- the workstation client ---

static void change_button(di_field* button, std::uint32_t set, std::uint32_t clear) {
    // Updates go out only for bits that really change.
    if (button->flags & clear) update_field(button, di_upd_clear_bits, clear, -1, -1, {});
    if ((button->flags & set) != set) update_field(button, 0, set, -1, -1, {});
}

static bool is_usable_now(op_link routine, const mode_entry& mode) {
    const bool needs_row = mode.flags & (mode_rec::current | mode_rec::lock);
    // Without a row the WHEN is not evaluated at all for a mode that needs one.
    return (!needs_row || has_current_row(routine)) && mode_condition_holds(mode);
}

void mode_buttons_state(op_link routine, mode_buttons state) {
    if (!zorclient_mode) return;
    // The OK and Cancel buttons give way while the mode buttons are there; modes_hidden leaves
    // them as they are.
    if (state != modes_hidden && (scr->flags & frame_has_buttons))
        for (const di_key key : {di_ok_button_key, di_cancel_button_key})
            if (di_field* const button = find_field(scr->window, di_button_field, key, -1, -1))
                change_button(button, di_fld_hidden, 0);
    bool can_correct = false;
    for (const mode_entry& mode : scr->modes) {
        di_field* const button = button_of(mode);
        if (!button) continue;
        if (state != modes_as_usable) {
            change_button(button, state == modes_hidden ? di_fld_hidden : di_fld_disabled, 0);
        } else if (is_usable_now(routine, mode)) {
            change_button(button, 0, di_fld_hidden | di_fld_disabled);
            can_correct = can_correct || (mode.flags & mode_rec::correct);
        } else {
            change_button(button, di_fld_disabled, di_fld_hidden);
        }
    }
    // `can_correct` is set only in modes_as_usable, so hiding or disabling the buttons also takes
    // the style from the window.
    if (can_correct != ((scr->window->style & di_win_correctable) != 0))
        update_window(scr->window, can_correct ? 0 : di_upd_clear_bits, di_win_correctable);
}
