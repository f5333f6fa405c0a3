// Menus: moving between options, choosing, and leaving.
#include "tests/screens/clerk.h"
#include "tests/support/expect_holds.h"

using namespace keys;

// The number that tell shows counts the passes of the detail, since SET runs stands in front of
// the options. Moving by arrows or letters starts no pass: "3 once" is still the third, although
// the cursor has walked over several options since "2 stock".
TEST(menus, are_worked_with_arrows_and_letters) {
    const screen_program program(R"(
        FIELD runs PIC 9  FIELD chosen PIC X(8)
        MENU main
        DETAIL
            SET runs += 1
            OPTION "Orders" @ 3,5 HELP "To orders"
                SET chosen = "orders"  DO tell
            OPTION "Old" @ 4,5 HELP "To old"
                SET chosen = "old"  DO tell
            OPTION "S&tock" @ 5,5 HELP "To stock" DEFAULT-BUTTON 1 LOG "stock room"
                SET chosen = "stock"  DO tell
            OPTION "Once" @ 6,5 HELP "To once" WHEN chosen <> "once" LOG
                SET chosen = "once"  DO tell
            OPTION "Secret" @ 7,5 SECURITY 100
            OPTION "Hidden" HIDDEN HOT-KEY 3
            OPTION "Quit" @ 8,5
                EXIT 0
        AFTER
            DISPLAY "not yet" @ 12,1
            BACK-TO-DETAIL
        END-MENU
        PROCEDURE tell DISPLAY runs @ 10,1  DISPLAY chosen @ 10,3 END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("To stock");
    EXPECT_EQ(user.find("Secret").row, -1);
    EXPECT_EQ(user.find("Hidden").row, -1);
    // The cursor begins on Stock, the default button, so one step up is Old.
    press(user, up + enter, "1 old");
    // The two literals are joined to "sht". Neither s nor h may choose anything: Stock answers to
    // the t behind its ampersand, and Secret and Hidden aren't offered. Had one of them run an
    // option, the count would not be 2.
    press(user,
          "sh"
          "t",
          "2 stock");
    press(user, "o", "To once");  // three options have this letter
    // From Once the search for the letter goes on at the top and meets Orders; a capital does as
    // well.
    press(user, "O", "To orders");
    press(user, down + down + down + enter, "3 once");
    // Its WHEN fails as soon as chosen is "once", so the cursor must find another option, which is
    // Stock.
    user.wait_until_gone("Once");
    press(user, enter, "4 stock");
    press(user, cancel, "not yet");
    user.type("q");
    EXPECT_EQ(user.wait_for_end(), 0);

    // What differs from run to run is cut off: the user, a 0 and two pairs of date and time. The
    // menu and the text of the entry are left. Once has LOG without a text and is entered by its
    // name; Old has no LOG and leaves no line.
    const std::string user_and_times = R"(\|[^|]+\|0(\|[ 0-9]+-[A-Z]+-[0-9]+\|[ 0-9:]+){2}\|$)";
    EXPECT_EQ(program.run("sed -E 's/" + user_and_times + "//' \"$TALVEN/lib/menu.log\""),
              "main|stock room\nmain|Once\nmain|stock room\n");
}

TEST(menus, run_an_option_only_when_it_is_confirmed) {
    const screen_program program(R"(
        FIELD runs PIC 9  FIELD refusals PIC 9
        MENU main
            OPTION "Post" @ 3,5
                SET runs += 1
            CONFIRM
                NOT-CONFIRMED SET refusals += 1
                AFTER DISPLAY runs @ 10,1  DISPLAY refusals @ 10,3
            END-CONFIRM
        END-MENU)");
    terminal user = program.start();
    user.wait_for("Post");
    // The section AFTER shows both counters behind a no as well as behind a yes. The no raises
    // refusals alone, the yes then runs alone.
    press(user, "pn\r", "0 1");
    press(user, "py\r", "1 1");
    leave(user);
    // The "; true" lets the command succeed, so that the text can be searched although the menu is
    // refused.
    EXPECT_NE(program.run("zorspl -b 0 main; true").find("Menu OPTION in batched program"),
              std::string::npos);
}

TEST(procedures, enter_the_fields_of_their_loops) {
    const screen_program program(R"(
        FIELD amount PIC 99  FIELD sum1 PIC 999
        PROCEDURE main
            WHILE sum1 < 10
                ACCEPT amount @ 3,5 HELP "Amount?"
                SET sum1 += amount
            END-WHILE
            EXIT sum1
        END-PROCEDURE)");
    terminal user = program.start();
    user.wait_for("Amount?");
    // 4 is below 10 and the loop asks again; 4 + 8 = 12 ends it and becomes the exit code.
    user.type("4\r8\r");
    EXPECT_EQ(user.wait_for_end(), 12);
}

// Where the data is UTF-8, nothing on a screen moves with the bytes of its letters.
TEST(menus, and_what_stands_beside_texts_keep_their_columns_whatever_the_letters) {
    const screen_program program(R"(
        FIELD who PIC X(14)  FIELD owed PIC 999
        PROCEDURE main
            SET who = "Zoë Łódź"  SET owed = 43
            DISPLAY who @ 12,1  DISPLAY owed @ 12,16
            DISPLAY "Łódź" @ 13,1  DISPLAY "|" @ 13,6
            DISPLAY "日本語" @ 14,1  DISPLAY "|" @ 14,11
            DO choose
            DO enter
        END-PROCEDURE
        SCREEN enter DETAIL ACCEPT owed @ 10,20 TITLE "Города" END-SCREEN
        MENU choose
            DETAIL
            OPTION "Жук" @ 3,5  EXIT
            OPTION "Ärger" @ 4,5  EXIT
            OPTION "Öl" @ 6,5  DISPLAY "oil" @ 15,1
            OPTION "注文" @ 5,5  EXIT
        END-MENU)");
    program.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    terminal user = program.start();
    user.wait_for("注 文");  // as the terminal tells it: a wide letter has two columns
    // "Zoë Łódź" has 8 letters in 12 bytes. The number in columns 16 to 18 is " 43", so 8 blanks
    // must stand between name and digits; counted in bytes there would be 4.
    for (const char* line : {"    Жук", "    Ärger", "Zoë Łódź        43", "Łódź |", "日 本 語     |"})
        EXPECT_HOLDS(user.screen(), line);
    press(user, "ö", "oil");
    press(user, "ж", "            Города ");
}

TEST(menus, tell_what_was_said_while_the_user_left_all_screens) {
    screen_program program(R"(FIELD told PIC 9 answer PIC X
        MENU main DETAIL
            OPTION "Ask" @ 4,10 DO ask MESSAGE "Booked"
        AFTER IF told = 0 SET told = 1 MESSAGE "Not yet" BACK-TO-DETAIL END-IF MESSAGE "The end"
        END-MENU
        SCREEN ask ALLOW entry-once DETAIL ACCEPT answer @ 7,10 HELP "One letter" END-SCREEN)");
    terminal user = program.start();
    // Leaving all screens must not swallow messages: they have to come in this order, and the next
    // one is awaited after the answer to the one before.
    const auto expect_messages = [&](const std::string& typed, const std::vector<std::string>& messages) {
        user.type(typed);
        for (const std::string& message : messages) {
            user.wait_for(message);
            answer(user, "OK", enter);
        }
    };
    press(user, "a", "One letter");
    // The first time told is 0, so the section AFTER leads back to the menu; the second time it
    // lets the menu end.
    expect_messages(stop_all, {"Booked", "Not yet"});
    press(user, "a", "One letter");
    expect_messages(stop_all, {"Booked", "The end"});
    EXPECT_EQ(user.wait_for_end(), 0);
}
