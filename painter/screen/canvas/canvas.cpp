// Which object shows in which cell. Only the overlap queues are kept: what a cell shows follows from them.
#include "painter/screen/canvas/canvas.h"

#include <algorithm>
#include <vector>

#include "lib/character_columns.h"
#include "painter/screen/canvas/layers.h"

namespace painter::screen {

// One queue for each cell, its front being the object on top. Boxes are not in it.
static painter::overlap_grid scr_q(canvas_rows, canvas_columns);
static std::vector<painter::overlap_node> entered;  // all that are in the queues
static std::vector<int> entered_boxes;              // where borders cross, the first one has the cell

// --- texts ---

std::string convert_to_string(std::string_view text) {
    // `'Exit'` has its closing quote at 5, which leaves the 4 characters after the first. If the
    // opening quote is the only one, `rfind` returns 0 and the rest of the text is taken.
    if (!text.starts_with('"') && !text.starts_with('\'')) return std::string(text);
    const std::size_t closing = text.rfind(text.front());
    return std::string(text.substr(1, closing == 0 ? text.npos : closing - 1));
}

// Blanks after the colon don't count: "Name :  " is a label, "a : b" is not.
bool is_trailing_colon(std::string_view text) {
    const std::size_t last = text.find_last_not_of(' ');
    return last != text.npos && text[last] == ':';
}

// --- objects ---

int cells_before_anchor(canvas_cell object) {
    // A prompt has a position of its own and no anchor. For a width of 7 the result is 0, 6 or,
    // centred, 3.
    if (object.kind == prompt_object) return 0;
    const anchor_cell anchor = painted.item(object).anchor;
    if (anchor == anchor_cell::first) return 0;
    return anchor == anchor_cell::last ? object_length(object) - 1 : object_length(object) / 2;
}

position object_position(canvas_cell object) {
    const pnt_confirm& confirm = painted.sconf;
    if (object.kind == confirm_object) return {confirm.at.row, confirm.first_column()};
    if (object.kind == prompt_object) return painted.prompts.at(object.number).at;
    const pnt_item& item = painted.item(object);
    const int start = item.at.column - cells_before_anchor(object);
    // An object that would begin left of the window is pushed to its edge: centred on column 3
    // with 10 cells it would start at -2, and starts at 1 if that is the edge. One whose own
    // column is left of the edge isn't pulled in, so it can stay off the canvas.
    return {item.at.row, std::max(start, std::min(curr_scr->left_edge(), item.at.column))};
}

std::string object_text(canvas_cell object) {
    const pnt_confirm& confirm = painted.sconf;
    switch (object.kind) {
        case line_object: return painted.sline.at(object.number).text;
        case expression_object: return painted.sexpr.at(object.number).text;
        case option_object: return convert_to_string(painted.sopt.at(object.number).text);
        case prompt_object: return painted.prompts.at(object.number).text;
        case confirm_object:
            // A blank stands in for a missing answer, so the length is the same with and without
            // one.
            return confirm.text + ' ' + (confirm.default_answer ? confirm.default_answer : ' ');
        default: return {};
    }
}

int object_length(canvas_cell object) {
    if (object.kind == field_object) return painted.sfld.at(object.number).width;
    if (object.kind == expression_object) return painted.sexpr.at(object.number).width;
    // Only a positive size counts here. Otherwise an option covers the cells of its own text, even
    // where it is drawn as wide as the longest.
    if (object.kind == option_object && curr_scr->button_size > 0) return curr_scr->button_size;
    return text_columns(object_text(object));
}

// The corners may be given in either order, and count from 1: @3,12 and @1,1 give rows 0 to 2 and
// columns 0 to 11.
box_outline outline_of(const pnt_box& box) {
    const position one = curr_scr->on_canvas(box.first), other = curr_scr->on_canvas(box.second);
    return {std::min(one.row, other.row) - 1, std::min(one.column, other.column) - 1,
            std::max(one.row, other.row) - 1, std::max(one.column, other.column) - 1};
}

// --- cells ---

static bool on_border(const box_outline& box, int row, int column) {
    if (row < box.top || row > box.bottom || column < box.left || column > box.right) return false;
    return row == box.top || row == box.bottom || column == box.left || column == box.right;
}

// Null also for an object that is covered in some other cell, so its free cells look as if it
// weren't there. The pointer leads into the queue and must not be used after that has changed.
static const painter::overlap_node* shown_at(int row, int column) {
    if (scr_q.at(row, column).empty() || !scr_q.is_all_top_queue(row, column)) return nullptr;
    return &scr_q.at(row, column).front();
}

canvas_cell cell_at(int row, int column) {
    if (const painter::overlap_node* const node = shown_at(row, column)) return node->value;
    // Asked last, so a border never hides an object that shows.
    for (const int number : entered_boxes)
        if (on_border(outline_of(painted.sbox.at(number)), row, column)) return {box_object, number};
    return {};
}

// Compares whole cells, so empty cells and borders form runs too.
int find_start_colon(int row, int column) {
    const canvas_cell object = cell_at(row, column);
    while (column > 0 && cell_at(row, column - 1) == object) --column;
    return column;
}

int find_end_colon(int row, int column) {
    const canvas_cell object = cell_at(row, column);
    while (column < canvas_columns - 1 && cell_at(row, column + 1) == object) ++column;
    return column;
}

// A shown object is on top in all its cells, so it is first met at its start and gives one run.
// `up_to_column` limits where runs start, not where they end.
std::vector<object_run> shown_objects(int up_to_column) {
    std::vector<object_run> runs;
    for (int row = 0; row <= last_row; ++row) {
        for (int column = 0; column <= up_to_column; ++column) {
            const painter::overlap_node* const node = shown_at(row, column);
            if (!node) continue;
            // Cut at the canvas edge: 7 cells from column 130 leave 2.
            const int length = std::min(node->length, canvas_columns - column);
            runs.push_back({node->value, row, column, length, scr_q.is_overlaid(*node)});
            // The loop adds the last step, to the cell behind the run.
            column += length - 1;
        }
    }
    return runs;
}

std::vector<box_outline> shown_boxes() {
    std::vector<box_outline> boxes;
    for (const int number : entered_boxes) boxes.push_back(outline_of(painted.sbox.at(number)));
    return boxes;
}

// --- entering and lifting ---

void lift_object(canvas_cell object) {
    if (object.kind == box_object) std::erase(entered_boxes, object.number);
    const auto node = std::ranges::find(entered, object, &painter::overlap_node::value);
    if (node == entered.end()) return;
    // The queues need the node, so it leaves them before it is erased.
    scr_q.lift(*node);
    entered.erase(node);
}

void put_screen(canvas_cell object) {
    // Lifted first, so that no object is in a queue twice and this one comes to the top.
    lift_object(object);
    if (object.kind == box_object) return entered_boxes.push_back(object.number);
    const position at = object_position(object);
    const int length = object_length(object);
    // An object that starts outside stays in `painted` but gets no cells. One that starts inside
    // may run over the right edge.
    if (at.row < 1 || at.row > last_row + 1 || at.column < 1 || at.column > canvas_columns || length < 1)
        return;
    entered.push_back({object, at.row - 1, at.column - 1, length});
    scr_q.enter(entered.back());
}

void fill_canvas() {
    scr_q.clear();
    entered.clear();
    entered_boxes.clear();
    int prompt = 0;  // they are in the order of their owners
    // One pass is enough for the prompts because both lists have the same order. Each is entered
    // just before its owner, which therefore lies above it.
    for (const canvas_cell object : painted.in_text_order) {
        if (prompt < std::ssize(painted.prompts) && painted.prompts[prompt].owner == object)
            put_screen({prompt_object, prompt++});
        put_screen(object);
    }
}

void rotate_field(int row, int column) {
    const painter::overlap_node* const shown = shown_at(row, column);
    if (!shown || !scr_q.is_overlaid(*shown)) return;
    // Copied before the loop, as `shown` is the front of a queue that the loop turns.
    const int first = shown->column, end = std::min(first + shown->length, canvas_columns);
    for (int at = first; at < end; ++at) painter::rotate_queue(scr_q.at(row, at), 1);
    // `show_scr` sets it back once all is drawn.
    clrs = true;
}

// --- the review area ---

bool in_review_area(const pnt_item& item) {
    // The row is turned back from the canvas to the unit's own numbering, in which the review rows
    // are given.
    return item.section == detail_section && curr_scr->in_review_rows(curr_scr->as_written(item.at).row);
}

}  // namespace painter::screen
