// Whole enquiries as a clerk makes them: from an empty folder through menus and wizards, and then executed.
#include "tests/builder/builder_fixture.h"

using namespace keys;

namespace {

// The walks call these in a fixed order: add starts at the list of files and stops at the
// dictionary's objects, type_condition needs the WHERE screen, and save_and_execute goes back
// through the list before it runs the file.
struct builder_walk : builder_test {
    static void add(terminal& user, const std::string& name, const std::string& kind) {
        user.wait_for("Queries in:");
        press(user, "a", "Name of file to add");
        // The second return accepts that no such file exists yet; the comment and the kind of
        // enquiry follow.
        press(user, name + "\r\rMade from menus\r", "(S)elect");
        press(user, kind + enter, "OBJECTS IN DICTIONARY");
    }
    static void type_condition(terminal& user, const std::string& condition) {
        user.wait_for("WHERE CONDITION");
        press(user, "c" + condition + finish + "a", main_screen);
    }
    static void save_and_execute(terminal& user) {
        press(user, cancel, "Save changes ?");
        press(user, "y", "Queries in:");
        // No text is awaited here because what a run shows first differs: a join message, an input
        // prompt or the warning before a change.
        user.type("x");
    }
    static void confirm_change(terminal& user) {
        user.wait_for("WARNING: this will");
        press(user, enter, "Do you wish to continue?");
        press(user, "y", "records tested");
        user.wait_for("OK");
        press(user, enter, "Queries in:");
    }
    std::string rows(const std::string& statement) const {
        book.write_file("rows.enq", statement + "\n");
        // The enquiry is removed by the same command, so that the folder's list keeps only what
        // the walk made.
        return run_enquiry("-e rows | tr -d '\\r'; rm rows.enq");
    }
};

}  // namespace

TEST_F(builder_walk, a_list_of_two_objects_with_a_calculation_a_condition_and_totals) {
    terminal user = start();
    add(user, "big", "s");
    press(user, down + down + enter, "Select all fields ?");
    press(user, "n" + enter + down + enter + enter, "*   quantity");
    press(user, cancel + up + enter, "Select all fields ?");
    press(user, "n" + down + down + enter, "*   price");

    press(user, cancel + "cworth\r\r", "Calculation wizard ?");
    press(user, "ynef" + down + enter + "omf" + down + down + enter, "quantity * price");
    press(user, "e" + cancel, "WHERE CONDITION");
    press(user, "w" + down + down + "nrrv2\r", "> 2");
    press(user, "a", main_screen);

    press(user, "o" + enter, "Ascend");
    press(user, "a" + cancel + right + right + "m", "Field : worth");
    press(user, "c\r\r\r\r\ry\ry\r", "Subtotal on worth");
    press(user, enter + cancel, "With break on: order-no");
    press(user, "n\rrt", "TITLE LINES");
    press(user, "c\"Larger quantities\"" + finish + "w", "REPORT WIDTH");
    leave(user, "c78\r" + cancel, "REPORT WIDTH");

    save_and_execute(user);
    user.wait_for("Auto join of 'item-no'");
    press(user, enter, "View or Spool?");
    press(user, "v", "Larger quantities");
    // The total takes in the other figures, so it is awaited first: 50.00 and 29.00 make 79.00,
    // and with 59.40 and 72.50 that is 210.90.
    user.wait_for("210.90");
    for (const char* value : {"50.00", "29.00", "79.00", "59.40", "72.50"})
        EXPECT_GE(user.find(value).row, 0) << value << user.screen();
}

TEST_F(builder_walk, an_update_with_an_input_changes_its_records) {
    terminal user = start();
    add(user, "change", "u");
    press(user, down + enter + down + down + enter, "(C/I)?");
    press(user, "i\rn\rNew price\r", "*   price");
    user.type(cancel + cancel);
    type_condition(user, "item-no = \"N-100\"");
    save_and_execute(user);
    user.wait_for("New price");
    user.type("8\r");
    confirm_change(user);
    // The 8 typed at the run's prompt comes back as 8.00 in one row of four, as the condition on a
    // single item-no demands.
    EXPECT_EQ(rows("select price from items"), "12.50\n149.00\n8.00\n9.90\n");
}

TEST_F(builder_walk, an_insert_and_a_delete_change_their_records) {
    terminal user = start();
    add(user, "copy", "i");
    press(user, enter + "c", "(C/I)?");
    press(user, "\r\r", "Calculation wizard ?");
    // The 1000 gives the copy a number of its own, 1002 becoming 2002, and keeps it out of reach
    // of the later delete of everything below 1003.
    press(user, "ncust-no + 1000\r" + enter, "*   cust-name");
    user.type(cancel + cancel);
    type_condition(user, "town = \"Hull\"");
    save_and_execute(user);
    confirm_change(user);

    add(user, "drop", "d");
    // Nothing is awaited after this key, since type_condition itself begins by waiting for the
    // WHERE screen.
    user.type(enter);
    type_condition(user, "cust-no < 1003");
    save_and_execute(user);
    confirm_change(user);
    EXPECT_EQ(rows("select cust-no cust-name from customers"),
              "1003|Mill Lane School\n2002|Harbour Garage\n");
}
