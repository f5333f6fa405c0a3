// An expression is an operand and any number of operators with their operands. Precedence doesn't matter
// here, since nothing is calculated.
#include "enquiry/common/expression_text.h"

#include <algorithm>
#include <climits>

#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "compiler/expressions/result_type.h"
#include "enquiry/common/result_size.h"
#include "lib/scoped_value.h"

// Counted by `operand`, which is entered again for brackets, subscripts, arguments, set members
// and signs, so the limit keeps deep nesting from using up the stack. A long chain such as 1 + 2 +
// 3 stays at depth 1, because `operators` loops.
constexpr int deepest_nesting = 100;

// Whole digits and decimals grow separately: five digits followed by 1.25 leave `ints` 5 and
// `decs` 2. A descriptor that isn't numeric is itself the length of the text.
void expression_size::add(field_desc desc) {
    if (is_numeric(desc)) {
        ints = std::max(ints, integer_digits(desc));
        decs = std::max(decs, decimals(desc));
    } else {
        alphasize = std::max<int>(alphasize, desc);
    }
}

// --- the text ---

void expression_reader::copy(std::string_view text, int line) {
    // The blank behind a word counts towards the width. A single word longer than the width isn't
    // split but gets a line to itself.
    if (lines.empty() || line != source_line || lines.back().size() + text.size() > line_width)
        lines.emplace_back();
    source_line = line;
    lines.back() += text;
}

void expression_reader::copy_word() {
    copy((gwflag & gw_translate ? "translate " : "") + word + ' ');
}

void expression_reader::remove_blank() {
    if (!lines.empty() && lines.back().ends_with(' ')) lines.back().pop_back();
}

// --- operands ---

bool expression_reader::closed_by(word_id bracket, int compile_error) {
    // The word is consumed even when it is the wrong one, because `fault` reports about the
    // current word.
    if (getword() != bracket) {
        host.fault(compile_error);
        return false;
    }
    copy_word();
    return true;
}

// Gives 3 for [3], but `computed_subscript` for [0], [1.5], [qty] and also [-3], whose sign is a
// second term.
std::optional<int> expression_reader::read_subscript() {
    if (!skip_word(kw_left_bracket)) return no_subscript;
    remove_blank();
    copy("[");
    // The index is measured in a fresh `size`, and the outer one comes back on return. Otherwise
    // the digits of town[123456] would widen the expression around it.
    const scoped_value outer(size, expression_size{});
    const scoped_value no_sets(in_allowed, false);
    if (!read()) return std::nullopt;
    remove_blank();
    if (!closed_by(kw_right_bracket, ce_syntax)) return std::nullopt;
    const bool is_whole = size.terms == 1 && size.numbers == 1 && size.decs == 0 && !size.has_string;
    // The range is checked before the cast, since converting a double that doesn't fit an int is
    // undefined.
    return is_whole && size.last_number >= 1 && size.last_number <= INT_MAX
               ? static_cast<int>(size.last_number)
               : computed_subscript;
}

// Counts its own term: `operand` comes here before it reaches its common count, and `read_behind`
// doesn't use `operand` for the name.
bool expression_reader::field(const std::string& name) {
    const operand_size found = host.field(name);
    ++size.terms;
    size.add(found);
    // The sign bit means something in numeric descriptors only; in a text's it would be part of
    // the length.
    size.is_signed |= is_numeric(found.desc) && found.desc & fd_signed;
    return read_subscript().has_value();
}

bool expression_reader::bracketed() {
    copy("(");
    // Lets a host's callbacks learn from `brackets` how deep they are. The parentheses of
    // functions aren't counted.
    const scoped_value inside(open_brackets, open_brackets + 1);
    return read() && closed_by(kw_right_paren, ce_operator_invalid);
}

// The opening brace is the current word. Members are single operands without operators, and an
// empty set passes. At the end of the statement the loop stops, so that `closed_by` reports the
// missing brace.
bool expression_reader::set() {
    copy_word();
    while (peek_word() != kw_right_brace && !ends_statement())
        if (!operand()) return false;
    return closed_by(kw_right_brace, ce_operator_invalid);
}

