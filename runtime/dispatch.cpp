// The interpreter's loop. Operations are decoded in place; each case is a few lines, and whatever a statement
// does stands in its own routine. Nothing here allocates, and no case needs cleaning up when an error report
// leaves through it.
#include "runtime/dispatch.h"

#include <sys/resource.h>

#include <algorithm>
#include <cstring>

#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"
#include "runtime/control_flow.h"
#include "runtime/debugger/debugger.h"
#include "runtime/expressions.h"
#include "runtime/field_addressing.h"
#include "runtime/field_values.h"
#include "runtime/program/errors.h"
#include "runtime/program/procedures.h"
#include "runtime/program/signals.h"
#include "runtime/program/table_access.h"
#include "runtime/statements/statement_operations.h"
#include "runtime/statements/statements.h"

// --- SET ---

// A field of the same form is copied as it is.
static bool copied_directly(const std::uint8_t* value, const std::uint8_t* target, std::uint8_t* to) {
    if (link_in(value, op_record::next) != 0 || get(value, op_record::code) != op_push_field) return false;
    const op_link link = link_in(value, op_push_field_operands::field);
    const std::uint8_t* const source = table_at(link);
    if (get(source, field_rec::f_desc) != get(target, field_rec::f_desc) ||
        get(source, field_rec::f_type) != get(target, field_rec::f_type))
        return false;
    const std::uint8_t* const from =
        addressed(source, link, link_in(value, op_push_field_operands::subscript),
                  link_in(value, op_push_field_operands::object));
    std::memmove(to, from, get(target, field_rec::f_size));
    return true;
}

static void store_number(double number, const std::uint8_t* target, std::uint8_t* to) {
    const field_desc desc = get(target, field_rec::f_desc);
    if (desc & fd_binary) return store_binary(number, desc, to);
    if (!is_numeric(desc)) operror();
    store_val(number, desc, to);
}

// The value has been calculated as far as that was simple.
[[gnu::noinline]] static void assign_any(const std::uint8_t* op, calculation begun) {
    const op_link field = link_in(op, op_set_operands::field), object = link_in(op, op_set_operands::object);
    const std::uint8_t* const target = table_at(field);
    const std::uint8_t* const value = table_at(link_in(op, op_set_operands::value));
    std::uint8_t* const to = addressed(target, field, link_in(op, op_set_operands::subscript), object);
    const std::int16_t element = curr_sub;
    if (!copied_directly(value, target, to)) {
        const chain_result result = finish_chain(value, begun.rest == value ? calculate(value) : begun);
        if (result.in_hand)
            store_number(result.number, target, to);
        else
            store(to, get(target, field_rec::f_desc), static_cast<char>(get(target, field_rec::f_type)));
    }
    curr_sub = element;
    join_field(field, object);
}

// Most assignments store a calculated number in a field whose place follows from its record alone.
static void assign(const std::uint8_t* op) {
    const std::uint8_t* const value =
        follow(link_in(op, op_set_operands::value), op + op_kinds[op_set].length);
    if (link_in(value, op_record::next) == 0) return assign_any(op, {value, 0});
    const calculation result = calculate(value);
    const op_link field = link_in(op, op_set_operands::field);
    const std::uint8_t* const target = table_at(field);
    const field_desc desc = get(target, field_rec::f_desc);
    if (result.rest || sp >= 0 || has_link(op, op_set_operands::subscript) ||
        has_link(op, op_set_operands::object) || is_local(target) || !(desc & fd_binary))
        return assign_any(op, result);
    store_binary(result.value, desc, dhead + link_in(target, field_rec::f_addr));
    curr_sub = 0;
    if (has_link(target, field_rec::f_join)) join_field(field, 0);
}

static void assign_all(const std::uint8_t* op) {
    const op_link field = link_in(op, op_set_operands::field), object = link_in(op, op_set_operands::object);
    proc(link_in(op, op_set_operands::value));
    std::uint8_t* const first = field_addr(nullptr, field, 0, object);
    const int size = element_size(field), count = element_count(field);
    store(first, descriptor(field), type_letter(field));  // once: the value may be a part of the array
    for (int element = 0; element < count; ++element) {
        curr_sub = static_cast<std::int16_t>(element);
        std::memmove(first + element * size, first, static_cast<std::size_t>(size));
        join_field(field, object);
    }
    curr_sub = 0;
}

// The step of a FOR loop. False when the field can't hold the next value: the loop then ends and the field
// keeps its last one, instead of counting on from a value that was cut.
static bool step_held(const std::uint8_t* op) {
    const op_link field = link_in(op, op_set_operands::field), object = link_in(op, op_set_operands::object);
    const std::uint8_t* const target = table_at(field);
    std::uint8_t* const to = addressed(target, field, link_in(op, op_set_operands::subscript), object);
    const std::int16_t element = curr_sub;
    const chain_result next = evaluate_chain(link_in(op, op_set_operands::value));
    if (!next.in_hand && (sp != 0 || !is_numeric(st_desc[0]))) operror();
    const double number = next.in_hand ? next.number : stack[0].number;
    sp = -1;
    if (!can_hold(get(target, field_rec::f_desc), number)) return false;
    store_number(number, target, to);
    curr_sub = element;
    if (has_link(target, field_rec::f_join)) join_field(field, object);
    return true;
}

static bool next_step(op_link chain) {
    for (op_link link = chain; link != 0;) {
        const std::uint8_t* const op = table_at(link);
        if (get(op, op_record::code) == op_marker)
            pass_marker(op);
        else if (!step_held(op))
            return false;
        link = link_in(op, op_record::next);
    }
    return true;
}

// --- loops ---

