// What the drivers of plain files share: the frame of every call, and files as a whole.
#pragma once

#include <functional>
#include <limits>

#include "dbaccess/drivers/drivers.h"
#include "dbaccess/isam/control.h"
#include "dbaccess/log/logged_changes.h"

// Hands a call to the server that has its file, under this letter, or else to `local`, with the system's
// reason for a failure in `iserrno`. Without a letter the file is always local.
int plain_file_call(char letter, const io_call& call, int (*local)(const io_call&));

// Set by a file server: a pipe or a device could keep a session busy for ever, when its client is long gone.
extern bool io_refuses_devices;

// Set by a program that only reads, and can bear records that are some moments old: files of fixed-length
// records are then read forwards in blocks, whatever else it does.
extern bool io_reads_ahead;
// Counted by the record layer: the calls that can tell a program what others have done, so all but inserts.
extern std::uint32_t io_questions;

int plain_file_open(const io_call& call, int flags = 0);
int plain_file_exists(const io_call& call);
int plain_file_erase(const io_call& call);
// The same for files whose changes are logged.
int logged_file_open(const io_call& call, int flags = 0);
int logged_file_erase(const io_call& call);
tr_plain_file logged_file(const io_call& call);  // an open one
int plain_file_temp_name(const io_call& call, char kind);

std::string full_path(std::string_view path);
std::string path_without_dots(std::string_view path);  // the same, as the log names a file
// Whether what is in a file, and its name, can be a colleague's: no place for private records.
bool is_others_choice(int file);

// Somebody has removed the file since it was opened, or put another one in its place: nobody would ever read
// what is written.
bool was_removed(int fd);

// Whoever may only read a file can keep shared locks on it, and so nobody gets one alone. Then it is taken in
// a file of its own that only writers can open, as for indexed files (isam/control.h, rule 11).
bool enter_gate(int handle, const std::string& path, control_byte byte, mapped_file& gate);
void leave_gate(mapped_file& gate);

// The byte that whoever writes into a file of records or lines, empties or removes it holds a lock on. No
// data reaches it.
inline constexpr std::int64_t append_lock = std::numeric_limits<std::int64_t>::max() - 1;
// Calls `change` while nobody else has that lock; -1 with 107 when another has kept it for longer than a
// change can take. Where files can't be locked, records are not appended; lines are, which the system keeps
// apart.
int change_alone(int fd, bool needs_lock, const std::function<int()>& change);
// Until what was being appended is whole: for a reader that has met what may be half of it.
void wait_for_appends(int fd);

// The place of who has read records of a fixed length to their end. It lies a record further, so that reading
// back returns the last one, and a byte, which tells that reading on returns the first one that comes there.
// Records of one byte leave no room for that.
inline std::int64_t place_behind(std::int64_t end, std::int64_t length) {
    return end + length + (length > 1);
}
inline std::int64_t next_start(std::int64_t place, std::int64_t length) {
    const std::int64_t start = place / length * length;
    return place % length == 1 ? start - length : start;
}

// Takes back what was just appended. Nothing happens when somebody has appended behind it.
void cut_off_end(int fd, std::int64_t end, std::int64_t bytes);

// Line files whose lines are handed out and written as they are, up to their NUL: file servers leave the
// conversion between lines and records to their clients.
int io_raw_line(const io_call& call);

int io_binary(const io_call& call);  // B  blocks of bytes; a read returns how many
int io_dir(const io_call& call);     // X  the names in a directory that match a pattern
