// Reports as plain text and as HTML, and the files that they are put into.
#pragma once

#include <string>
#include <string_view>

#include "printmgr/reports/report_file.h"

std::string re_format(std::string_view coded);  // the characters of a line, boxes drawn with | - +

enum class converted_form { text, html, as_stored };  // as_stored: an XML report as it is; others as text
enum class page_breaks { form_feeds, empty_lines, nothing };

// Appends the whole report, or after a message nothing. A text report behind another starts with a page
// break.
bool convert_report(report_file& report, converted_form format, page_breaks breaks, std::string& output);

// False after a message; a file that was there stays as it was then.
bool write_output_file(const std::string& path, std::string_view content);
// Through the terminal, to the emulator on the user's PC.
bool send_to_pc(const std::string& name, std::string content);

// --- What all outputs check; false after a message ---

bool has_a_body(const report_facts& text_report);
bool was_read_whole(const report_file& report);

inline bool is_taken_by_run(const report_facts& report, bool batched_only) {
    return report.waits_to_be_printed() && (!batched_only || report.state == report_state::batched);
}
