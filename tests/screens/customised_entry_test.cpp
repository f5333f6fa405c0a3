// What a customisation changes while a clerk works: values, defaults, triggers on fields, and added modes.
#include "tests/screens/clerk.h"

using namespace keys;

// The screen that most tests customise. Because town is in upper case, a given "Bonn" is stored as
// BONN.
const std::string form = R"(
    SCREEN main PRIMARY cust DETAIL
        ACCEPT code @ 2,10 HELP "Code?"  ACCEPT town @ 3,10 UPPER-CASE  ACCEPT credit @ 4,10
        CONFIRM AUTO END-CONFIRM
    END-SCREEN)";

// An entry is its kind and its properties.
static terminal start_with(const customers& shop, std::initializer_list<std::vector<std::string>> entries,
                           std::map<std::string, std::string> environment = {}) {
    // Builds one block for screen main with a nested block for each entry. An entry needs at least
    // its kind, as entry[0] is read unchecked.
    std::string text = "screen main\n{\n";
    for (const auto& entry : entries) {
        text += entry[0] + "\n{\n";
        for (std::size_t i = 1; i < entry.size(); ++i) text += entry[i] + "\n";
        text += "}\n";
    }
    shop.write_file("main.pcs", text + "}\n");
    // Points the program at the directory where main.pcs was just written; without it the
    // customisation might not be found.
    environment["ZORPCSPATH"] = shop.directory;
    return shop.start("main", {.environment = std::move(environment)});
}

TEST(customised_entry, lists_and_defaults_hold_for_new_records) {
    const customers shop(0, form);
    terminal user =
        start_with(shop, {{"accept", "name = code", "allowed = 1#5, 77"},
                          {"accept", "name = town", "disallowed = 'O''HARE', A#C", "default = 'Ulm'"},
                          {"accept", "name = credit", "default = code", "suppress = true"}});
    user.wait_for("Entry");
    expect_message(user, "e6\r", "Allowed: 1->5, 77");
    // The clerk's text is in upper case when it is compared: O'HARE is the listed name, whose
    // quote is doubled in the list, and BONN lies between A and C.
    for (const char* typed : {"5\ro'hare\r", "bonn\r"}) expect_message(user, typed, "OK");
    // Enter alone takes the default, stored as ULM. The suppressed credit is never asked for and
    // takes the code, so the records get 5 and 77.
    press(user, "\r77\rkiel\r" + cancel, "Enter values");
    leave(user);
    EXPECT_EQ(shop.stored(), "  5 ULM       5\n 77 KIEL     77\n");
}

TEST(customised_entry, lists_hold_what_their_fields_do) {
    const customers shop(0, R"(
        FIELD begins TYPE DATE-TIME  due TYPE DATE
        SCREEN main ALLOW entry-once DETAIL
            ACCEPT begins @ 2,10 TITLE "Begins"  ACCEPT credit @ 3,10  ACCEPT due @ 4,10
            CONFIRM AUTO END-CONFIRM
        END-SCREEN)");
    // The first list is sound and refuses 18:00, which is past its end at 17:00. The other two
    // can't be read: "1 to 12" doesn't use the # of a range, and there is no 30 February.
    terminal user = start_with(shop, {{"accept", "name = begins", "allowed = 5/5/2026 08:00#5/5/2026 17:00"},
                                      {"accept", "name = credit", "allowed = 1 to 12"},
                                      {"accept", "name = due", "allowed = 1/2/2026#30/2/2026"}});
    user.wait_for("Begins");
    press(user, "5/5/2026 18:00\r", "OK");
    const std::string invalid = "Invalid custom allowed/disallowed list";
    press(user, enter + "5/5/2026 09:30\r5\r", invalid);
    user.type(enter);
    user.wait_until_gone(invalid);
    press(user, "5/2/2026\r", invalid);
}

