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
    .environment_changes = [] {},
    .environment_changed = [](std::string_view) {},
};

// Each line of the table expands to one assignment, done by the compiler; codes that the table
// lacks stay false.
constinit const function_set calculating_functions = [] {
    function_set set{};
#define FUNCTION(code, name, result, type, use, ...) set[code] = function_use::use == function_use::anywhere;
#include "language/functions.inc"
#undef FUNCTION
    return set;
}();

// Each family is constant, so it is there before anything runs.
const std::array<std::span<const built_in>, 11> function_families{
    number_functions, text_functions,   number_text_functions, date_functions,
    field_functions,  report_functions, session_functions,     environment_functions,
    file_functions,   mail_functions,   workstation_functions};

long_text long_texts[stack_size];

// Two dozen of the longest texts.
constexpr int buffer_size = 256 * 1024;
static std::uint8_t buffer[buffer_size];
static int buffer_used = 0;

namespace {

struct function_row {
    void (*run)(int at, int count) = nullptr;
    const func_entry* entry = nullptr;  // none: no program calls it
    int least_arguments = 0;
};

// Joins a function's description, from `func_table`, with the code that runs it, from the
// families. A code found in only one of them keeps an empty half, and `pushfunction` takes it for
// unknown.
const std::array<function_row, function_code_count> functions = [] {
    std::array<function_row, function_code_count> rows;
    for (const func_entry& entry : func_table) {
        if (entry.use == function_use::compiled) continue;
        function_row& row = rows[entry.code];
        row.entry = &entry;
        row.least_arguments = 0;
        // Kinds above 0 are required, except that a report may be left out; a negative kind needs
        // no argument.
        for (const std::int8_t kind : entry.arguments)
            if (kind > 0 && kind != arg_report) ++row.least_arguments;
    }
    for (const auto family : function_families)
        for (const built_in& function : family) rows[function.code].run = function.run;
    return rows;
}();

}  // namespace

// The compiler has checked the call; this keeps a damaged table from making numbers into addresses.
static void check_arguments(const function_row& row, int at, int count) {
    // `at` is below 0 if the call claims more arguments than the stack holds.
    if (at < 0 || count < row.least_arguments) operror();
    std::size_t position = 0;
    for (int entry = at; entry < at + count; ++entry) {
        const int kind = std::abs(row.entry->arguments[position]);
        if (kind != arg_any && (kind == arg_alpha) != is_text_entry(entry)) operror();
        // `position` stays on a kind that isn't above 0, so that one serves for all further
        // arguments: kinds a, -b check four arguments as a, b, b, b.
        if (row.entry->arguments[position] > 0) ++position;
    }
}

void pushfunction(std::uint16_t code, int count) {
    // The code is compared with the table's size before it is used as an index.
    const bool known = code < function_code_count && functions[code].entry && functions[code].run &&
                       (!fn_hooks.allowed || (*fn_hooks.allowed)[code]);
    if (!known) return fn_hooks.unknown_function(code);
    const function_row& row = functions[code];

    // With `sp` at 5 and three arguments, `at` is 3: they stand in 3 to 5 and the result replaces
    // the first. Without arguments `at` is `sp` + 1, which may be past the end, hence the test
    // below.
    const int at = sp + 1 - count;
    check_arguments(row, at, count);
    if (at >= stack_size) stackoflow();
    row.run(at, count);
    // Lowered only after the run, so the arguments count as in use until then.
    sp = at;
}

std::uint8_t* get_expr_cbuf(int count) {
    // No text is split: with 260000 bytes used, 8000 more don't fit in 262144, so the space starts
    // again at 0, over the oldest texts.
    if (buffer_used + count > buffer_size) buffer_used = 0;
    std::uint8_t* space = buffer + buffer_used;
    buffer_used += count;
    return space;
}

// For when no text on the stack is needed any more, since new ones will overwrite them.
void reset_cbuf() {
    buffer_used = 0;
}

void give_copy(int at, std::string_view text, column_type type) {
    text = text.substr(0, longest_expr_text);
    std::uint8_t* copy = get_expr_cbuf(static_cast<int>(text.size()));
    // `text` may itself lie in the buffer and overlap the new space, which `memcpy` doesn't allow.
    std::memmove(copy, text.data(), text.size());
    give_text(at, {reinterpret_cast<const char*>(copy), text.size()}, type);
}
