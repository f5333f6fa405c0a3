// DO: calls of the program's own routines and of those in component libraries. The first call of a routine
// that is still to be defined notes what it passes; later calls and the definition are compared with that.
#include "compiler/statements/calls.h"

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expression_parts.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/screens.h"
#include "compiler/statements/statements.h"

// --- arguments ---

// A whole array is a field that stands without a subscript.
static bool is_whole_field(code_link chain) {
    // True only for a chain of exactly one operation, a field push without a subscript. In list +
    // 1 more operations follow, so it doesn't count as whole.
    return chain != 0 && get_code(chain, op_record::next) == 0 &&
           get_code(chain, op_record::code) == op_push_field &&
           get_code(chain, op_push_field_operands::subscript) == 0;
}

// Compiles one value and notes its type and number of occurrences. The two flags around
// value_chain let an array stand without a subscript and tell whether one did.
bool read_argument(call_argument& argument) {
    allow_all_sub = true;
    have_all_sub = false;
    const bool failed = value_chain(argument.chain) != 0;
    // Copied before the flags are cleared, and cleared before the failure is handled, so that an
    // error leaves no permission behind for the next subscript.
    const bool whole_array = have_all_sub;
    allow_all_sub = have_all_sub = false;
    if (failed) {
        clause_fault(ce_alpha_expression_required);
        return false;
    }
    argument.numeric = !shape.alpha();
    if (!whole_array) return true;
    // For a field with OCCURS 3, `list` alone gives occurs 3. `list + 1` is an error, but the
    // result is still true, so the arguments behind it are checked as well.
    if (is_whole_field(argument.chain))
        argument.occurs =
            get_code(get_code(argument.chain, op_push_field_operands::field), field_rec::f_occurs);
    else
        outerr(ce_array_parameter_invalid);
    return true;
}

// Makes the record that says where a result goes, and describes the field as an argument so that
// match_argument can compare results and parameters in the same way.
bool read_result_field(code_link& entry, call_argument& as_argument) {
    const code_link field = wordid == w_name ? get_fld(word) : 0;
    if (field == 0) {
        statement_fault(ce_field_name_expected);
        return false;
    }
    const int occurs = get_code(field, field_rec::f_occurs);
    entry = getbss(returning_rec::size);
    put_code(entry, returning_rec::field, field);
    allow_all_sub = true;
    have_all_sub = false;
    put_code(entry, returning_rec::subscript, subscript(occurs));
    as_argument.numeric = is_numeric(get_code(field, field_rec::f_desc));
    // Without a subscript the whole array takes the result; with one it is a single element, which
    // counts as 1 however large the array is.
    as_argument.occurs = have_all_sub ? occurs : 1;
    allow_all_sub = have_all_sub = false;
    return true;
}

// --- comparing them with what the routine declares ---

namespace {

// The place in a routine's list that a call has reached. The `field` of an entry has two meanings:
// the link of a declared field if `defined`, otherwise 1 or 0 for numeric or not, as note_argument
// stores it.
struct declared_list {
    code_link routine;
    be24_at head;
    bool defined;  // the routine's own fields, not what another call passed
    // True if neither a definition nor an earlier call has set up the list, so this call writes it
    // instead of being compared.
    bool first_call = false;
    code_link next = 0;  // what the next argument must match
};

}  // namespace

// A routine has no kind bits in its flags until it is defined, which is how a mere mention is told
// from a definition. `known` must date from before this call entered the name.
static declared_list declared(code_link routine, bool known, be24_at head) {
    const bool defined = (get_code(routine, screen_rec::s_flags) & screen_rec::kind) != 0;
    declared_list list{.routine = routine, .head = head, .defined = defined};
    list.next = get_code(routine, head);
    list.first_call = !defined && !known;
    return list;
}

// A call that takes more results than those before it is as good as they are.
static bool may_note(const declared_list& list) {
    // If the first call takes no result and the second takes one, the second adds it to the list.
    // Parameters have no such freedom: a later call with more of them is a mismatch.
    return list.first_call || (!list.defined && list.head.at == screen_rec::s_returns.at);
}

