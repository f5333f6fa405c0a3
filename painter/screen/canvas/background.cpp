// Other units of the source behind the painted one, so that a window can be laid out over its parent. Their
// objects are gone by then: the background keeps only what they look like.
#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "display/client/client_styles.h"
#include "display/display.h"
#include "lib/letters.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/canvas/layers.h"

namespace painter::screen {

namespace {

struct background_cell {
    static constexpr int empty = 0, text = -1;
    int owner = empty;  // above 0 the number of a field or expression
    column_letter letter = 0;
};

}  // namespace

static std::array<std::array<background_cell, canvas_columns>, canvas_rows> scr2;
static std::vector<box_outline> boxes;
static int data_items;

// Texts never overwrite what is there.
static void add_text(const object_run& run) {
    int column = run.column;
    for (const column_letter letter : letters_of(object_text(run.object))) {
        if (column == canvas_columns || scr2[run.row][column].owner != background_cell::empty) return;
        scr2[run.row][column++] = {background_cell::text, letter};
    }
}

static void add_data(const object_run& run) {
    const background_cell cell{++data_items, U'_'};
    const int entries = in_review_area(painted.item(run.object)) ? curr_scr->review_count : 1;
    for (int entry = 0; entry < entries; ++entry) {
        const int row = run.row + entry * curr_scr->lines_per_entry();
        if (row < canvas_rows) std::fill_n(scr2[row].begin() + run.column, run.length, cell);
    }
}

// Where the painted unit has a border there is none: an object that covers a part of a text here makes the
// whole text go, and would take the border's cell with it.
static background_cell cell_behind(int row, int column) {
    return cell_at(row, column).kind == box_object ? background_cell{} : scr2[row][column];
}

// Returns the column behind the run that starts there.
static int draw_run(int row, int first) {
    const int owner = cell_behind(row, first).owner;
    if (owner == background_cell::empty) return first + 1;
    std::string text;
    int column = first;
    for (; column < canvas_columns && cell_behind(row, column).owner == owner; ++column)
        if (column < display_width()) append_letter(text, scr2[row][column].letter);
    std::uint32_t flags = 0;
    if (owner != background_cell::text)
        flags = di_fld_fixed_pitch | (!attr_on && runs_into_neighbour(row, first) ? di_fld_reverse : 0);
    disp_text(full_win, flags, row, first, text);
    return column;
}

void add_to_background() {
    for (const box_outline& box : shown_boxes()) boxes.push_back(box);
    for (const object_run& run : shown_objects(canvas_columns - 1))
        shows_data(run.object) ? add_data(run) : add_text(run);
}

void clear_background() {
    scr2 = {};
    boxes.clear();
    data_items = 0;
}

void draw_background() {
    for (const box_outline& box : boxes)
        if (box.bottom <= last_row) draw_box(box);
    for (int row = 0; row <= last_row; ++row)
        for (int column = 0; column <= last_col;) column = draw_run(row, column);
}

}  // namespace painter::screen
