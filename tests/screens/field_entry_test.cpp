// Fields as a clerk enters them: what is refused, what is stored, and where the keys lead.
#include <csignal>

#include "tests/screens/clerk.h"

using namespace keys;

// Types the keys, then polls until the cursor stands at the given place. Rows and columns count
// from 1, as in the "@ row,column" of the scripts, while terminal::position counts from 0, hence
// the subtraction. With an empty string it checks where the cursor is already. The same offset
// applies to user.line() and user.text(): "@ 6,10" is text(5, 9, ...).
static void expect_cursor(terminal& user, const std::string& typed, int row, int column) {
    user.type(typed);
    user.wait_until(
        [&] {
            return user.cursor() == terminal::position{row - 1, column - 1};
        },
        "the cursor at " + std::to_string(row) + "," + std::to_string(column));
}

// Items 1 and 2 of the shop "north", and 3 of "south".
const std::string stock = R"(
    OBJECT items TYPE INDEXED FILE "items" RECORD shop PIC X(5) item PIC 999 END-RECORD
        KEY item UNIQUE  KEY shop item
    PROCEDURE fill-stock
        OPEN items CREATE
        SET shop = "north" SET item = 1 INSERT items SET item = 2 INSERT items
        SET shop = "south" SET item = 3 INSERT items
    END-PROCEDURE
)";

// Walks through five fields, having bad values refused in each before a good one leads to the
// next. The stored values are checked at the end, in one message.
TEST(field_entry, refuses_malformed_values_and_stores_good_ones) {
    screen_program program(R"(
        FIELD due TYPE DATE  clock TYPE TIME  stamp TYPE DATE-TIME  price PIC 999.99  owed PIC s999
        PROCEDURE main
            ACCEPT due @ 2,10
            ACCEPT clock @ 3,10
            ACCEPT stamp @ 4,10
            ACCEPT price @ 5,10 PIC ---9.99
            ACCEPT owed @ 6,10 PIC zz9dr
            MESSAGE due " " clock " " stamp " " price owed
        END-PROCEDURE)");
    // In POSIX notation XYZ-2 is a zone two hours east of UTC. The stamp must come back as the
    // 1:30 that was typed, so reading and showing it have to use the same zone.
    terminal user = program.start("main", {.environment = {{"TZ", "XYZ-2"}}});
    user.wait_for("due - Date format (DD-MMM-YYYY)");
    // Where a step holds two values, the first is a good one that completes the current field and
    // the second is the one refused in the next. "29/2/2024\r25:00\r" stores the leap day in due
    // and then fails in clock. The order therefore matters: without an earlier step, the keys of
    // the later ones would land in the wrong field.
    const std::pair<const char*, const char*> steps[] = {
        {"\r", "Field is mandatory"},
        {"31/2/2024\r", "Incorrect number of days in month"},
        {"1/13/2024\r", "Incorrect month name/number"},
        {"?\r", "Invalid date - try format of DD/MM/YY"},
        {"29/2/2024\r25:00\r", "Time is invalid"},
        {"9:05\r?\r", "Invalid date-time value"},
        {"1/3/2024 1:30\r12x\r", "Value must be numeric"},
        {"12,50\r", "Value must be numeric"},
        {"1 2\r", "Value must be numeric"},
        {"1.234\r", "Maximum decimal places is: 2"},
        {"1000\r", "Maximum integer places is: 3"},
        {"-5\r", "Value cannot be negative"},
    };
    for (const auto& [typed, message] : steps) expect_message(user, typed, message);
    // Leading zeros don't count as integer places, so 0012.5 fits PIC 999.99 although 1000 did
    // not. 15DR is read as a negative number and gives -15, which owed can hold because its own
    // picture has a sign. Price refused -5 even though its entry picture ---9.99 could show a
    // minus: the picture of the field decides.
    user.type("0012.5\r15DR\r");
    user.wait_for("29-FEB-2024 09:05:00 01-MAR-2024 01:30:00");
    user.wait_for("12.50");
    user.wait_for("-15");
    // The entry picture zz9dr shows -15 as a blank, the digits and DR, five characters from row 6,
    // column 10.
    EXPECT_EQ(user.text(5, 9, 5), " 15DR");
}

