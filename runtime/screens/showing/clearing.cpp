// CLEAR of a screen's data, of rectangles and of rows, REFRESH, and RE-SELECT.
#include <algorithm>
#include <cmath>

#include "dbaccess/record_layer.h"
#include "display/widgets/review_list.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/screens/entry/accept_desc.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/modes/mode_bar.h"
#include "runtime/screens/screens.h"
#include "runtime/screens/showing/display_item.h"
#include "runtime/screens/showing/record_fields.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/screens/steps/steps.h"
#include "runtime/select/select.h"
#include "runtime/statements/statements.h"

// --- CLEAR of rectangles and rows ---

// Only while a line is being shown or entered do the rows of the review area stand for that line's.
static double corner_row(op_link corner) {
    const std::uint32_t row = table_get(corner, coord_rec::row);
    const bool follows_line = has_review(scr->routine) && (scr->flags & frame_review_line);
    return follows_line ? get_rev_row(scr->routine, row) : screen_row(row);
}

static void clear_rectangle(op_link from, op_link to, int what, bool end_exclusive, bool only_marks) {
    const double from_row = corner_row(from), to_row = corner_row(to);
    if (from_row < 0 || to_row < 0) return;
    window_area area = between_corners(in_window(from_row, screen_column(table_get(from, coord_rec::column))),
                                       in_window(to_row, screen_column(table_get(to, coord_rec::column))));
    area.height -= end_exclusive;
    area.width -= end_exclusive;
    if (area.height <= 0 || area.width <= 0) return;
    if (only_marks) {
        const double top = std::min(from_row, to_row);
        if (in_rev_area(top) && in_rev_area(top + area.height - 1))
            set_rev_mark(static_cast<int>(area.column), static_cast<int>(area.width));
        return;
    }
    const bool only_data = area.height <= 1 && (what == op_area_operands::data ||
                                                (what == 0 && (scr->flags & frame_review_line)));
    disp_clear_area_fp(scr->window, area.row, area.column, area.height, area.width,
                       only_data ? di_clear_all : di_clear_overlapping, 0, 0);
}

static void clear_rows(std::uint32_t from, std::uint32_t to, bool end_exclusive) {
    if (from == 0 && to == 0) {
        disp_clear_area(scr->window, 0, 0, 0, 0, di_clear_all);
        if (has_review(scr->routine)) draw_review_area();
        return;
    }
    const double one = in_window(screen_row(from), 0).row, other = in_window(screen_row(to), 0).row;
    const double top = std::max(std::min(one, other), 0.0);
    double bottom = std::max(one, other);
    if (end_exclusive && bottom >= 1) bottom -= 1;
    if (bottom >= top)
        disp_clear_area_fp(scr->window, top, 0, bottom - top + 1, scr->window->width, di_clear_all, 0, 0);
}

static void clr_box(op_link from, op_link to, int what, bool end_exclusive, int refresh) {
    if (exporting()) return;
    if (table_get(from, coord_rec::column) != 0 || table_get(to, coord_rec::column) != 0)
        clear_rectangle(from, to, what, end_exclusive, refresh < 0);
    else if (refresh >= 0)
        clear_rows(table_get(from, coord_rec::row), table_get(to, coord_rec::row), end_exclusive);
    if (refresh > 0) disp_refresh(scr->window);
}

// `refresh` above 0 refreshes the window; below 0 nothing is cleared, and the review area learns its columns.
static void clear_area(const std::uint8_t* op, int refresh) {
    const int flags = get(op, op_area_operands::flags);
    clr_box(get(op, op_area_operands::first), get(op, op_area_operands::second),
            flags & op_area_operands::what, (flags & op_area_operands::absolute) != 0, refresh);
}

// --- CLEAR DATA ---

namespace {

struct data_place {
    double row, column;  // of the screen
    int width;
    di_field_type type;
};

}  // namespace

// False when there is no field to be emptied.
static bool clear_data_at(const data_place& data, bool only_marks) {
    if (data.width <= 0 || data.row < 0) return true;
    const window_place place = in_window(data.row, data.column);
    if (in_grid(data.row)) {
        show_grid_cell(place.column, "");
    } else if (only_marks) {
        if (in_rev_area(data.row)) set_rev_mark(static_cast<int>(place.column), data.width);
    } else {
        return update_field(data_field_at(place, data.type), 0, 0, -1, -1, "") != nullptr;
    }
    return true;
}

