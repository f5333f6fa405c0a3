// What a handle of the call interface knows: its file, its place, its record locks.
#pragma once

#include <cstdint>
#include <cstring>
#include <unordered_set>
#include <vector>

#include "dbaccess/isam/files.h"
#include "dbaccess/isam/tree.h"

// The place of a handle in the order of its key.
enum class place {
    start,   // before the first record
    on,      // on the record `number`: the next one is behind it
    gone,    // likewise, but the handle has deleted it; what comes back or takes its key is passed, too
    before,  // just before that record
    gap,     // between two records or behind the last one: where `entry` would stand
};

struct isam_handle {
    isam_handle() = default;
    isam_handle(const isam_handle&) = delete;
    isam_handle& operator=(const isam_handle&) = delete;

    isam_file* file = nullptr;
    bool for_changes = false, exclusive = false;
    int fork = 0;

    int key = 0;  // which index: 1 to the number of keys; 0: record-number order
    enum place place = place::start;
    std::uint32_t number = 0;
    // Key value and number of that record, of the one where the handle stood before its last read, and of the
    // one that was found last. They change places.
    tree_entry entries[3] = {};
    tree_entry *entry = &entries[0], *entry_before = &entries[1], *found = &entries[2];
    struct {
        bool known = false;
        enum place place = place::start;
        std::uint32_t number = 0;
    } before_read;

    // The way to that entry, good as long as the file's state is `path_state`.
    tree path_tree = {};
    tree_path path = {};
    std::uint64_t path_state = 0;
    std::uint64_t seen_state = 0;  // the state at the last search, also of who must search each time

    // How many records it has read in a row, from one end of its index on, while the file's state was the
    // same.
    struct {
        int how = 0;  // ISNEXT, ISPREV; 0: not from an end
        std::uint32_t count = 0;
        std::uint64_t state = 0;
    } scan;

    // Copies of records that follow each other in the file, good as long as its state is the same.
    struct {
        std::uint64_t state = 0;
        std::uint32_t last = 0, in_a_row = 0;  // the number read last, and how many led up to it
        std::uint32_t first = 0, count = 0;
        std::vector<std::uint8_t> slots;
    } ahead;

    std::vector<std::uint8_t> record;         // room for one record with its mark
    std::unordered_set<std::uint32_t> locks;  // of records and of key values, see record_locks.h
    undo_room kept;                           // its share of what the file keeps
    const void* known = nullptr;              // see isexpect
};

inline bool stands_at_record(const isam_handle& handle) {
    return handle.place == place::on || handle.place == place::gone;
}

// nullptr with iserrno ISERR_NOT_OPEN.
isam_handle* find_handle(int handle);
int new_handle(isam_file& file, bool for_changes, bool exclusive);  // -1: too many
bool other_handle_locks(const isam_handle& handle, std::uint32_t number);
bool release_locks(isam_handle& handle, bool values = true);  // false: the files' owner is stopped

void forget_index(const isam_file& file, int key);  // handles that used it go back to the first index

// Sets iserrno and gives the result of a call.
int result(int error);

// The number of the index with these parts; 0 without parts, -1: there is none.
int find_key(const isam_file& file, const is_key_desc* key);

inline const index_key* current_key(const isam_handle& handle) {
    return handle.key == 0 ? nullptr : &handle.file->keys[static_cast<std::size_t>(handle.key) - 1];
}

// Puts the handle on a record of its file.
void stand_on(isam_handle& handle, enum place place, std::uint32_t number, const std::uint8_t* record);
void put_number(std::uint8_t* entry, int key_length, std::uint32_t number);
// Of its room only what a value of the key fills.
inline void copy_entry(tree_entry& to, const tree_entry& from, const index_key& key) {
    std::memcpy(to.data(), from.data(), static_cast<std::size_t>(key.length) + 4);
}
// The same for the gap before or behind it. Nobody else has the value of a unique key, so one that gets it
// later comes on the same side whatever its number is.
void put_gap(std::uint8_t* entry, const index_key& key, std::uint32_t number, bool behind);
