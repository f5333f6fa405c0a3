// What the screen painter's forms write into the source, with a scripted user. Every result must compile.
#include <functional>
#include <map>
#include <ranges>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/reading/unit_fixture.h"
#include "tests/support/screen_program.h"

using namespace painter::screen;

namespace {

// One run of a form: the unit's text before it, where the cursor is, which editor is called, the
// answers it gets, and the text and messages expected of it.
struct form_case {
    const char* name;
    // The lines between the unit's first line and its end; check() adds those two.
    std::string before;
    // Row and column as they are written in the source, counted from 1.
    position cursor;
    std::function<void()> editor;
    // One answer for each input or box, divided by '|': nothing is Enter, and see `named_keys`.
    std::string answers;
    std::string after;        // empty: as before
    // Searched for in everything the form has shown. An empty text is found anywhere, so a case
    // without one asks for nothing.
    std::string shown = {};   // on the way
    std::string header = {};  // of the unit
};

// An answer that isn't found here is typed as text, so a misspelt key name would end up in an
// input.
const std::map<std::string, int> named_keys = {{"<finish>", di_key_finish}, {"<cancel>", di_key_cancel},
                                               {"<down>", di_key_down},     {"<up>", di_key_up},
                                               {"<right>", di_key_right},   {"<help>", di_key_help}};

// check() builds a unit around the text of each case, edit() loads it and runs the form with the
// scripted answers, and the resulting source is compared as a whole. The results are collected and
// compiled together at the end of the check. The script and the history are shared between cases,
// so edit() has to leave the one empty and begin with the other empty.
class forms : public unit_test {
  protected:
    void check(const std::string& unit, const std::vector<form_case>& cases) {
        std::string all = fields;
        for (int number = 0; const form_case& c : cases) {
            SCOPED_TRACE(c.name);
            // The number keeps the names of the units apart, as they all end up in one source.
            const std::string first = unit + " unit-" + std::to_string(++number) + c.header + "\n";
            const std::string last = "end_" + unit + "\n";
            edit(c, first + c.before + last);
            // The fields and the unit's first and last line are part of the comparison, so a form
            // that touches anything outside its own clause is noticed.
            EXPECT_EQ(painter::atext.text(), fields + first + (c.after.empty() ? c.before : c.after) + last);
            EXPECT_NE(history.find(c.shown), history.npos) << history;
            // The fields are cut off again, since they already stand once at the head of the
            // collected source.
            all += painter::atext.text().substr(fields.size());
        }
        // Being static, the program is set up at the first check and used again by those after it.
        static screen_program book;
        book.compile("all", all + "procedure main end_procedure\n");
    }

  private:
    const std::string fields = "field who pic x(10)  amount pic 9(4)v99  top-row pic 99\n";

    void edit(const form_case& c, const std::string& text) {
        load(fields + text);
        // The painter counts from 0, so @2,5 becomes row 1 and column 4.
        cursor = {c.cursor.row - 1, c.cursor.column - 1};
        // Otherwise a message from an earlier case could be taken for one of this case.
        history.clear();
        // There is one answer more than there are bars: "Orders|" is the text followed by a single
        // Enter.
        for (const auto part : std::views::split(c.answers, '|')) {
            const std::string answer(part.begin(), part.end());
            const auto key = named_keys.find(answer);
            script.push_back(key == named_keys.end() ? scripted_input(answer.c_str()) : key->second);
        }
        EXPECT_NO_THROW(c.editor()) << history;
        // Answers left over mean that the form asked for less than expected, for example because a
        // complaint didn't come.
        EXPECT_EQ(script.size(), 0u) << history;
        // Answers left over from a failed case would otherwise go to the next one.
        script.clear();
    }
};

}  // namespace

// An editor is called without arguments, so this and the next function fix the flag: false writes
// a new text, true changes the one at the cursor.
static void add_text() {
    insert_option(false);
}
static void change_text() {
    insert_option(true);
}

