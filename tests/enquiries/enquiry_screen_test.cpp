// Enquiries as their user meets them: the questions on a terminal, his rights, and data on another host.
#include <gtest/gtest.h>

#include "tests/support/other_users.h"
#include "tests/support/permission_rules.h"
#include "tests/support/screen_program.h"
#include "tests/support/server_fixture.h"

namespace {

struct firm : screen_program {
    firm()
        : screen_program(R"(
            FIELD nr PIC 999  FIELD town PIC X(8)  FIELD due TYPE DATE  FIELD seen TYPE DATE-TIME
            OBJECT clients TYPE ISAM FILE "clients" RECORD nr town due seen END-RECORD  KEY IS nr UNIQUE
            PROCEDURE main  OPEN clients CREATE
              FOR nr = 1 TO 60
                SET town = concat("TOWN", str(nr))  SET due = 1-jan-2020 + nr
                SET seen = date-time(due, 13:05, TRUE)  INSERT clients
              END-FOR
            END-PROCEDURE)") {
        run("zorspl -b main && zordict create firm && zordict load firm main.op6");
    }

    terminal enquire(const std::string& options, const std::string& text) const {
        write_file("q.enq", text + '\n');
        return terminal(
            {"/bin/sh", "-c",
             "cd '" + directory.string() + "' && exec \"$TALVEN/bin/zorsql\" " + options + " q"},
            {.environment = {{"TALVEN", installation}, {"TMPDIR", temporaries}, {"ZORDICT", "firm"}}});
    }
    // And the status.
    std::string rows(const std::string& text, const std::string& settings = "") const {
        write_file("rows.enq", text + '\n');
        return run("{ ZORDICT=firm " + settings +
                   " zorsql -e rows 2>&1; echo $?; } | tr -d '\\r' | xargs -d '\\n'");
    }
};

}  // namespace

TEST(enquiry_screen, inputs_are_asked_in_order_and_the_list_is_viewed_page_by_page) {
    const firm books;
    terminal user = books.enquire("-dn", R"(select nr town from clients
        where nr >= input "Lowest" and town <> input upper-case "Not in" and due > input prompt is "Due after"
        and 0:30 > input "Opens at" and seen > input "Seen after"
        format is lst report width 60)");
    user.wait_for("Lowest?");
    user.type("x" + keys::enter);
    user.wait_for("Value must be numeric");
    user.type(keys::enter + "5" + keys::enter);
    user.wait_for("Not in?");
    user.type("town7" + keys::enter);
    user.wait_for("Due after?");
    user.type("6-jan-2020" + keys::enter);
    user.wait_for("Opens at?");
    user.type("00:00" + keys::enter);
    user.wait_for("Seen after?");
    user.type("x" + keys::enter);
    user.wait_for("Invalid date or time");
    user.type(keys::enter + "8/1/2020 13:04" + keys::enter);
    user.wait_for("View or Spool?");
    user.wait_for("View only Spool");
    EXPECT_GE(user.find("1: clients (index 1)").row, 0) << user.screen();
    user.type(keys::enter);
    user.wait_for("TOWN8");
    EXPECT_LT(user.find("TOWN7").row, 0);
    EXPECT_LT(user.find("TOWN6").row, 0);
    EXPECT_LT(user.find("TOWN60").row, 0);
    for (const char* on_next_page : {"TOWN35", "TOWN55"}) {
        user.wait_for("OK");
        user.type(keys::enter);
        user.wait_for(on_next_page);
    }
}

TEST(enquiry_screen, an_answer_has_as_many_letters_as_columns) {
    const firm books;
    books.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    const std::string title = "Συμβόλαιο πώλησης ακινήτου στον Πειραιά";
    terminal user = books.enquire("-sn", "select nr town from clients where nr = 7 and '" + title +
                                             "' = input \"Title\" format is lst report width 60");
    user.wait_for("Title?");
    user.type(title + keys::enter);
    user.wait_for("TOWN7");
}

