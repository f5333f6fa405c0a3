/*
 * Tells by drawing numbers which fields of a window belong to which record, removes those of other
 * records and renews values that have changed since they were shown. A field's drawn_for, compared
 * with scr->drawn_before and an end, decides whether it goes. note_shown keeps with a field the
 * input, value and text behind it, which show_changed_fields later compares with the present
 * state. Inputs closed by their WHEN have no field, so note_closed keeps them in a map of the
 * window, where show_opened_fields looks for those whose condition now holds.
 */
#include "runtime/screens/showing/record_fields.h"

#include <map>
#include <memory>
#include <utility>

#include "runtime/screens/entry/accept_desc.h"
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
static bool is_in_current_row(double row) {
    if (!has_review(scr->routine)) return true;
    if (!in_rev_area(row)) return !(scr->mode_flags() & (mode_rec::next_scr | mode_rec::prev_scr));
    // A line may take several rows: if the current one starts at row 8 and the next at row 10,
    // rows 8 and 9 belong to it.
    return row >= row_of_review_line(scr->routine, scr->review_line) &&
           row < row_of_review_line(scr->routine, scr->review_line + 1);
}

static bool is_of_current_row(const di_field& field) {
    // Turns a row within the window into a screen row: window row 4 and field row 2 give 7.
    return field.type == di_grid_column || is_in_current_row(field.row_fp + scr->window->row + 1);
}

// Both ends are excluded: with drawn_before 4 and end 7, drawings 5 and 6 are taken. Callers get a
// separate list, so they can destroy fields without disturbing a loop over the window's own.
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

// --- what has changed since ---

struct shown_input {
    accept_desc input;
    bool applies;
    const std::uint8_t* table;
    op_link routine, object;   // whose field it is, and the file of its record
    bool is_returned = false;  // by the routine that has drawn it
    checked_value value;
    std::string text;  // else something else stands there by now

    // Must hold before has_changed reads the stored value: the field has to be of the current
    // table and, if another routine has shown it, not a local one. An object of 0 fits any file.
    bool is_of_this_record() const {
        const bool is_there =
            table == head && (routine == scr->routine || !is_local(table_at(input.field())));
        return is_there && (object == 0 || object == table_get(scr->routine, screen_rec::s_primary));
    }
    // The WHEN of a loop's line asks for the line that the loop is at, and another routine's may ask for
    // fields that have ended with it.
    bool has_condition() const {
        const bool is_in_loop = input.element != 0 && input.has(accept_rec::conditional);
        return !is_in_loop && !is_returned &&
               (routine == scr->routine || table_get(routine, screen_rec::s_locsize) == 0);
    }
    bool has_changed() const {
        return value != stored_value(input) ||
               (has_condition() && applies != condition_holds(input.get(accept_rec::when)));
    }
};

// That were closed when they were last drawn in a window, and so have no field there.
struct closed_inputs {
    struct closed_input {
        std::uint32_t drawn_for;
        shown_input shown;
    };
    std::map<const std::uint8_t*, closed_input> by_operation;
};

static auto& closed_here() {
    std::shared_ptr<closed_inputs>& closed = scr->window->closed;
    if (!closed) closed = std::make_shared<closed_inputs>();
    return closed->by_operation;
}

static void forget_closed_before(std::uint32_t end) {
    std::erase_if(closed_here(), [&](const auto& known) {
        const std::uint32_t drawn_for = known.second.drawn_for;
        return drawn_for > scr->drawn_before && drawn_for < end;
    });
}

void remove_other_records(std::uint32_t around) {
    // An `around` that isn't above drawn_before is ignored, and what came before the present
    // drawing goes. With drawn_before 4 and around 6, drawing 5 goes and 6 stays.
    const std::uint32_t end = around > scr->drawn_before ? around : di_drawing_for;
    forget_closed_before(end);
    const std::vector<di_field*> left_over = fields_drawn_before(end);
    for (di_field* const field : left_over) remove(field);
    if (!left_over.empty()) refresh_window();
}

void clear_drawn_values() {
    // This end takes in the present drawing too. Below, dim texts are spared because draw in
    // prompts.cpp gives labels di_fld_dim.
    forget_closed_before(UINT32_MAX);
    for (di_field* const field : fields_drawn_before(UINT32_MAX)) {
        if (field->type == di_input_field) update_field(field, 0, 0, -1, -1, "");
        if (field->type == di_text_field && !(field->flags & di_fld_dim)) destroy_field(field);
    }
}

