/*
 * Compiles conditions and values from small programs and compares the operations that come out
 * with an expected listing, or the reported message with an expected one. The last part checks
 * meaning instead of form: make_condition builds random conditions along with their truth, and
 * run_condition executes the compiled chain with its short cuts. The helpers condition and value
 * return the messages when a program fails to compile, so a failed comparison shows the reason.
 * The stack that run_condition uses is global, and it empties it before each run.
 */
#include <gtest/gtest.h>

#include <random>

#include "lib/values/value_stack.h"
#include "tests/support/test_source.h"

// The text is set between IF and THEN, so an unfinished condition runs into THEN, and an empty one
// is reported there or at the word before.
static std::string condition(const std::string& text) {
    test_source source(with_fields("IF " + text + " THEN END-IF"));
    return source.good() ? list_expression(source.table, source.first_expression()) : test_messages;
}

static std::string value(const std::string& text) {
    test_source source(with_fields("SET d = " + text));
    return source.good() ? list_expression(source.table, source.first_expression()) : test_messages;
}

// In the listings, `:keep` leaves the left value for the next comparison, and `:or` marks a result
// that an OR takes. `a BETWEEN 1 AND 5` pushes a once, compares it with 1 and keeps it, then
// compares it with 5. NOT turns the signs and swaps the connectives: `NOT (a = 1 AND b > 2)`
// becomes a <> 1 or b <= 2.
TEST(expressions, conditions_become_comparisons_without_not) {
    const struct {
        const char *source, *operations;
    } cases[] = {
        {"a", "a 0 <>"},
        {"NOT a", "a 0 ="},
        {"a = 1 AND b", "a 1 = b 0 <> and"},
        {"(a AND b) OR c", "a 0 <> b 0 <> and:or c 0 <>:or or"},
        {"a <= b OR a >= c AND a <> 1", "a b <=:or a c >= a 1 <> and:or or"},
        {"NOT a = b AND c = d", "a b <> c d = and"},
        {"NOT (a = 1 AND b > 2)", "a 1 <>:or b 2 <=:or or"},
        {"NOT NOT a = 1", "a 1 ="},
        {"NOT a NOT = 1", "a 1 ="},
        {"a BETWEEN 1 AND 5", "a 1 >=:keep 5 <= and"},
        {"a NOT BETWEEN 1 AND 5", "a 1 <:keep:or 5 >:or or"},
        {"a IN {1 2 3}", "a 1 =:keep:or 2 =:keep:or or:or 3 =:or or"},
        {"a IN (1, 2, 3)", "a 1 =:keep:or 2 =:keep:or or:or 3 =:or or"},
        {"a IN {- b -1 c}", "a b negate =:keep:or -1 =:keep:or or:or c =:or or"},
        {"a + 1 NOT IN {1 2}", "a 1 + 1 <>:keep 2 <> and"},
        {"txt LIKE \"x*\"", "txt \"x*\" like"},
        {"txt COLLATE = \"x\" OR txt = \"y\"", "txt \"x\" =:or:collate txt \"y\" =:or:collate or"},
        {"-a = 1 AND txt = yes", "a negate 1 = txt \"Y\" = and"},
    };
    for (const auto& test : cases) EXPECT_EQ(condition(test.source), test.operations) << test.source;
}

// A {ts '...'} changes its unit with its company. Beside a date it is a day number, 45321, which
// is 28 less than the 45349 of February 29. Beside a time it is the seconds since midnight, 43200
// for noon. Alone it is the seconds since 1970, so January 2 of that year gives 86400.
TEST(expressions, values_come_in_postfix_order) {
    const struct {
        const char *source, *operations;
    } cases[] = {
        {"a + b * (c - 1) / 2", "a b c 1 - * 2 / +"},
        {"- - a - -5", "a negate negate -5 -"},
        {"list[a + 1]", "list[a 1 +]"},
        {"abs(a - 5) + page_no", "(a 5 -) function-2/1 function-63/0 +"},
        {"if_then_else(a > b AND c, 1, 2.5)", "choose(a b >:choose c 0 <>:choose and, 1, 2.5)"},
        {"red", "64512"},
        {"{d '2024-02-29'} - {ts '2024-02-01 12:00'}", "45349 45321 -"},
        {"{t '12:30'} + {time '0:00:01.5'}", "45000 1 +"},
        {"{t '1:00'} + {ts '2024-02-01 12:00'}", "3600 43200 +"},
        {"{ts '2024-02-29 23:59:59'}", "1709251199"},
        {"{ts '1970-01-02'}", "86400"},
        {"{ts '1970-01-01'}", "0"},
        {"{ts '0-0-0 1:00'}", "0"},
    };
    for (const auto& test : cases) EXPECT_EQ(value(test.source), test.operations) << test.source;
}

