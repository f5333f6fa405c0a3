// Opens and closes rows and columns, deletes objects, and changes the attributes of a text.
#include <algorithm>

#include "painter/screen/canvas/canvas.h"
#include "painter/screen/commands/commands.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/model/messages.h"
#include "painter/screen/reading/parser.h"

namespace painter::screen {

constexpr int any_column = 254;  // also what lies right of the canvas moves with its row

// Removes the objects, which are in text order, and then shifts the area.
static void rearrange(const std::vector<canvas_cell>& doomed, canvas_area area, int rows, int columns) {
    const bool done = rewrite([&] {
        for (auto object = doomed.rbegin(); object != doomed.rend(); ++object) rem_stat(place_of(*object));
        rep_all_coord(area, rows, columns);
    });
    if (!done) return;
    changed = true;
    leave_translation_view();
}

void shift_area(canvas_area area, int rows, int columns) {
    rearrange({}, area, rows, columns);
}

static bool is_deletable(canvas_cell object) {
    return object && object.kind != prompt_object && object.kind != confirm_object;
}

template <class Test>
static bool has_cell(canvas_area area, Test test) {
    for (int row = area.top; row <= area.bottom; ++row)
        for (int column = area.left; column <= area.right; ++column)
            if (const canvas_cell object = cell_at(row, column); object && test(object)) return true;
    return false;
}

// What is pushed off the screen would be out of the painter's reach, and its program refuses it. A box stays
// where it is when one of its rows is shifted.
void insert_columns(int count) {
    constexpr int last_shifted = 199;
    const canvas_area edge{cursor.row, std::max(cursor.col, last_col + 1 - count), cursor.row, last_col};
    if (has_cell(edge, [](canvas_cell object) { return object.kind != box_object; }))
        return cmessage(screen_text::no_room);
    shift_area({cursor.row, cursor.col, cursor.row, last_shifted}, 0, count);
}

void delete_columns(int count) {
    const position corner = curr_scr->window_last;
    const int right = corner.column == 0 ? last_col : curr_scr->on_canvas(corner).column - 1;
    shift_area({cursor.row, cursor.col, cursor.row, right}, 0, -count);
}

void ins_line(int row, int count) {
    const canvas_area foot{std::max(row, last_row + 1 - count), 0, canvas_rows - 1, canvas_columns - 1};
    if (has_cell(foot, is_deletable)) return cmessage(screen_text::no_room);
    shift_area({row, 0, last_row, any_column}, count, 0);
}

static bool confirms_removal() {
    clear_state_word();
    recomm = remode = true;
    return ask_yes_no(screen_text::confirm_row_removal, no) == yes;
}

// What others cover in these rows goes too: it would be left in the row that moves up.
void remline(int count) {
    const canvas_area rows{cursor.row, 0, std::min(cursor.row + count - 1, last_row), last_col};
    if (has_cell(rows, [](canvas_cell) { return true; }) && !confirms_removal()) return;
    std::vector<canvas_cell> doomed;
    for (const canvas_cell object : painted.in_text_order)
        if (is_deletable(object) && object.kind != box_object && rows.holds(object_position(object)))
            doomed.push_back(object);
    rearrange(doomed, {rows.bottom + 1, 0, last_row, any_column}, -count, 0);
}

bool delete_object(canvas_cell object) {
    if (!is_deletable(object)) return false;
    const bool is_text = object.kind == line_object || object.kind == option_object;
    if (is_text) move_cursor(object_position(object));
    return rewrite([&] { rem_stat(place_of(object)); });
}

// The translation view shows attributes of its own, so those of the source are read again.
void line_attr() {
    const canvas_cell object = cell_at_cursor();
    const pnt_item* const line = find(object);
    if (!line) return;
    const int old = line->attributes;
    const std::optional<int> attributes = getattr(status_row(), attributes_column, old);
    remode = true;
    if (attributes && scr_attr(*attributes) != scr_attr(old))
        rewrite([&] { rep_attr(place_of(object), *attributes); });
}

}  // namespace painter::screen