// A text begins at the cursor, but one with a colon at its end can be placed so that the colon is
// at the cursor: "Name:" with the cursor in column 20 starts in 20 - 5 + 1 = 16.
TEST_F(forms, write_texts) {
    // The text covers columns 20 to 24, so column 21 is on it. "Customer" at column 16 has only
    // the four columns up to 19 and is cut to "Cust".
    const std::string town = "before\n display 'Town:' @3,20 bold\n";
    // A changed text with a colon keeps its end in column 24: "Delivery town:" has 14 characters
    // and starts in 24 - 14 + 1 = 11. The sentence with 29 characters would start before column 1,
    // so it keeps its start. In the unit with an origin at @5,10 the cursor at 6,12 is @2,3, where
    // five characters can't end either. A text with both kinds of quote is refused, and one made
    // blank removes the statement.
    check("screen",
          {
              {"new", "", {2, 5}, add_text, "Orders|", "before\n\tdisplay \"Orders\" @2,5\n"},
              {"corrected",
               "",
               {2, 5},
               add_text,
               "Odrers|<right>||Orders|",
               "before\n\tdisplay \"Orders\" @2,5\n"},
              {"cancelled", town, {2, 5}, add_text, "Orders|<cancel>", ""},
              {"ends at the cursor", "", {2, 20}, add_text, "Name:||", "before\n\tdisplay \"Name:\" @2,16\n"},
              {"can't end there",
               "",
               {6, 12},
               add_text,
               "Name:|||",
               "before\n\tdisplay \"Name:\" @2,3\n",
               "change current coordinate",
               " window @1,1 to @19,70 relative to @5,10"},
              {"cut to its room",
               town,
               {3, 16},
               add_text,
               "Customer|||",
               town + "\tdisplay \"Cust\" @3,16\n",
               "exceeds the avaible space"},
              {"the colon stays",
               town,
               {3, 21},
               change_text,
               "Delivery town:|",
               "before\n display 'Delivery town:' @3,11 bold\n"},
              {"the start stays",
               town,
               {3, 21},
               change_text,
               "The town to which it is sent:||",
               "before\n display 'The town to which it is sent:' @3,20 bold\n",
               "using same start"},
              {"the other quote",
               town,
               {3, 21},
               change_text,
               "It's \"here\"||It's|",
               "before\n display \"It's\" @3,20 bold\n",
               "both kinds of quote"},
              {"emptied", town, {3, 21}, change_text, " |", "before\n"},
          });
}

TEST_F(forms, write_options) {
    // The clauses have the user's own layout and quotes, and a statement follows them. A change
    // must leave alone whatever it isn't about.
    const std::string menu = "detail\n option \"Quit\" @3,5 help 'Ends' when amount > 1 log 'q'\n  exit\n";
    // The first line expected of a new option; the cursor of those cases is at 5,2.
    const auto added = [](const std::string& text) { return "detail\n\toption " + text + " @5,2\n"; };
    // The quotes depend on what is typed. Plain text gets single ones, an apostrophe inside calls
    // for double ones, and a lone quote at either end is completed to a pair. A call with its
    // parentheses stays an expression, while a function's name alone is a text. A comment left
    // open is closed, or it would swallow the clauses behind it. In the last case Enter keeps the
    // help, a blank removes the condition, and the new log text keeps the old one's single quotes.
    check(
        "menu",
        {
            {"every input",
             "",
             {5, 2},
             add_opt,
             "Pay|Pays them|amount > 0|0||3|paid|set amount = 0||exit|<finish>",
             added("'Pay'") + "\t\twhen amount > 0\n\t\thelp 'Pays them'\n\t\tsecurity 3\n\t\tlog \"paid\"\n"
                              "\t\tset amount = 0\n",
             "between 1 and 9"},
            {"an open comment",
             "",
             {5, 2},
             add_opt,
             "Pay||amount > 0 /* due|3|<finish>",
             added("'Pay'") + "\t\twhen amount > 0 /* due */\n\t\tsecurity 3\n"},
            {"an expression shows with the menu",
             menu,
             {7, 5},
             [] { add_expr(); },
             "amount|<finish>",
             menu + "before\n\tdisplay amount @7,5\n"},
            {"no text", menu, {5, 2}, add_opt, "<finish>|<cancel>", ""},
            {"only quotes", "", {5, 2}, add_opt, "''|Pay|\"|||'|<finish>", added("'Pay'")},
            {"first quote", "", {5, 2}, add_opt, "\"Pay|<finish>", added("\"Pay\"")},
            {"last quote", "", {5, 2}, add_opt, "Pay\"|<finish>", added("\"Pay\"")},
            {"inner quotes", "", {5, 2}, add_opt, "Pay \"all\"|<finish>", added("'Pay \"all\"'")},
            {"apostrophe", "", {5, 2}, add_opt, "Year's end|<finish>", added("\"Year's end\"")},
            {"function", "", {5, 2}, add_opt, "concat(who, \"s\")|<finish>", added("concat(who, \"s\")")},
            {"function's name", "", {5, 2}, add_opt, "Month end|<finish>", added("'Month end'")},
            {"numeric function", "", {5, 2}, add_opt, "Today|<finish>", added("'Today'")},
            {"unchanged", menu, {3, 6}, mod_opt, "<finish>", ""},
            {"changed",
             menu,
             {3, 6},
             mod_opt,
             "Leave|| |9|left|",
             "detail\n option 'Leave' @3,5 help 'Ends' log 'left'\n\t\tsecurity 9\n  exit\n"},
        });
}

