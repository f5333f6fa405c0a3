// Numbers are rounded in one place and divided by whole powers of ten, once: these lines decide what amounts
// are stored as.
#include "lib/values/stored_values.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "lib/bytes.h"
#include "lib/values/number_tables.h"
#include "lib/values/packed_numbers.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"

// From here on a double no longer fits an unsigned 64-bit integer. Converting it anyway is
// undefined in C++, so the size is tested first.
constexpr double two_to_64 = 18446744073709551616.0;
constexpr double most_exact = 2e15;  // up to here the error of a decimal amount is less than a half
// Lead byte of a packed field: the top bit marks a number that isn't negative, the rest is 64 plus
// the pairs before the decimal point. 0xC0 has no such pairs and is also how zero begins.
constexpr std::uint8_t zero_exponent = 0xC0;
constexpr int enough_pairs = 9;  // that a 64-bit integer holds, more than a double tells apart
constexpr int most_pairs = 19;   // that a 128-bit integer holds
constexpr auto exact_powers = [] {
    std::array<exact_integer, 2 * most_pairs + 1> table{};
    for (int n = 0; n <= 2 * most_pairs; ++n) table[n] = exact_power_of_ten(n);
    return table;
}();

// Bytes of a binary field by its count of digits, decimals included.
constexpr auto binary_widths = [] {
    std::array<std::uint8_t, 64> table{};
    for (int digits = 0; digits < 64; ++digits)
        table[digits] = digits <= 4 ? 2 : digits <= 8 ? 4 : digits <= 13 ? 6 : 8;
    return table;
}();

static int all_digits(field_desc desc) {
    return integer_digits(desc) + decimals(desc);
}

// Each side of the decimal point is rounded up to whole pairs by itself, so that the point falls
// between two bytes: 3 digits and 1 decimal take 2 + 1 = 3 pairs, though four digits would fit
// into 2.
static int digit_pairs(field_desc desc) {
    return (integer_digits(desc) + 1) / 2 + (decimals(desc) + 1) / 2;
}

// Doubles hold 53 bits: the rest is cut, not rounded.
static double cut_to_double(std::int64_t value) {
    // Negated as unsigned, because the lowest 64-bit integer has no positive counterpart in the
    // signed type.
    std::uint64_t magnitude =
        value < 0 ? 0 - static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value);
    // With n leading zero bits the number has 11 - n bits more than 53. For 2^53 + 3 that is one
    // bit; clearing it leaves 2^53 + 2, where a plain conversion would round to 2^53 + 4.
    if (const int excess = 11 - std::countl_zero(magnitude); excess > 0)
        magnitude &= ~std::uint64_t{0} << excess;
    const double result = static_cast<double>(magnitude);
    return value < 0 ? -result : result;
}

// Gives the integer as stored, most significant byte first; `get_val` puts in the decimal point.
// Eight bytes are read as signed, whatever the descriptor says.
static double get_binary(const std::uint8_t* field, field_desc desc) {
    const bool with_sign = desc & fd_signed;
    switch (binary_widths[all_digits(desc)]) {
        case 2: return with_sign ? static_cast<std::int16_t>(get_be16(field)) : get_be16(field);
        case 4:
            if (with_sign) return static_cast<std::int32_t>(get_be32(field));
            return get_be32(field);
        case 6: {
            const std::uint64_t value = std::uint64_t{get_be16(field)} << 32 | get_be32(field + 2);
            if (!with_sign) return static_cast<double>(value);
            // Moved to the top of the word, the sign bit of the six bytes becomes the word's own,
            // and the shift back copies it down.
            return static_cast<double>(static_cast<std::int64_t>(value << 16) >> 16);
        }
        default: return cut_to_double(static_cast<std::int64_t>(get_be64(field)));
    }
}

