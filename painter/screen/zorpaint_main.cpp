// zorpaint, the painter of screens, menus and procedures: its command line, its start and its end.
#include <unistd.h>

#include <string>
#include <utility>

#include "dbaccess/dictionary/dictionary.h"
#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "display/widgets/dialogs.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/text.h"
#include "painter/common/program.h"
#include "painter/common/text/reader.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/commands/paint.h"
#include "painter/screen/program/session.h"
#include "painter/screen/program/source_names.h"

namespace painter::screen {

// Shows the reason in a dialog, so it can be called only once `run` has its window.
[[noreturn]] static void give_up(screen_text reason) {
    acknowledge(text_of(reason));
    tidy_up(status_failed);
}

// Shows one message for each option letter, then ends the program.
[[noreturn]] static void usage(const std::string& program) {
    for (const auto& [letter, meaning] :
         {std::pair('I', screen_text::with_includes), {'S', screen_text::without_includes}})
        acknowledge(text_format("%s: %s [-%c] file.spl, %s", text_of(screen_text::usage), program.c_str(),
                                letter, text_of(meaning)));
    tidy_up(status_failed);
}

static bool skips_include_files(const arg_vector& words) {
    // Everything but a clear no skips the include files.
    if (words.size() == 2) return ask_yes_no(screen_text::skip_includes_question, yes) != no;
    // Only the second character of the option is looked at. A word too short to have one gives
    // '\0' and ends in `usage`, as does a wrong number of words.
    const char option = words.size() == 3 && words[1].size() > 1 ? words[1][1] : '\0';
    if (option != 'S' && option != 'I') usage(std::string(base_name(words[0])));
    return option == 'S';
}

// The extension may be given or left out. From `shop/stock/parts.spl` come `shop/stock/parts.spl`,
// `shop/stock/parts.pnt`, `shop/stock/parts`, `parts` and `stock`.
static source_names names_of(std::string path) {
    constexpr std::string_view extension = ".spl";
    if (path.ends_with(extension)) path.resize(path.size() - extension.size());
    const std::string file(base_name(path));
    // The 1 is the slash between directory and file. A bare file name has no directory.
    const std::string directory =
        file.size() < path.size() ? path.substr(0, path.size() - file.size() - 1) : "";
    return {path + ".spl", path + ".pnt", path, file, std::string(base_name(directory))};
}

static int run(const arg_vector& words) {
    set_alarm_proc(nullptr);
    init_disp_int();
    full_win = di_get_std_win(text_of(screen_text::program_title));
    // There is no window yet to show a message in, so this only returns the status.
    if (!full_win) return status_failed;
    // May ask a question or show the usage, so it has to wait for the window.
    const bool skip_include_files = skips_include_files(words);

    begin_session(std::string(base_name(words[0])));
    if (!dictionary_is_named()) give_up(screen_text::no_dictionary);
    if (expert) change_verbose();

    names = names_of(words.back());
    // Asked first, so that a missing file is not reported as a lack of permission.
    if (access(names.splname.c_str(), F_OK) != 0) give_up(screen_text::no_such_source);
    if (access(names.splname.c_str(), R_OK | W_OK) != 0) give_up(screen_text::no_permission);
    open_dict("", true);
    painter::use_language(painter_dialect, spl_classes);
    const int status = paint_source(skip_include_files);
    serve_signals();  // a hang-up may have ended the session by backing out of its inputs
    return status;
}

}  // namespace painter::screen

int main(int count, char** words) {
    fill_standard_files();
    using namespace painter::screen;
    // The argument list may be empty, but `run` uses the first word as the program's name. With
    // only that word it ends in `usage`.
    const arg_vector arguments = count > 0 ? arg_vector(words, words + count) : arg_vector{"zorpaint"};
    hooks.texts = screen_texts;
    return painter::run_painter(give_help, [&] { return run(arguments); });
}
