/*
 * Runs the expression reader on short texts against a small host with fixed sizes, and compares
 * the measured size, the verdict and the copied lines. The callbacks for errors do nothing, so a
 * failure shows in the result of `read` or in words left over. The fixture sets the scanner's
 * global state for the length of a test.
 */
#include "enquiry/common/expression_text.h"

#include <gtest/gtest.h>

#include "language/compile_messages.h"
#include "lib/scoped_value.h"

namespace {

// Every field has five digits but `town`, which has twelve letters. MAX follows its argument.
constexpr expression_host host{
    .field =
        [](std::string_view name) { return operand_size{name == "town" ? field_desc{12} : binary_desc(5)}; },
    .function =
        [](word_id id) {
            // The comparison becomes `follows_from`: 1 for MAX, so that its first argument counts,
            // and 0 for other functions, which keep eight digits.
            return operand_size{float_desc(8), column_type::numeric, id == kw_max};
        },
    .operand = [](expression_reader&) { return std::optional<bool>(); },
    .fault = [](int) {},
    .ends_early = [] {},
};

struct expression_text : testing::Test {
    // Both are put back when the fixture is destroyed, so other tests don't inherit them.
    scoped_value<const scanner_dialect*> dialect{gw_dialect, &builder_dialect};
    scoped_value<bool> quotes{put_quote, true};
};

}  // namespace

TEST_F(expression_text, sizes_are_the_widest_that_was_met) {
    const struct {
        const char* text;
        int terms, ints, decs, alphasize;
        bool is_signed;
        int numbers;
        double last_number;
    } cases[] = {
        {"qty + 1 * 2", 5, 5, 0, 0, false, 2, 2},      {"- qty * 1.25", 4, 5, 2, 0, true, 1, 1.25},
        {"town[123456]", 1, 0, 0, 12, false, 0, 0},    {"'abc'", 0, 0, 0, 3, false, 0, 0},
        {"count(*)", 1, 8, 0, 0, false, 0, 0},         {"abs(0.125)", 2, 8, 0, 0, false, 1, 0.125},
        {"max(qty / 2.5)", 4, 5, 1, 0, false, 1, 2.5}, {"max(town)", 2, 0, 0, 12, false, 0, 0},
    };
    for (const auto& wanted : cases) {
        open_text("", wanted.text);
        expression_reader reader(host);
        // The check for the end matters, because `read` also succeeds when it stops before a word
        // that it can't use.
        EXPECT_TRUE(reader.read() && getword() == w_end) << wanted.text;
        const expression_size& size = reader.size;
        EXPECT_EQ(std::tie(size.terms, size.ints, size.decs, size.alphasize, size.is_signed, size.numbers,
                           size.last_number),
                  std::tie(wanted.terms, wanted.ints, wanted.decs, wanted.alphasize, wanted.is_signed,
                           wanted.numbers, wanted.last_number))
            << wanted.text;
    }
}

TEST_F(expression_text, a_set_may_follow_any_value_but_a_subscript) {
    // In the refused case IN isn't taken as an operator, so the closing bracket is missed. Behind
    // the subscript it is allowed again.
    for (const auto& [text, is_sound] : {std::pair("qty in {1, 2}", true),
                                         {"1 + (qty not in {1, 2})", true},
                                         {"max(qty in {1}, 2)", true},
                                         {"town[qty in {1, 2}]", false},
                                         {"town[qty] in {'a'}", true}}) {
        open_text("", text);
        EXPECT_EQ(expression_reader(host).read() && getword() == w_end, is_sound) << text;
    }
}

TEST_F(expression_text, lines_follow_the_source_and_are_split_between_words) {
    const std::string literal = '"' + std::string(60, 'x') + '"';
    // The first break comes from the source. The second comes from the width: 65 characters are
    // there and the next literal with its blank needs 63, which makes 128, more than 99.
    open_text("", "COUNT( * ) >\n" + literal + " + " + literal);
    expression_reader reader(host);
    ASSERT_TRUE(reader.read());
    EXPECT_EQ(reader.lines, (std::vector<std::string>{"count (*) > ", literal + " + ", literal + ' '}));
}
