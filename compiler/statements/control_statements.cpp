// IF, WHILE, REPEAT, FOR and SWITCH.
//
// A target names the operation behind which to go on, never the one to go to: it is always the latest
// operation of the chain at the time the target is known.
#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/expressions/expression_parts.h"
#include "compiler/statements/lock_levels.h"
#include "compiler/statements/statements.h"
#include "lib/values/value_format.h"

// Compiles the control statements into chains of operations. IF and SWITCH keep their branches in
// the chain they stand in, tied together by targets and jumps; the loops hang their condition and
// blocks as separate chains on one loop operation. Statements are read up to an end word, which
// stays the current word, so that the caller can look at it and then take it with close_block.
// Jumps out of finished branches are collected in a pending_jumps and get their common target when
// the end of the whole statement is reached.
void statements_until(std::initializer_list<word_id> ends) {
    for (;;) {
        getword();
        // A word that starts a unit ends the block too, so a missing END word is reported by
        // close_block instead of the next unit being read as statements.
        if (starts_unit()) return;
        for (word_id end : ends)
            if (wordid == end) return;
        proc_stat();
    }
}

// The statements go into a chain of their own, between startproc and endproc, for the caller to
// hang on a loop operation. no_path is cleared so that the way the block ended does not carry over
// to the code behind the loop.
code_link block_chain(std::initializer_list<word_id> ends) {
    startproc();
    statements_until(ends);
    compiling.no_path = false;
    return endproc();
}

// Tests the current word and reads no new one, so the statements must have been read up to it. On
// a mismatch the word is not consumed and a second call can test it again, as in dorepuntil when
// UNTIL is missing.
bool close_block(std::initializer_list<word_id> ends, std::string_view missing) {
    for (word_id end : ends) {
        if (wordid != end) continue;
        consume();
        return true;
    }
    err_msg(missing);
    return false;
}

bool skip_word(word_id optional) {
    if (getword() == optional) {
        consume();
        return true;
    }
    put_back();
    return false;
}

// Until settle() the target of a jump holds the jump added before it, which makes the list. With
// jumps A and B, A holds 0, B holds A and `last` is B. The jump is returned because an operation
// that goes on behind it lands in the next branch.
code_link pending_jumps::add() {
    code_link jump = genop(op_jump);
    put_code(jump, op_jump_operands::target, last);
    return last = jump;
}

void pending_jumps::settle() {
    const code_link target = level().procop;
    while (last != 0) {
        // Has to be read before the real target overwrites it, or the rest of the list would be
        // lost.
        const code_link next = get_code(last, op_jump_operands::target);
        put_code(last, op_jump_operands::target, target);
        last = next;
    }
}

// Unlike block_chain, this leaves the statements in the current chain, but gives them a lock level
// of their own.
void branch(std::initializer_list<word_id> ends) {
    new_lock_level();
    statements_until(ends);
    pop_lock_level();
    compiling.no_path = false;
}

static void compile_condition(code_link operation, be24_at place) {
    code_link chain;
    if (condition_chain(chain) == 0 && !skip_word(kw_right_paren)) return put_code(operation, place, chain);
    if (wordid == kw_right_paren) outerr(ce_expression_invalid);
    nextstat();
}

// ELSE and its statements, if it is the current word. `place` says where the operation goes on when no branch
// before was chosen: there, or behind them all.
static void else_branch(code_link operation, be24_at place, pending_jumps& jumps, word_id end) {
    if (wordid != kw_else) return put_code(operation, place, level().procop);
    consume();
    put_code(operation, place, jumps.add());
    gendeb(kw_else);
    branch({kw_end, end});
}

// --- IF ---

void doif() {
    conditional_code depth;
    pending_jumps jumps;
    code_link test = 0;
    word_id keyword = wordid;
    do {
        consume();
        // For IF a THEN x ELSE-IF b THEN y END-IF the chain is if(a), x, jump, if(b), y. When a is
        // false, the first test goes on behind the jump, at if(b). The second test gets its false
        // target from else_branch, and settle() sends the jump behind y, so x is not followed by
        // the second test.
        if (test != 0) put_code(test, op_if_operands::false_target, jumps.add());
        gendeb(keyword);
        test = genop(op_if);
        compile_condition(test, op_if_operands::condition);
        skip_word(kw_then);
        branch({kw_else_if, kw_else, kw_end, kw_end_if});
        depth.end_branch();
        keyword = wordid;
    } while (wordid == kw_else_if);
    else_branch(test, op_if_operands::false_target, jumps, kw_end_if);
    if (close_block({kw_end, kw_end_if}, "END-IF missing")) {
        jumps.settle();
        gendeb(kw_end_if);
    }
    clear_sub_lock_level(false);
}

// --- WHILE, REPEAT ---

void dowhile() {
    conditional_code depth(1);
    gendeb(kw_while);
    code_link loop = genop(op_while);
    compile_condition(loop, op_while_operands::condition);
    skip_word(kw_detail);
    put_code(loop, op_while_operands::body, block_chain({kw_end, kw_end_while}));
    close_block({kw_end, kw_end_while}, "END-WHILE missing");
    gendeb(kw_end_while);
}

