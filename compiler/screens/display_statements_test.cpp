/*
 * Compiles small programs and checks what the display statements leave behind: the stored item
 * records, the flags of the operations and the messages. Two tests work on the code table, reading
 * it through test_source, and one compares the start of the message text. The masks are tested by
 * calling make_blank_pic directly, with no program around it. Each test runs through a table of
 * cases, so a new case is mostly one more row.
 */
#include <gtest/gtest.h>

#include "compiler/screens/display_clauses.h"
#include "tests/support/statement_test_source.h"

using item_rec = display_item_rec;

// `routine` has to bring its keyword and the name r, which main calls with DO r. "SCREEN r BEFORE"
// puts the statements into a section, while "SCREEN r" and "PROCEDURE r" put them straight into
// the routine.
static std::string with_fields_in(const std::string& routine, const std::string& statements) {
    return "FIELD qty PIC 9(5).99 bal PIC s999 txt PIC X(20) d TYPE DATE\n"
           "PROCEDURE main SET qty = 1 SET bal = 1 SET txt = \"x\" SET d = 1 DO r END-PROCEDURE " +
           routine + " " + statements + "\nEND";
}

// The operations of routine `r`, each as its name and what its record says.
static std::string shown_items(const test_source& source) {
    const table_view& table = source.table;
    const std::uint32_t routine = find_routine(source, "r");
    std::uint32_t chain = table.get(routine, screen_rec::s_detail);
    // With nothing directly in the routine the statements were written behind BEFORE, so that
    // chain is followed instead.
    if (chain == 0) chain = table.get(routine, screen_rec::s_before);
    std::string shown;
    for (std::uint32_t operation : table_list(table, chain, op_record::next)) {
        const std::uint32_t item = table.get(operation, op_display_operands::item);
        const std::uint32_t mask = table.get(item, item_rec::mask);
        // Flags and descriptions are printed in hex and widths in decimal: a PIC X(20) shows as
        // "desc 14 width 20".
        shown += text_format("%u,%u flags %x desc %x width %d", table.get(item, item_rec::row),
                             table.get(item, item_rec::column), table.get(item, item_rec::flags),
                             table.get(item, item_rec::desc), table.get(item, item_rec::width));
        // A mask of 0 means that the item has none, and the word is then left out of the expected
        // string too.
        if (mask != 0) shown += " mask " + std::string(table.text(mask));
        shown += "; ";
    }
    return shown;
}

TEST(display_statements, store_each_item) {
    // The width counts every character shown: qty with PIC 9(5).99 needs 5 + 1 + 2 = 8. In the
    // PRINT rows the last item has flags 41 instead of 1, where 40 is the new line; NO-NEWLINE
    // leaves both items at 1. An item without @ is stored at 0,0, and COL 5 fills in the column
    // alone.
    const struct {
        const char *routine, *statement, *items;
    } cases[] = {
        {"SCREEN r", "DISPLAY \"x\" @ 5,10 txt",
         "5,10 flags 4000 desc 0 width 0; 0,0 flags 0 desc 14 width 20; "},
        {"SCREEN r BEFORE", "DISPLAY qty @ 5,10", "5,10 flags 200 desc 20a2 width 8; "},
        {"SCREEN r BEFORE", "DISPLAY qty @ 5,10 DATA", "5,10 flags 2000 desc 20a2 width 8; "},
        {"SCREEN r BEFORE", "DISPLAY qty @ 5,10 FOREGROUND BOLD", "5,10 flags 20 desc 20a2 width 8; "},
        {"PROCEDURE r", "DISPLAY qty + 1 @ 1,1 COLOUR red", "1,1 flags 4001 desc 44c2 width 10; "},
        {"PROCEDURE r", "DISPLAY qty @ 1,1 PIC zz9.9", "1,1 flags 4000 desc 2061 width 5 mask zz9.9; "},
        {"PROCEDURE r", "DISPLAY qty @ 1,1 BLANK-WHEN-ZERO",
         "1,1 flags 4000 desc 20a2 width 8 mask zzzzz.zz; "},
        {"PROCEDURE r", "DISPLAY d @ 1,1 SUNKEN", "1,1 flags 6400 desc 2080 width 11; "},
        {"PROCEDURE r", "PRINT qty txt NO-NEWLINE",
         "0,0 flags 1 desc 20a2 width 8; 0,0 flags 1 desc 14 width 20; "},
        {"PROCEDURE r", "PRINT qty COL 5 txt",
         "0,5 flags 1 desc 20a2 width 8; 0,0 flags 41 desc 14 width 20; "},
    };
    for (const auto& test : cases) {
        test_source source(with_fields_in(test.routine, test.statement));
        errflg = 0;  // PRINT lacks its REPORT
        EXPECT_EQ(shown_items(source), test.items) << test.statement << test_messages;
    }
}

