/*
 * Compiles small programs and compares what the compiler made of their definitions with fixed
 * expectations. Where the result lies in the compiled table, a test builds a test_source, asserts
 * that it is good and then reads the records of the fields, routines or objects from source.table.
 * The test of faulty definitions looks only at the text of the messages.
 */
#include <gtest/gtest.h>

#include "tests/support/statement_test_source.h"

// Puts the declarations before an empty main procedure, so that a case needs to give no more than
// its definitions.
static std::string program(const std::string& declarations) {
    return declarations + "\nPROCEDURE main\nEND-PROCEDURE";
}

TEST(fields, take_type_and_size_from_their_clauses) {
    const struct {
        const char* clauses;
        column_type type;
        // For text, desc is simply the length. For numbers it combines the digits and the kind of
        // storage: s9(4)v99 differs from 9(4) by 0x402, for its sign and two decimals. The size is
        // in bytes, not digits: four binary digits take 2 bytes, five zoned ones take 5.
        int desc, size;
    } cases[] = {
        {"PIC 9(4)", column_type::numeric, 0x2080, 2},
        {"PIC s9(4)v99", column_type::numeric, 0x2482, 4},
        {"PIC X(10)", column_type::alpha, 10, 10},
        {"TYPE STRING", column_type::string, 40, 40},
        {"TYPE NUMERIC", column_type::numeric, 0x25C4, 8},
        {"TYPE ZONED PIC 9(5)", column_type::zoned, 0x10A0, 5},
        {"PIC 9.99 ROUNDED", column_type::numeric, 0xA022, 2},
        {"TYPE DATE", column_type::date, 0x2080, 2},
        {"TYPE COLOUR", column_type::numeric, 0x20A0, 4},
        {"LIKE model", column_type::numeric, 0x2080, 2},
        {"TYPE IS DATE-TIME", column_type::date_time, 0x2100, 4},
        {"PICTURE IS \"XX\" TYPE ALPHA", column_type::alpha, 2, 2},
    };
    for (const auto& test : cases) {
        // The model comes first, as LIKE accepts only a field that is already defined.
        test_source source(program("FIELD model PIC 9(4) f " + std::string(test.clauses)));
        ASSERT_TRUE(source.good()) << test.clauses << test_messages;
        const std::uint32_t field = find_field(source, "f");
        EXPECT_EQ(source.table.get(field, field_rec::f_type), test.type) << test.clauses;
        EXPECT_EQ(source.table.get(field, field_rec::f_desc), test.desc) << test.clauses;
        EXPECT_EQ(source.table.get(field, field_rec::f_size), test.size) << test.clauses;
    }
}

// An expected text holds all messages of the program in their order, joined by "; ", and is empty
// when none may appear. The quoted word is the one at which the fault was noticed: 200 times 200
// bytes is found too large only at 'times'. A clause that fails to give a type leads to a second
// message, that the picture or type is missing.
TEST(fields, faulty_definitions_are_reported) {
    const message_case cases[] = {
        {"FIELD a PIC 9 a PIC 9", "ERROR  Field name already exists or defined - 'a'"},
        {"FIELD x PIC X(8) y PIC X(8)", ""},  // a picture, whatever fields there are
        {"FIELD a PIC zz9", "ERROR  Invalid PICTURE string - 'zz9'; ERROR  PICTURE/TYPE missing - 'zz9'"},
        {"FIELD a TYPE DATE PIC X(4)", "ERROR  PICTURE & TYPE not compatible - 'x(4)'"},
        {"FIELD a PIC X UPPER-CASE LOWER-CASE",
         "WARNING  Both upper & lower case specified, last specified used - 'lower-case'"},
        {"FIELD a PIC 9 UPPER-CASE", "ERROR  Duplicate or incompatible clause - 'upper-case'"},
        {"FIELD a PIC 9 OCCURS 32768", "ERROR  Invalid field occurrence - '32768'"},
        {"FIELD a PIC X(200) OCCURS 200 TIMES", "ERROR  Storage allocation for field too large - 'times'"},
        {"FIELD a OCCURS 2", "ERROR  PICTURE/TYPE missing - '2'"},
        {"FIELD a LIKE a", "ERROR  Field defined as itself - 'a'; ERROR  PICTURE/TYPE missing - 'a'"},
        {"FIELD a LIKE b", "ERROR  Field not defined - 'b'; ERROR  PICTURE/TYPE missing - 'b'"},
        {"FIELD a PIC lower_case(b)",
         "ERROR  Field not defined - 'b'; ERROR  Alphanumeric expression required - ')'; "
         "ERROR  PICTURE/TYPE missing - ')'"},
        {"FIELD 5 PIC 9", "ERROR  Name invalid or reserved word - '5'"},
        {"OBJECT o FILE \"o\" RECORD dec25 PIC 9 pm PIC 9 END-RECORD",
         "ERROR  Name invalid or reserved word - 'dec25'; ERROR  Name invalid or reserved word - 'pm'"},
        {"FIELD a PIC 9 WINDOW", "ERROR  Invalid clause - 'window'"},
        {"MODE m1 ENTRY PROCEDURE q LOCAL m1 PIC 9 SET m1 = 1 END",
         "WARNING  Potential conflict between field and mode of same name - 'm1'"},
        {"MODE x ENTRY REMOVE", "ERROR  Duplicate or incompatible clause - 'remove'"},
        {"MODE x SECURITY 10", "ERROR  Numeric value invalid or out of range - '10'"},
        {"MODE x PROMPT 5", "ERROR  Alphanumeric expression required - '5'"},
        {"MODE x PERFORM y", "ERROR  Screen/Procedure not defined - 'y'"},
    };
    // The flag is global, so it is set back below for the tests that follow. A failed EXPECT_EQ
    // doesn't leave the loop, so the reset is still reached.
    no_informational = true;  // nothing uses the fields
    for (const auto& test : cases) EXPECT_EQ(messages_of(program(test.source)), test.messages) << test.source;
    no_informational = false;
}

