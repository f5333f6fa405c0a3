// Keeps short texts in the system's own files from casual reading. Scrambling a scrambled text with the same
// key gives the first text back. It is no protection against anyone who looks for the key.
#pragma once

#include <string>
#include <string_view>

std::string txt_encrypt(std::string_view key, std::string_view text);
// The same under a key made from a number, of which the low 16 bits count.
std::string zor_text_encrypt(int number, std::string_view text);
