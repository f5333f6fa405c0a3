#include "runtime/screens/custom/customisation_text.h"

#include <gtest/gtest.h>

#include <sstream>

#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/custom/customiser.h"

namespace {

struct parsed {
    std::vector<cust_entry> entries;
    std::string reports;

    explicit parsed(const std::string& text) {
        const scoped_value<std::uint8_t> batch(_batched, 1);
        const scoped_value<std::span<const message_text>> texts(hooks.texts, runtime_texts);
        testing::internal::CaptureStdout();
        for (const auto& screen : parse_customisations(text, "a.pcs", cust_origin::plain_file))
            entries.insert(entries.end(), screen->entries.begin(), screen->entries.end());
        end_disp_int();
        reports = testing::internal::GetCapturedStdout();
    }
    bool reported(const std::string& text) const { return reports.find(text) != reports.npos; }
};

}  // namespace

static parsed accept_with(const std::string& properties) {
    return parsed("screen s\n{\naccept\n{\n" + properties + "\n}\n}\n");
}

TEST(customisation_text, reads_looks_and_colours) {
    const cust_entry named = accept_with("attr = bold , shiny,underlined\ncolour=red / white").entries[0];
    EXPECT_EQ(named.attributes, 0x00A0);
    EXPECT_EQ(named.foreground, 0xFC00);
    EXPECT_EQ(named.background, 0xFFFF);
    EXPECT_EQ(accept_with("color = 16711680").entries[0].foreground, 0x801F);
}

TEST(customisation_text, an_unquoted_default_that_is_no_number_names_a_field) {
    const std::pair<const char*, bool> cases[] = {
        {"cust.town[2]", true}, {"'cust.town'", false}, {"-12.5", false}, {"two words", false}, {"", false}};
    for (const auto& [value, is_field] : cases) {
        const cust_entry entry = accept_with(std::string("default = ") + value).entries[0];
        EXPECT_TRUE(entry.default_text) << value;
        EXPECT_EQ((entry.flags & cust_default_is_field) != 0, is_field) << value;
    }
}

TEST(customisation_text, faults_are_reported_and_the_rest_is_read) {
    const parsed file =
        accept_with("first\nscale = 30\nallow = 'a', 'b'\ndisallow = c\ntype = second\nreadonly = yes");
    EXPECT_TRUE(file.reported("(line 5) Invalid/unknown Screen Cust entry: first")) << file.reports;
    EXPECT_TRUE(file.reported("(line 6) Scaling factor invalid: a.pcs"));
    EXPECT_TRUE(file.reported("Can't have both allowed and disallowed"));
    EXPECT_FALSE(file.reported("second"));
    EXPECT_EQ(file.entries[0].scale, 0);
    EXPECT_EQ(file.entries[0].run, "'a', 'b'");
    EXPECT_EQ(file.entries[0].flags, cust_allowed | cust_read_only);
    for (const auto& [scale, taken] : {std::pair(49, 0), {50, 50}, {1000, 1000}, {1001, 0}})
        EXPECT_EQ(accept_with("scale = " + std::to_string(scale)).entries[0].scale, taken);
}

TEST(customisation_text, window_entries_of_a_screen_are_one) {
    const parsed file("menu\n{\nwindow\n{\nwindow_size = 10, 40\n}\nwindow\n{\ntitle = \"a \"\"b\"\"\" c");
    ASSERT_EQ(file.entries.size(), 1u);
    EXPECT_EQ(file.entries[0].orig_col, 40);
    EXPECT_EQ(file.entries[0].title, "a \"b\"");
}

TEST(customiser, learns_the_shares_that_have_a_path) {
    std::istringstream configuration(
        "path = /early\n[global]\n  NETBIOS NAME = books \n[none]\npath =\n[data]\n\tpath = "
        "/srv/data\n[lib]\nPATH=/l\n");
    std::string host = "own";
    EXPECT_EQ(smb_share_map(configuration, host), "data=/srv/data:lib=/l");
    EXPECT_EQ(host, "books");
}
