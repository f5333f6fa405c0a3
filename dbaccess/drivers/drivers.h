// How every file of an application is reached: one driver per file-type letter, all called alike. A program
// may bring a driver table of its own: the file server has drivers that no application uses and leaves out
// others.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "dbaccess/isam/isam.h"
#include "lib/lock_wait.h"

struct object_layout;

enum class io_op : std::int16_t {  // these numbers travel to file servers
    open = 1,
    close = 2,
    position = 3,
    read = 4,
    write = 7,
    rewrite = 8,
    remove = 9,
    release = 10,
    erase = 11,
    info = 12,        // key 0: the file, above 0: that key, below 0: owner, size and time
    get_rowid = 13,   // of the current record, into isrowid
    read_rowid = 14,  // the record that isrowid names
    close_all = 15,
    begin = 16,
    commit = 17,
    roll_back = 18,
    change_dir = 19,  // 19 to 21, 23, 24 and 26: answered by file servers only
    current_dir = 20,
    disconnect = 21,
    exists = 22,
    environment = 23,
    lock_state = 24,
    set_rowid = 25,
    level = 26,
    temp_name = 27,
    saved_copy = 28,  // the current record as this process last read or wrote it
};

using io_mode = std::uint32_t;
inline constexpr io_mode mode_create = 0x1;
inline constexpr io_mode mode_in_trans = 0x2;  // changes can be rolled back
inline constexpr io_mode mode_read_only = 0x4;
inline constexpr io_mode mode_local = 0x8;  // never on a server
inline constexpr io_mode mode_next = 0x10;
inline constexpr io_mode mode_previous = 0x20;
inline constexpr io_mode mode_current = 0x40;  // for a position: equal to the key
inline constexpr io_mode mode_first = 0x80;
inline constexpr io_mode mode_last = 0x100;
inline constexpr io_mode mode_before = 0x200;
inline constexpr io_mode mode_after = 0x400;
inline constexpr io_mode mode_private = 0x800;     // created files are readable by their owner only
inline constexpr io_mode mode_temporary = 0x1000;  // opened exclusively, like mode_lock
inline constexpr io_mode mode_keep = 0x2000;       // with mode_create: fail with 17 when the file exists
inline constexpr io_mode mode_tolerant = 0x4000;   // records may be shorter than the file's, keys differ
inline constexpr io_mode mode_lock = 0x8000;       // lock the record read; at open: the whole file
// With mode_current and mode_lock: the record that reading on came to. When its lock had to be waited for, or
// it is another one now, the read fails with 111 and the file stands where it stood before: what comes next
// may be new. get_rowid then names, one after the other, the records that lie behind that place by now and
// may have lain ahead or nowhere when the program passed theirs. saved_copy: as it was reached, also when
// there is no current record but the file still stands where one was.
inline constexpr io_mode mode_reached = 0x2000;
// For writes to a new in-memory file: the keys are made at once, when something else is done with the file.
inline constexpr io_mode mode_fill = 0x10000;
inline constexpr io_mode mode_server = 0x70000000;  // server slot + 1; 0: the default server, if any
inline constexpr int mode_server_shift = 28;

// Bytes of a record: what is left of a field list when it reaches a driver.
struct io_range {
    std::uint16_t offset;
    std::uint16_t length;
};

struct io_file_status {
    std::uint16_t uid;
    std::uint16_t gid;
    std::uint16_t mode;
    std::int32_t modified;
    std::int32_t size;
    std::array<char, 14> owner;  // without end mark when it fills the field
};

// What the informing operations answer; each fills its own member.
struct io_answer {
    is_file_info file{};      // info, key 0; records is -1 when unknown
    is_key_desc key{};        // info, key above 0
    io_file_status status{};  // info, key below 0; `text` is what no other file has while this one exists
    int locked = 0;           // lock_state
    std::string text;         // temp_name, current_dir, environment, level, and the reason of lock_state
};

struct io_call {
    io_op op;
    io_mode mode = 0;
    int handle = -1;
    std::string_view path{};         // open, erase, exists, change_dir, environment
    std::uint8_t* record = nullptr;  // `length` bytes
    int length = 0;
    std::span<const is_key_desc> keys{};    // all that the file was opened with
    int key = 0;                            // from 1
    const object_layout* object = nullptr;  // none for files that no program describes
    std::span<const io_range> fields{};     // only these bytes are read or rewritten; empty: the whole record
    io_answer* answer = nullptr;
};

// Returns 0 or a new handle (some drivers: a length), or -1 with `iserrno`.
using io_driver = int (*)(const io_call& call);

struct io_int_entry {
    char letter;
    io_driver driver;
};

int io_cisam(const io_call& call);       // I  indexed files
int io_memfile(const io_call& call);     // M  keyed files in memory
int io_fix(const io_call& call);         // S  fixed-length records
int io_text(const io_call& call);        // T  text lines
int io_extern(const io_call& call);      // E  lines of separated values
int io_prn(const io_call& call);         // P  lines of comma-separated, quoted values
int io_dbseq(const io_call& call);       // D  fixed-length records of a database
int io_cisam_dat(const io_call& call);   // C  the data part of an indexed file
int io_fixed_text(const io_call& call);  // t  fixed-length lines that end with CR LF
int io_pipe(const io_call& call);        // N  named pipes

extern const std::array<io_int_entry, 10> io_standard_drivers;
// The table in use: the standard one until a program's start-up replaces it.
extern std::span<const io_int_entry> io_int_list;
io_driver find_driver(char letter);  // none for a letter without driver

using row_id = std::array<std::uint8_t, 18>;
// The record last read or written. Each driver has its own form; all zero means none.
extern row_id isrowid;

inline constexpr int io_max_record = 4096;
extern std::array<std::uint8_t, io_max_record> altrec;  // key values and records read by key
extern std::array<std::uint8_t, io_max_record> tmprec;  // scratch of the drivers

inline int io_fail(int error) {
    iserrno = error;
    return -1;
}
// The driver's end of an operation it does not know.
inline int io_refuse() {
    return io_fail(ISERR_ARGUMENT);
}
// Of an indexed file that stays open behind its close, see cisam_close, the driver itself tells the log
// later.
bool cisam_tells_log(int handle);
// The log still knows one that has come back: whoever has opened it tells of the next close again.
bool cisam_was_logged(int handle);
// Where descriptors run out: closes one that the open transaction has made. A rollback then fails, since it
// leaves that one's records. False when there is none.
bool cisam_spare_one();

// Names a key of the call, or none when its number is outside the keys given.
const is_key_desc* io_key(const io_call& call);
void io_merge(std::uint8_t* to, const std::uint8_t* from, std::span<const io_range> fields);

// Closes all files and leaves all servers at the end of a program; returns `status`.
int io_terminate(int status);
std::int64_t io_seek(int fd, std::int64_t offset, int whence);

enum class io_locking { unlock, wait, wait_shared, try_once };
// Locks bytes of a file against other processes. Waits and fails as `wait_for_lock` does.
int io_lock(int fd, std::int64_t start, std::int64_t length, int whence, io_locking mode,
            std::chrono::milliseconds patience = lock_patience);

// The order of keys that are compared outside indexed files. -1: not loaded, 0: byte order.
extern std::int16_t io_num_sort_order;
int io_sort_cmp_str(std::string_view a, std::string_view b);  // padded with blanks
int io_sort_cmpa(const std::uint8_t* a, const std::uint8_t* b, int length);
