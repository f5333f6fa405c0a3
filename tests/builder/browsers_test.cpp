// The browsers of objects and fields, over a dictionary of 30 objects and a user's own.
#include "tests/builder/builder_fixture.h"
#include "tests/support/documentation.h"

namespace {

// Each test types into a builder running in a terminal and judges it by the screen and the enquiry
// it saves. As used here, press types and waits for a text to appear, and leave types and waits
// for one to go, so no key is sent to a screen that isn't there yet.
struct browsers_test : builder_test {
    const std::string objects = "OBJECTS IN DICTIONARY", fields = "FIELDS IN OBJECT";

    // With the four of the order book: a01 to a24, budget, customers, items, notes, order-lines, orders.
    browsers_test() {
        std::string text =
            "FIELD cust-no PIC 9999 cust-name PIC X(20) note PIC X(30)\n"
            "FIELD plan OCCURS 3 PIC S9(7).99\n"
            "OBJECT budget TYPE INDEXED FILE \"budget\" RECORD cust-no cust-name plan END-RECORD\n"
            "KEY IS cust-no UNIQUE KEY IS cust-name cust-no\n"
            "OBJECT notes TYPE TEXT FILE \"notes\" RECORD note END-RECORD\n";
        // Counting from 101 keeps the leading zero: without its first digit, 101 gives "a01" and
        // 124 gives "a24". The 24 objects and the six others make the list longer than one page.
        for (int number = 101; number <= 124; ++number) {
            const std::string name = "a" + std::to_string(number).substr(1);
            text += "OBJECT " + name + " TYPE INDEXED FILE \"" + name +
                    "\" RECORD note END-RECORD KEY IS note UNIQUE\n";
        }
        define(text);
    }

    // The tests look for the word with a line number, such as "About 7.", to see which page of the
    // text is shown.
    void document(documentation_kind kind, const std::string& name, const std::string& word,
                  int lines) const {
        write_documentation(book.directory / "firm", kind, name, word, lines);
    }

    // The letter is the kind of enquiry, "s" for a select or "i" for an insert. Waiting for the
    // title makes sure that the object browser takes the next keys.
    void begin(terminal& user, const std::string& kind) const {
        user.wait_for("(S)elect");
        press(user, kind + keys::enter, objects);
    }
    // Returns once the prompt has gone. The start of a name is enough: "no" finds notes.
    static void find(terminal& user, const std::string& object) {
        press(user, "f", "Object :");
        leave(user, object + keys::enter, "Object :");
    }
    // From the object browser of a new enquiry, past the where editor, to the saved text on one line.
    std::string finish(terminal& user) const {
        leave(user, keys::cancel, objects);
        return saved_without_condition(user);
    }
    // Leaving the editor by cancel gives no condition, so the expected texts have no where in
    // them.
    std::string saved_without_condition(terminal& user) const {
        user.wait_for("WHERE");
        leave(user, keys::cancel, "WHERE");
        return one_line(save(user));
    }
    // Makes each run of blanks and line ends one blank, so the expected texts don't depend on how
    // the builder breaks its lines.
    static std::string one_line(const std::string& text) {
        std::istringstream words(text);
        std::string line;
        for (std::string word; words >> word;) line += (line.empty() ? "" : " ") + word;
        return line;
    }
};

}  // namespace

TEST_F(browsers_test, a_field_that_the_dictionary_has_lost_is_told_once) {
    ASSERT_EQ(open_dict(book.directory / "firm", false), 0);
    ASSERT_EQ(read_field(0, "town"), 0);
    // Takes the field away while customers still lists it, which no tool would allow. The
    // dictionary is closed before the builder starts and opens it for itself.
    ASSERT_EQ(del_dict(dictionary_files[field_file], 0), 0);
    close_dict();
    terminal user = open("select cust-name from customers\n");
    user.wait_for("corrupt for object customers");
    press(user, keys::enter, main_screen);
    // Opening the fields must show them directly: the message, once answered, doesn't come back.
    press(user, "s", "cust-no");
}

