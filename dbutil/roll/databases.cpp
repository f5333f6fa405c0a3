#include "dbutil/roll/databases.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <sstream>

#include "dbaccess/dbaccess.h"
#include "dbaccess/log/control_file.h"
#include "dbaccess/log/log_writer.h"
#include "dbutil/roll/data_files.h"
#include "dbutil/roll/log_rights.h"
#include "dbutil/roll/options.h"
#include "dbutil/roll/roll_screen.h"
#include "dbutil/roll/run_log.h"
#include "lib/access_grants.h"
#include "lib/descriptor.h"
#include "lib/file_contents.h"
#include "lib/file_rights.h"
#include "lib/file_writers.h"
#include "lib/held_file.h"
#include "lib/letter_case.h"
#include "lib/open_to_others.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "lib/site/processes.h"
#include "lib/text.h"

constexpr char separators[] = "/\\";

static std::map<std::string, bool> is_ignored;  // every directory that was met

static std::string_view without_last_slashes(std::string_view directory) {
    return directory.substr(0, directory.find_last_not_of('/') + 1);
}

static bool begins_with_separator(std::string_view text) {
    return text.find_first_of(separators) == 0;
}

static bool lies_under(std::string_view path, std::string_view directory) {
    directory = without_last_slashes(directory);
    return !directory.empty() && path.starts_with(directory) &&
           path.substr(directory.size()).starts_with('/');
}

std::optional<std::string> check_path(const std::string& name) {
    if (options.directory) {
        const std::string_view directory = without_last_slashes(*options.directory);
        if (!name.starts_with(directory)) return std::nullopt;
        const std::string_view rest = std::string_view(name).substr(directory.size());
        if (!rest.empty() && !begins_with_separator(rest)) return std::nullopt;
        if (options.strip_to)
            return *options.strip_to + '/' + std::string(rest.empty() ? base_name(name) : rest.substr(1));
    }
    if (!options.prefix) return name;
    return *options.prefix + (begins_with_separator(name) ? "" : "/") + name;
}

// Who has chosen a TMPDIR for its room may have his data there, too. That has settings, and isn't in one of
// the folders that programs make for their temporary files.
static bool is_data_in(std::string_view directory, std::string_view path) {
    directory = without_last_slashes(directory);
    if (path.substr(directory.size()).starts_with("/talven.")) return false;
    const auto has_settings = [](std::string_view folder) {
        return access((std::string(folder) + '/' + zor_db_file).c_str(), F_OK) == 0;
    };
    do path = path.substr(0, path.rfind('/'));
    while (path.size() > directory.size() && !has_settings(path));
    return has_settings(path);
}

bool is_in_temporary_directory(const std::string& path) {
    static const std::string own = environment_text("TMPDIR");
    return lies_under(path, "/tmp") || lies_under(path, "/usr/tmp") ||
           (lies_under(path, own) && !is_data_in(own, path));
}

// --- control files

static void read_control_file() {
    const scoped_value<std::int16_t> quietly(zor_db_quiet, 1);
    _trans_def.reset();
    for (errno = 0; zor_db() != 0 && errno == EMFILE; errno = 0) close_a_data_file();
}

std::string log_of_current_directory() {
    read_control_file();
    return _trans_def ? path_of_log(*_trans_def) : std::string();
}

// The text of a control file with the mirror's lock; none when it needs none.
static std::optional<std::string> with_lock(const std::string& text) {
    std::istringstream lines(text);
    std::string copy;
    for (std::string line; std::getline(lines, line);) {
        const std::size_t equals = std::min(line.find('='), line.size());
        const std::string name = lower_case(trimmed(std::string_view(line).substr(0, equals)));
        if (name == "locked" || name == "readonly") return std::nullopt;
        const std::string_view value =
            trimmed(std::string_view(line).substr(std::min(equals + 1, line.size())));
        copy += name + (value.empty() ? "" : "=") + std::string(value) + '\n';
    }
    return copy + "locked=Locked by database mirroring process\n";
}

// 0, or why the database of the current directory stays open to others. The new settings are as private as
// those that were read.
static int lock_db() {
    const held_file settings(zor_db_file);
    file_rights old;
    if (!settings.file) return errno == ENOENT ? 0 : errno;
    if (!read_rights(settings.path(), old)) return errno;
    if (!S_ISREG(old.st_mode)) return EINVAL;
    const auto text = file_contents(settings.path());
    if (!text) return errno;
    const auto locked = with_lock(*text);
    if (!locked) return 0;
    char name[] = "TMPXXXXXX";
    const file_descriptor copy(mkostemp(name, O_CLOEXEC));
    if (!copy) return errno;
    const bool done = write_all(copy.get(), *locked) && give_rights_of(old, copy.get()) &&
                      fsync(copy.get()) == 0 && std::rename(name, zor_db_file) == 0;
    const int error = done ? 0 : errno;
    if (!done) unlink(name);
    return error;
}

