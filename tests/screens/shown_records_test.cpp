// What stands on a screen belongs to the record that it shows, however the program has drawn it.
#include "tests/screens/clerk.h"

using namespace keys;

static std::string rows_of(const terminal& user, int first, int last) {
    std::string rows;
    for (int row = first; row <= last; ++row) rows += user.line(row) + "\n";
    return rows;
}

// All that only customer 20 has, or that the DETAIL itself doesn't name.
const std::string marked_form = R"(
    FIELD i PIC 99
    SCREEN main PRIMARY cust ALLOW search entry correct remove
    DETAIL
        ACCEPT code @ 2,10 TITLE "Code"
        IF code = 20 DISPLAY "blocked" @ 2,20 END-IF
        IF code = 20 ACCEPT town @ 3,10 ELSE DISPLAY "-" @ 3,10 END-IF
        IF code = 40 BOX @ 5,1 TO @ 7,20 END-IF
        DO mark
        FOR i = 1 TO 2 ACCEPT credit @ 8 + i,10 OPTIONAL END-FOR
        DO more SAME ONCE SUB-SCREEN
        CONFIRM END-CONFIRM
    END-SCREEN
    PROCEDURE mark IF code = 20 DISPLAY "marked" @ 6,5 END-IF END-PROCEDURE
    SCREEN more DETAIL ACCEPT town @ 12,10 TITLE "Town" END-SCREEN
)";

TEST(shown_records, leave_nothing_to_the_next_one_nor_to_a_new_one) {
    const customers shop(4, marked_form);
    terminal user = shop.start();
    const auto expect_form = [&](const std::string& code, const std::string& credit,
                                 const std::string& town) {
        EXPECT_EQ(rows_of(user, 1, 11), "    Code" + code + "\n" + (code.empty() ? "" : "         -") +
                                            "\n\n\n\n\n\n" + credit + "\n" + credit + "\n\n    Town" + town +
                                            "\n");
    };
    // The sub-screen's town is drawn last, and expect_form compares at once without waiting, so
    // this text has to be there first.
    user.wait_for("town10");
    expect_form("  10", "           5", " town10");
    // Customer 30 is reached from 20 by the down key and by a find, and both ways have to clear
    // the form. 40 comes before them, so that its box has to go too.
    for (const std::string& next : {down, std::string("f30\r")}) {
        press(user, "f40\r", "\u2500\u2500");
        press(user, "f20\r", "town20");
        // The text "town20" stands in two places, and row 3 gets it before the procedure mark has
        // run, so seeing it doesn't tell that "marked" is drawn.
        user.wait_for("marked");
        EXPECT_EQ(user.line(1), "    Code  20       blocked");
        press(user, next, "town30");
        expect_form("  30", "           5", " town30");
    }
    press(user, "f20\r", "town20");
    // A find that fails leaves an empty form but keeps a place in the file: up from the missing 25
    // leads to 20.
    expect_message(user, "f25\r", "Record not found");
    expect_form("", "", "");
    press(user, up, "town20");
    press(user, "e", "Code");
    // "Code" is on the form before and after the key, so waiting for it can't tell that the entry
    // has begun. The old town's going does.
    user.wait_until_gone("town20");
    expect_form("", "", "");
    press(user, cancel, "town20");
    leave(user);
}

