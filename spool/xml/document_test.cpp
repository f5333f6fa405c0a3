/*
 * Writes reports through the XML writer and compares the body, the head or the stylesheet with
 * what is wanted, in places after xsltproc has made HTML of both. The basic style is fed by
 * columns, with place() and put_sf() or end_line(); the full style by named values, with line()
 * and print_sf_xml(). A test opens a report, fills it and ends it, often by way of body(), before
 * it asks for html(). The tests share the global _multi_byte_data, which decides how bytes are
 * read as characters.
 */
#include <random>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "spool/xml/sections.h"
#include "spool/xml/stylesheet_parts.h"
#include "spool/xml/stylesheets.h"
#include "spool/xml/xml_text.h"
#include "tests/support/report_fixture.h"

using testing::IsNotSubstring;
using testing::IsSubstring;

namespace {

struct xml_report : report_fixture {
    void open(std::uint32_t flags = 0, di_text title = "t") {
        // A test can open several reports in one context, so the flags are set anew and the path
        // of the last report is emptied before spool() runs.
        report.flags = flags;
        report.path.clear();
        ASSERT_EQ(spool(report, title), 0);
    }
    std::string body() {  // with '~' for CR LF
        // Ends the report as well, so more lines need another open(), and html() after it finds a
        // finished file.
        EXPECT_EQ(fin_sf(report), 0);
        std::string text = behind("</report_info>\r\n");
        for (std::size_t at; (at = text.find("\r\n")) != text.npos;) text.replace(at, 2, "~");
        return text;
    }
    std::string stylesheet() { return contents(stylesheet_path(report)); }
    std::string html() {  // empty when the processor has anything to complain of
        // Given the report alone, xsltproc takes the stylesheet that the XML itself names. The cd
        // makes the output and the complaints land beside it.
        const std::string command =
            "cd " + directory + " && xsltproc -o html " + report.path + " 2> complaints";
        EXPECT_EQ(std::system(command.c_str()), 0);
        EXPECT_EQ(contents(directory + "/complaints"), "");
        return contents(directory + "/html");
    }
    // The skip ends the line, so two calls with one name put that field on two lines, where the
    // second counts as a repeated one.
    void line(std::string_view name, std::string_view text, const report_link* link = nullptr) {
        print_sf_xml(report, {.name = name, .text = text, .link = link});
        skip_sf(report, 1);
    }
};

}  // namespace

TEST_F(xml_report, basic_style_has_pages_sections_and_runs) {
    open();
    report.flags |= sf_in_header;
    place(0, "AB", attr_bold);
    // In single-byte data 0x80 is the euro sign, 8364, and 0xE9 is 233. The tab stays as a
    // reference, while the control character 0x19 becomes a bar.
    place(2, "<\x80\xE9\t\x19");
    end_line();
    report.flags &= ~sf_in_header;
    place(0, "a", attr_underline | 2);
    // Columns 1 to 3 between the two letters have no attributes, so they become a run of their
    // own: a hard blank and two plain ones.
    place(4, "b", attr_underline);
    end_line();
    page_sf(report);
    skip_sf(report, 1);
    report.margin = 3;
    place(0, "x");
    put_sf(report);
    page_sf(report);
    // With the flag cleared, a page without lines still comes out, with one blank line in it.
    report.flags &= ~sf_page_fresh;  // as its header does
    page_sf(report);
    skip_sf(report, 1);
    place(0, "y");
    put_sf(report);
    EXPECT_EQ(
        body(),
        "<page_header>~<line><b><text>AB</text></b><text>&lt;&#8364;&#233;&#9;|</text></line>~</page_header>~"
        "<detail>~<line><u><font2><text>a</text></font2></u><text>&#160;  "
        "</text><u><text>b</text></u></line>~"
        "</detail>~<page/>~<page_detail>~<line>&#160;</line>~<line><text>&#160;  x</text></line>~"
        "</page_detail>~<page/>~<page_detail>~<line>&#160;</line>~</page_detail>~<page/>~<page_detail>~"
        "<line>&#160;</line>~<line><text>&#160;  y</text></line>~</page_detail>~</report>~");
    // Three page breaks make four pages. The widest line is the first: five characters from column
    // 2 on end at a width of 7.
    EXPECT_PRED_FORMAT2(IsSubstring,
                        "<page_count>00000004</page_count>\r\n<printed>B</printed>\r\n<title>t</title>\r\n"
                        "<length>0</length>\r\n<width>132</width>\r\n<real_length>0002</real_length>\r\n"
                        "<real_width>0007</real_width>",
                        contents(report.path));
}