TEST(field_entry, takes_a_value_that_is_typed_longer_than_its_field_whole_or_not_at_all) {
    screen_program program(R"(
        FIELD pieces PIC 9(6)  price PIC s9(5).99  due TYPE DATE  clock TYPE TIME  few PIC 9(3)  rate PIC 9.9
              branch PIC 9999
        PROCEDURE main
            ACCEPT pieces @ 2,10
            ACCEPT price @ 3,10
            ACCEPT due @ 4,10
            ACCEPT clock @ 5,10
            ACCEPT few @ 6,10
            ACCEPT rate @ 7,10
            ACCEPT branch @ 8,10 PIC "99 99"
            MESSAGE str(pieces) " " str(price) " " due " " clock few rate branch
        END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("pieces - Positive numeric");
    // Each of these is longer than the stored field or its usual display: 123,456 has seven
    // characters for six digits, and the month is written out. They must be read whole, so the
    // date becomes 15-SEP-2025 and 11:30:15 pm becomes 23:30:15.
    user.type("123,456\r-12,345.67\r15 september 2025\r11:30:15 pm\r");
    expect_message(user, "1000\r", "Maximum integer places is: 3");
    // The backspace leaves 10, not 100, so only three digits stood in the field this time. In the
    // final message few is " 10", rate "1.2" and branch "1234", which join to " 101.21234".
    user.type("1000\b\r");  // as it is shown after the correction
    expect_message(user, "1.25\r", "Maximum decimal places is: 1");
    user.type("1.2\r12 34\r");
    user.wait_for("123456 -12345.67 15-SEP-2025 23:30:15 101.21234");
}

TEST(field_entry, reads_a_number_of_which_a_digit_was_dropped_between_its_commas) {
    screen_program program(R"(
        FIELD price PIC 9(5).99  pieces PIC 9(5)
        PROCEDURE main
            SET price = 12345.50 SET pieces = 12345
            ACCEPT price @ 2,10 PIC "99,999.99" DEFAULT price
            ACCEPT pieces @ 3,10 PIC "99,999" DEFAULT pieces
            MESSAGE str(price) " " str(pieces)
        END-PROCEDURE)");
    terminal user = program.start();
    // Typing nothing and waiting for the formatted default makes sure that the field is open
    // before editing keys are sent.
    press(user, "", "12,345.50");
    // Three copies pass over "12,", the Delete key removes the 3, and F11 takes the rest and
    // leaves the field. What is read is then "12,45.50", with the comma no longer in front of
    // three digits, and it must still give 1245.5. In the second field "12,45" gives 1245.
    const std::string without_3 = "\a\a\a\33[3~\33[23~";  // F7 and F11 take over what stands there
    press(user, without_3, "12,345");
    press(user, without_3, "1245.5 1245");
}

// The same defaults must result whether the user presses Enter in each field or jumps ahead with
// the finish key, so both ways are compared with one expected line.
TEST(field_entry, gives_defaults_to_empty_fields_and_to_all_behind_the_finish_key) {
    screen_program program(R"(
        FIELD code PIC X(5)  town PIC X(4)  due TYPE DATE  stamp TYPE DATE-TIME  clock TYPE TIME
              qty PIC 99.9  share PIC .99  note PIC X(3)  tax PIC 99  last-one PIC X
              cost PIC 99.99  fee PIC 99.99
        PROCEDURE main
            SET qty = 3 SET tax = 9 SET due = 40000
            ACCEPT code @ 2,10 FILL LEADING ZEROS UPPER-CASE
            ACCEPT town @ 3,10 DEFAULT "Ulm" FILL "."
            ACCEPT due @ 4,10 OPTIONAL
            ACCEPT stamp @ 5,10 OPTIONAL
            ACCEPT clock @ 6,10 OPTIONAL
            ACCEPT share @ 7,10 OPTIONAL
            ACCEPT qty @ 8,10 DEFAULT qty + 0.5 VALIDATIONS SET tax = 8 END-VALIDATIONS
            ACCEPT note SUPPRESS DEFAULT "s"
            ACCEPT tax @ 9,10 WHEN qty > 50
            ACCEPT cost @ 9,20 PIC z9 READ-ONLY DEFAULT 10 * qty + 2.05
            ACCEPT fee @ 9,30 PIC z9.9 DEFAULT 4.25
            ACCEPT last-one @ 10,10 HELP "The last one"
            IF due = 0 AND stamp = 0 AND clock = 0 AND share = 0
                MESSAGE "<" code town qty note tax last-one cost fee ">"
            END-IF
        END-PROCEDURE)");
    // The eight Enters belong to code, town, due, stamp, clock, share, qty and fee. Note, tax and
    // cost take none: one is suppressed, one fails its WHEN and one is read-only. The finish key
    // covers the same stretch and stops at last-one, which has neither a default nor OPTIONAL.
    for (const std::string& typed : {std::string("a1\r\r\r\r\r\r\r\r"), "a1" + finish}) {
        terminal user = program.start();
        user.wait_for("code - Alpha-numeric. Size = 5");
        user.type(typed);
        user.wait_for("The last one");
        user.type("z\r");
        // The code a1 is raised to capitals and filled to 000A1, and Ulm is filled with a dot. Qty
        // is 3 + 0.5, and its validation sets tax to 8 even when the field is passed by default.
        // Cost is 10 * 3.5 + 2.05 = 37.05 and fee stays 4.25, although their entry pictures show
        // fewer decimals: the value is stored, not its display. The message appears at all only if
        // due lost its 40000 and the other optional fields are 0.
        user.wait_for("<000A1Ulm. 3.5s   8z37.05 4.25>");
    }
}

TEST(field_entry, checks_lists_of_values_and_look_ups) {
    screen_program program(R"(
        FIELD size PIC XX  qty PIC 99  other PIC 999  place PIC X(5) )" +
                           stock + R"(
        PROCEDURE main
            DO fill-stock
            ACCEPT size @ 2,10 ALLOW "S" "XL" TO "XX" UPPER-CASE HELP "Size"
            ACCEPT qty @ 3,10 DISALLOW 0 13 TO 15
            ACCEPT item @ 4,10 LOOK-UP items
            ACCEPT other @ 5,10 LOOK-UP NOT items
            ACCEPT shop @ 6,10 LOOK-UP items ON INDEX shop item
            ACCEPT place @ 7,10 LOOK-UP items ON INDEX shop KEY IS place
            MESSAGE "<" size qty item other shop place ">"
        END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("Size");
    // The ranges compare texts after UPPER-CASE has acted: "M" is neither "S" nor between "XL" and
    // "XX", while "XM" lies inside that range and is taken.
    expect_message(user, "m\r", "Allowed: 'S', 'XL' -> 'XX'");
    user.type("xm\r");
    user.wait_for("Disallowed: 0, 13 -> 15");  // the help line
    // 15 is the upper end of the range, which belongs to it. The refusal has the same words as the
    // help line already on the screen, so waiting for them would prove nothing; the test waits for
    // "OK" instead.
    user.type("15\r");
    user.wait_for("OK");
    // The first Enter closes the message, 16 is just above the refused range, and 9 is no item in
    // stock.
    expect_message(user, "\r16\r9\r", "Value not present in object - items");
    // Item 2 exists and is taken. Other uses LOOK-UP NOT, so there the existing item 3 is what
    // gets refused.
    expect_message(user, "2\r3\r", "Value already present in object - items");
    // The shop "south" exists, but this look-up uses the key of shop and item together, and item 2
    // belongs to "north". Only the pair is searched for, so "south" fails here and is accepted
    // later for place, which is looked up by shop alone.
    expect_message(user, "4\rsouth\r", "Value not present in object - items");
    expect_message(user, "north\reast\r", "Value not present in object - items");
    user.type("south\r");
    user.wait_for("<XM16  2  4northsouth>");
}

// A short field or a CONFIRM would take the next record's first keys for its own.
TEST(field_entry, drops_what_was_typed_ahead_behind_a_refused_value) {
    // The shop starts with one record: code 10, town10, credit 5. It is there so that entering
    // code 10 again fails at the insert.
    const customers shop(1, R"(SCREEN main PRIMARY cust ALLOW entry DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            ACCEPT town @ 3,10 DEFAULT "Ulm" ALLOW "Ulm" "Rome" HELP "Town?"
                VALIDATIONS IF town = "Rome" MESSAGE "Far away" END-IF END-VALIDATIONS
            ACCEPT credit @ 4,10 HELP "Credit?"
                VALIDATIONS IF credit > 900 MESSAGE "Too much" SET credit = 900 RE-ENTER END-IF
                    IF credit > 800 DO refuse PARAMETERS "Nearly too much" RE-ENTER END-IF END-VALIDATIONS
            CONFIRM BEFORE IF credit = 13 MESSAGE "Unlucky" RE-ENTER credit END-IF END-CONFIRM
        END-SCREEN
        PROCEDURE refuse PARAMETERS why PIC X(20) MESSAGE why END-PROCEDURE)");
    terminal user = shop.start();
    press(user, "", "Code?");
    // These are the keys of a hasty user: Enters and a "y" that could close a message and answer
    // fields or a confirmation, then a whole record 70 with credit 7. If any refusal let them
    // through, a record 70 or a wrong credit would turn up in the stored file.
    const std::string next_record = "\r\r\ry\r70\r\r7\ry\r";
    // The corrected keys start at the field to which the refusal leads back. A refused code needs
    // the whole record again, a refused credit only "5\ry\r", and a bad answer to the confirmation
    // only "y\r". After the failed insert of code 10 the entry returns to the first field, where 6
    // is given instead. Each row thus ends with one good record stored.
    const struct {
        std::string typed, message, field, corrected;
    } cases[] = {
        {"x\r", "Value must be numeric", "Code?", "1\r\r5\ry\r"},
        {"2\rBonn\r", "Allowed: 'Ulm', 'Rome'", "Town?", "\r5\ry\r"},
        {"3\r\r901\r", "Too much", "Credit?", "5\ry\r"},
        {"9\r\r801\r\r5\ry\r", "Nearly too much", "Credit?", "5\ry\r"},
        {"4\r\r13\r", "Unlucky", "Credit?", "5\ry\r"},
        {"5\r\r5\rx\r", "Enter 'Y' or 'N' only", "Confirm (Y/N)?", "y\r"},
        {"10\r\r5\ry\r", "Can't insert", "Code?", "6\r\r5\ry\r"},
    };
    for (const auto& [typed, message, field, corrected] : cases) {
        expect_message(user, typed + next_record, message);
        user.wait_for(field);
        press(user, corrected, "Code?");
    }
    user.type("7\rRome\r\r5\ry\r");  // who expects a message closes it by Enter
    wait_until_idle(user);
    // Here the message is left open on purpose, to see what typing ahead does to it. "Rome" is a
    // valid town and its validation has no RE-ENTER, so the entry will go on to credit afterwards.
    press(user, "8\rRome\r", "Far away");
    user.type("70\r\r5\ry\r");  // and who doesn't, by nothing that was meant for a field
    wait_until_idle(user);
    answer(user, "Far away", "\r5\ry\r");
    user.wait_until_gone("Far away");
    leave(user);
    // Records 1 to 6 and 9 come from the corrected rows, 7 and 8 from the two that met "Far away".
    // No record 70 exists and each credit is 5, which shows that nothing typed ahead was stored.
    EXPECT_EQ(shop.stored(),
              "  1 Ulm       5\n  2 Ulm       5\n  3 Ulm       5\n  4 Ulm       5\n  5 Ulm       5\n"
              "  6 Ulm       5\n  7 Rome      5\n  8 Rome      5\n  9 Ulm       5\n 10 town10    5\n");
}

TEST(field_entry, runs_the_statements_of_its_clauses) {
    screen_program program(R"(
        FIELD qty PIC 99  limit PIC 99 )" +
                           stock + R"(
        PROCEDURE main
            DO fill-stock
            ACCEPT item @ 2,10 LOOK-UP items
                ON HELP-KEY  GET items NEXT ON ERROR SET item = 1 END-ON  RE-ENTER OPTIONAL END-ON
            ACCEPT qty @ 3,10 ALLOW 1 TO 50
                BEFORE-ACCEPT SET limit = item * 10 END-BEFORE-ACCEPT
                ON ERROR MESSAGE "Not " qty  RE-ENTER END-ON
                VALIDATIONS IF qty > limit MESSAGE "At most " limit  RE-ENTER END-IF END-VALIDATIONS
            ACCEPT limit @ 4,10 TIME-OUT 1 ON ERROR MESSAGE "Too late for " qty " of " item END-ON
        END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("item - Positive numeric. Decimal places = 0");
    // No item 0 exists. The ON HELP-KEY statements then run without the help key: GET NEXT goes on
    // from 0 to item 1, and RE-ENTER OPTIONAL leaves that value standing for the user to accept.
    expect_message(user, "0\r", "Value not present in object");  // then the help starts at the value typed
    user.wait_until([&] { return user.line(1).ends_with(" 1"); }, "the item that the help has chosen");
    // The first Enter accepts item 1, which makes BEFORE-ACCEPT set limit to 10. 60 is outside 1
    // TO 50, so the ON ERROR statements speak in place of the usual text; 11 passes the list but
    // then fails the validation against the limit.
    expect_message(user, "\r60\r", "Not 60");
    expect_message(user, "11\r", "At most 10");
    // A RE-ENTER without OPTIONAL demands a new value, so even an arrow key cannot leave the
    // field.
    expect_message(user, down, "Re-entry of field is mandatory");
    // 7 is accepted, and the 1 is typed into limit without Enter. The time-out must strike
    // although an entry has been begun.
    user.type("7\r1");
    user.wait_for("Too late for  7 of   1");
}

TEST(field_entry, takes_what_its_own_help_has_given_by_every_key_that_leaves_it) {
    // Both checks produce the same text, so the same expectations serve for a clause of the field
    // and for a validation statement.
    const std::string checks[] = {
        "DISALLOW 'shut'",
        "VALIDATIONS IF town = 'shut' MESSAGE \"Disallowed: 'shut'\" RE-ENTER END-IF END-VALIDATIONS",
    };
    for (const std::string& check : checks) {
        for (const std::string screen : {"", "FORM-ENTRY "}) {
            SCOPED_TRACE(screen + check);
            const customers shop(1,
                                 "SCREEN main PRIMARY cust ALLOW search entry correct " + screen + R"(DETAIL
                ACCEPT code @ 2,10
                ACCEPT town @ 3,10 HELP "Town?" DEFAULT "Bonn" ON HELP-KEY
                    IF town = "Ulm" SET town = "shut" ELSE SET town = "Ulm" END-IF  RE-ENTER OPTIONAL
                END-ON )" + check + R"(
                ACCEPT credit @ 4,10 DEFAULT 7
                CONFIRM END-CONFIRM
            END-SCREEN)");
            terminal user = shop.start();
            press(user, "", "town10");
            press(user, "c\r", "Town?");
            // The help turns anything but "Ulm" into "Ulm", and "Ulm" into "shut". Two presses
            // therefore end at "shut" both from town10 and from the "shut" that the previous round
            // left behind, and each of the four keys meets the same refused value.
            for (const std::string& key : {finish, down, right, enter})
                expect_message(user, help + help + key, "Disallowed: 'shut'");
            // A single press turns "shut" into the acceptable "Ulm", and the finish key can go
            // through to the confirmation.
            press(user, help + finish, "Confirm (Y/N)?");
            press(user, "y\r", "Entry");
            press(user, "e5\r", "Town?");
            press(user, help + finish, "Confirm (Y/N)?");
            press(user, "y\r" + cancel, "Entry");
            // Record 10 was corrected and keeps its credit of 5, since a default does not replace
            // a value that is already there. Record 5 was entered, so the finish key gave it the
            // default credit 7.
            EXPECT_EQ(shop.stored(), "  5 Ulm       7\n 10 Ulm       5\n");
        }
    }
}

TEST(field_entry, keeps_what_its_own_help_has_given_in_an_entry_until_the_user_goes_on) {
    const customers shop(0, R"(SCREEN main PRIMARY cust DETAIL
        ACCEPT code @ 2,10 HELP "Code?"
        ACCEPT town @ 3,10 HELP "Town?" DEFAULT "Bonn" DISALLOW "shut" ON HELP-KEY
            SET town = "Ulm" IF code = 7 SET town = "shut" END-IF  RE-ENTER OPTIONAL
        END-ON
        ACCEPT credit @ 3,30 HELP "Credit?"
        CONFIRM END-CONFIRM
    END-SCREEN)");
    terminal user = shop.start();
    press(user, "e7\r", "Town?");
    press(user, help, "shut");
    // The help has put the forbidden "shut" into the field, because the code is 7. In an entry,
    // going back with the up key is not stopped by the check; the value is checked only when the
    // user goes on.
    press(user, up, "Code?");  // he enters it anew
    press(user, "5\r" + help + down, "Credit?");
    press(user, up, "Town?");
    // After coming back, help and the finish key accept "Ulm" again. The finish key then halts at
    // credit, which has no default to take.
    press(user, help + finish, "Credit?");  // the value that it has had
    press(user, "7\r", "Confirm (Y/N)?");
    press(user, "y\r" + cancel, "Entry");
    EXPECT_EQ(shop.stored(), "  5 Ulm       7\n");
}

TEST(field_entry, stores_no_refused_value_that_its_own_help_has_left_as_it_is) {
    // Each row gives the statements of the help, the keys that run it, the keys then tried for
    // leaving, and at last a good value. None of the helps changes credit, so the refused 999 must
    // be refused again each time. The third row has no RE-ENTER: the field is left as soon as the
    // help ends, so the refusal comes without a further key, hence the single empty string.
    const struct {
        std::string statements, typed;
        std::vector<std::string> ways_out;
        std::string at_last, stored;
    } helps[] = {
        {"RE-ENTER OPTIONAL", help, {finish, up, down, enter}, "8" + finish, "  8"},
        {"DO limits ONCE RE-ENTER OPTIONAL", help + cancel, {finish, up, down, enter}, "8" + finish, "  8"},
        {"DO limits ONCE", help + cancel, {""}, "8" + finish, "  8"},
    };
    for (const auto& test : helps) {
        for (const std::string screen : {"", "FORM-ENTRY "}) {
            SCOPED_TRACE(screen + test.statements);
            // The screen limits is opened by two of the helps and cancelled each time, so limit
            // stays 0. 999 is above both 500 and 0 and fails the validation; the final 8 is not
            // above 500 and passes.
            const customers shop(1, R"(FIELD limit PIC 999
                SCREEN limits DETAIL ACCEPT limit @ 9,10 END-SCREEN
                SCREEN main PRIMARY cust ALLOW search entry correct )" +
                                        screen + R"(DETAIL
                    ACCEPT code @ 2,10
                    ACCEPT credit @ 3,10 HELP "Credit?" ON HELP-KEY )" +
                                        test.statements + R"( END-ON
                        VALIDATIONS IF credit > 500 AND credit > limit MESSAGE "Too much" RE-ENTER END-IF
                        END-VALIDATIONS
                    ACCEPT town @ 4,10
                    CONFIRM END-CONFIRM
                END-SCREEN)");
            terminal user = shop.start();
            press(user, "", "town10");
            press(user, "c\r", "Credit?");
            expect_message(user, "999\r", "Too much");
            for (const std::string& key : test.ways_out) expect_message(user, test.typed + key, "Too much");
            press(user, test.at_last, "Confirm (Y/N)?");
            user.type("y\r" + cancel);
            EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
            EXPECT_EQ(shop.stored(), " 10 town10  " + test.stored + "\n");
        }
    }
}