TEST(expressions, errors_name_what_is_wrong) {
    // This makes a call with 201 arguments, which has to end in an error message.
    std::string too_many = "idx(1";
    for (int i = 0; i < 200; ++i) too_many += ", 7";
    const struct {
        std::string source;
        const char* message;
    } cases[] = {
        {too_many + ") > 1", "Invalid parameter list for function - '7'"},
        {"txt", "Invalid operator - 'txt'"},
        {"txt = 5", "Mixed numeric and alpha operands in expression - '5'"},
        {"a LIKE \"x\"", "Mixed numeric and alpha operands in expression - 'like'"},
        {"-txt = 1", "Mixed numeric and alpha operands in expression - 'txt'"},
        {"a = b = c", "Invalid operator - '='"},
        {"a NOT b", "Invalid operator - 'b'"},
        {"a = NOT b", "Invalid operator - 'not'"},
        {"a + (NOT b) > 1", "Invalid operator - 'not'"},
        {"a + (b = c) > 1", "Invalid operator - '='"},
        {"(a = b) = 1", "Invalid operator - '='"},
        {"a AND (b = 1) + 1", "Invalid operator - '+'"},
        {"-(a = b)", "Invalid operator - '='"},
        {"a BETWEEN (1 AND 2)", "Invalid operator - 'and'"},
        {"a = (b AND c)", "Invalid operator - 'and'"},
        {"a IN {- b AND 1}", "Field name expected - 'and'"},
        {"a IN {1 2} - b", "Invalid operator - '-'"},
        {"a IN {5 - 1, 9}", "Invalid operator - '-'"},
        {"a BETWEEN 1 OR b AND 2", "Invalid operator - 'or'"},
        {"(a BETWEEN 1) AND 2", "AND missing from BETWEEN test - ')'"},
        {"a > 1234567890123456789", "Numeric value invalid or out of range - '1234567890123456789'"},
        {"a COLLATE + b > 1", "Invalid expression - '+'"},
        {"a IN {}", "Invalid set of values - '}'"},
        {"a IN {1 2", "} missing - '2'"},
        {"a BETWEEN 1", "AND missing from BETWEEN test - '1'"},
        {"(a = 1", "Invalid operator - '1'"},
        {"a = 1)", "Invalid expression - ')'"},
        {"", "Field name expected - 'if'"},
        {"nosuch > 1", "Field not defined - 'nosuch'"},
        {"abs(1, 2) > 1", "Invalid parameter list for function - '1'"},
        {"abs > 1", "Function requires a parameter list - 'abs'"},
        {"abs(txt) > 1", "Parameters not of correct type - 'txt'"},
        {"idx(1, a, txt) > 1", "Parameters not of correct type - 'txt'"},
        {"sum(a) > 1", "Aggregate functions invalid here - 'sum'"},
        {"attach > 1", "Function not implemented - 'attach'"},
        {"row-no > 1", "Function not implemented - 'row-no'"},
        {"list > 1", "Field requires a subscript - 'list'"},
        {"a[1] > 1", "Field should not be subscripted - ']'"},
        {"list[6] > 1", "Literal subscript is out of range - ']'"},
        {"list[1.5] > 1", "Invalid subscript expression - ']'"},
        {"{d '2024-02-30'} > 1", "Invalid date - '2024-02-30'"},
        {"{date '31 12 2023'} > 1", "Invalid date - '31 12 2023'"},
        {"{d '0-0-0'} > 1", "Invalid date - '0-0-0'"},
        {"{d '2024-2'} > 1", "Invalid date - '2024-2'"},
        {"{d '2024-2-1 5'} > 1", "Invalid date - '2024-2-1 5'"},
        {"{t '25 x'} > 1", "Invalid time - '25 x'"},
        {"{ts '2024-13-1'} > 1", "Invalid date - '2024-13-1'"},
        {"{ts '2024-1-1 99:99'} > 1", "Invalid time - '2024-1-1 99:99'"},
        {"{x '1'} > 1", "Conversion not supported for this data type - 'x'"},
        {"{d 5} > 1", "Syntax error - '5'"},
        {"{d '2024-2-1' 5} > 1", "Syntax error - '5'"},
    };
    for (const auto& test : cases) {
        // Had the source compiled, this would be a listing without the message, and the search
        // would fail.
        const std::string messages = condition(test.source);
        EXPECT_NE(messages.find(test.message), messages.npos) << test.source << messages;
        // One mistake must give one error. The words behind it are skipped, and must not set off
        // others.
        EXPECT_EQ(error_cnt, 1) << test.source << messages;
    }
}

