// Expressions: operands and operators in turn. The operations come out in postfix order, and NOT disappears
// into the comparisons that it stands before.
#include "compiler/expressions/expressions.h"

#include <algorithm>
#include <utility>

#include "compiler/clauses.h"
#include "compiler/compiler.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expression_parts.h"
#include "compiler/expressions/result_type.h"
#include "compiler/select/select_policy.h"
#include "compiler/select/selects.h"
#include "compiler/statements/statements.h"
#include "language/function_table.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"

// There is one shape for the whole compiler, and literals and fields widen it as they are emitted.
// It gathers over both sides of a comparison, which is how `txt = 5` is found to mix kinds, and
// starts afresh behind AND and OR. The entries below overwrite it, so code that compiles a nested
// expression in the middle of another has to save what it still needs.
value_shape shape;
const operand_supplier* supplied_operands;
bool use_sel_fields, aggregate_ok, in_aggregate, in_if_value;
std::vector<field_mention>* mentioned_fields;

namespace {

// What follows an operand.
enum class step { more, ended, failed };

}  // namespace

// A numeric descriptor widens the digit counts, while an alpha one counts as its own length.
// Nothing is ever narrowed here, so a shape that took both kinds stays mixed() until it is reset.
void value_shape::add(field_desc desc) {
    if (is_numeric(desc)) {
        ints = std::max(ints, ::integer_digits(desc));
        decs = std::max(decs, decimals(desc));
    } else {
        size = std::max(size, int{desc});
    }
}

// A numeric field leaves the type alone, so a date that was taken in before it is not forgotten.
// Of several moments the first one keeps its name.
void value_shape::add_field(std::string_view name, field_desc desc, column_type its_type) {
    add(desc);
    if (its_type != column_type::numeric) type = its_type;
    if (is_moment(its_type) && moment.empty()) moment = name;
}

// The flags belong to the current level and not to the expression, so code that compiles a nested
// part at the same level, such as get_brackets, has to set aside and restore what the outer part
// relies on.
static std::uint32_t& flags() {
    return level().expr_flags;
}

// The message quotes the current word, so this must be called before another word is read. Callers
// hand the result on as their own failure.
static int clause_fault(std::string_view text) {
    err_msg(text, word);
    return nextclause();
}

// --- literals ---

static void put_text() {
    if ((gwflag & gw_translate) && select_rules->program_values) {
        code_link operation = genop(op_push_text);
        put_code(operation, op_text_operands::number, ti_putstr(word, text_literal));
        put_code(operation, op_text_operands::desc, word_desc);
    } else {
        code_link operation = genop(op_push_literal);
        put_code(operation, op_literal_operands::literal, putlit(word));
        put_code(operation, op_literal_operands::desc, word_desc);
    }
    shape.size = std::max(shape.size, int{word_desc});
    shape.type = column_type::alpha;
}

static void put_date_or_time() {
    if (wordid == w_date) note_short_date();
    const column_type type = wordid == w_date ? column_type::date : column_type::time;
    const field_desc desc = literal_desc(word_desc);
    if (select_rules->program_values) {
        code_link operation = genop(op_push_typed);
        put_code(operation, op_literal_operands::literal, put_number_bytes(word_num, desc));
        put_code(operation, op_literal_operands::desc, desc);
        put_code(operation, op_literal_operands::type, type);
    } else {
        push_number_literal(word_num, desc);
    }
    shape.ints = std::max(shape.ints, ::integer_digits(desc));
    shape.type = type;
}

static void put_number(double value, field_desc desc) {
    push_number_literal(value, desc);
    shape.add(desc);
}

// --- fields ---

code_link push_field(code_link field, code_link object, code_link subscript) {
    const code_link operation = genop(op_push_field);
    put_code(operation, op_push_field_operands::object, object);
    put_code(operation, op_push_field_operands::desc, get_code(field, field_rec::f_desc));
    put_code(operation, op_push_field_operands::field, field);
    put_code(operation, op_push_field_operands::subscript, subscript);
    return operation;
}

// The operation is emitted with subscript 0 and patched afterwards, because the subscript is read
// from the words behind the name. When the field is unknown, the rest of the statement is skipped,
// not just the clause.
int putfield(std::string_view name) {
    if (supplied_operands) return supplied_operands->put_field(name);
    if (use_sel_fields) return put_sel_field(std::string(name));
    code_link object = 0;
    code_link field = get_fld(name, &object);
    if (field == 0) {
        nextstat();
        return 1;
    }
    if (mentioned_fields) mentioned_fields->push_back({field, lineno, false});
    const code_link operation = push_field(field, object, 0);
    put_code(operation, op_push_field_operands::subscript, subscript(get_code(field, field_rec::f_occurs)));
    return 0;
}

