// The list of enquiry files, the directory chooser and the questions that begin a new enquiry.
#include "tests/builder/builder_fixture.h"

namespace {

// The text in names ends with a newline and sets no format, so a test can put a comment line
// before it or a format line after it.
struct file_manager_test : builder_test {
    const std::string listed = "Queries in:";
    const std::string names = "select cust-name from customers\n";

    bool exists(const std::string& name) const { return std::filesystem::exists(book.directory / name); }

    static void wait_for_cursor(terminal& user, const std::string& name) {
        // Finding the name is not enough, as the list shows many at once; its first letter must be
        // in reverse video. The row is tested first because a name that is not on the screen has
        // no cell to look at.
        user.wait_until(
            [&] {
                const auto at = user.find(name);
                return at.row >= 0 && user.at(at.row, at.col).reverse;
            },
            "the cursor on " + name);
    }
    // Waits until the acknowledged message has gone, so that a later wait can't be met by the old
    // one.
    static void see_message(terminal& user, const std::string& typed, const std::string& text) {
        press(user, typed, text);
        leave(user, keys::enter, text);
    }
};

}  // namespace

TEST_F(file_manager_test, finds_edits_and_removes_files) {
    for (int number = 10; number < 30; ++number)
        book.write_file("list" + std::to_string(number) + ".enq", names);
    book.write_file("Towns.enq", "// Where they live\n" + names);
    book.write_file("editor", "#!/bin/sh\nsed -i 's/Where they live/By town/' \"$1\"\n");
    // The pipe's name would come before list10.enq, so the cursor starting there shows that pipes
    // are not listed. Opening one for reading would block until somebody writes to it.
    book.run("chmod +x editor; mkfifo a-pipe.enq");
    environment["EDIT"] = book.directory / "editor";
    terminal user = start();
    wait_for_cursor(user, "list10.enq");
    user.type("n");
    wait_for_cursor(user, "list25.enq");
    press(user, "f", "Name :");
    // Small letters find Towns.enq, so the search ignores case.
    user.type("to\r");
    wait_for_cursor(user, "Towns.enq");
    wait_for_cursor(user, "Where they live");
    press(user, "e", "By town");

    // Return alone means no, and only a typed y removes the file. The cursor then falls back to
    // the last name left, list29.enq.
    press(user, "r", "Remove file Towns.enq ?");
    leave(user, keys::enter, "Remove file");
    EXPECT_TRUE(exists("Towns.enq"));
    press(user, "r", "Remove file Towns.enq ?");
    user.type("y");
    wait_for_cursor(user, "list29.enq");
    EXPECT_FALSE(exists("Towns.enq"));
    user.type(keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
}

TEST_F(file_manager_test, changes_directories_and_comes_back_from_an_enquiry_with_errors) {
    book.run("mkdir -p sales/north");
    book.write_file("sales/north/bad.enq", "select cust-name from\n");
    book.write_file("sales/good.enq", names + "format is external\n");
    terminal user = start();
    user.wait_for(listed);
    see_message(user, "s", "No Enquiry Files");
    press(user, "d", "Goto");
    press(user, "j", "Enter new path name:");
    see_message(user, "sales/good.enq\r", "This is not a directory");
    user.type("sales\r\r");
    wait_for_cursor(user, "good.enq");
    see_message(user, "x", "'good.txt' created");
    user.wait_for("OK");
    press(user, keys::enter, listed);

    press(user, "d", "north");
    // The key g enters the directory under the cursor and stays in the chooser, where the first
    // entry leads back up; s leaves the chooser with the directory under the cursor.
    user.type(keys::down + "g");
    user.wait_for("sales/north");
    user.type("g");
    user.wait_until_gone("sales/north");
    user.type(keys::down + "s");
    wait_for_cursor(user, "bad.enq");
    see_message(user, "s", "Errors found - can't modify");
    wait_for_cursor(user, "bad.enq");
    user.type(keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
}

TEST_F(file_manager_test, runs_a_file_in_batch_with_the_settings_of_others) {
    book.write_file("names.enq", names + "format is external\n");
    // The prefix is cut off and replaced, so each firm file moves to branch as an other file. With
    // none left behind, the run depends on both the new data directory and the new global
    // dictionary.
    book.run("mkdir branch; for f in firm*; do mv $f branch/other${f#firm}; done; cp *.dat *.idx branch");
    terminal user = start();
    wait_for_cursor(user, "names.enq");
    press(user, "o", "Change Data");
    press(user, "a", "branch");
    leave(user, keys::down + "s", "Goto");
    press(user, "d", "Global: firm");
    leave(user, "cother" + keys::finish, "Global:");
    leave(user, keys::cancel, "Change Data");
    wait_for_cursor(user, "names.enq");  // the query directory stays
    press(user, "b", "'names.txt' created");
    EXPECT_NE(file("branch/names.txt").find("Baker"), std::string::npos);
}

TEST_F(file_manager_test, a_new_file_is_written_only_after_the_last_answer) {
    book.write_file("old.enq", names);
    terminal user = start();
    user.wait_for(listed);
    press(user, "a", "Name of file");
    see_message(user, "old.sql\r", "Extension must be '.enq'");
    // This name has eleven letters and is refused, while ten--chars with its ten is accepted
    // below, its leading ./ not counted.
    see_message(user, "elevenchars\r", "File name too long");
    press(user, "nowhere/x\r", "File does not exist");
    see_message(user, keys::enter, "Can't create 'nowhere/x.enq'");
    press(user, "old\r", "File exists - overwrite");
    see_message(user, "x\r", "Enter Y or N only");
    // Both ways back from the comment must leave the old contents alone, although the overwriting
    // was already agreed to.
    for (const std::string& back : {keys::up, keys::cancel}) {
        press(user, "y\r", "Comment :");
        leave(user, back, "Comment :");
        press(user, keys::enter, "File exists - overwrite");
        EXPECT_EQ(file("old.enq"), names);
    }
    leave(user, keys::up, "File exists - overwrite");

    press(user, "./ten--chars\r", "File does not exist");
    press(user, keys::enter, "Comment :");
    press(user, "Best buyers\r", "(S)elect, (U)pdate");
    see_message(user, "q\r", "Enter 'S', 'U', 'I' or 'D' only");
    user.type(keys::cancel);
    wait_for_cursor(user, "ten--chars.enq");
    // The comment had been answered, so cancelling at the kind of enquiry leaves a file that holds
    // nothing else.
    EXPECT_EQ(file("ten--chars.enq"), "//Best buyers\n");
}
