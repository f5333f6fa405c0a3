// Who may write a file, by its mode and access list and by those of the folders above it; and whether all of
// them may write another one, too. What such people have written about that file tells them nothing, and lets
// them do nothing, that they couldn't have by themselves.
#pragma once

#include <sys/stat.h>

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "lib/access_grants.h"

// Calls `visit` for each folder above an open file or folder, the nearest first; false at the first that
// can't be reached, or for which that says so.
bool pass_folders(int file, const std::function<bool(int folder)>& visit);

// Calls `visit` for each folder in which a name of the path, or of a link on it, is looked up, with that
// name; `is_last` where that leads to no further folder. Whoever may write one of them can exchange the rest
// of the way, also while it is followed. False at the first that can't be opened, or for which that says so.
struct looked_up_name {
    int folder;
    std::string name;
    bool is_last;
};
bool follow_path(const std::string& path, const std::function<bool(const looked_up_name&)>& visit);

// Finding out who may write a file takes a few descriptors, and looks like a refusal where there are none: 0,
// or why they can't be had.
int check_spare_descriptors();

class file_writers {
  public:
    enum when { now, ever };
    // ever: also those whom a folder above keeps out by now. It can have been closed since.
    explicit file_writers(when written = now) : with_earlier(written == ever) {}

    // Any descriptor will do, also one that can't read (O_PATH). Of a folder: who may exchange what lies
    // there. False when it can't be told. With S_IROTH, those who may read it.
    bool add(int file, mode_t use = S_IWOTH) { return add(file, use, false); }
    // Also who can do no more in a folder such as /tmp than to put something there.
    bool add_all_who_write(int folder) { return add(folder, S_IWOTH, true); }
    void add_user(uid_t user) { writers.push_back({grantee::user, user, true}); }
    // Also who may exchange a link that the path ends with, or one that this leads to.
    bool add_file_and_folder(const std::string& path);
    // And who may put a folder of his own, with all that is in it, where one on the way to the file was.
    bool add_file_and_all_above(const std::string& path);

    // In one word, for a later process.
    std::string text() const;
    bool add_text(const std::string& text);

    // The super-user always may.
    bool may_all(int file, mode_t use) const;  // `use` as all others have it: S_IROTH or S_IWOTH
    bool may_all_write(int file) const { return may_all(file, S_IWOTH); }

  private:
    bool add(int file, mode_t use, bool with_guests);

    bool with_earlier;
    access_grants writers;                                    // all of them allowed
    std::optional<std::set<std::pair<dev_t, ino_t>>> passed;  // folders that all of them may enter
};

bool may_read(uid_t user, const std::string& path);

// Whether all who may read the one open file may read the other, too.
bool may_all_read_who_read(int file, int other);

// Whether all may use an open file (`use` as above) who could put another one where its path leads: who may
// write one of the folders in which a name of that path, or of a link on it, is looked up.
bool may_all_who_replace(mode_t use, int file, const std::string& path);
