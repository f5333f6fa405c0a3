#include "lib/site/message_texts.h"

#include <unistd.h>

#include "tests/support/installation_fixture.h"

namespace {

struct texts : installation {
    // Runs a check in a fresh process, because the language is settled once for each.
    void in_language(const char* language, bool (*check)()) {
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        EXPECT_EXIT(
            {
                setenv("ZORLANGUAGE", language, 1);
                const bool passed = check();
                TearDown();  // the process has an installation of its own
                _exit(passed ? 0 : 1);
            },
            testing::ExitedWithCode(0), "")
            << language;
    }
    static bool is(int number, std::string_view text) {
        if (lang_trans(number) == text) return true;
        fprintf(stderr, "%d: %s\n", number, lang_trans(number));
        return false;
    }
};

}  // namespace

TEST_F(texts, come_from_the_tables) {
    static const message_text program_texts[] = {{10001, "%d records"}};
    hooks.texts = program_texts;
    EXPECT_STREQ(lang_trans(5), "No");
    EXPECT_STREQ(lang_trans(10001), "%d records");
    EXPECT_STREQ(lang_trans(0), "");
    EXPECT_STREQ(lang_trans(-3), "");
    EXPECT_STREQ(lang_trans(99999), "99999: No Text!");
    EXPECT_EQ(lang_trans(99999), lang_trans(99999));
}

TEST_F(texts, are_translated_where_a_sound_translation_exists) {
    static const message_text program_texts[] = {{10001, "%d records"}, {10002, "%s and %d"}};
    hooks.texts = program_texts;
    write_file(
        "nls/fr/0999.txt",
        "# French\n   4 \"Oui\"\n5\t\"\\\"Non\\\" \\\\ \\n\" ignored\n6 \"\"\n7 \"open\nx 8 \"Entr\xC3\xA9"
        "e\"\n");
    write_file("nls/fr/10999.txt", "10001 \"%s enregistrements\"\n10002 \"%-5s et %03d\"\n");
    in_language("fr", [] {
        return is(5, "\"Non\" \\ \\n") && is(4, "Oui") && is(6, "Retry") && is(7, "Cancel") &&
               is(8, "Entry") && is(10001, "%d records") && is(10002, "%-5s et %03d") &&
               is(5022, lang_trans(5022));
    });
    in_language("../nls/fr", [] { return is(4, "Yes"); });
    in_language("de", [] { return is(4, "Yes"); });
}
