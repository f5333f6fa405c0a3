// Small files, read at once.
#pragma once

#include <optional>
#include <string>

// None, with `errno` set, when it can't be read to its end, or is longer than 256 MiB: others may have made
// it to fill the memory. What it tells may be shown: see rightful_names.h.
std::optional<std::string> file_contents(const std::string& path);