TEST_F(xml_report, multi_byte_data_becomes_whole_characters) {
    _multi_byte_data = 'M';
    // The second text holds what looks like a reference. It must come back as the same letters and
    // not as a tab, so the ampersand has to be escaped too.
    for (const std::string& text :
         {std::string("<\xC5\x81\xC3\xB3&amp;"), std::string("\xE2\x82\xAC \"&#9;")})
        EXPECT_EQ(decode_references(xml_text(text)), text);
    // The encoded surrogate ED A0 80 becomes a single plus sign. Bytes that form no character are
    // read one by one as single-byte data: C0 gives 192, 80 the euro sign and the cut-off C3 at
    // the end 195.
    EXPECT_EQ(xml_text("\xC3\xA9\xE2\x82\xAC\xED\xA0\x80\xC0\x80\xC3"), "&#233;&#8364;+&#192;&#8364;&#195;");
    _multi_byte_data = 'S';
    EXPECT_EQ(xml_text("\xC3\xA9"), "&#195;&#169;");
    // Character 321 has no single byte and turns into a question mark. Hexadecimal and named
    // references and a lone ampersand are left as they stand.
    EXPECT_EQ(decode_references("&#233;&#8364;&#321;&#xE9;&copy;&"), "\xE9\x80?&#xE9;&copy;&");
}

TEST_F(xml_report, long_page_does_not_spill_over_its_figure) {
    open();
    // The figure has four digits, so 12345 lines are given as 9999.
    skip_sf(report, 12345);
    fin_sf(report);
    EXPECT_PRED_FORMAT2(IsSubstring, "<real_length>9999</", contents(report.path));
}

TEST_F(xml_report, links_carry_their_arguments_in_both_styles) {
    open();
    report_link* link = &add_link(report, "cust", " show  %branch%");
    link->value = "north";
    place(0, " 12 ");
    mark_link(report.line_link, report.line.first(4), link);
    end_line();
    EXPECT_PRED_FORMAT2(IsSubstring, "<cust><text>12</text><branch>north</branch></cust></line>", body());
    // In the address %22 is a quote and %20 a blank, so the words are show, north, the linked text
    // 12 without its padding, and an empty one.
    EXPECT_PRED_FORMAT2(IsSubstring, "%22show%22%20%22north%22%20%2212%22%20%22%22", html());

    open();
    const std::string program(80, 'p');
    place(0, "12");
    // The command names the linked value itself, so 12 must stand at that place, before last. The
    // program name of 80 letters has to come through whole.
    mark_link(report.line_link, report.line.first(2), &add_link(report, "cust", program + " %cust% last"));
    end_line();
    fin_sf(report);
    EXPECT_PRED_FORMAT2(IsSubstring, "%22" + program + "%22%20%2212%22%20%22last%22", html());

    open(sf_full_xml);
    // Both lines use the same link object with another value in it. Each element must keep the
    // value that the link had when its line was printed.
    link = &add_link(report, "cust", "%cust% %branch%");
    for (const char* branch : {"north", "south"}) {
        link->value = branch;
        line("cust", "7", link);
    }
    EXPECT_PRED_FORMAT2(IsSubstring, "<cust>7</cust><xtra_drill_01>north</xtra_drill_01>", body());
    EXPECT_PRED_FORMAT2(IsSubstring, "%227%22%20%22south%22%20%22%22%20%22%22", html());
}