TEST(field_entry, shows_a_refused_text_without_the_rest_of_the_old_value) {
    const customers shop(1, R"(SCREEN main PRIMARY cust DETAIL
        ACCEPT code @ 2,10 HELP "Code?" DISALLOW 13  ACCEPT town @ 3,10 HELP "Town?" DISALLOW "new"
    END-SCREEN)");
    terminal user = shop.start();
    press(user, "c", "Code?");
    expect_message(user, "13\r", "Disallowed: 13");
    // Eight characters are compared, more than the value needs, so that leftovers behind it would
    // show up. The refused number stands as it was typed, from the first column of the field.
    user.wait_until([&] { return user.text(1, 9, 8) == "13      "; }, "the refused number");
    press(user, enter, "Town?");
    expect_message(user, "new\r", "Disallowed: 'new'");
    user.wait_until([&] { return user.text(2, 9, 8) == "new     "; }, "the refused text");
}

// RE-ENTER AUTO goes back to the field and checks its value without asking. The counter turns
// makes each pass take another path: a value that fails, one that passes, and one that is offered
// to the user.
TEST(field_entry, asks_for_a_value_that_fails_when_it_is_checked_again_unasked) {
    screen_program program(R"(
        FIELD rate PIC 99.999  turns PIC 9
        PROCEDURE main
            ACCEPT rate @ 2,10 PIC **9.9 ALLOW 1 TO 5 HELP "Rate"
            SET turns += 1
            IF turns = 1  SET rate = 7  RE-ENTER AUTO END-IF
            IF turns = 2  SET rate = 1.234  RE-ENTER AUTO END-IF
            IF turns = 3  RE-ENTER OPTIONAL END-IF
            MESSAGE "<" rate ">"
        END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("Rate");
    // 2 is accepted at first. The program then sets rate to 7 and returns unasked; 7 is outside 1
    // TO 5, so the field opens after all.
    expect_message(user, "2\r", "Allowed: 1.000 -> 5.000");
    user.type("3\r");
    // After the 3, rate becomes 1.234, which passes unasked, and the third pass offers it as
    // **1.2. Enter must keep the hidden decimals: the end shows 1.234, not 1.200.
    user.wait_for("**1.2");
    user.type(enter);
    user.wait_for("< 1.234>");
}

// The finish key must not run on past the field to which a validation sends the user back, or the
// refused quantity would be met again at once.
TEST(field_entry, stops_finishing_where_validations_send_the_user_back) {
    // With OPTIONAL the town is asked again, so the keys begin with an Enter that keeps Rome. With
    // AUTO it passes unasked and the entry stops at qty, so 40 comes first. Both ways end with
    // Rome, not with the default Bern.
    for (const auto& [how, typed] : {std::pair("OPTIONAL", "\r40\r"), std::pair("AUTO", "40\r")}) {
        screen_program program(R"(
            FIELD town PIC X(4)  qty PIC 99
            PROCEDURE main
                ACCEPT town @ 2,10 DEFAULT "Bern"
                ACCEPT qty @ 3,10
                    VALIDATIONS IF qty > 50 MESSAGE "Too many" RE-ENTER town )" +
                               std::string(how) + R"( END-IF END-VALIDATIONS
                MESSAGE "<" town qty ">"
            END-PROCEDURE)");
        terminal user = program.start();
        press(user, "", "town");
        expect_message(user, "Rome\r60" + finish, "Too many");
        press(user, typed, "<Rome40>");
    }
}

