/*
 * Gives the test process a machine of its own with namespaces and mounts, installs the programs
 * there and lets root and three users work on it. can_have_own_machine has to succeed before a
 * firm is made, because the constructor mounts over /tmp, /var/mail and files of /etc. Users'
 * lines pass through login, which wraps them in the profile; `as` returns their output,
 * at_terminal gives them a screen. Daemons become children of this process, where processes_left
 * waits for them and the destructor kills them. The socket functions let a test play either end of
 * a local connection.
 */
#include "tests/month/firm.h"

#include <netinet/in.h>
#include <sys/inotify.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <csignal>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <regex>
#include <stdexcept>

#include "lib/file_contents.h"
#include "tests/support/own_etc.h"
#include "tests/support/own_network.h"

namespace fs = std::filesystem;

// One limit for screens, sockets, wait_until_true and processes_left.
constexpr std::chrono::seconds patience{120};

// Run by root's shell; set -e stops it at the first failure. The loop gives ann 7001, bob 7002 and
// carl 7003, and the lists are complete before they are mounted over those in /etc. The 2 in 2770
// hands the group books on to new files, so that the users can share them.
constexpr char setting_up[] = R"(set -e
cd "$TALVEN"
chmod 755 .
chmod 1777 tmp
mkdir programs log home data/reports
cp -r ")" source_folder R"(/examples/." ")" source_folder R"(/tests/month/"*.spl programs
cp ")" source_folder R"(/install/terminfo/xterm.ti" programs
echo 'root:x:0:0::/:/bin/sh' > passwd
printf 'root:x:0:\nbooks:x:7000:\n' > group
mount -t tmpfs none /var/mail
mount -t tmpfs none /tmp
number=7000
for user in ann bob carl; do
    number=$((number + 1))
    echo "$user:x:$number:7000::$TALVEN/home/$user:/bin/sh" >> passwd
    install -d -o $number -g 7000 home/$user
    install -o $number -g 7000 -m 660 /dev/null /var/mail/$user
done
mount --bind passwd /etc/passwd
mount --bind group /etc/group
chown -R carl:books programs data log
chmod 2770 data data/reports log
chmod 2750 programs
)";

// The users' profile.
constexpr char profile[] = R"(umask 007
export PATH="$TALVEN/bin:/usr/bin:/bin" HOME="$TALVEN/home/$1" MAIL="/var/mail/$1"
export ZORPATH="$TALVEN/programs" ZORDICT="$TALVEN/programs/firm"
cd "$TALVEN/data" && eval "$2"
)";

// The order matters: only after unshare may the mounts be made private, or the change would hit
// the real machine, and only then can new mounts stay hidden from it. The first step that fails
// ends the chain.
bool firm::can_have_own_machine() {
    // Static, so the network is set up once and lasts as long as the process.
    static const own_network network;
    // Daemons become children of this process when their starters end.
    return network.ready && unshare(CLONE_NEWNS | CLONE_NEWIPC) == 0 &&
           mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           // With terminals of its own: a killed session's record is only reused at the same one.
           mount("devpts", "/dev/pts", "devpts", 0, "newinstance,ptmxmode=0666,mode=0620") == 0 &&
           prctl(PR_SET_CHILD_SUBREAPER, 1) == 0;
}

// $TALVEN is left for the shell to fill in. MONTH_BUILD, when set, replaces the build directory
// known at compile time.
static std::string installing() {
    const char* const build = std::getenv("MONTH_BUILD");
    return "cmake --install '" + std::string(build ? build : own_build) + "' --prefix \"$TALVEN\"";
}

// Not under /tmp, where recovery touches nothing.
firm::firm() : screen_program("/var/tmp", installing()), starts(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)) {
    run("cd \"$TALVEN\" && " + std::string(making_own_etc));
    run(setting_up + std::string(":"));
    std::ofstream(installation / "profile") << profile;
    // The watch begins after the installation, so that copying the programs does not count as
    // starting them.
    inotify_add_watch(starts.get(), (installation / "bin").c_str(), IN_OPEN);
}

// Ended children are reaped first, otherwise they would still be listed. This takes away the exit
// status of any child, so whoever wants one must have waited for it before.
static std::vector<pid_t> living_children() {
    while (waitpid(-1, nullptr, WNOHANG) > 0) {
    }
    std::ifstream list("/proc/thread-self/children");
    return {std::istream_iterator<pid_t>(list), {}};
}

