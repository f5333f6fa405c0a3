// Fields and the rows of lists on the workstation client. The text that it shows in a one-line field is
// remembered, and not sent again.
#include <algorithm>

#include "display/client/protocol.h"
#include "display/internal.h"
#include "lib/text.h"

constexpr std::uint8_t no_row = 255;  // as the cached row: what the client shows isn't known

static di_text without_alignment_blanks(const di_field& field, di_text text) {
    if (text.given() && (field.flags & di_fld_right))
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    return text;
}

// The text when the client must be told it, else none.
static di_text text_to_send(di_field* field, di_text text, bool always) {
    text = without_alignment_blanks(*field, text);
    if (!text.given() || field->height_fp > 1 || !field->images.empty() || !field->column_marks.empty())
        return text;
    if (!always && di_serv_same_data(field, text, field->row)) return {};
    di_serv_keep_text(field, text, field->row);
    return text;
}

static bool is_picture_button(const di_field& field) {
    return field.type == di_button_field && !field.images.empty();
}

// Ends a message with the field's text, or with its pictures. The client takes what stands behind a button's
// first TAB for pictures, from wherever that says.
static void di_serv_fld_extra(di_serv_message& message, const di_field& field, di_text text) {
    constexpr std::size_t button_states = 5;
    if (field.type == di_bitmap_field && !field.images.empty() && !field.images[0].empty())
        return message.end_msg(field.images[0]);
    const bool has_pictures = is_picture_button(field);
    if (!has_pictures && (field.type != di_button_field || !text.given())) return message.end_msg(text);
    std::string parts(before_nul(text));
    std::ranges::replace(parts, '\t', ' ');
    if (!has_pictures) return message.end_msg(parts);
    for (std::size_t state = 1; state <= button_states; state++)  // the first is the file's name
        parts += '\t' + (state < field.images.size() ? field.images[state] : "");
    if (field.extra_value > 0) parts += '\t' + std::to_string(field.extra_value);  // where the text stands
    message.end_msg_as_is(parts);
}

static std::uint32_t grid_id_of(const di_field& column) {
    if (column.type != di_grid_column) return 0;
    for (const auto& field : column.window->fields)
        if (field->type == di_data_grid && field->key == column.grid_key) return field->client_id;
    return 0;
}

static void di_serv_send_rev_marks(const di_field& review) {
    for (std::size_t i = 1; i < review.column_marks.size(); i++)  // the first column needs no line
        di_serv_begin("rm")
            .put_int(static_cast<unsigned char>(review.column_marks[i]), 'X')
            .put_int_if(i == 1, review.client_id, 'I')
            .put_int_if(i == 1, review.window->client_id, 'P')
            .end_msg();
    di_serv_begin("rm").end_msg();
}

static void create_field(di_field* field, di_text text) {
    const bool known_by_key = field->key == di_ok_button_key || field->key == di_cancel_button_key;
    field->client_id = known_by_key ? field->key : ++field->window->field_counter;
    di_serv_message message = di_serv_begin("cf");
    message.put_int(field->client_id, 'I')
        .put_real(field->col_fp, 'X')
        .put_real(field->row_fp, 'Y')
        .put_real(field->width_fp, 'W');
    if (!di_same(field->height_fp, 1)) message.put_real(field->height_fp, 'H');
    message.put_int(field->flags, 'F')
        .put_nonzero(is_picture_button(*field) ? 0 : field->extra_value, 'E')
        .put_int_if(field->type != di_text_field, field->type, 'T')
        .put_nonzero(field->size_percent == 100 ? 0 : field->size_percent, 'S')
        .put_nonzero(field->foreground, 'C')
        .put_nonzero(field->background, 'B')
        .put_nonzero(field->window->client_id, 'P')
        .put_nonzero(field->extra_byte, 'A')
        .put_nonzero(grid_id_of(*field), 'M');
    di_serv_fld_extra(message, *field, text_to_send(field, text, false));
    if (field->type == di_review_area && !field->column_marks.empty()) di_serv_send_rev_marks(*field);
}

// True when the coordinate was given and is new.
static bool move_to(double& place, std::uint8_t& in_cells, double wanted) {
    if (wanted < 0 || di_same(place, wanted)) return false;
    place = wanted;
    in_cells = di_cells(wanted);
    return true;
}

