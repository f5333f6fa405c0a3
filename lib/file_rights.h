// The rights of a file that takes another's place, or holds what stood in it.
#pragma once

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "lib/descriptor.h"
#include "lib/rightful_names.h"

inline bool has_rights_of(const struct stat& one, const struct stat& other) {
    return one.st_mode == other.st_mode && one.st_uid == other.st_uid && one.st_gid == other.st_gid;
}

// Gives an open file the mode and the group of another, and where the system allows it the owner. Where it
// doesn't allow the group, this file's group may do no more than all others.
inline bool give_rights_of(const struct stat& other, int file) {
    constexpr auto same = static_cast<uid_t>(-1);
    struct stat own;
    if (fstat(file, &own) != 0) return false;
    const bool has_group = own.st_gid == other.st_gid || fchown(file, same, other.st_gid) == 0;
    const mode_t mode = other.st_mode & 0777;
    if (fchmod(file, has_group ? mode : (mode & 0707) | (mode & 07) << 3) != 0) return false;
    return own.st_uid == other.st_uid || fchown(file, other.st_uid, same) == 0 || geteuid() != 0;
}

// Always a new file, as in a shared directory the old one may be a link to somebody else's. It is as open as
// a regular file that it replaces.
inline file_descriptor create_anew(const std::string& path) {
    struct stat old;
    const bool replaces = lstat(path.c_str(), &old) == 0 && S_ISREG(old.st_mode);
    unlink_rightly_named(path);
    file_descriptor file(open_rightly_named(path, O_RDWR | O_CREAT | O_EXCL, replaces ? 0600 : 0666));
    if (file && replaces) give_rights_of(old, file.get());
    return file;
}

// The same for what only the user may read, such as records of any file in a log.
inline file_descriptor create_for_user_alone(const std::string& path) {
    unlink_rightly_named(path);
    return file_descriptor(open_rightly_named(path, O_RDWR | O_CREAT | O_EXCL, 0600));
}
