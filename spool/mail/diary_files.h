// Opening and reading the files of mail. In "diary" everybody may put links, pipes and endless files, and
// make the folder of a user who has none yet. What lies in a user's folder counts only if it is his own, or
// root's, who may have restored it; if it has a second name, it is closed to others first.
#pragma once

#include <sys/types.h>

#include <string>

#include "lib/descriptor.h"

enum class list_scope { everybody, own };  // the public files in "diary", or those in the user's folder there
std::string mail_list_directory(list_scope scope);  // ends in '/'
bool belongs_to_user(const std::string& path);      // itself, if it is a link

// As `open_regular`; EACCES for what doesn't count.
file_descriptor open_mail_file(const std::string& path, int flags, mode_t mode = 0600);

bool read_rest(int file, std::string& bytes);  // appends all from where the file stands
// These are for lists, news and notes: a file beyond all use gives EFBIG.
bool read_shared(int file, std::string& bytes, off_t longest = 1 << 24);
bool read_shared(const std::string& path, std::string& bytes, off_t longest = 1 << 24);
