// zorpaint from its command line to its end: the work copy, the save question, and the editor.
#include <csignal>
#include <filesystem>
#include <utility>

#include "tests/painters/painter_fixture.h"

namespace {

// The second unit has a comment above it and no newline at the end. What the painter writes does
// end in one, so the expected texts below add it.
struct screen_session : painter_test {
    const std::string one = "screen one\n\tdisplay \"First\" @2,3\nend_screen\n";
    const std::string two = "// the second\nscreen two\n\tdisplay \"Second\" @4,3\nend_screen";
    const std::string question = "Save changes?";

    bool has_work_copy() const { return std::filesystem::exists(book.directory / "test.pnt"); }
    // Only the first match is replaced. The old text must be there: without a match, replace gets
    // npos as its start and throws.
    static std::string with(std::string text, const std::string& old, const std::string& now) {
        return text.replace(text.find(old), old.size(), now);
    }
    // Gives the exit status, so a test can tell a refused start, 255, from an ordinary end, 0.
    static int acknowledge_end(terminal& user, const std::string& text) {
        user.wait_for(text);
        user.type(keys::enter);
        return user.wait_for_end();
    }
    // From the list: shifts the text "First" by a column.
    void change_first_unit(terminal& user) const {
        // The j goes down to row 2, where the text lies; the blank pushes it from column 3 to
        // column 4, and ZZ returns to the list. A test can then expect "@2,4" in the work copy.
        user.wait_for(unit_list);
        press(user, "p", "First");
        press(user, "j ZZ", unit_list);
    }
};

}  // namespace

TEST_F(screen_session, what_prevents_a_start_is_told) {
    book.write_file("test.spl", one);
    // The usage comes as two messages, and each has to be acknowledged before the painter ends.
    terminal unknown_option = start_screen_painter({"-x", "test"});
    unknown_option.wait_for("Usage: zorpaint [-I] file.spl, I-including");
    unknown_option.type(keys::enter);
    EXPECT_EQ(acknowledge_end(unknown_option, "[-S] file.spl, S-skiping"), 255);

    terminal missing = start_screen_painter({"-Sx", "other.spl"});
    EXPECT_EQ(acknowledge_end(missing, "The file doesn't exist"), 255);
    terminal no_dictionary = start_screen_painter({"-S", "test"}, {.environment = {{"ZORDICT", ""}}});
    EXPECT_EQ(acknowledge_end(no_dictionary, "ZORDICT environment not set"), 255);
    // A source without a screen, or with a line that can't be read, is reported in the same way
    // but ends with 0. The long line has 2 + 297 = 299 letters.
    terminal no_units = paint("field a pic 9\n");
    EXPECT_EQ(acknowledge_end(no_units, "No screens found in file"), 0);
    terminal long_line = paint("screen s\n//" + std::string(297, '-') + "\nend_screen\n");
    EXPECT_EQ(acknowledge_end(long_line, "Line is too long"), 0);
    // Every start above used the same folder, so one check at the end covers them all for a work
    // copy left behind.
    EXPECT_FALSE(has_work_copy());
}

TEST_F(screen_session, changes_reach_the_source_only_after_a_yes) {
    const std::string changed = with(one, "@2,3", "@2,4") + two + "\n";
    for (const bool keeps : {false, true}) {
        book.write_file("test.spl", one + two);
        // Without -S the painter first asks about include files, which the other tests of this
        // kind avoid.
        terminal user = start_screen_painter({"test.spl"});
        user.wait_for("skip the processing of include files");
        user.type(keys::enter);
        change_first_unit(user);
        // Coming back to the list has already written the work copy, while the source still has
        // its old text. The question at the end decides which of the two stays.
        EXPECT_EQ(file("test.pnt"), changed);
        EXPECT_EQ(file("test.spl"), one + two);
        // A cancel at the question isn't a no: it leads back to the list, and the question can be
        // asked again.
        press(user, keys::cancel, question);
        leave(user, keys::cancel, question);
        user.wait_for(unit_list);
        press(user, keys::cancel, question);
        user.type(keeps ? "y" : "n");
        EXPECT_EQ(user.wait_for_end(), 0);
        EXPECT_EQ(file("test.spl"), keeps ? changed : one + two);
        // The work copy goes after either answer, so the next round starts without one.
        EXPECT_FALSE(has_work_copy());
    }
}