TEST_F(xml_report, sections_nest_and_name_their_values) {
    open(sf_full_xml);
    line("unit-price", "1 ");
    line("unit-price", "2");
    line("unit_price_1", "3");
    EXPECT_EQ(xml_set_section(report, "/detail/lines", {.flags = section_closed}), -1);
    print_sf_xml(report, {"expr_9", "  4", xml_right | attr_superscript, 11});
    // A literal of the first record goes into the stylesheet, so the body has no element for it.
    print_sf_xml(report, {"expr_1", "a b", xml_literal, 1});
    // Refused, because the same line already has this field in column 11.
    EXPECT_EQ(print_sf_xml(report, {"expr_9", "5", 0, 20}), -1);
    skip_sf(report, 1);
    xml_set_section(report, "//2 sums", {.colours = {.foreground = 0x001F}});
    line("a", "6");
    skip_sf_xml(report, 7, true);
    page_sf(report, true);
    EXPECT_EQ(
        body(),
        "<detail tag=\"0\">~<unit_price>1</unit_price>~<unit_price_1>2</unit_price_1>~"
        "<unit_price_1_>3</unit_price_1_>~<lines tag=\"1\">~<ln1_expr_9>4</ln1_expr_9>~</lines>~</detail>~"
        "<_2_sums tag=\"2\">~<a>6</a>~</_2_sums>~<br/><br/>~<soft_page/>~</report>~");
    for (const char* wanted :
         {"<div style=\"left: 0.0ex; left: 0ch; position: absolute; white-space: pre\">a&#160;b</div>\n"
          " <div style=\"left: 12.0ex; left: 10ch; position: absolute; white-space: pre; text-align:right; "
          "width: 3.6ex; width: 3ch\"><sup><xsl:value-of select=\"./ln1_expr_9\"/></sup></div>\n <br/>",
          "left: 2.4ex; left: 2ch; position: absolute; white-space: pre\"><xsl:value-of "
          "select=\"./unit_price_1_\"/></div>\n <br/>\n <div style=\"DISPLAY: none\">",
          "<div style=\"color:#0000ff\">", "IMG {zoom: 0.67}"})
        EXPECT_PRED_FORMAT2(IsSubstring, wanted, stylesheet());
}

TEST_F(xml_report, values_are_named_in_any_letters) {
    const scoped_value<char> mode(_multi_byte_data, 'M');
    open(sf_full_xml);
    xml_set_section(report, "/πελάτης", {});
    line("Дом", "1");
    line("Код", "2");
    // A name can't begin with a digit, hence the first underscore. The two signs behind the 7 have
    // two bytes each and give four more.
    line("7·½", "3");
    EXPECT_PRED_FORMAT2(
        IsSubstring, "<πελάτης tag=\"0\">~<Дом>1</Дом>~<Код>2</Код>~<_7____>3</_7____>~</πελάτης>", body());
    EXPECT_PRED_FORMAT2(IsSubstring, "2", html());
}

TEST_F(xml_report, section_longer_than_the_page_ends_the_program) {
    report.depth = 2;
    open(sf_full_xml);
    skip_sf(report, 2);
    EXPECT_EQ(end_status([&] { skip_sf(report, 1); }), -1);
}

TEST_F(xml_report, any_bytes_anywhere_leave_both_styles_well_formed) {
    // A fixed seed, so that a failure can be repeated.
    std::mt19937 random(7);
    const auto junk = [&] {
        // Pieces that end or open something in XML, in an attribute, a comment or a stylesheet.
        // The three bytes are U+FFFE, which XML doesn't allow even as a reference.
        constexpr std::string_view worst[] = {"--", "]]>",          "{", "}", "\"", "'", "<",
                                              "&",  "\xEF\xBF\xBE", "?>"};
        std::string text;
        for (int n = random() % 12; n > 0; --n)
            text += random() % 2 ? std::string(worst[random() % 10])
                                 : std::string(1, static_cast<char>(random()));
        return text;
    };
    // The lowest bit of the round picks the style and the next one the kind of data, so each of
    // the four pairs gets three rounds.
    for (int round = 0; round < 12; ++round) {
        const bool full = round % 2;
        _multi_byte_data = round & 2 ? 'M' : 'S';
        setenv("ZORXMLHEADERFG", junk().c_str(), 1);
        write_file("custom_css/basic-xml.css", junk() + junk());
        report.form_type = junk();
        open(full ? sf_full_xml : sf_spool_only, junk());
        for (int n = 0; n < 60; ++n) {
            report_link& link = add_link(report, junk() + std::to_string(n), junk() + " %" + junk() + '%');
            link.value = junk();
            const std::string text = junk(), name = junk(), class_name = junk();
            const auto attributes = static_cast<report_attr>(random());
            if (full) {
                // Most paths go on from the first 20 bytes of the last one, which nests sections
                // without letting the paths grow, and can cut a character in two. Each ninth value
                // goes to the page header, without a class, since a class would keep the colours
                // of the environment out of it.
                const std::string path =
                    n % 9 ? report.section_path.substr(0, 20) + '/' + junk() : "/page_header";
                xml_set_section(report, path, {static_cast<int>(random() % 3), {}, n % 9 ? class_name : ""});
                print_sf_xml(report, {name, text, attributes, 1, {}, &link});
            } else {
                place(n, text, attributes & 0x7FF);
                mark_link(report.line_link.subspan(n), report.line.subspan(n, text.size()), &link);
                put_sf(report);
            }
            if (random() % 2) skip_sf(report, 1);
            if (random() % 9 == 0) page_sf(report);
        }
        ASSERT_EQ(fin_sf(report), 0);
        ASSERT_NE(html(), "") << "round " << round;
    }
    // Both outlast the report, and later tests would else run with them.
    _multi_byte_data = 'S';
    unsetenv("ZORXMLHEADERFG");
}

