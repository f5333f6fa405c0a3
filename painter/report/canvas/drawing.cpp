// Draws the view and the mode line of the paint window.
#include <algorithm>
#include <string>

#include "display/display.h"
#include "lib/character_columns.h"
#include "painter/report/canvas/canvas.h"
#include "painter/report/canvas/paint.h"
#include "painter/report/canvas/view.h"
#include "painter/report/dialogs/dialogs.h"
#include "painter/report/model/texts.h"

namespace painter::report {

// --- the canvas ---

static bool has_background() {
    // In either of these two modes a cell without a letter of its own stays empty, since
    // `shown_at` then never asks for the background.
    return session.mode != paint_mode::view_only && session.mode != paint_mode::alone;
}

// The object's own letter wins. The background fills only cells that have none, so it can't hide
// painted text.
static column_letter shown_at(int row, int column) {
    const column_letter own = letter_at(row, column);
    return own || !has_background() ? own : background_at(row, column);
}

// One text for each run of cells that belong to the same object, or to none.
static void show_row(int row) {
    // The loop header doesn't advance `column`: the inner loop does it for a run, the `++column`
    // below for an empty cell, so each pass moves on by at least one.
    for (int column = session.from_col; column <= view_right();) {
        const int start = column;
        const canvas_cell object = cell_at(row, start);
        std::string text;
        // A cell with nothing to show ends the run as a change of object does, so a text never
        // holds a gap. If the first cell is empty, `column` still equals `start` and the cell is
        // skipped.
        while (column <= view_right() && cell_at(row, column) == object && shown_at(row, column))
            append_letter(text, shown_at(row, column++));
        if (column == start)
            ++column;
        else
            disp_text(session.window, is_item(object) && is_overlaid(object) ? di_fld_reverse : 0,
                      row - session.from_row, start - session.from_col, text);
    }
}

// `show_row` writes only the cells that show something, so the rows must be cleared first or old
// letters would stay. Resetting `clrs` at the end keeps `do_paint` from drawing everything again
// after the next key.
void show_scr() {
    if (session.clrs == redraw::from_scratch) disp_clear(session.window);
    disp_clear_area(session.window, 0, 0, view_rows, session.screensize, di_clear_all);
    for (int row = 0; row < view_rows; ++row) show_row(session.from_row + row);
    session.clrs = redraw::none;
}

// --- the mode line ---

constexpr int kind_column = 1, detail_column = 12, position_column = 57, state_column = 67;

static void show_label(int column, pnt_text label) {
    disp_text(session.window, di_fld_reverse, mode_row, column, text_of(label));
}

// The text gets 57 - 12 = 45 columns, so that it ends before the position.
static void show_detail(std::string_view text) {
    if (text.empty()) return;
    disp_text(session.window, 0, mode_row, detail_column,
              text_in_columns(text, position_column - detail_column));
}

// Returns the help text for such an object.
static std::string show_object(canvas_cell object) {
    using enum pnt_text;
    const auto help = [](pnt_text first, pnt_text second) {
        return std::string(text_of(first)) + text_of(second);
    };
    if (object.kind == expression_kind) {
        show_label(kind_column, expression_mode);
        show_detail(painted.sexpr[object.number].text);
        return help(expression_help, expression_help_end);
    }
    if (object.kind == literal_kind) {
        show_label(kind_column, literal_mode);
        show_detail(scr_attr(placed(object).attributes));
        return help(literal_help, literal_help_end);
    }
    // What is neither an expression nor a literal ends here: an occupied cell and a blank one
    // differ in their label but share the help text.
    show_label(kind_column, object ? skip_mode : blank_mode);
    return help(blank_help, blank_help_end);
}

void mode(bool inserting) {
    using enum pnt_text;
    disp_clear_area(session.window, mode_row, 0, 1, narrow_window, di_clear_all);
    std::string help = show_object(cell_at_cursor());
    // Rows and columns count from 0 inside and from 1 on the screen: row 0, column 4 reads "1-5".
    disp_textf(session.window, 0, mode_row, position_column, "%d-%d", session.row + 1, session.col + 1);
    if (session.carried) {
        show_label(state_column, session.swap ? swap_state : transfer_state);
        help = text_of(session.swap ? swap_help : transfer_help);
    } else {
        show_label(state_column, inserting ? insert_state : command_state);
    }
    // The later choice of help wins: view-only mode replaces the text for a carried object, which
    // has replaced the one for the object under the cursor.
    if (session.mode == paint_mode::view_only) help = text_of(view_only_help);
    // With `msg` set, the message line is left alone until `do_paint` resets the flag after the
    // next key. The mode line itself has been drawn by now.
    if (session.msg) return;
    if (msgflag != 0) clrmsg();
    // While an object is carried its help appears even when the user has turned help off with V.
    if (session.verbose || session.carried) info_str(help);
}

void mackmsg() {
    if (msgflag > 0) ackmsg();
    if (main_win) clrmsg();
}

}  // namespace painter::report
