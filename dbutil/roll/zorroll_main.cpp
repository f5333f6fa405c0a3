// zorroll: undoes the transactions that a crash has left open, brings a restored backup up to date from the
// log, or keeps a mirror of another machine. The rules are in recovery.h, the operator's part in
// docs/operator/recovery.md.
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <new>

#include "dbaccess/isam/isam.h"
#include "dbaccess/log/log_writer.h"
#include "dbaccess/log/trans_log.h"
#include "dbaccess/remote/accounts.h"
#include "dbaccess/remote/server_link.h"
#include "dbutil/roll/data_files.h"
#include "dbutil/roll/databases.h"
#include "dbutil/roll/log_rights.h"
#include "dbutil/roll/mirror.h"
#include "dbutil/roll/options.h"
#include "dbutil/roll/recovery.h"
#include "dbutil/roll/roll_screen.h"
#include "display/display.h"
#include "display/process/notifications.h"
#include "lib/program_hooks.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/text.h"
#include "spool/user_interface.h"

// A signal may start it again while it waits for the master: each step is done only once.
[[noreturn]] static void end_run(int status) {
    close_data_files();
    iscleanup();
    close_run_log();
    close_error_log();
    leave_master();
    end_utab();
    end_disp_int();
    std::exit(status);
}

// The display ends a program with the number of the signal that has come.
static void end_early(int status) {
    if (status > 0) {
        write_statistics();
        log_error(text_format("Aborted due to receipt of signal %d", status));
    }
    end_run(status);
}

[[noreturn]] static void refuse(const std::string& text) {
    tell(text);
    end_run(-1);
}

static void prepare() {
    install_user_interface();
    hooks.tidy_up = end_early;  // which ends the display last
    zor_utab(options.program, "");
    init_disp_int();
    const std::string usual_log = log_of_current_directory();
    dclear();
    if (getuid() != 0 && security < highest_level)
        refuse("Sorry, you require level 9 access for this program");
    show_run_title();
    if (options.log.empty()) options.log = usual_log;
    show_names();
    if (options.log.empty()) refuse("Transaction log file name not known - aborting");
    if (options.master) {
        options.log = std::filesystem::absolute(options.log);  // for the master
        check_if_alone();
        read_user_key();
    } else if (access(options.log.c_str(), F_OK) != 0) {
        refuse("Transaction log file does not exist - aborting");
    }
    if (!confirm_run())
        refuse(options.by_mode("Rollback aborted!", "Database mirroring aborted!", "Rollforward aborted!"));
}

// Started by the super-user, all else is done with the rights of the database's owner. That can be a clerk
// who has put a .zor_db of his own there: he can stop a process that works as him, but not this one, which
// waits for it and ends as it does.
static void work_as_owner() {
    const uid_t owner = geteuid() == 0 ? owner_of_database(options.log) : 0;
    if (owner == 0) return;
    std::signal(SIGCHLD, SIG_DFL);  // a child whose end is ignored can't be waited for
    sigset_t passed_on, before;
    sigemptyset(&passed_on);
    for (const int number : {SIGCHLD, SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGTSTP, SIGWINCH})
        sigaddset(&passed_on, number);
    sigprocmask(SIG_BLOCK, &passed_on, &before);
    std::fflush(nullptr);
    const pid_t parent = getpid(), child = fork();
    if (child == 0) {
        become_owner(owner);
        prctl(PR_SET_PDEATHSIG, SIGTERM);  // a change of the user clears it
        if (getppid() != parent) _exit(EXIT_FAILURE);
        std::signal(SIGTSTP, SIG_IGN);
        sigprocmask(SIG_SETMASK, &before, nullptr);
        if (options.mode != roll_mode::look) zor_utab(options.program, "");  // the session is this one's now
        return;
    }
    int status = -1;  // of a child that can't be waited for
    while (child > 0 && wait_for_users_child(child, status, WNOHANG) == 0)
        if (const int number = sigwaitinfo(&passed_on, nullptr); number > 0 && number != SIGCHLD)
            kill(child, number);
    sigprocmask(SIG_SETMASK, &before, nullptr);
    if (WIFEXITED(status)) _exit(WEXITSTATUS(status));  // the other one has put all in order
    refuse("The process that works on the log was ended");
}

// As programs do: a colleague may have named a file that is no log.
static void try_named_log() {
    if (tr_log_open() != 0)
        refuse(text_format("Error opening log file '%s' (errno=%d)", options.log.c_str(), trans_errno));
    tr_log_close();
}

static void work_on_one_log() {
    prepare();
    work_as_owner();
    const bool is_named = _trans_def && path_of_log(*_trans_def) == options.log;
    if (is_named && !options.master && was_never_a_log(options.log)) try_named_log();
    shared_log log;
    if (!log_open(log, options.log)) return;
    show_labels();
    if (!open_run_log(options.log)) {
        totals.unfinished = true;
        return;
    }
    process_log(log);
    ackmsg();
    tell(options.by_mode("Rollback", "Mirroring", "Rollforward") +
         std::string(" finished! - zorroll.log created"));
}

static void tell_end_of_log() {
    const std::string used = log_of_current_directory();
    if (used.empty()) refuse("No transaction log gets the changes in this directory");
    if (options.log.empty()) options.log = used;
    std::error_code error;  // for one that is missing or no file, which is told below
    if (!std::filesystem::equivalent(options.log, used, error) && !error)
        refuse("The changes in this directory don't go into '" + options.log + "'");
    work_as_owner();
    try_named_log();
    shared_log log;
    if (log_open(log, options.log)) tell_log_end(log);
}

int main(int count, char** arguments) {
    fill_standard_files();
    use_network = 0;  // logs and files are those of this machine
    read_options(count, arguments);
    if (options.mode == roll_mode::look) hooks.message = tell;
    zor_user();
    zor_ctrl();
    _batched = options.batch;
    hooks.tidy_up = end_early;
    end_tidily_on_signals();
    try {
        options.mode == roll_mode::look ? tell_end_of_log() : options.scan ? scan_utab() : work_on_one_log();
    } catch (const std::bad_alloc&) {
        abort_run(options.scan ? text_format("%s: error %d allocating memory", arguments[0], ENOMEM)
                               : text_format("Error %d allocating memory", ENOMEM));
    }
    serve_signals();
    end_run(totals.unfinished || totals.any_failed() ? 1 : 0);
}
