// The source being painted, and the names that come from its path.
#pragma once

#include <string>

namespace painter::screen {

struct source_names {
    std::string splname;   // the source, with ".spl"
    std::string pntname;   // its work copy
    std::string sopname;   // the path without an extension
    std::string filename;  // its last component, and the one before that: translations are filed under these
    std::string sysname;
};
inline source_names names;

}  // namespace painter::screen