static void note_argument(const declared_list& list, const call_argument& argument) {
    const code_link entry = getbss(param_rec::size);
    put_code(entry, param_rec::field, argument.numeric);
    put_code(entry, param_rec::occurs, argument.occurs);
    append_record(code_at(list.routine, list.head), param_rec::next, entry);
}

// False when the routine has no such argument, which skips the statement.
static bool match_argument(declared_list& list, const call_argument& argument) {
    // Noting an argument leaves `next` at 0, so every further argument of the same call comes
    // through here too and is appended behind it.
    if (list.next == 0 && may_note(list)) {
        note_argument(list, argument);
        return true;
    }
    if (list.next == 0) {
        statement_fault(ce_parameter_list_mismatch);
        return false;
    }
    const code_link entry = list.next;
    // Moves on before the comparison, so a wrong argument doesn't shift those behind it.
    list.next = get_code(entry, param_rec::next);
    const std::uint32_t field = get_code(entry, param_rec::field);
    const bool numeric = list.defined ? is_numeric(get_code(field, field_rec::f_desc)) : field != 0;
    const int occurs =
        list.defined ? get_code(field, field_rec::f_occurs) : get_code(entry, param_rec::occurs);
    // An argument gets one message at most, and the type goes first. A wrong type or size still
    // returns true, so the rest of the list is compared.
    if (numeric != argument.numeric)
        outerr(ce_parameter_types_wrong);
    else if (occurs != argument.occurs)
        outerr(ce_parameter_occurrences_differ);
    return true;
}

// --- the values themselves ---

namespace {

// An argument, or a field that takes a result, as the source has it: the routine may be defined further on.
struct passed_value {
    // An argument has its chain and a target of 0; a result has a target and a chain of 0. The
    // checks tell them apart by `target`.
    code_link routine, chain, target;
    // Counted from 0, separately for parameters and for results.
    std::size_t position;
    std::string text, source;
    int line;
    // A copy, because the shared `shape` is overwritten by the next expression.
    value_shape shape;
};

}  // namespace

// Collected over all calls until reset_passed_values empties it. Its links belong to the program
// being compiled, so it has to be emptied before another one.
static std::vector<passed_value> passed_values;

void reset_passed_values() {
    passed_values.clear();
}

// Must be called before another value is compiled, since it takes the current shape, line and last
// word as those of this argument.
static void note_value(code_link routine, code_link chain, code_link target, std::size_t position) {
    const reports_behind end;
    passed_values.push_back({routine, chain, target, position, last_word(), gw_source, lineno, shape});
}

void check_passed_values() {
    for (const passed_value& value : passed_values) {
        const be24_at list = value.target != 0 ? screen_rec::s_returns : screen_rec::s_params;
        const auto declared = code_list(get_code(value.routine, list), param_rec::next);
        const bool is_defined = (get_code(value.routine, screen_rec::s_flags) & screen_rec::kind) != 0;
        // Without a definition there is nothing to compare with, and an argument beyond the
        // declared list has no field to be checked against.
        if (!is_defined || value.position >= declared.size()) continue;
        const reports_at line(value.line);
        // These put the line, source and word of the call back for the length of one round, so
        // that a warning points at the call and not at the end of the program.
        const scoped_value source(gw_source, value.source);
        const scoped_value argument(word, value.text);
        const scoped_value<word_id> not_put_back(gwflag, 0);
        const code_link field = get_code(declared[value.position], param_rec::field);
        // A result has no value yet that could be looked at, so only the types of the two fields
        // are compared.
        if (value.target != 0) {
            check_moments(get_code(value.target, field_rec::f_type), get_code(field, field_rec::f_type),
                          name_of_field(value.target));
            continue;
        }
        const scoped_value passed(shape, value.shape);
        check_literal_for(field, value.chain);
        check_moment(field, value.chain);
    }
}

