/*
 * Compiles small routines with an OPTION and checks either the record that comes out or the
 * message that is reported. The first test reads the compiled table: flags, version and one
 * operand for each set of clauses. The second looks only at messages. Both wrap the routine in the
 * same surrounding source, except for the case of a missing END-OPTION.
 */
#include <gtest/gtest.h>

#include "tests/support/statement_test_source.h"

// The wrapper supplies the END that closes the routine, so the cases leave it out.
static std::string with_routine(const std::string& routine) {
    return with_objects("DO s END " + routine + " END PROCEDURE z DO z");
}

// Follows the operations of the detail of routine "s" and returns the record of the first OPTION,
// or 0 when there is none.
static std::uint32_t first_option(const test_source& source) {
    const table_view& table = source.table;
    for (std::uint32_t operation :
         table_list(table, table.get(find_routine(source, "s"), screen_rec::s_detail), op_record::next))
        if (table.get(operation, op_record::code) == op_option)
            return table.get(operation, op_stored_operands::record);
    return 0;
}

TEST(options, store_their_clauses) {
    // Expected flags are sums of bits: HOT-KEY with BOLD, ITALIC and UNDERLINE gives 0xF0 in
    // more_flags, and 0x80 in flags says that more_flags is in use. `place` names the one operand
    // whose value is compared.
    const struct {
        const char* clauses;
        int flags, more_flags, version;
        be24_at place;
        std::uint32_t value;
    } cases[] = {
        {"@ 3,7", 0, 0, 3, option_rec::column, 7},
        {"HIDDEN", 0x80, 0x08, 7, option_rec::row, 1},
        {"@ 3,7 TO @ 4,20 ABSOLUTE-COORDINATES", 0x82, 0x04, 7, option_rec::to_column, 20},
        {"@ 3,7 HOT-KEY IS 12 BOLD ITALIC UNDERLINE", 0x80, 0xF0, 7, option_rec::hot_key, 12},
        {"@ 3,7 COLOUR red ON blue ICON 9", 0x18, 0, 3, option_rec::text_background, 0x801F},
        {"@ 3,7 COLOUR red BITMAP \"a\" BITMAP-HOVER \"b\"", 0x81, 0x01, 3, option_rec::foreground, 0xFC00},
        {"@ 3,7 SCALE 150 TEXT-POSITION AT 4", 0x44, 0, 3, option_rec::scale, 150},
        {"@ 3,7 WHEN n = 1 DEFAULT-BUTTON 1 SECURITY LEVEL 5", 0x20, 0, 3, option_rec::default_button, 1},
    };
    for (const auto& test : cases) {
        const test_source source(with_routine("MENU s OPTION \"One\" " + std::string(test.clauses)));
        // Without a good compilation there is no record to read, so the test stops here.
        ASSERT_TRUE(source.good()) << test.clauses << test_messages;
        const std::uint32_t option = first_option(source);
        EXPECT_EQ(source.table.get(option, option_rec::flags), test.flags) << test.clauses;
        EXPECT_EQ(source.table.get(option, option_rec::more_flags), test.more_flags) << test.clauses;
        EXPECT_EQ(source.table.get(option, test.place), test.value) << test.clauses;
        EXPECT_EQ(source.table.header(op_header::h_version), test.version) << test.clauses;
    }
}

TEST(options, faults_are_reported) {
    const message_case cases[] = {
        {"MENU s OPTION \"a\"", "ERROR  Row/Column coordinates are mandatory"},
        {"MENU s OPTION 5 @ 1,1", "ERROR  Alphanumeric expression required"},
        {"MENU s OPTION \"a\" @ 1,1 @ 2,2", "ERROR  Duplicate or incompatible clause"},
        {"MENU s OPTION \"a\" @ 1,1 TO 2,2", "ERROR  Syntax error"},
        {"MENU s OPTION \"a\" @ 1,1 SECURITY n", "ERROR  Numeric value invalid"},
        {"MENU s OPTION \"a\" @ 1,1 BLINK", "ERROR  Invalid clause"},
        {"MENU s OPTION \"a\" @ 1,1 HOT-KEY 30", "WARNING  Unsupported hot key value"},
        {"MENU s IF n = 1 OPTION \"a\" @ 1,1 END-IF", "ERROR  Statement is not conditional"},
        {"MENU s CONFIRM END-CONFIRM OPTION \"a\" @ 1,1", "ERROR  Statement can't be used after a CONFIRM"},
        {"MENU s AFTER OPTION \"a\" @ 1,1", "ERROR  Statement only valid within the DETAIL"},
        {"SCREEN s OPTION \"a\" @ 1,1 END-OPTION", "WARNING  Statement requires FORM-ENTRY"},
        {"SCREEN s PRIMARY cust REVIEW OCCURS 3 OPTION \"a\" @ 1,1 END-OPTION",
         "ERROR  Statement not valid in REVIEW"},
    };
    for (const auto& test : cases) {
        const std::string messages = messages_of(with_routine(test.source));
        // The expected text must come first, and a ';' anywhere in the messages fails the case.
        EXPECT_TRUE(messages.starts_with(test.messages) && messages.find(';') == messages.npos)
            << test.source << ": " << messages;
    }
    // This source is built without with_routine, because the END added there would close the
    // button's statements and no error would arise. The message may stand anywhere among the
    // others.
    EXPECT_NE(
        messages_of(with_objects("DO s END SCREEN s FORM-ENTRY OPTION \"a\" @ 1,1 SET n = 1 PROCEDURE z"))
            .find("END-OPTION missing"),
        std::string::npos);
}