firm::~firm() {
    // Killing a process can hand its own children to this one, so the list is read again until it
    // is empty.
    for (std::vector<pid_t> left; !(left = living_children()).empty(); usleep(10'000))
        for (const pid_t child : left) kill(child, SIGKILL);
    for (const char* mounted : {"/etc/passwd", "/etc/group", "/etc"}) umount2(mounted, MNT_DETACH);
}

// The profile finds the user in $1 and the line in $2, which it evaluates in the data directory.
std::vector<std::string> firm::login(const std::string& user, const std::string& line) const {
    return {"setpriv", "--reuid", user, "--regid", "books", "--clear-groups", "sh", installation / "profile",
            user,      line};
}

// Each word is put in single quotes, and it's becomes 'it'\''s'. The outer shell therefore leaves
// $ZORDICT and the like to the user's shell.
std::string firm::as(const std::string& user, const std::string& line) const {
    std::string command;
    for (const std::string& word : login(user, line)) {
        command += '\'';
        for (const char letter : word) command += letter == '\'' ? "'\\''" : std::string(1, letter);
        command += "' ";
    }
    return run(command);  // that returns when the output has ended: a daemon must let go of it
}

// With exec the program takes the place of the shell, so that a signal to the terminal's process
// reaches the program itself. env allows settings such as ZORSERVER=... or -C ~ in front.
terminal firm::at_terminal(const std::string& user, const std::string& line) const {
    return terminal(login(user, "exec env " + line), {.environment = environment(), .patience = patience});
}

std::string firm::handbook_commands(const std::string& page, const std::string& first) const {
    const std::string text = file_contents(source_folder "/docs/operator/" + page).value_or("");
    const std::size_t start = text.find('\n' + first);
    // A page that can't be read counts as empty and ends here too.
    if (start == text.npos) throw std::runtime_error(page + " has no " + first);
    const std::string commands = text.substr(start, text.find("\n```", start) - start) + '\n';
    // The lookahead keeps /backup: /srv/backup becomes the installation's path followed by
    // /backup.
    return std::regex_replace(commands, std::regex("/srv/firm|/opt/talven|/srv(?=/backup)"),
                              installation.string());
}

void firm::wait_until_true(const std::string& line) const {
    // 120 seconds make 1200 tries a tenth of a second apart; the false behind the loop reports
    // that none succeeded.
    run("for try in $(seq " + std::to_string(patience.count() * 10) + "); do { " + line +
        "; } && exit; sleep 0.1; done; false");
}

std::string firm::processes_left() const {
    const auto deadline = std::chrono::steady_clock::now() + patience;
    while (!living_children().empty() && std::chrono::steady_clock::now() < deadline) usleep(20'000);
    std::string left;
    for (const pid_t child : living_children())
        left += file_contents("/proc/" + std::to_string(child) + "/comm").value_or("");
    return left;
}

std::set<std::string> firm::programs_never_started() {
    std::set<std::string> programs;
    for (const fs::directory_entry& entry : fs::directory_iterator(installation / "bin"))
        if (access(entry.path().c_str(), X_OK) == 0) programs.insert(entry.path().filename());
    alignas(inotify_event) char events[4096];
    // The descriptor does not block, so read fails once all events are fetched. They are used up:
    // a second call would see only later ones.
    for (ssize_t size; (size = read(starts.get(), events, sizeof events)) > 0;)
        for (const char* at = events; at < events + size;) {
            const auto* const event = reinterpret_cast<const inotify_event*>(at);
            // Events have no name when the directory itself is opened, as the iterator above does.
            if (event->len > 0) programs.erase(event->name);
            at += sizeof *event + event->len;
        }
    return programs;
}

// --- connections

static file_descriptor new_socket() {
    file_descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const timeval limit{patience.count(), 0};  // accepted connections inherit that
    // The limit holds for accept as well, which fails when nobody has come by then.
    setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    return socket;
}

static sockaddr_in local_address(int port) {
    return {AF_INET, htons(static_cast<std::uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
}

file_descriptor connect_to(int port) {
    file_descriptor socket = new_socket();
    const sockaddr_in address = local_address(port);
    if (connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        socket.close();
    return socket;
}

listener::listener(int port) : socket(new_socket()) {
    const sockaddr_in address = local_address(port);
    if (bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(socket.get(), 4) != 0)
        throw std::runtime_error("can't listen");
}

file_descriptor listener::accept() const {
    file_descriptor connection(accept4(socket.get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (!connection) throw std::runtime_error("nobody connects");
    return connection;
}

// Reads byte by byte to leave the following line in the socket for the next call. A closed
// connection or the time limit ends the line early, so an empty string can mean no answer.
std::string next_line(const file_descriptor& connection) {
    std::string line;
    for (char byte; read(connection.get(), &byte, 1) == 1 && byte != '\n';) line += byte;
    return line;
}

std::string ask(const file_descriptor& connection, const std::string& request) {
    const std::string line = request + '\n';
    send(connection.get(), line.data(), line.size(), MSG_NOSIGNAL);  // the other end may just be restarted
    return next_line(connection);
}
