/*
 * Feeds short enquiries and programs to the readers and compares what they leave behind. The
 * outline tests look at the shared lists and options that `read_outline` fills. The layout tests
 * go through `load`, which reads an outline with a few fields first and then lays the statements
 * out, and compare the canvas drawn as text. Because `load` parses quietly, errors are collected
 * by parsing the same text a second time with `errors_of_range`.
 */
#include <tuple>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "painter/report/reading/report_fixture.h"

namespace painter::report {

using parser = report_test;

static std::string names_of(const field_list& fields) {
    std::string names;
    // A blank follows the last name too, so the expected strings end with one.
    for (const pnt_calc_field& field : fields) names += field.name + ' ';
    return names;
}

static std::string sections() {
    std::string listed;
    for (const rpt_section& section : ssect)
        listed += section.heading + ':' + std::to_string(section.line) + ' ';
    return listed;
}

TEST_F(parser, outlines_an_enquiry) {
    EXPECT_EQ(read_outline(R"(select distinct o.a, b, lbl = "abc", twice = 2 * 1.25, b + 1,
   asked = input date prompt is "When?", most = (select max(z) from q order by z)
from o where a in (select k from p group by k) group by a, b
union select other from r order by b desc a
format is rpt
width is 90 margin 200 default font is 15 length 66 depth 60
sort on desc lbl b  define own pic 9(4) occurs 2
REPORT HEADING page no header
HEADING
before a, b print "x"
detail
after a
report footing
)",
                           true),
              source_state::sound)
        << reports;
    // `o.a` loses its prefix, `b + 1` has two terms and becomes no field, and neither the
    // sub-selects nor the second select of the union add any. `own` comes from DEFINE, behind the
    // select list.
    EXPECT_EQ(names_of(scal), "a b lbl twice asked most own ");
    // The length of "abc".
    EXPECT_EQ(scal[2].desc, 3);
    EXPECT_EQ(scal[3].desc, signed_float_desc(2, 2));
    // ORDER BY is still read behind the union, and its DESC is passed over.
    EXPECT_EQ(names_of(groupby) + '/' + names_of(orderby) + '/' + names_of(sorton), "a b /b a /lbl b ");
    EXPECT_EQ(sections(), "report header:8 heading:9 before a b:10 detail:11 after a:12 report footer:13 ");
    // The margin of 200 comes out as 0, yet the outline is sound.
    EXPECT_EQ(std::tuple(options.width, options.depth, options.length, options.margin, options.dfont),
              std::tuple(90, 60, 66, 0, 15));
    EXPECT_EQ(noncomm_lineno, 6);

    EXPECT_EQ(read_outline("select a from o format is lst", true), source_state::not_a_report);
    // Each line is wrong by itself. Font 15 was accepted above, 16 is not.
    for (const char* wrong :
         {"margin -1", "width 1.5", "default font 16", "report detail", "field f pic 9 occurs 0"})
        EXPECT_EQ(read_outline("select a from o format rpt\n" + std::string(wrong), true),
                  source_state::has_errors)
            << wrong;
}

TEST_F(parser, outlines_a_program) {
    EXPECT_EQ(read_outline("field w pic 999\nmenu choice end\nproc main\n report 'T' width w margin is 4\n"
                           " report finished end\nscreen shown end",
                           false),
              source_state::sound)
        << reports;
    EXPECT_EQ(sections(), "choice:2 main:3 shown:6 ");
    EXPECT_EQ(ssect[1].kind, unit_kind::procedure);
    // A width given by a field stays 0, as its value isn't known; the margin is a number and is
    // taken.
    EXPECT_EQ(std::pair(options.width, options.margin), std::pair(0, 4));
}

