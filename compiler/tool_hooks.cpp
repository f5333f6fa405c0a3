// What the libraries call in this program: its end, fatal errors of the database layer, the help keys, and
// the area of the window where reports appear.
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "compiler/compiler.h"
#include "compiler/driver.h"
#include "compiler/output/language_capture.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/drivers/drivers.h"
#include "display/display.h"
#include "display/process/notifications.h"
#include "language/compile_messages.h"
#include "language/screen_messages.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/release.h"
#include "lib/text.h"
#include "spool/user_interface.h"

// Connects the libraries to the compiler through the hooks table and looks after the window's
// report area. install_hooks and start_display depend on the options, which must have been read by
// then; start_display also sets the rows for reports, and show_title empties them for the next
// source. end_program is the common way out: status -1 while compiling_source is set abandons just
// the current source by an exception, and any other call closes what is open and exits.
bool compiling_source;

// --- the end of a source or of the program ---

void end_program(int status) {
    if (status == -1 && compiling_source) {
        // An abandoned source must not pass for one without errors. main turns a negative first
        // fault into exit status 255.
        if (errflg == 0) errflg = -1;
        throw source_abandoned{};
    }
    static bool ending = false;  // closing something may fail and lead here again
    // The flag is set before the closing starts, so a nested call finds it true and goes straight
    // to the exit.
    if (!std::exchange(ending, true)) {
        if (!preprocessed.empty()) unlink(preprocessed.c_str());
        if (num_dicts > 0) close_dict();
        close_language();
        close_err_file();
        io_terminate(status);
        if (cmp_options.use_disp_int && main_win != nullptr) {
            // The user gets time to read the last reports before the window goes, but nobody is
            // asked after a signal.
            if (stop_signal == 0) press_return(std_win);
            end_disp_int();
        } else if (!cmp_options.use_disp_int) {
            // Results in line mode begin with a newline and leave their line open; this ends the
            // last one.
            std::puts("");
        }
    }
    std::exit(status);
}

static void execerror_hook(const std::string& text) {
    message("%s", text.c_str());
    ackmsg();
    tidy_up(-1);
}

static void ioerror_hook(std::string_view operation, const object_info*, int error, bool) {
    // A string_view need not end in NUL, so its length is passed as the precision.
    dispmsg("I/O error - %.*s (error=%d)", static_cast<int>(operation.size()), operation.data(),
            static_cast<std::int16_t>(error));
    tidy_up(-1);
}

// --- keys ---

static int give_help() {
    if (helpline.empty())
        message("Sorry, no more help available");
    else
        message("%s", helpline.c_str());
    // A help text serves once: asking again before a new one is set gives the apology.
    helpline.clear();
    return 0;
}

static std::string login_name() {
    // getlogin gives null where the process has no login terminal; the password entry of the user
    // id is tried next.
    if (const char* name = getlogin()) return name;
    const passwd* entry = getpwuid(getuid());
    return entry ? entry->pw_name : "Unknown";
}

static int give_info() {
    std::string text = "USER=" + login_name();
    // Null when standard error is redirected, and the TTY part is then left out.
    if (const char* terminal = ttyname(STDERR_FILENO)) text += std::string(", TTY=") + terminal;
    info_str(text + ", CWD=" + current_directory());
    return 0;
}

static int no_customisation() {
    message("%s", lang_trans(common_text::cannot_customise));
    return 0;
}

// Line mode has no window to show a message in.
static void print_text(const std::string& text) {
    std::puts(text.c_str());
}

void install_hooks() {
    if (cmp_options.use_disp_int)
        install_user_interface();
    else
        hooks.message = print_text;
    hooks.tidy_up = end_program;
    if (cmp_options.use_disp_int) {
        hooks.execerror = execerror_hook;
        hooks.ioerror = ioerror_hook;
    }
    hooks.give_help = hooks.give_nhelp = hooks.give_phelp = give_help;
    hooks.give_info = give_info;
    hooks.di_cust_screen = no_customisation;
}

// --- the window ---

static void clear_reports() {
    err_curr = 0;
    // Both end rows count, hence the + 1: with err_start 4 and a window 24 high, err_end is 23 and
    // the area starts at 3 and is 20 high.
    disp_clear_area(std_win, err_start - 1, 0, err_end - err_start + 1, std_win->width, di_clear_all);
}

void start_display() {
    init_disp_int();
    if (std_win == nullptr) {
        std_win = define_window(nullptr, di_win_main, DISP_LINES - 1, std::min(DISP_COLS, 100), 0, 0);
        activate_window(std_win, "ZORCMP");
    }
    disp_clear(std_win);
    std::string_view version(release + 4);
    // find_first_not_of gives npos for a text of blanks only; the limit keeps remove_prefix within
    // the view.
    version.remove_prefix(std::min(version.find_first_not_of(' '), version.size()));
    disp_text(std_win, 0, 0, 0, std::string(version) + " Compiler");
    disp_box(std_win, 0, 1, 0, 1, std_win->width);
    err_start = 4;
    err_end = std_win->height - 1;
    show_reports_on_screen();
}

void show_title() {
    if (!cmp_options.use_disp_int) {
        std::printf("\n%s:", filename.c_str());
        std::fflush(stdout);
        return;
    }
    // A negative answer ends the whole program with status 0, whatever the earlier sources gave.
    if (ackmsg() < 0) end_program(0);
    clear_reports();
    disp_text(std_win, 0, 2, 0, "Program : " + filename);
}

void show_report(const std::string& text) {
    move_err();
    err_print(text);
}

void show_informational(const std::string& text) {
    if (!no_informational) show_report(text);
}
