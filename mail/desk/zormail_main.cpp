// zormail, the mail program: the desk, one of its tools alone, or one task without a screen. The first
// argument says which.
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <span>
#include <vector>

#include "dbaccess/remote/daemons.h"
#include "display/process/notifications.h"
#include "lib/program_hooks.h"
#include "lib/site/mailbox_path.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/text.h"
#include "mail/desk/commands/hand_offs.h"
#include "mail/desk/modes/modes.h"
#include "mail/desk/program/main_menu.h"
#include "mail/desk/program/run.h"
#include "mail/desk/sending/send_screen.h"
#include "mail/desk/tools/tools.h"
#include "mail/store/boxes/mailbox.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/session.h"

using arguments = std::span<const std::string>;

// Each mode gets the arguments after its option and gives the exit status.
constexpr int failure = -1;

static int usage(arguments) {
    std::fprintf(stderr, "Usage: %s\n", whoami.c_str());
    for (const char* form : {"[-?]", "[-r]", "[-s]", "[-e]", "[-l]", "[-t]", "[-p<mailbox>]",
                             "[-f file-name [subject-line]]", "[-g] [[-a attachment] ...] [[user-name] ...]"})
        std::fprintf(stderr, "       %s %s\n", whoami.c_str(), form);
    return 0;
}

static int refuse(const std::string& text) {
    std::puts(text.c_str());
    debug_log("%s\n", text.c_str());
    return failure;
}

static int finish(bool succeeded) {
    const int status = succeeded ? 0 : failure;
    debug_log("tidy_up (%d)\n", status);
    return status;
}

static arguments after_debug_option(const char* option, arguments rest) {
    if (rest.empty() || rest[0] != "-x") return rest;
    open_debug_log();
    debug_log("zormail %s is called\n", option);
    return rest.subspan(1);
}

static int send_input(arguments recipients) {
    start_without_screen();
    return finish(send_mail_to(recipients));
}

static int send_registered(arguments recipients) {
    if (recipients.empty()) return refuse("Usage: " + whoami + " -g name [name]");
    send_reg = true;
    return send_input(recipients);
}

static int deliver_on_this_machine(arguments recipients) {
    const std::string& first = recipients[0];
    debug_log("receiver_name: %s\n", first.c_str());
    user_entry registration;
    if (get_zor_user(first, registration) != 0 && !getpwnam(first.c_str()))
        return refuse("User '" + first + "' is not found");
    check_for_host = false;
    return send_input(recipients);
}

static int send_as_another(arguments rest) {
    if (getuid() != 0) return refuse("You have no access to this option");
    rest = after_debug_option("-S", rest);
    if (rest.size() < 2) return refuse("Usage: " + whoami + " -S [-x] sender_name receiver_name");
    sender_name = rest[0];
    debug_log("sender_name: %s\n", sender_name.c_str());
    return deliver_on_this_machine(rest.subspan(1));
}

static int send_without_host(arguments rest) {
    rest = after_debug_option("-h", rest);
    if (rest.empty()) return refuse("Usage: " + whoami + " -h [-x] receiver_name");
    return deliver_on_this_machine(rest);
}

static int file_first_unread(arguments rest) {
    rest = after_debug_option("-f", rest);
    if (rest.empty()) return refuse("No file name specified");
    struct stat status {};
    if (stat(rest[0].c_str(), &status) == 0 && S_ISDIR(status.st_mode))
        return refuse("'" + rest[0] + "' is a directory");
    start_without_screen();
    return finish(do_file_first_unread(rest[0], rest.size() > 1 ? std::optional(rest[1]) : std::nullopt));
}

// -k NOTE [FILE], only for programs' mail-read.
static int serve_program(arguments rest) {
    if (rest.empty()) return failure;
    start_without_screen();
    return finish(do_next_for_program(rest[0], rest.size() > 1 ? rest[1] : ""));
}

static int check_for_mail(arguments) {
    start_without_screen();
    const auto has_mail = [](const std::string& path) { return check_mail(mailbox_at(path)); };
    return std::ranges::any_of(inbox_paths(), has_mail) ? 0 : 1;
}

// -pNAME, -PNAME in the foreground, -ipNAME deaf to notices of new mail.
static int serve_pagers(std::string_view option) {
    const bool ignores_notices = option.starts_with("-i");
    option.remove_prefix(ignores_notices ? 2 : 1);
    if (!has_pager_program()) return 1;
    if (!option.starts_with('P')) {
        const detached now = fork_daemon();
        if (now == detached::no_fork)
            return refuse(text_format("%s: Error %d trying to fork", whoami.c_str(), errno));
        if (now != detached::daemon) return now == detached::daemon_runs ? 0 : failure;
    }
    setpgid(0, 0);
    _batched = 1;
    whoami = "zormailp";
    start_without_screen();
    zor_utab(whoami, "");
    announce_start();
    do_pager(std::string(option.substr(1)), ignores_notices);
}

template <bool reads_at_once>
static int desk(arguments) {
    start_with_screen();
    zor_signal();
    zor_utab(whoami, "");
    run_desk(reads_at_once);
    return 0;
}

template <auto tool>
static int alone(arguments) {
    start_with_screen();
    tool();
    return 0;
}

constexpr struct {
    std::string_view option;
    int (*run)(arguments);
} modes[] = {{"-?", usage},
             {"-n", desk<false>},
             {"-r", desk<true>},
             {"-s", alone<send_new_mail>},
             {"-c", alone<calculate>},
             {"-l", alone<do_list>},
             {"-t", alone<do_teledex>},
             {"-e", check_for_mail},
             {"-g", send_registered},
             {"-S", send_as_another},
             {"-h", send_without_host},
             {"-f", file_first_unread},
             {"-k", serve_program}};

static int run(arguments all) {
    if (all.empty()) return desk<false>(all);
    for (const auto& mode : modes)
        if (all[0] == mode.option) return mode.run(all.subspan(1));
    for (const char* pager_option : {"-p", "-P", "-ip", "-iP"})
        if (all[0].starts_with(pager_option)) return serve_pagers(all[0]);
    return send_input(all);
}

int main(int argc, char** argv) {
    fill_standard_files();
    hooks.tidy_up = end_mail_program;
    whoami = argc > 0 ? base_name(argv[0]) : "zormail";
    _batched = environment_text("DISPLAY").empty() && (!isatty(STDERR_FILENO) || !isatty(STDIN_FILENO));
    tidy_up(run(std::vector<std::string>(argv + (argc > 0), argv + argc)));
}
