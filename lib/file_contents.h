// Small files, read at once.
#pragma once

#include <optional>
#include <string>

// None, with `errno` set, when the file can't be opened or read to its end.
std::optional<std::string> file_contents(const std::string& path);
