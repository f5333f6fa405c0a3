/*
 * Compiles short program texts and checks what was stored for their routines or which messages
 * came out. In the table-driven tests the clauses of a case are set into a small program,
 * find_routine fetches the routine from the compiled table, and stored values are compared. The
 * last test compares messages instead, so its headers have faults on purpose.
 */
#include <gtest/gtest.h>

#include "tests/support/statement_test_source.h"

// Each name is followed by a space, which is why the expected strings end in one. Order and
// duplicates count in the comparison.
static std::string modes(const test_source& source, std::string_view routine) {
    const table_view& table = source.table;
    std::string shown;
    for (std::uint32_t entry :
         table_list(table, table.get(find_routine(source, routine), screen_rec::s_modes), list_rec::next))
        shown += std::string(table.text(table.get(table.get(entry, list_rec::item), mode_rec::m_name))) + ' ';
    return shown;
}

// With no clauses s_flags holds just the kind that open_routine stored, here 1, and that bit is
// also part of the other s_flags values, such as 0x0129. OCCURS 12 BY 2 is checked as 12 in
// s_occurs and as 2 in s_lines, where open_routine had put 1.
TEST(screens, store_the_clauses_of_their_headers) {
    const struct {
        const char* clauses;
        be16_at place;
        int value;
    } cases[] = {
        {"", screen_rec::s_flags, 1},
        {"NO-HIDE STOP-EXIT-ALL FIND-FOR-CURRENCY", screen_rec::s_flags, 0x5041},
        {"FORM-ENTRY NO-OK-CANCEL", screen_rec::s_options, 5},
        {"PRIMARY cust DATA-GRID OCCURS 12 BY 2 NO-REVIEW-SEPARATORS", screen_rec::s_review, 0x80E1},
        {"PRIMARY cust REVIEW OCCURS 12 BY 2", screen_rec::s_occurs, 12},
        {"PRIMARY cust REVIEW OCCURS 12 BY 2", screen_rec::s_lines, 2},
        {"PRIMARY cust ON INDEX 2 DIFFERENT town", screen_rec::s_flags, 0x0129},
        {"PRIMARY cust ON INDEX 2 DIFFERENT town", be16_at{screen_rec::s_keycount.at}, 0x0102},
        {"PRIMARY SAME cust", screen_rec::s_flags, 0x0009},
        {"EXPORT CAN-OVERRIDE", screen_rec::s_options, 0xA0},
    };
    for (const auto& test : cases) {
        test_source source(
            with_objects("END SCREEN s " + std::string(test.clauses) + " END-SCREEN PROCEDURE z DO s"));
        ASSERT_TRUE(source.good()) << test.clauses << test_messages;
        EXPECT_EQ(source.table.get(find_routine(source, "s"), test.place), test.value) << test.clauses;
    }
}

// The expected strings give top, left, bottom and right, then two colours in hexadecimal. The
// corners 10,5 and 2,70 come out as 2 5 10 70, with the smaller row on top. A colour by itself
// goes to s_background; in red ON blue, red goes to s_colour and blue to s_background.
TEST(screens, have_windows_and_colours) {
    const struct {
        const char *clauses, *window;
    } cases[] = {
        {"WINDOW", "1 1 24 80 0 0"},
        {"WINDOW @ 10,5 TO @ 2,70 COLOUR red", "2 5 10 70 0 fc00"},
        {"WINDOW COLOUR red ON blue", "1 1 24 80 fc00 801f"},
        {"WINDOW-POSITION -1 WINDOW", "1 1 255 255 0 0"},
        {"WINDOW-POSITION 1 WINDOW", "1 1 24 80 0 0"},
    };
    for (const auto& test : cases) {
        test_source source("MENU main " + std::string(test.clauses) + " END-MENU");
        ASSERT_TRUE(source.good()) << test.clauses << test_messages;
        const std::uint32_t menu = find_routine(source, "main");
        const auto get = [&](be24_at place) { return source.table.get(menu, place); };
        EXPECT_EQ(text_format("%u %u %u %u %x %x", get(screen_rec::s_window), get(screen_rec::s_window_left),
                              get(screen_rec::s_window_bottom), get(screen_rec::s_window_right),
                              get(screen_rec::s_colour), get(screen_rec::s_background)),
                  test.window)
            << test.clauses;
    }
}

