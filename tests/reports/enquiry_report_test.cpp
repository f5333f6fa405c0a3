/*
 * Runs zorrpt on short report sources over a small extract and compares what comes out: spool
 * files, messages, exit status, web pages and the screen. The fixture lays down the extract as
 * "rows"; run() writes the source to sales.enq, clears old results and returns the command's
 * output with the status appended. printed() builds on that and reduces the spool file to one
 * comparable string. Results must be read after run(), because it deletes out and sales.err first.
 * Tests that need other data overwrite "rows" themselves, and the last one feeds in damaged
 * sources and headings.
 */
#include <gtest/gtest.h>

#include <random>
#include <regex>
#include <sstream>

#include "enquiry/common/extract.h"
#include "lib/file_contents.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "spool/line_code.h"
#include "tests/support/plain_line.h"
#include "tests/support/screen_program.h"

// Records of 20 characters without separators. The first is region "north", item "nails ", qty
// 010, price 0150 (1.50 with two decimals) and bin 1 and 2. Regions stand together, as the group
// tests rely on, and "<b>" is there to be escaped on web pages.
const std::string five_rows =
    "northnails 010015012"
    "north<b>   005200034"
    "southnails 007015056"
    "southnails 001015078"
    "east glue  120032590";

static std::string extract_of(const std::string& rows) {
    const xtr_column columns[] = {
        {.name = "region", .desc = 5, .length = 5},
        {.name = "item", .desc = 6, .length = 6, .drill = "show %region%", .offset = 5},
        {.name = "qty",
         .desc = make_desc(fd_digits, 3, 0),
         .length = 3,
         .type = column_type::zoned,
         .offset = 11},
        {.name = "price",
         .desc = make_desc(fd_digits, 2, 2),
         .length = 4,
         .type = column_type::zoned,
         .offset = 14},
        {.name = "bin",
         .occurs = 2,
         .desc = make_desc(fd_digits, 1, 0),
         .length = 1,
         .type = column_type::zoned,
         .offset = 18}};
    // The record length must agree with the columns: bin starts at 18 and occurs twice with one
    // digit, so the record ends at 20. A change to a column has to be followed in the later
    // offsets, in this number and in the rows.
    const std::vector<std::uint8_t> heading = xtr_heading(columns, 20);
    return std::string(heading.begin(), heading.end()) + rows;
}

namespace {

struct enquiry_report : testing::Test {
    screen_program site;

    enquiry_report() { site.write_file("rows", extract_of(five_rows)); }

    // The report's source begins in line 2.
    void write_source(const std::string& source) const {
        site.write_file("sales.enq",
                        "select * from sales where region != $1 format is rpt\n" + source + "\n");
    }
    // What it says, and its status.
    std::string run(const std::string& source, const std::string& arguments = "-b sales.enq rows out") const {
        // Old results go first, so that a run that writes nothing can't pass with the files of the
        // one before. The status is echoed behind the output, so a silent success is exactly "
        // status 0" and a newline.
        write_source(source);
        return site.run("rm -f out sales.err; ZORXMLREPORTS=no zorrpt " + arguments +
                        "; echo \" status $?\"");
    }
    // A missing file reads like an empty one, so a comparison with "" holds for both.
    std::string file(const std::string& name) const {
        return file_contents(site.directory / name).value_or("");
    }

    // The lines of the spool file, each ended by '|'; '#' between pages.
    std::string printed(const std::string& source) const {
        // The run is complete before out is read, as declarators are evaluated in order. If the
        // run said anything or failed, its words are returned instead of lines, so that the failed
        // comparison shows the reason.
        const std::string said = run(source), coded = file("out");
        if (said != " status 0\n") return said;
        std::string lines;
        // What stands before the first form feed is the spool file's own heading and is skipped.
        std::istringstream body(coded.substr(coded.find('\f') + 1));
        for (std::string line; std::getline(body, line);) {
            // Several form feeds may open one line, and each becomes a '#'. Text behind the last
            // newline is dropped, so a report that ends in a form feed ends in '#' without an
            // empty line after it.
            for (; line.starts_with('\f'); line.erase(0, 1)) lines += '#';
            if (!body.eof()) lines += plain_line(line) + '|';
        }
        return lines;
    }
};

}  // namespace

