/*
 * Pins down the stored bytes of binary, digit, packed and floating fields and checks that numbers
 * survive the way there and back. Small helpers build descriptors and show a stored field as hex
 * text, so that tables of cases can list bytes beside values. The other tests compare two ways to
 * one result: `packed_field` against `store_val` and `get_val`, and rounding against integer
 * arithmetic. Random numbers come from a fixed seed, so a failure shows up again on the next run.
 * The tests share no state.
 */
#include "lib/values/stored_values.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <random>
#include <string>

#include "lib/values/packed_numbers.h"
#include "lib/values/value_format.h"

constexpr int guard = 0xEE;  // fills the bytes behind the field, which no conversion may touch

// Takes the digits before and behind the decimal point; without `fd_signed` the field has no sign.
static field_desc binary(int integers, int decs, field_desc sign = 0) {
    return make_desc(fd_binary | sign, integers, decs);
}
static field_desc digits(int integers, int decs, field_desc sign = 0) {
    return make_desc(fd_digits | sign, integers, decs);
}
static field_desc packed(int integers, int decs, field_desc sign = 0) {
    return make_desc(fd_packed | sign, integers, decs);
}

static std::string hex(const std::uint8_t* bytes, int count) {
    std::string text;
    for (int i = 0; i < count; ++i) {
        text += "0123456789ABCDEF"[bytes[i] >> 4];
        text += "0123456789ABCDEF"[bytes[i] & 15];
    }
    return text;
}

// Also fails when the byte right behind the field has changed.
static std::string stored(double value, field_desc desc) {
    std::uint8_t field[80];
    std::fill(std::begin(field), std::end(field), guard);
    store_val(value, desc, field);
    EXPECT_EQ(field[bytesize(desc)], guard);
    return hex(field, bytesize(desc));
}

static double read(std::string_view bytes, field_desc desc) {
    // No case decodes to this number, so finding it again shows that an alpha field left the value
    // alone.
    double value = 4711;
    get_val(reinterpret_cast<const std::uint8_t*>(bytes.data()), desc, value);
    return value;
}

TEST(stored_values, have_their_bytes) {
    // C201172D is 0xC0 + 2 pairs before the point, then 1, 23 and 45. For -123.45 each byte is
    // complemented: 0x3D, then 98, 76 and 54. Numbers that are too large keep their low end in
    // binary and digit fields, but become zero in packed ones.
    const struct {
        double value;
        field_desc desc;
        const char* bytes;
    } cases[] = {
        {-5, binary(2, 0, fd_signed), "FFFB"},
        {-3, binary(2, 0), "0003"},
        {12.345, binary(4, 2), "000004D3"},
        {12.344, binary(4, 2), "000004D2"},
        {-1, binary(9, 0, fd_signed), "FFFFFFFFFFFF"},
        {70000, binary(4, 0), "1170"},
        {-1e15, binary(15, 0, fd_signed), "FFFC72815B398000"},
        {1e30, binary(15, 0), "0000000000000000"},
        {-42, digits(5, 0, fd_signed), "30303034F2"},
        {-42, digits(5, 0), "3030303432"},
        {123456, digits(4, 0), "33343536"},
        {-0.001, digits(2, 2, fd_signed), "30303030"},
        {123.45, packed(3, 2, fd_signed), "C201172D"},
        {-123.45, packed(3, 2, fd_signed), "3D624C36"},
        {-123.45, packed(3, 2), "C201172D"},
        {4411069383.9448, packed(11, 4), "C52C0B065D535E3000"},
        {0, packed(3, 2), "C0000000"},
        {-0.0000001, packed(3, 2, fd_signed), "C0000000"},
        {12345.6, packed(3, 2), "C301172E"},
        {1234567, packed(3, 2), "C0000000"},
        {99.999, packed(2, 2), "C20100"},  // rounds up into one pair of digits more
        {0.99999, packed(1, 1), "C10100"},
        {9999.99, packed(2, 2), "C00000"},  // and does not fit then
        {NAN, packed(3, 2), "C0000000"},
        {0.1, make_desc(fd_float, 4, 2), "3DCCCCCD"},
        {-0.0, make_desc(fd_float, 8, 2), "0000000000000000"},
    };
    for (const auto& c : cases) EXPECT_EQ(stored(c.value, c.desc), c.bytes) << c.value << " in " << c.desc;
}