// SEARCH followed by find still leaves one find in the list. The cases with REVIEW have the two
// -scr modes, and REVIEW-FROM-END puts prev-scr ahead of next-scr.
TEST(screens, offer_modes_that_they_can_serve) {
    const struct {
        const char *clauses, *modes;
    } cases[] = {
        {"ALLOWED SEARCH find entry", "find next prev entry "},
        {"PRIMARY cust REVIEW OCCURS 5 REVIEW-FROM-END ALLOWED SEARCH PREVIOUS",
         "prev-scr next-scr next prev "},
        {"PRIMARY cust REVIEW OCCURS 5", "next-scr prev-scr find next prev entry correct remove "},
        {"PRIMARY cust", "find next prev entry correct remove "},
        {"", "find next prev entry correct "},
    };
    for (const auto& test : cases) {
        test_source source(
            with_objects("END SCREEN s " + std::string(test.clauses) + " END-SCREEN PROCEDURE z DO s"));
        ASSERT_TRUE(source.good()) << test.clauses << test_messages;
        EXPECT_EQ(modes(source, "s"), test.modes) << test.clauses;
    }
}

// In the first text a is defined first and holds h_main until the definition of main replaces it.
// In the second, main comes first and the definition of b leaves it in place.
TEST(screens, main_is_the_first_routine_or_the_one_of_that_name) {
    for (const char* text :
         {"PROCEDURE a DO main DO b END-PROCEDURE PROCEDURE b END-PROCEDURE PROCEDURE main END-PROCEDURE",
          "PROCEDURE main DO b END-PROCEDURE PROCEDURE b END-PROCEDURE"}) {
        test_source source(text);
        ASSERT_TRUE(source.good()) << test_messages;
        EXPECT_EQ(source.table.header(op_header::h_main), find_routine(source, "main")) << text;
    }
}

// d calls c, a and b, but without debug these stand as they are defined: a, c, b. With debug the
// order is by name.
TEST(screens, routines_stand_in_the_order_of_their_definitions) {
    for (bool debug : {false, true}) {
        cmp_options.debug = debug;
        test_source source(
            "MODE m PERFORM z PROCEDURE d DO c DO a DO b END PROCEDURE a END PROCEDURE c END PROCEDURE b END "
            "PROCEDURE z END");
        // Reset before the ASSERT, which leaves the test when it fails and would otherwise keep
        // debug on for later tests.
        cmp_options.debug = false;
        ASSERT_TRUE(source.good()) << test_messages;
        std::string order;
        for (std::uint32_t routine :
             table_list(source.table, source.table.header(op_header::h_screens), screen_rec::s_next))
            order += source.table.text(source.table.get(routine, screen_rec::s_name));
        EXPECT_EQ(order, debug ? "abcdz" : "zdacb");
    }
}

// The whole output is compared, so an extra message fails a case too. OCCURS 13 BY 2 makes 26
// lines, more than the 24 rows of a plain WINDOW. The text from with_objects already defines main;
// open_routine reports this but goes on with the same record, whose s_detail is filled, so DETAIL
// is refused as well.
TEST(screens, faulty_headers_are_reported) {
    const std::string duplicate = "ERROR  Duplicate or incompatible clause - ";
    const struct {
        const char* definition;
        std::string messages;
    } cases[] = {
        {"SCREEN s REVIEW OCCURS 5", "ERROR  Primary object required for screen - '5'"},
        {"SCREEN s PRIMARY cust REVIEW OCCURS 13 BY 2", "WARNING  Review area may exceed window"},
        {"SCREEN s PRIMARY cust REVIEW OCCURS 1", "ERROR  Numeric value invalid or out of range - '1'"},
        {"SCREEN s PRIMARY cust REVIEW BY 2",
         "ERROR  REVIEW/DATA-GRID requires OCCURS factor - 'by'; ERROR  Invalid clause - 'by'"},
        {"SCREEN s FORM-ENTRY SEQUENTIAL-ENTRY", duplicate + "'sequential-entry'"},
        {"SCREEN s PRIMARY cust REVIEW OCCURS 5 REVIEW-FROM-START START-ON-CURRENT-RECORD",
         duplicate + "'start-on-current-record'"},
        {"SCREEN s CAN-OVERRIDE", "ERROR  Clause must follow EXPORT - 'can-override'"},
        {"SCREEN s COLOUR 3",
         "ERROR  Not a valid color - '3'; WARNING  COLOR requires WINDOW to be specified"},
        {"SCREEN s TITLE 5", "ERROR  Alphanumeric expression required - '5'"},
        {"SCREEN s ALLOWED fly", "ERROR  Mode not defined/known - 'fly'"},
        {"SCREEN s WINDOW 5", "ERROR  Invalid clause - '5'"},
        {"PROCEDURE s BEFORE SET n = 1", duplicate + "'before'"},
        {"MENU s PRIMARY cust",
         "ERROR  Invalid clause - 'primary'; ERROR  Incorrect nesting of conditional statements - 'end'"},
        {"SCREEN main DETAIL", "ERROR  Name already defined - 'main'; " + duplicate + "'detail'"},
    };
    for (const auto& test : cases) {
        const std::string text =
            with_objects("DO s END " + std::string(test.definition) + " END PROCEDURE z DO z");
        EXPECT_EQ(messages_of(text), test.messages) << test.definition;
    }
}
