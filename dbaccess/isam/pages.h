// Consistent reading of an indexed file without locks, and changes that are made whole or not at all.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "dbaccess/isam/control.h"
#include "dbaccess/isam/keys.h"

// A page that a change has altered, in its place in journal 1. Known here, it is checked only once.
struct changed_page {
    std::uint32_t number;
    std::uint8_t* bytes;
};

// What a process knows of an open file; all its handles on the file share it.
struct isam_file {
    std::string path;  // absolute, without extension
    mapped_file index, data;
    shared_control control;
    int record_length = 0;
    std::uint32_t key_serial = 0;
    std::vector<index_key> keys;
    bool only_readable = false;   // no right to write the control file: no locks, no changes
    std::int64_t written_at = 0;  // tick of the clock in which a record was last written through the system
    bool grows_ahead = false;     // see isfill
    int handles = 0, exclusive_handles = 0;
    std::vector<changed_page> changed;  // by the change that this process is making, or made last
};

inline std::size_t slot_size(const isam_file& file) {
    return static_cast<std::size_t>(file.record_length) + 1;
}
inline std::size_t slot_at(const isam_file& file, std::uint32_t number) {
    return (number - 1) * slot_size(file);
}

// Are the files as long as the index file says?
bool sizes_are_sound(isam_file& file);

struct file_change;

// The file as it was at one moment: the pages of a valid journal stand in front of those in the file, or the
// pages that a change has altered so far.
struct page_view {
    isam_file* file;
    std::uint64_t state;
    int valid_journal;              // 0: none
    file_change* change = nullptr;  // who looks for a leaf will alter it
};

page_view begin_view(isam_file& file);
// False when something changed since: whatever was found must be thrown away and looked for again.
bool still_valid(const page_view& view);

const std::uint8_t* find_page_in_change(const page_view& view, std::uint32_t number);  // or in a grown file
// nullptr: there is no such page.
inline const std::uint8_t* find_page(const page_view& view, std::uint32_t number) {
    const mapped_file& index = view.file->index;
    const std::size_t at = std::size_t{number} * page_size;
    if (view.valid_journal == 0 && view.change == nullptr && at + page_size <= index.size)
        return index.bytes + at;
    return find_page_in_change(view, number);
}

// The record's bytes, which may stand in `room` (slot_size bytes); nullptr: no such slot.
const std::uint8_t* find_slot(const page_view& view, std::uint32_t number, std::uint8_t* room);

// One change. The caller owns the files from begin_change to commit_change or drop_change.
struct file_change {
    isam_file* file;
    page_view view;                // shows the change's own pages; afterwards, its state is the file's
    std::uint8_t* meta = nullptr;  // page 1, once wanted
    bool can_fail = false;         // index pages are not just copied into a map: the old ones must be kept
    bool makes_room = false;       // may use the room that is kept for this on a full disk
    bool undoes = false;           // may use the room that is kept for taking changes back
    undo_room keeps = {};          // what taking this one back may need
    is_witness* witness = nullptr;
    is_change told = {};                    // what the witness wants to know
    std::vector<std::uint32_t> locks = {};  // taken for it, and given back when it fails
    int error = 0;  // the first thing that went wrong; the change can then only be dropped
};

int begin_change(isam_file& file, file_change& change);  // ISERR_LOCKED when the owner seems to be stopped
int commit_change(file_change& change);  // gives up the files in any case; an error: nothing has changed
void drop_change(file_change& change);

// A copy of the page that may be altered; a new page comes as zeros. Never nullptr: after an error, which the
// change remembers, the bytes lead nowhere.
std::uint8_t* alter_page(file_change& change, std::uint32_t number, bool fresh = false);
std::uint8_t* alter_meta(file_change& change);
std::uint32_t new_page(file_change& change, std::uint8_t*& bytes);
void free_page(file_change& change, std::uint32_t number);
// Bytes of the data file; `append`: behind its end. One piece a change.
void alter_data(file_change& change, std::size_t at, const std::uint8_t* bytes, std::size_t length,
                bool append);

// Finishes a change that a dead process left, or one that could not be written. The caller owns the files.
int finish_journal(isam_file& file);
bool journal_fits(isam_file& file, int which);  // does it lead into the files only?