void leave_drawn_to_caller() {
    for (const auto& field : scr->window->fields)
        if (field->drawn_for > scr->drawn_before) field->drawn_for = di_drawing_for;
}

std::string text_in_sight(di_field& field) {
    return zorclient_mode ? field.text : di_get_field_text(&field);
}

// The text is kept beside the value to tell later whether the field still shows it or something
// else has been put there.
static void note(di_field* field, shown_input shown) {
    shown.value = stored_value(shown.input);
    shown.text = text_in_sight(*field);
    field->source = std::make_shared<const shown_input>(std::move(shown));
}

static shown_input shown_here(const accept_desc& input, bool applies) {
    shown_input shown;
    shown.input = of_this_element(input);
    shown.applies = applies;
    shown.table = head;
    shown.routine = scr->routine;
    shown.object = table_get(scr->routine, screen_rec::s_primary);
    return shown;
}

constexpr int shows_no_value = accept_rec::blank | accept_rec::from_display;

void note_shown(di_field* field, const accept_desc& input, bool applies) {
    if (!input.has(shows_no_value)) note(field, shown_here(input, applies));
}

void note_closed(const accept_desc& input) {
    if (input.has(shows_no_value)) return;
    closed_here().insert_or_assign(table_at(input.operation),
                                   closed_inputs::closed_input{last_drawing(), shown_here(input, false)});
}

void note_returned(const std::uint8_t* table, op_link from, op_link field, op_link subscript) {
    if (!scr || !scr->window) return;
    for (const auto& drawn : scr->window->fields) {
        const shown_input* const known = drawn->source.get();
        if (!known || known->table != table || known->input.field() != from) continue;
        // The note is const and may be shared, so a changed copy replaces it. It keeps the old
        // value and text: if the field here holds another value, show_changed_fields sees the
        // difference.
        shown_input shown = *known;
        shown.table = head;
        shown.routine = scr->routine;
        shown.object = 0;
        shown.is_returned = true;
        std::uint8_t* const image = shown.input.image.data();
        put(image, accept_rec::field, field);
        put(image, accept_rec::object, op_link{0});
        put(image, accept_rec::subscript, subscript);
        if (subscript != 0) shown.input = of_this_element(std::move(shown.input));
        drawn->source = std::make_shared<const shown_input>(std::move(shown));
    }
}

void show_changed_fields() {
    // Gathered first, since showing a field may change the window's list. The shared pointers keep
    // the notes alive when a field gets a new one.
    std::vector<std::shared_ptr<const shown_input>> changed;
    for (const auto& field : scr->window->fields) {
        const std::shared_ptr<const shown_input>& shown = field->source;
        if (shown && is_of_current_row(*field) && shown->is_of_this_record() &&
            text_in_sight(*field) == shown->text && shown->has_changed())
            changed.push_back(shown);
    }
    for (const auto& shown : changed) {
        if (shown->has_condition()) {
            show_field(shown->input, false);
        } else if (di_field* const line =
                       data_field_at(in_window(shown->input.row, shown->input.column), di_text_field)) {
            // Without a condition just the value can have changed, so the text is replaced in its
            // place. Without a new note the same difference would be found again at the next call.
            activate_field(line, put_field(shown->input));
            note(line, *shown);
        }
    }
    if (!changed.empty()) refresh_window();
}

// A procedure draws no records, from which it could be told when it was. What it has found closed in an IF
// may be from another time.
static bool is_from_this_time(const closed_inputs::closed_input& closed) {
    if (is_kind(scr->routine, screen_rec::screen)) return closed.drawn_for > scr->drawn_before;
    return !closed.shown.input.has(accept_rec::conditional);
}

void show_opened_fields() {
    std::vector<accept_desc> opened;
    for (const auto& [operation, closed] : closed_here()) {
        const shown_input& shown = closed.shown;
        const accept_desc& input = shown.input;
        // condition_holds evaluates the WHEN, so it comes after the tests that record and routine
        // still fit. Entries stay in the map once opened, and the data field then found at their
        // place keeps them from being shown again.
        if (is_from_this_time(closed) && shown.is_of_this_record() && is_in_current_row(input.row) &&
            shown.has_condition() && condition_holds(input.get(accept_rec::when)) &&
            !data_field_at(in_window(input.row, input.column), di_text_field))
            opened.push_back(input);
    }
    for (const accept_desc& input : opened) show_field(input, true);
}
