/*
 * Walks chains of compiled operations, each of which works on the shared value stack with `sp` as
 * its top entry. start_evaluator() must run first: it stores the callbacks through which fields,
 * aggregates and a program's own operations are reached. Comparisons, AND and OR go through
 * skip_op(), which lets the walk pass over whatever a result has already decided. evaluate(),
 * number_of() and chain_holds() start from an empty stack, while run_chain() adds to what is there
 * and can therefore be nested. A division by zero travels on as a NaN.
 */
#include "enquiry/common/evaluator.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "compiler/parser.h"
#include "compiler/select/select_policy.h"
#include "enquiry/common/result_size.h"
#include "lib/program_hooks.h"
#include "lib/values/dates.h"
#include "lib/values/value_stack.h"

// Its push_field and push_aggregate are called without a test, so a program whose chains hold such
// operations must supply them.
static program_values program;
static function_set enquiry_functions;

static void unknown_function(int code) {
    format_message2("Internal error - Function unknown (code = %d)", code);
    tidy_up(-1);
}

void start_evaluator(const operand_supplier& operands, const program_values& values) {
    // Static because select_rules keeps its address after the return. The operands are also kept
    // by address and must outlive their use; `values` is copied.
    static select_policy rules = program_selects;
    rules.program_values = false;
    rules.has_function = [](int code) -> bool { return enquiry_functions[code]; };
    select_rules = &rules;
    supplied_operands = &operands;
    begin_table();

    program = values;
    enquiry_functions = calculating_functions;
    // This must follow the copy above, which would overwrite it. Line and page number exist only
    // for a program that supplies a report.
    enquiry_functions[fn_line_no] = enquiry_functions[fn_page_no] = values.report != nullptr;
    fn_hooks.allowed = &enquiry_functions;
    fn_hooks.hides_secrets = true;  // another user may have written the enquiry, and may read the list
    fn_hooks.unknown_function = unknown_function;
    if (values.field) fn_hooks.get_fld_info = values.field;
    if (values.report) fn_hooks.report = values.report;
}

// A true result decides every OR that takes it, a false one every AND.
code_link skip_op(code_link condition, bool truth) {
    for (;;) {
        const bool taken_by_or = get_code(condition, op_condition::flags) & op_condition::taken_by_or;
        const code_link consumer = get_code(condition, op_condition::consumer);
        // When the result decides its consumer, the consumer has the same result, and the question
        // is put again one level up. In (A OR B) AND C, a true A decides the OR but not the AND,
        // so B is skipped and C is still tested. A consumer of 0 is the top of the condition.
        if (taken_by_or != truth || consumer == 0) return condition;
        condition = consumer;
    }
}

static void push_literal(code_link op) {
    const field_desc desc = get_code(op, op_literal_operands::desc);
    pushfld(code_at(get_code(op, op_literal_operands::literal)), desc,
            is_numeric(desc) ? column_type::numeric : column_type::alpha);
}

// What is divided by zero is no number: it shows as question marks, so does each sum that it goes into, and
// no comparison with it is true.
template <void (&operation)()>
static void divide_or_mark() {
    // The divisor is looked at first because the operation replaces both operands by its result.
    // It is still carried out, so that the stack shrinks as usual.
    const bool by_zero = sp > 0 && exact_zero(stack[sp].number) == 0;
    operation();
    if (by_zero) stack[sp].number = std::numeric_limits<double>::quiet_NaN();
}

static bool is_unknown(int entry) {
    // The entry may be -1, when a caller asks for the one below a single value.
    return entry >= 0 && is_numeric(st_desc[entry]) && std::isnan(stack[entry].number);
}

void push_column(const std::uint8_t* value, field_desc desc, column_type type) {
    pushfld(value, desc, type);
    // The column's own description replaces the one on the stack, so that compared_number() can
    // take its decimals into account.
    if (is_numeric(desc) && desc & fd_rounded) st_desc[sp] = desc;
}

double compared_number(int entry) {
    return compared_amount(stack[entry].number, st_desc[entry]);
}

bool numbers_stand(double a, int outcomes, double b) {
    return !std::isunordered(a, b) && counts_as_true(cmp(a, b), outcomes);
}

static bool compare_known(std::uint16_t flags) {
    constexpr std::uint16_t any_outcome = cmp_equal | cmp_greater | cmp_less;
    // With all three outcomes removed there is none left to accept, so a test for less or greater
    // fails just as one for equal does.
    if (is_unknown(sp) || is_unknown(sp - 1)) flags &= ~any_outcome;
    for (int entry = std::max(sp - 1, 0); entry <= sp; ++entry)
        if (is_numeric(st_desc[entry])) stack[entry].number = compared_number(entry);
    return compare(flags) != 0;
}

