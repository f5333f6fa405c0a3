// The key codes that every input call returns, whatever terminal or client the user sits at.
#pragma once

// 1 to 255 are editing keys and characters. A hot key chosen on the workstation client is the key's value
// with bit 0x8000 set, sign-extended: -32768 to -16385.
enum di_key_code : int {
    di_key_enter = 0,
    di_key_cancel = -1,  // also the answer of every input call that cannot run
    di_key_previous = -2,
    di_key_close = -3,  // reaches only windows of style di_win_own_close, others see di_key_finish
    di_key_finish = -4,
    di_key_help = -5,
    di_key_command = -6,
    di_key_up = -7,
    di_key_down = -8,
    di_key_right = -9,
    di_key_left = -10,
    di_key_print_util = -11,
    di_key_print_screen = -12,
    di_key_info = -14,
    di_key_help3 = -15,
    di_key_find = -16,
    di_key_mail = -18,
    di_key_mouse_moved = -19,
    di_key_mouse_select = -20,
    di_key_timeout = -21,
    di_key_lookup = -23,
    di_key_run_command = -24,
    di_key_back_tab = -25,
    di_key_field_clicked = -26,
    di_key_stop_all = -27,
    di_key_scroll_bar = -29,
    di_key_help2 = -30,
    di_key_customise = -31,
    di_key_shortcut_menu = -33,
    di_key_favourites = -42,
    di_key_run_quick_links = -44,
    di_key_edit_quick_links = -45,

    // What only the workstation client sends, mostly about the rows of a screen
    di_key_nothing = -28,
    di_key_correct_field = -32,  // x_field_id
    di_key_column_sort = -34,
    di_key_column_filter = -35,
    di_key_first_row = -36,
    di_key_last_row = -37,
    di_key_export = -38,
    di_key_review_click = -39,
    di_key_review_double_click = -40,
    di_key_column_aggregate = -43,
    di_key_column_highlight = -46,
    di_key_export_report = -47,
    di_key_export_custom = -48,

    di_key_copy = 1,
    di_key_ctrl_w = 2,
    di_key_insert = 3,
    di_key_delete = 4,
    di_key_clear_rest = 5,
    di_key_accept_rest = 6,
    di_key_backspace = 8,
    di_key_tab = 9,
};
