// A window in which the user walks through the directories and picks a file.
#pragma once

#include <span>
#include <string>

namespace oldscreen {

struct file_type {
    std::string pattern;  // as for `match`, except that "TEXT*" means "begins with TEXT"; empty: every file
    std::string description;
};
constexpr int own_extension = -1;

// Kept by the caller, so that the next visit starts where this one ended.
struct browse_request {
    std::string directory = {};  // empty: the working directory
    std::string file = {};       // the one chosen, without its directory
    std::string extension = {};
    std::span<const file_type> types = {};
    int type = 0;            // in `types`, or `own_extension`
    std::string title = {};  // empty: the usual one
};

int file_browser(browse_request& request);  // 0 when a file was chosen, else -1

}  // namespace oldscreen
