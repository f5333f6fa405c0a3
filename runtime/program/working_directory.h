// The directory where the program's data is: on a file server, or the process's own.
#pragma once

#include <string>

bool changedir(const std::string& path);
void change_or_fail(const std::string& path);  // a failure ends the program
// The function cd: the data directory changes for good, unless its database is locked.
bool change_data_directory(std::string directory, bool close_files, bool own);
// Where the data is at the start of a run.
std::string start_directory();
// Where it is now, with the server that has it: for people to read.
std::string located_directory();
