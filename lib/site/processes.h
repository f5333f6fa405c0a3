// Whether a process id that a file names still means the process that it meant. Ids come round.
#pragma once

#include <sys/types.h>

#include <ctime>

// The process runs, and did so already at that time, such as when the file was written.
bool process_predates(pid_t process, const timespec& time);
