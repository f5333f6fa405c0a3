/*
 * Walks short program and report sources and compares the result, written out as one line of text,
 * with the line expected. `walk` replaces the global `atext`, and the spans of an outline point
 * into it, so an outline can be read only until the next `walk`. `shape` turns the tree of entries
 * into nested brackets, and `items` writes out the operands and clauses of one statement. The
 * table tests rest on these two; the others look at single fields of an outline, or at rules that
 * must hold for random words.
 */
#include "painter/common/text/walker.h"

#include <gtest/gtest.h>

#include <random>
#include <utility>

#include "painter/common/text/items.h"
#include "painter/common/text/reader.h"

using namespace painter;

// The language is set anew on each call, so that a report source walked before leaves none of its
// word classes behind.
static outline walk(std::string_view source, const word_classes& language = spl_classes) {
    use_language(painter_dialect, language);
    collect_macros("test.spl", true);
    atext = line_store(source, 7);
    return walk_text();
}

// Each entry's first word, with what lies inside it in brackets. Its role is told by a sign.
static std::string shape(const outline& text, int first, int behind) {
    // Indexed by the value of `statement_role`, so the order must stay that of the enum: `=` is a
    // section, `+` a clause block, `|` a branch, `/` an end word and `?` a stray one. Units and
    // statements have no sign.
    constexpr const char* signs[] = {"", "=", "", "+", "|", "/", "?"};
    std::string result;
    // `behind` leads past all that lies inside an entry, so the loop meets siblings only. With
    // field 0, screen 1, exit 2 and end 3, the screen's `behind` is 4: the loop prints 0 and 1,
    // and the inner call for 2 up to 4 fills the brackets.
    for (int index = first; index < behind; index = text[index].behind) {
        const statement& entry = text[index];
        result += (index > first ? " " : "") + std::string(signs[static_cast<int>(entry.role)]) +
                  atext.text(text.words[entry.first_word].span);
        if (entry.behind > index + 1) result += '(' + shape(text, index + 1, entry.behind) + ')';
    }
    return result;
}

static std::string shape(const outline& text) {
    return shape(text, 0, text.size());
}

// The items of the last statement that has some: value<clause:value,value>.
static std::string items(std::string_view source) {
    // The items are those of entry 0, so a source has to begin with the statement under test.
    // `#define` lines may precede it, as they make no entry.
    const outline text = walk(source);
    std::string result;
    for (const item& each : items_of(text, 0)) {
        result += (result.empty() ? "" : " | ") + atext.text(each.value);
        for (const clause& part : each.clauses) {
            // A clause is named by its first word alone: `pic is zz,zz9` gives `pic`, then its
            // operand behind a colon.
            result += '<' + atext.text(text.words_in(part.span).front().span);
            for (const text_span& value : part.values) result += ':' + atext.text(value);
            result += '>';
        }
    }
    return result;
}