TEST_F(enquiry_report, prints_what_its_source_says) {
    // Expected values follow from the five rows. North has qty 10 and 5, hence sum 15 and average
    // 7.5; the distinct prices 1.50, 20.00 and 3.25 add up to 24.75. Dividing 8 by qty - 5 gives
    // 1.6 for the first row and question marks for the second, where the divisor is 0. With depth
    // 3 and need 2, two printed lines leave room for one, so qty 7 moves to the next page.
    const std::pair<const char*, const char*> cases[] = {
        // items and columns
        {"report header print region qty price bin[2] print item col 3 qty",
         "north  10  1.50 2|  nails   10|"},
        {"report header print upper_case(item) 'x' print 'a' col qty / 2 'b'", "NAILS  x|    a b|"},
        {"report header print qty * price pic $z,zz9.99 item pic xxx no newline print 7 in col 20",
         "$   15.00 nai      7|"},
        {"report header print {d '21-06-2000'} {d '2000-06-21'} pic dd/mm/yy qty / 4",
         "21-JUN-2000 21/06/00     2.5000|"},
        {"margin 2 width 8 report header print 'abcdefgh' col bin[2]", "   abcdefg|"},
        {"width 7 report header print 12345.5 col bin[2] print 12.5 pic zz9.99- col bin[2]",
         " ??????|  12.50|"},
        // groups, aggregates and the sort
        {"before region print region after region print count pic 9 sum(qty) pic zz9 avg(qty) pic zz9.9 "
         "max(item)",
         "north|2  15   7.5 nails|south|2   8   4.0 nails|east|1 120 120.0 glue|"},
        {"report footer print count(distinct item) pic 9 sum(distinct price) pic z9.99 count(qty + 1) pic 9",
         "3 24.75 5|"},
        {"sort on item desc qty detail print item qty",
         "<b>      5|glue   120|nails   10|nails    7|nails    1|"},
        {"after item print 'i' item after region print 'r' region before region print 'b' region",
         "b north|i nails|i <b>|r north|b south|i nails|r south|b east|i glue|r east|"},
        // fields and control
        {"define n pic 999 like-qty like qty report header set n = qty detail set n += 1 set like-qty to n % "
         "4 "
         "report footer print n like-qty",
         " 15   3|"},
        {"field a pic 99 occurs 3 i pic 9 report header for i = 3 down to 0 if i > 0 set a[i] = i * i end_if "
         "end_for "
         "for i = 1 to 3 step 2 print a[i] sum_array(a, 1, i) pic 99 end while a[1] < 3 set a[1] *= 2 end "
         "print a[1]",
         " 1 01| 9 14| 4|"},
        {"detail if qty > 100 print 'many' else_if item like 'n%' and not qty in {1, 2} print 'nails' else "
         "skip end",
         "nails||nails||many|"},
        {"detail switch on ascii region case 'east' 'south' switch qty case 7 print 7 else print 0 "
         "end_switch end",
         "7|0|0|"},
        {"define x pic 99.9 t pic 99.9 i pic 9 detail if region = 'north' set x = 8 / (qty - 5) set t += x "
         "for i = 1 to x if i < 3 print i end end switch x case 0 print 0 else print x t end end",
         "1| 1.6  1.6|???? ????|"},
        {"define t pic 99 detail set t += qty * 500 print t pic zzzz9", " 5000| 7500|11000|11500|?????|"},
        {"define t type time d type date n pic 9 report header set t = 8:00 - 10:00 set d = 5 - 50000 "
         "set n = 0 - 7 print t d n set t = 10:00 - 8:00 print t set t -= 3:00 print t",
         "???????? ??????????? 7|02:00:00|????????|"},
        // pages
        {"depth 3 report header page header print 'p' page_no pic 9 footer print 'f' line_no pic 9 detail "
         "print qty",
         "p 1| 10|  5|f 4|#p 2|  7|  1|f 4|#p 3|120|"},
        {"depth 3 footer print sum(qty) pic 999 '.' detail need 2 print qty report footer page page",
         " 10|  5|015 .|#  7|  1|008 .|#120|120 .|#"},
        {"footer print avg(qty) sum(qty) count pic 9 col 1 report header print 1 page no header", "1|0|#"},
        {"depth 4 report header print 1 skip 9 print 2 skip to 3 print 3 skip to line 2 print 4 skip to 5 "
         "print 5",
         "1||||#2||3|#|4|#5|"},
        {"depth 0 header print 'h' footer print 'f' report header need 99 skip 2 page no footer print 1 page "
         "no header",
         "||#h|1|f|#"},
    };
    for (const auto& [source, lines] : cases) EXPECT_EQ(printed(source), lines) << source;
    // A count before a literal repeats it: 200 and 80 dashes make 280, and with "end" the 283
    // characters fit both the picture and the width.
    EXPECT_EQ(printed("width 300 define wide pic x(290) report header "
                      "set wide = concat(200'-', 80'-', 'end') print wide"),
              std::string(280, '-') + "end|");

    // Without records the report header and footer still print, but no group does. The count is 0
    // and the average blank, which leaves three blanks before the '.' in column 5.
    site.write_file("rows", extract_of(""));
    EXPECT_EQ(printed("report header print 'h' before region print 'b' after region print 'a' "
                      "report footer print count pic 9 avg(qty) '.' col 5"),
              "h|0   .|");
}

