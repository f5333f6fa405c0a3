// Classes and cases of single characters. They know ASCII only, whatever the locale: other bytes are data.
#pragma once

constexpr bool is_digit(char c) {
    return c >= '0' && c <= '9';
}

constexpr bool is_below_blank(char c) {
    return static_cast<unsigned char>(c) < ' ';
}

constexpr char upper_letter(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

constexpr char lower_letter(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}
