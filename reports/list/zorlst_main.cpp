// zorlst, the list generator: prints the rows of an extract as the enquiry's list section says. zorsql starts
// it.
#include "enquiry/common/generator.h"
#include "lib/standard_files.h"
#include "reports/list/list_records.h"
#include "reports/list/list_run.h"
#include "reports/list/list_section.h"
#include "reports/list/list_texts.h"

// Describes the list generator to the shared start-up code and runs its steps. main starts the
// generator, reads the section, lays the list out, prints it if output is wanted, and ends. The
// order matters: read_section needs the extract's columns to be known, and lay_out_list places
// them by what the section asked for and may still change the report's width.
constexpr generator_program zorlst{
    .kind = "LST",
    .texts = list_texts,
    .usage = {"[-b] file.enq file.xtr [spool-file]", "[-h|H] file.enq file.xtr [output-file-name]",
              "[-h|H] file.enq file.xtr [output-file-name][html_format_file]"},
    .usage_word = static_cast<int>(list_text::usage),
    .screen_in_batch = static_cast<int>(list_text::screen_in_batch),
    .terminated = static_cast<int>(list_text::terminated),
    .no_window = static_cast<int>(list_text::no_window),
    .no_spool_file = static_cast<int>(list_text::no_spool_file),
    .no_html_file = static_cast<int>(list_text::no_spool_file),
};

int main(int argc, char** argv) {
    fill_standard_files();
    start_generator(zorlst, argc, argv);
    recfields();
    choose_output();
    read_section();
    lay_out_list();
    if (wants_output()) genreport();
    end_generator();
}
