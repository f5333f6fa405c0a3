// The parts of the program zorcmp: its command line, one source after the other, and what it shows.
#pragma once

#include <string>
#include <vector>

// Fills `cmp_options`; false for a usage error.
bool read_command_line(const std::vector<std::string>& arguments, std::vector<std::string>& sources);
extern const char* const usage_text;
inline constexpr std::size_t most_include_directories = 10;
extern bool include_directories_ignored;  // more were given

struct source_paths {
    std::string table, errors;
};
source_paths paths_of(const std::string& source);

// Runs the preprocessor; false when the source can't be compiled, which was then reported.
bool preprocess(const source_paths& paths);
extern std::string preprocessed;  // the temporary file that it writes

void compile_source(const std::string& source);

// Enters the program and the objects that it uses in the dictionaries that hold them.
void register_program();
void show_title();   // of the source that is compiled next
void show_result();  // in line mode
void show_summary(int seconds);

// The program's versions of what the libraries call.
void install_hooks();
void start_display();
void show_informational(const std::string& text);  // lines of the program's own among the reports
void show_report(const std::string& text);

// A fatal error ends the source, not the program.
struct source_abandoned {};
extern bool compiling_source;
[[noreturn]] void end_program(int status);
