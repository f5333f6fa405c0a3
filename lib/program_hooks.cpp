// The plain defaults of the hooks, for programs without screen, database or interpreter.
#include "lib/program_hooks.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "lib/site/session_table.h"
#include "lib/text.h"
#include "lib/values/value_stack.h"

static void end_program(int status) {
    static bool ending = false;  // ending the session can itself fail and come back here
    if (!ending) {
        // Set before the call, so that a second pass goes straight to the exit.
        ending = true;
        end_utab();
    }
    std::exit(status);
}

static void report_ioerror(std::string_view operation, const object_info*, int error, bool) {
    // -1 asks for the current `errno`, which is read before the formatting can change it.
    if (error == -1) error = errno;
    // A `string_view` need not end with a zero byte, so its length goes along as the precision.
    hooks.message(text_format("I/O error - %.*s (error=%d)", static_cast<int>(operation.size()),
                              operation.data(), error));
}

static void report_text(const std::string& text) {
    hooks.message(text);
}

static void print_message(const std::string& text) {
    std::puts(text.c_str());
    // Into a pipe or file the output is buffered in blocks; without this the message could come
    // long after it was due.
    std::fflush(stdout);
}

// The 0 means something different to each hook that uses it: OK was pressed for `press_return`,
// files are local for `use_network`, and the key is dealt with for `give_help`, where -1 would
// hand it back.
static int answer_nothing() {
    return 0;
}

static std::string no_text() {
    return {};
}

// The initializers must keep the order of the declaration. The members for a program's own screens
// are left out here and take their defaults from the structure, false and null. `do_child` answers
// -1, which tells the caller that nothing was run.
program_hooks hooks = {
    .tidy_up = end_program,
    .close_a_file = answer_nothing,
    .write_out_reports = [] {},
    .texts = {},
    .ioerror = report_ioerror,
    .execerror = report_text,
    .miscerror = report_text,
    .message = print_message,
    .press_return = answer_nothing,
    .di_talven_name = [](const std::string&) {},
    .di_curr_module_code = no_text,
    .di_curr_function_code = no_text,
    .x_windows = [] { return false; },
    .do_child = [](const std::vector<std::string>&) { return -1; },
    .zor_signal = [] {},
    .give_help = answer_nothing,
    .give_phelp = answer_nothing,
    .give_nhelp = answer_nothing,
    .give_info = answer_nothing,
    .di_cust_screen = answer_nothing,
    .run_talven_quick_links = [](int maintain) { return maintain; },
    .close_quick_links = [] {},
    .print_util = [] { hooks.message("This program can't start the print manager"); },
    .print_screen = [] { hooks.message("This program can't print the screen"); },
    .use_network = answer_nothing,
    .host_name = no_text,
    .io_sort_cmp_str = cmpalpha,
    .audit_get = [](object_info*, const std::uint8_t*) {},
    .audit_log = [](object_info*, const std::uint8_t*, int) {},
};

std::uint8_t _batched = 0;

void tidy_up(int status) {
    hooks.tidy_up(status);
    // Reached only if the hook returns after all: this function is declared `noreturn`, so coming
    // back to the caller would be undefined. An exception from the hook passes by this line.
    std::exit(status);
}

int close_a_file() {
    return hooks.close_a_file();
}

void ioerror(std::string_view operation, const object_info* object, int error, bool show_key) {
    hooks.ioerror(operation, object, error, show_key);
    // The hook only has to report; the end comes from here. With the default hooks the parent
    // process sees 255, the low eight bits of -1.
    tidy_up(-1);
}

// The text is complete and `va_end` done before the hook runs, so nothing is left open if the hook
// or `tidy_up` leaves by an exception.
void execerror(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    hooks.execerror(text);
    tidy_up(-1);
}

// Differs from `execerror` only in the hook, so that a program can show the two kinds in its own
// ways; by default both end up in `message`.
void miscerror(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    hooks.miscerror(text);
    tidy_up(-1);
}

// Unlike the error functions above, this one doesn't call `tidy_up`, and the caller goes on once
// the hook returns.
void format_message2(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    hooks.message(text);
}