// --- operands ---

// A plain value that stands as a condition is compared with zero.
static int put_tst() {
    if (shape.alpha()) return clause_fault(ce_operator_invalid);
    if (putop(kw_not_equal)) return 1;
    push_number_literal(0, small_number_desc);
    flags() = (flags() | ex_condition) & ~ex_plain;
    shape = {.ints = 1};
    return 0;
}

static int get_brackets(std::uint32_t mode) {
    // A comparison leaves nothing of the values before it, so no condition can stand where a sum is worked
    // out or a value compared.
    if ((flags() & ex_arithmetic) || (mode & (em_numeric | em_compared))) mode |= em_value;
    // Both flags are cleared so that the inside is judged by itself: an AND in the brackets must
    // not complete a BETWEEN outside them, and a condition outside must not make a plain value
    // inside look like one.
    const std::uint32_t outside = flags() & (ex_condition | ex_between);
    flags() &= ~(ex_condition | ex_between);
    if (putop(kw_left_paren) || expr(mode)) return 1;
    if (getword() != kw_right_paren) return clause_fault(ce_operator_invalid);
    if (flags() & ex_between) return clause_fault("AND missing from BETWEEN test");
    // Both flags together mean that a NOT or a connective came before a value that has not been
    // compared. In `(a AND b) OR c` that is b, which gets its test here, before the bracket
    // closes. A mere `(a)` has no ex_condition and stays a value, so that `(a) + 1` is possible.
    if ((flags() & ex_plain) && (flags() & ex_condition)) {
        if (put_tst()) return 1;
    }
    flags() |= outside;
    return putop(kw_right_paren);
}

// A minus directly before a number is folded into a signed literal, so `- -5` negates the literal
// -5. For anything else the negation is left to putop and the operand must be numeric, which
// em_numeric makes get_operand check.
static int get_negated(std::uint32_t mode) {
    if (getword() == w_number) {
        put_number(-word_num, literal_desc(word_desc) | fd_signed);
        return 0;
    }
    put_back();
    return putop(op_word_negate) || get_operand(mode | em_numeric);
}

// NOT stands before conditions. It would be lost in a value or behind an operator that takes one.
static int get_not(std::uint32_t mode) {
    if ((mode & (em_value | em_compared | em_numeric | em_order_given)) || (flags() & ex_arithmetic))
        return clause_fault(ce_operator_invalid);
    // ex_plain asks for the test against zero should no comparison follow, and ex_condition lets a
    // closing bracket see that it is due.
    flags() |= ex_plain | ex_condition;
    if (putop(kw_not)) return 1;
    flip_level_flag(ex_not);
    // This takes the rest of the condition, connectives included, and puts back the word that
    // ended it. The caller's loop then finds just that end.
    return expr(mode);
}

// The members of the set behind IN, with the comparison of each.
static int get_set(std::uint32_t mode) {
    if (wordid != kw_left_brace && wordid != kw_left_paren)
        return clause_fault("Sets must be enclosed in {} or ()");
    const word_id closing = wordid == kw_left_brace ? kw_right_brace : kw_right_paren;
    // Taken now, because get_operand changes shape.subject as the members are compiled, and every
    // member is to be checked against what stands before IN.
    const column_type subject = shape.subject;
    flags() |= ex_arithmetic;
    for (bool first = true;; first = false) {
        getword();
        if (!first && wordid == kw_comma)
            getword();
        else if (!first && wordid == kw_minus)
            return clause_fault(ce_operator_invalid);  // who writes 5 - 1 means the difference
        if (first && wordid == kw_select && supplied_operands && supplied_operands->put_select_set) {
            flags() &= ~ex_set_next;
            if (putop(kw_in) || supplied_operands->put_select_set()) return 1;
            check_beside(subject, shape);
            getword();
            break;
        }
        // Either closing bracket ends the loop, and so does the end of the statement. Whether it
        // was the right one is settled behind the loop.
        if (wordid == kw_right_brace || wordid == kw_right_paren || ends_statement()) break;
        if (!first && putop(op_word_in_or)) return 1;
        // This must be cleared before get_operand, or put_operand would come back here for the
        // member. If it is still set behind the loop, no member was found and the set is empty.
        flags() &= ~ex_set_next;
        if (putop(kw_in)) return 1;
        put_back();
        shape.year.clear();
        if (get_operand(mode)) return 1;
        check_beside(subject, shape);
    }
    if (wordid != closing) return clause_fault(closing == kw_right_brace ? "} missing" : ") missing");
    if (flags() & ex_set_next) return clause_fault("Invalid set of values");
    flags() |= ex_behind_set;
    return 0;
}

