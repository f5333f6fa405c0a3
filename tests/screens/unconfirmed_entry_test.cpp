// What a clerk has not confirmed never reaches a file, whether she mistypes, cancels, or loses her line.
#include <gtest/gtest.h>

#include <fstream>
#include <set>

#include "lib/site/session_table.h"
#include "tests/support/screen_program.h"

using namespace keys;

namespace {

// Drives an order-entry screen through a terminal and compares a listing of the data files with
// what was confirmed. `order_desk` creates the files afresh for a test, and a batch program reads
// them back, often while the screen session is still open. These definitions go in front of the
// three program texts, so that screen, creator and lister agree on the records. The tests wait for
// a prompt or message before they type on, which keeps them in step with the program.
const std::string objects = R"(
    OBJECT items TYPE INDEXED FILE "items" RECORD item PIC 999 stock PIC 999 END-RECORD KEY item UNIQUE
    OBJECT orders TYPE INDEXED FILE "orders"
        RECORD order-no PIC 999 due TYPE DATE wanted PIC 999 price PIC 999.99 END-RECORD KEY order-no UNIQUE
)";

struct order_desk : testing::Test {
    // The INSERT into scratch before the first prompt gives a running session a temporary file,
    // which the last test looks for. Booking changes the stock before its CONFIRM, so a
    // transaction that is cut off there has something to undo. In quick mode the CONFIRM is
    // skipped and the second screen comes instead.
    screen_program program{objects + R"(
        OBJECT scratch TYPE SEQUENTIAL RECORD mark PIC 9 END-RECORD
        MODE book PROMPT "Book" PERFORM booking
        MODE quick PROMPT "Quick" ENTRY-ONCE PROCESS
        SCREEN main PRIMARY orders ALLOW entry correct book quick
        BEFORE
            OPEN scratch TEMPORARY  INSERT scratch
        DETAIL
            ACCEPT order-no @ 2,10 HELP "Number?"
            ACCEPT due @ 3,10 HELP "Due?"
            ACCEPT wanted @ 4,10 LOOK-UP items HELP "Item?"
            ACCEPT price @ 5,10 HELP "Price?"
            IF SCREEN-MODE = quick DO remark SAME ONCE END-IF
            CONFIRM WHEN SCREEN-MODE <> quick END-CONFIRM
        END-SCREEN
        SCREEN remark DETAIL ACCEPT mark @ 7,10 HELP "Remark?" END-SCREEN
        PROCEDURE booking
            BEGIN WORK
            GET items KEY IS 1 LOCK  SET stock -= 1  UPDATE items
            ACCEPT mark @ 7,10 HELP "Mark?"
            CONFIRM COMMIT WORK END-CONFIRM
        END-PROCEDURE)"};

    order_desk() {
        program.compile("create", objects + R"(
            PROCEDURE main
                OPEN items CREATE  SET item = 1  SET stock = 50  INSERT items
                OPEN orders CREATE  SET order-no = 1  SET wanted = 1  SET price = 5  INSERT orders
            END-PROCEDURE)");
        // It locks what it lists, and so fails on a record that is still locked.
        program.compile("list", objects + R"(
            PROCEDURE main
                LOCK-METHOD NO-WAIT
                EXTRACT items ALL LOCK DETAIL MESSAGE item stock END-EXTRACT
                EXTRACT orders ALL LOCK DETAIL MESSAGE order-no " " wanted price END-EXTRACT
            END-PROCEDURE)");
        program.run_batch("create");
    }

    // The listing puts fields side by side at their full width: item 1 and stock 50 are "  1" and
    // " 50". A price of 5 takes six places, as "  5.00".
    static constexpr char at_first[] = "  1 50\n  1   1  5.00\n";
    std::string files() const { return program.run_batch("list"); }

    std::set<std::string> file_names() const {
        std::set<std::string> names;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(program.installation))
            names.insert(entry.path());
        return names;
    }

    // Counts the records whose process number isn't zero, so a slot that was given up but remains
    // in the table doesn't count. A table that can't be opened counts as 0.
    int sessions() const {
        std::ifstream table(program.installation / "lib/zorutab");
        int count = 0;
        for (utab_record record; table.read(reinterpret_cast<char*>(record.data()), record.size());)
            count += get_be32(record.data() + utab_pid) != 0;
        return count;
    }
};

}  // namespace

