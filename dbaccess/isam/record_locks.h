// Locks between processes on records and on values of unique keys: a hash table in the control file, one word
// per lock. The caller owns the files. A lock of a dead process is no lock; whoever meets one takes it over.
//
// A value is locked by a number made from it, above those of all records. Two values may share one: that
// makes a process wait, no more.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dbaccess/isam/control.h"

// 0, ISERR_LOCKED, or ISERR_NO_SPACE when the table cannot grow.
int lock_record(shared_control& control, std::uint32_t number);
void unlock_record(shared_control& control, std::uint32_t number);
bool locked_elsewhere(shared_control& control, std::uint32_t number);
// All records that the holder of this one's lock has locked.
std::vector<std::int32_t> locked_together(shared_control& control, std::uint32_t number);
extern std::int32_t lock_in_the_way;  // the process whose lock was met last; 0: unknown
// ISERR_LOCKED, where control_own has failed: the owner is in the way.
int owned_elsewhere(shared_control& control);

inline constexpr std::uint32_t first_value_lock = 0x80000000;
std::uint32_t value_lock(int key, std::span<const std::uint8_t> value);
