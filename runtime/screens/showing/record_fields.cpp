#include "runtime/screens/showing/record_fields.h"

#include <utility>

#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/showing/drawing.h"

static std::uint32_t drawings = 0;

std::uint32_t new_drawing() {
    return ++drawings;
}

std::uint32_t last_drawing() {
    return drawings;
}

// In a list each line has its own record, and what lies outside belongs to the current one. That isn't drawn
// while the list is only being paged.
static bool is_of_current_row(const di_field& field) {
    if (!has_review(scr->routine) || field.type == di_grid_column) return true;
    const double row = field.row_fp + scr->window->row + 1;
    if (!in_rev_area(row)) return !(scr->mode_flags() & (mode_rec::next_scr | mode_rec::prev_scr));
    return row >= row_of_review_line(scr->routine, scr->review_line) &&
           row < row_of_review_line(scr->routine, scr->review_line + 1);
}

static std::vector<di_field*> fields_drawn_before(std::uint32_t end) {
    std::vector<di_field*> drawn;
    for (const auto& field : scr->window->fields)
        if (field->drawn_for > scr->drawn_before && field->drawn_for < end && is_of_current_row(*field))
            drawn.push_back(field.get());
    return drawn;
}

static void remove(di_field* field) {
    switch (field->type) {
        case di_input_field:
        case di_text_field:
        case di_box_field:
        case di_bitmap_field: return destroy_field(field);
        case di_check_box_field:
        case di_radio_button: return set_field_flags(field, di_fld_chosen, 0);  // they are their own labels
        case di_grid_column:
            if (is_data_grid(scr->routine) && field->grid_key == grid_key(scr->routine))
                show_grid_cell(field->col_fp, "");
            return;
        default: return;
    }
}

void remove_other_records(std::uint32_t around) {
    const std::vector<di_field*> left_over =
        fields_drawn_before(around > scr->drawn_before ? around : di_drawing_for);
    for (di_field* const field : left_over) remove(field);
    if (!left_over.empty()) refresh_window();
}

void clear_drawn_values() {
    for (di_field* const field : fields_drawn_before(UINT32_MAX)) {
        if (field->type == di_input_field) update_field(field, 0, 0, -1, -1, "");
        if (field->type == di_text_field && !(field->flags & di_fld_dim)) destroy_field(field);
    }
}

void leave_drawn_to_caller() {
    for (const auto& field : scr->window->fields)
        if (field->drawn_for > scr->drawn_before) field->drawn_for = di_drawing_for;
}
