// 4GL programs at the workstation client: controls, lists, children, and a client that is too old or gone.
#include <algorithm>

#include "tests/screens/clerk.h"
#include "tests/support/scripted_client.h"

using texts = std::vector<std::string>;

TEST(at_client, a_form_stores_what_was_clicked) {
    const customers shop(0, R"(
        FIELD paid PIC X  FIELD way PIC X(4)
        SCREEN main PRIMARY cust FORM-ENTRY ALLOW entry-once DETAIL
            ACCEPT code @ 2,10
            CHECK-BOX paid @ 3,10 TITLE "Paid"
            ACCEPT credit @ 4,10 WHEN paid = "Y" SHOW-VALUE DEFAULT 20
            RADIO-BUTTON way @ 5,10 "rail" TITLE "Rail" "sea" TITLE "Sea"
            OPTION "More" @ 9,10  SET credit += 1  REFRESH credit END-OPTION
            CONFIRM BEFORE SET town = concat(paid, way) END-CONFIRM
        END-SCREEN)");
    scripted_client user(shop);
    // Only credit has a WHEN condition, so a greyed input can be no other field. The window is
    // read anew at each call.
    const auto credit_is_greyed = [&] {
        return std::ranges::any_of(user.window().fields, [](auto& one) {
            return one.second.type == client_field::input && one.second.greyed();
        });
    };
    EXPECT_TRUE(credit_is_greyed());
    // The check box stores "Y" in paid, which fulfils the condition of credit and opens it for
    // input.
    user.enter_and_click("7", "Paid");
    EXPECT_TRUE(user.field("Paid").checked());
    EXPECT_FALSE(credit_is_greyed());
    user.click("Paid");
    EXPECT_FALSE(user.field("Paid").checked());
    EXPECT_TRUE(credit_is_greyed());
    // The box takes a typed "y" as well as a click. The tab then moves on to credit, which is open
    // again, and 30 replaces its default of 20.
    user.press("y");
    user.press(client_keys::tab);
    user.enter("30");
    user.click("Sea");
    EXPECT_TRUE(user.field("Sea").checked());
    EXPECT_FALSE(user.field("Rail").checked());
    // The option works on the value just typed and makes 31 of 30.
    user.click("More");
    user.click("OK");
    EXPECT_EQ(user.wait_for_end(), 0);
    // The town is put together at the confirmation from "Y" and "sea", so the record proves that
    // both controls reached their fields, and 31 that the option did.
    EXPECT_EQ(shop.stored(), "  7 Ysea     31\n");
}

TEST(at_client, a_help_screen_scrolls_and_returns_the_picked_row) {
    const customers shop(4, R"(
        FIELD who PIC 999
        PROCEDURE main
            ACCEPT who @ 3,3 LOOK-UP cust HELP-SCREEN PRIMARY cust SHOWING code town USING code OCCURS 2
            MESSAGE "<" who ">"
        END-PROCEDURE)");
    scripted_client user(shop);
    user.press(client_keys::help);
    EXPECT_EQ(user.grid_rows(), (texts{"10|town10", "20|town20"}));
    // Two rows fit. The first step goes to the second row, 20, and the next scrolls the list by
    // one, so that 20 and 30 are shown with 30 current.
    for (int i = 0; i < 2; i++) user.press(client_keys::down);
    EXPECT_EQ(user.grid_rows(), (texts{"20|town20", "30|town30"}));
    user.click("Select");
    EXPECT_EQ(user.current_field().text, "30");
    // Select only puts the value into the field. It takes Enter to end the ACCEPT and reach the
    // message.
    user.press(client_keys::enter);
    user.wait_for("< 30>");
}

TEST(at_client, a_child_process_has_the_line_and_gives_it_back) {
    screen_program site(R"(FIELD n PIC 99
        PROCEDURE main DISPLAY "caller" @ 2,1 CALL "child" EXTERNAL RETURNING n MESSAGE "got " n END-PROCEDURE)");
    site.compile("child", R"(PROCEDURE main RETURNING n PIC 99 ACCEPT n @ 3,3 END-PROCEDURE)");
    scripted_client user(site);
    // The child's ACCEPT takes this number from the line it shares with the caller, and RETURNING
    // carries it back into the caller's n.
    user.enter("42");
    user.wait_for("got 42");
    user.click("OK");
    EXPECT_EQ(user.wait_for_end(), 0);
    std::string life;
    // Each process message is noted with a mark for its P number: 0 for none, nothing for the
    // caller, a star for another process. The expected text reads as follows: the caller announces
    // itself, lets go of the client with 0, the child announces itself and leaves, and the caller
    // announces itself again before its own end.
    for (const client_message& message : user.messages)
        if (message.command[0] == 'p')
            life += message.command + (message['P'] == 0                       ? "0 "
                                       : message['P'] == user.messages[0]['P'] ? " "
                                                                               : "* ");
    EXPECT_EQ(life, "pi pi0 pi* pd* pi pd ");
}

TEST(at_client, an_external_command_runs_on_the_workstation) {
    const screen_program site(R"(
        PROCEDURE main
            COMMAND "edit.exe" PARAMETERS "a b" HOME "C:/work" EXTERNAL
            MESSAGE "status " str(exit-status)
        END-PROCEDURE)");
    // The digit is what the workstation answers when told to start the program. 3 stands for
    // success here, 1 for a program that can't be run and 2 for a directory that can't be entered.
    for (const auto& [answer, shown] :
         {std::pair('3', "status 0"), std::pair('1', "Can't execute 'edit.exe'"),
          std::pair('2', "COULD NOT CHDIR TO 'C:/work'")}) {
        scripted_client user(site);
        user.task_answer = answer;
        user.wait_for(shown);
        // The task is the same whatever the answer, and there is just one, so a failed start is
        // not tried again.
        EXPECT_EQ(user.tasks, texts{"w;C:/work;edit.exe \"a b\""});
    }
}

