// Indexed files: fixed-length records in PATH.dat, reachable by number and in the order of up to 16 keys
// whose trees stand in PATH.idx, shared by any number of processes. This is the whole call interface.
//
// Calls return 0 (isopen and isbuild: a handle) or -1, and always set `iserrno`: 0 after success, else a
// system error below 100 or one of the ISAM numbers below. A failed call changes neither the file, nor the
// caller's record, nor the place of the handle. No call waits for a record lock: the caller does. Unlocked
// reads ignore locks and never wait. A process never blocks itself, whatever handles it has; after a fork the
// handles stay with the parent. Only one thread may use these calls.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

enum {                      // errors, beside the system's 2, 13, 17, 24, 28...
    ISERR_DUPLICATE = 100,  // the value stands in a unique key already
    ISERR_NOT_OPEN = 101,   // no such handle, or a change through a handle opened for input
    ISERR_ARGUMENT = 102,
    ISERR_KEY = 103,  // key description: wrong, unknown, or longer than the kit can hold
    ISERR_TOO_MANY_FILES = 104,
    ISERR_FORMAT = 105,
    ISERR_LOCKED = 107,       // the record or file is locked by another process
    ISERR_KEY_EXISTS = 108,   // isaddindex: the file has that key
    ISERR_PRIMARY_KEY = 109,  // isdelindex: the first key stays
    ISERR_END = 110,          // end or beginning of the file
    ISERR_NOT_FOUND = 111,
    ISERR_NO_CURRENT = 112,
    ISERR_FILE_LOCKED = 113,
    ISERR_NO_SPACE = 131,
    ISERR_KEY_LOCKED = 144,  // another process keeps that value of a unique key, see below
};

// Log records carry these numbers, so they never change.
inline constexpr int ISINPUT = 0x1;  // open modes: one of these two
inline constexpr int ISINOUT = 0x2;
inline constexpr int ISMANULOCK = 0x10;  // plus one of these two
inline constexpr int ISEXCLLOCK = 0x20;

inline constexpr int ISFIRST = 1;  // places for isstart and isread
inline constexpr int ISLAST = 2;
inline constexpr int ISNEXT = 3;
inline constexpr int ISPREV = 4;
inline constexpr int ISCURR = 5;
inline constexpr int ISEQUAL = 6;
inline constexpr int ISGREAT = 7;
inline constexpr int ISGTEQ = 8;
inline constexpr int ISLOCK = 0x100;  // added to a place: lock the record read
inline constexpr int ISWAIT = 0x800;  // beside ISLOCK: the caller will wait, see islockrecords

// Options of a change, beside ISLOCK.
inline constexpr int ISROOM = 0x200;  // sets aside the room that taking it back will need, until isrelease
inline constexpr int ISUNDO = 0x400;  // takes such a change back, and may use that room

inline constexpr int ISDUPS = 1;       // key flags: several records may have the same value
inline constexpr int DCOMPRESS = 0x2;  // accepted for old descriptions, without effect
inline constexpr int LCOMPRESS = 0x4;
inline constexpr int TCOMPRESS = 0x8;

inline constexpr int CHARTYPE = 0;  // key part types; numbers are signed and stand big-endian in the record
inline constexpr int INTTYPE = 1;
inline constexpr int LONGTYPE = 2;
inline constexpr int DOUBLETYPE = 3;
inline constexpr int FLOATTYPE = 4;
inline constexpr int ISDESC = 0x80;  // added to a type: descending

inline constexpr int is_max_parts = 8;
inline constexpr int is_max_keys = 16;
inline constexpr int is_max_record = 32'000;  // bytes

struct is_key_part {
    std::int16_t start;  // offset in the record
    std::int16_t length;
    std::int16_t type;
};

struct is_key_desc {
    std::int16_t flags;
    std::int16_t parts;  // 0: the order of record numbers
    is_key_part part[is_max_parts];
};

struct is_file_info {
    std::int16_t keys;
    std::int16_t record_length;
    std::int16_t node_size;
    std::int32_t records;
};

extern int iserrno;
extern std::int32_t islockholder;  // the process whose lock gave the last ISERR_LOCKED; 0: unknown
// All records of the file that this process had locked, deleted ones too, when isread with ISWAIT was
// refused.
extern std::vector<std::int32_t> islockrecords;
extern std::int32_t isrecnum;  // the record last found or written; the one wanted by number
using error_texts = std::array<const char*, ISERR_KEY_LOCKED - ISERR_DUPLICATE + 1>;
extern const error_texts is_errlist;  // text of error n: is_errlist[n - 100]
extern const int is_nerr;             // the highest error number with a text
extern const char isversnumber[];

struct is_change {
    std::string_view path{};               // absolute, without extension
    std::int32_t number = 0;               // of the record
    const std::uint8_t* before = nullptr;  // the record as it was, unless it is new
    std::uint64_t inode = 0;               // of an index file that is being created
};

