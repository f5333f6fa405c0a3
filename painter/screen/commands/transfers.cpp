// The commands that take two or three steps: moving an object or a block, swapping two objects, and drawing
// a box or moving its corner. A step that is refused leaves the command waiting for a better place.
#include <algorithm>
#include <utility>

#include "painter/screen/canvas/canvas.h"
#include "painter/screen/commands/commands.h"
#include "painter/screen/model/messages.h"
#include "painter/screen/rewriting/insertion.h"

namespace painter::screen {

// Carries a command from one step to the next: the first step stores in pending what the later one
// needs, such as an object, a corner or a block, along with the step that is due. The later step
// makes its text changes through finish(), which resets pending only when rewrite() succeeds.
// After a failure pending is as it was, so the same step can be tried again at another place.
// Positions count from 1, while the cursor and the cells count from 0.
pending_command pending;

static void await(const pending_command& command) {
    pending = command;
    remode = recomm = true;
}

static bool finish(const std::function<void()>& changes) {
    if (!rewrite(changes)) return false;
    // An empty command ends the waiting. It overwrites pending, so callers copy beforehand what
    // they still need afterwards.
    await({});
    changed = clrs = true;
    return true;
}

// --- transfer ---

void get_trans() {
    // Read before the cursor's column changes, so that it is the object that the cursor was on.
    const canvas_cell object = cell_at_cursor();
    cursor.col = find_start_colon(cursor.row, cursor.col);
    lift_object(object);
    clrs = true;
    await({.step = next_step::put_object, .object = object});
}

void put_trans() {
    // A copy, because put_screen() needs the object after finish() has reset pending.
    const canvas_cell object = pending.object;
    if (finish([&] { move_object(object, cursor_position()); })) put_screen(object);
}

// --- swap ---

void get_swap() {
    await({.step = next_step::swap, .object = cell_at_cursor()});
}

namespace {
struct object_move {
    canvas_cell object;
    position target;
};
}  // namespace

static bool are_neighbours(canvas_cell left, canvas_cell right) {
    const position start = object_position(left), end = object_position(right);
    if (start.row != end.row || start.column >= end.column) return false;
    // Tests the gap alone. With the left object at column 5, 3 long, and the right one at 10, it
    // looks at columns 8 and 9, which are cells 7 and 8.
    for (int column = start.column + object_length(left); column < end.column; ++column)
        if (cell_at(start.row - 1, column - 1)) return false;
    return true;
}

// Neighbours keep their outer edges, and so the gap between them.
static object_move move_to_place_of(canvas_cell object, canvas_cell other) {
    position target = object_position(other);
    // Say the left object is at column 5, 3 long, and the right one at 10, 6 long. The left one
    // goes to 10 + 6 - 3 = 13 and the right one to 5, so together they still fill 5 to 15 with two
    // columns between them. The right one needs no shift, since are_neighbours() is false in that
    // order.
    if (are_neighbours(object, other)) target.column += object_length(other) - object_length(object);
    return {object, target};
}

// A prompt without a position of its own can't leave its field.
static bool are_inseparable(canvas_cell one, canvas_cell other) {
    if (one == other || painted.owner_of(one) != painted.owner_of(other)) return false;
    // Two different objects with one owner are taken to be a prompt and its field, so if the first
    // isn't the prompt, the second is.
    return !painted.prompts.at(one.kind == prompt_object ? one.number : other.number).has_position;
}

void put_swap() {
    const canvas_cell taken = pending.object, other = cell_at_cursor();
    if (are_inseparable(taken, other)) return cmessage(screen_text::invalid_position);
    // Both targets are worked out before anything moves, since each depends on the other object's
    // old place.
    object_move earlier = move_to_place_of(taken, other), later = move_to_place_of(other, taken);
    // Where the object under the cursor will land. It must be read before the two moves may trade
    // names below.
    const position new_cursor = later.target;
    // The later statement is rewritten first: that leaves the earlier one where it is in the text.
    if (place_of(later.object) < place_of(earlier.object)) std::swap(earlier, later);
    const bool done = finish([&] {
        move_object(later.object, later.target);
        move_object(earlier.object, earlier.target);
    });
    if (!done) return;
    put_screen(taken);
    put_screen(other);
    move_cursor(new_cursor);
}

// --- blocks ---

static void mark_block() {
    // The corners may be given in any order. Corner 5,10 and a cursor at row 2, column 20 give
    // rows 2 to 4 and columns 9 to 20, counted from 0.
    const int row = pending.corner.row - 1, column = pending.corner.column - 1;
    const canvas_area block{std::min(row, cursor.row), std::min(column, cursor.col),
                            std::max(row, cursor.row), std::max(column, cursor.col)};
    // The shift in move_block() is measured from the block's top left, so the cursor starts there
    // and an unmoved cursor means no shift.
    cursor = {block.top, block.left};
    await({.step = next_step::block_target, .block = block});
}

static void move_block() {
    const canvas_area block = pending.block;
    if (finish([&] { rep_all_coord(block, cursor.row - block.top, cursor.col - block.left); }))
        leave_translation_view();
}

void do_block() {
    // One command called three times: first corner, second corner, target. Called while some other
    // command waits, it drops that one and starts with a first corner.
    switch (pending.step) {
        case next_step::block_corner: return mark_block();
        case next_step::block_target: return move_block();
        default: await({.step = next_step::block_corner, .corner = cursor_position()});
    }
}

// --- boxes ---

static bool takes_corner() {
    // Empty cells and cells of boxes will do, so boxes may touch or cross each other.
    const canvas_cell object = cell_at_cursor();
    if (!object || object.kind == box_object) return true;
    cmessage(screen_text::position_occupied);
    return false;
}

void add_box() {
    // The corner has to be valid in the numbers that the source will hold, which can differ from
    // those on the canvas.
    const position written = curr_scr->as_written(cursor_position());
    if (written.row < 1 || written.column < 1) return cmessage(screen_text::invalid_position);
    await({.step = next_step::second_corner, .corner = cursor_position()});
}

void second_cor() {
    if (!takes_corner()) return;
    finish([] {
        end_before("\tbox " + coord_of(pending.corner) + " to " + coord_of(cursor_position()) + "\n");
    });
}

void tran_box() {
    const canvas_cell object = cell_at_cursor();
    const pnt_box& box = painted.sbox.at(object.number);
    const position first = curr_scr->on_canvas(box.first), opposite = curr_scr->on_canvas(box.second);
    const position here = cursor_position();
    // For a box from 2,5 to 8,40, a cursor at 2,40 lies on the first corner's row, so 2,5 moves
    // and 8,40 stays; at 8,20 the opposite corner moves. The test against opposite comes first for
    // flat boxes: from 2,5 to 2,40, a cursor at 2,40 shares the row of both corners but means the
    // second.
    const bool moves_first = here != opposite && (here.row == first.row || here.column == first.column);
    move_cursor(moves_first ? first : opposite);
    await({.step = next_step::new_corner,
           .object = object,
           .corner = moves_first ? opposite : first,
           .moves_first = moves_first});
}

void new_cor() {
    if (!takes_corner()) return;
    position first = pending.corner, opposite = cursor_position();
    // pending.corner is the one that stays. The swap gives each corner back its own place in the
    // statement.
    if (pending.moves_first) std::swap(first, opposite);
    finish([&] { rep_box(place_of(pending.object), first, opposite); });
}

}  // namespace painter::screen
