#include "lib/file_rights.h"

#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <utility>
#include <vector>

#include "lib/access_grants.h"
#include "lib/file_writers.h"
#include "lib/held_file.h"
#include "lib/open_to_others.h"

constexpr char access_list[] = "system.posix_acl_access", default_list[] = "system.posix_acl_default";

mode_t widest_of_new_files = 07777;

constexpr char unknown_list[] = "?";  // gives nobody anything

template <class Reader>
static std::string read_list(Reader read) {
    std::string list;
    const int error = errno;
    ssize_t size;
    while ((size = read(nullptr, 0)) > 0) {
        list.resize(static_cast<std::size_t>(size));
        size = read(list.data(), list.size());
        if (size >= 0 || errno != ERANGE) break;  // it has grown
    }
    list.resize(static_cast<std::size_t>(size < 0 ? 0 : size));
    if (size < 0 && errno != ENODATA && errno != EOPNOTSUPP) list = unknown_list;
    errno = error;
    return list;
}

static std::string read_list(const std::string& path, const char* name) {
    return read_list([&](char* to, std::size_t room) { return getxattr(path.c_str(), name, to, room); });
}

bool read_rights(const std::string& path, file_rights& rights) {
    if (stat(path.c_str(), &rights) != 0) return false;
    rights.list = read_list(path, access_list);
    return true;
}

bool read_rights(int file, file_rights& rights) {
    if (fstat(file, &rights) != 0) return false;
    rights.list =
        read_list([&](char* to, std::size_t room) { return fgetxattr(file, access_list, to, room); });
    return true;
}

mode_t file_rights::mode_of_group() const {
    mode_t own = 0;
    for (const mode_t right : {S_IROTH, S_IWOTH, S_IXOTH}) {
        const access_grants grants = grants_of(*this, right);
        const auto group = std::ranges::find(grants, grantee::group, &access_grant::kind);
        if (group != grants.end() && group->allowed) own |= right << 3;
    }
    return (st_mode & ~mode_t{S_IRWXG}) | own;
}

// A new file may have one that its folder gives to all.
static bool give_list(const std::string& list, int file) {
    if (!list.empty()) return fsetxattr(file, access_list, list.data(), list.size(), 0) == 0;
    return fremovexattr(file, access_list) == 0 || errno == ENODATA || errno == EOPNOTSUPP;
}

bool give_rights_of(const file_rights& other, int file) {
    constexpr auto same = static_cast<uid_t>(-1);
    struct stat own;
    if (fstat(file, &own) != 0) return false;
    const bool has_group = own.st_gid == other.st_gid || fchown(file, same, other.st_gid) == 0;
    const bool has_list = give_list(other.list, file);
    const mode_t mode = other.st_mode & 0777, closed = mode & 0707;
    if (fchmod(file, !has_list ? closed : has_group ? mode : closed | (mode & 07) << 3) != 0) return false;
    return own.st_uid == other.st_uid || fchown(file, other.st_uid, same) == 0 || geteuid() != 0;
}

// One of the user's own may also have been moved there, because it is open to a colleague.
bool give_rights_of_replaced(const file_rights& replaced, int file) {
    file_rights old = replaced, own;
    const bool is_users = old.st_uid == geteuid(), is_private = (widest_of_new_files & 0666) != 0666;
    if (is_users && (!is_private || is_in_users_place(system_name(file)))) return give_rights_of(old, file);
    if (!read_rights(file, own)) return false;
    const mode_t given = is_users ? widest_of_new_files : mode_of_new_file();
    const bool group_reads = given & (own.st_gid == old.st_gid ? S_IRGRP : S_IROTH);
    if (own.list.empty()) old.st_mode = old.mode_of_group();
    old.list = own.list;  // the one that the folder gives to all
    old.st_mode &= 0600u | (group_reads ? 060u : 0u) | (given & S_IROTH ? 06u : 0u);
    old.st_uid = geteuid();
    return give_rights_of(old, file);
}

// Whoever may put another folder in the place of the copy's chooses who will read it.
static bool may_choose_folder(int source, const std::string& copy) {
    const std::size_t end = copy.rfind('/');
    return end == copy.npos || end == 0 || may_all_who_replace(S_IROTH, source, copy.substr(0, end));
}

mode_t mode_of_copy(const std::string& source, const std::string& copy) {
    file_rights status, given;
    if (!read_rights(source, status)) return 0666;
    // A folder can keep out whom the file itself lets in. Who reads the copy can pass those above that.
    std::vector<access_grants> ways{grants_of(status, S_IROTH)};
    std::set<std::pair<dev_t, ino_t>> passed;
    const file_descriptor original(source, O_PATH), folder(directory_of(copy) + '.', O_PATH);
    passed.insert(file_identity(folder.get()));
    pass_folders(folder.get(), [&](int above) { return passed.insert(file_identity(above)), true; });
    pass_folders(original.get(), [&](int above) {
        file_rights rights;
        if (!passed.contains(file_identity(above)) && read_rights(system_name(above), rights))
            ways.push_back(grants_of(rights, S_IXOTH));
        return true;
    });
    const auto are_readers = [&](const access_grant& one) {
        return std::ranges::all_of(ways, [&](const access_grants& way) { return are_allowed(way, one); });
    };
    // What the folder gives to all new files; else the group and all others may get what the mask leaves
    // them.
    given.list = read_list(directory_of(copy) + '.', default_list);
    given.st_uid = geteuid();
    given.st_gid = group_of_new_file(copy);
    if (!folder) {  // it is on a server: what the source's group may read is open to the one there
        if (!may_let_others(status, S_IROTH)) return 0600;  // such as a group of the user's own
        given.list.clear();
        given.st_gid = status.st_gid;
    }
    given.st_mode = 0666;
    const bool is_listed = !given.list.empty();
    const auto may_read = [&](const access_grant& one) {
        const bool is_own_group = is_listed && one.kind == grantee::group && only_member(one.id) == geteuid();
        const bool is_user = one.kind == grantee::user && one.id == geteuid();
        return one.kind == grantee::everybody || is_user || is_own_group || are_readers(one);
    };
    const bool group_reads = std::ranges::all_of(only_allowed(grants_of(given, S_IROTH)), may_read);
    const bool all_read = are_readers({grantee::everybody, 0, true});
    if ((group_reads || all_read) && folder && !may_choose_folder(original.get(), copy)) return 0600;
    return 0600u | (group_reads ? 060u : 0u) | (all_read ? 06u : 0u);
}