TEST_F(enquiry_report, names_each_fault_of_its_source_with_its_line) {
    const std::pair<const char*, const char*> cases[] = {
        {"detail print nothing", "Field not defined"},
        {"print qty", "Statement must be in a command group"},
        {"detail width 80", "Statement invalid in command group"},
        {"width 200 margin 150", "Margin invalid"},
        {"width 80 width 90", "Duplicate or incompatible clause"},
        {"depth 2.5", "Numeric value invalid"},
        {"length 40 depth 50", "DEPTH cannot be greater"},
        {"sort qty sort item", "Invalid clause"},
        {"define a pic 9 occurs 1", "Invalid field occurrence"},
        {"define qty pic 9", "Field name already exists"},
        {"define a type date pic xx", "PICTURE & TYPE not compatible"},
        {"define a type alpha occurs 1000", "Storage allocation"},
        {"define a pic 9 before a", "Field must be part of extracted record"},
        {"before detail", "Field name expected"},
        {"detail skip detail", "Command group already defined"},
        {"detail set qty = 1", "Can't change an extracted field"},
        {"define a pic x detail set a += 1", "Invalid operator"},
        {"define a pic x detail set a = 1", "Mixed numeric and alpha"},
        {"detail print sum(qty)", "Aggregate functions invalid here"},
        {"detail print item pic 99", "PICTURE not compatible"},
        {"detail print qty col 301", "Column value out of range"},
        {"detail print item col 296", "Report line too large"},
        {"detail print bin", "Field requires a subscript"},
        {"header need 2", "Statement invalid in page FOOTER/HEADER"},
        {"detail page no footer no header", "Statement is invalid"},
        {"detail end_if", "Incorrect nesting"},
        {"detail while qty print qty footer", "END missing"},
        {"detail switch qty case 'a' end", "CASE value not compatible"},
        {"detail print dir", "Function not implemented"},
        {"detail if region = $1 print qty end", "Parameter substitution not allowed"},
    };
    // The status is the line of the fault, here 2. The text is looked for in sales.err, and no
    // report may have been written.
    for (const auto& [source, text] : cases) {
        EXPECT_TRUE(run(source).ends_with(" status 2\n")) << source;
        EXPECT_NE(file("sales.err").find(text), std::string::npos) << source << ": " << file("sales.err");
        EXPECT_EQ(file("out"), "");
    }
    EXPECT_TRUE(run(std::string(254, '\n') + "detail print nothing").ends_with(" status 255\n"));
    EXPECT_EQ(run("detail print qty", "-b -c sales.enq rows out") + file("out"), " status 0\n");
    // Warnings appear in the command's output and leave the status at 0, unlike the faults above.
    const std::string warned = run("define n pic 9 sort on n detail set n = 10/2 print qty");
    EXPECT_NE(warned.find("WARNING  This reads as a date - '10/2'"), std::string::npos);
    EXPECT_NE(warned.find("WARNING  Field must be part of extracted record - 'n'"), std::string::npos);
    EXPECT_TRUE(warned.ends_with(" status 0\n"));
}

