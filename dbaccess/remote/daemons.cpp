/*
 * Takes a daemon from its start to its end. fork_daemon leaves the starter waiting at a socket
 * until announce_start, which next_client calls once it listens, or until the daemon ends. A lock
 * on the file with the process id, rather than the file's existence, shows that the daemon runs,
 * and stop_daemon kills nobody but the holder of that lock. Children for clients come from
 * fork_for_client and have a limited time to log in.
 */
#include "dbaccess/remote/daemons.h"

#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <deque>
#include <filesystem>
#include <utility>
#include <vector>

#include "dbaccess/remote/server_proof.h"
#include "dbaccess/remote/sockets.h"
#include "lib/file_locks.h"
#include "lib/site/paths.h"
#include "lib/site/processes.h"
#include "lib/text.h"

static file_descriptor waiting_starter;

// What this program has opened is close-on-exec; the rest came from who started it, such as the lock of a
// script or a second name of its output.
static void close_starters_files() {
    // Collected first, since closing them would change the directory while it is being read.
    std::vector<int> inherited;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        const int file = leading_number(entry.path().filename().string());
        if (file > STDERR_FILENO && fcntl(file, F_GETFD) == 0) inherited.push_back(file);
    }
    for (const int file : inherited) close(file);
}

detached fork_daemon() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return detached::no_fork;
    const file_descriptor news(ends[0]);
    waiting_starter = file_descriptor(ends[1]);
    const pid_t child = fork();
    if (child == 0) {
        setsid();  // before the parent's end can hang its terminal up
        close_starters_files();
        return detached::daemon;
    }
    // Otherwise this process would hold the other end open itself, and the read below would wait
    // forever if the daemon ended without a word.
    waiting_starter.close();
    if (child < 0) return detached::no_fork;
    char started;
    return read(news.get(), &started, 1) == 1 ? detached::daemon_runs : detached::daemon_failed;
}

void announce_start() {
    announce_start(file_descriptor(talvenlib + "error.log", O_WRONLY | O_APPEND | O_CREAT));
}

void announce_start(const file_descriptor& log) {
    if (!waiting_starter) return;  // in the foreground
    // What is still buffered belongs to the old output, so it must go out before that is replaced.
    std::fflush(nullptr);
    const file_descriptor nothing("/dev/null", O_RDWR);
    dup2(nothing.get(), STDIN_FILENO);
    for (const int output : {STDOUT_FILENO, STDERR_FILENO}) {
        // An output that leads to a regular file stays. A terminal or pipe gives way to the log,
        // or to /dev/null without one.
        struct stat status {};
        if (fstat(output, &status) != 0 || !S_ISREG(status.st_mode))
            dup2(log ? log.get() : nothing.get(), output);
    }
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    send(waiting_starter.get(), "!", 1, MSG_NOSIGNAL);  // he may have been killed
    waiting_starter.close();
}

static std::time_t listening_since = 0;

std::int64_t time_of_proof(bool answers_question) {
    const std::int64_t now = std::time(nullptr);
    // Without a question the time is never less than one proof_lifetime after the start of
    // listening. If that were 60 and listening began at 1000, a proof at 1010 would get 1060, and
    // one at 1070 its real time.
    return answers_question ? now : std::max(now, listening_since + proof_lifetime);
}

// The client's descriptor, or -1 after most_failures attempts in this call, with a second between
// them. At the first success on_start runs before the starter is told, so he hears of a daemon
// that is ready.
int next_client(const daemon_port& port) {
    static bool has_started = false;
    for (int failures = 0; failures < port.most_failures; ++failures) {
        if (failures > 0) sleep(1);
        if (listen_for_clients(port.number, port.service)) {
            if (!std::exchange(has_started, true)) {
                listening_since = std::time(nullptr);
                port.on_start();
                announce_start();
            }
            if (const int client = open_client(port.number, port.service); client >= 0) return client;
        }
        port.tell(connection_error(errno, port.number, port.service));
    }
    return -1;
}

namespace {

struct newcomer {
    file_descriptor process;
    std::time_t since;
};

}  // namespace

// Those who have logged in ignore the alarm.
void hurry_newcomers(pid_t latest, std::size_t most) {
    static std::deque<newcomer> newcomers;
    const std::time_t now = std::time(nullptr);
    // In a new child, for which fork has returned 0: the list is its parent's business.
    if (latest == 0) return newcomers.clear();
    newcomers.push_back({hold_process(latest), now});
    if (newcomers.size() <= most) return;
    // With 100 allowed, the 101st hurries the oldest. Where login_seconds have passed, that one
    // has logged in or its own alarm has gone off, so it is only forgotten.
    if (now - newcomers.front().since <= static_cast<std::time_t>(login_seconds))
        signal_held(newcomers.front().process, SIGALRM);
    newcomers.pop_front();
}

