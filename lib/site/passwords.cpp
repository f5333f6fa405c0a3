// Every constant here is part of the stored passwords: a changed one locks all users out.
#include "lib/site/passwords.h"

#include <array>
#include <ctime>

constexpr std::string_view alphabet = "q7GdZ2mKxT0bRw5NjEu9HaVo3LyCf8PsXi1DnWk6BtMz4QeYgJrUcAvFlShOpI";
constexpr unsigned letters = 62;
static_assert(alphabet.size() == letters);

constexpr std::size_t counted = 14, stored_length = 10;
constexpr unsigned piece = 0x1F, salt_bits = 0x7FFF;
constexpr unsigned first_filler = 11, mix_addend = 0x2B7;
constexpr unsigned third_rotation = 17, fourth_rotation = 41, seventh_rotation = 29;
constexpr std::size_t salt_low = 3, salt_middle = 5, salt_high = 8;  // places in the stored form

static unsigned mapped(unsigned value, unsigned rotation) {
    return static_cast<unsigned char>(alphabet[(value + rotation) % letters]);
}

// What `mapped` was given; -1 for a stranger.
static int unmapped(char letter, unsigned rotation) {
    const std::size_t place = alphabet.find(letter);
    return place == alphabet.npos ? -1 : static_cast<int>((place + letters - rotation % letters) % letters);
}

static unsigned rotation_of_salt(unsigned low_piece) {
    return 2 * low_piece + 1;
}

namespace {

struct mixes {
    unsigned all, odd, sum, chain, early;
};

}  // namespace

static mixes mix(unsigned salt, unsigned rotation, std::string_view password) {
    std::array<unsigned, counted> c{};
    unsigned filler = first_filler;
    for (std::size_t i = 0; i < counted; ++i)
        c[i] = i < password.size() ? static_cast<unsigned char>(password[i]) : mapped(salt, filler++);

    mixes made{.all = salt & 0xFF,
               .odd = salt >> 8,
               .sum = salt >> 3,
               .chain = mapped(c[0], rotation) + (salt >> 2),
               .early = ((c[1] << 3) ^ (c[2] << 2) ^ (c[3] << 1) ^ c[4] ^ (salt >> 6)) + mix_addend};
    for (std::size_t i = 0; i < counted; ++i) {
        made.all ^= c[i];
        made.sum += c[i];
        if (i % 2 == 0) made.odd ^= mapped(c[i], rotation);
    }
    for (std::size_t i = 1; i < 11; i += 2)
        made.chain = ((made.chain ^ mapped(c[i], rotation)) * 5 + mapped(c[i + 1], rotation)) & 0xFFFF;
    made.chain ^= mapped(c[11], rotation);
    return made;
}

int zor_encrypt_seed() {
    constexpr unsigned step = 7919;
    static unsigned counter = 0;
    const unsigned sum = static_cast<unsigned>(std::time(nullptr)) + counter;
    counter += step;
    return static_cast<int>((sum & piece) << 10 | (sum >> 5 & piece) | (sum >> 10 & piece) << 5);
}

std::string zor_pwd_encrypt(int given_salt, std::string_view password) {
    const unsigned salt = static_cast<unsigned>(given_salt) & salt_bits;
    const unsigned rotation = salt >> 4 & 0x3F, salt_rotation = rotation_of_salt(salt & piece);
    const mixes m = mix(salt, rotation, password);
    const struct {
        unsigned value, rotation;
    } pieces[stored_length] = {
        {m.all, rotation},           {m.odd, rotation},
        {m.sum, third_rotation},     {salt, fourth_rotation},
        {m.chain, rotation},         {salt >> 5, salt_rotation},
        {m.early, seventh_rotation}, {(m.all >> 5 & 7) | ((m.sum >> 5) ^ (m.odd >> 5)) << 3, rotation},
        {salt >> 10, salt_rotation}, {(m.chain >> 5) ^ (m.chain >> 10) ^ (m.early >> 5), rotation},
    };
    std::string stored;
    for (const auto& one : pieces) stored += static_cast<char>(mapped(one.value & piece, one.rotation));
    return stored;
}

int zor_pwd_cmp(std::string_view password, std::string_view stored) {
    if (stored.size() != stored_length) return -1;
    const int low = unmapped(stored[salt_low], fourth_rotation);
    if (low < 0) return -1;
    const unsigned rotation = rotation_of_salt(static_cast<unsigned>(low));
    const int middle = unmapped(stored[salt_middle], rotation), high = unmapped(stored[salt_high], rotation);
    if (middle < 0 || high < 0) return -1;
    return zor_pwd_encrypt(low | middle << 5 | high << 10, password) == stored ? 0 : -1;
}