TEST(field_entry, a_closed_field_with_a_bad_default_is_opened_or_ends_the_entry) {
    screen_program program(R"(
        FIELD shown PIC 9  unseen PIC 9
        PROCEDURE main
            ACCEPT shown @ 2,10 READ-ONLY DEFAULT 9 ALLOW 1 HELP "Shown"
            ACCEPT unseen SUPPRESS DISALLOW 0
            MESSAGE "Not reached"
        END-PROCEDURE)");
    terminal user = program.start();
    // The default 9 breaks ALLOW 1 in a field that nobody can enter. Two messages follow without a
    // key, and then the read-only field opens for a good value.
    expect_message(user, "", "Allowed: 1");
    expect_message(user, "", "shown: Suppressed/readonly field has invalid default");
    // 1 settles the first field. The second is suppressed and has no place on the screen where it
    // could be opened, so its disallowed 0 ends the entry.
    expect_message(user, "1\r", "Disallowed: 0");
    expect_message(user, "", "unseen: Suppressed/readonly field has invalid default");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(user.bytes().find("Not reached"), std::string::npos);
}

TEST(field_entry, shows_what_it_holds_when_it_is_left_without_a_value) {
    screen_program program(R"(
        FIELD a PIC 99  b PIC 99  c PIC 9
        PROCEDURE main
            ACCEPT a @ 2,10 DEFAULT 70 ON HELP-KEY SET c = 1 END-ON
            ACCEPT b @ 3,10 ON HELP-KEY SET c = 1 END-ON
            ACCEPT c @ 4,10
        END-PROCEDURE)");
    terminal user = program.start();
    press(user, "", "70");
    // The help of a has no RE-ENTER, so it leaves the field at once and 55 goes into b. The
    // default 70 was shown but not accepted, and the row must now show the 0 that a really holds.
    expect_cursor(user, help + "55\r", 4, 10);
    EXPECT_EQ(user.line(1), "          0") << user.screen();
    expect_cursor(user, up, 3, 10);
    // Leaving b by its help keeps the 55 entered earlier, which must be shown again.
    expect_cursor(user, help, 4, 10);
    EXPECT_EQ(user.line(2), "         55") << user.screen();
}

