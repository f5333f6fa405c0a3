/*
 * Loads short source texts, lets the parser turn them into units and painted objects, and compares
 * what came out: the model in the globals `sscr`, `curr_scr`, `pobj` and `painted`, the letters of
 * a canvas row, or the reported messages. These globals are shared, so `load` comes first in each
 * test, and loops over source texts call it again for each one. The last two tests load once, then
 * call `find` or `read_typed_expression` repeatedly and check that the text stays as it was.
 */
#include <algorithm>
#include <array>
#include <tuple>

#include "language/accept_clauses.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "painter/screen/reading/unit_fixture.h"

namespace painter::screen {

using parser = unit_test;

const std::string fields =
    "field a pic x(5)  n pic 9(5)  m pic 9(3)v99  row-no2 pic 99  list pic 9 occurs 4\n";

static std::string screen_with(const std::string& text) {
    return fields + "screen main " + text + "\nend-screen\n";
}

TEST_F(parser, lists_units_objects_and_fields) {
    load(
        "object o record k pic x(3) end-record\nSCREEN entry-form parameters p pic x(7) local l pic 9\nend\n"
        "field later type date\n\nmenu choice button-size 12\nend-menu api served end-api\nproc labour end");
    // One string shows a lost, doubled or misplaced unit in a single comparison. Lines count from
    // 1, so CHOICE, behind an empty line, is on the sixth. API and PROC share kind 4.
    std::string listed;
    for (const pnt_screen& unit : sscr)
        listed += unit.name + ':' + std::to_string(unit.kind) + ':' + std::to_string(unit.line) + ' ';
    EXPECT_EQ(listed, "entry-form:1:2 choice:2:6 served:4:7 labour:4:8 ");
    EXPECT_EQ(std::next(sscr.begin())->button_size, 12);
    EXPECT_EQ(curr_scr->locals.size(), 2u);
    ASSERT_EQ(pobj.size(), 1u);
    EXPECT_EQ(painter::getfield("later").type, column_type::date);
}

TEST_F(parser, reads_the_header) {
    for (const char* window :
         {"window @2,3 to @9,40 relative to @5,10", "window relative @5,10 @2,3 to @9,40"}) {
        load(screen_with("select a, n = n + 1 from one, two where n > (1) order by a desc for update " +
                         std::string(window) + " review occurs 5 by 2 review colour 0"));
        EXPECT_EQ(curr_scr->select_fields, (std::vector<std::string>{"a", "n"}));
        ASSERT_EQ(curr_scr->objects.size(), 2u);
        EXPECT_EQ(curr_scr->objects[1], "two");
        // Corners are kept as written and shifted only by `on_canvas`: row 2 relative to row 5 is
        // 5 + 2 - 1 = 6, and column 3 relative to 10 is 12. `window_last` therefore still says
        // 9,40.
        EXPECT_EQ(curr_scr->on_canvas(curr_scr->window_first), (position{6, 12}));
        EXPECT_EQ(curr_scr->window_last, (position{9, 40}));
        EXPECT_EQ(curr_scr->kind, screen_unit | review_unit);
        EXPECT_EQ(curr_scr->review_count * 100 + curr_scr->review_lines, 502);
        EXPECT_EQ(errors_of_unit(), "");
    }
}

TEST_F(parser, finds_the_end_of_every_clause_of_accept) {
    // Each clause that is tried leaves this copy, and every word that remains at the end fails the
    // test. A word added to the list of ACCEPT clauses thus needs a text here.
    std::vector<word_id> left(std::begin(accept_clause_words), std::end(accept_clause_words));
    // clang-format off
    static constexpr const char* clauses[] = {
        "@3,4", "allow 'a' to 'c' 'x'", "auto-return", "background", "before-accept end", "blank",
        "blank-decimals-when-zero", "blank-when-zero", "blink", "bold", "centre", "centre-coordinate",
        "colour red on blue", "column-title 't' @3,4", "default 'a'", "dim", "disallow 'a'",
        "fill with leading zeros", "fixed-width-font", "foreground", "help 'h'", "help-context 'f', 3",
        "help-screen primary o @3,4", "inverse", "italic", "justify", "left", "look-up in o", "lower-case",
        "no-clear", "no-title", "on error end-on", "optional", "picture x(3)", "prompt 'p' @3,4",
        "read-only", "right", "right-coordinate", "scale 150", "show-value", "sunken", "suppress", "tag 7",
        "time-out n + 1", "title 't' @3,4", "underline", "upper-case", "validation end", "when n = 1"};
    // clang-format on
    for (const std::string clause : clauses) {
        // The clause stands right before a DISPLAY. If the reader took too many words for it, the
        // text on row 9 would be lost. The clause "@3,4" is itself the position, so none is put
        // before it.
        load(fields + "object o record k pic x(5) end-record\nscreen main accept a " +
             (clause[0] == '@' ? "" : "@5,20 ") + clause + " display 'end' @9,1\nend-screen\n");
        EXPECT_EQ(errors_of_unit(), "") << clause;
        EXPECT_EQ(cells(9), "ttt") << clause;
        // Cutting at a blank or a 3 leaves the keyword alone, also for "@3,4", which has no blank.
        std::erase(left, getverb(clause.substr(0, clause.find_first_of(" 3"))));
    }
    for (const word_id clause : left) ADD_FAILURE() << "try " << getwid(clause) << ", too";
}

// In `cells` a letter tells what covers the cell: t a literal text, e an expression, f a field, p
// a prompt, b a box, c the confirmation. For "accept a @2,10 prompt 'Name:'" the prompt of 5
// letters starts at 10 - 5 - 1 = 4, hence three blanks, ppppp, a blank and fffff.
TEST_F(parser, puts_objects_where_the_run_time_shows_them) {
    const struct {
        std::string text;
        int row;
        std::string cells;
    } cases[] = {
        {"display 'ab' @1,2 n @1,5 bold 3'-' @1,11", 1, " tt eeeee ttt"},
        {"window @1,1 to @5,20 relative to @5,3 accept a @1,2", 5, "   fffff"},
        {"accept a @2,10 prompt 'Name:'", 2, "   ppppp fffff"},
        {"accept a title 'Name:' @2,1 @2,10", 2, "ppppp    fffff"},
        {"accept a @2,4 prompt 'Name:'", 2, "pp fffff"},
        {"display n @2,8 title 'Sum' 'x' @2,18 prompt title 'Of' @2,14", 2, "   ppp eeeee pp  t"},
        {"accept a @2,8 no-title title 'Name' accept a @2,19 column-title 'Name'", 2,
         "       fffff      fffff"},
        {"data-grid occurs 3 accept a @4,1 display n @4,7 column-title 'Sum'", 3, "      ppp"},
        {"display 'abc' @1,5 right-coordinate 'abcd' @1,10 centre-coordinate", 1, "  ttt  tttt"},
        {"accept a @1,5 centre-coordinate accept n @1,15 centre-coordinate", 1, "  fffff   fffff"},
        {"window @1,3 to @5,20 display n @1,4 right-coordinate", 1, "  eeeee"},
        {"local cash type money pic 99 accept cash @1,1 display cash @1,4", 1, "ff ee"},
        {"display 12 @1,1 month(today) @1,6 ((n)) @1,11 n / 2 @1,17", 1, "eeee eeee eeeee eeeeeeeeeeee"},
        {"display 01/02/2026 @1,1 (-n) @1,13", 1, "eeeeeeeeeee eeeeeee"},
        {"display if-then-else(n in {1, 2}, 'a', 'bcd') @1,1", 1, "eee"},
        {"display box @1,1 to @3,9 n @2,2 'x' @2,8", 2, "beeeee tb"},
        {"review occurs 3 accept a @4,3 prompt 'Name'", 3, "  pppp"},
        {"accept n @2,1 pic zz,zz9.99 accept n @2,12 pic q accept nowhere @2,14", 2, "fffffffff  f f"},
        {"accept main.a @row-no2,3 + n", 1, "  fffff"},
        {"accept a @2.5,1 accept a suppress display 'x' @2,1 'y'", 2, "t"},
        {"display n + n @1,1 m @1,9 (- m) @1,16", 1, "eeeeeee eeeeee eeeeeeee"},
        {"display idx(n, a, 'abcdefg') @1,1 today @1,9", 1, "eeeeeee eeeeeeeeeee"},
        {"if n = 1 repeat display 'x' @1,1 until n = 2 end-repeat end-if after display 'y' @1,2", 1, "t"},
        {"accept a @1,1 validations display 'x' @1,9 end-validations display 'y' @1,7", 1, "fffff t"},
        {"confirm prompt 'Ok?' @3,2 confirmed display 'x' @3,9 end-confirm display 'y' @3,11", 3, "  ccccc"},
        {"confirm prompt 'Ok?' @3,1 end-confirm", 3, "  ccccc"},
        {"window @1,1 to @3,6 relative to @2,2 before box display 'x' @1,3", 2, " bbtbbb"},
        {"box @3,6 to @1,2", 2, " b   b"},
        {"window box", 1, ""},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.text);
        load(screen_with(test.text));
        EXPECT_EQ(cells(test.row), test.cells);
        // Some cases hold items that aren't painted, such as 'y' without a position; these must
        // not be reported either.
        EXPECT_EQ(errors_of_unit(), "");
    }
}

