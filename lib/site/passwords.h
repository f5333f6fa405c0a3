// Users' passwords as password_file.h keeps them: ten letters and digits, three of them the salt. The form is
// weak (35 bits, made from the first 14 characters), and fixed by the files that sites have.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

inline constexpr std::size_t longest_password = 38;

int zor_encrypt_seed();  // 15 bits, others at each call: a salt, or the seed of a log-in
std::string zor_pwd_encrypt(int salt, std::string_view password);
// 0 when the password gives the stored form, else -1. What is no such form matches nothing.
int zor_pwd_cmp(std::string_view password, std::string_view stored);