void check_passed_moments(code_link routine, be24_at list, std::size_t position, column_type declared,
                          std::string_view name) {
    for (const passed_value& value : passed_values) {
        // The position alone is not enough: the first argument and the first result both have
        // position 0, so the kind of list has to agree too.
        const bool returned = value.target != 0;
        if (value.routine != routine || value.position != position ||
            returned != (list.at == screen_rec::s_returns.at))
            continue;
        const reports_at line(value.line);
        const scoped_value source(gw_source, value.source);
        if (returned)
            check_moments(declared, get_code(value.target, field_rec::f_type), name);
        else
            check_moments(declared, value.shape.type, name, value.shape.about);
    }
}

// --- DO ---

namespace {

// Collects the clauses of one DO. The operation is emitted only after all of them have been read,
// because its code and flags depend on what they contain.
struct do_call {
    code_link routine = 0;
    bool known = false;
    int flags = 0;
    // The head of a list as three bytes, high byte first: 01 02 03 is the link 0x010203. All zeros
    // mean an empty list.
    std::uint8_t modes[3]{};
    code_link initial_mode = 0, parameters = 0, returning = 0;
    // Kept apart from the links, since PARAMETERS with nothing behind it is given and still leaves
    // an empty list.
    bool params_given = false, returns_given = false;
};

}  // namespace

static bool ends_list() {
    return ends_statement() || is_clause_word();
}

// Reads values until a clause keyword or the end of the statement. Each is compared with the
// routine's list, noted for the check at the end and appended to the call's own list.
static void parameters_clause(do_call& call) {
    conflict_if(call.params_given);
    call.params_given = true;
    take_is();
    declared_list list = declared(call.routine, call.known, screen_rec::s_params);
    std::uint8_t head[3]{};
    std::size_t position = 0;
    for (getword(); !ends_list(); getword()) {
        // The word was read only to see whether the list ends; the expression has to start with it
        // again.
        put_back();
        call_argument argument;
        if (!read_argument(argument)) break;
        if (!match_argument(list, argument)) return;
        note_value(call.routine, argument.chain, 0, position++);
        append_item(head, argument.chain);
    }
    // Gives back the word that ended the list, because do_statement reads the next clause with a
    // getword of its own.
    put_back();
    // Entries left over mean that too few arguments were passed: with parameters a and b,
    // PARAMETERS n leaves b.
    if (!list.first_call && list.next != 0) outerr(ce_parameter_list_mismatch);
    call.parameters = get_be24(head);
}

// Works like the parameters, but a call may take fewer results than the routine returns, so
// entries left over are no error. No put_back is needed in the loop, as read_result_field starts
// from the current word.
static void returning_clause(do_call& call) {
    conflict_if(call.returns_given);
    call.returns_given = true;
    take_is();
    declared_list list = declared(call.routine, call.known, screen_rec::s_returns);
    std::uint8_t head[3]{};
    std::size_t position = 0;
    for (getword(); !ends_list(); getword()) {
        code_link entry = 0;
        call_argument result;
        if (!read_result_field(entry, result) || !match_argument(list, result)) return;
        note_value(call.routine, 0, get_code(entry, returning_rec::field), position++);
        append_record(head, returning_rec::next, entry);
    }
    put_back();
    call.returning = get_be24(head);
}

// Stores the mode as a list of one item. The link also serves as the sign that the clause was
// given, so a second INITIAL-MODE is a conflict.
static void initial_mode_clause(do_call& call) {
    conflict_if(call.initial_mode != 0);
    take_is();
    getword();
    call.initial_mode = getbss(list_rec::size);
    put_code(call.initial_mode, list_rec::item, getmode(word));
}