TEST(field_entry, goes_back_over_fields_that_cannot_be_entered_also_from_the_confirmation) {
    screen_program program(R"(
        FIELD a PIC 9  b PIC 9  c PIC 9  d PIC 9
        PROCEDURE main
            ACCEPT a @ 2,10
            ACCEPT b @ 3,10 READ-ONLY DEFAULT a + 1
            ACCEPT c @ 4,10 WHEN a = 5
            ACCEPT d @ 5,10
            CONFIRM @ 8,10 PROMPT "Sure?" DEFAULT YES
                CONFIRMED MESSAGE "<" a b c d ">"
            END-CONFIRM
        END-PROCEDURE)");
    terminal user = program.start();
    expect_cursor(user, "", 2, 10);
    // Up in the first field leads nowhere, so the 1 still goes into a. B is read-only and c needs
    // a = 5, so both are passed over and the cursor comes to d; going up from there passes over
    // them again.
    expect_cursor(user, up + "1\r", 5, 10);
    expect_cursor(user, up, 2, 10);
    user.type("2\r7\r");
    user.wait_for("Enter 'Y' to confirm, 'N' to cancel, or Up-Arrow");
    user.wait_for("Sure? Y");
    EXPECT_EQ(user.line(7), "          Sure? Y");
    expect_message(user, "x\r", "Enter 'Y' or 'N' only");
    expect_cursor(user, up, 5, 10);
    user.type("\r\r");
    // The two Enters keep the 7 in d and take the default answer YES. B is 3 because its default a
    // + 1 was worked out anew from the changed a, and c, never entered, is 0.
    user.wait_for("<2307>");
}

