// Processes that files and locks name by their ids, and whom to ask about a file that is in the way.
#pragma once

#include <sys/types.h>

#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "lib/descriptor.h"

// The process runs, and did so already at that time, such as when the file was written. Ids come round.
bool process_predates(pid_t process, const timespec& time);

// A process that is held before it is looked at is still that one when it gets a signal: its number may be
// another's by then. Closed when there is none.
file_descriptor hold_process(pid_t process);
bool signal_held(const file_descriptor& process, int signal_number);  // false with `errno` set

// What the system tells of a process behind a word such as "Uid:"; empty when there is none, or it is hidden.
std::string status_of_process(pid_t process, std::string_view word);
// Who has started it; none when there is no such process, or the system hides it. Its folder in /proc tells
// less: a program that its user may not read has that from the super-user.
std::optional<uid_t> owner_of_process(pid_t process);
// " (ann, pts/3, process 4711)": whom to ask, and what an operator may end. Without a session only the
// owner's name stands there, and nothing for 0, an unknown process.
std::string name_of_process(pid_t process);
// " (ann)": whose the file is, itself if it is a link; nothing when there is none.
std::string name_of_owner(const std::string& path);
std::string login_name(uid_t user);  // his number when he has no name