// As fork, but waits for as long as the system has no room for another process. Other errors than
// EAGAIN and EINTR give -1.
pid_t fork_for_client(void (*tell)(int error)) {
    constexpr std::size_t most_newcomers = 100;
    for (;;) {
        const pid_t child = fork();
        if (child >= 0) {
            hurry_newcomers(child, most_newcomers);
            return child;
        }
        const int error = errno;
        if (error == EINTR) continue;
        tell(error);
        if (error != EAGAIN) return -1;
        sleep(1);
    }
}

// --- the file with the process id

[[noreturn]] static void fail(const std::string& program, const char* what, const std::string& path,
                              const daemon_manners& manners = {}) {
    std::fprintf(stderr, "%s: %s %s '%s' (errno=%d)%s", program.c_str(), manners.cannot, what, path.c_str(),
                 errno, manners.line_end);
    std::exit(-1);
}

// Stays open as long as the daemon runs: closing it would give up the lock.
static int pid_file = -1;
static std::string pid_path;

// The lock is this process's own: its children don't get it.
bool save_pid_file(const std::string& path) {
    pid_path = path;
    unlink(path.c_str());
    // Others can't open the file before the last step makes it 0644; by then it has its lock and
    // its number.
    pid_file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    const std::string text = text_format("%10d\n", getpid());
    const struct flock range = file_lock(F_WRLCK);
    if (pid_file < 0 || fcntl(pid_file, F_SETLK, &range) != 0 ||
        write(pid_file, text.data(), text.size()) < 0 || fchmod(pid_file, 0644) != 0)
        return false;
    // With -1, remove_pid_file does nothing in a child. It also means that the file must be saved
    // after fork_daemon, not before.
    pthread_atfork(nullptr, nullptr, [] {
        if (pid_file >= 0) close(std::exchange(pid_file, -1));
    });
    return true;
}

void write_pid_file(const std::string& program, const std::string& path) {
    if (!save_pid_file(path)) fail(program, "create", path);
}

void remove_pid_file() {
    if (pid_file >= 0) unlink(pid_path.c_str());
}

static pid_t lock_holder(int fd) {
    struct flock range = file_lock(F_RDLCK);  // only who may write the file can be in the way of this
    // Numbers below 2 are left out because kill takes 0, -1 and a negated 1 for whole groups of
    // processes.
    return fcntl(fd, F_GETLK, &range) == 0 && range.l_type != F_UNLCK && range.l_pid > 1 ? range.l_pid : 0;
}

pid_t running_daemon(const std::string& path) {
    const file_descriptor file(path, O_RDONLY);
    return file ? lock_holder(file.get()) : 0;
}

static int end_daemon(int fd, pid_t pid, const daemon_manners& manners) {
    constexpr int looks_a_second = 50;
    // A number left over from an earlier daemon may belong to another process by now.
    if (lock_holder(fd) != pid) return ESRCH;
    const bool leads_group = manners.whole_group && getpgid(pid) == pid;  // in the foreground it may not
    if (kill(leads_group ? -pid : pid, SIGTERM) != 0) return errno;
    // Ends as soon as the lock is gone. Ten seconds would make up to 500 looks, 20 ms apart.
    for (int look = 0; look < manners.seconds_to_end * looks_a_second && lock_holder(fd) == pid; ++look)
        usleep(1'000'000 / looks_a_second);
    return 0;
}

void stop_daemon(const std::string& program, const std::string& path, const daemon_manners& manners) {
    const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0) fail(program, "open", path, manners);
    std::array<char, 32> text{};
    const ssize_t length = read(fd, text.data(), text.size());
    if (length <= 0) fail(program, "read", path, manners);
    const int pid = leading_number({text.data(), static_cast<std::size_t>(length)});
    const char* name = program.c_str();
    const int error = pid < 2 ? 0 : end_daemon(fd, pid, manners);
    if (pid < 2)
        std::fprintf(stderr, "%s: don't know pid of server daemon%s", name, manners.line_end);
    else if (error != 0)
        std::fprintf(stderr, "%s: error %d encountered killing %s %d%s", name, error, manners.target, pid,
                     manners.line_end);
    else
        std::fprintf(stderr, "%s: server (pid %d) %s%s", name, pid, manners.ended, manners.line_end);
    std::exit(pid >= 2 && error == 0 ? 0 : -1);
}

// --- children

void restore_signals() {
    // Ignored and blocked signals would otherwise stay so in a program that the child runs.
    for (int signal_number = 1; signal_number < NSIG; ++signal_number) signal(signal_number, SIG_DFL);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
}

void start_login_time() {
    // SIGALRM may have been inherited as ignored or blocked; either would keep the alarm from
    // ending the process.
    signal(SIGALRM, SIG_DFL);
    sigset_t alarms;
    sigemptyset(&alarms);
    sigaddset(&alarms, SIGALRM);
    sigprocmask(SIG_UNBLOCK, &alarms, nullptr);
    alarm(login_seconds);
}

void end_login_time() {
    // Ignored first, so that an alarm just before the next line does no harm, nor a later one from
    // hurry_newcomers.
    signal(SIGALRM, SIG_IGN);
    alarm(0);
}