// {d '2026-12-01'} and its kin.
bool expression_reader::constant() {
    copy_word();
    getword();
    copy_word();
    const bool is_day = word == "d" || word == "date", is_time = word == "t" || word == "time";
    if (getword() != w_string) return host.fault(ce_syntax), false;
    copy_word();
    // A word that is none of the four, such as ts, counts as a date with time. What the string
    // holds isn't examined.
    size.add(is_day    ? operand_size{desc_date, column_type::date}
             : is_time ? operand_size{desc_time, column_type::time}
                       : operand_size{desc_time, column_type::date_time});
    return closed_by(kw_right_brace, ce_operator_invalid);
}

// Whole digits take their room first and decimals get what is left of `most_result_digits`.
// Numbers are given a sign, dates and times are not.
static operand_size as_wide_as(const expression_size& widest) {
    if (!widest.numeric()) return {static_cast<field_desc>(widest.alphasize), widest.type};
    const int ints = std::min(widest.ints, most_result_digits),
              decs = std::min(widest.decs, most_result_digits - ints);
    const bool is_signed = !is_date_or_time(widest.type);
    return {is_signed ? signed_float_desc(ints, decs) : float_desc(ints, decs), widest.type};
}

// Of the current word, a string, which may have kept its quotes.
static std::string string_text() {
    const bool has_quotes = put_quote && word.size() >= 2 && (word[0] == '"' || word[0] == '\'');
    return has_quotes ? word.substr(1, word.size() - 2) : word;
}

// Leaves its own digits, length and type in `size`.
bool expression_reader::argument(known_argument& known) {
    // The string has to be taken now, while it is the current word, because `read` moves on.
    const word_id first = peek_word();
    const std::string text = first == w_string ? string_text() : "";
    const int terms_before = size.terms;
    // Just these four start afresh for the argument. Terms, literals and the sign go on
    // accumulating for the whole expression, and `arguments` puts the four back afterwards.
    size.ints = size.decs = size.alphasize = 0;
    size.type = column_type::numeric;
    if (!read()) return false;
    known.length = size.alphasize;
    // Terms tell whether the argument is a lone literal: 5 adds one, 5 + 1 adds three, and a
    // string alone adds none.
    if (first == w_number && size.terms == terms_before + 1) known.number = size.last_number;
    if (size.terms == terms_before) known.text = text;
    return true;
}

bool expression_reader::arguments(word_id function, operand_size& result) {
    copy("(");
    if (function == kw_count && skip_word(kw_star)) copy("*");
    if (skip_word(kw_distinct)) copy_word();
    const expression_size outer = size;
    expression_size widest;
    std::vector<known_argument> known;
    while (peek_word() != kw_right_paren && !ends_statement()) {
        if (!argument(known.emplace_back())) return false;
        // `follows_from` counts from 1, so with 2 the first argument doesn't widen the result.
        // With 0 the widest is collected but not used.
        if (std::ssize(known) < result.follows_from) continue;
        widest.ints = std::max(widest.ints, size.ints);
        widest.decs = std::max(widest.decs, size.decs);
        widest.alphasize = std::max(widest.alphasize, size.alphasize);
        widest.add_type(size.type);
    }
    size.ints = outer.ints;
    size.decs = outer.decs;
    size.alphasize = outer.alphasize;
    size.type = outer.type;
    // With fewer arguments than `follows_from` the host's own size stands. For max(qty / 2.5),
    // with qty of five digits, the result has five digits and one decimal.
    if (result.follows_from > 0 && std::ssize(known) >= result.follows_from) result = as_wide_as(widest);
    // The clamp keeps the length at 1 or more and below `fd_packed`, where descriptors of another
    // form begin.
    if (const std::optional<int> length = text_length ? text_length(function, known) : std::nullopt)
        result.desc = static_cast<field_desc>(std::clamp(*length, 1, fd_packed - 1));
    remove_blank();
    return closed_by(kw_right_paren, ce_operator_invalid);
}

bool expression_reader::function() {
    // Saved because reading the arguments changes `wordid`.
    const word_id id = wordid;
    copy_word();
    if (is_aggregate(id) && in_aggregate) {
        host.fault(ce_aggregates_nested);
        return false;
    }
    const scoped_value inside(in_aggregate, in_aggregate || is_aggregate(id));
    // Asked for before the arguments are read, since `arguments` needs `follows_from`. It is added
    // to `size` after them, when the outer digits are back.
    operand_size result = host.function(id);
    if (skip_word(kw_left_paren) && !arguments(id, result)) return false;
    size.add(result);
    return true;
}

