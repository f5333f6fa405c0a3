// Rows of a review area: which one is current, scrolling and clearing them within the area's columns, and the
// marks of its data columns. A data grid is the workstation client's own; here only its current row is kept.
#include <array>

#include "display/internal.h"
#include "display/scrolling.h"
#include "display/widgets/review_list.h"

// A null window becomes the standard one for the caller too, as it is passed by reference. A field
// that is given is returned without a look at its type, otherwise the first match in the window's
// order is taken, or null when there is none.
static di_field* find_review(di_window*& window, di_field* review, bool grids_only = false) {
    if (!window && !(window = std_win)) return nullptr;
    if (review) return review;
    for (const auto& field : window->fields)
        if (field->type == di_data_grid || (!grids_only && field->type == di_review_area)) return field.get();
    return nullptr;
}

// A field belongs to the area by its first column alone. An area at column 10 with width 20 takes
// those starting in columns 10 to 29.
static bool in_columns(const di_field& review, const di_field& field) {
    return field.col >= review.col && field.col < review.col + review.width;
}

// A negative row takes the flag off every field in the columns. Another row just adds it, so a
// caller that moves the mark has to pass a negative row in between.
static void mark_row_fields(di_window* window, const di_field& review, int row) {
    for (const auto& field : window->fields) {
        if (!in_columns(review, *field)) continue;
        if (row < 0) {
            field->flags &= ~di_fld_current_row;
        } else if (field->row == row && (field->type == di_text_field || field->type == di_input_field)) {
            field->flags |= di_fld_current_row;
        }
    }
}

void disp_rev_curr(di_window* window, di_field* review, int row) {
    if (!(review = find_review(window, review))) return;
    if (review->type == di_data_grid) {
        // Grid rows count from 0, those of a review area from the window's top. A row outside the
        // grid is stored as 0, but the client is told the row as it was given.
        review->current_row = static_cast<std::int16_t>(row >= 0 && row < review->height ? row : 0);
        if (zorclient_mode) di_tell(&di_back_end_operations::current_review_row, review, row);
        return;
    }
    // Kept before it is overwritten, as a terminal has to be told of the row that loses its marker
    // as well.
    const int old_row = review->current_row;
    const bool inside = row >= review->row && row < review->row + review->height;
    review->current_row = static_cast<std::int16_t>(inside ? row : 0);
    mark_row_fields(window, *review, row);
    if (zorclient_mode) {
        di_tell(&di_back_end_operations::current_review_row, review, row);
        return;
    }
    // A terminal shows a marker beside the row.
    if (old_row > 0) di_tell(&di_back_end_operations::current_review_row, review, old_row);
    // When the row is the same as before, the call above has already told of it.
    if (review->current_row > 0 && review->current_row != old_row)
        di_tell(&di_back_end_operations::current_review_row, review, int{review->current_row});
}

void disp_rev_hilite_row(di_window* window, di_field* grid, int row, int flag) {
    if ((grid = find_review(window, grid, true)))
        di_tell(&di_back_end_operations::highlight_grid_row, grid, row, flag);
}

void disp_set_scroll_bar(di_window* window, di_field* review, int position) {
    if ((review = find_review(window, review)))
        di_tell(&di_back_end_operations::set_scroll_bar, window, review, position);
}

void disp_rev_scroll(di_window* window, di_field* review, int first_row, int last_row, int up) {
    // While _batched is set, neither the fields nor the screen are moved.
    if (_batched || !(review = find_review(window, review))) return;
    if (review->type == di_review_area) {
        const auto clear_row = [&](int row) {
            disp_clear_area_fp(window, row, review->col_fp, 1, review->width_fp, di_clear_scroll,
                               review->foreground, review->background);
        };
        // The order matters: the row that is pushed out is emptied first, then the fields move,
        // then the screen, then the row that came free is emptied. Going up over rows 5 to 10,
        // that is row 5 first and row 10 last.
        clear_row(up ? first_row : last_row);
        di_scroll_fields(window, first_row, last_row, up != 0, review->col, review->col + review->width - 1,
                         true);
        di_tell(&di_back_end_operations::scroll_review, window, review, first_row, last_row, up);
        clear_row(up ? last_row : first_row);
    } else {
        di_tell(&di_back_end_operations::scroll_review, window, review, first_row, last_row, up);
    }
    disp_set_scroll_bar(window, review, 50);
}

void disp_rev_clear(di_window* window, di_field* review, int first_row, int last_row) {
    if (!(review = find_review(window, review))) return;
    if (review->type == di_review_area) {
        // In this mode texts go, while input fields are emptied and kept.
        disp_clear_area_fp(window, first_row, review->col_fp, last_row - first_row + 1, review->width_fp,
                           di_clear_texts, 0, 0);
    } else {
        di_tell(&di_back_end_operations::clear_review, window, review, first_row, last_row);
    }
}

// --- column marks ---

namespace {

enum column_mark : std::uint8_t { mark_free, mark_start, mark_inside };

}  // namespace

// One set for all review areas: clear it, set a mark for each column, then store it in a field.
// Being static, it starts out as all mark_free.
static std::array<column_mark, 132> marks;

void clear_rev_marks() {
    marks.fill(mark_free);
}

void set_rev_mark(int position, int width) {
    const int columns = static_cast<int>(marks.size());
    if (position < 0 || position >= columns) return;
    // A position inside a column that was set earlier does not become a start.
    if (marks[position] == mark_free) marks[position] = mark_start;
    // The width is limited before the addition, so a huge one cannot overflow. Position 130 with
    // width 5 ends at 132, which marks 131 as inside.
    const int end = std::min(position + std::min(width, columns), columns);
    for (int column = position + 1; column < end; column++) marks[column] = mark_inside;
}

void store_rev_marks(di_field* review) {
    if (!review) return;
    review->column_marks.clear();
    // Each start is stored as one char whose value is its column, in rising order. Column 0 is
    // passed over: starts at 0 and 10 leave a single char of value 10.
    for (std::size_t column = 1; column < marks.size(); column++)
        if (marks[column] == mark_start) review->column_marks += static_cast<char>(column);
}
