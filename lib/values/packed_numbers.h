// Packed fields that are read and written again and again. Their digits lie two to a byte behind an exponent,
// and taking them apart takes longer than a calculation. So what the bytes of such a field mean is kept
// beside it: whoever finds the same bytes there again has the number at once.
#pragma once

#include <cmath>
#include <cstdint>

#include "lib/bytes.h"
#include "lib/values/field_desc.h"

// Up to eight pairs of digits are handled side by side in one word. They are read in the pieces that they are
// written in: a processor waits long for a load that is wider than the store before it.
inline constexpr int pairs_in_word = 8;

inline std::uint64_t read_word(const std::uint8_t* pairs, int count) {
    if (count & 8) return get_be64(pairs);
    std::uint64_t word = 0;
    if (count & 4) word = get_be32(pairs), pairs += 4;
    if (count & 2) word = word << 16 | get_be16(pairs), pairs += 2;
    if (count & 1) word = word << 8 | *pairs;
    return word;
}

inline void write_word(std::uint64_t word, std::uint8_t* pairs, int count) {
    if (count & 8) return put_be64(pairs, word);
    pairs += count;
    if (count & 1) *--pairs = static_cast<std::uint8_t>(word), word >>= 8;
    if (count & 2) put_be16(pairs -= 2, static_cast<std::uint16_t>(word)), word >>= 16;
    if (count & 4) put_be32(pairs - 4, static_cast<std::uint32_t>(word));
}

class packed_field {
  public:
    packed_field() = default;
    explicit packed_field(field_desc form);  // of up to `pairs_in_word` pairs

    double load(const std::uint8_t* field) {
        if (field[0] == lead && read_word(field + 1, pairs) == word) [[likely]]
            return value;
        return load_unknown(field);
    }
    void store(double number, std::uint8_t* field);

  private:
    double load_unknown(const std::uint8_t* field);
    void store_rare(double number, std::uint8_t* field);
    void store_long(double number, std::uint8_t* field);
    void store_digits(std::int64_t digits, double number, std::uint8_t* field);
    void move_range(double magnitude);

    // As last read or written.
    double value = 0;
    std::uint64_t word = 0;
    std::uint8_t lead = 0xC0;

    field_desc desc = 0;
    int pairs = 0;
    // Numbers with so many pairs before the decimal point lie from `first` to below `end`.
    int exponent = 0;
    double first = 0, end = 1, power = 1;
};