TEST_F(browsers_test, show_pages_keys_documentation_and_both_dictionaries) {
    define("FIELD remark PIC X(9) OBJECT personal TYPE TEXT FILE \"personal\" RECORD remark END-RECORD",
           "mine");
    environment["ZORUSRDICT"] = "mine";
    document(documentation_kind::object, "budget", "About", 15);
    document(documentation_kind::validations, "plan", "Rule", 1);
    terminal user = open("");
    begin(user, "s");
    user.wait_for("a24");
    EXPECT_EQ(user.find("a24"), (terminal::position{13, 42}));
    // The first page has just the arrow to the right and the last, two pages on, just the one to
    // the left.
    EXPECT_EQ(user.text(0, 69, 10), "       -->");
    press(user, keys::right + keys::right, "orders");
    EXPECT_EQ(user.text(0, 69, 10), " <--      ");

    press(user, "d", "About 7.");
    press(user, keys::enter, "About 14.");
    press(user, keys::enter, "About 15.");
    user.wait_until_gone("About 14.");
    leave(user, keys::enter, "About");
    press(user, "k", "Index no.");
    // The first key is cust-no alone and unique, the second begins with cust-name and isn't.
    user.wait_for("1      Y            1   cust-no");
    press(user, keys::enter, "2      N            2   cust-name");
    leave(user, keys::enter, "Index no.");
    press(user, keys::help, "Default File Name:   budget");
    find(user, "no");
    user.wait_for("Default File Name:   notes");
    // notes is a text file without a key or documentation, so both requests must end in a message.
    press(user, "k", "Object does not have keys");
    press(user, "d", "No documentation for object");

    find(user, "budget");
    press(user, keys::enter, "Select all fields ?");
    press(user, "n", "plan[3]");
    press(user, keys::up + "v", "Rule 1.");
    leave(user, keys::enter, "Rule 1.");
    press(user, "d", "No documentation for field");
    // The picture S9(7).99 has seven digits before the point and two after it: nine in all, two of
    // them decimals. The 3 comes from OCCURS.
    press(user, keys::help, "Numeric    9        2       Y      3");
    press(user, keys::enter, "*   plan[3]");
    press(user, "o", "* budget");

    // Goes on to the user's own dictionary. What was chosen in the firm's must be kept, as the
    // saved enquiry takes fields from both.
    press(user, "n", "personal");
    user.wait_for("- mine");
    press(user, keys::enter, "Select all fields ?");
    user.type("y");
    // The array is saved under its plain name, though the star was awaited at plan[3].
    EXPECT_EQ(saved_without_condition(user), "select plan remark from budget personal format is lst");
}

TEST_F(browsers_test, an_object_without_a_selected_field_leaves_the_enquiry) {
    terminal user = open("");
    begin(user, "s");
    // In items a field is chosen and then given back, so no field of it remains. In customers the
    // second one, cust-name, stays chosen. Only that object may appear in the saved text.
    for (const auto& [object, typed] : {std::pair{"items", keys::enter + keys::up + keys::enter},
                                        {"customers", keys::down + keys::enter}}) {
        find(user, object);
        press(user, keys::enter, "Select all fields ?");
        press(user, "n", fields);
        press(user, typed + keys::cancel, objects);
    }
    EXPECT_EQ(finish(user), "select cust-name from customers format is lst");
}

TEST_F(browsers_test, an_insert_takes_the_fields_of_the_same_name_from_another_object) {
    terminal user = open("");
    begin(user, "i");
    find(user, "budget");
    press(user, keys::enter, "plan[2]");
    press(user, "c", "(C/I)?");
    press(user, "c\r", "Dummy field name");
    // Entering no name accepts the one offered, which the saved text shows as temp-field-1.
    press(user, keys::enter, "Calculation wizard");
    leave(user, "n", "Calculation wizard");
    leave(user, "cust-no + 100\r", "(C/I)?");
    press(user, keys::enter + keys::cancel, objects);  // the target's own cust-name, replaced below
    find(user, "customers");
    press(user, keys::enter, "town");
    leave(user, keys::down + keys::enter + keys::up + keys::enter + "    ", fields);  // blanks pass the rest
    // The two lists must match in number and order: the calculation fills cust-no, and the name of
    // customers fills cust-name.
    EXPECT_EQ(saved_without_condition(user),
              "insert into budget ( cust-no cust-name ) select temp-field-1 = cust-no + 100 cust-name "
              "from customers");
}

TEST_F(browsers_test, an_update_takes_fields_of_one_object_only) {
    terminal user = open("update items set stock = 0\n");
    user.wait_for(main_screen);
    press(user, "s", "New-Object");
    press(user, "o", objects);
    find(user, "budget");
    // The fields of another object may be looked at. Only choosing one is refused, with a message
    // that names the object being updated.
    press(user, keys::enter, "plan[3]");
    press(user, keys::enter, "You must select fields from 'items'");
}

TEST_F(browsers_test, an_enquiry_that_has_lost_its_last_field_is_given_up_only_with_yes) {
    const std::string enquiry = "select cust-no from customers where cust-no > 1\n";
    terminal user = open(enquiry);
    user.wait_for(main_screen);
    press(user, "s", "New-Object");
    press(user, "o", objects);
    find(user, "customers");
    press(user, keys::enter, "*   cust-no");
    // Enter on a field with a star takes the star away, which leaves the enquiry without any
    // field.
    press(user, keys::enter + keys::cancel, objects);
    press(user, keys::cancel, "no object selected");
    press(user, keys::enter, "Save changes ?");
    user.type("n");
    // The file is read only after the builder has ended, so a late write couldn't go unnoticed.
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(file(), enquiry);
}