TEST_F(screen_session, a_save_can_sort_and_a_no_leaves_all_as_it_was) {
    const std::string source = "screen s\naccept part-no @5,3\naccept part-name @3,3\nend_screen\n";
    terminal doubtful = paint(source);
    // part-name lies on row 3 although it is the second statement. The blank moves it from column
    // 3 to 4, so there is a change to ask about.
    go_to(doubtful, 3, 1);
    press(doubtful, " " + keys::cancel, "Save changes (Y/N/S)");
    doubtful.type("n" + keys::enter);
    EXPECT_EQ(doubtful.wait_for_end(), 0);
    EXPECT_EQ(file("test.spl"), source);

    terminal user = paint(source);
    go_to(user, 3, 1);
    press(user, " " + keys::cancel, "Save changes (Y/N/S)");
    // Sorted by row, part-name on row 3 comes before part-no on row 5, and the shift of its column
    // is kept.
    press(user, "s" + keys::enter, "Sort detail section");
    user.type("a" + keys::enter + "r" + keys::enter);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(file("test.spl"), "screen s\naccept part-name @3,4\naccept part-no @5,3\nend_screen\n");
}

TEST_F(screen_session, units_that_share_a_line_are_painted_apart) {
    const std::string source =
        "screen one display \"First\" @2,3 end_screen screen two display \"Second\" @2,3 end_screen\n";
    terminal user = paint(source);
    user.wait_for(unit_list);
    press(user, keys::down + "p", "Second");
    press(user, "j ZZ", unit_list);
    // The search text includes the name because "@2,3" by itself would be found in the first unit.
    EXPECT_EQ(file("test.pnt"), with(source, "\"Second\" @2,3", "\"Second\" @2,4"));
}

TEST_F(screen_session, a_second_painter_and_a_source_changed_meanwhile_lose_nothing) {
    terminal user = paint(one + two);
    change_first_unit(user);  // the lock has passed to a new file
    const std::string changed = file("test.pnt");
    terminal other = start_screen_painter({"-S", "test"});
    EXPECT_EQ(acknowledge_end(other, "File is being painted"), 255);

    // The source is replaced behind the painter's back. Saving now would overwrite that text, so
    // the yes is refused, and the painted text stays in the work copy, where the message says it
    // is.
    book.write_file("test.spl", one);
    press(user, keys::cancel, question);
    user.type("y");
    EXPECT_EQ(acknowledge_end(user, "File changed by someone else - 'test.pnt' contains new file"), 255);
    EXPECT_EQ(file("test.spl"), one);
    EXPECT_EQ(file("test.pnt"), changed);

    // The next start finds that left work copy and puts it aside as test.spl.kept, then opens the
    // present source. It has one unit, so the canvas comes up at once.
    terminal next = start_screen_painter({"-S", "test"});
    next.wait_for(canvas);
    EXPECT_EQ(save(next), one);
    EXPECT_EQ(file("test.spl.kept"), changed);
}

TEST_F(screen_session, a_work_copy_that_cant_be_written_leads_back_to_the_canvas) {
    terminal user = paint(one);
    go_to(user, 2, 1);
    // A folder that bears the name of the new file makes creating it fail, even for a user who may
    // write everywhere.
    book.run("mkdir test.pnt.new~");
    press(user, " ZZ", "Can't create new file (Is a directory)");
    book.run("rmdir test.pnt.new~");
    // The shift was made before the failed write. Once the folder is gone, the save must still
    // contain it, so the canvas can't have been read afresh from the source.
    leave(user, keys::enter, "Can't create");
    EXPECT_EQ(save(user), with(one, "@2,3", "@2,4"));
}