// Whoever may write the master's log says what the mirror does. Outside databases he gets no further than he
// would by himself: to folders that are open to all who write the log. Where the mirror has made that for a
// group of its user's own, these aren't known, and only what is open to everybody counts.
static bool lies_open() {
    struct stat log;
    if (stat(options.log.c_str(), &log) != 0) return false;
    const access_grant writers{only_member(log.st_gid) ? grantee::everybody : grantee::group, log.st_gid,
                               true};
    const auto is_open = [&](const std::filesystem::path& folder, mode_t right) {
        file_rights rights;
        return read_rights(folder, rights) && are_allowed(grants_of(rights, right), writers) &&
               !(right == S_IWOTH && (rights.st_mode & S_ISVTX));  // there, each has only his own
    };
    std::filesystem::path place = current_directory();
    bool may_come = is_open(place, S_IWOTH);
    while (may_come && place != place.parent_path()) may_come = is_open(place = place.parent_path(), S_IXOTH);
    return may_come;
}

static bool lies_in_database_of_log(std::string_view path);

static bool names_log_at_hand(const std::string& log) {
    std::error_code error;
    return std::filesystem::equivalent(log, options.log, error);
}

// Whether nobody but its owner works in the mirror's first database, and the log and this one are his, too.
// The mirror has made the log, so its group tells nothing.
static bool has_same_only_writer(const std::string& first_database) {
    struct stat log, first, folder;
    return stat(options.log.c_str(), &log) == 0 && stat(first_database.c_str(), &first) == 0 &&
           stat(".", &folder) == 0 && (first.st_mode & (S_IWGRP | S_IWOTH)) == 0 &&
           log.st_uid == first.st_uid && log.st_uid == folder.st_uid;
}

// Programs log what they do in other databases, too, and those may have logs of their own. They are none of
// the master's business only where some who write his log have no business, either.
static bool is_mirrored(const std::string& first_database) {
    if (access(zor_db_file, F_OK) != 0)
        return lies_open() || lies_in_database_of_log(current_directory() + '/') ||
               has_same_only_writer(first_database);
    const std::string log = log_of_current_directory();
    return log.empty() || names_log_at_hand(log) || lies_open() || has_same_only_writer(first_database);
}

// Where others may make files, as in diary/, a clerk's settings would open what they don't let him write
// below.
static bool are_settings_trusted(const std::string& first_database) {
    struct stat folder, settings;
    if (current_directory() == first_database || lstat(zor_db_file, &settings) != 0) return true;
    return stat(".", &folder) == 0 && !(folder.st_mode & S_ISVTX) &&
           (settings.st_uid == geteuid() || is_trusted_with_logs(settings.st_uid));
}

// One without settings belongs to the nearest folder above it that has some, wherever a link led here. So
// does one with a clerk's within the first database, or he would keep its changes from all that are restored.
static void read_settings_of_database(const std::string& first_database) {
    const auto has_settings = [&] {
        return access(zor_db_file, F_OK) == 0 &&
               (are_settings_trusted(first_database) || !lies_under(current_directory(), first_database));
    };
    while (!has_settings() && current_directory() != "/")
        if (chdir("..") != 0) break;
    read_control_file();
}

static bool is_usable(const std::string& directory) {
    const std::string before = current_directory();
    if (chdir(directory.c_str()) != 0) {
        const std::size_t end = directory.rfind('/');  // a roll-forward makes it, as programs have done
        const bool is_made = options.mode == roll_mode::forward && errno == ENOENT && end != 0;
        return options.master || (is_made && end != directory.npos && is_usable(directory.substr(0, end)));
    }
    options.master ? read_control_file() : read_settings_of_database(before);
    const bool locked = _db_real_lock == db_locked,
               usable = options.master ? is_mirrored(before) : locked && are_settings_trusted(before);
    if (const int error = usable && !locked ? lock_db() : 0)
        log_error(text_format("Can't lock database '%s' (errno=%d)", directory.c_str(), error));
    if (chdir(before.c_str()) != 0) abort_run(text_format("could not chdir to '%s'", before.c_str()));
    return usable;
}

