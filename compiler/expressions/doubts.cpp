// Warnings of what compiles and can't be meant: comparisons that come out the same whatever a field holds,
// and a quotient that reads as a date.
#include <algorithm>
#include <utility>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expression_parts.h"
#include "compiler/expressions/operand_counts.h"
#include "compiler/select/select_policy.h"
#include "compiler/select/selects.h"
#include "language/function_table.h"
#include "lib/text.h"
#include "lib/values/value_format.h"

static bool of_program() {
    return select_rules->program_values && !supplied_operands;
}

// The SQL server's clients see no warnings.
static bool is_warned() {
    return select_rules->program_values || supplied_operands;
}

bool refuses_mixed_units = false;

// They get an error in place of a wrong answer.
static void tell_of_units(const char* fault, std::string_view name) {
    is_warned() && !refuses_mixed_units ? warn_msg(fault, name) : err_msg(fault, name);
}

// --- comparisons ---

static bool is_literal(code_link operation, bool numeric) {
    return operation != 0 && get_code(operation, op_record::code) == op_push_literal &&
           is_numeric(get_code(operation, op_literal_operands::desc)) == numeric;
}

code_link pushed_field(code_link operation) {
    switch (operation == 0 ? 0 : get_code(operation, op_record::code)) {
        case op_push_field: return get_code(operation, op_push_field_operands::field);
        case op_push_column:
            return get_code(get_code(operation, op_column_operands::item), sel_item_rec::field);
        default: return 0;
    }
}

static bool is_order(int outcomes) {
    return outcomes != op_condition::equal && outcomes != (op_condition::less | op_condition::greater);
}

static void check_precision(field_desc desc, double value, int outcomes) {
    const bool is_short = (desc & fd_float) && bytesize(desc) == sizeof(float);
    if (is_short && !is_order(outcomes) && static_cast<float>(value) != value)
        warn_msg("A FLOAT of up to six digits only comes near to it", text_format("%.15g", value));
}

// A floating one keeps its sign.
void check_compared(code_link field, double value, int outcomes) {
    const field_desc desc = get_code(field, field_rec::f_desc);
    check_precision(desc, value, outcomes);
    if (!is_numeric(desc) || (desc & fd_signed) ||
        get_code(field, field_rec::f_type) == column_type::floating)
        return;
    const bool never = value < 0 ? !(outcomes & op_condition::greater) : outcomes == op_condition::less;
    if (value <= 0 && never) warn_msg("Field without a sign is never negative", name_of_field(field));
}

static void check_length(field_desc size, std::string_view text, int outcomes) {
    if (!is_order(outcomes) && !is_numeric(size) && without_trailing_blanks(text).size() > size)
        warn_msg("Text is longer than the field that it is compared with", text);
}

void check_compared(code_link field, std::string_view text, int outcomes) {
    check_length(get_code(field, field_rec::f_desc), text, outcomes);
}

static std::string_view text_of(code_link literal) {
    const std::uint8_t* const start = code_at(get_code(literal, op_literal_operands::literal));
    return {reinterpret_cast<const char*>(start), get_code(literal, op_literal_operands::desc)};
}

constexpr char days_and_seconds[] = "A DATE counts days, a DATE-TIME seconds";

const char* unit_fault(column_type a, column_type b) {
    if (!is_moment(a) || !is_moment(b)) return nullptr;
    if ((a == column_type::time) != (b == column_type::time)) return "A TIME counts from midnight";
    const bool differ = (a == column_type::date) != (b == column_type::date);
    return differ ? days_and_seconds : nullptr;
}

void check_moments(column_type a, column_type b, std::string_view name) {
    if (is_warned() && has_date_and_time(a) && has_date_and_time(b) && a != b)
        warn_msg("DATE-TIME and LOCAL-DATE-TIME differ by the time zone", name);
    if (const char* const fault = unit_fault(a, b)) tell_of_units(fault, name);
}

void check_moment_for(column_type field, code_link value, std::string_view name) {
    if (value == 0 || shape.scaled) return;
    const code_link last = code_list(value, op_record::next).back();
    const bool is_calculated = last != value && get_code(last, op_record::code) != op_function;
    if (!is_calculated || unit_fault(field, shape.type)) check_moments(field, shape.type, name);
}

void check_sum_of_moments(std::string_view name) {
    const reports_behind end;
    tell_of_units(days_and_seconds, name);
}

void check_moments_in_enquiry(word_id operation, column_type left, column_type right, std::string_view name) {
    constexpr word_id comparisons[] = {kw_equal,         kw_not_equal,  kw_greater_sign, kw_less_sign,
                                       kw_greater_equal, kw_less_equal, kw_between,      kw_in};
    if (of_program() || std::ranges::count(comparisons, operation) == 0) return;
    const reports_behind end;
    if (const char* const fault = unit_fault(left, right)) tell_of_units(fault, name);
}

