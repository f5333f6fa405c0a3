/*
 * Runs the language files in a temporary directory, from opening them through look-ups to stored
 * translations, and checks which programs see which translation. Messages are gathered through the
 * hook, so a test can demand a certain one or none. Separate from these, the last test checks
 * names and column types.
 */
#include "compiler/output/language_capture.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "compiler/definitions/name_checks.h"
#include "lib/program_hooks.h"

// Outside the fixture because the hook's lambda captures nothing.
static std::string shown;

namespace {

struct language_capture : testing::Test {
    std::filesystem::path directory;

    void SetUp() override {
        char name[] = "/tmp/languageXXXXXX";
        // mkdtemp writes the final name into the array, so the environment variable set next gets
        // the real directory.
        directory = mkdtemp(name);
        setenv("ZORLANGDIR", name, 1);
        setenv("ZORLANGUAGE", "fr", 1);
        shown.clear();
        hooks.message = [](const std::string& text) { shown += text; };
    }
    void TearDown() override {
        // The files are closed before their directory goes.
        close_language();
        unsetenv("ZORLANGDIR");
        unsetenv("ZORLANGUAGE");
        std::filesystem::remove_all(directory);
    }
};

}  // namespace

TEST_F(language_capture, translates_what_a_program_shows) {
    ASSERT_EQ(open_language(), 1) << shown;
    lang_set_sys_prog("", "sales/orders.spl");
    EXPECT_EQ(map_language("Name   :", 'D'), "Name   :");
    EXPECT_FALSE(language_text_mapped);
    EXPECT_EQ(upd_lang_map("Name   :", "Nom:", 'D'), 0);  // common to all programs
    // "Name:" has 5 columns and "Nom:" 4, so one blank goes in before the colon.
    EXPECT_EQ(map_language("Name:", 'D'), "Nom :");       // the colon stays where it stood
    EXPECT_TRUE(language_text_mapped);
    EXPECT_FALSE(language_local_text);
    EXPECT_EQ(map_language("123", 'D'), "123");

    lang_set_sys_prog("", "sales/invoices.spl");
    // This text ends in a blank, so it isn't a colon prompt: the blank is appended and the colon
    // stays next to the word.
    EXPECT_EQ(map_language("Name: ", 'D'), "Nom: ");
    EXPECT_EQ(map_language("Name :", 'D'), "Nom  :");
    // The translation was stored for type 'D'; type 'P' has its own entry, still untranslated.
    EXPECT_EQ(map_language("Name:", 'P'), "Name:");
    EXPECT_EQ(shown, "");
}

TEST_F(language_capture, keeps_a_programs_own_texts_for_its_source_and_its_table) {
    ASSERT_EQ(open_language(), 1) << shown;
    lang_set_sys_prog("", "sales/orders.spl");
    map_language("Total", 'D');
    // The look-up found no translation and left the flag false. Setting it here sends the update
    // to the program's own entry instead of the common one.
    language_local_text = true;
    EXPECT_EQ(upd_lang_map("Total", "Somme", 'D'), 0);
    lang_set_sys_prog("", "sales/orders.op6");
    EXPECT_EQ(map_language("Total", 'D'), "Somme");
    // Another program has another number, and no common entry was stored, so the text comes back
    // as it is.
    lang_set_sys_prog("", "sales/invoices.op6");
    EXPECT_EQ(map_language("Total", 'D'), "Total");
}

TEST_F(language_capture, stays_off_without_a_good_language_code) {
    setenv("ZORLANGUAGE", "fr1", 1);
    EXPECT_EQ(open_language(), -1);
    EXPECT_EQ(shown, "Invalid foreign language code in ZORLANGUAGE");
    unsetenv("ZORLANGUAGE");
    EXPECT_EQ(open_language(), 0);
    EXPECT_EQ(map_language("Name", 'D'), "Name");
}

TEST(names, are_checked) {
    const struct {
        const char* name;
        int fault;
    } cases[] = {{"Cust-Name", name_good}, {"", name_empty},       {"a.b", name_bad_character},
                 {"12-3", name_no_letter}, {"END-IF", name_taken}, {"$total%", name_good}};
    for (const auto& test : cases) {
        std::string name = test.name;
        EXPECT_EQ(checkname(name), test.fault) << test.name;
    }
    EXPECT_TRUE(checktype(column_type::date, 0x2080));
    EXPECT_FALSE(checktype(column_type::date, 0x2100));
}
