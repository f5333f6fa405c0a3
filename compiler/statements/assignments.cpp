// SET, which assigns a field, an array, a record or a setting of a report, and STRING, which edits a field in
// place.
#include <algorithm>
#include <cmath>
#include <vector>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expression_parts.h"
#include "compiler/expressions/operand_counts.h"
#include "compiler/statements/report_statements.h"
#include "compiler/statements/statements.h"
#include "language/function_table.h"

// Reports the error through statement_fault and yields 0, so a function that returns a code_link
// can leave in one expression. The bool functions ignore that 0 and return false themselves.
static code_link abandon(int error) {
    statement_fault(error);
    return 0;
}

// --- SET left.* = right.* ---

// An object.* or a lone star. `object` becomes 0 for the star.
static bool is_record_name(code_link& object, bool& failed) {
    object = 0;
    failed = false;
    if (wordid == kw_star) return true;
    // The limit of 31 characters includes the ".*", which leaves 29 for the name in front of it. A
    // longer word is not taken as a record name and goes on as an ordinary field name.
    if (wordid != w_name || !word.ends_with(".*") || word.size() > 31) return false;
    object = getobject(word.substr(0, word.size() - 2));
    if (object == 0) {
        // The result stays true here: the word was a record name, only not a usable one. Callers
        // have to look at `failed` before they use `object`.
        failed = true;
    } else if (!(get_code(object, object_rec::o_flags) & object_rec::no_joins)) {
        outerr(ce_object_not_no_joins);
        failed = true;
    }
    return true;
}

// Compiles the rest behind the left side, which is still the current word on entry; `left` is 0
// for a star. The right side has to be a record name too, so an object can't be filled from a
// single value.
static code_link set_record_copy(code_link left) {
    getword();
    if (wordid != kw_equal && wordid != kw_to) return abandon(ce_syntax);
    getword();
    code_link right;
    bool failed;
    if (!is_record_name(right, failed)) return abandon(ce_only_star_allowed);
    if (failed) {
        nextstat();
        return 0;
    }
    // A star has the link 0, so two stars name no object at all. With one star the sum left +
    // right is simply the link of the other side, as in 0 + 500 = 500. The operation below is
    // emitted after these messages too.
    if (left == 0 && right == 0)
        err_msg("Left and/or right side must refer to an object");
    else if (left == right)
        err_msg("Objects are the same");
    else if (left == 0 || right == 0)
        note_record_copy(left + right);
    gendeb(kw_set);
    code_link operation = genop(op_set_record);
    put_code(operation, op_set_record_operands::target, left);
    put_code(operation, op_set_record_operands::source, right);
    return operation;
}

// --- SET target = value ---

namespace {

using setting = op_set_value_operands::setting;
using enum op_set_value_operands::setting;

// What stands left of the operator: either a setting, with `keyword` set and `field` 0, or a field
// with `keyword` left at no_setting. A setting has no field record to take a description from, so
// it keeps reference_desc.
struct set_target {
    setting keyword = no_setting;
    code_link field = 0, object = 0, subscript = 0;
    bool whole_array = false;
    field_desc desc = reference_desc;
};

}  // namespace

// Fills the target from the name that is the current word and from the subscript behind it. False
// means that the rest of the statement has been skipped.
static bool field_target(set_target& target, bool of_for_loop) {
    target.field = get_fld(word, &target.object);
    if (target.field == 0) {
        nextstat();
        return false;
    }
    if (mentioned_fields) mentioned_fields->push_back({target.field, lineno, true});
    const int occurs = get_code(target.field, field_rec::f_occurs);
    // allow_all_sub tells subscript() whether an array may stand without a subscript, and
    // have_all_sub is its answer. A loop needs one single value to count with, so its variable
    // can't be a whole array; nor can a field that occurs only once.
    allow_all_sub = !of_for_loop && occurs > 1;
    target.subscript = subscript(occurs);
    target.whole_array = have_all_sub;
    // Both are shared by all subscripts, so they are cleared before the value is compiled.
    // Otherwise an array in the expression could pass as a whole one.
    allow_all_sub = have_all_sub = false;
    target.desc = get_code(target.field, field_rec::f_desc);
    // The field counts as assigned from here on, before its value has been read, and stays on the
    // list if the value turns out to be wrong.
    compiling.assigned.push_back(target.field);
    forget_key_value(target.field);
    return true;
}

// Leaves the last word of the setting current, so that the caller's next getword reads the
// operator for settings and fields alike.
static bool setting_target(set_target& target) {
    switch (wordid) {
        case kw_page_no: target.keyword = page_number; return true;
        case kw_drill_down_level:
            warn_msg("Obsolete function", word);
            target.keyword = drill_down;
            return true;
        // DEFAULT is only half of a setting; the second switch reads the word that says which one.
        case kw_default: break;
        default: abandon(ce_field_name_expected); return false;
    }
    switch (getword()) {
        case kw_font: target.keyword = default_font; return true;
        case kw_pitch: target.keyword = default_pitch; return true;
        case kw_point: target.keyword = default_point; return true;
        default: abandon(ce_syntax); return false;
    }
}

