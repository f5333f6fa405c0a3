// Chains of operations and the operators of expressions. An operator waits on a stack until one that binds
// less tightly arrives; then its operation is emitted behind its operands'.
#include "compiler/output/emission.h"

#include <climits>

#include "compiler/compiler.h"
#include "compiler/expressions/expressions.h"
#include "language/compile_messages.h"
#include "language/scanner.h"

// Turns the words of an expression into a chain of operations in which operands come before their
// operator. A level, opened by startproc and closed by endproc, has its own chain, its own floor
// in the shared operator stack and its own list of conditions that no AND or OR has taken yet.
// genop appends to the chain; putop emits the stacked operators that an arriving one ends and then
// stacks it, and flushop closes the expression. A level must be open before any of these is
// called.
std::array<procedure_level, most_levels> levels;
int proclevel = -1;
code_link procdeb;
std::array<std::uint32_t, 255> opcnt;

constexpr word_id end_of_expression = INT_MAX;
static std::array<word_id, 200> operators;
static int top_operator = -1;

void startproc() {
    if (proclevel + 1 >= most_levels) aborterr(ce_too_many_nested_procedures);
    // The present top becomes the floor of the new level, so an expression inside another can't
    // end the outer one's operators.
    levels[++proclevel] = {.opsub = top_operator};
}

code_link endproc() {
    code_link start = level().procstart;
    // Also drops operators that the level left behind.
    top_operator = level().opsub;
    proclevel--;
    return start;
}

void reset_levels() {
    proclevel = -1;
    top_operator = -1;
    procdeb = 0;
}

code_link genop(int code) {
    procedure_level& chain = level();
    // A no-operation is worth a record only where it gives an empty chain its start. Elsewhere the
    // caller gets 0 instead of a link.
    if (code == op_no_operation && chain.procstart != 0) return 0;
    if (code >= 0 && code < static_cast<int>(opcnt.size())) opcnt[code]++;
    code_link operation = getbss(op_length(code, cmp_options.debug));
    put_code(operation, op_record::code, code);
    if (chain.procstart == 0)
        chain.procstart = operation;
    else
        put_code(chain.procop, op_record::next, operation);
    chain.procop = operation;
    return operation;
}

void gendeb(word_id keyword) {
    if (!cmp_options.debug) return;
    code_link marker = genop(op_marker);
    std::uint8_t id[4];
    put_be32(id, keyword);
    put_code(marker, op_marker_operands::keyword, putlit(const_bytes(id)));
    // Markers are linked in both directions across levels, as procdeb belongs to none;
    // reset_levels starts a new list.
    if (procdeb != 0) {
        put_code(marker, op_marker_operands::previous, procdeb);
        put_code(procdeb, op_marker_operands::next, marker);
    }
    procdeb = marker;
}

void flip_level_flag(std::uint32_t flag) {
    level().expr_flags ^= flag;
}

// A lower number binds tighter; -1 is no operator.
static int getpri(word_id operator_word) {
    switch (operator_word) {
        case kw_left_paren: return 1;
        case op_word_negate: return 2;
        case kw_star:
        case kw_slash:
        case kw_percent: return 3;
        case kw_plus:
        case kw_minus: return 4;
        case kw_equal:
        case kw_greater_sign:
        case kw_less_sign:
        case kw_not_equal:
        case kw_less_equal:
        case kw_greater_equal:
        case kw_like:
        case kw_between:
        case op_word_between_and:
        case kw_in: return 5;
        case op_word_in_or: return 6;
        case kw_not: return 7;
        case kw_and: return 8;
        case kw_or: return 9;
        case kw_right_paren: return 10;
        case end_of_expression: return 9999;
        default: return -1;
    }
}

// --- conditions ---

// Adds a comparison, AND or OR to the conditions that wait for the AND or OR that takes them.
static void add_pending(code_link condition) {
    // While a condition waits, its consumer field links to the one that waited before it.
    // take_pending reads that link before it writes the real consumer over it.
    put_code(condition, op_condition::consumer, level().proc_cond);
    level().proc_cond = condition;
}

static void take_pending(code_link consumer, bool is_or) {
    code_link& pending = level().proc_cond;
    // The newest two are the operands. In a = 1 OR b = 2 AND c = 3 the AND takes the conditions on
    // c and b and then waits itself, until the OR takes it and the one on a.
    for (int operand = 0; operand < 2 && pending != 0; operand++) {
        code_link condition = pending;
        pending = get_code(condition, op_condition::consumer);
        put_code(condition, op_condition::consumer, consumer);
        if (is_or)
            put_code(condition, op_condition::flags,
                     get_code(condition, op_condition::flags) | op_condition::taken_by_or);
    }
}

