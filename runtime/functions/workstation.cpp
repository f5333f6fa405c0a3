// Functions that talk to the user's screen and, through its client, to his workstation. Without a client
// those give 0 or an empty text.
#include <algorithm>
#include <array>

#include "curses/curses.h"
#include "curses/x11/x11.h"
#include "display/client/client_info.h"
#include "display/client/services.h"
#include "lib/program_hooks.h"
#include "lib/values/colours.h"
#include "runtime/functions/built_in.h"

constexpr field_desc answer_desc = binary_desc(4), signed_answer_desc = answer_desc | fd_signed,
                     flag_desc = binary_desc(8) | fd_signed;
constexpr std::size_t longest_name = 99;

static std::int16_t short_at(int entry) {
    return static_cast<std::int16_t>(whole_number(entry));
}
static void give_answer(int at, int answer, field_desc desc = answer_desc) {
    give_number(at, static_cast<std::int16_t>(answer), desc);
}
static void give_empty_text(int at, int = 0) {
    give_text(at, {"", 1}, column_type::string);
}
static void refuse_in_batch(const char* function) {
    if (_batched) miscerror("%s() in batched program", function);
}

// --- the screen

static void have_mouse(int at, int) {
    give_number(at, _zorclient_version >= 2 || x_windows);
}
static void wait_for_input(int at, int) {
    give_number(at, static_cast<std::uint16_t>(fn_hooks.wait_for_input()));
}
static void rgb_to_colour(int at, int) {
    const int rgb = whole_number(at);
    stack[at].number = rgb < 0 ? 0 : colour_word(rgb);
}

// --- the client's bars and status fields

template <void (*enable)(int on)>
static void enable_bar(int at, int) {
    enable(whole_number(at) != 0);
    give_number(at, 1, flag_desc);
}
static void set_data_area_name(int at, int) {
    fn_hooks.set_status_name(fn_set_data_area_name, name_text(at, 199), 0);
    give_answer(at, 0);
}
template <function_code which>
static void set_status_name(int at, int count) {
    fn_hooks.set_status_name(which, name_text(at, longest_name), count > 1 ? whole_number(at + 1) : 0);
    give_answer(at, 0);
}
template <int in_front>
static void set_image(int at, int) {
    di_data_image(name_text(at, longest_name), in_front);
    give_answer(at, 0);
}
static void set_talven_name(int at, int) {
    di_talven_name(name_text(at, longest_name));
    give_answer(at, 1, signed_answer_desc);
}

// --- the workstation's registry

constexpr std::size_t longest_registry_value = 1024, longest_registry_key = 255;

static void get_registry_value(int at, int) {
    refuse_in_batch("GET-REG-VAL");
    std::array<char, longest_registry_value> value{};
    const int length = di_get_reg_val(name_text(at, value.size()), value);
    if (length <= 0) return give_empty_text(at);
    give_copy(at, {value.data(), std::min(static_cast<std::size_t>(length), value.size())},
              column_type::string);
}
static void set_registry_value(int at, int) {
    refuse_in_batch("SET-REG-VAL");
    give_answer(at, is_text_entry(at + 1) && di_set_reg_val(name_text(at, longest_registry_key),
                                                            name_text(at + 1, longest_registry_value)) > 0);
}
static void delete_registry_value(int at, int) {
    refuse_in_batch("DEL-REG-VAL");
    give_answer(at, di_del_reg_val(name_text(at, longest_registry_key)) > 0);
}

// --- conversations with other programs there

static void begin_conversation(int at, int) {
    give_answer(at, dde_initiate(text_at(at), text_at(at + 1)));
    refuse_in_batch("DDE-INIT");
}
static void request_item(int at, int) {
    std::array<char, 512> data{};
    if (dde_request(short_at(at), text_at(at + 1), std::span(data).first(data.size() - 1)) == 0)
        return give_empty_text(at);
    give_copy(at, {data.data(), std::string_view(data.data()).size() + 1}, column_type::string);
}
static void end_conversation(int at, int) {
    dde_terminate(short_at(at));
    give_answer(at, 1);
}

