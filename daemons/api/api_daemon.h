// What zorapimgr and zorapiports share: their messages, leaving the terminal, the request to end, and the
// service processes that they start and stop.
#pragma once

#include <sys/types.h>

#include <csignal>
#include <functional>
#include <string>
#include <vector>

#include "dbaccess/remote/daemons.h"

struct api_daemon_state {
    std::string whoami;
    const char* line_end = "\n";
    bool verbose = false;     // -v
    bool debug_mode = false;  // -x
    std::string pid_file;
    pid_t wrote_pid = 0;
};
extern api_daemon_state api_daemon;

// Lines on standard error. All but `say_plainly` put the program's name before them; a trace needs -v.
[[gnu::format(printf, 1, 2)]] void say(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void trace(const char* format, ...);
void say_plainly(const std::string& line);

// `fork_daemon`, into a process group of its own; under -x it stays where it is.
detached detach();
bool write_own_pid();
void remove_own_pid();

// The first SIGTERM sets `terminate_requested`. Another one, or the end of the time of grace, sets
// `final_signal`.
void trap_daemon_signals(unsigned grace_seconds);
extern volatile std::sig_atomic_t terminate_requested, final_signal;

// Waits until the system has room for a process. -1, with a message, when it refuses one.
pid_t fork_patiently();
// The same for a connection, which nobody has to log in for. It takes the place of the oldest of a hundred.
pid_t fork_for_connection();

// Starts a service in a process group of its own, as that login unless it is empty. `run` is called in the
// new process and returns only when it has failed. Gives the process id, or -1.
pid_t start_service(const std::string& login, const std::function<void()>& run);
void execute(const std::vector<std::string>& arguments);

// The services that have not ended, oldest first. No id in here can be another process's: it stays reserved
// until this call, which also drops it, has collected the end. Daemons call it whenever they wait.
const std::vector<pid_t>& running_services();
bool was_ended(pid_t service);  // because somebody wanted it, and not by a crash or a failed start
