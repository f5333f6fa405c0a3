// Edits of statements that are written in odd ways: only the expected words may differ afterwards.
#include "painter/screen/rewriting/rewriter.h"

#include "painter/screen/reading/unit_fixture.h"
#include "painter/screen/rewriting/insertion.h"

namespace painter::screen {

namespace {

using edit = std::function<void(text_position item)>;

// Without a `^` the item is the end of the text, which suits edits that ignore their argument.
struct edit_case {
    std::string before;  // `^` marks the item
    edit change;
    std::string after;
};

}  // namespace

// Like the helpers below, returns an edit that gets its item only when it is run. It keeps the
// pointer and not a copy of the characters, so the value has to be a literal or live as long.
static edit set(word_id clause, const char* value) {
    return [=](text_position item) { replace(item, clause, value); };
}
static edit attributes(int bits) {
    return [=](text_position item) { rep_attr(item, bits); };
}
static edit text(const char* value) {
    return [=](text_position item) { rep_string(item, value); };
}
// Row and column are compared with the numbers in the source as they are: `place(10, 9)` is
// expected to write `10` and `9`.
static edit place(int row, int column) {
    return [=](text_position item) { rep_coord(item, {row, column}); };
}

// Applied to the text before and the text after alike, so the expectations need to be written only
// once.
static std::string with_crlf(const std::string& text) {
    std::string result;
    for (const char character : text) result += character == '\n' ? "\r\n" : std::string(1, character);
    return result;
}

namespace {

struct rewriter : unit_test {
    // Finds the item by its mark, takes the mark out and loads the rest. Only the first `^`
    // counts.
    static text_position load_marked(std::string source) {
        const std::size_t mark = source.find('^');
        const std::string_view ahead = std::string_view(source).substr(0, mark);
        // Lines and columns count from 0: in `exit` and a marked second line the item is {1, 0}.
        // On the first line `rfind` gives `npos`, and adding 1 wraps to 0, so the column is the
        // full length. It has to be worked out before the erase, as `ahead` looks into `source`.
        const text_position item{static_cast<int>(std::ranges::count(ahead, '\n')),
                                 static_cast<int>(ahead.size() - (ahead.rfind('\n') + 1))};
        if (mark != source.npos) source.erase(mark, 1);
        load(source);
        return item;
    }

    // Compares the whole text, so a stray change anywhere in the unit fails. `rewrite` has to
    // return true even where the edit has nothing to do.
    static void expect_units(const std::vector<edit_case>& cases) {
        for (const edit_case& each : cases) {
            SCOPED_TRACE(each.before);
            // The second pass has the same text with CRLF line ends, which must survive the edit
            // and also be used for lines that it adds. The mark gives the same position in both,
            // as the extra character stands at the end of a line.
            for (const bool crlf : {false, true}) {
                const text_position item = load_marked(crlf ? with_crlf(each.before) : each.before);
                EXPECT_TRUE(rewrite([&] { each.change(item); }));
                EXPECT_EQ(painter::atext.text(), crlf ? with_crlf(each.after) : each.after);
            }
        }
    }

    static std::string in_screen(const std::string& statements) {
        return "#define TOP 3\n#define TWICE(n) 2 * n\nscreen main\n" + statements + "\nend_screen\n";
    }

