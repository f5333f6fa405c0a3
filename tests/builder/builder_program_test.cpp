// The builder as a program: its command line, its children, the conversion, and what may befall it.
#include <sys/resource.h>

#include <csignal>
#include <random>

#include "tests/builder/builder_fixture.h"
#include "tests/support/expect_holds.h"
#include "tests/support/storm_setting.h"

using namespace keys;

namespace {

// The status with which the builder ends when it can't work with its arguments or the enquiry.
constexpr int failed = 250;
const std::string towns = "select cust-no cust-name town from customers\n";

struct builder_program : builder_test {
    // Makes the script the user's editor; the builder passes it the file to edit as $1. Call it
    // before open, since a builder gets its environment when it starts. A second call replaces the
    // script, also for a builder that is still running.
    void use_editor(const std::string& script) {
        book.write_file("editor", "#!/bin/sh\n" + script + "\n");
        book.run("chmod +x editor");
        environment["EDIT"] = book.directory / "editor";
    }
    // Makes a small change, without which there would be nothing to save and no question at the
    // end. The comment goes to the top, so a file that was saved begins with "// New".
    static void add_comment(terminal& user) {
        user.wait_for(main_screen);
        press(user, "c", "COMMENTS");
        leave(user, "cNew" + finish, "COMMENTS");
    }
    // Lists the working folder and the one for temporary files, hidden names included. Two equal
    // lists, before and after, show that nothing was left behind.
    std::string files() const { return book.run("ls -A . \"$TMPDIR\""); }
};

}  // namespace

TEST_F(builder_program, the_command_line_leads_to_an_enquiry_or_says_why_not) {
    book.write_file("good.enq", towns);
    book.write_file("bad.enq", "select town where\n");
    book.write_file("empty.enq", "");
    book.run("mkdir other");
    const struct {
        std::vector<std::string> arguments;
        std::string shown;
        int status;
    } cases[] = {{{"good"}, "Enquiry: good", 0},
                 {{"-a", "good"}, "Name of file to add", 0},
                 {{"missing"}, "Name of file to add", 0},
                 {{"-a", "empty"}, "(S)elect, (U)pdate", 0},
                 {{"-e", "other"}, "Queries in: other", 0},
                 {{"-as", "other"}, "Queries in: other", 0},
                 {{"-e", "nowhere"}, "Can't read directory 'nowhere'", 0},
                 {{"bad"}, "Errors found - can't modify", failed},
                 {{"-x"}, "[-a] [-e directory]", failed},
                 {{"good", "bad"}, "Usage:", failed}};
    for (const auto& each : cases) {
        terminal user = start(each.arguments);
        user.wait_for(each.shown);
        if (each.shown.starts_with("Can't read")) leave(user, enter, each.shown);
        // A refused start waits for enter on its message, while a builder that came up is left
        // with cancel. The status tells the two apart.
        user.type(each.status == failed ? enter : cancel);
        EXPECT_EQ(user.wait_for_end(), each.status) << each.shown;
    }
    EXPECT_EQ(file("good.enq"), towns);

    // In sed's replacement & stands for the matched text, so the user's entry keeps its fields and
    // gets more at the end. With them the empty enquiry starts at the list of objects and no
    // longer at the choice between select and update. This comes last because it changes the
    // installation for each later start.
    book.run("sed -i 's/:9:E::$/&:::::1/' \"$TALVEN/lib/zoruser\"");
    start({"empty"}).wait_for("OBJECTS IN DICTIONARY");
}

TEST_F(builder_program, the_editor_gets_the_saved_text_and_its_changes_are_read) {
    // The script empties the line that holds town and replaces New, which works only if the
    // builder saved the comment before it called the editor. The date in the past makes sure that
    // the change is found even though the file looks older than before.
    use_editor("sed -i 's/^.town$//; s/New/Gr\u00F6\u00DFe/' \"$1\"; touch -d 2001-01-01 \"$1\"");
    environment["LC_ALL"] = "C.UTF-8";
    terminal user = open(towns);
    add_comment(user);
    user.type("e");
    // The editor wrote UTF-8, yet the file holds one byte for each letter, F6 and DF, so the text
    // was converted on its way back. The e is written as \x65 because a plain e would be read as a
    // further digit of \xDF.
    user.wait_until([&] { return file().starts_with("// Gr\xF6\xDF\x65"); }, "the editor's change");
    // A row below zero means that the text is not on the screen. Town must vanish there as well,
    // which shows that the new text was read and not just stored.
    user.wait_until([&] { return user.find("cust-name").row > 0 && user.find("town").row < 0; },
                    "the new fields");
    user.type(cancel);
    EXPECT_EQ(user.wait_for_end(), 0);

    use_editor("echo nonsense > \"$1\"; touch -d 2001-01-01 \"$1\"");
    terminal other = open(towns);
    other.wait_for(main_screen);
    press(other, "e", "Errors found - can't modify");
    other.type(enter);
    EXPECT_EQ(other.wait_for_end(), 0);
    // What the editor wrote stays in the file even though the builder can't read it, so the user
    // doesn't lose the work.
    EXPECT_EQ(file(), "nonsense\n");
}

