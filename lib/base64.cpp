/*
 * Converts between bytes and base64 text by moving bits through an integer: encoding takes up to
 * three bytes at a time, decoding shifts in six bits per character and takes out a byte once eight
 * are there.
 */
#include "lib/base64.h"

#include <algorithm>
#include <cstdint>

constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::string base64_encode(std::string_view bytes) {
    std::string text((bytes.size() + 2) / 3 * 4, '=');
    for (std::size_t from = 0, to = 0; from < bytes.size(); from += 3, to += 4) {
        const std::size_t count = std::min<std::size_t>(bytes.size() - from, 3);
        std::uint32_t group = 0;
        for (std::size_t i = 0; i < count; i++)
            group |= std::uint32_t{static_cast<unsigned char>(bytes[from + i])} << (16 - 8 * i);
        // One byte needs two characters, two need three; the rest of the four stay '=' from the
        // start.
        for (std::size_t i = 0; i <= count; i++) text[to + i] = alphabet[group >> (18 - 6 * i) & 0x3F];
    }
    return text;
}

std::string base64_decode(std::string_view text) {
    std::string bytes;
    std::uint32_t bits = 0;
    int bit_count = 0;
    for (const char character : text.substr(0, text.find('='))) {
        if (character == ' ') continue;
        // For a character outside the alphabet, find gives npos, whose low six bits are 63.
        bits = bits << 6 | static_cast<std::uint32_t>(alphabet.find(character) & 0x3F);
        bit_count += 6;
        if (bit_count < 8) continue;
        bit_count -= 8;
        bytes += static_cast<char>(bits >> bit_count);
    }
    return bytes;
}
