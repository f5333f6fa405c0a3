// Draws the grid, as many columns as fit, and follows the user's keys in it.
#include "enquiry/builder/where/grid_screen.h"

#include <algorithm>
#include <utility>

#include "curses/curses.h"
#include "display/widgets/review_list.h"
#include "enquiry/builder/files/files.h"
#include "enquiry/builder/where/cell_editor.h"
#include "enquiry/builder/wizards/screen_parts.h"
#include "lib/character_columns.h"
#include "lib/text.h"

namespace zorenq {

namespace {

// Shows a where condition as a grid and lets the user change it until it is accepted or abandoned.
// wiz_where turns the lines into a grid and hands it to grid_screen, whose run draws, waits for a
// key and passes it to obey. Moving changes column and first_column, editing goes through a
// cell_editor on the current cell, and the next draw works out from these which columns fit. The
// caller's lines are replaced only on acceptance, when the grid could be written back.
constexpr int first_row = 3, visible_rows = 17;
constexpr int name_column = 1, name_width = 25;
// Names take columns 1 to 25, so the first criteria start in column 28.
constexpr int column_gap = 2, first_start = name_column + name_width + column_gap;
constexpr int narrowest_column = 10, widest_column = line_width - first_start;
constexpr std::uint32_t word_look = di_fld_centred | di_fld_blink;

// The first values are the indexes of the buttons in run and must keep their order; obey receives
// them mixed with the di_key values.
enum command { accept, new_criteria, correct, remove, left, right };

}  // namespace

// Of several conditions only the first is sure to show.
static int shown_length(const grid_cell& cell) {
    if (cell.empty()) return 0;
    // Several conditions need room for the marker and the two dots as well: "> 100" alone takes 5
    // columns, and 12 with others behind it.
    return text_columns(cell.front()) + (cell.size() > 1 ? static_cast<int>(cell_marker.size()) + 2 : 0);
}

static std::string shown_text(const grid_cell& cell, int width) {
    const std::string text = cell_text(cell);
    if (text_columns(text) <= width) return text;
    // "> 100[AND]< 500" in 12 columns keeps 10 and becomes "> 100[AND]..". A cut text never has
    // less than 2 columns of room, since columns are at least 10 wide.
    const auto room = static_cast<std::size_t>(std::min(shown_length(cell), width) - 2);
    return std::string(text_in_columns(text, room)) + "..";
}

namespace {

struct shown_column {
    int index, start, width;
    bool operator==(const shown_column&) const = default;
};

// The line callback of list holds a pointer to this object, so it must stay where it was built.
// The grid needs a row for each of the fields, because both are read with the same item number.
struct grid_screen {
    di_window* window;
    const field_table& fields;
    condition_grid grid;
    list_review list{.view = {.row = first_row, .column = name_column, .lines = visible_rows},
                     .width = line_width,
                     .count = static_cast<int>(fields.size()),
                     .line = [this](int row, int item) { draw_row(row, item); }};
    int column = 0, first_column = 0;
    std::vector<shown_column> shown{};
    bool changed = false, rows_stale = true;

