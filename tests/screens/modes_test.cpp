// A form over one record: its modes, and two clerks at one customer.
#include <fstream>

#include "lib/site/settings.h"
#include "tests/screens/clerk.h"

using namespace keys;

// The help texts differ, so a test that waits for one knows in which field the cursor stands.
// Screen positions in the programs count from 1, those of user.line and user.text from 0: the town
// at 3,10 is read by line(2) or text(2, 9, 8).
const std::string fields = R"(
    ACCEPT code @ 2,10 HELP "Code?"
    ACCEPT town @ 3,10 HELP "Town?"
    ACCEPT credit @ 4,10 HELP "Credit?"
)";
// With the second ending the record is read again behind a yes. Tests that run with both make sure
// that this changes nothing about which record is the current one.
const std::string asks = "CONFIRM END-CONFIRM", refreshes = "CONFIRM CONFIRMED REFRESH DATA END-CONFIRM";
const std::string not_updated = "Record not updated";
// The question is what CONFIRM asks. The help of Correct tells that the user is back on the mode
// bar with the cursor on that mode, so it serves as the sign that a correction has ended.
const std::string question = "Confirm", correct_help = "Correct values";

// Builds a screen over the customers: clauses come in front of DETAIL, the end behind the three
// fields. Without clauses there is no ALLOW, and the tests still choose Find, Entry, Correct and
// Remove. What a test declares besides, such as modes and procedures, it puts before or behind
// this string.
static std::string form(const std::string& clauses = "", const std::string& end = asks) {
    return "SCREEN main PRIMARY cust " + clauses + " DETAIL " + fields + end + " END-SCREEN";
}

TEST(modes, step_through_the_file_and_find_by_key) {
    const std::string lines = R"(
        CLEAR LINES 6 TO 8  SET at-row = 6
        WHILE at-row < 8 DISPLAY town @ at-row,30  SET at-row += 1 END-WHILE )";
    const customers shop(3, "FIELD at-row PIC 99 MODE drop-it PROMPT 'Drop' REMOVE PROCESS " +
                                form("ALLOW search entry correct remove drop-it", lines + asks));
    terminal user = shop.start();
    user.wait_for("Remove");
    EXPECT_EQ(user.line(22), " Find Entry Correct Remove Drop");
    user.wait_for("town10");
    press(user, up, "At start");
    press(user, down, "town20");
    press(user, down + down, "At end");
    press(user, up, "town20");

    press(user, "f10\r", "town10");
    // Return behind the last part of the key asks for exactly 25, which nobody has. The fields are
    // emptied then, and Correct and Drop, which is a kind of Remove, have no record to work on.
    expect_message(user, "f25\r", "Record not found with key specified");
    user.wait_until_gone("town");
    for (const std::string mode : {"c", "d"})
        expect_message(user, mode, "You are not positioned on a current record");
    // The finish key takes the next record at or behind the typed key, so the same 25 leads to 30.
    // An arrow typed in the field steps from the record where Find was chosen, 30 to 20, and a
    // cancelled Find leaves that one current: down leads to 30 again.
    press(user, "f25" + finish, "town30");
    press(user, "f" + up, "town20");
    press(user, "f" + cancel + down, "town30");
    press(user, "f10\r", "town10");
    // Customer 10 is removed first, so there is nothing in front of its place and the page key
    // reports the start. The fields must stay empty then, not show the removed customer again.
    press(user, "ry\rf" + page_up, "At start");
    EXPECT_EQ(user.line(1) + user.line(2) + user.line(3), "") << user.screen();
    leave(user);
}

TEST(modes, keep_what_stands_below_the_fields_though_it_is_cleared_in_front_of_them) {
    const std::string below = "DISPLAY concat(\"below \", town) @ 6,5 ";
    const customers shop(
        2,
        "SCREEN main PRIMARY cust ALLOW search entry correct remove DETAIL CLEAR LINES 6 TO 8 "
        "DISPLAY 'Please wait' @ 9,5 CLEAR LINES 9 TO 9 " +
            fields + below + asks + " END-SCREEN");
    terminal user = shop.start();
    user.wait_for("below town10");
    for (const std::string& mode : {std::string("r"), "c" + finish}) {
        press(user, mode, question);
        EXPECT_EQ(user.line(5), "    below town10") << mode;
        EXPECT_EQ(user.line(8), "") << mode;
        press(user, "n", "Remove");
    }
    // An entry has no record yet, so the text of the last one must not stand below the empty
    // fields. After cancel and down it is written for customer 20.
    press(user, "e", "Code?");
    EXPECT_EQ(user.line(5), "") << user.screen();
    press(user, cancel + down, "below town20");
    leave(user);
}

TEST(modes, open_on_the_record_that_was_named_and_else_on_the_first_one) {
    const std::string town = "         town";
    // The statement in before runs in front of the screen and names a record by its key. In
    // descending order the place of 15 is followed by 10; behind 5 nothing follows, so nothing is
    // shown. Without a name the screen opens on the first row that its clauses leave: 30, or 20
    // where code has to be below 25.
    const struct {
        std::string key, clauses, before, shown;
    } cases[] = {
        {"", "", "", town + "10"},
        {" DESC", "", "", town + "30"},
        {" DESC", "WHERE code < 25", "", town + "20"},
        {" DESC", "", "SET code = 15", town + "10"},
        {" DESC", "", "SET code = 5", ""},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.key + test.clauses + test.before);
        // INITIALISE is needed: without it the fields would still have customer 30 from the last
        // insert when the screen opens, and the cases that name nobody would name him.
        screen_program program(R"(
            OBJECT cust TYPE INDEXED FILE "cust" RECORD code PIC 999 town PIC X(8) END-RECORD KEY code)" +
                               test.key + R"( UNIQUE
            PROCEDURE main
                OPEN cust CREATE
                SET code = 10 SET town = "town10" INSERT cust
                SET code = 20 SET town = "town20" INSERT cust
                SET code = 30 SET town = "town30" INSERT cust
                CLOSE cust  INITIALISE cust  )" +
                               test.before + R"(
                DO customers
            END-PROCEDURE
            SCREEN customers PRIMARY cust )" +
                               test.clauses + R"( ALLOW search DETAIL
                ACCEPT code @ 2,10  ACCEPT town @ 3,10
            END-SCREEN)");
        terminal user = program.start();
        // The bar is awaited, not a town, because the last case shows none.
        user.wait_for("Find");
        EXPECT_EQ(user.line(2), test.shown) << user.screen();
    }
}

TEST(modes, find_the_first_record_with_the_parts_of_the_key_that_were_typed) {
    const std::string file = R"(
        OBJECT shops TYPE INDEXED FILE "shops"
            RECORD town PIC X(8) shop-no PIC 99 shop-name PIC X(8) END-RECORD KEY IS town shop-no UNIQUE)";
    // Two shops in Leeds share the first part of the key, so that the number decides between them.
    // The towns around them show a search that runs too far or stops too early.
    screen_program program(file + R"(
        PROCEDURE main
            OPEN shops CREATE
            SET town = "Bern"   SET shop-no = 7  SET shop-name = "Bern-7"   INSERT shops
            SET town = "Chur"   SET shop-no = 2  SET shop-name = "Chur-2"   INSERT shops
            SET town = "Leeds"  SET shop-no = 3  SET shop-name = "Leeds-3"  INSERT shops
            SET town = "Leeds"  SET shop-no = 9  SET shop-name = "Leeds-9"  INSERT shops
            SET town = "York"   SET shop-no = 1  SET shop-name = "York-1"   INSERT shops
        END-PROCEDURE)");
    program.run("zorspl -b 0 main");
    const std::string town = "ACCEPT town @ 3,10 ", number = "ACCEPT shop-no @ 4,10 ";
    // Return leaves the first field and the finish key ends the search in the second, whose value
    // is then not typed.
    const std::string next = "\r" + finish;
    // A part left empty stands for whatever comes first: "Leeds" leads to 3, "Lee" does so too,
    // and 7 without a town to Bern. "Leeds" and 4 with the finish key lead to the next number, 9.
    // The order of the fields on the screen doesn't matter, but the order of the rows does: with
    // shop-no descending Leeds begins with 9.
    const struct {
        std::string clauses, fields;
        std::vector<std::array<std::string, 2>> finds;
    } screens[] = {
        {"PRIMARY shops",
         town + number,
         {{"Leeds" + next, "Leeds-3"},
          {"Leeds" + finish, "Leeds-3"},
          {"Leeds\r\r", "Leeds-3"},
          {"Leeds\r9\r", "Leeds-9"},
          {"Leeds\r4" + finish, "Leeds-9"},
          {"Lee" + next, "Leeds-3"},
          {"\r7\r", "Bern-7"}}},
        {"PRIMARY shops", town + "DISPLAY shop-no @ 4,10 ", {{"Leeds\r", "Leeds-3"}}},
        {"PRIMARY shops",
         number + town + "DEFAULT 'Leeds' ",
         {{"9\r\r", "Leeds-9"}, {"9" + next, "Leeds-9"}}},
        {"SELECT * FROM shops ORDER BY town shop-no DESC", town + number, {{"Leeds" + next, "Leeds-9"}}},
        {"PRIMARY shops FIND-FOR-CURRENCY", town + number, {{cancel + "rLeeds" + next, "Leeds-3"}}},
        {"PRIMARY shops FIND-FOR-CURRENCY",
         town + "WHEN SCREEN-MODE <> remove SHOW-VALUE " + number,
         {{cancel + "rLeeds" + next, "Leeds-3"}}},
    };
    // The cases with FIND-FOR-CURRENCY cancel the Find and choose Remove, which then asks for the
    // key itself. In the last one the WHEN belongs to the town and shuts it for Remove, yet it is
    // asked for when the record is looked up.
    for (const auto& screen : screens) {
        program.compile("screen", file + " SCREEN main " + screen.clauses + " ALLOW search remove DETAIL " +
                                      screen.fields +
                                      "DISPLAY shop-name @ 5,10 CONFIRM END-CONFIRM END-SCREEN");
        for (const auto& [typed, found] : screen.finds) {
            SCOPED_TRACE(screen.clauses + ": " + testing::PrintToString(typed));
            // The program is started anew for each search, which so begins at Bern-7 and doesn't
            // depend on where the one before has ended.
            terminal user = program.start("screen");
            press(user, "", "Bern-7");
            press(user, "f" + typed, found);
        }
    }
}

TEST(modes, ask_over_the_value_that_the_statements_of_a_field_have_given_it) {
    // In each case the statements of the field put "given" into the town, and left_by is what
    // makes them run: a key, a value to be checked, or nothing but a second of waiting. The value
    // set there must go with the user to the next field.
    const struct {
        std::string clauses, left_by;
    } cases[] = {
        {"ON HELP-KEY SET town = 'given' END-ON", help},
        {"ON DOWN-ARROW SET town = 'given' END-ON", down},
        {"VALIDATIONS SET town = 'given' END-VALIDATIONS", "x\r"},
        {"DISALLOW 'x' ON ERROR SET town = 'given' END-ON", "x\r"},
        {"TIME-OUT 1 ON ERROR SET town = 'given' END-ON", ""},
    };
    customers shop(1, form());
    for (const auto& test : cases) {
        SCOPED_TRACE(test.clauses);
        shop.compile("given", customer_file +
                                  "SCREEN main PRIMARY cust DETAIL ACCEPT code @ 2,10 ACCEPT town @ 3,10 " +
                                  test.clauses +
                                  " ACCEPT credit @ 4,10 HELP 'Credit?' CONFIRM END-CONFIRM END-SCREEN");
        terminal user = shop.start("given");
        user.wait_for("town10");
        // Both a correction and an entry are tried. Return passes the code field, then the town is
        // left by its own way. The correction is refused at the end, so the entry behind it starts
        // from an unchanged file.
        for (const std::string mode : {"c\r", "e15\r"}) {
            press(user, mode + test.left_by, "Credit?");
            press(user, "7\r", question);
            // Eight characters are compared, the whole field. A rest of "town10" or the typed "x"
            // behind the given value would be noticed.
            EXPECT_EQ(user.text(2, 9, 8), "given   ");
            if (mode == "c\r") expect_message(user, "n\r", not_updated);
        }
    }
}

TEST(modes, ask_on_the_screen_before_a_field_also_when_that_is_checked_again_unasked) {
    // BEFORE-ACCEPT calls a small screen whenever the code is taken up. RE-ENTER code AUTO goes
    // back to that field without stopping there if its value is valid, but its statements run all
    // the same.
    const customers shop(1, R"(
        FIELD reason PIC X(8)
        SCREEN main PRIMARY cust ALLOW entry-once
        DETAIL
            ACCEPT code @ 2,10 HELP "Code?" BEFORE-ACCEPT DO ask END-BEFORE-ACCEPT
            ACCEPT town @ 3,10 HELP "Town?"
                VALIDATIONS IF town = "again" RE-ENTER code AUTO END-IF END-VALIDATIONS
            CONFIRM AUTO END-CONFIRM
        END-SCREEN
        SCREEN ask ALLOW entry-once DETAIL ACCEPT reason @ 5,10 HELP "Reason?" END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Reason?");
    press(user, "a\r", "Code?");
    press(user, "15\r", "Town?");
    // "again" sends the user back to the code. The reason is asked a second time, and then the
    // cursor comes straight to the town: the 15 typed before is checked without a new question.
    press(user, "again\r", "Reason?");
    press(user, "b\r", "Town?");
    user.type("new\r");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 15 new       0\n");
}

TEST(modes, of_a_screen_called_into_the_window_take_the_place_of_its_callers) {
    // The card uses the whole window of its caller, so its modes replace those in the bar. Look is
    // in both lists; Arrange must go when New and Correct come, and come back when the card is
    // cancelled.
    const customers shop(1, R"(
        MODE look PROMPT "Look" CURRENT PERFORM card
        MODE longer PROMPT "Arrange"
        MODE short PROMPT "New"
        SCREEN main PRIMARY cust ALLOW look longer DETAIL ACCEPT code @ 2,10 END-SCREEN
        SCREEN card PRIMARY cust ALLOW look short correct DETAIL ACCEPT town @ 3,10 END-SCREEN)");
    terminal user = shop.start();
    user.wait_for("Look Arrange");
    press(user, "l", "Look New Correct");
    EXPECT_EQ(user.screen().find("Arrange"), std::string::npos);
    press(user, cancel, "Look Arrange");
    EXPECT_EQ(user.screen().find("Correct"), std::string::npos);
    leave(user);
}

TEST(modes, are_those_of_the_screen_in_a_procedure_that_it_calls) {
    // A procedure called without a mode sees the mode of the screen, also two calls deep:
    // note-name writes "entry" into the town. Where the call names one, as in DO note-found find,
    // the procedure sees that one, and credit becomes 7. The stored line " 15 entry     7" proves
    // both.
    const customers shop(1, R"(
        SCREEN main PRIMARY cust ALLOW entry
        DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            DO note-new  DO note-found find
            CONFIRM AUTO END-CONFIRM
        END-SCREEN
        PROCEDURE note-new IF screen-mode = entry DO note-name END-IF END-PROCEDURE
        PROCEDURE note-name SET town = mode-name END-PROCEDURE
        PROCEDURE note-found IF screen-mode = find SET credit = 7 END-IF END-PROCEDURE)");
    terminal user = shop.start();
    press(user, "", "Code?");
    press(user, "15\r", "Code?");
    leave(user);
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 15 entry     7\n");
}

// A colleague changes the customer while the record stands on the screen.
TEST(modes, are_refused_for_a_record_that_does_not_allow_them_any_more) {
    const std::string list = " REVIEW OCCURS 2 REVIEW-FROM-START",
                      sorted = "SELECT * FROM cust ORDER BY town";
    // The kinds of screen for which a mode is tried. The plain ones can correct, duplicate and
    // remove; the modes that merely perform a routine are also tried on a sorted selection without
    // a lock, on one with some of the fields, and on a join in a list.
    const std::vector<std::string> plain = {"PRIMARY cust", "PRIMARY cust" + list, sorted + " FOR UPDATE"},
                                   all = {plain[0], plain[1], sorted, "SELECT code, credit FROM cust",
                                          "SELECT * FROM cust, towns ORDER BY credit" + list};
    // The struct refers to the vectors above and doesn't copy them, so they have to live as long
    // as the cases.
    const struct {
        std::string kind, offers;
        const std::vector<std::string>& screens;
    } cases[] = {{"CURRENT", "paid 1 with 5.", all},
                 {"CURRENT LOCK", "paid 1 with 5.", all},
                 {"CORRECT PROCESS CURRENT", "Credit?", plain},
                 {"DUPLICATE CURRENT", "Credit?", plain},
                 {"REMOVE PROCESS CURRENT", "Confirm", plain}};
    for (const auto& [kind, offers, screens] : cases)
        for (const std::string& screen : screens) {
            SCOPED_TRACE(kind + " " + screen);
            // WHEN allows Pay for a credit of 5; NO-HIDE keeps it in the bar otherwise, so that
            // the user can still choose it and be refused. The detail writes the credit too, which
            // shows whether the screen has followed the file.
            const customers shop(2, R"(
                FIELD paid PIC 9
                OBJECT towns LIKE cust NO-JOINS
                MODE pay PROMPT "Pay" )" +
                                        kind + R"( WHEN credit = 5 NO-HIDE PERFORM paying
                MODE look PROMPT "Look" PERFORM looking
                PROCEDURE paying SET paid += 1 DO looking END-PROCEDURE
                PROCEDURE looking DISPLAY concat("paid ", str(paid), " with ", str(credit), ".") @ 12,5 END-PROCEDURE
                SCREEN main )" + screen +
                                        R"( ALLOW pay look search
                DETAIL DISPLAY concat("has ", str(credit), ".") @ 2,5 ACCEPT credit @ 2,20 HELP "Credit?"
                    CONFIRM AUTO END-CONFIRM END-SCREEN)");
            // 12 - credit swaps 5 and 7, so the same program takes the permission away when it
            // runs first and gives it back when it runs again.
            shop.write_file("other.spl", customer_file + R"(
                PROCEDURE main GET cust KEY IS 10 LOCK SET credit = 12 - credit UPDATE cust END-PROCEDURE)");
            shop.run("zorcmp -l -n other");
            terminal user = shop.start();
            press(user, "", "Pay");
            shop.run_batch("other");
            // The screen still shows 5 when p is typed, but the file has 7. The mode must be
            // judged by the file: paid stays 0, and Look behind it sees the credit 7.
            press(user, "pl", "paid 0 with 7.");
            EXPECT_EQ(shop.stored(), " 10 town10    7\n 20 town20    5\n");
            // Now the file has 5 again while the screen knows 7. Pay must be allowed once more, or
            // start its correction or removal.
            shop.run_batch("other");
            press(user, "l", "has 5.");
            press(user, "p", offers);
        }
}

TEST(modes, work_with_what_their_record_holds_by_then) {
    const std::string list = " REVIEW OCCURS 2 REVIEW-FROM-START", joined = "SELECT * FROM cust, hires",
                      least = "SELECT * FROM cust WHERE credit < 6";
    // The rows with credit below 6 are a special case: the colleague stores 7, so the customer
    // doesn't belong to the selection any more, and Pay still has to work with him and his new
    // credit.
    for (const std::string& screen : {std::string("PRIMARY cust"), "PRIMARY cust" + list, least, least + list,
                                      joined, joined + list, joined + " ORDER BY credit" + list}) {
        SCOPED_TRACE(screen);
        const customers shop(2, R"(
            FIELD paid PIC 9
            OBJECT hires TYPE INDEXED FILE "hires" RECORD code paid END-RECORD KEY code UNIQUE
            MODE reckon PROMPT "Reckon" CURRENT PERFORM reckoning
            MODE pay PROMPT "Pay" CURRENT PERFORM paying
            PROCEDURE main OPEN hires CREATE SET code = 10 INSERT hires CLOSE hires DO desk END-PROCEDURE
            PROCEDURE reckoning SET credit = 99 DISPLAY "reckoned" @ 12,5 END-PROCEDURE
            PROCEDURE paying DISPLAY concat("pays ", str(credit), ".") @ 12,5 END-PROCEDURE
            SCREEN desk )" + screen +
                                    R"( ALLOW reckon pay search
            DETAIL DISPLAY code @ 2,5 credit @ 2,20 CONFIRM AUTO END-CONFIRM END-SCREEN)");
        shop.write_file("other.spl", customer_file + R"(
            PROCEDURE main GET cust KEY IS 10 LOCK SET credit = 7 UPDATE cust END-PROCEDURE)");
        shop.run("zorcmp -l -n other");
        terminal user = shop.start();
        press(user, "", "Pay");
        // Reckon puts 99 into the field and doesn't store it. Pay has to begin with the record, so
        // it says 5, and after the colleague's change 7.
        press(user, "r", "reckoned");
        press(user, "p", "pays 5.");
        shop.run_batch("other");
        press(user, "p", "pays 7.");
        leave(user);
    }
}

TEST(modes, that_a_call_names_are_judged_by_the_record_that_it_names) {
    // Two customers are called by the same statement. The fields hold the credit 7 of customer 20
    // while the code names 10, whose own credit is 5. So the first call must be refused although
    // the fields would satisfy the condition, and the second one must pay.
    const customers shop(2, R"(
        MODE pay PROMPT "Pay" CURRENT LOCK WHEN credit = 7 NO-HIDE PERFORM paying
        PROCEDURE main
            GET cust KEY IS 20 LOCK SET credit = 7 UPDATE cust
            SET code = 10 DO card pay  // with the credit of 20 in the fields
            INITIALISE cust SET code = 20 DO card pay
            PAUSE
        END-PROCEDURE
        PROCEDURE paying DISPLAY concat("pays ", str(code), ".") @ 12,5 PAUSE END-PROCEDURE
        SCREEN card WINDOW @ 4,5 TO @ 14,60 PRIMARY cust
        DETAIL DISPLAY concat("card ", str(code), ".") @ 6,10 CONFIRM AUTO END-CONFIRM END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "card 10.");
    press(user, enter, "pays 20.");
}

