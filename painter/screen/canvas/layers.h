// What the canvas, its background and the drawing know of each other. Rows and columns count from 0.
#pragma once

#include <vector>

#include "painter/screen/model/model.h"

namespace painter::screen {

// The cells of an object that shows.
struct object_run {
    canvas_cell object;
    int row, column, length;
    bool overlaid;  // it shares a cell with another
};

struct box_outline {
    int top, left, bottom, right;
};

std::vector<object_run> shown_objects(int up_to_column);  // in reading order, without the boxes
std::vector<box_outline> shown_boxes();
box_outline outline_of(const pnt_box& box);
bool in_review_area(const pnt_item& item);

inline bool shows_data(canvas_cell object) {
    return object.kind == field_object || object.kind == expression_object;
}

void draw_background();
void draw_box(const box_outline& box);
// Whether a field or expression that starts there could not be told from what the display shows before it.
bool runs_into_neighbour(int row, int column);

}  // namespace painter::screen