TEST_F(parser, puts_items_where_the_run_time_prints_them) {
    // Underscores show the width of an expression, and the two flags choose an enquiry and
    // `session.mm`. The number 12 takes four columns in a program but two in an enquiry. After a
    // row left open, a program goes on behind the last item (`ab c`), while an enquiry starts at
    // column 1 again (`c ab`).
    const struct {
        std::string text, canvas;
        bool is_enquiry = false, mm = false;
    } cases[] = {
        {"print 'ab', \"c\" 3'='", "ab c ==="},
        {"print page-no 12 'x'", "______ ____ x"},
        {"print page-no 12 'x'", "______ __ x", true},
        {"print a n m d", "_____ ___ _______ ___________"},
        {"print n + n, n pic zz,zz9 'x' col 20 italic font 2 'y' colour 0", "_____ ______       x y"},
        {"local l pic x(2) print l translate 'z' (n in {1, 2}) in col 9", "__ z    _____"},
        {"print 'a' in col n 'b' in col 3 print 'c' @1,1 print 'd'", "  b||d"},
        {"print box print print 'a' on rep", "a"},
        {"print 'ab' no new_line print 'c'", "ab c"},
        {"print 'ab' in col 3 no new_line print 'c'", "c ab", true},
        {"print 'a' no_new_line print 'b'", "a|b", false, true},
        {"print 'a' skip print 'b' skip 2 lines skip to line 7 print 'c'", "a|~|b|~|~|~|c"},
        {"print 'a' no_new_line skip print 'b' no_new_line skip 2 print 'c'", "a|b|~|c"},
        {"skip n print 'a' skip 1 on rep", "a|~"},
        {"page print 'a' print 'b' skip to 1 print 'c'", "a|b|c"},
        {"print 'a' if n print 'b' print 'c' else print 'd' col 3 end-if print 'e' col 5", "a|b d|c   e"},
        {"switch n case 1 print 'b' case 2 print 'c' col 3 end print 'd'", "b c|d", true},
        {"if n print 'b' else print 'd' end-if", "b|d", false, true},
        {"print 'abcdef' 'x' col 1 'y' col 4", "abcy"},
        {"#print 'no'\nprint /* 'no' */ 'a // b' // 'no'", "a // b"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.text);
        // Set before `load`, which already lays the text out by it.
        session.mm = test.mm;
        load(test.text, test.is_enquiry);
        EXPECT_EQ(picture_of_canvas(), test.canvas);
        EXPECT_EQ(errors_of_range(), "");
    }
    // Columns count from the margin: with 3, column 1 is the fourth cell and column 4 the seventh.
    load("print 'a' 'b' in col 4", false, 3);
    EXPECT_EQ(picture_of_canvas(), "  >a  b");
    // Counted in bytes, 'Größe' would be 7 wide instead of 5 and the next item would stand too far
    // right.
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    load("print 'Größe' '日本' 'x'");
    EXPECT_EQ(picture_of_canvas(), "Größe 日本 x");
}

TEST_F(parser, reports_errors_and_limits) {
    const std::pair<const char*, const char*> cases[] = {
        {"print 'a' print 'b' skip to 1", "Numeric value invalid"},
        {"skip 0", "Numeric value invalid"},
        {"skip n", "Numeric value invalid"},
        {"print sum(max(n))", "cannot be nested"},
        {"print n pic 9q", "Invalid PICTURE"},
        {"print (n + 1 in col 3", "Invalid operator"},
        {"print 'a' no bold", "Syntax error"},
        {"print 300'-'", "Invalid alpha literal"},
    };
    for (const auto& [text, error] : cases) {
        // As an enquiry, because a program leaves `skip n` to the run time without an error.
        load(text, true);
        EXPECT_NE(errors_of_range().find(error), std::string::npos) << text << ": " << reports;
    }
    // The highest counts that are allowed. `load` asserts that so many still parse, so the text
    // with one more is put into `atext` directly. A quiet parse ignores errors, hence false can
    // only mean the limit.
    for (const auto& [statement, most] :
         {std::pair{"print n\n", 100}, {"print 'a'\n", 100}, {"skip\n", 200}}) {
        std::string text;
        for (int count = 0; count < most; ++count) text += statement;
        load(text, true);
        atext = line_store("detail\n" + text + statement);
        EXPECT_FALSE(parse(error_reports::none)) << statement;
    }
}

TEST_F(parser, tells_the_dialogs_what_is_written) {
    load("before x y\nprint 'a'\n  CONCAT(a, /* both */\n 'B') pic X(9)\nset n = 1\nskip\nprint 'b'", true);
    // 'a' is a literal and is counted apart, so CONCAT is expression 0.
    const canvas_cell expression{expression_kind, 0};
    EXPECT_EQ(expression_text(expression), "CONCAT(a, 'B')");
    EXPECT_EQ(picture_text(expression), "X(9)");
    EXPECT_EQ(section_of(expression), "before x y");
    EXPECT_EQ(std::pair(end_edit(expression).first, end_edit(expression).end), std::pair(2, 7));
    EXPECT_FALSE(check_expression("n * (m + 1)").has_errors);
    for (const char* wrong : {"n m", "n +", "(n"}) EXPECT_TRUE(check_expression(wrong).has_errors) << wrong;
    for (const char* literal : {"'a'", "3'-'"})
        EXPECT_TRUE(check_expression(literal).plain_literal) << literal;
}

}  // namespace painter::report