TEST(stored_values, are_read_as_they_were_meant) {
    using namespace std::string_view_literals;
    // The literals are string views, because some bytes are zero and would end a plain string.
    // \x72 is the digit 2 with a sign bit, the other way to write the minus of -0042.
    const struct {
        std::string_view bytes;
        field_desc desc;
        double value;
    } cases[] = {
        {"-0042"sv, digits(5, 0, fd_signed), -42},
        {"-0042"sv, digits(5, 0), 42},
        {"0004\x72"sv, digits(5, 0, fd_signed), -42},
        {" 1 5"sv, digits(2, 2), 1.05},
        {"\xFF\xFB"sv, binary(2, 0), 65531},
        {"\xFF\xFF\xFF\xFB"sv, binary(5, 2, fd_signed), -0.05},
        {"\xFF\xFF\xFF\xFB"sv, binary(5, 2), 42949672.91},
        {"\xFF\xFF\xFF\xFF\xFF\xFB"sv, binary(7, 2, fd_signed), -0.05},
        {"\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFB"sv, binary(16, 0), -5},
        {"\x00\x20\x00\x00\x00\x00\x00\x03"sv, binary(16, 0),
         9007199254740994},  // cut, not rounded to ...996
        {"\x3D\xCC\xCC\xCD"sv, make_desc(fd_float, 6, 0), 0.10000000149011612},
        {"ABCD"sv, 4, 4711},
    };
    for (const auto& c : cases) EXPECT_EQ(read(c.bytes, c.desc), c.value) << c.value;
}

TEST(stored_values, come_back_exactly_at_every_width) {
    const double amounts[] = {0,     0.01,  0.29,    1.15,      4.35,          8.41,
                              1.005, 99.99, 1234.56, 999999.99, 70368744177.66};
    for (const double amount : amounts)
        for (const field_desc kind : {fd_binary, fd_digits, fd_packed, fd_float})
            for (const double sign : {1.0, -1.0})
                for (int integers = 11; integers <= 16; ++integers) {
                    // With three decimals the packed fields have 8 to 10 pairs, which leads
                    // through the one-word reader, the long one and the writer with the larger
                    // integer. Digit fields reach 19 characters, one more than `get_digits` takes
                    // at a time.
                    const field_desc desc = make_desc(kind | fd_signed, integers, 3);
                    std::uint8_t field[40];
                    double back;
                    store_val(sign * amount, desc, field);
                    get_val(field, desc, back);
                    // Compared with ==, not nearly: an amount must come back as the very same
                    // double.
                    EXPECT_EQ(back, sign * amount) << desc;
                }
}

