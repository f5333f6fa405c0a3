/*
 * Holds the state that the painter's code shares, and leads from a cell to its words. A cell's
 * kind and number pick the painted object through `placed`; the object's statement and index then
 * pick its item through `words_of`.
 */
#include "painter/report/model/model.h"

#include <algorithm>
#include <utility>

namespace painter::report {

page_options options;
int noncomm_lineno = 1;
std::vector<rpt_section> ssect;
field_list groupby, orderby, sorton;
layout painted;
session_state session;

// Every kind but an expression is looked up among the literals, so a skip's cell must not be
// passed.
const placed_item& placed(canvas_cell object) {
    if (object.kind == expression_kind) return painted.sexpr[object.number];
    return painted.sline[object.number];
}

const item& words_of(const placed_item& object) {
    return painted.statements[object.statement].items[object.index];
}

std::vector<canvas_cell> all_items() {
    std::vector<canvas_cell> objects;
    for (int number = 0; number < std::ssize(painted.sexpr); ++number)
        objects.push_back({expression_kind, number});
    for (int number = 0; number < std::ssize(painted.sline); ++number)
        objects.push_back({literal_kind, number});
    // Each list is in text order only by itself.
    std::ranges::sort(objects, {}, [](canvas_cell object) { return words_of(placed(object)).span.start; });
    return objects;
}

}  // namespace painter::report
