// The control file of a data directory, for those who look at it beside `zor_db` (dbaccess.h).
#pragma once

#include <cstdint>

inline constexpr char zor_db_file[] = ".zor_db";
inline constexpr std::int16_t db_locked = 1, db_read_only = 2;  // values of `_db_locked`
