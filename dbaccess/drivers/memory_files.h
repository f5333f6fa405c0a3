// Keyed files that live in the memory of one loaded program and end with it: file type M.
#pragma once

#include <cstdint>
#include <string_view>

// Closes the current program's handles on such files and, if asked to, removes the files too.
void mem_close_all(bool remove_files);
// Until its next use, none of the current program's handles keeps others from making such a file anew. Each
// keeps its place: no other way leads back to it among equal keys.
void mem_rest_all();
// A second handle at the place of the first, along key `key` (0: the same). Both follow what changes there.
int mem_copy_handle(int handle, int key);
std::uint64_t mem_identity(int handle);       // of its file, among those of all programs
bool mem_file_exists(std::string_view name);  // in the current program
