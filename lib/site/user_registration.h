// Who the user is and what he may do: the registration file lib/zoruser, one line per user.
#pragma once

#include <cstdint>
#include <string>

// The fields of a line, in order, separated by ':'. Fields missing at the end are empty.
struct user_entry {
    std::string name;
    std::string security;  // level 0 to 9
    std::string mode;      // 'E' expert, 'T' training
    std::string default_task;
    std::string comment;
    std::string max_sessions;
    std::string group;  // a letter
    std::string mail_host;
    std::string mail_user;
    std::string flags;  // rights, decimal
};

enum user_right {
    right_command_window = 0x01,
    right_odbc = 0x02,
    right_developer = 0x04,
    right_internet = 0x08,  // an internet user: security at most 6, no right but ODBC
    right_no_grid_sort = 0x10,
    right_no_grid_export = 0x20
};

extern std::string user_name;
extern int security;
inline constexpr int highest_level = 9;  // of security: developers and operators
extern char user_group;                  // 'A' to 'Z' or a blank
extern bool expert;
extern bool training;
extern std::string def_task;
extern std::string user_comment;
extern int zoruser_flags;  // `user_right` bits

// Identifies the user and loads his registration; a user without one ends the program.
void zor_user();
int get_zor_user(const std::string& name, user_entry& entry);  // 0, or -1 when there is none
void store_zor_user_info(const user_entry& entry);
// The only registered name that begins with this one. A registered name and a login stay as they are.
std::string get_full_name(const std::string& name);