TEST_F(xml_report, rules_of_the_styles_suit_paper_and_screen) {
    open();
    EXPECT_EQ(gen_xml_style(report), R"( <style>
  SUB, SUP {position: relative; top: 0.3em; vertical-align: baseline}
  SUP {top: -0.4em}
  @media print {
   IMG {zoom: 0.67}
   STRONG {display: none}
   CENTER {page-break-before: always}
   HR {display: none}
   BODY {font-family: "Courier New";
         font-size: 6.7pt; font-weight: 400;
         line-height: 1.8em; white-space: nowrap}
   A {color: black; text-decoration: none}
  }
  @media screen {
   BODY {font-family: "Courier New";
         font-size: 10pt; font-weight: 400;
         line-height: 1.2em; white-space: nowrap}
  }
 </style>
)");
    // Five bits for each colour, red on top: 0x7C00 is full red.
    report.fg_colour = 0x7C00;
    EXPECT_EQ(gen_basic_xml_style(report), R"( <style>
  @media print {
   CENTER {page-break-before: always}
   HR {display: none}
   BODY {font-family: "Courier New";
         font-size: 6.7pt; font-weight: 400;
         line-height: 1.8em; white-space: nowrap;
         color: #ff0000}
   H1 PRE {margin-bottom: -0.8em}
   H1 {font-family: "Courier New";
       font-size: 6.7pt; font-weight: 400;
       line-height: 1.8em; white-space: nowrap;
       color: #ff0000; min-width: max-content; text-decoration: none}
   A {color: black; text-decoration: none}
   SPAN {color: black; text-decoration: none}
   }
  @media screen {
   BODY {font-family: "Courier New";
         font-size: 10pt; font-weight: 400;
         line-height: 1.2em; white-space: nowrap;
         color: #ff0000}
   H1 PRE {margin-bottom: -0.8em}
   H1 {font-family: "Courier New";
       font-size: 10pt; font-weight: 400;
       line-height: 1.2em; white-space: nowrap;
      color: #ff0000; min-width: max-content; text-decoration: none}
   H1 A {color:white; font-weight:bold}
   H1 A:Visited {color:white; font-weight:bold}
   SPAN {color: #ff0000; text-decoration: none}
   }
 </style>
)");
    EXPECT_EQ(fin_sf(report), 0);
}

TEST_F(xml_report, site_has_its_own_styles) {
    std::filesystem::create_directory(directory + "/spool");
    setenv("REPORTDIR", (directory + "/spool").c_str(), 1);
    setenv("KVX", (directory + "/app").c_str(), 1);
    const std::string kind = "<x xmlns='http://www.w3.org/1999/XSL/Transform'/>";
    write_file("custom_xsl/bill.xsl", "the installation's" + kind);
    // The application's file wins over the installation's of the same name.
    write_file("app/custom_xsl/bill.xsl", "the application's" + kind);
    // Without an element of the XSL namespace the file isn't taken, and the generated stylesheet
    // is wanted instead.
    write_file("app/custom_xsl/slip.xsl", "no stylesheet");
    write_file("custom_css/list.css", "P > A {color: red}\n");
    // For this kind of file the installation's is wanted although the application has one, unlike
    // for bill.xsl.
    write_file("app/custom_css/list.css", "not this");
    // One level above the custom directories, where a title that begins with two dots would lead.
    write_file("secret.xsl", "secret");
    write_file("secret.css", "secret");
    const auto stylesheet_of = [&](const char* title) {
        open(sf_full_xml, title);
        fin_sf(report);
        return stylesheet();
    };
    EXPECT_EQ(stylesheet_of("bill"), "the application's" + kind);
    EXPECT_PRED_FORMAT2(IsSubstring, "/report/detail", stylesheet_of("slip"));
    EXPECT_PRED_FORMAT2(IsSubstring, "list.css -->\nP > A {color: red}\n </style>", stylesheet_of("list"));
    EXPECT_PRED_FORMAT2(IsNotSubstring, "secret", stylesheet_of("../secret"));
    unsetenv("KVX");
}
