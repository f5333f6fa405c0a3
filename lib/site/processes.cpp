#include "lib/site/processes.h"

#include <pwd.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string>

#include "lib/site/session_table.h"
#include "lib/text.h"

static double seconds(const timespec& time) {
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

static double seconds_on(clockid_t clock) {
    timespec now{};
    clock_gettime(clock, &now);
    return seconds(now);
}

file_descriptor hold_process(pid_t process) {
    return file_descriptor(static_cast<int>(syscall(SYS_pidfd_open, process, 0)));
}

bool signal_held(const file_descriptor& process, int signal_number) {
    return syscall(SYS_pidfd_send_signal, process.get(), signal_number, nullptr, 0) == 0;
}

bool process_predates(pid_t process, const timespec& time) {
    if (process <= 0) return false;
    std::ifstream file("/proc/" + std::to_string(process) + "/stat");
    if (!file) return process_exists(process);  // a machine may hide the processes of other users
    std::string line;
    std::getline(file, line, '\0');
    // The second field is the program's name, which may hold anything.
    std::istringstream fields(line.substr(line.rfind(')') + 1));
    constexpr int state_field = 3, start_field = 22;
    std::string state, skipped;
    fields >> state;
    for (int field = state_field + 1; field < start_field; ++field) fields >> skipped;
    double ticks = 0;
    if (!(fields >> ticks) || state == "Z" || state == "X") return false;

    constexpr double coarse_file_times = 1;
    const double age = seconds_on(CLOCK_BOOTTIME) - ticks / static_cast<double>(sysconf(_SC_CLK_TCK));
    return seconds_on(CLOCK_REALTIME) - age <= seconds(time) + coarse_file_times;
}

std::string status_of_process(pid_t process, std::string_view word) {
    std::ifstream status("/proc/" + std::to_string(process) + "/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(word)) return line.substr(word.size());
    return {};
}

std::optional<uid_t> owner_of_process(pid_t process) {
    const std::string users = status_of_process(process, "Uid:");
    if (users.empty()) return std::nullopt;
    return static_cast<uid_t>(std::strtoul(users.c_str(), nullptr, 10));
}

std::string name_of_process(pid_t process) {
    if (process == 0) return "";
    std::string name;
    const std::optional sessions = read_session_table();
    for (const utab_entry& session : sessions.value_or(std::vector<utab_entry>()))
        if (session.pid == process) name = session.user + ", " + session.tty + ", ";
    if (const auto owner = owner_of_process(process); name.empty() && owner) name = login_name(*owner) + ", ";
    return text_format(" (%sprocess %d)", name.c_str(), process);
}

std::string name_of_owner(const std::string& path) {
    struct stat file;
    return lstat(path.c_str(), &file) == 0 ? " (" + login_name(file.st_uid) + ')' : "";
}

std::string login_name(uid_t user) {
    const passwd* const account = getpwuid(user);
    return account ? account->pw_name : std::to_string(user);
}
