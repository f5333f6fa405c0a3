// What programs tell the workstation client about where the user is, and what they ask it. On other terminals
// most of this does nothing.
#pragma once

#include <string>
#include <string_view>

#include "display/display.h"

extern std::string talven_name;  // the product name, title of message boxes
extern std::string di_curr_function_code, di_curr_module_code;
extern std::int16_t di_cancel_sort;
extern std::uint8_t di_3d_static;

void di_tree_root(std::string_view text);
void di_data_area(std::string_view text, int flag);
void di_data_image(std::string_view path, int flag);
void di_program_name(std::string_view text);
// Whether a picture may have a name that comes from a record. The workstation would log in at any server
// there, also at a clerk's own machine: only at those in ZORPICTURESERVERS, unless the file is here.
bool di_may_name_picture(const std::string& path);
void di_talven_name(std::string_view name);
void di_user_name(std::string_view text);
void di_function_code(std::string_view code);
void di_module_code(std::string_view code);
void di_call_help(std::string_view file, int context);
void di_sorting(int state);
void di_enable_file_menu(int on);
void di_enable_tool_bar(int on);
void di_enable_status_bar(int on);
void di_win_fn_key_mask(di_window* window, std::uint32_t mask);
int di_rgb_picker(int colour);
int di_get_system_metrics(int index);
void di_get_user_view(di_window* window);
void di_get_current_view_name(di_window* window, std::span<char> buffer);
int di_get_reg_val(std::string_view key, std::span<char> buffer);
int di_set_reg_val(std::string_view key, std::string_view value);
int di_del_reg_val(std::string_view key);
void di_serv_restore_codes();  // data area, function and module, after a child has told its own
int di_file_exists(const std::string& path);
