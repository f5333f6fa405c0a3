// The built-in functions of the 4GL, above the value stack: the interpreter, the report tools, the enquiry
// runner, the copy utility and the SQL server all evaluate calls here. What a function needs of the program
// around it comes through `fn_hooks`; a program without some feature leaves its hook as it is.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "language/function_table.h"
#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

// Takes a call's arguments off the value stack, the first one deepest, and leaves its single result.
void pushfunction(std::uint16_t code, int arguments);

// Space for the texts that functions build, at most `longest_expr_text` bytes at a time. It is used in turn,
// so a text stays as it is while the expressions of one statement are evaluated.
inline constexpr int longest_expr_text = 8000;
std::uint8_t* get_expr_cbuf(int count);
void reset_cbuf();

using function_set = std::array<bool, function_code_count>;
constexpr function_set functions_of(std::initializer_list<function_code> codes) {
    function_set set{};
    for (const function_code code : codes) set[code] = true;
    return set;
}
// They change nothing, don't wait, and look at no files or screens: what enquiries and SQL may call.
extern const function_set calculating_functions;

// A field that a function was given by reference, with the address of its first element.
struct field_argument {
    const std::uint8_t* address = nullptr;
    std::uint16_t occurs = 0;
    std::uint16_t size = 0;  // of one element
    field_desc desc = 0;
    column_type type = column_type::numeric;
};

struct report_argument {
    bool open = false;
    bool plain_text = false;  // not spooled as XML
    bool direct = false;      // goes straight to `printer`
    std::int32_t page = 0, line = 0;
    std::string_view spool_file, printer;
};

struct running_mode {
    int number = -1;  // by which programs know it
    std::string_view name = "show";
    bool has_list = false;  // of modes: the screen is neither only shown nor searched
};

struct function_hooks {
    const function_set* allowed = nullptr;  // none: all functions
    bool hides_secrets = false;             // somebody else asks, or sees the answer: see is_secret_variable
    void (*unknown_function)(int code);     // ends the run; the default reports a miscellaneous error

    // `of_row`: inside a selection, the value in its current row.
    field_argument (*get_fld_info)(std::uint32_t reference, bool of_row);
    std::uint32_t (*find_field)(std::string_view name);  // the reference of a field, 0 for none
    report_argument (*report)(std::uint32_t reference);  // 0: the current one
    bool (*xml_reports)();                               // the installation spools reports as XML
    std::span<const std::string> (*arguments)();         // the program's name and its parameters
    int (*escape)();                                     // the user has left a screen
    running_mode (*mode)();                              // of the running screen
    int (*review_row)();                                 // on the screen, of its current line
    int (*wait_for_input)();                             // one key or click in its window
    bool (*refresh_quick_links)();                       // its current record has some
    // Data area, module, function or help context, by the function that sets it.
    void (*set_status_name)(function_code which, std::string_view name, int help_id);
    int (*exit_status)();             // of the last child
    std::string_view (*directory)();  // where the data is
    // `directory` as the program gives it, blanks behind it included; own: the process's, not the server's.
    bool (*cd)(std::string directory, bool close_files, bool own);
    void (*environment_changes)();  // before it does
    void (*environment_changed)(std::string_view name);
};
extern function_hooks fn_hooks;

// The directory search of the running program.
struct directory_search {
    bool started = false;
    std::string directory, pattern;
    long position = -1;  // while it is set aside
};
extern directory_search file_search;

// What the functions of a program leave behind in the process: environment variables and a directory search.
// A program that runs another one in the same process makes a `function_scope` around that run: the inner
// program starts without a search, and afterwards everything is as it was.
class function_scope {
  public:
    function_scope();
    ~function_scope();
    function_scope(const function_scope&) = delete;
    function_scope& operator=(const function_scope&) = delete;

  private:
    directory_search outer_search;
    std::size_t outer_variables;
};
