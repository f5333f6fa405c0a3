/*
 * An object is copied into the queue of each canvas cell it covers, so entering, lifting and the
 * overlap tests all walk one stretch of one row, which `cells_of` clips to the canvas. Two nodes
 * are the same object when their `value` is equal; position and length only say which queues to
 * visit.
 */
#include "painter/common/overlap_queue.h"

#include <algorithm>
#include <span>

namespace painter {

void add_queue(overlap_queue& queue, const overlap_node& node, queue_end end) {
    queue.insert(end == queue_end::head ? queue.begin() : queue.end(), node);
}

// An object that is already queued keeps its place: it is not moved to `end`.
void add_queue_unique(overlap_queue& queue, const overlap_node& node, queue_end end) {
    if (std::ranges::count(queue, node.value, &overlap_node::value) == 0) add_queue(queue, node, end);
}

canvas_cell top_queue(const overlap_queue& queue) {
    return queue.empty() ? canvas_cell{} : queue.front().value;
}

void rotate_queue(overlap_queue& queue, int times) {
    // Whole turns are dropped: 4 times in a queue of 3 is one step. The test for an empty queue
    // must come first, as the remainder would divide by 0.
    if (!queue.empty() && times > 0) std::ranges::rotate(queue, queue.begin() + times % std::ssize(queue));
}

overlap_grid::overlap_grid(int rows, int columns)
    : width(columns), queues(rows, std::vector<overlap_queue>(columns)) {}

bool overlap_grid::inside(int row, int column) const {
    return row >= 0 && row < std::ssize(queues) && column >= 0 && column < width;
}

overlap_queue& overlap_grid::at(int row, int column) {
    if (inside(row, column)) return queues[row][column];
    // What a caller added to this shared queue goes at the next call outside the canvas.
    outside.clear();
    return outside;
}

const overlap_queue& overlap_grid::at(int row, int column) const {
    static const overlap_queue none;
    return inside(row, column) ? queues[row][column] : none;
}

void overlap_grid::clear() {
    for (auto& row : queues)
        for (overlap_queue& queue : row) queue.clear();
}

// The queues of an object's cells, as far as they lie on the canvas.
template <class Rows>
static auto cells_of(Rows& rows, const overlap_node& node) {
    using cells = decltype(std::span(rows.front()));
    if (node.row < 0 || node.row >= std::ssize(rows)) return cells();
    const cells row(rows[node.row]);
    // The sum is taken as `long`, so that a great length can't overflow. Column -2 with length 5
    // gives end 3 and start 0: three cells.
    const long end = std::clamp<long>(long{node.column} + node.length, 0, std::ssize(row));
    const long start = std::clamp<long>(node.column, 0, end);
    return row.subspan(start, end - start);
}

void overlap_grid::enter(const overlap_node& node) {
    for (overlap_queue& queue : cells_of(queues, node)) add_queue_unique(queue, node, queue_end::head);
}

bool overlap_grid::is_overlaid(const overlap_node& node) const {
    return std::ranges::any_of(cells_of(queues, node),
                               [](const overlap_queue& queue) { return queue.size() > 1; });
}

bool overlap_grid::is_all_top_queue(int row, int column) const {
    if (at(row, column).empty()) return false;
    const overlap_node& head = at(row, column).front();
    return std::ranges::all_of(cells_of(queues, head),
                               [&](const overlap_queue& queue) { return top_queue(queue) == head.value; });
}

void overlap_grid::lift(const overlap_node& node) {
    // The node must have the extent it was entered with, or copies stay behind in the cells it
    // doesn't name.
    for (overlap_queue& queue : cells_of(queues, node))
        std::erase_if(queue, [&](const overlap_node& other) { return other.value == node.value; });
}

}  // namespace painter