// A title ends one column before its field: for a field in column 19, "Registered in" with 13
// characters starts in column 5 and "Credit" with 6 in column 12. Where the title changes with the
// record, nothing of the longer one may stay to the left of the shorter.
TEST(shown_records, have_before_their_fields_the_titles_of_these) {
    const customers shop(3, R"(
        FIELD k PIC 9
        SCREEN main PRIMARY cust ALLOW search entry correct
        DETAIL
            ACCEPT code @ 2,20 TITLE "Code"
            IF code = 20 ACCEPT town @ 3,20 TITLE "Registered in" ELSE ACCEPT credit @ 3,20 TITLE "Credit" END-IF
            FOR k = 1 TO 2 DISPLAY k @ 3 + k,20 END-FOR
            DISPLAY code * 2 @ 4 + k,20 TITLE concat("Twice ", str(code))
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    const auto expect_form = [&](const std::string& code, const std::string& third) {
        user.wait_for("Twice " + code);
        EXPECT_EQ(rows_of(user, 1, 7),
                  "              Code  " + code + "\n" + third +
                      "\n                   1\n                   2\n\n          Twice " + code + "    " +
                      std::to_string(std::stoi(code) * 2) + "\n\n");
    };
    expect_form("10", "            Credit   5");
    press(user, down, "town20");
    expect_form("20", "     Registered in town20");
    press(user, down, "30");
    expect_form("30", "            Credit   5");
    press(user, "e20\r", "Registered in");  // another record's number, but a new one's fields
    // Giving up the entry brings back customer 30, for whom the IF takes the other branch than for
    // the typed 20, so the title has to change back too.
    press(user, cancel, "Really cancel");
    press(user, "y", "Credit");
    leave(user);
}

TEST(shown_records, take_along_what_was_shown_for_the_question) {
    const customers shop(3, R"(
        SCREEN main PRIMARY cust ALLOW search entry correct
        DETAIL
            ACCEPT code @ 2,10 WHEN SCREEN-MODE <> correct SHOW-VALUE
            ACCEPT credit @ 3,10
            CONFIRM
                BEFORE DISPLAY "twice " @ 5,10 credit * 2
                CONFIRMED DISPLAY "stored " @ 6,10 code
            END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    // A correction skips the code, so the 7 goes to the credit and the question shows 14. When it
    // is declined the line must go, as the credit is 5 again.
    press(user, "c7\r", "twice    14");
    expect_message(user, "n\r", "Record not updated");
    user.wait_until_gone("twice");
    press(user, "c7\ry\r", "stored");
    user.wait_for("twice");
    // "twice" was drawn by BEFORE for the record in question and goes with it. "stored" was drawn
    // by CONFIRMED and outlasts the change to another record.
    press(user, down, "20");
    user.wait_until_gone("twice");
    user.wait_for("stored");
    press(user, "e25\r8\r", "twice    16");
    // Once stored, an entry makes way for the next, so "twice" goes with the answer itself. After
    // the correction above it stayed, because the same record did.
    user.type("y\r");
    user.wait_until_gone("twice");
    press(user, cancel, "Find");
    leave(user);
}

// OCCURS 3 repeats row 4 in the rows 4 to 6. What a condition or a procedure draws has to land in
// its record's line and to move with it when the list scrolls.
TEST(shown_records, stand_in_their_own_line_of_a_list) {
    const customers shop(9, R"(
        SCREEN main PRIMARY cust REVIEW OCCURS 3 REVIEW-FROM-START ALLOW search correct
        DETAIL
            ACCEPT code @ 4,3
            IF code = 20 DISPLAY "blocked" @ 4,10 END-IF
            DO show-town
            ACCEPT credit @ 4,40
            DISPLAY credit * 2 @ 4,50 PIC 999 "."
            CONFIRM CONFIRMED REFRESH END-CONFIRM
        END-SCREEN
        PROCEDURE show-town DISPLAY town @ 4,20 END-PROCEDURE)");
    terminal user = shop.start();
    // Builds the expected line, with columns one less than in the program. The doubled credit has
    // three digits: 5 gives "010." and 4 gives "008.", hence the second zero below 5. The credit
    // itself must have one digit, as it is put into the last column of its field.
    const auto row = [](int code, int credit = 5) {
        std::string line(60, ' ');
        const auto put = [&](std::size_t column, const std::string& text) {
            line.replace(column, text.size(), text);
        };
        put(2, code < 100 ? " " + std::to_string(code) : std::to_string(code));
        if (code == 20) put(9, "blocked");
        put(19, "town" + std::to_string(code));
        put(41, std::to_string(credit));
        put(49, (credit < 5 ? "00" : "0") + std::to_string(credit * 2) + ".");
        line.erase(line.find_last_not_of(' ') + 1);
        return line + "\n";
    };
    // Each case goes on from the one before. After finish the marker is on the last row, 60, so
    // down moves the list by one line to 50, 60, 70. In the last case down leads to 20, whose
    // credit becomes 4, and the other two lines must stay as they are.
    const struct {
        std::string keys, rows;
    } cases[] = {{"", row(10) + row(20) + row(30)},
                 {finish, row(40) + row(50) + row(60)},
                 {down, row(50) + row(60) + row(70)},
                 {page_up + page_up, row(10) + row(20) + row(30)},
                 {down + "c\r4\ry\r", row(10) + row(20, 4) + row(30)}};
    for (const auto& test : cases) {
        user.type(test.keys);
        const auto shown = [&] {
            std::string rows;
            for (int line = 3; line <= 5; ++line) {
                const std::string text = "  " + user.text(line, 2, 60);  // without the marker
                // In a blank line nothing is found, and npos + 1 is 0, which leaves an empty
                // string.
                rows += text.substr(0, text.find_last_not_of(' ') + 1) + "\n";
            }
            return rows;
        };
        user.wait_until([&] { return shown() == test.rows; }, test.rows);
    }
    leave(user);
}

TEST(shown_records, stand_in_their_own_line_also_where_another_screen_has_some_of_their_fields) {
    const customers shop(5, R"(
        SCREEN main PRIMARY cust REVIEW OCCURS 4 REVIEW-FROM-START ALLOW search entry-once correct DETAIL
            ACCEPT code @ 4,3 TITLE "Nr"
            DO with-credit SAME ONCE SUB-SCREEN
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN with-credit DETAIL ACCEPT credit @ 4,10 TITLE "Credit" END-SCREEN)");
    terminal user = shop.start();
    const auto expect_list = [&](const std::string& typed, const std::string& rows) {
        user.type(typed);
        const auto shown = [&] {
            std::string all;
            for (int row = 2; row <= 6; ++row)
                all += " " + user.text(row, 1, 15) + "\n";  // without the marker
            return all;
        };
        user.wait_until([&] { return shown() == rows; }, rows);
    };
    const std::string head = "  Nr     Credit \n";
    expect_list("", head + "   10      5    \n   20      5    \n   30      5    \n   40      5    \n");
    expect_list(down + "c\r7\ry\r",
                head + "   10      5    \n   20      7    \n   30      5    \n   40      5    \n");
    // The new customer gets the line below 40, although 25 belongs between 20 and 30, and this
    // pushes 10 out at the top. The credits, which the other screen draws, have to move up beside
    // their codes. This is checked at the question, before the record is stored.
    expect_list("e25\r8\r",
                head + "   20      7    \n   30      5    \n   40      5    \n   25      8    \n");
    press(user, "y\r", "Find");
    leave(user);
}

// A field's help may be a list of the form's own object.
TEST(shown_records, are_those_that_a_correction_changes) {
    const std::string list = R"(
        MODE choose PROMPT "Take" CURRENT
        SCREEN list WINDOW @ 8,10 TO @ 16,70 PRIMARY cust REVIEW OCCURS 4 REVIEW-FROM-START ALLOW choose search
        BEFORE SAVE cust
        DETAIL
            ACCEPT code @ 10,12  DISPLAY town @ 10,30
            CONFIRM AUTO IF SCREEN-MODE = choose EXIT END-IF END-CONFIRM
        AFTER RESTORE cust
        END-SCREEN)";
    const customers shop(4, list + R"(
        MODE peek PROMPT "Peek" CURRENT
        SCREEN main PRIMARY cust ALLOW search correct peek remove
        DETAIL
            DISPLAY "<" @ 1,10 town ">"
            ACCEPT code @ 2,10 WHEN SCREEN-MODE <> correct SHOW-VALUE
            ACCEPT town @ 3,10 ON HELP-KEY DO list RE-ENTER OPTIONAL END-ON
            ACCEPT credit @ 4,10
            CONFIRM WHEN SCREEN-MODE <> peek CONFIRMED IF SCREEN-MODE = peek DO list END-IF END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "f30\r", "<town30");
    press(user, "c" + help, "Take");
    press(user, down + down + down + cancel, "town30");  // looked at only
    // The list was left on another row, yet the correction has to go to 30: its town becomes
    // "new", and the record behind it is 40 with its own town.
    press(user, "new\r7\ry\r", "<new");
    press(user, down, "<town40");
    press(user, "f30\r", "<new");
    press(user, "c" + help, "Take");
    // A customer taken from the list isn't the one being corrected, so the update is refused, with
    // two messages in a row. Neither customer may change, and the form shows 30 again as it was
    // stored.
    expect_message(user, down + "t\r8\ry\r", "can't re-read");
    expect_message(user, "", "Record not updated");
    user.wait_for("<new");
    press(user, "p", "Take");
    // In peek the question is skipped and the list comes up once more. The removal after it has to
    // hit 30, which the form shows, and not the row where the list was left.
    press(user, down + down + cancel + "ry\r", "Find");
    press(user, down, "<town40");
    leave(user);
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 20 town20    5\n 40 town40    5\n");
}

TEST(shown_records, stay_where_a_find_is_given_up_whose_help_has_gone_through_their_file) {
    const customers shop(5, R"(
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT code @ 2,10 HELP "Code?" ON HELP-KEY DO list RE-ENTER OPTIONAL END-ON
            ACCEPT town @ 3,10
        END-SCREEN
        SCREEN list WINDOW @ 8,10 TO @ 16,70 PRIMARY cust REVIEW OCCURS 4 REVIEW-FROM-START ALLOW search
        DETAIL ACCEPT code @ 10,12 TITLE "List" END-SCREEN)");
    terminal user = shop.start();
    // The find is given up by cancel, or by the down key straight from its field. Both have to
    // lead from 30 to 40, although this list reads on in the same object without SAVE and RESTORE.
    for (const std::string& way_out : {cancel + down, down}) {
        press(user, "f30\r", "town30");
        press(user, "f" + help, "List");
        press(user, down + cancel, "Code?");
        press(user, way_out, "town40");
    }
}

// The list's record has a field of the form's that was entered before.
TEST(shown_records, have_at_the_question_also_what_a_list_for_another_field_has_changed) {
    screen_program program(R"(
        FIELD ward PIC 99  bed PIC 99  patient PIC 99
        MODE choose PROMPT "Take" CURRENT
        OBJECT beds TYPE INDEXED FILE "beds" RECORD ward bed END-RECORD KEY ward bed UNIQUE
        OBJECT stays TYPE INDEXED FILE "stays" RECORD patient ward bed END-RECORD KEY patient UNIQUE
        PROCEDURE main
            OPEN beds CREATE  OPEN stays CREATE  SET ward = 2  SET bed = 24  INSERT beds  DO stay
        END-PROCEDURE
        SCREEN stay PRIMARY stays ALLOW entry DETAIL
            ACCEPT patient @ 2,10 HELP "Patient?"
            ACCEPT ward @ 3,10
            ACCEPT bed @ 4,10 HELP "Bed?" ON HELP-KEY DO free-beds RE-ENTER OPTIONAL END-ON
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN free-beds WINDOW @ 8,10 TO @ 16,70 PRIMARY beds REVIEW OCCURS 4 REVIEW-FROM-START
            ALLOW choose search
        DETAIL
            ACCEPT ward @ 10,12  ACCEPT bed @ 10,30
            CONFIRM AUTO IF SCREEN-MODE = choose EXIT END-IF END-CONFIRM
        END-SCREEN)");
    terminal user = program.start();
    press(user, "7\r1\r", "Bed?");
    press(user, help, "Take");
    press(user, "t", "Bed?");
    press(user, enter, "Confirm (Y/N)?");
    // Ward 1 was typed and left, then the list took ward 2 with bed 24 through the fields that
    // both records share. The question must show the 2 as well, though the user hasn't been back
    // in that field.
    EXPECT_EQ(rows_of(user, 2, 3), "          2\n         24\n");
}

TEST(shown_records, have_at_the_question_also_what_a_correction_has_opened_and_passed_over) {
    const customers shop(1, R"(
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT code @ 2,10
            ACCEPT town @ 3,10
            IF code > 15 ACCEPT credit @ 4,10 ELSE DISPLAY "  none" @ 4,10 END-IF
            ACCEPT town @ 5,10 WHEN code > 15
            ACCEPT town @ 6,10 WHEN credit = 8
            ACCEPT code @ 7,10 HELP "Again?" VALIDATIONS SET credit = 8 END-VALIDATIONS
            DO more SAME ONCE SUB-SCREEN
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN more DETAIL ACCEPT credit @ 8,10 READ-ONLY WHEN code > 15 END-SCREEN)");
    terminal user = shop.start();
    user.wait_for("none");
    press(user, "c20\r" + finish, "Confirm (Y/N)?");
    // The new code 20 is above 15, so row 4 has the credit instead of "none" and row 5 has a town,
    // though finish went past both. The sub-screen's credit in row 8 opens by the same condition.
    EXPECT_EQ(rows_of(user, 2, 4), "         town10\n           5\n         town10\n");
    EXPECT_EQ(user.text(7, 9, 3), "  5") << user.screen();
    press(user, up, "Again?");
    // Leaving the last field runs its validation, which sets the credit to 8. Row 4 must show
    // that, and row 6, whose condition is a credit of 8, now has its town.
    press(user, enter, "Confirm (Y/N)?");
    EXPECT_EQ(rows_of(user, 3, 5), "           8\n         town10\n         town10\n");
}

TEST(shown_records, have_at_the_question_a_field_that_was_closed_in_two_windows) {
    const customers shop(1, R"(
        FIELD n PIC 9
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT code @ 2,10 HELP "Code?" ON HELP-KEY DO other RE-ENTER OPTIONAL END-ON
            DO more SAME ONCE SUB-SCREEN
            CONFIRM END-CONFIRM
        END-SCREEN
        PROCEDURE other WINDOW @ 10,10 TO @ 20,70 DO more SAME ONCE  ACCEPT n @ 12,12 HELP "N?" END-PROCEDURE
        SCREEN more DETAIL ACCEPT credit @ 15,15 READ-ONLY WHEN code > 15 END-SCREEN)");
    terminal user = shop.start();
    press(user, "c", "Code?");
    press(user, help, "N?");
    press(user, "1\r", "Code?");
    // With code 10 the credit was closed, in the form and also in the window that the help opened
    // over the same place. The 20 opens it, and it has to appear in the form.
    press(user, "20\r", "Confirm (Y/N)?");
    EXPECT_EQ(user.line(14), "                5") << user.screen();
}

TEST(shown_records, have_what_others_have_stored_while_a_program_was_called) {
    customers shop(1, R"(
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT town @ 3,10 HELP "Town?" ON HELP-KEY CALL "sub" RE-ENTER OPTIONAL END-ON
            ACCEPT credit @ 4,10
            CONFIRM END-CONFIRM
        END-SCREEN)");
    shop.compile("sub", "PROCEDURE main DISPLAY \"called\" @ 10,10 PAUSE END-PROCEDURE");
    colleague other(shop);
    terminal user = shop.start();
    press(user, "c", "Town?");
    press(user, help, "called");
    // The called program waits at its PAUSE, so the rename falls into the middle of the
    // correction. The Enter that then leaves the town as it is must keep u10 and not write back
    // the town10 read before.
    other.does(colleague::renames, 10);
    press(user, enter, "Town?");
    press(user, "\r7\ry\r", "u10");
    leave(user);
    EXPECT_EQ(shop.stored(), " 10 u10       7\n");
}

TEST(shown_records, are_as_they_are_stored_behind_every_step) {
    const customers shop(3, R"(
        OBJECT others LIKE cust
        SCREEN main PRIMARY cust ALLOW search entry correct duplicate remove DETAIL
            ACCEPT code @ 2,10
            DO with-town SAME ONCE SUB-SCREEN
            ACCEPT credit @ 4,10 ON HELP-KEY
                SAVE cust  GET others KEY IS code LOCK  SET credit = 77  UPDATE others  RESTORE cust
                RE-ENTER OPTIONAL
            END-ON
            CONFIRM CONFIRMED REFRESH END-CONFIRM
        END-SCREEN
        SCREEN with-town DETAIL ACCEPT town @ 3,10 END-SCREEN)");
    terminal user = shop.start();
    const auto expect_shown = [&](const std::string& code, const std::string& town,
                                  const std::string& credit) {
        const std::string shown = code + "\n" + town + "\n" + credit + "\n";
        user.wait_until([&] { return user.cursor().row == 22 && rows_of(user, 1, 3) == shown; }, shown);
    };
    const std::string indent(9, ' ');
    press(user, down, "town20");
    // Each of these begins something on customer 20 and gives it up, with the message that this
    // brings, or none. The last one duplicates 20 as 95, changes town and credit and declines; the
    // form must then show 20 as stored.
    const struct {
        std::string typed, message;
    } cancelled[] = {{"c" + cancel, ""},
                     {"c\r" + cancel, "Record not updated"},
                     {"e" + cancel, ""},
                     {"d95\rx\r7\rn\r", "Record not updated"}};
    for (const auto& [typed, message] : cancelled) {
        message.empty() ? user.type(typed) : expect_message(user, typed, message);
        expect_shown(indent + " 20", indent + "town20", indent + "  5");
    }
    // The help key stores a credit of 77 through the second object while the new town is only
    // typed. The form and the file have to end with both.
    user.type("c\rnew\r" + help + "\ry\r");
    expect_shown(indent + " 20", indent + "new", indent + " 77");
    user.type("ry\r");
    expect_shown("", "", "");
    leave(user);
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 30 town30    5\n");
}

TEST(shown_records, have_behind_a_mode_what_a_colleague_and_the_program_itself_have_stored_meanwhile) {
    // Stores through a second object on the same file with a credit field of its own, so the 7
    // doesn't get into the form's field by itself.
    const std::string by_another = "GET others KEY IS code LOCK SET others.credit = 7 UPDATE others";
    for (const std::string clauses : {"", " REVIEW OCCURS 3 REVIEW-FROM-START"})
        for (const std::string& stored : {std::string("SET credit = 7 UPDATE cust"), by_another}) {
            SCOPED_TRACE(stored + clauses);
            const customers shop(
                3, R"(
                OBJECT others LIKE cust NO-JOINS
                MODE trust PROMPT "Trust" CURRENT PERFORM more
                PROCEDURE more )" +
                       stored +
                       R"( DISPLAY "Trusted" @ 10,10 PAUSE CLEAR @ 10,10 TO @ 10,20 END-PROCEDURE
                SCREEN main PRIMARY cust)" +
                       clauses + R"( ALLOW search trust
                DETAIL DISPLAY concat(str(code), town, str(credit), ".") @ 3,10
                    CONFIRM WHEN FALSE END-CONFIRM END-SCREEN)");
            colleague other(shop);
            terminal user = shop.start();
            press(user, "", "10town10  5.");
            press(user, down + "t", "Trusted");
            other.does(colleague::renames, 20);
            // The program stored its credit before the pause and the colleague the town during it,
            // so both have to be read from the file again. The town fills six places and the
            // credit three, which puts 3 + 2 = 5 blanks between "u20" and "7".
            press(user, enter, "20u20     7.");
            leave(user);
        }
}

