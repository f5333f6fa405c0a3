#include "lib/site/capability_file.h"

#include "tests/support/installation_fixture.h"

namespace {

struct capabilities : installation {
    std::string dev, init, raw;
    std::int16_t level = 0, no_ff = 0;
    const std::vector<cap_item> items = {{"dev", &dev, cap_text},
                                         {"init", &init, cap_text},
                                         {"raw", &raw, cap_raw},
                                         {"security", &level, cap_number},
                                         {"no_ff", &no_ff, cap_flag}};

    int read(const std::string& content, const char* entry = "laser") {
        write_file("lib/printers", content);
        messages.clear();
        return parse_cap(entry, "lib/printers", items, "zorprint");
    }
};

}  // namespace

TEST_F(capabilities, an_entry_is_read_over_its_lines) {
    ASSERT_EQ(read("# printers\n\nother, dev=x\nLASER |lp1, dev=/dev/lp1, security#5,\n# a comment\n\n"
                   "\tno_ff, init=\\e[0\\101\\0\\,\\8, raw=\\e[0m\nnext, dev=y\n"),
              0);
    EXPECT_EQ(dev, "/dev/lp1");
    EXPECT_EQ(level, 5);
    EXPECT_EQ(no_ff, 1);
    EXPECT_EQ(init, "\x1B[0A\x80,8");
    EXPECT_EQ(raw, "\\e[0m");
    EXPECT_TRUE(messages.empty());
    EXPECT_EQ(parse_cap("lp1", "lib/printers", items, "zorprint"), 0);
    EXPECT_EQ(parse_cap("next", "lib/printers", items, "zorprint"), 0);
    EXPECT_EQ(dev, "y");
    EXPECT_EQ(level, 0);
}

TEST_F(capabilities, quotes_hold_commas_and_themselves) {
    ASSERT_EQ(read("laser, dev=\"a,b\", init='it''s'"), 0);
    EXPECT_EQ(dev, "a,b");
    EXPECT_EQ(init, "it's");
}

TEST_F(capabilities, bad_definitions_are_reported_and_the_rest_is_read) {
    const std::string invalid = "zorprint: Invalid capability definition for ";
    ASSERT_EQ(read("laser, no_ff=1, security=5x, Dev=a, init=, dev=/dev/lp"), 0);
    EXPECT_EQ(messages, (std::vector<std::string>{invalid + "'no_ff'", invalid + "'security'",
                                                  "zorprint: Unknown capability 'Dev'", invalid + "'init'"}));
    EXPECT_EQ(no_ff, 0);
    EXPECT_EQ(level, 5);
    EXPECT_EQ(dev, "/dev/lp");
}

TEST_F(capabilities, missing_files_and_entries_are_reported) {
    EXPECT_EQ(read("laser2, dev=x\nlaser"), 0);
    EXPECT_EQ(dev, "");
    EXPECT_EQ(read("laser2, dev=x"), -1);
    EXPECT_EQ(messages[0], "zorprint: Can't find entry for 'laser'");
    EXPECT_EQ(parse_cap("laser", "lib/none", items, "zorprint"), -1);
    EXPECT_EQ(messages[1], "zorprint: can't open file '" + directory + "/lib/none' (errno=2)");
}
