#include "dbaccess/log/other_folders.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <set>

#include "dbaccess/error_numbers.h"
#include "dbaccess/log/control_file.h"
#include "dbaccess/log/log_writer.h"
#include "lib/site/error_log.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/user_registration.h"

// The file that others know, without its extension.
static std::string real_path(const std::string& path, char file_type) {
    const std::string_view extension = extension_of(file_type);
    const std::string file = path + std::string(extension);
    struct stat name;
    if (lstat(file.c_str(), &name) != 0 || !S_ISLNK(name.st_mode)) return path;
    std::error_code failure;
    const std::string found = std::filesystem::canonical(file, failure);
    if (failure) return path;
    return found.ends_with(extension) ? found.substr(0, found.size() - extension.size()) : found;
}

// With its last slash; empty for the current one.
static std::string folder_of(const std::string& file) {
    return file.substr(0, file.rfind('/') + 1);
}

static bool is_same_file(const struct stat& one, const struct stat& other) {
    return one.st_dev == other.st_dev && one.st_ino == other.st_ino;
}

// In a folder for everybody's files, such as /tmp, anybody could lock those of all others.
static bool speaks_for(const struct stat& settings, const struct stat& folder) {
    return !(folder.st_mode & S_ISVTX) || settings.st_uid == 0 || settings.st_uid == folder.st_uid ||
           settings.st_uid == geteuid();
}

static bool is_written_here(const std::string& log) {
    if (!tr_permanent()) return false;
    const std::string own =
        _trans_def->path.starts_with('/') ? _trans_def->path : _trans_def->directory + '/' + _trans_def->path;
    struct stat ours, theirs;
    return own == log ||
           (stat(own.c_str(), &ours) == 0 && stat(log.c_str(), &theirs) == 0 && is_same_file(ours, theirs));
}

static std::string log_in(const std::string& folder, const control_settings& settings) {
    return settings.log.starts_with('/') ? settings.log : folder + settings.log;
}

folder_rule rule_beside(const std::string& path, char file_type, const std::function<bool()>& free_one) {
    const std::string folder = folder_of(real_path(path, file_type));
    if (folder.empty()) return folder_rule::none;
    control_settings settings;
    struct stat file, place, own;
    int error;
    do error = read_control_settings(folder + zor_db_file, settings, file);
    while ((error == EMFILE || error == ENFILE) && free_one && free_one());
    if (error == EMFILE || error == ENFILE) return folder_rule::unknown;
    if (error != 0) return folder_rule::none;  // also where it is closed to this user: he works so today
    if (stat(folder.c_str(), &place) != 0 || !speaks_for(file, place)) return folder_rule::none;
    if (stat(".", &own) == 0 && is_same_file(place, own)) return folder_rule::none;
    if (settings.lock != 0 && (settings.user.empty() || settings.user != user_name))
        return folder_rule::locked;
    if (!settings.logging || settings.log.empty()) return folder_rule::none;
    return is_written_here(log_in(folder, settings)) ? folder_rule::none : folder_rule::other_log;
}

// A restore from that log then tells what it lacks. Not everybody may write there.
static void mark_in_log(const std::string& file, const std::string& folder) {
    control_settings settings;
    log_namer namer{folder + zor_db_file};
    if (read_control_settings(namer.path, settings, namer.file) != 0 ||
        stat(folder.c_str(), &namer.folder) != 0)
        return;
    const auto log = new_trans_def(log_in(folder, settings));
    log->namer = std::move(namer);
    tr_records mark;
    put(mark.add_with_path(tr_rec_type::filler, tr_rec_head::size, file), tr_rec_head::by_recovery,
        tr_changes_unlogged);
    tr_tell_other_log(*log, mark);
}

static void tell_missing_in_log(const std::string& path, char file_type) {
    static std::set<std::string> told;
    std::error_code failure;
    const std::string file = std::filesystem::weakly_canonical(real_path(path, file_type), failure);
    const std::string folder = folder_of(file);
    mark_in_log(file, folder);  // at each open: the log may have been emptied since the last one
    if (!told.insert(folder).second) return;
    error_log log;
    log.add(get_utab_entry(tab_rec).program, "USER    : " + user_name + "\nThis program changes '" + path +
                                                 "', and the log of '" + folder +
                                                 "' doesn't get it:\nit works in '" + current_directory() +
                                                 "', where no " + zor_db_file + " names that log.");
}

int refusal_beside(folder_rule rule, const std::string& path, char file_type) {
    if (rule == folder_rule::unknown) return EMFILE;
    if (rule == folder_rule::other_log) tell_missing_in_log(path, file_type);
    return rule == folder_rule::locked ? err_change_refused : 0;
}
