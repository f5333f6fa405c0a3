/*
 * Collects the people who may use certain files, and tells whether all of them may use another one
 * too. `add` takes those whom a file's rights allow, narrows them by the folders above it, and
 * notes in `passed` which folders needn't be checked again. `may_all` then holds these people
 * against another file and the remaining folders above that. Both climb with `pass_folders`, from
 * an open file to the root, while `follow_path` goes down a name, link by link, to each folder
 * where part of it could be exchanged. `text` and `add_text` write a collection down and read it
 * back.
 */
#include "lib/file_writers.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <filesystem>
#include <sstream>

#include "lib/held_file.h"

// Those of an open file, or of one that is open as a place only.
static access_grants grants_of(int file, mode_t right) {
    // The file is asked by its system name, because `fgetxattr` refuses a descriptor that was
    // opened with O_PATH.
    file_rights rights;
    return read_rights(system_name(file), rights) ? grants_of(rights, right) : access_grants();
}

// Visits the folders from the nearest up to the root: for /a/b/file these are /a/b, /a and /. True
// only when the root was reached and no visit gave false.
bool pass_folders(int file, const std::function<bool(int folder)>& visit) {
    struct stat status, above;
    if (fstat(file, &status) != 0) return false;
    constexpr int how = O_PATH | O_DIRECTORY | O_CLOEXEC;
    std::string path(PATH_MAX, '\0');
    file_descriptor folder;
    if (S_ISDIR(status.st_mode)) {
        folder = file_descriptor(openat(file, "..", how));
    } else {
        // Only a folder has a ".." to open. For other files the system's link tells the name,
        // which is believed only if the same file still stands there.
        const ssize_t length = readlink(system_name(file).c_str(), path.data(), path.size());
        path.resize(static_cast<std::size_t>(std::max<ssize_t>(length, 0)));
        const std::size_t slash = path.rfind('/');
        if (slash == path.npos) return false;
        folder = file_descriptor(path.substr(0, slash + 1), how);
        struct stat named;  // it may have been moved since
        if (!folder || fstatat(folder.get(), &path[slash + 1], &named, AT_SYMLINK_NOFOLLOW) != 0 ||
            !is_same_file(named, status))
            return false;
    }
    // `status` is the folder visited before. It starts as zeros, so that the first one isn't taken
    // for its own parent; at the root ".." leads to the root again, which ends the walk.
    for (status = {}; folder && fstat(folder.get(), &above) == 0; status = above) {
        if (is_same_file(above, status)) return true;  // the root's own
        if (!visit(folder.get())) return false;
        folder = file_descriptor(openat(folder.get(), "..", how));
    }
    return false;
}

int check_spare_descriptors() {
    std::array<file_descriptor, 5> spare;
    // All five are held at the same time, as opening one after another would only show that one is
    // free. They are closed on return.
    for (file_descriptor& one : spare)
        if (one = file_descriptor("/", O_PATH); !one) return errno;
    return 0;
}

static bool has(const access_grants& grants, grantee kind) {
    return std::ranges::any_of(grants, [&](const access_grant& one) { return one.kind == kind; });
}

// Those of the people who may pass a folder, and perhaps some more.
static access_grants who_pass(const access_grants& people, const access_grants& passing) {
    if (has(passing, grantee::everybody)) return people;
    // Who is in two groups at once isn't worked out, so one side is taken whole. People in g100
    // stay g100 where a group may pass, but become u0 and u5 where only these two may, even if u5
    // isn't in g100.
    return has(people, grantee::everybody) || !has(passing, grantee::group) ? passing : people;
}

// False when the rights or the folders above can't be told. In the latter case the people found
// have been added nevertheless.
bool file_writers::add(int file, mode_t use, bool with_guests) {
    struct stat status;
    access_grants found = grants_of(file, use);
    if (found.empty() || fstat(file, &status) != 0) return false;
    // In a sticky folder, such as /tmp, others can add names but not remove or rename those of
    // somebody else. This line and the `erase` below need the owner in first place, so they come
    // before the list is filtered.
    if (S_ISDIR(status.st_mode) && (status.st_mode & S_ISVTX) && !with_guests) found.resize(1);  // its owner
    // Who has made a file for his group is in it, also when his account is gone.
    const auto speaks_for_owner = [&](const access_grant& one) {
        return one.kind == grantee::group && one.id == status.st_gid && one.allowed &&
               belongs_to(status.st_uid, status.st_gid, true);
    };
    if (std::ranges::any_of(found, speaks_for_owner)) found.erase(found.begin());
    found = only_allowed(std::move(found));
    std::set<std::pair<dev_t, ino_t>> above;
    const bool known = pass_folders(file, [&](int folder) {
        const access_grants passing = grants_of(folder, S_IXOTH);
        above.insert(file_identity(folder));
        if (!with_earlier) found = who_pass(found, only_allowed(passing));
        return !passing.empty();
    });
    // A group with a single member is the same as that user, and is compared as such later: a file
    // may be open to the user but not to the group.
    for (access_grant& one : found)
        if (const auto user = one.kind == grantee::group ? only_member(one.id) : std::nullopt)
            one = {grantee::user, *user, true};
    writers.insert(writers.end(), found.begin(), found.end());
    // An added folder is itself above the files within it, so it counts as passed for them.
    if (S_ISDIR(status.st_mode)) above.insert(file_identity(file));
    if (std::ranges::all_of(found,
                            [](const access_grant& one) { return one.kind == grantee::user && !one.id; }))
        return known;                 // the super-user may enter any
    if (with_earlier) above.clear();  // whoever was kept out since passes none of them
    // Only folders above every file that gets here remain, as the others were passed by some of
    // the people only. After /a/b/x and /a/c/y these are / and /a.
    if (!passed) passed = above;
    std::erase_if(*passed, [&](const auto& folder) { return !above.contains(folder); });
    return known;
}