TEST(modes, are_judged_by_the_record_that_the_user_names_for_them) {
    // The form shows customer 10, for whom the condition fails. FIND-FOR-CURRENCY asks for the
    // customer first, so the condition can't be judged before the code is typed: with 20 the mode
    // is performed.
    const customers shop(2, R"(
        MODE pay PROMPT "Pay" CURRENT WHEN code = 20 NO-HIDE PERFORM paying
        PROCEDURE paying DISPLAY concat("pays ", str(code), ".") @ 12,5 END-PROCEDURE
        SCREEN main PRIMARY cust FIND-FOR-CURRENCY ALLOW pay search
        DETAIL ACCEPT code @ 2,5 HELP "Code?" DISPLAY town @ 2,10 CONFIRM AUTO END-CONFIRM END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Pay");
    press(user, "p", "Code?");
    press(user, "20\r", "pays 20.");
}

TEST(modes, ask_on_a_page_that_a_procedure_of_the_screen_calls_and_perform_once) {
    const std::string list = " REVIEW OCCURS 3 REVIEW-FROM-START", plain = "SCREEN more-page",
                      with_file = plain + " PRIMARY cust";
    const struct {
        std::string screen, page, done;
    } cases[] = {{"", plain, "row 0, 1 mended."},
                 {"", with_file, "row 0, 1 mended."},
                 {list, plain, "row 4, 1 mended."}};
    for (const auto& [screen, page, done] : cases) {
        SCOPED_TRACE(screen + page);
        // The procedure noting counts the performances in mended and shows the count on a screen
        // of its own. With two pages and a procedure between them the count must be 1, not one for
        // each page.
        const customers shop(2, R"(
            FIELD at-row PIC 99 mended PIC 9
            MODE mend PROMPT "Mend" CORRECT PROCESS PERFORM noting
            SCREEN main PRIMARY cust)" +
                                    screen +
                                    R"( ALLOW mend entry
            DETAIL
                ACCEPT code @ 4,10 WHEN SCREEN-MODE = entry SHOW-VALUE HELP "Code?"
                ACCEPT town @ 4,20 HELP "Town?"
                DO more
                CONFIRM AUTO END-CONFIRM
            END-SCREEN
            PROCEDURE more SET at-row = review-row DO more-page SAME ONCE END-PROCEDURE
            )" + page + R"( DETAIL ACCEPT credit @ 4,30 HELP "Credit?" END-SCREEN
            PROCEDURE noting SET mended += 1 DO slip SAME END-PROCEDURE
            SCREEN slip DETAIL
                DISPLAY concat("row ", str(at-row), ", ", str(mended), " mended.") @ 12,5 END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Mend");
        press(user, "m", "Town?");
        // The code is closed except for Entry, so Mend begins in the town. The credit typed on the
        // second page must be stored with the town of the first: " 10 york      8".
        press(user, "york\r", "Credit?");
        press(user, "8\r", done);
        // Where the page has no file of its own, Entry is tried too. The new record has to take
        // the credit from that page, and the next empty one follows at once.
        if (page == plain) {
            press(user, "e", "Code?");
            press(user, "15\rleeds\r", "Credit?");
            press(user, "9\r", "Code?");
            press(user, cancel, "Enter values");
        }
        leave(user);
        EXPECT_EQ(shop.stored(), std::string(" 10 york      8\n") +
                                     (page == plain ? " 15 leeds     9\n" : "") + " 20 town20    5\n");
    }
}

TEST(modes, change_the_file_only_when_confirmed) {
    const customers shop(2, form());
    terminal user = shop.start();
    user.wait_for("town10");
    // The first entry is confirmed and stored, the second refused. Entry goes on with an empty
    // record in both cases until it is cancelled, so 16 must not appear in the file.
    press(user, "e15\rnew\r7\ry\r16\rnever\r7\rn\r", "Code?");
    press(user, cancel, "Enter values");
    // A correction is given up in two ways, by a no and by the cancel key in a field. Each must
    // say that nothing was updated and show the stored town again.
    expect_message(user, "f20\rc\rother\r\rn\r", not_updated);
    user.wait_for("town20");
    expect_message(user, "c\rother\r" + cancel, not_updated);
    user.wait_for("town20");
    // The credit 9 is stored, a removal is refused and then repeated with a yes. Down leads from
    // the place of the removed 10 to 15, the record entered at the beginning.
    press(user, "c\r\r9\ry\rf10\rrn\r", "town10");
    press(user, "ry\r" + down, "new");
    leave(user);
    EXPECT_EQ(shop.stored(), " 15 new       7\n 20 town20    9\n");
}

// Neither what wasn't confirmed nor what the screen has read in another file.
TEST(modes, leave_nothing_to_the_next_one_where_their_routine_stores) {
    for (const std::string list : {"", "REVIEW OCCURS 2 "}) {
        // Customers and towns share the field town, so reading the other file writes over what the
        // screen shows. It happens in the detail, behind the confirmation, in the section AFTER
        // and in the routine of Look. The routines store the fields as they find them, which is
        // why nothing of that may be left there when they begin.
        const customers shop(2, R"(
            OBJECT towns TYPE INDEXED FILE "towns" RECORD area PIC 9 town END-RECORD KEY area UNIQUE
            MODE move PROMPT "Move" CORRECT CURRENT LOCK PERFORM store
            MODE look PROMPT "Look" CURRENT PERFORM peek
            MODE tick PROMPT "Tick" CURRENT PERFORM mark
            SCREEN main PRIMARY cust )" +
                                    list + R"(ALLOW search move look tick
            BEFORE OPEN towns CREATE  SET area = 1  SET town = "other"  INSERT towns  INITIALISE cust
            DETAIL
                IF SCREEN-MODE = look GET towns KEY IS 1 END-IF
                ACCEPT code @ 5,2 WHEN SCREEN-MODE <> move SHOW-VALUE
                ACCEPT town @ 5,9
                CONFIRM WHEN SCREEN-MODE = move CONFIRMED GET towns KEY IS 1 END-CONFIRM
            AFTER
                GET towns KEY IS 1
                IF credit < 9 BACK-TO-DETAIL END-IF
            END-SCREEN
            PROCEDURE store UPDATE cust END-PROCEDURE
            PROCEDURE peek GET cust CURRENT GET towns KEY IS 1 END-PROCEDURE
            PROCEDURE mark SET credit += 1 UPDATE cust NO-WARNINGS END-PROCEDURE)");
        terminal user = shop.start();
        user.wait_for("town10");
        press(user, "mnew\r", question);
        press(user, "n\r", "town10");
        // Tick, Look, Tick: the credit goes from 5 to 7, and between the two Look has read "other"
        // into the town. The second Tick must store "town10" with it.
        press(user, "tlt", "town10");
        press(user, "mnew\r", question);
        press(user, "y\r", "new");
        // The credit was 7; the first Tick makes 8, and below 9 the section AFTER sends the user
        // back. The second makes 9, and cancel ends the program. The expected line has the town
        // from the confirmed Move and a credit raised four times.
        user.type("t" + cancel + "t" + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        EXPECT_EQ(shop.stored(), " 10 new       9\n 20 town20    5\n");
    }
}

TEST(modes, go_on_in_a_list_with_what_their_routine_has_stored_by_other_means) {
    // REFRESH is tried with DATA and alone. Both must show in the list what was stored through the
    // second object or through the window.
    for (const std::string what : {"DATA", ""}) {
        const customers shop(2, R"(
            OBJECT others LIKE cust NO-JOINS
            MODE pay PROMPT "Pay" CURRENT PERFORM payment
            MODE newcust PROMPT "New" PERFORM new-customer
            SCREEN main PRIMARY cust REVIEW OCCURS 3 ALLOW search pay newcust DETAIL
                ACCEPT code @ 5,2  ACCEPT credit @ 5,9
                CONFIRM AUTO CONFIRMED REFRESH )" +
                                    what + R"( END-CONFIRM
            END-SCREEN
            PROCEDURE payment
                GET others KEY IS code LOCK  SET others.credit += 1  UPDATE others
            END-PROCEDURE
            PROCEDURE new-customer DO details entry ONCE END-PROCEDURE
            SCREEN details WINDOW @ 12,1 TO @ 20,60 PRIMARY cust DETAIL
                ACCEPT code @ 13,10  ACCEPT credit @ 14,10  CONFIRM END-CONFIRM
            END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Pay");
        // The payment changes the file through others, so the fields of the screen know nothing of
        // it. The second payment must see 6 and show 7.
        press(user, "p", "  6");
        press(user, "p", "  7");
        // The window stores customer 15 with 41. The list has to stand on this new record
        // afterwards, since Pay makes 42 of it.
        press(user, "n15\r41\r", question);
        press(user, "y\r", "Find");
        press(user, "p", " 42");
        leave(user);
    }
}

TEST(modes, show_the_stored_record_again_behind_a_no) {
    const std::string primary = "PRIMARY cust ALLOW search look remove ",
                      select = "SELECT code town credit FROM cust ALLOW search look ";
    const struct {
        std::string screen, key;
    } cases[] = {{primary, "r"},
                 {primary, "l"},
                 {"REVIEW OCCURS 2 BY 3 " + primary, "r"},
                 {"REVIEW OCCURS 2 BY 3 " + primary, "l"},
                 {select, "l"}};
    for (const auto& [screen, key] : cases) {
        SCOPED_TRACE(screen + key);
        // BEFORE adds 60 to the field in front of the question, so the user sees 65 while the file
        // has 5. Behind a no the 65 must go from the screen, for a single record, for a list and
        // for a selection, with Remove as with a mode that has nothing to do.
        const customers shop(1, "MODE look PROMPT 'Look' CURRENT LOCK SCREEN main " + screen + "DETAIL " +
                                    fields +
                                    "CONFIRM BEFORE SET credit += 60 REFRESH credit END-CONFIRM END-SCREEN");
        terminal user = shop.start();
        press(user, "", "town10");
        press(user, key, "65");
        press(user, "n\r", "Look");
        user.wait_until_gone("65");
        leave(user);
    }
}

TEST(modes, refresh_the_record_on_which_they_work_or_its_place_whatever_is_read_or_removed) {
    // Three ways to lose the place: two loops that run to the end of the file, and a removal of
    // customer 40 through the same object between SAVE and RESTORE.
    const std::string select = "SELECT * FROM cust DETAIL END-SELECT", extract = "EXTRACT cust END-EXTRACT",
                      remove = "SAVE cust GET cust KEY IS 40 DELETE cust RESTORE cust";
    const struct {
        std::string section, looks, answer, shown;
    } cases[] = {{"CONFIRMED", select, "y", ""},
                 {"CONFIRMED", extract, "y", ""},
                 {"NOT-CONFIRMED", select, "n", "         town20"},
                 {"NOT-CONFIRMED", remove, "n", "         town20"}};
    for (const auto& [section, looks, answer, shown] : cases) {
        SCOPED_TRACE(section + " " + looks);
        // The statements run behind the answer, then REFRESH DATA reads again. After a yes
        // customer 20 has gone and the fields must be empty; after a no he must be shown, not the
        // one on whom the statements have ended.
        const customers shop(
            5, form("ALLOW search remove", "CONFIRM " + section + " " + looks + " REFRESH DATA END-CONFIRM"));
        terminal user = shop.start();
        press(user, down, "town20");
        press(user, "r", question);
        user.type(answer + "\r");
        user.wait_until_gone(question);
        user.wait_until([&] { return user.line(2) == shown; }, "the record or its place");
        // Down has to lead to 30 in all cases: from customer 20, or from the place that he had.
        press(user, down, "town30");
        leave(user);
    }
}

TEST(modes, entry_leaves_the_new_record_current) {
    for (const std::string& end : {asks, refreshes}) {
        // Entry stops after one record here, so that the bar is offered while the new record is
        // shown. The correction typed behind it has to change 15, and the next step leads to 20.
        const customers shop(2, form("ALLOW search entry-once correct duplicate", end));
        terminal user = shop.start();
        user.wait_for("town10");
        press(user, "e15\rnew\r7\ry\rc\r\r8\ry\r" + down, "town20");
        // The copy of 20 gets the number 25. Two steps up pass 20 and reach 15, so the copy was
        // current and stood at its own place in the order.
        press(user, "d25\r\r\ry\r" + up + up, "new");
        leave(user);
        EXPECT_EQ(shop.stored(), " 10 town10    5\n 15 new       8\n 20 town20    5\n 25 town20    5\n");
    }
}

TEST(modes, new_records_keep_the_value_that_the_screen_is_about_whatever_the_program_reads) {
    const std::string pets = R"(
        FIELD owner PIC 999  pet PIC 99  top PIC 99
        OBJECT pets TYPE INDEXED FILE "pets" RECORD pet owner END-RECORD KEY pet UNIQUE  KEY owner pet
    )";
    // The screen shows the pets of owner 20, but the program spoils the fields twice: in the
    // detail it reads the last pet, which belongs to 30, and at the confirmation it sets the owner
    // to 30. The new pets must get 20 nevertheless, because that is the value by which the screen
    // selects.
    screen_program program(pets + R"(
        PROCEDURE main
            OPEN pets CREATE  SET owner = 30 SET pet = 9 INSERT pets
            SET owner = 20  DO pets-of
        END-PROCEDURE
        SCREEN pets-of PRIMARY pets ON INDEX 2 SAME owner REVIEW OCCURS 5 ALLOW entry
        DETAIL
            IF SCREEN-MODE = entry
                SELECT top = MAX(pet) FROM pets DETAIL END-SELECT
                SAVE pets  GET pets LAST ON INDEX pet  RESTORE pets
            END-IF
            ACCEPT pet @ 5,5 HELP "Pet?"
            CONFIRM AUTO SET owner = 30 END-CONFIRM
        END-SCREEN)");
    // A second program lists the file, since the screen itself would show nothing of a pet stored
    // for the wrong owner.
    program.compile(
        "list", pets + "PROCEDURE main EXTRACT pets ALL DETAIL MESSAGE pet owner END-EXTRACT END-PROCEDURE");
    terminal user = program.start();
    // Owner 20 has no pets, so the screen begins with the entry of the first one without a key
    // typed.
    press(user, "", "Pet?");
    press(user, "1\r2\r3\r4\r", " 4");
    leave(user);
    EXPECT_EQ(program.run_batch("list"), " 1 20\n 2 20\n 3 20\n 4 20\n 9 30\n");
}

// Each customer shows the town of the one before.
TEST(modes, change_the_record_that_the_user_sees_whatever_the_program_reads) {
    // SAVE and RESTORE give the fields back, but between them the object has moved to another
    // customer. The arrow keys and the modes must go by the customer shown. For the first customer
    // there is no earlier one, so error 111 leads to "none".
    const std::string reads_another = R"(
        SAVE cust
        GET cust KEY IS code - 10 ON ERROR 111 SET town = "none" END-ON
        SET town-before = town
        RESTORE cust
        DISPLAY concat("after ", town-before) @ 5,10 )";
    const customers shop(5, "FIELD town-before PIC X(8) " + form("", reads_another + asks));
    terminal user = shop.start();
    press(user, "f50\r", "after town40");
    press(user, up, "after town30");
    // Up has led to customer 40. The refused change leaves him as he was; the leading return of
    // the next keys answers the message. Then "new" is stored, and up leads to 30.
    press(user, "c\rnew\r\r", question);
    press(user, "n\r", not_updated);
    press(user, "\rc\rnew\r\ry\r" + up, "after town20");
    // Customer 30 is removed and up leads to 20, for whom the town of 10 is read. The file must
    // lack 30 and nobody else.
    press(user, "ry\r" + up, "after town10");
    leave(user);
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 20 town20    5\n 40 new       5\n 50 town50    5\n");
}

TEST(modes, keep_the_fields_that_a_restore_or_a_refused_entry_has_given_back) {
    // Two ways to put another number into the field without changing the record: Look sets 30
    // between SAVE and RESTORE, and Twin opens an entry in a window that the user refuses.
    const customers shop(3,
                         "OBJECT notes TYPE INDEXED FILE 'notes' RECORD code note PIC X(9) END-RECORD "
                         "KEY code MODE twin PROMPT 'Twin' CURRENT MODE look PROMPT 'Look' CURRENT "
                         "FIELD n PIC 9 SCREEN main PRIMARY cust ALLOW search twin look DETAIL " +
                             fields + R"(
        CONFIRM WHEN FALSE CONFIRMED
            IF SCREEN-MODE = twin DO another entry ONCE END-IF
            IF SCREEN-MODE = look
                SET n += 1  DISPLAY concat("look ", str(n), " at ", str(code)) @ 6,5
                SAVE cust  SET code = 30  RESTORE cust
            END-IF
        END-CONFIRM END-SCREEN
        SCREEN another WINDOW @ 8,10 TO @ 18,60 PRIMARY cust ALLOW entry
        DETAIL ACCEPT code @ 9,20 HELP "New code?" CONFIRM END-CONFIRM END-SCREEN)");
    terminal user = shop.start();
    press(user, down, "town20");
    // Look is chosen twice because the harm would show the second time: had the 30 stayed, it
    // would say "look 2 at 30".
    press(user, "l", "look 1 at 20");
    press(user, "l", "look 2 at 20");
    press(user, "t", "New code?");
    press(user, "25\r", question);
    // The refused 25 must not be left in the field of the form, neither for the next mode nor on
    // the screen.
    press(user, "n\r", "Twin");
    press(user, "l", "look 3 at 20");
    EXPECT_NE(user.line(1).find("20"), std::string::npos) << user.screen();
    leave(user);
}

TEST(modes, keep_the_records_number_when_a_line_in_its_list_gets_another_one) {
    // The window lists visits by the customer's number, and this number is the same field as the
    // key of the form below. The user gives the visit to customer 30; the form must still stand on
    // 20 when the window is closed.
    const customers shop(3, R"(
        OBJECT visits TYPE INDEXED FILE "visits" RECORD visit PIC 99 code END-RECORD KEY visit UNIQUE KEY code visit
        MODE list-them PROMPT "Visits" CURRENT MODE look PROMPT "Look" CURRENT
        PROCEDURE main
            OPEN visits CREATE  SET code = 20 SET visit = 1  INSERT visits  DO cust-form
        END-PROCEDURE
        SCREEN cust-form PRIMARY cust ALLOW search list-them look
        DETAIL )" + fields + R"(
            CONFIRM WHEN FALSE CONFIRMED
                IF SCREEN-MODE = list-them DO visits-of END-IF
                IF SCREEN-MODE = look DISPLAY concat("look at ", str(code)) @ 6,5 END-IF
            END-CONFIRM
        END-SCREEN
        SCREEN visits-of WINDOW @ 8,10 TO @ 18,60 PRIMARY visits ON INDEX 2 SAME code REVIEW OCCURS 3 ALLOW search correct
        DETAIL ACCEPT code @ 9,20 HELP "Whose?" CONFIRM END-CONFIRM END-SCREEN)");
    terminal user = shop.start();
    press(user, "f20\r", "town20");
    // Visits and Correct are typed at once. The new number is confirmed, the visit leaves the
    // selection, and cancel closes the window.
    press(user, "vc", "Whose?");
    press(user, "30\r", question);
    press(user, "y\r" + cancel, "Visits");
    press(user, "l", "look at 20");
    leave(user);
}

TEST(modes, keep_a_correction_when_the_loop_that_has_called_the_form_stores_the_record_behind_it) {
    // The loop adds 2 behind the form. With a lock the row has to take over the typed credit: 7 +
    // 2 = 9. Without a lock no credit is typed, so 5 + 2 = 7, and the new town must survive the
    // update of the loop.
    const struct {
        std::string object, lock, credit, stored;
    } cases[] = {{"cust", "FOR UPDATE", "7", "9"},
                 {"all-cust", "FOR UPDATE", "7", "9"},
                 {"all-cust", "", "", "7"}};  // which stores only what it has changed itself
    for (const auto& [object, lock, credit, stored] : cases) {
        SCOPED_TRACE(object + lock);
        // BEFORE code runs the form in front of the detail of the same row, so the UPDATE comes
        // behind a change that the loop has not made itself. That the form uses the object of the
        // loop or another one must not matter.
        const customers shop(1, R"(
            OBJECT all-cust LIKE cust
            PROCEDURE main
                SELECT * FROM cust )" +
                                    lock + R"(
                BEFORE code DO cust-form correct ONCE
                DETAIL SET credit += 2 UPDATE cust
                END-SELECT
            END-PROCEDURE
            SCREEN cust-form PRIMARY )" +
                                    object + " ALLOW correct DETAIL " + fields + asks + " END-SCREEN");
        terminal user = shop.start();
        press(user, "\rnew\r" + credit + "\r", question);
        user.type("y\r");
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        EXPECT_EQ(shop.stored(), " 10 new       " + stored + "\n");
    }
}

// What he chooses by the help key is read, and what he types must count in the same way.
TEST(modes, leave_a_loop_its_row_whatever_the_user_enters_unless_that_is_stored_there) {
    const std::string form = "PRIMARY all-cust ALLOW correct", one_row = "5 at town10";
    // The message behind the row tells what the loop has in its fields. An entry leaves them
    // alone, confirmed or not, and so does a refused correction. A confirmed correction of the row
    // itself is seen by a loop with a lock, "7 at new", while one without keeps what it read.
    const struct {
        std::string lock, call, clauses, answer, seen;
    } cases[] = {{"FOR UPDATE", "DO details", "ALLOW entry-once", "y\r", one_row},
                 {"FOR UPDATE", "DO details", "ALLOW entry-once", "n\r", one_row},
                 {"FOR UPDATE", "DO details correct ONCE", form, "n\r\r", one_row},
                 {"FOR UPDATE", "DO details correct ONCE", form, "y\r", "7 at new"},
                 {"", "DO details correct ONCE", form, "y\r", one_row}};  // as it was read
    for (const auto& [lock, call, clauses, answer, seen] : cases) {
        SCOPED_TRACE(lock + clauses + answer);
        // The help key reads a record of another file whose credit is 7. This value gets into the
        // field by a read and not by typing, and it must be stored or undone just like a typed
        // one.
        const customers shop(1, R"(
            OBJECT all-cust LIKE cust
            OBJECT limits TYPE MEMORY FILE "limits" RECORD kind PIC 9 credit END-RECORD KEY kind
            PROCEDURE main
                OPEN limits CREATE SET kind = 1 SET credit = 7 INSERT limits
                SELECT * FROM cust )" +
                                    lock + " DETAIL " + call + R"(
                AFTER code MESSAGE concat(str(credit), " at ", town)
                END-SELECT
            END-PROCEDURE
            SCREEN details WINDOW @ 6,1 TO @ 16,60 )" +
                                    clauses + R"(
            DETAIL ACCEPT town @ 8,10 HELP "Town?"
                ACCEPT credit @ 9,10 HELP "Credit?"
                    ON HELP-KEY GET limits KEY IS 1 RE-ENTER OPTIONAL END-ON
                CONFIRM END-CONFIRM
            END-SCREEN)");
        terminal user = shop.start();
        // The second answer in the case "n\r\r" is for the message that nothing was updated, which
        // comes before the one of the loop.
        press(user, "new\r", "Credit?");
        press(user, help, "7");
        press(user, "\r", question);
        expect_message(user, answer, seen);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    }
}

