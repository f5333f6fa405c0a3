// The walk through the dictionary: converts each object whose file is missing from the newest older
// definition that has one, or unloads or loads the indexed files under the current directory.
#pragma once

#include <string>
#include <vector>

namespace zorcopy {

// Without names: all objects.
[[noreturn]] void new_version(const std::vector<std::string>& names);

}  // namespace zorcopy
