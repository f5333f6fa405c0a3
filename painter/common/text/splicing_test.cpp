/*
 * Checks the text changes by their effect on the whole text. Most tests pass a source with < and >
 * around the span to load, which fills the shared atext and returns the span, then make one change
 * and compare all of the text, so that damage elsewhere shows as well. As atext is shared, each
 * case has to load its own text before it changes anything.
 */
#include "painter/common/text/splicing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "painter/common/text/reader.h"

using namespace painter;

// Loads the text, and gives the span that < and > mark in it.
static text_span load(std::string text) {
    // The sign is erased before its position is counted. A text without the sign makes erase
    // throw, so both must be there.
    const auto take = [&](char sign) {
        const std::size_t at = text.find(sign);
        text.erase(at, 1);
        const std::string before = text.substr(0, at);
        // On the first line rfind gives npos, and plus 1 that wraps to 0, so the column is simply
        // the offset.
        return text_position{static_cast<int>(std::ranges::count(before, '\n')),
                             static_cast<int>(at - (before.rfind('\n') + 1))};
    };
    // The braces fix the order from left to right: < is gone before > is measured, so the end
    // column does not count it.
    const text_span span{take('<'), take('>')};
    use_language(painter_dialect, spl_classes);
    atext = line_store(text);
    return span;
}

using change = std::pair<const char*, const char*>;

TEST(splicing, a_removal_takes_words_and_emptied_lines_and_nothing_else) {
    // The long case mixes a continued # line with a comment over two lines, and the one with http
    // has comment signs inside literals and a quote as repeated character.
    const change cases[] = {
        {"accept a <bold> dim\n", "accept a dim\n"},
        {"accept a\t<bold>  // why\r\n", "accept a  // why\r\n"},
        {"x\n\t<display a\n\t\t@1,1>\ny\n", "x\ny\n"},
        {"\t<display a> // one\n", "\t// one\n"},
        {"  <display a // one\n\n#if X \\\n  Y\n  /* two\n 'three' */ @1,1 /* four */ bold> exit\n",
         "  // one\n\n#if X \\\n  Y\n  /* two\n 'three' */ /* four */ exit\n"},
        {"<display 'http://x' 3'\"' \"/*\" 2' ' b> // c\n", "// c\n"},
        {"display <a @1,1>, b\n", "display b\n"},
        {"display a <bold>, b\n", "display a, b\n"},
        {"exit; <display a>; exit\n", "exit; exit\n"},
        {"display a<@1,1 pic x(2) bold>(b)\n", "display a (b)\n"},
        {"if a <display b\r\n  @1,1> end\r\n", "if a\r\n  end\r\n"},
    };
    for (const auto& [before, after] : cases) {
        remove_words(load(before));
        EXPECT_EQ(atext.text(), after) << before;
    }
}

TEST(splicing, a_replacement_keeps_comments_and_keeps_words_apart) {
    // The first case needs no blank, since @ and the comma already end words. The second needs
    // two, because brackets stood there before.
    const change cases[] = {
        {"@<5>,10\n", "@new,10\n"},
        {"display<(a)>bold\n", "display new bold\n"},
        {"help <a +\n  b> bold\n", "help new bold\n"},
        {"when <a // first\n  and b /* second */\n#endif\n  or c> bold\n",
         "when new // first\n  /* second */\n#endif\n  bold\n"},
        {"log<>\n", "log new\n"},
    };
    for (const auto& [before, after] : cases) {
        replace_words(load(before), "new");
        EXPECT_EQ(atext.text(), after) << before;
    }
}

TEST(splicing, new_lines_split_a_line_only_where_they_must) {
    // The middle case has \r\n, which the new line must take on although it is passed with \n
    // alone.
    const change before_word[] = {
        {"a\n  <>b\n", "a\n\tnew\n  b\n"}, {" a  <>b\r\n", " a\r\n\tnew\r\n b\r\n"}, {"a\n<>", "a\n\tnew\n"}};
    for (const auto& [before, after] : before_word) {
        EXPECT_EQ(insert_lines_before(load(before).start, "\tnew\n"), (text_position{1, 0}));
        EXPECT_EQ(atext.text(), after) << before;
    }
    // The second case has to split: its comment goes on to the next line, so a line put below the
    // first would land inside it.
    const change behind_word[] = {{"a<>; /* b */ // c\nd", "a; /* b */ // c\n\tnew\nd\n"},
                                  {"a<> /* b\n*/\n", "a\n\tnew\n/* b\n*/\n"},
                                  {" a<>; b\n", " a;\n\tnew\n b\n"}};
    for (const auto& [before, after] : behind_word) {
        EXPECT_EQ(insert_lines_after(load(before).start, "\tnew\n"), (text_position{1, 0}));
        EXPECT_EQ(atext.text(), after) << before;
    }
}

TEST(splicing, a_mark_stays_with_its_word) {
    const text_span row = load("x\ndisplay a @<9>,1 display b @2,2\n");
    // Column 15 is the start of the second display.
    const text_mark second({1, 15});
    replace_words(row, "10");
    insert_lines_before(second.place, "exit\n");
    remove_words({{0, 0}, {0, 1}});
    EXPECT_EQ(atext.text({second.place, atext.end()}), "display b @2,2\n");
}

TEST(splicing, a_change_that_makes_a_line_too_long_is_taken_back) {
    const std::string longest(longest_line - 2, 'a'), text = longest + '\n' + std::string(400, 'b') + '\n';
    atext = line_store(text);
    // With the added blank, "xy" makes the line longest_line + 1 long and "x" exactly
    // longest_line. The longer one comes first, so the second round also shows that it left the
    // text unchanged.
    for (const std::string added : {"xy", "x"}) {
        text_change attempt;
        append_words({0, longest_line - 2}, added);
        EXPECT_EQ(attempt.keep(), added == "x");
        EXPECT_EQ(atext.text() == text, added != "x");
    }
}

TEST(splicing, a_text_gets_the_quotes_that_it_does_not_hold) {
    EXPECT_EQ(quoted_literal("it's", '\''), "\"it's\"");
    EXPECT_EQ(quoted_literal("5\""), "'5\"'");
    EXPECT_EQ(quoted_literal("'\""), "");
}