TEST_F(forms, write_fields) {
    // The name is captured by copy, because the inner function is called after the outer one has
    // returned.
    const auto add = [](const char* name) { return [name] { add_field(name); }; };
    // The bars press Enter through the inputs ahead of the one for blank-when-zero. The list of
    // values is one that the form passes over, so it has to come through a change unaltered.
    const std::string to_blank = "|||||||||||", long_list = "ALLOW 1000 2000 3000 4000 5000 6000 7000";
    // Capitals and clauses in an order of their own show whether the form rewrites more than it
    // was asked to.
    const std::string amount = "detail\n ACCEPT amount @4,10 " + long_list + " PIC 99\n";
    // A time-out brings an error block with it. The text is the result of one case and the start
    // of the next, where both have to disappear together.
    const std::string waiting = "detail\n\taccept who @4,10\n\t\ttime_out 30\n\t\ton error\n\t\tend_on\n";
    // Enter keeps what a clause has and a single blank removes it. So the picture has to be
    // blanked before blank-when-zero is accepted beside it, and a blank takes the help away in the
    // case where upper case replaces lower case. A wrong answer is also refused when the input is
    // left by an arrow key. The cases that end with a cancel leave the source as it was, whatever
    // was typed before.
    check("screen",
          {
              {"every input",
               "",
               {4, 10},
               add("who"),
               "|Who|bu|x(5)|'a' 'b'|'c'|'a'|amount > 0||y|n||||y|y",
               "detail\n\taccept who @4,10 bold underlined pic x(5)\n\t\thelp 'Who'\n\t\tallow 'a' 'b'\n"
               "\t\tdisallow 'c'\n\t\tupper_case\n\t\tdefault 'a'\n\t\twhen amount > 0\n\t\toptional\n"},
              {"numbers have no case",
               "",
               {4, 10},
               add("amount"),
               to_blank + "y|||y|",
               "detail\n\taccept amount @4,10\n\t\tblank_when_zero\n"},
              {"a text is never zero",
               "detail\n",
               {4, 10},
               add("who"),
               to_blank + "y||<cancel>",
               "",
               "Field must be numeric"},
              {"a wrong answer left by an arrow",
               "detail\n",
               {4, 10},
               add("who"),
               "||q||<down>|<finish>||<cancel>",
               "",
               "Invalid display attribute"},
              {"a time-out",
               "detail\n",
               {4, 10},
               add("who"),
               to_blank + "||-1||30|<finish>",
               waiting,
               "zero or greater"},
              {"no more time-out",
               waiting,
               {4, 10},
               mod_field,
               to_blank + "|| |<finish>",
               "detail\n\taccept who @4,10\n"},
              {"the long list is passed over",
               amount,
               {4, 10},
               mod_field,
               "||||9||||yes|<finish>",
               amount + "\t\tdisallow 9\n\t\toptional\n"},
              {"picture and blank",
               amount,
               {4, 10},
               mod_field,
               "||||||||||y||<cancel>",
               "",
               "Duplicate or incompatible clause"},
              {"blank for picture",
               amount,
               {4, 10},
               mod_field,
               "||| |||||||y|<finish>",
               "detail\n ACCEPT amount @4,10 " + long_list + "\n\t\tblank_when_zero\n"},
              {"upper for lower",
               "detail\n accept who @4,10 lower-case help 'x'\n",
               {4, 10},
               mod_field,
               "| |||||||||||||y|",
               "detail\n accept who @4,10\n\t\tupper_case\n"},
              {"picture help",
               "detail\n",
               {4, 10},
               add("amount"),
               "|||<help>|<down>||<cancel>",
               "",
               "Actual picture is: 9(4)V9(2)"},
          });
}