// As that of n % 2 does.
static bool leaves_one_digit(const std::vector<code_link>& operations) {
    // Operands come before their operator in the chain: n % 2 is push n, push 2, remainder. The
    // divisor is therefore the last operation but one, which exists because a remainder takes two
    // operands. The list must not be empty.
    if (get_code(operations.back(), op_record::code) != op_remainder) return false;
    const code_link divisor = operations.end()[-2];
    // A remainder is smaller than its divisor: n % 10 gives at most 9, while n % 11 can give 10,
    // which has two digits.
    return get_code(divisor, op_record::code) == op_push_literal && std::abs(literal_value(divisor)) <= 10;
}

static bool counts(code_link call) {
    constexpr int counting[] = {fn_pattern, fn_string_length, fn_find_param, fn_param_cnt, fn_exit_status};
    return std::ranges::count(counting, int{get_code(call, op_function_operands::function)}) != 0;
}

// Of what other functions answer, or a literal, the author knows how it is stored.
static void check_truth(const set_target& target, code_link value) {
    if (target.field == 0 || get_code(target.field, field_rec::f_type) != column_type::boolean) return;
    const std::vector<code_link> operations = code_list(value, op_record::next);
    if (operations.empty()) return;
    constexpr std::string_view warning_text = "A BOOLEAN keeps only the last digit";
    const code_link last = operations.back();
    if (get_code(last, op_record::code) == op_function) {
        const reports_behind end;
        if (counts(last)) warn_msg(warning_text, name_of_field(target.field));
        return;
    }
    if (shape.ints <= 1 || leaves_one_digit(operations)) return;
    // Only a plain field or an operation on two operands gets the warning, so a literal such as 12
    // passes without one.
    if (pushed_field(last) != 0 || operands_taken(last) == 2) warn_msg(warning_text, word);
}

// The operator that an assignment applies first: kw_equal for a plain one, 0 for a word that assigns nothing.
static word_id assignment_operator() {
    switch (wordid) {
        case kw_equal:
        case kw_to: return kw_equal;
        case kw_plus_assign: return kw_plus;
        case kw_minus_assign: return kw_minus;
        case kw_star_assign: return kw_star;
        case kw_slash_assign: return kw_slash;
        case kw_percent_assign: return kw_percent;
        default: return 0;
    }
}

// Emits the operation without its value, which doset adds once the expression is compiled.
// Settings and fields have different operands, hence the early return.
static code_link emit_set(const set_target& target) {
    if (target.keyword != no_setting) {
        code_link operation = genop(op_set_value);
        put_code(operation, op_set_value_operands::target, target.keyword);
        return operation;
    }
    code_link operation = genop(target.whole_array ? op_set_array : op_set);
    put_code(operation, op_set_operands::field, target.field);
    put_code(operation, op_set_operands::subscript, target.subscript);
    put_code(operation, op_set_operands::object, target.object);
    return operation;
}

// Puts the target's present value in front of the expression, as the left operand of a compound
// operator. The default font, pitch and point have no function to read them and must be refused by
// compound_fault beforehand; here they would be taken for the drill-down level.
static void push_current_value(const set_target& target) {
    if (target.keyword != no_setting) {
        push_function(target.keyword == page_number ? fn_page_no : fn_drill_down_level, 0);
        return;
    }
    push_field(target.field, target.object, target.subscript);
}

// What a compound operator is not for, as an error number, or -1.
static int compound_fault(const set_target& target) {
    // The comparison relies on default_font, default_pitch and default_point being neighbours in
    // the enumeration, with no other setting between them.
    if (target.keyword >= default_font && target.keyword <= default_point) return ce_syntax;
    if (target.whole_array || !is_numeric(target.desc)) return ce_operator_invalid;
    return -1;
}

// Returns nonzero on failure. The steps are joined by ||, so the first one that fails ends the
// work and the later ones are not tried.
static int compile_value(const set_target& target, word_id applied) {
    const column_type type =
        target.field == 0 ? column_type::numeric : column_type{get_code(target.field, field_rec::f_type)};
    if (applied == kw_equal) return getexpr(type) || flushop();
    push_current_value(target);
    // The parentheses keep the whole right side together: with n = 4, n *= 2 + 3 becomes 4 * (2 +
    // 3) = 20 and not 4 * 2 + 3 = 11.
    return putop(applied) || putop(kw_left_paren) || getexpr(type) || putop(kw_right_paren) || flushop();
}

// Takes an optional ON with a report name. The report operand belongs to op_set_value, so this is
// for settings only.
static void on_report(code_link operation) {
    if (!skip_word(kw_on)) return;
    if (getword() == w_name)
        put_code(operation, op_set_value_operands::report, get_report(word));
    else
        outerr(ce_report_name_not_defined);
}

