#include "lib/open_to_others.h"

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <optional>

#include "lib/held_file.h"

// Many systems give each user a group of his own, named like him. What he opens to that is open to nobody
// else.
static bool has_others(gid_t number) {
    static std::map<gid_t, bool> known;
    const auto [place, is_new] = known.try_emplace(number);
    if (is_new) {
        const std::optional<uid_t> user = only_member(number);
        place->second = !user || is_colleague(*user);
    }
    return place->second;
}

bool lets_others(const struct stat& status, mode_t permission) {
    const mode_t for_all = permission, for_group = permission << 3;
    return (status.st_mode & for_all) || ((status.st_mode & for_group) && has_others(status.st_gid));
}

bool may_let_others(const file_rights& status, mode_t permission) {
    const access_grants grants = grants_of(status, permission);
    return grants.empty() || std::ranges::any_of(grants, [&](const access_grant& one) {
               if (one.kind == grantee::user) return one.allowed && is_colleague(one.id);
               return one.allowed && (one.kind == grantee::everybody || has_others(one.id));
           });
}

// Whether a closed folder keeps others out; one of the user's own, if only such count. Nothing when that
// can't be told.
static std::optional<bool> stops_others(int folder, bool by_the_users) {
    file_rights status;
    if (!read_rights(system_name(folder), status)) return std::nullopt;
    const bool may_enter = may_let_others(status, S_IXOTH);
    status.st_mode = status.mode_of_group();
    return by_the_users ? !is_colleague(status.st_uid) && !may_enter : !lets_others(status, S_IXOTH);
}

// The same of any folder above an open file or folder.
static std::optional<bool> are_others_stopped(int file, bool by_the_users) {
    std::optional<bool> stops;
    const bool are_all_known = pass_folders(file, [&](int folder) {
        stops = stops_others(folder, by_the_users);
        return stops == false;
    });
    return are_all_known ? false : stops == true ? stops : std::nullopt;
}

bool is_reached_by_others(int file) {
    return are_others_stopped(file, false) == false;
}

bool is_reached_by_others(const std::string& directory) {
    const file_descriptor folder(directory, O_PATH | O_DIRECTORY);
    return folder && stops_others(folder.get(), false) == false && is_reached_by_others(folder.get());
}

// Whether nobody else can write there.
static bool is_closed(int place, mode_t safe_mode) {
    file_rights status;
    if (!read_rights(system_name(place), status) || is_colleague(status.st_uid)) return false;
    if (!may_let_others(status, S_IWOTH) || (status.st_mode & safe_mode)) return true;
    if (status.st_mode & S_IWOTH) return false;  // others may have written it elsewhere
    const bool has_other_name = S_ISREG(status.st_mode) && status.st_nlink > 1;  // others may come to that
    return !has_other_name && are_others_stopped(place, true) == true;
}

// Whether nobody else can lay something else under this name. Where each may change only his own, as in /tmp,
// others can still have moved one of the user's files or links there, but no folder that they may not write.
static bool is_kept_for_user(const looked_up_name& one) {
    struct stat named;
    if (one.name == "..") return true;
    const bool is_folder =
        fstatat(one.folder, one.name.c_str(), &named, AT_SYMLINK_NOFOLLOW | AT_EMPTY_PATH) == 0 &&
        S_ISDIR(named.st_mode);
    return is_closed(one.folder, is_folder ? S_ISVTX : 0);
}

bool is_in_users_place(const std::string& path) {
    return follow_path(path, is_kept_for_user);
}

// Browsers leave such a mark on what they fetch, and the mail desk on attachments.
static bool came_from_elsewhere(const std::string& path) {
    std::string names(0x10000, '\0');
    const ssize_t length = listxattr(path.c_str(), names.data(), names.size());
    names.resize(static_cast<std::size_t>(std::max<ssize_t>(length, 0)));
    return ('\0' + names).find(std::string("\0user.xdg.origin.", 17)) != names.npos;
}

bool is_users_own_work(const std::string& path) {
    if (!is_in_users_place(path)) return false;
    const file_descriptor file(path, O_PATH);
    return file && is_closed(file.get(), 0) && !came_from_elsewhere(path);
}

// The user's own may have been put there by those who may write in its folder.
void text_authors::add(const std::string& path) {
    const file_descriptor file(path, O_PATH);
    struct stat status;
    are_known = are_known && file && people.add(file.get()) && fstat(file.get(), &status) == 0;
    if (!are_known) return;
    if (is_colleague(status.st_uid))
        return people.add_user(status.st_uid);  // the folder may be closed by now
    are_known = false;
    pass_folders(file.get(), [this](int folder) {
        are_known = people.add(folder);
        return false;  // the nearest
    });
}

bool text_authors::may_all_read(const std::string& path) const {
    const file_descriptor file(path, O_PATH);
    return are_known && file && people.may_all(file.get(), S_IROTH);
}

bool is_open_to_writers_of(int shared, int folder, int file, mode_t use) {
    file_rights rights;
    const bool is_known = read_rights(system_name(shared), rights);
    if (is_known && !may_let_others(rights, S_IWOTH)) return true;
    file_writers writers;
    const auto may_use = [&](int place, mode_t right) {
        struct stat status;
        return fstat(place, &status) == 0 &&
               !(right == S_IWOTH && (status.st_mode & S_ISVTX)) &&  // there, each has only his own
               writers.may_all(place, right);
    };
    return writers.add_all_who_write(shared) &&
           (may_use(folder, S_IWOTH) || (file >= 0 && may_use(file, use)));
}
