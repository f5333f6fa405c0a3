// No cells are stored. An item shows from its first cell up to where the next one starts, so each row keeps
// only the queues of the cells in which something starts; a skip shows wherever no item does.
#include "painter/report/canvas/canvas.h"

#include <algorithm>
#include <array>
#include <map>

namespace painter::report {

namespace {

struct canvas_row {
    // `cell_at` takes the front of a queue without a test, so a queue that loses its last node
    // must leave the map.
    std::map<int, overlap_queue> starts;  // by column; none is empty
    canvas_cell skip;
};

}  // namespace

static std::array<canvas_row, canvas_rows> scr;
// Kept apart from `scr`, so that it outlasts a new `fill_canvas` for another section.
static std::array<std::array<column_letter, canvas_columns>, canvas_rows> scr_disp;

static bool on_canvas(int row, int column) {
    return row >= 0 && row < canvas_rows && column >= 0 && column < canvas_columns;
}

// Adding at the tail lets the first of `all_items` show where several start in one cell. Items off
// the canvas or without width get no node, and `queue_of` or a search in the queue won't find
// them.
static void put_screen(canvas_cell object) {
    const placed_item& at = placed(object);
    if (on_canvas(at.row, at.column) && at.width > 0)
        add_queue(scr[at.row].starts[at.column], {object, at.row, at.column, at.width}, queue_end::tail);
}

static overlap_queue* queue_of(canvas_cell object) {
    const placed_item& at = placed(object);
    if (!on_canvas(at.row, at.column)) return nullptr;
    const auto found = scr[at.row].starts.find(at.column);
    return found == scr[at.row].starts.end() ? nullptr : &found->second;
}

void fill_canvas() {
    // Starting afresh also brings back lifted objects and undoes every change of order within the
    // queues.
    scr.fill({});
    for (const canvas_cell object : all_items()) put_screen(object);
    for (int number = 0; const rpt_skip& skip : painted.sskip) {
        // The last row is cut off at the canvas's end. Where two skips cover a row, the later one
        // stays.
        for (int row = skip.row; row < std::min(skip.row + skip.rows, canvas_rows); ++row)
            scr[row].skip = {skip_kind, number};
        ++number;
    }
}

canvas_cell cell_at(int row, int column) {
    if (!on_canvas(row, column)) return {};
    // The start before the first one beyond `column` is the only candidate. With items at 10, five
    // wide, and at 12, one wide, column 11 shows the first and 12 the second; 13 shows the skip or
    // nothing, since the first doesn't come back behind the second.
    const auto behind = scr[row].starts.upper_bound(column);
    if (behind != scr[row].starts.begin()) {
        const overlap_node& shown = std::prev(behind)->second.front();
        if (column < shown.column + shown.length) return shown.value;
    }
    return scr[row].skip;
}

// A row outside the canvas counts as empty, and one with only a skip doesn't.
bool row_is_empty(int row) {
    return !on_canvas(row, 0) || (scr[row].starts.empty() && !scr[row].skip);
}

std::vector<canvas_cell> items_on(int row) {
    std::vector<canvas_cell> objects;
    if (!on_canvas(row, 0)) return objects;
    for (const auto& [column, queue] : scr[row].starts)
        for (const overlap_node& node : queue) objects.push_back(node.value);
    return objects;
}

int run_length(int row, int column) {
    const canvas_cell object = cell_at(row, column);
    // Counts what can be seen and not the item's width: an item at 5, ten wide, with another at 8,
    // gives 3 from column 5.
    int end = column;
    while (end < canvas_columns && cell_at(row, end) == object) ++end;
    return end - column;
}

bool is_overlaid(canvas_cell object) {
    const overlap_queue* const queue = queue_of(object);
    return queue && queue->size() > 1;
}

void rotate_field(canvas_cell object) {
    if (overlap_queue* const queue = queue_of(object)) rotate_queue(*queue, 1);
}

void show_on_top(canvas_cell object) {
    // Turning the queue keeps its circular order: A, B, C becomes C, A, B when C is asked for. An
    // object that isn't in the queue leaves it as it was.
    if (overlap_queue* const queue = queue_of(object))
        std::ranges::rotate(*queue, std::ranges::find(*queue, object, &overlap_node::value));
}

void lift_object(canvas_cell object) {
    overlap_queue* const queue = queue_of(object);
    if (!queue) return;
    std::erase_if(*queue, [&](const overlap_node& node) { return node.value == object; });
    // Once the start is gone, an item further left may show through here. The pointer `queue` is
    // dead after this.
    if (queue->empty()) scr[placed(object).row].starts.erase(placed(object).column);
}

// --- letters ---

column_letter letter_at(int row, int column) {
    // The margin's mark comes before any object, whatever lies in that column.
    if (column == options.margin - 1) return U'>';
    const canvas_cell object = cell_at(row, column);
    if (object.kind != literal_kind) return object.kind == expression_kind ? U'_' : 0;
    const pnt_line& literal = painted.sline[object.number];
    // As on paper, blanks follow a text whose marks have columns of their own.
    const std::u32string letters = letters_of(literal.text);
    const auto at = static_cast<std::size_t>(column - literal.column);
    return at >= letters.size() || letters[at] == U'\t' ? U' ' : letters[at];
}

void make_scr() {
    // Only cells with a letter are written, so several sections can be laid over each other until
    // `clear_background`. A literal's blanks are letters too and cover what was there.
    for (int row = 0; row < canvas_rows; ++row)
        for (int column = 0; column < canvas_columns; ++column)
            if (const column_letter shown = letter_at(row, column)) scr_disp[row][column] = shown;
}

void clear_background() {
    scr_disp = {};
}

column_letter background_at(int row, int column) {
    return on_canvas(row, column) ? scr_disp[row][column] : 0;
}

}  // namespace painter::report
