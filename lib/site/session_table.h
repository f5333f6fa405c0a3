// The session table lib/zorutab: which process, user and program runs on which terminal. Each session keeps
// its record. Everybody may write there, so no program fails because of it, and names in it are checked.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "lib/bytes.h"

// Record layout: big-endian integers, texts filled with NUL bytes and not terminated when full.
inline constexpr int utab_bytes = 228;
enum utab_offset {
    utab_pid = 0,
    utab_login_time = 4,
    utab_user = 8,
    utab_outlived = 28,  // not zero: the session that the record was taken from may have ended
    utab_class = 37,
    utab_tty = 38,
    utab_program = 68,
    utab_directory = 148
};
inline constexpr int utab_user_bytes = 20;
inline constexpr int utab_tty_bytes = 30;
inline constexpr int utab_program_bytes = 80;
inline constexpr int utab_directory_bytes = 80;

using utab_record = std::array<std::uint8_t, utab_bytes>;

// A record in the program's own form, for readers of the table.
struct utab_entry {
    std::int32_t pid = 0;
    std::uint32_t login_time = 0;
    std::string user;
    std::string tty;  // a terminal's path, "<batched>", "<api>" or "<unknown>"
    std::string program;
    std::string directory;
};
utab_entry get_utab_entry(const utab_record& record);
// None, with `errno`, when it can't be opened. Some sessions can be missing, since the disk was full when
// they began.
std::optional<std::vector<utab_entry>> read_session_table(bool* lacks_sessions = nullptr);
bool process_exists(std::int32_t pid);

extern utab_record tab_rec;          // this session's record as last written
extern bool _zorutab_initial_entry;  // false when the session took a live one over

// Registers the session, or updates its record, with the running program and the data directory. Without a
// program the session ends: its record becomes free, or is given back to the session that it was taken from.
// 0 or -1.
int zor_utab(const std::string& program, const std::string& directory);
void end_utab();
// Writes the record again after a child has run on the same terminal.
void put_back_utab();
// The databases in which recovery has just left something open have records that no session takes, so that
// the next recovery looks there again. Those of all others go.
void keep_for_recovery(std::vector<std::string> directories);
// One more, in which a program has left something open and goes on.
void also_keep_for_recovery(const std::string& directory);
bool is_kept_for_recovery(const utab_entry& entry);
// Sets the terminal name of the session, at most 29 characters; before the first `zor_utab`. Empty: no
// override.
void set_utab_tty(const std::string& name);
