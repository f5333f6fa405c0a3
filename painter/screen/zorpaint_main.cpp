// zorpaint, the painter of screens, menus and procedures: its command line, its start and its end.
#include <unistd.h>

#include <csignal>
#include <cstdlib>

#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary.h"
#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "display/widgets/dialogs.h"
#include "language/screen_messages.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/text.h"
#include "painter/common/text/reader.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/commands/paint.h"
#include "painter/screen/program/session.h"
#include "painter/screen/program/source_names.h"
#include "spool/key_services.h"

namespace zorpaint {
namespace {

struct program_end {
    int status;  // above 0: a signal
};

[[noreturn]] void give_up(screen_text reason) {
    acknowledge(text_of(reason));
    tidy_up(status_failed);
}

[[noreturn]] void usage(const std::string& program) {
    for (const auto& [letter, meaning] :
         {std::pair('I', screen_text::with_includes), {'S', screen_text::without_includes}})
        acknowledge(text_format("%s: %s [-%c] file.spl, %s", text_of(screen_text::usage), program.c_str(),
                                letter, text_of(meaning)));
    tidy_up(status_failed);
}

bool skips_include_files(const arg_vector& words) {
    enum { yes, no };
    if (words.size() == 2)
        return yes_no_box(text_of(screen_text::yes_no_box), yes,
                          text_of(screen_text::skip_includes_question)) != no;
    const char option = words.size() == 3 && words[1].size() > 1 ? words[1][1] : '\0';
    if (option != 'S' && option != 'I') usage(std::string(base_name(words[0])));
    return option == 'S';
}

source_names names_of(std::string path) {
    constexpr std::string_view extension = ".spl";
    if (path.ends_with(extension)) path.resize(path.size() - extension.size());
    const std::string file(base_name(path));
    const std::string directory =
        file.size() < path.size() ? path.substr(0, path.size() - file.size() - 1) : "";
    return {path + ".spl", path + ".pnt", path, file, std::string(base_name(directory))};
}

void install_hooks() {
    fill_standard_files();
    hooks.texts = screen_texts;
    di_install_hooks();
    db_install_hooks();
    install_key_services();
    hooks.tidy_up = [](int status) { throw program_end{status}; };
    hooks.give_help = hooks.give_phelp = give_help;
    show_reports_on_screen();
}

int run(const arg_vector& words) {
    get_talven();
    end_tidily_on_signals();
    set_alarm_proc(nullptr);
    init_disp_int();
    full_win = di_get_std_win(text_of(screen_text::program_title));
    if (!full_win) return status_failed;
    const bool skip_include_files = skips_include_files(words);

    zor_ctrl();
    zor_user();
    zor_utab(std::string(base_name(words[0])), current_directory());
    if (environment_text("ZORDICT").empty() && environment_text("ZORUSRDICT").empty())
        give_up(screen_text::no_dictionary);
    if (expert) change_verbose();

    names = names_of(words.back());
    if (access(names.splname.c_str(), F_OK) != 0) give_up(screen_text::no_such_source);
    if (access(names.splname.c_str(), R_OK | W_OK) != 0) give_up(screen_text::no_permission);
    open_dict("", true);
    painter::use_language(painter_dialect, spl_classes);
    const int status = paint_source(skip_include_files);
    serve_signals();  // a hang-up may have ended the session by backing out of its inputs
    return status;
}

}  // namespace
}  // namespace zorpaint

int main(int count, char** words) {
    zorpaint::install_hooks();
    int status = 0;
    try {
        status = zorpaint::run(count > 0 ? arg_vector(words, words + count) : arg_vector{"zorpaint"});
    } catch (const zorpaint::program_end& end) {
        status = end.status;
    }
    hooks.tidy_up = [](int late_status) { std::exit(late_status); };
    close_dict();
    end_disp_int();
    end_utab();
    io_terminate(status);
    return status;
}
