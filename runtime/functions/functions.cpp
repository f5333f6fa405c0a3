// Calls of built-in functions: finds the function, checks its arguments and keeps the texts that it builds.
#include "runtime/functions/functions.h"

#include <cstring>

#include "lib/program_hooks.h"
#include "runtime/functions/built_in.h"

static void report_unknown(int code) {
    miscerror("Function unknown - code = %d", code);
}

// For programs without the feature: no such field, no report, no parameters.
function_hooks fn_hooks = {
    .unknown_function = report_unknown,
    .get_fld_info = [](std::uint32_t, bool) { return field_argument{}; },
    .find_field = [](std::string_view) { return std::uint32_t{0}; },
    .report = [](std::uint32_t) { return report_argument{}; },
    .xml_reports = [] { return false; },
    .arguments = [] { return std::span<const std::string>{}; },
    .escape = [] { return 0; },
    .mode = [] { return running_mode{}; },
    .review_row = [] { return 0; },
    .wait_for_input = [] { return -1; },
    .refresh_quick_links = [] { return false; },
    .set_status_name = [](function_code, std::string_view, int) {},
    .exit_status = [] { return 0; },
    .directory = [] { return std::string_view{}; },
    .cd = [](std::string, bool, bool) { return false; },
    .environment_changed = [](std::string_view) {},
};

// clang-format off
constinit const function_set calculating_functions = functions_of({
    fn_a_and, fn_abs, fn_add_month, fn_a_not, fn_a_or, fn_asc, fn_ascii_char, fn_batch, fn_concat,
    fn_currency_sign, fn_date2julian, fn_date_time, fn_date_from_date_time, fn_day, fn_day_name,
    fn_days_in_month, fn_diary, fn_dow, fn_format_pic, fn_fraction, fn_fstr, fn_get_env, fn_gid, fn_gmt,
    fn_max_value, fn_hour, fn_idx, fn_integer, fn_julian2date, fn_julian, fn_leap_year, fn_left_justify,
    fn_login_id, fn_lower_case, fn_min_value, fn_l_shift, fn_mail, fn_minute, fn_month, fn_month_name, fn_num,
    fn_occurance, fn_pattern, fn_pid, fn_power_of, fn_justify, fn_r_shift, fn_security_level, fn_second,
    fn_sign_of, fn_size_of, fn_square_root, fn_str, fn_str_concat, fn_string_length, fn_sub_string,
    fn_sum_array, fn_system_time, fn_time_zone, fn_time_from_date_time, fn_tod, fn_today, fn_tty, fn_uid,
    fn_upper_case, fn_user_group, fn_valid_num, fn_year, fn_zstr, fn_smallest_increment, fn_operating_system,
    fn_talven_release, fn_node_name, fn_local_no, fn_local_yes, fn_talven_user_flags, fn_sin, fn_cos, fn_tan});
// clang-format on

long_text long_texts[stack_size];

namespace {

// Two dozen of the longest texts.
constexpr int buffer_size = 256 * 1024;
std::uint8_t buffer[buffer_size];
int buffer_used = 0;

struct function_row {
    void (*run)(int at, int count) = nullptr;
    const func_entry* entry = nullptr;  // none: no program calls it
    int least_arguments = 0;
};

// The compiler knows these, but makes no calls of them.
constexpr function_set never_called =
    functions_of({fn_average, fn_char, fn_col_no, fn_count, fn_max, fn_min, fn_row_no, fn_sum});

const std::array<function_row, function_code_count> functions = [] {
    std::array<function_row, function_code_count> rows;
    for (const func_entry& entry : func_table) {
        if (never_called[entry.code]) continue;
        function_row& row = rows[entry.code];
        row.entry = &entry;
        row.least_arguments = 0;
        for (const std::int8_t kind : entry.arguments)
            if (kind > 0 && kind != arg_report) ++row.least_arguments;
    }
    for (const auto family : {number_functions, text_functions, number_text_functions, date_functions,
                              field_functions, report_functions, session_functions, environment_functions,
                              file_functions, mail_functions, workstation_functions})
        for (const built_in& function : family) rows[function.code].run = function.run;
    return rows;
}();

// The compiler has checked the call; this keeps a damaged table from making numbers into addresses.
void check_arguments(const function_row& row, int at, int count) {
    if (at < 0 || count < row.least_arguments) operror();
    std::size_t position = 0;
    for (int entry = at; entry < at + count; ++entry) {
        const int kind = std::abs(row.entry->arguments[position]);
        if (kind != arg_any && (kind == arg_alpha) != is_text_entry(entry)) operror();
        if (row.entry->arguments[position] > 0) ++position;
    }
}

}  // namespace

void pushfunction(std::uint16_t code, int count) {
    const bool known = code < function_code_count && functions[code].entry && functions[code].run &&
                       (!fn_hooks.allowed || (*fn_hooks.allowed)[code]);
    if (!known) return fn_hooks.unknown_function(code);
    const function_row& row = functions[code];

    const int at = sp + 1 - count;
    check_arguments(row, at, count);
    if (at >= stack_size) stackoflow();
    row.run(at, count);
    sp = at;
}

std::uint8_t* get_expr_cbuf(int count) {
    if (buffer_used + count > buffer_size) buffer_used = 0;
    std::uint8_t* space = buffer + buffer_used;
    buffer_used += count;
    return space;
}

void reset_cbuf() {
    buffer_used = 0;
}

void give_copy(int at, std::string_view text, column_type type) {
    text = text.substr(0, longest_expr_text);
    std::uint8_t* copy = get_expr_cbuf(static_cast<int>(text.size()));
    std::memmove(copy, text.data(), text.size());
    give_text(at, {reinterpret_cast<const char*>(copy), text.size()}, type);
}