TEST(shown_records, are_next_behind_a_removed_one_whatever_the_steps_between_look_at) {
    // Reads another record and puts the old one back, at the question and after it. If the place
    // in the file stayed at 50, the down key would lead to 60 instead of 30.
    const std::string look = " SAVE cust GET cust KEY IS 50 RESTORE cust ";
    const customers shop(6,
                         "FIELD told PIC 9 MODE tell PROMPT \"Tell\" PERFORM telling "
                         "SCREEN main PRIMARY cust ALLOW search remove tell DETAIL ACCEPT code @ 2,10 "
                         "ACCEPT town @ 3,10 CONFIRM WHEN SCREEN-MODE <> tell BEFORE" +
                             look + "CONFIRMED" + look +
                             "END-CONFIRM END-SCREEN "
                             "PROCEDURE telling SET told += 1 DISPLAY told @ 16,12 \".\" END-PROCEDURE");
    terminal user = shop.start();
    press(user, "f20\r", "town20");
    press(user, "ry\rt", "1.");
    press(user, down, "town30");
    leave(user);
}

TEST(shown_records, are_the_users_own_also_where_others_have_the_same_key) {
    const std::string people = R"(
        OBJECT people TYPE INDEXED FILE "people" RECORD code PIC 99 town PIC X(4) age PIC 99 END-RECORD
        KEY code UNIQUE KEY town )";
    const screen_program shop;
    shop.write_file("create.spl", people + R"(FIELD i PIC 9 PROCEDURE main OPEN people CREATE FOR i = 1 TO 4
        SET code = i SET town = "beta" SET age = i INSERT people END-FOR END-PROCEDURE)");
    shop.write_file("list.spl", people + R"(PROCEDURE main
        EXTRACT people DETAIL MESSAGE code town age END-EXTRACT END-PROCEDURE)");
    shop.run("zorcmp -l -n create list && zorspl -b 0 create");
    // What is stored at the start, as a separate program lists it. The file is shared by the cases
    // below, so each has to leave it like this for the next.
    const std::string before = shop.run_batch("list"), list = " REVIEW OCCURS 6 REVIEW-FROM-START";
    const std::string by_town = "PRIMARY people ON INDEX 2",
                      sorted = "SELECT * FROM people ORDER BY town FOR UPDATE";
    const std::string get = "SAVE people GET people KEY IS 3 RESTORE people REFRESH DATA",
                      select = "SELECT * FROM people DETAIL END-SELECT REFRESH DATA";
    // The four people have the same town, so the key of index 2 doesn't tell them apart. Forms,
    // lists and sorted selections are tried, some with a step behind the question that reads other
    // records.
    const struct {
        std::string clauses, looks;
    } screens[] = {{by_town, ""},         {by_town + list, ""}, {by_town + " SAME town" + list, ""},
                   {sorted, ""},          {sorted + list, ""},  {by_town, get},
                   {by_town + list, get}, {by_town, select},    {"PRIMARY people", select}};
    for (const auto& [clauses, looks] : screens) {
        SCOPED_TRACE(clauses + " " + looks);
        shop.write_file("main.spl",
                        people + "PROCEDURE main SET town = 'beta' DO them END-PROCEDURE SCREEN them " +
                            clauses + R"( ALLOW search entry correct duplicate remove
            DETAIL
                ACCEPT code @ 3,10 WHEN SCREEN-MODE <> correct SHOW-VALUE
                ACCEPT town @ 3,20 ACCEPT age @ 3,30
                CONFIRM CONFIRMED )" +
                            looks + R"( END-CONFIRM
            END-SCREEN
        )");
        shop.run("zorcmp -ln main");
        terminal user = shop.start();
        user.wait_for("beta");
        // Record 9 is made once as a duplicate of the second one and once by entry, with the town
        // "beta" like the others.
        for (const std::string& key : {down + "d9\r\r55\ry\r", "e9\rbeta\r55\ry\r" + cancel}) {
            press(user, key, "55");
            press(user, "c\r66\ry\r", "66");
            // A second correction shows that the first, and what was read behind it, hasn't led
            // away from record 9.
            press(user, "c\r77\ry\r", "77");
            user.type("ry\r");
            user.wait_until_gone("77");
        }
        leave(user);
        // Had a correction or the removal hit another "beta", an age or a whole record would
        // differ here.
        EXPECT_EQ(shop.run_batch("list"), before);
    }
}