TEST(enquiry_screen, a_warning_is_read_before_the_list_takes_its_place) {
    const firm books;
    terminal user = books.enquire("-sn", "select nr town from clients where nr = 7 and seen > 1-jan-2020");
    user.wait_for("WARNING");
    user.wait_for("OK");
    EXPECT_LT(user.find("SQL/LST").row, 0) << user.screen();
    user.type(keys::enter);
    user.wait_for("SQL/LST");
}

TEST(enquiry_screen, the_edge_of_the_window_leaves_no_shorter_number) {
    const firm books;
    terminal user = books.enquire("-sn", R"(select nr due from clients where nr = 7 format is rpt
        detail print "Due" due col 72 print "Sum" nr * 1000000 pic 9(8) col 74 print "--------" col 74
        print "Owed" 0 - nr pic "zzz9cr" col 76)");
    user.wait_for("Sum");
    user.wait_for("OK");
    EXPECT_GE(user.find(" ????????").row, 0) << user.screen();
    EXPECT_GE(user.find("  ??????").row, 0) << user.screen();
    EXPECT_GE(user.find("  ------").row, 0) << user.screen();
    EXPECT_LT(user.find("   7").row, 0) << user.screen();
}

TEST(enquiry_screen, no_leaves_a_delete_undone) {
    const firm books;
    for (const bool agrees : {false, true}) {
        terminal user = books.enquire("-n", "delete from clients where nr > 2");
        user.wait_for("WARNING: this will DELETE records from object clients.");
        user.type(keys::enter);
        user.wait_for("Do you wish to continue?");
        user.type(agrees ? "y" : keys::enter);
        if (!agrees) {
            user.wait_for("Aborted!!");
            user.type(keys::enter);
            user.wait_until_gone("Aborted!!");
        } else {
            user.wait_for("58 records deleted (from 58 records tested)");
        }
        user.wait_for("OK");
        user.type(keys::enter);
        EXPECT_EQ(user.wait_for_end(), agrees ? 0 : 255);
        EXPECT_EQ(books.rows("select count from clients"), agrees ? "2 0\n" : "60 0\n");
    }
    EXPECT_TRUE(std::filesystem::is_empty(books.temporaries));
}

TEST(enquiry_rights, changes_take_level_9_and_a_denied_object_is_refused) {
    firm books;
    books.run("sed -i 's/:9:E/:8:E/' \"$TALVEN/lib/zoruser\"");
    EXPECT_EQ(books.rows("delete from clients"), "You require level 9 security for data manipulation 255\n");
    books.compile("deny", program_for_rules({"* * D clients"}));
    books.run("mkdir -p \"$TALVEN/sysinfo\" && zorspl -b deny");
    EXPECT_NE(books.rows("select nr from c = clients").find("You are not permitted access"),
              std::string::npos);
}

TEST_F(file_server, gives_an_enquiry_the_same_rows) {
    const firm books;
    const std::string there =
        "ZORSERVER=localhost:" + data.string() + " setpriv --reuid nobody --regid nogroup --clear-groups";
    books.run("echo nobody:9:E >> \"$TALVEN/lib/zoruser\"");
    const std::string joined =
        "select a.nr b.town from a = clients, b = clients where a.nr = b.nr and a.nr in (3, 20, 59) order by "
        "b.town";
    const std::string here = books.rows(joined);
    EXPECT_EQ(here, "20|TOWN20 3|TOWN3 59|TOWN59 0\n");
    books.run("chmod 666 clients.* firm* && mv clients.* '" + data.string() + "' && cp -p firm* '" +
              data.string() + "'");
    copy_programs_if_out_of_reach(books);
    books.run("chmod -R a+rwX \"$TALVEN\" . \"$TMPDIR\"");
    EXPECT_EQ(books.rows(joined, there), here);
    EXPECT_EQ(books.rows("update clients set nr = nr + 100 where nr > 58", there), "0\n");
    EXPECT_EQ(books.rows("select nr from clients where nr > 57", there), "58 159 160 0\n");
}
