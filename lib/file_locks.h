// What `fcntl` takes to lock a part of a file, free it, or ask for the locks of others.
#pragma once

#include <fcntl.h>

#include <cstdint>

// F_RDLCK, F_WRLCK or F_UNLCK. Without a length it reaches behind the end, however far the file grows.
inline struct flock file_lock(int type, std::int64_t start = 0, std::int64_t length = 0,
                              int whence = SEEK_SET) {
    return {.l_type = static_cast<short>(type),
            .l_whence = static_cast<short>(whence),
            .l_start = start,
            .l_len = length,
            .l_pid = 0};  // which the locks of an open file demand
}
