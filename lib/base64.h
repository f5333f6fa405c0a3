// Standard base64, without line breaks.
#pragma once

#include <string>
#include <string_view>

std::string base64_encode(std::string_view bytes);
// Up to the first '='; blanks are skipped. A last group of two or three characters gives one or two bytes.
// Other characters outside the alphabet spoil their group and nothing else.
std::string base64_decode(std::string_view text);