TEST(walker, finds_units_sections_blocks_and_statements_as_the_compiler_does) {
    // An end word that names its block closes it over the heads of inner ones: in the last case
    // `end-while` ends the `while` although the `if` is still open, so the later `end-if` finds
    // nothing to close and becomes `?end-if`. A macro counts by the keyword its text begins with,
    // which is why `DONE` starts a statement and `WIDE` stays an operand.
    const std::pair<const char*, const char*> cases[] = {
        {"field a type is string screen s local field b type string parameters fields c exit end api p "
         "end-api",
         "field screen(exit /end) api(/end-api)"},
        {"object o type indexed record a pic x end key a procedure p menu m", "object procedure menu"},
        {"screen s select * from t for update union all (select * from u) before box detail exit after exit",
         "screen(=before(box) =detail(exit) =after(exit))"},
        {"procedure p select * from t before a exit detail break after a end-select end",
         "procedure(select(|before(exit) |detail(break) |after /end-select) /end)"},
        {"proc p if a then exit else-if b then exit else switch a case 1 exit else exit end end-if",
         "proc(if(exit |else-if(exit) |else(switch(|case(exit) |else(exit) /end)) /end-if))"},
        {"proc p while a detail exit end for i = 1 to 2 detail end repeat exit until a detail exit end",
         "proc(while(exit /end) for(/end) repeat(exit |until(exit) /end))"},
        {"screen s accept a on error exit else exit end-on help 'x' before-accept exit end validation end "
         "exit",
         "screen(accept(+on(exit |else(exit) /end-on) +before-accept(exit /end) +validation(/end)) exit)"},
        {"proc p get t on index 2 on error 5 7 exit end position after t transaction begin display box pause",
         "proc(get(+on(exit /end)) position transaction display pause)"},
        {"proc p message 'a' pause pause command 'b' pause no-wait string a replacing 'x'",
         "proc(message pause command string)"},
        {"menu m option 'a' do x if a exit end option 'b' end-option after exit end-menu field f",
         "menu(option(do if(exit /end)) option(/end-option) =after(exit) /end-menu) field"},
        {"screen s option 'a' exit end-option check-box c end-check-box confirm exit after exit end end",
         "screen(option(exit /end-option) check-box(/end-check-box) confirm(exit |after(exit) /end) /end)"},
        {"screen s display a pic dd(@ accept b pic is x(3) exit", "screen(display accept exit)"},
        {"#define DONE exit 1\n#define WIDE 5\nproc p display a @ 1, WIDE DONE", "proc(display DONE)"},
        // What doesn't compile must not spoil the rest.
        {"screen s while a if b end-while end-if confirm end-screen end proc p",
         "screen(while(if /end-while) ?end-if confirm /end-screen) ?end proc"},
    };
    for (const auto& [source, expected] : cases) EXPECT_EQ(shape(walk(source)), expected) << source;
}

TEST(walker, finds_the_command_groups_of_a_report_enquiry) {
    const outline text = walk(
        "select a from t where a in (select b from u) format is rpt width is 80 define x type string\n"
        "report header print 'a' page no header header print 'b' before a if a print a detail print a end",
        report_classes);
    // The bracketed `select` makes no entry of its own, and `page no header` takes one `header`
    // with it, so that only the next one opens a group. No block is open at the last `end`, which
    // makes it a stray.
    EXPECT_EQ(
        shape(text),
        "select width define =report(print page) =header(print) =before(if(print)) =detail(print ?end)");
}

TEST(walker, says_where_an_entry_lies_and_what_lies_around_it) {
    const outline text = walk(
        "screen s // exit\n  before\n#if A\n#ifdef B\n#endif\n  if a\n    exit 1\n"
        "  end /* exit */\n#endif\ndetail exit\n");
    const int inner = text.statement_at({6, 9}), block = text[inner].parent;
    EXPECT_EQ(atext.text(text[inner].span), "exit 1");
    EXPECT_EQ(text[inner].depth, 1);
    EXPECT_EQ(text[inner].section, section_kind::before);
    EXPECT_EQ(atext.text({text[block].span.start, text[block].head_end}), "if a");
    EXPECT_EQ(text[block].next, (text_position{9, 0}));
    // The `if` stands in the BEFORE section, yet its parent is the unit and not the section's
    // entry.
    EXPECT_EQ(text[block].parent, text.first_unit());
    EXPECT_EQ(text[text.end_word(block)].span, (text_span{{7, 2}, {7, 5}}));
    EXPECT_EQ(text.statements.back().next, atext.end());
    EXPECT_EQ(text.conditionals, (std::vector<text_span>{{{2, 0}, {9, 0}}}));
}

