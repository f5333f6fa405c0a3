// Who may write a file, by its mode and access list and by those of the folders above it; and whether all of
// them may write another one, too. What such people have written about that file tells them nothing, and lets
// them do nothing, that they couldn't have by themselves.
#pragma once

#include <sys/types.h>

#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

enum class grantee { user, group, everybody };

// What one line of an access list says about one right.
struct access_grant {
    grantee kind;
    id_t id;
    bool allowed;
};
using access_grants = std::vector<access_grant>;

class file_writers {
  public:
    // Any descriptor will do, also one that can't read (O_PATH). Of a folder: who may exchange what lies
    // there. False when it can't be told.
    bool add(int file);
    // Also who may exchange a link that the path ends with, or one that this leads to.
    bool add_file_and_folder(const std::string& path);
    // And who may put a folder of his own, with all that is in it, where one on the way to the file was.
    bool add_file_and_all_above(const std::string& path);

    // The super-user always may. Groups are compared by their ids, not by who belongs to them.
    bool may_all_write(int file) const;

  private:
    access_grants writers;                                    // all of them allowed
    std::optional<std::set<std::pair<dev_t, ino_t>>> passed;  // folders that all of them may enter
};

// Whether all may write an open file who could put another one where its path leads: who may write one of the
// folders in which a name of that path, or of a link on it, is looked up.
bool may_all_write_who_replace(int file, const std::string& path);
