#include "lib/open_to_others.h"

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <filesystem>
#include <map>

// Many systems give each user a group of his own, named like him. What he opens to that is open to nobody
// else.
static bool find_others(gid_t number) {
    const passwd* const user = getpwuid(geteuid());
    const std::string name = user ? user->pw_name : "";
    const group* const found = getgrgid(number);
    if (!found || found->gr_name != name) return true;
    for (char** member = found->gr_mem; *member; ++member)
        if (*member != name) return true;
    return false;
}

static bool has_others(gid_t number) {
    static std::map<gid_t, bool> known;
    const auto [place, is_new] = known.try_emplace(number);
    if (is_new) place->second = find_others(number);
    return place->second;
}

bool lets_others(const struct stat& status, mode_t permission) {
    const mode_t for_all = permission, for_group = permission << 3;
    return (status.st_mode & for_all) || ((status.st_mode & for_group) && has_others(status.st_gid));
}

bool is_reached_by_others(const std::string& directory) {
    std::error_code error;
    struct stat status {};
    for (std::filesystem::path place = std::filesystem::canonical(directory, error); !error;
         place = place.parent_path()) {
        if (stat(place.c_str(), &status) != 0 || !lets_others(status, S_IXOTH)) return false;
        if (place == place.parent_path()) return true;
    }
    return false;
}

bool is_users_own_work(const std::string& path) {
    const auto is_closed = [](const std::string& place, mode_t safe_mode) {
        struct stat status {};
        return stat(place.c_str(), &status) == 0 && (status.st_uid == geteuid() || status.st_uid == 0) &&
               (!lets_others(status, S_IWOTH) || (status.st_mode & safe_mode));
    };
    const auto is_in_closed_directory = [&](const std::string& name) {
        return is_closed(name.substr(0, name.rfind('/') + 1) + '.', S_ISVTX);
    };
    std::error_code error;
    const std::string real_path = std::filesystem::canonical(path, error).string();
    return !error && is_closed(path, 0) && is_in_closed_directory(path) && is_in_closed_directory(real_path);
}

bool is_open_to_readers_of(const struct stat& other, const std::string& path) {
    const auto lets_them = [&](const std::filesystem::path& place, mode_t permission) {
        struct stat status {};
        if (stat(place.c_str(), &status) != 0) return false;
        const bool lets_group = (status.st_mode & permission << 3) && status.st_gid == other.st_gid;
        return (status.st_mode & permission) ||
               (!(other.st_mode & S_IROTH) && (lets_group || !(other.st_mode & S_IRGRP)));
    };
    std::error_code error;
    std::filesystem::path place = std::filesystem::canonical(path, error);
    bool is_open = !error && lets_them(place, S_IROTH);
    for (; is_open && place != place.parent_path(); is_open = lets_them(place, S_IXOTH))
        place = place.parent_path();
    return is_open;
}
