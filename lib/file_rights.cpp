#include "lib/file_rights.h"

#include <endian.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/xattr.h>

#include <cerrno>
#include <cstring>

constexpr char access_list[] = "system.posix_acl_access";

template <class Reader>
static void read_list(file_rights& rights, Reader read) {
    rights.list.clear();
    const int error = errno;
    for (ssize_t size; (size = read(nullptr, 0)) > 0;) {
        rights.list.resize(static_cast<std::size_t>(size));
        if ((size = read(rights.list.data(), rights.list.size())) < 0 && errno == ERANGE) continue;
        rights.list.resize(static_cast<std::size_t>(size < 0 ? 0 : size));
        break;
    }
    errno = error;
}

bool read_rights(const std::string& path, file_rights& rights) {
    if (stat(path.c_str(), &rights) != 0) return false;
    read_list(rights,
              [&](char* to, std::size_t room) { return getxattr(path.c_str(), access_list, to, room); });
    return true;
}

bool read_rights(int file, file_rights& rights) {
    if (fstat(file, &rights) != 0) return false;
    read_list(rights, [&](char* to, std::size_t room) { return fgetxattr(file, access_list, to, room); });
    return true;
}

mode_t file_rights::mode_of_group() const {
    mode_t own = S_IRWXG;
    for (std::size_t at = sizeof(posix_acl_xattr_header); at + sizeof(posix_acl_xattr_entry) <= list.size();
         at += sizeof(posix_acl_xattr_entry)) {
        posix_acl_xattr_entry entry;
        std::memcpy(&entry, &list[at], sizeof entry);
        if (le16toh(entry.e_tag) == ACL_GROUP_OBJ) own = static_cast<mode_t>(le16toh(entry.e_perm)) << 3;
    }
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