// Writes a change down elsewhere, in a log perhaps. No other process changes the file from the announcement
// to the one call that follows it. Of the calls here a witness may use ispeek only.
struct is_witness {
    std::function<int(const is_change&)> announce;  // nothing has changed yet; an error number refuses it
    std::function<void()> confirm;                  // it is valid, whatever happens now
    std::function<void()> withdraw;                 // it has failed
};

struct is_creation {
    bool replaces = false;    // takes the place of files that are there
    bool is_private = false;  // for the user only, whatever was there
};

// Paths are given without extension. Files come and go in one step, also when the process dies.
// iscreate makes the files with all their keys.
int iscreate(const std::string& path, int record_length, std::span<const is_key_desc> keys, is_creation how,
             is_witness* witness = nullptr);
int isbuild(const std::string& path, int record_length, const is_key_desc* primary, int mode);  // and opens
int isopen(const std::string& path, int mode);
int isclose(int handle);
// The descriptors of its data and its index, good until the next call.
std::array<int, 2> isfiles(int handle);
// Whether the file was removed, or made anew, since it was opened. Nothing brings that one back.
bool isgone(int handle);
// The same for all handles on a file, whichever name has led to it; no other file has it as long as this one
// exists.
std::array<std::uint64_t, 2> isidentity(int handle);
int iscleanup();  // closes every file
// With `unseen` it needs no descriptor, and doesn't ask whether the file is in use.
int iserase(const std::string& path, is_witness* witness = nullptr, bool unseen = false);

// A look at one record of a file, whoever has it open and however. Waits for nobody, changes nothing and
// leaves `iserrno` alone: returns 0, ISERR_NOT_FOUND or another error number. EACCES where `may_look` says no
// to the open index or data file.
int ispeek(const std::string& path, std::int32_t number, std::vector<std::uint8_t>& record,
           const std::function<bool(int file)>& may_look);

// Both need the file for this process alone, as isbuild, iserase and an exclusive open do.
int isaddindex(int handle, const is_key_desc* key);
int isdelindex(int handle, const is_key_desc* key);
int isindexinfo(int handle, is_file_info* info, int number = 0);
int isindexinfo(int handle, is_key_desc* key, int number);  // from 1, in the order in which they were added

// Chooses the index `key` (compared as a whole; without parts: record-number order, where ISEQUAL and its
// kind compare isrecnum) and places the handle just before the record found: ISCURR reads it, ISPREV the one
// before, and ISNEXT the first that fits by then, also after ISERR_NOT_FOUND. With ISLAST the place is behind
// the last record. `length` is 0: the whole key.
int isstart(int handle, const is_key_desc* key, int length, const void* record, int place);

// Makes record `number` the current one in the order of `key` and copies it, all in one step; ISNEXT goes on
// behind it, among equal keys too. ISERR_NOT_FOUND when no such record exists.
int isposition(int handle, const is_key_desc* key, std::int32_t number, void* record);

// At an end, ISNEXT and ISPREV leave the handle between the record that it was on and those that may still
// come.
int isread(int handle, void* record, int place);

// Back to where the handle stood before isread last moved it: ISERR_NO_CURRENT when another call has moved it
// since.
int isreturn(int handle);

// For who waits: ISERR_LOCKED while another process holds the lock of the record, though it may be deleted.
int isheld(int handle, std::int32_t number);
// Whether the record lies where ISNEXT (or ISPREV, which `place` says) won't come to it any more.
bool ispassed(int handle, std::int32_t number, int place);

// With ISLOCK, nobody else can lock the new record before.
int iswrcurr(int handle, const void* record, int options = 0, is_witness* witness = nullptr);

// With ISLOCK the change can be taken back: the values of unique keys that it frees stay with this process,
// and no other one can use them before isrelease.
int isrewcurr(int handle, const void* record, int options = 0, is_witness* witness = nullptr);
int isrewrec(int handle, std::int32_t number, const void* record, int options = 0,
             is_witness* witness = nullptr);
int isdelcurr(int handle, int options = 0, is_witness* witness = nullptr);
int isdelrec(int handle, std::int32_t number, int options = 0);

// Takes a delete back: inserts under this number, when it is still free, and leaves the place of the handle.
int iswrrec(int handle, std::int32_t number, const void* record, int options = 0);

// All record locks of the handle; with `values` also the values and the room that it keeps.
int isrelease(int handle, bool values = true);

// Which open file the program reads at this address, for a handler of SIGBUS: somebody has cut it short, or
// its disk fails. Empty: none.
std::string isfileat(const void* address);

// Closes descriptors that can be opened again when they are needed. Returns how many became free.
int vclose();

std::int32_t ldlong(const void* from);
void stlong(std::int32_t value, void* to);
