// Record locks between processes: a hash table in the control file, one word per lock. The caller owns the
// files. A lock of a dead process is no lock; whoever meets one takes it over.
#pragma once

#include <cstdint>

#include "dbaccess/isam/control.h"

// 0, ISERR_LOCKED, or ISERR_NO_SPACE when the table cannot grow.
int lock_record(shared_control& control, std::uint32_t number);
void unlock_record(shared_control& control, std::uint32_t number);
bool locked_elsewhere(shared_control& control, std::uint32_t number);
