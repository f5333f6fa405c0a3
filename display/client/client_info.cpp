// The local half of what programs tell the workstation client: names that are kept here, and the answers that
// a character terminal gives. The client's half comes with its back end.
#include "display/client/client_info.h"

#include <unistd.h>

std::string talven_name = "TALVEN-Vu";
std::string di_curr_function_code, di_curr_module_code;
std::int16_t di_cancel_sort;
std::uint8_t di_3d_static;

static constexpr std::size_t longest_name = 29;

void di_talven_name(std::string_view name) {
    talven_name = name.empty() ? "TALVEN-Vu" : name.substr(0, longest_name);
}

void di_function_code(std::string_view code) {
    di_curr_function_code = code.substr(0, longest_name);
}

void di_module_code(std::string_view code) {
    di_curr_module_code = code.substr(0, longest_name);
}

void di_sorting(int state) {
    if (state) di_cancel_sort = 0;
}

int di_file_exists(const std::string& path) {
    return access(path.c_str(), F_OK) == 0;
}

int di_rgb_picker(int) {
    return -1;
}

int di_get_system_metrics(int) {
    return 0;
}

void di_tree_root(std::string_view) {}
void di_data_area(std::string_view, int) {}
void di_data_image(std::string_view, int) {}
void di_program_name(std::string_view) {}
void di_user_name(std::string_view) {}
void di_call_help(std::string_view, int) {}
void di_enable_file_menu(int) {}
void di_enable_tool_bar(int) {}
void di_enable_status_bar(int) {}
void di_win_fn_key_mask(di_window*, std::uint32_t) {}
void di_get_user_view(di_window*) {}

void di_get_current_view_name(di_window*, std::span<char> buffer) {
    if (!buffer.empty()) buffer[0] = 0;
}

int di_get_reg_val(std::string_view, std::span<char>) {
    return 0;
}

int di_set_reg_val(std::string_view, std::string_view) {
    return 0;
}

int di_del_reg_val(std::string_view) {
    return 0;
}

int di_serv_exec_task(std::span<const std::string>, std::string_view, bool) {
    return -1;
}

void di_serv_restore_codes() {}
