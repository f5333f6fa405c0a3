// A FORM-ENTRY screen stores what the same screen stores without it, though all its fields are live at once.
#include <tuple>

#include "tests/screens/clerk.h"

using namespace keys;

// Answers "Confirm (Y/N)?" with yes; the Enter behind the letter is part of the answer, so the
// next key typed already belongs to the following record or mode.
static const std::string yes = "y\r";

// Each row runs twice, without and with FORM-ENTRY, against one expected result, so a row may only
// hold keystrokes that mean the same on both kinds of screen. Rows build on a file that holds the
// record 10, town10, 5, and don't depend on each other.
static const struct {
    const char* name;
    // Statements for the DETAIL section of the main screen. They may use n, other and all-cust and
    // call page-two, totals, counting or careful, which the test declares around them. In the row
    // on statements that run once, n gets 1 and then 10, so a credit of 11 proves that neither IF
    // was executed a second time.
    std::string detail;
    // Begins with the letter of the mode, e for entry or c for correct, and goes on through all
    // records of the row. The test adds one more cancel that leaves the program, so a row ends
    // with its modes in reach.
    std::string typed;
    // The whole file, in order of code: three places for the code, a blank, eight for the town,
    // three for the credit. In the row on defaults the highest code is 10 at first, which gives 11
    // and 22; after a typed 20 with 40 the next default is 21 with 42, so the SELECT has to run
    // anew for each record.
    std::string stored;
} screens[] = {
    {"a value typed over an earlier field's proposal",
     "ACCEPT code @ 2,10 VALIDATIONS SET town = 'JO' REFRESH town END-VALIDATIONS "
     "ACCEPT town @ 3,10 ACCEPT credit @ 4,10 CONFIRM END-CONFIRM",
     "e5\rXX\r7\r" + yes + cancel, "  5 XX        7\n 10 town10    5\n"},
    {"an amount that its VALIDATIONS change, and a number that must be new",
     "ACCEPT code @ 2,10 LOOK-UP NOT cust "
     "ACCEPT credit @ 3,10 VALIDATIONS SET credit = credit * 2 END-VALIDATIONS "
     "ACCEPT town @ 4,10 CONFIRM END-CONFIRM",
     "e5\r7\rnew\r" + yes + cancel + "c" + down + down + "newer" + finish + yes,
     "  5 newer    14\n 10 town10    5\n"},
    {"defaults that depend on statements and on other fields",
     "IF SCREEN-MODE = entry SELECT n = MAX(code) FROM all-cust DETAIL END-SELECT END-IF "
     "ACCEPT code @ 2,10 DEFAULT n + 1 ACCEPT credit @ 3,10 DEFAULT code * 2 "
     "ACCEPT town @ 4,10 READ-ONLY DEFAULT 'today' CONFIRM END-CONFIRM",
     "e\r\r" + yes + "20\r\r" + yes + "\r\r" + yes + cancel,
     " 10 town10    5\n 11 today    22\n 20 today    40\n 21 today    42\n"},
    {"statements that must run once",
     "IF SCREEN-MODE = entry SET n += 1 END-IF ACCEPT code @ 2,10 "
     "IF SCREEN-MODE = entry SET n += 10 END-IF ACCEPT town @ 3,10 CONFIRM BEFORE SET credit = n END-CONFIRM",
     "e5\rnew\r" + yes + cancel, "  5 new      11\n 10 town10    5\n"},
    {"a record of two screens, passed once, and cancelled with the later one",
     "ACCEPT code @ 2,10 DO page-two SAME ONCE SUB-SCREEN CONFIRM END-CONFIRM",
     "e5\rnew\r7\r" + yes + cancel + "c\rnot\r" + cancel + enter, "  5 new       7\n 10 town10    5\n"},
    {"a screen called by a field, which is cancelled with it",
     "ACCEPT code @ 2,10 VALIDATIONS DO page-two SAME ONCE SUB-SCREEN END-VALIDATIONS CONFIRM END-CONFIRM",
     "e5\rnew\r" + cancel + yes + cancel, " 10 town10    5\n"},
    {"a record that is stored, whatever becomes of a screen called afterwards",
     "ACCEPT code @ 2,10 ACCEPT other @ 3,10 CONFIRM BEFORE SET town = other "
     "CONFIRMED DO page-two SAME ONCE SUB-SCREEN END-CONFIRM",
     "c\rnew\r" + yes + cancel, " 10 new       5\n"},
    {"a record that is stored before the screen after it is cancelled",
     "ACCEPT code @ 2,10 CONFIRM NOT-CONFIRMED DELETE cust END-CONFIRM DO page-two SAME ONCE SUB-SCREEN",
     "c\r" + yes + cancel + cancel, " 10 town10    5\n"},
    {"values that were taken back, whose WHEN or IF doesn't hold any more",
     "ACCEPT code @ 2,10 ACCEPT credit @ 3,10 WHEN code > 500 DEFAULT 9 "
     "IF code > 500 ACCEPT town @ 4,10 END-IF "
     "ACCEPT other @ 5,10 VALIDATIONS IF other = 'b' RE-ENTER code END-IF END-VALIDATIONS CONFIRM "
     "END-CONFIRM",
     "e700\r8\rgold\rb\r5\rx\r" + yes + cancel, "  5           0\n 10 town10    5\n"},
    {"a field that has two inputs, of which one is passed by",
     "ACCEPT code @ 2,10 ACCEPT other @ 3,10 ACCEPT town @ 4,10 WHEN other = 'a' "
     "ACCEPT town @ 5,10 WHEN other = 'b' CONFIRM END-CONFIRM",
     "e5\ra\rold\r" + yes + "6\rb\rnew\r" + yes + cancel,
     "  5 old       0\n  6 new       0\n 10 town10    5\n"},
    {"a field whose second input an IF leaves out again, and one that the program has given the same value",
     "ACCEPT code @ 2,10 ACCEPT town @ 3,10 ACCEPT other @ 4,10 "
     "VALIDATIONS IF other = 'n' SET credit = 7 END-IF END-VALIDATIONS "
     "IF other = 's' ACCEPT town @ 5,10 DEFAULT town ACCEPT credit @ 6,10 END-IF CONFIRM END-CONFIRM",
     "e5\rabc\rs\rdef\r7\r" + up + "n\r" + yes + cancel, "  5 abc       7\n 10 town10    5\n"},
    {"what is counted without the default of an IF that doesn't hold any more",
     "ACCEPT code @ 2,10 IF code < 500 ACCEPT credit @ 3,10 DEFAULT 30 END-IF SET town = str(100 - credit) "
     "ACCEPT other @ 4,10 CONFIRM END-CONFIRM",
     "e700\ra\r" + yes + cancel, " 10 town10    5\n700 100       0\n"},
    {"what is counted without the value or default of an IF that doesn't hold, or not any more",
     "ACCEPT code @ 2,10 ACCEPT other @ 3,10 IF other = 's' ACCEPT credit @ 4,10 DEFAULT 30 END-IF "
     "SET town = str(100 - credit) CONFIRM END-CONFIRM",
     "e5\rs\r20\r" + up + "n\r" + yes + "6\rs\r\r" + up + "n\r" + yes + "7\rn\r" + yes + cancel,
     "  5 100       0\n  6 100       0\n  7 100       0\n 10 town10    5\n"},
    {"what is counted once, also behind an IF that leaves out a default",
     "ACCEPT code @ 2,10 IF code < 500 ACCEPT credit @ 3,10 DEFAULT 9 END-IF "
     "IF SCREEN-MODE = entry SET town = concat('x', town) END-IF ACCEPT other @ 4,10 CONFIRM END-CONFIRM",
     "e700\ra\r" + yes + cancel, " 10 town10    5\n700 x         0\n"},
    {"a default, whatever stands before its field, also where the user jumps over it",
     "ACCEPT code @ 2,10 ACCEPT town @ 3,10 DEFAULT 'x' BEFORE-ACCEPT SET town = 'y' END-BEFORE-ACCEPT "
     "ACCEPT credit @ 4,10 DEFAULT 7 CONFIRM END-CONFIRM",
     "e5\r\r\r" + yes + "6" + finish + yes + cancel, "  5 x         7\n  6 x         7\n 10 town10    5\n"},
    {"what was typed before a second screen has gone through the file",
     "ACCEPT code @ 2,10 ACCEPT town @ 3,10 DO totals SAME ONCE ACCEPT credit @ 4,10 CONFIRM END-CONFIRM",
     "e5\rnew\rx\r7\r" + yes + cancel, "  5 new       7\n 10 town10    5\n"},
    {"nothing of the records that loops read before a field",
     "ACCEPT code @ 2,10 ACCEPT other @ 3,10 BEFORE-ACCEPT EXTRACT cust SET n += credit END-EXTRACT "
     "SELECT * FROM cust DETAIL SET n += credit END-SELECT END-BEFORE-ACCEPT CONFIRM END-CONFIRM",
     "e5\rx\r" + yes + cancel + "c\rx\r" + yes, "  5           0\n 10 town10    5\n"},
    {"nothing that a page has computed which an IF doesn't call any more",
     "ACCEPT code @ 2,10 IF code > 500 DO counting SAME ONCE END-IF CONFIRM END-CONFIRM",
     "e700\rx\r" + up + "5\r" + yes + cancel, "  5           0\n 10 town10    5\n"},
    {"nothing of a page that the VALIDATIONS don't call any more",
     "ACCEPT code @ 2,10 VALIDATIONS IF code > 500 DO page-two SAME ONCE END-IF END-VALIDATIONS "
     "CONFIRM END-CONFIRM",
     "e700\rnew\r7\r" + up + "5\r" + yes + cancel, "  5           0\n 10 town10    5\n"},
    {"a correction whose only field stands in an IF, behind Up at the question",
     "ACCEPT code @ 2,10 WHEN SCREEN-MODE <> correct SHOW-VALUE IF code > 5 ACCEPT town @ 3,10 END-IF "
     "CONFIRM END-CONFIRM",
     "cnew\r" + up + "\r" + yes, " 10 new       5\n"},
    {"nothing that VALIDATIONS have refused on a page that is cancelled then",
     "ACCEPT code @ 2,10 DO careful SAME ONCE CONFIRM END-CONFIRM", "c\r7\r" + cancel + yes,
     " 10 town10    5\n"},
    {"a field that NOT-CONFIRMED goes back to",
     "ACCEPT code @ 2,10 ACCEPT town @ 3,10 CONFIRM NOT-CONFIRMED RE-ENTER code END-CONFIRM",
     "e5\rnew\r" + yes + cancel + cancel + "c6\r" + stop_all, "  5 new       0\n 10 town10    5\n"},
};