// Compiles one assignment and returns its operation, or 0 when the statement was given up. In a
// loop only a field is accepted as the target.
code_link doset(bool of_for_loop) {
    getword();
    set_target target;
    if (!of_for_loop) {
        bool failed;
        // Record names have to be tried first, since an object.* is a w_name as well and would
        // otherwise be looked up as a field.
        if (is_record_name(target.object, failed)) {
            if (!failed) return set_record_copy(target.object);
            nextstat();
            return 0;
        }
    }
    if (wordid == w_name) {
        if (!field_target(target, of_for_loop)) return 0;
    } else if (of_for_loop) {
        return abandon(ce_field_name_expected);
    } else if (!setting_target(target)) {
        return 0;
    }
    getword();
    const word_id applied = assignment_operator();
    if (applied == 0) return abandon(ce_syntax);
    // Checked before anything is emitted, so a compound operator that doesn't suit the target
    // leaves no operation behind.
    if (applied != kw_equal && compound_fault(target) >= 0) return abandon(compound_fault(target));

    gendeb(kw_set);
    const code_link operation = emit_set(target);
    // The value is compiled into a chain of its own. endproc has to follow after a failure too,
    // which is why `failed` is looked at only afterwards.
    startproc();
    const int failed = compile_value(target, applied);
    const code_link value = endproc();
    // This place is used for op_set_value as well, so both layouts must keep their value at the
    // same offset.
    put_code(operation, op_set_operands::value, value);
    if (failed) {
        nextstat();
        return 0;
    }
    if (target.field != 0 && applied == kw_equal) check_moment(target.field, value);
    // Has to come before shape.add, which mixes the target's description into the shape of the
    // value.
    check_truth(target, value);
    shape.add(target.desc);
    if (shape.mixed())
        outerr(ce_mixed_operands);
    else if (applied == kw_equal && target.field != 0)
        check_literal_for(target.field, value);
    else if (applied == kw_equal)
        check_literal(value, target.desc);
    if (target.keyword != no_setting) on_report(operation);
    return operation;
}

// --- STRING ---

static int string_clause_kind() {
    // 0 stands for a word that starts no clause, so no kind in string_clause_rec may be 0.
    switch (wordid) {
        case kw_inserting: return string_clause_rec::inserting;
        case kw_replacing: return string_clause_rec::replacing;
        case kw_deleting: return string_clause_rec::deleting;
        case kw_append:
        case kw_appending: return string_clause_rec::append;
        default: return 0;
    }
}

// Compiles a numeric expression and stores its chain at `place`. The type is judged only if the
// expression could be read, which value_chain tells by returning 0.
static void position(code_link clause, be24_at place) {
    code_link chain;
    if (value_chain(chain) == 0 && shape.alpha()) outerr(ce_numeric_value_invalid);
    put_code(clause, place, chain);
}

// One clause behind its keyword; false when the statement was skipped.
static bool string_clause(code_link clause, int kind) {
    put_code(clause, string_clause_rec::kind, kind);
    if (kind != string_clause_rec::deleting) {
        code_link value;
        if (value_chain(value) == 0 && !shape.alpha()) outerr(ce_alpha_expression_required);
        put_code(clause, string_clause_rec::value, value);
    }
    const bool has_position = skip_word(kw_at);
    // Appending has its place by definition, so AT is refused and the statement is skipped.
    if (kind == string_clause_rec::append) {
        if (has_position) abandon(ce_syntax);
        return !has_position;
    }
    if (!has_position && kind != string_clause_rec::deleting) err_msg("AT required", word);
    // The position is read even if AT was missing, so DELETING 3 works without it, and after the
    // error for the other kinds the expression doesn't get in the way of the next clause.
    position(clause, string_clause_rec::at);
    // Only DELETING covers a range and may go on with TO, as in DELETING 2 TO 4.
    if (!skip_word(kw_to)) return true;
    if (kind == string_clause_rec::deleting)
        position(clause, string_clause_rec::to);
    else
        outerr(ce_syntax);
    return true;
}

void dostring() {
    gendeb(kw_string);
    code_link operation = genop(op_string);
    if (getword() != w_name) {
        abandon(ce_field_name_expected);
        return;
    }
    code_link object = 0;
    const code_link field = get_fld(word, &object);
    if (field == 0) {
        nextstat();
        return;
    }
    if (is_numeric(get_code(field, field_rec::f_desc))) {
        err_msg("Field must be alpha-numeric", word);
        nextstat();
        return;
    }
    put_code(operation, op_string_operands::field, field);
    put_code(operation, op_string_operands::object_low, object & 0xFFFF);
    put_code(operation, op_string_operands::subscript, subscript(get_code(field, field_rec::f_occurs)));
    // Each round starts at a clause keyword, so a clause must consume its own words and no more.
    // The word that ends the statement stays current.
    while (!(getword() & endstat)) {
        const int kind = string_clause_kind();
        if (kind == 0) {
            abandon(ce_syntax);
            return;
        }
        const code_link clause = getbss(string_clause_rec::size);
        // Appending at the end keeps the clauses in the order of the source.
        append_record(code_at(operation, op_string_operands::clauses), string_clause_rec::next, clause);
        if (!string_clause(clause, kind)) return;
    }
}
