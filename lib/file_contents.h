// Small files, read at once.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <optional>
#include <string>

// None, with `errno` set, when it can't be read to its end, or is longer than 256 MiB: others may have made
// it to fill the memory. What it tells may be shown: see rightful_names.h.
std::optional<std::string> file_contents(const std::string& path);

// The same of a file that is written over where nothing can be put in its place: not half of the old text and
// half of the new one. See `overwrite_file`, whose lock anybody can keep: after that time it is read as it
// is.
std::optional<std::string> settled_contents(
    const std::string& path, std::chrono::milliseconds patience = std::chrono::milliseconds(100));

// The same of a file that only this owner can read or write, and that is no link; EPERM for any other.
std::optional<std::string> secret_contents(const std::string& path, uid_t owner);