    std::vector<shown_column> columns_from(int first) const;
    void draw_row(int row, int item) const;
    void draw_head() const;
    void define_review_area() const;
    void draw();
    void move_column(int step);
    bool follow_mouse();
    void edit(bool (cell_editor::*change)());
    std::optional<text_lines> condition() const;
    void obey(int key);
    std::optional<text_lines> run();
};

}  // namespace

std::vector<shown_column> grid_screen::columns_from(int first) const {
    std::vector<shown_column> columns;
    for (int index = first, start = first_start; index < criteria_columns; index++) {
        int width = narrowest_column;
        // The width so far is the lower bound, so it can only grow. All rows count, not just the
        // visible ones, and scrolling up or down therefore leaves the columns in place.
        for (const grid_row& row : grid) width = std::clamp(shown_length(row[index]), width, widest_column);
        // The first column is taken even if it fills the line, so the result is never empty and
        // callers can use its front and back.
        if (index > first && start + width + column_gap >= line_width) break;
        columns.push_back({index, start, width});
        start += width + column_gap;
    }
    return columns;
}

void grid_screen::draw_row(int row, int item) const {
    // A line without an item gets empty texts.
    const bool filled = item != no_item;
    disp_text_sz(window, di_fld_permanent, row, name_column, filled ? fields[item].marked_name() : "",
                 name_width);
    for (const auto& [index, start, width] : shown)
        disp_text_sz(window, di_fld_permanent, row, start, filled ? shown_text(grid[item][index], width) : "",
                     width);
}

void grid_screen::draw_head() const {
    constexpr int head_row = first_row - 1;
    disp_text(window, word_look, head_row, 2, "Field");
    for (const auto& [index, start, width] : shown) {
        // The OR stands in the gap before a column, so the first one shown has none.
        if (start > first_start) disp_text(window, word_look, head_row, start - 2, "OR");
        const std::uint32_t look = di_fld_centred | (index == column ? di_fld_reverse : di_fld_dim);
        disp_text(window, look, head_row, start + 1, text_format("Criteria%d", index + 1));
    }
    disp_text(window, word_look, first_row + visible_rows, first_start + shown.front().width / 2 - 2, "AND");
}

// Reads the places in shown, so draw has to set these first and call this again whenever they
// change.
void grid_screen::define_review_area() const {
    di_field* area = define_field(di_review_area, window, list.id, 0, visible_rows, line_width + 2, first_row,
                                  name_column - 1);
    clear_rev_marks();
    set_rev_mark(name_column, name_width);
    for (const shown_column& next : shown) set_rev_mark(next.start - 1, next.width + 1);
    store_rev_marks(area);
    activate_field(area, {});
}

void grid_screen::draw() {
    std::vector<shown_column> columns = columns_from(first_column);
    // If the current column is not among those that fit, the view starts again with it as the
    // first.
    if (column < first_column || column > columns.back().index) columns = columns_from(first_column = column);
    // The exchange stands first so that the flag is cleared even when the columns have changed
    // too.
    const bool full = std::exchange(rows_stale, false) || columns != shown;
    if (full) {
        shown = std::move(columns);
        disp_clear_area(window, first_row - 1, 0, visible_rows + 2, window->width, di_clear_all);
        define_review_area();
    }
    // The heading is drawn every time, because the highlighted column can change while the layout
    // stays the same.
    draw_head();
    rev_listw(window, list, full);
}

void grid_screen::move_column(int step) {
    const int wanted = column + step;
    // Adding the nine columns keeps the remainder from going negative: left from 0 gives 8, and
    // right from 8 gives 0. After such a jump the view starts at the new column; a step beyond the
    // right edge moves it by one.
    column = (wanted + criteria_columns) % criteria_columns;
    if (column != wanted)
        first_column = column;
    else if (column > shown.back().index)
        first_column++;
}

bool grid_screen::follow_mouse() {
    if (!mouse_select(window, list.view, list.count, list.width)) return false;
    // A click on a row but outside the criteria, such as on the name, selects the row and keeps
    // the column.
    for (const auto& [index, start, width] : shown)
        if (x_mouse_col >= start - 1 && x_mouse_col <= start + width) column = index;
    return true;
}

void grid_screen::edit(bool (cell_editor::*change)()) {
    cell_editor editor{grid[list.view.current][column], fields[list.view.current], fields};
    // Must be determined before the change, which can alter the number of conditions.
    const bool from_part_list = editor.cell.size() > 1 && change != &cell_editor::add;
    if (!(editor.*change)()) return;
    changed = rows_stale = true;
    if (from_part_list) first_column = column;
}

// None after a message: the user stays in the grid.
std::optional<text_lines> grid_screen::condition() const {
    std::optional<text_lines> lines = condition_of(grid, fields);
    if (!lines) tell_user(builder_text::too_many_criteria);
    return lines;
}

void grid_screen::obey(int key) {
    switch (key) {
        case new_criteria: edit(&cell_editor::add); break;
        case correct:
        case di_key_close: edit(&cell_editor::correct); break;
        case di_key_lookup:
            if (follow_mouse()) edit(&cell_editor::correct);
            break;
        case remove: edit(&cell_editor::remove); break;
        case left:
        case di_key_left: move_column(-1); break;
        case right:
        case di_key_right: move_column(1); break;
        case di_key_mouse_select: follow_mouse(); break;
        default: scroll_list(list.view, list.count, key);
    }
}

std::optional<text_lines> grid_screen::run() {
    menu_button buttons[] = {button(builder_text::accept_label, 22, 17), button(builder_text::new_criteria),
                             button(builder_text::correct_label),        button(builder_text::delete_choice),
                             button(builder_text::left_choice),          button(builder_text::right_choice)};
    for (;;) {
        draw();
        int key = di_get_mode_arrow(window, buttons, 0, true, 0);
        if (key == di_key_cancel || key == di_key_timeout) {
            // Without changes leaving asks nothing. "Yes" goes on as if accept had been pressed,
            // so it too can end back in the grid when the condition takes too many lines.
            const int answer = changed ? confirm(text_of(builder_text::save_question), true) : confirm_no;
            if (answer == confirm_no || must_backout) return std::nullopt;
            if (answer == confirm_cancel) continue;
            key = accept;
        }
        if (key != accept)
            obey(key);
        else if (std::optional<text_lines> lines = condition())
            return lines;
    }
}

bool wiz_where(text_lines& lines, field_table& fields) {
    const window_owner window = open_full_window();
    if (!window) return false;
    disp_text(window.get(), title_look, 0, 27, text_of(builder_text::where_wizard_title));
    // Comes before the screen is built, because it can add rows to fields and the list takes its
    // count from there. Those rows stay in the table even if the user then cancels.
    std::optional<condition_grid> grid = grid_of(lines, fields);
    if (!grid) {
        tell_user(builder_text::too_complex);
        return false;
    }
    grid_screen screen{window.get(), fields, std::move(*grid)};
    const std::optional<text_lines> accepted = screen.run();
    if (accepted) lines = *accepted;
    return accepted.has_value();
}

}  // namespace zorenq
