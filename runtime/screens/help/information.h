// Texts of the information window.
#pragma once

#include <span>
#include <string>
#include <string_view>

// Of a version that is a "$Header:" line only the revision.
std::string shown_version(std::string_view version);