// Four pets, all in town "a": in the order of the second key they are equal, so the town alone
// can't tell which of them was meant. The procedure main ends by calling pet-form, which each test
// has to declare. The object others has NO-JOINS, and its fields are named with the object in
// front; all-pets shares the fields with pets.
const std::string pets_of_towns = R"(
    OBJECT pets TYPE INDEXED FILE "pets" RECORD pet PIC 99 town END-RECORD KEY pet UNIQUE KEY town
    OBJECT others LIKE pets NO-JOINS
    OBJECT all-pets LIKE pets
    PROCEDURE main
        OPEN pets CREATE  SET town = "a"
        FOR pet = 1 TO 4 INSERT pets END-FOR
        DO pet-form
    END-PROCEDURE )";

TEST(modes, stay_on_their_record_when_another_object_changes_the_key_by_which_it_is_found) {
    const std::string by_key = "PRIMARY pets ON INDEX 2 ", sorted = "SELECT * FROM pets ORDER BY town ",
                      without_key = "SELECT * FROM pets ORDER BY town, pet ", list = "REVIEW OCCURS 3 ",
                      anew = "GET all-pets KEY IS 4 RE-SELECT", none = "You are not positioned";
    // The shown text has the pet's number and its town. The number tells that the screen has
    // stayed on its pet, the letter that it has seen the change: "b" from the other object, "c"
    // from the card. Where the pet gets the number 9 in a window, the screen has to follow it.
    // Where it is deleted, no record may be taken in its place.
    const struct {
        std::string screen, refresh, shown, typed = "";
    } cases[] = {{by_key, "REFRESH DATA", "at 3b"},
                 {by_key, "REFRESH REVIEW", "at 3b"},
                 {sorted, "REFRESH DATA", "at 1b"},
                 {by_key + list, "REFRESH REVIEW", "at 3b"},
                 {by_key + list, "REFRESH", "at 3b"},
                 {sorted + list, "REFRESH REVIEW", "at 2b"},
                 {by_key, anew, "at 3b"},
                 {by_key + list, anew, "at 3b"},
                 {without_key, "DO card correct", "at 1c"},
                 {without_key, "DO card correct REFRESH DATA", "at 1c"},
                 {by_key, "DO renumber correct ONCE RE-SELECT", "at 9b", "9\r"},
                 {by_key + list, "DO renumber correct ONCE RE-SELECT", "at 9b", "9\r"},
                 {by_key, "DELETE others REFRESH REVIEW REFRESH DATA", none}};
    for (const auto& [screen, refresh, shown, typed] : cases) {
        SCOPED_TRACE(screen + refresh);
        // Move changes the town through others, so pets itself isn't told. Its second key is the
        // town, and a search for the old "a" would meet one of the three other pets. Look then
        // runs as a step of its own and shows where the screen stands.
        const customers shop(0, pets_of_towns + R"(
            MODE move PROMPT "Move" CURRENT MODE look PROMPT "Look" CURRENT
            SCREEN pet-form )" + screen +
                                    R"(ALLOW search move look
            DETAIL ACCEPT pet @ 4,10 ACCEPT town @ 4,20
                CONFIRM WHEN FALSE CONFIRMED
                    IF SCREEN-MODE = move
                        GET others KEY IS pet LOCK SET others.town = "b" UPDATE others )" +
                                    refresh + R"(
                    END-IF
                    IF SCREEN-MODE = look DISPLAY concat("at ", str(pet), town) @ 10,5 END-IF
                END-CONFIRM
            END-SCREEN
            SCREEN card WINDOW @ 12,5 TO @ 18,60 PRIMARY pets
            DETAIL SET town = "c" CONFIRM AUTO END-CONFIRM END-SCREEN
            SCREEN renumber WINDOW @ 12,5 TO @ 18,60 PRIMARY all-pets
            DETAIL ACCEPT pet @ 14,10 CONFIRM AUTO END-CONFIRM END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Look");
        // Move, what the window asks for, and Look are typed in one go, so there is no stop in
        // which the user could see or mend a wrong position.
        press(user, up + "m" + typed + "l", shown);
        if (shown == none) user.type(enter);
        leave(user);
    }
}

TEST(modes, go_on_behind_a_record_that_a_correction_has_moved_out_of_the_selection) {
    // Pet 2 gets the town "b" and doesn't belong to the rows of town "a" any more. A single form
    // needs one more step down to reach 3; in the list 3 is expected at once, because it takes the
    // place of the row that has gone.
    const std::string move = down + "c\rb\r";
    for (const auto& [list, keys] :
         {std::pair{"", move + down}, {"REVIEW OCCURS 4 REVIEW-FROM-START", move}}) {
        SCOPED_TRACE(list);
        // SAME town selects by the field that the user is correcting. The rows must still be those
        // of "a" afterwards, not those of the town just typed.
        const customers shop(0, pets_of_towns + R"(
            MODE look PROMPT "Look" CURRENT PERFORM tell
            SCREEN pet-form PRIMARY pets ON INDEX 2 SAME town ALLOW search correct look )" +
                                    list + R"(
            DETAIL ACCEPT pet @ 4,10 ACCEPT town @ 4,20 END-SCREEN
            PROCEDURE tell DISPLAY concat("at ", str(pet), town) @ 10,5 END-PROCEDURE)");
        terminal user = shop.start();
        press(user, "", "Look");
        press(user, keys + "l", "at 3a");
        leave(user);
    }
}

TEST(modes, show_the_record_marked_in_a_window_from_whose_list_another_one_has_been_moved) {
    // The window changes the town of one pet and closes. The form below must show the pet that is
    // marked in the list then. The "a" in the expected line shows that this is not the one that
    // was moved.
    const customers shop(0, pets_of_towns + R"(
        MODE whole PROMPT "Whole" CURRENT
        SCREEN pet-form PRIMARY pets ALLOW search whole
        DETAIL ACCEPT pet @ 2,10 ACCEPT town @ 2,20
            CONFIRM WHEN FALSE CONFIRMED DO in-town END-CONFIRM
        END-SCREEN
        SCREEN in-town WINDOW @ 8,10 TO @ 18,60 PRIMARY pets ON INDEX 2 SAME town REVIEW OCCURS 3 ALLOW search correct
        DETAIL ACCEPT pet @ 10,15 SHOW-VALUE ACCEPT town @ 10,20 HELP "Where?" CONFIRM END-CONFIRM END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Whole");
    press(user, "w", "Correct");
    press(user, up + "c\r", "Where?");
    press(user, "b\r", question);
    press(user, "y\r", "Correct");
    // The bar of the form has no Correct, so its disappearance tells that the window is closed and
    // the form has been drawn.
    user.type(cancel);
    user.wait_until_gone("Correct");
    EXPECT_EQ(user.line(1), "          3        a") << user.screen();
    leave(user);
}

TEST(modes, stay_on_their_row_when_a_window_or_a_get_leads_to_a_record_that_is_none_of_the_rows) {
    const std::string filtered = "PRIMARY cust WHERE code <> 30 ",
                      list = "REVIEW OCCURS 3 REVIEW-FROM-START ",
                      sorted = "SELECT * FROM cust ORDER BY town ", find = "f30\r",
                      enter_one = "e25\rtown25\ry\r";
    // The window leads to a customer that the screen below can't have: 30 is kept out by its
    // WHERE, and 25 was entered after the selection had been sorted. The refreshes behind it must
    // not make the screen follow him.
    const struct {
        std::string screen, step, typed;
    } cases[] = {{filtered, "DO card", find},
                 {filtered, "DO card REFRESH DATA", find},
                 {filtered + list, "DO card", find},
                 {filtered + list, "DO card REFRESH", find},
                 {filtered + list, "GET cust KEY IS 30", ""},
                 {sorted, "DO card", enter_one},
                 {sorted + list, "DO card", enter_one},
                 {sorted + list, "DO card REFRESH REVIEW", enter_one}};
    for (const auto& [screen, step, typed] : cases) {
        SCOPED_TRACE(screen + step);
        // Trust stores the fields of the screen, so it shows on whom the screen stands: the credit
        // must be added to customer 20. Another one in the fields would change or spoil another
        // record.
        const customers shop(4, R"(
            MODE look PROMPT "Look" CURRENT MODE trust PROMPT "Trust" CURRENT PERFORM more
            PROCEDURE more SET credit += 1 UPDATE cust NO-WARNINGS END-PROCEDURE
            SCREEN main )" + screen +
                                    R"(ALLOW look trust search
            DETAIL ACCEPT code @ 2,10 ACCEPT town @ 2,20
                CONFIRM WHEN FALSE CONFIRMED IF SCREEN-MODE = look )" +
                                    step + R"( END-IF END-CONFIRM
            END-SCREEN
            SCREEN card WINDOW @ 8,1 TO @ 18,60 PRIMARY cust ALLOW entry-once search
            DETAIL ACCEPT code @ 10,10 ACCEPT town @ 10,20 CONFIRM END-CONFIRM END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Trust");
        user.type(down + "l");
        // The plain GET opens no window, so nothing is typed and nothing awaited. Otherwise Entry,
        // which only the window offers, tells when it is open and when it has gone.
        if (!typed.empty()) {
            user.wait_for("Entry");
            user.type(typed + cancel);
            user.wait_until_gone("Entry");
        }
        user.type("t" + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        EXPECT_NE(shop.stored().find(" 20 town20    6\n"), std::string::npos) << shop.stored();
    }
}

TEST(modes, go_to_the_record_stored_in_a_window_also_when_it_is_none_of_the_rows_there) {
    // The window lists those with a credit below 50, and the user stores 60, so the record drops
    // out of it at once. The list below has no such limit and must go to that record: Trust makes
    // 61 of the 60, for the new customer 35 as for a corrected 20.
    const struct {
        std::string mode, typed, stored;
    } cases[] = {{"entry ONCE", "35\rnew\r60\ry\r", " 35 new      61\n"},
                 {"entry", "35\rnew\r60\ry\r" + cancel, " 35 new      61\n"},
                 {"correct", "\r\r60\ry\r", " 20 town20   61\n"},
                 {"settle", "y\r", " 20 town20   61\n"}};
    for (const auto& [mode, typed, stored] : cases) {
        SCOPED_TRACE(mode);
        const std::string row = "ACCEPT code @ 12,10 ACCEPT town @ 12,20 ACCEPT credit @ 12,30 ";
        const customers shop(4, R"(
            MODE look PROMPT "Look" CURRENT MODE trust PROMPT "Trust" CURRENT PERFORM more
            MODE settle PROMPT "Settle" CURRENT PERFORM all-of-it
            SCREEN main PRIMARY cust REVIEW OCCURS 4 REVIEW-FROM-START ALLOW look trust search
            DETAIL ACCEPT code @ 2,10 CONFIRM WHEN FALSE CONFIRMED IF SCREEN-MODE = look DO card )" +
                                    mode + R"( END-IF END-CONFIRM END-SCREEN
            PROCEDURE more SET credit += 1 UPDATE cust NO-WARNINGS END-PROCEDURE
            PROCEDURE all-of-it SET credit = 60 UPDATE cust NO-WARNINGS END-PROCEDURE
            SCREEN card WINDOW @ 8,1 TO @ 18,60 PRIMARY cust WHERE credit < 50 REVIEW OCCURS 4
            DETAIL )" + row + "CONFIRM END-CONFIRM END-SCREEN");
        terminal user = shop.start();
        press(user, "", "Trust");
        // Entry without ONCE goes on with another record and needs a cancel, which the case adds.
        // With ONCE, and with Correct and Settle, the window closes by itself.
        user.type(down + "l" + typed);
        user.type("t" + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        EXPECT_NE(shop.stored().find(stored), std::string::npos) << shop.stored();
    }
}

// The routine stores what the row says. That of a sorted or incomplete row is told that this has no current
// record. Who changes what joins the records has meant it.
TEST(modes, work_on_the_records_of_a_joined_row_whatever_a_window_has_shown_or_changed) {
    const std::string joined = "SELECT * FROM hires, cust", sorted = joined + " ORDER BY town",
                      named = "SELECT code, town FROM cust", grouped = "SELECT DISTINCT code, town FROM cust",
                      list = " REVIEW OCCURS 3 REVIEW-FROM-START", looks = down + down,
                      corrects = "chull\ry\r", gives = "DO card UPDATE hires NO-WARNINGS";
    // Typed are the keys for the window, charged is the customer whose credit must rise, and
    // behind are keys in front of the charging. He is 20, the second row, unless the step means
    // another one: a hire given to 40, or a new hire 9 and one step down to 30.
    const struct {
        std::string screen, step, typed;
        int charged = 20;
        std::string behind{};
    } cases[] = {{joined, "DO card", looks},
                 {joined, "DO card REFRESH DATA", corrects},
                 {joined + list, "DO card", corrects},
                 {joined + list, "DO card REFRESH DATA", looks},
                 {joined + list, "DO own-card REFRESH DATA", corrects},
                 {sorted, "DO card REFRESH", corrects},
                 {sorted + list, "DO card RE-SELECT REFRESH REVIEW", looks},
                 {named + list, "DO card", looks},
                 {named, "DO card REFRESH DATA", corrects},
                 {grouped + list, "DO card", looks},
                 {joined, "DO card CALL \"reader\"", ""},
                 {joined, "DO card SET code = 50 SET credit = 60 INSERT cust", ""},
                 {joined, "DO card", "r"},
                 {joined, "DO card SET hire = 9 UPDATE hires NO-WARNINGS", "", 30, down},
                 {joined, gives, looks, 40},
                 {joined, gives + " REFRESH DATA", looks, 40},
                 {joined + list, gives + " REFRESH DATA", looks, 40}};
    for (const auto& [screen, step, typed, charged, behind] : cases) {
        // A row of a plain join can be updated directly. For the others UPDATE ends with error 112
        // or 10007, and the routine fetches the customer by the number in the row. Either way the
        // number must be that of the row and not one that the window has shown.
        const std::string by_key = screen == joined || screen == joined + list ? "" : R"(ON ERROR 112 10007
                    GET cust KEY IS code LOCK SET credit += 1 UPDATE cust NO-WARNINGS
                END-ON)";
        SCOPED_TRACE(screen + ": " + step);
        // The hires 1 to 4 belong to the customers 10 to 40. The card starts on the customer of
        // the row; looking moves it two further, to 40. With UPDATE hires behind the card that is
        // a choice: the code 40 in the fields is stored in hire 2. Refuse tries to take the number
        // 10, which is a duplicate, and leaves the customer unchanged.
        const customers shop(4, R"(
            FIELD hire PIC 99
            OBJECT hires TYPE INDEXED FILE "hires" RECORD hire code END-RECORD KEY hire UNIQUE
            OBJECT all-cust LIKE cust
            MODE look PROMPT "Look" CURRENT MODE trust PROMPT "Trust" CURRENT PERFORM more
            PROCEDURE main
                OPEN hires CREATE
                FOR hire = 1 TO 4 SET code = hire * 10 INSERT hires END-FOR
                DO desk
            END-PROCEDURE
            PROCEDURE more
                SET credit += 1 UPDATE cust NO-WARNINGS )" +
                                    by_key + R"(
            END-PROCEDURE
            SCREEN desk )" + screen +
                                    R"( ALLOW look trust search
            DETAIL DISPLAY code @ 2,10 town @ 2,20
                CONFIRM WHEN FALSE CONFIRMED IF SCREEN-MODE = look )" +
                                    step + R"( END-IF END-CONFIRM
            END-SCREEN
            MODE refuse PROMPT "Refuse" CURRENT PERFORM take-number
            PROCEDURE take-number SET code = 10 UPDATE cust NO-WARNINGS ON ERROR 100 END-ON END-PROCEDURE
            SCREEN card WINDOW @ 8,1 TO @ 18,60 PRIMARY cust START-ON-CURRENT-RECORD ALLOW search correct refuse
            DETAIL ACCEPT town @ 10,20 CONFIRM WHEN SCREEN-MODE <> refuse END-CONFIRM END-SCREEN
            SCREEN own-card WINDOW @ 8,1 TO @ 18,60 PRIMARY all-cust START-ON-CURRENT-RECORD ALLOW search correct
            DETAIL ACCEPT town @ 10,20 CONFIRM END-CONFIRM END-SCREEN)");
        shop.write_file("reader.spl", customer_file + "PROCEDURE main GET cust KEY IS 30 END-PROCEDURE");
        shop.run("zorcmp -l -n reader");
        terminal user = shop.start();
        press(user, "", "Trust");
        press(user, down + "l", "Correct");
        user.type(typed + cancel);
        user.wait_until_gone("Correct");
        // Trust is chosen twice: the second time must find the same customer again, also after the
        // first has stored something.
        user.type(behind + "tt" + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        // The expected file is built from the case: 2 more for the one charged, the town "hull"
        // where the window has corrected 20, and customer 50, who took the town of the row, where
        // the step inserts him.
        customer_map expected{
            {10, {"town10", 5}}, {20, {"town20", 5}}, {30, {"town30", 5}}, {40, {"town40", 5}}};
        expected[charged].credit += 2;
        if (typed == corrects) expected[20].town = "hull";
        if (step.ends_with("INSERT cust")) expected[50] = {"town20", 60};
        EXPECT_EQ(shop.stored(), lines_of(expected));
    }
}

// By their own object or by another one; with the sorted rows in a list, too.
TEST(modes, show_and_charge_the_customer_whose_number_a_joined_row_has_got) {
    const std::string list = " REVIEW OCCURS 3 REVIEW-FROM-START", by_town = " ORDER BY town";
    for (const std::string& clauses : {std::string(), list, by_town, by_town + list})
        for (const std::string given : {"hires", "all-hires"}) {
            SCOPED_TRACE(clauses + " " + given);
            // Give adds 20 to the number in the hire, through the object of the screen or another
            // one. The row is joined again then: hire 2 goes from customer 20 to 40 and has to
            // show his town and credit.
            const customers shop(5, R"(
                FIELD hire PIC 99
                OBJECT hires TYPE INDEXED FILE "hires" RECORD hire code END-RECORD KEY hire UNIQUE
                OBJECT all-hires LIKE hires OBJECT all-cust LIKE cust
                MODE give PROMPT "Give" CURRENT PERFORM give-it MODE trust PROMPT "Trust" CURRENT PERFORM more
                MODE enrol PROMPT "Enrol" CURRENT PERFORM new-one
                PROCEDURE new-one SET town = "newly" SET credit = 1 INSERT cust END-PROCEDURE
                PROCEDURE main
                    OPEN hires CREATE
                    FOR hire = 1 TO 4 SET code = hire * 10 INSERT hires END-FOR
                    DO desk
                END-PROCEDURE
                PROCEDURE give-it
                    GET )" + given + " KEY IS hire LOCK SET code += 20 UPDATE " +
                                        given + R"( NO-WARNINGS
                END-PROCEDURE
                PROCEDURE more GET all-cust KEY IS code LOCK SET credit += 1 UPDATE all-cust END-PROCEDURE
                SCREEN desk SELECT * FROM hires, cust)" +
                                        clauses + R"( ALLOW give trust enrol search
                DETAIL DISPLAY hire @ 2,5 code @ 2,10 town @ 2,15 credit @ 2,25
                    CONFIRM AUTO END-CONFIRM
                END-SCREEN)");
            terminal user = shop.start();
            press(user, "", "Trust");
            press(user, down + "g", "2    40  town40      5");
            // The charge is made by the number in the row, so it goes to 40 and must be seen
            // there. One step down and up draws the row again, and the second charge adds to the
            // first.
            press(user, "t", "2    40  town40      6");
            press(user, down + up + "t", "2    40  town40      7");
            // Two steps lead to hire 4, and 40 + 20 = 60. The row stays, with the town empty and
            // the credit 0: 14 blanks from the code to the digit.
            press(user, down + down + "g", "4    60" + std::string(14, ' ') + "0");  // nobody has that
            // Enrol stores a customer with the number that the row has, 60, and from then on the
            // row must show and charge him.
            press(user, "e", "4    60  newly       1");
            press(user, "t", "4    60  newly       2");
            leave(user);
            EXPECT_NE(shop.stored().find(" 40 town40    7\n"), std::string::npos) << shop.stored();
        }
}

TEST(modes, with_a_lock_begin_with_a_joined_row_as_others_have_stored_it_and_not_without_its_records) {
    for (const std::string order : {"", " ORDER BY town"}) {
        SCOPED_TRACE(order);
        // Both hires belong to customer 10. Look has CURRENT LOCK, so it has to read the row again
        // before its routine runs, and the customer is the part of it that others change.
        const customers shop(2, R"(
            FIELD hire PIC 99
            OBJECT hires TYPE INDEXED FILE "hires" RECORD hire code END-RECORD KEY hire UNIQUE
            MODE look PROMPT "Look" CURRENT LOCK PERFORM looking
            PROCEDURE main
                OPEN hires CREATE
                FOR hire = 1 TO 2 SET code = 10 INSERT hires END-FOR
                CLOSE hires
                DO desk
            END-PROCEDURE
            PROCEDURE looking DISPLAY concat("he has ", str(credit), ".") @ 16,5 END-PROCEDURE
            SCREEN desk SELECT * FROM hires, cust)" +
                                    order + R"( ALLOW look search
            DETAIL DISPLAY hire @ 2,5 credit @ 2,25 END-SCREEN)");
        // The first run makes 7 of the credit 5, the second finds 7 and deletes the customer. So
        // Look has to say 7 at first and later to refuse, because a part of the row has gone.
        shop.write_file("other.spl", customer_file + R"(
            PROCEDURE main
                GET cust KEY IS 10 LOCK
                IF credit = 5 SET credit = 7 UPDATE cust ELSE DELETE cust END-IF
            END-PROCEDURE)");
        shop.run("zorcmp -l -n other");
        terminal user = shop.start();
        press(user, "", "Look");
        shop.run_batch("other");
        press(user, "l", "he has 7.");
        shop.run_batch("other");
        expect_message(user, "l", "can't re-read");
        leave(user);
    }
}

