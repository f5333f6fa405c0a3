// The workstation client's back end, as the display interface calls it, and its operations on whole windows.
#include "display/client/protocol.h"
#include "display/internal.h"

constexpr std::uint32_t reserved_window_ids = 10;  // the main window has 0
static std::uint32_t di_serv_win_count = reserved_window_ids;

// To the client 0 is the main window, so it must hear nothing about a window that it doesn't have yet.
static bool is_on_client(const di_window* window) {
    return window->client_id != 0 || window == main_win;
}

static void di_serv_window_tag(di_window* window) {
    if (!window->tag.empty()) di_serv_begin("tw").put_int(window->client_id, 'I').end_msg(window->tag);
}

static void create_window(di_window* window, di_text title) {
    window->client_id = ++di_serv_win_count;
    di_serv_begin("cw")
        .put_int(window->client_id, 'I')
        .put_nonzero(window->style, 'F')
        .put_nonzero(window->foreground, 'C')
        .put_nonzero(window->background, 'B')
        .put_nonzero(window->col, 'X')
        .put_nonzero(window->row, 'Y')
        .put_int_if(window->client_value > 0, window->client_value, 'D')
        .put_int(window->width, 'W')
        .put_int(window->height, 'H')
        .put_int_if(window->parent, window->parent ? window->parent->client_id : 0, 'P')
        .put_int_if(!window->tag.empty(), 1, 'A')
        .end_msg(title);
}

static void di_serv_upd_win(di_window* window, int mode, std::uint32_t bits, int row, int col,
                            di_text title) {
    const bool moved = (row >= 0 && row != window->row) || (col >= 0 && col != window->col);
    if (row >= 0) window->row = di_cells(window->row_fp = row);
    if (col >= 0) window->col = di_cells(window->col_fp = col);
    if (!is_on_client(window) || (!moved && !bits && !title.given())) return;
    di_serv_begin("uw")
        .put_int(window->client_id, 'I')
        .put_nonzero(bits, 'F')
        .put_int_if(bits && (mode & di_upd_clear_bits), 1, 'T')
        .put_int_if(moved, window->col, 'X')
        .put_int_if(moved, window->row, 'Y')
        .end_msg(title);
}

static void di_serv_dest_win(di_window* window) {
    if (window->client_id >= reserved_window_ids)
        di_serv_begin("dw").put_int(window->client_id, 'I').end_msg();
    di_serv_flush();
}

static void di_serv_clear_area(di_window* window, double row, double col, double rows, double cols, int mode,
                               std::uint16_t foreground, std::uint16_t background) {
    if (!is_on_client(window)) return;
    di_serv_begin("xw")
        .put_int(window->client_id, 'I')
        .put_nonzero(mode < 0 ? di_clear_fields : mode, 'F')
        .put_real(col, 'X')
        .put_real(row, 'Y')
        .put_real(cols, 'W')
        .put_real(rows, 'H')
        .put_nonzero(foreground, 'C')
        .put_nonzero(background, 'B')
        .end_msg();
}

static void di_serv_set_message(std::string_view text) {
    di_serv_begin("ns7F").put_int_if(!text.empty(), 1, 'H').end_msg(text);  // 1: shown, and no error
}

static void di_serv_notify_mail(int kind) {
    di_serv_begin("nm").put_int_if(kind == 0, 1, 'F').put_int_if(kind == 2, 2, 'F').end_msg();
    di_serv_flush();
}

static void di_serv_cursor_create(di_window* window) {
    di_serv_begin("cc").put_int(window->client_id, 'P').end_msg();
}

static void di_serv_cursor_dest(di_window* window) {
    di_serv_begin("dc").put_int(window->client_id, 'P').end_msg();
}

static void di_serv_cursor_pos(di_window* window, int row, int col) {
    di_serv_begin("mc").put_int(window->client_id, 'P').put_int(row, 'Y').put_int(col, 'X').end_msg();
}

int di_serv_act_win(di_window* window, std::string_view title) {
    if (!window->client_id) {
        if (window == main_win) return -1;
        // The client places a window by its tag, so it is shown only when that has come.
        create_window(window, window->tag.empty() ? di_text(title) : di_text());
        if (window->tag.empty()) return 0;
        di_serv_window_tag(window);
    }
    di_serv_begin("aw").put_int(window->client_id, 'I').end_msg(title);
    return 0;
}

const di_back_end_operations di_client_back_end = {
    .start = di_serv_start,
    .end = di_serv_end,
    .suspend = di_serv_tmp_end,
    .resize = nullptr,
    .activate_window = di_serv_act_win,
    .update_window = di_serv_upd_win,
    .destroy_window = di_serv_dest_win,
    .tag_window = di_serv_window_tag,
    .activate_field = di_serv_act_fld,
    .update_field = di_serv_upd_fld,
    .destroy_field = di_serv_dest_fld,
    .field_help = di_serv_fld_hlp,
    .clear_area = di_serv_clear_area,
    .scroll = [](di_window* window, int first_row, int last_row,
                 int up) { di_serv_rev_scroll(window, nullptr, first_row, last_row, up); },
    .move_cursor = nullptr,
    .refresh = nullptr,
    .refresh_all = nullptr,
    .clear_on_refresh = nullptr,
    .flush = di_serv_flush,
    .terminal_cursor = nullptr,
    .set_terminal_cursor = nullptr,
    .input_field = di_serv_input,
    .input_grid_column = di_serv_input_col,
    .input_char = di_serv_input_char,
    .button = di_serv_button,
    .check_box = di_serv_check_box,
    .field_text = di_serv_get_fld_text,
    .current_review_row = di_serv_rev_curr,
    .highlight_grid_row = di_serv_rev_hilite_row,
    .scroll_review = di_serv_rev_scroll,
    .clear_review = di_serv_rev_clear,
    .set_scroll_bar = di_serv_set_scroll_bar,
    .set_message = di_serv_set_message,
    .notify_mail = di_serv_notify_mail,
    .show_sort_order = di_serv_col_sort_order,
    .create_cursor = di_serv_cursor_create,
    .destroy_cursor = di_serv_cursor_dest,
    .place_cursor = di_serv_cursor_pos,
};
