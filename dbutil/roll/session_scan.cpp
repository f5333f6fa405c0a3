// Recovery at the start of the system: the sessions that never ended tell where there are logs to look at.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <vector>

#include "dbaccess/log/control_file.h"
#include "dbutil/roll/databases.h"
#include "dbutil/roll/log_rights.h"
#include "dbutil/roll/options.h"
#include "dbutil/roll/recovery.h"
#include "dbutil/roll/run_log.h"
#include "display/process/notifications.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"

using names = std::vector<std::string>;

static names find_directories(const std::vector<utab_entry>& table, bool& users_active) {
    names directories;
    for (const utab_entry& entry : table) {
        if (entry.pid <= 1 || entry.directory.empty()) continue;
        if (process_exists(entry.pid)) {
            users_active = true;
            if (options.verbose) std::printf("active pid=%d\r\n", entry.pid);
        }
        if (std::ranges::count(directories, entry.directory) == 0) directories.push_back(entry.directory);
    }
    return directories;
}

static bool change_directory(const std::string& directory) {
    if (chdir(directory.c_str()) == 0) return true;
    std::printf("%s: could not chdir to '%s'\r\n", options.program.c_str(), directory.c_str());
    return false;
}

static bool is_unchanged(const struct stat& before) {
    struct stat now;
    return lstat(zor_db_file, &now) == 0 && now.st_ino == before.st_ino &&
           now.st_ctim.tv_sec == before.st_ctim.tv_sec && now.st_ctim.tv_nsec == before.st_ctim.tv_nsec;
}

// Anybody can write the session table, and so lead the super-user to a log of his own making.
static std::string trusted_log_of(const std::string& directory) {
    struct stat name, file;
    if (!change_directory(directory) || lstat(zor_db_file, &name) != 0 || stat(zor_db_file, &file) != 0)
        return {};
    if (is_trusted_with_logs(name.st_uid) && is_trusted_with_logs(file.st_uid)) {
        const std::string log = log_of_current_directory();
        if (is_unchanged(name)) return log;
    }
    std::printf("%s: '%s/%s' belongs neither to root nor to a user of level 9 - ignored\r\n",
                options.program.c_str(), directory.c_str(), zor_db_file);
    return {};
}

static names find_logs(const names& directories) {
    names logs;
    for (const std::string& directory : directories) {
        const std::string log = trusted_log_of(directory);
        std::error_code error;
        const auto is_same = [&](const std::string& known) {
            return std::filesystem::equivalent(known, log, error);
        };
        if (std::filesystem::exists(log, error) && std::ranges::none_of(logs, is_same)) logs.push_back(log);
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

static bool roll_back_log(const std::string& path) {
    std::printf("Scanning '%s'\n\r", path.c_str());
    shared_log log;
    if (!log_open(log, path) || !process_log(log, path)) return false;
    const long count = totals.tried[op_roll_back];
    std::printf("\r\n%ld uncommitted transaction%s rolled back\r\n", count, count == 1 ? "" : "s");
    return true;
}

void scan_utab() {
    const auto table = read_session_table();
    if (!table) {
        std::printf("%s: Can't open '%szorutab' (errno=%d)\r\n", options.program.c_str(), talvenlib.c_str(),
                    errno);
        totals.unfinished = true;
        return;
    }
    const std::string start = current_directory();  // the installation may be named from there
    bool users_active = false;
    const names logs = find_logs(find_directories(*table, users_active));
    if (logs.empty()) {
        std::printf(
            "%s: no session leads to a transaction log - nothing searched\r\n"
            "After a crash, run 'zorroll -b' in each database that had programs at work.\r\n",
            options.program.c_str());
        return;
    }
    if (!start.empty()) change_directory(start);
    if (!change_directory(talvendir)) tidy_up(-1);
    std::printf("\nTALVEN uncommitted transactions rollback.\r\n\n");
    if (users_active && isatty(STDIN_FILENO) && !confirm_despite_users()) {
        std::printf("Aborting!\n\r");
        tidy_up(-1);
    }
    if (std::ranges::count_if(logs, roll_back_log) > 0)
        std::printf("\nFinished - %szorroll.log created\n\r\n", talvendir.c_str());
}
