/*
 * Sets up an installation for the mail tests and runs programs in it as one of its users. The
 * constructor gains the right to mount before it writes its files, among them a script that every
 * user's program starts through: run_as, the terminals and the desk all call it under unshare -m,
 * so its mounts vanish with the program. Accounts, mailboxes and notes are plain files of the
 * installation that tests may write directly.
 */
#include "tests/mail/mail_site.h"
#include "tests/support/user_namespace.h"

#include <unistd.h>

#include <cstdio>
#include <fstream>

namespace fs = std::filesystem;

// Replaces the whole content; the directory must exist already, and a failure to open is not
// reported.
void store(const fs::path& file, const std::string& content) {
    std::ofstream(file) << content;
}

// All programs share one user namespace, or they could not look at each other's processes.
static void gain_right_to_mount() {
    if (geteuid() != 0 && !enter_user_namespace()) throw std::runtime_error("no user namespace");
}

// Needs TALVEN in the environment. A mount fails on a missing target, and set -e would then end
// the script, so the mail directories and transfer programs are tested for first. The final exec
// puts the program in the shell's place.
constexpr char as_user_script[] = R"(user=$1; shift
set -e
mount --bind "$TALVEN/home/$user/.passwd" /etc/passwd
for directory in /var/mail /var/news /usr/news; do [ ! -d $directory ] || mount -t tmpfs none $directory; done
for program in /usr/lib/sendmail /usr/sbin/sendmail /bin/mail; do [ ! -e $program ] || mount --bind /bin/false $program; done
mount --bind "$TALVEN/hosts" /etc/hosts
cd "$TALVEN/data"
unset DISPLAY
export HOME="$TALVEN/home/$user" MAIL="$TALVEN/mail/$user" PATH="$TALVEN/bin:$PATH"
exec "$@"
)";

mail_site::mail_site() {
    gain_right_to_mount();
    store(installation / "as_user", as_user_script);
    store(installation / "lib/zoruser", "ann:9:::Ann Archer\nbob:9:::Bob Baker\ncarl:9:::Carl Cooper\n");
    store(installation / "hosts", file_text("/etc/hosts") + "127.0.0.2 elsewhere\n");
    fs::create_directory(installation / "mail");
    const auto account = [&](const std::string& user) {
        return user + ":x:0:0::" + home(user).string() + ":/bin/sh\n";
    };
    for (const char* user : {"ann", "bob", "carl"}) {
        fs::create_directories(home(user));
        // All accounts have user id 0, so a lookup by id finds the first line, which is the user's
        // own: bob's file names bob, ann, bob, carl. Lookups by name still find all three.
        store(home(user) / ".passwd", account(user) + account("ann") + account("bob") + account("carl"));
        store(mailbox(user), "");
    }
}

std::string mail_site::run_as(const std::string& user, const std::string& command) const {
    store(installation / "command", command + "\n");
    return run("unshare -m sh \"$TALVEN/as_user\" " + user + " sh \"$TALVEN/command\"");
}

void mail_site::deliver(const std::string& to, const std::string& from, const std::string& subject,
                        const std::string& body) {
    char time[16];
    // The 76th message, with 75 before it, gets 10:15:00.
    std::snprintf(time, sizeof time, "%02d:%02d:00", (9 + delivered / 60) % 24, delivered % 60);
    delivered++;
    // The body must end with a newline, or the next From line would not start a line of its own.
    std::ofstream(mailbox(to), std::ios::app)
        << "From " << from << " Mon Mar  1 " << time << " 2021\nFrom: " << from << "\nTo: " << to
        << "\nSubject: " << subject << "\nStatus: N\n\n"
        << body;
}

fs::path mail_site::mailbox(const std::string& user) const {
    return installation / "mail" / user;
}

fs::path mail_site::notes(const std::string& user) const {
    const fs::path path = installation / "diary" / user;
    fs::create_directory(path);
    return path;
}

fs::path mail_site::folder(const std::string& user, const std::string& name) const {
    return notes(user) / ("N" + name);
}

fs::path mail_site::home(const std::string& user) const {
    return installation / "home" / user;
}

static std::vector<std::string> as_user(const mail_site& site, const std::string& user,
                                        const std::vector<std::string>& command) {
    std::vector<std::string> line = {"unshare", "-m", "sh", site.installation / "as_user", user};
    line.insert(line.end(), command.begin(), command.end());
    return line;
}

static terminal_options at_site(const mail_site& site, terminal_options given) {
    given.environment.insert({{"TALVEN", site.installation}, {"TMPDIR", site.temporaries}});
    return given;
}

user_terminal::user_terminal(const mail_site& site, const std::string& user,
                             const std::vector<std::string>& command, terminal_options given)
    : terminal(as_user(site, user, command), at_site(site, given)) {}

mail_desk::mail_desk(const mail_site& site, const std::string& user, terminal_options given)
    : user_terminal(site, user, {"zormail"}, given) {
    wait_for("Appointments");
}