namespace {

// The operation that makes all of a value, or 0, and the one before it: a function's last argument.
struct single_value {
    code_link operation = 0, before = 0;
    column_type calculated = column_type::none;  // without such an operation
};

}  // namespace

static bool makes_local_time(const single_value& call) {
    if (get_code(call.operation, op_function_operands::function) != fn_date_time) return false;
    const code_link zone = single_literal(get_code(call.before, op_argument_operands::chain));
    return zone != 0 && literal_value(zone) == 0;
}

static column_type type_of_aggregate(code_link aggregate) {
    const word_id function = get_code(aggregate, sel_aggr_rec::function);
    const bool is_of_rows = function != kw_min && function != kw_max;
    return is_of_rows ? column_type::none : moment_type(get_code(aggregate, sel_aggr_rec::argument));
}

static column_type type_of_choice(code_link choice) {
    const code_link first = get_code(choice, op_choose_operands::when_true),
                    second = get_code(choice, op_choose_operands::when_false);
    const column_type type = moment_type(first), other = moment_type(second);
    if (single_literal(first) != 0) return other;
    return type == other || single_literal(second) != 0 ? type : column_type::none;
}

static column_type type_of(const single_value& value) {
    const code_link operation = value.operation;
    if (const code_link field = pushed_field(operation)) return get_code(field, field_rec::f_type);
    switch (operation == 0 ? 0 : get_code(operation, op_record::code)) {
        case 0: return value.calculated;
        case op_push_typed: return get_code(operation, op_literal_operands::type);
        case op_push_aggregate:
            return type_of_aggregate(get_code(operation, op_aggregate_operands::aggregate));
        case op_choose: return type_of_choice(operation);
        case op_function: {
            if (makes_local_time(value)) return column_type::local_date_time;
            const int code = get_code(operation, op_function_operands::function);
            const auto found = std::ranges::find(func_table, code, &func_entry::code);
            return found == func_table.end() ? column_type::none : found->type;
        }
        default: return column_type::none;
    }
}

// A date stays one when so many days are added or taken away.
static column_type type_of_sum(const single_value& left, const single_value& right, bool adds) {
    if (supplied_operands) return column_type::none;
    const auto is_date = [](const single_value& value) { return type_of(value) == column_type::date; };
    const auto is_number = [](const single_value& value) {
        return is_literal(value.operation, true) || is_amount(type_of(value));
    };
    const bool moved = (is_date(left) && is_number(right)) || (adds && is_number(left) && is_date(right));
    return moved ? column_type::date : column_type::none;
}

// Puts the value that an operation makes in the place of those it takes. False when there are too few.
static bool follow(std::vector<single_value>& values, code_link operation, code_link before) {
    const std::size_t taken = operands_taken(operation);
    if (values.size() < taken) return false;
    const int code = get_code(operation, op_record::code);
    single_value made;
    if (taken == 0 || code == op_function)
        made = {operation, before};
    else if (code == op_add || code == op_subtract)
        made.calculated = type_of_sum(values.end()[-2], values.back(), code == op_add);
    values.resize(values.size() - taken);
    values.push_back(made);
    return true;
}

column_type moment_type(code_link chain) {
    std::vector<single_value> values;
    code_link before = 0;
    for (const code_link operation : code_list(chain, op_record::next))
        if (!follow(values, operation, std::exchange(before, operation))) return column_type::none;
    return values.size() == 1 ? type_of(values.back()) : column_type::none;
}

void check_moment(code_link field, code_link chain) {
    if (chain == 0) return;
    const column_type type = get_code(field, field_rec::f_type), given = moment_type(chain);
    const int code = get_code(chain, op_record::code);
    const bool is_word =
        get_code(chain, op_record::next) == 0 && code != op_choose && code != op_push_aggregate;
    if (is_word) return check_moments(type, given, word);
    const reports_behind end;
    check_moments(type, given, name_of_field(field));
}

static void check_pattern(std::string_view pattern) {
    if (pattern.find_first_of("*?") != pattern.npos && pattern.find_first_of("%_") == pattern.npos)
        warn_msg("LIKE has % and _ where others have * and ?", pattern);
}

// Of an array's elements it can't be said.
static bool is_same_field(code_link left, code_link right) {
    if (pushed_field(left) == 0 || get_code(left, op_record::code) != get_code(right, op_record::code))
        return false;
    const auto agree = [&](auto place) { return get_code(left, place) == get_code(right, place); };
    if (get_code(left, op_record::code) == op_push_column) return agree(op_column_operands::item);
    return agree(op_push_field_operands::field) && agree(op_push_field_operands::object) &&
           get_code(left, op_push_field_operands::subscript) == 0;
}

