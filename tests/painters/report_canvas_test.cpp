// The commands of the report painter's canvas, as its user meets them.
#include <utility>

#include "tests/painters/painter_fixture.h"

namespace {

using keys::cancel, keys::enter;

struct report_canvas : painter_test {
    static std::string program(const std::string& statements, const std::string& options = "") {
        return "field n pic 999\nprocedure main\n  report file \"printed\" no-xml no-message width 180" +
               options + '\n' + statements + "end-procedure\n";
    }
    terminal paint_report(const std::string& source, terminal_options options = {}) {
        book.write_file("test.spl", source);
        return start_report_painter("test.spl", options);
    }
    // The blank after the position keeps 1-1 from matching 1-10. Empty keys only wait, which is
    // how a test learns that the canvas is up.
    static void move(terminal& user, const std::string& typed, const std::string& position) {
        user.type(typed);
        user.wait_until([&] { return user.text(22, 57, position.size() + 1) == position + ' '; }, position);
    }
    // The cell after the text must be blank, so a longer run of dashes or underscores isn't taken
    // for it.
    static void expect_row(terminal& user, int row, const std::string& text) {
        user.wait_until(
            [&] { return user.line(row).starts_with(text) && user.text(row, text.size(), 1) == " "; },
            '"' + text + '"');
    }
    static void complaint(terminal& user, const std::string& typed, const std::string& text) {
        press(user, typed, text);
        leave(user, enter, text);
    }
    static void write(terminal& user, const std::string& typed, const std::string& text) {
        press(user, typed, "Insert text");
        leave(user, text + enter, "Insert text");
    }
};

}  // namespace

// d: its button goes down, u: up, c: a double click.
static std::string mouse(char what, int row, int column) {
    // Rows and columns count from 0 here and from 1 on the canvas: a click at 4, 30 leads to 5-31.
    return "\33" + (what + std::to_string(row)) + ';' + std::to_string(column) + ';';
}

static std::string click(int row, int column) {
    return mouse('d', row, column) + mouse('u', row, column);
}

namespace {

struct report_mouse : report_canvas {
    report_mouse() {
        need_dictionary();
        book.write_file(
            "mouse",
            "xterm|with a mouse,\n\tam, xenl, cup=\\E[%i%p1%d;%p2%dH, clear=\\E[H\\E[J, rev=\\E[7m,\n"
            "\tsgr0=\\E[m, khome=\\EOH, moused1=\\Ed%r;%c;, mouseu1=\\Eu%r;%c;, mousec1=\\Ec%r;%c;,\n");
        book.run("rm ../terminfo; " termcomp_path " -o ../terminfo mouse");
    }
};

}  // namespace

TEST_F(report_canvas, prints_what_was_painted) {
    terminal user = paint_report(program("  // here\n", " margin 2"));
    move(user, "", "1-3");
    move(user, "jll", "2-5");
    press(user, "i", "Insert text");
    press(user, "Stock list" + enter, "Enter line number");
    EXPECT_EQ(user.text(user.find("// here").row, 2, 1), "3");
    leave(user, "3" + enter, "Enter line number");
    expect_row(user, 1, " >  Stock list");
    press(user, "a", "(B)old");
    leave(user, "b" + enter, "(B)old");
    move(user, enter + "j", "4-3");
    write(user, "12r", "-");
    expect_row(user, 3, " >------------");
    move(user, "k.", "3-4");
    write(user, "Bi", "Item");
    expect_row(user, 2, " >Item");
    user.type("2o");
    expect_row(user, 5, " >------------");
    complaint(user, "3j", "Unknown command");
    user.type("jR");
    expect_row(user, 4, " >------------");
    // The margin mark " >" stands where the report has two blanks, so it is swapped for them. The
    // canvas has to be read before save, which leaves the painter.
    std::string painted;
    for (int row = 0; row < 5; ++row)
        painted += (user.line(row).size() > 2 ? "  " + user.line(row).substr(2) : "") + '\n';
    const std::string source = save(user);
    book.compile("test", source, "-n");
    book.run("zorspl -b test");
    EXPECT_EQ(file("printed"), painted) << source;
}

TEST_F(report_canvas, moves_and_swaps_along_a_row) {
    terminal user = paint_report(program("  print 'one' col 3 n col 10 'x' col 10 'three' col 20\n"));
    move(user, "n", "1-3");
    user.wait_for("A attributes");
    press(user, "lT", "Transfering");
    complaint(user, "x", "Command invalid during a transfer");
    // During a transfer j doesn't leave the row, so only h counts and the text is put down at
    // column 2.
    move(user, "jh", "1-2");
    user.type("T");
    expect_row(user, 0, " one     ___       three");
    // n and 'x' both stand at column 10, and one hides the other. g brings up 'x', dd deletes it,
    // and n shows again.
    move(user, "n", "1-10");
    EXPECT_TRUE(user.at(0, 9).reverse);
    EXPECT_EQ(user.text(22, 1, 12), "Expression n");
    complaint(user, "i", "Invalid on current position");
    complaint(user, "w", "Within section 'procedure main'");
    user.type("g");
    expect_row(user, 0, " one     x         three");
    user.type("dd");
    expect_row(user, 0, " one     ___       three");
    press(user, "s", "Swap");
    leave(user, cancel, "Swap");
    // The swap keeps the outer edges: 'three' starts at 10 where n did, and n ends at 24 where
    // 'three' ended, so it starts at 22.
    user.type("sns");
    expect_row(user, 0, " one     three       ___");
    move(user, "B", "1-1");
    // Three blanks go in and x takes one out, so the whole row moves by 2, to columns 4, 12 and
    // 24.
    user.type("3 x");
    expect_row(user, 0, "   one     three       ___");
    move(user, "n", "1-4");
    write(user, "c", "1st one");
    expect_row(user, 0, "   1st one three       ___");
    press(user, cancel, "Save changes");
    leave(user, "c", "Save changes");
    // The statement keeps its order although n now stands to the right of 'three'.
    EXPECT_EQ(save(user), program("  print '1st one' col 4 n col 24 'three' col 12\n"));
}