TEST(modes, show_and_charge_the_customer_of_the_order_whose_number_a_joined_line_has_got) {
    for (const std::string order : {"", " ORDER BY piece", " ORDER BY town"})
        for (const std::string given : {"pieces", "all-pieces"}) {
            SCOPED_TRACE(order + " " + given);
            // The number changed in a piece decides about the bill, and the bill about the
            // customer. So a change in the first file has to be followed through two others,
            // whether the rows are sorted or not.
            const customers shop(4, R"(
                FIELD piece PIC 9 bill PIC 9
                OBJECT pieces TYPE INDEXED FILE "pieces" RECORD piece bill END-RECORD KEY piece UNIQUE
                OBJECT bills TYPE INDEXED FILE "bills" RECORD bill code END-RECORD KEY bill UNIQUE
                OBJECT all-pieces LIKE pieces
                MODE give PROMPT "Give" CURRENT PERFORM next-one MODE trust PROMPT "Trust" CURRENT PERFORM more
                MODE back PROMPT "Back" CURRENT PERFORM first-one
                PROCEDURE main
                    OPEN pieces CREATE OPEN bills CREATE
                    FOR bill = 1 TO 4 SET code = bill * 10 INSERT bills SET piece = bill INSERT pieces END-FOR
                    DO desk
                END-PROCEDURE
                PROCEDURE next-one GET )" +
                                        given + " KEY IS piece LOCK SET bill += 1 UPDATE " + given +
                                        R"( END-PROCEDURE
                PROCEDURE first-one GET pieces KEY IS piece LOCK SET bill = 1 UPDATE pieces END-PROCEDURE
                PROCEDURE more GET cust KEY IS code LOCK SET credit += 1 UPDATE cust END-PROCEDURE
                SCREEN desk SELECT * FROM pieces, bills, cust)" +
                                        order + R"( ALLOW give trust back search
                DETAIL DISPLAY concat(str(piece), " on ", str(bill), " of ", str(code), " ", town, " with ",
                    str(credit), ".") @ 2,5
                END-SCREEN)");
            terminal user = shop.start();
            press(user, "", "1 on 1 of 10 town10   with 5.");
            // Piece 3 goes from bill 3 to bill 4 and so to customer 40, who is charged once. Bill
            // 5 doesn't exist: then the bill's customer and all that hangs on him are empty. Bill
            // 1 brings customer 10, and the charge must reach him and not 40.
            press(user, down + down + "g", "3 on 4 of 40 town40   with 5.");
            press(user, "t", "3 on 4 of 40 town40   with 6.");
            press(user, "g", "3 on 5 of 0          with 0.");  // there is none
            press(user, "b", "3 on 1 of 10 town10   with 5.");
            press(user, "t", "3 on 1 of 10 town10   with 6.");
            leave(user);
            EXPECT_EQ(shop.stored(), " 10 town10    6\n 20 town20    5\n 30 town30    5\n 40 town40    6\n");
        }
}

TEST(modes, stay_on_a_sorted_row_that_has_got_another_customer_when_the_list_is_drawn_anew) {
    const std::string list = " REVIEW OCCURS 4 REVIEW-FROM-START";
    // REFRESH REVIEW draws the rows as they were selected, RE-SELECT makes the selection anew. In
    // the order of towns hire 2 comes next to hire 4 when it gets customer 40, so the cursor can't
    // be kept by its line number alone.
    const std::pair<std::string, std::string> cases[] = {
        {list, "REFRESH REVIEW"}, {list, "RE-SELECT REFRESH REVIEW"}, {"", "REFRESH REVIEW"}};
    for (const auto& [clauses, refresh] : cases) {
        SCOPED_TRACE(refresh + clauses);
        const customers shop(4, R"(
            FIELD hire PIC 99
            OBJECT hires TYPE INDEXED FILE "hires" RECORD hire code END-RECORD KEY hire UNIQUE
            MODE give PROMPT "Give" CURRENT MODE trust PROMPT "Trust" CURRENT PERFORM more
            PROCEDURE main
                OPEN hires CREATE
                FOR hire = 1 TO 4 SET code = hire * 10 INSERT hires END-FOR
                DO desk
            END-PROCEDURE
            PROCEDURE more GET cust KEY IS code LOCK SET credit += 1 UPDATE cust END-PROCEDURE
            SCREEN desk SELECT * FROM hires, cust ORDER BY town)" +
                                    clauses + R"( ALLOW give trust search
            DETAIL DISPLAY hire @ 2,5 code @ 2,10 town @ 2,15 credit @ 2,25
                CONFIRM WHEN FALSE CONFIRMED IF SCREEN-MODE = give
                    GET hires KEY IS hire LOCK SET code += 20 UPDATE hires )" +
                                    refresh + R"(
                END-IF END-CONFIRM
            END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Trust");
        // The row must be that of hire 2 still, with the new customer's values, and the charge
        // must go to 40.
        press(user, down + "g", "2    40  town40      5");
        press(user, "t", "2    40  town40      6");
        leave(user);
    }
}

TEST(modes, leave_the_rows_of_a_sorted_join_as_their_records_are_by_now) {
    for (const std::string clauses : {"", " REVIEW OCCURS 3 REVIEW-FROM-START"}) {
        SCOPED_TRACE(clauses);
        // All three hires belong to customer 10, so one charge makes the rows behind and before
        // the current one out of date. They were sorted with the credit 5 and have to show 6 when
        // the user steps on them.
        const customers shop(2, R"(
            FIELD hire PIC 99
            OBJECT hires TYPE INDEXED FILE "hires" RECORD hire code END-RECORD KEY hire UNIQUE
            MODE trust PROMPT "Trust" CURRENT PERFORM more MODE look PROMPT "Look" CURRENT PERFORM looking
            PROCEDURE main
                OPEN hires CREATE
                FOR hire = 1 TO 3 SET code = 10 INSERT hires END-FOR
                DO desk
            END-PROCEDURE
            PROCEDURE more GET cust KEY IS code LOCK SET credit += 1 UPDATE cust END-PROCEDURE
            PROCEDURE looking DISPLAY concat("hire ", str(hire), " has ", str(credit), ".") @ 16,5 END-PROCEDURE
            SCREEN desk SELECT * FROM hires, cust ORDER BY town, hire)" +
                                    clauses + R"( ALLOW trust look search
            DETAIL DISPLAY hire @ 2,5 credit @ 2,25 CONFIRM AUTO END-CONFIRM END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Trust");
        // After the charge on hire 2 the test looks at it, at the next one and then, two steps up,
        // at the first, which had been shown before the charge.
        press(user, down + "tl", "hire 2 has 6.");
        press(user, down + "l", "hire 3 has 6.");
        press(user, up + up + "l", "hire 1 has 6.");
        leave(user);
    }
}

TEST(modes, leave_their_record_its_values_when_a_window_meets_changes_of_others_in_another_one) {
    const std::string form = "PRIMARY pets", list = " REVIEW OCCURS 4 REVIEW-FROM-START",
                      sorted = "SELECT * FROM pets ORDER BY town, pet", anew = "REFRESH DATA",
                      again = "GET all-pets CURRENT LOCK UPDATE all-pets";
    const struct {
        // Two ways for the window to learn of the change that others has made to pet 3: reading
        // its record again, or locking and storing it. Neither may reach the fields of the form
        // below, which stands on pet 1.
        std::string screen, statements;
    } cases[] = {{form, anew}, {form + list, again}, {sorted + list, anew}};
    for (const auto& [screen, statements] : cases) {
        SCOPED_TRACE(screen + ": " + statements);
        const customers shop(0, pets_of_towns + R"(
            MODE all-of PROMPT "Others" CURRENT MODE look PROMPT "Look" CURRENT MODE move PROMPT "Move" CURRENT
            SCREEN pet-form )" + screen +
                                    R"( ALLOW search all-of look
            BEFORE SET pet = 1
            DETAIL ACCEPT pet @ 4,10 ACCEPT town @ 4,20
                CONFIRM WHEN FALSE CONFIRMED
                    IF SCREEN-MODE = all-of DO all-of-them END-IF
                    IF SCREEN-MODE = look DISPLAY concat("at ", str(pet), town) @ 10,5 END-IF
                END-CONFIRM
            END-SCREEN
            SCREEN all-of-them WINDOW @ 12,5 TO @ 20,60 PRIMARY all-pets ON INDEX 2 REVIEW OCCURS 4 ALLOW search move
            DETAIL DISPLAY pet @ 14,10 town @ 14,20
                CONFIRM AUTO CONFIRMED IF SCREEN-MODE = move
                    GET others KEY IS 3 LOCK SET others.town = "b" UPDATE others )" +
                                    statements + R"(
                END-IF END-CONFIRM
            END-SCREEN)");
        // In the window the user goes to pet 3 and moves it, and "b" appears there. Back in the
        // form, Look must say pet 1 and town "a", although the fields of both objects have the
        // same names.
        terminal user = shop.start();
        press(user, "", "Look");
        press(user, "o", "Move");
        press(user, down + down + "m", "b");
        press(user, cancel, "Look");
        press(user, "l", "at 1a");
        leave(user);
    }
}

TEST(modes, leave_their_record_its_values_when_a_window_has_an_update_of_another_one_refused) {
    const std::string stays = "", set_back = "SET credit -= 10";
    for (const std::string& then : {stays, set_back}) {
        SCOPED_TRACE(then);
        // The window raises the credit of customer 20 from 30 by 10, but others has stored 40 in
        // between, so the update ends with error 10011. The two values are even the same, and
        // still the change counts as refused. Afterwards the field is left as it is or set back by
        // the program.
        const customers shop(2, R"(
            OBJECT all-cust LIKE cust OBJECT others LIKE cust NO-JOINS
            MODE look PROMPT "Look" CURRENT MODE trust PROMPT "Trust" CURRENT PERFORM more
            MODE ten PROMPT "Ten" CURRENT PERFORM ten-more
            PROCEDURE main
                GET others KEY IS 20 LOCK SET others.credit = 30 UPDATE others
                DO cust-form
            END-PROCEDURE
            SCREEN cust-form PRIMARY cust ALLOW look trust search
            DETAIL ACCEPT code @ 2,10 CONFIRM WHEN FALSE CONFIRMED IF SCREEN-MODE = look DO all-of-them END-IF
                END-CONFIRM
            END-SCREEN
            PROCEDURE more SET credit += 1 UPDATE cust NO-WARNINGS END-PROCEDURE
            PROCEDURE ten-more
                GET others KEY IS 20 LOCK SET others.credit = 40 UPDATE others
                SET credit += 10
                UPDATE all-cust NO-WARNINGS ON ERROR 10011 )" +
                                    then + R"( MESSAGE "Refused" END-ON
            END-PROCEDURE
            SCREEN all-of-them WINDOW @ 8,1 TO @ 18,60 PRIMARY all-cust REVIEW OCCURS 4 REVIEW-FROM-START
                ALLOW search ten
            DETAIL ACCEPT code @ 12,10 ACCEPT credit @ 12,30 CONFIRM WHEN FALSE END-CONFIRM END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Trust");
        press(user, "l", "Ten");
        expect_message(user, down + "t", "Refused");
        // Trust in the form must add 1 to the 5 of customer 10. A credit left over from the window
        // would be stored with it.
        user.type(cancel + "t" + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        EXPECT_EQ(shop.stored(), " 10 town10    6\n 20 town20   40\n");
    }
}

TEST(modes, return_to_their_row_when_the_record_entered_is_none_of_the_rows) {
    const std::string list = "REVIEW OCCURS 3 REVIEW-FROM-START ", enter_one = "e", copy = "d";
    // Entry and Duplicate are tried with and without a list. The new customer's credit of 60 is
    // outside the selection, so the screen can't stand on him and has to go back to 20.
    for (const auto& [kind, mode] :
         {std::pair{std::string(), enter_one}, {"", copy}, {list, enter_one}, {list, copy}}) {
        SCOPED_TRACE(kind + mode);
        const customers shop(4, R"(
            MODE trust PROMPT "Trust" CURRENT PERFORM more
            PROCEDURE more SET credit += 1 UPDATE cust NO-WARNINGS END-PROCEDURE
            SCREEN main PRIMARY cust WHERE credit < 50 )" +
                                    kind + R"(ALLOW entry duplicate search trust
            DETAIL ACCEPT code @ 2,10 ACCEPT town @ 2,20 ACCEPT credit @ 2,30
                CONFIRM WHEN SCREEN-MODE <> trust END-CONFIRM
            END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Trust");
        press(user, down + mode + "35\rnew\r60\r", question);
        // Entry offers another empty record behind the yes, which is cancelled; Duplicate ends
        // after one. Then Trust must raise 20, and 35 must keep its 60.
        user.type((mode == copy ? "y\r" : "y\r" + cancel) + "t" + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        EXPECT_EQ(shop.stored(),
                  " 10 town10    5\n 20 town20    6\n 30 town30    5\n 35 new      60\n 40 town40    5\n");
    }
}

TEST(modes, leave_a_loop_its_record_when_a_list_that_it_calls_finds_another_one) {
    // The loop has a single customer, 10, and its last statement looks him up by the code in the
    // fields. The screen shares these fields through all-cust, so the 30 found there has to be
    // taken out again before the loop goes on.
    const customers shop(3, R"(
        OBJECT all-cust LIKE cust
        MODE choose PROMPT "Take" CURRENT
        PROCEDURE main
            EXTRACT cust WHERE code = 10
            DETAIL DO pick
            AFTER code GET all-cust KEY IS code LOCK SET credit = 7 UPDATE all-cust
            END-EXTRACT
        END-PROCEDURE
        SCREEN pick PRIMARY all-cust ALLOW choose search
        DETAIL ACCEPT code @ 2,10 ACCEPT town @ 3,10
        CONFIRM AUTO IF SCREEN-MODE = choose EXIT END-IF END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    user.wait_for("town10");
    press(user, "f30\r", "town30");
    // Take leaves the screen by EXIT, not by the cancel key. The credit 7 must go to 10 even then.
    user.type("t");
    EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    EXPECT_EQ(shop.stored(), " 10 town10    7\n 20 town20    5\n 30 town30    5\n");
}

TEST(modes, leave_the_caller_its_record_when_a_screen_that_it_calls_enters_another_one) {
    const std::string list = "REVIEW OCCURS 3 REVIEW-FROM-START ", take = "y\r" + cancel;
    const std::string cancelled = "e40\rnew\r" + cancel, stored = "e40\rnew\r9\r";
    const struct {
        // The window enters customer 40 by a mode of its own, by Entry or by Duplicate, and the
        // user confirms or gives up. Whether there is a list in the caller, in the window or in
        // both, the caller must stand on 20 again. Entry goes on after a yes and takes one more
        // cancel than the others.
        std::string caller, window, typed, question, answer, added;
    } cases[] = {{"", "", "n40\rnew\r9\r", question, take, " 40 new       9\n"},
                 {"", list, cancelled, "Really cancel entry?", "y" + cancel, ""},
                 {list, "", cancelled, "Really cancel entry?", "y" + cancel, ""},
                 {"", "", stored, question, take + cancel, " 40 new       9\n"},
                 {list, list, "d40\rnew\r9\r", question, take, " 40 new       9\n"}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.caller + "/" + test.window + testing::PrintToString(test.typed));
        // The mode New stores by its routine, INSERT all-cust, and not by the screen, so this way
        // has to give the fields back as well.
        const customers shop(3, R"(
            OBJECT all-cust LIKE cust
            MODE look PROMPT "Look" CURRENT MODE trust PROMPT "Trust" CURRENT PERFORM more
            PROCEDURE more SET credit += 1 UPDATE cust END-PROCEDURE
            MODE anew PROMPT "New" ENTRY-ONCE PERFORM adds PROCEDURE adds INSERT all-cust END-PROCEDURE
            SCREEN main PRIMARY cust )" +
                                    test.caller +
                                    R"( ALLOW look trust search
            DETAIL ACCEPT code @ 2,10 ACCEPT town @ 2,20
                CONFIRM WHEN FALSE CONFIRMED IF SCREEN-MODE = look DO others END-IF END-CONFIRM
            END-SCREEN
            SCREEN others WINDOW @ 8,1 TO @ 18,60 PRIMARY all-cust )" +
                                    test.window + R"(ALLOW entry duplicate search anew
            DETAIL ACCEPT code @ 10,10 ACCEPT town @ 10,20 ACCEPT credit @ 10,30 CONFIRM END-CONFIRM
            END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Trust");
        press(user, down + "l", "Duplicate");
        press(user, test.typed, test.question);
        user.type(test.answer);
        user.wait_until_gone("Duplicate");
        // Trust is chosen on the caller's bar. It raises 20 from 5 to 6 and must leave the others
        // and the new customer as they are.
        user.type("t" + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        EXPECT_EQ(shop.stored(), " 10 town10    5\n 20 town20    6\n 30 town30    5\n" + test.added);
    }
}

TEST(modes, leave_a_loop_its_record_when_a_form_that_it_calls_enters_a_new_one) {
    // As with a record that is found, but here the form has stored customer 30 before it ends. The
    // statement behind the detail must still see the code 10.
    const customers shop(2, R"(
        OBJECT all-cust LIKE cust
        PROCEDURE main
            EXTRACT cust WHERE code = 10
            DETAIL DO new-one entry ONCE
            AFTER code GET all-cust KEY IS code LOCK SET credit = 7 UPDATE all-cust
            END-EXTRACT
        END-PROCEDURE
        SCREEN new-one PRIMARY all-cust DETAIL )" +
                                fields + asks + " END-SCREEN");
    terminal user = shop.start();
    press(user, "30\rnew\r9\r", question);
    user.type("y\r");
    EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    EXPECT_EQ(shop.stored(), " 10 town10    7\n 20 town20    5\n 30 new       9\n");
}

TEST(modes, leave_the_callers_fields_alone_when_a_screen_without_a_record_gets_none) {
    const struct {
        // The first screen reads the town of customer 20 into the fields before its entry is
        // cancelled; the second finds no row above 90, and the user gives up an entry of 95.
        // Neither has a record when it ends, so the caller has to have his own values back.
        std::string call, screen, typed;
    } cases[] = {{"DO new-one entry ONCE", "BEFORE GET town FROM all-cust KEY IS 20 ", ""},
                 {"DO new-one", "WHERE code > 90 REVIEW OCCURS 3 ALLOW entry search ", "e95\r"}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.call);
        // The routine goes on behind the call and stores customer 10 with the fields as they are.
        // " 10 town10    7" shows that neither "town20" nor 95 was left in them.
        const customers shop(2, R"(
            OBJECT all-cust LIKE cust
            MODE add PROMPT "Add" CURRENT LOCK PERFORM adds
            PROCEDURE adds )" + test.call +
                                    R"( SET credit = 7  UPDATE cust NO-WARNINGS END-PROCEDURE
            SCREEN main PRIMARY cust ALLOW search add
            DETAIL ACCEPT town @ 2,10 CONFIRM AUTO END-CONFIRM END-SCREEN
            SCREEN new-one WINDOW @ 8,1 TO @ 18,60 PRIMARY all-cust )" +
                                    test.screen + R"(
            DETAIL ACCEPT code @ 10,10 TITLE "Code" ACCEPT town @ 10,20 CONFIRM END-CONFIRM END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Add");
        press(user, "a", "Code");
        // An entry with a typed number asks before it is given up, an untouched one doesn't. So
        // the question comes in the second case alone.
        if (!test.typed.empty()) {
            press(user, test.typed + cancel, "Really cancel entry?");
            user.type("y");
        }
        user.type(cancel);
        user.wait_until_gone("Code");
        leave(user);
        EXPECT_EQ(shop.stored(), " 10 town10    7\n 20 town20    5\n");
    }
}

TEST(modes, store_what_was_typed_after_loops_over_the_file_unless_these_were_look_ups) {
    // Three loops add up the credits: 3 customers with 5 each make 15, three times that is the 45
    // awaited first. They run over the same file, through the same object and another one, behind
    // the fields and in front of the question.
    const std::string reads = R"(
        IF town = "as10"
            EXTRACT cust KEY IS 10 SET seen = town BREAK END-EXTRACT
            SET code = 40
        END-IF
        SET worth = 0
        EXTRACT twins SET worth += credit END-EXTRACT
        EXTRACT cust AFTER town SET worth += credit END-EXTRACT
        SELECT * FROM cust DETAIL SET worth += credit END-SELECT
        DISPLAY worth @ 5,10 )";
    const customers shop(
        3, "OBJECT twins LIKE cust FIELD worth PIC 9999 seen PIC X(8) " + form("", reads + asks));
    terminal user = shop.start();
    press(user, "", "45");
    // The first entry is stored as typed, 7 and not a credit from the loops. In the second "as10"
    // starts a loop that is left by BREAK: such a look-up is meant to fill the fields, so town10
    // and 5 are stored, under the number 40 that the program sets.
    press(user, "e15\rnew\r7\ry\r15\ras10\r7\ry\r", "Code?");
    press(user, cancel, "Enter values");
    // The same for a correction: 9 and "other" have to outlast the loops, and down has to lead
    // from 20 to 30.
    press(user, "f20\rc\rother\r9\ry\r" + down, "town30");
    leave(user);
    EXPECT_EQ(shop.stored(),
              " 10 town10    5\n 15 new       7\n 20 other     9\n 30 town30    5\n 40 town10    5\n");
}