// Only the low four bits of a character count, so a blank reads as 0: " 1 5" gives 105.
static double get_digits(const std::uint8_t* field, field_desc desc) {
    const std::uint8_t* const end = field + all_digits(desc);
    if (field == end) return 0;
    const bool minus = *field == '-';
    // Two signs are understood: a leading minus, or a bit of 0xC0 in the last character, which the
    // plain digits 0x30 to 0x39 leave clear. In an unsigned field neither makes the number
    // negative.
    const bool negative = desc & fd_signed && (minus || end[-1] & 0xC0);
    double value = 0;
    for (field += minus; field < end;) {
        std::uint64_t part = 0;
        // Eighteen digits at a time fit 64 bits; the parts of a longer field are joined as
        // doubles.
        const std::uint8_t* const part_end = std::min(end, field + 18);
        const auto places = part_end - field;
        while (field < part_end) part = part * 10 + (*field++ & 0x0F);
        value = value * powers_of_ten[places] + static_cast<double>(part);
    }
    return negative && value != 0 ? -value : value;
}

// 100^0 to 100^9.
constexpr auto powers_of_hundred = [] {
    std::array<std::uint64_t, enough_pairs + 1> table{};
    for (int n = 0; n <= enough_pairs; ++n) table[n] = static_cast<std::uint64_t>(exact_power_of_ten(2 * n));
    return table;
}();

// Joins neighbours in three steps, across the whole word at once: pairs to four digits, those to
// eight, those to sixteen. The bytes 01 17 2D are 1, 23 and 45; they become 1 and 2345, then
// 12345.
static std::uint64_t digits_of_word(std::uint64_t pairs) {
    const std::uint64_t fours = (pairs >> 8 & 0x00FF00FF00FF00FF) * 100 + (pairs & 0x00FF00FF00FF00FF);
    const std::uint64_t eights = (fours >> 16 & 0x0000FFFF0000FFFF) * 10000 + (fours & 0x0000FFFF0000FFFF);
    return (eights >> 32) * 100000000 + (eights & 0xFFFFFFFF);
}

// Eight digits as four pairs. A multiplication moves what is too much for one part of the word to the next.
static std::uint32_t four_pairs(std::uint32_t digits) {
    // For each 10000 taken from the low half, one is added to the high half: 12345678 becomes 1234
    // and 5678.
    const std::uint64_t fours = digits + digits / 10000 * ((std::uint64_t{1} << 32) - 10000);
    // 5243 / 2^19 is just above 1 / 100, close enough for numbers below 10000. The mask drops what
    // the shift brings down from the high half.
    const std::uint64_t hundreds = fours * 5243 >> 19 & 0x0000007F0000007F;  // each divided by 100
    // In each half the hundreds now count 256 instead of 100, so 1234 becomes the bytes 12 and 34.
    // The last line moves the halves together: 0C 22 38 4E for 12345678.
    const std::uint64_t pairs = fours + hundreds * (256 - 100);
    return static_cast<std::uint32_t>(pairs >> 16 | pairs);
}

// The number must be below 10^16, so that each half has the eight digits that `four_pairs` can
// take.
static std::uint64_t word_of_digits(std::uint64_t digits) {
    return std::uint64_t{four_pairs(static_cast<std::uint32_t>(digits / 100000000))} << 32 |
           four_pairs(static_cast<std::uint32_t>(digits % 100000000));
}

// So many pairs as an integer. Those of a negative number are stored as what they lack to 99.
static inline std::int64_t pairs_from(const std::uint8_t* first, int count, bool positive) {
    // At most nine pairs may be asked for, as `powers_of_hundred` ends there.
    std::uint64_t digits = digits_of_word(read_word(first, std::min(count, pairs_in_word)));
    if (count > pairs_in_word) digits = digits * 100 + first[pairs_in_word];
    // The pairs 98 76 54 of a negative number give 987654 - 999999 = -12345.
    return static_cast<std::int64_t>(positive ? digits : digits - (powers_of_hundred[count] - 1));
}

// More digits than a double holds: without the zeros behind it, an amount is exact all the same.
[[gnu::noinline]] static double get_long_packed(const std::uint8_t* field, int pairs, int exponent,
                                                bool positive) {
    // Leading pairs without a digit of worth, 0 or 99 by the sign, would use up the nine that can
    // be read. The last pair is kept in any case.
    int first = 1;
    while (first < pairs && field[first] == (positive ? 0 : 99)) ++first;
    const int count = std::min(pairs + 1 - first, enough_pairs);
    std::int64_t digits = pairs_from(field + first, count, positive);
    // Decimal places up to the last pair read; below zero when that pair still lies before the
    // point.
    int places = 2 * (first - 1 + count - exponent);
    // In 9 pairs with exponent 2, 123.45 is read as 12345 and twelve zeros, with 14 places.
    // Without the zeros it is 12345 with 2 places.
    for (; digits != 0 && digits % 10 == 0; --places) digits /= 10;
    auto value = static_cast<double>(digits);
    scale(value, -places);
    return value;
}

