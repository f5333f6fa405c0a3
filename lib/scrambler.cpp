// A wheel machine: six pin wheels set by the key turn at each character and choose, through a drum of lugs,
// by how much the mirrored alphabet is displaced. A mirror undoes itself, so the same call scrambles and
// unscrambles.
//
// Every constant here is part of stored files: a changed one makes them unreadable.
#include "lib/scrambler.h"

#include <array>
#include <cstdint>

#include "lib/text.h"

namespace {

constexpr std::size_t key_bytes = 130;
constexpr std::array<std::uint8_t, 2> key_start = {0x35, 0x6A};
constexpr std::size_t wheels = 6;
constexpr std::array<std::size_t, wheels> wheel_lengths = {31, 29, 27, 26, 25, 23};
constexpr std::size_t bars = 27;
constexpr std::array<std::uint8_t, 28> lug_patterns = {
    0x01, 0x02, 0x04, 0x08, 0x10, 0x20, 0x03, 0x0C, 0x30, 0x05, 0x0A, 0x14, 0x28, 0x11,
    0x22, 0x09, 0x12, 0x24, 0x21, 0x18, 0x06, 0x00, 0x02, 0x10, 0x04, 0x20, 0x01, 0x08};

struct machine {
    std::array<std::array<bool, wheel_lengths[0]>, wheels> pins = {};
    std::array<std::uint8_t, bars> lugs = {};
    std::size_t position = 0;

    explicit machine(std::string_view key_text) {
        std::array<std::uint8_t, key_bytes> key = {};
        std::size_t length = 0;
        for (std::uint8_t byte : key_start) key[length++] = byte;
        for (char c : key_text.substr(0, key_bytes - length)) key[length++] = static_cast<std::uint8_t>(c);
        for (std::size_t i = length; i < key_bytes; ++i) key[i] = key[i - 1] ^ key[i - length];

        std::size_t bit = 0;  // seven of each byte, the lowest first
        for (std::size_t wheel = 0; wheel < wheels; ++wheel)
            for (std::size_t pin = 0; pin < wheel_lengths[wheel]; ++pin, ++bit)
                pins[wheel][pin] = key[bit / 7] >> bit % 7 & 1;
        for (std::size_t bar = 0; bar < bars; ++bar) lugs[bar] = lug_patterns[key[bar] % lug_patterns.size()];
    }

    // The displacement for the next character.
    int turn() {
        unsigned mask = 0;
        for (std::size_t wheel = 0; wheel < wheels; ++wheel)
            mask |= static_cast<unsigned>(pins[wheel][position % wheel_lengths[wheel]]) << wheel;
        ++position;
        int displacement = 0;
        for (std::uint8_t lug : lugs) displacement += (lug & mask) != 0;
        return displacement % 26;
    }
};

}  // namespace

static bool stays(int c) {
    return c == '\t' || c == '\n' || c == ' ' || c == '\0';
}

// Mirrors the lower-case letters onto themselves and all other bytes onto the others.
static int reflect(int c, int displacement) {
    const bool is_letter = c >= 'a' && c <= 'z';
    int result = ('a' + 'z' + displacement - c) & 0xFF;
    if (is_letter && result > 'z') result -= 26;
    if (c > 'z' && result >= 'a' && result <= 'z') result += 26;
    return stays(result) ? c : result;
}

std::string txt_encrypt(std::string_view key, std::string_view text) {
    machine wheel_machine(key);
    std::string result;
    result.reserve(text.size());
    for (char c : text) {
        const int displacement = wheel_machine.turn();
        const int byte = static_cast<std::uint8_t>(c);
        result += static_cast<char>(stays(byte) ? byte : reflect(byte, displacement));
    }
    return result;
}

std::string zor_text_encrypt(int number, std::string_view text) {
    const unsigned low = static_cast<unsigned>(number) & 0xFFFF;
    return txt_encrypt(text_format("T%u%xv", low, low), text);
}
