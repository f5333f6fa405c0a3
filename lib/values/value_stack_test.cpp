/*
 * Checks the stack's arithmetic, the storing of texts and the comparisons of numbers, texts and
 * patterns. The fixture empties the global stack and replaces two program hooks, so that a fatal
 * error throws its message instead of ending the process; `end_message` turns that into a string
 * to compare. Tests on the fixture push operands, run an operation and look at the top entry and
 * at `sp`, since a wrong depth is as much a failure as a wrong value. The last three tests call
 * the comparison functions directly and need no stack.
 */
#include "lib/values/value_stack.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"

namespace {

// Thrown in place of the program's end, with the last message given.
struct program_ended {
    std::string message;
};

}  // namespace

static const std::uint8_t* bytes(const char* text) {
    return reinterpret_cast<const std::uint8_t*>(text);
}

namespace {

class value_stack : public testing::Test {
  protected:
    // The stack is global and outlives each test, so entries that one test leaves must not reach
    // the next.
    void SetUp() override {
        sp = -1;
        saved = hooks;
        hooks.message = [](const std::string& text) { said = text; };
        // Throwing keeps the promise of `stop` not to return. By then `sp` is -1 again, so a test
        // can go on after a caught failure.
        hooks.tidy_up = [](int) { throw program_ended{said}; };
    }
    void TearDown() override { hooks = saved; }

    // The lengths end at the first NUL byte, so texts that contain one can't be pushed this way.
    static void push_texts(const char* left, const char* right) {
        push_text(bytes(left), static_cast<field_desc>(std::char_traits<char>::length(left)));
        push_text(bytes(right), static_cast<field_desc>(std::char_traits<char>::length(right)));
    }

    // Static, because the lambdas in the hooks capture nothing.
    static inline std::string said;
    program_hooks saved;
};

}  // namespace

// An operation that returns normally gives "went on", which equals neither of the expected
// messages.
template <class call>
static std::string end_message(call what) {
    try {
        what();
    } catch (const program_ended& end) {
        return end.message;
    }
    return "went on";
}

// These two must match the wording in `stackoflow` and `operror` letter for letter.
constexpr char overflow[] = "Internal operations stack overflow - aborting";
constexpr char damaged[] = "Internal error in operations table - aborting";

TEST_F(value_stack, holds_two_hundred_values) {
    // Fills the entries 0 to 199; the next push is the first that must fail.
    for (int i = 0; i < 200; ++i) push_number(i);
    EXPECT_EQ(stack[199].number, 199);
    EXPECT_EQ(end_message([] { push_number(200); }), overflow);
}

TEST_F(value_stack, refuses_operators_without_operands) {
    std::uint8_t field[8];
    // One number is on the stack each time, so `sp` is 0 where two operands need at least 1. The
    // failure empties the stack, which gives the next round, and `neg` after the loop, the state
    // they need.
    for (void (*operation)() : {+[] { add(); }, +[] { divide(); }, +[] { rem(); }, +[] { stack_and(); },
                                +[] { compare(cmp_equal); }}) {
        push_number(1);
        EXPECT_EQ(end_message(operation), damaged);
    }
    EXPECT_EQ(end_message([] { neg(); }), damaged);
    EXPECT_EQ(end_message([&] { store(field, 4, column_type::alpha); }), damaged);
    push_number(1);
    push_number(2);
    // `sp` is 1 here, so the depth is what fails; in the next case it is 0 and the difference in
    // kind is left as the cause.
    EXPECT_EQ(end_message([&] { store(field, 0x2080, column_type::numeric); }), damaged)
        << "a value is left behind";
    push_number(1);
    EXPECT_EQ(end_message([&] { store(field, 4, column_type::alpha); }), damaged) << "a number is no text";
}

// The rests are compared exactly, so the large dividends also test the removal of rounding errors:
// 9.8 goes 30953002 times into 303339426.88, which makes 303339419.6 and leaves 7.28.
TEST_F(value_stack, remainders_have_the_sign_of_the_dividend) {
    const struct {
        double dividend, divisor, rest;
    } cases[] = {{7, 3, 1},     {-7, 3, -1},    {7, -3, 1},
                 {0.3, 0.1, 0}, {-0.3, 0.1, 0}, {700000000.3, 0.1, 0},
                 {5, 0, 5},     {-6, 3, 0},     {303339426.88, 9.8, 7.28}};
    for (const auto& c : cases) {
        push_number(c.dividend);
        push_number(c.divisor);
        rem();
        EXPECT_EQ(stack[sp].number, c.rest) << c.dividend << " rem " << c.divisor;
        // Checks that just the result is left, and pops it for the next case.
        EXPECT_EQ(sp--, 0);
    }
}

