// What each reply of the workstation client means: the key that a wait gives for it, and what is noted for
// the program besides.
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "display/client/client_info.h"
#include "display/client/grid_view.h"
#include "display/client/protocol.h"
#include "display/client/services.h"
#include "display/internal.h"
#include "lib/letters.h"

int x_scroll_bar_thumb;
int _zorclient_minor_ver, di_login_session_id;
std::string zorclient_address;
std::uint8_t di_use_winhelp;

using result = std::optional<int>;
constexpr result read_on;

static int refused() {
    disp_beep();
    return di_key_none;
}

static di_field* field_with_id(const di_window* window, int id) {
    if (!window || !id) return nullptr;
    for (const auto& field : window->fields)
        if (field->client_id == static_cast<std::uint32_t>(id)) return field.get();
    return nullptr;
}

static di_key key_of(const di_field* field) {
    return field ? field->key : 0;
}

// On a check box or radio button the flag is its value, which the program changes when it takes the click.
static void mark_pressed(di_field* field) {
    if (field && field->type != di_check_box_field && field->type != di_radio_button)
        field->flags |= di_fld_chosen;
}

static int hot_key(int value) {
    return value | ~0x7FFF;
}

// Programs calculate with these.
static int as_position(int value) {
    return std::min(value, 0x7FFF);
}

static void point_at(const di_client_reply& reply, const di_field& field) {
    x_mouse_row = reply.row >= 0 ? as_position(reply.row) : field.row + field.window->row;
    x_mouse_col = reply.column >= 0 ? as_position(reply.column) : field.col + field.window->col;
    x_field_id = field.key;
}

static void take_text(const di_client_reply& reply, di_serv_wait& wait) {
    wait.text = reply.text.value_or("").substr(0, wait.room);
}

// The user has left the field by a key or a click, which the next input call gives.
static void note_pending_key(const di_client_reply& reply, const di_window* window) {
    constexpr int ok_pressed = 0x2;
    have_pending_key = static_cast<std::int16_t>(reply.code);
    if (reply.code & (ok_pressed | di_pending_select | di_pending_clicked)) {
        di_field* const field =
            field_with_id(window, reply.code == ok_pressed ? di_ok_button_key : reply.flags);
        x_field_id = key_of(field);
        if (reply.code & (ok_pressed | di_pending_clicked)) mark_pressed(field);
        x_mouse_col = x_mouse_row = 0;
    } else if (reply.code == di_pending_hot_key && reply.flags) {
        pending_hot_key = hot_key(reply.flags);
    }
}

static result entered_data(const di_client_reply& reply, di_serv_wait& wait, const di_field* field) {
    if (reply.code >= 0) note_pending_key(reply, wait.window);
    if (!field) return refused();
    take_text(reply, wait);
    wait.text.resize(whole_characters(wait.text, wait.text.size()).size());  // the client counts letters
    return static_cast<int>(wait.text.size());
}

static result answer(const di_client_reply& reply, di_serv_wait& wait) {
    if (wait.purpose == di_serv_wait::text_input) return di_key_none;  // it would pass for a length
    take_text(reply, wait);
    return reply.code >= 0 ? reply.code : reply.text.has_value();
}

// A list begins without I and F, gets an entry for each I, and ends with F alone.
static result filter(const di_client_reply& reply, const di_field* field) {
    if (reply.field_id) {
        if (!di_filters || !field) return read_on;
        const bool coloured = reply.foreground >= 0 && reply.background >= 0;
        di_filters->push_back({field->key, reply.flags, reply.text.value_or(""), coloured,
                               coloured ? reply.foreground : 0, coloured ? reply.background : 0});
        return read_on;
    }
    if (reply.flags) return di_filters ? di_key_column_filter : refused();
    di_filters.emplace();
    di_filter_hilite = static_cast<std::uint8_t>(reply.code);
    return read_on;
}

// Likewise.
static result sort_order(const di_client_reply& reply, const di_field* field) {
    static std::size_t count;
    if (reply.field_id && count < di_most_sort_columns) {
        if (!field) return read_on;
        di_sort_ids[count] = field->key;
        di_sort_asc[count++] = reply.flags == 1;
        return read_on;
    }
    const bool begins = !reply.field_id && !reply.flags;
    const std::size_t kept = begins ? 0 : count;
    std::fill(di_sort_ids.begin() + kept, di_sort_ids.end(), 0);
    count = 0;
    return begins ? read_on : di_key_column_sort;
}

