// zorcmp, the compiler of 4GL programs: SOURCE.spl becomes SOURCE.op6.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>

#include "compiler/compiler.h"
#include "compiler/driver.h"
#include "compiler/output/language_capture.h"
#include "dbaccess/dictionary/dictionary.h"
#include "display/display.h"
#include "display/process/notifications.h"
#include "language/compile_messages.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"

// Who may compile without a right or level of his own: the name in lib/compile_user, if there is one.
static std::string privileged_user() {
    std::string name;
    // If the file can't be opened, name stays empty.
    std::getline(std::ifstream(talvenlib + "compile_user"), name);
    return name;
}

static bool may_compile() {
    // Line mode without a dictionary asks for no right or level; the user is looked up only on the
    // other path.
    if (!cmp_options.use_disp_int && !cmp_options.need_dict) {
        zor_init();
        return true;
    }
    zor_ctrl();
    zor_user();
    // One of the three is enough, and level 7 itself is not. The test for an empty user_name keeps
    // it from matching the empty name that a missing file gives.
    return (zoruser_flags & right_developer) || security > 7 ||
           (!user_name.empty() && user_name == privileged_user());
}

static void open_dictionaries() {
    to_open |= dict_opens_version;
    if (cmp_options.prog_object)
        to_open |= dict_opens_relations | dict_opens_programs | dict_opens_program_objects;
    if (!cmp_options.user_dict.empty()) open_dict(cmp_options.user_dict, true);
    if (!cmp_options.global_dict.empty()) open_dict(cmp_options.global_dict, true);
    // Neither option has led to an open dictionary, so one is opened without a name.
    if (num_dicts == 0) open_dict("", true);
}

static void start(const std::vector<std::string>& arguments, std::vector<std::string>& sources) {
    const bool understood = read_command_line(arguments, sources);
    if (!understood) {
        std::fputs(usage_text, stdout);
        // The hooks are not installed yet, so this leaves directly and not through tidy_up.
        std::exit(-1);
    }
    // The checks below report through hooks.message and leave through tidy_up, so the hooks must
    // be in place before them.
    install_hooks();
    back_out_on_signals();  // the end comes between two statements, or when the user would be asked
    if (cmp_options.use_disp_int) start_display();
    if (!cmp_options.use_disp_int) {
        _batched = 1;
        print_plainly();
    }
    if (!may_compile()) {
        hooks.message("Sorry, you do not have permission to compile");
        tidy_up(-1);
    }
    // Null means that the verb table is in order; otherwise this is the keyword at which the order
    // breaks.
    if (const char* keyword = ck_verbs()) {
        hooks.message(std::string("VERB TABLE OUT OF ORDER AT '") + keyword + "'");
        tidy_up(-1);
    }
    if (cmp_options.need_dict) open_dictionaries();
    open_language();
}

int main(int argc, char** argv) {
    fill_standard_files();
    std::vector<std::string> sources;
    start({argv + 1, argv + argc}, sources);
    int first_fault = 0;
    for (const std::string& source : sources) {
        // errflg still belongs to the source before, whose reports the user may want to read
        // first.
        if (errflg != 0 && cmp_options.use_disp_int) press_return(std_win);
        const std::time_t started = std::time(nullptr);  // the user's time to read is not counted
        compile_source(source);
        // The sources that remain are not compiled, and the signal's number becomes the exit
        // status.
        if (stop_signal != 0) tidy_up(stop_signal);
        if (!cmp_options.use_disp_int)
            show_result();
        else if (cmp_options.summary && code_length() != 0)
            show_summary(static_cast<int>(std::time(nullptr) - started));
        setbss(0);
        dsetbss(0);
        ti_reset();
        // Keeps the first result that isn't 0, so that a later source without errors doesn't hide
        // it.
        if (first_fault == 0) first_fault = errflg;
    }
    // An exit status has eight bits, so 256 errors would look like success without the limit. 3
    // errors give 3, 300 give 255, and an abandoned source with -1 gives 255 too.
    tidy_up(first_fault < 0 ? 255 : std::min(first_fault, 255));
}