// --- what conditions mean ---

namespace {

// A condition as text and as what it should give.
struct random_condition {
    std::string text;
    bool holds;
};

}  // namespace

// Text and truth are built side by side, the truth by C++ operators on the same field values. At
// depth 0 just the four simple forms can be chosen, which ends the recursion.
static random_condition make_condition(std::mt19937& random, const int (&fields)[3], int depth) {
    const int choice = static_cast<int>(random() % (depth > 0 ? 7 : 4));
    const int field = static_cast<int>(random() % 3), number = static_cast<int>(random() % 3);
    const std::string name(1, static_cast<char>('a' + field));
    const std::string other = std::to_string(number);
    switch (choice) {
        case 0: return {name + " = " + other, fields[field] == number};
        // The number may be 0 as well, which gives a set with the same member twice.
        case 1: return {name + " NOT IN {0 " + other + "}", fields[field] != 0 && fields[field] != number};
        // With 0 as the upper limit the range is empty, and the condition is false for any field.
        case 2: return {name + " BETWEEN 1 AND " + other, fields[field] >= 1 && fields[field] <= number};
        case 3: return {name, fields[field] != 0};
        default: break;
    }
    // Left and right are made in separate statements, so the order in which they draw random
    // numbers is fixed and a seed gives the same conditions again.
    const random_condition left = make_condition(random, fields, depth - 1);
    if (choice == 4) return {"NOT (" + left.text + ")", !left.holds};
    const random_condition right = make_condition(random, fields, depth - 1);
    if (choice == 5) return {"(" + left.text + " AND " + right.text + ")", left.holds && right.holds};
    return {"(" + left.text + " OR " + right.text + ")", left.holds || right.holds};
}

// Where a decided condition goes on: an operand of an AND is settled by false, one of an OR by true, and then
// the consumer's own result is known too.
static std::uint32_t decided_at(const table_view& table, std::uint32_t operation, bool truth) {
    for (;;) {
        const bool taken_by_or = table.get(operation, op_condition::flags) & op_condition::taken_by_or;
        const std::uint32_t consumer = table.get(operation, op_condition::consumer);
        if (truth != taken_by_or || consumer == 0) return operation;
        operation = consumer;
    }
}

// Runs a condition as programs do, with its short cuts.
static bool run_condition(const table_view& table, std::uint32_t chain, const int (&fields)[3]) {
    sp = -1;
    for (std::uint32_t operation = chain; operation != 0; operation = table.get(operation, op_record::next)) {
        switch (table.get(operation, op_record::code)) {
            case op_push_field: {
                const std::uint32_t field = table.get(operation, op_push_field_operands::field);
                // The first letter of the field's name picks its value: a, b and c stand for the
                // elements 0, 1 and 2.
                push_number(fields[table.text(table.get(field, field_rec::f_name))[0] - 'a']);
                break;
            }
            case op_push_literal:
                pushfld(table.record(table.get(operation, op_literal_operands::literal), 2),
                        table.get(operation, op_literal_operands::desc), column_type::numeric);
                break;
            case op_compare:
                // Assigning the loop variable is the jump: the loop then steps to the operation
                // behind the one returned, and those between are skipped.
                operation = decided_at(table, operation, compare(table.get(operation, op_condition::flags)));
                break;
            // An AND is reached in turn just when both operands were true, since a false one would
            // have jumped past it. For an OR the same holds with both false. So neither needs to
            // look at the stack.
            case op_and: operation = decided_at(table, operation, true); break;
            case op_or: operation = decided_at(table, operation, false); break;
        }
    }
    // The outcome must be the one value left. A left operand that was kept and not removed would
    // show here.
    EXPECT_EQ(sp, 0);
    return stack[0].number != 0;
}

TEST(expressions, conditions_hold_when_they_should) {
    // The seed is fixed, so a failing round fails again in the next run.
    std::mt19937 random(7);
    for (int round = 0; round < 500; round++) {
        const int fields[3] = {static_cast<int>(random() % 3), static_cast<int>(random() % 3),
                               static_cast<int>(random() % 3)};
        const random_condition made = make_condition(random, fields, 4);
        test_source source(with_fields("IF " + made.text + " THEN END-IF"));
        ASSERT_TRUE(source.good()) << made.text << test_messages;
        ASSERT_EQ(run_condition(source.table, source.first_expression(), fields), made.holds)
            << made.text << " with " << fields[0] << fields[1] << fields[2];
    }
}