// Runs every row of the table on both kinds of screen and compares the file afterwards. The
// expected text is the same for both, so a difference between the kinds shows up as a failure of
// one of them.
TEST(form_entry, stores_what_the_screen_stores_without_it) {
    // Its own main does nothing; the shop only supplies the directory and the tools, and the
    // program under test is written as form.spl in each round.
    const customers shop(1, "PROCEDURE main END-PROCEDURE");
    for (const std::string kind : {"", "FORM-ENTRY"})
        for (const auto& test : screens) {
            // Names the row and the kind in a failure, as the expectations below stand on the same
            // lines for all rows.
            SCOPED_TRACE(test.name + (" " + kind));
            // Overwrites the program of the round before. The four screens behind main are
            // compiled into each variant, whether or not the row calls them, so that a row can
            // name them without declaring them.
            shop.write_file("form.spl",
                            customer_file +
                                "FIELD n PIC 999 other LIKE town OBJECT all-cust LIKE cust "
                                "SCREEN main PRIMARY cust " +
                                kind + " ALLOW search entry correct DETAIL " + test.detail +
                                " END-SCREEN SCREEN page-two DETAIL ACCEPT town @ 8,10 "
                                "ACCEPT credit @ 9,10 END-SCREEN SCREEN totals DETAIL SET n = 0 "
                                "EXTRACT cust SET n += credit END-EXTRACT DISPLAY n @ 11,10 "
                                "ACCEPT other @ 12,10 END-SCREEN SCREEN counting DETAIL ACCEPT other @ 8,10 "
                                "VALIDATIONS SET credit = 8 END-VALIDATIONS END-SCREEN SCREEN careful DETAIL "
                                "ACCEPT credit @ 8,10 VALIDATIONS IF credit = 7 RE-ENTER END-IF "
                                "END-VALIDATIONS END-SCREEN\n");
            // Rows change and add records, so the file is deleted with its companions and created
            // afresh before each one. The commands are chained, so that the form isn't compiled if
            // creating the file has failed.
            shop.run("rm -f cust cust.* && zorspl -b 0 create && zorcmp -ln form");
            terminal user = shop.start("form");
            user.wait_for("Correct");
            // All keys go out in one piece, without waiting for the questions between them. A
            // screen that asks for one field more or less than expected therefore takes the
            // following keys for something else, and the stored records show it.
            user.type(test.typed + cancel);
            // Waiting for the end comes before reading the file, as records are complete only once
            // the program is through. The screen is printed on failure, since it shows where the
            // keys went astray.
            EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
            EXPECT_EQ(shop.stored(), test.stored);
        }
}

// Goes from one branch of an IF to the other and back to the question, and checks that the
// question stands below the fields of the branch that holds now. What the other branch took in
// must vanish from the screen and from the record.
TEST(form_entry, asks_about_what_is_in_sight) {
    for (const std::string kind : {"", "FORM-ENTRY"}) {
        // DEFAULT credit proposes what the field already holds, so Enter alone can confirm the 8
        // when the user comes through the branch a second time.
        const customers shop(0, "SCREEN main PRIMARY cust " + kind + R"( ALLOW search entry DETAIL
            ACCEPT code @ 2,10
            IF code > 500
                ACCEPT town @ 3,10  ACCEPT credit @ 4,10 DEFAULT credit
            ELSE
                DISPLAY "none" @ 3,10
            END-IF
            CONFIRM END-CONFIRM
            END-SCREEN)");
        terminal user = shop.start();
        user.wait_for("Entry");
        press(user, "e700\rgold\r8\r", "Confirm (Y/N)?");
        // One Up from the question lands on code, past the two fields inside the IF. 701 still
        // keeps the condition true, so town is asked again and takes the new value.
        press(user, up + "701\rnew", "new");
        press(user, "\r\r", "Confirm (Y/N)?");
        // Lines count from 0 here while the program's rows count from 1, so these are rows 3 and
        // 4. Nine blanks lead to column 10; the three-digit credit puts its 8 into column 12.
        EXPECT_EQ(user.line(2) + user.line(3), "         new           8") << kind << user.screen();
        // With 5 the ELSE branch holds, which has no field, so the question follows at once.
        press(user, up + "5\r", "none");
        user.wait_for("Confirm (Y/N)?");
        // The lower line must add nothing: the 8 in row 4 belonged to the branch that was left and
        // has nothing drawn over it.
        EXPECT_EQ(user.line(2) + user.line(3), "         none") << kind << user.screen();
        // Waits for the prompt of the next record before the file is read, because the program is
        // still running here and the record must have been written.
        press(user, yes, "code - ");
        EXPECT_EQ(shop.stored(), "  5           0\n");
    }
}

// Two inputs can share a name or a place on the screen. When one of them is closed, clearing it
// must not wipe out what the open one shows.
TEST(form_entry, keeps_in_sight_what_others_of_its_name_or_place_leave_alone) {
    // In the first case 505 opens the upper credit, while the ELSE branch has the same field at
    // the same place. In the second the lines are 1 with 7, and then 0: the second b is closed,
    // which must not touch the 7 of the first. Each case gives the fields, the keys and the
    // expected row 5.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"IF code > 500 ACCEPT credit @ 5,10 ACCEPT town @ 6,10 ELSE ACCEPT credit @ 5,10 END-IF",
         "e505\r5\r\r", "           5"},
        {"FOR i = 1 TO 2 ACCEPT a[i] @ i + 4,12 OPTIONAL ACCEPT b[i] @ i + 4,14 WHEN a[i] <> 0 END-FOR",
         "e5\r1\r7\r0\r", "           1 7"},
    };
    for (const auto& [fields, typed, line] : cases) {
        const customers shop(
            0,
            "FIELD i PIC 9 a PIC 9 OCCURS 2 b PIC 9 OCCURS 2 "
            "SCREEN main PRIMARY cust FORM-ENTRY ALLOW search entry DETAIL ACCEPT code @ 2,10 " +
                fields + " CONFIRM END-CONFIRM END-SCREEN");
        terminal user = shop.start();
        press(user, "", "Entry");
        press(user, typed, "Confirm (Y/N)?");
        // Index 4 is row 5, which the shared place in the first case and the first pass of the
        // loop in the second, i + 4 with i = 1, both use.
        EXPECT_EQ(user.line(4), line) << user.screen();
    }
}

