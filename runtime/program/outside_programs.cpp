// COMMAND, ENQUIRE, and CALL of a 4GL program in a process of its own.
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <iterator>

#include "curses/curses.h"
#include "dbaccess/dbaccess.h"
#include "dbaccess/remote/server_link.h"
#include "display/client/client_info.h"
#include "display/client/services.h"
#include "display/display.h"
#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "runtime/function_hooks.h"
#include "runtime/program/command_words.h"
#include "runtime/program/procedures.h"
#include "runtime/program/program_end.h"
#include "runtime/program/working_directory.h"
#include "runtime/screens/routine_windows.h"
#include "runtime/statements/statements.h"

namespace {

struct outside_run {
    op_code operation = op_none;
    op_link record = 0;
    int flags = 0;
    bool has_handler = false;
    std::string home;
    folder_number folder = current_folder();
    std::vector<std::string> words;
    std::string values;  // which parameters are some, see `passed_values`
    std::string return_file, screen_file, status_file;

    bool has(int flag) const { return (flags & flag) != 0; }
    ~outside_run() {
        for (const std::string& file : {return_file, screen_file, status_file})
            if (!file.empty()) unlink(file.c_str());
    }
};

}  // namespace

static bool on_terminal() {
    return !_batched && !zorclient_mode && !hooks.x_windows();
}

static bool is_for_workstation(const outside_run& run) {
    return run.operation == op_command && run.has(run_rec::external) && zorclient_mode;
}

static bool runs_elsewhere(const outside_run& run) {
    return !run.home.empty() && !run.has(run_rec::batch) && !is_for_workstation(run);
}

static void add_batch_words(outside_run& run) {
    const char* const kind = run.operation == op_call ? "s" : run.operation == op_enquire ? "q" : "c";
    run.words.insert(run.words.end(), {talvendir + "bin/zorbatch", "-q", kind});
    if (!run.home.empty()) run.words.insert(run.words.end(), {"-h", run.home});
}

static bool add_runtime_words(outside_run& run) {
    run.words.push_back(talvendir + "bin/zorspl");
    const auto add = [&](const char* option, const std::string& value) {
        run.words.insert(run.words.end(), {option, value});
    };
    if (table_get(run.record, run_rec::returning) != 0) {
        if (get_tmp_name_ext(run.return_file, "", "ret", true) != 0) return false;
        add("-p", run.return_file);
    }
    // An exit code alone doesn't tell an error from EXIT 255. Without a handler it makes no difference.
    if (run.has_handler) {
        if (get_tmp_name_ext(run.status_file, "", "end", true) != 0) return false;
        add("-r", run.status_file);
    }
    if (on_terminal()) {
        if (get_tmp_name_ext(run.screen_file, "", "scr", true) != 0) return false;
        if (dump_screen(run.screen_file.c_str())) add("-i", run.screen_file);
    }
    if (input_timeout != 0) add("-t", std::to_string(input_timeout));
    if (_batched) add("-b", "0");  // without a number of its own it would take a name such as "100"
    if (!prg_main->data_area.empty()) add("-d", prg_main->data_area);
    return true;
}

static void add_enquiry_words(outside_run& run) {
    run.words.push_back(talvendir + "bin/zorsql");
    std::string options = "-";
    if (run.has(run_rec::spool)) options += 'r';
    if (run.has(run_rec::no_pause)) options += 'p';
    if (options.size() > 1) run.words.push_back(options);
    if (_batched) run.words.insert(run.words.end(), {"-b", "0"});  // as for a program
}

// With an ON ERROR clause a program that can't be found is left to the handler. The child searches the path
// again, and would not find a relative place along it.
static bool find_program(std::string& name) {
    change_ext(name, ".op6");
    name = findfile(name, environment_text("ZORPATH"));
    if (!name.empty()) name = whole_path(name);
    return !name.empty();
}

// The client tells only whether the program was started: 0 or -1.
static int run_on_client(const outside_run& run) {
    const int answer = di_serv_exec_task(run.words, run.home, run.has(run_rec::background));
    if (answer == di_task_no_directory) miscerror("COULD NOT CHDIR TO '%s'", run.home.c_str());
    return answer == di_task_started ? 0 : answer;
}

namespace {

struct told_values {
    explicit told_values(const outside_run& run) {
        if (run.operation == op_call) setenv(passed_values_variable, run.values.c_str(), 1);
    }
    ~told_values() { unsetenv(passed_values_variable); }
    told_values(const told_values&) = delete;
    told_values& operator=(const told_values&) = delete;
};

// On the default server the new program begins in the folder where this one is. The server is asked only
// behind a HOME: it may have been started anew, and a menu would end that has no file open there.
struct told_folder {
    std::string before = environment_text("ZORSERVER");
    explicit told_folder(const outside_run& run) {
        if (use_network != 1 || before.empty()) return;
        const std::string directory = runs_elsewhere(run) ? start_directory() : prg_main->directory;
        if (!directory.empty()) put_env("ZORSERVER", before.substr(0, before.find(':')) + ':' + directory);
    }
    ~told_folder() {
        if (!before.empty()) put_env("ZORSERVER", before);
    }
    told_folder(const told_folder&) = delete;
    told_folder& operator=(const told_folder&) = delete;
};

}  // namespace