// Each of them reads the file, and only then can the user go on.
TEST(modes, go_on_with_the_record_shown_after_a_cancelled_step_and_behind_the_after_section) {
    const std::string looks = "SAVE cust  GET cust KEY IS 40  RESTORE cust  ";
    // The program loses the current record in many ways: a loop in front of the fields, a GET
    // behind a no and in the section AFTER, and in the second round a transaction that changes the
    // first customer and is rolled back. A town "skip" goes round the question, so nothing is
    // stored.
    const customers shop(
        5,
        "FIELD worth PIC 9999 rounds PIC 9 SCREEN main PRIMARY cust ALLOW search entry correct remove DETAIL "
        "EXTRACT cust SET worth += credit END-EXTRACT " +
            fields + "IF town = 'skip' CONTINUE END-IF CONFIRM NOT-CONFIRMED " + looks +
            "END-CONFIRM AFTER SET rounds += 1  IF rounds = 1 " + looks +
            "BACK-TO-DETAIL END-IF IF rounds = 2 TRANSACTION BEGIN GET cust FIRST LOCK SET credit = 9 "
            "UPDATE cust TRANSACTION ROLL-BACK BACK-TO-DETAIL END-IF END-SCREEN");
    terminal user = shop.start();
    press(user, down, "town20");
    press(user, "e15\rnew\r7\ry\r" + cancel, "new");
    press(user, "c\rnewer\r\ry\r" + down, "town20");
    // The skipped entry and the skipped correction store nothing, and both times customer 20 has
    // to be shown again.
    press(user, "e16\rskip\r7\r", "town20");
    expect_message(user, "c\rother\r" + cancel, not_updated);
    press(user, "c\rskip\r\r", "town20");
    // The first cancel runs the section AFTER, which reads customer 40 and returns. Remove must
    // take 20, and down leads to 30. The second cancel goes through the rolled back transaction,
    // and then the correction must hit 30.
    press(user, cancel + "ry\r" + down, "town30");
    press(user, cancel + "c\rlast\r\ry\r" + down, "town40");
    leave(user);
    // The credit 9 of the transaction must not be found: the first customer still has 5.
    EXPECT_EQ(shop.stored(),
              " 10 town10    5\n 15 newer     7\n 30 last      5\n 40 town40    5\n 50 town50    5\n");
}

// A record of the same file counts the changes.
TEST(modes, stay_on_the_stored_record_whatever_is_read_behind_the_confirmation) {
    // Behind each yes customer 10 is read, changed and stored through the object of the screen
    // itself, and RESTORE gives the fields back. The screen must stay on the record that the user
    // has confirmed.
    const customers shop(5, form("", R"(CONFIRM CONFIRMED
        SAVE cust  GET cust KEY IS 10 LOCK  SET credit += 1  UPDATE cust  RESTORE cust END-CONFIRM)"));
    terminal user = shop.start();
    press(user, "f30\r", "town30");
    press(user, "c\rnew\r\ry\r" + down, "town40");
    press(user, up, "new");
    press(user, "c\rnewer\r\ry\rry\r", "Find Entry");
    press(user, "f40\r", "town40");
    press(user, "e45\rmore\r7\ry\r" + cancel + up, "town40");
    leave(user);
    // Two corrections, a removal and an entry were confirmed, so the first customer has 5 + 4 = 9.
    // This also proves that nothing was confirmed twice.
    EXPECT_EQ(shop.stored(),
              " 10 town10    9\n 20 town20    5\n 40 town40    5\n 45 more      7\n 50 town50    5\n");
}

// What a mode performs can lead the user to another record, or only look at some.
TEST(modes, act_on_the_record_on_the_screen_whatever_they_have_performed_before) {
    const std::string loop = " EXTRACT cust SET worth += credit END-EXTRACT";
    const struct {
        std::string clauses, performed, shown;
        int removed;
    } cases[] = {
        {"", "GET cust NEXT", "town30", 30},
        {"CURRENT LOCK", "GET cust KEY IS 40", "town40", 40},
        {"CURRENT", "SAVE cust  GET cust NEXT  RESTORE cust", "town20", 20},
        {"", "GET cust KEY IS 99 ON ERROR 111 END-ON", "town20", 20},
        {"", loop, "town20", 20},
        {"CURRENT", "SELECT town FROM cust WHERE code = 40 DETAIL BREAK END-SELECT", "town20", 20},
        {"", "SET code = 25  SET town = 'more'  INSERT cust", "more", 25},
        {"CURRENT LOCK", "DELETE cust", "", 20},
        {"CURRENT LOCK", "SET town = 'new'  UPDATE cust NO-WARNINGS" + loop, "new", 20},
    };
    // Each case gets a mode whose prompt is a digit, by which the user chooses it. The digits are
    // counted up in a char from '0', so there is room for nine cases.
    std::string modes = "FIELD worth PIC 9999 ", routines, allowed = "ALLOW search remove";
    char number = '0';
    for (const auto& test : cases) {
        const std::string name = std::string("look-") + ++number;
        modes += "MODE " + name + " PROMPT \"" + number + "\" " + test.clauses + " PERFORM do-" + name + " ";
        allowed += " " + name;
        routines += " PROCEDURE do-" + name + " " + test.performed + " DISPLAY \"done\" @ 9,9 END-PROCEDURE";
    }
    const customers shop(4,
                         modes + form(allowed, "CONFIRM WHEN SCREEN-MODE = remove END-CONFIRM") + routines);
    number = '0';
    for (const auto& test : cases) {
        SCOPED_TRACE(test.performed);
        // The program is the same for all cases, but the file is made anew, since each case
        // removes someone.
        shop.run("rm -f cust cust.* && zorspl -b 0 create");
        customer_map left = {
            {10, {"town10", 5}}, {20, {"town20", 5}}, {30, {"town30", 5}}, {40, {"town40", 5}}};
        // For the inserted 25 this erases nothing: he wasn't there before, and Remove takes him
        // away again.
        left.erase(test.removed);
        terminal user = shop.start();
        press(user, down, "town20");
        press(user, std::string(1, ++number), "done");
        // "done" is written while the routine still runs. The screen is compared when the cursor
        // is back on the bar.
        user.wait_until([&] { return user.cursor().row == 22; }, "the mode bar");
        EXPECT_EQ(user.text(2, 9, 8), test.shown + std::string(8 - test.shown.size(), ' '));
        user.type("ry\r");
        // The routine has deleted the record itself, so Remove has to refuse, and the keys for its
        // question must not remove the next one.
        if (test.shown.empty()) acknowledge(user, "not positioned on a current record");
        user.type(cancel + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        EXPECT_EQ(shop.stored(), lines_of(left));
    }
}

TEST(modes, perform_their_routine_on_the_record_shown_whatever_their_detail_has_read) {
    // The detail reads the file in a loop, and for a credit above 5 it reads once more with a
    // selection of the towns. The routine stores by UPDATE cust, so the object has to stand on the
    // customer shown whenever the mode begins.
    const customers shop(2, R"(
        FIELD worth PIC 9(4)
        MODE tick PROMPT "Tick" CURRENT PERFORM mark
        SCREEN main PRIMARY cust ALLOW search tick DETAIL
            EXTRACT cust SET worth += credit END-EXTRACT
            IF credit > 5 SELECT town FROM cust DETAIL SET worth += 1 END-SELECT END-IF
            ACCEPT code @ 2,10
            CONFIRM AUTO END-CONFIRM
        END-SCREEN
        PROCEDURE mark SET credit += 1 UPDATE cust DISPLAY credit @ 9,9 END-PROCEDURE)");
    terminal user = shop.start();
    press(user, "", "Tick");
    press(user, "t", "  6");
    press(user, "t", "  7");
    // Three times Tick make 8 of the 5 of customer 10. Then one step down leads to 20, whose 5
    // becomes 6.
    press(user, "t" + down + "t", "  6");
    leave(user);
    EXPECT_EQ(shop.stored(), " 10 town10    8\n 20 town20    6\n");
}

TEST(modes, show_their_record_again_when_a_screen_has_shown_another_in_its_place) {
    const std::string modes = "MODE again PROMPT \"Again\" CURRENT PERFORM look ";
    const std::string routines = R"(
        PROCEDURE main DO shop-form END-PROCEDURE
        PROCEDURE look SAVE cust DO shop-form RESTORE cust END-PROCEDURE )";
    // The mode Again opens the same screen once more from within itself, so both use the same
    // object and the same places on the terminal. SAVE and RESTORE stand around the call.
    customers shop(4, modes + routines + "SCREEN shop-form PRIMARY cust ALLOW search remove again DETAIL " +
                          fields + "CONFIRM WHEN SCREEN-MODE <> again END-CONFIRM END-SCREEN");
    terminal user = shop.start();
    press(user, down, "town20");
    // The inner screen opens on 20, goes to 30 and is cancelled. The outer one must draw 20 again,
    // and also when 30 was removed within.
    press(user, "a" + down, "town30");
    press(user, cancel, "town20");
    press(user, "a" + down + "ry\r" + down, "town40");
    press(user, cancel, "town20");
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 20 town20    5\n 40 town40    5\n");
}

TEST(modes, show_no_removed_record_and_the_first_of_a_new_selection) {
    // The selection depends on the field least, whose value the user types on the screen itself.
    // After a removal REFRESH DATA finds nothing to show; after a new limit RE-SELECT makes the
    // rows anew and begins with the first.
    const customers shop(4, "FIELD least PIC 999 MODE lowest PROMPT \"Least\" PERFORM ask " +
                                form("WHERE code >= :least ALLOW search remove lowest", R"(
        CONFIRM AUTO CONFIRMED
            IF SCREEN-MODE = remove REFRESH DATA END-IF
            IF SCREEN-MODE = lowest RE-SELECT END-IF
        END-CONFIRM)") + " PROCEDURE ask ACCEPT least @ 10,1 END-PROCEDURE");
    terminal user = shop.start();
    user.wait_for("Remove Least");
    // Chooses Least and waits for its field. No town may stand anywhere on the screen then, since
    // the record has just been removed.
    const auto expect_nothing_behind = [&](const std::string& typed) {
        press(user, typed + "l", "least - ");
        EXPECT_EQ(user.screen().find("town"), std::string::npos) << user.screen();
    };
    expect_nothing_behind("ry\r");
    // With the limit 5 the rows are 20, 30 and 40. Up is refused on the first, so 20 is both shown
    // and the beginning. When 40 has gone, the limit 25 leaves 30.
    press(user, "5\r" + up, "At start");
    user.wait_for("town20");
    press(user, down + down, "town40");
    expect_nothing_behind("ry\r");
    press(user, "25\r", "town30");
    user.wait_until([&] { return user.cursor().row == 22; }, "the mode bar");
    leave(user);
}

TEST(modes, show_no_record_that_a_form_which_they_have_called_has_removed_or_not_found) {
    // The window works on the same file and can end without a record, by a removal or by a search
    // that fails. Runs counts the confirmations of the form; in the third one the record is read
    // again, so that both ways are met, with REFRESH DATA and without.
    const customers shop(
        4,
        "FIELD runs PIC 9 MODE other PROMPT \"Other\" PERFORM there MODE look PROMPT \"Look\" PERFORM sub " +
            form("ALLOW search correct other look", R"(
        CONFIRM AUTO CONFIRMED SET runs += 1 IF runs = 3 REFRESH DATA END-IF END-CONFIRM)") +
            R"(
        PROCEDURE there DO sub remove END-PROCEDURE
        SCREEN sub WINDOW @ 12,1 TO @ 20,80 PRIMARY cust FIND-FOR-CURRENCY ALLOW search remove
        DETAIL ACCEPT code @ 13,10 HELP "Which?" CONFIRM END-CONFIRM END-SCREEN)");
    const std::string not_found = "Record not found with key specified";
    terminal user = shop.start();
    press(user, "", "Correct Other");
    // Look opens the window on the record of the form. A failed search there is no search in the
    // form: customer 10 has to be shown again.
    press(user, "lf", "Which?");
    expect_message(user, "5\r", not_found);
    user.type(cancel);
    user.wait_until([&] { return user.cursor().row == 22; }, "the mode bar");
    EXPECT_EQ(user.text(1, 9, 3), " 10") << user.screen();
    // The window removes the customer, asks for the next one and is cancelled after a failed
    // search. The form must be empty, and Correct refused. Down leads on from the place of the one
    // removed; up goes back to 10, so that the next round starts from there.
    for (const std::string next : {"town30", "town40"}) {
        press(user, down + "o", "Which?");
        press(user, "\r", question);
        press(user, "y\r", "Which?");
        expect_message(user, "15\r", not_found);
        press(user, cancel, "Correct Other");
        user.wait_until_gone("town");
        expect_message(user, "c", "You are not positioned on a current record");
        press(user, down, next);
        user.type(up);
    }
    leave(user);
}

TEST(modes, show_in_a_list_nothing_that_is_in_no_file_and_stay_on_their_record) {
    // Number lets the user change the key and stores it by a routine. The new number 10 is taken,
    // so the file refuses it with error 100, and the list must not show a customer with that
    // number twice.
    const customers shop(3, R"(
        MODE renumber PROMPT "Number" CORRECT CURRENT LOCK PERFORM store
        MODE hop PROMPT "Hop" PERFORM hopping
        SCREEN main PRIMARY cust REVIEW OCCURS 5 REVIEW-FROM-START ALLOW search renumber hop remove
        DETAIL ACCEPT code @ 3,3 ACCEPT town @ 3,10
        CONFIRM WHEN SCREEN-MODE = remove CONFIRMED REFRESH DATA END-CONFIRM END-SCREEN
        PROCEDURE store UPDATE cust ON ERROR 100 MESSAGE "Taken" END-ON END-PROCEDURE
        PROCEDURE hopping MESSAGE "Hopped" END-PROCEDURE)");
    terminal user = shop.start();
    press(user, "", "town30");
    expect_message(user, down + "n10\r\r", "Taken");
    // The typed 10 was refused, so the mode must still mean customer 20 and remove him, not the
    // real 10.
    press(user, "r", question);
    press(user, "y\r", "Remove");
    user.wait_until_gone("town20");
    // Without any rows Hop, which needs no record, still runs, while Remove is refused, and
    // neither brings an old row back.
    user.type("ry\rry\r");
    user.wait_until_gone("town");
    expect_message(user, "h", "Hopped");
    press(user, "r", "You are not positioned on a current record");
    EXPECT_EQ(user.screen().find("town"), std::string::npos) << user.screen();
    user.type(enter);
    leave(user);
}

// RE-SELECT isn't for procedures, so a list follows a field that stands in no record.
TEST(modes, choose_other_rows_of_a_list) {
    // The condition uses :least, which is empty at first, so all four rows are there. When it is
    // 30, the two below have to go and the cursor finds a place among those left.
    const customers shop(4, R"(FIELD least PIC 999 MODE lowest PROMPT "Least" PERFORM ask
        SCREEN main SELECT * FROM cust WHERE code >= :least REVIEW OCCURS 5 REVIEW-FROM-START ALLOW search lowest
        DETAIL ACCEPT code @ 3,3 ACCEPT town @ 3,10 END-SCREEN
        PROCEDURE ask ACCEPT least @ 15,1 REFRESH REVIEW END-PROCEDURE)");
    terminal user = shop.start();
    press(user, "", "town40");
    press(user, "l30\r", "town40");
    user.wait_until_gone("town20");
    leave(user);
}

TEST(modes, show_the_record_again_by_its_own_key_when_another_file_was_read) {
    for (const std::string list : {"", " REVIEW OCCURS 3"}) {
        SCOPED_TRACE(list);
        // The screen follows the second key, the town, and the file notes has the same field. GET
        // notes puts "Zug" there, and the loop runs to the end of the customers. REFRESH DATA must
        // still read the customer of the screen, which neither the field nor the object names any
        // more.
        screen_program program(R"(
            FIELD code PIC 999 town PIC X(8) note-no PIC 9
            OBJECT cust TYPE INDEXED FILE "cust" RECORD code town END-RECORD KEY code UNIQUE KEY town
            OBJECT notes TYPE INDEXED FILE "notes" RECORD note-no town END-RECORD KEY note-no UNIQUE
            MODE look PROMPT "Look" CURRENT PERFORM nothing
            SCREEN main PRIMARY cust ON INDEX 2)" +
                               list + R"( ALLOW search look
            BEFORE
                OPEN cust CREATE OPEN notes CREATE SET note-no = 1 SET town = "Zug" INSERT notes
                SET code = 10 SET town = "Bern" INSERT cust SET code = 20 SET town = "Ulm" INSERT cust
                INITIALISE cust
            DETAIL
                ACCEPT code @ 4,10
                ACCEPT town @ 4,20
                CONFIRM AUTO CONFIRMED
                    GET notes KEY IS 1 EXTRACT cust SET note-no = 2 END-EXTRACT
                    REFRESH DATA DISPLAY "done" @ 9,9
                END-CONFIRM
            END-SCREEN
            PROCEDURE nothing END-PROCEDURE)");
        terminal user = program.start();
        press(user, "", "Bern");
        press(user, "l", "done");
        // The record read again is Bern, not Zug and not Ulm, where the loop has ended. From there
        // down leads to Ulm.
        EXPECT_EQ(user.text(3, 19, 4), "Bern");
        press(user, down, "Ulm");
        leave(user);
    }
}

TEST(modes, go_on_with_what_their_routine_has_stored_through_another_object) {
    // Raise stores through others and then reads the record again through cust, so the fields have
    // 6 when the message comes. Add then works with these: 6 + 10 = 16. Had it started from the
    // value first shown, the file would have 15.
    const customers shop(1, R"(
        OBJECT others LIKE cust NO-JOINS
        MODE raise PROMPT "Raise" CURRENT PERFORM change
        MODE add PROMPT "Add" CURRENT PERFORM ten-more
        SCREEN main PRIMARY cust ALLOW search raise add DETAIL
            ACCEPT credit @ 3,10
            CONFIRM AUTO CONFIRMED REFRESH DATA MESSAGE "now" credit END-CONFIRM
        END-SCREEN
        PROCEDURE change
            GET others KEY IS code LOCK SET others.credit += 1 UPDATE others GET cust CURRENT
        END-PROCEDURE
        PROCEDURE ten-more SET credit += 10 UPDATE cust END-PROCEDURE)");
    terminal user = shop.start();
    press(user, "", "Raise");
    expect_message(user, "r", "now  6");
    EXPECT_EQ(user.text(2, 9, 3), "  6");
    expect_message(user, "a", "now 16");
    leave(user);
    EXPECT_EQ(shop.stored(), " 10 town10   16\n");
}

TEST(modes, read_the_record_again_only_where_there_is_one) {
    // In an entry REFRESH DATA stands in front of the question, where no record exists yet, and
    // behind the yes, where it does. In front it must leave what was typed.
    const customers shop(4, "MODE by-list PROMPT \"List\" PERFORM pick MODE again PROMPT \"Again\" " +
                                form("ALLOW search entry by-list again", R"(
        CONFIRM WHEN SCREEN-MODE = entry BEFORE REFRESH DATA CONFIRMED REFRESH DATA END-CONFIRM)") +
                                R"(
        SCREEN pick PRIMARY cust REVIEW OCCURS 2 ALLOW search
        DETAIL ACCEPT code @ 9,10 DISPLAY concat("in ", town) @ 9,20 END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "List");
    press(user, down, "town20");
    // The list opens on customer 20 and shows 30 in its second row. A search for 25 fails there,
    // and the list is cancelled.
    press(user, "l", "in town30");
    expect_message(user, "f25\r", "Record not found with key specified");
    press(user, cancel, "Entry List");
    EXPECT_EQ(user.line(2), "         town20") << "a Find in the list is none in the form";

    // The colleague deletes the customer shown. Again reads the record, finds none and must empty
    // the fields.
    colleague(shop).does(colleague::deletes, 20);
    user.type("a");
    user.wait_until_gone("town");
    // The three typed values stand on the screen at the question. After the refusal the form goes
    // on from the place of 20, so 30 comes next.
    press(user, "e30\rnew\r7\r", question);
    EXPECT_EQ(user.line(1) + user.line(2) + user.line(3), "          30         new           7");
    press(user, "n\r" + cancel, "town30");
    leave(user);
}

TEST(modes, duplicate_leaves_the_copy_current_and_no_trace_when_refused) {
    const std::string allowed = "ALLOW search correct remove duplicate ";
    const std::string list = "SCREEN main PRIMARY cust REVIEW OCCURS 5 " + allowed +
                             "DETAIL ACCEPT code @ 5,2 ACCEPT town @ 5,9 ACCEPT credit @ 5,24 " + asks +
                             " END-SCREEN";
    // Without a refresh, with one behind the yes, and in a list: the copy must become the current
    // record in all of them.
    for (const std::string& source : {form(allowed), form(allowed, refreshes), list}) {
        SCOPED_TRACE(source);
        const customers shop(4, source);
        terminal user = shop.start();
        user.wait_for("town10");
        // The copy of 20 gets the number 25 and is corrected and removed straight away, without a
        // search. If the screen still stood on 20, this customer would be changed and lost.
        press(user, "f20\rd25\rtwin\r\ry\r", "twin");
        press(user, "c\rTwin\r\ry\r", "Twin");
        press(user, "ry\r", "Remove current record");
        user.wait_until_gone("Twin");
        // The number 30 is taken. The refused copy must vanish from the screen, and the correction
        // typed behind it has to reach 20, whose credit becomes 8.
        expect_message(user, "f20\rd30\rtwin\r\ry\r", "Can't insert");
        expect_message(user, "", not_updated);
        user.wait_until_gone("twin");
        press(user, "c\r\r8\ry\r", "8");
        leave(user);
        EXPECT_EQ(shop.stored(), " 10 town10    5\n 20 town20    8\n 30 town30    5\n 40 town40    5\n");
    }
}

TEST(modes, go_on_from_the_record_shown_behind_a_refused_new_one) {
    // GET NEXT and GET PREVIOUS go by the place of the object, not by the fields. A refused insert
    // must not move that place.
    const std::string modes = R"(
        MODE ahead PROMPT "Ahead" CURRENT PERFORM go-ahead
        MODE behind PROMPT "Behind" PERFORM go-behind )";
    const std::string routines = R"(
        PROCEDURE go-ahead GET cust NEXT END-PROCEDURE
        PROCEDURE go-behind GET cust PREVIOUS END-PROCEDURE)";
    for (const std::string list : {"", "REVIEW OCCURS 5 "}) {
        const customers shop(
            4, modes + "SCREEN main PRIMARY cust " + list +
                   "ALLOW search entry remove duplicate ahead behind DETAIL ACCEPT code @ 5,2 "
                   "ACCEPT town @ 5,9 CONFIRM WHEN SCREEN-MODE <> ahead AND SCREEN-MODE <> behind "
                   "END-CONFIRM END-SCREEN" +
                   routines);
        terminal user = shop.start();
        user.wait_for("town10");
        user.type("f20\r");
        expect_message(user, "d30\rtwin\ry\r", "Can't insert");
        expect_message(user, "", not_updated);
        // From 20 the step ahead leads to 30, past the refused copy. Then a new record with the
        // number 10 is refused, and the step back from 30 leads to 20, which is removed. The file
        // must therefore lack 20.
        user.type("a");
        expect_message(user, "e10\rtwin\ry\r", "Can't insert");
        user.type(cancel + "bry\r" + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        EXPECT_EQ(shop.stored(), " 10 town10    5\n 30 town30    5\n 40 town40    5\n");
    }
}

