// The two lines below the canvas: what is under the cursor and which command waits, then a hint at the keys.
#include <algorithm>

#include "display/display.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/commands/commands.h"
#include "painter/screen/editors/editors.h"

namespace zorpaint {

namespace {

using enum screen_text;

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

canvas_cell described;  // while a command waits, the object that it began on

const kind_texts& texts_of_kind() {
    return *std::ranges::find(kinds, described.kind, &kind_texts::kind);
}

// Null when no command waits.
const step_texts* texts_of_step() {
    const auto found = std::ranges::find(steps, pending.step, &step_texts::step);
    return found == std::end(steps) ? nullptr : found;
}

void show_object() {
    constexpr int width = 56;
    disp_clear_area(full_win, status_row(), 1, 1, width, di_clear_all);
    disp_text(full_win, di_fld_reverse, status_row(), 2, text_of(texts_of_kind().word));
    switch (described.kind) {
        case field_object: return show_field(described.number);
        case expression_object: return show_expr(described.number);
        case option_object: return show_opt(described.number);
        case line_object:
            if (const std::string letters = scr_attr(painted.item(described).attributes); !letters.empty())
                disp_text(full_win, 0, status_row(), attributes_column, letters);
            return;
        default: return;
    }
}

void show_state() {
    constexpr int width = 13;
    const step_texts* const waiting = texts_of_step();
    const int column = view_last_col + 1 - width;
    disp_clear_area(full_win, status_row(), column, 1, width, di_clear_all);
    disp_text(full_win, di_fld_reverse, status_row(), column + 1,
              text_of(waiting ? waiting->state : state_command));
}

void show_hint() {
    const int row = status_row() + 1;
    if (row >= full_win->height) return;
    disp_clear_area(full_win, row, 0, 1, display_width(), di_clear_all);
    if (const step_texts* const waiting = texts_of_step())
        disp_text(full_win, 0, row, 2, text_of(waiting->prompt));
    else if (verbose)
        disp_text(full_win, 0, row, 2, text_of(texts_of_kind().hint));
}

}  // namespace

void mode() {
    if (pending.step == next_step::none && described != cell_at_cursor()) {
        described = cell_at_cursor();
        remode = true;
    }
    if (remode) {
        ackmsg();
        show_object();
        show_hint();
    }
    if (recomm) show_state();
    remode = recomm = false;
    show_yx(cursor.row + 1, cursor.col + 1);
}

}  // namespace zorpaint
