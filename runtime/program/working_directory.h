// The directory where the program's data is: on a file server, or the process's own.
#pragma once

#include <sys/types.h>

#include <string>
#include <tuple>

bool changedir(const std::string& path);
void change_or_fail(const std::string& path);  // a failure ends the program

// Where the process is, and the way back to the program's own directory from there. Its name may lead
// elsewhere by now, which ends the program.
using folder_number =
    std::tuple<dev_t, ino_t, uid_t>;  // another's new one can get the number of one that is gone
folder_number current_folder();
void return_to_folder(folder_number folder);

// The function cd: the data directory changes for good, unless its database is locked.
bool change_data_directory(std::string directory, bool close_files, bool own);
// Where the data is at the start of a run.
std::string start_directory();
// Where it is now, with the server that has it: for people to read.
std::string located_directory();