void clear_input(op_link operation, bool only_marks) {
    const accept_desc input = get_acc(operation, false);
    if (input.has(accept_rec::suppress)) return;
    if (input.is_control()) return show_field_ex(input, false, 0, value_blank, false);
    const di_field_type type = input.has(accept_rec::read_only) ? di_text_field : di_input_field;
    if (!clear_data_at({input.row, input.column, input.width, type}, only_marks) && type == di_input_field)
        show_field_ex(input, false, 0, value_blank, false);
}

// Where a text starts that is placed by its end or its middle.
static double first_column(const display_item& item, int width) {
    const double column = std::trunc(item.column());
    switch (item.attributes() & display_item_rec::alignment) {
        case display_item_rec::right_coordinate: return column - (width - 1);
        case display_item_rec::centre_coordinate: return column - (zorclient_mode ? width / 2.0 : width / 2);
        default: return column;
    }
}

static void clear_display(op_link link, bool only_marks) {
    const display_item item = get_disp_print(link);
    if (is_suppressed(item.custom)) return;
    const bool is_background =
        (item.get(display_item_rec::flags) | item.attributes()) & display_item_rec::dim;
    int width = item.get(display_item_rec::width);
    if (width == 0 && (only_marks || !is_background)) {
        const scoped_value quiet(no_sub_error, 1);
        width = item.width(item.value());
    }
    // A text that is empty now may have been longer when it was drawn.
    if (!only_marks) width = std::max(width, 1);
    const double row = item.row(), column = first_column(item, width);
    if (row < 0) return;
    const di_field* const drawn =
        only_marks || in_grid(row) ? nullptr : data_field_at(in_window(row, column), di_text_field);
    next_display_follows(row, column + (drawn ? drawn->width_fp : width));
    if (!is_background) clear_data_at({row, column, width, di_text_field}, only_marks);
}

void clr_data(op_link routine, int refresh) {
    if (exporting()) return;
    const bool only_marks = refresh < 0;
    const bool is_form_screen = is_kind(routine, screen_rec::screen) && !has_review(routine);
    const on_review_line current(true);
    for (const auto link :
         table_list(prg->table, table_get(routine, screen_rec::s_detail), op_record::next)) {
        const std::uint8_t* const op = table_at(link);
        const int code = get(op, op_record::code);
        if (is_input_operation(code)) clear_input(link, only_marks);
        if (code == op_display) clear_display(get(op, op_display_operands::item), only_marks);
        // On a form such an area holds what belongs to the record; in a procedure, anything.
        if (code == op_clear && (only_marks || is_form_screen) && get(op, op_area_operands::first) != 0)
            clear_area(op, refresh);
    }
    if (!only_marks) clear_drawn_values();
    show_added_fields(scr->customisation, only_marks ? added_review_marks : added_blanks);
    if (refresh != 0) disp_refresh(scr->window);
}

// --- the statement ---

static bool has_just_drawn_between(op_link from, op_link to) {
    const std::uint32_t one = table_get(from, coord_rec::row), other = table_get(to, coord_rec::row);
    const double first = in_window(screen_row(one), 0).row, second = in_window(screen_row(other), 0).row;
    return std::ranges::any_of(scr->window->fields, [&](const auto& field) {
        const bool is_there = (one == 0 && other == 0) || (field->row_fp >= std::min(first, second) &&
                                                           field->row_fp <= std::max(first, second));
        return is_there && field->drawn_for == di_drawing_for;
    });
}

void clear_statement(const std::uint8_t* op, bool refresh) {
    const op_link from = get(op, op_area_operands::first), to = get(op, op_area_operands::second);
    if (from == 0) return clr_data(scr->routine, refresh);
    // Unless it is to take away what the DETAIL has shown just before it, such as "Please wait".
    if ((scr->flags & frame_in_sight) && !has_just_drawn_between(from, to)) return;
    clear_area(op, refresh);
}

// --- REFRESH ---

