/*
 * Compiles small programs around an input statement and checks either the messages they draw or
 * the records and operations they leave in the table. The function program puts the statements
 * into a routine r, with the objects and the field that they name declared in front of it. Faulty
 * statements are judged by messages_of. Correct ones are compiled as a test_source, whose table is
 * then followed from an operation to its record, and in the help screen's case on to a second
 * routine.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <ranges>

#include "language/accept_clauses.h"
#include "tests/support/statement_test_source.h"

using rec = accept_rec;

// The statements stand in a routine with the header given.
static std::string program(const std::string& statements, const std::string& header = "SCREEN r FORM-ENTRY") {
    // The cases below rest on these declarations. Code alone and town with code are keys of cust,
    // while zip is in neither, and log1 is sequential, so a LOOK-UP in it is refused. The text
    // field txt is 14 wide and n is numeric; another length or type here changes the expected
    // widths and messages.
    return "OBJECT cust TYPE INDEXED RECORD code PIC 9999 town PIC X(10) zip PIC X(5) END-RECORD "
           "KEY code UNIQUE KEY town code\n"
           "OBJECT log1 TYPE SEQUENTIAL RECORD txt PIC X(14) END-RECORD\n"
           "FIELD n PIC s9999.99\n" +
           header + "\n" + statements + "\nEND\nPROCEDURE main SET n = 0 OPEN cust OPEN log1 DO r END\n";
}

// The records of the inputs in a routine's DETAIL.
static std::vector<std::uint32_t> records_of(const test_source& source, std::uint32_t routine) {
    // Operations that aren't inputs are passed over, so an index into the result counts inputs and
    // not operations. For a radio button the operand leads to the record of that button, not to
    // the one its group shares.
    std::vector<std::uint32_t> records;
    for (std::uint32_t op :
         table_list(source.table, source.table.get(routine, screen_rec::s_detail), op_record::next)) {
        const int code = source.table.get(op, op_record::code);
        if (code == op_accept || code == op_check_box || code == op_radio_button)
            records.push_back(source.table.get(op, op_stored_operands::record));
    }
    return records;
}

// The screen painter goes by the list.
TEST(accept, takes_the_clauses_of_the_list_and_no_others) {
    for (const verb_entry& verb : verb_table) {
        // A word that also ends a statement would end the ACCEPT before it could be taken for a
        // clause, so it proves nothing here.
        const bool starts_clause = (verb.id & spl_classes.endclause) && !(verb.id & spl_classes.endstat);
        if (!starts_clause || verb.id == kw_edit) continue;  // EDIT has a message of its own
        // The verb comes without operands and the ACCEPT without coordinates, so a listed word may
        // well draw messages too. What counts is whether the first one is about an invalid clause.
        const std::string messages = messages_of(program("ACCEPT txt " + std::string(verb.text)));
        const bool is_listed =
            std::ranges::find(accept_clause_words, verb.id) != std::end(accept_clause_words);
        // The two must differ: a listed word that is refused fails the test, and so does an
        // unlisted one that gets through.
        EXPECT_NE(messages.starts_with("ERROR  Invalid clause"), is_listed) << verb.text;
    }
}

// The stored length reaches as far as the furthest clause needs: 26 bytes for a plain ACCEPT, 35
// with DEFAULT, 89 with SCALE.
TEST(accept, stores_its_record_as_far_as_it_is_used) {
    const struct {
        const char *statement, *record;
    } cases[] = {
        {"ACCEPT txt @ 3,10", "26 bytes 3,10 flags 1000 look 0 desc e width 14"},
        {"ACCEPT txt SUPPRESS", "26 bytes 1,1 flags 3001 look 0 desc e width 14"},
        {"ACCEPT txt @ 3,10 UPPER-CASE LOWER-CASE BLANK DIM BOLD",
         "26 bytes 3,10 flags 1206 look 220 desc e width 14"},
        {"ACCEPT txt PIC X(5) PIC X(7) @ 3,10 READ-ONLY", "26 bytes 3,10 flags 5001 look 0 desc 5 width 5"},
        {"ACCEPT n @ 3,10 PIC zz9.9dr DEFAULT 5", "35 bytes 3,10 flags 1011 look 0 desc 2461 width 7"},
        {"ACCEPT txt @ 3,10 ALLOW \"a\" TO \"c\" \"x\" UPPER-CASE",
         "41 bytes 3,10 flags 1002 look 0 desc e width 14"},
        {"ACCEPT txt @ 3,10 COLOUR red ON DOWN-ARROW PAUSE END-ON",
         "72 bytes 3,10 flags 1000 look 0 desc e width 14"},
        {"ACCEPT txt @ 3,10 FILL WITH LEADING ZEROS", "57 bytes 3,10 flags 1020 look 0 desc e width 14"},
        {"IF n = 0 ACCEPT code @ 3,10 LOOK-UP NOT IN cust END-IF",
         "63 bytes 3,10 flags 1808 look 0 desc 2080 width 4"},
        {"BEFORE ACCEPT txt @ 3,10 TAG 7", "80 bytes 3,10 flags 0 look 200 desc e width 14"},
        {"ACCEPT txt @ 3,10 SCALE 150", "89 bytes 3,10 flags 1000 look 0 desc e width 14"},
    };
    for (const auto& test : cases) {
        const test_source source(program(test.statement));
        ASSERT_TRUE(source.good()) << test.statement << test_messages;
        const table_view& table = source.table;
        // The ACCEPT in the BEFORE case isn't in the DETAIL, where records_of looks, so the
        // operation is searched for in the source.
        const std::uint32_t operation = find_operation(source, op_accept);
        const std::uint32_t record = table.get(operation, op_stored_operands::record);
        EXPECT_EQ(text_format("%d bytes %d,%d flags %x look %x desc %x width %d",
                              table.get(operation, op_stored_operands::length), table.get(record, rec::row),
                              table.get(record, rec::column), table.get(record, rec::input_flags),
                              table.get(record, rec::attributes), table.get(record, rec::desc),
                              table.get(record, rec::width)),
                  test.record)
            << test.statement;
    }
}

TEST(accept, reports_faulty_statements) {
    // A bar separates the messages wanted, and an empty text wants none. The columns 119 and 120
    // are the two sides of a limit: txt takes 14 columns, so from 119 it ends in 132 and from 120
    // in 133. In the help screen cases, a window at row 20 leaves 20 - 20 = 0 rows by default, and
    // OCCURS 11 below the default row 10 puts the bottom at 10 + 11 + 3 = 24, one too far for 24
    // lines.
    const message_case cases[] = {
        {"ACCEPT 5 @ 1,1 ACCEPT n @ 2,2 RE-ENTER txt", "Field name expected|No previous ACCEPT"},
        {"ACCEPT txt", "Row/Column coordinates are mandatory"},
        {"ACCEPT txt @ 1,119", ""},
        {"ACCEPT txt @ 1,120", "Display/Print line overflow"},
        {"ACCEPT txt @ 1,1 BELL", "Invalid clause"},
        {"ACCEPT txt @ 1,1 DEFAULT \"a\" DEFAULT \"b\" BOLD", "Duplicate or incompatible clause"},
        {"ACCEPT txt @ 1,1 DEFAULT 5", "Value not compatible with field"},
        {"ACCEPT txt @ 1,1 PIC 999", "PICTURE not compatible"},
        {"ACCEPT txt @ 1,1 BLANK-WHEN-ZERO", "Field must be numeric"},
        {"ACCEPT n @ 1,1 ALLOW 1 TO \"9\"", "Literal value not compatible with field"},
        {"ACCEPT zip @ 1,1 ALLOW \"10115\" \"D-10115\"", "Literal value larger than field - 'D-10115'"},
        {"ACCEPT txt @ 1,1 FILL \"·\"", "Can only fill with a character of ASCII"},
        {"ACCEPT n @ 1,1 FILL \"ab\"", "Can only fill an alpha field|Can only fill with a single character"},
        {"ACCEPT n @ 1,1 JUSTIFY", "Can only justify an alpha field"},
        {"ACCEPT n @ 1,1 HELP 5", "Alphanumeric expression required"},
        {"ACCEPT n @ 1,1 TAG 1.5", "Numeric value invalid"},
        {"ACCEPT n @ 1,1 TIME-OUT 5", "TIMEOUT requires ON ERROR"},
        {"ACCEPT n @ 1,1 TIME-OUT 5 ON ERROR RE-ENTER END-ON BOLD", ""},
        {"ACCEPT n @ 1,1 ON UP-ARROW END-ON ON UP-ARROW END-ON", "Duplicate or incompatible clause"},
        {"ACCEPT n @ 1,1 BEFORE-ACCEPT RE-ENTER END-BEFORE-ACCEPT", "No previous ACCEPT"},
        {"ACCEPT n @ 1,1 WHEN n = 0 TITLE \"x\"", "TITLEs are not conditional"},
        {"ACCEPT n @ 1,1 COLUMN-TITLE \"x\"", "Clause ignored"},
        {"CONFIRM AUTO END-CONFIRM ACCEPT n @ 1,1", "can't be used after a CONFIRM"},

        {"ACCEPT txt @ 1,1 LOOK-UP log1", "I/O operation invalid"},
        {"ACCEPT txt @ 1,1 LOOK-UP cust", "Key values not compatible"},
        {"ACCEPT zip @ 1,1 LOOK-UP cust ON INDEX town code", "ACCEPTed field not in index"},
        {"ACCEPT zip @ 1,1 LOOK-UP cust ON INDEX town code KEY IS zip 1", ""},

        {"ACCEPT code @ 1,1 ON HELP-KEY END-ON HELP-SCREEN PRIMARY cust SHOWING code", "Duplicate"},
        {"ACCEPT code @ 1,1 HELP-SCREEN SHOWING code", "No PRIMARY clause"},
        {"ACCEPT code @ 1,1 HELP-SCREEN PRIMARY cust", "No SHOWING clause"},
        {"ACCEPT code @ 1,1 HELP-SCREEN @ 20,1 PRIMARY cust SHOWING code", "OCCURS amount is too small"},
        {"ACCEPT code @ 1,1 HELP-SCREEN PRIMARY cust SHOWING code OCCURS 11", "extends past bottom"},
        {"ACCEPT code @ 1,1 HELP-SCREEN @ 5,70 PRIMARY cust SHOWING code town", "is too wide"},
        {"ACCEPT n @ 1,1 HELP-SCREEN PRIMARY cust SHOWING code", "not contained in help object - 'n'"},
        {"ACCEPT n @ 1,1 HELP-SCREEN PRIMARY cust SHOWING town USING town", "Incompatible field"},
        {"ACCEPT n @ 1,1 HELP-SCREEN PRIMARY cust SHOWING town USING code", "USING field not being shown"},

        {"CHECK-BOX zip TITLE \"x\" END-CHECK-BOX", "Row/Column coordinates are mandatory"},
        {"CHECK-BOX zip @ 1,1 VALUES 1 \"n\"", "Value not compatible with field"},
        {"CHECK-BOX zip @ 1,1 VALIDATIONS RE-ENTER END-VALIDATIONS", ""},
        {"IF n = 0 CHECK-BOX zip @ 1,1 END-IF", "Statement is not conditional"},
        {"BEFORE CHECK-BOX zip @ 1,1", "only valid within the DETAIL"},
        {"RADIO-BUTTON n 1 TITLE \"a\"", "Row/Column coordinates are mandatory"},
        {"RADIO-BUTTON n @ 1,1 1 2 TITLE \"b\"", "TITLE expected"},
        {"RADIO-BUTTON n HELP \"x\" END-RADIO-BUTTON", "No values specified"},
    };
    for (const message_case& test : cases) {
        const std::string messages = messages_of(program(test.source));
        const std::string_view wanted = test.messages;
        // A list with one separator has two entries, but an empty list has none, hence the case of
        // its own.
        const auto count = [](std::string_view list, char between) {
            return list.empty() ? 0 : std::ranges::count(list, between) + 1;
        };
        // The texts wanted are fragments, so a search alone would let a follow-up message pass.
        // Comparing the counts catches it.
        EXPECT_EQ(count(messages, ';'), count(wanted, '|')) << test.source << ": " << messages;
        for (const auto text : std::views::split(wanted, '|'))
            EXPECT_NE(messages.find(std::string_view(text.begin(), text.end())), messages.npos)
                << test.source << ": " << messages;
    }
    // This case needs another header than the table's cases share. It compares the whole text,
    // with severity and quoted word.
    EXPECT_EQ(messages_of(program("CHECK-BOX zip @ 1,1", "SCREEN r")),
              "ERROR  Statement requires FORM-ENTRY screen - 'check-box'");
}

TEST(accept, gets_a_help_screen_that_hands_back_the_chosen_field) {
    const test_source source(
        program("ACCEPT n @ 1,1 HELP-SCREEN PRIMARY cust SHOWING code \"Number\" town USING code BOLD"));
    ASSERT_TRUE(source.good()) << test_messages;
    const table_view& table = source.table;
    // The help screen is a routine of its own, reached through the record of the ACCEPT it belongs
    // to.
    const std::uint32_t screen =
        table.get(records_of(source, find_routine(source, "r"))[0], rec::help_screen);
    // Without coordinates the window starts at 10,1 and has 20 - 10 = 10 rows. Its bottom is 10 +
    // 10 + 3 = 23, and the records start at 11, below the titles.
    EXPECT_EQ(text_format("%d,%d to %d,%d rows %d from %d", table.get(screen, screen_rec::s_window),
                          table.get(screen, screen_rec::s_window_left),
                          table.get(screen, screen_rec::s_window_bottom),
                          table.get(screen, screen_rec::s_window_right),
                          table.get(screen, screen_rec::s_occurs), table.get(screen, screen_rec::s_base)),
              "10,1 to 23,22 rows 10 from 11");
    EXPECT_NE(table.get(screen, screen_rec::s_select), 0u);
    const std::vector<std::uint32_t> columns = records_of(source, screen);
    ASSERT_EQ(columns.size(), 2u);
    // The first column stands two to the right of the window's edge. Its title Number is 6 wide
    // and code just 4, so the next one starts at 3 + 6 + 1 = 10. With the 10 of town that gives
    // 21, and the right edge above is one more.
    EXPECT_EQ(table.get(columns[0], rec::column), 3u);
    EXPECT_EQ(table.get(columns[1], rec::column), 10u);
    // The SET is there because USING names another field than the accepted one. The block for the
    // choice ends in EXIT and stands before the two columns.
    EXPECT_EQ(list_chain(table, table.get(screen, screen_rec::s_detail)),
              "1 if function-73/0 mode = false #3\n2 set n to code\n3 exit\n4 accept\n5 accept\n");
}

TEST(radio_buttons, each_have_an_operation_and_are_one_input_for_the_next) {
    const test_source source(
        program("RADIO-BUTTON n @ 3,5 1 TITLE \"a\" VALIDATIONS PAUSE END-VALIDATIONS "
                "2 TITLE \"b\" END-RADIO-BUTTON ACCEPT txt @ 9,1"));
    ASSERT_TRUE(source.good()) << test_messages;
    const std::vector<std::uint32_t> records = records_of(source, find_routine(source, "r"));
    ASSERT_EQ(records.size(), 3u);
    // The second button has no coordinates of its own, which its record shows as row 0.
    EXPECT_EQ(source.table.get(records[0], radio_button_rec::row), 3u);
    EXPECT_EQ(source.table.get(records[1], radio_button_rec::row), 0u);
    // The ACCEPT is linked to the operation of the first button, which stands for the group, and
    // not to the second button just before it.
    EXPECT_EQ(source.table.get(records[2], rec::previous), find_operation(source, op_radio_button));
}
