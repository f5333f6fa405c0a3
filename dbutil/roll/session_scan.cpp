// Recovery at the start of the system: the sessions that never ended tell where there are logs to look at.
// Each is worked on with its owner's rights, in a process of its own that can't get the super-user's back.
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <thread>
#include <utility>
#include <vector>

#include "dbaccess/log/control_file.h"
#include "dbaccess/remote/accounts.h"
#include "dbutil/roll/databases.h"
#include "dbutil/roll/log_rights.h"
#include "dbutil/roll/options.h"
#include "dbutil/roll/recovery.h"
#include "dbutil/roll/roll_screen.h"
#include "dbutil/roll/run_log.h"
#include "dbutil/roll/uninterrupted.h"
#include "display/process/notifications.h"
#include "lib/ascii.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/terminal_text.h"
#include "lib/text.h"

using names = std::vector<std::string>;

namespace {

struct found_log {
    std::string path;
    uid_t user = 0;        // whose database it is
    std::string settings;  // that name the log
    std::string directory;
};

}  // namespace

// Its server has a session of its own there, with the folder's plain name.
static bool is_on_a_server(const std::string& directory) {
    return !directory.starts_with('/') && directory.find(':') != directory.npos;
}

static names find_directories(const std::vector<utab_entry>& table, bool& users_active) {
    names directories;
    for (const utab_entry& entry : table) {
        if (entry.pid <= 1 || entry.directory.empty()) continue;
        if (process_exists(entry.pid)) {
            users_active = true;
            if (options.verbose) std::printf("active pid=%d\r\n", entry.pid);
        }
        if (!is_on_a_server(entry.directory) && std::ranges::count(directories, entry.directory) == 0)
            directories.push_back(entry.directory);
    }
    return directories;
}

static bool change_directory(const std::string& directory) {
    if (chdir(directory.c_str()) == 0) return true;
    std::printf("%s: could not chdir to '%s'\r\n", options.program.c_str(), terminal_text(directory).c_str());
    return false;
}

static bool is_unchanged(const struct stat& before) {
    struct stat now;
    return lstat(zor_db_file, &now) == 0 && now.st_ino == before.st_ino &&
           now.st_ctim.tv_sec == before.st_ctim.tv_sec && now.st_ctim.tv_nsec == before.st_ctim.tv_nsec;
}

// Whoever may write a file, such as lib/error.log, can give it another name, where its owner would vouch for
// what he has put there. In a folder of that owner it is his all the same, as beside a backup's hard links:
// who may write there counts among the log's writers.
static bool may_be_borrowed(const std::string& path) {
    struct stat file, folder;
    return stat(path.c_str(), &file) == 0 && file.st_nlink > 1 && (file.st_mode & (S_IWGRP | S_IWOTH)) &&
           (stat((directory_of(path) + '.').c_str(), &folder) != 0 || folder.st_uid != file.st_uid);
}

// Why a database was passed over. At the system's start nobody may see the output: the logs get it later.
static names reasons;
static void tell_left(const std::string& reason) {
    std::printf("%s: %s\r\n", options.program.c_str(), terminal_text(reason).c_str());
    reasons.push_back(reason);
    totals.unfinished = true;
}

// The session table has no room for more of a path.
static bool is_cut(const std::string& directory) {
    const int most = is_ascii(directory) ? utab_directory_bytes : utab_directory_bytes - 3;
    return std::ssize(directory) >= most &&  // it is cut between letters
           access((directory + '/' + zor_db_file).c_str(), F_OK) != 0;
}

// Anybody can write the session table, and so lead the super-user to a log of his own making.
static found_log trusted_log_of(const std::string& directory) {
    const std::string settings = "'" + directory + '/' + zor_db_file + "'";
    struct stat name, file;
    if (is_cut(directory) && !is_in_temporary_directory(directory)) {
        tell_left("a session's folder is named up to '" + directory + "' only: run 'zorroll -b' there");
        return {};
    }
    if (chdir_by_outside_name(directory) != 0) {  // its disk may not be there yet
        if (!is_in_temporary_directory(directory)) tell_left("could not chdir to '" + directory + "'");
        return {};
    }
    if (lstat(zor_db_file, &name) != 0) return {};
    if (stat(zor_db_file, &file) != 0) {
        tell_left(settings + " leads nowhere - ignored");
        return {};
    }
    if (is_trusted_with_logs(name.st_uid) && is_trusted_with_logs(file.st_uid)) {
        const std::string log = log_of_current_directory();
        if (may_be_borrowed(zor_db_file) || (file.st_uid == 0 && may_be_borrowed(log))) {
            tell_left(settings + " or its log is a hard link - ignored");
            return {};
        }
        if (is_unchanged(name))
            return {log, owner_of_database(log), current_directory() + '/' + zor_db_file, directory};
    }
    tell_left(settings + " belongs neither to root nor to a user of level 9 - ignored");
    return {};
}

// The next run looks there again, whoever has come to work meanwhile.
static names left_open;

static std::vector<found_log> find_logs(const names& directories, const names& kept) {
    std::vector<found_log> logs;
    for (const std::string& directory : directories) {
        const std::size_t told = reasons.size();
        const found_log log = trusted_log_of(directory);
        std::error_code error;
        const auto is_same = [&](const found_log& known) {
            return known.user == log.user && std::filesystem::equivalent(known.path, log.path, error);
        };
        const bool has_log = !log.path.empty();
        if (has_log && std::ranges::any_of(logs, is_same)) continue;
        if (has_log && std::filesystem::exists(log.path, error))
            logs.push_back(log);
        else if (has_log)
            tell_left("can't find the log '" + log.path + "'");
        if (reasons.size() > told && std::ranges::count(kept, directory) > 0) left_open.push_back(directory);
    }
    return logs;
}

