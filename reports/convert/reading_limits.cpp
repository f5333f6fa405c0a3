/*
 * Builds a Landlock ruleset of the files that may still be opened for reading. The constructor
 * makes it and lets in the system's own places, the allow functions add to it, and set() binds the
 * process to what was added by then, so it must come last. Where no ruleset can be made, adding
 * and setting do nothing.
 */
#include "reports/convert/reading_limits.h"

#include <linux/landlock.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <set>
#include <tuple>

#include "lib/file_rights.h"
#include "lib/open_to_others.h"
#include "lib/text.h"

namespace {

// Files of one directory: those with the same rights are judged once.
class readable_files {
  public:
    explicit readable_files(const std::vector<held_file>& texts) {
        struct stat status;
        for (const held_file& text : texts)
            if (fstat(text.file.get(), &status) == 0 && S_ISREG(status.st_mode)) authors.add(text.path());
    }
    bool contain(int file) {
        file_rights rights;
        const std::string name = system_name(file);
        if (!read_rights(name, rights)) return false;
        const auto [place, is_new] =
            known.try_emplace({rights.st_uid, rights.st_gid, rights.st_mode, rights.list});
        // Must follow the lookup: the key holds the mode as it was read, and only the test below
        // wants the changed one.
        rights.st_mode = rights.mode_of_group();
        if (is_new) place->second = lets_others(rights, S_IROTH) && authors.may_all_read(name);
        return place->second;
    }

  private:
    text_authors authors;
    std::map<std::tuple<uid_t, gid_t, mode_t, std::string>, bool> known;
};

}  // namespace

reading_limits::reading_limits() {
    // Landlock forbids only the kinds of access named here: writing and listing directories stay
    // as they were.
    landlock_ruleset_attr limited{};
    limited.handled_access_fs = LANDLOCK_ACCESS_FS_READ_FILE;
    rules = file_descriptor(static_cast<int>(
        syscall(SYS_landlock_create_ruleset, &limited, sizeof limited.handled_access_fs, 0)));
    // Not all of /usr: sites keep files of their own there.
    for (const char* system :
         {"/usr/bin", "/usr/lib", "/usr/lib32", "/usr/lib64", "/usr/share/xml", "/bin", "/lib", "/lib32",
          "/lib64", "/etc/ld.so.cache", "/etc/xml/catalog", "/dev/null"})
        allow(system);
}

void reading_limits::allow(int file) {
    landlock_path_beneath_attr rule{};
    rule.allowed_access = LANDLOCK_ACCESS_FS_READ_FILE;
    rule.parent_fd = file;
    if (rules && file >= 0) syscall(SYS_landlock_add_rule, rules.get(), LANDLOCK_RULE_PATH_BENEATH, &rule, 0);
}

void reading_limits::allow_shared_files_beside(const std::vector<held_file>& texts) {
    struct stat status {};
    std::set<std::string> places;  // a directory of reports can be large: once will do
    for (const held_file& text : texts) places.insert(directory_of(text.name) + '.');
    std::error_code error;
    for (const std::string& name : places) {
        const held_file directory(name);
        const std::string place = directory.path() + "/.";
        // Files in a directory that others can't reach add nothing, whatever their own rights.
        if (!is_reached_by_others(place)) continue;
        readable_files readable(texts);
        for (std::filesystem::directory_iterator entry(place, error), end; !error && entry != end;
             entry.increment(error)) {
            // A link is held as itself, so it fails the test for a regular file and stays closed.
            // The rule goes to the very file that was judged, even if its name changes hands
            // meanwhile.
            const file_descriptor file(entry->path(), O_PATH | O_NOFOLLOW);
            if (fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode) && readable.contain(file.get()))
                allow(file.get());
        }
    }
}

void reading_limits::set() const {
    // Without this flag the kernel refuses the ruleset to an ordinary process. Neither can be
    // taken back, and both outlast exec.
    if (rules && prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0)
        syscall(SYS_landlock_restrict_self, rules.get(), 0);
}
