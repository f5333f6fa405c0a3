// Two names can lead to one file.
#pragma once

#include <string>

// The path that all of them share: a folder's name may be a link, or the file's with its driver's extension.
std::string without_links(const std::string& path, char file_type);
