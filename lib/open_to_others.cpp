#include "lib/open_to_others.h"

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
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

// Whether a closed directory, this one or any above it, keeps others out; one of the user's own, if only such
// count. Nothing when that can't be told.
static std::optional<bool> are_others_stopped(const std::string& directory, bool by_the_users) {
    std::error_code error;
    file_rights status;
    for (std::filesystem::path place = std::filesystem::canonical(directory, error); !error;
         place = place.parent_path()) {
        if (!read_rights(place, status)) return std::nullopt;
        const bool may_enter = may_let_others(status, S_IXOTH);
        status.st_mode = status.mode_of_group();
        if (by_the_users ? !is_colleague(status.st_uid) && !may_enter : !lets_others(status, S_IXOTH))
            return true;
        if (place == place.parent_path()) return false;
    }
    return std::nullopt;
}

bool is_reached_by_others(const std::string& directory) {
    return are_others_stopped(directory, false) == false;
}

static std::string directory_of(const std::string& path) {
    return path.substr(0, path.rfind('/') + 1) + '.';
}

// Whether nobody else can write there. `path` can be that of a held file, which lies at `place`.
static bool is_closed(const std::string& path, mode_t safe_mode, const std::string& place) {
    file_rights status;
    if (!read_rights(path, status) || is_colleague(status.st_uid)) return false;
    if (!may_let_others(status, S_IWOTH) || (status.st_mode & safe_mode)) return true;
    if (status.st_mode & S_IWOTH) return false;  // others may have written it elsewhere
    const bool has_other_name = S_ISREG(status.st_mode) && status.st_nlink > 1;  // others may come to that
    return !has_other_name && are_others_stopped(directory_of(place), true) == true;
}

static std::string real_name(const std::string& path) {
    std::error_code error;
    return std::filesystem::canonical(path, error).string();
}

// Nor in any folder above: who may write there can exchange this one, with all that is in it.
static bool is_closed_from_above(const std::string& directory) {
    std::error_code error;
    std::filesystem::path place = std::filesystem::canonical(directory, error);
    while (!error && is_closed(place, S_ISVTX, place)) {
        if (place == place.parent_path()) return true;
        place = place.parent_path();
    }
    return false;
}

bool is_in_users_place(const std::string& path) {
    const std::string real_path = real_name(path);
    return !real_path.empty() && is_closed_from_above(directory_of(path)) &&
           is_closed_from_above(directory_of(real_path));
}

// Browsers leave such a mark on what they fetch, and the mail desk on attachments.
static bool came_from_elsewhere(const std::string& path) {
    std::string names(0x10000, '\0');
    const ssize_t length = listxattr(path.c_str(), names.data(), names.size());
    names.resize(static_cast<std::size_t>(std::max<ssize_t>(length, 0)));
    return ('\0' + names).find(std::string("\0user.xdg.origin.", 17)) != names.npos;
}

bool is_users_own_work(const std::string& path) {
    return is_in_users_place(path) && is_closed(path, 0, real_name(path)) && !came_from_elsewhere(path);
}

// The user's own may have been put there by those who may write in its folder.
void text_authors::add(const std::string& path) {
    const file_descriptor file(path, O_PATH);
    struct stat status;
    are_known = are_known && file && people.add(file.get()) && fstat(file.get(), &status) == 0;
    if (!are_known || is_colleague(status.st_uid)) return;
    const file_descriptor folder(directory_of(real_name(path)), O_PATH | O_DIRECTORY);
    are_known = folder && people.add(folder.get());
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
    return writers.add(shared) && (may_use(folder, S_IWOTH) || (file >= 0 && may_use(file, use)));
}