void dorepuntil() {
    conditional_code depth(1);
    gendeb(kw_repeat);
    code_link loop = genop(op_repeat);
    // `before` is the block ahead of UNTIL, `after` the one behind its condition. The end words
    // are listed here as well, so a REPEAT without UNTIL stops at its END-REPEAT, is reported, and
    // still has that word taken by the last close_block.
    put_code(loop, op_repeat_operands::before, block_chain({kw_end, kw_end_repeat, kw_until}));
    depth.end_branch();
    if (close_block({kw_until}, "UNTIL missing")) {
        gendeb(kw_until);
        compile_condition(loop, op_repeat_operands::condition);
        skip_word(kw_detail);
        put_code(loop, op_repeat_operands::after, block_chain({kw_end, kw_end_repeat}));
    }
    close_block({kw_end, kw_end_repeat}, "END-REPEAT missing");
    gendeb(kw_end_repeat);
}

// --- FOR ---

static void push_target(code_link assignment) {
    push_field(get_code(assignment, op_set_operands::field), get_code(assignment, op_set_operands::object),
               get_code(assignment, op_set_operands::subscript));
}

static code_link limit_condition(code_link assignment, bool down) {
    startproc();
    push_target(assignment);
    const code_link field = get_code(assignment, op_set_operands::field);
    if (getexpr(get_code(field, field_rec::f_type)) == 0) flushop();
    if (shape.alpha()) outerr(ce_mixed_operands);
    check_moment(field, level().procstart);
    code_link comparison = genop(op_compare);
    // The loop goes on while this holds, so the limit is included: FOR n = 1 TO 3 tests n <= 3,
    // and FOR n = 3 DOWN TO 1 tests n >= 1.
    put_code(comparison, op_condition::flags,
             op_condition::equal | (down ? op_condition::greater : op_condition::less));
    const code_link condition = endproc();
    check_comparisons(condition);
    return condition;
}

// The target with the step added or subtracted.
static code_link next_value(code_link assignment, bool down) {
    startproc();
    push_target(assignment);
    putop(down ? kw_minus : kw_plus);
    // The parentheses keep a step with operators together: with n = 10, DOWN and STEP 2 + 1 the
    // next value is 10 - (2 + 1) = 7; without them it would be 10 - 2 + 1 = 9.
    putop(kw_left_paren);
    if (skip_word(kw_step)) {
        // DOWN alone sets the direction, so a negative step turns it round: DOWN with STEP -1
        // computes n - (-1) and counts up. Only a step that begins with a negative literal is
        // noticed here.
        if (peek_word() == w_number && word_num < 0)
            warn_msg("A negative STEP leads away from the limit", std::string(word));
        getexpr();
        if (shape.alpha()) outerr(ce_mixed_operands);
    } else {
        push_number_literal(1, small_number_desc);
    }
    putop(kw_right_paren);
    flushop();
    return endproc();
}

static code_link step_chain(code_link assignment, code_link value) {
    startproc();
    gendeb(kw_set);
    code_link step = genop(op_set);
    for (const be24_at target : {op_set_operands::field, op_set_operands::subscript, op_set_operands::object})
        put_code(step, target, get_code(assignment, target));
    put_code(step, op_set_operands::value, value);
    return endproc();
}

static std::vector<code_link> counting;  // the fields of the loops around

namespace {

// Keeps the field in `counting` just while the body is compiled, and takes it off on every way
// out. A copy would pop a second time.
struct counting_loop {
    explicit counting_loop(code_link field) { counting.push_back(field); }
    ~counting_loop() { counting.pop_back(); }
    counting_loop(const counting_loop&) = delete;
};

}  // namespace

void dofor() {
    const code_link assignment = doset(true);
    if (assignment == 0) {
        nextstat();
        return;
    }
    const code_link field = get_code(assignment, op_set_operands::field);
    // Looked up before this loop adds its own field, or it would find itself. A field with more
    // than one occurrence is left out, as the loops may count with different elements of it.
    if (get_code(field, field_rec::f_occurs) == 1 && std::ranges::count(counting, field) != 0)
        warn_msg("The loop around this one counts with the same field", name_of_field(field));
    const bool down = skip_word(kw_down);
    if (getword() != kw_to) {
        statement_fault(ce_syntax);
        return;
    }
    gendeb(kw_while);
    code_link loop = genop(op_while);
    put_code(loop, op_while_operands::condition, limit_condition(assignment, down));
    // STEP stands ahead of the statements in the source, so its value is compiled now and kept
    // until step_chain uses it behind the body.
    const code_link value = next_value(assignment, down);
    skip_word(kw_detail);
    conditional_code depth(1);
    {
        const counting_loop loop_of_field(field);
        put_code(loop, op_while_operands::body, block_chain({kw_end, kw_end_for}));
    }
    put_code(loop, op_while_operands::step, step_chain(assignment, value));
    close_block({kw_end, kw_end_for}, "END-FOR missing");
    gendeb(kw_end_for);
}

