/*
 * Turns lines of text into records and back, builds C-ISAM key descriptions from tables, and looks
 * up error texts. In the tests of lines a text is read into a buffer of `record_size` bytes and
 * written out again, and the result is compared as text or byte by byte. The `fields` table is
 * shared by several tests, and `gen_ob` has to run first, since it fills in the offsets and the
 * record size that they use.
 */
#include "dbaccess/layouts.h"

#include <cmath>
#include <random>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_stack.h"
#include "tests/support/test_program.h"

// These take 8, 4, 2 and twice 2 bytes, so they start at 0, 8, 12 and 14. The last one has two
// elements, which is why a full line holds five values for four fields.
static gen_field fields[] = {{"name", 8, column_type::alpha},
                             {"price", make_desc(fd_binary | fd_signed, 6, 2), column_type::numeric},
                             {"sold", make_desc(fd_binary, 4, 0), column_type::date},
                             {"size", make_desc(fd_binary | fd_signed, 4, 0), column_type::numeric, 2}};

static object_layout layout(char separator) {
    gen_object head{"goods", 'E', 0};
    object_layout object = *gen_ob("goods", head, fields, {});
    object.separator = separator;
    return object;
}

// The expected text is often not the one that was read: values left out come back as zero or
// empty, dates in one form, and quotes only where the writer puts them.
TEST(layouts, lines_and_records_turn_into_each_other) {
    struct line_case {
        char separator;  // ',' for a print line
        std::string_view line;
        const char* again;  // what the record then gives
    };
    // The numbers in the cases keep their point although the decimal sign is a comma here. Months
    // are also read by their English names, since "jul" doesn't begin "juillet", and they are
    // written in English.
    dec_point = ',';
    date_sep = '/';
    date_format = '1';
    const scoped_value months(monthnames, {"jan", "f", "maaliskuu", "a", "mai", "juin", "juillet", "a", "s",
                                           "o", "marraskuu", "d"});
    // An impossible date such as 31/02 becomes empty. The line with a zero byte needs its length
    // of 13, or the literal would end after "cup". With tabs, five pieces for five values keep
    // their places, so an empty second one is a price of 0.00; with seven pieces the empty ones
    // are skipped. A quote counts only if its partner ends the value: 'a, b' is one value, while
    // 't Hart keeps its apostrophe. Inside quotes a doubled quote stands for one, and blanks at
    // the end are dropped, but not a tab.
    const line_case cases[] = {
        {'|', "cup|12.50|24/12/1999|3|4", "cup|12.50|24-DEC-1999|3|4"},
        {'|', "cup||31/02/1999", "cup|0.00||0|0"},
        {'|', "cup||05-JUL-1999", "cup|0.00|05-JUL-1999|0|0"},
        {'|', "cup||05-MAR-1999", "cup|0.00|05-MARCH-1999|0|0"},
        {'|', "cup||05-jui-1999", "cup|0.00||0|0"},  // June or July
        {'|', {"cup\0old|12.50", 13}, "cup|12.50||0|0"},
        {' ', "cup   12.50 24/12/1999 3  4", "cup 12.50 24-DEC-1999 3 4"},
        {',', "\"a \"\"b\"\"\",12.50,'24/12/1999',3", "\"a \"\"b\"\"\",12.50,\"24-DEC-1999\",3,0"},
        {'\t', "cup\t\t24/12/1999\t3\t4", "cup\t0.00\t24-DEC-1999\t3\t4"},
        {'\t', "cup\t\t12.50\t24/12/1999\t3\t\t4", "cup\t12.50\t24-DEC-1999\t3\t4"},
        {',', "\"cup\" ,12.50", "\"cup\",12.50,\"\",0,0"},
        {',', "\"a,b\",x", "\"a,b\",0.00,\"\",0,0"},
        {',', "'t Hart,12.50,'24/12/1999',3", "\"'t Hart\",12.50,\"24-DEC-1999\",3,0"},
        {',', "'a, b',9.00,'','3'", "\"a, b\",9.00,\"\",3,0"},
        {',', "'it''s,',9.00", "\"it's,\",9.00,\"\",0,0"},
        {',', " \"a, b\", \"12.50\" , '24/12/1999', 3", "\"a, b\",12.50,\"24-DEC-1999\",3,0"},
        {',', " \"a\" b,9.00", "\" \"\"a\"\" b\",9.00,\"\",0,0"},
        {',', "'", "\"'\",0.00,\"\",0,0"},
        {',', "\"cup\t \",9.00", "\"cup\t\",9.00,\"\",0,0"},
    };
    for (const auto& line : cases) {
        SCOPED_TRACE(line.line);
        const object_layout object = layout(line.separator);
        std::vector<std::uint8_t> record(object.record_size);
        // Print lines put texts and dates in quotes, so an empty date is a pair of them; the other
        // form leaves nothing between its separators.
        if (line.separator == ',') {
            sep_prn(object, record.data(), line.line);
            EXPECT_EQ(gen_prn(object, record.data()), line.again);
        } else {
            sep_extern(object, record.data(), line.line);
            EXPECT_EQ(gen_extern(object, record.data()), line.again);
        }
    }
}

