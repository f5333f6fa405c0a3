// Reports of errors in 4GL and enquiry sources: the numbered messages, one form of report line for every
// program, the error file beside the source, and the limits that end a hopeless run.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// ce_syntax, ce_clause_invalid and so on: the numbers that outerr, warning, inform and aborterr take.
enum compile_error : int {
#define COMPILE_MESSAGE(number, name, text, argument) ce_##name = number,
#include "language/compile_messages.inc"
#undef COMPILE_MESSAGE
};

enum class message_argument : std::uint8_t { of_word, of_name };  // the current word, or `errword`

struct err_table_entry {
    const char* text;
    message_argument argument;
};
extern const std::span<const err_table_entry> err_table;

// Errors and their kin return -1, warnings and informational messages 0, so that callers can return the call.
// The argument is shown in quotes behind the text; an empty one is left out.
int outerr(int number);
int outerr_ex(int number, std::string_view argument);
int err_msg(std::string_view text, std::string_view argument = {});
int warning(int number);
int warn_msg(std::string_view text, std::string_view argument = {});
int inform(int number);
int inform_msg(std::string_view text, std::string_view argument = {});
[[noreturn]] void aborterr(int number);
[[noreturn]] void abort_msg(std::string_view text, std::string_view argument = {});

// A program's own lines among the reports: the step to the next line, and a text as it stands.
void move_err();
void write_err(std::string_view text);

// Ends the error file's last line and closes it. The next report opens the file that `gw_err_file` then
// names.
void close_err_file();

extern std::string gw_err_file;  // empty: no error file. It is only appended to
extern std::string errword;      // shown by messages about a name
extern bool one_line_error;      // short form for servers: no place, no error file, no limit
extern bool no_warnings;         // neither warnings nor informational messages
extern bool no_informational;
extern int errflg;     // 0 none, else the line of the first error, or -1 when it had none or was fatal
extern int error_cnt;  // errors and fatal errors so far
inline constexpr int most_errors = 40;  // one more ends the program

// Where report lines go; the default is standard output.
using err_printer = void (*)(std::string_view text);
extern err_printer err_print;

// For programs that show reports in a window, where a line break is a move of the cursor. In force while
// `err_print` is its printer.
struct err_screen {
    err_printer print;
    void (*next_line)();  // makes room for a line, waiting for the user when the area is full
    void (*shown)();      // the line is complete
};
extern const err_screen* err_screen_form;