static void emit_comparison(int flags) {
    const std::uint32_t found = level().expr_flags;
    // NOT has no operation of its own: the comparison gets its outcome bits flipped instead.
    if (found & ex_not) flags ^= op_condition::outcomes;
    if (found & ex_ascii)
        flags |= op_condition::ascii;
    else if (found & ex_collate)
        flags |= op_condition::collate;
    if (in_if_value) flags |= op_condition::in_choose;
    code_link comparison = genop(op_compare);
    put_code(comparison, op_condition::flags, flags);
    add_pending(comparison);
}

static void emit_connective(int code) {
    // The operands are already inverted under NOT, so NOT (a = 1 AND b = 2) has to become an OR.
    if (level().expr_flags & ex_not) code = code == op_and ? op_or : op_and;
    code_link connective = genop(code);
    take_pending(connective, code == op_or);
    add_pending(connective);
}

// Emits the operation of a stacked operator. `next` is the operator that ends it.
static void emit_operator(word_id operator_word, word_id next) {
    using condition = op_condition;
    switch (operator_word) {
        case kw_equal: return emit_comparison(condition::equal);
        case kw_greater_sign: return emit_comparison(condition::greater);
        case kw_greater_equal: return emit_comparison(condition::greater | condition::equal);
        case kw_less_sign: return emit_comparison(condition::less);
        case kw_less_equal: return emit_comparison(condition::less | condition::equal);
        case kw_not_equal: return emit_comparison(condition::less | condition::greater);
        case kw_like: return emit_comparison(condition::equal | condition::like);
        // First half of BETWEEN. For n BETWEEN 1 AND 5 this tests n >= 1 and keeps n for n <= 5,
        // which op_word_between_and emits with the AND that joins them.
        case kw_between: return emit_comparison(condition::greater | condition::equal | condition::keep_left);
        case op_word_between_and:
            emit_comparison(condition::less | condition::equal);
            return emit_connective(op_and);
        case kw_in:
            return emit_comparison(condition::equal | (next == op_word_in_or ? condition::keep_left : 0));
        case kw_and: return emit_connective(op_and);
        case kw_or:
        case op_word_in_or: return emit_connective(op_or);
        case kw_star: genop(op_multiply); return;
        case kw_slash: genop(op_divide); return;
        case kw_plus: genop(op_add); return;
        case kw_minus: genop(op_subtract); return;
        case kw_percent: genop(op_remainder); return;
        case op_word_negate: genop(op_negate); return;
        // All that the NOT covered has been emitted by now, so the flag goes back to what it was
        // outside.
        case kw_not: return flip_level_flag(ex_not);
        default: abort_msg("Internal compiler error in putop", word);
    }
}

// Whether an arriving operator ends the stacked one. What stands before its operand ends nothing; NOT also
// stands between a value and its comparison and then ends the value, but never another NOT.
static bool ends(word_id arriving, word_id stacked) {
    if (stacked == kw_left_paren || arriving == kw_left_paren || arriving == op_word_negate) return false;
    if (arriving == kw_not) return getpri(stacked) < getpri(kw_not);
    // Equal numbers end too, which makes 9 - 2 - 1 mean (9 - 2) - 1. In 2 + 3 * 4 the star has 3
    // and doesn't end the plus with 4, so the product is emitted first.
    return getpri(stacked) <= getpri(arriving);
}

int putop(word_id operator_word) {
    if (getpri(operator_word) < 0) {
        outerr(ce_operator_invalid);
        nextstat();
        return 1;
    }
    while (top_operator > level().opsub && ends(operator_word, operators[top_operator]))
        emit_operator(operators[top_operator--], operator_word);
    if (operator_word == kw_right_paren) {
        if (top_operator > level().opsub && operators[top_operator] == kw_left_paren) {
            // Parentheses leave no operation behind, and the right one is never stacked.
            top_operator--;
            return 0;
        }
        outerr(ce_expression_invalid);
        nextstat();
        return 1;
    }
    if (top_operator + 1 >= static_cast<int>(operators.size())) {
        outerr(ce_expression_too_complex);
        nextstat();
        return 1;
    }
    operators[++top_operator] = operator_word;
    return 0;
}

int flushop() {
    procedure_level& chain = level();
    if (chain.expr_flags & ex_between) {
        err_msg("AND missing from BETWEEN test", word);
        chain.expr_flags &= ~ex_between;
    }
    // The end mark is stacked like an operator and must then be alone above the floor. In (n + 2
    // the open parenthesis still lies below it, so the expression is invalid.
    if (putop(end_of_expression) == 0 && top_operator == chain.opsub + 1) {
        if (chain.expr_flags & ex_not) abort_msg("Internal compiler error - invertion", word);
        top_operator = chain.opsub;
        // The last condition has no taker, so the field must not keep its waiting link.
        if (chain.proc_cond != 0) put_code(chain.proc_cond, op_condition::consumer, 0);
        return 0;
    }
    chain.expr_flags &= ~ex_not;
    top_operator = chain.opsub;
    outerr(ce_expression_invalid);
    return nextstat();
}