// Other texts stand in the grid's rows now.
static void forget_column_texts(const di_window& window, const di_field* grid) {
    for (const auto& field : window.fields)
        if (grid && field->type == di_grid_column && field->grid_key == grid->key) field->cached_row = no_row;
}

static di_serv_message begin_rows(std::string_view command, int first_row, int last_row) {
    return di_serv_begin(command)
        .put_int_if(first_row >= 0, first_row, 'F')
        .put_int_if(last_row >= 0, last_row, 'T');
}

di_serv_message di_serv_begin_for(std::string_view command, const di_field& field) {
    return di_serv_begin(command).put_int(field.client_id, 'I').put_int(field.window->client_id, 'P');
}

void di_serv_keep_text(di_field* field, std::string_view text, int row) {
    field->cached_row = no_row;  // stays when the text is too long to keep
    di_serv_fld_data(field, text, row);
}

di_field* di_serv_act_fld(di_field* field, di_text text, int focus) {
    di_window* const window = field->window;
    if (!window->client_id) di_serv_act_win(window, "");
    if (!field->client_id) {
        create_field(field, text);
    } else if (text.given()) {
        di_serv_upd_fld(field, 0, 0, -1, -1, 0, 0, text);
    }
    if (focus) {
        di_serv_begin("af").put_int(field->client_id, 'I').put_nonzero(window->client_id, 'P').end_msg();
        window->current_field = field;
    }
    return field;
}

di_field* di_serv_upd_fld(di_field* field, int mode, std::uint32_t bits, double row, double col,
                          std::uint16_t foreground, std::uint16_t background, di_text text) {
    const bool other_row = move_to(field->row_fp, field->row, row);
    const bool moved = move_to(field->col_fp, field->col, col) || other_row;
    if (!field->client_id) return field;
    text = text_to_send(field, text, mode & di_upd_resend);
    if (!moved && !bits && !foreground && !background && !text.given()) return field;
    di_serv_message message = di_serv_begin_for("uf", *field);
    message.put_nonzero(bits, 'F').put_int_if(bits && (mode & di_upd_clear_bits), 1, 'T');
    if (moved) message.put_real(field->col_fp, 'X').put_real(field->row_fp, 'Y');
    message.put_nonzero(foreground, 'C').put_nonzero(background, 'B');
    if (text.given()) {
        di_serv_fld_extra(message, *field, text);
    } else {
        message.end_msg();
    }
    return field;
}

void di_serv_dest_fld(di_field* field, int flag) {
    if (!flag && field->client_id) di_serv_begin_for("df", *field).end_msg();
}

int di_serv_fld_hlp(di_field* field, di_text text) {
    if (field->client_id) di_serv_begin_for("hf", *field).end_msg(text);
    return 0;
}

void di_serv_col_sort_order(di_field* column, int order) {
    enum { ascending = 1, descending };
    if (column->client_id)
        di_serv_begin_for("uf", *column).put_int(order > 0 ? ascending : descending, 'S').end_msg();
}

// --- rows ---

void di_serv_rev_curr(di_field* review, int row) {
    di_serv_begin("rc")
        .put_int_if(row >= 0, row, 'Y')
        .put_int(review->client_id, 'I')
        .put_int(review->window->client_id, 'P')
        .end_msg();
}

void di_serv_rev_hilite_row(di_field* grid, int row, int flag) {
    if (row < 0) return;
    di_serv_begin("rh")
        .put_int(row, 'Y')
        .put_int(grid->client_id, 'I')
        .put_int(grid->window->client_id, 'P')
        .put_int_if(flag, 1, 'S')
        .end_msg();
}

void di_serv_rev_scroll(di_window* window, di_field* review, int first_row, int last_row, int up) {
    begin_rows("rs", first_row, last_row)
        .put_int_if(!up, 1, 'S')
        .put_int(window->client_id, 'P')
        .put_nonzero(review ? review->client_id : 0, 'I')
        .end_msg();
    forget_column_texts(*window, review);
}

void di_serv_rev_clear(di_window* window, di_field* review, int first_row, int last_row) {
    begin_rows("rx", first_row, last_row)
        .put_int(window->client_id, 'P')
        .put_int(review->client_id, 'I')
        .end_msg();
    forget_column_texts(*window, review);
}

void di_serv_set_scroll_bar(di_window*, di_field* review, int position) {
    di_serv_begin("rt").put_nonzero(review ? review->client_id : 0, 'I').put_int(position, 'H').end_msg();
}
