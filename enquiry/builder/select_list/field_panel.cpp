// Draws the main screen's boxes side by side, as many as fit, and moves the cursor through them.
#include "enquiry/builder/select_list/field_panel.h"

#include <algorithm>
#include <utility>

#include "curses/curses.h"
#include "display/widgets/page_markers.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/program/windows.h"

namespace zorenq {

// Shows the selected fields as a row of boxes and keeps a cursor in one of them. `load` builds the
// boxes from the model, and `draw` then places them from `first` on and counts in `shown` those
// that fit; clicks and sideways moves rely on both. As long as the cursor stays among the shown
// boxes only lists are drawn again, otherwise `first` moves and everything is.
constexpr int marker_row = 2, frame_row = 3, frame_rows = 19;
constexpr int box_margin = 3;  // a border, which neighbours share, and a blank on either side

void field_panel::load() {
    boxes.clear();
    first = current = 0;
    for (obj_fld_entry& entry : load_obj_fld()) {
        // An object without selected fields gets no box, so every box has at least one field for
        // its cursor to stand on.
        std::erase_if(entry.fields, [](const listed_field& field) { return !field.selected; });
        if (entry.fields.empty()) continue;
        // The 2 is for the parentheses around the object: "staff" over "(personnel)" needs 11
        // columns.
        std::size_t width = std::max(entry.name.size(), entry.object.size() + 2);
        for (const listed_field& field : entry.fields) width = std::max(width, field.label().size());
        // The limit lets the widest box still fit alone: on 80 columns it is 76, and 1 + 76 + 3 in
        // `draw` is just 80. Otherwise `shown` could be 0 with boxes present.
        boxes.push_back({std::move(entry), std::min(static_cast<int>(width), DISP_COLS - box_margin - 1)});
    }
    // An alias has its object on a second line of the heading.
    const bool has_alias =
        std::ranges::any_of(boxes, [](const field_box& box) { return !box.entry.object.empty(); });
    // One alias moves all lists down, so that they start on the same row: 7 with 14 lines, against
    // 6 with 15. Calculations get one line less.
    for (field_box& box : boxes) {
        box.list.row = frame_row + 3 + has_alias;
        box.list.lines = frame_row + frame_rows - 1 - box.list.row - box.entry.holds_calculations;
    }
}

void field_panel::draw_frame(const field_box& box) const {
    // A box of width 10 at column 1 has its frame on columns 0 to 13. The next starts at column
    // 14, so its left border falls on 13 too.
    const int left = box.list.column - 2, width = box.width + box_margin + 1;
    disp_box(window, 0, frame_row, left, frame_rows, width);
    disp_box(window, 0, frame_row, left, box.list.row - frame_row, width);
    disp_text(window, 0, frame_row + 1, box.list.column, box.entry.name);
    if (!box.entry.object.empty())
        disp_text(window, 0, frame_row + 2, box.list.column, '(' + box.entry.object + ')');
}

void field_panel::draw_list(int index) {
    field_box& box = boxes[index];
    disp_listw(box.list, box.count(), true, [&](int row, int item) {
        // Cleared first, so that rows without an item lose what stood there.
        disp_clear_area(window, row, box.list.column, 1, box.width, di_clear_all);
        if (item == no_item) return;
        const bool is_current = index == current && item == box.list.current;
        disp_text_sz(window, is_current ? current_item_look : 0, row, box.list.column,
                     box.entry.fields[item].label(), box.width);
    });
}

void field_panel::draw() {
    disp_clear_area(window, marker_row, 0, frame_rows + 1, DISP_COLS, di_clear_all);
    shown = 0;
    for (int column = 1, index = first; index < box_count(); index++, shown++) {
        field_box& box = boxes[index];
        box.list.column = column + 1;
        // Leaves before `shown` is raised, so a box that would be cut off is neither drawn nor
        // counted.
        if ((column += box.width + box_margin) > DISP_COLS) break;
        draw_frame(box);
        draw_list(index);
    }
    if (first > 0) back_marker.show(window, marker_row);
    if (first + shown < box_count()) forward_marker.show(window, marker_row);
}

// Goes back from `last` as long as the boxes fit together. On 80 columns with widths of 20 the sum
// runs 24, 47, 70, 93, so three boxes fit and the answer is `last` - 2.
int field_panel::first_that_fits_with(int last) const {
    int index = last;
    for (int column = 1 + boxes[last].width + box_margin; index > 0; index--)
        if ((column += boxes[index - 1].width + box_margin) > DISP_COLS) break;
    return index;
}

// The cursor keeps its row of the screen as far as the new box has fields.
void field_panel::move_sideways(int step) {
    const int left = current, reached = current + step;
    // Without any boxes one of these two tests still ends the move, before a box is looked up.
    if (reached < 0) return info_str(text_of(builder_text::at_first));
    if (reached >= box_count()) return info_str(text_of(builder_text::at_last));
    const list_window& from = boxes[left].list;
    list_window& to = boxes[reached].list;
    // From the ninth visible row into an unscrolled box of five fields the cursor lands on index
    // 4, its last.
    to.current =
        std::min(to.top + std::min(from.current - from.top, to.lines - 1), boxes[reached].count() - 1);
    current = reached;
    if (reached >= first && reached < first + shown) {
        draw_list(left);
        draw_list(reached);
        return;
    }
    // To the right the reached box becomes the leftmost one, to the left the rightmost, with as
    // many before it as fit.
    first = step > 0 ? reached : first_that_fits_with(reached);
    draw();
}

bool field_panel::turn_page() {
    if (forward_marker.is_clicked(window, marker_row) && first + shown < box_count())
        first += shown;
    else if (back_marker.is_clicked(window, marker_row) && first > 0)
        first = first_that_fits_with(first - 1);
    else
        return false;
    // The old box may be off the screen now, and the cursor must be in one that is shown.
    current = first;
    draw();
    return true;
}

bool field_panel::steer(int key) {
    if (key == di_key_mouse_select) return turn_page();
    if (key == di_key_left || key == di_key_right) {
        move_sideways(key == di_key_left ? -1 : 1);
        return true;
    }
    if (boxes.empty() || !scroll_list(boxes[current].list, boxes[current].count(), key)) return false;
    draw_list(current);
    return true;
}

bool field_panel::click_on_field() {
    for (int index = first; index < first + shown; index++) {
        if (!mouse_select(window, boxes[index].list, boxes[index].count(), boxes[index].width)) continue;
        // `current` has its new value before the old box is drawn, so that one loses its
        // highlight.
        draw_list(std::exchange(current, index));
        draw_list(index);
        return true;
    }
    return false;
}

const obj_fld_entry* field_panel::clicked_heading() const {
    for (int index = first; index < first + shown; index++) {
        const field_box& box = boxes[index];
        // With an alias in the panel the list starts on row 7, and 2 to 4 rows above it are the
        // object, the name and the top border.
        const int above = box.list.row - x_mouse_row, across = x_mouse_col - box.list.column;
        if (above >= 2 && above <= 4 && across >= 0 && across <= box.width) return &box.entry;
    }
    return nullptr;
}

enq_field* field_panel::current_field() const {
    if (boxes.empty()) return nullptr;
    const field_box& box = boxes[current];
    // Points into the model itself, so a change through it changes the enquiry.
    return model_field(box.entry, box.entry.fields[box.list.current]);
}

}  // namespace zorenq