static void add_db(const std::string& directory) {
    if (is_ignored[directory] = !is_usable(directory); !is_ignored[directory]) return;
    const bool is_there = access(directory.c_str(), F_OK) == 0, is_closed = !is_there && errno == EACCES;
    const std::string text =
        options.master ? "'" + directory + "' is no database of this log - "
        : is_there     ? "Database '" + directory + "' not locked - "
        : is_closed    ? "Folder '" + directory + "' can't be entered by " + login_name(geteuid()) + " - "
                       : "Folder '" + directory + "' is missing - ";
    if (options.directory && without_last_slashes(*options.directory) == without_last_slashes(directory))
        abort_run(text + "ABORTING!!");
    // Its changes since the backup are lost when the operator takes a new one and empties the log. So are
    // those of a folder without settings within a database of this log, or that has been moved, and of all
    // that was restored with the first one.
    const bool is_database = !is_there || lies_under(directory, current_directory()) ||
                             access((directory + '/' + zor_db_file).c_str(), F_OK) == 0 ||
                             lies_in_database_of_log(directory + '/');
    if (options.mode == roll_mode::forward && !options.master && is_database) totals.unfinished = true;
    run_log("%sIGNORING!!\n\n", text.c_str());
    if (!options.master) tell(text + "IGNORING!!");  // a mirror runs on without its user
}

static bool may_give_log(uid_t maker) {
    return maker == 0 || maker == geteuid() || (options.scan && is_trusted_with_logs(maker));
}

// Of the nearest directory that has any settings; none where there are none. They must be the log's owner's:
// a clerk may have made some. Who has locked a copy gives it no log, or what he tries there would be logged.
static std::optional<bool> settings_name_log(std::string_view path) {
    for (std::size_t end = path.rfind('/'); end != path.npos; end = path.rfind('/')) {
        path = path.substr(0, end);
        const std::string directory = std::string(path) + '/', before = current_directory();
        struct stat settings;
        if (lstat((directory + zor_db_file).c_str(), &settings) != 0) continue;
        if (!may_give_log(settings.st_uid) || chdir(directory.c_str()) != 0) return false;
        const std::string log = log_of_current_directory();
        const bool is_copy = log.empty() && _db_real_lock == db_locked && !options.master && !options.scan;
        if (chdir(before.c_str()) != 0) abort_run(text_format("could not chdir to '%s'", before.c_str()));
        return is_copy || names_log_at_hand(log);
    }
    return std::nullopt;
}

static bool lies_in_database_of_log(std::string_view path) {
    return settings_name_log(path).value_or(false);
}

// Links of others than the super-user can have come in an archive.
static bool is_led_by_roots_links(const std::string& path) {
    return follow_path(path, [](const looked_up_name& one) {
        struct stat named;
        return fstatat(one.folder, one.name.c_str(), &named, AT_SYMLINK_NOFOLLOW) != 0 ||
               !S_ISLNK(named.st_mode) || named.st_uid == 0;
    });
}

static bool is_shared(const std::string& path) {
    const file_descriptor file(path, O_PATH);
    file_rights rights;
    return file ? geteuid() != 0 && read_rights(system_name(file.get()), rights) &&
                      may_let_others(rights, S_IWOTH) && is_reached_by_others(file.get())
                : errno == ENOENT;
}

bool is_business_of_log(const std::string& path) {
    const std::optional<bool> is_named = settings_name_log(path);
    if (!is_named) return is_shared(path);
    std::error_code missing;
    return *is_named && (is_led_by_roots_links(path) ||
                         lies_in_database_of_log(std::filesystem::canonical(path, missing).string()));
}

static std::optional<file_writers> log_writers;  // none when they can't be told

void note_writers_of_log(const std::string& log, const std::string& settings) {
    log_writers.emplace();
    for (const std::string& path : {log, settings})
        if (log_writers && !log_writers->add_file_and_all_above(path)) log_writers.reset();
}

bool may_all_change(int file, const std::string& path) {
    return log_writers && log_writers->may_all_write(file) && may_all_who_replace(S_IWOTH, file, path);
}

bool check_db(const std::string& path) {
    const std::size_t end = path.find_last_of(separators);
    if (options.scan || options.mode == roll_mode::look || end == path.npos) return true;
    const std::string directory = path.substr(0, std::max<std::size_t>(end, 1));
    if (!is_ignored.contains(directory)) add_db(directory);
    // One that isn't there yet can't be judged: it is looked at again when a file is built there.
    if (options.master && access(directory.c_str(), X_OK) != 0) {
        is_ignored.erase(directory);
        return true;
    }
    return !is_ignored[directory];
}