// False after an error that skipped the statement.
static bool do_clause(do_call& call) {
    if (wordid == kw_parameters || wordid == kw_returning) {
        wordid == kw_parameters ? parameters_clause(call) : returning_clause(call);
        return true;
    }
    if (wordid == kw_initial_mode) {
        initial_mode_clause(call);
        return true;
    }
    // Behind INITIAL-MODE only the two lists may follow; a mode or an option such as SHOW has to
    // come before it.
    if (call.initial_mode != 0) {
        statement_fault(ce_syntax);
        return false;
    }
    switch (wordid) {
        case kw_once: call.flags |= do_flags::once; break;
        case kw_sub_screen: call.flags |= do_flags::sub_screen; break;
        case kw_same:
            call.flags |= do_flags::same;
            // SAME names no modes of its own, so the call is taken to need all three kinds of
            // change.
            obj_modes |= object_rec::inserts | object_rec::deletes | object_rec::updates;
            break;
        case kw_show:
            call.flags |= do_flags::show;
            // SHOW is both a flag and a mode. check_call takes the flag back when further modes
            // are given.
            add_mode(call.modes, "~-show");
            break;
        case kw_search:
            for (const char* mode : {"find", "next", "prev", "next-scr", "prev-scr"})
                add_mode(call.modes, mode);
            break;
        case kw_prev: add_mode(call.modes, "prev"); break;
        // Any other word is taken as the name of a mode.
        default: add_mode(call.modes, word);
    }
    return true;
}

// Modes that change records need that access to the routine's object. One still to be defined asks for all.
static void pass_on_access(code_link routine) {
    if (obj_modes == 0) return;
    const code_link primary = get_code(routine, screen_rec::s_primary);
    if (!(get_code(routine, screen_rec::s_flags) & screen_rec::kind))
        add_bits(routine, screen_rec::s_review, screen_rec::called_with_modes);
    else if (primary != 0)
        add_object_flags(primary, obj_modes);
}

// Uses the shorter op_do unless there is a list to pass; the two list operands are written only
// into op_do_with.
static void emit_call(const do_call& call) {
    gendeb(kw_do);
    const bool with_lists = call.parameters != 0 || call.returning != 0;
    const code_link operation = genop(with_lists ? op_do_with : op_do);
    put_code(operation, op_do_operands::routine, call.routine);
    put_code(operation, op_do_operands::flags, call.flags);
    put_code(operation, op_do_operands::modes, get_be24(call.modes));
    put_code(operation, op_do_operands::initial_mode, call.initial_mode);
    if (!with_lists) return;
    put_code(operation, op_do_operands::params, call.parameters);
    put_code(operation, op_do_operands::returning, call.returning);
}

static void check_call(do_call& call) {
    const code_link modes = get_be24(call.modes);
    if (!call.params_given && get_code(call.routine, screen_rec::s_params) != 0)
        outerr(ce_parameter_list_mismatch);
    // SHOW alone puts one mode in the list and keeps its flag; SHOW entry makes two and loses it.
    // This has to happen before emit_call stores the flags.
    if (modes != 0 && get_code(modes, list_rec::next) != 0) call.flags &= ~do_flags::show;
    if (get_code(call.routine, screen_rec::s_export) != 0 && !(call.flags & do_flags::local) &&
        (modes != 0 || call.initial_mode != 0))
        warn_msg("Cannot pass screen modes to shared library routines");
}

void do_statement() {
    do_call call;
    if (skip_word(kw_next))
        call.flags = do_flags::next;
    else if (skip_word(kw_local))
        call.flags = do_flags::local;
    if (getword() != w_name) {
        statement_fault(ce_screen_name_expected);
        return;
    }
    // Asked before getscreen, which gives a link even for a name that is not defined yet. Asked
    // afterwards, a first call could no longer be told from a later one.
    call.known = is_screen_known(word);
    call.routine = getscreen(word, false);
    if (call.flags & do_flags::next) give_export_number(call.routine);
    const int saved_obj_modes = obj_modes;  // those of the routine being compiled
    // Starts from nothing so that pass_on_access sees only what this call asks for. The old value
    // is put back at the end, after an error as well.
    obj_modes = 0;
    bool good = true;
    for (getword(); good && !ends_statement(); getword()) good = do_clause(call);
    if (good) {
        check_call(call);
        emit_call(call);
        pass_on_access(call.routine);
    }
    obj_modes = saved_obj_modes;
}
