/*
 * Drives the editor's buffer with strings of keys and compares the rows that result, each closed
 * by a bar. Fixed cases cover wrapping, splitting, joining and overwriting, first with one-column
 * letters, then with wide and combining ones. A last test types at random places and counts
 * letters, to show that insertion drops none it has accepted.
 */
#include "mail/desk/editor/text_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"

// Keys: \n Enter, \b Backspace, # Delete, < > ^ _ the arrows, ~ Insert.
static void press(text_buffer& buffer, std::string_view keys) {
    bool in_word = false;
    // Advances by whole characters, so a letter of several bytes reaches type() in one piece; the
    // command keys are single bytes.
    for (; !keys.empty(); keys.remove_prefix(first_character(keys).size())) {
        const char key = keys[0];
        const bool typed = std::string_view("\n\b#<>^_~").find(key) == std::string_view::npos;
        if (typed) buffer.type(first_character(keys), in_word);
        if (key == '\n') buffer.enter();
        if (key == '\b') buffer.backspace();
        if (key == '#') buffer.delete_character();
        if (key == '<') buffer.left();
        if (key == '>') buffer.right();
        if (key == '^') buffer.up();
        if (key == '_') buffer.down();
        if (key == '~') buffer.insert_mode = !buffer.insert_mode;
        // Commands and blanks end a word. Otherwise a letter typed at the start of a row would
        // pull down the end of the row above.
        in_word = typed && key != ' ';
    }
}

// Shows rows as they stand on the screen, empty ones included, without joining a subject.
static std::string text_of(const text_buffer& buffer) {
    std::string text;
    for (const mail_screen_line& line : buffer.lines) text.append(text_in(line.trimmed())) += '|';
    return text;
}

TEST(text_buffer, keys_wrap_split_and_join) {
    // After 76 letters and a blank three columns are left: "fit" fills the row, "word" has to
    // wrap. After 74, "second" would need column 81.
    const std::string a74(74, 'a'), a76(76, 'a'), a80(80, 'a');
    const auto back = [](int count) { return std::string(count, '<'); };
    // In the case with 74 letters, deleting one leaves 73, and with a blank and "second" that
    // makes exactly 80, so the word is pulled up while "third" stays below.
    const std::pair<std::string, std::string> cases[] = {
        {a76 + " word on", a76 + "|word on|"},
        {a76 + " fit next", a76 + " fit|next|"},
        {a80 + "bc", a80 + "|bc|"},
        {"one two" + back(3) + "\n", "one|two|"},
        {"one two" + back(3) + "~\nx", "one two|x|"},
        {"\nnext" + back(4) + "^" + a76 + " word", a76 + "|word|next|"},
        {"\n\nnext" + back(4) + "^^" + a76 + " word", a76 + "|word||next|"},
        {a76 + " fit next" + back(4) + "^b", "b" + a76 + "|fit next|"},
        {a76 + " fit\b\bit" + back(1) + "x", a76 + "|fixt|"},
        {a74 + " second third" + back(12) + "^#", a74.substr(1) + " second|third|"},
        {"one\ntwo three" + back(6) + "^#", "one two|three|"},
        {"one\ntwo" + back(1) + "^#", "on|two|"},
        {"one\n\ntwo^#", "one|two|"},
        {"#\bab\bc", "ac|"},
        {"\nnext" + back(4) + "^" + a76 + " ab c", a76 + " ab|c|next|"},
    };
    for (const auto& [keys, text] : cases) {
        text_buffer buffer;
        press(buffer, keys);
        EXPECT_EQ(text_of(buffer), text) << keys;
    }
}

TEST(text_buffer, counts_columns_where_the_data_is_utf8) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    const std::string a76(76, 'a');
    // Thirty-six wide letters take 72 columns, so four more fill the row.
    std::string e79, tea36;
    for (int i = 0; i < 79; ++i) e79 += "é";
    for (int i = 0; i < 36; ++i) tea36 += "茶";
    // An arrow passes a wide letter in one step, and a combining mark shares its letter's column.
    // Overwriting half of a wide letter turns the other half into a blank, as in "x 本".
    const std::pair<std::string, std::string> cases[] = {
        {e79 + " on", e79 + "|on|"},
        {a76 + " é\bó", a76 + " ó|"},
        {a76 + " 한국", a76 + "|한국|"},
        {a76 + "aaa日", a76 + "aaa|日|"},
        {tea36 + "一二三四五六<<<<北x", tea36 + "一二北x|三四五六|"},
        {tea36 + "一二三四" + tea36 + "五六七八<^北", tea36 + "一二三北|四" + tea36 + "五六七|八|"},
        {a76 + "aaaa<x", a76 + "aaaa||"},  // refused
        {"日本<x", "日x本|"},
        {"日本<<#", "本|"},
        {"日本<<~x", "x 本|"},
        {"ab日<<~本", "a本|"},
        {"日\nab<^x", "x日|ab|"},
        {"\nnext<<<<^" + tea36 + "一二三四五六", tea36 + "一二三四|五六|next|"},
        {"Gru\u0308n<<Z", "GrZu\u0308n|"},
        {"Gru\u0308\bn", "Grn|"},
    };
    for (const auto& [keys, text] : cases) {
        text_buffer buffer;
        press(buffer, keys);
        EXPECT_EQ(text_of(buffer), text) << keys;
    }
}

TEST(text_buffer, inserting_anywhere_loses_no_letter) {
    // A fixed seed makes each run press the same keys.
    std::mt19937 random(7);
    text_buffer buffer;
    std::size_t letters = 0;
    for (int burst = 0; burst < 2000; burst++) {
        buffer.row = static_cast<int>(random() % buffer.lines.size());
        // Any column will do, even far behind the text, since all letters here are one column
        // wide.
        buffer.col = static_cast<int>(random() % editor_columns);
        const std::size_t length = 1 + random() % 12;
        // A refused letter adds nothing to the count, so a full row of one word doesn't upset the
        // result.
        for (std::size_t i = 0; i < length; i++) letters += buffer.type("x", i > 0);
        // About one burst in nine ends with Enter, the others with a blank, which gives the text
        // both hard ends and places to wrap.
        press(buffer, random() % 9 ? " " : "\n");
    }
    const std::string text = text_of(buffer);
    EXPECT_EQ(static_cast<std::size_t>(std::ranges::count(text, 'x')), letters);
}
