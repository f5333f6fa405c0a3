// The wizard's choices with their labels and keywords, and the menu that follows each.
#include "enquiry/builder/wizards/wizard_steps.h"

#include <algorithm>
#include <utility>

namespace zorenq {

using enum choice;
using text = builder_text;

// One entry for each choice, in the order of the enum. A choice without a keyword adds no word of
// its own to the expression: the groups only open a menu, and a field or literal brings its text
// as an answer.
constexpr choice_entry choices[] = {
    {go_back, text::go_back_choice, "", text::go_back_help},
    {cancel, text::cancel_choice, "", text::exit_expression},
    {relationship, text::relationship_choice, "", text::relationship_help},
    {function, text::function_choice, "", text::function_help},
    {expression, text::expression_choice, "", text::expression_help},
    {arithmetic_function, text::function_choice, "", text::function_help},
    {arithmetic_operator, text::operator_choice},
    {less, text::less_choice, "<"},
    {less_equal, text::less_equal_choice, "<="},
    {greater, text::greater_choice, ">"},
    {greater_equal, text::greater_equal_choice, ">="},
    {not_equal, text::not_equal_choice, "!="},
    {equal, text::equal_choice, "="},
    {negation, text::not_choice, "NOT"},
    {like, text::like_choice, "LIKE"},
    {between, text::between_choice, "BETWEEN"},
    {between_and, text::and_choice, "AND"},
    {left_bracket, text::left_bracket_choice, "("},
    {right_bracket, text::right_bracket_choice, ")"},
    {negative, text::negative_choice, "-"},
    {divide, text::divide_choice, "/"},
    {multiply, text::multiply_choice, "*"},
    {plus, text::plus_choice, "+"},
    {minus, text::minus_choice, "-"},
    {choice::remainder, text::remainder_choice, "%"},
    {input, text::input_choice, "INPUT", text::input_help},
    {in, text::in_choice, "IN"},
    {substring, text::substring_choice, "SUBSTRING", text::substring_help},
    {concat, text::concat_choice, "CONCAT", text::concat_help},
    {choice::abs, text::abs_choice, "ABS", text::abs_help},
    {arithmetic_abs, text::abs_choice, "ABS", text::abs_help},
    {field, text::field_choice},
    {literal, text::literal_choice},
    {arithmetic_field, text::field_choice},
    {arithmetic_literal, text::literal_choice},
    {expression_end, text::expression_end_choice, "", text::expression_end_help},
};
// It compares only the number of entries, so a new choice must stand before expression_end in the
// enum to be counted, and an entry given twice would hide one left out.
static_assert(std::size(choices) == static_cast<std::size_t>(expression_end) + 1);

// The result of the search is used unchecked, so every choice needs its entry.
const choice_entry& entry_of(choice id) {
    return *std::ranges::find(choices, id, &choice_entry::id);
}

// A test of the enum's range: the choices from input to arithmetic_literal must stay together,
// with no plain word among them.
bool needs_answer(choice id) {
    return id >= input && id <= arithmetic_literal;
}

// These take an answer too, but leave their expression open: an operator, a bracket or the end may
// follow.
static bool is_arithmetic_operand(choice id) {
    return id == arithmetic_field || id == arithmetic_literal || id == arithmetic_abs;
}

// A value that is all there is on its side of a relation.
static bool is_whole_value(choice id) {
    return needs_answer(id) && !is_arithmetic_operand(id);
}

static std::vector<choice> expression_start() {
    return {left_bracket, arithmetic_field, arithmetic_literal, arithmetic_function, negative};
}

std::vector<choice> wizard_steps::first_menu() const {
    switch (form_) {
        case wizard_form::condition: return {relationship, between, in, like, negation};
        case wizard_form::arithmetic: return expression_start();
        case wizard_form::string_item: return {field, literal, function};
        case wizard_form::value_item: return {literal, expression, field, function};
        case wizard_form::calculation: return {literal, expression, field, function, input};
    }
    return {};
}

// The end is offered only when the brackets are balanced. Counting over all steps is enough, even
// in a BETWEEN, because its first value could not end with a bracket open.
std::vector<choice> wizard_steps::menu_after_operand() const {
    const auto count = [&](choice id) { return std::ranges::count(steps_, id, &wizard_step::id); };
    if (count(left_bracket) > count(right_bracket)) return {right_bracket, arithmetic_operator};
    return {arithmetic_operator, expression_end};
}

std::vector<choice> wizard_steps::menu() const {
    const auto for_type = [&](std::vector<choice> offered) {
        // A text column loses the arithmetic expression and any other known type loses LIKE, so a
        // numeric condition starts with relationship, between, in and negation. Lists without the
        // choice stay as they are.
        if (type_ != any_type) std::erase(offered, is_text_type(type_) ? expression : like);
        return offered;
    };
    // The form decides only the first menu; from then on the last step does, groups included,
    // since they are stored as steps as well.
    if (steps_.empty()) return for_type(first_menu());
    switch (steps_.back().id) {
        case relationship: return {less, less_equal, greater, greater_equal, not_equal, equal};
        case negation: return for_type({like, in, between});
        case like: return {field, literal, input};
        case function: return is_text_type(type_) ? std::vector{substring, concat} : std::vector{choice::abs};
        case expression:
        case left_bracket: return expression_start();
        case negative: return {arithmetic_field, arithmetic_literal, arithmetic_function};
        case arithmetic_function: return {arithmetic_abs};
        case arithmetic_operator: return {divide, multiply, plus, minus, choice::remainder};
        case divide:
        case multiply:
        case plus:
        case minus:
        case choice::remainder:
            return {arithmetic_field, arithmetic_literal, arithmetic_function, left_bracket};
        case right_bracket:
        case arithmetic_field:
        case arithmetic_literal:
        case arithmetic_abs: return menu_after_operand();
        // BETWEEN itself also comes here, for its first value.
        default: return for_type({literal, field, input, function, expression});  // a relation, or AND
    }
}

// True from BETWEEN until its AND is stored. This is how add() tells the first value from the
// second, which completes the expression.
bool wizard_steps::awaits_and() const {
    const auto has = [&](choice id) { return std::ranges::count(steps_, id, &wizard_step::id) > 0; };
    return has(between) && !has(between_and);
}

void wizard_steps::add(wizard_step step) {
    const bool ends_value = step.id == expression_end || is_whole_value(step.id);
    // The end of an expression leaves no step behind, so going back never meets it. BETWEEN, 5
    // gets its AND below at once; the 9 that follows finds the AND there and sets complete_.
    if (step.id != expression_end) steps_.push_back(std::move(step));
    if (!ends_value) return;
    if (awaits_and())
        steps_.push_back({between_and});
    else
        complete_ = true;
}

// There must be a step to take; go_back() relies on its caller for the first and checks before the
// second.
wizard_step wizard_steps::take_last() {
    wizard_step last = std::move(steps_.back());
    steps_.pop_back();
    return last;
}

std::optional<wizard_step> wizard_steps::go_back() {
    wizard_step last = take_last();
    // The step is already removed, so the caller has to add it again with its new answer.
    if (needs_answer(last.id)) return last;
    if (steps_.empty()) return std::nullopt;
    const choice before = steps_.back().id;
    const bool keeps_abs = form_ == wizard_form::condition || form_ == wizard_form::arithmetic;
    // A whole value is followed by a step only when add() put AND there. Taking back AND alone
    // would leave a finished value at the end, so the value goes too: BETWEEN, 5, AND becomes
    // BETWEEN, and 5 is asked for again. After an arithmetic value only AND goes, and the operator
    // menu returns. ABS before an operator is likewise taken along, except in conditions and
    // arithmetic.
    if (is_whole_value(before) || (before == arithmetic_abs && !keeps_abs)) return take_last();
    return std::nullopt;
}

std::vector<std::string> wizard_steps::pieces() const {
    std::vector<std::string> all;
    for (const wizard_step& step : steps_) {
        // Relationship, <=, and a literal answered with 5 give "<=" and "5": the group has an
        // empty keyword and the literal has only its answer. INPUT gives both, its word first.
        if (const char* keyword = entry_of(step.id).keyword; *keyword) all.emplace_back(keyword);
        if (!step.answer.text.empty()) all.push_back(step.answer.text);
    }
    return all;
}

// It looks for the group that leads to the operators, which stays in the steps before the sign
// itself. A leading minus is chosen without that group and does not count.
bool wizard_steps::has_operator() const {
    return std::ranges::count(steps_, arithmetic_operator, &wizard_step::id) > 0;
}

}  // namespace zorenq
