// zorrpt makes a report of an enquiry's extract, laid out by the source that follows FORMAT IS RPT.
#include <string>

#include "display/display.h"
#include "enquiry/common/generator.h"
#include "language/compile_messages.h"
#include "language/scanner.h"
#include "lib/program_hooks.h"
#include "lib/standard_files.h"
#include "lib/text.h"
#include "reports/report/report_program.h"
#include "reports/report/report_texts.h"
#include "reports/report/values.h"

constexpr generator_program this_program{
    .kind = "RPT",
    .texts = report_texts,
    .usage = {"report-spec header-file [spool-file]", "-h|H report-spec header-file [output-file-name]",
              "-h|H report-spec header-file [output-file-name] [html_format_file]"},
    .usage_word = static_cast<int>(report_text::usage),
    .screen_in_batch = static_cast<int>(report_text::screen_in_batch),
    .terminated = static_cast<int>(report_text::terminated),
    .no_window = static_cast<int>(report_text::no_window),
    .no_spool_file = static_cast<int>(report_text::no_spool_file),
    .no_html_file = static_cast<int>(report_text::no_html_file),
};

[[noreturn]] static void refuse(const std::string& text) {
    // The text can contain a file name with percent signs, so it is passed as an argument and not
    // as the format.
    dispmsg("%s", text.c_str());
    tidy_up(-1);
}

[[noreturn]] static void refuse_header(report_text text, const std::string& detail = {}) {
    refuse(generator.whoami + ": " + text_of(text) + detail);
}

static void rec_fields(xtr_reader& extract) {
    constexpr int longest_record = 4999;
    const std::string name = " '" + generator.extract.name + "'";
    // The refusing cases end the program, so they need no break, and the code below can count on
    // an open extract.
    switch (extract.open(generator.extract.path())) {
        case xtr_fault::none: break;
        case xtr_fault::cant_open: refuse_header(report_text::cant_open_extract, name);
        case xtr_fault::wrong_magic: refuse_header(report_text::wrong_magic);
        default: refuse_header(report_text::short_header);
    }
    const int length = extract.record_length();
    // Lengths from 1 to 4999 pass. 0 or 5000 ends the program and shows the number in brackets.
    if (length < 1 || length > longest_record)
        refuse_header(report_text::wrong_record_length, text_format(" (%d)", length));
    if (extract.read_columns() != xtr_fault::none) refuse(text_of(report_text::error_reading) + name);
    if (extract.columns().empty()) refuse(text_of(report_text::no_columns));
    // Added before the source is parsed, the extract's columns get the lowest numbers, in the
    // extract's order.
    for (const xtr_column& column : extract.columns()) rpt::add_column(column, true);
    rpt::report.record_size = length;
}

// The order counts: the arguments name the extract, the evaluator must be ready before rec_fields
// adds columns, and parse needs those columns to find names. The reader lives through all of it,
// because gen_report goes on with the one whose header was read here. When no output is wanted,
// the source is still parsed, but no report is made.
int main(int argc, char** argv) {
    fill_standard_files();
    start_generator(this_program, argc, argv);
    rpt::start_expressions();
    xtr_reader extract;
    rec_fields(extract);
    choose_output();
    if (open_section() != 0) refuse(text_of(report_text::cant_open) + (" '" + generator.source + "'"));
    rpt::parse();
    if (wants_output()) rpt::gen_report(extract);
    end_generator();
}
