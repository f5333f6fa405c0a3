// Adds and changes the literal texts of a screen. A text that ends in a colon is a prompt: what matters about
// its place is where it ends.
#include <optional>
#include <string>

#include "lib/character_columns.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/editors/form.h"
#include "painter/screen/reading/parser.h"
#include "painter/screen/rewriting/insertion.h"

namespace painter::screen {

// The cells that a text may take from where the object at the cursor starts.
static int find_avaible_length() {
    const canvas_cell own = cell_at_cursor();
    const int first = own ? find_start_colon(cursor.row, cursor.col) : cursor.col;
    int end = first;
    while (end < canvas_columns && (!cell_at(cursor.row, end) || cell_at(cursor.row, end) == own)) ++end;
    return end - first;
}

// None when the form is cancelled or the text stays as it is.
static std::optional<std::string> insert_char_maint(std::string_view present, int room) {
    constexpr int columns = 80;
    form_input text(columns, present);
    text.check = [room](form_input& input) {
        const std::string typed = input.text();
        if (text_columns(typed) <= room || !agrees_to(screen_text::cut_text)) return fits_in_quotes(input);
        input.set(text_in_columns(typed, room));
        return false;
    };
    form dialog(screen_text::insert_text_title, 7, columns);
    dialog.label(1, 1, screen_text::text_label);
    dialog.place(2, 0, text);
    if (!dialog.run_with_buttons() || !text.changed()) return std::nullopt;
    return text.text();
}

// The place further left, or the same one after a message when the unit has no such column.
static position moved_left(position place, int columns, screen_text complaint) {
    const position moved{place.row, place.column - columns};
    if (curr_scr->as_written(moved).column >= 1) return moved;
    refuse(complaint);
    return place;
}

static void add_text(const std::string& text) {
    position place = cursor_position();
    if (is_trailing_colon(text) && agrees_to(screen_text::right_coordinate))
        place = moved_left(place, text_columns(text) - 1, screen_text::starts_at_cursor);
    rewrite([&] { end_before("\tdisplay " + in_quotes(text) + " " + coord_of(place) + "\n"); });
}

static void change_text(canvas_cell object) {
    const pnt_item* const found = find(object);
    if (!found) return;
    const pnt_line line = static_cast<const pnt_line&>(*found);
    const auto text = insert_char_maint(line.text, find_avaible_length());
    if (!text) return;
    position place = line.at;
    if (is_trailing_colon(*text) && line.anchor == anchor_cell::first)
        place = moved_left(place, text_columns(*text) - text_columns(line.text), screen_text::start_stays);
    rewrite([&] {
        const text_position item = place_of(object);
        if (text->empty()) return rem_stat(item);
        rep_string(item, *text);
        if (place != line.at) rep_coord(item, place);
    });
}

void insert_option(bool change) {
    const canvas_cell object = cell_at_cursor();
    if (change && object.kind == line_object) return change_text(object);
    const auto text = insert_char_maint({}, find_avaible_length());
    if (text && !object) add_text(*text);
}

}  // namespace painter::screen
