// Finding a window's fields again, and the texts they hold.
#include "display/internal.h"
#include "lib/text.h"

di_field* find_field(di_window* window, di_field_type type, di_key key, int row, int col) {
    return find_field_fp(window, type, key, row, col, 0, 0, 0);
}

di_field* find_field_ex(di_window* window, di_field_type type, di_key key, int row, int col, int height,
                        int width, std::uint32_t flags) {
    return find_field_fp(window, type, key, row, col, height, width, flags);
}

di_field* find_field_fp(di_window* window, di_field_type type, di_key key, double row, double col,
                        double height, double width, std::uint32_t flags) {
    if (!window && !(window = di_get_std_win())) return nullptr;
    if (col >= 0) col = std::max(di_aligned_col(flags, col, width), 0.0);
    if (di_goes_to_message_line(window, row)) {
        window = _msg_win;
        row = 0;
    }
    const std::uint32_t mask = di_compared_flags(type);
    di_field* key_match = nullptr;
    for (std::size_t i = window->fields.size(); i-- > 0;) {
        di_field* field = window->fields[i].get();
        if ((key && field->key != key) || (type && field->type != type)) continue;
        if (key && !key_match && (!(field->flags & di_fld_permanent) || field->type == di_grid_column))
            key_match = field;
        if ((flags & mask) && (field->flags & mask) != (flags & mask)) continue;
        if ((height && !di_same(field->height_fp, height)) || (width && !di_same(field->width_fp, width)))
            continue;
        if (row < 0 || col < 0 || (di_same(field->row_fp, row) && di_same(field->col_fp, col))) return field;
    }
    return key_match;
}

di_field* di_find_column(di_window* window, di_key grid_key, int col) {
    if (!window && !(window = di_get_std_win())) return nullptr;
    for (const auto& field : window->fields) {
        if (field->type == di_grid_column && field->grid_key == grid_key && field->col <= col &&
            col < field->col + std::max<int>(field->width, 1))
            return field.get();
    }
    return nullptr;
}

void di_col_sort_order(di_field* field, int order) {
    if (field && order) di_tell(&di_back_end_operations::show_sort_order, field, order);
}

int di_get_field_text(di_field* field, std::span<char> buffer) {
    if (buffer.empty()) return 0;
    buffer[0] = 0;
    const bool holds_text = field && (field->type == di_input_field || field->type == di_text_field ||
                                      field->type == di_button_field);
    if (_batched || !holds_text || !di_back_end().field_text) return 0;
    return di_back_end().field_text(field, buffer);
}

std::string di_get_field_text(di_field* field) {
    std::string text;
    for (std::size_t size = 1024;; size *= 4) {
        text.assign(size, '\0');
        di_get_field_text(field, text);
        text.resize(std::min(text.find('\0'), size));
        if (text.size() + 1 < size || size > 0xFFFF) return text;
    }
}

static bool stores_text(const di_field& field) {
    return field.height <= 1 && field.height_fp <= 1 && field.column_marks.empty() && field.images.empty();
}

void di_serv_fld_data(di_field* field, di_text text, int row) {
    if (!text.given() || !stores_text(*field)) return;
    const std::string_view kept = without_trailing_blanks(text);
    if (kept.size() > 255) return;
    field->text = kept;
    field->cached_row = static_cast<std::uint8_t>(row);
}

bool di_serv_same_data(const di_field* field, di_text text, int row) {
    if (!text.given() || field->height >= 2) return true;
    return field->cached_row == static_cast<std::uint8_t>(row) &&
           field->text == without_trailing_blanks(text);
}
