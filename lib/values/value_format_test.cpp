/*
 * Pins down the exact text of values, blanks included, and how typed numbers and pictures are
 * read. Tables of cases run through the formatting and reading functions, and the widths told by
 * dispsize or by a picture are held against the text that comes out. The decimal point, month
 * names and date layout are global settings that the tests share, so a test that changes them puts
 * them back, by scoped_value or by hand at its end. Other expectations count on a full stop as the
 * point, '$' as the currency and English months.
 */
#include "lib/values/value_format.h"

#include <gtest/gtest.h>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/values/dates.h"
#include "lib/values/pictures.h"

TEST(value_format, numbers_fill_their_width) {
    // Nine columns: the sign, five digits, the point and two digits. Money takes a tenth.
    const field_desc signed_5_2 = make_desc(fd_float | fd_signed, 5, 2);
    // 1.005 is stored as slightly less and still has to round up. 0.3 - 0.2 - 0.1 is a tiny
    // negative number, which an unsigned field accepts because it shows as zero. For 1e40, "E+40"
    // alone fills the four columns and leaves no digit.
    const struct {
        double value;
        field_desc descriptor;
        column_type type;
        const char* text;
    } cases[] = {
        {-12.345, signed_5_2, column_type::numeric, "   -12.35"},
        {0.004, signed_5_2, column_type::numeric, "     0.00"},
        {1.005, signed_5_2, column_type::numeric, "     1.01"},
        {99999.994, signed_5_2, column_type::money, " $99999.99"},
        {12.3, make_desc(fd_float, 5, 2), column_type::money, "   $12.30"},
        {-1, make_desc(fd_float, 5, 0), column_type::numeric, "?????"},
        {0.5, make_desc(fd_float, 0, 2), column_type::numeric, ".50"},
        {1234567, make_desc(fd_float, 5, 0), column_type::numeric, " 1E+6"},
        {1234567, make_desc(fd_float, 8, 0), column_type::numeric, " 1234567"},
        {-99999999, make_desc(fd_float | fd_signed, 6, 0), column_type::numeric, "-1.0E+8"},
        {1e40, make_desc(fd_float, 4, 0), column_type::numeric, "????"},
        {123, make_desc(fd_float, 2, 0), column_type::numeric, "??"},
        {0.3 - 0.2 - 0.1, make_desc(fd_float, 5, 2), column_type::numeric, "    0.00"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(fmt_val(c.value, c.descriptor, c.type), c.text) << c.value;
        EXPECT_EQ(dispsize(c.descriptor, c.type), std::string_view(c.text).size()) << c.text;
    }

    // The second call shows that the first one has cleared the flag.
    fmt_val_have_overflow = true;
    EXPECT_EQ(fmt_val(1, signed_5_2, column_type::numeric), "?????????");
    EXPECT_EQ(fmt_val(1, signed_5_2, column_type::numeric), "     1.00");
}

TEST(value_format, dates_and_times_have_fixed_layouts) {
    // Where local time is behind UTC, second 1 still lies in 1969; the width has to hold there
    // too.
    for (column_type type :
         {column_type::date, column_type::time, column_type::local_date_time, column_type::date_time})
        EXPECT_EQ(dispsize(0x2100, type), fmt_val(1, 0x2100, type).size());
    EXPECT_EQ(fmt_val(36696, 0x2080, column_type::date), "21-JUN-2000");
    EXPECT_EQ(fmt_val(0, 0x2080, column_type::date), "           ");
    EXPECT_EQ(fmt_val(3661, 0x2100, column_type::time), "01:01:01");
    // The last second of a day is 86399.
    EXPECT_EQ(fmt_val(86400, 0x2100, column_type::time), "????????");
    EXPECT_EQ(fmt_val(86400 + 3661, 0x2100, column_type::local_date_time), "02-JAN-1970 01:01:01");
    // Taking the expected text through to_local_time keeps the test independent of the time zone
    // it runs in.
    EXPECT_EQ(fmt_val(100 * 86400, 0x2100, column_type::date_time),
              fmt_val(to_local_time(100 * 86400), 0x2100, column_type::local_date_time));
    // A name of two letters leaves the date one column short, which a blank at the end makes up.
    monthnames[5] = "Ka";
    EXPECT_EQ(fmt_val(36696, 0x2080, column_type::date), "21-Ka-2000 ");
    // Later tests expect "JUN" again.
    monthnames = eng_months;
}

TEST(value_format, alpha_values_show_no_control_characters) {
    // The length is given because the text holds a NUL. The literal is split because a c right
    // behind \x07 would be read as one more hex digit.
    EXPECT_EQ(fmt_alpha(std::string_view("a\0b\x07"
                                         "c",
                                         5),
                        7),
              "a b?c  ");
    EXPECT_EQ(fmt_alpha("abcdef", 3), "abc");
}

TEST(value_format, a_wide_letter_without_room_leaves_a_blank) {
    const scoped_value<char> data(_multi_byte_data, 'M');
    // The wide letter has three bytes and takes two columns. Behind four letters one column is
    // left, so it is dropped; behind three it fits exactly, and the result has 6 bytes for 5
    // columns.
    EXPECT_EQ(fmt_letters("abcd\u6771", 5), "abcd ");
    EXPECT_EQ(fmt_letters("abc\u6771", 5), "abc\u6771");
}

TEST(value_format, storage_widths) {
    // Eight digits are the limit for four bytes, as six are for the short float of the next line.
    EXPECT_EQ(bytesize(make_desc(fd_binary, 9, 0)), 6);
    EXPECT_EQ(bytesize(make_desc(fd_float, 7, 0)), 8);
    EXPECT_EQ(bytesize(make_desc(fd_packed, 5, 2)), 5);
    EXPECT_EQ(bytesize(make_desc(fd_digits, 5, 2)), 7);
    EXPECT_EQ(bytesize(40), 40);
}

TEST(value_format, stored_fields_are_shown_and_moved_between_kinds) {
    const field_desc packed = make_desc(fd_packed | fd_signed, 3, 2);
    // Three and two digits take 2 + 1 + 1 = 4 bytes when packed.
    std::uint8_t amount[4];
    moveval(reinterpret_cast<const std::uint8_t*>("12345"), make_desc(fd_digits, 3, 2), column_type::numeric,
            amount, packed, column_type::numeric);
    EXPECT_EQ(fmt_fld(amount, packed, column_type::numeric), " 123.45");
    // The fourth byte of the field is the NUL that closes the literal.
    EXPECT_EQ(fmt_fld(reinterpret_cast<const std::uint8_t*>("ab\0"), 4, column_type::alpha), "ab  ");
    // The high byte comes first: 0x8F58 is 36696, and a signed field of two bytes ends at 32767.
    const std::uint8_t date[2] = {0x8F, 0x58};  // beyond what a signed field counts
    EXPECT_EQ(fmt_fld(date, 0x2080, column_type::date), "21-JUN-2000");
}

TEST(value_format, numbers_for_other_programs_have_a_full_stop_and_no_blanks) {
    // 9e15 at 2 places and 1234567890123.45 at 5 are too long for the short way in external_number
    // and come from format_number. So does -0.5: its 18 places leave no integer digit, hence no
    // zero before the point.
    const struct {
        double value;
        int places;
        const char* text;
    } cases[] = {{-0.005, 2, "-0.01"},
                 {-0.004, 2, "0.00"},
                 {0.5, 1, "0.5"},
                 {99.995, 2, "100.00"},
                 {-1234567, 0, "-1234567"},
                 {9e15, 2, "9000000000000000.00"},
                 {1234567890123.45, 5, "1234567890123.45000"},
                 {-0.5, 18, "-.500000000000000000"}};
    // The users' decimal comma must not show in these texts.
    const scoped_value point(dec_point, ',');
    for (const auto& c : cases) EXPECT_EQ(external_number(c.value, c.places), c.text);
}

TEST(value_format, typed_numbers_are_read_by_their_points) {
    // Where the point is a comma, "-1.234" means thousands. "1.5", "0.125" and "1234.567" do not:
    // they have too few digits behind the stop, a zero in front of it, or more than three digits
    // there. "1.23.456" fails both ways, as its groups are uneven and a number has one point at
    // most. Nineteen digits are one too many.
    const struct {
        char point;
        const char* text;
        double value;  // 0: not a number
        int integers, places;
    } cases[] = {
        {'.', "12.50CR", -12.5, 2, 2},
        {'.', " $-1,234.5", -1234.5, 4, 1},
        {'.', "7-", -7, 1, 0},
        {'.', "12.50", 12.5, 2, 2},
        {',', ".5", 0.5, 0, 1},
        {'.', ".", 0, 0, 0},
        {'.', "-7-", 0, 0, 0},
        {'.', "-7CR", 0, 0, 0},
        {'.', "1.2.3", 0, 0, 0},
        {'.', "x", 0, 0, 0},
        {'.', "-", 0, 0, 0},
        {'.', "1234567890123456789", 0, 0, 0},
        {',', "1.234,5", 1234.5, 4, 1},
        {',', "1,234.5", 1234.5, 4, 1},
        {',', "1.5", 1.5, 1, 1},
        {',', "1.234.567,8", 1234567.8, 7, 1},
        {',', "1.234.567", 1234567, 7, 0},
        {',', "-1.234", -1234, 4, 0},
        {',', "0.125", 0.125, 1, 3},
        {',', "1234.567", 1234.567, 4, 3},
        {',', "1.23.456", 0, 0, 0},
        {'.', "12.50DR", 12.5, 2, 2},
        {'.', "12C", 0, 0, 0},  // a house's number
        {'.', "12D", 0, 0, 0},
        {'.', "12C R", 0, 0, 0},
    };
    for (const auto& c : cases) {
        dec_point = c.point;
        punctuation = c.point == '.' ? ',' : '.';
        // Fresh for each case, since a refused text must leave both results at zero.
        double value = 0;
        field_desc descriptor = 0;
        // As 0 marks a refused text, a text that really means zero can't be a row of this table.
        EXPECT_EQ(get_num(c.text, value, descriptor), c.value == 0 ? -1 : 0) << c.text;
        EXPECT_DOUBLE_EQ(value, c.value) << c.text;
        EXPECT_EQ(integer_digits(descriptor), c.integers) << c.text;
        EXPECT_EQ(decimals(descriptor), c.places) << c.text;
    }
    double written = 0;
    field_desc descriptor = 0;
    EXPECT_EQ(get_written_num("-1.234", written, descriptor), 0);
    EXPECT_EQ(written, -1.234);
    // The loop has changed both settings. Its checks are EXPECTs, which don't leave the test on
    // failure, so these lines are still reached.
    dec_point = '.';
    punctuation = ',';
}

TEST(pictures, show_values_as_written) {
    // "hh:mm" counts hours up to 99:59, and 360000 seconds are 100 hours; 1e9 is taken as a moment
    // and shows its time of day. With "am", 360000 already does: four days and four hours, so
    // 04:00. A whole 1234 fits "z9.99" without its decimals, while 1234.56 in "zz9.99" takes the
    // exponent form.
    const struct {
        const char* picture;
        double value;
        const char* text;
    } cases[] = {
        {"zz,zz9.99", 1234.5, " 1,234.50"},
        {"zz,zz9.99", 5, "     5.00"},
        {"$$$,$$9.99", 12.3, "    $12.30"},
        {"$$$,$$9.99", 123.45, "   $123.45"},
        {"$$$,999", 12, "   $012"},
        {"-(5)9", -12, "   -12"},
        {"-(5)9", 12, "    12"},
        {"(zz9)", -12, "( 12)"},
        {"(--9)", -123, "(123)"},
        {"**9.99", 1.5, "**1.50"},
        {"zz9-", -5, "  5-"},
        {"9(4)t99", 7, "0007   "},
        {"9(4)t99", 7.5, "0007.50"},
        {"zzz9cr", -15, "  15CR"},
        {"zzz9cr", 15, "  15  "},
        {"zzz9dr", -15, "  15DR"},
        {"zzz", 0, "   "},
        {"99/99", 1234, "12/34"},
        {"zz9", 12345, "???"},
        {"zzzz9", 1234567, " 1E+6"},
        {"zz9.99", 1234.56, "1.2E+3"},
        {"-9.99", -12.34, "-1E+1"},
        {"z9.99", 1234, " 1234"},
        {"dd/mm/yy", 37061, "21/06/01"},
        {"dd-mmm-yyyy", 37061, "21-JUN-2001"},
        {"dd-mmm-yyyy", 0, "           "},
        {"hh:mm am", 47100, "01:05 PM"},
        {"hh:mm am", 0, "12:00 AM"},
        {"hh:mm:ss", 3661, "01:01:01"},
        {"hh:mm", 90450, "25:07"},
        {"hh:mm", 359999, "99:59"},
        {"hh:mm", 360000, "?????"},
        {"hh:mm", -3600, "?????"},
        {"hh:mm", 1e9, "01:46"},  // 9-SEP-2001
        {"hh:mm am", 360000, "04:00 AM"},
        {"mm:ss", 760, "12:40"},
        {"mm:ss", 4360, "72:40"},
        {"mm:ss", 6000, "?????"},
        {"mm:ss", 1e9, "46:40"},
        {"ss:mm", 400000, "40:06"},
        {"mm/yyyy", 37061, "06/2001"},
        {"dd/mm/yy", -1, "????????"},
        {"dd/mm/yyyy hh:mm", 86400 + 3660, "02/01/1970 01:01"},
    };
    for (const auto& c : cases) {
        picture_form form;
        // An ASSERT, because the lines below need a filled form. These pictures give 1, the plain
        // fields of the next test 0 and refused ones -1.
        ASSERT_EQ(picture(c.picture, form), 1) << c.picture;
        const std::string text = fmt_numed(c.value, form.desc, form.edit_mask);
        EXPECT_EQ(text, c.text) << c.picture;
        EXPECT_EQ(static_cast<int>(text.size()), form.size) << c.picture;
    }
    // With '2' the month moves in front of the day, but a picture that begins with the year keeps
    // its order.
    date_format = '2';
    EXPECT_EQ(fmt_numed(37061, 0x2080, "D/M/Y"), "06/21/01");
    EXPECT_EQ(fmt_numed(37061, 0x2080, "M/Y"), "06/01");
    EXPECT_EQ(fmt_numed(37061, 0x2080, "y-M-D"), "2001-06-21");
    // The table above is written for '1'.
    date_format = '1';
}

TEST(pictures, imply_a_field) {
    picture_form form;
    EXPECT_EQ(picture("9(5).99", form), 0);
    EXPECT_EQ(form.desc, make_desc(fd_digits, 5, 2));
    // Five digits, the point and two digits: one more than the field stores.
    EXPECT_EQ(form.size, 8);
    EXPECT_EQ(picture("x(1024)", form), 0);
    EXPECT_EQ(form.desc, 1023);
    // Among these are a second point, counts of 0 and 19 digits, a day given twice and an empty
    // picture. "x(1025)" is one more than the length accepted above.
    for (const char* invalid : {"9.9.9", "((9)", "ddd", "yyy", "9x", "9(0)", "9(19)", "d", "hh:m", "9dd",
                                "x(1025)", "q", "9b(50)", "dd/dd", ""})
        EXPECT_EQ(picture(invalid, form), -1) << invalid;
}
