// Edits of statements that are written in odd ways: only the expected words may differ.
#include <functional>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "painter/report/editing/literals.h"
#include "painter/report/editing/rows.h"
#include "painter/report/reading/report_fixture.h"

namespace painter::report {

namespace {

// The text in before may lack its last line feed, but an expected text in after has it all the
// same, since that is how statements() gives the result.
struct edit_case {
    std::string before;
    std::function<void()> change;
    std::string after;  // or, without a line feed at its end, why the change is refused
    // The canvas columns in front of report column 1: with a margin of 5, canvas column 14 is
    // report column 14 - 5 + 1 = 10.
    int margin = 0;
    bool is_enquiry = false;
};

// Runs each change through refusal_of rather than edit, so that the reason of a refusal can be
// compared instead of being shown as a message.
struct editing : report_test {
    static void check(const std::vector<edit_case>& cases) {
        for (const edit_case& test : cases) {
            SCOPED_TRACE(test.before);
            // The marks of new literals are static and outlive a case. One left over could make an
            // old literal count as new when two are joined.
            forget_new_literals();
            load(test.before, test.is_enquiry, test.margin);
            const std::string old_text = atext.text(), old_canvas = picture_of_canvas();
            // A successful edit only ever adds to this flag, so it has to start as false for each
            // case.
            session.changed = false;
            const std::optional<std::string> refusal = refusal_of(test.change);
            // Text and reason share one comparison: an unexpected refusal shows up as its reason
            // in place of the text.
            EXPECT_EQ(refusal.value_or(statements()), test.after);
            // An edit that succeeds without altering the text must leave the flag alone, and so
            // must a refused one.
            EXPECT_EQ(session.changed, atext.text() != old_text);
            if (refusal) {
                // A refusal may come after several splices, so both the text and the canvas laid
                // out from it must be back as they were.
                EXPECT_EQ(atext.text() + picture_of_canvas(), old_text + old_canvas);
            }
            EXPECT_EQ(errors_of_range(), "");
        }
    }
};

// The numbers count each kind by itself: in `print 'a' n` the literal is text1 and the expression
// value1.
constexpr canvas_cell text1{literal_kind, 0}, text2{literal_kind, 1}, value1{expression_kind, 0},
    value2{expression_kind, 1};
const std::string not_here = "Invalid on current position";

}  // namespace

// Types a string one byte at a time, each a column further, all within one edit: if one character
// is refused, those before it are undone too. The count goes to each character.
static std::function<void()> typing(int row, int column, const std::string& text, int count = 1) {
    return [=] {
        for (int at = column; const char character : text) put_char(row, at++, {&character, 1}, count);
    };
}

// Only the operand of a column clause is replaced; an item without one gets `in col` before the
// clauses that belong to the statement. The overlong comment shows that line length is judged when
// the whole change is kept, not by rep_coord.
TEST_F(editing, moves_items) {
    // In the first rep_cols case 'c' goes from canvas column 8 to 10, written as 11. The n behind
    // it has followed by then, so it gets no clause. A shift of -3 takes canvas column 2 to -1,
    // which is report column 0 and refused.
    check({
        {"PRINT 'a' IN /* c */ COLUMN 5 Bold", [] { rep_coord(text1, 14); },
         "PRINT 'a' IN /* c */ COLUMN 10 Bold\n", 5},
        {"print 'a' in col 5", [] { rep_coord(text1, 3); }, not_here, 5},
        {"print 'a' bold, n", [] { rep_coord(text1, 2); }, "print 'a' in col 3 bold, n\n"},
        {"print n pic 99 no new-line", [] { rep_coord(value1, 2); }, "print n pic 99 in col 3 no new-line\n"},
        {"print n // c\r\n on rep\r\n", [] { rep_coord(value1, 2); }, "print n in col 3 // c\r\n on rep\r\n"},
        {"print 150'-'", [] { rep_coord(text1, 160); }, not_here, 0, true},
        {"print 'ab' 'c' col 9 n 'd' col 20", [] { rep_cols(0, 1, 2); },
         "print 'ab' 'c' col 11 n 'd' col 22\n"},
        {"print 'a' col 3 'c' col 9", [] { rep_cols(0, 0, -3); }, not_here},
        {"print 'abc' col 10 'defgh' col 20", [] { put_swap(text2, text1); },
         "print 'abc' col 22 'defgh' col 10\n"},
        {"print 'abc' n 'd'", [] { put_swap(text1, text2); }, "print 'abc' in col 9 n 'd' in col 1\n"},
        {"print 'a' /*" + std::string(280, '*') + "*/", [] { rep_coord(text1, 5); }, "Line is too long"},
    });
}

// Macro uses next to a statement are not its words: COUNT survives the removal, and TAB gives 'b'
// no column that could be rewritten, so 'b' just follows 'a'.
TEST_F(editing, spares_what_follows_an_item) {
    // The `print 'r'` inside RULE must not be read as a statement, or text1 would be 'r' instead
    // of 'a'.
    const std::string macros =
        "#define COUNT set n += 1\n#define TAB in col 9\n#define RULE \\\n print 'r'\n";
    check({
        {macros + "print 'a'\nCOUNT", [] { rem_stat(text1); }, macros + "COUNT\n"},
        {macros + "print 'a' col 2 'b' TAB", [] { rep_cols(0, 0, 1); }, macros + "print 'a' col 3 'b' TAB\n"},
    });
}

// Words that can stay keep their spelling and place. A value that would run into its surroundings
// is either adapted, as when `// why` becomes a closed comment before `exit`, or refused.
TEST_F(editing, sets_and_clears_clauses) {
    // With `bold italic bold` and only underline wanted, rep_attr goes backwards: the last bold is
    // removed and the first is replaced. In `col 9 n`, an n that becomes `- n` would turn the
    // column into `9 - n`; one expression fewer gives that away.
    check({
        {"print n\n", [] { rep_attr(value1, attr_bold | attr_underline); }, "print n bold underlined\n"},
        {"print n BOLD col 2", [] { rep_attr(value1, attr_bold | attr_underline); },
         "print n BOLD underlined col 2\n"},
        {"print n Underline", [] { rep_attr(value1, attr_bold | attr_underline); },
         "print n bold Underline\n"},
        {"print n bold italic bold", [] { rep_attr(value1, attr_underline); }, "print n underlined italic\n"},
        {"print n bold // c\n  underlined\n  dim", [] { rep_attr(value1, 0); }, "print n // c\n  dim\n"},
        {"print n, m", [] { rep_pic(value1, "zz9"); }, "print n pic zz9 , m\n"},
        {"print n PICTURE IS 9(3) ROUNDED", [] { rep_pic(value1, "zz9"); },
         "print n PICTURE IS zz9 ROUNDED\n"},
        {"print n pic is 999 rounded col 2", [] { rep_pic(value1, ""); }, "print n col 2\n"},
        {"print n blank-when-zero", [] { rep_pic(value1, "9"); }, "Duplicate or incompatible clause"},
        {"print n + // c\n  1 col 2", [] { rep_expr(value1, "m"); }, "print m // c\n  col 2\n"},
        {"print n exit", [] { rep_expr(value1, "m // why"); }, "print m /* why */ exit\n"},
        {"print 'a' col 9 n, m", [] { rep_expr(value1, "- n"); }, " Warning: Error updating text"},
        {"print  'Total'   bold", [] { retype(text1, "Sum"); }, "print  'Sum'   bold\n"},
        {"print 'a' 'b'", [] { retype(text1, "it's"); }, "print \"it's\" 'b'\n"},
        {"print 'a'", [] { retype(text1, "'\""); }, " Can't place this character here"},
        {"print 10'-' bold", [] { retype(text1, "---"); }, "print 3'-' bold\n"},
        {"print 10'-'", [] { retype(text1, "-="); }, "print '-='\n"},
    });
}

// Deleting an item must neither move the rows below nor lose the clauses that the statement keeps
// at one of its items: those pass to an item that remains, and an emptied row becomes a skip.
TEST_F(editing, deletes_items_and_keeps_the_rows) {
    // Without its bold, m in `n m bold - n` would leave `n - n`, a single item, so that is
    // refused. Removing the whole row is allowed, because then the item with the minus is gone as
    // well.
    check({
        {"print 'a' bold, n\n", [] { delete_item(text1); }, "print n\n"},
        {"print 'a' // one\n#if X\n n bold // two\n#endif", [] { delete_item(value1); },
         "print 'a' // one\n#if X\n // two\n#endif\n"},
        {"print 'a' n bold NO NEW-LINE", [] { delete_item(value1); }, "print 'a' NO NEW-LINE\n"},
        {"print 'a' no-new-line n", [] { delete_item(text1); }, "print n no-new-line\n"},
        {"print 'a' no new-line n on rep", [] { delete_item(value1); }, "print 'a' on rep no new-line\n"},
        {"  print 'a' on rep\n  print 'b'", [] { delete_item(text1); }, "\tskip on rep\n  print 'b'\n"},
        {"print 'a' no-new-line\nprint 'b'", [] { delete_item(text1); }, "print 'b'\n"},
        {"print 'a' no-new-line\nprint 'b'", [] { delete_item(text2); }, "print 'a' no-new-line\n\tskip\n"},
        {"if n\nprint 'a'\nelse\nprint 'b'\nend-if", [] { delete_item(text1); },
         "if n\nelse\nprint 'b'\nend-if\n"},
        {"print n m bold - n", [] { delete_item(value2); }, " Warning: Error updating text"},
        {"print n bold - m", [] { rep_attr(value1, 0); }, " Warning: Error updating text"},
        {"print n bold - m", [] { delete_item(value1); }, "print - m\n"},
        {"print n bold - m", [] { delete_item(value2); }, "print n bold\n"},
        {"print n bold - m\nprint 'a'", [] { remline(0); }, "print 'a'\n"},
        {"print 'abc'", [] { del_one(0, 1); }, "print 'ac'\n"},
        {"print 'a'\nskip 2", [] { del_one(0, 0); }, "\tskip\nskip 2\n"},
    });
}

// Columns count letters while splices count bytes: in 'Größe' column 3 is byte 4, and the ß there
// takes two bytes.
TEST_F(editing, counts_letters_where_the_data_is_utf8) {
    const scoped_value<char> data(_multi_byte_data, 'M');
    check({
        {"print 'Größe' n", [] { del_one(0, 3); }, "print 'Gröe' n\n"},
        {"print 'ß' n", [] { del_one(0, 0); }, "print n\n"},
        {"print 'Gröe' n", [] { put_char(0, 3, "ß"); }, "print 'Größe' n\n"},
        {"print 'Grö'", [] { put_char(0, 3, "ß"); }, "print 'Größ'\n"},
    });
}

// New text must leave the rows below where they are. Typing into row 1 of a skip of 4 splits it
// into 1 + 1 + 2 rows, while `skip to 9` stays as it is because its target is absolute.
TEST_F(editing, types_characters) {
    // In " x y" from canvas column 4 the first blank types nothing. The x at 5 starts the literal,
    // in report column 5 - 2 + 1 = 4, and the next two characters extend it.
    check({
        {"print 'a' // c", typing(3, 4, " x y"), "print 'a' // c\n\tskip 2\n\tprint \"x y\" in col 4\n", 2},
        {"print 'a' no-new-line", typing(1, 0, "-", 5),
         "print 'a' no-new-line\n\tskip\n\tprint 5\"-\" in col 1\n"},
        {"print 'a'\r\n", typing(0, 4, "x"), "print 'a'\r\n\t\t\"x\" in col 5\r\n"},
        {"print 'a'\n on rep", typing(0, 4, "x"), "print 'a'\n\t\t\"x\" in col 5\n on rep\n"},
        {"print 'a' section 's' bold", typing(0, 4, "x"),
         "print\n\t\t\"x\" in col 5\n'a' section 's' bold\n"},
        {"print\n 'a' col 9", typing(0, 4, "x"), "print\n\t\t\"x\" in col 5\n 'a' col 9\n"},
        {"print 'a' col n", typing(0, 4, "x"), "print 'a' col n\n\t\t\"x\" in col 5\n"},
        {"SKIP 4 LINES", typing(1, 0, "x"), "SKIP 1 LINES\n\tprint \"x\" in col 1\n\tskip 2\n"},
        {"skip\nprint 'a'", typing(0, 0, "x"), "\tprint \"x\" in col 1\nprint 'a'\n"},
        {"skip to 9", typing(0, 0, "x"), "\tprint \"x\" in col 1\nskip to 9\n"},
        {"print 'ac' n", typing(0, 1, "b"), "print 'abc' n\n"},
        {"print 'b' col 5", typing(0, 3, "a"), "print 'ab' col 4\n"},
        {"print 'a' bold 'c' col 3 n", typing(0, 1, "b"), "print 'abc' bold n\n"},
        {"print\n 'c' bold col 3", typing(0, 0, "ab"), "print\n 'abc' bold col 1\n"},
        {"print 2'-' 'c'", typing(0, 2, "-"), "print 3'-' 'c'\n"},
        {"print 2'-'", typing(0, 1, "="), " This line must be all '-'"},
        {"print 'ab' n col 3", typing(0, 1, "x"), " No room for character"},
        {"print 'ab'", typing(0, 1, "'"), " Can't place this character here"},
        {"print n", typing(0, 1, "x"), not_here},
    });
}

// With no print or skip to go by, add_item needs a line from choose_line. The new statements go
// before that line, or before the whole statement when the line is in the middle of one; 0 and 3
// for a text of one line mean its start and its end.
TEST_F(editing, puts_a_first_statement_where_one_can_stand) {
    const auto behind_line = [](int number) {
        return [=] {
            // Static, so that the lambda given to choose_line can read it without a capture.
            static int chosen;
            chosen = number;
            choose_line = [] { return std::optional(chosen); };
            add_item(1, 0, "n");
        };
    };
    // Row 1 is asked for, so row 0 needs a skip of its own.
    const std::string added = "\tskip\n\tprint n in col 1\n";
    check({
        {"// c\nset n = 1", behind_line(2), "// c\n" + added + "set n = 1\n"},
        {"set n = 1", behind_line(0), added + "set n = 1\n"},
        {"set n = 1", behind_line(3), "set n = 1\n" + added},
        {"set n =\n 1", behind_line(2), added + "set n =\n 1\n", 0, true},
        {"switch n\ncase 1 end-switch", behind_line(2), added + "switch n\ncase 1 end-switch\n"},
    });
}

// Rows are opened or removed by changing a skip where there is one, and absolute targets move
// along: two new rows turn `skip to 5` into `skip to 7`.
TEST_F(editing, opens_and_removes_rows) {
    const auto opening = [](int row, side where, int count) { return [=] { ins_line(row, where, count); }; };
    // A bare SKIP counts as 1, so two more make it 3. Removing row 0 of an if statement takes that
    // row out of both branches.
    check({
        {"print 'a'\nskip to 5", opening(0, side::below, 2), "print 'a'\n\tskip 2\nskip to 7\n"},
        {"skip to 5", opening(0, side::below, 2), "skip to 7\n"},
        {"skip to 3\nprint 'a'", opening(2, side::above, 1), "skip to 3\n\tskip\nprint 'a'\n"},
        {"SKIP // c", opening(0, side::below, 2), "SKIP 3 // c\n"},
        {"skip 998", opening(0, side::below, 2), not_here},
        {"print 'b' col 9 no-new-line\nprint 'a' col 1", opening(0, side::below, 1),
         "print 'b' col 9 no-new-line\nprint 'a' col 1\n\tskip\n"},
        {"print 'a'", opening(2, side::below, 9), "print 'a'\n\tskip 3\n"},
        {"skip 3 lines skip to 9", [] { remline(1); }, "skip 2 lines skip to 8\n"},
        {"skip // c\nprint 'a'", [] { remline(0); }, "// c\nprint 'a'\n"},
        {"print 'a' no-new-line n\nprint m no-new-line\nskip 2\nprint 'b'", [] { remline(0); },
         "skip 1\nprint 'b'\n"},
        {"if n print 'a' else skip end-if", [] { remline(0); }, "if n else end-if\n"},
        {"print 'a'", [] { remline(1); }, " Nothing to remove"},
    });
}

// Column 9 is well away from the 'a' in column 0, so the x needs a literal of its own instead of
// extending the old one. need_room_for tests the lines first: the first text must stay clear of
// that limit to be refused for its literals.
TEST_F(editing, refuses_to_pass_the_limits) {
    std::string literals, long_text = "print 'a'\n";
    for (int count = 0; count < most_literals; ++count) literals += "print 'a'\n";
    long_text.append(most_text_lines - 4, '\n');
    check({
        {literals, typing(0, 9, "x"), " No more display lines can be added"},
        {long_text, typing(0, 9, "x"), " Error: Memory is full"},
    });
}

}  // namespace painter::report