// --- SWITCH ---

namespace {

struct switch_value {
    bool alpha;
    code_link field;  // 0 when it is no single one
    column_type type;
    unsure about;
    // The literals met so far in this SWITCH. Two are the same only when both description and
    // bytes agree.
    std::set<std::pair<field_desc, std::string>> cases = {};
};

}  // namespace

static void fill_case_value(code_link value, switch_value& on) {
    auto store = [&](bool is_alpha, code_link literal, field_desc desc) {
        if (is_alpha != on.alpha)
            outerr(ce_case_value_not_compatible);
        else if (on.field != 0 && is_alpha)
            check_compared(on.field, word, op_condition::equal);
        else if (on.field != 0 && wordid == w_number)
            check_compared(on.field, word_num, op_condition::equal);
        const std::string bytes(reinterpret_cast<const char*>(code_at(literal)), bytesize(desc));
        if (!on.cases.emplace(desc, bytes).second) warn_msg("An earlier CASE has this value", word);
        put_code(value, case_value_rec::literal, literal);
        put_code(value, case_value_rec::desc, desc);
    };
    if (wordid == w_string) return store(true, putlit(word), word_desc);
    if (wordid == w_number || wordid == w_date || wordid == w_time) {
        if (wordid != w_number)
            check_moments(on.type, wordid == w_date ? column_type::date : column_type::time, word, on.about);
        const field_desc desc = literal_desc(word_desc);
        return store(false, put_number_bytes(word_num, desc), desc);
    }
    if (const std::int32_t mode = is_mode(word)) {
        std::uint8_t bytes[4];
        put_be32(bytes, mode);
        return store(false, putlit(const_bytes(bytes)), mode_desc(mode));
    }
    outerr(ce_literal_expected);
}

// The values of one CASE; the newest comes first. Some mode names are also words that end clauses elsewhere.
static void get_case_values(code_link case_operation, switch_value& on) {
    for (;;) {
        getword();
        if (ends_statement() || (is_clause_word() && is_mode(word) == 0)) break;
        code_link value = getbss(case_value_rec::size);
        prepend_record(code_at(case_operation, op_case_operands::values), case_value_rec::next, value);
        fill_case_value(value, on);
    }
    put_back();
}

static int compare_order() {
    switch (getword()) {
        case kw_ascii: return op_condition::ascii;
        case kw_collate: return op_condition::collate;
        default: put_back(); return 0;
    }
}

static code_link one_case(switch_value& on) {
    skip_word(kw_of);
    gendeb(kw_case);
    code_link operation = genop(op_case);
    get_case_values(operation, on);
    // Several values for one branch belong behind one CASE. In CASE 1 CASE 2 SET n = 5, the value
    // 1 has an empty branch and does not reach the SET.
    if (wordid == kw_case) {
        const reports_behind end;
        warn_msg("An empty CASE does nothing, and not what the next one does");
    }
    branch({kw_case, kw_else, kw_end, kw_end_switch});
    return operation;
}

void doswitch() {
    skip_word(kw_on);
    const int order = compare_order();
    conditional_code depth;
    gendeb(kw_switch);
    code_link operation = genop(op_switch);
    put_code(operation, op_switch_operands::mode, order);
    code_link value;
    if (value_chain(value) == 0 && shape.mixed()) outerr(ce_mixed_operands);
    put_code(operation, op_switch_operands::value, value);
    // A field is looked for only when the value is a single operation. For SWITCH n + 1 it stays
    // 0, and the checks of the case values against a field are skipped.
    const bool is_single = value != 0 && get_code(value, op_record::next) == 0;
    switch_value on{shape.alpha(), is_single ? pushed_field(value) : 0, shape.type, shape.about};

    pending_jumps jumps;
    std::uint8_t* const cases = code_at(operation, op_switch_operands::first_case);
    int all_cases = 0, with_break = 0;
    while (getword() == kw_case) {
        consume();
        // Ends the branch of the CASE before, so there is no jump ahead of the first one. It must
        // be in the chain before one_case() adds the next op_case.
        if (get_be24(cases) != 0) jumps.add();
        append_record(cases, op_case_operands::next_case, one_case(on));
        all_cases++;
        // Looked at before another jump is added, which would then be the latest operation. The
        // warning needs at least two cases that all end in BREAK; with three cases and two BREAKs
        // nothing is said.
        with_break += get_code(level().procop, op_record::code) == op_break;
        depth.end_branch();
    }
    if (all_cases > 1 && with_break == all_cases) warn_msg("BREAK leaves the loop around the SWITCH");
    else_branch(operation, op_switch_operands::no_case_target, jumps, kw_end_switch);
    if (close_block({kw_end, kw_end_switch}, "END-SWITCH missing")) {
        jumps.settle();
        gendeb(kw_end_switch);
    }
    clear_sub_lock_level(false);
}