TEST_F(enquiry_report, a_run_that_fails_says_why) {
    std::string too_long = extract_of(""), outside = too_long;
    // The record length is two bytes, high byte first: 0x1388 is 5000.
    too_long.replace(xtr_header::record_length, 2, "\x13\x88");
    // A length of 19 leaves the second bin, at offset 19, outside the record.
    outside[xtr_header::record_length + 1] = 19;
    site.write_file("too_long", too_long);
    site.write_file("outside", outside);
    // One character too many leaves an incomplete sixth record, which the sort meets when it reads
    // to the end.
    site.write_file("cut", extract_of(five_rows + "x"));
    struct failure {
        const char *source, *arguments, *text;
    };
    // An empty source suffices where the run fails before any printing. /dev/full refuses every
    // write with errno 28, no space left. In the last case qty of the first row, 10, is the
    // subscript of a field that occurs twice.
    const failure cases[] = {
        {"", "-b sales.enq rows", "Can't output to screen in batch queue"},
        {"", "-b sales.enq rows out format", "Usage: zorrpt report-spec header-file [spool-file]"},
        {"", "-b sales.enq none out", "zorrpt: Can't open extraction file 'none'"},
        {"", "-b sales.enq too_long out", "zorrpt: data record length invalid (5000)"},
        {"", "-b sales.enq outside out", "Error reading 'outside'"},
        {"sort qty", "-b sales.enq cut out", "read error on extraction file: zorrpt"},
        {"", "-b none.enq rows out", "can't open 'none.enq'"},
        {"", "-b sales.enq rows no/out", "Can't create spool file 'no/out'"},
        {"detail print qty", "-h sales.enq rows /dev/full", "'/dev/full' (errno=28)"},
        {"detail print bin[qty]", "-b sales.enq rows out", "Subscript value : 10"},
    };
    for (const auto& [source, arguments, text] : cases) {
        const std::string said = run(source, arguments);
        EXPECT_TRUE(said.find(text) != std::string::npos && said.ends_with(" status 255\n")) << said;
    }
}

TEST_F(enquiry_report, ends_on_a_signal_also_in_an_endless_loop) {
    write_source("detail while 1 end");
    // The loop waits until out has some content, so that the signal meets a report already under
    // way. Status 15 shows that zorrpt handled the signal and ended by itself; the shell would
    // give 143, that is 128 + 15, for a process the signal had killed.
    const std::string said = site.run(
        "zorrpt -b sales.enq rows out & until [ -s out ]; do sleep 0.05; done; kill $!; wait $!; echo status "
        "$?");
    EXPECT_NE(said.find("*** Terminated with signal 15 ***"), std::string::npos) << said;
    EXPECT_TRUE(said.ends_with("status 15\n"));
}

TEST_F(enquiry_report, marks_attributes_and_drill_down_links) {
    run("default font 2 report header print item underline bold 'x' font 3");
    // The underline must stop before the blank that follows the item, while bold goes on.
    EXPECT_NE(file("out").find("\1" + std::string(1, coded_attributes(attr_bold | attr_underline)) +
                               "nails\1" + std::string(1, coded_attributes(attr_bold)) + ' '),
              std::string::npos);
    EXPECT_NE(file("out").find("\2C"), std::string::npos);

    // run() is passed over because it sets ZORXMLREPORTS=no. The drill-down text of item names
    // %region%, so the link carries the region of the row although the report doesn't print it.
    write_source("report header print qty item");
    site.run("zorrpt -b sales.enq rows out.xml");
    EXPECT_NE(file("out.xml").find("<item><text>nails</text><region>north</region></item>"),
              std::string::npos);
}

TEST_F(enquiry_report, makes_a_web_page_with_a_cell_for_every_column) {
    const std::string source =
        "report header print 'R&D' page header print 'Sales' col 4 print 'Item' col 1 'Qty' col 10 "
        "detail if qty < 10 print item col 1 qty col 10 price col 20 end report footer print sum(qty) pic "
        "999 col 10";
    // Comparison starts at <BODY, and the pattern removes markup that doesn't matter to the test.
    // A page without <BODY makes substr throw, which fails the test too.
    const auto without = [](const std::string& text, const char* pattern) {
        return std::regex_replace(text.substr(text.find("<BODY")), std::regex(pattern), "");
    };
    ASSERT_EQ(run(source, "-H sales.enq rows out"), " status 0\n");
    // Columns 1, 10 and 20 become three cells in a row, empty where nothing is printed. The total
    // covers all rows, 10 + 5 + 7 + 1 + 120 = 143, not just the three that are listed.
    EXPECT_EQ(
        without(file("out"), "</?(BODY|HTML|FONT|CENTER|P|TABLE)[^>]*>|<T[DR]>|\\s"),
        "<H4>R&amp;D</H4><H4>Sales</H4><B>Item</B></TD><B>Qty</B></TD><B></B></TD></TR>"
        "&lt;b&gt;</TD>5</TD>20.00</TD></TR>nails</TD>7</TD>1.50</TD></TR>nails</TD>1</TD>1.50</TD></TR>"
        "</TD>143</TD></TD></TR>");

    ASSERT_EQ(run("detail if qty = 5 print item no newline print qty col 9 no newline skip end",
                  "-h -f shown.enq sales.enq rows out"),
              " status 0\n");
    // Blanks count here: "<b>" fills columns 1 to 3 and the 5 stands last in columns 9 to 11, so
    // seven lie between.
    EXPECT_EQ(without(file("out"), "</?(BODY|HTML|FONT|CENTER)[^>]*>|\n"),
              "<H4>TALVEN SQL/RPT - shown.enq</H4><PRE>&lt;b&gt;       5</PRE>");
}

