// What other users can come at: for texts of theirs that name files, which a program of this user would read.
// Nobody counts as another user who can act as this one anyway: the super-user and the owner of the programs.
#pragma once

#include <sys/stat.h>

#include <string>

#include "lib/file_writers.h"

constexpr uid_t first_person = 1000;  // the accounts before are the system's

// By a file's mode. `permission` as all others have it, such as S_IROTH.
bool lets_others(const struct stat& status, mode_t permission);
// The same by its access list, too, for what must be closed to them.
struct file_rights;
bool may_let_others(const file_rights& status, mode_t permission);

// Can others enter the directory, and all above it?
bool is_reached_by_others(const std::string& directory);
bool is_reached_by_others(int file);  // that in which an open file lies

// Whether only the user, or who can act as him, can have put the file there. Where others may write to a
// folder on the way, they can exchange what comes behind; also on the way of a link. After `chown -R` its
// owner tells nothing. A path that ends with "/." means the folder.
bool is_in_users_place(const std::string& path);
// The same for what is in it.
bool is_users_own_work(const std::string& path);

// Those who may have had a say in a text: whoever may write its files, or has given them away.
class text_authors {
  public:
    void add(const std::string& path);
    bool may_all_read(const std::string& path) const;  // as far as they can be told

  private:
    file_writers people;
    bool are_known = true;
};

// Whether those who may write in the folder `shared` can also use a file (`use` as all others may: S_IROTH or
// S_IWOTH), or put another one there: `folder` is where it lies. True where nobody else may write in
// `shared`. All are descriptors; the file may be none, or the folder itself.
bool is_open_to_writers_of(int shared, int folder, int file, mode_t use);
