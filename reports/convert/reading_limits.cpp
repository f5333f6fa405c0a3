#include "reports/convert/reading_limits.h"

#include <fcntl.h>
#include <linux/landlock.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <set>
#include <tuple>
#include <utility>

#include "lib/descriptor.h"
#include "lib/file_rights.h"
#include "lib/open_to_others.h"
#include "lib/rightful_names.h"

static std::string directory_of(const std::string& path) {
    return path.substr(0, path.rfind('/') + 1) + ".";
}

namespace {

// Files of one directory: those with the same rights are judged once.
class readable_files {
  public:
    explicit readable_files(const std::vector<std::string>& texts) {
        for (const std::string& text : texts)
            if (std::filesystem::is_regular_file(text)) authors.add(text);
    }
    bool contain(const std::string& path) {
        file_rights rights;
        if (!read_rights(path, rights)) return false;
        const auto [place, is_new] =
            known.try_emplace({rights.st_uid, rights.st_gid, rights.st_mode, rights.list});
        rights.st_mode = rights.mode_of_group();
        if (is_new) place->second = lets_others(rights, S_IROTH) && authors.may_all_read(path);
        return place->second;
    }

  private:
    text_authors authors;
    std::map<std::tuple<uid_t, gid_t, mode_t, std::string>, bool> known;
};

}  // namespace

std::vector<std::string> shared_files_beside(const std::vector<std::string>& paths) {
    struct stat status {};
    std::set<std::pair<std::string, uid_t>> places;  // a directory of reports can be large: once will do
    for (const std::string& path : paths)
        if (stat(path.c_str(), &status) == 0) places.emplace(directory_of(path), status.st_uid);
    std::vector<std::string> files;
    std::error_code error;
    for (const auto& [directory, maker] : places) {
        const bool is_open = is_reached_by_others(directory);
        readable_files readable(paths);
        for (std::filesystem::directory_iterator file(directory, error), end; !error && file != end;
             file.increment(error))
            if (lstat(file->path().c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
                ((is_open && readable.contain(file->path())) ||
                 (status.st_uid == maker && maker != geteuid())))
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