TEST_F(order_desk, bad_input_gives_its_message_and_changes_no_file) {
    terminal user = program.start();
    press(user, "", "Correct");
    press(user, "e", "Number?");
    // One entry goes on through the whole table: each text starts in the field that the mistake
    // before it left open. The last one completes order 1, which exists already, so the unique key
    // refuses it even after the "y".
    const std::pair<const char*, const char*> mistakes[] = {
        {"1\r31/2/2024\r", "Incorrect number of days in month"},
        {"1/3/2024\r2\r", "Value not present in object - items"},
        {"1\r9x\r", "Value must be numeric"},
        {"9.999\r", "Maximum decimal places is: 2"},
        {"9\ry\r", "Can't insert"},
    };
    for (const auto& [typed, message] : mistakes) {
        press(user, typed, message);
        EXPECT_EQ(files(), at_first) << message;
        user.type(enter);
        user.wait_until_gone(message);
    }
}

TEST_F(order_desk, cancelling_asks_first_and_only_what_is_confirmed_is_stored) {
    terminal user = program.start();
    press(user, "", "Correct");
    press(user, "e2\r", "Due?");
    press(user, cancel, "Really cancel entry?");
    user.type("n");
    user.wait_until_gone("Really cancel entry?");
    // The 9 reaches the CONFIRM, but "up" leads back to the price and 7 replaces it. Order 2 must
    // therefore be stored with 7.00.
    press(user, "1/3/2024\r1\r9\r", "Confirm (Y/N)?");
    press(user, up, "Price?");
    press(user, "7\ry\r", "Number?");
    press(user, "3\r1/3/2024\r", "Item?");
    press(user, cancel, "Really cancel entry?");
    user.type("y");
    user.wait_until_gone("Really cancel entry?");
    // The first cancel gave up only the entry of order 3; this one, outside an entry, ends the
    // program with status 0.
    user.type(cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(files(), std::string(at_first) + "  2   1  7.00\n");
}

TEST_F(order_desk, a_lost_line_ends_the_program_and_leaves_nothing_behind) {
    const struct {
        const char *where, *typed, *shown;
        int status = 1;  // 255 is a failed run, as is one that ends with its transaction open
    } cases[] = {
        {"in an entry", "e2\r1/3/2024\r1\r9", "Price?"},
        {"at the CONFIRM of an entry", "e2\r1/3/2024\r1\r9\ry", "Confirm (Y/N)?"},
        {"at a message", "e2\r1/3/2024\r7\r", "Value not present"},
        {"when asked whether to cancel", "e2\r\33OH", "Really cancel entry?"},
        {"in a correction", "c\r2/3/2024\r", "Item?"},
        {"at the CONFIRM of a correction", "c\r\r\r8\r", "Confirm (Y/N)?"},
        {"on the second screen of an entry that nobody confirms", "q2\r1/3/2024\r1\r9\r", "Remark?"},
        {"when asked there", "q2\r1/3/2024\r1\r9\r\33[19~", "Really cancel entry?"},
        {"in a transaction", "by\r", "Mark?", 255},
        {"at the CONFIRM of a transaction", "by\r1\r", "Up-Arrow", 255},
    };
    // Taken after the constructor has created the data files and before a session starts. The
    // listing runs inside the loop, so it must leave no new file either.
    const std::set<std::string> names = file_names();
    for (const auto& test : cases) {
        SCOPED_TRACE(test.where);
        terminal user = program.start();
        press(user, "", "Correct");
        press(user, test.typed, test.shown);
        EXPECT_EQ(sessions(), 1);
        EXPECT_NE(file_names(), names);  // the temporary ones
        user.hang_up();
        // The end has to be awaited before the checks that follow, since the program removes its
        // session and its temporary files on its way out.
        EXPECT_EQ(user.wait_for_end(), test.status);
        EXPECT_EQ(sessions(), 0);
        EXPECT_EQ(file_names(), names);
        EXPECT_EQ(files(), at_first);
    }
}