TEST_F(builder_program, a_warning_of_the_runner_is_shown_and_the_enquiry_saved) {
    terminal user = open("select cust-name order-no from customers, orders\n");
    add_comment(user);
    press(user, cancel, "Save changes ?");
    // The two objects are listed without a join, which is legal, so this is a warning only: after
    // enter the enquiry is saved, without the question that an error brings.
    press(user, "y", "Not joined by 'cust-no'");
    user.type(enter);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_TRUE(file().starts_with("// New\n"));
}

TEST_F(builder_program, has_room_for_as_many_letters_as_columns) {
    // Overwrites the single byte at offset 232. Without conv=notrunc dd would cut off the file
    // behind it.
    book.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    environment["LC_ALL"] = "C.UTF-8";
    // These are 49 letters and signs but 90 bytes in UTF-8, so a field that counted bytes would be
    // full long before its columns are.
    const std::string comment = "Покупатели по городам, с суммами и датами заказов";
    terminal user = open("select cust-no from customers\n");
    user.wait_for(main_screen);
    press(user, "c", "COMMENTS");
    leave(user, "c" + comment + finish, "COMMENTS");
    const std::string places = "'Θεσσαλονίκη, Κέρκυρα, Москва, Варшава'";
    const std::string title = "Города, в которых есть покупатели";
    press(user, "s", "OBJECTS");
    press(user, "cplaces" + enter + "c" + enter, "Calculation wizard ?");
    leave(user, "n" + places + enter, "CALCULATION");
    press(user, cancel, main_screen);
    press(user, "m", "Title  ");
    leave(user, "c" + down + down + title + finish + cancel, "Title  ");
    const std::string text = save(user);
    EXPECT_HOLDS(text, "// " + comment + "\n");
    EXPECT_HOLDS(text, "places = " + places);
    EXPECT_HOLDS(text, '"' + title + '"');
}

TEST_F(builder_program,
       a_closed_enquiry_stays_closed_when_a_colleague_puts_his_copy_there_while_it_is_edited) {
    const std::string test = (book.directory / "test.enq").string();
    // While the builder waits, the script moves the enquiry away and puts a copy open to everyone
    // in its place, and only then edits $1. The builder thus returns to a different file of the
    // same name.
    use_editor("mv " + test + " kept; cp kept " + test + "; chmod 666 " + test +
               "\nsed -i 's/ town//' \"$1\"; touch -d 2001-01-01 \"$1\"");
    terminal user = open(towns);
    user.wait_for(main_screen);
    book.run("chmod 600 test.enq");
    user.type("e");
    user.wait_until([&] { return file() == "select cust-no cust-name from customers\n"; },
                    "the editor's change");
    // The first 600 is that of the file moved away, the second that of the saved one. The 666 of
    // the colleague's copy must not survive the save.
    EXPECT_EQ(book.run("stat -c %a kept test.enq"), "600\n600\n");
}

TEST_F(builder_program, help_is_shown_and_a_missing_child_is_only_a_message) {
    environment["EDIT"] = "/no/such/editor";
    terminal user = open(towns);
    user.wait_for(main_screen);
    press(user, help, "THE ENQUIRY BUILDER");
    press(user, enter, "Type: SELECT");
    press(user, "e", "Can't execute");
    // The key after the message reaches the main menu, so the builder went on without its editor.
    press(user, enter + "x", "Extra Menu");
}

TEST_F(builder_program, a_list_becomes_a_report_that_prints_its_values) {
    terminal user = open(
        "select cust-no cust-name order-no amount from customers orders order-lines\n"
        "order by cust-no order-no\n"
        "format is lst title line 1 \"Ordered\" unique cust-name field title of amount \"Sum\"\n"
        "total on amount subtotal on amount with breaks on cust-no\n");
    // Runs the enquiry as it stands in the file, strips the tags from the page and keeps only the
    // titles, names and amounts in their order. List and report may thus differ in layout and
    // still compare equal.
    const auto values = [&] {
        run_enquiry("-b -h page.html test");
        return book.run(
            "sed 's/<[^>]*>//g' page.html | grep -oE 'Ordered|Sum|Baker|Harbour|Mill|[0-9]+\\.[0-9][0-9]'");
    };
    const std::string of_list = values();
    // Makes sure that the enquiry printed its amounts, since two empty results would be equal too.
    EXPECT_NE(of_list.find("370.50\n"), std::string::npos) << of_list;
    user.wait_for(main_screen);
    press(user, "rl", "Are you sure you want to convert");
    press(user, "y", "onvert");
    // The conversion itself writes the file, so there is no save before the values are taken
    // again.
    user.wait_until([&] { return file().find("\nformat is rpt") != std::string::npos; }, "the report");
    press(user, enter, "Format: RPT");
    press(user, "m", "You can only modify a calculation field");
    EXPECT_EQ(values(), of_list);
}

