// Expressions behind #if: whole numbers, defined(NAME) and the operators of C except assignment and bits.
#include <charconv>
#include <cstdint>

#include "language/preprocessor.h"
#include "language/scanner_state.h"

namespace {

struct condition_operator {
    std::string_view text;
    int priority;  // a higher one binds tighter
};
// Longer ones first.
constexpr condition_operator operators[] = {{"||", 1}, {"&&", 2}, {"==", 3}, {"!=", 3}, {"<=", 4},
                                            {">=", 4}, {"<", 4},  {">", 4},  {"+", 5},  {"-", 5},
                                            {"*", 6},  {"/", 6},  {"%", 6}};
constexpr int deepest = 200;

struct condition_reader {
    std::string_view text;
    int depth = 0;
    int unneeded = 0;  // above 0 behind an && or || whose left side has settled it
    bool sound = true;

    std::int64_t fail() {
        sound = false;
        text = {};
        return 0;
    }
    bool take(std::string_view what) {
        text = trimmed(text);
        if (!text.starts_with(what)) return false;
        text.remove_prefix(what.size());
        return true;
    }
    std::int64_t operand();
    std::int64_t expression(int lowest_priority);
};

}  // namespace

std::int64_t condition_reader::operand() {
    if (++depth > deepest) return fail();
    std::int64_t value = 0;
    if (take("!")) {
        value = operand() == 0;
    } else if (take("-")) {
        value = static_cast<std::int64_t>(0 - static_cast<std::uint64_t>(operand()));
    } else if (take("(")) {
        value = expression(1);
        if (!take(")")) return fail();
    } else if (!text.empty() && is_digit(text[0])) {
        const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
        if (result.ec != std::errc()) return fail();
        text.remove_prefix(static_cast<std::size_t>(result.ptr - text.data()));
    } else if (text.empty() || take_piece(text, ' ').kind != piece_kind::name) {  // an unknown name is 0
        return fail();
    }
    --depth;
    return value;
}

// Sums and products wrap around instead of being undefined.
static std::int64_t apply(std::string_view sign, std::int64_t a, std::int64_t b) {
    const auto ua = static_cast<std::uint64_t>(a), ub = static_cast<std::uint64_t>(b);
    if (sign == "||") return a || b;
    if (sign == "&&") return a && b;
    if (sign == "==") return a == b;
    if (sign == "!=") return a != b;
    if (sign == "<=") return a <= b;
    if (sign == ">=") return a >= b;
    if (sign == "<") return a < b;
    if (sign == ">") return a > b;
    if (sign == "+") return static_cast<std::int64_t>(ua + ub);
    if (sign == "-") return static_cast<std::int64_t>(ua - ub);
    if (sign == "*") return static_cast<std::int64_t>(ua * ub);
    if (b == -1) return sign == "/" ? static_cast<std::int64_t>(0 - ua) : 0;
    return sign == "/" ? a / b : a % b;
}

std::int64_t condition_reader::expression(int lowest_priority) {
    std::int64_t left = operand();
    for (;;) {
        text = trimmed(text);
        const condition_operator* found = nullptr;
        for (const condition_operator& candidate : operators)
            if (!found && text.starts_with(candidate.text)) found = &candidate;
        if (!found || found->priority < lowest_priority) return left;
        text.remove_prefix(found->text.size());
        const bool is_settled = (found->text == "&&" && left == 0) || (found->text == "||" && left != 0);
        unneeded += is_settled;
        const std::int64_t right = expression(found->priority + 1);
        unneeded -= is_settled;
        const bool has_no_result = right == 0 && (found->text == "/" || found->text == "%");
        if (has_no_result && unneeded == 0) return fail();
        left = has_no_result ? 0 : apply(found->text, left, right);
    }
}

// Puts 1 or 0 for defined(NAME) and defined NAME, before macros are replaced.
static std::string settle_defined(const macro_table& macros, std::string_view text) {
    std::string result;
    while (!text.empty()) {
        const line_piece piece = take_piece(text, ' ');
        if (piece.text != "defined") {
            result += piece.text;
            continue;
        }
        text = trimmed(text);
        const bool in_brackets = text.starts_with('(');
        if (in_brackets) text = trimmed(text.substr(1));
        const std::string_view name = text.empty() ? text : take_piece(text, ' ').text;
        result += macros.contains(name) ? " 1 " : " 0 ";
        text = trimmed(text);
        if (in_brackets && !text.starts_with(')')) return {};
        text.remove_prefix(in_brackets);
    }
    return result;
}

bool evaluate_condition(const macro_table& macros, std::string_view text, bool& result) {
    bool sound;
    const std::string replaced = replace_macros(macros, settle_defined(macros, text), sound);
    condition_reader reader{replaced};
    result = reader.expression(1) != 0;
    return sound && reader.sound && trimmed(reader.text).empty();
}