// Nobody can exchange what is above the folder where this process works.
static std::string from_root(std::string_view path) {
    constexpr std::string_view up = "../";
    std::error_code failure;
    std::filesystem::path here = std::filesystem::current_path(failure);
    // The current path has no links in it, so its parent is what "../" means: in /a/b, "../c/d"
    // becomes /a/c/d. An absolute path replaces `here` altogether.
    for (; path.starts_with(up); path.remove_prefix(up.size())) here = here.parent_path();
    return here / path;
}

bool follow_path(const std::string& path, const std::function<bool(const looked_up_name&)>& visit) {
    namespace fs = std::filesystem;
    // Ends a circle of links. Linux itself follows no more than 40.
    constexpr int most_links = 40;
    std::error_code failure;
    std::string way = from_root(path);
    int links = 0;
    for (std::size_t slash = 0; !failure && slash != way.npos && links <= most_links;) {
        const std::string folder = way.substr(0, slash + 1);
        const file_descriptor place(folder, O_PATH | O_DIRECTORY);
        slash = way.find('/', slash + 1);
        const std::string name = way.substr(0, slash);
        if (!place || !visit({place.get(), name.substr(folder.size()), slash == way.npos})) return false;
        if (!fs::is_symlink(name, failure)) continue;
        const std::string rest = slash == way.npos ? "" : way.substr(slash);
        // The target takes the link's place and the walk begins again at the root, so that the
        // folders of the target are visited too. With /a/l leading to ../b, the way /a/l/f becomes
        // /a/../b/f. An absolute target drops `folder`.
        way = (folder / fs::read_symlink(name, failure)).string() + rest;
        slash = 0;
        ++links;
    }
    return !failure && links <= most_links;
}

bool file_writers::add_file_and_folder(const std::string& path) {
    file_descriptor file(path, O_PATH);
    if (!file || !add(file.get())) return false;
    file.close();
    // A link as the last name is visited as last, and so is the last name of its target: the
    // folders of both are added, since the file can be exchanged in either.
    return follow_path(path, [this](const looked_up_name& one) { return !one.is_last || add(one.folder); });
}

bool file_writers::add_file_and_all_above(const std::string& path) {
    return add_file_and_folder(path) &&
           follow_path(path, [this](const looked_up_name& one) { return add(one.folder); });
}

// Such as "g100,u0", and "d8,i1234" for a folder.
static constexpr std::string_view kinds = "uge";  // in the order of `grantee`

std::string file_writers::text() const {
    // The set sorts the names and drops duplicates, so the order in which people were added
    // doesn't show. Device and node are one name, as sorting would part them otherwise.
    std::set<std::string> names;
    for (const access_grant& one : writers)
        names.insert(kinds[static_cast<std::size_t>(one.kind)] + std::to_string(one.id));
    for (const auto& [device, node] : passed.value_or(std::set<std::pair<dev_t, ino_t>>()))
        names.insert('d' + std::to_string(device) + ",i" + std::to_string(node));
    std::string text;
    for (const std::string& name : names) text += (text.empty() ? "" : ",") + name;
    return text;
}

bool file_writers::add_text(const std::string& text) {
    std::istringstream names(text);
    std::uint64_t number{};
    dev_t device{};
    // The first `d` or `i` isn't among the kinds: "d8" only sets `device`, which "i1234" then
    // uses. In "u1,gx" the reading stops at x, before the end, which gives false. So does a text
    // with folders but no people, if none were added before.
    for (char kind{}; names >> kind >> number; names.ignore()) {
        const std::size_t who = kinds.find(kind);
        if (who != kinds.npos) {
            writers.push_back({static_cast<grantee>(who), static_cast<id_t>(number), true});
        } else if (kind == 'i') {
            if (!passed) passed.emplace();
            passed->emplace(device, number);
        } else {
            device = number;
        }
    }
    return names.eof() && !writers.empty();
}

// With nobody collected this is true wherever the root can be reached, so the result of `add` has
// to be checked first.
bool file_writers::may_all(int file, mode_t use) const {
    const auto are_all_allowed = [this](int place, mode_t right) {
        const access_grants grants = grants_of(place, right);
        return std::ranges::all_of(writers,
                                   [&](const access_grant& people) { return are_allowed(grants, people); });
    };
    return are_all_allowed(file, use) && pass_folders(file, [&](int folder) {
               return (passed && passed->contains(file_identity(folder))) || are_all_allowed(folder, S_IXOTH);
           });
}

bool may_read(uid_t user, const std::string& path) {
    const file_descriptor file(path, O_PATH);
    file_writers reader;
    reader.add_user(user);
    return file && reader.may_all(file.get(), S_IROTH);
}

bool may_all_read_who_read(int file, int other) {
    file_writers readers;
    return readers.add(file, S_IROTH) && readers.may_all(other, S_IROTH);
}

bool may_all_who_replace(mode_t use, int file, const std::string& path) {
    return follow_path(path, [use, file](const looked_up_name& one) {
        // A new collection for each folder: in a shared one, `passed` would shrink to the folders
        // that all have in common, and people of one folder would be checked again with the next.
        file_writers replacing;
        return replacing.add(one.folder) && replacing.may_all(file, use);
    });
}