TEST(field_entry, the_finish_key_keeps_what_was_entered_where_the_user_comes_back_to_it) {
    screen_program program(R"(
        FIELD fee PIC 99  worth PIC 99
        PROCEDURE main
            ACCEPT fee @ 2,10 DEFAULT 2
            ACCEPT worth @ 3,10 DEFAULT 10
            CONFIRM @ 8,10 PROMPT "Sure?" DEFAULT YES CONFIRMED MESSAGE "<" fee worth ">" END-CONFIRM
        END-PROCEDURE)");
    terminal user = program.start();
    expect_cursor(user, "3\r12\r" + up, 3, 10);
    user.type(down + finish);  // the first leads nowhere
    user.wait_for("Sure? Y");
    user.type("\r");
    // The finish key would give "< 210>" if it put the defaults 2 and 10 over the entered 3 and
    // 12.
    user.wait_for("< 312>");
}

TEST(field_entry, a_confirmation_made_for_a_wider_terminal_can_be_answered) {
    screen_program program(R"(
        FIELD a PIC 9
        PROCEDURE main
            ACCEPT a @ 2,10
            CONFIRM @ 23,62 CONFIRMED MESSAGE "<" a ">" END-CONFIRM
        END-PROCEDURE)");
    terminal user({"env", "-C", program.directory, zorspl_with_controls_path, "main"},
                  {.cols = 70, .environment = {{"TALVEN", program.installation}}});
    // The prompt starts at column 62 and would run beyond the 70 columns. The cursor then waits in
    // the last column, and the answer must still be read there.
    expect_cursor(user, "7\r", 23, 70);
    user.type("y\r");
    user.wait_for("<7>");
}

TEST(field_entry, the_arrows_follow_the_places_of_fields_in_a_correction) {
    screen_program program(R"(
        FIELD a PIC X OCCURS 7
        SCREEN main ALLOW correct
            ACCEPT a[1] @ 2,10
            ACCEPT a[2] @ 4,30
            ACCEPT a[3] @ 4,12
            ACCEPT a[4] @ 3,10 READ-ONLY
            ACCEPT a[5] @ 6,11
            ACCEPT a[6] @ 2,40
            ACCEPT a[7] @ 5,11 WHEN a[1] = "y"
            CONFIRM AUTO MESSAGE "<" a[1] a[2] a[3] ">" END-CONFIRM
        END-SCREEN
        MODE correct)");
    terminal user = program.start();
    // Left and right follow the reading order of the places, not the order of the statements, and
    // wrap around at both ends. Up and down go to the nearest column of the next row that has an
    // enterable field: from 4,30 up leads to 2,40, which is closer than 2,10. Read-only a[4] is
    // passed over, and so is a[7] until "y" is in a[1]. Enter follows the statements, from a[1] to
    // a[2] at 4,30.
    const struct {
        std::string typed;
        int row, column;
    } moves[] = {{"", 2, 10},   {right, 2, 40}, {right, 4, 12}, {down, 6, 11}, {right, 2, 10},
                 {left, 6, 11}, {down, 2, 10},  {down, 4, 12},  {up, 2, 10},   {"y\r", 4, 30},
                 {up, 2, 40},   {up, 6, 11},    {up, 5, 11},    {left, 4, 30}};
    for (const auto& move : moves) expect_cursor(user, move.typed, move.row, move.column);
    user.type("z" + finish);
    user.wait_for("<yz >");
}

TEST(field_entry, a_text_that_is_longer_than_its_place_moves_under_the_cursor) {
    screen_program program(R"(
        FIELD narrow PIC X(12)  at-edge PIC X(30)  wide PIC X(20)
        SCREEN main ALLOW correct
        BEFORE
            SET narrow = "abcdefghijkl"  SET at-edge = "0123456789 and more"  SET wide = "A日本語"
        DETAIL
            ACCEPT narrow @ 2,10 PIC X(4)
            ACCEPT at-edge @ 3,70
            ACCEPT wide @ 4,10 PIC X(4)
            CONFIRM AUTO MESSAGE "<" narrow at-edge "|" wide ">" END-CONFIRM
        END-SCREEN
        MODE correct)");
    // This changes one byte of the control file before the program starts. Without conv=notrunc,
    // dd would cut the file off behind it.
    program.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    const std::string copy = "\7", rest = "\33[23~";
    terminal user = program.start();
    // Four columns show a window of the twelve characters. Five copies bring the cursor to the "f"
    // and the window to "cdef". "123456" overwrites f to k and leaves the cursor on the "l", seen
    // as "456l". The 7 replaces that last letter, and the 8 finds no room and is dropped, so
    // abcde1234567 is stored.
    const struct {
        std::string typed;
        int column;
        std::string narrow;
    } steps[] = {
        {"", 10, "abcd"},          {copy + copy + copy, 13, "abcd"},
        {copy + copy, 13, "cdef"}, {"123456", 13, "456l"},
        {"78", 13, "567 "},  // full
    };
    for (const auto& step : steps) {
        expect_cursor(user, step.typed, 2, step.column);
        user.wait_until([&] { return user.text(1, 9, 4) == step.narrow; }, step.narrow);
    }
    expect_cursor(user, enter, 3, 70);
    // Once left, the field shows its text from the beginning again.
    EXPECT_EQ(user.text(1, 9, 5), "abcd ");
    EXPECT_EQ(user.text(2, 69, 10), "0123456789");
    // "A" takes one of the four columns and the second letter two, which leaves one for the third.
    // Only copying was done in this field, so Enter keeps the text whole. In the expected line the
    // blanks behind the wide letters are their second columns.
    user.type("ab" + rest + copy + copy + enter);  // half of the third letter would be in sight
    user.wait_for("<abcde1234567ab23456789 and more           |A日 本 語");
}