TEST(customised_entry, triggers_give_values_and_refuse_them) {
    customers shop(2, form);
    shop.compile("pick", "PROCEDURE main RETURNING picked PIC 99 SET picked = 20 END-PROCEDURE");
    shop.compile("home", R"(
        PROCEDURE main PARAMETERS code PIC 999 RETURNING place PIC X(4)
            IF code <> 30 EXIT 3 END-IF
            SET place = "Bonn"
        END-PROCEDURE)");
    // Three kinds of trigger: pick gives a value on the help key, home gets the code and gives a
    // town, and a shell command judges the credit by its status. In that command credit stands for
    // the field's value, while the quoted words are passed as they are.
    terminal user = start_with(
        shop,
        {{"trigger", "name = code", "trigger_point = on_help", "type = talven", "run = pick"},
         {"trigger", "name = town", "trigger_point = before_accept", "type = talven", "run = home code"},
         {"trigger", "name = credit", "trigger_point = after_accept", "type = command_with_status",
          "run = test credit '-lt' '50'"}});
    const auto on_row = [&](int row, const std::string& shown) {
        user.wait_until([&] { return user.line(row).ends_with(shown) && user.cursor().row == row; }, shown);
    };
    user.wait_for("town10");
    user.type("f" + help);
    on_row(1, "20");
    press(user, enter, "town20");
    user.type("e30\r");
    on_row(2, "Bonn");
    // Enter takes the offered Bonn. Then 60 fails the test for less than 50, and 7 passes.
    user.type("\r60" + finish + "7\r");  // the refused value takes the finish key with it
    user.wait_for("Code?");
    press(user, "40\r\r8\r" + cancel, "Enter values");  // for which the trigger has no answer
    leave(user);
    // For code 40 home ends with status 3, so the town stays empty and the clerk can still
    // complete the record.
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 20 town20    5\n 30 BONN      7\n 40           8\n");
}

TEST(customised_entry, a_trigger_s_answer_that_is_too_long_ends_in_a_whole_letter) {
    customers shop(0, form);
    shop.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    // P takes one byte and each Greek letter two. The field holds eight: four letters make seven
    // bytes, and a fifth would need nine, so the answer ends after the fourth instead of in half a
    // letter.
    shop.compile("home", "PROCEDURE main RETURNING place PIC X(20) SET place = 'PΑΘΗΝΑ' END-PROCEDURE");
    terminal user = start_with(
        shop, {{"trigger", "name = town", "trigger_point = before_accept", "type = talven", "run = home"}});
    user.wait_for("Entry");
    press(user, "e30\r", "PΑΘΗ");
    press(user, "\r7\r" + cancel, "Enter values");
    leave(user);
    EXPECT_EQ(shop.stored(), " 30 PΑΘΗ   7\n");
}

TEST(customised_entry, the_finish_key_takes_what_a_help_trigger_has_given) {
    customers shop(2, form);
    shop.compile("pick", "PROCEDURE main RETURNING picked PIC 99 SET picked = 20 END-PROCEDURE");
    terminal user = start_with(
        shop, {{"trigger", "name = code", "trigger_point = on_help", "type = talven", "run = pick"},
               {"trigger", "name = credit", "trigger_point = on_help", "type = talven", "run = pick"}});
    // The same trigger serves both fields, so 20 is a code in the search and a credit in the other
    // modes. Each time the finish key must take the value without an Enter before it.
    user.wait_for("town10");
    press(user, "f" + help, " 20");
    press(user, finish, "town20");
    press(user, "c", "Code?");
    press(user, "\r\r" + help, "          20");
    press(user, finish, "Correct values");
    press(user, "e30\rulm\r" + help, "          20");
    press(user, finish, "Code?");
    press(user, cancel, "Enter values");
    leave(user);
    // Record 10 was on the screen but not corrected and keeps its 5. Records 20 and 30 have the
    // credit that the trigger gave.
    EXPECT_EQ(shop.stored(), " 10 town10    5\n 20 town20   20\n 30 ULM      20\n");
}

TEST(customised_entry, find_goes_on_with_the_first_record_that_a_filter_lets_through) {
    const customers shop(5, form);
    terminal user = start_with(shop, {{"accept", "name = code", "filter = !in,20,30"}});
    user.wait_for("town10");
    // 20 and 30 are hidden, so a search for 20 that ends with the finish key goes on to 40. With
    // Enter the code itself is wanted, and 30 is not found.
    press(user, "f20" + finish, "town40");
    press(user, "f30\r", "not found");
}

