// Painted objects may overlap, so each cell of a canvas has a queue of all that cover it; its head is on top.
#pragma once

#include <vector>

namespace painter {

// One of a painter's objects: the bit of its kind, and its number among those. Kind 0 is no object.
struct canvas_cell {
    int kind = 0, number = 0;
    explicit operator bool() const { return kind != 0; }
    bool operator==(const canvas_cell&) const = default;
};

struct overlap_node {
    canvas_cell value;
    int row = 0, column = 0, length = 0;  // its cells, from 0
};

using overlap_queue = std::vector<overlap_node>;  // the head first

enum class queue_end { head, tail };  // where a new object goes: screens show the newest, reports the oldest

void add_queue(overlap_queue& queue, const overlap_node& node, queue_end end);
void add_queue_unique(overlap_queue& queue, const overlap_node& node, queue_end end);  // unless it is there
canvas_cell top_queue(const overlap_queue& queue);   // no object when it is empty
void rotate_queue(overlap_queue& queue, int times);  // the head goes to the tail

// The queues of a whole canvas. Cells outside it are empty and take nothing.
class overlap_grid {
  public:
    overlap_grid(int rows, int columns);

    overlap_queue& at(int row, int column);
    const overlap_queue& at(int row, int column) const;
    void clear();

    // An object is queued in each of its cells, the newest on top.
    void enter(const overlap_node& node);
    void lift(const overlap_node& node);
    bool is_overlaid(const overlap_node& node) const;  // it shares a cell
    bool is_all_top_queue(int row, int column) const;  // the head there is the head in all its cells

  private:
    bool inside(int row, int column) const;

    int width;
    std::vector<std::vector<overlap_queue>> queues;
    overlap_queue outside;
};

}  // namespace painter