// Neither has what a function makes of it a number: the month of no date would be January.
static void call_function(int function, int arguments) {
    bool has_unknown = false;
    // The arguments are the top entries and must be examined before the call puts its result in
    // their place. They also lose the mark that push_column() left.
    for (int entry = sp - arguments + 1; entry <= sp; ++entry) {
        has_unknown |= is_unknown(entry);
        if (is_numeric(st_desc[entry])) st_desc[entry] &= ~fd_rounded;
    }
    pushfunction(function, arguments);
    // Only a numeric result can carry the NaN; a text result stays as the function made it.
    if (has_unknown && is_numeric(st_desc[sp])) stack[sp].number = std::numeric_limits<double>::quiet_NaN();
}

static void run_operations(code_link chain, code_link end, std::span<const chain_part> fulfilled) {
    // The step to the next operation comes after each case, so a case that jumps sets `op` to the
    // last operation to pass over, not to the one to run next.
    for (code_link op = chain; op != end; op = get_code(op, op_record::next)) {
        if (const auto part = std::ranges::find(fulfilled, op, &chain_part::first); part != fulfilled.end()) {
            // The part counts as a comparison that was true: its operations are left out, a 1
            // stands for its result, and skip_op() goes on from its last operation.
            sp = -1;
            push_number(1);
            op = skip_op(part->end, true);
            continue;
        }
        switch (get_code(op, op_record::code)) {
            case op_compare: op = skip_op(op, compare_known(get_code(op, op_condition::flags))); break;
            case op_and: op = skip_op(op, true); break;  // reached only when nothing before it has decided
            case op_or: op = skip_op(op, false); break;
            case op_multiply: mul(); break;
            case op_divide: divide_or_mark<divide>(); break;
            case op_add: add(); break;
            case op_subtract: sub(); break;
            case op_remainder: divide_or_mark<rem>(); break;
            case op_negate: neg(); break;
            case op_push_literal:
            case op_push_field_ref: push_literal(op); break;
            case op_push_field:
                program.push_field(get_code(op, op_push_field_operands::field),
                                   get_code(op, op_push_field_operands::subscript));
                break;
            case op_push_aggregate:
                program.push_aggregate(get_code(op, op_aggregate_operands::aggregate));
                break;
            // The argument's chain runs on the same stack and leaves its value there for the
            // function that follows.
            case op_argument: run_chain(get_code(op, op_argument_operands::chain)); break;
            case op_function:
                call_function(get_code(op, op_function_operands::function),
                              get_code(op, op_function_operands::arguments));
                break;
            default:
                if (!program.own_operation) operror();
                op = program.own_operation(op);
        }
    }
}

void run_chain(code_link chain, code_link end) {
    run_operations(chain, end, {});
}

void evaluate(code_link chain) {
    sp = -1;
    run_chain(chain);
    // Anything but exactly one entry means that the chain and the stack don't agree.
    if (sp != 0) operror();
}

double number_of(code_link chain) {
    evaluate(chain);
    return stack[sp--].number;
}

bool chain_holds(code_link condition) {
    // A NaN is not above 0, so an unknown number makes the condition false; a test for unequal to
    // 0 would let it pass.
    return std::fabs(number_of(condition)) > 0;
}

bool chain_holds(code_link condition, std::span<const chain_part> fulfilled) {
    sp = -1;
    run_operations(condition, 0, fulfilled);
    if (sp != 0) operror();
    return std::fabs(stack[sp--].number) > 0;
}

long subscript_value(code_link chain) {
    // Not evaluate(), which would empty the stack and lose the operands that are waiting below the
    // subscript.
    run_chain(chain);
    return double2long(stack[sp--].number);
}

std::optional<stack_operation> assignment_operation(word_id id) {
    switch (id) {
        case kw_equal:
        // The optional holds a null pointer here, so a caller must test the optional first and
        // then the operation.
        case kw_to: return stack_operation{};
        case kw_plus_assign: return add;
        case kw_minus_assign: return sub;
        case kw_star_assign: return mul;
        // The same marking as in a chain, so dividing by zero in an assignment also gives a NaN.
        case kw_slash_assign: return divide_or_mark<divide>;
        case kw_percent_assign: return divide_or_mark<rem>;
        default: return std::nullopt;
    }
}

bool is_only(code_link chain, op_code code) {
    return chain != 0 && get_code(chain, op_record::code) == code && get_code(chain, op_record::next) == 0;
}