TEST(field_entry, typed_dates_and_times_keep_hidden_parts_that_nobody_has_meant_to_change) {
    const std::string copy = "\7", rest = "\33[23~";
    // The picture hides the century, the seconds or the time of day. A hidden part survives as
    // long as the visible part next to it is unchanged: 15/01/24 stays in 1924, while 03/01/25
    // moves to 2025. Likewise 13:05 keeps its 30 seconds and 14:15 sets them to 0. In visit, 24:00
    // rolls over to the next day. In ran, two parts are minutes and seconds, so 72:45 becomes
    // 01:12:45.
    const struct {
        std::string field, typed, stored;
    } cases[] = {{"born", "15/01/24\r", "15-JAN-1924"},
                 {"born", "15/1/2024\r", "15-JAN-2024"},
                 {"born", "03/01/25\r", "03-JAN-2025"},
                 {"born", "1/4\r", "01-APR-1924"},
                 {"opens", "14:15\r", "14:15:00"},
                 {"opens", "05\r", "05:00:00"},
                 {"opens", "13:05\r", "13:05:30"},
                 {"opens", "13:05:00\r", "13:05:00"},
                 {"opens", "14" + rest, "14:05:30"},
                 {"opens", "14" + copy + copy + copy + "\r", "14:05:30"},
                 {"opens", "13:1" + rest, "13:15:00"},
                 {"visit", "15/01/2024\r", "15-JAN-2024 13:05:30"},
                 {"visit", "1/4\r", "01-APR-2024 13:05:30"},
                 {"visit", "15/01/2024 9:00\r", "15-JAN-2024 09:00:00"},
                 {"visit", "15/01/2024 24:00\r", "16-JAN-2024 00:00:00"},
                 {"ran", "13:05\r", "00:13:05"},
                 {"ran", "72:45\r", "01:12:45"},
                 {"ran", "1:13:05\r", "01:13:05"}};
    // The confirmation runs main again, and DETAIL first sets the four values back. One session
    // can therefore serve all cases, each starting from the same dates and times; 47130 seconds
    // are 13:05:30 and 760 are 00:12:40.
    screen_program program(R"(
        FIELD born TYPE DATE  opens TYPE TIME  visit TYPE LOCAL-DATE-TIME  ran TYPE TIME
        SCREEN main ALLOW correct
        DETAIL
            SET born = 3-JAN-1924  SET opens = 47130  SET visit = date-time(3-JAN-2024, opens, FALSE)
            SET ran = 760
            ACCEPT born @ 2,10 PIC "dd/mm/yy"
            ACCEPT opens @ 3,10 PIC "hh:mm"
            ACCEPT visit @ 4,10 PIC "dd/mm/yyyy"
            ACCEPT ran @ 5,10 PIC "mm:ss"
            CONFIRM AUTO MESSAGE "<" born "|" opens "|" visit "|" ran ">"  DO main END-CONFIRM
        END-SCREEN
        MODE correct)");
    terminal user = program.start();
    for (const auto& [field, typed, stored] : cases) {
        // Gives the new value for the field under test and the old one for the others, so that the
        // whole message also proves that the other three were not touched.
        const auto value = [&](const std::string& name, const std::string& before) {
            return name == field ? stored : before;
        };
        // The leading Enters pass over the fields in front of the tested one, which keeps their
        // values.
        expect_message(user,
                       (field == "born"    ? ""
                        : field == "opens" ? "\r"
                        : field == "visit" ? "\r\r"
                                           : "\r\r\r") +
                           typed + finish,
                       "<" + value("born", "03-JAN-1924") + "|" + value("opens", "13:05:30") + "|" +
                           value("visit", "03-JAN-2024 13:05:30") + "|" + value("ran", "00:12:40") + ">");
    }
}

TEST(field_entry, an_interrupt_asks_at_once_and_no_leads_back_into_the_text) {
    screen_program program(R"(
        FIELD town PIC X(9)
        PROCEDURE main  ACCEPT town @ 2,10 HELP "Town?"  MESSAGE "<" town ">"  DO main  END-PROCEDURE)");
    terminal user = program.start();
    const std::string question = "Really abort program [Y/N] ?";
    // The signal goes out only after the typed text has appeared on the screen. Otherwise it could
    // overtake the keys, and the test would not interrupt a half-typed value.
    const auto interrupt = [&](const std::string& typed) {
        press(user, typed, typed.empty() ? "Town?" : typed);
        kill(user.process(), SIGINT);
        user.wait_for(question);
        user.wait_for("Enter Y to ABORT program");
    };
    interrupt("");
    press(user, "n\r", "Town?");
    interrupt("ab");
    // A bare Enter counts as no. The "ab" must still be in the field with the cursor behind it, so
    // that the "c" completes it to "abc".
    press(user, "\r", "Town?");
    expect_message(user, "c\r", "<abc      >");
    interrupt("de");
    // After the yes there is one more answer to give before the program ends, with status 255.
    press(user, "y\r", "keyboard interrupt");
    user.type("y\r");
    EXPECT_EQ(user.wait_for_end(), 255);
}

