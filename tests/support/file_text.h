// What a file holds, for a test to compare.
#pragma once

#include <string>

#include "lib/file_contents.h"

// Empty when there is no such file.
inline std::string file_text(const std::string& path) {
    return file_contents(path).value_or("");
}
