// Screens and menus painted from nothing compile, and run as the canvas showed them. Translations go to the
// language files and leave the source alone.
#include "tests/painters/painter_fixture.h"
#include "tests/support/documentation.h"

namespace {

// Each test paints a source in one terminal, saves it, and then compiles and starts the result in
// a second one, so that places read from the first can be compared with the second.
struct painting : painter_test {
    // Keys for a form or a list that stands, and the text that goes when it is done.
    static void finish(terminal& user, const std::string& typed, const std::string& title) {
        // The finish key goes out together with the typed text; the title disappearing is the sign
        // that the form was accepted, so a refused form fails here and not some steps later.
        leave(user, typed + keys::finish, title);
    }
    static void add_text(terminal& user, int row, int column, const std::string& text) {
        go_to(user, row, column);
        press(user, "i", "Insert text");
        finish(user, text, "Insert text");
    }
    // Asks for a field by its name; it is new and local when it has a definition.
    static void add_field(terminal& user, int row, int column, const std::string& name,
                          const std::string& definition = {}) {
        // The cursor has to stand on the field's place before the command, because the form isn't
        // told a position. Without a definition the name must be known already, else the "Field
        // unknown" question would stand in the way of the next wait.
        go_to(user, row, column);
        press(user, "f", "Other-field");
        press(user, "o", "Field name :");
        user.type(name + keys::finish);
        if (!definition.empty()) {
            user.wait_for("Field unknown");
            press(user, "y", "local field");
            press(user, "y", "Definition :");
            user.type(definition + keys::finish);
        }
        // Answering n to "display only" leads on to the addition form, and the empty text accepts
        // that form as it comes up.
        user.wait_for("display only");
        press(user, "n", "FIELD ADDITION");
        finish(user, "", "FIELD ADDITION");
    }

    // Rows and columns from 1.
    static std::string picture(const terminal& user, int first_row, int last_row, int column, int width) {
        // The terminal counts from 0, the tests from 1. picture(user, 6, 9, 14, 41) reads the
        // screen rows 5 to 8 from column 13 on, each 41 wide and ended by a newline, so a mismatch
        // prints as a small drawing.
        std::string rows;
        for (int row = first_row; row <= last_row; ++row)
            rows += user.text(row - 1, column - 1, width) + '\n';
        return rows;
    }
    static void wait_at(terminal& user, int row, int column) {
        user.wait_until([&] { return user.cursor() == terminal::position{row - 1, column - 1}; }, "an input");
    }

    // The extra command runs in the same shell, after ZORDICT is set and before the compiler, so
    // variables it exports reach the compiler too. If it fails, && keeps the form from being
    // compiled. The default does nothing.
    terminal run_painted(const std::string& before = "true") {
        book.run("export ZORDICT=firm; " + before + " && zorcmp -l test");
        return book.start("test", {.environment = environment});
    }
};

// The parameter is the clause that follows the screen's name, with its own leading blank; the
// empty one gives a plain screen.
struct painting_in : painting, testing::WithParamInterface<std::string> {};

}  // namespace

TEST_P(painting_in, a_screen_runs_as_the_canvas_showed_it) {
    terminal user = paint("screen main" + GetParam() + "\nend_screen\n");
    add_text(user, 7, 30, "Parts");
    // Seven letters from column 24 would reach column 30 and run over the field at column 26, so
    // the question whether 24 is the right coordinate gets a yes.
    go_to(user, 9, 24);
    press(user, "i", "Insert text");
    press(user, "Number:" + keys::finish, "right coordinate?");
    leave(user, "y", "right coordinate?");
    // The first field is found by its name, the second is unknown and becomes a local one of three
    // digits, which the expression below can then use.
    add_field(user, 9, 26, "part-no");
    add_field(user, 10, 26, "wanted", "pic 999");
    go_to(user, 11, 26);
    press(user, "e", "EXPRESSION ADDITION");
    leave(user, "wanted + 7\r\r999\r\r\rb\r", "EXPRESSION ADDITION");
    // Seven rows down and 40 columns right of 6,14 puts the other corner at 13,54. The box is
    // therefore 41 columns wide, the width that the pictures below take.
    go_to(user, 6, 14);
    press(user, "b", "other corner");
    leave(user, std::string(7, 'j') + std::string(40, 'l') + "b", "other corner");
    press(user, "C", "PAINT CONFIRM");
    finish(user, "Order them?\r15\r20", "PAINT CONFIRM");
    user.wait_for("Order them?");
    // Place and pictures are taken before the save, as that ends the painter.
    const terminal::position question = user.find("Order them?");
    // The canvas shows the start of the expression itself, cut to the three places of its picture,
    // while the program shows its value: 0 + 7 as 007. That is why row 11 is checked by itself and
    // left out of both pictures.
    EXPECT_EQ(user.text(10, 25, 4), "wan ");
    const std::string upper = picture(user, 6, 9, 14, 41), lower = picture(user, 12, 13, 14, 41);
    save(user);

    terminal clerk = run_painted();
    clerk.wait_for("Entry");
    EXPECT_EQ(picture(clerk, 6, 9, 14, 41), upper);
    EXPECT_EQ(picture(clerk, 12, 13, 14, 41), lower);
    EXPECT_EQ(clerk.text(10, 25, 4), "007 ");
    clerk.type("e");
    // Waiting for the cursor before each entry proves that the inputs lie at the rows and columns
    // where they were painted, and in the order of painting.
    wait_at(clerk, 9, 26);
    clerk.type("A-1\r");
    wait_at(clerk, 10, 26);
    press(clerk, "5\r", "Order them?");
    EXPECT_EQ(clerk.find("Order them?"), question);
}