    // Takes the cases by value, because it wraps both texts of each in place.
    static void expect_statements(std::vector<edit_case> cases) {
        for (edit_case& each : cases) each = {in_screen(each.before), each.change, in_screen(each.after)};
        expect_units(cases);
    }
};

}  // namespace

// Every clause goes through four edits: added, changed, removed, and removed where it never was.
// The last must succeed and leave the text alone.
TEST_F(rewriter, each_clause_is_added_changed_and_removed_again) {
    // `written` is what `value` must become, and `rewritten` what `other_value` must. Clauses
    // without operands get " " and so look the same twice. The HELP text `5" disk` holds a double
    // quote and has to come out in single ones.
    const struct {
        word_id clause;
        const char *value, *written, *other_value, *rewritten;
    } cases[] = {
        {kw_optional, " ", "optional", " ", "optional"},
        {kw_upper_case, " ", "upper_case", " ", "upper_case"},
        {kw_lower_case, " ", "lower_case", " ", "lower_case"},
        {kw_auto_return, " ", "auto_return", " ", "auto_return"},
        {kw_blank_when_zero, " ", "blank_when_zero", " ", "blank_when_zero"},
        {kw_blank_decimals_when_zero, " ", "blank_decimals_when_zero", " ", "blank_decimals_when_zero"},
        {kw_help, "Say it", "help \"Say it\"", "5\" disk", "help '5\" disk'"},
        {kw_when, "a > 1 and not b", "when a > 1 and not b", "b in (1 2)", "when b in (1 2)"},
        {kw_default, "TWICE(a)", "default TWICE(a)", "\"x\"", "default \"x\""},
        {kw_time_out, "30", "time_out 30", "a + 1", "time_out a + 1"},
        {kw_allow, "1 to 5 7", "allow 1 to 5 7", "9", "allow 9"},
        {kw_disallow, "\"a\" \"b\"", "disallow \"a\" \"b\"", "0", "disallow 0"},
        {kw_look_up, "not in stock on index 2 key is a b", "look_up not in stock on index 2 key is a b",
         "parts", "look_up parts"},
    };
    // The comment at the end is the point: a clause added on the same line would become part of
    // it, so a new line is expected.
    const std::string statement = "ACCEPT a[i + 1] @ 5, 10 BOLD // why";
    for (const auto& each : cases) {
        const std::string added = statement + "\n\t\t";
        expect_statements(
            {{"^" + statement, set(each.clause, each.value), added + each.written},
             {"^" + added + each.written, set(each.clause, each.other_value), added + each.rewritten},
             {"^" + added + each.written, set(each.clause, ""), statement},
             {"^" + statement, set(each.clause, ""), statement}});
    }
}

TEST_F(rewriter, clauses_leave_their_neighbours_alone) {
    expect_statements({
        {"^display a @1,2 bold -(a) @2,2", attributes(0), "display a @1,2 (-(a)) @2,2"},
        {"^accept a @1,2 when b exit", set(kw_when, "c = '//' // a */"),
         "accept a @1,2 when c = '//' /* a * / */ exit"},
        {"^display a @1,2 exit", [](text_position item) { rep_expr(item, "b /* c */ + 1 /* d"); },
         "display b /* c */ + 1 /* d */ @1,2 exit"},
        {"^accept a @1,2 bold", set(kw_picture, "zz9"), "accept a @1,2 pic zz9 bold"},
        {"^display a @1,2, b @2,2", set(kw_picture, "zz9"), "display a @1,2 pic zz9 , b @2,2"},
        {"^accept a PICTURE IS 9(3) @1,2", set(kw_picture, "z,zz9"), "accept a PICTURE IS z,zz9 @1,2"},
        {"^accept a PICTURE IS 9(3) @1,2", set(kw_picture, ""), "accept a @1,2"},
        {"^accept a @1,2 accept b @2,2", set(kw_optional, " "), "accept a @1,2\n\t\toptional accept b @2,2"},
        {"^accept a @1,2 TOOL-TIP IS /* short */ 'old' OPTIONAL", set(kw_help, "new"),
         "accept a @1,2 TOOL-TIP IS /* short */ 'new' OPTIONAL"},
        {"^accept a @1,2 WHERE a = 1 // one\n  or a = 2 // two\n  optional", set(kw_when, ""),
         "accept a @1,2 // one\n  // two\n  optional"},
        {"^accept a @1,2 allow 1 to 5 upper-case", set(kw_allow, "7"), "accept a @1,2 allow 7 upper-case"},
        {"^accept a @1,2 validation accept b @2,2 optional end_validation", set(kw_optional, ""),
         "accept a @1,2 validation accept b @2,2 optional end_validation"},
        {"^accept a @1,2 colour red on error message \"x\" end_on italic", set(kw_default, ""),
         "accept a @1,2 colour red on error message \"x\" end_on italic"},
        {"^accept a prompt \"A\" optional @1,9", set(kw_optional, ""), "accept a @1,9 prompt \"A\""},
        {"display a @1,2 ^b @2,2 pic 99 c @3,2 pic 9", set(kw_picture, ""),
         "display a @1,2 b @2,2 c @3,2 pic 9"},
        {"^option 'A' @1,2 SECURITY LEVEL IS 3 log 'x' exit end_option", set(kw_security, "7"),
         "option 'A' @1,2 SECURITY LEVEL IS 7 log 'x' exit end_option"},
        {"^option 'A' @1,2 log 'x' end_option", set(kw_log, "y"), "option 'A' @1,2 log 'y' end_option"},
        {"^option 'A' @1,2 log end_option", set(kw_log, "y"), "option 'A' @1,2 log \"y\" end_option"},
        {"^confirm @20,5\n  when a\nend_confirm", set(kw_no_prompt, " "),
         "confirm @20,5\n\t\tno-prompt\n  when a\nend_confirm"},
        {"^confirm AUTOMATICALLY end_confirm", set(kw_auto, ""), "confirm end_confirm"},
        {"^confirm prompt 'Sure?' @20,5 end_confirm", set(kw_prompt, ""), "confirm @20,5 end_confirm"},
        {"^confirm prompt 'Sure?' @20,5 end_confirm", set(kw_at_sign, ""),
         "confirm prompt 'Sure?' end_confirm"},
    });
}

TEST_F(rewriter, texts_expressions_and_attributes) {
    // A repeat stays one while all characters are the same, and its count follows the length:
    // `---` gives `3'-'`. The quotes of the source are kept unless the text holds that kind, as
    // `it's` does. Attributes come out in one order whatever the order of the old words, and old
    // ones are taken out even with `bell` between them. The `dim` of the next item `b` is not
    // touched, and neither is the comment behind a removed word.
    expect_statements({
        {"^DISPLAY 'old' @1,2", text("new"), "DISPLAY 'new' @1,2"},
        {"^DISPLAY 'old' @1,2", text("it's"), "DISPLAY \"it's\" @1,2"},
        {"^display 20'-' @1,2", text("---"), "display 3'-' @1,2"},
        {"^display 20'-' @1,2", text("-=-"), "display '-=-' @1,2"},
        {"^display space @1,2", text("x"), "display \"x\" @1,2"},
        {"^option translate 'A' @1,2 end_option", text("\"B\""), "option translate \"B\" @1,2 end_option"},
        {"display a @1,2 ^(b +\n c) @2,2", [](text_position item) { rep_expr(item, "d"); },
         "display a @1,2 d @2,2"},
        {"^display a @1,2 pic 9", attributes(attr_inverse | attr_flash | attr_bold),
         "display a @1,2 bold flash inverse pic 9"},
        {"^display a BLINK @1,2 bell UNDERLINE b @2,2 dim", attributes(attr_dim),
         "display a dim @1,2 bell b @2,2 dim"},
        {"^accept a @1,2\n  bold\n  dim // pale", attributes(0), "accept a @1,2\n  // pale"},
    });
}

TEST_F(rewriter, a_move_touches_only_the_coordinate_that_changes) {
    // In the first case the first position is the prompt's, so only the second may change. A
    // leading zero is kept, `05` becoming `06`, and so are comments and line breaks inside the
    // position. With a macro the number in front is the row asked for, not that row less the 3 of
    // its definition: for row 5 `TOP` becomes `5 + TOP`, and for row 7 that becomes `7 + TOP`.
    expect_statements({
        {"^accept a prompt 'A' @1,2 @ 9 , /* col */ 10", place(10, 9),
         "accept a prompt 'A' @1,2 @ 10 , /* col */ 9"},
        {"^display a @05,\n 08", place(6, 8), "display a @06,\n 08"},
        {"^display a @top-row,8", place(1, 9), "display a @top-row,9"},
        {"^display a @TOP,8", place(5, 8), "display a @5 + TOP,8"},
        {"^display a @5 + TOP,8", place(7, 8), "display a @7 + TOP,8"},
        {"^confirm prompt 'Sure?' @20,5 end_confirm", place(21, 6),
         "confirm prompt 'Sure?' @21,6 end_confirm"},
        {"^confirm\nend_confirm", place(21, 6), "confirm\n\t\t@21,6\nend_confirm"},
    });
}

TEST_F(rewriter, a_shift_leaves_out_what_is_not_on_the_canvas) {
    // Builds the source before and after from one pattern, so only what is made from `row` may
    // differ. All else must stay: the corners `@20,70` and `@19,9`, the origin behind `relative
    // to`, the positions of `help_screen` and `print`, `display a @1,2`, and the `@2,2` in a
    // comment.
    const auto unit = [](const std::string& row) {
        return "screen main window @" + row +
               ",1 to @20,70 relative to @2,2\n"  //
               "box @" +
               row + ",3 to @" + row + ",9 clear @" + row +
               ".5,3 to @19,9\n"
               "accept a title 'A' @" +
               row + ",1 @" + row +
               ",9 help_screen @2,2 primary parts\n"
               "print a @2,2 display a @1,2 // @2,2\nend_screen\n";
    };
    // Eight rows down take 2 to 10, and `2.5` to `10.5` with its fraction kept. The columns move
    // by 0 and must not be rewritten.
    expect_units({{unit("2"), [](text_position) { rep_all_coord({2, 0, 9, 79}, 8, 0); }, unit("10")}});
}

TEST_F(rewriter, a_removal_takes_the_words_of_its_object) {
    // Comments and preprocessor lines between the words stay. `- a` gets brackets behind `'a'
    // @1,2` but not where it becomes the first item. `'c'` has no position of its own and inherits
    // `@2,2` from the removed `'b'`, whereas an item with a position keeps it. The comma between
    // two items goes too.
    expect_statements({
        {"exit\n^accept a @1,2 // the a\n#ifdef X\n  bold\n#endif\n  on error exit end_on\n// next\nexit",
         rem_stat, "exit\n// the a\n#ifdef X\n#endif\n// next\nexit"},
        {"exit ^display 'a' @1,2 bold exit", rem_stat, "exit exit"},
        {"display 'a' @1,2 ^'b' @2,2 bold - a @3,3", rem_stat, "display 'a' @1,2 (- a) @3,3"},
        {"display ^'b' @2,2 bold - a @3,3", rem_stat, "display - a @3,3"},
        {"^display 'a' @1,2, 'b' @2,2", rem_stat, "display 'b' @2,2"},
        {"display 'a' @1,2 ^'b' @2,2 bold 'c' dim", rem_stat, "display 'a' @1,2 'c' @2,2 dim"},
        {"exit\n^DISPLAY BOX @1,2 TO @3,4 DOUBLE TITLE 'x'", rem_stat, "exit"},
    });
    // Not a screen, so the text is given whole. The statements of the option go with it, and the
    // end of the menu and the comment below stay.
    expect_units({{"menu m\n option 'a' @1,1\n ^option 'b' @2,1\n  if a exit end_if\nend_menu\n// rest\n",
                   rem_stat, "menu m\n option 'a' @1,1\nend_menu\n// rest\n"}});
}

TEST_F(rewriter, new_statements_go_to_the_end_of_their_section) {
    // The position of the inserted statement goes straight into the next change, so both happen in
    // one `rewrite`, without a parse between them.
    const edit detail = [](text_position) { replace(end_detail("\taccept n @1,1\n"), kw_picture, "9"); };
    const edit before = [](text_position) { rep_attr(end_before("\tdisplay 1 @1,1\n"), attr_dim); };
    const std::string field = "\taccept n @1,1 pic 9\n", shown = "\tdisplay 1 @1,1 dim\n";
    // A section word is written only where the statement needs one: behind `exit` the detail
    // section is already open. If `before` is put ahead of a bare `confirm`, a `detail` must
    // follow, or the confirm would change its section. The `detail` of a nested `extract` does not
    // count. A statement must not land inside an `#ifdef`, so it goes ahead of one that holds the
    // confirm, and behind the `#endif` where the unit has no end word.
    expect_units({
        {"screen s\nend_screen\n", detail, "screen s\ndetail\n" + field + "end_screen\n"},
        {"screen s\nend_screen\n", before, "screen s\nbefore\n" + shown + "end_screen\n"},
        {"screen s\n exit\nafter exit\nend\n", detail, "screen s\n exit\n" + field + "after exit\nend\n"},
        {"screen s detail exit end\n", detail, "screen s detail exit\n" + field + "end\n"},
        {"api s\nend-api\n", before, "api s\n" + shown + "end-api\n"},
        {"screen s\nbefore\n extract o detail exit end\ndetail\nend\n", before,
         "screen s\nbefore\n extract o detail exit end\n" + shown + "detail\nend\n"},
        {"screen s\n#ifdef ASK\nconfirm end_confirm\n#endif\nend\n", detail,
         "screen s\n" + field + "#ifdef ASK\nconfirm end_confirm\n#endif\nend\n"},
        {"screen s\n#ifdef X\nexit\n#endif\n// next unit\n", detail,
         "screen s\n#ifdef X\nexit\n#endif\n" + field + "// next unit\n"},
        {"screen s\nconfirm\nend_screen\n", before,
         "screen s\nbefore\n" + shown + "detail\nconfirm\nend_screen\n"},
    });
}

// Each edit runs after one that succeeds, so the test also shows that earlier changes of the same
// `rewrite` are taken back.
TEST_F(rewriter, a_refused_change_leaves_all_of_the_text) {
    const std::pair<edit, const char*> cases[] = {
        {place(4, 20), "Invalid on current position"},
        {[](text_position) {
             // Column 2 would become 257, far off the canvas.
             rep_all_coord({0, 0, 21, 79}, 0, 255);
         },
         "Invalid on current position"},
        {text("'\""), "A text can't hold both kinds of quote"},
        {[](text_position item) { rep_string(item, std::string(290, 'x')); }, "Line is too long"},
        {[](text_position item) {
             // The item is a text with one position, so there is no opposite corner to rewrite.
             rep_box(item, {5, 10}, {6, 11});
         },
         "Error updating text"},
    };
    for (const auto& [change, complaint] : cases) {
        // Loaded afresh for each case, so none depends on the one before it.
        const text_position item =
            load_marked("screen s window @1,1 to @9,30 relative to @5,10\n^display 'a' @2,2\nend\n");
        // A copy from before the edit, as `atext` itself is what the edit changes.
        const painter::line_store old = painter::atext;
        // Has to be ready before `rewrite` is called, since the refusal is shown inside it.
        script = {di_key_enter};
        EXPECT_FALSE(rewrite([&] {
            // Valid by itself, and must not be left in the text when the next change is refused.
            rep_attr(item, attr_bold);
            change(item);
        }));
        EXPECT_EQ(painter::atext.text(), old.text());
        // `false` alone would not tell one refusal from another, so the message on the screen is
        // checked too.
        EXPECT_TRUE(std::ranges::any_of(seen, [&](auto& row) { return row.find(complaint) != row.npos; }))
            << complaint;
    }
}

}  // namespace painter::screen
