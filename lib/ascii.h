// Classes and cases of characters. They know ASCII only, whatever the locale: other bytes are data.
#pragma once

#include <string_view>

constexpr bool is_digit(char c) {
    return c >= '0' && c <= '9';
}
// Removes the digits at the start of a text.
constexpr std::string_view take_digits(std::string_view& text) {
    const std::string_view digits = text.substr(0, text.find_first_not_of("0123456789"));
    text.remove_prefix(digits.size());
    return digits;
}

constexpr bool is_below_blank(char c) {
    return static_cast<unsigned char>(c) < ' ';
}

constexpr bool is_control(char c) {
    return is_below_blank(c) || c == '\x7F';
}

constexpr bool is_ascii(std::string_view text) {
    for (const char c : text)
        if (c & 0x80) return false;
    return true;
}

constexpr char upper_letter(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

constexpr char lower_letter(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}