TEST_F(browsers_test, a_star_that_is_spelt_out_keeps_the_names_that_join) {
    terminal user = open("select * from customers orders where cust-no > 0\n");
    user.wait_for(main_screen);
    press(user, "s", "New-Object");
    press(user, "o", objects);
    find(user, "customers");
    press(user, keys::enter, "town");
    // Takes out cust-name, the second field, so the star can no longer stand for the list and must
    // be written as single names.
    press(user, keys::down + keys::enter + keys::cancel, objects);
    leave(user, keys::cancel, objects);
    leave(user, keys::cancel, "New-Object");
    const std::string saved = one_line(save(user));
    // Checks just the fields of customers; those of orders follow in the same list.
    EXPECT_TRUE(saved.starts_with("select cust-no town ")) << saved;
    // The text alone doesn't show whether the two objects still join, so the saved enquiry is also
    // run.
    run_enquiry("-b -h page.html test");
}

TEST_F(browsers_test, two_aliases_of_one_object_are_told_apart) {
    terminal user = open("select cust-name from customers\n");
    user.wait_for(main_screen);
    press(user, "s", "New-Object");
    press(user, "a", "assign the aliases");
    find(user, "orders");
    press(user, keys::enter, "Alias for orders");
    // The first alias is good and the second isn't a name, so the form has to stay open with its
    // message.
    press(user, "cearly\r1 2" + keys::finish, "Invalid name '1 2'");
    leave(user, keys::enter, "Invalid name");
    // The empty first answer keeps early, and only the second alias is typed again.
    press(user, "c\rlate" + keys::finish, "alias is modified");
    leave(user, keys::enter, "Alias for");
    leave(user, keys::cancel, objects);

    user.wait_for("late");
    press(user, keys::left + keys::down + keys::right + keys::enter, "Ask for Calculation");
    leave(user, "n\ry\r\r", "Ask for Calculation");
    press(user, keys::left + keys::down + keys::right + keys::down + keys::enter, "Ask for Calculation");
    // Answering "y" gives the field a name of its own, later-on. The "n" for the field before
    // leaves it as plain early.order-no.
    leave(user, "y\ry\rlater-on\r\r", "Ask for Calculation");
    leave(user, keys::cancel, "New-Object");
    EXPECT_EQ(one_line(save(user)),
              "select cust-name early.order-no later-on = late.ordered-on "
              "from customers early = orders late = orders format is lst");
}

TEST_F(browsers_test, a_workstation_client_clicks_and_scrolls) {
    // Twenty files, new10 to new29, are more than the list shows at once: new29 appears only after
    // scrolling.
    for (int number = 10; number < 30; ++number) book.write_file("new" + std::to_string(number) + ".enq", "");
    environment["TALVEN"] = book.installation;
    environment["TMPDIR"] = book.temporaries;
    // Started through env, which changes to the directory of the enquiries for the builder alone,
    // not for the test.
    scripted_client user({"env", "-C", book.directory, book.installation / "bin/zorenq"},
                         {.environment = environment});
    user.wait_for("new24.enq");
    user.reply("t4S");  // a page down on the scroll bar
    user.wait_for("new29.enq");
    // After the scrolling this row holds new26.enq, the file that is read at the end.
    user.point(client_mouse::double_click, 6, 5);
    user.wait_for("(S)elect");
    user.enter("s");
    user.wait_for("a24");
    // Texts on the screen are clicked like buttons, in place of the arrow keys and letters of the
    // terminal tests.
    user.click("-->");
    user.wait_for("orders");
    user.point(client_mouse::click, 4, 5);
    user.click("Select");
    user.wait_for("Select all fields ?");
    user.click("No");
    user.wait_for("item-name");
    // The row clicked before for the object items now belongs to its list of fields, where it is
    // price.
    user.point(client_mouse::double_click, 4, 5);
    user.press(client_keys::cancel);
    user.wait_for(objects);
    user.press(client_keys::cancel);
    user.wait_for("WHERE");
    user.press(client_keys::cancel);
    user.wait_for(main_screen);
    user.press(client_keys::cancel);
    user.click("Yes");
    // The list of enquiries comes back when the builder has finished with the file, so it can be
    // read then.
    user.wait_for("Queries in:");
    EXPECT_EQ(one_line(file("new26.enq")), "select price from items format is lst");
}