TEST_F(enquiry_report, covers_on_a_web_page_nothing_beside_a_text_of_long_letters) {
    // conv=notrunc keeps the rest of the file, which dd would otherwise cut off behind the byte it
    // writes.
    site.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    ASSERT_EQ(run("detail if qty = 5 print price pic z9.99 col 9 'София' pic x(6) col 2 end",
                  "-h sales.enq rows out"),
              " status 0\n");
    // The five letters take ten bytes. Counted as bytes from column 2 they would reach column 11
    // and cover the price at 9; counted as letters they end at 6.
    EXPECT_NE(file("out").find(" София  20.00"), std::string::npos) << file("out");
}

TEST_F(enquiry_report, is_viewed_page_by_page) {
    write_source("width 40 depth 3 detail print item qty");
    terminal user({"env", "-C", site.directory, site.installation / "bin/zorrpt", "sales.enq", "rows"},
                  {.environment = {{"TALVEN", site.installation}}});
    // Five rows at depth 3 make pages of three and two, and these are their last lines. Waiting
    // for the line before " OK" keeps the second Enter from answering the first page's button.
    for (const char* const last_line : {"nails    7", "glue   120"}) {
        user.wait_for(last_line);
        user.wait_for(" OK");
        user.type(keys::enter);
    }
    EXPECT_EQ(user.wait_for_end(), 0);
}

TEST_F(enquiry_report, never_crashes_on_a_damaged_source_or_extract) {
    std::vector<std::string> words;
    std::istringstream source(
        "width 80 depth 5 sort on desc qty item define n pic 99 occurs 2 t like item report header page "
        "header print today col 3 page_no footer print max ( item ) before region need 2 set t = item "
        "detail if qty > 5 and item like 'n%' print item bold qty * price pic zz9.99 col qty else set n [ 1 "
        "] += bin [ 2 ] "
        "end_if switch region case 'east' skip to 3 end_switch after region print sum ( distinct qty ) "
        "count");
    for (std::string word; source >> word;) words.push_back(word);
    // A fixed seed makes a failing round repeatable. REPORT_STORM can raise the number of rounds
    // but not lower it below 60.
    std::mt19937 random(7);
    const int rounds = std::max(leading_number(environment_text("REPORT_STORM")), 60);
    for (int round = 0; round < rounds; ++round) {
        std::vector<std::string> changed = words;
        std::string rows = extract_of(five_rows), text;
        // One to three changes a round: odd rounds replace or empty words of the source, even
        // rounds overwrite bytes of the extract's heading.
        for (int change = 0; change < 1 + round % 3; ++change)
            if (round % 2)
                changed[random() % changed.size()] = random() % 3 ? words[random() % words.size()] : "";
            else
                rows[random() % 6 * xtr_descriptor::size + 42 + random() % 8] = static_cast<char>(random());
        if (round % 7 == 0) changed.resize(random() % changed.size());
        for (const std::string& word : changed) text += word + ' ';
        site.write_file("rows", rows);
        const std::string said = run(text, round % 5 ? "-b sales.enq rows out" : "-H sales.enq rows out");
        // The source is a single line, so its faults give 2, and failures of the run give 255. A
        // crash would show as 128 plus the signal, such as 139.
        EXPECT_TRUE(std::regex_search(said, std::regex(" status (0|2|255)\n$"))) << text << '\n' << said;
    }
}
