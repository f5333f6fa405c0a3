// Clearing areas of a window and scrolling its rows: what happens to the fields in them, and to the screen.
#include "display/internal.h"

#include "display/client/client_styles.h"
#include "display/scrolling.h"
#include "display/widgets/review_list.h"

void disp_clear(di_window* window) {
    if (_batched || (!window && !(window = std_win))) return;
    const bool had_fields = !window->fields.empty();
    while (!window->fields.empty()) destroy_field(window->fields.front().get(), zorclient_mode ? -1 : 0);
    window->cursor_row = window->cursor_col = 0;
    if (had_fields)
        di_tell(&di_back_end_operations::clear_area, window, 0, 0, 0, 0, di_clear_all, di_default_colour,
                di_default_colour);
}

void disp_clear_area(di_window* window, int row, int col, int rows, int cols, int mode) {
    disp_clear_area_fp(window, row, col, rows, cols, mode, 0, 0);
}

void disp_clear_area_ex(di_window* window, int row, int col, int rows, int cols, int mode,
                        std::uint16_t foreground, std::uint16_t background) {
    disp_clear_area_fp(window, row, col, rows, cols, mode, foreground, background);
}

namespace {

struct area {
    double row, col, rows, cols;

    bool whole_window() const {
        return di_same(row, 0) && di_same(col, 0) && di_same(rows, 0) && di_same(cols, 0);
    }
};

}  // namespace

static bool is_scrolling(int mode) {
    constexpr int first_scroll_mode = 10;
    return mode >= first_scroll_mode;
}

static bool is_box(const di_field& field) {
    return field.type == di_box_field || field.type == di_area_field;
}

static bool lies_in(const di_field& field, const area& cleared, int mode) {
    if (field.type == di_grid_column) return false;
    if (is_scrolling(mode) && field.type == di_review_area) return false;  // its rows scroll, it stays
    if (cleared.whole_window()) return true;
    if (di_cmp_fp(field.row_fp, cleared.row) < 0 ||
        di_cmp_fp(field.row_fp + field.height_fp, cleared.row + cleared.rows) > 0)
        return false;
    const double left = field.col_fp, right = left + field.width_fp, end = cleared.col + cleared.cols;
    if (di_cmp_fp(left, cleared.col) >= 0 && di_cmp_fp(right, end) <= 0) return true;
    if (mode > 0 || is_box(field) || !(field.flags & di_fld_permanent)) return false;
    return di_cmp_fp(right, cleared.col) > 0 && di_cmp_fp(left, end) < 0;
}

// Mode 0 keeps what data is shown in: inputs, data texts, permanent fields, lists.
static bool is_kept_empty(const di_field& field) {
    if (field.type == di_button_field || field.type == di_bitmap_field || is_box(field)) return false;
    return field.type != di_text_field || (field.flags & (di_fld_any_frame | di_fld_permanent));
}

static void empty_field(di_field* field, std::uint16_t foreground, std::uint16_t background) {
    if (zorclient_mode) {
        field->foreground = field->background = 0;
        field->flags &= ~di_fld_attributes;
        field->text.clear();
    } else if (field->type != di_review_area && field->type != di_data_grid) {
        update_field_fp(field, di_upd_clear_bits, di_fld_attributes, -1, -1, foreground, background, "");
    }
}

static void destroy_grid_columns(const di_field& grid) {
    auto& fields = grid.window->fields;
    for (std::size_t i = fields.size(); i-- > 0;)
        if (fields[i]->type == di_grid_column && fields[i]->grid_key == grid.key)
            destroy_field(fields[i].get());
}

void disp_clear_area_fp(di_window* window, double row, double col, double rows, double cols, int mode,
                        std::uint16_t foreground, std::uint16_t background) {
    if (_batched || (!window && !(window = std_win))) return;
    if (!foreground) foreground = di_default_colour;
    if (!background) background = di_default_colour;
    const area cleared{row, col, rows, cols};
    std::vector<di_field*> inside;
    for (const auto& field : window->fields)
        if (lies_in(*field, cleared, mode)) inside.push_back(field.get());
    for (di_field* field : inside) {
        if (mode == di_clear_texts && is_kept_empty(*field)) {
            empty_field(field, foreground, background);
            continue;
        }
        if (mode != di_clear_texts && field->type == di_data_grid) destroy_grid_columns(*field);
        destroy_field(field);
    }
    const bool on_client = zorclient_mode && !is_scrolling(mode) && !inside.empty();
    const bool on_terminal =
        !zorclient_mode && (is_scrolling(mode) || (mode == di_clear_all && !inside.empty()));
    if (on_client || on_terminal)
        di_tell(&di_back_end_operations::clear_area, window, row, col, rows, cols, mode, foreground,
                background);
}

// Moves the fields that stand on a row within the columns, with what they show.
static void move_row(di_window* window, int row, int step, int first_col, int last_col, bool grids_too) {
    std::vector<di_field*> moved;
    for (const auto& field : window->fields) {
        const bool stays = field->type == di_review_area || (field->type == di_data_grid && !grids_too);
        if (field->row == row && !stays && field->col >= first_col && field->col <= last_col)
            moved.push_back(field.get());
    }
    for (di_field* field : moved) {
        if (zorclient_mode) {
            field->row = static_cast<std::uint8_t>(row + step);
            field->row_fp = row + step;
        } else {
            update_field(field, 0, 0, row + step, field->col, {});
        }
    }
}

void di_scroll_fields(di_window* window, int first_row, int last_row, bool up, int first_col, int last_col,
                      bool grids_too) {
    if (up) {
        for (int row = first_row + 1; row <= last_row; row++)
            move_row(window, row, -1, first_col, last_col, grids_too);
    } else {
        for (int row = last_row - 1; row >= first_row; row--)
            move_row(window, row, 1, first_col, last_col, grids_too);
    }
}

void disp_scroll(di_window* window, int first_row, int last_row, int up) {
    if (_batched || (!window && !(window = std_win))) return;
    disp_clear_area(window, up ? first_row : last_row, 0, 1, window->width, di_clear_scroll);
    di_scroll_fields(window, first_row, last_row, up != 0, 0, 255, false);
    di_tell(&di_back_end_operations::scroll, window, first_row, last_row, up);
    disp_clear_area(window, up ? last_row : first_row, 0, 1, window->width, di_clear_scroll);
    disp_set_scroll_bar(window, nullptr, 50);
}