static double get_packed(const std::uint8_t* field, field_desc desc) {
    if (field[0] == 0) return 0;  // never set, in files of earlier releases
    const bool positive = field[0] & 0x80;
    const int pairs = digit_pairs(desc);
    // A negative number has its lead byte complemented: 0xC2 and 0x3D both mean two pairs before
    // the point. The bound keeps `places` from falling below zero.
    const int exponent = std::min(positive ? (field[0] & 0x7F) - 64 : 63 - (field[0] & 0x7F), pairs);
    const int places = 2 * (pairs - exponent);
    if (pairs > 8 || places > 38) return get_long_packed(field, pairs, exponent, positive);
    // C2 01 17 2D has 3 pairs and exponent 2, so 2 places: 12345 / 100 = 123.45.
    return static_cast<double>(pairs_from(field + 1, pairs, positive)) / powers_of_ten[places];
}

// To the nearest integer; 0 from 2^64.
static inline std::uint64_t nearest(double value) {
    const auto whole = static_cast<std::int64_t>(value);
    return static_cast<std::uint64_t>(whole + rounds_up(value, static_cast<double>(whole)));
}
// From 2^63 on the signed conversion in `nearest` would overflow, but doubles of that size have no
// fraction, so a cast is enough. NaN fails both comparisons and gives 0.
[[gnu::noinline]] static std::uint64_t nearest_to_large(double value) {
    if (value < two_to_64 / 2) return nearest(value);
    return value < two_to_64 ? static_cast<std::uint64_t>(value) : 0;
}
static inline std::uint64_t rounded(double value) {
    return value < coarse_from ? nearest(value) : nearest_to_large(value);
}

static void put_binary(double value, field_desc desc, std::uint8_t* field) {
    const double scaled = std::fabs(value) * powers_of_ten[decimals(desc)];
    std::uint64_t stored = rounded(scaled);
    // The sign comes after the rounding, so that both signs round alike.
    if (value < 0 && desc & fd_signed) stored = 0 - stored;
    // Narrow fields keep the low bytes: 70000 is 0x11170 and leaves 1170 in two bytes.
    switch (binary_widths[all_digits(desc)]) {
        case 2: put_be16(field, static_cast<std::uint16_t>(stored)); break;
        case 4: put_be32(field, static_cast<std::uint32_t>(stored)); break;
        case 6:
            put_be16(field, static_cast<std::uint16_t>(stored >> 32));
            put_be32(field + 2, static_cast<std::uint32_t>(stored));
            break;
        default: put_be64(field, stored);
    }
}

// The field holds the value itself; its decimals only count towards the choice between four and
// eight bytes.
static void put_float(double value, field_desc desc, std::uint8_t* field) {
    value += 0.0;  // a negative zero would be another key than zero
    if (all_digits(desc) <= 6)
        put_be32(field, std::bit_cast<std::uint32_t>(static_cast<float>(value)));
    else
        put_be64(field, std::bit_cast<std::uint64_t>(value));
}

template <class integer>
static void write_digits(integer value, std::uint8_t* field, int count) {
    // Filled from the right, so leading digits without room are lost: 123456 in four places is
    // 3456.
    while (count > 0) {
        field[--count] = static_cast<std::uint8_t>('0' + value % 10);
        value /= 10;
    }
}

