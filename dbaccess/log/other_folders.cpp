#include "dbaccess/log/other_folders.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <map>
#include <optional>
#include <set>
#include <utility>

#include "dbaccess/error_numbers.h"
#include "dbaccess/file_links.h"
#include "dbaccess/isam/storage.h"
#include "dbaccess/log/control_file.h"
#include "dbaccess/log/log_writer.h"
#include "lib/descriptor.h"
#include "lib/file_rights.h"
#include "lib/site/error_log.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"

namespace {

// A log that doesn't get the changes of a file, since the program works in another folder.
struct lacking_log {
    std::string file;
    std::string path;
    log_namer namer;
    std::optional<std::string> beginning;  // of the log that has the mark, or has refused it
    std::int64_t looked_at = 0;
};

}  // namespace

static std::map<std::string, lacking_log> lacking_logs;  // by the names under which their files were opened

// In a folder for everybody's files, such as /tmp, anybody could lock those of all others.
static bool speaks_for(const struct stat& settings, const struct stat& folder) {
    return !(folder.st_mode & S_ISVTX) || settings.st_uid == 0 || settings.st_uid == folder.st_uid ||
           settings.st_uid == geteuid();
}

static bool is_written_here(const std::string& log) {
    if (!tr_permanent()) return false;
    const std::string own = path_of_log(*_trans_def);
    struct stat ours, theirs;
    return own == log ||
           (stat(own.c_str(), &ours) == 0 && stat(log.c_str(), &theirs) == 0 && is_same_file(ours, theirs));
}

static std::string log_in(const std::string& folder, const control_settings& settings) {
    return settings.log.starts_with('/') ? settings.log : folder + settings.log;
}

// Few names are links, and following one takes several system calls.
static std::string folder_beside(const std::string& path, char file_type) {
    struct stat name;
    const bool is_link = lstat((path + extension_of(file_type)).c_str(), &name) == 0 && S_ISLNK(name.st_mode);
    return directory_of(is_link ? without_links(path, file_type) : path);
}

static void note_lacking_log(const std::string& path, char file_type, const control_settings& settings,
                             log_namer namer) {
    const std::string file = without_links(path, file_type), folder = directory_of(file);
    const std::string log = log_in(folder, settings);
    namer.path = folder + zor_db_file;
    lacking_log& known = lacking_logs[path + extension_of(file_type)];
    if (known.file != file || known.path != log) known = {file, log, {}, {}, 0};
    known.namer = std::move(namer);
}

folder_rule rule_beside(const std::string& path, char file_type, const std::function<bool()>& free_one) {
    const std::string folder = folder_beside(path, file_type);
    if (folder.empty()) return folder_rule::none;
    struct stat file, place;
    if (stat(folder.c_str(), &place) != 0 || follows_settings_of(place)) return folder_rule::none;
    control_settings settings;
    int error;
    do error = read_control_settings(folder + zor_db_file, settings, file);
    while ((error == EMFILE || error == ENFILE) && free_one && free_one());
    if (error == EMFILE || error == ENFILE) return folder_rule::unknown;
    // Also where it is closed to this user: he works so today.
    if (error != 0 || !speaks_for(file, place)) return folder_rule::none;
    if (settings.lock != 0 && (settings.user.empty() || settings.user != user_name))
        return folder_rule::locked;
    if (!settings.logging || settings.log.empty() || is_written_here(log_in(folder, settings)))
        return folder_rule::none;
    note_lacking_log(path, file_type, settings, {"", file, place});
    return folder_rule::other_log;
}

// A log that was emptied since begins with another record, or with none.
static std::string beginning_of(const std::string& path) {
    const file_descriptor log(path, O_RDONLY | O_NONBLOCK | O_NOCTTY);
    std::array<std::uint8_t, tr_rec_head::size> head;
    const std::int64_t length = log ? read_at(log.get(), 0, head) : 0;
    return {head.begin(), head.begin() + std::max<std::int64_t>(length, 0)};
}

// A restore from that log then tells what it lacks. Not everybody may write there.
static void mark_in_log(const lacking_log& lacking) {
    const auto log = new_trans_def(lacking.path);
    log->namer = lacking.namer;
    tr_records mark;
    put(mark.add_with_path(tr_rec_type::filler, tr_rec_head::size, lacking.file), tr_rec_head::notice,
        tr_changes_unlogged);
    tr_tell_other_log(*log, mark);
}

static void tell_once(const lacking_log& lacking) {
    static std::set<std::string> told;
    const std::string folder = directory_of(lacking.file);
    if (!told.insert(folder).second) return;
    error_log log;
    log.add(get_utab_entry(tab_rec).program, "USER    : " + user_name + "\nThis program changes '" +
                                                 lacking.file + "', and the log of '" + folder +
                                                 "' doesn't get it:\nit works in '" + current_directory() +
                                                 "', where no " + zor_db_file + " names that log.");
}

// A backup may empty the log while the program goes on. Looking at the log with each change would take as
// long as the change.
static void keep_marked(lacking_log& lacking) {
    const std::int64_t now = storage_tick();
    if (std::exchange(lacking.looked_at, now) == now) return;
    if (lacking.beginning && beginning_of(lacking.path) == *lacking.beginning) return;
    mark_in_log(lacking);
    lacking.beginning = beginning_of(lacking.path);
    tell_once(lacking);
}

int refusal_beside(folder_rule rule, const std::string& path, char file_type) {
    if (rule == folder_rule::unknown) return EMFILE;
    if (rule == folder_rule::other_log) keep_marked(lacking_logs[path + extension_of(file_type)]);
    return rule == folder_rule::locked ? err_change_refused : 0;
}
