// The interpreter's loop. Each statement is translated when the walk first comes to it, so a program pays
// only for what it runs. Each case is a few lines, and whatever a statement does stands in its own routine.
// No case needs cleaning up when an error report leaves through it.
#include "runtime/dispatch.h"

#include <sys/resource.h>

#include <algorithm>

#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"
#include "runtime/assignments.h"
#include "runtime/control_flow.h"
#include "runtime/debugger/debugger.h"
#include "runtime/expressions.h"
#include "runtime/program/errors.h"
#include "runtime/program/procedures.h"
#include "runtime/program/signals.h"
#include "runtime/statement_cache.h"
#include "runtime/statements/loop_result.h"
#include "runtime/statements/statement_operations.h"
#include "runtime/statements/statements.h"

// --- translated statements ---

static op_link behind(op_link target) {
    return table_get(target, op_record::next);
}

static translated translate_statement(op_link link) {
    translated made;
    const std::uint8_t* const op = made.op = table_at(link);
    made.code = get(op, op_record::code);
    made.next_link = behind(link);
    switch (made.code) {
        case op_set:
        case op_set_array: made.set = translate_assignment(op); break;
        case op_if:
            made.condition = translate_chain(get(op, op_if_operands::condition));
            made.branch_link = behind(get(op, op_if_operands::false_target));
            break;
        case op_jump: made.branch_link = behind(get(op, op_jump_operands::target)); break;
        case op_while:
            made.condition = translate_chain(get(op, op_while_operands::condition));
            made.branch_link = get(op, op_while_operands::step);
            break;
        case op_repeat: made.condition = translate_chain(get(op, op_repeat_operands::condition)); break;
        default: break;
    }
    return made;
}

// Null for the link that ends a chain.
static inline translated* statement_at(op_link link) {
    return link ? &statements_so_far().operations.at(link, translate_statement) : nullptr;
}

// A chain of a damaged table may run in a circle. One of its links leads backwards then: those are never
// remembered, and signals are served at them.
[[gnu::noinline]] static translated* find_successor(const translated& from, op_link link,
                                                    translated*& known) {
    if (head + link > from.op) return known = statement_at(link);
    serve_run_signals();
    return statement_at(link);
}

static inline translated* successor(const translated& from, op_link link, translated*& known) {
    if (known || link == 0) [[likely]]
        return known;
    return find_successor(from, link, known);
}

static inline translated* next_of(translated& from) {
    return successor(from, from.next_link, from.next);
}

static inline translated* branch_of(translated& from) {
    return successor(from, from.branch_link, from.branch);
}

// Goes on behind an operation that a statement's routine has chosen.
static translated* next_behind(translated& from, const std::uint8_t* op) {
    if (op == from.op) return next_of(from);
    translated* unknown = nullptr;
    return successor(from, get(op, op_record::next), unknown);
}

// --- loops ---

// A condition leaves one value.
[[gnu::always_inline]] static inline bool is_true(const formula& condition, const char* fault) {
    if (condition.only_compares) [[likely]] {
        const operand& left = condition.steps[0].with;
        const formula_step& test = condition.steps[1];
        return test.what == action::compare ? holds(load_number(left), test) : holds(load_text(left), test);
    }
    const double number = run_steps(condition);
    if (condition.ends_in_hand) push_number(number);
    if (sp != 0) miscerror("%s", fault);
    sp = -1;
    return stack[0].number != 0;
}

// False when a FOR loop's field can't count any further.
[[gnu::always_inline]] static inline bool count_on(translated& loop) {
    for (translated* at = branch_of(loop); at; at = next_of(*at)) {
        if (at->code == op_marker)
            pass_marker(at->op);
        else if (at->code != op_set)
            operror();
        else if (!assign_if_held(at->set))
            return false;
    }
    return true;
}

namespace {

// A loop may wait for a value that nobody gives: where its fields are only shown, are closed, or take their
// defaults behind the finish key. Each pass then does what the one before has done, and its condition looks
// at the same values. A few such passes may have their sense, where statements count or add.
class shown_pass {
  public:
    shown_pass() : frame(scr), outer(std::exchange(scr->shown_in_pass, &shown)) {}
    ~shown_pass() { frame->shown_in_pass = outer; }
    shown_pass(const shown_pass&) = delete;
    shown_pass& operator=(const shown_pass&) = delete;

