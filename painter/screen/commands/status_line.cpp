// The two lines below the canvas: what is under the cursor and which command waits, then a hint at the keys.
#include <algorithm>

#include "display/display.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/commands/commands.h"
#include "painter/screen/editors/editors.h"

namespace painter::screen {

namespace {

using enum screen_text;

// Redraws the status through mode(), which compares the object last described with the one at the
// cursor and then draws what two flags ask for: remode the object and the hint, recomm the command
// word. The words come from two tables, one searched by the kind of the described object and one
// by pending.step. Commands set the same flags when their step changes, and mode() clears both
// after drawing. Clearing goes through clear_part(), which picks the main window or the message
// window by row.
struct kind_texts {
    object_kind kind;
    screen_text word, hint;
};
constexpr kind_texts kinds[] = {
    {no_object, kind_blank, hint_blank},
    {prompt_object, kind_prompt, hint_prompt},
    {option_object, kind_option, hint_option},
    {box_object, kind_box, hint_box},
    {expression_object, kind_expression, hint_expression},
    {line_object, kind_text, hint_text},
    {field_object, kind_field, hint_field},
    {confirm_object, kind_confirm, hint_confirm},
};

struct step_texts {
    next_step step;
    screen_text state, prompt;
};
constexpr step_texts steps[] = {
    {next_step::put_object, state_transfer, transfer_prompt},
    {next_step::swap, state_swap, swap_prompt},
    {next_step::second_corner, state_box, box_other_corner},
    {next_step::new_corner, state_transfer, box_new_corner},
    {next_step::block_corner, state_transfer, block_other_corner},
    {next_step::block_target, state_transfer, block_target},
};

constexpr int text_column = 2, state_width = 13;

}  // namespace

static canvas_cell described;  // while a command waits, the object that it began on

static const kind_texts& texts_of_kind() {
    // The search result is used without a test, so each kind that a canvas cell can carry needs an
    // entry in kinds, the empty cell included.
    return *std::ranges::find(kinds, described.kind, &kind_texts::kind);
}

// Null when no command waits.
static const step_texts* texts_of_step() {
    // next_step::none has no entry in steps, and that is how an idle painter comes out as null.
    const auto found = std::ranges::find(steps, pending.step, &step_texts::step);
    return found == std::end(steps) ? nullptr : found;
}

static bool is_message_line(int row) {
    // Rows count from 0, so in a window of height 24 row 23 is the last one inside and row 24
    // already belongs to the message window.
    return row >= full_win->height && _msg_win;
}

static void clear_part(int row, int column, int width) {
    // The message window is cleared at its own row 0, whichever row below the main window was
    // asked for; the column stays the same.
    const bool below = is_message_line(row);
    disp_clear_area(below ? _msg_win : full_win, below ? 0 : row, column, 1, width, di_clear_all);
}

static void show_object() {
    disp_text(full_win, di_fld_reverse, status_row(), text_column, text_of(texts_of_kind().word));
    switch (described.kind) {
        case field_object: return show_field(described.number);
        case expression_object: return show_expr(described.number);
        case option_object: return show_opt(described.number);
        case line_object:
            return disp_text(full_win, 0, status_row(), attributes_column,
                             scr_attr(painted.item(described).attributes));
        default: return;
    }
}

// Where there is only one line, the prompt of a waiting command takes the place of the object.
static void show_object_and_hint() {
    constexpr int object_width = 56;
    const step_texts* const waiting = texts_of_step();
    // With a single line, the hint row must not be cleared or written separately, or it would wipe
    // out the object just shown.
    const bool one_line = status_row() == hint_row();
    clear_part(status_row(), 1, object_width);
    if (!one_line) clear_part(hint_row(), 0, display_width());
    if (!one_line || !waiting) show_object();
    if (waiting)
        disp_text(full_win, 0, hint_row(), text_column, text_of(waiting->prompt));
    else if (verbose && !one_line)
        disp_text(full_win, 0, hint_row(), text_column, text_of(texts_of_kind().hint));
}

static void show_state() {
    const step_texts* const waiting = texts_of_step();
    const std::string_view state = text_of(waiting ? waiting->state : state_command);
    // One column to the right of where clear_state_word() starts. With view_last_col 79 the
    // cleared part is 67 to 79 and the word starts at 68; on a display 80 wide, a word of 12
    // letters would end in the last cell, so it moves to 67.
    int column = view_last_col + 2 - state_width;
    // The terminal's very last cell can't be written.
    if (is_message_line(status_row()) && column + std::ssize(state) >= display_width()) --column;
    clear_state_word();
    disp_text(full_win, di_fld_reverse, status_row(), column, state);
}

void clear_state_word() {
    clear_part(status_row(), view_last_col + 1 - state_width, state_width);
}

void mode() {
    // While a command waits, the description stays with the object that it began on, wherever the
    // cursor goes.
    if (pending.step == next_step::none && described != cell_at_cursor()) {
        described = cell_at_cursor();
        remode = true;
    }
    ackmsg();
    // Every message empties the message line.
    if (is_message_line(verbose ? hint_row() : status_row()) && _msg_win->fields.empty())
        remode = recomm = true;
    if (remode) show_object_and_hint();
    if (recomm) show_state();
    remode = recomm = false;
    // The cursor counts from 0, the shown position from 1.
    show_yx(cursor.row + 1, cursor.col + 1);
    disp_refresh(_msg_win);
}

}  // namespace painter::screen