INSTANTIATE_TEST_SUITE_P(windows, painting_in,
                         testing::Values("", " window @1,1 to @17,60 relative to @5,10"));

TEST_F(painting, a_confirm_runs_where_the_canvas_showed_it_or_where_it_was_put) {
    // The four clauses cover a confirm with neither text nor place, with one of them, and with
    // both. Each is saved once untouched and once moved, so a place that the source doesn't give
    // is checked as well.
    for (const std::string clauses : {"", "prompt 'Confirm it?'", "@10,20", "prompt 'Confirm it?' @10,20"}) {
        SCOPED_TRACE(clauses);
        const std::string source = "procedure main\n confirm " + clauses + "\n end_confirm\nend_procedure\n";
        for (const bool is_moved : {false, true}) {
            terminal user = paint(source);
            user.wait_for("Confirm ");
            terminal::position question = user.find("Confirm ");
            if (is_moved) {
                // find counts from 0 and go_to from 1, hence the added ones.
                go_to(user, question.row + 1, question.col + 1);
                press(user, "t", "Transfering");
                // One up and two left, drop, then one to the right by the blank: a question found
                // at 9,19 ends at 8,18, which is what the next line works out.
                leave(user, "khht ", "Transfering");  // and pushed on by a blank
                question = {question.row - 1, question.col - 1};
                // The redraw has to be seen first; otherwise the old place could still be on the
                // screen when the expectation is made.
                user.wait_until([&] { return user.find("Confirm ") == question; }, "the confirm moved");
            }
            save(user);
            terminal clerk = run_painted();
            clerk.wait_for("Confirm ");
            EXPECT_EQ(clerk.find("Confirm "), question);
        }
    }
}

TEST_F(painting, a_review_area_runs_as_the_canvas_showed_it) {
    // An entry of the review area is two rows high and there are three of them, so the fields
    // painted on rows 5 and 6 repeat on 7 and 8, and on 9 and 10.
    terminal user = paint("screen main primary parts review occurs 3 by 2 allow search\nend_screen\n");
    add_text(user, 4, 10, "Number");
    add_field(user, 5, 10, "part-no");
    add_field(user, 6, 20, "part-name");
    save(user);

    // Three records fill all three entries. The program also creates the table, so it has to run
    // before the painted screen is started.
    book.write_file("fill.spl", R"(procedure main
        open parts create
        set part-no = "A-1"  set part-name = "Axle"   insert parts
        set part-no = "B-2"  set part-name = "Bolt"   insert parts
        set part-no = "C-3"  set part-name = "Chain"  insert parts
    end_procedure)");
    terminal clerk = run_painted("zorcmp -l fill && zorspl -b fill");
    // Chain is the name in the last entry; once it shows, the entries above can be looked at too.
    clerk.wait_for("Chain");
    using at = terminal::position;
    // Counted from 0, the first number stands at 4,9 and its name one row lower at 5,19. The third
    // number is two entries of two rows further down: 4 + 2 * 2 = 8.
    EXPECT_EQ(clerk.find("Number"), (at{3, 9}));
    EXPECT_EQ(clerk.find("A-1"), (at{4, 9}));
    EXPECT_EQ(clerk.find("Axle"), (at{5, 19}));
    EXPECT_EQ(clerk.find("C-3"), (at{8, 9}));
}