TEST_F(screen_session, a_signal_leaves_the_source_and_no_other_file) {
    // The hang-up comes from the terminal, the interrupt is sent to the process directly. Both
    // must end the painter by that very signal, after its files are removed.
    for (const int signal_number : {SIGHUP, SIGINT}) {
        terminal user = paint(one + two);
        change_first_unit(user);
        signal_number == SIGHUP ? user.hang_up() : static_cast<void>(kill(user.process(), signal_number));
        EXPECT_EQ(user.wait_for_end(), signal_number);
        // The listing has the source as its one line: no work copy beside it, and nothing in the
        // folder for temporary files.
        EXPECT_EQ(book.run("ls test.*; ls \"$TMPDIR\""), "test.spl\n");
        EXPECT_EQ(file("test.spl"), one + two);
    }
}

TEST_F(screen_session, the_editor_gets_a_unit_or_a_statement) {
    // The script keeps what it was given in the file seen, then changes it: a new text for First,
    // and a procedure put before the second screen. One script thus serves for both ways of
    // calling the editor.
    const std::string script =
        "cp \"$1\" seen; sed -i 's/First/Altered/; s/^screen two/procedure added end_procedure\\n&/' \"$1\"";
    for (const bool is_own : {true, false}) {
        use_editor(script);
        // The second round moves the script from EDIT, which is left empty, to VISUAL and EDITOR,
        // so the painter has to fall back on those.
        if (!is_own) environment["VISUAL"] = environment["EDITOR"] = std::exchange(environment["EDIT"], "");
        terminal user = paint(one + two);
        user.wait_for(unit_list);
        press(user, keys::down + "e", "P added");
        // The unit is handed over from its own first line on; the comment above it stays out of
        // the editor but must still be in the saved source.
        EXPECT_EQ(file("seen"), two.substr(two.find("screen")));

        press(user, keys::up + "p", "First");
        go_to(user, 2, 3);
        // On the canvas, E hands over the statement under the cursor and not the whole unit, so
        // the file begins with the display line.
        press(user, "E", "OK");
        press(user, keys::enter, "Altered");
        EXPECT_TRUE(file("seen").starts_with("\tdisplay \"First\""));
        press(user, "ZZ", unit_list);
        press(user, keys::cancel, question);
        user.type("y");
        EXPECT_EQ(user.wait_for_end(), 0);
        EXPECT_EQ(file("test.spl"), with(one, "First", "Altered") +
                                        with(two, "screen", "procedure added end_procedure\nscreen") + "\n");
    }
}

TEST_F(screen_session, what_an_editor_adds_in_utf8_comes_in_the_letters_of_the_source) {
    // The editor writes the two letters in UTF-8, two bytes each, while the source has one byte
    // for each letter.
    use_editor("sed -i 's/First/Gr\u00F6\u00DFe/' \"$1\"");
    environment["LC_ALL"] = "C.UTF-8";
    terminal user = paint(one + two);
    user.wait_for(unit_list);
    user.type("e");
    press(user, keys::cancel, question);
    user.type("y");
    EXPECT_EQ(user.wait_for_end(), 0);
    // The final e is written as a number because a plain one would be read as another hex digit of
    // the escape before it.
    EXPECT_EQ(file("test.spl"), with(one, "First", "Gr\xF6\xDF\x65") + two + "\n");
}

TEST_F(screen_session, an_editor_that_only_touches_its_file_changes_nothing) {
    // The file gets a new time but the same content. The painter must go by the content: the
    // cancel ends it with no save question.
    use_editor("touch -d tomorrow \"$1\"");
    terminal user = paint(one + two);
    user.wait_for(unit_list);
    press(user, "e", "OK");
    press(user, keys::enter, unit_list);
    user.type(keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
}
