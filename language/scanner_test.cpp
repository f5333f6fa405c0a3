/*
 * Feeds source texts to the scanner from memory and compares the words, values, positions and
 * reports that come back. The scanner keeps its state in globals, so the fixture collects reports
 * in one string and puts the settings back after each test. A word that ends a statement is
 * returned again until gwflag is cleared, which is why the helper and several tests clear it
 * between calls.
 */
#include "language/scanner.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "language/compile_messages.h"

static std::string reports;

// Words as "id:text", keywords by their text alone.
static std::string words_of(const std::string& source) {
    open_text("", source);
    std::string found;
    while (getword() != w_end) {
        // Without this, a keyword that ends a statement would come back on each call and the loop
        // would never finish.
        gwflag = 0;
        if (!found.empty()) found += ' ';
        if (wordid <= w_macro) found += std::to_string(wordid) + ':';
        found += word;
    }
    return found;
}

namespace {

class scanner : public testing::Test {
  protected:
    void SetUp() override {
        reports.clear();
        err_print = [](std::string_view text) { reports += text; };
        one_line_error = true;
    }
    void TearDown() override {
        gw_dialect = &compiler_dialect;
        gw_return_comma = gw_separate_operators = gw_allow_ctrl = put_quote = one_line_error = false;
        gw_argc = gw_refuse_parameters;
        gw_directive = nullptr;
        gw_is_macro = nullptr;
        errflg = error_cnt = 0;
    }
};

}  // namespace

// A repeat needs a count above 0 and nothing after the closing quote: 5'*' gives five asterisks,
// while 0'x' and 3'x'y stay names. 512'x' would be too long for a word, so it is reported and left
// as written.
TEST_F(scanner, splits_text_into_words) {
    const struct {
        const char *source, *words, *reports;
    } cases[] = {
        {"DISPLAY Sales,x;y", "display 0:sales 0:x 0:y", ""},
        {"a=b f(x)[1] @5,10", "0:a=b 0:f ( 0:x ) [ 2:1 ] @ 2:5 2:10", ""},
        {"END-IF endif ENDI_F", "end-if endif 0:endi_f", ""},
        {"a // the rest\nb//c", "0:a 0:b//c", ""},
        {"'http://x' \"it's\" 'Say \"Hi\"'", "1:http://x 1:it's 1:Say \"Hi\"", ""},
        {"`bill` a\x01z", "0:bill 0:az", "ERROR  Invalid character - a"},
        {"'abc\nd", "1:abc 0:d", "ERROR  Invalid alpha literal string - abc"},
        {"'' x 'a'b", "0:x 1:a 0:b", "ERROR  Invalid characterERROR  Invalid character - a"},
        {"5'*' 3' '", "1:***** 1:   ", ""},
        {"2',',0'x' 3'x'y", "1:,, 0:0'x' 0:3'x'y", ""},
        {"512'x'", "1:512'x'", "ERROR  Invalid alpha literal string - 512'x'"},
        {"$1", "1:$1", "ERROR  Parameter substitution not allowed - $1"},
        {"1.2.3 - -4", "2:1.2.3 - 2:-4", "ERROR  Numeric value invalid or out of range - 1.2.3"},
        {"TRANSLATE 'Name' TRANSLATE x", "1:Name 0:x", "ERROR  Alpha-literal expected - x"},
        {"a\rb\r\nc", "0:ab 0:c", "ERROR  Invalid character - a"},
    };
    for (const auto& c : cases) {
        reports.clear();
        EXPECT_EQ(words_of(c.source), c.words);
        EXPECT_EQ(reports, c.reports) << c.source;
    }
}

// 12:30 counts in seconds, 12 * 3600 + 30 * 60 = 45000. For a string, word_desc is the length: 3
// for 'abc', and 10 for 10'-', which stands for ten dashes.
TEST_F(scanner, gives_literals_their_value_and_type) {
    const struct {
        const char* source;
        word_id id;
        double value;
        int desc;
    } cases[] = {
        {"007.50", w_number, 7.5, 0x4021}, {"-12.345", w_number, -12.345, 0x4443},
        {"0.00", w_number, 0, 0x4020},     {"+.5", w_number, 0.5, 0x4001},
        {"12:30", w_time, 45000, 0x4100},  {"'abc'", w_string, 0, 3},
        {"10'-'", w_string, 0, 10},
    };
    for (const auto& c : cases) {
        word_num = 0;
        open_text("", c.source);
        EXPECT_EQ(getword(), c.id) << c.source;
        EXPECT_EQ(word_num, c.value) << c.source;
        EXPECT_EQ(word_desc, c.desc) << c.source;
    }
}

TEST_F(scanner, returns_words_that_end_a_statement_until_they_are_taken) {
    open_text("", "x\n  IF y");
    getword();
    // nextstat() goes no further than IF, which both calls of getword() then return, as gwflag
    // isn't cleared between them.
    EXPECT_EQ(nextstat(), -1);
    EXPECT_EQ(getword(), kw_if);
    EXPECT_EQ(getword(), kw_if);
    EXPECT_EQ(lineno, 2);
    // Columns count from 0 and the end is exclusive: after two blanks, IF takes columns 2 and 3.
    EXPECT_EQ(word_column, 2);
    EXPECT_EQ(word_end, 4);
    EXPECT_EQ(prev_word, "x");
    EXPECT_EQ(prev_lineno, 1);
    gwflag = 0;
    EXPECT_EQ(getword(), w_name);
    // A name isn't held as IF is: gw_again asks for it once more, and the call after that goes on
    // to the end.
    gwflag |= gw_again;
    EXPECT_EQ(getword(), w_name);
    EXPECT_EQ(getword(), w_end);
    gwflag = 0;
    EXPECT_EQ(getword(), w_end);
    EXPECT_EQ(word, "[EOF]");
    EXPECT_EQ(lineno, 0);
}

