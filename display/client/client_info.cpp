// What programs tell the workstation client and ask it, with the answers that other terminals give.
#include "display/client/client_info.h"

#include <unistd.h>

#include <algorithm>

#include "display/client/grid_view.h"
#include "display/client/protocol.h"
#include "display/client/services.h"
#include "lib/values/colours.h"

// Sends the client "ns" messages made of a status number and a text or state, and puts questions
// to it whose answers go back to the caller. With no client the tells send nothing, and the
// questions fall back to a fixed result or, for a file's existence, to this machine. The data area
// and the two codes are also kept in shortened copies, with or without a client, so that
// di_serv_restore_codes can send them again later. Texts stay in the held output until something
// flushes it, while the on/off states are flushed at once.
std::string talven_name = "TALVEN-Vu";
std::string di_curr_function_code, di_curr_module_code;
std::int16_t di_cancel_sort;
std::uint8_t di_3d_static;

// The first message carries the whole text; only the copies are cut. A function code of 12
// characters is sent whole and kept whole in di_curr_function_code, but a restore sends its first
// 9.
constexpr std::size_t longest_name = 29, longest_saved_area = 59, longest_saved_code = 9;
static std::string di_serv_saved_data_area, di_serv_saved_function_code, di_serv_saved_module_code;

// --- status values ---

namespace {

// These numbers go out as they are, under the letter F, so a value inserted in the middle would
// renumber those after it. They run from 1 to 6, then from 8 to 14.
enum status_value {
    status_tree_root = 1,
    status_data_area,
    status_program_name,
    status_function_code,
    status_module_code,
    status_data_image,
    status_user_name = 8,
    status_sorting,
    status_file_menu,
    status_tool_bar,
    status_product_name,
    status_status_bar,
    status_function_keys,
};

}  // namespace

// A false flag is left out of the message altogether, not sent as 0H.
static void tell(status_value value, std::string_view text, bool flag = false) {
    if (di_serv_connected()) di_serv_begin("ns").put_int(value, 'F').put_nonzero(flag, 'H').end_msg(text);
}

// Unlike tell, this sends a zero too: switching the tool bar off gives 11F0H.
static void switch_to(status_value value, int state) {
    if (!di_serv_connected()) return;
    di_serv_begin("ns").put_int(value, 'F').put_int(state, 'H').end_msg();
    di_serv_flush();
}

void di_tree_root(std::string_view text) {
    tell(status_tree_root, text);
}

// The flag is not saved, so a restored data area goes out without it.
void di_data_area(std::string_view text, int flag) {
    di_serv_saved_data_area = text.substr(0, longest_saved_area);
    tell(status_data_area, text, flag);
}

void di_data_image(std::string_view path, int flag) {
    // A picture that the client lacks must travel before the status that names it. The returned
    // reference is not needed, as the status carries the bare path.
    if (di_serv_connected()) di_serv_encode_file(true, std::string(path));
    tell(status_data_image, path, flag);
}

void di_program_name(std::string_view text) {
    tell(status_program_name, text);
}

void di_user_name(std::string_view text) {
    tell(status_user_name, text);
}

void di_talven_name(std::string_view name) {
    // Cutting comes before comparing; otherwise a name longer than 29 characters would differ from
    // its kept form and be sent at each call.
    name = name.empty() ? "TALVEN-Vu" : name.substr(0, longest_name);
    if (name == talven_name) return;
    talven_name = name;
    tell(status_product_name, talven_name);
}

void di_function_code(std::string_view code) {
    di_serv_saved_function_code = code.substr(0, longest_saved_code);
    tell(status_function_code, code);
    di_curr_function_code = std::string(code.substr(0, longest_name));
}

void di_module_code(std::string_view code) {
    di_serv_saved_module_code = code.substr(0, longest_saved_code);
    tell(status_module_code, code);
    di_curr_module_code = std::string(code.substr(0, longest_name));
}

void di_serv_restore_codes() {
    if (!di_serv_saved_data_area.empty()) tell(status_data_area, di_serv_saved_data_area);
    // Both codes are sent even when empty, so that those of a child don't stay on show; an empty
    // data area is skipped.
    tell(status_function_code, di_serv_saved_function_code);
    tell(status_module_code, di_serv_saved_module_code);
    di_serv_flush();
}

// States 0, 1 and 3 pass unchanged and the rest become 2, so 7 is sent as 2. A nonzero state also
// withdraws an earlier cancellation, even with no client.
void di_sorting(int state) {
    constexpr int under_way = 2;
    if (state) di_cancel_sort = 0;
    switch_to(status_sorting, state == 0 || state == 1 || state == 3 ? state : under_way);
}

void di_enable_file_menu(int on) {
    switch_to(status_file_menu, on != 0);
}

void di_enable_tool_bar(int on) {
    switch_to(status_tool_bar, on != 0);
}

void di_enable_status_bar(int on) {
    switch_to(status_status_bar, on != 0);
}

void di_win_fn_key_mask(di_window* window, std::uint32_t mask) {
    if (!di_serv_connected() || !window) return;
    di_serv_begin("ns")
        .put_int(status_function_keys, 'F')
        .put_int(mask, 'H')
        .put_int(window->client_id, 'I')
        .end_msg();
}

void di_call_help(std::string_view file, int context) {
    if (di_serv_connected()) di_serv_begin("nh").put_int(context, 'I').end_msg(file);
}

// --- questions ---

int di_file_exists(const std::string& path) {
    return di_serv_connected() ? di_serv_file_exists(path) : access(path.c_str(), F_OK) == 0;
}

int di_rgb_picker(int colour) {
    if (!di_serv_connected()) return -1;
    // A colour without the mark is passed as 0. An answer of 0 gives the caller's own colour back.
    const int picked = di_serv_get_value(_curr_win, di_value_colour, {}, colour & colour_mark ? colour : 0);
    return picked ? picked : colour;
}

int di_get_system_metrics(int index) {
    // A negative result becomes 0, the same as with no client.
    return di_serv_connected() ? std::max(di_serv_get_value(_curr_win, di_value_metric, {}, index), 0) : 0;
}

void di_get_user_view(di_window* window) {
    // Zero keys make the sort list empty. The filter list is emptied but still counts as begun, if
    // it was.
    di_sort_ids = {};
    if (di_filters) di_filters->clear();
    if (di_serv_connected()) di_serv_get_value(window, di_value_user_view, {});
}

void di_get_current_view_name(di_window* window, std::span<char> buffer) {
    if (buffer.empty()) return;
    // The buffer holds an empty string when there is no client to fill it.
    buffer[0] = 0;
    if (di_serv_connected()) di_serv_get_value(window, di_value_view_name, buffer);
}

int di_get_reg_val(std::string_view key, std::span<char> buffer) {
    return di_serv_connected() ? di_serv_get_reg_val(key, buffer) : 0;
}

int di_set_reg_val(std::string_view key, std::string_view value) {
    return di_serv_connected() ? di_serv_set_reg_val(key, value) : 0;
}

int di_del_reg_val(std::string_view key) {
    return di_serv_connected() ? di_serv_del_reg_val(key) : 0;
}
