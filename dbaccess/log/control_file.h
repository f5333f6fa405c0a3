// The control file of a data directory, for those who look at it beside `zor_db` (dbaccess.h).
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <string>
#include <vector>

inline constexpr char zor_db_file[] = ".zor_db";
inline constexpr std::int16_t db_locked = 1, db_read_only = 2;  // values of `_db_locked`

struct control_settings {
    std::int16_t lock = 0;
    std::string reason, tty, user;
    std::string log;
    bool logging = false;
    std::vector<std::string> faults;  // a text for each line that is wrong
};
// 0, or the system's error; then nobody knows what the file may say.
int read_control_settings(const std::string& path, control_settings& to, struct stat& status);
// Whether this is the folder whose control file `zor_db` has read last. It may not have read that of the
// current one yet.
bool follows_settings_of(const struct stat& folder);
