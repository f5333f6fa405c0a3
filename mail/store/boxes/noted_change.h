// Changes to public files that no kill leaves half made. Such a file can't be replaced, since its directory
// is sticky and it may be another user's: it is written over, under its NAME.lok.
//
//  1. Before the file changes, its new text is noted in NAME.lok, on the disk.
//  2. A holder keeps NAME.lok locked (flock) and never empty. One with content that nobody has locked was
//     left by a killed program, and whoever takes it over finishes that program's change first.
//  3. Anybody can put a NAME.lok there. So only what its owner may write is changed by it.
#pragma once

#include <string>
#include <string_view>

inline constexpr std::string_view no_change_noted = "\n";  // all that NAME.lok holds between changes

// Give false with `errno`. `lock_file` is the open NAME.lok.
bool make_noted_change(int lock_file, const std::string& path, int file, std::string_view text);
bool finish_noted_change(int lock_file, const std::string& path);  // true also when there is none