static bool confirm_despite_users() {
    std::printf(
        "WARNING: the TALVEN user table indicates that there may be active users!\n\r"
        "The log file/s may become corrupt if this process is run while there\n\r"
        "are TALVEN users logged on.\n\r");
    for (char line[80];;) {
        std::printf("Continue [y/n] ? ");
        std::fflush(stdout);
        const bool answered = std::fgets(line, sizeof line, stdin);
        serve_signals();
        if (!answered || line[0] == 'n' || line[0] == 'N') return false;
        if (line[0] == 'y' || line[0] == 'Y') return true;
    }
}

static void roll_back_log(const std::string& path) {
    options.log = path;
    shared_log log;
    const long before = totals.tried[op_roll_back];
    if (!was_never_a_log(path)) {
        if (!log_open(log, path)) return;
        process_log(log);
    }
    const long count = totals.tried[op_roll_back] - before;
    std::printf("\r\n%ld uncommitted transaction%s rolled back\r\n", count, count == 1 ? "" : "s");
}

[[noreturn]] static void roll_back_as(const found_log& log, pid_t parent) {
    become_owner(log.user);
    prctl(PR_SET_PDEATHSIG, SIGTERM);  // a change of the user clears it
    if (getppid() != parent) _exit(EXIT_FAILURE);
    std::signal(SIGTSTP, SIG_IGN);  // the operator's suspend key is for the other process
    roll_back_log(log.path);
    std::fflush(nullptr);
    _exit(totals.unfinished || totals.any_failed() ? UINT8_MAX : 0);
}

// Ends this process, too, when the other one was told to end.
static void roll_back_in_other_process(const found_log& log) {
    std::fflush(nullptr);
    const pid_t parent = getpid(), child = fork();
    if (child == 0) roll_back_as(log, parent);
    const uninterrupted waiting;
    int status = -1;  // of a child that can't be waited for
    // Looked at again and again, as a signal could come just before a wait.
    while (child > 0 && wait_for_users_child(child, status, WNOHANG) == 0) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        serve_signals();
    }
    if (child > 0 && status == 0) return;
    totals.unfinished = true;
    if (child < 0) tell(text_format("can't fork (errno=%d)", errno));
    if (WIFSIGNALED(status)) tell(text_format("Recovery was ended by signal %d", WTERMSIG(status)));
    if (child > 0 && WIFEXITED(status) && WEXITSTATUS(status) != UINT8_MAX) tidy_up(WEXITSTATUS(status));
}

static bool search_log(const found_log& log) {
    std::printf("Scanning '%s'\n\r", terminal_text(log.path).c_str());
    if (!open_run_log(log.path)) {
        totals.unfinished = true;
        left_open.push_back(log.directory);
        return false;
    }
    note_writers_of_log(log.path, log.settings);
    const bool before = std::exchange(totals.unfinished, false);
    log.user == 0 ? roll_back_log(log.path) : roll_back_in_other_process(log);
    if (totals.unfinished || totals.any_failed()) left_open.push_back(log.directory);
    totals.unfinished |= before;
    return true;
}

static void search_logs(const std::vector<found_log>& logs, bool users_active) {
    if (!change_directory(talvendir)) tidy_up(-1);
    std::printf("\nTALVEN uncommitted transactions rollback.\r\n\n");
    if (users_active && isatty(STDIN_FILENO) && !confirm_despite_users()) {
        std::printf("Aborting!\n\r");
        tidy_up(-1);
    }
    end_of_patience();  // for all processes together
    if (std::ranges::count_if(logs, search_log) > 0)
        std::printf("\nFinished - %szorroll.log created\n\r\n", talvendir.c_str());
}

// Programs work on when the table has no room for them.
static void tell_of_full_disk(bool lacks_sessions) {
    struct statvfs disk;
    const bool is_full = statvfs(talvenlib.c_str(), &disk) == 0 && disk.f_blocks > 0 && disk.f_bavail == 0;
    if (is_full || lacks_sessions)
        tell_left("the disk of '" + talvenlib + "zorutab' " + (is_full ? "is" : "was") +
                  " full, so sessions may be missing there: run 'zorroll -b' in each database");
}

void scan_utab() {
    bool lacks_sessions = false;
    const auto table = read_session_table(&lacks_sessions);
    if (!table) {
        std::printf("%s: Can't open '%szorutab' (errno=%d)\r\n", options.program.c_str(), talvenlib.c_str(),
                    errno);
        totals.unfinished = true;
        return;
    }
    tell_of_full_disk(lacks_sessions);
    const std::string start = current_directory();  // the installation may be named from there
    bool users_active = false;
    names kept;
    for (const utab_entry& entry : *table)
        if (is_kept_for_recovery(entry)) kept.push_back(entry.directory);
    const std::vector<found_log> logs = find_logs(find_directories(*table, users_active), kept);
    if (!start.empty()) change_directory(start);
    if (logs.empty())
        std::printf(
            "%s: no session leads to a transaction log - nothing searched\r\n"
            "After a crash, run 'zorroll -b' in each database that had programs at work.\r\n",
            options.program.c_str());
    else
        search_logs(logs, users_active);
    keep_for_recovery(left_open);
    for (const std::string& reason : reasons) log_error(reason);
}
