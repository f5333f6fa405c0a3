// The character back end's fields: drawn into their window's body, moved, read back and removed.
#include <algorithm>
#include <cstring>

#include "curses/extras.h"
#include "display/character/character.h"
#include "display/client/client_styles.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"

constexpr int widest_field = 132;
constexpr std::uint32_t data_text_flags = di_fld_any_frame | di_fld_permanent;
constexpr std::uint32_t no_data_area = 0x0008;
constexpr std::uint32_t double_box = 0x2 | 0x4;
constexpr cell data_cell = A_DATA_AREA | A_ALTCHARSET;

static bool has_area(const di_field* field) {
    return field->type == di_input_field || field->type == di_text_field || field->type == di_button_field;
}

static bool is_vertical_line(cell character) {
    return character == ACS_VLINE || character == ACS_DVLINE;
}

// The data cells right of a drawn field take its attributes, so that the terminal closes the border.
static void spread_data_area(WINDOW* body, int row, int col, cell attributes) {
    if (attributes == (data_cell | A_UNDERLINE)) return;
    for (; col < body->cols; col++) {
        cell beside = body->line[row][col];
        if (!(beside & A_DATA_AREA) || (beside & A_LEFT_BORDER) || (beside & A_ATTRIBUTES) == attributes)
            return;
        put_cell(body, row, col, attributes | (beside & ~A_ATTRIBUTES));
    }
}

static void draw_text(di_field* field, std::string_view text) {
    if (field->type == di_input_field && field->height > 1) {
        field->text = text;
        draw_text_field(field, text);
        return;
    }
    draw_field_line(field->window->body, field->row, shown_col(field), shown_width(field), text,
                    map_curses_attr(field->flags, field->type));
}

static void draw_box(const di_field* field, int style) {
    int bottom = field->row + std::max<int>(field->height, 1) - 1;
    int right = field->col + std::max<int>(field->width, 1) - 1;
    WINDOW* body = field->window->body;
    di_curses_draw_box(body, field->row, std::min(bottom, body->lines - 1), field->col,
                       std::min(right, body->cols - 1), style | box_top | box_left | box_right | box_bottom);
}

// A hidden window appears with its first field, frame and body at once.
static void show_window(di_window* window) {
    if (!(window->style & di_win_hidden)) return;
    window->style &= ~di_win_hidden;
    if (window->frame) {
        overwrite(window->body, window->frame);
        touchwin(window->frame);
        wrefresh(window->frame);
    }
    touchwin(window->body);
    wrefresh(window->body);
}

// The cells that a field covers, to be put down elsewhere.
static std::vector<cell> take_cells(const di_field* field) {
    const cell* line = field->window->body->line[field->row];
    return {line + shown_col(field), line + shown_col(field) + shown_width(field)};
}

static void move_field(di_field* field, int row, int col) {
    WINDOW* body = field->window->body;
    std::vector<cell> cells;
    if (has_area(field) && field->row < body->lines && shown_width(field) > 0) {
        cells = take_cells(field);
        std::uint32_t flags = field->flags;
        di_curses_dest_fld(field, 0);
        field->flags = flags;
    }
    field->row = static_cast<std::uint8_t>(std::min(row, 255));
    field->col = static_cast<std::uint8_t>(std::min(col, 255));
    field->row_fp = row;
    field->col_fp = col;
    if (field->row >= body->lines) return;
    int width = std::min(shown_width(field), static_cast<int>(cells.size()));
    for (int i = 0; i < width; i++) put_cell(body, field->row, shown_col(field) + i, cells[i]);
}

// With data borders a list's rows are made of data cells, from its first column on.
static const di_field* list_around(const di_window* window, int row, int col, int last_row, int last_col) {
    for (auto& field : window->fields) {
        if (field->type == di_review_area && row >= field->row && last_row < field->row + field->height &&
            col >= field->col && last_col < field->col + field->width)
            return field.get();
    }
    return nullptr;
}

cell map_curses_attr(std::uint32_t flags, di_field_type type) {
    cell attributes = 0;
    if (flags & (di_fld_highlighted | di_fld_reverse)) attributes |= A_REVERSE;
    if (flags & di_fld_underline) attributes |= A_UNDERLINE;
    if (flags & di_fld_blink) attributes |= A_BLINK;
    if (flags & di_fld_bold) {
        attributes |= A_BOLD;
    } else if (flags & di_fld_dim) {
        attributes |= A_DIM;
    }
    if (!_draw_data_borders) return attributes;
    if (type == di_text_field) return flags & data_text_flags ? attributes | data_cell : attributes;
    return flags & no_data_area ? attributes : attributes | A_DATA_AREA;
}

int shown_col(const di_field* field) {
    int col = field->col;
    if (field->flags & di_fld_aligned) {
        if (field->flags & di_fld_right) {
            col -= field->width - 1;
        } else if (field->flags & di_fld_centred) {
            col -= field->width / 2;
        }
    }
    return std::max(col, 0);
}

int shown_width(const di_field* field) {
    int room = field->window->body->cols - shown_col(field);
    return std::clamp(std::min<int>(field->width, room), 0, widest_field);
}

std::string text_on_screen(const WINDOW* window, int row, int col, int width) {
    std::string text;
    if (row >= window->lines) return text;
    for (int end = std::min<int>(col + width, window->cols); col < end; col++)
        append_character(text, window->line[row][col]);
    return text;
}

