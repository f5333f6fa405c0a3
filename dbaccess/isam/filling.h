// For tools that fill an indexed file aside and then put it in place. Results are as in isam.h.
#pragma once

#include <array>
#include <string>

// Until the file is closed, its data file grows ahead of the records, which spares a system call for each.
// The handle must be an exclusive one.
int isfill(int handle);

// The descriptors of all its files: as `isfiles`, with the control file.
std::array<int, 3> isallfiles(int handle);

// True for records whose index file is lost. They can't be opened, yet a new file would destroy them.
bool isunindexed(const std::string& path);

// Gives a closed file another name. A file that has it is replaced unless it is in use, or not at all:
// EEXIST. One step, also when the process dies. Paths are absolute. The caller must keep others away from
// `from`: it is not locked.
int isrename(const std::string& from, const std::string& to, bool replaces);
