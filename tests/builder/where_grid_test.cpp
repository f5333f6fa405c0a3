// Conditions on their way through the grid and back, without a screen.
#include <random>
#include <set>

#include "enquiry/builder/where/condition_grid.h"
#include "enquiry/builder/where/typed_words.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "tests/builder/builder_fixture.h"

using namespace zorenq;

// Gives nothing when either direction refuses. Reading a condition may add rows for expressions
// that are not in the table, such as qty + 1, so the same table has to be used for writing.
static std::optional<text_lines> through_grid(const std::string& condition) {
    field_table fields{{"amount", column_type::numeric},
                       {"name", column_type::alpha},
                       {"qty", column_type::numeric},
                       {"sales[2]", column_type::numeric}};
    const std::optional<condition_grid> grid = grid_of({condition}, fields);
    return grid ? condition_of(*grid, fields) : std::nullopt;
}

TEST(where_grid, writes_each_column_as_an_alternative) {
    // Lines follow the order of the rows, not of the typing: amount comes before name in the
    // second case. Double negation cancels out, and a text is put in single quotes unless it
    // contains one.
    const std::pair<std::string, text_lines> cases[] = {
        {"", {}},
        {"Name = \"X\" and amount > 100 or qty less 5",
         {"( ( amount > 100 ) AND", "( name = 'X' ) ) OR", "( qty < 5 )"}},
        {"qty between 1 and 9 and not qty = 5", {"( ( qty BETWEEN 1 AND 9 ) AND", "( qty NOT = 5 ) )"}},
        {"not (not (qty not in {1, 2}))", {"( qty NOT IN { 1 2 } )"}},
        {"(qty + 1) > 3 and sales[2] <> 0", {"( ( sales[2] <> 0 ) AND", "( ( qty + 1 ) > 3 ) )"}},
        {"name = 'say \"[AND]\"' or name = \"'\"", {"( name = 'say \"[AND]\"' ) OR", "( name = \"'\" )"}},
        {"concat(name, \"Ab\") = \"\"", {"( concat ( name \"Ab\" ) = \"\" )"}},
        {"qty in (select a from b where c = 1 or d = 2)",
         {"( qty IN ( select a from b where c = 1 or d = 2 ) )"}},
    };
    for (const auto& [typed, written] : cases) EXPECT_EQ(through_grid(typed), written) << typed;
}

TEST(where_grid, refuses_what_it_would_change) {
    // One comparison and nine more make ten alternatives, too many for the grid.
    std::string ten = "qty = 0";
    for (int more = 1; more < 10; more++) ten += " or qty = 0";
    // A column joins its conditions with AND, and the columns are joined with OR. An OR inside an
    // AND, or a negated AND, does not have that shape and is refused rather than rearranged.
    const std::string cases[] = {
        "(qty = 1 or qty = 2) and amount = 3",
        "not (qty = 1 and amount = 2)",
        "exists (select a from b where c = 1)",
        "qty",
        "qty = not 1",
        "name = \"" + std::string(200, 'x') + "\" and name = \"" + std::string(200, 'y') + '"',
        ten};
    for (const std::string& typed : cases) {
        field_table fields;
        EXPECT_FALSE(grid_of({typed}, fields)) << typed;
        // A refusal must not leave behind rows it had begun to add.
        EXPECT_TRUE(fields.empty());
    }
}

TEST(where_grid, measures_letters) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    std::string letters;
    for (int i = 0; i < 120; i++) letters += "Ж";
    // Each of these letters takes two bytes in UTF-8. The 241 letters fit although they take 482
    // bytes, more than the 400 plain letters refused above, so letters are counted and not bytes.
    EXPECT_TRUE(through_grid("name <> '" + letters + "' and name <> '" + letters + "Щ'"));
    // The first line has 20 letters but 31 bytes, so a width of 24 holds it only when letters are
    // counted.
    EXPECT_EQ(folded("name = 'Θεσσαλονίκη' and qty > 1", 24),
              (text_lines{"name = 'Θεσσαλονίκη'", "and qty > 1"}));
}

TEST(where_grid, lines_end_between_words) {
    // The quoted text is 15 wide and stays whole on its own line, although the width is 12.
    EXPECT_EQ(folded("a = \"one two three\" + b", 12), (text_lines{"a =", "\"one two three\"", "+ b"}));
    EXPECT_EQ(folded("due = 10/11/2026 + 1", 12), (text_lines{"due =", "10/11/2026", "+ 1"}));
    // The words up to the bracket would fit into 16, but the call is moved down in one piece.
    EXPECT_EQ(folded("qty = ABS ( a + b )", 16), (text_lines{"qty =", "ABS ( a + b )"}));
}

namespace {

// The seed is fixed, so a failing condition turns up again in the next run.
struct condition_maker {
    std::mt19937 random{21};

    std::string one_of(const std::vector<std::string>& texts) { return texts[random() % texts.size()]; }
    std::string comparison() {
        const std::string negation = one_of({" ", " ", " not "});
        if (random() % 4 == 0)
            return "item-no" + negation + one_of({"like \"%100\"", "= 'S-005'", "in {\"D-450\", \"a 'b'\"}"});
        const std::string value = one_of({"1", "2", "4", "( order-no - 1 )", "order-line * 2", "abs(-5)"});
        // Each operator ends where a value can follow. One brings an OR of its own without
        // brackets, as in order-no in { 3, 6 } or quantity = 4, which tests how AND, OR and NOT
        // bind.
        return one_of({"quantity", "order-no", "(quantity + order-no) / 2", "order-line"}) + negation +
               one_of({"< ", "<= ", "> ", ">= ", "= ", "<> ", "between 2 and ", "in { 3, 6 } or quantity = ",
                       "> all (select order-no from orders where cust-no = 1001) and order-no > "}) +
               value;
    }
    // Every nested call lowers the depth, so it ends at zero; a depth of 3 gives at most 8
    // comparisons.
    std::string condition(int depth) {
        if (depth == 0 || random() % 4 == 0) return one_of({"", "", "not "}) + comparison();
        if (random() % 3 == 0) return one_of({"(", "(", "not ("}) + condition(depth - 1) + ")";
        const std::string first = condition(depth - 1), connective = one_of({" and ", " or "});
        return first + connective + condition(depth - 1);
    }
};

}  // namespace

TEST_F(builder_test, random_conditions_select_the_same_rows_after_the_grid) {
    const auto rows = [&](const std::string& condition) {
        book.write_file("rows.enq", "select order-no order-line from order-lines where\n" + condition +
                                        "\nformat is external\n");
        // Without this, a run that writes nothing would be judged by the rows of the one before.
        std::filesystem::remove(book.directory / "rows.txt");
        run_enquiry("-b rows.enq");
        return file("rows.txt");
    };
    condition_maker maker;
    std::set<std::string> results;
    for (int round = 0; round < 50; round++) {
        const std::string typed = maker.condition(3);
        const std::optional<text_lines> written = through_grid(typed);
        // Refusing is allowed here; only conditions that the grid accepts are compared.
        if (!written) continue;
        const std::string expected = rows(typed);
        EXPECT_EQ(rows(joined(*written)), expected) << typed;
        // What the grid wrote must be accepted when it is read again.
        EXPECT_TRUE(through_grid(joined(*written))) << typed;
        results.insert(expected);
    }
    // Guards the test itself: if nearly all conditions were refused or chose the same rows, the
    // equal results would prove little.
    EXPECT_GT(results.size(), 5u);
}
