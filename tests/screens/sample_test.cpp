// The sample application on a terminal: a clerk's day, two clerks, a lost line, and random keys.
#include <fstream>
#include <random>

#include "tests/screens/clerk.h"
#include "tests/support/sample_fixture.h"

using namespace keys;

// Drives the sample application through terminals and checks both what the screens show and what
// the files hold afterwards. One test enters, corrects and removes records through a whole day,
// others let several clerks compete for stock or for one order, or cut the line in the middle of a
// step, and the last types random keys. Steps wait for a text on the screen before the next one is
// typed, which also fixes the order of events between terminals.
const std::string menu = "Quit", question = "Confirm (Y/N)?";
const std::string asks_for_item = "F1 lists the items", asks_for_quantity = "How many";

TEST_F(sample, a_clerks_day) {
    terminal user({examples_folder "/run", book.directory}, {.environment = book.environment()});
    user.wait_for(menu);

    press(user, "c", "Baker & Sons");
    expect_message(user, "e1002\r", "Value already present in object - customers");
    expect_message(user, "10x\r", "Value must be numeric");
    press(user, "1004\rAbbey Forge\rBath\ry\r1005\rNobody\r\ry\r" + cancel, "Enter values");
    press(user, "f1003\r", "Mill Lane School");
    press(user, "c\rSelby\ry\r", "Correct values");
    expect_message(user, "f1001\rr", "This customer has orders and must stay");
    press(user, "f1005\r", "Nobody");
    user.type("ry\r");
    // A removal shows no new text to wait for, so the test waits for the name to vanish before it
    // goes on.
    user.wait_until_gone("Nobody");
    press(user, cancel, menu);

    press(user, "o", "Harbour Garage");
    // February has no 31st. The question stays open after the message, and the next line types
    // another date into it.
    expect_message(user, "e7\r31/2/2026\r", "Incorrect number of days in month");
    press(user, "24/11/2026\r" + help, "Abbey Forge");
    press(user, "\r\r", question);
    press(user, "y\r", asks_for_item);
    expect_message(user, "x-999\r", "Value not present in object - items");
    press(user, "", "Cordless drill");
    press(user, down + "\r\r", asks_for_quantity);
    expect_message(user, "2\r", "Only 1 in stock");
    expect_message(user, "0.5\r", "decimal");
    press(user, "1\ry\rb-100\r3\r", question);
    // Going up from the question leads back to the quantity, so the 3 becomes a 4 before the line
    // is stored.
    press(user, up, asks_for_quantity);
    press(user, "4\ry\rn-100\r9\ry\rs-005\r" + cancel, "Really cancel entry?");
    press(user, "y", "Remove");
    // Ten boxes at 12.50 make 125.00. With the drill at 149.00 the order comes to the 274.00 that
    // is expected next.
    press(user, "ry\rc10\ry\r", "125.00");
    press(user, cancel, "274.00");
    press(user, cancel, menu);

    press(user, "m\r\r", "Report finished");
    EXPECT_EQ(user.line(0), "Orders of 11/2026                       Page   1");
    for (const char* line : {"Baker & Sons         Leeds", "Abbey Forge          Bath",
                             "  24-NOV-2026  10 Bolt M8, box of 100     125.00",
                             "All customers                             678.34"})
        EXPECT_GE(user.find(line).row, 0) << line << "\n" << user.screen();
    press(user, enter, menu);
    user.type("q");
    EXPECT_EQ(user.wait_for_end(), 0);

    EXPECT_EQ(contents(), after_the_day);
}

TEST_F(sample, only_one_of_three_clerks_sells_the_last_drill) {
    load();
    terminal quick = clerk(), entering = clerk(), correcting = clerk();
    for (terminal* user : {&quick, &entering, &correcting}) user->wait_for(menu);
    press(quick, "of1\rled-450\r1\r", question);
    press(entering, "of4\rled-450\r1\r", question);
    // All three must stand at their questions before the first one answers, so that each has
    // passed the first check of the stock while the drill was still there. The third needs a
    // detour: he stores another line first, then goes up to the drill and asks for 3.
    press(correcting, "of2\rles-005\r1\r", question);
    press(correcting, "y\r", asks_for_item);
    press(correcting, cancel, "Remove");
    press(correcting, up + "c3\r", question);
    press(quick, "y\r", asks_for_item);

    // The stock is checked again when the answer is given. After the same sale a new line may have
    // 0, but the corrected one 2.
    expect_message(entering, "y\r", "Meanwhile only 0 are left");
    press(entering, "c", asks_for_quantity);
    EXPECT_EQ(entering.find("D-450").row, -1) << entering.screen();
    expect_message(correcting, "y\r", "Meanwhile only 2 are left");
    // Three drills at 149.00 were on the screen. The refused number must not stay there.
    correcting.wait_until_gone("447.00");
    press(correcting, "c", asks_for_quantity);
    EXPECT_EQ(correcting.cursor().row, correcting.find("D-450").row) << correcting.screen();
    expect_no_goods_lost();
}

