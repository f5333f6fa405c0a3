/*
 * Prepares a run of the print manager and brings it to its end. The hooks must be installed first,
 * because the startup ends the program through them when something is missing. The startup then
 * opens the display, reads the settings and enters the report directory, in this order. The ending
 * gives up open jobs and mail, removes work files and closes the display. The name of the caller's
 * screen dump is kept from the start for that moment.
 */
#include "printmgr/program.h"

#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "curses/curses.h"
#include "display/process/notifications.h"
#include "display/widgets/command_window.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "printmgr/reports/work_files.h"
#include "printmgr/screens/pickers.h"
#include "printmgr/settings/printer_lists.h"
#include "printmgr/settings/user_defaults.h"
#include "spool/mail/mail.h"
#include "spool/printing/printing.h"
#include "spool/user_interface.h"

// Kept here because end_program gets nothing but a status.
static std::string backing_screen;

static void print_usage() {
    const auto joined = [](txt first, txt second) { return phrase(first) + '-' + phrase(second); };
    const std::string report = joined(txt::spool_word, txt::file_word);
    const std::string user = joined(txt::user_word, txt::name_word);
    const std::string users = "[-m <" + user + "> [<" + user + "...>]]";
    const std::string printer = "[<" + joined(txt::printer_word, txt::name_word) + ">]";
    const std::string forms[] = {
        "-?",
        "-d [-a | <" + phrase(txt::days_word) + ">]",
        "-h <" + phrase(txt::host_word) + ':' + phrase(txt::directory_word) + '>',
        "-t [-q] <" + report + "> <" + joined(txt::text_word, txt::file_word) + '>',
        "-t -h [-q] <" + report + "> <" + joined(txt::html_word, txt::file_word) + '>',
        "-p " + printer,
        "-b " + printer,
        "-b " + users,
        report + ' ' + users,
        report + ' ' + printer,
    };
    std::fprintf(stderr, "%s: %s\n", text_of(txt::usage), whoami.c_str());
    for (const std::string& form : forms)
        std::fprintf(stderr, "       %s [%s]\n", whoami.c_str(), form.c_str());
}

// The caller drew on the terminal itself, which the workstation client has covered.
static void redraw_callers_screen() {
    zorclient_mode = 0;
    if (!initscr()) return;
    restore_screen(backing_screen.c_str());
    // Refreshing curscr makes curses paint the whole terminal anew, whatever it believes to be on
    // it already.
    wrefresh(curscr);
    endwin();
}

// A signal comes here too, so nothing may be left to the ends of scopes.
[[noreturn]] static void end_program(int status) {
    print_abort(false);
    mail_cancel();
    // std::exit doesn't run the destructors of local objects, so files held by a work_files
    // further up the stack would stay behind.
    work_files::remove_all();
    if (status == status_usage) print_usage();
    if (must_backout < 0) _no_output = 0;
    const bool covers_caller = zorclient_mode && !backing_screen.empty();
    end_disp_int();
    // Has to follow end_disp_int, as it starts and ends curses once more for itself.
    if (covers_caller) redraw_callers_screen();
    std::exit(status);
}

void install_program(const char* program_path) {
    whoami = base_name(program_path);
    install_user_interface();
    hooks.print_util = disp_beep;  // it never starts itself
    hooks.texts = print_manager_texts;
    hooks.tidy_up = end_program;
    // _batched is looked at for each message, since startup sets it only after this hook is in
    // place.
    hooks.message = [](const std::string& text) { _batched ? mess_str(text) : message_str(text); };
    // The default action would end the program. A handler, unlike an ignored signal, isn't passed
    // on to programs that are started from here.
    std::signal(SIGXFSZ, [](int) {});  // a file that may not grow is a write that fails
}

static std::string report_directory_for(const manager_options& options) {
    if (!options.directory.empty()) return options.directory;
    const std::vector<std::string> directories = get_report_directories();
    // There is at least one directory in the list, so the first can be taken unasked. It also
    // stays the choice if the picker leaves it unchanged.
    std::string chosen = directories[0];
    if (options.choose_directory && directories.size() > 1) show_all_altrepdirs(directories, chosen);
    return chosen;
}

void startup(const manager_options& options) {
    // Without being asked for, a run is batched only if it has neither a DISPLAY nor a terminal as
    // its input, as when cron starts it.
    _batched = options.without_screen || (environment_text("DISPLAY").empty() && !isatty(STDIN_FILENO));
    // Must be taken before enter_report_directory, which leaves this directory.
    cmnd_def_home = current_directory();
    backing_screen = options.backing_screen;
    init_disp_int();
    end_tidily_on_signals();
    if (!backing_screen.empty() && !zorclient_mode) restore_screen(backing_screen.c_str());
    zor_ctrl();
    zor_user();
    get_printcaps();
    get_printers();
    // This ends every run at a site without printers, even one that would only convert or mail.
    if (pr_list.empty()) {
        mess(txt::no_printers_defined);
        tidy_up(status_failed);
    }
    get_user_defaults();
    read_forms();
    if (!enter_report_directory(report_directory_for(options))) tidy_up(status_failed);
}
