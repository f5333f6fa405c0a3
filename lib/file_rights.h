// The rights of a file that takes another's place, or holds what stands in it.
#pragma once

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "lib/descriptor.h"
#include "lib/rightful_names.h"
#include "lib/text.h"

inline bool is_same_file(const struct stat& one, const struct stat& other) {
    return one.st_dev == other.st_dev && one.st_ino == other.st_ino;
}

inline bool has_rights_of(const struct stat& one, const struct stat& other) {
    return one.st_mode == other.st_mode && one.st_uid == other.st_uid && one.st_gid == other.st_gid;
}

// What `stat` tells of a file, and its access list, if it has one. Then the mode shows the list's mask in
// place of the group's rights.
struct file_rights : stat {
    std::string list;

    mode_t mode_of_group() const;  // the mode with the group's own rights
};
bool read_rights(const std::string& path, file_rights& rights);  // as `stat`
bool read_rights(int file, file_rights& rights);

// Gives an open file the mode, the access list and the group of another, and where the system allows it the
// owner. Where it doesn't allow the group, this file's group may do no more than all others, and nothing
// where it doesn't allow the list.
bool give_rights_of(const file_rights& other, int file);

// What the user's mask leaves to others of a new file.
inline mode_t mode_of_new_file() {
    const mode_t mask = umask(077);
    umask(mask);
    return 0666 & ~mask;
}

// The same where a file may stand already, which gives its own.
inline mode_t mode_of_replaced(const std::string& path) {
    struct stat old;
    return stat(path.c_str(), &old) == 0 ? old.st_mode & 0666 : mode_of_new_file();
}

// For an output that takes the place of another. A colleague may have put that there to read what comes out:
// only who may read a new file, too, can go on reading and writing his.
bool give_rights_of_replaced(const file_rights& replaced, int file);

// The group that a new file of that name gets. The folder may have one for all its files.
inline gid_t group_of_new_file(const std::string& path) {
    struct stat folder;
    const bool has_one = stat((directory_of(path) + '.').c_str(), &folder) == 0 && (folder.st_mode & S_ISGID);
    return has_one ? folder.st_gid : getegid();
}

// What others may do at most with the new file `copy` that holds records or lines of `source`: nothing, where
// they can't read that. In another group may be anybody, also those whom the source's own group keeps out.
mode_t mode_of_copy(const std::string& source, const std::string& copy);

// What a new file lets its user and others do at most, beside what the user's mask forbids: the system
// ignores that where a folder has a default access list.
extern mode_t widest_of_new_files;

// From now on new files get no more than these rights, whatever the user's mask or their folder allows.
inline void narrow_new_files(mode_t widest) {
    widest_of_new_files &= widest;
    umask(umask(077) | (0666 & ~widest));
}

class narrower_mask {  // while one lives
  public:
    explicit narrower_mask(mode_t widest) : mask(umask(077)), widest_before(widest_of_new_files) {
        umask(mask);
        narrow_new_files(widest);
    }
    ~narrower_mask() {
        umask(mask);
        widest_of_new_files = widest_before;
    }
    narrower_mask(const narrower_mask&) = delete;
    narrower_mask& operator=(const narrower_mask&) = delete;

  private:
    mode_t mask, widest_before;
};

// Always a new file, as in a shared directory the old one may be a link to somebody else's. It is as open as
// a regular file that it replaces, if that is no more open than new ones may be.
inline file_descriptor create_anew(const std::string& path) {
    struct stat found;
    file_rights old;
    const bool replaces =
        lstat(path.c_str(), &found) == 0 && S_ISREG(found.st_mode) && read_rights(path, old);
    unlink_rightly_named(path);
    file_descriptor file(open_rightly_named(path, O_RDWR | O_CREAT | O_EXCL, replaces ? 0600 : 0666));
    if (file && replaces && !(old.st_mode & 0666 & ~widest_of_new_files)) give_rights_of(old, file.get());
    return file;
}

// The same for what only the user may read, such as records of any file in a log.
inline file_descriptor create_for_user_alone(const std::string& path) {
    unlink_rightly_named(path);
    return file_descriptor(open_rightly_named(path, O_RDWR | O_CREAT | O_EXCL, 0600));
}
