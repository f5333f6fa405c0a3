// Texts of the information window.
#pragma once

#include <span>
#include <string>
#include <string_view>

// " 1) first  2) second", ending in " ..." where the rest doesn't fit into `size` characters.
std::string fmt_param_list(std::span<const std::string> parameters, std::size_t size);
// Of a version that is a "$Header:" line only the revision.
std::string shown_version(std::string_view version);
