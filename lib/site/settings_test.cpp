/*
 * Checks the settings by writing a control file into a test installation, running `zor_ctrl` and
 * comparing the globals. These outlive a single test, and zero bytes in a record keep earlier
 * values, so the fixture and some tests put defaults back by hand.
 */
#include "lib/site/settings.h"

#include <sys/stat.h>

#include "tests/support/installation_fixture.h"

namespace {

struct settings : installation {
    // All zero, so that a test sets only the bytes it is about.
    std::string record = std::string(sysctrl_bytes, '\0');
    mode_t mask = umask(022);

    void load() {
        write_file("lib/zorctrl", record);
        zor_ctrl();
    }
    // The variables must go before the load, or they would override the record again. The base
    // class comes last because `load` still writes into the installation.
    void TearDown() override {
        umask(mask);
        for (const char* name : {"ZORDECPT", "ZORMONTHS", "ZORTIMEOUT", "ZORSINGLEKEY", "ZORDATEFMT"})
            unsetenv(name);
        record.assign(sysctrl_bytes, '\0');
        // Zero bytes here would keep a comma or a '2' that the test had loaded.
        record[ctrl_dec_point] = '.';
        record[ctrl_date_format] = '1';
        load();
        installation::TearDown();
    }
};

}  // namespace

TEST_F(settings, a_missing_or_short_control_file_ends_the_program) {
    EXPECT_EQ(end_status(zor_ctrl), -1);
    // One byte short of the full record, which must fail just like no file at all.
    record.resize(511);
    EXPECT_EQ(end_status([&] { load(); }), -1);
    EXPECT_EQ(messages, (std::vector<std::string>(2, "TALVEN system not installed!")));
    record.resize(512);
}

TEST_F(settings, zero_bytes_keep_the_defaults_and_unknown_letters_the_safe_choice) {
    record[ctrl_multi_byte] = 'X';
    // '!' lies below '~', so it is raised to '~' rather than taken.
    record[ctrl_high_char] = '!';
    load();
    EXPECT_EQ((std::string{date_sep, date_format, dec_point, punctuation, currency}), "-1.,$");
    EXPECT_EQ(_multi_byte_data, 'S');
    EXPECT_EQ(_high_char, '~');
    EXPECT_TRUE(_rollback_allowed);
    // This flag starts out true, but a loaded record sets it anew, and a zero byte isn't 'Y'.
    EXPECT_FALSE(_opt_fast_key_cmnd);
}

TEST_F(settings, the_environment_overrides_the_control_file) {
    record[ctrl_dec_point] = ',';
    record[ctrl_date_format] = '2';
    record[ctrl_high_char] = '\xC8';
    record[ctrl_single_keystroke] = 'N';
    load();
    EXPECT_FALSE(_single_keystroke);
    setenv("ZORSINGLEKEY", "y", 1);
    EXPECT_EQ((std::string{dec_point, punctuation, date_format}), ",.2");
    // 0xC8 must arrive as 200, not as a negative `char` that would lose against '~'.
    EXPECT_EQ(_high_char, 200);
    setenv("ZORDECPT", ".", 1);
    setenv("ZORDATEFMT", "3", 1);
    // Covers blanks around a word, a letter that shrinks to one byte in the data, an empty word
    // between two commas and a list that ends early.
    setenv("ZORMONTHS", " Jan , F\u00E9v,,Apr", 1);
    setenv("ZORTIMEOUT", "15", 1);
    load();
    EXPECT_EQ((std::string{dec_point, punctuation, date_format}), ".,3");
    EXPECT_EQ(monthnames, (std::array<std::string, 12>{"Jan", "F\xE9v", "", "Apr"}));
    EXPECT_TRUE(_single_keystroke);
    EXPECT_EQ(input_timeout, 15);
    // No load can do this, because `set_input_timeout` ignores numbers that aren't above 0.
    input_timeout = 0;
}

// A value has one byte for it, and ranges must reach behind the last letter.
TEST_F(settings, the_currency_and_the_highest_character_suit_the_letters_of_the_data) {
    // The euro sign has a byte in single-byte data but takes several in mode 'M', so there it
    // becomes a blank. The lone byte 0xA3 isn't UTF-8 and is taken as it stands.
    const struct {
        char mode;
        const char* sign;
        char currency;
        int highest;
    } cases[] = {{'S', "$", '$', '~'},         {'S', "z\u0142", 'z', '~'}, {'S', "\xA3", '\xA3', '~'},
                 {'S', "\u20AC", '\x80', '~'}, {'S', "\u20BD", ' ', '~'},  {'M', "\u20AC", ' ', 0xFF},
                 {'M', "z\u0142", 'z', 0xFF}};
    for (const auto& c : cases) {
        record[ctrl_multi_byte] = c.mode;
        // A single-byte row would otherwise keep the 0xFF that a row of mode 'M' leaves.
        _high_char = '~';
        setenv("ZORCURRENCY", c.sign, 1);
        load();
        EXPECT_EQ(currency, c.currency) << c.mode << c.sign;
        EXPECT_EQ(_high_char, c.highest) << c.mode;
    }
    // `TearDown` doesn't clear this variable, and its record would keep the last currency.
    unsetenv("ZORCURRENCY");
    currency = '$';
    _high_char = '~';
}

TEST_F(settings, the_group_may_write_what_it_may_read_of_new_files) {
    const struct { mode_t before, after; } masks[] = {{022, 002}, {027, 007}, {002, 002}, {0, 0}, {077, 077}};
    for (const auto& m : masks) {
        umask(m.before);
        load();
        // `umask` returns the mask that `load` left while setting the next one.
        EXPECT_EQ(umask(022), m.after);
    }
}

TEST_F(settings, the_product_name_is_the_first_line_of_its_file) {
    // Static, so that the lambda can reach it without a capture.
    static std::string shown;
    hooks.di_talven_name = [](const std::string& name) { shown = name; };
    write_file("lib/product_name", "  Books   \nsecond\n");
    load();
    EXPECT_EQ(shown, "  Books");
}
