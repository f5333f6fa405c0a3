// Texts from one character code to another.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// Nothing when a code isn't known. What has no letter there becomes '?'.
std::optional<std::string> converted_text(std::string text, const std::string& from, const char* to);

// To the data of mode S, Latin-1 and the euro sign. What that lacks becomes a near letter, as '-' for a dash,
// or '?'.
std::string in_single_bytes(std::string_view utf_8);
