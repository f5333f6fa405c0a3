/*
 * Checks request parsing and page matching together, through the two public functions. One table
 * runs against a small page, and further checks cover multi-byte letters, pages cut off anywhere
 * and a very long line.
 */
#include "spool/view/page_search.h"

#include <gtest/gtest.h>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"

TEST(page_search, finds_texts_and_values_and_refuses_what_is_malformed) {
    // Holds one of each hard case: a hard blank, references, a tag with an attribute, blanks
    // before a closing tag, text outside any element, and numbers with a comma or with CR, which
    // reads as negative.
    const std::string page =
        "<page/>\r\n<line><text>Mr&#160;SMITH, a&amp;b caf&#233;</text></line>\r\n"
        "<cust class=\"x\">A,B  </cust><total>1,200.50</total><empty/>loose\r\n<due>3.00CR</due>";
    enum result { malformed, misses, matches };
    const std::pair<const char*, result> cases[] = {
        {"find=next,text=mr smith", matches},
        {"find=\"prev\",text=A&B CAF\xE9", matches},
        {"find=first,text=line", misses},
        {"find=next,name=cust,text='a,b'", matches},
        {"find=next,name=cust,text=A", misses},
        {"find=next,name=cust,text=A,comp=>", matches},
        {"find=next,name=cust,text='A,B  C',comp=<", matches},
        {"find=next,name=empty,text=loose", misses},
        {"find=first,name=total,num=1000,comp=>", matches},
        {"find=first,name=total,num=1200.5,comp=<>", misses},
        {"find=previous,num=-3", matches},
        {"find=next,text=smith,and,name=total,num=5", misses},
        {"find=next,text=smith,and,text=loose", matches},
        {"find=next,text=jones,or,text=loose", matches},
        {"find=last,text=x", malformed},
        {"find=next,name=x", malformed},
        {"find=next,text='x", malformed},
        {"find=next,text='x'y", malformed},
        {"find=next,num=many", malformed},
        {"find=next,text=x,comp=~", malformed},
        {"find=next,text=x,but,text=y", malformed},
        {"find=next,text=x,and,text=y,or,text=z", malformed},
    };
    for (const auto& [text, wanted] : cases) {
        const auto request = xml_parse_search(text);
        EXPECT_EQ(!request ? malformed : xml_search_buf(*request, page) ? matches : misses, wanted) << text;
    }
    // The setting stays until the test ends, so the loop over cut pages runs with it as well.
    const scoped_value utf8(_multi_byte_data, 'M');
    const auto request = xml_parse_search("find=next,text='dr. \u0141UCJA M\u00DCLLER'");
    EXPECT_TRUE(xml_search_buf(*request, "<text>Dr.&#160;&#321;ucja M&#252;ller</text>"));
    // The cuts fall inside tags and references too. The search must come to an end each time, and
    // find nothing.
    for (std::size_t cut = 0; cut < page.size(); ++cut)
        EXPECT_FALSE(xml_search_buf(*xml_parse_search("find=first,text=jones"), page.substr(0, cut)));
}

// Anybody can put such a line into a report. With each blank's work growing with the line, it took minutes.
TEST(page_search, is_not_delayed_by_a_line_of_very_many_blanks) {
    std::string blanks;
    for (int i = 0; i < 200'000; ++i) blanks += "&#160;";
    // The wanted text starts with a blank, so each of the 200,000 blanks could begin a match and
    // just the last one does.
    EXPECT_TRUE(
        xml_search_buf(*xml_parse_search("find=first,text=' jones'"), "<text>" + blanks + "Jones</text>"));
}
