// The commands that the keys of a paint run stand for. They work at the cursor.
#pragma once

#include <optional>

#include "painter/screen/commands/paint.h"
#include "painter/screen/rewriting/rewriter.h"

namespace painter::screen {

// --- commands of several steps ---

// What the next step will be. Until then only the cursor moves, so the text and its objects stay as they are.
enum class next_step { none, put_object, swap, second_corner, new_corner, block_corner, block_target };

struct pending_command {
    next_step step = next_step::none;
    canvas_cell object = {};  // that is being moved or swapped
    position corner = {};     // on the canvas: the first of a new box or a block, the one of a box that stays
    bool moves_first = false;  // which corner of a box moves
    canvas_area block = {};
};
extern pending_command pending;

void get_trans();
void put_trans();
void get_swap();
void put_swap();
void do_block();

void add_box();
void second_cor();
void tran_box();
void new_cor();

// --- rows and columns ---

void shift_area(canvas_area area, int rows, int columns);
void insert_columns(int count);
void delete_columns(int count);
void ins_line(int row, int count);  // opens rows there
void remline(int count);
void line_attr();

// --- the cursor ---

void uparrow();
void downarrow();
void leftarrow();
void rightarrow();
void newline();
bool mouse_move();  // false when the mouse isn't on the canvas
void move_cursor(position place);
// To the next (1) or previous (-1) object; in the translation view, to one that has something to translate.
void next_prev(int direction);

// --- views ---

void change_option();
void change_wide();
void toggle_translation_view();
void leave_translation_view();

// --- the lines below the canvas ---

inline constexpr int attributes_column = 13;  // of a text's letters on the status line
void clear_state_word();

// --- the end of the run ---

std::optional<paint_result> ask_to_save();  // none: back to painting

}  // namespace painter::screen