static void put_digits(double value, field_desc desc, std::uint8_t* field) {
    const int count = all_digits(desc);
    if (count == 0) return;
    const double scaled = std::fabs(value) * powers_of_ten[decimals(desc)];
    // From 2^64 on the wider integer is used, and `fmod` keeps the last 38 digits for it. Infinity
    // and NaN are stored as zeros.
    if (scaled < two_to_64)
        write_digits(rounded(scaled), field, count);
    else
        write_digits(
            static_cast<exact_integer>(std::isfinite(scaled) ? std::fmod(scaled, powers_of_ten[38]) : 0),
            field, count);
    // Judged by the digits written, as rounding or cutting may have left nothing: -0.001 with two
    // decimals is 0000 and gets no sign.
    const bool is_zero = std::all_of(field, field + count, [](std::uint8_t digit) { return digit == '0'; });
    // Turns a last digit 2 from 0x32 into 0xF2, which `get_digits` takes for a minus.
    if (value < 0 && desc & fd_signed && !is_zero) field[count - 1] |= 0xF0;
}

template <class integer>
static void write_pairs(integer value, std::uint8_t* pairs, int count, bool negative) {
    constexpr std::uint64_t full_word = powers_of_hundred[pairs_in_word];
    // The leading pairs are written first, by a call with the quotient. The remainder is below
    // 10^16, as `word_of_digits` needs.
    if (count > pairs_in_word) {
        const int before = count - pairs_in_word;
        write_pairs(static_cast<integer>(value / full_word), pairs, before, negative);
        value %= full_word;
        pairs += before;
        count = pairs_in_word;
    }
    const std::uint64_t word = word_of_digits(static_cast<std::uint64_t>(value));
    // 0x63 is 99, and no pair is larger, so the subtraction never borrows from a neighbour.
    write_word(negative ? 0x6363636363636363 - word : word, pairs, count);
}

// The digits of a number with more decimal places than a double holds: behind an amount with the field's own
// decimals they are zeros, not the error of its double.
[[gnu::noinline]] static exact_integer long_digits(double magnitude, int places, int own_places) {
    const double amount = magnitude * powers_of_ten[own_places];
    if (places >= own_places && amount < most_exact) {
        const std::uint64_t whole = rounded(amount);
        // The double stands for an amount if dividing the rounded integer gives it back. 123.45
        // with 14 places then becomes exactly 12345 * 10^12.
        if (static_cast<double>(whole) / powers_of_ten[own_places] == magnitude)
            return whole * exact_powers[places - own_places];
    }
    const double scaled = magnitude * powers_of_ten[places];
    return scaled < two_to_64 ? rounded(scaled) : static_cast<exact_integer>(scaled);
}

// `integer` holds the digits of all pairs.
template <class integer>
static void put_packed(double value, field_desc desc, std::uint8_t* field) {
    const int width = digit_pairs(desc), pairs = std::min(width, most_pairs);
    const double magnitude = std::fabs(value);
    int exponent = 0;  // pairs before the decimal point
    while (exponent <= pairs && magnitude >= powers_of_ten[2 * exponent]) ++exponent;
    integer digits = 0;  // also for what is too large
    // The loop ends at `pairs` + 1 for a number too large, and at 0 for NaN, which fails every
    // comparison. Both leave the digits at zero.
    if (exponent <= pairs && !std::isnan(value)) {
        // 123.45 in 3 pairs has 2 before the point, hence 2 places and the digits 12345.
        const int places = 2 * (pairs - exponent);
        const double scaled = magnitude * powers_of_ten[places];
        digits = scaled < most_exact ? rounded(scaled)
                                     : static_cast<integer>(long_digits(magnitude, places, decimals(desc)));
        // In 2 pairs 99.999 gives 10000, which becomes 100 with exponent 2. For 9999.99 there is
        // no further pair, and zero is stored.
        if (digits >= static_cast<integer>(exact_powers[2 * pairs]))  // 99.999 has become 100: a pair more
            digits = ++exponent > pairs ? 0 : digits / 100;
    }
    if (digits == 0) exponent = 0;
    const bool negative = value < 0 && desc & fd_signed && digits != 0;
    // 63 - exponent is the complement of 0xC0 + exponent. As the pairs are complemented too,
    // fields of one form compare byte by byte in the order of their numbers.
    field[0] = static_cast<std::uint8_t>(negative ? 63 - exponent : zero_exponent + exponent);
    write_pairs(digits, field + 1, pairs, negative);
    if (width > pairs)
        std::memset(field + 1 + pairs, negative ? 99 : 0, static_cast<std::size_t>(width - pairs));
}

