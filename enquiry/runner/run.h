// One run of zorsql: what its command line asks for, how it talks to the user, and how it ends.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "enquiry/runner/query.h"
#include "lib/held_file.h"
#include "lib/program_hooks.h"
#include "lib/text.h"

enum class destination { spool_file, screen, bars_on_output, commas_on_output };
enum class html_form { none, plain, table };

struct runner_run {
    std::string whoami;
    std::string filename;      // of the enquiry
    std::string display_name;  // -f: the file is then a temporary copy
    std::string authors;       // -a: who may have written what it is a copy of, if not only the user
    std::optional<held_file> source;
    std::vector<std::string> arguments;
    destination to = destination::spool_file;
    bool ask_to_screen = true, send_to_batch = true;
    bool no_pause = false, check_only = false, develop_mode = false;
    bool is_debug = false;  // copies of the work files are kept
    html_form html = html_form::none;
    std::string html_file, html_format_file;

    // Removed at the end.
    std::string preprocessed, extract, unfinished_spool_file, unfinished_stylesheet;
    bool is_found = false;  // the enquiry file
    bool has_run = false;
    int cut_by = 0;  // the signal that left a change or an export half done, which is no success
    std::set<std::string, std::less<>> cut_fields;  // those that were too short for a text

    const std::string& shown_name() const { return display_name.empty() ? filename : display_name; }
    bool is_filter() const {
        return to == destination::bars_on_output || to == destination::commas_on_output;
    }
    bool has_window() const { return !is_filter() && html == html_form::none && !checks_text_only(); }
    // -b with -c: nothing is asked, no data file is opened, and the run is no session.
    bool checks_text_only() const {
        return check_only && _batched && !is_filter() && html == html_form::none;
    }
};
inline runner_run run;

// command_line.cpp
bool read_command_line(const std::vector<std::string>& words);  // false: the usage is to be shown
[[noreturn]] void show_enquiry_usage();

// run_messages.cpp. Without a window failures go to standard error, and progress nowhere.
void install_enquiry_reports();
void end_compile_reports();
void show_line(const std::string& text, bool highlighted = false);  // on the next line of the window
void show_note(const std::string& text);                            // on the message line
void show_failure(const std::string& text);                         // waits for the user
[[noreturn]] void fail(const std::string& text);                    // and ends the run
[[noreturn]] void suberror(const query_field& field, long subscript);

// run_end.cpp
void start_enquiry_clock();
void write_cpu_stats(const std::string& directory);
[[noreturn]] void end_enquiry(int status);
[[noreturn]] void end_by_signal(int signal_number);

// While it lives, signals only set `stop_signal`. A run under nohup still takes no notice of a hang-up.
class signals_noted {
  public:
    signals_noted();
    ~signals_noted();
    signals_noted(const signals_noted&) = delete;
    signals_noted& operator=(const signals_noted&) = delete;
};

// extraction.cpp
void check_result_file();  // fails where others may have written the enquiry, and may not replace that
long extract();            // plans and runs the statement, and shows how many records it took: the result
void extract_no_rows();    // only the columns of a select, for a generator to check its text against

// hand_over.cpp
bool get_confirmation();  // of a statement that changes records
void start_generator_on_extract(long rows);
void have_generator_check();
