// What the list generator and the report generator have in common: command line, start and end, and the
// output to the screen, a spool file or a web page. A run goes:
//
//   start_generator;  read the extract's columns;  choose_output;  compile;
//   if (wants_output()) { open_output;  for each record: serve_signals, print, check_output;  close_output; }
//   end_generator;
//
// Failures show their message and end the program through `tidy_up(-1)`. A signal ends it with a message and
// its number as the status, at the next `serve_signals` or while a key is awaited.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "enquiry/common/html_writer.h"
#include "lib/held_file.h"
#include "lib/site/message_texts.h"
#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"
#include "spool/spool.h"

struct generator_program {
    const char* kind;  // "LST" or "RPT", for the title
    std::span<const message_text> texts;
    std::array<const char*, 3> usage;  // what follows the program's name in each line

    // Numbers of its texts.
    int usage_word, screen_in_batch, terminated, no_window, no_spool_file, no_html_file;
};

enum class output_form { screen, spool_file, html_text, html_table };

struct generator_run {
    std::string whoami;
    std::string source;
    held_file extract{{}, file_descriptor()};
    std::string enquiry_name;                  // given with -f, or else the source
    held_file enquiry{{}, file_descriptor()};  // as the runner has read it
    std::string format_file;
    output_form form = output_form::screen;
    bool check_only = false;

    bool on_screen() const { return form == output_form::screen; }
    bool is_html() const { return form == output_form::html_text || form == output_form::html_table; }
};

extern generator_run generator;
extern spool_ctx sf;  // never opened for a web page
extern html_writer htm;

// Reads the command line and the settings, starts the display, catches signals and names the error file.
void start_generator(const generator_program& program, int argc, char** argv);
// Opens the source; -1 with `errno`. Run by hand, messages are as private as this very file.
int open_section();
// Reads on to what stands behind FORMAT IS LST or RPT.
void skip_to_section();
// Refuses the screen in batch, and reads a web page's format file.
void choose_output();
bool wants_output();  // more than a check was asked for, and no error was reported

// "TALVEN SQL/LST - sales.enq"
std::string report_title();

// A listing on the screen gets the report's title even when `titled` is false.
void open_output(bool titled = true);
void check_output();  // ends the program when a write has failed; cheap
void close_output();

// With the status that the reported errors give.
[[noreturn]] void end_generator();

// The drill-down link of a field in `sf`, made when it is first asked for. Page headings have links of their
// own.
report_link& drill_link(std::string_view name, std::string_view drill_text);
// What goes into a link's `value` for the field that its `other_name` names.
std::string drill_value(const std::uint8_t* field, field_desc desc, column_type type);