TEST_F(value_stack, division_by_zero_is_reported_and_leaves_the_dividend) {
    static int reports = 0;
    zero_div_proc = [] { ++reports; };
    for (void (*operation)() : {+[] { divide(); }, +[] { rem(); }}) {
        // The second and third value are not 0 as doubles, only what rounding leaves of sums that
        // should be. Two operations on three values make the 6 reports expected below.
        for (const double zero : {0.0, 45.3 - 45.1 - 0.2, 1.1 + 2.2 - 3.3}) {
            push_number(5);
            push_number(zero);
            operation();
            EXPECT_EQ(stack[sp--].number, 5);
        }
    }
    EXPECT_EQ(reports, 6);
    // As small as they are, these are decimals and must divide unchanged, without another report.
    for (const double small : {0.00000001, 0.01 * 0.000001, 3e-12}) {
        push_number(5);
        push_number(small);
        divide();
        EXPECT_EQ(stack[sp--].number, 5 / small);
    }
    EXPECT_EQ(reports, 6);
    // The fixture restores only `hooks`, so this pointer has to be reset here.
    zero_div_proc = nullptr;
}

TEST_F(value_stack, texts_are_cut_and_padded_as_they_are_stored) {
    const struct {
        const char* value;
        int length;
        column_type type;
        std::string field;
    } cases[] = {
        {"ABCDEF", 6, column_type::alpha, "ABCD"},
        {"AB", 2, column_type::alpha, "AB  "},
        {"AB", 2, column_type::string, std::string("AB\0\0", 4)},
        {"AB  ", 4, column_type::string, std::string("AB\0\0", 4)},
        {"  ", 2, column_type::string, std::string(4, '\0')},
        {"AB\0", 3, column_type::alpha, "AB  "},
        {"", 0, column_type::alpha, "    "},
    };
    for (const auto& c : cases) {
        // The field is 4 bytes wide; the fifth must still be 'x' afterwards, which shows that the
        // padding stops at the field's end.
        std::uint8_t field[5] = {'x', 'x', 'x', 'x', 'x'};
        push_text(bytes(c.value), static_cast<field_desc>(c.length));
        store(field, 4, c.type);
        EXPECT_EQ(std::string(field, field + 5), c.field + 'x');
        EXPECT_EQ(sp, -1);
    }
}

TEST_F(value_stack, comparisons_decide_chains_without_pushing) {
    push_number(7);
    push_number(1);
    push_number(1.00000001);
    // The two differ by 1e-8, within the tolerance of at least 2e-8, so they are equal and decide
    // the chain. `sp` goes from 2 to 1.
    EXPECT_EQ(compare(cmp_equal | cmp_decides), 1);
    EXPECT_EQ(sp, 1) << "the left operand stays";
    push_number(2);
    // 1 is not equal to 2, and here a false result decides, so the 1 stays for the next
    // comparison.
    EXPECT_EQ(compare(cmp_equal | cmp_decides | cmp_false_decides), 0);
    EXPECT_EQ(sp, 1);
    push_number(2);
    // A true result doesn't decide here, so it replaces the operands at entry 1, above the 7.
    EXPECT_EQ(compare(cmp_less | cmp_decides | cmp_false_decides | cmp_keep_stack), 1);
    EXPECT_EQ(sp, 1) << "what lies below the operands stays";
    EXPECT_EQ(stack[1].number, 1);
    push_number(1);
    // Without `cmp_keep_stack` the result goes to entry 0, in place of the 7 too.
    EXPECT_EQ(compare(cmp_greater | cmp_less), 0);
    EXPECT_EQ(sp, 0);
    push_texts("abc", "ABC");
    EXPECT_EQ(compare(cmp_equal | cmp_ignore_case), 1);
    push_texts("ABC", "A%");
    // `cmp_like` gives 0 for a match and -1 otherwise, so `cmp_less` stands for NOT LIKE, which is
    // false as "ABC" does match.
    EXPECT_EQ(compare(cmp_is_like | cmp_less), 0) << "NOT LIKE";
}