TEST(display_statements, blank_pictures_hide_zeros) {
    // The signed 0x24A0 has five integer digits: the sign, four more '-' that take the place of
    // leading zeros, and a final 'z' make "-----z". 0x2002 has decimals only, so its mask starts
    // with the 't'. A time has a mask just for blank_when_zero, and a date has none because an
    // empty one is already blank.
    const struct {
        field_desc desc;
        column_type type;
        bool value, decimals;
        const char* mask;
    } cases[] = {
        {0x20A2, column_type::numeric, true, false, "zzzzz.zz"},
        {0x20A2, column_type::numeric, false, true, "zzzz9t99"},
        {0x24A0, column_type::numeric, true, false, "-----z"},
        {0x2002, column_type::numeric, true, true, "tzz"},
        {desc_time, column_type::time, true, false, "H:I:Sz"},
        {desc_time, column_type::time, false, true, ""},
        {desc_date, column_type::date, true, false, ""},
    };
    for (const auto& test : cases)
        EXPECT_EQ(make_blank_pic(test.desc, test.type, test.value, test.decimals), test.mask);
}

TEST(display_statements, store_what_areas_and_messages_say) {
    // The flags are sums of bits. 0x0B holds three: DOUBLE, NO-CROSS and the background that "ON
    // red" adds. The 9 of the bitmap is BACKGROUND plus NO-ASPECT-RATIO. A bare CLEAR DATA gives 0
    // because doclear returns before it sets the data bit, whereas CLEAR PROMPTS gives 1.
    const struct {
        const char* statement;
        int code;
        be16_at place;
        int flags;
    } cases[] = {
        {"BOX @ 1,1 TO @ 5,5 DOUBLE NO-CROSS COLOUR red ON red", op_box, op_box_operands::flags, 0x0B},
        {"DISPLAY BOX @ 1,1 TO @ 5,5 TITLE \"x\"", op_box, op_box_operands::flags, 0},
        {"DISPLAY BITMAP \"x\" @ 1,1 TO @ 5,5 BACKGROUND NO-ASPECT-RATIO", op_display_bitmap,
         op_area_operands::flags, 9},
        {"CLEAR DATA", op_clear, op_area_operands::flags, 0},
        {"CLEAR PROMPTS LINES 5 TO 7", op_clear, op_area_operands::flags, 1},
        {"REFRESH DATA", op_refresh, op_refresh_operands::kind, 1},
        {"MESSAGE \"x\" txt NO BELL", op_message, op_message_operands::flags, 1},
        {"MESSAGE \"x\" NO-BELL PAUSE", op_message, op_message_operands::flags, 2},
        {"MESSAGE \"x\" PAUSE", op_message, op_message_operands::flags, 0},
    };
    for (const auto& test : cases) {
        test_source source("FIELD txt PIC X PROCEDURE main " + std::string(test.statement) +
                           " SET txt = \"x\" END");
        ASSERT_TRUE(source.good()) << test.statement << test_messages;
        const std::uint32_t operation = find_operation(source, test.code);
        // ASSERT leaves the test at once, so the later cases do not run after a failure here.
        // Going on would read the flags from entry 0, which is no operation.
        ASSERT_NE(operation, 0u) << test.statement;
        EXPECT_EQ(source.table.get(operation, test.place), test.flags) << test.statement;
        EXPECT_EQ(find_operation(source, op_pause), 0u) << test.statement;  // the user is stopped once
    }
}

