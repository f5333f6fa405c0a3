// zorr_pnt, the report painter: its command line, its start and its end. A file with one section is painted
// at once; any other gets the section menu.
#include <unistd.h>

#include <cstdlib>
#include <new>

#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary.h"
#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "language/screen_messages.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/text.h"
#include "painter/common/text/reader.h"
#include "painter/report/canvas/paint.h"
#include "painter/report/model/texts.h"
#include "painter/report/program/section_menu.h"
#include "painter/report/program/source.h"
#include "spool/key_services.h"

namespace painter::report {
namespace {

struct program_end {
    int status;  // above 0: a signal
};

[[noreturn]] void usage(const std::string& program) {
    message("%s %s %s", text_of(pnt_text::usage), program.c_str(), "file[.enq] [.spl]");
    tidy_up(status_failed);
}

[[noreturn]] void end_with(pnt_text reason) {
    dispmsg("%s", text_of(reason));
    tidy_up(status_failed);
}

void install_hooks() {
    fill_standard_files();
    hooks.texts = pnt_texts;
    di_install_hooks();
    db_install_hooks();
    install_key_services();
    hooks.tidy_up = [](int status) { throw program_end{status}; };
    hooks.give_help = hooks.give_phelp = give_help;
    show_reports_on_screen();
}

void run(const arg_vector& words) {
    get_talven();
    end_tidily_on_signals();
    init_disp_int();
    disp_clear(di_get_std_win(text_of(pnt_text::program_title)));
    const std::string program(base_name(words[0]));
    if (words.size() != 2) usage(program);
    source.path = words[1];
    zor_ctrl();
    zor_user();
    zor_utab(program, current_directory());

    if (environment_text("ZORDICT").empty() && environment_text("ZORUSRDICT").empty())
        end_with(pnt_text::no_dictionary);
    if (access(source.path.c_str(), R_OK | W_OK) != 0) end_with(pnt_text::permission_denied);
    const bool enquiry = source.path.ends_with(".enq");
    if (!enquiry && !source.path.ends_with(".spl")) usage(program);
    use_language(report_painter_dialect, enquiry ? report_classes : spl_classes);
    open_dict("", true);

    do_init_parse();
    if (ssect.size() == 1)
        dopaint({}, paint_mode::alone);
    else
        showscreens();
    mackmsg();
}

int run_to_the_end(const arg_vector& words) {
    try {
        try {
            run(words);
        } catch (const std::bad_alloc&) {
            end_with(pnt_text::out_of_memory);
        }
        return 0;
    } catch (const program_end& end) {
        return end.status;
    }
}

}  // namespace
}  // namespace painter::report

int main(int count, char** words) {
    painter::report::install_hooks();
    const int status = painter::report::run_to_the_end(count > 0 ? arg_vector(words, words + count)
                                                                 : arg_vector{"zorr_pnt"});
    hooks.tidy_up = [](int late_status) { std::exit(late_status); };
    close_dict();
    end_disp_int();
    end_utab();
    io_terminate(status);
    return status;
}