// It is as wide as the wider of its values.
bool expression_reader::choice() {
    copy_word();
    // Makes the unexpected word the current one, which `fault` is about.
    if (!skip_word(kw_left_paren)) return getword(), host.fault(ce_syntax), false;
    copy("(");
    const scoped_value sets(in_allowed, true);
    // The condition is measured apart and dropped, so that a wide comparison doesn't widen the
    // result. The two values then share `size`.
    if (const scoped_value outer(size, expression_size{}); !read()) return false;
    if (!read()) return false;
    // Reading the second value resets the type, so the first one's is kept: a date and then a
    // plain number give a date.
    const column_type first = size.type;
    if (!read()) return false;
    if (size.type == column_type::numeric) size.type = first;
    remove_blank();
    return closed_by(kw_right_paren, ce_syntax);
}

bool expression_reader::operand() {
    const scoped_value deeper(depth, depth + 1);
    if (depth > deepest_nesting) return host.fault(ce_expression_too_complex), false;
    // Starts again for each operand; `operators` combines the types itself and puts the result
    // back.
    size.type = column_type::numeric;
    switch (getword()) {
        case w_name: copy_word(); return field(std::string(word));
        case w_string:
            // The scanner lets it pass while it keeps the quotes, but nothing would run it.
            if (word == R"("")" || word == "''") return host.fault(ce_character_invalid), false;
            copy_word();
            size.has_string = true;
            size.type = column_type::alpha;
            size.add(static_cast<field_desc>(string_text().size()));
            return true;
        case w_number:
            copy_word();
            ++size.terms;
            ++size.numbers;
            size.last_number = word_num;
            size.add(host.number());
            return true;
        case w_end:
        case w_comment: return host.ends_early(), false;
        case kw_right_paren:
        case kw_right_bracket:
        case kw_right_brace: return host.fault(ce_expression_invalid), false;
        default: break;
    }
    // Brackets, functions, signs and other keywords count as a term too. So town[(3)] has two
    // terms and its subscript passes for a computed one.
    ++size.terms;
    // The host comes first, so it can take over a keyword that the general rules below would treat
    // otherwise.
    if (const std::optional<bool> goes_on = host.operand(*this)) return *goes_on;
    if (ends_statement()) return host.ends_early(), false;
    if (wordid & special) return function();
    if (wordid == kw_left_paren) return bracketed();
    if (wordid == kw_left_brace) return constant();
    // What is left stands as a value of at least one digit, except for a minus or NOT, which needs
    // an operand behind it.
    copy_word();
    size.is_signed |= wordid == kw_minus;
    if (wordid == kw_minus || wordid == kw_not) return operand();
    size.ints = std::max(size.ints, 1);
    return true;
}

// --- operators ---

static bool is_operator(word_id id) {
    // IN is missing because it depends on `in_allowed`. BETWEEN needs no rule of its own: in qty
    // between 1 and 5, AND is simply the next operator.
    constexpr word_id operators[] = {kw_slash,      kw_equal, kw_greater_sign, kw_greater_equal, kw_less_sign,
                                     kw_less_equal, kw_minus, kw_star,         kw_not_equal,     kw_plus,
                                     kw_percent,    kw_or,    kw_between,      kw_like,          kw_and};
    return std::ranges::count(operators, id) > 0;
}

bool expression_reader::operators() {
    result_type type(size.type);
    for (;;) {
        // NOT is copied before it is known what follows, as in qty not in {1, 2}. Without an
        // operator behind it, it is an error.
        const bool negated = skip_word(kw_not);
        if (negated) copy_word();
        // The peeked word stays unread, so the caller can check for its bracket or the next
        // argument.
        if (!is_operator(peek_word()) && !(wordid == kw_in && in_allowed)) {
            if (negated) host.fault(ce_operator_invalid);
            return !negated;
        }
        const word_id operation = getword();
        if (operation == kw_slash) size.decs = std::max(size.decs, host.quotient_decimals);
        ++size.terms;
        copy_word();
        if (!(operation == kw_in && skip_word(kw_left_brace) ? set() : operand())) return false;
        // `size.type` holds the type of the latest operand here; the accumulated one replaces it.
        type.add(operation, size.type);
        size.type = type.get();
        size.ints = std::max(size.ints, type.digits());
    }
}

bool expression_reader::read() {
    return operand() && operators();
}

bool expression_reader::read_behind(const std::string& name, int line) {
    // The line is passed on because the scanner may have moved past the one where the name stood.
    copy(name + ' ', line);
    return field(name) && operators();
}
