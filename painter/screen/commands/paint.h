// A paint run: the one-key commands on the canvas of `curr_scr`, and the question whether to save.
#pragma once

#include "language/keywords.h"
#include "painter/screen/model/model.h"

namespace painter::screen {

enum class paint_result { discard, save, sorted_by_row, sorted_by_column };

// The unit is in the line store and has been parsed. Undo and the editor for statements are part of the run.
// When the user is gone or a signal has come, the result is `discard`. With `resume` the cursor, `changed`
// and the undo copy stay as the last run left them: for a save that failed.
paint_result paint(bool resume = false);

extern word_id det_word;  // of a sorted result: kw_accept, kw_display or kw_option

int give_help();  // for `hooks.give_help`

void change_verbose();  // switches the hint line, whose row the canvas gains or loses

// Brings the status and hint lines up to date.
void mode();

// Deletes a field, expression, text, option or box from the text. False when it was refused.
bool delete_object(canvas_cell object);

}  // namespace painter::screen