static void check_comparison(const single_value& left_value, const single_value& right_value, int flags,
                             bool alone) {
    const code_link left = left_value.operation, right = right_value.operation;
    if (!supplied_operands && right != 0 && is_same_field(left, right))
        warn_msg("Compared with itself", name_of_field(pushed_field(left)));
    if (flags & op_condition::like) {
        if (is_literal(right, false)) check_pattern(text_of(right));
        return;
    }
    const int outcomes = flags & op_condition::outcomes;
    if (is_literal(left, true) && is_literal(right, true)) {
        const double value = literal_value(left);
        const bool is_switch = value == 0 || value == 1;  // perhaps a macro's
        if (!alone && !is_switch && literal_value(right) == 0)
            warn_msg("A number alone is always true", text_format("%.15g", value));
        return;
    }
    if (supplied_operands) {
        const bool is_field = left != 0 && get_code(left, op_record::code) == op_push_field;
        const field_desc desc = is_field ? get_code(left, op_push_field_operands::desc) : field_desc{0};
        if (desc != 0 && is_literal(right, false)) check_length(desc, text_of(right), outcomes);
        if (is_literal(right, true)) check_precision(desc, literal_value(right), outcomes);
        return;
    }
    const code_link field = pushed_field(left);
    const code_link either = field != 0 ? field : pushed_field(right);
    check_moments(type_of(left_value), type_of(right_value), either != 0 ? name_of_field(either) : word);
    if (field != 0) {
        // NOT BETWEEN 0 AND 9 asks for less than 0 and for more than 9.
        const bool is_limit = (flags & op_condition::keep_left) && is_order(outcomes);
        if (is_literal(right, true) && !is_limit) check_compared(field, literal_value(right), outcomes);
        if (is_literal(right, false)) check_compared(field, text_of(right), outcomes);
    }
}

void check_comparisons(code_link chain) {
    if (!is_warned()) return;
    const reports_behind end;
    const std::vector<code_link> operations = code_list(chain, op_record::next);
    const auto code = [](code_link operation) { return get_code(operation, op_record::code); };
    const bool alone = std::ranges::count(operations, int{op_compare}, code) == 1;
    std::vector<single_value> values;
    code_link before = 0;
    for (const code_link operation : operations) {
        if (code(operation) == op_and || code(operation) == op_or) continue;
        if (code(operation) != op_compare) {
            if (!follow(values, operation, std::exchange(before, operation))) return;
            continue;
        }
        if (values.size() < 2) return;
        const int flags = get_code(operation, op_condition::flags);
        check_comparison(values.end()[-2], values.back(), flags, alone);
        values.resize(values.size() - (flags & op_condition::keep_left ? 1 : 2));
    }
}

// --- records ---

// A name without its object is that of the ordinary objects, if one of them has the field.
static bool is_of_record(code_link operation, code_link object) {
    const code_link field = get_code(operation, op_push_field_operands::field);
    const code_link prefix = get_code(operation, op_push_field_operands::object);
    const auto is_apart = [](code_link of) {
        return (get_code(of, object_rec::o_flags) & object_rec::no_joins) != 0;
    };
    if (!in_object(object, field) || (prefix != 0 && prefix != object)) return false;
    if (prefix != 0 || !is_apart(object)) return true;
    const auto links = code_list(get_code(field, field_rec::f_join), fldobj_rec::fo_join);
    return std::ranges::all_of(
        links, [&](code_link link) { return is_apart(get_code(link, fldobj_rec::fo_object)); });
}

// Functions may find out something new for each record.
static bool may_tell_records_apart(code_link chain, code_link object, std::span<const code_link> changed) {
    return std::ranges::any_of(code_list(chain, op_record::next), [&](code_link operation) {
        switch (get_code(operation, op_record::code)) {
            case op_push_field:
                return is_of_record(operation, object) ||
                       std::ranges::count(changed, pushed_field(operation)) != 0 ||
                       may_tell_records_apart(get_code(operation, op_push_field_operands::subscript), object,
                                              changed);
            case op_push_literal:
            case op_push_typed:
            case op_push_text:
            case op_compare:
            case op_and:
            case op_or: return false;
            default:
                return operands_taken(operation) == 0 || get_code(operation, op_record::code) == op_function;
        }
    });
}

void check_record_condition(code_link chain, code_link object, std::span<const code_link> changed) {
    if (chain == 0 || object == 0 || may_tell_records_apart(chain, object, changed)) return;
    warn_msg("The condition names no field of the object", code_text(get_code(object, object_rec::o_name)));
}

// --- dates ---

void note_short_date() {
    const bool has_year = std::ranges::count_if(word, [](char c) { return c == '/' || c == '-'; }) != 1;
    if (!is_warned() || has_year || word.find_first_not_of("0123456789/-") != word.npos) return;
    if (is_moment(shape.subject) || is_moment(shape.target)) return;
    const bool beside_number = level().procop != 0;
    if (beside_number || (of_program() && shape.target != column_type::none)) shape.short_date = word;
}

// 31/12 - today is a number of days.
void check_short_date() {
    const std::string date = std::exchange(shape.short_date, {});
    if (date.empty() || !is_moment(shape.type)) return;
    const reports_behind end;
    warn_msg("This reads as a date", date);
}
