// zorr_pnt, the report painter: its command line, its start and its end. A file with one section is painted
// at once; any other gets the section menu.
#include <unistd.h>

#include <new>
#include <string>

#include "dbaccess/dictionary/dictionary.h"
#include "display/process/child_process.h"
#include "lib/program_hooks.h"
#include "lib/standard_files.h"
#include "lib/text.h"
#include "painter/common/text/reader.h"
#include "painter/report/canvas/paint.h"
#include "painter/report/model/texts.h"
#include "painter/report/program/section_menu.h"
#include "painter/report/program/source.h"

namespace painter::report {

[[noreturn]] static void usage(const std::string& program) {
    message("%s %s %s", text_of(pnt_text::usage), program.c_str(), "file[.enq] [.spl]");
    tidy_up(status_failed);
}

// tidy_up does not return, so callers need no way out of their own after this.
[[noreturn]] static void end_with(pnt_text reason) {
    dispmsg("%s", text_of(reason));
    tidy_up(status_failed);
}

static void run(const arg_vector& words) {
    // The display comes first because usage and end_with below show their texts on it.
    init_disp_int();
    disp_clear(di_get_std_win(text_of(pnt_text::program_title)));
    const std::string program(base_name(words[0]));
    if (words.size() != 2) usage(program);
    source.path = words[1];
    begin_session(program);

    if (!dictionary_is_named()) end_with(pnt_text::no_dictionary);
    // A file that does not exist fails here too and gets the same message, so the painter cannot
    // start a new file from a name alone.
    if (access(source.path.c_str(), R_OK | W_OK) != 0) end_with(pnt_text::permission_denied);
    const bool enquiry = source.path.ends_with(".enq");
    if (!enquiry && !source.path.ends_with(".spl")) usage(program);
    // The ending of the file name, in lower case, picks the language. That has to be settled
    // before do_init_parse reads the source.
    use_language(report_painter_dialect, enquiry ? report_classes : spl_classes);
    open_dict("", true);

    do_init_parse();
    // A source without sections goes to the menu as well, not only one with several.
    if (ssect.size() == 1)
        dopaint({}, paint_mode::alone);
    else
        showscreens();
    mackmsg();
}

static int run_while_memory_lasts(const arg_vector& words) {
    try {
        run(words);
    } catch (const std::bad_alloc&) {
        // This does not come back, so the 0 below is reached only when run has ended normally.
        end_with(pnt_text::out_of_memory);
    }
    return 0;
}

}  // namespace painter::report

int main(int count, char** words) {
    fill_standard_files();
    using namespace painter::report;
    // run takes the program's name from the first word, so there must be one even if the system
    // passed none. The usage text then follows, as no file is named.
    const arg_vector arguments = count > 0 ? arg_vector(words, words + count) : arg_vector{"zorr_pnt"};
    hooks.texts = pnt_texts;
    return painter::run_painter(give_help, [&] { return run_while_memory_lasts(arguments); });
}