// A value above 500 is taken back by the program itself.
TEST(modes, stand_on_their_record_again_when_a_confirmed_change_is_rolled_back) {
    const std::string file = R"(
        FIELD n-no PIC 99  n-group PIC 9  n-val PIC 999  told PIC 99
        OBJECT nums TYPE INDEXED FILE "nums" RECORD n-no n-group n-val END-RECORD
            KEY n-no UNIQUE  KEY n-group)";
    // Tell shows the number and the value in the fields. In front of them stands a counter, so
    // that each answer differs from the one before and the test can't take an old line for a new
    // one.
    const std::string common = R"(
        MODE tell PROMPT "Tell" PERFORM telling
        PROCEDURE main
            OPEN nums CREATE  SET n-group = 1
            FOR n-no = 1 TO 4 SET n-val = n-no * 11 INSERT nums END-FOR
            DO numbers
        END-PROCEDURE
        PROCEDURE telling
            SET told += 1
            DISPLAY concat(str(told), ": ", str(n-no), "=", str(n-val), ".") @ 12,5
        END-PROCEDURE
    )";
    const std::string list = " REVIEW OCCURS 5", review = "REFRESH REVIEW CONTINUE", data = "REFRESH DATA";
    // The first string describes the rows, the second what the program does behind the rollback:
    // read again, draw the list anew, go on with CONTINUE, or nothing. Some rows are all equal in
    // their order, and some selections leave out what is above 500.
    const std::string screens[][2] = {
        {"PRIMARY nums" + list + " REVIEW-FROM-START", review},
        {"PRIMARY nums" + list + " REVIEW-FROM-END", review},
        {"PRIMARY nums" + list, "CONTINUE"},
        {"PRIMARY nums" + list, "RE-SELECT CONTINUE"},
        {"PRIMARY nums ON INDEX 2 SAME n-group" + list, ""},
        {"SELECT * FROM nums WHERE n-val < 500 ORDER BY n-val" + list, review},
        {"PRIMARY nums", data},
        {"PRIMARY nums", data + " CONTINUE"},
        {"PRIMARY nums", "CONTINUE"},
        {"PRIMARY nums ON INDEX 2 SAME n-group", ""},
        {"SELECT * FROM nums WHERE n-val < 500 ORDER BY n-val", data},
    };
    screen_program program;
    // A program of its own deletes a record while the screen is at its question, so the screen's
    // object doesn't learn of it.
    program.compile("lose", file + R"(
        PROCEDURE main PARAMETERS lost PIC 99
            GET nums KEY IS lost LOCK
            DELETE nums
        END-PROCEDURE)");
    // Each line goes on where the one before has ended, and the second string is what Tell must
    // show. A value of 900 is rolled back, so 22 stays; 23 and 24 are stored. Corrections with a
    // new number, copies, new records and removals are rolled back in the same way and must leave
    // the user on 2. With 909 record 3 is deleted too, and 4 has to follow.
    const std::string moves[][2] = {
        {up + up + up + down, "2=22"}, {"c\r900\ry\r", "2=22"},
        {"c\r23\ry\r", "2=23"},        {"c9\r900\ry\r", "2=23"},
        {"d7\r900\ry\r", "2=23"},      {"ry\r", "2=23"},
        {"c\r900\rn\r", "2=23"},       {"e8\r900\ry\r", "2=23"},
        {"c\r24\ry\r", "2=24"},        {down, "3=33"},
        {"c\r900\ry\r" + up, "2=24"},  {"c\r900\ry\r" + down, "3=33"},
        {"c\r909\ry\r", "4=44"},
    };
    for (const auto& [clauses, behind] : screens) {
        SCOPED_TRACE(clauses + ": " + behind);
        // The roll-back is put into the confirmation of the screen. For 909 it calls the program
        // that deletes the record just given back.
        const std::string roll_back =
            "TRANSACTION ROLL-BACK IF n-val = 909 CALL \"lose\" PARAMETERS n-no END-IF " + behind;
        program.run("rm -f nums*");
        program.compile("main", file + common + "SCREEN numbers " + clauses + R"(
            ALLOW search correct remove duplicate entry-once tell
            DETAIL
                IF SCREEN-MODE = entry-once OR SCREEN-MODE = duplicate TRANSACTION BEGIN END-IF
                IF SCREEN-MODE = correct OR SCREEN-MODE = remove
                    TRANSACTION BEGIN
                    GET nums CURRENT LOCK
                END-IF
                ACCEPT n-no @ 4,5
                ACCEPT n-val @ 4,10
                CONFIRM WHEN SCREEN-MODE <> tell
                    CONFIRMED
                        IF n-val > 500 OR SCREEN-MODE = remove )" +
                                    roll_back + R"( END-IF
                        TRANSACTION COMMIT
                    NOT-CONFIRMED TRANSACTION ROLL-BACK
                END-CONFIRM
            END-SCREEN)");
        terminal user = program.start();
        user.wait_for("Tell");
        // A record that has gone leaves no place among equal keys or in a new selection.
        const bool keeps_place =
            clauses.find("SAME") == std::string::npos && !behind.starts_with("RE-SELECT");
        int told = 0;
        for (const auto& [typed, record] : moves) {
            if (record == "4=44" && !keeps_place) break;
            const std::string number = std::to_string(++told) + ": ";
            if (typed.ends_with("n\r"))
                expect_message(user, typed, not_updated);
            else
                user.type(typed);
            // The count is awaited first; then the whole line is compared. Nor may a rest of 900
            // or 909 stand anywhere on the screen.
            press(user, "t", number);
            EXPECT_EQ(user.line(11), "    " + number + record + ".") << typed << "\n" << user.screen();
            EXPECT_EQ(user.find("90").row, -1) << typed << "\n" << user.screen();
        }
    }
}

// What was undone is nothing that the program has assigned to the record shown, whose object took no part.
TEST(modes, keep_nothing_of_a_change_that_was_rolled_back_through_another_object) {
    // Try changes the customer through twins in a transaction and takes it back. The field credit
    // is shared, so the 9 also gets into the fields of the screen. Try is allowed for a credit of
    // 5 alone, so that it can be chosen a second time only if the 9 has gone.
    const std::string routines = R"(
        OBJECT twins LIKE cust  FIELD tried PIC 9
        MODE try PROMPT "Try" WHEN credit = 5 NO-HIDE PERFORM trying
        MODE phone PROMPT "Phone" PERFORM calling
        MODE visit PROMPT "Visit" CURRENT PERFORM calling
        PROCEDURE trying
            TRANSACTION BEGIN
            GET twins KEY IS code LOCK  SET credit = 9  UPDATE twins
            TRANSACTION ROLL-BACK
            SET tried += 1  DISPLAY concat("tried ", str(tried)) @ 12,5
        END-PROCEDURE
        PROCEDURE calling
            SET tried += 1  SET town = concat("call", str(tried))
            UPDATE cust NO-WARNINGS
        END-PROCEDURE
        SCREEN main )";
    for (const std::string rows : {"PRIMARY cust", "PRIMARY cust REVIEW OCCURS 3 REVIEW-FROM-START",
                                   "SELECT * FROM cust ORDER BY code"}) {
        SCOPED_TRACE(rows);
        const customers shop(2,
                             routines + rows +
                                 " ALLOW search try phone visit DETAIL DISPLAY code @ 4,3 town @ 4,8 credit "
                                 "@ 4,20 CONFIRM AUTO END-CONFIRM END-SCREEN");
        terminal user = shop.start();
        // The counter goes on through all the routines: two tries, a call that is stored as
        // "call3", another try, and a visit as "call5". Phone has no CURRENT and stores the fields
        // as they are, so a 9 left in them would get into the file.
        press(user, "t", "tried 1");
        press(user, "t", "tried 2");
        press(user, "p", "call3");
        press(user, "t", "tried 4");
        press(user, "v", "call5");
        EXPECT_EQ(user.find("  9").row, -1) << user.screen();
        leave(user);
        EXPECT_EQ(shop.stored(), " 10 call5     5\n 20 town20    5\n");
    }
}

// The object has no current record behind it, but the user still stands on his.
TEST(modes, read_the_record_shown_again_behind_a_new_one_that_was_refused) {
    // More tries to insert a customer with the number 20, which is taken, and doesn't report it.
    // The fields then hold this 20, while the user still sees customer 10.
    const std::string routines = R"(
        FIELD tried PIC 9
        MODE more PROMPT "More" CURRENT PERFORM adding
        MODE phone PROMPT "Phone" CURRENT LOCK PERFORM calling
        MODE visit PROMPT "Visit" CURRENT PERFORM calling
        PROCEDURE adding
            SET code += 10  INSERT cust ON ERROR 100 END-ON
            SET tried += 1  DISPLAY concat("tried ", str(tried)) @ 12,5
        END-PROCEDURE
        PROCEDURE calling
            SET tried += 1  SET credit += 1  SET town = concat("call", str(tried))
            UPDATE cust NO-WARNINGS
        END-PROCEDURE
        SCREEN main )";
    for (const std::string rows : {"PRIMARY cust", "PRIMARY cust REVIEW OCCURS 3 REVIEW-FROM-START",
                                   "SELECT * FROM cust ORDER BY code"}) {
        SCOPED_TRACE(rows);
        const customers shop(2,
                             routines + rows +
                                 " ALLOW search more phone visit DETAIL DISPLAY code @ 4,3 town @ 4,8 credit "
                                 "@ 4,20 CONFIRM AUTO END-CONFIRM END-SCREEN");
        colleague other(shop);
        terminal user = shop.start();
        press(user, "m", "tried 1");
        // Phone and Visit must store for 10: the credit rises from 5 to 7. In between a colleague
        // has renamed him, and Visit, which reads the record first, may then write over the new
        // town without being refused.
        press(user, "p", "call2");
        press(user, "m", "tried 3");
        other.does(colleague::renames, 10);
        press(user, "v", "call4");
        leave(user);
        EXPECT_EQ(shop.stored(), " 10 call4     7\n 20 town20    5\n");
    }
}

// All of them have the same place in the order of the card, whose mode changes that.
TEST(modes, work_on_the_record_that_was_read_for_a_screen_in_an_order_with_equals) {
    // The card follows the key of paid and n-group, which at first is the same for all four
    // records. The caller reads 3 and then 2 by their numbers. A search by the card's own key
    // alone would meet the first of the equal ones.
    screen_program program(R"(
        FIELD n-no PIC 99  n-group PIC 9  paid PIC 9
        OBJECT nums TYPE INDEXED FILE "nums"
            RECORD n-no n-group paid END-RECORD KEY n-no UNIQUE KEY paid n-group
        OBJECT twins LIKE nums
        MODE pay PROMPT "Pay" CURRENT LOCK PERFORM paying
        PROCEDURE main
            OPEN nums CREATE  SET n-group = 1
            FOR n-no = 1 TO 4 INSERT nums END-FOR
            GET nums KEY IS 3 DO card pay
            GET nums KEY IS 2 DO card pay
            EXTRACT nums DISPLAY concat(str(n-no), "=", str(paid)) @ 10 + n-no,5 END-EXTRACT
            DISPLAY "All paid" @ 16,5
            ACCEPT n-no @ 17,5
        END-PROCEDURE
        PROCEDURE paying SET paid += 1 UPDATE twins NO-WARNINGS END-PROCEDURE
        SCREEN card PRIMARY twins ON INDEX 2 ALLOW pay
        DETAIL ACCEPT n-no @ 3,20 READ-ONLY CONFIRM AUTO END-CONFIRM END-SCREEN)");
    terminal user = program.start();
    user.wait_for("All paid");
    // The two that were named are paid once each. Paying also changes their place in the order, so
    // the second call meets a different order from the first.
    for (const std::string record : {"1=0", "2=1", "3=1", "4=0"})
        EXPECT_NE(user.find(record).row, -1) << record << "\n" << user.screen();
    leave(user);
}

// The file is closed for it, and has no current record behind an insert.
TEST(modes, stand_on_a_new_record_also_when_its_confirmation_calls_a_program) {
    const std::string file = R"(
        FIELD n-no PIC 99  told PIC 99
        OBJECT nums TYPE INDEXED FILE "nums" RECORD n-no END-RECORD KEY n-no UNIQUE)";
    screen_program program;
    program.compile("notes", "PROCEDURE main END-PROCEDURE");
    // The calling program is tried with a list and without. Calling "notes", which does nothing,
    // is enough to take the current record from the object.
    for (const std::string list : {" REVIEW OCCURS 5", ""}) {
        SCOPED_TRACE(list);
        program.run("rm -f nums*");
        program.compile("main", file + R"(
            MODE tell PROMPT "Tell" PERFORM telling
            PROCEDURE main
                OPEN nums CREATE
                FOR n-no = 10 TO 40 STEP 10 INSERT nums END-FOR
                DO numbers
            END-PROCEDURE
            PROCEDURE telling
                SET told += 1
                DISPLAY concat(str(told), ": ", str(n-no), ".") @ 12,5
            END-PROCEDURE
            SCREEN numbers PRIMARY nums)" +
                                    list + R"(
            ALLOW search entry-once duplicate tell
            DETAIL
                ACCEPT n-no @ 4,5
                CONFIRM WHEN SCREEN-MODE <> tell
                    CONFIRMED CALL "notes"
                END-CONFIRM
            END-SCREEN)");
        terminal user = program.start();
        user.wait_for("Tell");
        int told = 0;
        // The new numbers come between the others, in front of them and behind them, and the last
        // is a copy. Each time Tell has to show the number just stored, and Entry or Duplicate
        // starts from there.
        for (const auto& [typed, number] :
             {std::pair{"e25\ry\r", "25"}, {"e5\ry\r", "5"}, {"e50\ry\r", "50"}, {"d35\ry\r", "35"}}) {
            user.type(typed);
            const std::string count = std::to_string(++told) + ": ";
            press(user, "t", count);
            EXPECT_EQ(user.line(11), "    " + count + number + ".") << typed << "\n" << user.screen();
        }
    }
}

TEST(modes, a_second_clerk_waits_and_both_changes_are_kept) {
    const customers shop(1, form());
    // Both clerks have customer 10 on the screen. The first locks him when he begins to correct;
    // the second has to wait, and his screen may only go on with the record as the first has
    // stored it.
    terminal first = shop.start(), second = shop.start();
    second.wait_for("town10");
    press(first, "c\rBern\r", "Credit?");
    press(second, "c", "WAITING FOR cust");
    press(first, "\ry\r", correct_help);
    second.wait_for("Bern");
    // The second one passes the code and the town, now Bern, and types a credit. Because he was
    // shown the new town, his update doesn't bring the old one back.
    press(second, "\r\r77\r", question);
    press(second, "y\r", correct_help);
    EXPECT_EQ(shop.stored(), " 10 Bern     77\n");
}

TEST(modes, let_nobody_change_their_record_whatever_the_program_reads_before_the_question) {
    // Each of these can take the lock from the record: a selection over the file, a visit to
    // another record, a call that closes the files. They stand behind the town, behind the credit
    // and in front of the question.
    for (const std::string read : {"SELECT n = SUM(credit) FROM cust DETAIL END-SELECT ",
                                   "SAVE cust GET cust KEY IS 20 RESTORE cust ", "CALL 'sub' "}) {
        SCOPED_TRACE(read);
        customers shop(2,
                       "FIELD n PIC 9999 SCREEN main PRIMARY cust ALLOW search correct remove DETAIL "
                       "ACCEPT code @ 2,10 ACCEPT town @ 3,10 VALIDATIONS " +
                           read + "END-VALIDATIONS ACCEPT credit @ 4,10 HELP 'Credit?' " + read +
                           "CONFIRM BEFORE " + read + "END-CONFIRM END-SCREEN");
        shop.compile("sub", "PROCEDURE main END-PROCEDURE");
        terminal user = shop.start();
        user.wait_for("town10");
        // While the record is locked, the program that lists the file fails with error 107, and
        // that is what is looked for here. The last pair confirms the correction and goes straight
        // to the question of Remove, which has to hold a lock as well.
        for (const auto& [typed, awaited] :
             {std::pair{"c\rnew\r", "Credit?"}, {"7\r", "Confirm"}, {"y\rr", "Confirm"}}) {
            press(user, typed, awaited);
            EXPECT_NE(shop.stored().find("107 - Record or file locked"), std::string::npos) << typed;
        }
        press(user, "y\r" + down, "town20");
        leave(user);
        EXPECT_EQ(shop.stored(), " 20 town20    5\n");
    }
}

TEST(modes, remove_no_record_that_has_changed_while_a_program_was_called) {
    // The called program waits for a key, which gives the colleague time to rename the customer
    // after Remove was chosen and before the question is asked.
    customers shop(1, form("", "CONFIRM BEFORE CALL 'sub' END-CONFIRM"));
    shop.compile("sub", "PROCEDURE main DISPLAY 'called' @ 10,10 PAUSE END-PROCEDURE");
    colleague other(shop);
    terminal user = shop.start();
    user.wait_for("town10");
    press(user, "r", "called");
    other.does(colleague::renames, 10);
    press(user, enter, question);
    // The yes was given to the record as it was, so it must not remove the renamed one. The user
    // is shown the new town and can repeat the removal, which then works.
    expect_message(user, "y\r", "changed by another");
    user.wait_for("u10");
    EXPECT_EQ(shop.stored(), " 10 u10       5\n");
    press(user, "r", "called");
    press(user, enter, question);
    user.type("y\r");
    user.wait_until_gone("u10");
    leave(user);
}

TEST(modes, remove_no_record_that_the_terminal_is_too_small_to_show) {
    const customers shop(1,
                         "SCREEN main PRIMARY cust ALLOW search remove DETAIL ACCEPT code @ 13,10 "
                         "ACCEPT town @ 14,10 CONFIRM END-CONFIRM END-SCREEN");
    terminal user = shop.start("main", {.rows = 12});
    expect_message(user, "r", "This terminal is too small to show the record");
    leave(user);
    EXPECT_EQ(shop.stored(), " 10 town10    5\n");
}