// The user has closed the program's window: what is open in it unwinds.
static int close_program(const di_client_reply& reply, di_window* window) {
    constexpr unsigned seconds_to_unwind = 5;
    if (!window || window->client_id != static_cast<std::uint32_t>(reply.window_id)) return di_key_none;
    window->style |= di_win_ends_stop_all;
    di_request_stop_all();
    alarm(seconds_to_unwind);
    return di_key_cancel;
}

static int command(const di_client_reply& reply, di_window* window) {
    enum { close = 1, find = 3, edit_links, run_links, export_grid, export_report, export_custom };
    switch (reply.code) {
        case close: return close_program(reply, window);
        case find: return di_key_find;
        case edit_links: disp_proc_fn(di_key_edit_quick_links); return di_key_none;
        case run_links: disp_proc_fn(di_key_run_quick_links); return di_key_none;
        case export_grid: return di_key_export;
        case export_report: return di_key_export_report;
        case export_custom: return di_key_export_custom;
        default: return di_key_none;
    }
}

static int mouse_event(const di_client_reply& reply, di_field* field) {
    if (reply.row >= 0) x_mouse_row = as_position(reply.row);
    if (reply.column >= 0) x_mouse_col = as_position(reply.column);
    x_field_id = reply.field_id ? key_of(field) : 0;
    switch (reply.mouse_event) {
        case 'R': return di_key_review_double_click;
        case 'd': return di_key_lookup;
        case 'm': return di_key_mouse_moved;
        case 'p': return di_key_mouse_select;
        case 'r': return di_key_review_click;
        case 'u': mark_pressed(field); return di_key_field_clicked;
        default: return refused();
    }
}

static result version(const di_client_reply& reply) {
    enum { has_help_viewer = 1, draws_3d = 2, wants_mail_notices = 4, takes_base64 = 8 };
    if (reply.version != 0) _zorclient_version = reply.version;
    if (reply.code >= 0) _zorclient_minor_ver = reply.code;
    if (reply.field_id) di_serv.process_id = static_cast<std::uint32_t>(reply.field_id);
    if (reply.column > 0) di_login_session_id = reply.column;
    if (reply.flags & has_help_viewer) di_use_winhelp = 1;
    di_3d_static = (reply.flags & draws_3d) != 0;
    di_send_mail_notify = (reply.flags & wants_mail_notices) != 0;
    di_serv.b64_ok = (reply.flags & takes_base64) != 0;
    if (std::exchange(di_serv.version_known, true)) return read_on;
    if (reply.text && reply.text->size() >= 2) zorclient_address = *reply.text;
    return 0;
}

// The replies that mean nothing without their field.
static int about_field(const di_client_reply& reply, di_field& field) {
    switch (reply.letter) {
        case 'a': di_aggr_id = field.key; return di_key_column_aggregate;
        case 'c': x_field_id = field.key; return di_key_correct_field;
        case 'b':
            point_at(reply, field);
            mark_pressed(&field);
            return di_key_field_clicked;
        default:
            point_at(reply, field);
            return field.type == di_button_field ? di_key_mouse_moved : di_key_mouse_select;
    }
}

std::optional<int> di_serv_act_on(const di_client_reply& reply, di_serv_wait& wait) {
    di_window* const window = wait.window;
    if (window && reply.window_id && window->client_id != static_cast<std::uint32_t>(reply.window_id))
        return di_key_cancel;
    di_field* const field =
        window && !reply.field_id ? window->current_field : field_with_id(window, reply.field_id);
    switch (reply.letter) {
        case 'a':
        case 'b':
        case 'c':
        case 's': return field ? about_field(reply, *field) : refused();
        case 'd': return entered_data(reply, wait, field);
        case 'f': return filter(reply, field);
        case 'h': return reply.code >= 1 ? hot_key(reply.code) : refused();
        case 'k': return command(reply, window);
        case 'l': LaunchApp(reply.text.value_or("")); return di_key_none;
        case 'm': return mouse_event(reply, field);
        case 'o': return sort_order(reply, field);
        case 'r': return answer(reply, wait);
        case 't':
            x_field_id = key_of(field);
            x_scroll_bar_button = reply.code;
            x_scroll_bar_thumb = reply.row;
            return di_key_scroll_bar;
        case 'v': return version(reply);
        default: return di_key_none;
    }
}