TEST_F(report_canvas, shows_all_of_a_large_report_and_changes_nothing) {
    // Both branches are painted, 'yes' on row 1 and 'no' on row 2, and 29 more bring 'far' to row
    // 31. Its column 150 lies beyond the 132 of the terminal.
    const std::string source = program("  if n = 1 print 'yes' else print 'no' end-if\n" +
                                       std::string(20, '\n') + "  skip 29 print 'far' in col 150\n");
    terminal user = paint_report(source, {.cols = 132});
    // k on the first row goes round to the last one in view, 22, above the mode line.
    move(user, "k", "22-1");
    move(user, "DHFlFl", "23-133");
    // The 49 blanks tell that the view begins at column 101; after W and DFl it begins at 49, with
    // 101 blanks before the same text.
    expect_row(user, 8, std::string(49, ' ') + "far");
    move(user, "n", "31-150");
    move(user, "W", "1-1");
    move(user, "DFl", "23-133");
    expect_row(user, 8, std::string(101, ' ') + "far");
    press(user, "S", "(Q) to quit");
    press(user, enter, "print 'far'");
    leave(user, enter, "print 'far'");
    const std::string f2 = "\33OQ";
    press(user, f2, "THE REPORT PAINTER");
    leave(user, cancel, "THE REPORT PAINTER");
    complaint(user, "M", "Wait ..");
    expect_row(user, 1, "no");
    user.type(cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(file("test.spl"), source);
}

TEST_F(report_canvas, asks_whether_to_paint_a_text_with_errors) {
    for (const bool goes_on : {false, true}) {
        terminal user = paint_report(program("  print 'fine' n pic 9q\n"));
        user.wait_for("do you still wish to paint");
        EXPECT_NE(user.screen().find("\"test.spl\", line 4: ERROR  Invalid PICTURE string"),
                  std::string::npos)
            << user.screen();
        user.type((goes_on ? "y" : "") + enter);
        if (goes_on) {
            expect_row(user, 0, "fine ___");
            user.type(cancel);
        }
        EXPECT_EQ(user.wait_for_end(), 0);
    }
}

TEST_F(report_mouse, a_click_on_accept_takes_what_is_being_typed) {
    const std::string head = "select part-no from parts\nformat is rpt\n", groups = "header\ndetail\n";
    book.write_file("test.enq", head + groups);
    terminal user = start_report_painter("test.enq");
    const auto on = [&](const std::string& text) {
        user.wait_for(text);
        return click(user.find(text).row, user.find(text).col + 1);
    };
    for (const auto& [field, typed] : {std::pair{"Width:", "72"}, {"Margin:", "4"}, {"Default Font:", "3"}}) {
        press(user, on("Others"), "Default Font:");
        // No Enter follows the typed value, so the click on Accept has to store it.
        user.type(click(user.find(field).row, 18) + typed);
        leave(user, on("Accept"), "Default Font:");
    }
    user.type(cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(file("test.enq"), head + "width 72\nmargin 4\ndefault font is 3\n" + groups);
}

TEST_F(report_mouse, the_canvas_follows_it_and_only_shows_a_marked_section) {
    const std::string other = "procedure other\nend-procedure\n";
    terminal user = paint_report(program("  print 'one' n col 10\n", " margin 2") + other);
    user.wait_for("Multi-Paint");
    press(user, "d", "* main");
    press(user, enter, "Press <Home>");
    expect_row(user, 0, " >one      ___");
    // On the canvas dd and R delete. Here they mustn't, and the text compared at the end still has
    // both entries.
    press(user, "ddxR" + click(3, 3), "Multi-Paint");

    move(user, enter, "1-3");
    move(user, click(4, 30), "5-31");
    move(user, click(22, 9) + click(1, 1) + "l", "5-32");  // the mode line and the margin are no places
    press(user, click(0, 12) + mouse('c', 0, 12), "EXPRESSION MODIFY");
    leave(user, cancel, "EXPRESSION MODIFY");
    press(user, click(0, 3) + mouse('c', 0, 3), "(B)old");
    leave(user, "b" + enter, "(B)old");
    // A click on another row is no target during a transfer, so l goes from column 6 to 7. Less
    // the margin of 2, that is the col 5 of the saved source.
    move(user, "T" + click(0, 5) + click(1, 7) + "l", "1-7");
    user.type("TZZ" + cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(file("test.spl"), program("  print 'one' in col 5 bold  n col 10\n", " margin 2") + other);
}
