/*
 * Checks how reports fill the screen: paging, long texts, letters of several bytes and the user's
 * way out. The fixture puts the screen's printer in place of err_print and afterwards gives the
 * old one back. Keys in script answer the wait at a full page.
 */
#if __has_include("tests/support/test_screen.h")
#include "language/screen_messages.h"

#include "language/compile_messages.h"
#include "language/scanner.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "tests/support/test_screen.h"

namespace {

class messages_on_screen : public test_screen {
  protected:
    void SetUp() override {
        test_screen::SetUp();
        printer = err_print;
        open_text("prog", "x");
        show_reports_on_screen();
        err_curr = errflg = error_cnt = 0;
    }
    void TearDown() override {
        err_print = printer;
        errflg = error_cnt = 0;
        test_screen::TearDown();
    }
    err_printer printer;
};

}  // namespace

TEST_F(messages_on_screen, waits_when_it_is_full_and_starts_again_at_the_top) {
    for (int i = 1; i <= 22; ++i) warn_msg("Report", std::to_string(i));
    EXPECT_EQ(line(0), "prog, WARNING  Report - '1'");
    EXPECT_EQ(line(21), "prog, WARNING  Report - '22'");
    script = {di_key_enter};
    warn_msg("Report", "23");
    EXPECT_EQ(line(0), "prog, WARNING  Report - '23'");
    EXPECT_EQ(line(1), "");
}

TEST_F(messages_on_screen, shows_all_of_a_long_report) {
    const std::string name(60, 'n');
    warn_msg("Field is not a leading key field", name);
    warn_msg("Next");
    // The text before the name takes 50 columns and the quoted name 62, so the break falls at the
    // last blank, before the name.
    EXPECT_EQ(line(0), "prog, WARNING  Field is not a leading key field -");
    EXPECT_EQ(line(1), "'" + name + "'");
    EXPECT_EQ(line(2), "prog, WARNING  Next");
}

TEST_F(messages_on_screen, take_a_second_row_for_letters_and_not_for_their_bytes) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    // With its quotes, the name has 22 characters in 41 bytes: the report takes 72 columns, but
    // would take 91 if bytes were counted.
    warn_msg("Field is not a leading key field", "Ονοματεπώνυμο μαθητή");
    EXPECT_EQ(line(1), "");
}

TEST_F(messages_on_screen, ends_the_program_when_the_user_has_seen_enough_errors) {
    for (int i = 1; i <= 22; ++i) err_msg("Report");
    // err_msg sets errflg, without which cancelling would just go on to a new page.
    script = {di_key_cancel};
    EXPECT_THROW(err_msg("Report"), std::runtime_error);
}
#endif