TEST(number_comparison, finds_sums_equal_and_amounts_apart_up_to_fifteen_digits) {
    // The fixed seed makes a failure repeatable.
    std::mt19937_64 random(1);
    for (std::int64_t limit = 1000; limit < 1000000000000000; limit *= 10) {
        for (int i = 0; i < 1000; ++i) {
            // Each part is below half the limit, so the sum of both stays below the limit, in
            // cents.
            const auto a = static_cast<std::int64_t>(random() % static_cast<std::uint64_t>(limit / 2));
            const auto b = static_cast<std::int64_t>(random() % static_cast<std::uint64_t>(limit / 2));
            const auto amount = [](std::int64_t cents) { return static_cast<double>(cents) / 100; };
            // The sum of two rounded amounts must equal the amount converted at once, yet one cent
            // more must still be greater.
            ASSERT_EQ(cmp(amount(a) + amount(b), amount(a + b)), 0) << a << " + " << b;
            ASSERT_EQ(cmp(amount(a + b), amount(a + b + 1)), -1) << a << " + " << b;
        }
    }
    // Both are below 2^53, up to which a double holds every whole number.
    EXPECT_EQ(cmp(5000000000000002, 5000000000000001), 1) << "whole numbers are exact";
    EXPECT_EQ(cmp(1.0001, 1), 1);
}

TEST(text_comparison, leaves_padding_out) {
    using namespace std::string_view_literals;
    // Literals with a NUL byte inside need the `sv` suffix; without it the view ends at that byte.
    // "\xE9" sorts after "z" only when bytes are taken as unsigned.
    const struct {
        std::string_view a, b;
        int order, order_without_case;
    } cases[] = {
        {"ABC", "abc", -1, 0},
        {"ABC", "ABC  "sv, 0, 0},
        {"ABC\0junk"sv, "ABC", 0, 0},
        {"ABCDEFGHIJ\0xx"sv, "ABCDEFGHIJ\0yy"sv, 0, 0},
        {"ABCDEFGH\0", "ABCDEFGHI", -1, -1},
        {"ABCDEFG\0xxxxxxxx"sv, "ABCDEFG\0xxxxxxxz"sv, 0, 0},
        {"\xE9", "z", 1, 1},
        {"AB", "ABC", -1, -1},
        {"ABCDEFGHIJKLMNOP", "ABCDEFGHIJKLMNOp", -1, 0},
        {"", "\x01", 0, 0},
        {"", " \0z"sv, 0, 0},
        {"\0z"sv, " ", 0, 0},
        {"AB", "AB          C", -1, -1},
        {"AB", "AB          \0z"sv, 0, 0},
    };
    // Only the sign of a result is promised, not its size.
    auto sign = [](int order) { return (order > 0) - (order < 0); };
    for (const auto& c : cases) {
        EXPECT_EQ(sign(cmpalpha(c.a, c.b)), c.order) << c.a;
        EXPECT_EQ(sign(cmpalpha(c.b, c.a)), -c.order) << c.a;
        EXPECT_EQ(sign(cmpalpha_nocase(c.a, c.b)), c.order_without_case) << c.a;
    }
}

TEST(text_comparison, matches_patterns) {
    using namespace std::string_view_literals;
    // Trailing blanks are forgiven in the value but count in the pattern: "AB" and two blanks
    // match "AB", while "AB" doesn't match "AB" and a blank.
    const struct {
        std::string_view value, pattern;
        bool matches, without_case;
    } cases[] = {
        {"", "%", true, true},
        {"ABC", "A_C", true, true},
        {"ABC", "AB%", true, true},
        {"ABB", "%B", true, true},
        {"ABC", "AB", false, false},
        {"AB  ", "AB", true, true},
        {"ABC", "ab%", false, true},
        {"AB", "AB ", false, false},
        {"AB\0"sv, "AB ", true, true},
        {"AXBXC", "A%B%C", true, true},
        {"AXBX", "A%B%C", false, false},
        {"AB", "%\0junk"sv, true, true},
        {"A", "", false, false},
        {"  ", "", true, true},
        {"mississippi", "%issip%", true, true},
        {"AB", "AB%%", true, true},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(cmp_like(c.value, c.pattern, false) == 0, c.matches) << c.value << " like " << c.pattern;
        EXPECT_EQ(cmp_like(c.value, c.pattern, true) == 0, c.without_case)
            << c.value << " like " << c.pattern;
    }
    // With this setting the two bytes C3 84, one letter in UTF-8, count as one character: a single
    // `_` matches them, and two find too little before "pfel".
    const scoped_value utf8(_multi_byte_data, 'M');
    EXPECT_EQ(cmp_like("\xC3\x84pfel", "_pfel", false), 0);
    EXPECT_EQ(cmp_like("\xC3\x84pfel", "%__pfel", false), -1);
}