// Nines in every digit, written as they are: the double next to sixteen nines already has seventeen digits.
static void put_nines(field_desc desc, std::uint8_t* field, bool negative) {
    if (desc & fd_digits) {
        const int count = all_digits(desc);
        std::memset(field, '9', static_cast<std::size_t>(count));
        if (negative && count > 0) field[count - 1] |= 0xF0;
        return;
    }
    const int pairs = digit_pairs(desc), exponent = (integer_digits(desc) + 1) / 2;
    std::memset(field + 1, negative ? 0 : 99, static_cast<std::size_t>(pairs));
    // An odd count of digits leaves half a pair empty, at the front 09 and at the back 90:
    // 9999.999 with 4 and 3 digits is C2 63 63 63 5A.
    if (integer_digits(desc) % 2) field[1] = negative ? 90 : 9;
    if (decimals(desc) % 2) field[pairs] = negative ? 9 : 90;
    field[0] = static_cast<std::uint8_t>(pairs == 0 ? zero_exponent
                                         : negative ? 63 - exponent
                                                    : zero_exponent + exponent);
}

// The value furthest from zero that the digits of a binary or floating field show.
static double largest(field_desc desc) {
    int digits = all_digits(desc);
    // Even the narrowest binary field has two bytes, which serve four digits: with three digits
    // the end is 9999.
    if (desc & fd_binary) digits = std::max(digits, 4);
    return largest_of_digits[std::min(digits, 18)] / powers_of_ten[decimals(desc)];
}

static bool has_digits(field_desc desc) {
    return !(desc & fd_binary) && (desc & fd_digits || (desc & fd_packed && !(desc & fd_float)));
}

// The first kind that matches wins, in the same order as in `store_val`. Floating and packed
// fields carry their own decimal point and return early; binary and digit fields are divided at
// the end.
void get_val(const std::uint8_t* field, field_desc desc, double& value) {
    if (desc & fd_binary) {
        value = get_binary(field, desc);
    } else if (desc & fd_digits) {
        value = get_digits(field, desc);
    } else if (desc & fd_float) {
        value = all_digits(desc) <= 6 ? std::bit_cast<float>(get_be32(field))
                                      : std::bit_cast<double>(get_be64(field));
        return;
    } else if (desc & fd_packed) {
        value = get_packed(field, desc);
        return;
    } else {
        return;
    }
    if (const int places = decimals(desc)) value /= powers_of_ten[places];
}

// Nine pairs are 18 digits and fit 64 bits; wider packed fields need the larger integer.
void store_val(double value, field_desc desc, std::uint8_t* field) {
    if (desc & fd_binary)
        put_binary(value, desc, field);
    else if (desc & fd_digits)
        put_digits(value, desc, field);
    else if (desc & fd_float)
        put_float(value, desc, field);
    else if (desc & fd_packed)
        digit_pairs(desc) <= enough_pairs ? put_packed<std::uint64_t>(value, desc, field)
                                          : put_packed<exact_integer>(value, desc, field);
}

// Made for at most eight pairs, as they are kept in one 64-bit word.
packed_field::packed_field(field_desc form) : desc(form), pairs(digit_pairs(form)) {
    power = powers_of_ten[2 * pairs];
}

// `lead` and `word` are the field's bytes and `value` is what they mean. Whoever writes the field
// must leave the three in step.
double packed_field::load_unknown(const std::uint8_t* field) {
    lead = field[0];
    word = read_word(field + 1, pairs);
    return value = get_packed(field, desc);
}

// Reading back gives what the field really holds, such as 0 for a number too large.
[[gnu::noinline]] void packed_field::store_rare(double number, std::uint8_t* field) {
    put_packed<std::uint64_t>(number, desc, field);
    load_unknown(field);
}

// Finds the range of numbers that share an exponent: 123.45 gives 2, hence 100 up to 10000, and
// with 3 pairs the power 100. Further numbers in that range need no search. One too large still
// lies at or above `end` afterwards, which `store` tests.
[[gnu::noinline]] void packed_field::move_range(double magnitude) {
    exponent = 0;
    while (exponent < pairs && magnitude >= powers_of_ten[2 * exponent]) ++exponent;
    first = exponent == 0 ? 0 : powers_of_ten[2 * exponent - 2];
    end = powers_of_ten[2 * exponent];
    power = powers_of_ten[2 * (pairs - exponent)];
}

