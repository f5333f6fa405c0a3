// The only place that touches the operating system's files: opening, mapping, writing, reserving room. Tests
// make any one of its writes fail, or end the process there.
#pragma once

#include <sys/types.h>

#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

// A file read through a shared map. Readers ask `covers` before they touch a byte: touching a page behind the
// file's end kills the process. So does a file that another program cuts short meanwhile. That is not caught:
// to the others and to recovery it is a kill like any other, and going on would mean taking zeros for
// records.
struct mapped_file {
    std::string path;  // absolute, for reopening
    int descriptor = -1;
    bool writable = false;
    dev_t device = 0;
    ino_t inode = 0;
    std::uint8_t* bytes = nullptr;
    std::size_t mapped = 0;
    bool map_writable = false;
    std::size_t size = 0;                           // bytes known to be there
    std::vector<std::span<std::uint8_t>> outgrown;  // older maps; callers may still hold pointers into them
};

inline bool lacks_rights(int error) {
    return error == EACCES || error == EROFS || error == EPERM;
}

// All return 0 or an error number. No name is followed that somebody else could have laid: see
// rightful_names.h.
int storage_open(mapped_file& file, const std::string& path, int flags, int mode = 0);
int storage_map(mapped_file& file, std::size_t least, bool writable);
bool storage_has_name(const mapped_file& file, const std::string& name);  // does the name lead to it?
int storage_resize(mapped_file& file, std::size_t size);
void storage_close(mapped_file& file);
bool storage_release(mapped_file& file);  // closes the descriptor only; it comes back when needed
extern int storage_unseen;                // why the end of a file that has grown could not be looked at, or 0
int storage_descriptor(mapped_file& file);  // the descriptor, reopened if it was released; -1: errno says why
bool storage_refresh(mapped_file& file, std::size_t end);  // is the file `end` bytes long by now?

inline bool covers(mapped_file& file, std::size_t end) {
    return end <= file.size || storage_refresh(file, end);
}

// Can the file system always store what is written through a map to room that was reserved? Where a write
// moves to a new place on the disk, or no room can be set aside, it can't, and a full disk would kill the
// process.
bool storage_keeps_promises(const mapped_file& file);

bool storage_read(const mapped_file& file, std::size_t at, std::span<std::uint8_t> data);
int storage_write(mapped_file& file, std::size_t at, std::span<const std::uint8_t> data);
// The same through the map if that may be written; much faster, and cannot fail. Only for bytes below
// `reserved`: a file that was copied can have holes, and on a full disk, touching one kills the process.
int storage_put(mapped_file& file, std::uint64_t reserved, std::size_t at,
                std::span<const std::uint8_t> data);
int storage_sync(mapped_file& file);

// Makes sure that bytes up to `end` can be written later, whatever else fills the disk. With `grow` the file
// gets that long, else only room is set aside. `reserved` is what was reserved so far and is updated.
int storage_reserve(mapped_file& file, std::uint64_t& reserved, std::uint64_t end, bool grow);

std::int64_t storage_tick();  // a clock that is cheap to ask, and moves on every few milliseconds

// A point at which tests may end the process.
void storage_step();

struct storage_fault {
    long steps = 0;          // counted since the start
    long stop_at = 0;        // stops the process there, as Ctrl-Z would
    long die_at = 0;         // ends the process at this step, halfway through its write
    long fail_at = 0;        // makes this write or reservation fail...
    int error = 0;           // ...with this error
    bool disk_full = false;  // no file gets more room
    bool no_maps = false;    // writes that could go through a map can fail, too
    long fail_for = 1;       // and so many after it
    int tick_pace = -1;      // from 0 on, storage_tick is no clock but moves on by this whenever it is asked
};
extern storage_fault storage_test;