TEST(field_entry, an_interrupt_answered_with_no_leaves_the_field_its_time_out) {
    screen_program program(R"(
        FIELD town PIC X(9)  late PIC 999
        PROCEDURE main
            WHILE 1
                ACCEPT town @ 2,10 TIME-OUT 1 ON ERROR SET late += 1 END-ON
                DISPLAY concat("late ", str(late), ".") @ 5,10
            END-WHILE
        END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("late 1.");
    kill(user.process(), SIGINT);
    user.wait_for("Really abort program [Y/N] ?");
    // How many time-outs passed before the question is open, so the line is remembered as it
    // stands and only has to change after the no.
    const std::string before = user.line(4);
    user.type("n\r");
    user.wait_until([&] { return user.line(4) != before; }, "the next time-out");
}

TEST(field_entry, says_why_a_field_outside_its_window_cancels_the_entry) {
    // Row 24 is one beyond the 23 rows of the window.
    screen_program program(R"(FIELD a PIC 9  PROCEDURE main  ACCEPT a @ 24,10  END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("Input field at 24,10 is outside its window of 23 rows");
    user.type(enter);
    user.wait_for_end();
}

TEST(field_entry, a_batch_run_can_take_defaults_but_not_ask) {
    screen_program program(R"(
        FIELD a PIC 9
        PROCEDURE main  ACCEPT a SUPPRESS DEFAULT 4  MESSAGE a  ACCEPT a @ 2,2  END-PROCEDURE)");
    const std::string output = program.run_batch();
    // The suppressed field needs no user, so its default is printed first. The second ACCEPT has a
    // place on the screen and must fail with a message of its own.
    EXPECT_TRUE(output.starts_with("4\n")) << output;
    EXPECT_NE(output.find("ACCEPT in batched program"), output.npos) << output;
}

TEST(field_entry, the_validations_of_the_dictionary_act_in_every_accept_of_the_field) {
    screen_program program(stock);
    // The stock program runs first, because the look-ups below need its file; then its compiled
    // form is loaded into the new dictionary.
    program.run("zorspl -b 0 main && zordict create shop && zordict load shop main.op6");
    // Entered as another program of the site might. The fields have their numbers in the order of the record.
    program.compile("enter", R"(
        OBJECT texts TYPE INDEXED FILE "shopD4" RECORD kind PIC 9 id PIC 9999 no-of-line PIC 9999
            txt TYPE STRING PIC X(80) END-RECORD KEY kind id no-of-line UNIQUE
        PROCEDURE main
            SET kind = 3 SET id = 1
            SET no-of-line = 1 SET txt = 'LOWER-CASE DEFAULT "north"' INSERT texts
            SET no-of-line = 2 SET txt = 'LOOK-UP items ON INDEX shop HELP "Which shop?"' INSERT texts
            SET id = 2 SET no-of-line = 1 SET txt = '@ 3,4 BOLD' INSERT texts
        END-PROCEDURE)");
    ASSERT_EQ(program.run_batch("enter"), "");
    // These ACCEPTs have no look-up, help or LOWER-CASE of their own. What the test sees of them
    // can come only from the dictionary, which -g names to the compiler.
    program.compile("ask", R"(
        PROCEDURE main
            ACCEPT shop @ 2,10  MESSAGE "<" shop ">"
            ACCEPT shop @ 3,10 DEFAULT "south"  MESSAGE "<" shop ">"
        END-PROCEDURE)",
                    "-g shop");
    terminal user = program.start("ask");
    user.wait_for("Which shop?");
    expect_message(user, "east\r", "Value not present in object - items");
    // LOWER-CASE turns the input into "north" before the look-up, which would otherwise not find
    // it.
    expect_message(user, "NORTH\r", "<north>");
    expect_message(user, "west\r", "Value not present in object - items");
    // The second ACCEPT has its own DEFAULT, and it goes before the "north" of the dictionary.
    expect_message(user, enter, "<south>");

    program.write_file("bad.spl", "PROCEDURE main ACCEPT item @ 2,2 END-PROCEDURE\n");
    // The "!" of the shell turns the failure of the compiler into success, since here the
    // compilation has to fail. The text stored for the second field, item, contains a place, which
    // a dictionary may not give.
    const std::string report = program.run("! zorcmp -l -g shop bad");
    EXPECT_NE(report.find("[item], line 1: ERROR  Clause cannot be specified in dictionary"), report.npos)
        << report;
}

// With a display that can operate check boxes and radio buttons.
TEST(field_entry, check_boxes_and_radio_buttons_store_what_is_chosen) {
    screen_program program(R"(
        FIELD paid PIC X  rush PIC 9  fixed-one PIC X  way PIC XX
        SCREEN main FORM-ENTRY ALLOW entry-once
            CHECK-BOX paid @ 2,10 DEFAULT "?"
            CHECK-BOX rush @ 3,10 VALUES 7 2 DEFAULT 7
            CHECK-BOX fixed-one @ 4,10 READ-ONLY
            RADIO-BUTTON way @ 6,10 "ra" TITLE "Rail" "ro" TITLE "R&oad" "se" TITLE "Sea" DEFAULT "ro"
            CONFIRM AUTO MESSAGE "<" paid rush way ">" END-CONFIRM
        END-SCREEN)");
    // An unknown default such as "?" counts as unchecked and gives N. VALUES 7 2 names the checked
    // value first, so a space or "n" turns the default 7 into 2. In the third case two spaces
    // cancel each other out, and "s" picks Sea by its first letter.
    const std::pair<std::string, const char*> cases[] = {
        {finish, "<N7ro>"},
        {"y\r \r \r" + finish, "<Y2ra>"},
        {"  " + down + "n" + down + "s" + finish, "<N2se>"},
    };
    for (const auto& [typed, stored] : cases) {
        terminal user({"env", "-C", program.directory, zorspl_with_controls_path, "main"},
                      {.environment = {{"TALVEN", program.installation}}});
        user.wait_for("Waiting");
        user.type(typed);
        user.wait_for(stored);
    }
}
