/*
 * Feeds small pieces of HTML through the whole conversion and compares the pages, joined into one
 * string, with the expected lines. The plain form shows columns, line ends and form feeds; the
 * other form shows where marks for bold, underlined and italic text open and close. The last test
 * leaves the layout out and checks the way from UTF-8 to ASCII.
 */
#include "reports/convert/html_layout.h"

#include <gtest/gtest.h>

#include <sstream>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "reports/convert/html_characters.h"

static std::string text_of(const std::string& html, bool plain) {
    std::istringstream input(html);
    std::string text;
    // The comma makes the result true, so that the conversion goes on to the next page.
    html_to_text(input, plain, [&](std::string_view page) { return text += page, true; });
    return text;
}

static std::string at(const std::string& style, const std::string& text) {
    return "<div style=\"" + style + "\">" + text + "</div>";
}

TEST(html_layout, texts_stand_where_their_tags_put_them) {
    const std::string page_break = "<CENTER><HR></CENTER>";
    const std::pair<std::string, std::string> cases[] = {
        {at("LEFT: 3.6px; top:2.4px", "a"), "\n\n   a\n"},
        {at("left:11.9px", "a") + "<br>" + at("left:11.5px", "b"), "          a\n         b\n"},
        {at("left:1.2ex;text-align:right;width:6.0ex", "ab") + "<br>" +
             at("left:1.2ex;text-align:left;width:6.0ex", "ab"),
         "    ab\n ab\n"},
        {at("", "abcdef") + at("left:1.2ex", "X") + at("left:6.0ex", "YZ"), "aXcdeYZ\n"},
        {at("left:2.4ex", "<a href='x y'>link</a>\n\n"), "  link\n"},
        {at("left: 2.4ex; left: 2ch", "<sup>1</sup>") + at("left: 0.0ex; left: 0ch", "a"), "a 1\n"},
        {at("display: none", at("", "a") + "<br>b") + at("", "c"), "c\n"},
        {"<table style='left:2.4ex'><tr><td nowrap style=width:4.8ex>1</td><td "
         "style='width:3.6ex;text-align:left'>a</td>"
         "</tr><tr><td style='width:4.8ex'>22</td></tr></table>",
         "\n     1a\n    22\n"},
        {"<title>t</title><script>s</script><!-- c --><body><br>a<br/>b<p>c", "\nb\n"},
        {"<h1><pre>\nhead\n</pre></h1>\n<pre>\n a <a>b</a>\n\nc\n</pre>" + page_break + "<pre>\nd",
         "head\n a b\n\nc\n\fd\n"},
        {"<pre>a" + page_break + "b</pre>", "a\n\fb\n"},
        {at("", "total") + page_break + at("", "next") + "<br>" + page_break, "total\n\fnext\n\f"},
        {at("", "&eacute;&yuml;&#65;&#8364;&#8365;&nbsp;&lt;B&gt;&amp;nbsp;&copy;&#194;&#153;& x"),
         "\xE9\xFF\101\x80? <B> &copy;\x99& x\n"},
        {at("", "a") + "<div style=", "a\n"},
        {"<pre>a &#8206; 7</pre>", "a  7\n"},  // only browsers need the end of a text
    };
    for (const auto& [html, text] : cases) EXPECT_EQ(text_of(html, true), text) << html;
}

// The box starts at 5 and is 6 wide; its four letters go to column 5 + 6 - 4 = 7, three blanks
// behind the four of the first text. Counting bytes would give other columns.
TEST(html_layout, letters_of_utf8_data_take_a_column_each) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    EXPECT_EQ(text_of(at("", "&#321;&#243;d&#378;") +
                          at("left:6.0ex;text-align:right;width:7.2ex", "&eacute;1&#194;&#153;") +
                          "<br><pre>&ouml; x</pre>",
                      true),
              "Łódź   é1Â\xC2\x99\nö x\n");
}

// Text put over marked text takes its letters away but leaves the marks paired: "XY" covers "a"
// and the bold "b", so bold now opens before "c".
TEST(html_layout, marks_take_no_room_and_stay_in_pairs) {
    const std::pair<std::string, std::string> cases[] = {
        {"<u><b>" + at("", "ab") + "</b></u>" + at("left:2.4ex", "c") + "<i>" + at("left:4.8ex", "d"),
         "<B><U>ab<b><u>c <I>d<i>\n"},
        {"<b>" + at("", "abc") + "</b>" + at("left:1.2ex", "XYZ"), "<B>a<b>XYZ\n"},
        {at("", "a") + "<b>" + at("left:1.2ex", "bcd") + "</b>" + at("", "XY"), "XY<B>cd<b>\n"},
        {"<pre>a<b>b</b>\n</pre><center><hr></center>", "a<B>b<b>\n<br>\n"},
        // A text that looks like a mark has one in it that changes nothing.
        {"<pre>1&lt;b&gt;0 <b>&lt;br&gt;</b>\n</pre>", "1<<b>b>0 <B><<B>br><b>\n"},
    };
    for (const auto& [html, text] : cases) EXPECT_EQ(text_of(html, false), text) << html;
}

TEST(html_characters, utf8_becomes_references_wherever_it_is_cut) {
    const std::string page =
        "a\xC2\xA0\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80\xE9 \xFF<b>\u05D0 \u05D0</b>  7 \xE2";
    // Both ends are included, so an empty first or second piece is tried as well as a cut inside
    // each character. The last byte begins a character that does not come, and so appears as
    // &#226; only through finish.
    for (std::size_t cut = 0; cut <= page.size(); ++cut) {
        ascii_html ascii;
        std::string written = ascii.take(page.substr(0, cut));
        written += ascii.take(page.substr(cut));
        EXPECT_EQ(written + ascii.finish(),
                  "a&nbsp;&#233;&#8364;&#128512;&#233; &#255;<b>&#1488; &#1488;</b> "
                  "&#8206; 7 &#226;");
    }
}