    bool waits_for_nobody(const formula& condition) {
        if (shown.empty()) [[likely]]
            return false;
        for (const formula_step& step : condition.steps)
            if (step.with.field != 0) shown.append(text_view(address_of(step.with), step.with.size));
        repeated = shown == before ? repeated + 1 : 0;
        before = std::exchange(shown, {});
        if (repeated == 0) return false;
        if (!(frame->flags & frame_finishing)) return repeated == too_often;
        frame->flags &= ~frame_finishing;  // so he is asked
        return false;
    }

  private:
    static constexpr int too_often = 200;
    scr_frame* const frame;
    std::string* const outer;
    std::string shown, before;
    int repeated = 0;
};

}  // namespace

static walk_stop while_loop(translated& loop) {
    const op_link body = get(loop.op, op_while_operands::body);
    shown_pass pass;
    while (is_true(loop.condition, "Internal op table error for WHILE")) {
        serve_run_signals();
        const walk_stop result = proc_group(scr->routine, body, 0);
        const loop_step step = step_after(result);
        if (stops_loops(step)) return result;
        if (step == loop_step::end || !count_on(loop) || pass.waits_for_nobody(loop.condition)) break;
    }
    return walk_ended;
}

// REPEAT: CONTINUE runs the body again without a look at the condition.
static walk_stop repeat_loop(const translated& loop) {
    shown_pass pass;
    for (;;) {
        serve_run_signals();
        walk_stop result = proc_group(scr->routine, get(loop.op, op_repeat_operands::before), 0);
        if (result == walk_ended) {
            if (is_true(loop.condition, "Internal op table error for UNTIL")) return walk_ended;
            result = proc_group(scr->routine, get(loop.op, op_repeat_operands::after), 0);
        }
        const loop_step step = step_after(result);
        if (stops_loops(step)) return result;
        if (step == loop_step::end || pass.waits_for_nobody(loop.condition)) return walk_ended;
    }
}

// --- the walk ---

static bool in_entry_mode() {
    return (scr->mode_flags() & mode_rec::entry) != 0;
}

static void note_exit_value(const std::uint8_t* op) {
    const op_link value = get(op, op_exit_operands::value);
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
const std::uintptr_t stack_floor = find_stack_floor();

[[noreturn, gnu::noinline]] static void too_deep() {
    miscerror("Procedures call each other without end");
}

// These two return where the walk goes on.
static translated* run_expression(const translated& first) {
    const std::uint8_t* const rest = evaluate(first.op);
    translated* unknown = nullptr;
    return rest ? successor(first, static_cast<op_link>(rest - head), unknown) : nullptr;
}

static translated* run_other(translated& statement) {
    // A wait that a signal cut short has had no answer: nothing behind it may run.
    serve_run_signals();
    const std::uint8_t* const last = run_statement(statement.op);
    serve_run_signals();
    return next_behind(statement, last);
}

walk_stop proc(op_link start) {
    if (start == 0) return walk_ended;
    if (reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)) < stack_floor) [[unlikely]]
        too_deep();
    serve_run_signals();
    translated* at = statement_at(start);
    while (at) {
        const std::uint8_t* const op = at->op;
        walk_stop result;  // of a loop
        // Most statements are one of these two.
        if (at->code == op_set) [[likely]] {
            assign(at->set);
            at = next_of(*at);
            continue;
        }
        if (at->code == op_if) [[likely]] {
            at = is_true(at->condition, "Internal error in op table for IF") ? next_of(*at) : branch_of(*at);
            continue;
        }
        switch (at->code) {
            case op_none:
            case op_no_operation:
            case op_unused_89:
            case op_unused_90:
            case op_unused_91:
            case op_unused_92: break;

            case op_set_array: assign_all(at->set); break;
            case op_jump: at = branch_of(*at); continue;
            case op_switch: at = next_behind(*at, table_at(switch_case(op))); continue;
            case op_while: result = while_loop(*at); break;
            case op_repeat: result = repeat_loop(*at); break;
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
            case op_radio_button: return walk_stop(static_cast<op_link>(op - head));
            case op_exit: note_exit_value(op); return walk_stop(static_cast<op_link>(op - head));
            case op_continue_entry:
                if (in_entry_mode()) return walk_stop(static_cast<op_link>(op - head));
                break;

            case op_do:
            case op_do_with:
                if (!call_routine(op, at->code == op_do_with)) return walk_ended;
                break;
            case op_marker: pass_marker(op); break;

            default: at = is_expression(at->code) ? run_expression(*at) : run_other(*at); continue;
        }
        if (result) [[unlikely]]
            return result;
        at = next_of(*at);
    }
    return walk_ended;
}
