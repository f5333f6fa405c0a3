#include "lib/site/session_notices.h"

#include <sys/msg.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <optional>
#include <string>

#include "lib/descriptor.h"
#include "lib/open_to_others.h"
#include "lib/piped_child.h"
#include "lib/site/conversation_queue.h"
#include "lib/site/paths.h"
#include "lib/site/processes.h"
#include "lib/site/session_table.h"
#include "lib/site/user_registration.h"

namespace fs = std::filesystem;

static fs::path proc_file(pid_t process, const char* name) {
    return fs::path("/proc") / std::to_string(process) / name;
}

static bool is_session(pid_t process) {
    const auto table = read_session_table();
    return process > 1 && table && std::ranges::find(*table, process, &utab_entry::pid) != table->end();
}

static bool catches(pid_t process, int signal_number) {
    const std::string caught = status_of_process(process, "SigCgt:");
    return std::strtoull(caught.c_str(), nullptr, 16) >> (signal_number - 1) & 1;
}

// Also a program that a newer one has replaced since it was started.
static bool is_own_program(std::string program) {
    constexpr std::string_view replaced = " (deleted)";
    if (program.ends_with(replaced)) program.resize(program.size() - replaced.size());
    std::error_code error;
    return fs::equivalent(program, talvenbin + fs::path(program).filename().string(), error);
}

static bool may_run_programs(std::optional<uid_t> user) {
    user_entry registration;
    return user && (*user == 0 || get_zor_user(login_name(*user), registration) == 0);
}

bool runs_own_program(pid_t process) {
    std::error_code may_not_look;
    const fs::path program = fs::read_symlink(proc_file(process, "exe"), may_not_look);
    if (!may_not_look) return process_exists(process) && is_own_program(program);
    // Of another user's process the system still tells the name and the user, unless it hides the whole
    // process. Anybody can give his own program such a name.
    std::string name;
    std::getline(std::ifstream(proc_file(process, "comm")), name);
    return process_exists(process) &&
           (name.empty() || (fs::exists(talvenbin + name) && may_run_programs(owner_of_process(process))));
}

static bool takes_calls(pid_t process) {
    if (talvendir.empty()) get_talven();
    std::error_code error;
    return is_session(process) && is_own_program(fs::read_symlink(proc_file(process, "exe"), error)) &&
           catches(process, SIGUSR2);
}

// Held from before the first look on: whoever stops this program in between could end the process and leave
// its number to a stranger's.
bool signal_session(pid_t process, int signal_number) {
    const file_descriptor held = hold_process(process);
    return held && takes_calls(process) && catches(process, signal_number) &&
           signal_held(held, signal_number);
}

static bool ask_helper(pid_t process, const char* what) {
    piped_child helper({talvenbin + "zornotify", std::to_string(process), what}, piped_child::to_input);
    return helper.wait() == 0;
}

// By somebody who hasn't written his request yet. Only that tells his process.
static bool was_just_made(int queue) {
    const std::optional<msqid_ds> state = state_of(queue);
    return state && state->msg_lspid == 0 && std::time(nullptr) - state->msg_ctime <= 2;
}

// Other software, of root's or of the system's accounts, may have one under such a key.
static bool was_made_by_person(int queue) {
    const std::optional<msqid_ds> state = state_of(queue);
    return state && state->msg_perm.cuid >= first_person;
}

bool free_line(pid_t process) {
    const bool is_helper = runs_with_raised_rights();
    const int queue = conversation_queue(process);
    if (queue < 0 || live_caller(queue, process) != 0 || was_just_made(queue) ||
        (is_helper && !(takes_calls(process) && was_made_by_person(queue))))
        return false;
    return msgctl(queue, IPC_RMID, nullptr) == 0 || (!is_helper && ask_helper(process, "LINE"));
}

bool notify_session(pid_t process, int signal_number) {
    if (!is_session(process) || !process_exists(process)) return false;
    std::error_code may_not_look;
    [[maybe_unused]] const fs::path program = fs::read_symlink(proc_file(process, "exe"), may_not_look);
    if (!may_not_look && kill(process, 0) == 0) return signal_session(process, signal_number);
    return ask_helper(process, signal_number == SIGUSR1 ? "USR1" : "USR2");
}