TEST_F(parser, counts_letters_where_the_data_is_utf8) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    // 'Größe' has 5 letters in 7 bytes. Counted in letters the prompt starts at 10 - 5 - 1 = 4;
    // counted in bytes it would start in column 2.
    load(screen_with("accept a @2,10 prompt 'Größe' display 'Łódź' @3,1"));
    EXPECT_EQ(cells(2) + '|' + cells(3), "   ppppp fffff|tttt");
}

TEST_F(parser, keeps_clause_values_for_the_forms) {
    load("#define LIMIT 9\n" + screen_with(R"(
        ACCEPT list[n + 1] @1,1 OPTIONAL UPPER-CASE bold colour 0 /* between */ underlined
            allow 1 to 5, LIMIT  disallow 3  default is (n + 1)  help 'Own' when a = "x" // why
            look-up not in stock on index by-n key is n  time-out 30  fill with leading zero
            on error continue-entry end-on
        option "Go" @2,1 security level is 7 log "gone" help concat("a", a) end-option
        confirm auto when n > 1 default no end-confirm)"));
    ASSERT_EQ(painted.sfld.size(), 1u);
    const pnt_field& field = painted.sfld[0];
    EXPECT_EQ(field.subscript_text, "[n + 1]");
    EXPECT_EQ(field.subscript, computed_subscript);
    EXPECT_EQ(field.section, detail_section);
    EXPECT_EQ(field.attributes, attr_bold | attr_underline);
    const clause_values& said = field.clauses;
    EXPECT_EQ(said.bits, clause_optional | clause_upper_case);
    // The texts are the source's words joined by blanks: the commas, the word IS and the comment
    // behind WHEN are dropped, quotes stay, and the macro LIMIT appears by name, not as 9.
    EXPECT_EQ((std::vector{said.allow, said.disallow, said.default_value, said.help, said.when, said.look_up,
                           said.time_out}),
              (std::vector<std::string>{"1 to 5 LIMIT", "3", "(n + 1)", "'Own'", "a = \"x\"",
                                        "not in stock on index by-n key is n", "30"}));
    const clause_values& option = painted.sopt.at(0).clauses;
    EXPECT_EQ((std::vector{option.security, option.log, option.help}),
              (std::vector<std::string>{"7", "gone", "concat (\"a\" a)"}));
    EXPECT_EQ(painted.sconf.clauses.bits, clause_auto);
    EXPECT_EQ(painted.sconf.default_answer, 'N');
    EXPECT_EQ(painted.sconf.at, (position{23, 62}));
    EXPECT_EQ(errors_of_unit(), "");
}

TEST_F(parser, reports_errors_and_goes_on) {
    const std::pair<std::string, std::string> cases[] = {
        {"button-size nothing", "Duplicate or incompatible clause"},
        {"review occurs 30", "Duplicate or incompatible clause"},
        {"local 5", "Name invalid or reserved word"},
        {"primary 5", "Object name expected"},
        {"window @1,1 @2,2", "Row/Column coordinates expected"},
        {"select * one from one", "No other selections allowed - 'one'"},
        {"select a where n = 1", "FROM expected"},
        {"select a from one order by *", "ORDER BY * not allowed"},
        {"select a from one group by having n = 1", "No field supplied in GROUP BY clause"},
        {"accept 5 @1,1", "Name invalid or reserved word"},
        {"accept a optional", "Row/Column coordinates are mandatory"},
        {"option 'x' @0,7 end-option", "Row/Column coordinates are mandatory"},
        {"accept a @1,1 bell", "Error: Unknown clause - 'bell'"},
        {"accept a @1,1 prompt 5", "Alpha-literal expected"},
        {"accept a @1,1 look-up 5", "Object name expected"},
        {"accept a @1,1 help-screen occurs primary one", "Numeric-literal expected"},
        {"accept a @1,1 on help-key before display 'x' @9,1 end-screen screen other", "END missing"},
        {"display list[1 2] @1,1", "Invalid subscript expression"},
        {"box @1,1", "Syntax error"},
    };
    for (const auto& [text, error] : cases) {
        SCOPED_TRACE(text);
        // The DISPLAY behind the mistake must still reach row 9, which shows that the reader finds
        // the next statement after an error.
        load(screen_with(text + "\ndisplay 'x' @9,1"));
        EXPECT_NE(errors_of_unit().find(error), std::string::npos) << reports;
        // There the text closes the screen early and opens the screen `other`, so the last DISPLAY
        // belongs to that unit and not to the painted one.
        if (error != "END missing") {
            EXPECT_EQ(cells(9), "t");
        }
    }
}

TEST_F(parser, names_the_source_line_of_a_stray_end_word) {
    load(screen_with("\nend-if display 'x' @9,1"));
    script = {0};
    EXPECT_TRUE(parse(error_reports::then_ask));
    EXPECT_EQ(std::ranges::count_if(
                  seen, [](const std::string& row) { return row.find("level out - line 3") != row.npos; }),
              1);
    EXPECT_EQ(cells(9), "t");
}

TEST_F(parser, finds_statements_in_a_text_that_has_moved) {
    load(
        "screen main\nbefore\n display 'a' @1,1\ndetail\n box @1,1 to @40,9\n box @2,1 to @4,9\n"
        " display 'no place' 'b' @5,1\n  'c' @6,1\n set x = 1\n accept x @7,9 title 'X'\n set x = "
        "2\nend-screen\n");
    painter::atext.splice({{1, 0}, {1, 0}}, "// a new line\n");
    const painter::line_store before = painter::atext;
    const struct {
        canvas_cell object;
        int line, column, group_end;
    } cases[] = {{{line_object, 0}, 3, 1, 5},
                 {{box_object, 0}, 6, 1, 7},
                 {{line_object, 2}, 8, 2, 9},
                 {{prompt_object, 0}, 10, 1, 13}};
    for (const auto& test : cases) {
        ASSERT_TRUE(find(test.object));
        // `end_edit` depends on the `find` before it. 'c' is found at its own column 2, not at the
        // DISPLAY that it continues, while the prompt is found at the ACCEPT that owns it.
        EXPECT_EQ((std::array{st_line, st_col, end_edit()}),
                  (std::array{test.line, test.column, test.group_end}));
    }
    EXPECT_EQ(painter::atext, before);
    painter::atext = painter::line_store("screen main\nend-screen\n");
    script = {0};
    EXPECT_FALSE(find({field_object, 0}));
    ackmsg();
}

TEST_F(parser, types_what_the_user_typed) {
    load(screen_with(""));
    const painter::line_store before = painter::atext;
    const struct {
        std::string text;
        bool has_terms, whole;
        field_desc desc;
    } cases[] = {{"", false, false, 0},
                 {"'text'", false, true, 4},
                 {"m", true, true, float_desc(3, 2)},
                 {"n + m", true, true, signed_float_desc(6, 2)},
                 {"sub-string(a, 1, 2)", true, true, 40},
                 {"month end", true, false, signed_float_desc(3)},
                 {"(n", true, false, float_desc(5)}};
    // A string alone has no terms yet is whole. N + M gets one digit more than the longer operand,
    // 5 + 1 = 6, and the 2 decimals of M. Words left over, as in `month end`, or a missing
    // bracket, as in `(n`, make it not whole but leave the description of what was read.
    for (const auto& test : cases) {
        const typed_expression read = read_typed_expression(test.text);
        EXPECT_EQ((std::tuple{read.terms > 0, read.whole, read.desc}),
                  (std::tuple{test.has_terms, test.whole, test.desc}))
            << test.text;
    }
    EXPECT_EQ(painter::atext, before);
}

}  // namespace painter::screen
