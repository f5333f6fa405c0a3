#include "runtime/run_start.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <utility>

#include "curses/curses.h"
#include "dbaccess/dbaccess.h"
#include "dbaccess/remote/server_link.h"
#include "display/client/client_info.h"
#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/site/error_log.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "runtime/program/procedures.h"
#include "runtime/program/program_end.h"
#include "runtime/program/run_statistics.h"
#include "runtime/program/signals.h"
#include "runtime/program/table_loader.h"
#include "runtime/program/working_directory.h"
#include "runtime/runtime_hooks.h"

start_options started_with;

static std::string whoami, data_area;
static const char* own_usage = "";
static int lowered_security = -1;
static char given_group = 0;

static void take_passed_values(const std::string& marks) {
    started_by_call = true;
    passed_values = marks;
}

static void read_passed_values() {
    if (const char* const marks = std::getenv(passed_values_variable)) take_passed_values(marks);
    unsetenv(passed_values_variable);  // it isn't for the programs that this one starts
}

const option common_options[] = {
    {'l', option_value::none, [](const std::string&) { started_with.logs_keys = true; }},
    {'c', option_value::none, [](const std::string&) { dont_check = 1; }},
    {'t', option_value::required, set_input_timeout},
    {'s', option_value::required, [](const std::string& level) { lowered_security = leading_number(level); }},
    {'g', option_value::required,
     [](const std::string& group) { given_group = group.empty() ? '\0' : group[0]; }},
    {'b', option_value::digits, [](const std::string&) { _batched = 1; }},
    {'p', option_value::required, [](const std::string& file) { return_file = file; }},
    {'n', option_value::required, take_passed_values},  // from a CALL of an older release, which still runs
    {'i', option_value::required, [](const std::string& file) { started_with.screen_file = file; }},
    {'d', option_value::required, [](const std::string& name) { data_area = name.substr(0, 59); }},
    {'r', option_value::required, [](const std::string& file) { status_file = file; }},
    {'v', option_value::none, [](const std::string&) { started_with.verbose = true; }},
    {'x', option_value::required,
     [](const std::string& level) { started_with.debug_level = leading_number(level); }},
};

void show_usage() {
    _no_output = 0;
    if (!isatty(STDOUT_FILENO)) _batched = 1;  // somebody reads it elsewhere
    init_disp_int();
    dclear();
    dtextf(0, "Usage: %s [args] [program [parameters]]\n\n", whoami.c_str());
    for (const char* line :
         {"args = -l          - Log key strokes\n", "       -c          - Don't check indices on file open\n",
          "       -t mins     - Timeout input\n", "       -s sec      - Lower security\n",
          "       -g grp      - Set this group code\n", "       -b [tty]    - Run as a batch job\n",
          "       -p file     - Parameters file\n", "       -i file     - Screen image file\n", own_usage})
        dtext(0, line);
    drefresh();
    press_return(std_win);
    end_disp_int();
    std::exit(-1);
}

// The terminal shows what the calling program left on it.
static void take_over_screen(bool has_program) {
    std::string& screen_file = started_with.screen_file;
    if (screen_file.empty()) return;
    if (!has_program) show_usage();
    if (_batched || zorclient_mode)
        screen_file.clear();
    else
        restore_screen(screen_file.c_str());
}

// Nobody sees what a service shows, for instance that its user is not registered.
static void log_messages() {
    hooks.message = [](const std::string& text) {
        error_log().add("zorapi", text);
        message_str(text);
    };
}

static void identify_user() {
    zor_ctrl();
    zor_user();
    if (given_group && security >= highest_level) user_group = given_group;
    if (lowered_security >= 0 && lowered_security < security) security = lowered_security;
    if (security >= highest_level) _zor_trap_errors = true;
}

static void show_program_name(const std::string& program) {
    std::string name = program.substr(program.find_last_of("/\\") + 1).substr(0, 99);
    name.resize(std::min(name.find('.'), name.size()));
    di_tree_root(name);
}

static void choose_program(main_program& main, std::vector<std::string> arguments) {
    if (!arguments.empty()) {
        main.arguments = std::move(arguments);
        if (!_batched) show_program_name(main.arguments[0]);
    } else if (!def_task.empty()) {
        main.arguments = {def_task};
    } else {
        miscerror("No default task known for user");
    }
}

main_program& start_run(int argc, char** argv, std::vector<option> options, const char* usage_lines) {
    whoami = argv[0];
    own_usage = usage_lines;
    std::vector<std::string> arguments(argv + 1, argv + argc);
    install_runtime_hooks();
    options.insert(options.end(), std::begin(common_options), std::end(common_options));
    if (!read_options(arguments, options)) show_usage();
    read_passed_values();
    init_disp_int();
    take_over_screen(!arguments.empty());
    std::signal(SIGINT, [](int signal_number) { run_signal = signal_number; });
    if (!hooks.x_windows()) not_tty = !isatty(STDIN_FILENO);
    if (zor_api_server) log_messages();
    identify_user();
    di_module_code("");
    di_function_code("");
    read_statistics_settings();
    zor_language = environment_text("ZORLANGUAGE");

    static main_program main;
    main.main = &main;
    main.current = &main;
    prg_main = &main;
    prg = &main;
    main.data_area = data_area;
    if (!data_area.empty()) di_data_area(data_area, is_beta_release());
    choose_program(main, std::move(arguments));
    conn_server();
    iserrno = errno = 0;  // that no server is named is no error of the program
    main.directory = start_directory();
    return main;
}