TEST_F(scanner, reads_a_raw_word_again_as_ordinary_ones) {
    open_text("", "PIC 9(5),99 x");
    getword();
    // A raw word runs to the next blank, brackets and commas included. gw_reread() goes back to
    // its start, so 9 and ( then come as words of their own.
    gwflag = w_raw;
    EXPECT_EQ(getword(), w_raw);
    EXPECT_EQ(word, "9(5),99");
    gw_reread();
    EXPECT_EQ(getword(), w_number);
    EXPECT_EQ(getword(), kw_left_paren);
}

TEST_F(scanner, separates_operators_and_commas_for_sql) {
    gw_separate_operators = gw_return_comma = true;
    EXPECT_EQ(words_of("a=b,c<=5 =+ 10'-'"), "0:a = 0:b , 0:c <= 2:5 = + 1:----------");
}

TEST_F(scanner, takes_line_numbers_and_names_from_marks) {
    open_text("work.tmp", "# 10 \"prog.spl\"\na\n\nb\n#1 \"inc\"\n# 70000 \"prog.spl\"\nc");
    getword();
    EXPECT_EQ(lineno, 10);
    EXPECT_EQ(gw_source, "\"prog.spl\"");
    getword();
    EXPECT_EQ(lineno, 12);
    getword();
    EXPECT_EQ(lineno, 70000);
    EXPECT_EQ(line_cnt, 4);
}

TEST_F(scanner, returns_from_another_source_to_the_word_before_it) {
    open_text("prog", "validation x\ny");
    getword();
    gw_save();
    gw_source = "[field]";
    // Delivers a single line and then replaces itself, so that the next request meets the end.
    gw_nextline = [](std::string& line) {
        line = "a";
        gw_nextline = [](std::string&) { return next_line::end; };
        return next_line::read;
    };
    getword();
    EXPECT_EQ(word, "a");
    EXPECT_EQ(getword(), w_end);
    gw_restore();
    EXPECT_EQ(word, "validation");
    EXPECT_EQ(gw_source, "prog");
    EXPECT_EQ(lineno, 1);
    // y stands on the second line, so the earlier way of getting lines must be back as well.
    for (const char* next : {"x", "y"}) {
        gwflag = 0;
        getword();
        EXPECT_EQ(word, next);
    }
}

TEST_F(scanner, replaces_parameters) {
    gw_argv = {"prog", "Smith & Co"};
    // Doesn't count the program's name, which a lone $ gives. So $2 is out of range and stays as
    // written.
    gw_argc = 1;
    EXPECT_EQ(words_of("$1 $ $2 $x"), "1:Smith & Co 1:prog 1:$2 0:$x");
    EXPECT_EQ(reports, "ERROR  Parameter number invalid or not in range - $2");
}

TEST_F(scanner, says_when_a_word_is_too_long) {
    // The 600 letters are cut to 511; "0:" before them takes 2 characters and " 0:y" after them 4.
    EXPECT_EQ(words_of(std::string(600, 'x') + " y").size(), 2 + 511 + 4);
    EXPECT_NE(reports.find("Word is too long"), std::string::npos);
    EXPECT_EQ(words_of(std::string(5000, ' ') + "y"), "0:y") << "but lines have no limit";
}

TEST_F(scanner, speaks_the_dialects_of_the_tools) {
    static std::string directives;
    directives.clear();
    gw_directive = [](std::string_view line) { directives += line; };
    gw_is_macro = [](std::string_view name) { return name == "LIMIT"; };
    const struct {
        const scanner_dialect* dialect;
        const char *source, *words;
    } cases[] = {
        {&painter_dialect, "a+b//x\nc /* don't\n*/ d \\\ne", "0:a+b 0:c 0:d 0:e"},
        {&painter_dialect, "#define LIMIT 10\\\n more\nLIMIT limit", "16:LIMIT 0:limit"},
        {&painter_dialect, "yes true 3'x' 12.50 $1", "1:Y 2:true 8:xxx 2:12.50 0:$1"},
        {&report_painter_dialect, "#x y\nyes 3'x' `a", "yes 5:xxx 0:`a"},
        {&builder_dialect, "A // Total of\n5'*' 007", "0:a 9:Total of 1:5'*' 2:007"},
    };
    for (const auto& c : cases) {
        gw_dialect = c.dialect;
        EXPECT_EQ(words_of(c.source), c.words);
    }
    // Directives arrive with their continuation lines and line ends, here from two of the
    // dialects.
    EXPECT_EQ(directives, "#define LIMIT 10\\\n more\n#x y\n");
}

TEST_F(scanner, says_when_a_source_cannot_be_read) {
    EXPECT_EQ(open_spec("/no/such/source"), -1);
    // A directory exists but can't be read as a source.
    EXPECT_EQ(open_spec("/"), -1);
}