TEST(customised_entry, a_filter_hides_what_stands_at_the_end_of_a_long_list) {
    const customers shop(3, form);
    std::string values;
    // 200 codes of three digits with their commas make 800 characters before the two that matter.
    // If the list were cut short, 10 would show instead of 30.
    for (int code = 100; code < 300; ++code) values += std::to_string(code) + ',';
    terminal user = start_with(shop, {{"accept", "name = code", "filter = !in," + values + "10,20"}});
    user.wait_for("town30");
}

// "mar" is November there, and the fields show two digits of the year.
TEST(customised_entry, dates_reach_triggers_and_come_back_whatever_the_months_are_called) {
    customers shop(0, R"(
        FIELD due TYPE DATE  later TYPE DATE  paid TYPE DATE-TIME
        SCREEN main ALLOW entry-once DETAIL
            ACCEPT due @ 2,10 PIC 'dd/mm/yy' HELP "Due?"  ACCEPT later @ 3,10 PIC 'dd/mm/yy' HELP "Later?"
            ACCEPT paid @ 4,10 HELP "Paid?"
            CONFIRM AUTO CONFIRMED MESSAGE "due " due ", " later ", paid " paid END-CONFIRM
        END-SCREEN)");
    shop.compile("add", R"(
        PROCEDURE main PARAMETERS a TYPE DATE  b PIC 999  RETURNING c TYPE DATE
            SET c = a + b
        END-PROCEDURE)");
    shop.compile("noon", R"(
        PROCEDURE main RETURNING stamp TYPE DATE-TIME SET stamp = {ts '2024-03-05 12:00:00'} END-PROCEDURE)");
    // The due date is 5 November 2023. With 121 days added, across the leap day of 2024, it
    // becomes 5 March 2024. Had "mar" been read as March on the way to the trigger, the result
    // would fall in July 2023.
    terminal user = start_with(
        shop,
        {{"trigger", "name = later", "trigger_point = before_accept", "type = talven", "run = add due '121'"},
         {"trigger", "name = paid", "trigger_point = on_help", "type = talven", "run = noon"}},
        {{"ZORMONTHS",
          "tammikuu,helmikuu,maaliskuu,huhtikuu,toukokuu,kesakuu,heinakuu,elokuu,syyskuu,"
          "lokakuu,marraskuu,joulukuu"}});
    press(user, "", "Due?");
    press(user, "5/11/2023\r", "Later?");
    press(user, enter, "Paid?");
    press(user, help, "2024 12");
    // November appears as "mar" and March as "maa", after the first letters of marraskuu and
    // maaliskuu.
    press(user, enter, "due 05-mar-2023, 05-maa-2024, paid 05-maa-2024 12:00:00");
}

TEST(customised_entry, an_added_mode_runs_its_trigger_and_shows_what_that_has_changed) {
    customers shop(1, form);
    shop.compile("move", customer_file + R"(
        PROCEDURE main  GET cust FIRST LOCK  SET town = "moved"  UPDATE cust END-PROCEDURE)");
    terminal user = start_with(
        shop, {{"mode", "name = move", "text = Move", "add = true"},
               {"mode", "name = remove", "suppress = true"},
               {"trigger", "name = move", "trigger_point = confirmed", "type = talven", "run = move"}});
    // The bar shows both changes: Move is added at the end, and the suppressed remove mode is
    // absent.
    user.wait_for("Find Entry Correct Move");
    // The trigger changes the file and not the screen, so "moved" appears only if the record is
    // read again afterwards.
    press(user, "m", "moved");
    leave(user);
}

TEST(customised_entry, a_batch_run_starts_its_triggers_whatever_their_names) {
    customers shop(0, "PROCEDURE main MESSAGE \"shop\" END-PROCEDURE");
    shop.compile("100", "PROCEDURE main MESSAGE \"trigger\" END-PROCEDURE");
    // Written by hand because start_with() makes entries for a screen and opens a terminal, while
    // this customises a procedure and runs in batch.
    shop.write_file("main.pcs", R"(procedure main
        {
        trigger
        {
        trigger_point = screen_load
        type = talven
        run = 100
        }
        })");
    // The order matters: the screen_load trigger speaks before the procedure's own message. Its
    // name is all digits and must still be taken as a program to run.
    EXPECT_EQ(shop.run("ZORPCSPATH=. zorspl -b 0 main"), "trigger\nshop\n");
}