TEST_F(forms, write_expressions) {
    // The wrapper is needed because add_expr is called here without its argument, and a default
    // argument is lost when a function is passed on by itself.
    const auto add = [] { add_expr(); };
    // Two items share one statement, and the row of the second is a field. The double blank in the
    // expression shows whether its text was left alone.
    const std::string sum = "detail\n display 'Sum' @2,1, amount  + 1 @top-row,10 dim\n";
    // A constant is refused as an expression, and so are words behind a complete one. A change of
    // the look puts in the picture and replaces "dim" but keeps the double blank; a change of the
    // text keeps the position and "dim". When the number gives way to a text, blank-when-zero has
    // to be answered with "n" before the form can be finished.
    check("screen",
          {
              {"new",
               "detail\n",
               {4, 10},
               add,
               "|'text'||amount * 2|i||y||x||b",
               "detail\nbefore\n\tdisplay amount * 2 @4,10 inverse\n\t\tblank_when_zero\n",
               "Must be an expression"},
              {"preset", "", {4, 10}, [] { add_expr("who"); }, "<finish>", "detail\n\tdisplay who @4,10\n"},
              {"words behind it",
               "detail\n",
               {4, 10},
               add,
               "amount )||<cancel>",
               "",
               "Errors found in expression"},
              {"only the look",
               sum,
               {1, 10},
               mod_expr,
               "|b|zz9|<finish>",
               "detail\n display 'Sum' @2,1, amount  + 1 @top-row,10 pic zz9 bold\n"},
              {"only the text",
               sum,
               {1, 10},
               mod_expr,
               "who|<finish>",
               "detail\n display 'Sum' @2,1, who @top-row,10 dim\n"},
              {"a text is never zero",
               "detail\n display amount @1,1 blank-when-zero\n",
               {1, 1},
               mod_expr,
               "who|<finish>||n|<finish>",
               "detail\n display who @1,1\n",
               "Field must be numeric"},
          });
}

TEST_F(forms, write_confirms) {
    // Puts clauses between the first and the last line of a confirm, for the text before a change
    // as well as after it.
    const auto block = [](const std::string& clauses) {
        return "detail\n confirm" + clauses + "\n end_confirm\n";
    };
    // The starting point of the cases that change, automate or silence an existing question.
    const std::string asking = block(" prompt 'Save?' @20,5 default no");
    // The standard place is @23,62. In a unit with its origin at @5,10 that becomes 23 - 5 + 1 =
    // 19 and 62 - 10 + 1 = 53. Row 24 is refused, as rows go from 1 to 23, and so is column 81.
    // Making a confirm automatic drops prompt, place and default, since there is no question left
    // to ask. A unit that already has a confirm elsewhere doesn't get a second one.
    check("screen", {
                        {"standard",
                         "",
                         {1, 1},
                         paint_conf,
                         "<finish>",
                         "detail\n\tconfirm\n\t\t@23,62\n\t\tprompt \"Confirm (Y/N)?\"\n\tend_confirm\n"},
                        {"less the origin",
                         "",
                         {1, 1},
                         paint_conf,
                         "||||amount > 0|x|||y",
                         "detail\n\tconfirm\n\t\t@19,53\n\t\twhen amount > 0\n\t\tdefault "
                         "YES\n\t\tno_prompt\n\tend_confirm\n",
                         "Enter Y or N only",
                         " window @1,1 to @19,70 relative to @5,10"},
                        {"new and automatic",
                         "",
                         {1, 1},
                         paint_conf,
                         "|||y||y|y",
                         "detail\n\tconfirm\n\t\tauto\n\tend_confirm\n"},
                        {"a second one",
                         "after\n confirm end_confirm\n",
                         {1, 1},
                         paint_conf,
                         "<finish>|",
                         "",
                         "Invalid on current position"},
                        {"unchanged", block(""), {1, 1}, paint_conf, "<finish>", ""},
                        {"changed",
                         asking,
                         {1, 1},
                         paint_conf,
                         "Keep?|24||21|81||6|||yes|",
                         block(" prompt 'Keep?' @21,6 default YES"),
                         "between 1 and 23"},
                        {"made automatic", asking, {1, 1}, paint_conf, "|||y|<finish>", block("\n\t\tauto")},
                        {"no longer automatic",
                         block(" automatically"),
                         {1, 1},
                         paint_conf,
                         "Sure?|||n|<finish>",
                         block("\n\t\tprompt \"Sure?\"")},
                        {"no longer automatic, and placed",
                         block(" auto"),
                         {1, 1},
                         paint_conf,
                         "|20|5|n|<finish>",
                         block("\n\t\t@20,5")},
                        {"without prompt",
                         asking,
                         {1, 1},
                         paint_conf,
                         "||||||y",
                         block(" @20,5 default no\n\t\tno-prompt")},
                    });
}

TEST_F(forms, change_a_text_that_fits_in_columns) {
    // Set before the source is loaded, so that reading and editing both treat the text as
    // multi-byte.
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    // The prompt takes 23 columns but 43 bytes in UTF-8, as each of its 20 letters has two. A form
    // that measured its room in bytes could cut or refuse a text that fits on the screen.
    const std::string start = "detail\n confirm prompt '", end = "' @20,5\n end_confirm\n";
    check("screen", {{"prompt",
                      start + "Сохранить новую запись?" + end,
                      {1, 1},
                      paint_conf,
                      "Сохранить?|<finish>",
                      start + "Сохранить?" + end}});
}
