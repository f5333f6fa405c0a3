// An open indexed file, as its driver knows it.
#pragma once

#include <cstdint>
#include <vector>

#include "dbaccess/drivers/drivers.h"

enum cisam_lock : std::int8_t { whole_file = -1, unlocked = 0, locked = 1 };

struct cisam_node {
    // The current record as last read or written. Empty: the file is not open.
    std::vector<std::uint8_t> saved;
    // The record at whose place the file stands, as it was when the file came to it: of the current one, once
    // that was written or has got another key, or of one that the program has passed.
    std::vector<std::uint8_t> found_as;
    std::int32_t passed = -1;  // the number of that one
    std::int32_t number = -1;  // of the current record; -1: none
    int length = 0;            // of the program's records, which may be shorter than the file's
    int key = 1;               // by which the file stands in its place, as in io_call
    cisam_lock lock = unlocked;
    int step = 0;                    // ISNEXT or ISPREV: how reading on has come to the current record
    bool refused = false;            // another process had it locked
    std::int32_t awaited = 0;        // that record's number
    std::vector<std::int32_t> held;  // what that process had locked with it
    bool copy_valid = false;
    bool changed = false;  // inside the open transaction
    bool made = false;     // likewise
    io_mode manner = 0;    // of its open: read-only or exclusive
    // See cisam_close. The log knows the file when its object has told it of the close.
    bool left = false, logged = false;
};

extern std::vector<cisam_node> cisam_nodes;  // by handle

// Files as a whole.
int cisam_open(const io_call& call);
// Inside a transaction a file that it has changed only seems closed. Its handle and its locks stay, so that
// the changes can be taken back, until the transaction ends or the next open of the file gets the handle.
int cisam_close(const io_call& call);
int cisam_close_for_good(int handle);
int cisam_build(const io_call& call);
int cisam_erase(const io_call& call);
int cisam_exists(const io_call& call);