TEST(stored_values, of_packed_fields_are_remembered_as_they_would_be_read) {
    // Numbers that leave the quick way of `packed_field::store`, such as NaN, those too large and
    // those that round up into another pair, and zeros of both signs.
    const double rare[] = {0, -0.0, 99.999, 0.00001, 1e17, 1e300, NAN, 100, 9999999.995, 122.46000000000001};
    std::mt19937_64 random(1);
    for (int integers = 1; integers <= 13; ++integers)
        for (const field_desc form : {packed(integers, 2), packed(integers, integers % 4, fd_signed)}) {
            // Both live through all 2000 rounds, since what is remembered of one number could
            // spoil the next.
            packed_field writer(form), reader(form);
            for (int i = 0; i < 2000; ++i) {
                // One number in three may be large, so that the exponent keeps changing.
                const auto whole = static_cast<double>(random() % (i % 3 ? 1000 : 100'000'000'000));
                // Dividing by 7 gives fractions without end. Dividing by 0.01 reaches 10^13, too
                // much for the narrower fields.
                const double divisors[] = {1, 7, 100, 0.01}, amount = whole / divisors[random() % 4];
                const double value =
                    i % 50 ? (random() % 2 ? amount : -amount) : rare[random() % std::size(rare)];
                // A lead byte and eight pairs, the most that these forms need: 13 digits take 7
                // pairs, the decimals one.
                std::uint8_t field[9], expected[9];
                store_val(value, form, expected);
                writer.store(value, field);
                ASSERT_EQ(hex(field, bytesize(form)), hex(expected, bytesize(form)))
                    << value << " in " << form;
                double back;
                get_val(field, form, back);
                // Compared bit by bit, because == takes a negative zero for zero.
                ASSERT_EQ(std::bit_cast<std::uint64_t>(writer.load(field)),
                          std::bit_cast<std::uint64_t>(back))
                    << value;
                // `reader` took no part in storing, so it has to notice by itself that the bytes
                // are others.
                ASSERT_EQ(reader.load(field), back) << value;
            }
        }
}

TEST(stored_values, are_rounded_like_exact_decimals) {
    std::mt19937_64 random(1);
    for (int digits_kept = 4; digits_kept <= 14; ++digits_kept) {
        std::int64_t limit = 1;
        for (int i = 0; i < digits_kept; ++i) limit *= 10;
        for (int i = 0; i < 2000; ++i) {
            std::int64_t cents = static_cast<std::int64_t>(random() % static_cast<std::uint64_t>(limit));
            // Every second amount lies halfway between two cents, where the error of a double can
            // tip the rounding.
            const int tenths = i % 2 ? 5 : static_cast<int>(random() % 10);
            // 100 cents and 5 tenths give 1.005. Its double lies just below that, yet 101 cents
            // are expected. The integer has at most 15 digits, so it converts exactly.
            const double amount = static_cast<double>(cents * 10 + tenths) / 1000;
            cents += tenths >= 5;
            for (const field_desc kind : {fd_binary, fd_digits}) {
                std::uint8_t field[20];
                double back;
                store_val(amount, make_desc(kind, 14, 2), field);
                get_val(field, make_desc(kind, 14, 2), back);
                ASSERT_EQ(back, static_cast<double>(cents) / 100) << amount << " in " << kind;
            }
            // The text from `rounded_digits` must follow the same rule as the fields.
            ASSERT_EQ(rounded_digits(amount, 2), std::to_string(cents)) << amount;
        }
    }
}

TEST(stored_values, have_highest_and_lowest_ones) {
    // The limits hold for the digits, not the bytes, except for dates and moments, which end at
    // 2^16 - 1 and 2^32 - 1.
    const struct {
        field_desc desc;
        column_type type;
        double highest, lowest;
    } cases[] = {
        {packed(3, 2), column_type::numeric, 999.99, 0},
        {packed(4, 3, fd_signed), column_type::numeric, 9999.999, -9999.999},
        {digits(5, 0, fd_signed), column_type::numeric, 99999, -99999},
        {binary(3, 0), column_type::numeric, 9999, 0},
        {binary(5, 0), column_type::date, 65535, 0},
        {binary(10, 0), column_type::date_time, 4294967295, 0},
        {make_desc(fd_float | fd_signed, 5, 2), column_type::floating, 99999.99, -99999.99},
    };
    for (const auto& c : cases) {
        std::uint8_t field[16];
        double value;
        high_val(field, c.desc, c.type);
        get_val(field, c.desc, value);
        EXPECT_EQ(value, c.highest) << c.desc;
        low_val(field, c.desc, c.type);
        get_val(field, c.desc, value);
        EXPECT_EQ(value, c.lowest) << c.desc;
    }
    std::uint8_t field[18];
    // Checked as bytes, since the double next to eighteen nines is 10^18.
    high_val(field, digits(18, 0), column_type::numeric);
    EXPECT_EQ(std::string(field, field + 18), std::string(18, '9'));
    high_val(field, packed(18, 0), column_type::numeric);
    EXPECT_EQ(hex(field, 10), "C9636363636363636363");
    // Three bytes are cleared; the 63 in the fourth is left from the packed field before.
    low_val(field, 3, column_type::alpha);
    EXPECT_EQ(hex(field, 4), "00000063");
}

TEST(stored_values, are_emptied_in_every_occurrence) {
    // Three occurrences of four bytes, and one byte behind them that must stay zero.
    std::uint8_t field[13] = {};
    EXPECT_TRUE(set_null_val(field, digits(4, 0), column_type::zoned, 3));
    EXPECT_EQ(std::string(field, field + 12), "000000000000");
    EXPECT_EQ(field[12], 0);
    // With 0 occurrences one field is still blanked, here two bytes.
    EXPECT_TRUE(set_null_val(field, 2, column_type::alpha, 0));
    // The four bytes are cleared although the answer is false.
    EXPECT_FALSE(set_null_val(field + 4, 4, column_type::string, 1));
    // The length is given because the text contains zero bytes. The character zeros on both sides
    // of them are left from the first call.
    EXPECT_EQ(std::string(field, field + 12), std::string("  00\0\0\0\0"
                                                          "0000",
                                                          12));
}
