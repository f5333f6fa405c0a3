#include "reports/convert/reading_limits.h"

#include <fcntl.h>
#include <grp.h>
#include <linux/landlock.h>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <set>
#include <utility>

#include "lib/descriptor.h"
#include "lib/rightful_names.h"

static std::string directory_of(const std::string& path) {
    return path.substr(0, path.rfind('/') + 1) + ".";
}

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

static bool lets_others(const struct stat& status, mode_t permission) {
    const mode_t for_all = permission, for_group = permission << 3;
    return (status.st_mode & for_all) || ((status.st_mode & for_group) && has_others(status.st_gid));
}

static bool is_reached_by_others(const std::string& directory) {
    std::error_code error;
    struct stat status {};
    for (std::filesystem::path place = std::filesystem::canonical(directory, error); !error;
         place = place.parent_path()) {
        if (stat(place.c_str(), &status) != 0 || !lets_others(status, S_IXOTH)) return false;
        if (place == place.parent_path()) return true;
    }
    return false;
}

std::vector<std::string> shared_files_beside(const std::vector<std::string>& paths) {
    struct stat status {};
    std::set<std::pair<std::string, uid_t>> places;  // a directory of reports can be large: once will do
    for (const std::string& path : paths)
        if (stat(path.c_str(), &status) == 0) places.emplace(directory_of(path), status.st_uid);
    std::vector<std::string> files;
    std::error_code error;
    for (const auto& [directory, maker] : places) {
        const bool is_open = is_reached_by_others(directory);
        for (std::filesystem::directory_iterator file(directory, error), end; !error && file != end;
             file.increment(error))
            if (lstat(file->path().c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
                ((is_open && lets_others(status, S_IROTH)) || (status.st_uid == maker && maker != geteuid())))
                files.push_back(file->path());
    }
    return files;
}

static void allow(const file_descriptor& rules, const std::string& path) {
    const file_descriptor place(open_rightly_named(path, O_PATH));
    landlock_path_beneath_attr rule{};
    rule.allowed_access = LANDLOCK_ACCESS_FS_READ_FILE;
    rule.parent_fd = place.get();
    if (place) syscall(SYS_landlock_add_rule, rules.get(), LANDLOCK_RULE_PATH_BENEATH, &rule, 0);
}

void limit_reading_to(const std::vector<std::string>& paths) {
    landlock_ruleset_attr limited{};
    limited.handled_access_fs = LANDLOCK_ACCESS_FS_READ_FILE;
    const file_descriptor rules(static_cast<int>(
        syscall(SYS_landlock_create_ruleset, &limited, sizeof limited.handled_access_fs, 0)));
    if (!rules) return;
    for (const char* system :
         {"/usr", "/lib", "/lib32", "/lib64", "/etc/ld.so.cache", "/etc/xml", "/dev/null"})
        allow(rules, system);
    for (const std::string& path : paths) allow(rules, path);
    if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0) syscall(SYS_landlock_restrict_self, rules.get(), 0);
}