TEST_F(builder_program, a_conversion_says_when_headings_are_left_out) {
    std::string items;
    // Sixty calculated fields, n1 to n60, are too many for their headings. The last one shows what
    // happens: its quoted heading is missing, but the field still has its column.
    for (int number = 1; number <= 60; ++number) items += " n" + std::to_string(number) + " = 1";
    terminal user = open("select" + items + " from customers format is lst report width 280\n");
    user.wait_for(main_screen);
    press(user, "rl", "Are you sure you want to convert");
    press(user, "y", "Too many fields.");
    press(user, enter, "Format: RPT");
    EXPECT_EQ(file().find("\"n60\""), std::string::npos);
    EXPECT_NE(file().find("\t\tn60 in col"), std::string::npos);
    run_enquiry("-b -h page.html test");
}

TEST_F(builder_program, a_save_without_room_keeps_the_old_file_and_can_be_tried_again) {
    // An ignored signal stays ignored in a program started from here. The builder's write beyond
    // the limit then fails with an error and doesn't kill it, and the test gets its own handling
    // back at once.
    const auto former = std::signal(SIGXFSZ, SIG_IGN);
    terminal user = open(towns);
    std::signal(SIGXFSZ, former);
    add_comment(user);
    const std::string plain_files = "find . \"$TMPDIR\" -type f | sort", before = book.run(plain_files);
    // Files may grow to 20 bytes, less than the 45 of the old enquiry. Only the soft limit is
    // lowered; the hard one stays open so that the limit can be lifted again below.
    rlimit room{20, RLIM_INFINITY};
    ASSERT_EQ(prlimit(user.process(), RLIMIT_FSIZE, &room, nullptr), 0);
    press(user, cancel, "Save changes ?");
    press(user, "y", "can't be checked");
    press(user, enter, "all the same ?");
    press(user, "y", "Can't overwrite 'test.enq'");
    EXPECT_EQ(file(), towns);
    // A half-written copy must not stay behind either, in the folder or among the temporary files.
    EXPECT_EQ(book.run(plain_files), before);

    room.rlim_cur = RLIM_INFINITY;
    ASSERT_EQ(prlimit(user.process(), RLIMIT_FSIZE, &room, nullptr), 0);
    leave(user, enter, "Can't overwrite");
    // The same builder saves now, so the change was still in its memory after the failure.
    EXPECT_TRUE(save(user).starts_with("// New\nselect\n"));
}

TEST_F(builder_program, what_would_not_run_is_saved_only_when_the_user_insists) {
    const std::pair<std::string, std::string> cases[] = {
        {"select town from customers where twon = input alpha \"Town\"\n", "twon"},
        {"update items set price = \"low\"\n", "ixed"},
        {"select town from customers format is lst title line 1 cust-no\n", "cust-no"},
        {"select town from customers format is rpt detail print cust-no\n", "cust-no"}};
    for (const auto& [enquiry, blamed] : cases) {
        SCOPED_TRACE(enquiry);
        terminal user = open(enquiry);
        add_comment(user);
        const std::string before = files();
        // Enter at the question declines and leads back to the main screen, where the second round
        // asks again; y then saves. Before either answer the file must still hold the old text.
        for (const std::string& answer : {enter, std::string("y")}) {
            press(user, cancel, "Save changes ?");
            press(user, "y", blamed);
            press(user, enter, "all the same ?");
            EXPECT_EQ(file(), enquiry);
            user.type(answer);
        }
        EXPECT_EQ(user.wait_for_end(), 0);
        EXPECT_TRUE(file().starts_with("// New\n"));
        EXPECT_EQ(files(), before);
    }
}

