/*
 * Shows a list of thirty numbers with zorlst on a terminal and checks how it fills windows, waits
 * for OK and ends. view() writes the extract and the list source into the firm's directory and
 * starts the program there; the tests then act as its user. The firm must outlive the terminal,
 * whose program works on its files.
 */
#include <gtest/gtest.h>
#include <signal.h>

#include "enquiry/common/extract.h"
#include "tests/support/screen_program.h"

// A list of the numbers 1001 to 1030 on a terminal.
static terminal view(const screen_program& firm, const std::string& section) {
    const xtr_column column{
        .name = "nr", .desc = make_desc(fd_digits, 4, 0), .length = 4, .type = column_type::numeric};
    const std::vector<std::uint8_t> heading = xtr_heading({&column, 1}, column.length);
    std::string extract(heading.begin(), heading.end());
    // Four digits to a record, without separators, matching the column's length.
    for (int number = 1001; number <= 1030; ++number) extract += std::to_string(number);
    firm.write_file("all.xtr", extract);
    firm.write_file("all.enq", "format is lst\n" + section + "\n");
    return terminal({"env", "-C", firm.directory, zorlst_path, "all.enq", "all.xtr"},
                    {.environment = {{"TALVEN", firm.installation}}});
}

TEST(list_window, shows_a_window_full_at_a_time) {
    // The layout must be the same with and without a report clause.
    for (const char* section : {"report width 60 total nr", "total nr"}) {
        const screen_program firm;
        terminal user = view(firm, section + std::string(" display pic nr 99999"));
        user.wait_for(" OK");
        EXPECT_EQ(user.find("TALVEN SQL/LST - all.enq").row, 0);
        EXPECT_EQ(user.find("1019").row, 21);
        EXPECT_EQ(user.find("1020").row, -1);
        user.type(keys::enter);
        // The total, 30 * (1001 + 1030) / 2 = 30465, stands in the second window only. Waiting for
        // it first keeps the " OK" of the first window from being taken for the new one.
        user.wait_for("30465");
        user.wait_for(" OK");
        EXPECT_EQ(user.find("1020").row, 0);
        user.type(keys::enter);
        EXPECT_EQ(user.wait_for_end(), 0);
        EXPECT_TRUE(user.echoes());
    }
}

TEST(list_window, ends_when_it_is_cancelled_or_terminated) {
    const screen_program firm;
    terminal user = view(firm, "");
    user.wait_for(" OK");
    user.type(keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 0);

    terminal other = view(firm, "");
    other.wait_for(" OK");
    kill(other.process(), SIGTERM);
    other.wait_for("*** Terminated with signal 15 ***");  // which waits only for a while
    EXPECT_EQ(other.wait_for_end(), SIGTERM);
}

TEST(list_window, errors_stay_until_they_are_read) {
    const screen_program firm;
    terminal user = view(firm, "total nothing");
    user.wait_for(" OK");
    EXPECT_GE(user.find("all.enq, line 2: ERROR  Field not defined - 'nothing'").row, 0);
    user.type(keys::enter);
    EXPECT_EQ(user.wait_for_end(), 2);
}