TEST(modes, tell_not_confirmed_why_a_change_has_failed) {
    // NOT-CONFIRMED runs when the user says no and also when the file refuses a yes. FILE-STATUS
    // tells the two apart: 100 for a duplicate, 0 for a decision of the user.
    const customers shop(2, "FIELD turn PIC 9 " + form("", R"(CONFIRM NOT-CONFIRMED
        SET turn += 1  DISPLAY concat(str(turn), ": error ", str(FILE-STATUS), ".") @ 10,1  END-CONFIRM)"));
    terminal user = shop.start();
    press(user, "", "town10");
    expect_message(user, "e20\rnew\r7\ry\r", "Duplicate value in a unique key");
    user.wait_for("1: error 100.");
    // After the failed entry a new one is refused by the user, then the next is cancelled. The 100
    // from before must not be reported again; the failed correction at the end brings a new one.
    press(user, "30\rnew\r7\rn\r", "2: error 0.");
    press(user, cancel, "3: error 0.");
    expect_message(user, "c20\r\r\ry\r", "Duplicate value in a unique key");
    user.wait_for("4: error 100.");
}

TEST(modes, go_on_with_what_was_entered_whatever_is_read_behind_a_no) {
    // Behind a no the program reads a note, which has the field town in common with the customer,
    // and sends the user back to the credit. With 3 it does so in NOT-CONFIRMED, with 4 in AFTER.
    // The typed "mine" must be kept, and the entry must still be one: the stored record has the
    // number 7 and the last credit, 5.
    const customers shop(1, R"(
        OBJECT notes TYPE INDEXED FILE "notes" RECORD note-no PIC 9 town END-RECORD KEY note-no UNIQUE
        SCREEN main PRIMARY cust ALLOW search entry correct
        BEFORE OPEN notes CREATE  SET note-no = 1  SET town = "note"  INSERT notes  INITIALISE cust
        DETAIL )" + fields + R"(
            CONFIRM
            NOT-CONFIRMED IF credit = 3 GET notes KEY IS 1 RE-ENTER credit END-IF
            AFTER IF credit = 4 GET notes KEY IS 1 RE-ENTER credit END-IF
            END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Correct");
    press(user, "e7\rmine\r3\r", question);
    press(user, "n\r", "Credit?");
    press(user, "4\r", question);
    press(user, "n\r", "Credit?");
    press(user, "5\r", question);
    press(user, "y\r", "Code?");
    user.type(cancel);
    leave(user);
    EXPECT_EQ(shop.stored(), "  7 mine      5\n 10 town10    5\n");
}

TEST(modes, run_not_confirmed_once_also_when_a_screen_is_cancelled_there) {
    // The section calls a screen that the user cancels. This cancel must neither run the section a
    // second time nor skip the statements behind it: the count is 1 after the first no and 2 after
    // the second.
    const customers shop(1, "FIELD turn PIC 9 reason PIC X(8) " + form("ALLOW search entry-once", R"(
        CONFIRM NOT-CONFIRMED
            SET turn += 1
            DO ask SUB-SCREEN
        AFTER DISPLAY concat("turn ", str(turn), ".") @ 12,1
        END-CONFIRM)") + R"(
        SCREEN ask ALLOW entry-once DETAIL ACCEPT reason @ 10,10 HELP "Reason?" END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "town10");
    press(user, "e15\rnew\r7\rn\r", "Reason?");
    press(user, cancel, "turn 1.");
    press(user, "e16\rnew\r7\rn\r", "Reason?");
    press(user, cancel, "turn 2.");
}

TEST(modes, end_an_entry_that_is_cancelled_untouched_also_where_not_confirmed_goes_on_with_the_next) {
    // CONTINUE-ENTRY leads on to the next empty record, which is right after a no. But an entry
    // cancelled before anything was typed runs the same section, and it must come to an end there,
    // back on the bar.
    const customers shop(1, form("ALLOW search entry", "CONFIRM NOT-CONFIRMED CONTINUE-ENTRY END-CONFIRM"));
    terminal user = shop.start();
    press(user, "", "town10");
    press(user, "e7\rnew\r5\r", question);
    press(user, "n\r", "Code?");
    press(user, cancel, "Enter values");
    leave(user);
}

TEST(modes, go_on_where_an_entry_was_cancelled_when_not_confirmed_asks_for_a_later_field) {
    // RE-ENTER without a field sends the user back to where he was. A cancel in the first,
    // untouched field therefore doesn't end the entry, and 7 is typed into the same field.
    const customers shop(1, form("", "CONFIRM NOT-CONFIRMED RE-ENTER END-CONFIRM"));
    terminal user = shop.start();
    press(user, "", "town10");
    press(user, "e" + cancel + "7\rnew\r5\r", question);
    press(user, "y\r", "Code?");
    // Here something was typed, so the user is asked first. After his yes the cursor is in the
    // town, where he had pressed the key, and not in the code, and the entry of 8 is finished from
    // there.
    press(user, "8\r" + cancel, "Really cancel entry?");
    press(user, "y", "Town?");
    press(user, "more\r6\r", question);
    press(user, "y\r", "Code?");
    EXPECT_EQ(shop.stored(), "  7 new       5\n  8 more      6\n 10 town10    5\n");
}

// No field can be entered there, so there is none to go back to.
TEST(modes, end_a_removal_or_a_question_of_its_own_where_re_enter_would_lead_to_a_field) {
    const struct {
        std::string section, typed;
    } cases[] = {
        {"BEFORE IF credit = 5 MESSAGE 'Owes' RE-ENTER credit END-IF", ""},
        {"BEFORE IF credit = 5 RE-ENTER credit END-IF", ""},
        {"NOT-CONFIRMED RE-ENTER credit", "n\r"},
        {"AFTER RE-ENTER credit", "n\r"},
    };
    // The two modes ask about a record without opening a field. The RE-ENTER then ends the step:
    // the bar comes back, whether it stands in front of the question or behind a no, with a
    // message or without.
    for (const auto& [section, typed] : cases) {
        for (const std::string key : {"r", "l"}) {
            SCOPED_TRACE(section + key);
            const customers shop(1, "MODE look PROMPT 'Look' CURRENT LOCK " +
                                        form("ALLOW search entry remove look",
                                             "DISPLAY 'Ready.' @ 9,1 CONFIRM " + section + " END-CONFIRM"));
            terminal user = shop.start();
            press(user, "", "town10");
            if (section.find("MESSAGE") != std::string::npos)
                expect_message(user, key, "Owes");
            else
                press(user, key + typed, "Look");
            EXPECT_EQ(shop.stored(), " 10 town10    5\n");  // which fails where the lock is left
            leave(user);
        }
    }
}

TEST(modes, a_new_record_in_the_place_of_a_removed_one_is_not_taken_for_it) {
    const customers shop(2, form());
    // The second clerk removes customer 10 and enters 15 straight afterwards, while the first
    // still has 10 on his screen. His Remove and Correct must be refused and not act on 15.
    terminal first = shop.start(), second = shop.start();
    first.wait_for("town10");
    second.wait_for("town10");
    press(second, "ry\re15\rnew\r7\ry\r16\r", "16");
    expect_message(first, "r", "can't re-read & lock record");
    expect_message(first, "c", "You are not positioned on a current record");
    first.wait_for("town10");
    // From the place of 10 the next record is 15, and now that it is shown, the correction may
    // change it.
    press(first, down, "new");
    press(first, "c\r\r8\ry\r", correct_help);
    EXPECT_EQ(shop.stored(), " 15 new       8\n 20 town20    5\n");
}

TEST(modes, go_on_from_the_place_of_a_record_that_was_replaced_while_they_were_cancelled) {
    const customers shop(4, form());
    // While the clerk stands in a cancelled Entry or Find, his customer is deleted and another one
    // inserted. The new one, 45 and later 46, must not be shown in his place; the next in the
    // order, 30 and then 40, is right.
    terminal first = shop.start();
    colleague other(shop);
    press(first, down + "e", "Code?");
    other.does(colleague::deletes, 20);
    other.does(colleague::inserts, 45);
    press(first, cancel, "town30");
    press(first, "f", "Code?");
    other.does(colleague::deletes, 30);
    other.does(colleague::inserts, 46);
    press(first, cancel, "town40");
}

TEST(modes, a_question_during_a_lock_wait_is_not_answered_by_what_was_typed_for_the_record) {
    const customers shop(1, form());
    terminal first = shop.start(), second = shop.start();
    first.wait_for("town10");
    press(second, "c", "Code?");
    press(first, "c", "WAITING FOR cust");
    // The clerk types ahead for the record that he expects, and his keys contain a y. The question
    // about the lock comes up in between and must not take this y for its answer.
    first.type("\rTyler\r" + finish + "y\r");
    first.wait_for("Retry lock?");
    EXPECT_NE(first.find("Retry lock?").row, -1);
    press(second, cancel, correct_help);
    // The answer given to the question itself counts. What was typed ahead is dropped, so the
    // correction starts with the code, and Bern is stored and not Tyler.
    press(first, "y", "Code?");
    press(first, "\rBern\r\ry\r", correct_help);
    EXPECT_EQ(shop.stored(), " 10 Bern      5\n");
}

TEST(modes, optimistic_clerks_conflict_only_on_the_same_field) {
    const customers shop(1, form());
    // The stream opens the control file without emptying it, writes one byte and is closed at the
    // end of the statement, so the setting is in the file before the two programs start.
    std::fstream(shop.installation / "lib/zorctrl").seekp(ctrl_opt_locks).put('Y');
    terminal first = shop.start(), second = shop.start();
    // Both begin to correct the same record and come to the question; neither waits for the other.
    // The first one confirms, so that the second has an outdated record when he answers.
    const auto both_correct = [&](const std::string& by_first, const std::string& by_second) {
        press(first, "c" + by_first, question);
        press(second, "c" + by_second, question);
        press(first, "y\r", correct_help);
    };
    // One has changed the town and the other the credit, so both changes fit together and the file
    // gets both. With the town changed by both, the second must be refused and is shown Chur.
    both_correct("\rBern\r\r", "\r\r77\r");
    press(second, "y\r", correct_help);
    second.wait_for("Bern");
    EXPECT_EQ(shop.stored(), " 10 Bern     77\n");

    both_correct("\rChur\r\r", "\rZug\r\r");
    expect_message(second, "y\r", "Record changed by another process");
    second.wait_for("Chur");
    EXPECT_EQ(shop.stored(), " 10 Chur     77\n");

    expect_message(second, "", not_updated);
    // The second clerk gives up his correction of a record that has been removed meanwhile. He
    // still sees the old values, but Remove tells him that there is no record behind them.
    press(second, "c15\rGenf\r\r", question);
    first.type("ry\r");
    first.wait_until_gone("Chur");
    expect_message(second, "n\r", not_updated);
    second.wait_for("Chur");
    expect_message(second, "r", "You are not positioned on a current record");
}

namespace {

// A way in which a step can end: the statements that close the detail, the keys, and the message
// that they bring, which is empty where none is expected.
struct step_ending {
    std::string end_of_detail, typed, message;
};
// GoogleTest finds this function by the namespace of the type and uses it to name the parameter in
// its report; otherwise it would print the bytes of the struct.
void PrintTo(const step_ending& ending, std::ostream* out) {
    *out << ending.end_of_detail << ' ' << ending.message;
}
class steps : public testing::TestWithParam<step_ending> {};

}  // namespace

TEST_P(steps, leave_no_lock_to_a_clerk_on_the_mode_bar) {
    const step_ending& ending = GetParam();
    // Hold takes a lock and has nothing to perform. With it and the changing modes each ending in
    // the list has held a lock at some time, by cancel, by a no, by a yes, by an error of the
    // file, or by CONTINUE.
    const customers shop(2, "MODE hold PROMPT \"Hold\" LOCK " +
                                form("ALLOW next prev correct remove duplicate hold", ending.end_of_detail));
    terminal user = shop.start();
    user.wait_for("town10");
    if (ending.message.empty())
        user.type(ending.typed);
    else
        expect_message(user, ending.typed, ending.message);
    press(user, up, "At start");
    // The listing would end with an error if the record were still locked, so the unchanged file
    // proves two things: nothing was stored, and the lock was given back.
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 20 town20    5\n");
}

INSTANTIATE_TEST_SUITE_P(endings, steps,
                         testing::ValuesIn(std::vector<step_ending>{
                             {asks, "c\r" + cancel, not_updated},
                             {asks, "c\r\r\rn\r", not_updated},
                             {asks, "rn\r", ""},
                             {asks, "hy\r", ""},
                             {"", "h", ""},
                             {"", "d20\r\r\r", "Can't insert"},
                             {"", "c20\r\r\r", "Can't update"},
                             {"IF mode-name = \"correct\" CONTINUE END-IF", "c\r\r\r", ""},
                             {"WHILE mode-name = \"correct\" ACCEPT credit @ 5,10 END-WHILE",
                              "c\r\r\r" + cancel, not_updated},
                         }));

TEST(modes, the_bar_offers_what_is_allowed_now) {
    // Later is allowed by the screen but needs a credit of 9, so it isn't in the bar; neither is
    // next, which belongs to the arrow keys. The E of Exit isn't its letter, since the ampersand
    // stands in front of the x.
    const customers shop(2, R"(
        MODE copy1 PROMPT "Copy" HELP "Copies" PERFORM copying
        MODE later PROMPT "Later" WHEN credit = 9
        MODE quit1 PROMPT "E&xit" CURRENT
        SCREEN main PRIMARY cust ALLOW next later correct copy1 quit1
        DETAIL
            ACCEPT town @ 3,10
            CONFIRM AUTO CONFIRMED IF screen-mode = quit1 BREAK END-IF END-CONFIRM
        AFTER
            DISPLAY "after" @ 6,1
            IF code = 10 BACK-TO-DETAIL END-IF
        END-SCREEN
        FIELD drawn PIC 9
        PROCEDURE copying
            SET drawn += 1
            IF drawn = 1 REFRESH END-IF
            DISPLAY "copied" @ 5,1
        END-PROCEDURE)");
    terminal user = shop.start();
    user.wait_for(correct_help);
    EXPECT_EQ(user.line(22), " Correct Copy Exit");
    // With two modes under one letter the key only moves the cursor, first to Copy and then back
    // to Correct, and nothing is performed.
    press(user, "c", "Copies");  // two modes have this letter
    press(user, "c", correct_help);
    // To the left of the first mode comes the last: two steps lead over Exit to Copy. Its routine
    // draws the screen anew the first time, and the bar has to be complete afterwards.
    press(user, left + left + enter, "copied");
    EXPECT_EQ(user.line(22), " Correct Copy Exit");
    // Exit breaks off the detail, and the section AFTER leads back as long as the customer is 10.
    // On 20 it lets the program end.
    press(user, "x", "after");
    press(user, down, "town20");
    user.type("x");
    EXPECT_EQ(user.wait_for_end(), 0);
}

namespace {

// The statement that calls the screen, the clauses of the screen, the keys that the user types,
// and the lines that the file must have afterwards.
struct screen_call {
    std::string call, clauses, typed, stored;
};
void PrintTo(const screen_call& test, std::ostream* out) {
    *out << test.call << ' ' << test.clauses;
}
class called_screens : public testing::TestWithParam<screen_call> {};

}  // namespace

TEST_P(called_screens, run_the_modes_that_the_call_names) {
    const screen_call& test = GetParam();
    // Amend is a mode of the program with the steps of Correct, to show that such a mode can be
    // named in a call like a built-in one.
    const customers shop(2, "MODE amend PROMPT 'Amend' CORRECT PROCESS PROCEDURE main " + test.call +
                                " END-PROCEDURE SCREEN s PRIMARY cust " + test.clauses + " DETAIL " + fields +
                                asks + " END-SCREEN");
    terminal user = shop.start();
    user.wait_for("Code?");
    user.type(test.typed);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(shop.stored(), test.stored);
}

// A mode named in the call runs and ends the screen, while INITIAL-MODE only begins with it: after
// the cancel the user is on the bar, goes down to 10 and removes him. STAY-IN-CORRECT goes on with
// the next record until there is none, so both are corrected, but it doesn't make Duplicate go on.
// With FIND-FOR-CURRENCY the record is asked for first.
INSTANTIATE_TEST_SUITE_P(
    calls, called_screens,
    testing::ValuesIn(std::vector<screen_call>{
        {"DO s entry ONCE", "", "5\ra\r1\ry\r", "  5 a         1\n 10 town10    5\n 20 town20    5\n"},
        {"DO s INITIAL-MODE entry", "", "5\ra\r1\ry\r" + cancel + down + "ry\r" + cancel,
         "  5 a         1\n 20 town20    5\n"},
        {"GET cust KEY IS 20 DO s correct", "START-ON-CURRENT-RECORD", "\rb\r\ry\r",
         " 10 town10    5\n 20 b         5\n"},
        {"GET cust KEY IS 20 DO s amend", "", "\rb\r\ry\r", " 10 town10    5\n 20 b         5\n"},
        {"SET code = 20 DO s amend", "", "\rb\r\ry\r", " 10 town10    5\n 20 b         5\n"},
        {"DO s correct", "STAY-IN-CORRECT", "\ra\r\ry\r\rb\r\ry\r", " 10 a         5\n 20 b         5\n"},
        {"DO s duplicate", "STAY-IN-CORRECT", "15\r\r\ry\r",
         " 10 town10    5\n 15 town10    5\n 20 town20    5\n"},
        {"DO s remove", "FIND-FOR-CURRENCY", "20\ry\r" + cancel, " 10 town10    5\n"},
    }));

TEST(modes, are_not_offered_when_the_user_cancels_what_is_asked_before) {
    // The password is asked in the section BEFORE, for a screen and for a menu. When the small
    // screen is cancelled the password is empty, and EXIT must end the program before any mode or
    // option is offered.
    for (const std::string kind : {"SCREEN main PRIMARY cust ALLOW search", "MENU main"}) {
        const std::string detail =
            kind == "MENU main" ? "OPTION 'Secret' @ 2,5 END-MENU" : fields + "END-SCREEN";
        const customers shop(1, "FIELD password PIC X(8) " + kind + R"( BEFORE DO ask SUB-SCREEN
            IF password <> "Sesame" EXIT END-IF DETAIL )" +
                                    detail + R"(
            SCREEN ask ALLOW entry-once DETAIL ACCEPT password @ 9,10 HELP "Who?" END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Who?");
        user.type(cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    }
}

// It was called for one that isn't there, or for a new one that nobody has entered then.
TEST(modes, take_no_neighbour_for_the_record_that_the_caller_means) {
    const std::string told = " MESSAGE concat(str(code), town) ";
    // Tells what the caller finds in his fields after the call, the number and the town.
    std::string calls;
    for (const std::string mode : {"remove", "correct", "duplicate", "write-off"})
        for (const std::string code : {"25", "95"})
            calls += " SET code = " + code + " SET town = 'none' DO s " + mode + told;
    // Customer 25 lies between two records and 95 behind the last one, so both a next and a
    // previous neighbour could be taken by mistake. The two entries at the end name a number that
    // isn't stored, and the user gives them up.
    calls += "SET town = 'new' DO s entry ONCE" + told + "GET cust KEY IS 10 SET code = 15 DO s entry" + told;
    for (const std::string list : {"", "REVIEW OCCURS 3 "}) {
        SCOPED_TRACE(list);
        const customers shop(
            4, "MODE write-off PROMPT 'Write-off' CURRENT LOCK PERFORM no-credit PROCEDURE main" + calls +
                   "END-PROCEDURE SCREEN s PRIMARY cust " + list +
                   "DETAIL ACCEPT code @ 4,2 HELP 'Code?' ACCEPT town @ 4,9 CONFIRM AUTO NOT-CONFIRMED IF "
                   "code = 7 SET town = 'gone' END-IF END-CONFIRM "
                   "END-SCREEN PROCEDURE no-credit SET credit = 0 UPDATE cust NO-WARNINGS "
                   "END-PROCEDURE");
        terminal user = shop.start();
        // The loops follow the order in which the calls were put together: for each of the four
        // modes 25 and then 95. The message of refusal comes first, then the one of the caller,
        // whose "none" must be untouched.
        for (int mode = 0; mode < 4; ++mode)
            for (const std::string left : {"25none", "95none"}) {
                expect_message(user, "", "You are not positioned on a current record");
                expect_message(user, "", left);
            }
        press(user, "", "Code?");
        expect_message(user, cancel, "95new");
        press(user, "", "Code?");
        // The user types 7 and cancels. NOT-CONFIRMED sees this 7 and sets the town, which the
        // caller then finds; the number, however, is his own 15 again.
        press(user, "7\r" + cancel, "Really cancel entry?");
        expect_message(user, "y", "15gone");
        EXPECT_EQ(user.wait_for_end(), 0);
        EXPECT_EQ(shop.stored(), " 10 town10    5\n 20 town20    5\n 30 town30    5\n 40 town40    5\n");
    }
}

TEST(modes, work_on_the_record_that_a_program_names_and_leave_it_in_the_fields) {
    const std::string by_code = "PRIMARY cust", sorted = "SELECT * FROM cust ORDER BY town";
    // The program names a record by the code in the fields, also when it has read another one
    // before or has written something else into the town. The last column is what the message
    // shows after the card: the record that was worked on, even if it has been removed.
    const struct {
        std::string screen, named, mode, left;
    } cases[] = {{by_code, "GET cust KEY IS 40 SET code = 20", "remove", "20town20"},
                 {sorted, "SET code = 30", "correct", "30town30"},
                 {sorted, "GET cust KEY IS 30 SET town = 'town10'", "correct", "30town30"},
                 {sorted, "GET cust KEY IS 10 SET code = 30", "remove", "30town30"}};
    for (const auto& [screen, named, mode, left] : cases) {
        SCOPED_TRACE(screen + named + mode);
        const customers shop(4, "PROCEDURE main " + named + " DO card " + mode +
                                    " MESSAGE concat(str(code), town) END-PROCEDURE SCREEN card " + screen +
                                    " DETAIL DISPLAY town @ 4,9 CONFIRM AUTO END-CONFIRM END-SCREEN");
        terminal user = shop.start();
        const bool removes = mode == "remove";
        // Remove asks although the question is AUTO, so a yes has to be typed; the correction,
        // which has no open field, goes through by itself.
        if (removes) press(user, "", question);
        expect_message(user, removes ? "y\r" : "", left);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    }
}

TEST(modes, work_on_the_callers_record_in_whatever_order_their_screen_has_its_rows) {
    const std::string sorted = "SELECT * FROM pets ORDER BY town", own = "PRIMARY pets",
                      others = "SELECT * FROM all-pets WHERE pet <> 3 ORDER BY town, pet";
    // The caller stands on pet 3, and asked is what the card must show. It has to find pet 3 among
    // four with the same town, by its own object or another one. Where the card's rows leave out
    // pet 3, it must be refused and not show a neighbour. A procedure without a record of its own
    // gets the first row.
    const struct {
        std::string screen, caller, asked;
    } cases[] = {{"PRIMARY pets ON INDEX 2 SAME town", own, "3a"},
                 {sorted, own, "3a"},
                 {"PRIMARY all-pets ON INDEX 2", own, "3a"},
                 {"SELECT * FROM all-pets ORDER BY town", own, "3a"},
                 {others, own, ""},
                 {others, "SELECT pet FROM pets", ""},
                 {"PRIMARY pets ON INDEX 2 WHERE pet <> 3", own, ""},
                 {sorted, "", "1a"}};  // a program that works off the rows
    for (const auto& [screen, caller, asked] : cases) {
        SCOPED_TRACE(screen + " from " + caller);
        const std::string list =
            " SCREEN pet-form " + caller + R"( REVIEW OCCURS 4 REVIEW-FROM-START ALLOW search settle
            DETAIL ACCEPT pet @ 4,10 CONFIRM WHEN FALSE CONFIRMED DO card settle END-CONFIRM END-SCREEN)";
        // The caller is a list that the user moves in, or, where none is given, a procedure that
        // puts a town into the fields which no pet has.
        const customers shop(
            0,
            pets_of_towns + "MODE settle PROMPT 'Settle' CURRENT " +
                (caller.empty() ? "PROCEDURE pet-form SET town = 'z' DO card settle END-PROCEDURE" : list) +
                " SCREEN card WINDOW @ 12,5 TO @ 18,60 " + screen + R"( ALLOW search settle
            DETAIL DISPLAY concat("at ", str(pet), town) @ 14,10 CONFIRM END-CONFIRM END-SCREEN)");
        terminal user = shop.start();
        if (!caller.empty()) press(user, "", "Settle");
        // Two steps down from pet 1 lead to pet 3, then Settle opens the card.
        if (!caller.empty()) user.type(down + down + "s");
        if (asked.empty())
            expect_message(user, "", "You are not positioned on a current record");
        else
            press(user, "", "at " + asked);
    }
}

// It has fields of its own, so that screen means no record there.
// The list still shows the town that she had.
TEST(modes,
     open_the_card_of_the_marked_customer_also_where_a_colleague_has_given_her_another_place_in_its_order) {
    const std::string by_town = "SELECT * FROM cust ORDER BY town START-ON-CURRENT-RECORD",
                      hires_of = "SELECT * FROM hires, cust ORDER BY ";
    // The list is in the order of the customers, of the hires or of the towns, and the card in the
    // order of the towns. In the last case the routine writes another town into the field before
    // the call, and then it means the customer who has that one, 20.
    const struct {
        std::string list, card, named, shown;
    } cases[] = {{"PRIMARY cust", by_town, "", "30moved"},
                 {hires_of + "hire", by_town, "", "30moved"},
                 {hires_of + "town", by_town, "", "30moved"},
                 {hires_of + "hire", "PRIMARY cust ON INDEX 2", "", "30moved"},
                 {hires_of + "hire", by_town, "SET town = 'town20'", "20town20"}};
    for (const auto& [list, card, named, shown] : cases) {
        SCOPED_TRACE(list + " " + card + " " + named);
        std::string files = customer_file;
        // Adds the town as a second key to the customers' file, behind the last UNIQUE, whose 6
        // letters are skipped.
        files.insert(files.rfind("UNIQUE") + 6, " KEY town");
        screen_program shop;
        shop.write_file("main.spl", files + R"(
            FIELD hire PIC 9
            OBJECT hires TYPE INDEXED FILE "hires" RECORD hire code END-RECORD KEY hire UNIQUE
            MODE look PROMPT "Look" CURRENT PERFORM looking
            PROCEDURE main
                OPEN cust CREATE OPEN hires CREATE
                FOR hire = 1 TO 5
                    SET code = hire * 10 SET town = concat("town", str(code)) INSERT cust INSERT hires
                END-FOR
                CLOSE cust CLOSE hires
                DO desk
            END-PROCEDURE
            PROCEDURE looking )" + named +
                                        R"( DO card END-PROCEDURE
            SCREEN desk )" + list + R"( REVIEW OCCURS 4 REVIEW-FROM-START ALLOW look search
            DETAIL DISPLAY code @ 2,5 town CONFIRM WHEN FALSE END-CONFIRM END-SCREEN
            SCREEN card WINDOW @ 10,5 TO @ 18,60 )" +
                                        card + R"( ALLOW search
            DETAIL DISPLAY concat("card ", str(code), town) @ 14,10 END-SCREEN)");
        shop.write_file("move.spl", files + R"(
            PROCEDURE main GET cust KEY IS 30 LOCK SET town = "moved" UPDATE cust END-PROCEDURE)");
        shop.run("zorcmp -l -n main move");
        terminal user = shop.start();
        press(user, "", "Look");
        user.type(down + down);
        // The colleague must not come before the cursor has reached the third row; otherwise the
        // list could show the new town already.
        wait_until_idle(user);
        shop.run_batch("move");
        // The card has to find customer 30 although the town on the list, town30, is no longer in
        // the file.
        press(user, "l", "card " + shown);
    }
}

TEST(modes, work_off_the_rows_in_a_program_that_a_screen_calls) {
    customers shop(2, R"(
        MODE settle PROMPT "Settle" CURRENT PERFORM settling
        SCREEN main PRIMARY cust ALLOW search settle
        DETAIL ACCEPT code @ 2,10 CONFIRM WHEN FALSE END-CONFIRM END-SCREEN
        PROCEDURE settling CALL "bills" END-PROCEDURE)");
    // The called program names no record, so its card has to take the first row with a credit of
    // 5. Each payment sets the credit to 0 and takes the row out of the selection, so the second
    // call meets the next one.
    shop.compile("bills", customer_file + R"(
        MODE pay PROMPT "Pay" CURRENT PERFORM paid
        PROCEDURE main DO bill pay DO bill pay END-PROCEDURE
        SCREEN bill SELECT * FROM cust WHERE credit = 5 DETAIL ACCEPT code @ 4,10 CONFIRM AUTO END-CONFIRM END-SCREEN
        PROCEDURE paid SET credit = 0 UPDATE cust MESSAGE "Paid " str(code) END-PROCEDURE)");
    terminal user = shop.start();
    press(user, "", "Settle");
    // The screen stands on customer 20, but that is no matter of the called program: it must begin
    // with 10.
    expect_message(user, down + "s", "Paid 10");
    expect_message(user, "", "Paid 20");
    leave(user);
}

TEST(modes, correct_no_neighbour_on_a_second_page_with_a_file_of_its_own) {
    const std::string file = R"(FIELD street PIC X(8)
        OBJECT streets TYPE INDEXED FILE "streets" RECORD code street END-RECORD KEY code UNIQUE )";
    // The second page has a file of its own with the same key, and finds its record by the code on
    // the first page. Customer 10 has no street, 20 has one, and 45 belongs to nobody here: a
    // neighbour that might be taken by mistake.
    customers shop(2, file + R"(
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT code @ 2,10
            DO on-street SAME ONCE SUB-SCREEN
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN on-street PRIMARY streets DETAIL ACCEPT street @ 4,10 HELP "Street?" END-SCREEN)");
    shop.compile("streets", customer_file + file + R"(PROCEDURE main OPEN streets CREATE
        SET code = 20 SET street = "High St" INSERT streets
        SET code = 45 SET street = "Elm St" INSERT streets END-PROCEDURE)");
    shop.run("zorspl -b 0 streets");
    terminal user = shop.start();
    press(user, "", "Find Correct");
    // For 10 the second page is refused with a message, and the question of the first page
    // follows. For 20 the street is asked.
    expect_message(user, "c\r", "You are not positioned on a current record");
    press(user, "y\r" + down + "c\r", "Street?");
    press(user, "\r", question);
    press(user, "y\r", correct_help);
    // The number typed is 30, for which there is no street. The page must not offer that of 45,
    // and the customer is still stored with his new number.
    expect_message(user, "c30\r", "You are not positioned on a current record");
    press(user, "y\r", correct_help);
    leave(user);
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 30 town20    5\n");
}