// As `put_packed`, with all that hangs on the number's size found out before.
void packed_field::store(double number, std::uint8_t* field) {
    const double magnitude = std::fabs(number);
    // Negated, here and below, so that NaN is caught too.
    if (!(magnitude >= first && magnitude < end)) [[unlikely]]
        move_range(magnitude);
    const double scaled = magnitude * power;
    if (!(magnitude < end) || (number < 0 && !(desc & fd_signed))) [[unlikely]]
        return store_rare(number, field);
    if (scaled >= most_exact) return store_long(number, field);
    auto digits = static_cast<std::int64_t>(scaled);
    if (const auto whole = static_cast<double>(digits); whole != scaled) digits += rounds_up(scaled, whole);
    store_digits(digits, number, field);
}

// Takes its digits from `long_digits` as `put_packed` does, so that both write the same bytes.
[[gnu::noinline]] void packed_field::store_long(double number, std::uint8_t* field) {
    const exact_integer digits = long_digits(std::fabs(number), 2 * (pairs - exponent), decimals(desc));
    store_digits(static_cast<std::int64_t>(digits), number, field);
}

inline void packed_field::store_digits(std::int64_t digits, double number, std::uint8_t* field) {
    // The same division as in `get_packed`, so `held` is what a later read returns.
    const double held = static_cast<double>(digits) / power;
    if (held >= end) [[unlikely]]  // 99.999 has become 100
        return store_rare(number, field);
    std::uint64_t bytes = pairs > 4 ? word_of_digits(static_cast<std::uint64_t>(digits))
                                    : four_pairs(static_cast<std::uint32_t>(digits));
    // Zero gets exponent 0 without a test: with a higher exponent the first pair is at least 1, so
    // there are digits.
    auto start = static_cast<std::uint8_t>(zero_exponent + exponent);
    value = held;
    if (number < 0 && digits != 0) {
        value = -held;
        start = static_cast<std::uint8_t>(~start);
        // The mask clears the 99s above the field's own pairs, so that `word` is the same as after
        // reading the field.
        bytes = (0x6363636363636363 - bytes) & (~std::uint64_t{0} >> (64 - 8 * pairs));
    }
    lead = start;
    word = bytes;
    write_word(bytes, field + 1, pairs);
    field[0] = start;
}

void high_val(std::uint8_t* field, field_desc desc, column_type type) {
    // Dates and moments end where 16 or 32 unsigned bits end, not at nines.
    const double limit = type == column_type::date ? 65535 : is_moment(type) ? 4294967295 : 0;
    // The descriptor of an alpha field is its length in bytes.
    if (!is_numeric(desc))
        std::memset(field, 0xFF, desc);
    else if (limit != 0)
        store_val(limit / powers_of_ten[decimals(desc)], desc, field);
    else if (has_digits(desc))
        put_nines(desc, field, false);
    else
        store_val(largest(desc), desc, field);
}

void low_val(std::uint8_t* field, field_desc desc, column_type) {
    if (!is_numeric(desc))
        std::memset(field, 0, desc);
    else if (!(desc & fd_signed))
        store_val(0, desc, field);
    else if (has_digits(desc))
        put_nines(desc, field, true);
    else
        store_val(-largest(desc), desc, field);
}

bool set_null_val(std::uint8_t* field, field_desc desc, column_type type, int occurrences) {
    // A count of 0 stands for a single field.
    const int size = bytesize(desc), length = size * std::max(occurrences, 1);
    const bool is_digits = type == column_type::zoned || type == column_type::boolean;
    std::memset(field,
                type == column_type::alpha ? ' '
                : is_digits                ? '0'
                                           : 0,
                static_cast<std::size_t>(length));
    if ((desc & fd_numeric) != fd_packed)
        return type == column_type::alpha || is_digits || type == column_type::floating;
    // The pairs are zero already, but each occurrence needs its own lead byte.
    for (int at = 0; at < length; at += size) field[at] = zero_exponent;
    return true;
}
