// Keyed files that live in the memory of one loaded program and end with it: file type M.
#pragma once

#include <string_view>

// Closes the current program's handles on such files and, if asked to, removes the files too.
void mem_close_all(bool remove_files);
bool mem_file_exists(std::string_view name);  // in the current program
