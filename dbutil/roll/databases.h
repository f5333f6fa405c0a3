// Where a file that the log names is on this machine, and whether zorroll may touch it there.
#pragma once

#include <optional>
#include <string>

// The name after the options -d, -s and -p; none when the file is not one of those wanted.
std::optional<std::string> check_path(const std::string& name);

// Files there come and go with their programs, and are never touched.
bool is_in_temporary_directory(const std::string& path);

// Whether the file's database is locked, so that nobody else works in it. A mirror locks it; the scan at the
// system's start doesn't ask. The operator is told of each that is not.
bool check_db(const std::string& path);

// Whoever may write a log, or the settings that name it, decides which files a recovery changes. So does who
// can exchange a folder on the way to such a file. So a scan, which nobody watches, changes only those that
// all of these people may write themselves.
void note_writers_of_log(const std::string& log, const std::string& settings);
bool may_all_change(int file, const std::string& path);
// Whether a part of a file belongs to a database of this log, or to none and is shared. An old log, a copy of
// one, or one that came in an archive would undo in a private file what was committed there, or in the
// system's own where the super-user has it.
bool is_business_of_log(const std::string& path);

// The full name of the log that the control file of the current directory names, or an empty one.
std::string log_of_current_directory();