static int start_and_wait(const outside_run& run) {
    if (is_for_workstation(run)) return run_on_client(run);
    const told_values values(run);
    const told_folder folder(run);
    const std::string& program = run.words[0];
    if (hooks.x_windows() && run.has(run_rec::background)) return fexec(program, run.words) < 0 ? -1 : 0;
    not_safe();
    tmp_end_disp_int();
    const int status =
        run.has(run_rec::no_xterm) || _batched ? fexecw(program, run.words) : xfexecw(program, run.words);
    safe();
    return status;
}

static void show_screen_again(const outside_run& run) {
    if (!run.screen_file.empty()) {
        restore_screen(run.screen_file.c_str());
        need_ref_all = 1;
    } else if (!run.has(run_rec::background | run_rec::no_refresh)) {
        disp_refresh_all(1);
    }
    put_back_utab();
    if (runs_elsewhere(run)) return_to_folder(run.folder);
    send_program_codes();
}

// --- the end ---

// A blank ends the line of a number, date or time: see `write_return_file`.
static std::vector<passed_word> read_return_file(const std::string& name) {
    std::ifstream file(name);
    while (!file && errno == EMFILE && close_one(1, false)) file.open(name);
    if (!file) miscerror("Can't open return parameters file (err=%d)", errno);
    std::vector<passed_word> values;
    for (std::string line; std::getline(file, line);) {
        const bool is_value = line.ends_with(' ');
        values.push_back({std::string(strip_trail(line)), is_value});
    }
    unlink(name.c_str());
    return values;
}

static bool ended_by_error(const outside_run& run) {
    int status = 0;
    return std::ifstream(run.status_file) >> status && status < 0;
}

// What a wait status means: true for a run that ended by itself.
static bool judge(const outside_run& run, const std::string& name, int status) {
    if (ended_by_error(run)) return false;
    if (status == 0) return true;
    const char* text = nullptr;
    if (status == -1) {
        message("Can't execute '%s'", run.has(run_rec::pause) ? run.words[0].c_str() : name.c_str());
        return false;
    }
    if (run.has(run_rec::batch))
        text = "Error executing batch program '%s'";
    else if (run.operation == op_call && WIFSIGNALED(status))
        text = "Error executing 4GL program '%s'";
    else if (run.operation == op_enquire)
        text = "Error executing QUERY '%s'";
    if (text) {
        if (!run.has_handler) format_message2(text, run.has(run_rec::batch) ? "bin/zorbatch" : name.c_str());
        return false;
    }
    if (!WIFSIGNALED(status)) return true;
    message("'%s' terminated with signal %d", name.c_str(), WTERMSIG(status));
    exit_status = -1;
    return false;
}

static bool prepare_words(outside_run& run) {
    if (run.has(run_rec::pause)) run.words.push_back(talvenbin + "zorexec");
    if (run.has(run_rec::batch))
        add_batch_words(run);
    else if (run.operation == op_call)
        return add_runtime_words(run);
    else if (run.operation == op_enquire)
        add_enquiry_words(run);
    return true;
}

int run_external(op_code operation, op_link record, op_link error_end) {
    ackmsg();
    exit_status = -2;
    outside_run run;
    run.has_handler = error_end != 0;
    run.operation = operation;
    run.record = record;
    run.flags = table_get(record, run_rec::flags);
    if (const op_link home = table_get(record, run_rec::home)) run.home = cmd_move(home);
    const bool elsewhere = runs_elsewhere(run);
    if (elsewhere) change_or_fail(run.home);
    std::string name = cmd_move(table_get(record, run_rec::name));
    const std::vector<passed_word> parameters = parameter_words(record, array_counts::by_element);
    for (const passed_word& parameter : parameters) run.values += parameter.is_value ? '1' : '0';
    // The run's files are made last: an error in an operand ends this program and would leave them behind.
    if ((operation == op_call && run.has_handler && !find_program(name)) || !prepare_words(run)) {
        if (elsewhere) return_to_folder(run.folder);
        return 0;
    }
    run.words.push_back(name);
    std::ranges::move(texts_of(parameters), std::back_inserter(run.words));

    const int status = start_and_wait(run);
    show_screen_again(run);
    if (!judge(run, name, status)) return 0;
    exit_status = static_cast<std::int16_t>(WEXITSTATUS(status));
    if (!run.return_file.empty())
        take_words(table_get(record, run_rec::returning), read_return_file(run.return_file));
    return 1;
}