TEST(modes, store_a_second_page_with_a_file_of_its_own_again_when_the_user_comes_back_to_it) {
    // Going back from the question takes the user through the second page again, so its record
    // would be stored a second time. The confirmation lists all notes, so that a note left over
    // would bring another message.
    const customers shop(0, R"(FIELD note PIC X(8)
        OBJECT notes TYPE INDEXED FILE "notes" RECORD code note END-RECORD KEY code UNIQUE
        SCREEN main PRIMARY cust ALLOW search entry BEFORE OPEN notes CREATE DETAIL
            ACCEPT code @ 2,10
            ACCEPT town @ 3,10 HELP "Town?"
            DO more SAME ONCE
            CONFIRM CONFIRMED EXTRACT notes MESSAGE "<" code note ">" END-EXTRACT END-CONFIRM
        END-SCREEN
        SCREEN more PRIMARY notes DETAIL ACCEPT note @ 4,10 END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Entry");
    press(user, "e15\rBonn\rred\r", question);
    // After "red" the user goes back to the town and types "blue" on the second page. This must
    // replace the first note and not be refused as a duplicate. Then the whole entry is given up.
    press(user, up, "Town?");
    press(user, "\rblue\r", question);
    user.type("n\r");
    user.wait_until_gone(question);
    // The same number is entered once more. Neither red nor blue may be in the way, and the list
    // must have "green" and nothing else.
    press(user, "15\rBonn\rgreen\r", question);
    expect_message(user, "y\r", "< 15green   >");
    expect_message(user, "15\rBonn\rnew\r", "Can't insert");  // not what another entry has stored
}

TEST(modes, correct_the_record_that_the_program_names_for_a_second_page) {
    // Behind the yes the program sets the code to 30 and calls the second page, which has the same
    // file. SAME makes it a correction too, and it must correct the customer named by the code and
    // not the one of the first page.
    const customers shop(3, R"(
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT code @ 2,10  ACCEPT town @ 3,10
            CONFIRM CONFIRMED SET code = 30 DO more SAME END-CONFIRM
        END-SCREEN
        SCREEN more PRIMARY cust DETAIL
            ACCEPT credit @ 5,10 HELP "Credit?"
            CONFIRM PROMPT "Page 2?" END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "town10");
    press(user, "c\rnew\ry\r", "Credit?");
    press(user, "7\r", "Page 2?");
    press(user, "y\r", correct_help);
    leave(user);
    // The town was stored for 10 and the credit for 30, while 10 keeps the credit 5.
    EXPECT_EQ(shop.stored(), " 10 new       5\n 20 town20    5\n 30 town30    7\n");
}

TEST(modes, store_what_was_typed_before_a_second_page_that_reads_the_same_file) {
    // The second page uses the object of the first one, so it reads the record while a correction
    // isn't stored yet. What was typed on the first page has to be kept for the question at the
    // end.
    const customers shop(2, R"(
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT code @ 2,10
            ACCEPT town @ 3,10
            DO more SAME ONCE SUB-SCREEN
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN more PRIMARY cust DETAIL ACCEPT credit @ 5,10 HELP "Credit?" END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "town10");
    press(user, "c20\r\r", "Credit?");  // another record's number, typed by mistake
    press(user, "8\r", question);
    // The 20 must not lead the second page to that customer, and after the no neither of the two
    // may have changed.
    expect_message(user, "n\r", not_updated);
    press(user, "", correct_help);
    for (const auto& [typed, awaited] :
         {std::pair<std::string, std::string>{"c15\rnew\r", "Credit?"}, {"7\r", question}}) {
        press(user, typed, awaited);
        // The record must be locked all the time, also while the second page is open, so the
        // listing has to fail with error 107.
        EXPECT_NE(shop.stored().find("107 - Record or file locked"), std::string::npos) << typed;
    }
    press(user, "y\r", correct_help);
    user.type("c" + stop_all);  // the second page, which is shown again then, doesn't stop that
    EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    EXPECT_EQ(shop.stored(), " 15 new       7\n 20 town20    5\n");
}

// Neither is led to another customer by the number that the program makes of the typed one.
TEST(modes, correct_on_a_second_page_the_record_whose_typed_key_the_program_completes) {
    // The program multiplies a number below 10 by 10 before the second page is opened. So the code
    // changes without being typed, once to the number of another customer and once to one that is
    // free.
    const customers shop(2, R"(
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT code @ 2,10
            IF SCREEN-MODE = correct AND code < 10 SET code *= 10 END-IF
            DO more SAME ONCE
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN more PRIMARY cust DETAIL ACCEPT credit @ 5,10 HELP "Credit?" CONFIRM AUTO END-CONFIRM END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Find Correct");
    // 2 becomes 20, but the page has to go on with customer 10; a no leaves both as they are. 3
    // becomes 30, and the yes gives customer 10 this number and the credit 8.
    press(user, "c2\r", "Credit?");
    press(user, "7\r", question);
    expect_message(user, "n\r", not_updated);
    press(user, "c3\r", "Credit?");
    press(user, "8\r", question);
    press(user, "y\r", correct_help);
    leave(user);
    EXPECT_EQ(shop.stored(), " 20 town20    5\n 30 town10    8\n");
}

// Clerk and colleague hold no lock: what neither has typed on this page isn't his change.
TEST(modes, a_second_page_that_reads_the_record_again_is_cancelled_alone_and_keeps_what_others_store) {
    // The second page has a question of its own. Its yes stores the code, its no gives up the code
    // alone, and the first page asks for the rest afterwards.
    const customers shop(3, R"(
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT credit @ 2,10 HELP "Credit?"
            ACCEPT town @ 3,10 HELP "Town?"
            DO more SAME ONCE
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN more PRIMARY cust DETAIL
            ACCEPT code @ 5,10 HELP "Code?"
            CONFIRM PROMPT "Page 2?" END-CONFIRM
        END-SCREEN)");
    std::fstream(shop.installation / "lib/zorctrl").seekp(ctrl_opt_locks).put('Y');
    terminal user = shop.start();
    colleague other(shop);
    press(user, "", "Correct");
    press(user, "c", "Credit?");
    // The town is changed by a colleague while the clerk is on the first page. He passes it
    // without typing, so it isn't his change: "u10" is kept, and his credit 7 is stored.
    other.does(colleague::renames, 10);
    press(user, "7\r\r", "Code?");
    press(user, "15\r", "Page 2?");
    expect_message(user, "n\r", not_updated);
    press(user, "", question);
    press(user, "y\r", correct_help);
    press(user, down + "c8\r\r", "Code?");
    press(user, "25\r", "Page 2?");
    press(user, "y\r", question);
    // The second page has already stored the number 25 when the colleague renames this customer.
    // The question of the first page still stands open, and its yes must add the credit 8 and
    // leave the new town alone.
    other.does(colleague::renames, 25);
    press(user, "y\r", correct_help);
    press(user, down + "c\rmine\r", "Code?");
    // Here both have changed the town, so the last yes must be refused. The number 35 was
    // confirmed on the second page before and stays.
    other.does(colleague::renames, 30);
    press(user, "35\r", "Page 2?");
    press(user, "y\r", question);
    expect_message(user, "y\r", "changed");
    EXPECT_EQ(shop.stored(), " 10 u10       7\n 25 u25       8\n 35 u30       5\n");
}

TEST(modes, perform_their_routine_once_for_a_record_of_several_pages_when_that_is_confirmed) {
    // The record has three pages before the question and one behind it, and a town "stop" ends it
    // without the question. The routine adds 1 to the credit each time, so the file tells how
    // often it ran.
    const customers shop(1, R"(
        MODE book PROMPT "Book" CORRECT CURRENT LOCK PERFORM booking
        SCREEN main PRIMARY cust ALLOW search book DETAIL
            ACCEPT code @ 2,10
            DO more SAME ONCE
            IF town = "stop" BREAK END-IF
            CONFIRM CONFIRMED DO third SAME END-CONFIRM
        END-SCREEN
        SCREEN more DETAIL ACCEPT town @ 3,10 DO marks SAME ONCE BREAK END-SCREEN
        SCREEN marks DETAIL ACCEPT credit @ 5,10 READ-ONLY END-SCREEN
        SCREEN third DETAIL ACCEPT town @ 3,10 HELP "Town?" CONFIRM PROMPT "Page 3?" END-CONFIRM END-SCREEN
        PROCEDURE booking SET credit += 1 UPDATE cust NO-WARNINGS END-PROCEDURE)");
    terminal user = shop.start();
    press(user, "", "Book");
    press(user, "b\r\r", question);
    user.type("n\r");
    user.wait_until_gone(question);
    press(user, "b\r\r", question);
    press(user, "y\r", "Town?");
    press(user, "new\r", "Page 3?");  // called behind the confirmation, it has its own turn
    user.type("y\rb\rstop\r");
    EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    // 5 + 3 = 8: nothing for the refused record, 1 for the confirmed one, 1 for the page called
    // behind the confirmation, and 1 for the record that BREAK has ended.
    EXPECT_EQ(shop.stored(), " 10 stop      8\n");
}

// Nothing else does, nor does a step that was cancelled on the way.
TEST(modes, cancel_a_record_of_two_screens_with_the_second_one) {
    // SAME makes the second screen a page of the same record, so cancelling there can give up the
    // whole record. Without it the second screen is a step of its own, and leaving it lets the
    // first go on.
    const std::string page = "DO more SAME ONCE SUB-SCREEN", list = "DO more SUB-SCREEN",
                      alone = "DO more SAME ONCE", really = "Really cancel entry?";
    const std::string one_field = " DETAIL ACCEPT town @ 5,10 HELP 'Town?' ", undo = "DO undo END-CONFIRM",
                      looks = " PRIMARY others REVIEW OCCURS 3 ALLOW search entry DETAIL ACCEPT pet @ 6,10 ";
    const std::string found = " 10 town10    5\n", entered = found + " 15           0\n";
    const std::string confirm = "CONFIRM AUTO END-CONFIRM";
    // Found is the file with nothing added, entered has the new customer 15. Stopping all screens
    // on a second page asks whether the entry is to be cancelled: a yes leaves nothing, and a no
    // lets the user type the town and stores it. In the last case pet 1 is entered twice; the
    // second is refused by its file, and customer 16 is not stored with it.
    const struct {
        std::string call, end, second, typed, question, answer, stored;
    } cases[] = {
        {page, confirm, one_field + "CONFIRM NOT-CONFIRMED " + undo, "e15\r" + cancel, really, "y", found},
        {page, "", one_field + "CONFIRM AFTER " + undo, "e15\rx\rn\r", "", "", found},
        {page, confirm, one_field + "AFTER DO undo", "e15\r" + stop_all, really, "y", found},
        {page, confirm, one_field, "e15\r" + stop_all, really, "nx\r" + cancel,
         found + line_of(15, {"x", 0})},
        {list, "", looks, "e15\re" + cancel + cancel + cancel, "", "", entered},
        {list, confirm, looks, "e" + cancel + "e15\r" + cancel + cancel, "", "", entered},
        {alone, "", one_field, "e15\r" + stop_all, really, "y", found},
        {alone, confirm, one_field, "e15\r" + stop_all, really, "n\rx\r" + cancel,
         found + line_of(15, {"x", 0})},
        {alone, "", one_field, "e15\r" + stop_all, really, "n\rx\r" + cancel, found + line_of(15, {"x", 0})},
        {alone, confirm, one_field, "c12\r" + stop_all, not_updated, enter, found},
        {"DO more entry ONCE SUB-SCREEN", "", " PRIMARY others DETAIL ACCEPT pet @ 6,10 ", "e15\r1\r16\r1\r",
         "Can't insert", enter, entered},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.call + test.end + test.second + testing::PrintToString(test.typed + test.answer));
        // The procedure undo does nothing. It stands in sections that run when the second screen
        // is given up, and calling it must not make the cancel forgotten.
        const customers shop(1, R"(
            FIELD pet PIC 999
            OBJECT others TYPE INDEXED FILE "others" RECORD pet END-RECORD KEY pet UNIQUE
            PROCEDURE undo END-PROCEDURE
            SCREEN main PRIMARY cust ALLOW search entry correct
            BEFORE OPEN others CREATE
            DETAIL ACCEPT code @ 2,10 )" +
                                    test.call + " " + test.end + " END-SCREEN SCREEN more" + test.second +
                                    " END-SCREEN");
        terminal user = shop.start();
        user.wait_for("Correct");
        press(user, test.typed, test.question);
        user.type(test.answer + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        EXPECT_EQ(shop.stored(), test.stored);
    }
}

TEST(modes, store_the_whole_record_of_which_a_list_of_different_values_shows_a_part) {
    for (const std::string shown : {"ON INDEX 2 DIFFERENT town", "DIFFERENT code"}) {
        // The list of different values reads a part of the record, so the credit isn't among the
        // values that it brings. Block and Trust have to store it without emptying the rest. Error
        // 10007 is answered by an update that names the credit.
        screen_program program(R"(
            FIELD code PIC 999 town PIC X(8) credit PIC 999
            OBJECT cust TYPE INDEXED FILE "cust" RECORD code town credit END-RECORD KEY code UNIQUE KEY town
            MODE block PROMPT "Block" CURRENT LOCK PERFORM no-credit
            MODE trust PROMPT "Trust" CURRENT PERFORM some-credit
            SCREEN main PRIMARY cust )" +
                               shown + R"( ALLOW search block trust
            BEFORE
                OPEN cust CREATE SET code = 10 SET town = "Bern" SET credit = 5 INSERT cust INITIALISE cust
            DETAIL ACCEPT town @ 3,10 ACCEPT code @ 4,10 CONFIRM AUTO END-CONFIRM END-SCREEN
            PROCEDURE no-credit
                SET credit = 0 UPDATE cust GET cust FIRST MESSAGE "<" code town credit ">"
            END-PROCEDURE
            PROCEDURE some-credit
                SET credit = 7 UPDATE cust ON ERROR 10007 UPDATE credit IN cust END-ON
                GET cust FIRST MESSAGE "<" code town credit ">"
            END-PROCEDURE)");
        terminal user = program.start();
        press(user, "", "Trust");
        expect_message(user, "t", "< 10Bern      7>");  // without a lock, only what it names
        // With the lock the whole record is read first, so a plain UPDATE stores code, town and
        // the new credit.
        press(user, "b", "< 10Bern      0>");
    }
}

TEST(modes, work_on_the_record_shown_where_none_can_be_named) {
    // FIND-FOR-CURRENCY would ask for the customer, but the code is open for Entry alone. So
    // Remove must take the one shown and come to its question at once, and y is its answer.
    const customers shop(
        3,
        "SCREEN main PRIMARY cust FIND-FOR-CURRENCY ALLOW search remove DETAIL ACCEPT code @ 2,10 WHEN "
        "SCREEN-MODE = entry SHOW-VALUE ACCEPT town @ 3,10 CONFIRM END-CONFIRM END-SCREEN");
    terminal user = shop.start();
    press(user, "", "town10");
    press(user, "ry\r" + down, "town20");
    leave(user);
    EXPECT_EQ(shop.stored(), " 20 town20    5\n 30 town30    5\n");
}

TEST(modes, correct_only_what_the_file_can_change) {
    // A CSV file can be added to, but its lines can't be changed, removed or searched by a key.
    // The bar must leave out these modes although the screen allows them.
    screen_program program(R"(
        OBJECT prices TYPE CSV FILE "prices.csv" RECORD price PIC 999 END-RECORD
        PROCEDURE main OPEN prices TRUNCATE PERMANENT SET price = 7 INSERT prices DO list END-PROCEDURE
        SCREEN list PRIMARY prices REVIEW OCCURS 3 ALLOW search entry correct duplicate remove
        DETAIL ACCEPT price @ 4,4 CONFIRM END-CONFIRM END-SCREEN)");
    terminal user = program.start();
    user.wait_for("Entry");
    EXPECT_EQ(user.line(22), " Entry Duplicate");
    leave(user);
}

TEST(modes, a_form_checks_all_fields_before_the_confirm) {
    // With FORM-ENTRY the defaults stand in the form from the start, so the finish key in the
    // first field would end it. The credit has no default and its 0 is not between 1 and 9; the
    // cursor must go there, and one digit completes the form.
    const customers shop(1, R"(
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW entry-once
        DETAIL
            ACCEPT code @ 2,10 DEFAULT 44 HELP "Code?"
            ACCEPT town @ 3,10 DEFAULT "Bern"
            ACCEPT credit @ 4,10 ALLOW 1 TO 9 HELP "Credit?"
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    user.wait_for("Bern");
    expect_message(user, finish, "Allowed: 1 -> 9");
    press(user, "3\r", question);
    user.type("y\r");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 44 Bern      3\n");
}

TEST(modes, the_finish_key_behind_the_last_field_finishes_only_its_own_record) {
    // Both fields are optional, so an empty record would pass its checks. The finish key pressed
    // in the last field of 15 must not be used again for the next record, which would then be
    // stored empty.
    const customers shop(0, R"(
        SCREEN main PRIMARY cust DETAIL
            ACCEPT code @ 2,10 OPTIONAL  ACCEPT town @ 3,10 OPTIONAL
        END-SCREEN)");
    terminal user = shop.start();
    user.wait_for("Entry");
    // The next empty record is opened at once and cancelled, and then 15 has to be shown.
    press(user, "e15\rnew" + finish + cancel, "Enter values");
    user.wait_for("new");
    leave(user);
    EXPECT_EQ(shop.stored(), " 15 new       0\n");
}