// The names n and txt exist both in the program and in main, with types that don't match. The text
// put into n by last1 compiles only if main's numeric n is out of sight again by then.
TEST(fields, local_ones_hide_others_and_lie_one_behind_the_other) {
    test_source source(
        "FIELD n PIC X(9)\n"
        "PROCEDURE main LOCAL n PIC 9999 txt PIC X(5) m PIC 9999 SET n = m SET txt = \"x\" END-PROCEDURE\n"
        "FIELD txt PIC 9\n"
        "PROCEDURE last1 SET n = \"x\" SET txt = 1 DO main END-PROCEDURE");
    ASSERT_TRUE(source.good()) << test_messages;
    const table_view& table = source.table;
    std::string places;
    const std::uint32_t main = find_routine(source, "main");
    for (std::uint32_t field : table_list(table, table.get(main, screen_rec::s_locals), field_rec::f_next))
        places += text_format("%s@%u ", std::string(table.text(table.get(field, field_rec::f_name))).c_str(),
                              table.get(field, field_rec::f_addr));
    // The list runs from the last definition to the first, but the places don't follow that order:
    // n takes bytes 2 and 3, m 4 and 5, and the text comes behind both numbers, from 6 to 10. The
    // size of 11 is thus the end of txt.
    EXPECT_EQ(places, "m@4 txt@6 n@2 ");
    EXPECT_EQ(table.get(main, screen_rec::s_locsize), 11);
}

TEST(fields, start_with_the_empty_value_of_their_type_in_every_record) {
    test_source source(
        "OBJECT a TYPE TEXT RECORD t PIC X(3) z PIC 99 TYPE ZONED END-RECORD\n"
        "OBJECT b TYPE TEXT RECORD z t END-RECORD\n"
        "OBJECT c TYPE TEXT NO-JOINS RECORD q PIC X(2) END-RECORD\n"
        "PROCEDURE main SET t = \"a\" END-PROCEDURE");
    ASSERT_TRUE(source.good()) << test_messages;
    // Reads the bytes straight from the table at the object's record address; the size is passed
    // as nothing marks the end of a record.
    const auto record = [&](std::string_view name, int size) {
        const std::uint32_t at = source.table.get(find_object(source, name), object_rec::o_record);
        return std::string(reinterpret_cast<const char*>(source.table.data + at), size);
    };
    // Three spaces for t and two zero digits for the zoned z. Object b has the same fields the
    // other way round, so each of its places needs its own initial value.
    EXPECT_EQ(record("a", 5), "   00");
    EXPECT_EQ(record("b", 5), "00   ");
    EXPECT_EQ(record("c", 2), "  ");
    // As q is the first field of its record, its offset is 0 and both addresses must be equal.
    EXPECT_EQ(source.table.get(find_field(source, "q"), field_rec::f_addr),
              source.table.get(find_object(source, "c"), object_rec::o_record));
}
