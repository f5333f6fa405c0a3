/*
 * Remembers what each line of the review area shows, and draws the mark on the current one. An
 * entry of scr->review_rows is the identity of a row, an empty string for a free line, or one of
 * the marks lost_row and entered_row. The note functions write the entries as rows are shown,
 * is_outdated compares them with the selection to tell whether the page must be drawn anew, and
 * clr_rev empties them along with the window.
 */
#include "runtime/screens/lists/review_marker.h"

#include <algorithm>

#include "display/widgets/review_list.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/select/select.h"

int row_of_review_line(op_link routine, int line) {
    const int rows_of_one = std::max<int>(table_get(routine, screen_rec::s_lines), 1);
    return table_get(routine, screen_rec::s_base) + scr->row + line * rows_of_one;
}

static int row_in_window(op_link routine, int line) {
    return row_of_review_line(routine, line) - scr->window->row - 1;
}

static bool has_marker_line(op_link routine) {
    return has_review(routine) && scr->review_line >= 0 && scr->review_line < review_occurs(routine);
}

void arrowon(op_link routine) {
    scr->flags &= ~frame_filling;
    if (!has_marker_line(routine)) return;
    const int line = scr->review_line;
    // A data grid is given the line counted from 1, other windows the row within the window.
    disp_rev_curr(scr->window, nullptr, is_data_grid(routine) ? line + 1 : row_in_window(routine, line));
    disp_refresh(scr->window);
}

void arrowoff(op_link routine) {
    if (!has_marker_line(routine)) return;
    disp_rev_curr(scr->window, nullptr, -1);
    disp_refresh(scr->window);
}

// A row that stands for no record is known by its values.
static std::string identity_of_row(const sel_state& select) {
    const std::size_t length = select.has(sel_rowid_mode) ? sizeof(row_id) : select.joined_row.size();
    return {reinterpret_cast<const char*>(select.row), length};
}

static void note_on_line(op_link routine, const std::string& row) {
    if (!has_marker_line(routine)) return;
    // Lines added here are empty strings and so count as free.
    scr->review_rows.resize(static_cast<std::size_t>(review_occurs(routine)));
    scr->review_rows[static_cast<std::size_t>(scr->review_line)] = row;
}

void note_row_on_line(op_link routine) {
    if (scr->selection) note_on_line(routine, identity_of_row(*scr->selection));
}

void note_shown_row() {
    scr->shown_row = identity_of_row(*scr->selection);
}

bool shows_old_row() {
    return scr->selection && scr->shown_row != identity_of_row(*scr->selection);
}

bool has_lost_shown_record() {
    const sel_state& select = *scr->selection;
    if (select.has(sel_rowid_mode) || scr->shown_row.size() != select.joined_row.size()) return false;
    const std::string now = identity_of_row(select);
    for (std::size_t i = 0; i < select.identified; ++i) {
        const auto has_record = [&](const std::string& row) {
            // A part whose row_id is all zero bytes has no record. If a row_id had 8 bytes, i = 1
            // would search from byte 8 and accept only a hit before byte 16.
            return row.find_first_not_of('\0', i * sizeof(row_id)) < (i + 1) * sizeof(row_id);
        };
        if (has_record(scr->shown_row) && !has_record(now)) return true;
    }
    return false;
}

const std::string lost_row = "-", entered_row = "+";

// One such entry makes is_outdated true for every line, until it is cleared or overwritten.
void note_lost_row(op_link routine) {
    note_on_line(routine, lost_row);
    arrowoff(routine);
}

void note_new_row(op_link routine) {
    note_on_line(routine, entered_row);
}

bool is_line_free(int line) {
    return line >= std::ssize(scr->review_rows) || scr->review_rows[static_cast<std::size_t>(line)].empty();
}

bool is_page_empty() {
    // Also true while no line has been noted at all, since the vector is then empty.
    return std::ranges::all_of(scr->review_rows, &std::string::empty);
}

bool is_outdated(int line, bool belongs_to_current) {
    if (std::ranges::count(scr->review_rows, lost_row) > 0) return true;
    if (!scr->selection || line < 0 || line >= std::ssize(scr->review_rows)) return false;
    const std::string& shown = scr->review_rows[static_cast<std::size_t>(line)];
    // A free line is not outdated; a filled one is, unless the caller expects the current row
    // there and the identities agree.
    return !shown.empty() && !(belongs_to_current && shown == identity_of_row(*scr->selection));
}

std::optional<row_id> record_on_line(int line) {
    if (line < 0 || line >= std::ssize(scr->review_rows) || !scr->selection->has(sel_rowid_mode)) return {};
    const std::string& shown = scr->review_rows[static_cast<std::size_t>(line)];
    // Keeps out free lines and the one-character marks, which hold no row_id to copy.
    if (shown.size() != sizeof(row_id)) return {};
    row_id record;
    std::ranges::copy(shown, record.begin());
    return record;
}

void clr_rev(op_link routine, int first_line, int last_line) {
    for (auto line = static_cast<std::size_t>(first_line);
         line <= static_cast<std::size_t>(last_line) && line < scr->review_rows.size(); ++line)
        scr->review_rows[line] = {};
    if (is_data_grid(routine)) return disp_rev_clear(scr->window, nullptr, first_line + 1, last_line + 1);
    const int top = row_in_window(routine, first_line);
    disp_clear_area_ex(scr->window, top, 0, row_in_window(routine, last_line + 1) - top, scr->window->width,
                       di_clear_texts, colour_operand(table_get(routine, screen_rec::s_rcolour)),
                       colour_operand(table_get(routine, screen_rec::s_rbackground)));
    disp_refresh(scr->window);
}

void set_scroll_bar(scroll_bar_place place) {
    disp_set_scroll_bar(scr->window, nullptr, place);
}