// A supplier sees the word first and may decline it by returning none, after which the compiler's
// own meanings apply. IF-THEN-ELSE and modes are tried before names, and count just where the
// rules allow program values.
static int put_name_or_function(std::uint32_t mode) {
    if (supplied_operands)
        if (const std::optional<int> failed = supplied_operands->put_operand(mode)) return *failed;
    switch (wordid) {
        case w_end: return statement_fault(ce_field_name_expected);
        case kw_left_paren: return get_brackets(mode);
        case kw_minus: return get_negated(mode);
        case kw_not: return get_not(mode);
        case kw_left_brace: return put_constant();
        default: break;
    }
    if (select_rules->program_values) {
        if (wordid == kw_if_then_else) return get_if_value();
        if (std::int32_t named_mode = is_mode(word)) {
            push_mode(named_mode);
            return 0;
        }
    }
    if (wordid == w_name) return putfield(word);
    if (wordid & special || (supplied_operands && find_function(wordid))) return getfunction(wordid);
    return statement_fault(ce_field_name_expected);
}

// "-x" is one word, because names may hold hyphens: unless a field is called so, x with its sign changed. In
// "-old.x" that goes for the object.
static bool is_negated_name() {
    if (wordid != w_name || word.size() < 2 || word[0] != '-') return false;
    const std::size_t dot = word.find('.');
    return dot == word.npos ? !is_field(word) : find_program_object(word.substr(0, dot)) == 0;
}

// The word is changed in place, looked up again and marked with gw_again, so that the getword in
// get_operand delivers the shortened word instead of reading on.
static int get_negated_name(std::uint32_t mode) {
    word.erase(0, 1);
    wordid = getverb(word);
    gwflag = wordid | gw_again;
    return putop(op_word_negate) || get_operand(mode | em_numeric);
}

static int put_operand(std::uint32_t mode) {
    if (flags() & ex_set_next) return get_set(mode);
    if (is_negated_name()) return get_negated_name(mode);
    switch (wordid) {
        case w_string: put_text(); return 0;
        case w_number:
            put_number(word_num, literal_desc(word_desc));
            note_year();
            return 0;
        case w_date:
        case w_time: put_date_or_time(); return 0;
        default: return put_name_or_function(mode);
    }
}

int get_operand(std::uint32_t mode) {
    getword();
    if ((wordid & special) && wordid != w_end) getspecial(wordid);
    // The type starts as numeric for the new operand, and a more specific one from before becomes
    // the subject. A number leaves an older subject standing.
    if (const column_type before = std::exchange(shape.type, column_type::numeric);
        before != column_type::numeric)
        shape.subject = before;
    if (put_operand(mode)) return 1;
    settle_timestamps();
    // The shape still holds what came before in this comparison, so `txt = 5` fails at the 5,
    // where a length and a digit count meet.
    if (((mode & em_numeric) && shape.alpha()) || shape.mixed()) return clause_fault(ce_mixed_operands);
    return 0;
}

// --- operators ---

static step refuse(int error) {
    clause_fault(error);
    return step::failed;
}

static step push(word_id operator_word) {
    return putop(operator_word) ? step::failed : step::more;
}

// A set or a condition in brackets is no value that could be added to or compared.
static bool behind_condition(std::uint32_t mode) {
    if (mode & em_compared) return flags() & ex_behind_set;
    return (flags() & ex_condition) && !(flags() & ex_plain);
}

static bool is_factor(word_id operation) {
    return operation == kw_star || operation == kw_slash || operation == kw_percent;
}

static step arithmetic_operator(std::uint32_t mode, bool negated) {
    if (shape.alpha()) return refuse(ce_mixed_operands);
    if (negated || behind_condition(mode)) return refuse(ce_operator_invalid);
    if (mode & em_order_given) return refuse(ce_expression_invalid);
    // A quotient gets room for at least four decimal places, even when both operands are integers.
    if (wordid == kw_slash) shape.decs = std::max(shape.decs, 4);
    flags() |= ex_arithmetic;
    return push(wordid);
}