// Keys and joins go by a number's bytes.
TEST(layouts, an_unloaded_number_is_loaded_as_the_same_bytes) {
    gen_field numbers[] = {{"ratio", make_desc(fd_float | fd_signed, 12, 2), column_type::numeric},
                           {"share", make_desc(fd_float | fd_signed, 4, 2), column_type::numeric},
                           {"rate", make_desc(fd_packed | fd_signed, 4, 4), column_type::numeric}};
    gen_object head{"ratios", 'P', 0};
    const object_layout object = *gen_ob("ratios", head, numbers, {});
    std::vector<std::uint8_t> record(object.record_size), again(object.record_size);
    // The fixed seed gives the same numbers in each run, so a failure can be repeated.
    std::mt19937 random(7);
    std::uniform_real_distribution<double> mantissa(-10, 10);
    for (int turn = 0; turn < 3000; ++turn) {
        const double number = mantissa(random);
        // From -35 to 34. The cast comes before the subtraction because the generator's numbers
        // are unsigned and would wrap below zero. Values stay under 10 to the power of 35, which a
        // four-byte float can still hold.
        const int power = static_cast<int>(random() % 70) - 35;
        store_val(number * std::pow(10, power), object.fields[0].desc, record.data());
        store_val(number * std::pow(10, power), object.fields[1].desc,
                  record.data() + object.fields[1].offset);
        // The remainder keeps its sign, so the power lies between -3 and 3 and the number stays
        // below 10000.
        store_val(number * std::pow(10, power % 4), object.fields[2].desc,
                  record.data() + object.fields[2].offset);
        const std::string line = gen_whole_prn(object, record.data());
        // `again` isn't cleared between turns, so a byte that the reader left alone would still be
        // that of the turn before.
        sep_prn(object, again.data(), line);
        ASSERT_EQ(again, record) << line;
        ASSERT_EQ(last_line.state, line_fit::whole) << line << ' ' << last_line.value;
    }
    // Writing all the digits that a number needs doesn't mean fewer decimals than the field has:
    // 12.5 still gets two.
    store_val(12.5, object.fields[0].desc, record.data());
    EXPECT_TRUE(gen_whole_prn(object, record.data()).starts_with("12.50,"));
}

// A spreadsheet marks its file as UTF-8, also one of digits.
TEST(layouts, a_byte_order_mark_is_no_part_of_the_first_value) {
    const object_layout object = layout(',');
    std::vector<std::uint8_t> record(object.record_size);
    // The mark stands before the opening quote. That quote also ends the last escape: a "c"
    // directly behind it would be read as one more hexadecimal digit.
    sep_prn(object, record.data(), "\xEF\xBB\xBF\"cup\",12.50");
    EXPECT_EQ(gen_prn(object, record.data()), "\"cup\",12.50,\"\",0,0");
}

TEST(layouts, system_files_get_offsets_and_keys_from_their_tables) {
    gen_object head{"links", 'I', '0'};
    // The entry with `gen_key_end` closes the list. The one behind it names a field that doesn't
    // exist, so `gen_ob` would fail if it read on.
    const gen_key keys[] = {{.parts = {{{"price", true}, {"name"}}}},
                            {.parts = {{{"sold"}}}, .flags = gen_key_dups | gen_key_compressed},
                            {.flags = gen_key_end},
                            {.parts = {{{"nothing"}}}}};
    const auto object = gen_ob("links", head, fields, keys);
    ASSERT_TRUE(object);
    EXPECT_EQ(head.record_size, 8 + 4 + 2 + 2 * 2);
    EXPECT_EQ(fields[3].offset, 14);
    const auto kit = gen_ob_kd(*object);
    ASSERT_EQ(kit.size(), 2u);
    EXPECT_EQ(kit[0].flags, 0);
    // Six digits fit into a four-byte long, and the `true` beside "price" makes this part
    // descending.
    EXPECT_EQ(kit[0].part[0].type, LONGTYPE | ISDESC);
    EXPECT_EQ(kit[0].part[1].start, 0);
    // One flag for compression in the table becomes three in the C-ISAM description.
    EXPECT_EQ(kit[1].flags, ISDUPS | DCOMPRESS | LCOMPRESS | TCOMPRESS);
    EXPECT_EQ(kit[1].part[0].type, CHARTYPE);

    // Now the key with the unknown field comes first, and there is no layout at all.
    EXPECT_FALSE(gen_ob("links", head, fields, std::span(keys).last(1)));
    object_layout memory = *object;
    memory.file_type = 'M';
    EXPECT_EQ(io_gen_ob({.op = io_op::close}, memory), -1);
}

TEST(error_texts, come_from_three_lists) {
    EXPECT_STREQ(err_desc(10007), "TALVEN error 10007 - Field/s specified not in original list selected");
    EXPECT_STREQ(err_desc(105), "C-ISAM error 105 - File definition incorrect or corrupt");
    EXPECT_STREQ(err_desc(2), "System error 2 - No such file or directory");
    // 10011 still has a text, 10012 is just behind it, and 0 is no error.
    for (const int unknown : {0, 10012}) EXPECT_EQ(err_desc(unknown), "error = " + std::to_string(unknown));
    // For -1 the text comes from `iserrno`. With nothing set there, only the number itself is left
    // to show.
    iserrno = errno = 0;
    EXPECT_STREQ(err_desc(-1), "error = -1");
    iserrno = 10011;
    EXPECT_STREQ(err_desc(-1), "TALVEN error 10011 - Record contents changed by another process");
}
