#include "lib/file_rights.h"

#include <endian.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <vector>

#include "lib/open_to_others.h"

constexpr char access_list[] = "system.posix_acl_access", default_list[] = "system.posix_acl_default";

mode_t widest_of_new_files = 07777;

template <class Reader>
static std::string read_list(Reader read) {
    std::string list;
    const int error = errno;
    for (ssize_t size; (size = read(nullptr, 0)) > 0;) {
        list.resize(static_cast<std::size_t>(size));
        if ((size = read(list.data(), list.size())) < 0 && errno == ERANGE) continue;
        list.resize(static_cast<std::size_t>(size < 0 ? 0 : size));
        break;
    }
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

namespace {

struct list_entry {
    int tag;
    mode_t permissions;  // as all others have them
    std::uint32_t id;

    bool is_named() const { return tag == ACL_USER || tag == ACL_GROUP; }
};

}  // namespace

static std::vector<list_entry> entries_of(const std::string& list) {
    std::vector<list_entry> entries;
    for (std::size_t at = sizeof(posix_acl_xattr_header); at + sizeof(posix_acl_xattr_entry) <= list.size();
         at += sizeof(posix_acl_xattr_entry)) {
        posix_acl_xattr_entry entry;
        std::memcpy(&entry, &list[at], sizeof entry);
        entries.push_back({le16toh(entry.e_tag), le16toh(entry.e_perm), le32toh(entry.e_id)});
    }
    return entries;
}

mode_t file_rights::mode_of_group() const {
    mode_t own = S_IRWXG;
    for (const list_entry& entry : entries_of(list))
        if (entry.tag == ACL_GROUP_OBJ) own = entry.permissions << 3;
    return (st_mode & ~mode_t{S_IRWXG}) | (st_mode & own);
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

bool give_rights_of_replaced(const file_rights& replaced, int file) {
    file_rights old = replaced, own;
    if (old.st_uid == geteuid()) return give_rights_of(old, file);
    if (!read_rights(file, own)) return false;
    const mode_t given = mode_of_new_file();
    const bool group_reads = given & (own.st_gid == old.st_gid ? S_IRGRP : S_IROTH);
    if (own.list.empty()) old.st_mode = old.mode_of_group();
    old.list = own.list;  // the one that the folder gives to all
    old.st_mode &= 0600u | (group_reads ? 060u : 0u) | (given & S_IROTH ? 06u : 0u);
    old.st_uid = geteuid();
    return give_rights_of(old, file);
}

// Whether a file lets this user or group do it: all those who aren't named need both the group's rights and
// those of all others.
static bool lets(const file_rights& file, const list_entry& who, mode_t permission) {
    const bool lets_group = file.mode_of_group() & permission << 3;
    bool lets_all = lets_group && (file.st_mode & permission);
    for (const list_entry& entry : entries_of(file.list)) {
        if (!entry.is_named()) continue;
        const bool lets_him = entry.permissions & file.st_mode >> 3 & permission;
        if (entry.tag == who.tag && entry.id == who.id) return lets_him;
        lets_all = lets_all && lets_him;
    }
    return lets_all || (who.tag == ACL_GROUP ? who.id == file.st_gid && lets_group : who.id == file.st_uid);
}

bool lets_named_others(const file_rights& file, mode_t permission) {
    return std::ranges::any_of(entries_of(file.list), [&](const list_entry& entry) {
        return entry.is_named() && (entry.permissions & file.st_mode >> 3 & permission) &&
               !(entry.tag == ACL_USER && entry.id == geteuid());
    });
}

bool lets_writers_of(const file_rights& shared, const file_rights& file, mode_t permission) {
    if (file.st_mode & permission) return true;
    if (shared.st_mode & S_IWOTH) return false;
    if ((shared.mode_of_group() & S_IWGRP) && !lets(file, {ACL_GROUP, S_IWOTH, shared.st_gid}, permission))
        return false;
    return std::ranges::all_of(entries_of(shared.list), [&](const list_entry& entry) {
        return !entry.is_named() || !(entry.permissions & shared.st_mode >> 3 & S_IWOTH) ||
               lets(file, entry, permission);
    });
}

mode_t mode_of_copy(const std::string& source, const std::string& copy) {
    file_rights status;
    if (!read_rights(source, status)) return 0666;
    const list_entry group{ACL_GROUP, S_IROTH, group_of_new_file(copy)};
    const std::vector<list_entry> given =
        entries_of(read_list(copy.substr(0, copy.rfind('/') + 1) + '.', default_list));
    struct stat for_group {};
    for_group.st_gid = group.id;
    for_group.st_mode = S_IRGRP;
    const bool group_reads =
        lets(status, group, S_IROTH) || (!given.empty() && !lets_others(for_group, S_IROTH));
    const bool named_read = std::ranges::all_of(given, [&](const list_entry& entry) {
        return !entry.is_named() || !(entry.permissions & S_IROTH) || lets(status, entry, S_IROTH);
    });
    constexpr std::uint32_t nobody = UINT32_MAX;
    const bool others_read = lets(status, {ACL_USER, S_IROTH, nobody}, S_IROTH) ||
                             ((status.st_mode & S_IROTH) && status.list.empty() && status.st_gid == group.id);
    return 0600u | (group_reads && named_read ? 060u : 0u) | (others_read ? 06u : 0u);
}