static step comparison_operator(std::uint32_t& mode) {
    if (wordid == kw_like && shape.numeric()) return refuse(ce_mixed_operands);
    if ((mode & (em_value | em_compared)) || behind_condition(mode)) return refuse(ce_operator_invalid);
    if (wordid == kw_like && (mode & em_order_given)) return refuse(ce_expression_invalid);
    check_short_date();
    // The mode is the caller's variable, so em_compared lasts through the operands that follow
    // until a connective removes it. That is what refuses the second sign in `a = b = c`.
    mode = (mode & ~em_order_given) | em_compared;
    flags() = (flags() & ~(ex_plain | ex_arithmetic)) | ex_condition;
    if (wordid == kw_like) flags() |= ex_arithmetic;
    // ex_between marks that an AND is still owed. connective pays it, and get_brackets reports it
    // when the bracket closes first.
    if (wordid == kw_between) flags() |= ex_arithmetic | ex_between;
    return push(wordid);
}

// Nothing is pushed for IN itself. ex_set_next sends the next put_operand into get_set, which
// compares each member on its own.
static step set_operator(std::uint32_t& mode) {
    if ((mode & em_compared) || behind_condition(mode)) return refuse(ce_operator_invalid);
    mode = (mode & ~em_order_given) | em_compared;
    flags() = (flags() & ~ex_plain) | ex_condition | ex_set_next;
    return step::more;
}

static step connective(std::uint32_t& mode, bool negated) {
    // The first AND behind BETWEEN belongs to the range and joins no conditions. This comes before
    // the other checks, and the shape is kept because the upper limit is still compared with the
    // same value.
    if (flags() & ex_between) {
        if (negated || wordid == kw_or) return refuse(ce_operator_invalid);
        flags() &= ~ex_between;
        return push(op_word_between_and);
    }
    if (mode & em_value) return refuse(ce_operator_invalid);
    if (shape.mixed()) return refuse(ce_mixed_operands);
    if (negated) return refuse(ce_operator_invalid);
    if (mode & em_order_given) return refuse(ce_expression_invalid);
    const word_id operator_word = wordid;
    check_short_date();
    // The left side is tested against zero if nothing has compared it: in `a AND b = 1` that is a.
    // This has to come before the operator is pushed.
    if (((flags() & ex_plain) || !(flags() & ex_condition)) && put_tst()) return step::failed;
    // The two sides of a connective may differ in kind, as in `a = 1 AND txt = yes`. The right
    // side begins as a plain value again, and without ex_arithmetic a NOT may stand before it.
    shape = {};
    mode &= ~em_compared;
    flags() = (flags() & ~(ex_arithmetic | ex_behind_set)) | ex_plain | ex_condition;
    return push(operator_word);
}

static step end_of_expression(std::uint32_t mode, bool negated) {
    if (negated) return refuse(ce_operator_invalid);
    if (mode & em_order_given) return refuse(ce_expression_invalid);
    put_back();
    check_short_date();
    if ((flags() & ex_condition) && !(flags() & ex_plain)) shape = {.ints = 1};
    return step::ended;
}

// Reads and pushes the operator behind an operand.
static step operator_step(std::uint32_t& mode) {
    getword();
    bool negated = false;
    if (wordid == kw_not) {
        if (putop(kw_not)) return step::failed;
        flip_level_flag(ex_not);
        negated = true;
        getword();
    }
    // A second COLLATE or ASCII comes round again and is refused, because the first has set
    // em_order_given. They stand before NOT, not behind it.
    while (wordid == kw_collate || wordid == kw_ascii) {
        if (negated || (mode & (em_value | em_compared | em_order_given))) return refuse(ce_operator_invalid);
        mode |= em_order_given;
        flags() |= wordid == kw_ascii ? ex_ascii : ex_collate;
        getword();
    }
    switch (wordid) {
        case kw_star:
        case kw_slash:
        case kw_percent:
        case kw_plus:
        case kw_minus: return arithmetic_operator(mode, negated);
        case kw_equal:
        case kw_not_equal:
        case kw_greater_sign:
        case kw_less_sign:
        case kw_greater_equal:
        case kw_less_equal:
        case kw_like:
        case kw_between: return comparison_operator(mode);
        case kw_and:
        case kw_or: return connective(mode, negated);
        case kw_in:
            // Where no condition can stand, IN is not an operator but the word behind the value,
            // and is put back for the caller.
            if (mode & em_value) return end_of_expression(mode, negated);
            return set_operator(mode);
        default: return end_of_expression(mode, negated);
    }
}

static bool is_arithmetic(word_id operation) {
    return operation == kw_plus || operation == kw_minus || is_factor(operation);
}

// A time may be the time zone, and another number midnight too.
static unsure left_by_operand() {
    const int code = get_code(level().procop, op_record::code);
    if (code == op_push_literal || code == op_push_typed) return unsure::nothing;
    if (shape.type == column_type::time) return unsure::zone;
    return is_moment(shape.type) ? unsure::nothing : unsure::start;
}

