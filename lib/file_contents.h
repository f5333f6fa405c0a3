// Small files, read at once.
#pragma once

#include <optional>
#include <string>

// None, with `errno` set, when it can't be read to its end, or is so long that it would fill the memory:
// others may have made it. What it tells may be shown: see rightful_names.h.
std::optional<std::string> file_contents(const std::string& path);