void draw_field_line(WINDOW* body, int row, int col, int width, std::string_view text, cell attributes) {
    if (width <= 0 || row >= body->lines) return;
    cell before = body->line[row][col];
    wmove(body, row, col);
    wattrset(body, attributes);
    text = text_in_columns(text, static_cast<std::size_t>(width));
    waddstr(body, text);
    for (int i = text_columns(text); i < width; i++) waddch(body, ' ');
    wattrset(body, 0);
    if (!_draw_data_borders || !(body->line[row][col] & A_DATA_AREA)) return;
    cell drawn = body->line[row][col] & A_ATTRIBUTES & ~A_LEFT_BORDER;
    if (!(before & A_DATA_AREA) || (before & A_LEFT_BORDER))
        put_cell(body, row, col, body->line[row][col] | A_LEFT_BORDER);
    spread_data_area(body, row, col + width, drawn);
}

di_field* di_curses_act_fld(di_field* field, di_text text) {
    di_window* window = field->window;
    if (!window->body) di_curses_act_win(window, {});
    if (!window->body) return nullptr;
    switch (field->type) {
        case di_input_field:
            if (text.given()) field->text = text.substr(0, text.find_last_not_of(' ') + 1);
            [[fallthrough]];
        case di_text_field:
            if (text.given()) draw_text(field, text);
            break;
        case di_button_field:
            if (text.given()) draw_button(field, text);
            break;
        case di_box_field: draw_box(field, field->flags & double_box ? box_double : 0); break;
        case di_review_area:
            di_curses_clear_area(window, field->row, field->col, field->height, field->width);
            break;
        case di_data_grid:
            message_str("Data grids currently not supported by dumb terminals - ABORTING");
            tidy_up(-1);
        default: break;
    }
    show_window(window);
    return field;
}

di_field* di_curses_upd_fld(di_field* field, int, std::uint32_t bits, int row, int col, di_text text) {
    WINDOW* body = field->window->body;
    if (!body) return field;
    if (row >= 0 && col >= 0 && field->width > 0) move_field(field, row, col);
    std::string shown;
    if (bits && !text.given() && field->type == di_button_field) {
        draw_button(field, {});
    } else if (bits && !text.given() && has_area(field)) {
        shown = field->type == di_input_field  // which may hold more than it shows
                    ? field->text
                    : text_on_screen(body, field->row, shown_col(field), shown_width(field));
        text = shown;
    }
    if (text.given()) di_curses_act_fld(field, text);
    return field;
}

int di_curses_dest_fld(di_field* field, int keep) {
    WINDOW* body = field->window->body;
    if (!body) return -1;
    if (keep) return 0;
    bool takes_text = field->type == di_input_field || field->type == di_text_field;
    if (takes_text && (field->flags & di_fld_permanent)) {
        field->flags &= ~(di_fld_attributes | di_fld_dim);
        draw_text(field, "");
    } else if (has_area(field)) {
        int rows = field->type == di_input_field ? std::max<int>(field->height, 1) : 1;
        for (int row = field->row; row < field->row + rows; row++)
            if (row < body->lines && shown_width(field) > 0) {
                wmove(body, row, shown_col(field));
                for (int i = 0; i < shown_width(field); i++) put_cell(body, row, shown_col(field) + i, BLANK);
            }
    } else if (field->type == di_box_field) {
        draw_box(field, box_blank);
    }
    return 0;
}

int di_curses_clear_area(di_window* window, int row, int col, int rows, int cols) {
    WINDOW* body = window->body;
    if (!body) return -1;
    row = std::max(row, 0);
    col = std::max(col, 0);
    if (rows <= 0 || rows > body->lines) rows = body->lines;
    if (cols <= 0 || cols > body->cols) cols = body->cols;
    int end_row = std::min<int>(row + rows, body->lines), end_col = std::min<int>(col + cols, body->cols);
    if (row >= end_row || col >= end_col) return 0;

    const di_field* list =
        _draw_data_borders ? list_around(window, row, col, end_row - 1, end_col - 1) : nullptr;
    int data_col = end_col;
    if (list) data_col = list->column_marks.empty() ? 1 : static_cast<unsigned char>(list->column_marks[0]);
    bool marked = list && !list->column_marks.empty();
    // The window's own frame line stays.
    if (is_vertical_line(body->line[row][col])) {
        if (end_col == body->cols) end_col--;
        col++;
        if (marked && col == 1) col = 2;
    } else if (marked && col == 0) {
        col = 1;
    }
    for (; row < end_row; row++) {
        for (int at = col; at < end_col; at++)
            put_cell(body, row, at, at < data_col ? BLANK : BLANK | data_cell);
        if (!marked) continue;
        for (unsigned char mark : list->column_marks)
            if (mark < end_col) put_cell(body, row, mark, body->line[row][mark] | A_LEFT_BORDER);
    }
    return 0;
}

int di_curses_get_fld_text(di_field* field, std::span<char> buffer) {
    if (buffer.empty()) return 0;
    if (field->type == di_input_field) {
        std::size_t count = std::min(field->text.size(), buffer.size());
        std::copy_n(field->text.begin(), count, buffer.begin());
        return static_cast<int>(count);
    }
    if (!has_area(field) || !field->window->body) return 0;
    std::string text = text_on_screen(field->window->body, field->row, shown_col(field), shown_width(field));
    text.resize(std::min(text.size(), buffer.size() - 1));
    *std::copy(text.begin(), text.end(), buffer.begin()) = '\0';
    return 0;
}

void di_curses_upd_rev(di_field* review, int row) {
    WINDOW* body = review->window->body;
    if (!body || row < 0 || row >= body->lines) return;
    int col = std::max(review->col - 1, 0);
    if (is_vertical_line(body->line[row][col]) && body->cols > 1) col = 1;
    put_cell(body, row, col, row == review->current_row ? ACS_DIAMOND : BLANK);
}