void ref(op_link routine, bool with_review) {
    const on_review_line background(false);
    show(routine, table_get(routine, screen_rec::s_before));
    if (is_kind(routine, screen_rec::menu)) return show_options(routine);
    show_prompts(routine);
    if (with_review) {
        if (has_review(routine)) clr_rev(routine, 0, review_occurs(routine) - 1);
        scr->flags |= frame_review_line;
        // Behind a removal the fields still hold the record.
        const bool is_gone = scr->selection && !has_review(routine) && (scr->flags & frame_stored) &&
                             !only_enters(scr->mode_flags()) && !has_current_row(routine);
        is_gone ? clr_data(routine, 1) : void(show_detail(routine));
    }
    if (is_kind(routine, screen_rec::screen)) show_modes(routine);  // a procedure's own aren't offered
}

static void refresh_input(op_link operation) {
    const accept_desc input = get_acc(operation, true);
    if (input.radio_group != 0) return show_radio_button_group(input);
    show_field_ex(input, true, 0, value_stored, true);
}

// False when the screen has no record any more.
static bool read_record_again(op_link routine) {
    return_after_roll_back(routine);
    object_info* const object = primary_object(routine);
    bool is_there = true;
    if (object) {
        const bool had_record = !has_no_record(*object);
        const bool found = had_record && read_current(*object, 0) == 0;
        // The search would go on to the record behind a removed one.
        if (had_record ? !found : (object->o_flags & ob_deleted) != 0) return false;
        // After a Find without success, the fields hold a key that no record has.
        is_there = found && same_key(*object, 1, object->record(), altrec.data());
    }
    if (!scr->selection || (running_step && running_step->frame == scr && has_joined_row(*running_step)))
        return true;
    if ((is_there ? sel_find_again(scr->selection) : sel_find(scr->selection)) == 0) return true;
    return is_there;  // the program may have gone to a record that the screen doesn't select
}

void show_current_record(op_link routine) {
    if (read_record_again(routine)) return void(show_detail(routine));
    if (scr->selection && has_current_row(routine)) sel_lose_record(scr->selection);
    clr_data(routine, 1);
}

// As it is stored now, unless the program has led the user to another record.
static void show_current_line(op_link routine) {
    object_info* const object = primary_object(routine);
    const step_record* const step = object ? step_about(*object) : nullptr;
    if (step && !has_no_record(*object) && !is_led_to_row(*step)) reread_row(routine, false);
    show_detail(routine);
}

static void refresh_data(op_link routine) {
    if (has_review(routine) && !only_enters(scr->mode_flags()) && !has_current_row(routine))
        return;  // an empty list has no line for what stands in the fields
    const int entered = scr->flags & frame_stored ? 0 : scr->mode_flags() & input_modes;
    // The program may have looked at other records through the screen's object, and another file's values may
    // have come into its fields, also into those of its key.
    if (entered == 0 && running_step && running_step->frame == scr) {
        if (!is_led_to_row(*running_step)) return_to_own_record(*running_step, true);
        give_back_reads(*running_step);
    }
    if (has_review(routine) && entered == 0) return show_current_line(routine);
    // A new record is in no file yet.
    if (has_review(routine) || entered == mode_rec::entry) return void(show_detail(routine));
    if (entered == 0) {
        show_current_record(routine);
    } else {
        read_record_again(routine);
        show_detail(routine);
    }
    if (object_info* const object = primary_object(routine)) note_shown_record(*object);
}

static void refresh_review(op_link routine) {
    object_info* object = primary_object(routine);
    if (!object && scr->selection && scr->selection->has(sel_rowid_mode))
        object = scr->selection->objects.front()->info;
    if (object) object->o_flags |= ob_moved;
    ref_rev = 1;
}

// The other rows of a list stay until the step is over, and are then read anew.
static void refresh_all(op_link routine) {
    const bool is_list = has_review(routine) && scr->selection;
    ref(routine, !is_list);
    if (!is_list) return;
    show_detail(routine);
    refresh_review(routine);
}

void refresh_statement(const std::uint8_t* op) {
    if (!scr->has_modes() || !scr->mode) return;
    if (const op_link input = get(op, op_refresh_operands::input)) return refresh_input(input);
    switch (get(op, op_refresh_operands::kind)) {
        case op_refresh_operands::data: return refresh_data(scr->routine);
        case op_refresh_operands::prompts: return ref(scr->routine, false);
        case op_refresh_operands::review: return refresh_review(scr->routine);
        default: return refresh_all(scr->routine);
    }
}

// The rows are shown when the statements are over.
void re_select_statement() {
    if (!scr->selection) return;
    sel_restart(scr->selection, true);
    ref_rev = 1;
}