[[gnu::noinline]] static bool finish_condition(const std::uint8_t* op, calculation begun, const char* fault) {
    const chain_result result = finish_chain(op, begun);
    if (result.in_hand) return result.number != 0;
    if (sp != 0) miscerror("%s", fault);
    sp = -1;
    return stack[0].number != 0;
}

// A condition leaves one value.
static inline bool is_true(const std::uint8_t* op, const char* fault) {
    const calculation result = calculate(op);
    if (!result.rest && sp < 0) return result.value != 0;
    return finish_condition(op, result, fault);
}

// What a loop does after its body: go on, end, or hand the result up.
enum class after_body { next_turn, leave_loop, return_result };
static after_body act_on(int result) {
    if (result == walk_ended) return after_body::next_turn;
    if (result == backed_out) return after_body::return_result;
    switch (operation_code(result)) {
        case op_break: return after_body::leave_loop;
        case op_continue: return after_body::next_turn;
        default: return after_body::return_result;
    }
}

static int while_loop(const std::uint8_t* op) {
    const op_link condition = link_in(op, op_while_operands::condition),
                  body = link_in(op, op_while_operands::body);
    const op_link step = link_in(op, op_while_operands::step);
    while (is_true(table_at(condition), "Internal op table error for WHILE")) {
        serve_run_signals();
        const int result = proc_group(scr->routine, body, 0);
        const after_body what = act_on(result);
        if (what == after_body::return_result) return result;
        if (what == after_body::leave_loop || !next_step(step)) break;
    }
    return walk_ended;
}

// REPEAT: CONTINUE runs the body again without a look at the condition.
static int repeat_loop(const std::uint8_t* op) {
    const op_link condition = link_in(op, op_repeat_operands::condition);
    for (;;) {
        serve_run_signals();
        int result = proc_group(scr->routine, link_in(op, op_repeat_operands::before), 0);
        if (result == walk_ended) {
            if (is_true(table_at(condition), "Internal op table error for UNTIL")) return walk_ended;
            result = proc_group(scr->routine, link_in(op, op_repeat_operands::after), 0);
        }
        const after_body what = act_on(result);
        if (what == after_body::return_result) return result;
        if (what == after_body::leave_loop) return walk_ended;
    }
}

// --- the walk ---

static bool in_entry_mode() {
    return (scr->mode_flags() & mode_rec::entry) != 0;
}

static void note_exit_value(const std::uint8_t* op) {
    const op_link value = link_in(op, op_exit_operands::value);
    scr->status = static_cast<std::int16_t>(value ? get_nexpr(value, -1) : -1);
}

// Routines that call each other without end, and chains of a damaged table that contain themselves, are
// stopped while the process's stack still has room for the report.
static std::uintptr_t find_stack_floor() {
    constexpr std::size_t megabyte = 1 << 20, most = 64 * megabyte;
    rlimit limit{};
    getrlimit(RLIMIT_STACK, &limit);
    const std::size_t size = std::min<std::size_t>(limit.rlim_cur, most);
    const auto top = reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0));
    return top - size + std::min(size / 2, megabyte);
}
static const std::uintptr_t stack_floor = find_stack_floor();

[[noreturn, gnu::noinline]] static void too_deep() {
    miscerror("Procedures call each other without end");
}

int proc(op_link start) {
    if (start == 0) return walk_ended;
    if (reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)) < stack_floor) [[unlikely]]
        too_deep();
    serve_run_signals();
    const std::uint8_t* op = table_at(start);
    while (op) {
        const int code = get(op, op_record::code);
        int result = walk_ended;  // of a loop
        switch (code) {
            case op_none:
            case op_no_operation:
            case op_unused_89:
            case op_unused_90:
            case op_unused_91:
            case op_unused_92: break;

            case op_set:
                assign(op);
                op = next_of(op, op_kinds[op_set].length);
                continue;
            case op_set_array: assign_all(op); break;
            case op_if:
                if (is_true(follow(link_in(op, op_if_operands::condition), op + op_kinds[op_if].length),
                            "Internal error in op table for IF")) {
                    op = next_of(op, op_kinds[op_if].length);
                    continue;
                }
                op = table_at(link_in(op, op_if_operands::false_target));
                break;
            case op_jump: op = table_at(link_in(op, op_jump_operands::target)); break;
            case op_switch: op = table_at(switch_case(op)); break;
            case op_while: result = while_loop(op); break;
            case op_repeat: result = repeat_loop(op); break;
            case op_extract: result = extract(get(op, op_extract_operands::record)); break;
            case op_select:
                result = select_loop(get(op, op_select_operands::select), get(op, op_select_operands::detail),
                                     get(op, op_select_operands::before), get(op, op_select_operands::after));
                break;

            case op_break:
            case op_continue:
            case op_accept:
            case op_option:
            case op_confirm:
            case op_back_to_detail:
            case op_check_box:
            case op_radio_button: return static_cast<int>(op - head);
            case op_exit: note_exit_value(op); return static_cast<int>(op - head);
            case op_continue_entry:
                if (in_entry_mode()) return static_cast<int>(op - head);
                break;

            case op_do:
            case op_do_with:
                if (!call_routine(op, code == op_do_with)) return walk_ended;
                break;
            case op_marker: pass_marker(op); break;

            default:
                if (const std::uint8_t* const rest = evaluate(op); rest != op) {
                    op = rest;
                    continue;
                }
                // A wait that a signal cut short has had no answer: nothing behind it may run.
                serve_run_signals();
                op = run_statement(op);
                serve_run_signals();
        }
        if (result != walk_ended) [[unlikely]]
            return result;
        const op_link next = link_in(op, op_record::next);
        op = next ? table_at(next) : nullptr;
    }
    return walk_ended;
}