// A value that the user takes over by Enter, or passes with the finish key, goes through the same
// DISALLOW, ALLOW and ON ERROR as a typed one.
TEST(form_entry, checks_the_value_that_enter_alone_takes) {
    const customers shop(0, R"(
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW search entry DETAIL
            ACCEPT code @ 2,10 HELP "Code?" DISALLOW 0
            ACCEPT town @ 3,10 DISALLOW " " ON ERROR SET town = "none" END-ON
            ACCEPT credit @ 4,10 DEFAULT 7 ALLOW 1 TO 9 ON ERROR SET town = "VIP" END-ON
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Entry");
    // Nothing was typed, so the field holds 0, which is on its DISALLOW list. Without an ON ERROR
    // of its own the field reports that and stays open for the 5 that follows.
    expect_message(user, "e\r", "Disallowed: 0");
    // Enter on the blank town runs its ON ERROR, which puts "none" there, and the credit takes its
    // default 7, which lies within 1 to 9.
    press(user, "5\r\r\r", "Confirm (Y/N)?");
    press(user, yes, "Code?");
    // The same where he passes over them, and where they are checked again behind a changed one.
    press(user, "6" + finish, "Confirm (Y/N)?");
    press(user, yes, "Code?");
    // 50 is outside 1 to 9, so the ON ERROR of credit replaces Ulm by VIP. The 50 itself stays, as
    // the statement changes only the town.
    press(user, "7\rUlm\r50\r", "Confirm (Y/N)?");
    // Three steps, because all fields stand outside an IF: from the question to credit, town and
    // code.
    press(user, up + up + up, "Code?");
    // The changed code sends the fields behind it through their checks again without being typed.
    // No record 7 appears in the file, since that number was replaced before the question was
    // answered.
    press(user, "8" + finish, "Confirm (Y/N)?");
    press(user, yes, "Code?");
    EXPECT_EQ(shop.stored(), "  5 none      7\n  6 none      7\n  8 VIP      50\n");
}

// Covers two ways in which a value can be left standing: a closed field with NO-CLEAR, and a field
// whose place is taken by a shorter value.
TEST(form_entry, shows_no_value_that_was_taken_back_and_the_one_in_its_place) {
    const customers shop(0, R"(
        FIELD other PIC X
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW search entry DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            ACCEPT credit @ 3,10 WHEN code > 500 NO-CLEAR
            IF code > 500 ACCEPT town @ 4,10 ELSE ACCEPT other @ 4,10 DEFAULT "x" HELP "Other?" END-IF
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Entry");
    press(user, "e700\r8\rgold\r", "Confirm (Y/N)?");
    EXPECT_EQ(user.line(2) + user.line(3), "           8         gold");
    // The first Up goes to credit, which only has a WHEN; town is passed over because it stands in
    // the IF. The second reaches code.
    press(user, up + up, "Code?");
    press(user, "5\r", "Other?");
    press(user, "\r", "Confirm (Y/N)?");
    // Row 3 must be blank although credit has NO-CLEAR. In row 4 the x has to replace the whole of
    // gold; drawn over it without clearing, it would leave "xold".
    EXPECT_EQ(user.line(2) + user.line(3), "         x");
}

// Leaves the second page twice, once by a cancel that is refused and once by Up at the question.
// What was typed there survives both, while a default that was only accepted is worked out again.
TEST(form_entry, keeps_what_was_typed_on_a_second_page_when_the_user_comes_back_to_it) {
    const customers shop(0, R"(
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW search entry DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            DO more SAME ONCE
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN more FORM-ENTRY DETAIL
            ACCEPT town @ 3,10 DEFAULT "Ulm"
            ACCEPT credit @ 4,10 DEFAULT code * 2
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Entry");
    // The stop comes in the credit field of the second page, when Bonn is already entered.
    // Refusing it starts the user again at the first field of the first page.
    press(user, "e5\rBonn\r" + stop_all, "Really cancel entry?");
    press(user, "n", "Code?");
    // The three Enters take 5, the kept Bonn and the default of credit, which is 10 for code 5.
    press(user, "\r\r\r", "Confirm (Y/N)?");
    press(user, up, "Code?");
    // The finish key on the page takes what it offers: Bonn rather than the default Ulm, and for
    // credit 7 * 2 = 14.
    press(user, "7" + enter + finish, "Confirm (Y/N)?");
    user.type(yes + cancel + cancel);
    EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    // 14 shows that the 10 accepted before didn't count as typed; a kept 10 would mean that the
    // default was not worked out from the new code.
    EXPECT_EQ(shop.stored(), "  7 Bonn     14\n");
}

// A change on the first page closes a field on the second, by the value before it, by its WHEN or
// by the page no longer being called. The stored record must hold neither the typed value nor one
// that was given back in error.
TEST(form_entry, drops_what_was_typed_on_a_second_page_into_a_field_that_is_closed_then) {
    // Code 7 gives credit 12 and any other code gives 0. The user then types 0 over the 12, so
    // merely putting back the earlier value would store 12 with code 5.
    const std::string sets_credit = "VALIDATIONS SET credit = if-then-else(code = 7, 12, 0) END-VALIDATIONS";
    // Each row holds the VALIDATIONS of code, the call of the page, the clause of credit, the keys
    // up to the first question, and the keys after Up. In the first row credit 7 opens town for
    // Ulm, and the later 0 closes it again; in the other two the code 5 ends the matter.
    for (const auto& [validations, call, clause, typed, then] : std::vector<std::array<std::string, 5>>{
             {"", "DO more SAME ONCE", "OPTIONAL", "e5\r7\rUlm\r", "5\r0\r"},
             {sets_credit, "DO more SAME ONCE", "WHEN code = 7 DEFAULT credit", "e7\r0\r", "5\r"},
             {sets_credit, "IF code = 7 DO more SAME ONCE END-IF", "DEFAULT credit", "e7\r0\r", "5\r"}}) {
        const customers shop(0, R"(
            SCREEN main PRIMARY cust ALLOW search entry DETAIL
                ACCEPT code @ 2,10 HELP "Code?" )" +
                                    validations + " " + call + R"(
                CONFIRM END-CONFIRM
            END-SCREEN
            SCREEN more DETAIL
                ACCEPT credit @ 3,10 )" +
                                    clause + R"(
                ACCEPT town @ 4,10 WHEN credit <> 0
            END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Entry");
        press(user, typed, "Confirm (Y/N)?");
        press(user, up, "Code?");
        press(user, then, "Confirm (Y/N)?");
        user.type(yes + cancel + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        // One expected record for all three rows: the new code, a blank town and credit 0.
        EXPECT_EQ(shop.stored(), "  5           0\n");
    }
}

// Up at the question leads to the page, too, where a correction can enter nothing else.
TEST(form_entry, gives_back_what_a_page_held_that_is_closed_or_not_called_then) {
    // The kind begins with a blank because it is appended directly to the name of the file or
    // screen before it.
    for (const std::string form : {"", " FORM-ENTRY"}) {
        const customers shop(2, "FIELD big PIC 9 SCREEN main PRIMARY cust" + form +
                                    R"( ALLOW search entry correct DETAIL
                ACCEPT code @ 2,10 HELP "Code?" WHEN SCREEN-MODE <> correct SHOW-VALUE
                DO more SAME ONCE
                CONFIRM END-CONFIRM
            END-SCREEN
            SCREEN more)" + form + R"( DETAIL
                ACCEPT credit @ 3,10 HELP "Credit?"
                IF credit > 5 DO town-page SAME ONCE END-IF
            END-SCREEN
            SCREEN town-page)" + form +
                                    R"( DETAIL
                ACCEPT big @ 4,10 HELP "Big?"
                ACCEPT town @ 4,20 WHEN big = 1 HELP "Town?"
            END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Correct");
        // The field is closed, and the page isn't called.
        for (const std::string& last : {std::string("8\r0\r"), std::string("4\r"), "4" + finish}) {
            // Code is closed in a correction, so credit is the first field asked for.
            press(user, "c", "Credit?");
            // Any credit above 5 calls town-page, whose first field is big; only a 1 there opens
            // town.
            press(user, "7\r", "Big?");
            press(user, "1\r", "Town?");
            press(user, "late\r", "Confirm (Y/N)?");
            // Up skips the fields of the pages called and stops at the first page's nearest open
            // field, or the field of the called page where the first has none.
            press(user, up, "Credit?");
            press(user, last, "Confirm (Y/N)?");
            press(user, yes, "Correct");
        }
        press(user, "e", "Code?");
        // In the entry the same path is typed in one go, and the way back then changes credit to
        // 4, so town-page isn't called any more.
        press(user, "5\r7\r1\rlate\r", "Confirm (Y/N)?");
        // Here code is open, so Up leads to it and not to the credit on the page behind it.
        press(user, up, "Code?");
        press(user, "5\r4\r", "Confirm (Y/N)?");
        // "late" must also have left the screen, not only the record, as the page that showed it
        // isn't drawn again.
        EXPECT_EQ(user.screen().find("late"), std::string::npos);
        user.type(yes + cancel + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        // Record 10 has the credit 4 of the last of the three corrections but still its own town.
        // Record 20 is there to show that nothing spilled over into a neighbour.
        EXPECT_EQ(shop.stored(), "  5           4\n 10 town10    4\n 20 town20    5\n") << form;
    }
}

// Types a town, then closes its field by setting credit to 0. The town in the file must survive,
// on plain screens, on forms and in a list, whether a WHEN or an IF does the closing.
TEST(form_entry, a_correction_keeps_what_is_stored_in_a_field_that_is_closed_after_it_was_typed_over) {
    // Both variants share the same input and differ only in what closes it, so the keys can be the
    // same except for the way back.
    const std::string field = "ACCEPT town @ 2,30 HELP 'Town?' ", by_when = field + "WHEN credit <> 0",
                      by_if = "IF credit <> 0 " + field + "END-IF";
    for (const auto& [screen, town] :
         std::vector<std::pair<std::string, std::string>>{{"", by_when},
                                                          {" FORM-ENTRY", by_when},
                                                          {" REVIEW OCCURS 3", by_when},
                                                          {"", by_if},
                                                          {" FORM-ENTRY", by_if}}) {
        const customers shop(1, "SCREEN main PRIMARY cust" + screen + R"( ALLOW search correct DETAIL
                ACCEPT code @ 2,10 WHEN SCREEN-MODE <> correct SHOW-VALUE
                ACCEPT credit @ 2,20 HELP "Credit?" )" +
                                    town + R"(
                CONFIRM END-CONFIRM
            END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Correct");
        // The zero is entered once with Enter and once with the finish key. The second round
        // starts from the stored credit 0 and opens town again with 7, so it also shows that the
        // first round left town10 in the file.
        for (const std::string& end : {enter, finish}) {
            press(user, "c", "Credit?");
            press(user, "7\r", "Town?");
            press(user, "late\r", "Confirm (Y/N)?");
            // Up stops at a field that has a WHEN but passes one inside an IF, so only the first
            // variant needs this extra step.
            if (town == by_when) press(user, up, "Town?");
            press(user, up, "Credit?");
            // With 0 the town is closed, and the question follows without asking for it, whichever
            // key ends the credit.
            press(user, "0" + end, "Confirm (Y/N)?");
            press(user, yes, "Correct");
        }
        user.type(cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        // The credit is the new one and the town the old one: giving back a closed field must not
        // undo the change that closed it.
        EXPECT_EQ(shop.stored(), " 10 town10    0\n") << screen;
    }
}

// The counterpart to giving back a stored value: if VALIDATIONS assign the closed field, their
// value is stored instead. The typed 0 and the assigned 0 are equal, so comparing values before
// and after can't tell that an assignment took place; the file's 5 would come back if it were
// missed.
TEST(form_entry, a_correction_stores_what_validations_set_also_where_that_was_typed) {
    // The same input of credit, closed either by its WHEN or by the IF around it as soon as town
    // is no longer a.
    const std::string field = "ACCEPT credit @ 3,10 HELP 'Credit?' ",
                      by_when = field + "WHEN town = 'a' SHOW-VALUE",
                      by_if = "IF town = 'a' " + field + "END-IF";
    // The third variant puts the input on a page of its own, which is still called when town is b
    // but then has no open field.
    const std::string set = "SET credit = 0", page = "DO more SAME ONCE SUB-SCREEN";
    // Credit is set directly, within a procedure, or by a RETURNING. The procedure named nothing
    // assigns nothing to the field it returns, so its initial 0 arrives in credit.
    const struct {
        std::string validations, credit;
    } cases[] = {{set, by_when},           {set, by_if},          {set, page},
                 {"DO reset-it", by_when}, {"DO reset-it", page}, {"DO nothing RETURNING credit", by_when}};
    for (const auto& [validations, credit] : cases) {
        // The screen more is compiled for all cases but called only by those that use the page.
        const customers shop(1, R"(
            SCREEN main PRIMARY cust ALLOW search correct DETAIL
                ACCEPT code @ 1,10 WHEN SCREEN-MODE <> correct SHOW-VALUE
                ACCEPT town @ 2,10 HELP "Town?" VALIDATIONS
                    IF town <> "a" )" +
                                    validations + R"( END-IF
                END-VALIDATIONS
                )" + credit + R"(
                CONFIRM END-CONFIRM
            END-SCREEN
            PROCEDURE reset-it SET credit = 0 END-PROCEDURE
            PROCEDURE nothing RETURNING none PIC 999 END-PROCEDURE
            SCREEN more DETAIL )" + by_when +
                                    " END-SCREEN");
        terminal user = shop.start();
        press(user, "", "Correct");
        press(user, "c", "Town?");
        press(user, "a\r", "Credit?");
        // Types 0 over the stored 5, which is exactly the value that the VALIDATIONS will assign
        // later.
        press(user, "0\r", "Confirm (Y/N)?");
        // Only an input of the first page that has a WHEN is a stop on the way back; one in an IF
        // or on the called page is passed by.
        if (credit == by_when) press(user, up, "Credit?");
        press(user, up, "Town?");
        // A town other than a runs the assignment and closes credit, so no further field is asked
        // for.
        press(user, "b\r", "Confirm (Y/N)?");
        press(user, yes, "Correct");
        leave(user);
        // 0 and not 5: the assignment outweighs what the file held.
        EXPECT_EQ(shop.stored(), " 10 b         0\n") << validations << " " << credit;
    }
}

// Evaluating a condition can have effects of its own, so finding out what VALIDATIONS assign must
// not evaluate it an extra time. The condition appends an x to an environment variable, and the
// question displays how many have gathered.
TEST(form_entry, a_correction_asks_a_condition_of_validations_once_where_that_acts) {
    const customers shop(1, R"(
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT code @ 1,10 WHEN SCREEN-MODE <> correct SHOW-VALUE
            ACCEPT town @ 2,10 HELP "Town?" VALIDATIONS
                IF town <> "a" AND set-env("ASKED", concat(get-env("ASKED"), "x")) >= 0 SET credit = 0 END-IF
            END-VALIDATIONS
            ACCEPT credit @ 3,10 HELP 'Credit?'
            CONFIRM BEFORE DISPLAY concat("asked ", get-env("ASKED"), ".") @ 9,1 END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Correct");
    press(user, "c", "Town?");
    press(user, "a\r", "Credit?");
    press(user, "0\r", "Confirm (Y/N)?");
    // Credit has neither a WHEN nor an IF around it, so it takes one Up to reach it and one more
    // to reach town.
    press(user, up + up, "Town?");
    press(user, "b\r", "Credit?");
    // Exactly one x: none from the a, for which the first half of the condition fails, and one
    // from the b. A trial run of the VALIDATIONS in addition would show "asked xx."
    press(user, "\r", "asked x.");
}

// The same field has an input in each branch of an IF. When the user changes branch, the input
// that is closed must not put the stored town back over what the open one took in.
TEST(form_entry, a_correction_keeps_what_was_typed_into_the_other_of_a_fields_inputs) {
    const customers shop(1, R"(FIELD other PIC X
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT code @ 2,10 WHEN SCREEN-MODE <> correct SHOW-VALUE
            ACCEPT other @ 3,10 HELP "Other?"
            IF other = "a" ACCEPT town @ 4,10 HELP "A?" ELSE ACCEPT town @ 5,10 HELP "B?" END-IF
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Correct");
    // The c chooses the mode and the b goes into other, since code is closed in a correction. Any
    // value but a leads to the ELSE branch.
    press(user, "cb\r", "B?");
    press(user, "old\r", "Confirm (Y/N)?");
    press(user, up, "Other?");
    // Turns to the other branch; the town typed at "B?" is now behind a closed input.
    press(user, "a\r", "A?");
    press(user, "new\r", "Confirm (Y/N)?");
    press(user, yes, "Correct");
    leave(user);
    // new is stored, neither old from the closed input nor town10 from the file.
    EXPECT_EQ(shop.stored(), " 10 new       5\n");
}

// An order whose lines a loop enters: a part and, unless that is 0, how many.
TEST(form_entry, stores_the_lines_of_a_loop_that_are_in_sight) {
    // Order 5 with three lines: 1 with 11 pieces, 2 with 12, 3 with 13. Its total is 6, and the
    // cases go on from here by Up, by storing it, or by correcting it.
    const std::string order = "e5\r3\r1\r11\r2\r12\r3\r13\r";  // at the question
    // The stored text is part and pieces of the three lines and then the total. With 3, two Enters
    // and then 0 for the second part, the form keeps 1 with 11 and 3 with 13 and drops the 12,
    // which gives 1 11 0 0 3 13 4. In the first correction 7 and 8 replace 1 and 2, so the total
    // is 7 + 8 + 3 = 18.
    const struct {
        const char* name;
        std::string kind, typed, stored;
    } cases[] = {
        {"a line that is closed after the user has gone back", "", "e5\r1\r1\r11\r" + up + "1\r0\r" + yes,
         "0 0 0 0 0 0 0"},
        {"the same on a form", "FORM-ENTRY", order + up + "3\r\r\r0\r\r\r" + yes, "1 11 0 0 3 13 4"},
        {"lines that the loop doesn't reach any more", "FORM-ENTRY", order + up + "1\r\r\r" + yes,
         "1 11 0 0 0 0 1"},
        {"a form's lines behind F4 in the first one", "FORM-ENTRY", order + up + "\r7\r" + finish + yes,
         "7 11 2 12 3 13 12"},
        {"a form's lines behind Up in the loop", "FORM-ENTRY",
         order + up + "\r\r" + up + up + "2\r" + finish + yes, "1 11 2 12 0 0 3"},
        {"a form's total behind Up out of the loop", "FORM-ENTRY",
         order + up + "\r7\r" + up + up + finish + yes, "7 11 2 12 3 13 12"},
        {"a second record", "FORM-ENTRY", order + yes + "6\r2\r4\r14\r\r" + yes, "4 14 0 0 0 0 4"},
        {"a correction's lines, each left with F4", "",
         order + yes + cancel + "c\r\r7\r21\r8" + finish + finish + yes, "7 21 8 12 3 13 18"},
        {"a correction's line that was typed over and is closed then", "",
         order + yes + cancel + "c\r\r\r21\r" + finish + finish + up + "\r0\r" + finish + finish + yes,
         "0 11 2 12 3 13 5"},
        {"a correction's total, behind F4 in a line that the user has come back to", "",
         order + yes + cancel + "c\r\r\r\r\r\r9\r\r" + up + "\r\r\r\r" + finish + finish + yes,
         "1 11 2 12 9 13 12"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        // Both programs, the screen and the one that lists the file, are built from this
        // declaration, so they agree on the layout of the record.
        const std::string orders =
            "OBJECT orders TYPE INDEXED FILE 'orders' RECORD order-no PIC 999 parts PIC 9 "
            "part PIC 99 OCCURS 3 pieces PIC 99 OCCURS 3 in-all PIC 99 END-RECORD KEY order-no UNIQUE ";
        // The total adds all three parts, not only those up to the number of lines. So when parts
        // goes from 3 to 1, the two lines out of reach have to be set back to 0 for it to come out
        // as 1.
        screen_program program(orders + "FIELD i PIC 9 SCREEN main PRIMARY orders " + test.kind +
                               R"( ALLOW search entry correct BEFORE OPEN orders CREATE DETAIL
                ACCEPT order-no @ 2,10
                ACCEPT parts @ 2,20
                FOR i = 1 TO parts
                    ACCEPT part[i] @ i + 3,10 OPTIONAL
                        VALIDATIONS SET in-all = part[1] + part[2] + part[3] END-VALIDATIONS
                    ACCEPT pieces[i] @ i + 3,20 WHEN part[i] <> 0
                END-FOR
                CONFIRM END-CONFIRM
            END-SCREEN)");
        // Reads the orders in a program of its own, so the check sees what is in the file and not
        // what the screen still holds.
        program.compile("list", orders + R"(PROCEDURE main
            EXTRACT orders ALL DETAIL
                MESSAGE str(part[1]) " " str(pieces[1]) " " str(part[2]) " " str(pieces[2]) " " str(part[3]) " "
                        str(pieces[3]) " " str(in-all)
            END-EXTRACT END-PROCEDURE)");
        terminal user = program.start();
        user.wait_for("Correct");
        // The two cancels leave the mode and the program, whichever mode the case ended in.
        user.type(test.typed + cancel + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        const std::string stored = program.run_batch("list");
        // Only the end of the output is compared, that is the last order. In the case with a
        // second record this is order 6, and order 5 before it isn't looked at.
        EXPECT_TRUE(stored.ends_with(test.stored + "\n")) << stored;
    }
}

// Here the body of the loop itself counts i and adds up credit, so passing the lines with the
// finish key still has to execute those statements for each of them.
TEST(form_entry, finishes_the_lines_that_a_while_counts) {
    for (const std::string form : {"", "FORM-ENTRY"}) {
        const customers shop(0, R"(FIELD i PIC 9  part PIC 99 OCCURS 3
            SCREEN main PRIMARY cust )" +
                                    form + R"( ALLOW search entry correct DETAIL
                ACCEPT code @ 2,10 HELP "Code?"
                SET i = 1  SET credit = 0
                WHILE i <= 3
                    ACCEPT part[i] @ i + 3,10 HELP concat("Part ", str(i))
                    SET credit += part[i]  SET i += 1
                END-WHILE
                ACCEPT town @ 8,10 HELP "Town?"
                CONFIRM END-CONFIRM
            END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Entry");
        // Three lines of 10, 20 and 30 make a credit of 60; only then does the loop end and town
        // follow.
        press(user, "e5\r10\r20\r30\r", "Town?");
        press(user, "Ulm\r", "Confirm (Y/N)?");
        // The form alone goes back and finishes from within the first line: 50 + 20 + 30 makes
        // 100, and town keeps Ulm.
        if (!form.empty()) {
            // The first Up reaches town, the second goes past all lines of the loop to code.
            press(user, up + up, "Code?");
            press(user, enter, "Part 1");
            press(user, "50" + finish, "Confirm (Y/N)?");
            press(user, up, "Town?");
            press(user, enter, "Confirm (Y/N)?");
        }
        user.type(yes + cancel);
        press(user, "c\r", "Part 1");
        // In a correction the finish key leaves just the line, so the next part is asked for.
        press(user, finish, "Part 2");
        press(user, "21" + finish, "Part 3");
        // Down leaves the loop, with the last part unchanged but still added to the sum.
        press(user, down, "Town?");
        press(user, enter, "Confirm (Y/N)?");
        user.type(yes + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        // The parts aren't in the record but keep their values from the entry. The correction
        // changes only the second one to 21, so the sums are 10 + 21 + 30 = 61 and, after the
        // form's 50, 50 + 21 + 30 = 101.
        EXPECT_EQ(shop.stored(), form.empty() ? "  5 Ulm      61\n" : "  5 Ulm     101\n");
    }
}

// All fields lie on one line of a list, where Down and Right both lead to the next field and,
// behind the last, to the first again.
TEST(form_entry, arrows_lead_on_from_a_field_in_an_if_and_along_a_lists_line) {
    const customers shop(1, R"(FIELD note PIC X
        SCREEN main PRIMARY cust REVIEW OCCURS 3 ALLOW search correct DETAIL
            ACCEPT code @ 3,3 HELP "Code?"
            ACCEPT town @ 3,10 HELP "Town?"
            IF code > 5 ACCEPT credit @ 3,30 HELP "Credit?" END-IF
            ACCEPT note @ 3,40 HELP "Note?"
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Correct");
    press(user, "c", "Code?");
    // Both keys make the same round. It ends on code, so the second key starts where the first
    // did.
    for (const std::string& key : {down, right}) {
        press(user, key, "Town?");
        // Enter goes into the field of the IF, which holds for code 10; the arrow is then tried
        // from inside it and must find the field behind the IF.
        press(user, enter, "Credit?");
        press(user, key, "Note?");
        press(user, key, "Code?");
    }
    // Backwards from the first field the round goes to the last one.
    press(user, up, "Note?");
    user.type(cancel + cancel);
}

// A record is shown without anybody who could give what its loop waits for.
TEST(form_entry, shows_the_field_of_a_loop_that_waits_for_its_value_and_asks_for_that_behind_the_finish_key) {
    // Only a typed value can end these loops: wanted is blanked before them, and nothing in either
    // body assigns it. Showing the record must therefore not go on repeating them while it has no
    // input.
    const customers shop(1, R"(FIELD wanted PIC X  i PIC 9
        SCREEN main PRIMARY cust ALLOW search entry correct DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            SET wanted = " "
            WHILE wanted = " " ACCEPT wanted @ 3,10 OPTIONAL HELP "Wanted?" SET i = 1 END-WHILE
            REPEAT ACCEPT wanted @ 3,10 OPTIONAL UNTIL wanted <> " " END-REPEAT
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Correct");
    for (const std::string& start : {std::string("e5"), std::string("c")}) {
        // In the entry the finish key may not run past the loop, as the value is still needed, so
        // it stops at the field. In the correction it gets to the question.
        press(user, start + finish, start == "c" ? "Confirm (Y/N)?" : "Wanted?");
        user.type(cancel + "y\r" + cancel);
    }
}

// Going back and lengthening a loop must not cost the user a value that was typed behind it.
TEST(form_entry, keeps_what_was_typed_behind_a_loop_that_is_finished) {
    const customers shop(0, R"(FIELD i PIC 9  guests PIC 9  guest PIC X(5) OCCURS 5
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW search entry DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            ACCEPT guests @ 3,10 HELP "Guests?"
            FOR i = 1 TO guests ACCEPT guest[i] @ 3 + i,10 OPTIONAL END-FOR
            ACCEPT town @ 11,10 DEFAULT "none" HELP "Town?"
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Entry");
    press(user, "e", "Code?");
    press(user, "5\r", "Guests?");
    // Goes on without a number of guests, so the loop has no lines and town is next.
    press(user, down, "Town?");
    press(user, "Ulm\r", "Confirm (Y/N)?");
    // One step to town and one to guests, as there are no fields of the loop between them.
    press(user, up + up, "Guests?");
    // The loop now has two lines, which the finish key passes because they are optional, and it
    // goes on over town to the question.
    press(user, "2" + finish, "Confirm (Y/N)?");
    user.type(yes + cancel + cancel);
    EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    // Ulm is kept; "none" would mean that town was treated as untouched and given its default
    // again.
    EXPECT_EQ(shop.stored(), "  5 Ulm       0\n");
}

// A copy starts with all values of its original, also with the code, which LOOK-UP NOT demands to
// be new. Leaving that value unchanged must be refused just as typing it would be.
TEST(form_entry, refuses_the_old_number_of_a_copy_that_must_have_a_new_one) {
    for (const std::string form : {"", " FORM-ENTRY"}) {
        const customers shop(1, "SCREEN main PRIMARY cust" + form + R"( ALLOW search correct duplicate DETAIL
                ACCEPT code @ 2,10 HELP "Code?" LOOK-UP NOT cust
                ACCEPT town @ 3,10 HELP "Town?"
                CONFIRM END-CONFIRM
            END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Correct");
        press(user, "d", "Code?");
        // Tries the old number by Enter and by passing over it with Down and the finish key, so
        // the check can't be avoided by not stopping at the field.
        for (const std::string& keys : {enter, down + finish}) expect_message(user, keys, "already present");
        // A free number is accepted, and the copy then takes its credit 5 from record 10, as the
        // last expectation shows.
        press(user, "20\r", "Town?");
        press(user, "Ulm\r", "Confirm (Y/N)?");
        press(user, yes, "Duplicate/copy");
        press(user, "c", "Code?");
        press(user, enter, "Town?");  // in a correction it is the record's own
        user.type(cancel + enter + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        // The original is unchanged, and the correction that was cancelled afterwards has left no
        // trace.
        EXPECT_EQ(shop.stored(), " 10 town10    5\n 20 Ulm       5\n") << form;
    }
}

// The loop breaks off at the first part that is 0. After a cancelled change the stored record
// reaches fewer lines than the user had filled, so the lines beyond the break have to be cleared
// although the loop doesn't come to them.
TEST(form_entry, shows_no_lines_of_a_loop_that_were_cancelled) {
    for (const std::string kind : {"", "FORM-ENTRY"}) {
        SCOPED_TRACE(kind);
        screen_program program(
            "OBJECT orders TYPE INDEXED FILE 'orders' RECORD order-no PIC 999 "
            "part PIC 99 OCCURS 3 END-RECORD KEY order-no UNIQUE "
            "FIELD i PIC 9 SCREEN main PRIMARY orders " +
            kind + R"( ALLOW search entry correct BEFORE OPEN orders CREATE DETAIL
                ACCEPT order-no @ 2,10
                FOR i = 1 TO 3
                    ACCEPT part[i] @ i + 3,10 OPTIONAL
                    IF part[i] = 0 BREAK END-IF
                END-FOR
                CONFIRM END-CONFIRM
            END-SCREEN)");
        terminal user = program.start();
        press(user, "", "Correct");
        // Stores one part, 11; the Enter alone in the second line leaves 0 there and ends the
        // loop.
        press(user, "e5\r11\r\r", "Confirm (Y/N)?");
        press(user, "y\r" + cancel, "Correct");
        // Keeps 11 and fills two more lines, so that the third one is on the screen now.
        press(user, "c" + finish + "\r22\r33\r", "Confirm (Y/N)?");
        press(user, "n\r\r", "Correct");
        // The stored second part is 0, at which the loop stops, so nothing draws over the 33 in
        // line three.
        user.wait_until_gone("33");
        press(user, "e6\r44\r55\r66\r", "Confirm (Y/N)?");
        user.type("n\r");
        // The same for a new record that isn't confirmed: its lines must go as well.
        user.wait_until_gone("66");
    }
}

// Each key that would give up an entry asks first, in the middle of a loop as well as at the final
// question, and a no returns to the same spot with nothing lost.
TEST(form_entry, asks_before_an_entry_is_cancelled_in_a_loop_or_at_its_question) {
    for (const std::string kind : {"", "FORM-ENTRY"}) {
        const customers shop(0, "FIELD i PIC 9 a PIC 99 OCCURS 3 SCREEN main PRIMARY cust " + kind +
                                    R"( ALLOW search entry DETAIL
                ACCEPT code @ 2,10
                FOR i = 1 TO 3 ACCEPT a[i] @ i + 3,10 SET credit = credit + a[i] END-FOR
                CONFIRM END-CONFIRM
            END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Entry");
        user.type("e5\r1\r");
        // All three keys are pressed in the second line of the loop, after the first line has been
        // added to credit.
        for (const std::string& key : {cancel, page_up, stop_all}) {
            SCOPED_TRACE(kind + key);
            press(user, key, "Really cancel entry?");
            user.type("n");
            // The question has to be gone before the next key, or the next round could find the
            // old one and take it for its own.
            user.wait_until_gone("Really cancel entry?");
        }
        // The loop goes on with its second line, which shows that the three refusals have neither
        // moved it nor started it again.
        press(user, "2\r3\r", "Confirm (Y/N)?");
        press(user, stop_all, "Really cancel entry?");
        press(user, "n", "Confirm (Y/N)?");
        // Stores the first record and leaves the second one in the middle of its loop.
        press(user, "y\r6\r1\r" + cancel, "Really cancel entry?");
        user.type("y" + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        // 1 + 2 + 3 = 6: the interrupted loop has added each line once. Record 6 was cancelled and
        // isn't there.
        EXPECT_EQ(shop.stored(), "  5           6\n");
    }
}

// RE-ENTER AUTO sends the value through the field again without the user. The finish key pressed
// on 500 must still hold after that, so that the way leads on to the question.
TEST(form_entry, finishes_with_a_value_that_validations_set_right) {
    const customers shop(0, R"(SCREEN main PRIMARY cust FORM-ENTRY ALLOW search entry DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            ACCEPT credit @ 3,10 HELP "Credit?"
                VALIDATIONS IF credit > 100 SET credit = 100 RE-ENTER AUTO END-IF END-VALIDATIONS
            ACCEPT town @ 4,10 OPTIONAL
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Entry");
    press(user, "e5\r", "Credit?");
    // The first pass finds 500 above 100 and sets 100; the second finds nothing to change, which
    // is what ends the repetition.
    press(user, "500" + finish, "Confirm (Y/N)?");
    user.type(yes + cancel + cancel);
    EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    EXPECT_EQ(shop.stored(), "  5         100\n");
}

// The typed value itself makes the condition of its own field or page false. That is not the same
// as being closed by another field, so the value has to stay.
TEST(form_entry, keeps_what_was_typed_where_only_that_closes_its_field_or_page) {
    for (const std::string form : {"", " FORM-ENTRY"}) {
        const customers shop(1, "SCREEN main PRIMARY cust" + form + R"( ALLOW search entry correct DETAIL
                ACCEPT code @ 2,10 HELP "Code?" WHEN SCREEN-MODE <> correct SHOW-VALUE
                ACCEPT credit @ 2,20 HELP "Credit?"
                ACCEPT town @ 2,30 HELP "Town?" WHEN town = "town10"
                IF town = " " DO more SAME ONCE END-IF
                CONFIRM END-CONFIRM
            END-SCREEN
            SCREEN more)" + form + R"( DETAIL ACCEPT town @ 3,10 HELP "New town?" END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Correct");
        press(user, "c", "Credit?");
        press(user, "7\r", "Town?");
        // Ulm is no longer "town10", so the WHEN of town fails from now on, only because of what
        // was typed into it.
        press(user, "Ulm\r", "Confirm (Y/N)?");
        press(user, up, "Credit?");
        // The question follows at once, as town stays closed, and Ulm must not be exchanged for
        // town10.
        press(user, "8\r", "Confirm (Y/N)?");
        press(user, yes, "Correct values");
        press(user, "e", "Code?");
        press(user, "5\r", "Credit?");
        // In an entry town is blank, so its own field is closed and the IF calls the page instead.
        press(user, "7\r", "New town?");
        press(user, "Bonn\r", "Confirm (Y/N)?");
        press(user, up, "Credit?");
        // The page is offered again although town isn't blank any more by what was typed on it;
        // otherwise the user couldn't get back to it.
        press(user, "8\r", "New town?");
        // The form still proposes Bonn there, so Enter is enough; without FORM-ENTRY it is typed
        // again.
        press(user, form.empty() ? "Bonn\r" : enter, "Confirm (Y/N)?");
        user.type(yes + cancel + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        EXPECT_EQ(shop.stored(), "  5 Bonn      8\n 10 Ulm       8\n") << form;
    }
}

// One page is called three times, and i decides which part it fills. What was typed must be kept
// per call, not per page, or the last part would turn up in all of them.
TEST(form_entry, keeps_what_was_typed_on_a_page_for_each_part_that_it_was_called_for) {
    // Two calls come from one statement in a loop and the third from another statement, so neither
    // the statement nor the page alone tells them apart.
    const std::string calls = "FOR i = 1 TO 2 DO more SAME ONCE END-FOR SET i = 3 DO more SAME ONCE ";
    // The calls stand once directly in the screen and once in the VALIDATIONS of code, where they
    // run as part of entering that field.
    for (const std::string& statements : {calls, "VALIDATIONS " + calls + "END-VALIDATIONS"}) {
        const customers shop(0, R"(
            FIELD a PIC 9 OCCURS 3  i PIC 9
            SCREEN main PRIMARY cust FORM-ENTRY ALLOW search entry DETAIL
                ACCEPT code @ 2,10 HELP "Code?" )" +
                                    statements + R"(
                CONFIRM BEFORE SET credit = a[1] * 100 + a[2] * 10 + a[3] END-CONFIRM
            END-SCREEN
            SCREEN more FORM-ENTRY DETAIL ACCEPT a[i] @ 3,i * 5 DEFAULT 9 END-SCREEN)");
        terminal user = shop.start();
        press(user, "", "Entry");
        press(user, "e5\r1\r2\r3\r", "Confirm (Y/N)?");
        press(user, up, "Code?");
        // After the code has changed, three Enters take what each call offers, which must be 1, 2
        // and 3 rather than the default 9.
        press(user, "7\r\r\r\r", "Confirm (Y/N)?");
        user.type(yes + cancel + cancel);
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
        // The credit packs the parts into one number: 1 * 100 + 2 * 10 + 3 = 123.
        EXPECT_EQ(shop.stored(), "  7         123\n") << statements;
    }
}

// The page is called again in the same correction, before anything is stored, so it has to show
// the typed town and not the one in the file.
TEST(form_entry, shows_what_was_typed_on_a_corrections_page_that_an_if_calls_again) {
    const customers shop(1, R"(
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            IF code > 2 DO more SAME ONCE END-IF
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN more DETAIL ACCEPT credit @ 3,10 HELP "Credit?" ACCEPT town @ 4,10 HELP "Town?" END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Correct");
    press(user, "c\r", "Credit?");
    press(user, "7\rUlm" + finish, "Confirm (Y/N)?");
    press(user, up, "Code?");
    press(user, enter, "Credit?");
    // Town is behind the credit field where the cursor stands, so Ulm must appear without the user
    // going there.
    user.wait_for("Ulm");
    user.type(cancel + cancel);
}

// Each page has a field that the other page's VALIDATIONS change. At the question both must show
// the current values, also where the user hasn't passed through the page again.
TEST(form_entry, shows_at_the_question_what_statements_have_set_on_the_other_page) {
    const customers shop(1, R"(
        FIELD i PIC 9  part PIC 99 OCCURS 2
        SCREEN main PRIMARY cust ALLOW search entry correct DETAIL
            ACCEPT code @ 2,10 HELP "Code?" VALIDATIONS SET town = "Ulm" SET part[1] = 77 END-VALIDATIONS
            ACCEPT credit @ 3,10 HELP "Credit?"
            DO more SAME ONCE
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN more DETAIL
            ACCEPT town @ 4,10 HELP "Town?" VALIDATIONS SET credit = 99 END-VALIDATIONS
            FOR i = 1 TO 2 ACCEPT part[i] @ i + 5,10 OPTIONAL END-FOR
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Correct");
    press(user, "c", "Code?");
    press(user, "10\r", "Credit?");
    press(user, finish, "Confirm (Y/N)?");  // past the page, which was shown before
    // Row and column count from 0, so this is town in row 4 and part[1] in row 1 + 5 = 6, both
    // from column 10.
    EXPECT_EQ(user.text(3, 9, 3) + user.text(5, 9, 2), "Ulm77") << user.screen();
    press(user, yes, "Correct values");
    press(user, "e", "Code?");
    press(user, "5\r1\r", "Town?");
    // Leaving town sets credit on the first page to 99, over the 1 that was typed there.
    press(user, "Bern" + enter + finish, "Confirm (Y/N)?");
    EXPECT_EQ(user.text(2, 9, 3), " 99") << user.screen();
    user.type(cancel + cancel);
}

// Town is closed for code 5 but shows its value, which the VALIDATIONS of a later field set. The
// display has to be brought up to date at every question, not only at the first.
TEST(form_entry, shows_at_each_question_what_statements_have_set_in_a_closed_field) {
    const customers shop(1, R"(
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW search entry correct DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            ACCEPT town @ 3,10 WHEN code = 99 SHOW-VALUE
            ACCEPT credit @ 4,10 HELP "Credit?" VALIDATIONS SET town = concat("t", str(credit)) END-VALIDATIONS
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Correct");
    press(user, "e", "Code?");
    press(user, "5\r", "Credit?");
    // The second credit turns t1 into t2; a question that kept its earlier picture would still
    // show t1.
    for (const std::string credit : {"1", "2"}) {
        press(user, credit + "\r", "Confirm (Y/N)?");
        EXPECT_EQ(user.text(2, 9, 2), "t" + credit) << user.screen();
        press(user, up, "Credit?");
    }
    user.type(cancel + cancel);
}

// In a procedure, too, the question shows fields by the conditions that hold then. Credit was
// passed while town was blank; only the VIP typed afterwards makes its WHEN true.
TEST(form_entry, shows_at_a_procedures_question_what_a_field_holds_that_was_closed_when_it_was_passed) {
    const customers shop(0, R"(
        PROCEDURE main
            SET credit = 77
            ACCEPT code @ 2,10 HELP "Code?"
            ACCEPT credit @ 3,10 WHEN town = "VIP"
            ACCEPT town @ 4,10 HELP "Town?"
            CONFIRM END-CONFIRM
        END-PROCEDURE)");
    terminal user = shop.start();
    press(user, "5\r", "Town?");
    press(user, "VIP\r", "Confirm (Y/N)?");
    // The 77 was set before the first field and never asked for, so it can only come from showing
    // credit again.
    EXPECT_EQ(user.text(2, 9, 3), " 77") << user.screen();
    user.type("n\r");
}

// The page's field given and the record's credit are linked only by RETURNING. When credit changes
// later without the page, the place where the page showed it must follow.
TEST(form_entry, shows_at_the_question_what_has_become_of_a_value_that_a_page_returned) {
    // This text is used twice, once in the same program as its caller and once as a library, so
    // that both ways of returning a value are tested on identical code.
    const std::string page = R"(
        SCREEN rates EXPORT PARAMETERS found PIC 999 RETURNING given PIC 999 BEFORE SET given = found DETAIL
            ACCEPT given @ 4,10 HELP "Credit?" DEFAULT given
        END-SCREEN)";
    const std::string calls_page = R"(
        SCREEN main PRIMARY cust ALLOW search entry correct DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            ACCEPT town @ 3,10 HELP "Town?"
            IF town = "Ulm" DO rates SAME ONCE SUB-SCREEN PARAMETERS credit RETURNING credit
            ELSE SET credit = 1 END-IF
            CONFIRM END-CONFIRM
        END-SCREEN)";
    const customers shop(1, calls_page + page);
    shop.write_file("pages.spl", page);
    shop.write_file("linked.spl", "LINK \"pages\"\n" + customer_file + calls_page);
    // The library is named before the program that links it.
    shop.run("zorcmp -ln pages linked");
    for (const std::string program : {"main", "linked"}) {
        SCOPED_TRACE(program);
        terminal user = shop.start(program);
        press(user, "", "Correct");
        press(user, "c\r", "Town?");
        press(user, "Ulm\r", "Credit?");
        press(user, "7\r", "Confirm (Y/N)?");
        // The page's input stands in row 4 and shows the 7 that it has just returned.
        EXPECT_EQ(user.text(3, 9, 3), "  7") << user.screen();
        press(user, up, "Town?");
        press(user, "Bern\r", "Confirm (Y/N)?");
        // Bern leads to the ELSE, which sets credit to 1 without calling the page. The 7 left from
        // the call must give way to the 1.
        EXPECT_EQ(user.text(3, 9, 3), "  1") << user.screen();
        user.type(cancel + cancel);
    }
}

// The field was open for code 9 and is closed for 2. SHOW-VALUE must then show its value, although
// it was left with Up before anything was entered.
TEST(form_entry, shows_what_a_field_holds_that_is_closed_again) {
    const customers shop(1, R"(
        SCREEN main PRIMARY cust ALLOW search entry correct DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            ACCEPT credit @ 3,10 HELP "Credit?" WHEN code > 4 SHOW-VALUE
            ACCEPT town @ 4,10 HELP "Town?"
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Correct");
    press(user, "e", "Code?");
    press(user, "9\r", "Credit?");
    press(user, up, "Code?");
    press(user, "2\r", "Town?");
    press(user, "Ulm\r", "Confirm (Y/N)?");
    // The whole width is compared, two blanks and a 0, so an emptied place wouldn't do.
    EXPECT_EQ(user.text(2, 9, 3), "  0") << user.screen();
    user.type(cancel + cancel);
}

// The field is closed by its own VALIDATIONS right after its value was accepted. The 7 is then
// taken back, and what is shown must be what the field holds, not what was typed.
TEST(form_entry, shows_what_a_field_holds_that_its_own_validations_close) {
    const customers shop(1, R"(
        FIELD is-open PIC 9
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW search entry DETAIL
            ACCEPT code @ 2,10 HELP "Code?" VALIDATIONS SET is-open = 1 END-VALIDATIONS
            ACCEPT credit @ 3,10 HELP "Credit?" WHEN is-open = 1 SHOW-VALUE
                VALIDATIONS SET is-open = 0 END-VALIDATIONS
            ACCEPT town @ 4,10 HELP "Town?"
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Entry");
    press(user, "e", "Code?");
    press(user, "9\r", "Credit?");
    press(user, "7\r", "Town?");
    press(user, "Ulm\r", "Confirm (Y/N)?");
    // 0 in place of the 7 that is still the last thing typed there.
    EXPECT_EQ(user.text(2, 9, 3), "  0") << user.screen();
    user.type(cancel + cancel);
}

// For codes from 15 on, limit is displayed where credit would have its input. Bringing credit up
// to date at the question must leave that place alone.
TEST(form_entry, leaves_at_the_question_what_has_taken_another_fields_place) {
    const customers shop(2, R"(
        FIELD limit PIC 999
        SCREEN main PRIMARY cust ALLOW search correct DETAIL
            SET limit = 5
            ACCEPT code @ 2,10 HELP "Code?"
            IF code < 15 ACCEPT credit @ 3,10 ELSE DISPLAY limit @ 3,10 END-IF
            ACCEPT town @ 4,10 HELP "Town?" VALIDATIONS SET credit = 99 END-VALIDATIONS
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Correct");
    // Record 20 takes the ELSE branch, whereas record 10, the first one, would have shown its
    // credit there.
    press(user, "f20\r", "town20");
    press(user, "c", "Code?");
    press(user, enter, "Town?");
    press(user, "Ulm\r", "Confirm (Y/N)?");
    // The VALIDATIONS of town have set credit to 99, but the place in row 3 belongs to limit with
    // its 5.
    EXPECT_EQ(user.text(2, 9, 3), "  5") << user.screen();
    user.type(cancel + cancel);
}

// Whose fields are the library's own.
TEST(form_entry, comes_back_to_a_page_from_a_library) {
    // The main of the shop is empty because main.spl is written below, when the library that it
    // links is there too.
    const customers shop(1, "PROCEDURE main END-PROCEDURE");
    // place and street are declared in the library, so the calling program reaches them only
    // through what the page returns. What was typed must still be there when the page is called
    // again.
    shop.write_file("pages.spl", R"(FIELD place PIC X(8) street PIC X(8)
        SCREEN town-page EXPORT RETURNING place PIC X(8) DETAIL
            ACCEPT place @ 4,10 HELP "Town?"
            ACCEPT street @ 5,10 HELP "Street?" OPTIONAL WHEN place <> " "
        END-SCREEN)");
    shop.write_file("main.spl", customer_file + R"(LINK "pages"
        SCREEN main PRIMARY cust ALLOW search entry correct DETAIL
            ACCEPT code @ 2,10 HELP "Code?"
            IF code > 2 DO town-page SAME ONCE RETURNING town END-IF
            CONFIRM END-CONFIRM
        END-SCREEN)");
    // Compiles the library ahead of the program whose LINK names it.
    shop.run("zorcmp -l -n pages main");
    terminal user = shop.start();
    press(user, "", "Entry");
    // Makes the same journey in an entry and in a correction. The correction works on the record
    // that the entry has just stored, which is why both end with code 7.
    for (const std::string mode : {"e", "c"}) {
        press(user, mode, "Code?");
        press(user, "5\r", "Town?");
        press(user, "Ulm\r", "Street?");
        press(user, enter, "Confirm (Y/N)?");
        press(user, up, "Code?");
        press(user, "7\r", "Town?");
        press(user, mode == "e" ? "Bonn\r" : "Bern\r", "Street?");
        press(user, enter, "Confirm (Y/N)?");
        // After storing, the entry goes on to another record and needs a cancel to get back to the
        // modes; the correction returns by itself.
        press(user, mode == "e" ? yes + cancel : yes, "Correct");
    }
    leave(user);
    // Bern comes from the correction, and there is no record 5, as its number was replaced on the
    // way back both times.
    EXPECT_EQ(shop.stored(), "  7 Bern      0\n 10 town10    5\n");
}

// Keeping what was typed applies when the user comes back to a call. A further pass of the loop is
// a new call, so its page starts with the default and not with the value of the pass before.
TEST(form_entry, begins_a_page_anew_that_a_loop_calls) {
    const customers shop(0, R"(
        FIELD i PIC 9  part PIC 99
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW search entry DETAIL
            ACCEPT code @ 2,10
            SET credit = 0
            FOR i = 1 TO 2 DO more SAME ONCE SET credit = credit * 10 + part END-FOR
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN more FORM-ENTRY DETAIL ACCEPT part @ 3,10 DEFAULT i END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Entry");
    // 7 is typed for the first pass and Enter takes the default 2 in the second.
    press(user, "e5\r7\r\r", "Confirm (Y/N)?");
    user.type(yes + cancel + cancel);
    EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    // 0 * 10 + 7 = 7, then 7 * 10 + 2 = 72; a page that kept its value would give 77.
    EXPECT_EQ(shop.stored(), "  5          72\n");
}

// Each call of the page enters a record of its own in items. The second must be offered its
// defaults in both fields at once, without anything of the first.
TEST(form_entry, offers_the_defaults_to_each_record_of_a_second_page) {
    const customers shop(0, R"(
        FIELD i PIC 9
        OBJECT items TYPE INDEXED FILE "items" RECORD item PIC 999 part PIC X(5) END-RECORD KEY item UNIQUE
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW search entry BEFORE OPEN items CREATE DETAIL
            ACCEPT code @ 2,10
            FOR i = 1 TO 2 DO more SAME ONCE END-FOR
            CONFIRM END-CONFIRM
        END-SCREEN
        SCREEN more PRIMARY items FORM-ENTRY DETAIL
            ACCEPT item @ 3,10 DEFAULT i
            ACCEPT part @ 4,10 DEFAULT "bolt"
        END-SCREEN)");
    terminal user = shop.start();
    press(user, "", "Entry");
    press(user, "e5\r\rnut\r", "bolt");
    // The item is 2, the default for the second pass, and the part is "bolt" again and not the nut
    // typed for the first item, before either field was entered.
    EXPECT_EQ(user.line(2) + user.line(3), "           2         bolt");
}

// After a stored correction the cursor must leave the form and stand where a mode is chosen;
// otherwise the user sees a field that doesn't take any input.
TEST(form_entry, returns_the_cursor_to_the_modes) {
    const customers shop(1, R"(
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW search correct DETAIL
            ACCEPT code @ 2,10 WHEN SCREEN-MODE <> correct SHOW-VALUE
            ACCEPT town @ 3,10
            CONFIRM END-CONFIRM
        END-SCREEN)");
    terminal user = shop.start();
    user.wait_for("Correct");
    press(user, "cnew\r", "Confirm (Y/N)?");
    user.type(yes);
    // The text of the mode shows that the correction is over, so the cursor is looked at only
    // after the screen has settled there.
    user.wait_for("Correct values on the screen");
    EXPECT_EQ(user.cursor().row, 22);
}
