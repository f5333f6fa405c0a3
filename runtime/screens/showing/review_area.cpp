// The review area of a screen: where its lines are, setting it up and scrolling it, and the columns and cells
// that it has as a data grid of the workstation client.
#include <algorithm>

#include "display/widgets/review_list.h"
#include "runtime/dispatch.h"
#include "runtime/screens/lists/user_filters.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/statements/statements.h"

namespace {

// In the routine's own rows.
struct review_rows {
    int first, per_line, lines;

    explicit review_rows(op_link routine)
        : first(table_get(routine, screen_rec::s_base)),
          per_line(std::max<int>(table_get(routine, screen_rec::s_lines), 1)),
          lines(review_occurs(routine)) {}
    int count() const { return per_line * lines; }
    bool holds(int row) const { return row >= first && row < first + count(); }
    // scr->row turns the routine's rows into rows of the screen, from which the window's place is
    // taken off: first 5, scr->row 3 and window->row 2 give 5.
    int top_in_window() const { return first + scr->row - scr->window->row - 1; }
};

}  // namespace

double get_rev_row(op_link routine, std::uint32_t row_operand) {
    if (routine == 0) routine = scr->routine;
    const int row = row_col_int(row_operand);
    if (!has_review(routine)) return row + scr->row;
    const review_rows area(routine);
    if (!area.holds(row))
        return scr->mode_flags() & (mode_rec::next_scr | mode_rec::prev_scr) ? -1 : row + scr->row;
    // Rows of the first line keep their place within the line, and rows further down all count as
    // its first row. With first 5, per_line 2, review_line 3 and scr->row 0, operand 6 gives 12
    // and operand 9 gives 11.
    const bool of_first_line = row < area.first + area.per_line;
    return (of_first_line ? row : area.first) + scr->review_line * area.per_line + scr->row;
}

// Takes off the scr->row that get_rev_row has added before it compares. A data grid counts even
// without a review area.
bool in_rev_area(double row) {
    if (!has_review(scr->routine) && !is_data_grid(scr->routine)) return false;
    return review_rows(scr->routine).holds(static_cast<int>(row) - scr->row);
}

void draw_review_area() {
    constexpr int only_review_marks = -1;
    if (exporting()) return;
    const op_link routine = scr->routine;
    const int options = table_get(routine, screen_rec::s_review);
    const review_rows area(routine);
    const bool grid = is_data_grid(routine);
    // A grid stays hidden until it has its headings.
    const std::uint32_t flags = (grid ? di_fld_hidden : di_fld_3d_frame) |
                                (options & screen_rec::no_row_separators ? di_fld_no_row_lines : 0);
    // A grid has one row more than its lines, for the headings, so 10 lines make 11. A plain area
    // counts rows of the screen: 20 for 10 lines of 2 rows.
    di_field* const field =
        define_field(grid ? di_data_grid : di_review_area, scr->window, grid_key(routine), flags,
                     grid ? area.lines + 1 : area.count(), scr->window->width, area.top_in_window(), 0);
    if (!field) return;
    set_colours(field, first_colours(di_fld_permanent));
    if (!grid && !(options & screen_rec::no_column_separators)) {
        clear_rev_marks();
        clr_data(routine, only_review_marks);
        store_rev_marks(field);
    }
    activate_field(field, {});
}

static void scroll_rows(op_link routine, int first_line, bool up) {
    const review_rows area(routine);
    const int top = area.top_in_window();
    ackmsg();
    for (int step = 0; step < area.per_line; ++step)
        disp_scroll(scr->window, top + first_line * area.per_line, top + area.count() - 1, up);
    disp_refresh(scr->window);
}

void scroll_up(op_link routine, bool from_current_line) {
    const int first_line = from_current_line ? scr->review_line : 0;
    if (exporting()) return;
    // The entries move with the lines: one goes and an empty one joins at the end, so that the
    // length stays the same.
    if (auto& rows = scr->review_rows; first_line < std::ssize(rows)) {
        rows.erase(rows.begin() + first_line);
        rows.emplace_back();
    }
    if (is_data_grid(routine))
        return disp_rev_scroll(scr->window, nullptr, first_line + 1, review_occurs(routine), 1);
    scroll_rows(routine, first_line, true);
}

void scroll_dn(op_link routine) {
    if (exporting()) return;
    // The reverse of scroll_up: the last entry makes room for an empty one in front. The check
    // matters, as pop_back needs an entry.
    if (auto& rows = scr->review_rows; !rows.empty()) {
        rows.pop_back();
        rows.emplace(rows.begin());
    }
    if (is_data_grid(routine))
        return disp_rev_scroll(scr->window, nullptr, scr->review_line + 1, review_occurs(routine), 0);
    scroll_rows(routine, 0, false);
}

// --- data grids ---

// The colours that the user's filters give a field (field_rec); those stay that none of them changes.
static void get_filter_hilite(op_link field, std::uint16_t& foreground, std::uint16_t& background) {
    if (exporting() || !scr->grid) return;
    for (user_filter& filter : scr->grid->filters) {
        // The range is tested last, so only for filters that highlight this field. The loop runs
        // on after a match: where two apply, the later one's colours win.
        if (filter.field != field || !filter.highlights || filter.operation == 0 ||
            !user_filter_in_range(filter))
            continue;
        foreground = filter.foreground;
        background = filter.background;
    }
}

di_field* find_grid_column(double column) {
    return di_find_column(scr->window, grid_key(scr->routine), static_cast<int>(column));
}

// `look` is a copy, so a filter's colours reach this cell alone. The row is one more than the
// review line, past the headings.
void show_grid_cell(double column, std::string_view text, colours look, op_link field) {
    if (field != 0) get_filter_hilite(field, look.foreground, look.background);
    update_field_ex(find_grid_column(column), 0, 0, scr->review_line + 1, -1, look.foreground,
                    look.background, text);
}

// A column is made at its first use and later found by its place. A known one takes only a new
// heading; the rest of `form` counts just when it is made.
di_field* grid_column(di_text heading, const column_form& form) {
    if (di_field* const known = find_grid_column(form.column))
        return heading.given() ? update_field(known, 0, 0, -1, -1, heading) : known;
    std::uint32_t flags = form.flags;
    if (is_numeric(form.desc))
        flags |= number_alignment(form.type) | (form.type == column_type::date ? di_fld_date : 0);
    di_field* const column =
        define_field_fp(di_grid_column, scr->window, form.key, flags, 1, form.width, 0, form.column);
    if (!column) return nullptr;
    column->grid_key = grid_key(scr->routine);
    activate_field(column, heading.given() ? heading : di_text(""));
    di_field_help(column, form.help);
    return column;
}
