// Which file a process has read, for another one that finds a file by its name later.
#pragma once

#include <sys/stat.h>

#include <string>

#include "lib/held_file.h"

// Also the moment of its last change, which nobody can choose. Empty when it can't be told.
inline std::string state_of(const held_file& held) {
    struct stat status;
    if (!held.file || fstat(held.file.get(), &status) != 0) return "";
    return std::to_string(status.st_dev) + ':' + std::to_string(status.st_ino) + ':' +
           std::to_string(status.st_ctim.tv_sec) + ':' + std::to_string(status.st_ctim.tv_nsec);
}
