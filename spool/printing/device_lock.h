// The lock file of a printer's device: it exists while somebody prints there.
//
// 1. A job creates the file, holds it with flock, and only then writes its mark into it.
// 2. It removes the file before it lets go. So a marked file that nobody holds is a killed job's, and is
//    taken over where it stands: in a shared directory only its owner could remove it.
// 3. A file without the mark is the operator's or another program's, and is always respected.
#pragma once

#include <string>

#include "lib/descriptor.h"

// The lock, for as long as it is open. None with EEXIST while the device is in use, else with the reason.
file_descriptor take_device_lock(const std::string& path);
void release_device_lock(file_descriptor& lock, const std::string& path);  // which may be none