// --- what this system has no means for

template <column_type type = column_type::numeric>
static void nothing(int at, int) {
    give_number(at, 0, fd_float, type);
}

constexpr built_in list[] = {
    {fn_max_screen_columns, [](int at, int) { give_number(at, DISP_WCOLS); }},
    {fn_max_screen_lines, [](int at, int) { give_number(at, DISP_WLINES); }},
    {fn_review_row, [](int at, int) { give_number(at, fn_hooks.review_row()); }},
    {fn_mouse_column, [](int at, int) { give_number(at, x_mouse_col + 1); }},
    {fn_mouse_row, [](int at, int) { give_number(at, x_mouse_row + 1); }},
    {fn_have_mouse, have_mouse},
    {fn_wait_for_input, wait_for_input},
    {fn_refresh_quick_links, [](int at, int) { give_number(at, fn_hooks.refresh_quick_links()); }},
    {fn_rgb_to_color, rgb_to_colour},
    {fn_color_picker, [](int at, int) { stack[at].number = di_rgb_picker(whole_number(at)); }},
    {fn_get_system_metrics,
     [](int at, int) { give_answer(at, di_get_system_metrics(whole_number(at)), signed_answer_desc); }},

    {fn_enable_system_menu, enable_bar<di_enable_file_menu>},
    {fn_enable_tool_bar, enable_bar<di_enable_tool_bar>},
    {fn_enable_status_bar, enable_bar<di_enable_status_bar>},
    {fn_set_data_area_name, set_data_area_name},
    {fn_set_function_code, set_status_name<fn_set_function_code>},
    {fn_set_module_code, set_status_name<fn_set_module_code>},
    {fn_set_help_context, set_status_name<fn_set_help_context>},
    {fn_set_background, set_image<0>},
    {fn_set_foreground_image, set_image<1>},
    {fn_set_talven_name, set_talven_name},

    {fn_get_registry_value, get_registry_value},
    {fn_set_registry_value, set_registry_value},
    {fn_delete_registry_value, delete_registry_value},

    {fn_can_dde, [](int at, int) { give_number(at, can_dde()); }},
    {fn_dde_initiate, begin_conversation},
    {fn_dde_request, request_item},
    {fn_dde_poke,
     [](int at, int) { give_answer(at, dde_poke(short_at(at), text_at(at + 1), text_at(at + 2))); }},
    {fn_dde_execute, [](int at, int) { give_answer(at, dde_execute(short_at(at), text_at(at + 1))); }},
    {fn_dde_terminate, end_conversation},
    {fn_dde_error_status, [](int at, int) { give_answer(at, dde_error_status(), flag_desc); }},

    {fn_set_window_title, [](int at, int) { give_answer(at, 0); }},
    {fn_get_clip_board, [](int at, int) { give_text(at, " "); }},
    {fn_ole_get_string, give_empty_text},
    {fn_ole_get_date, nothing<column_type::date>},
    {fn_ole_get_date_time, nothing<column_type::date_time>},
    {fn_ole_get_time, nothing<column_type::time>},
    {fn_can_do_graphics, nothing},
    {fn_open_clip_board, nothing},
    {fn_create_clip_board, nothing},
    {fn_put_clip_board, nothing},
    {fn_close_clip_board, nothing},
    {fn_can_ole, nothing},
    {fn_ole_call_method, nothing},
    {fn_ole_dispatch_id, nothing},
    {fn_ole_error_status, nothing},
    {fn_ole_get_number, nothing},
    {fn_ole_initiate, nothing},
    {fn_ole_interface_no, nothing},
    {fn_ole_put_date, nothing},
    {fn_ole_put_date_time, nothing},
    {fn_ole_put_number, nothing},
    {fn_ole_put_string, nothing},
    {fn_ole_put_time, nothing},
    {fn_ole_terminate, nothing},
};

constinit const std::span<const built_in> workstation_functions = list;