TEST_F(builder_program, the_check_passes_unions_and_includes_and_needs_no_data) {
    book.write_file("lines.inc", "detail print town\n");
    // Without the data files the check can rely only on the dictionary. The save below would not
    // get to its end if the check stopped at an error.
    book.run("rm customers.*");
    for (const char* enquiry : {"select town from customers union select town from customers\n",
                                "select town from customers format is rpt\n#include \"lines.inc\"\n",
                                "delete from customers where town = input alpha \"Town\"\n"}) {
        terminal user = open(enquiry);
        add_comment(user);
        const std::string before = files();
        EXPECT_TRUE(save(user).starts_with("// New\n"));
        EXPECT_EQ(files(), before);
    }
}

// Stopped, the builder gets both at once, as when a session is shut down.
TEST_F(builder_program, a_hang_up_beside_a_request_to_end_does_not_cut_the_end_short) {
    for (const bool at_once : {true, false}) {
        terminal user = open(towns);
        user.wait_for(main_screen);
        // While the process is stopped, both signals wait and arrive together when it continues.
        // In the other round the hang-up follows the request as the terminal goes away.
        if (at_once) kill(user.process(), SIGSTOP);
        kill(user.process(), SIGTERM);
        at_once ? void(kill(user.process(), SIGHUP)) : user.hang_up();
        kill(user.process(), SIGCONT);
        const int status = user.wait_for_end();
        // Which of the two signals the builder ends by is left open, but it must be one of them.
        EXPECT_TRUE(status == SIGTERM || status == SIGHUP) << status;
        // The terminal must echo again after the end. With the line hung up there is none left to
        // ask, so this counts only for the first round.
        EXPECT_TRUE(!at_once || user.echoes());
    }
}

TEST_F(builder_program, a_hang_up_ends_it_and_leaves_no_file_behind) {
    book.write_file("test.enq", towns);
    const std::string before = files();
    // Each entry brings a fresh builder into another state: a window, a form being corrected, the
    // title lines, and the question whether to save. Even at that question a hang-up must not
    // write the file.
    for (const auto& [typed, shown] :
         std::map<std::string, std::string>{{"s", "New-Object"},
                                            {"mc", "Suppress display"},
                                            {"rt", "TITLE LINES"},
                                            {"o" + cancel + cancel, "Save changes"}}) {
        terminal user = start();
        user.wait_for("test.enq");
        press(user, "s", main_screen);
        press(user, typed, shown);
        user.hang_up();
        EXPECT_EQ(user.wait_for_end(), SIGHUP) << shown;
        EXPECT_EQ(file(), towns);
        EXPECT_EQ(files(), before);
    }
}

// BUILDER_STORM is the number of rounds.
TEST_F(builder_program, damaged_files_and_random_keys_never_crash_it) {
    const std::string sources[] = {
        book.run("cat " examples_folder "/sales.enq"),
        book.run("cat " examples_folder "/owed.enq"),
        "select a.town n = a.cust-no + 1 w = input alpha prompt is 'W' from a = customers, outer orders "
        "where n > 3\n",
        "update items set price = price * 2 stock = input numeric 'Stock' where stock < 9\n",
        "insert into items (item-no price) select item-no amount from order-lines\n",
        "delete from orders\n",
        ""};
    // Repeated entries raise the odds: enter has three of the 13 places, down and cancel two each.
    const std::string special[] = {enter, enter,  enter,  up,     down,    down, left,
                                   right, cancel, cancel, finish, page_up, help};
    const std::string_view letters = "smwghocrxadnpvftluyik1 \"(";
    for (int seed = 0; seed < setting("BUILDER_STORM", 14); seed++) {
        // The number of the round is the seed, so a round types the same keys in each run and the
        // seed in a failure message is enough to repeat it.
        std::mt19937 random(seed);
        std::string source = sources[seed % std::size(sources)];
        if (!source.empty() && random() % 4 == 0) source.resize(random() % source.size());
        // The text may have been cut to nothing just above, and a remainder by zero is undefined,
        // so it has to be tested again.
        if (!source.empty() && random() % 4 == 0)
            source[random() % source.size()] = static_cast<char>(random());
        std::string typed;
        for (int count = 0; count < 400; count++)
            typed += random() % 2 ? special[random() % std::size(special)]
                                  : std::string(1, letters[random() % letters.size()]);
        terminal user = open(source);
        // Waits for any output at all, because a damaged enquiry may lead to a message in place of
        // the main screen.
        user.wait_until([&] { return user.screen().find_first_not_of(" \n") != std::string::npos; },
                        "a screen");
        user.type(typed);
        user.wait_for_silence();
        user.hang_up();
        const int status = user.wait_for_end();
        // The keys may have ended the builder normally, the hang-up may have done it, or the
        // source was refused with 250 or more. A crash shows as the number of its signal, such as
        // 11 for a bad memory access, and fails.
        EXPECT_TRUE(status == 0 || status == SIGHUP || status >= failed) << "seed " << seed << ": " << status;
    }
}