TEST_F(sample, two_clerks_add_lines_to_one_order) {
    load();
    terminal first = clerk(), second = clerk();
    for (terminal* user : {&first, &second}) user->wait_for(menu);
    // The head of order 7 is stored with the first y, before the second clerk looks for it.
    press(first, "oe7\r1/11/2026\r1001\ry\rb-100\r", asks_for_quantity);
    press(second, "of7\rlen-100\r", asks_for_quantity);
    press(first, "1\r", question);
    // The first clerk is at his question and holds the order, so the second has to wait for the
    // answer. This is what gives their lines the numbers 1 and 2 instead of the same one.
    press(second, "2\r", "WAITING FOR orders");
    press(first, "y\r", asks_for_item);
    second.wait_for(question);
    press(second, "y\r", asks_for_item);
    EXPECT_NE(contents().find("7 1 B-100  1   12.50\n    7 2 N-100  2   14.50\n"), std::string::npos)
        << contents();
    expect_no_goods_lost();
}

TEST_F(sample, a_lost_line_leaves_orders_and_stock_as_they_were) {
    load();
    const std::string before = contents();
    // The line is lost at four points: with the answer typed but not sent, while correcting, while
    // removing, and in the list that F1 opens.
    const std::pair<const char*, const char*> cases[] = {{"oleb-100\r3\ry", "Confirm (Y/N)? y"},
                                                         {"olc9\r", "Up-Arrow"},
                                                         {"olr", "Confirm"},
                                                         {"ole\33OP", "Choose"}};
    for (const auto& [typed, shown] : cases) {
        SCOPED_TRACE(typed);
        terminal user = clerk();
        user.wait_for(menu);
        press(user, typed, shown);
        user.hang_up();
        // The files are compared only when the program has ended, as it may still be undoing its
        // work until then. Every case starts from the same contents because the one before has
        // changed nothing.
        user.wait_for_end();
        EXPECT_EQ(contents(), before);
        EXPECT_TRUE(std::filesystem::is_empty(book.temporaries));
    }
    expect_no_goods_lost();
}

// --- random keys. SAMPLE_STORM says how many, SAMPLE_SEED which. ---

// Mostly what leads somewhere. Left out are the keys that print or start the mail program.
static std::string random_keys(std::mt19937& random) {
    static const std::vector<std::string> kinds[] = {
        {enter, enter, "y\r", "y\r", "n\r", "y"},
        {"c", "o", "e", "e", "l", "l", "r", "f", "m"},
        {"cy\r", "ry\r", "c2\ry\r", "eb-100\r1\ry\r", "n-100\r2\ry\r", "e8\r\r1003\ry\r", "e7\rSeven\r\ry\r"},
        {cancel, cancel + "y", cancel + "y" + down},
        {"1\r", "2\r", "4\r", "999\r", "0\r", "-1\r", "1.5\r", "1001\r", "1002\r", "s-005\r", "d-450\r",
         "3/11/2026\r"},
        {up, up, down, down, left, right, page_up, finish, cancel, cancel, help, help},
        {"\t", "\b", "\7", "\2", "\27", "\33[2~", "\33[3~", "\33[21~", "\33[23~", "\33[Z", " ", "ö", "&", "%",
         std::string(30, '9'), info, command, stop_all},
    };
    // Draws a kind first and then one of its keys, so a short kind weighs as much as a long one,
    // and a repeated entry counts twice. Enter alone comes with 1/7 * 2/6, about one turn in 21.
    const std::vector<std::string>& kind = kinds[random() % std::size(kinds)];
    return kind[random() % kind.size()];
}

TEST_F(sample, survives_random_keys) {
    load();
    make_user_a_clerk();
    std::mt19937 random(setting("SAMPLE_SEED", 13));
    for (int left = setting("SAMPLE_STORM", 600); left > 0;) {
        terminal user = clerk();
        user.wait_for(menu);
        const std::string ways_in[] = {"", "c", "o", "ol", "ol", "of4\rl"};
        std::string history = ways_in[random() % std::size(ways_in)];
        user.type(history);
        // A session ends after 100 turns or when the program does, and the next starts with a new
        // terminal. The 600 turns thus make at least six sessions.
        for (int turns = 100; turns > 0 && left > 0 && !user.has_ended(); --turns, --left) {
            // A message is mostly acknowledged at once, else many of the keys would be spent on
            // it. The remaining quarter tries other keys there.
            const bool acknowledges = user.find(" OK ").row >= 0 && random() % 4 != 0;
            const std::string typed = acknowledges ? enter : random_keys(random);
            history += " " + testing::PrintToString(typed);
            user.type(typed);
            ASSERT_NO_THROW(wait_until_idle(user)) << history;
        }
        SCOPED_TRACE(history + "\n" + user.screen());
        // Read before the line is cut, since that may write to the log by itself.
        ASSERT_EQ(book.run("cat \"$TALVEN/lib/error.log\""), "");
        // Must be asked before hang_up, which ends the program as well. A status of 1 is accepted
        // only if the lost line was the cause.
        const bool by_itself = user.has_ended();
        user.hang_up();
        const int status = user.wait_for_end();
        ASSERT_TRUE(status == 0 || (!by_itself && status == 1)) << status;
        book.run(": > \"$TALVEN/lib/error.log\"");  // it notes a transaction that the lost line has undone
    }
    book.run("bcheck customers items orders order_lines");
    expect_no_goods_lost();
    EXPECT_TRUE(std::filesystem::is_empty(book.temporaries));
}
