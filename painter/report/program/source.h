// The one file that the report painter works on: reading it, saving it, and what is done with its ranges.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "painter/common/program.h"
#include "painter/common/source_file.h"
#include "painter/report/model/model.h"

namespace painter::report {

extern source_file source;

// Reads the file and lists its sections. The program ends when it can't, or the enquiry is no report.
void do_init_parse();
// The same when the file is no longer what was read. True when it wasn't.
bool follow_changes();

// Saves the text and lists its sections anew. False, after a message, when the text is in no file now: the
// caller's copy is the only one.
bool re_name(std::string_view text);

// Some consecutive sections, by their index in `ssect`, or the whole file.
struct section_range {
    int first = 0, count = 1;
    bool whole = false;
};
// None when the source ends before them.
std::optional<source_range> lines_of(const section_range& sections);

void dopaint(const section_range& sections, paint_mode mode);
void doed(const section_range& sections);  // in the editor
void docmp();                              // checks the file
void dospl();                              // runs it

}  // namespace painter::report