static bool reads_clock() {
    const code_link last = level().procop;
    const int function =
        get_code(last, op_record::code) == op_function ? get_code(last, op_function_operands::function) : 0;
    return function == fn_system_time || function == fn_gmt;
}

// The doubts are ordered from least to greatest, so std::max keeps the worst. A scaled moment
// outweighs everything, and a sum of several moments is unsure of its zone at least.
static unsure left_by(const result_type& sum, unsure by_operands) {
    if (sum.has_scaled_moment()) return unsure::unit;
    if (!is_moment(sum.get()) || sum.get() == column_type::date) return unsure::nothing;
    return sum.has_several_moments() ? std::max(by_operands, unsure::zone) : by_operands;
}

// Each turn reads an operator, checks the value that this operator completes, then compiles the
// next operand and merges it into the type so far. The operand before the loop must be compiled
// already.
static int rest_of_expression(std::uint32_t mode) {
    result_type type(shape.type);
    column_type compared = column_type::none;  // with what is read now
    unsure by_operands = left_by_operand();
    bool is_off_by_zone = false;
    for (;;) {
        // Both are copied before operator_step, which clears ex_between and may reset the shape.
        const bool ends_range = flags() & ex_between;
        const value_shape value = shape;  // an AND forgets it
        const step next = operator_step(mode);
        const word_id operation = next == step::more ? wordid : 0;
        if (!is_arithmetic(operation)) {
            const bool is_mixed = value.about != unsure::unit && type.mixes_units();
            const bool is_told = is_mixed         ? check_sum(column_type::date, value)
                                 : is_off_by_zone ? check_sum(column_type::local_date_time, value)
                                                  : check_beside(compared, value);
            const bool is_compared = (mode & em_compared) && operation != kw_in;
            if (is_told && operation == 0) shape.about = unsure::unit;
            // The AND of a range leaves the type in place, so in `a BETWEEN 1 AND 5` both limits
            // are checked against a. After IN it is none, because get_set has checked the members
            // itself.
            if (!ends_range) compared = is_compared && !is_told ? value.type : column_type::none;
            by_operands = unsure::nothing;
        }
        if (next != step::more) return next == step::failed;
        const column_type before = shape.type;
        // Asked before get_operand, since the answer depends on the operation emitted last.
        const bool began_with_clock = reads_clock();
        if (get_operand(mode)) return 1;
        // system-time - gmt asks for the time zone.
        is_off_by_zone = operation == kw_minus && shape.about == unsure::nothing && before != shape.type &&
                         has_date_and_time(before) && has_date_and_time(shape.type) &&
                         !(began_with_clock && reads_clock());
        by_operands = std::max(by_operands, left_by_operand());
        type.add(operation, shape.type);
        // get_operand left the type of the right operand alone; the type of the whole so far
        // replaces it.
        const column_type of_operand = std::exchange(shape.type, type.get());
        if (of_operand != shape.type) shape.subject = shape.type;
        shape.ints = std::max(shape.ints, type.digits());
        if (!is_arithmetic(operation)) continue;
        shape.about = std::max(shape.about, left_by(type, by_operands));
        if (is_factor(operation) || is_moment(shape.type)) shape.year.clear();
    }
}

int expr(std::uint32_t mode) {
    return get_operand(mode) || rest_of_expression(mode);
}

// --- entries ---

int getlog() {
    shape = {};
    flags() = ex_plain;
    if (expr(0)) return 1;
    return flags() & ex_plain ? put_tst() : 0;
}

// The flags start empty instead of with ex_plain, and em_value makes the operator steps refuse
// comparisons and connectives.
int getexpr(column_type target) {
    shape = {.target = target};
    flags() = 0;
    return expr(em_value);
}

int getexpr1(std::string_view first_name, column_type target) {
    shape = {.target = target};
    flags() = 0;
    return putfield(first_name) || rest_of_expression(em_value);
}

template <typename Compile>
static int own_chain(Compile compile, code_link& chain) {
    startproc();
    const int failed = compile() || flushop();
    chain = endproc();
    return failed;
}

int value_chain(code_link& chain, column_type target) {
    return own_chain([target] { return getexpr(target); }, chain);
}

int condition_chain(code_link& chain) {
    if (own_chain(getlog, chain)) return 1;
    check_comparisons(chain);
    return 0;
}

int condition_clause(std::uint8_t* operand) {
    code_link chain = 0;
    const int result = condition_chain(chain);
    put_be24(operand, chain);
    return result;
}
