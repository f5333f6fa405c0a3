// Temporary files in folders where others may write, too.
#pragma once

#include <string>
#include <string_view>

#include "lib/descriptor.h"

// Makes a file of mode 0600 with a fresh name. By that name somebody else's may lie there a moment later, or
// a link into the user's own files, so only the descriptor leads to it. An empty directory stands for the
// process's private one.
file_descriptor create_tmp_file(std::string& name, const std::string& directory, std::string_view suffix);