TEST(items, every_clause_has_its_operands) {
    // Commas part the operands of a clause but not a picture, so `zz,zz9` stays whole. Clauses
    // behind a statement block still belong to the item, as `fill` does after `on error exit end`.
    // A macro is a clause if its text begins with a clause word, as `AT` and `LOUD` do; `N (2)` is
    // therefore an item.
    const std::pair<const char*, const char*> cases[] = {
        {"display 'a' @ top + 1, 2 bold prompt b[i] * 2 pic is zz,zz9 rounded colour red on blue today (c)",
         "'a'<@:top + 1:2><bold><prompt> | b[i] * 2<pic:zz,zz9><colour:red:blue> | today | (c)"},
        {"display a @1,1 title 't' @2,2 pic fstr(a, 2) substring(b, 1, 2) 5' ' translate 'x' - c",
         "a<@:1:1><title:'t':2:2><pic:fstr(a, 2)> | substring(b, 1, 2) | 5' ' | translate 'x' - c"},
        {"print no in col 5 font is 2 b col c + 1 no new-line on r section 's'",
         "no<in:5><font:2> | b<col:c + 1><no><on:r><section:'s'>"},
        {"display box title 'x' @1,2 to @3,4 double", "box<title:'x'><@:1:2><@:3:4><double>"},
        {"display bitmap 'x' @1,2", ""},
        {"accept a[1] allow 1 to 2 value-title 'v' 5 upper-case when a in {1, 2} and not b like 'x' optional",
         "a[1]<allow:1:2:5><upper-case><when:a in {1, 2} and not b like 'x'><optional>"},
        {"accept a look-up not in t on index k desc key is b 'c' color red on error exit end fill with "
         "leading zero",
         "a<look-up:t:b:'c'><color:red><on><fill:zero>"},
        {"accept a help-screen primary t on index 1 showing b 'B' c @5,5 occurs 3 prompt 'p' @1,1 help 'h'",
         "a<help-screen><prompt:'p':1:1><help:'h'>"},
        {"option 'a' @1,2 to @3,4 security level is 5 log when screen-mode = next hot-key 2 exit",
         "'a'<@:1:2><to:3:4><security:5><log><when:screen-mode = next><hot-key:2>"},
        {"confirm prompt 'p' @1,2 default no confirmed exit end", "<prompt:'p'><@:1:2><default:no>"},
        {"#define LOUD bold\n#define AT(r) @ r, 1\n#define N(x) x\ndisplay a AT(3) LOUD N (2) @1,1",
         "a<AT><LOUD> | N (2)<@:1:1>"},
    };
    for (const auto& [source, expected] : cases) EXPECT_EQ(items(source), expected) << source;
}

// Nothing is expected of the shape here, only that the walk ends and that entries and items don't
// reach beyond what holds them.
TEST(walker, ends_on_any_words_with_every_entry_inside_its_parent) {
    const char* const words[] = {
        "screen", "menu",  "end",        "end-if",     "if",          "else",   "on",     "error",
        "accept", "print", "option",     "display",    "box",         "@",      "(",      ")",
        "pic",    "is",    "1",          "a",          "'",           "before", "detail", "confirm",
        "to",     "-",     "\n",         "look-up",    "allow",       "record", "object", "format",
        "title",  "no",    "validation", "end-screen", "help-screen", "header"};
    // The fixed seed gives the same sources on every run, so a failure can be repeated.
    std::mt19937 random(22);
    for (int round = 0; round < 2000; round++) {
        std::string source;
        // From 0 to 29 words, so an empty source may come up too.
        for (int count = random() % 30; count > 0; count--)
            (source += words[random() % std::size(words)]) += ' ';
        // Every fourth round, beginning with the first, reads its words as a report enquiry.
        const outline text = walk(source, round % 4 ? spl_classes : report_classes);
        for (int index = 0; index < text.size(); index++) {
            const statement& entry = text[index];
            ASSERT_FALSE(entry.span.empty()) << source;
            ASSERT_TRUE(entry.parent == no_statement || entry.span.end <= text[entry.parent].span.end)
                << source;
            for (const item& each : items_of(text, index)) ASSERT_LE(each.span.end, entry.span.end) << source;
        }
    }
}