// It would log in at the server with its user's password.
TEST(at_client, a_picture_that_a_record_names_comes_from_no_foreign_server) {
    const screen_program program(R"(
        FIELD photo PIC X(30)  FIELD k PIC X
        PROCEDURE main
            SET photo = "\\\\ann\\share\\p.png"    DISPLAY BITMAP photo @ 2,2 TO @ 3,3
            SET photo = "//Firm/parts/p.png"         DISPLAY BITMAP photo @ 4,2 TO @ 5,3
            SET photo = "C:/parts/p.png"             DISPLAY BITMAP photo @ 6,2 TO @ 7,3
            SET photo = "//dev/null"                 DISPLAY BITMAP photo @ 10,2 TO @ 11,3  // it is here, too
            DISPLAY BITMAP "//press/logo.png" @ 8,2 TO @ 9,3
            SET photo = concat("C:p", chr(9), "f,//ann/p.png")  // on a button: two pictures
            DISPLAY BITMAP photo @ 12,2 TO @ 13,3
            ACCEPT k @ 1,1
        END-PROCEDURE)");
    // Two servers are allowed. "//Firm" matches "firm" in spite of its capital, while "ann" is on
    // no list.
    scripted_client user(program, "main", {.environment = {{"ZORPICTURESERVERS", "office:firm"}}});
    user.request();
    std::vector<std::string> shown;
    for (const client_message& one : user.messages)
        if (const std::size_t at = one.raw.find(";f,"); at != one.raw.npos)
            shown.push_back(one.raw.substr(at + 3));
    // Three of the six pictures go out: the one from an allowed server, the one on a local drive,
    // and the one whose path is a constant in the program. That last one needs no entry in the
    // list, because no record can have supplied it.
    EXPECT_EQ(shown, (texts{"//Firm/parts/p.png", "C:/parts/p.png", "//press/logo.png"}));

    // In a button's text a tab separates the label from its pictures. A tab that comes from data
    // must therefore go out as a blank, which leaves all of it as label.
    const screen_program menu(R"(
        FIELD button-text PIC X(30)
        MENU main BEFORE SET button-text = concat("Ann", chr(9), "f,//ann/p.png") DETAIL
            OPTION button-text @ 3,5 TO @ 4,30 MESSAGE "x"
        END-MENU)");
    scripted_client clerk(menu);
    clerk.request();
    std::string sent;
    for (const client_message& one : clerk.messages) sent += one.raw;
    EXPECT_NE(sent.find("Ann f,//ann/p.png"), sent.npos);
    EXPECT_EQ(sent.find("\tf,"), sent.npos);
}

TEST(at_client, a_client_that_is_too_old_is_told_so_on_a_character_screen) {
    const screen_program site(R"(PROCEDURE main MESSAGE "never" END-PROCEDURE)");
    for (const bool with_setup : {false, true}) {
        // 3.9 lies below the minimum of 4.0, so the program must never get as far as its own
        // message.
        scripted_client user(site, "main",
                             {"3.9V", {{"ZORCLIENT_SETUP", with_setup ? "S:\\setup.exe" : ""}}});
        // These texts are looked for on the character screen, not among the client messages, and a
        // plain return answers them, since the client protocol has already been closed.
        const auto answer = [&](const std::string& text) {
            user.wait_until([&] { return user.line.find(text).row >= 0; }, text);
            user.line.type("\r");
        };
        answer("NOTE: The version of ZORCLIENT is too old (please update)!");
        EXPECT_EQ(user.messages.back().command, "pd");
        answer("The minimum supported version is: 4.000000");
        // With a setup program there is one more question. The bare return accepts it, the setup
        // is started as a task, and the program ends with 0 instead of 255.
        if (with_setup) answer("Run the ZORCLIENT setup program?");
        answer(with_setup ? "Please logout and exit ZORCLIENT" : "Unable to continue - Aborting!");
        EXPECT_EQ(user.wait_for_end(), with_setup ? 0 : 255);
        EXPECT_EQ(user.tasks, with_setup ? texts{";;S:\\setup.exe"} : texts{});
        EXPECT_TRUE(user.line.echoes());
    }
}

// Through a pipe no hang-up tells the program.
TEST(at_client, the_end_of_input_undoes_the_open_transaction) {
    const customers shop(1, R"(
        PROCEDURE main
            TRANSACTION BEGIN
            GET cust FIRST LOCK  SET credit = 99  UPDATE cust
            MESSAGE "updated"
            TRANSACTION COMMIT
        END-PROCEDURE)");
    // The input holds nothing but the client's version, so it ends while "updated" waits for a
    // click. "|| true" keeps the program's failure status from counting against the shell line.
    const std::string sent =
        shop.run(R"(printf '\33nv6.5V\r' | ZORTERM=ZorClient DISPLAY= zorspl main || true)");
    EXPECT_NE(sent.find(";updated\r"), sent.npos);
    // The old credit of 5, not 99, shows that the update was undone.
    EXPECT_EQ(shop.stored(), " 10 town10    5\n");
}

TEST(at_client, a_wait_ends_with_its_time_out) {
    const screen_program site(R"(FIELD n PIC 99
        PROCEDURE main ACCEPT n @ 3,3 TIMEOUT 1 ON ERROR MESSAGE "late" END-ON END-PROCEDURE)");
    scripted_client user(site);
    // "ib" is the wait for a button. The ACCEPT waits for a field instead, so this request can
    // only come from the message after the time-out.
    user.wait_until([&] { return !user.messages.empty() && user.messages.back().command == "ib"; },
                    "a message");
    user.wait_for("late");
}