TEST_F(painting, a_menu_runs_as_the_canvas_showed_it) {
    terminal user = paint("menu main\nend_menu\n");
    add_text(user, 3, 20, "The store");
    // The row has already been raised when the message is made, so row - 5 gives 1 for the first
    // option and 2 for the second. The apostrophe in the second text must survive being quoted in
    // the source.
    for (int row = 5; const std::string text : {"Month end", "Clerk's list"}) {
        go_to(user, row++, 22);
        press(user, "m", "OPTION ADDITION");
        finish(user, text + "\r\r\r\r\rmessage \"Chosen " + std::to_string(row - 5) + "\"",
               "OPTION ADDITION");
    }
    user.wait_for("Clerk's list");
    const std::string shown = picture(user, 3, 7, 20, 30);
    save(user);

    terminal clerk = run_painted();
    clerk.wait_for("Clerk's list");
    EXPECT_EQ(picture(clerk, 3, 7, 20, 30), shown);
    // One step down must reach the second option and run the statement typed for it, which shows
    // that texts and statements weren't mixed up.
    press(clerk, keys::down + keys::enter, "Chosen 2");
}

TEST_F(painting, translations_are_stored_and_leave_the_source_alone) {
    const std::string source = R"(menu main
before
  display "Town   :" @2,5
detail
  option "Orders" @4,5 help "Shows the orders"
    do ask
end_menu
screen ask
  accept part-no @3,5 help "The part's number"
  accept part-name @4,5
end_screen
)";
    make_small_dictionary();
    // part-name has no help clause in the source below, so its help line has to come from this
    // documentation. part-no has one, and the two ways are translated separately further on.
    write_documentation(book.directory / "firm", documentation_kind::validations, "part-name",
                        "HELP IS 'What it is called' //", 1);
    // The translations are kept in this folder, apart from the source; both the painter and the
    // finished program are pointed at it by ZORLANGDIR.
    book.run("mkdir languages");
    environment.merge(decltype(environment){{"ZORLANGDIR", "languages"}, {"ZORLANGUAGE", "G"}});
    terminal user = paint(source);
    // Nothing is typed here: the source has two units, so the painter starts with its list and not
    // on a canvas.
    press(user, "", unit_list);
    press(user, "p", "Orders");
    go_to(user, 2, 5);
    // This key switches the canvas between the source's texts and their translations, as the two
    // presses on "Auftrag" below show.
    user.type("v");
    press(user, "y", "Language translation");
    user.wait_for("German");
    finish(user, "Ort:\ry", "Language translation");
    user.wait_for("Ort");
    go_to(user, 4, 5);
    press(user, "y", "Language translation");
    finish(user, "Auftrag", "Language translation");
    user.wait_for("Auftrag");
    press(user, "u", "Help line for current menu option");
    finish(user, "Zeigt alles", "Help line for");
    // Even while the translation is on the canvas, the form must offer the source's own text, or
    // accepting it would write the translation into the source.
    press(user, "m", "OPTION MODIFY");
    user.wait_for("\"Orders\"");
    finish(user, "", "OPTION MODIFY");
    leave(user, "v", "Auftrag");
    press(user, "v", "Auftrag");
    press(user, "ZZ", unit_list);
    press(user, keys::down + "p", canvas);
    user.wait_until_gone(unit_list);
    go_to(user, 3, 5);
    press(user, "u", "The part's number");
    finish(user, "Die Nummer", "Help line for");
    // Opening the help again must bring up the translation that was just stored; the cancel then
    // leaves it as it is.
    press(user, "u", "Die Nummer");
    leave(user, keys::cancel, "Help line for");
    go_to(user, 4, 5);
    press(user, "u", "What it is called");
    finish(user, "Der Name", "Help line for");
    press(user, "ZZ", unit_list);
    // No save question is waited for: translations alone don't count as a change of the source, so
    // the cancel ends the painter with 0.
    user.type(keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(file("test.spl"), source);

    terminal clerk = run_painted("export ZORLANGDIR=languages ZORLANGUAGE=G");
    // "Town   :" and "Ort    :" are both eight letters wide. The translation was typed without
    // blanks, yet its colon has to stay in the column of the original.
    for (const char* text : {"Ort    :", "Auftrag", "Zeigt alles"}) clerk.wait_for(text);
    press(clerk, keys::enter, "Entry");
    press(clerk, "e", "Die Nummer");
    press(clerk, "A-1\r", "Der Name");
}

TEST_F(painting, nothing_is_translated_without_a_language) {
    terminal user =
        paint("screen main\n display \"Town\" @1,1\nend_screen\n", {.environment = {{"ZORLANGUAGE", ""}}});
    user.wait_for("Town");
    // With an empty language both keys are tried: the first is answered by a message, and after
    // the second the form must still be one that can be saved.
    press(user, "v", "Can't open language translation file");
    leave(user, keys::enter, "Can't open");
    user.type("y");
    save(user);
}
