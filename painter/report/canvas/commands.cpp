/*
 * Carries out the commands of the paint window on the object under the cursor. Each looks up the
 * cell, refuses with a message if the kind of object doesn't suit, and hands the change of the
 * text to `edit`, whose result tells whether the cursor may move on. Moving and swapping take two
 * calls, with the object kept in `session.carried` between them; `drop_carried` must end that
 * state before the text is changed.
 */
#include "painter/report/canvas/commands.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "enquiry/common/picking/answers.h"
#include "lib/character_columns.h"
#include "painter/report/canvas/canvas.h"
#include "painter/report/canvas/view.h"
#include "painter/report/dialogs/dialogs.h"
#include "painter/report/editing/literals.h"
#include "painter/report/editing/rows.h"
#include "painter/report/reading/parser.h"

namespace painter::report {

static void not_here() {
    cmessage(pnt_text::invalid_position);
}

// --- typing ---

static std::string typed_text;

// A quote that the literal can't take is left out. After any other refusal the rest would be refused too.
static void type_text(std::string_view text, int repeat) {
    while (!text.empty()) {
        const std::string_view character = first_character(text);
        text.remove_prefix(character.size());
        if (!edit([&] { put_char(session.row, session.col, character, repeat); })) {
            if (character == "\"" || character == "'") continue;
            return;
        }
        // With a count, the cursor stays where it is after anything but a blank, so the next
        // character goes to the same column.
        if (repeat > 1 && character != " ") continue;
        for (int column = text_columns(character); column > 0; --column) {
            // `rightarrow` would wrap to the left edge of the view from the last column, and the
            // rest would land there.
            if (session.col == canvas_columns - 1) return;
            rightarrow();
        }
    }
}

static std::optional<std::string> ask_for_text(const std::string& old_text) {
    constexpr int rows = 3, top = 10, text_column = 10, text_width = 70;
    mode(true);
    const window_owner window = open_dialog(rows, narrow_window, top, 0, text_of(pnt_text::insert_title));
    if (!window) return std::nullopt;
    disp_text(window.get(), di_fld_dim, 1, 1, text_of(pnt_text::insert_prompt));
    // An old text wider than the answer field is shown cut and can't be changed here; editing the
    // cut text would lose its end.
    if (text_columns(old_text) > text_width) {
        disp_text(window.get(), 0, 1, text_column, text_in_columns(old_text, text_width));
        cmessage(pnt_text::text_too_long);
        return std::nullopt;
    }
    for (std::string text;;) {
        const answer_series alone;
        const int key = getanswer(window.get(), 1, text_column, text_width, old_text, text);
        if (key > 0) return text;
        // The up key asks again; any other key that isn't positive gives up, and the caller then
        // changes nothing.
        if (key != di_key_up) return std::nullopt;
    }
}

// The literal keeps its statement and its clauses. What doesn't fit before the next item is typed behind it.
static void replace_text(canvas_cell literal, std::string_view text, int repeat) {
    const int column = placed(literal).column;
    // With a count only the first character replaces the literal. Without one, `retype` puts in
    // the number of bytes that it could place.
    std::size_t taken = character_bytes(text);
    const bool done = edit([&] {
        if (repeat > 1)
            retype_repeated(literal, text.substr(0, taken), repeat);
        else
            taken = retype(literal, text);
    });
    if (!done || taken == text.size()) return;
    // If `retype` takes three one-column letters of `ABCDE` at column 10, the cursor goes to 13
    // and `DE` is typed from there. With a count the rest starts at the literal's own column
    // again.
    session.col = repeat > 1 ? column : column + text_columns(text.substr(0, taken));
    // With a count the cursor stands on the literal just changed, so an item there is no obstacle.
    if (session.col >= canvas_columns || (repeat == 1 && is_item(cell_at_cursor())))
        return cmessage(pnt_text::no_room);
    type_text(text.substr(taken), repeat);
}

void scr_put_char(int repeat) {
    const canvas_cell object = cell_at_cursor();
    if (object.kind == expression_kind) return not_here();
    std::string old_text;
    if (object.kind == literal_kind) {
        const pnt_line& literal = painted.sline[object.number];
        // A repeated literal holds its character many times over, so with a count only one of them
        // is offered for change.
        old_text = literal.repeated && repeat > 1 ? first_character(literal.text) : literal.text;
    }
    const std::optional<std::string> text = ask_for_text(old_text);
    if (!text) return;
    // Kept before the typing starts, so `type_again` has the text even if the canvas refuses it
    // now.
    typed_text = *text;
    const int column = session.col;
    if (object.kind == literal_kind)
        replace_text(object, *text, repeat);
    else
        type_text(*text, repeat);
    // Typing may have moved the view. The cursor returns to where it began, or to the view's left
    // edge if that column is now out of sight: begun at 40 with the view moved to 52, it ends at
    // 52.
    session.col = std::max(column, session.from_col);
    follow_cursor();
    session.clrs = redraw::from_scratch;
}

void type_again() {
    type_text(typed_text, 1);
}

// --- dialogs ---

void change_expression() {
    const canvas_cell object = cell_at_cursor();
    if (object.kind == literal_kind) return not_here();
    object.kind == expression_kind ? mod_expr() : add_expr();
}

void pick_field() {
    if (is_item(cell_at_cursor())) return not_here();
    get_a_field();
    session.clrs = redraw::from_scratch;
}

void line_attr() {
    constexpr int answer_column = 12;
    const canvas_cell object = cell_at_cursor();
    clrmsg();
    if (object.kind != literal_kind) return not_here();
    int attributes = placed(object).attributes;
    // A negative answer leaves the attributes in the text as they were.
    if (getattr(session.window, mode_row, answer_column, attributes) >= 0)
        edit([&] { rep_attr(object, attributes); });
}

void edit_in_editor() {
    const canvas_cell object = cell_at_cursor();
    // Without an object under the cursor the whole text is opened.
    const line_range lines = object ? end_edit(object) : line_range{0, atext.size()};
    edit_stat(lines.first, lines.end);
    session.clrs = redraw::from_scratch;
}

// --- deleting and making room ---

void delete_object() {
    const canvas_cell object = cell_at_cursor();
    if (!is_item(object)) return not_here();
    // Read before the deletion, after which the object no longer stands for this item.
    const int first_column = placed(object).column;
    if (edit([&] { delete_item(object); })) session.col = std::max(first_column, view_left());
}

void delete_character(int repeat) {
    // Off a literal, a negative count makes `rep_cols` close columns up where `open_columns` would
    // open them.
    if (cell_at_cursor().kind != literal_kind) return open_columns(-repeat);
    edit([] { del_one(session.row, session.col); });
}

void open_columns(int repeat) {
    edit([&] { rep_cols(session.row, session.col, repeat); });
}

void remove_row() {
    constexpr int question_column = 67, answer_column = 76;
    // Hidden items count too, so the question also comes for what can't be seen. A row with
    // nothing but a skip goes without asking.
    if (!items_on(session.row).empty()) {
        disp_clear_area(session.window, mode_row, question_column, 1, narrow_window - question_column,
                        di_clear_all);
        disp_text(session.window, 0, mode_row, question_column, text_of(pnt_text::confirm_row));
        const answer_series alone;
        if (getyn(session.window, mode_row, answer_column, false) != 1) return;
    }
    edit([] { remline(session.row); });
}

void open_rows_above(int repeat) {
    edit([&] { ins_line(session.row, side::above, repeat); });
}

void open_rows_below(int repeat) {
    if (session.row + 1 >= canvas_rows) return disp_beep();
    edit([&] { ins_line(session.row, side::below, repeat); });
}

// --- moving ---

void drop_carried() {
    // Cleared first, so that the cursor may change rows again and a second call does nothing.
    const canvas_cell object = std::exchange(session.carried, {});
    session.swap = false;
    if (!object) return;
    fill_canvas();
    // The refilled canvas has the object back in its old place in the queue, perhaps behind
    // others, hence this step after `fill_canvas`.
    show_on_top(object);
    session.clrs = redraw::canvas;
}

void transfer() {
    if (const canvas_cell object = session.carried) {
        // The state ends before the edit; the cursor's column isn't touched by it and is the
        // object's new start.
        drop_carried();
        edit([&] { rep_coord(object, session.col); });
        return;
    }
    if (!is_item(cell_at_cursor())) return not_here();
    session.carried = cell_at_cursor();
    // From here on the cursor marks the object's first column and not the place where it was
    // gripped. Picked up at 24, an item that starts at 20 puts the cursor on 20; two steps right
    // and a second call move it to 22.
    session.col = std::max(placed(session.carried).column, options.margin);
    follow_cursor();
    lift_object(session.carried);
    session.clrs = redraw::canvas;
}

void swap_objects() {
    const canvas_cell object = cell_at_cursor();
    if (!is_item(object)) return not_here();
    if (!session.swap) {
        session.carried = object;
        // The marked object stays visible, but being in `session.carried` it keeps `go_to_row`
        // from leaving the row.
        session.swap = true;
        return;
    }
    // Both objects are taken before `drop_carried`, which clears the first and may change what
    // shows under the cursor.
    const canvas_cell first = session.carried;
    drop_carried();
    edit([&] { put_swap(first, object); });
}

}  // namespace painter::report