TEST(display_statements, refuse_what_does_not_go_together) {
    constexpr const char* at_in_report = "ERROR  @ coordinates only valid for named FULL-PAGE reports - ";
    // Several cases meet limits set by the statements themselves. "CLEAR 5 TO 3" fails because the
    // first row is the lowest allowed for the last, and BOX-CHARACTER 300 is above 255. "COLOUR
    // red ON red" is refused here although BOX accepts it. "PRINT txt @ 3,1" names no report, so
    // its row is reported once the whole statement is read.
    const struct {
        const char* statement;
        std::string messages;
    } cases[] = {
        {"DISPLAY \"x\"", "ERROR  Row/Column coordinates are mandatory - 'x'"},
        {"DISPLAY txt @ 1,1 PIC 999", "ERROR  PICTURE not compatible with field/expression - '999'"},
        {"DISPLAY txt @ 1,1 BLANK-WHEN-ZERO", "ERROR  Field must be numeric - 'blank-when-zero'"},
        {"DISPLAY txt @ 1,1 DATA PROMPT", "ERROR  Duplicate or incompatible clause - 'prompt'"},
        {"DISPLAY txt @ 1,1 FONT 3", "ERROR  Duplicate or incompatible clause - 'font'"},
        {"DISPLAY txt @ 1,1 COL 3", "ERROR  Invalid clause - 'col'"},
        {"DISPLAY txt @ 1,1 COLOUR 3", "ERROR  Not a valid color - '3'"},
        {"DISPLAY txt @ 1,1 COLOUR red ON red", "ERROR  Foreground/Background colors are the same - 'red'"},
        {"DISPLAY txt @ 1,1 WINDOW", "ERROR  Syntax error - 'window'"},
        {"PRINT txt ON rep txt", "ERROR  No further expressions can be printed - 'txt'"},
        {"PRINT txt @ 3,1", at_in_report + std::string("'1'")},
        {"PRINT txt @ 0,1 ON rep", "ERROR  Row/Column is invalid or out of range - '0'"},
        {"PRINT txt @ 1000,1 ON rep", "ERROR  Numeric value invalid or out of range - '1000'"},
        {"PRINT txt @ 1,300 ON rep", "ERROR  Row/Column is invalid or out of range - '300'"},
        {"PRINT BOX @ 1,1 TO @ 2,2", "WARNING  Statement not implemented - 'box'"},
        {"CLEAR 5 TO 3", "ERROR  Numeric value invalid or out of range - '3'"},
        {"CLEAR DATA PROMPT", "ERROR  Duplicate or incompatible clause - 'prompt'"},
        {"BOX @ 1,1", "ERROR  Syntax error - '1'"},
        {"BOX-CHARACTER 300 @ 1,1", "ERROR  Numeric value invalid or out of range - '300'"},
        {"REFRESH txt", "ERROR  REFRESHed field not ACCEPTed - 'txt'"},
        {"MESSAGE txt WINDOW", "ERROR  Invalid clause - 'window'"},
        {"ACKNOWLEDGE txt PROMPT 5", "ERROR  Alphanumeric expression required - '5'"},
        {"ABORT \"x\" SET txt = \"y\"", "WARNING  No path to statement - 'set'"},
    };
    // The output is cut to the length of the expected text before it is compared. Messages that
    // follow the first one therefore do not matter, but the expected one has to come first.
    for (const auto& test : cases)
        EXPECT_EQ(messages_of("FIELD txt PIC X(5)\nPROCEDURE main SET txt = \"x\" " +
                              std::string(test.statement) + "\nEND-PROCEDURE")
                      .substr(0, test.messages.size()),
                  test.messages)
            << test.statement;
}
