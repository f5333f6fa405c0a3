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
#include "lib/text.h"
#include "lib/values/value_format.h"

// The SQL server's clients see no warnings.
static bool is_warned() {
    return select_rules->program_values || supplied_operands;
}

// --- comparisons ---

static bool is_literal(code_link operation, bool numeric) {
    // An operation of 0 stands for a value that more than one operation made, and is turned away
    // before its code is read. `numeric` chooses between numbers and texts.
    return operation != 0 && get_code(operation, op_record::code) == op_push_literal &&
           is_numeric(get_code(operation, op_literal_operands::desc)) == numeric;
}

// Finds the field behind a single operation, for a column by way of its select item. 0 means that
// there is none, and 0 may also be passed in.
code_link pushed_field(code_link operation) {
    switch (operation == 0 ? 0 : get_code(operation, op_record::code)) {
        case op_push_field: return get_code(operation, op_push_field_operands::field);
        case op_push_column:
            return get_code(get_code(operation, op_column_operands::item), sel_item_rec::field);
        default: return 0;
    }
}

// Tells <, <=, > and >= from = and <>, the two that ask whether values are exactly the same.
static bool is_order(int outcomes) {
    return outcomes != op_condition::equal && outcomes != (op_condition::less | op_condition::greater);
}

static void check_precision(field_desc desc, double value, int outcomes) {
    const bool is_short = (desc & fd_float) && bytesize(desc) == sizeof(float);
    // 0.1 changes on its way through a float and is reported with = or <>; 0.5 comes back
    // unchanged and passes.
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
    // A field without a sign can't be below 0. For -1 each comparison that doesn't accept
    // "greater" fails, so =, < and <= are reported and > is not. For 0 just < fails, as <= may
    // still be equal. With < 5 `never` is true as well, which is why the next line asks for value
    // <= 0.
    const bool never = value < 0 ? !(outcomes & op_condition::greater) : outcomes == op_condition::less;
    if (value <= 0 && never) warn_msg("Field without a sign is never negative", name_of_field(field));
}

static void check_length(field_desc size, std::string_view text, int outcomes) {
    // The description of a text is its length and can be compared directly. Trailing blanks don't
    // count, so "AB  " fits a field of 2, and an order such as > "ABC" is left alone.
    if (!is_order(outcomes) && !is_numeric(size) && without_trailing_blanks(text).size() > size)
        warn_msg("Text is longer than the field that it is compared with", text);
}

void check_compared(code_link field, std::string_view text, int outcomes) {
    check_length(get_code(field, field_rec::f_desc), text, outcomes);
}

// For text literals alone, whose description is their length. The view looks into the table and
// holds no copy.
static std::string_view text_of(code_link literal) {
    const std::uint8_t* const start = code_at(get_code(literal, op_literal_operands::literal));
    return {reinterpret_cast<const char*>(start), get_code(literal, op_literal_operands::desc)};
}

// Returns the text of the fault, or null if the two may stand together. The higher `about` is, the
// fewer faults are named.
const char* moment_fault(column_type a, column_type b, unsure about) {
    if (!is_moment(a) || !is_moment(b) || a == b) return nullptr;
    if (has_date_and_time(a) && has_date_and_time(b))
        return about < unsure::zone ? "DATE-TIME and LOCAL-DATE-TIME differ by the time zone" : nullptr;
    const bool of_days = a == column_type::date || b == column_type::date;
    // From here on at least one side is a plain DATE or TIME. The bar is unsure::unit if a DATE
    // takes part, otherwise unsure::start.
    if (about >= (of_days ? unsure::unit : unsure::start)) return nullptr;
    const bool of_times = a == column_type::time || b == column_type::time;
    // A DATE beside a TIME gets the message about the TIME.
    return of_times ? "A TIME counts from midnight" : "A DATE counts days, a DATE-TIME seconds";
}

// SQL clients get an error in place of a wrong answer, and enquiries before they change a record by it.
static bool is_refused() {
    // changes_records may be unset even when operands are supplied, so it is tested before it is
    // called.
    const bool changes = supplied_operands && supplied_operands->changes_records;
    return !is_warned() || (changes && supplied_operands->changes_records());
}

static void warn_or_refuse(std::string_view fault, std::string_view name) {
    is_refused() ? err_msg(fault, name) : warn_msg(fault, name);
}

// True when a fault was named, as a warning or as an error. Callers join checks with || and so
// stop after the first report.
bool check_moments(column_type a, column_type b, std::string_view name, unsure about) {
    const char* const fault = moment_fault(a, b, about);
    if (fault) warn_or_refuse(fault, name);
    return fault != nullptr;
}

// --- years ---

void note_year() {
    constexpr double first = 1900, last = 2100;  // as numbers of days they are in 1905
    // Both ends belong to the range. The number is kept as it was written, for the message;
    // check_year takes an empty text to mean that there was none.
    if (word_num >= first && word_num <= last) shape.year = word;
}

// due > 2005
static bool check_year(column_type other, const value_shape& value) {
    const auto has_day = [](column_type type) {
        return type == column_type::date || has_date_and_time(type);
    };
    // The day may be on either side: in due > 2005 `other` is the date and the value is numeric,
    // and the second half covers the reverse. A TIME isn't a day here.
    const bool is_beside_day = (has_day(other) && value.type == column_type::numeric) ||
                               (other == column_type::numeric && has_day(value.type));
    if (value.year.empty() || !is_beside_day) return false;
    const reports_behind end;
    warn_or_refuse("A year is no date", value.year);
    return true;
}

static std::string_view name_of(const value_shape& value) {
    // Without a named moment the current word has to do. The result is a view, to be used before
    // the scanner reads on.
    return value.moment.empty() ? word : value.moment;
}

// The year comes first: if it is reported, the moments are not compared and the pair gets one
// message.
bool check_beside(column_type other, const value_shape& value) {
    const reports_behind end;
    return check_year(other, value) || check_moments(other, value.type, name_of(value), value.about);
}

// Compares `other` with DATE-TIME whatever type the value has by itself; the value serves for the
// name.
bool check_sum(column_type other, const value_shape& value) {
    const reports_behind end;
    return check_moments(other, column_type::date_time, name_of(value));
}

// Judges the finished expression, as `shape` describes it, against the target that takes it.
void check_taken(column_type target, std::string_view name) {
    const reports_behind end;
    if (!check_year(target, shape)) check_moments(target, shape.type, name, shape.about);
}

void check_moment(code_link field, code_link chain) {
    if (chain == 0) return;
    const column_type type = get_code(field, field_rec::f_type);
    const int code = get_code(chain, op_record::code);
    // A chain of one operation that is neither a choice nor an aggregate can be named by the word
    // just read. Longer ones are reported under the name of the field.
    const bool is_word =
        get_code(chain, op_record::next) == 0 && code != op_choose && code != op_push_aggregate;
    if (is_word) return void(check_year(type, shape) || check_moments(type, shape.type, word, shape.about));
    check_taken(type, name_of_field(field));
}

static void check_pattern(std::string_view pattern) {
    // Reports "A*" but not "A*%", where one of LIKE's own signs shows that the pattern was meant
    // for it.
    if (pattern.find_first_of("*?") != pattern.npos && pattern.find_first_of("%_") == pattern.npos)
        warn_msg("LIKE has % and _ where others have * and ?", pattern);
}

// Of an array's elements it can't be said.
static bool is_same_field(code_link left, code_link right) {
    // A left side of 0 has no field and ends here before its code is read; `right` must not be 0,
    // which check_comparison sees to. The codes must agree first, because a column and a field
    // keep different operands.
    if (pushed_field(left) == 0 || get_code(left, op_record::code) != get_code(right, op_record::code))
        return false;
    const auto agree = [&](auto place) { return get_code(left, place) == get_code(right, place); };
    if (get_code(left, op_record::code) == op_push_column) return agree(op_column_operands::item);
    // The objects must agree too, since the same field read from two objects is no comparison with
    // itself.
    return agree(op_push_field_operands::field) && agree(op_push_field_operands::object) &&
           get_code(left, op_push_field_operands::subscript) == 0;
}

// Each side is the only operation that makes it, or 0.
static void check_comparison(code_link left, code_link right, int flags, bool alone) {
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
        // 5 compared with 0 counts as a number that stands alone. It passes if it is the chain's
        // one comparison, and 0 and 1 pass everywhere.
        if (!alone && !is_switch && literal_value(right) == 0)
            warn_msg("A number alone is always true", text_format("%.15g", value));
        return;
    }
    if (supplied_operands) {
        const bool is_field = left != 0 && get_code(left, op_record::code) == op_push_field;
        // For supplied operands the description comes from the operation, not from a field record.
        // Where the left side is no field it stays 0, which has no fd_float bit, so
        // check_precision reports nothing.
        const field_desc desc = is_field ? get_code(left, op_push_field_operands::desc) : field_desc{0};
        if (desc != 0 && is_literal(right, false)) check_length(desc, text_of(right), outcomes);
        if (is_literal(right, true)) check_precision(desc, literal_value(right), outcomes);
        return;
    }
    // NOT BETWEEN 0 AND 9 asks for less than 0 and for more than 9.
    const bool is_limit = (flags & op_condition::keep_left) && is_order(outcomes);
    const auto check_field = [is_limit](code_link field, code_link value, int of_field) {
        if (is_literal(value, true) && !is_limit) check_compared(field, literal_value(value), of_field);
        if (is_literal(value, false)) check_compared(field, text_of(value), of_field);
    };
    constexpr int either_side = op_condition::less | op_condition::greater;
    if (const code_link field = pushed_field(left)) check_field(field, right, outcomes);
    // With the field on the right the comparison has to be turned round: 0 > amount becomes amount
    // < 0, as the exclusive or swaps less and greater and keeps equal. = and <> must stay as they
    // are, since the same step would leave <> with no outcome.
    if (const code_link field = pushed_field(right))
        check_field(field, left, is_order(outcomes) ? outcomes ^ either_side : outcomes);
}

// Each is the only operation that makes a limit, or 0.
static void check_limits(code_link lower, code_link upper) {
    const auto is_number = [](code_link limit) {
        const int code = limit == 0 ? 0 : get_code(limit, op_record::code);
        return (code == op_push_literal || code == op_push_typed) &&
               is_numeric(get_code(limit, op_literal_operands::desc));
    };
    // Equal limits pass; BETWEEN 9 AND 1 is reported with the upper limit, 1.
    if (!is_number(lower) || !is_number(upper) || literal_value(lower) <= literal_value(upper)) return;
    // The type is read from op_push_typed alone; a plain literal is shown as a number.
    const column_type type = get_code(upper, op_record::code) == op_push_typed
                                 ? get_code(upper, op_literal_operands::type)
                                 : column_type::numeric;
    warn_msg("BETWEEN has its lower limit behind the upper one",
             trimmed(fmt_val(literal_value(upper), get_code(upper, op_literal_operands::desc), type)));
}

// Runs through the chain as its execution would, with a stack that holds for each value the one
// operation that made it, or 0 if it was calculated. For amount + 1 > 5 the plus takes two entries
// and leaves 0, then 5 is pushed, and the comparison sees 0 and 5.
void check_comparisons(code_link chain) {
    if (!is_warned()) return;
    const reports_behind end;
    const std::vector<code_link> operations = code_list(chain, op_record::next);
    const auto code = [](code_link operation) { return get_code(operation, op_record::code); };
    const bool alone = std::ranges::count(operations, int{op_compare}, code) == 1;
    std::vector<code_link> values;
    code_link lower = 0;  // of the BETWEEN whose second comparison comes next
    for (const code_link operation : operations) {
        // Comparisons leave no entry on this stack, so AND and OR have nothing to take from it.
        if (code(operation) == op_and || code(operation) == op_or) continue;
        if (code(operation) != op_compare) {
            const std::size_t taken = operands_taken(operation);
            // With fewer values than the operation takes, the stack no longer matches the chain,
            // and the rest goes unchecked.
            if (values.size() < taken) return;
            values.resize(values.size() - taken);
            // An operation without operands is the only maker of its value. Whatever takes
            // operands leaves 0, so no later check mistakes its result for a plain field or
            // literal.
            values.push_back(taken == 0 ? operation : 0);
            continue;
        }
        if (values.size() < 2) return;
        const int flags = get_code(operation, op_condition::flags);
        check_comparison(values.end()[-2], values.back(), flags, alone);
        // `lower` is 0 unless the comparison before was the first half of a BETWEEN, and
        // check_limits passes over 0.
        check_limits(lower, values.back());
        const bool is_lower = (flags & op_condition::keep_left) && is_order(flags & op_condition::outcomes);
        lower = is_lower ? values.back() : 0;
        // For x BETWEEN 1 AND 9 the first comparison removes just the 1 and leaves x for the
        // comparison with 9, which then removes both.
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
    // The object must have the field, and a prefix, if there is one, must name this very object.
    if (!in_object(object, field) || (prefix != 0 && prefix != object)) return false;
    if (prefix != 0 || !is_apart(object)) return true;
    const auto links = code_list(get_code(field, field_rec::f_join), fldobj_rec::fo_join);
    // Without a prefix, an object marked no_joins gets the field only if each object that has it
    // is marked so as well.
    return std::ranges::all_of(
        links, [&](code_link link) { return is_apart(get_code(link, fldobj_rec::fo_object)); });
}

// Functions may find out something new for each record.
static bool may_tell_records_apart(code_link chain, code_link object, std::span<const code_link> changed) {
    // One operation that could differ from record to record is enough for true, which keeps
    // check_record_condition silent. Fields in `changed` count as such, whatever object they are
    // of.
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
                // An operation not listed above that takes no operands may bring in anything, so
                // it counts. One that calculates adds nothing new, because its operands are in
                // this chain and are tested themselves.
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
    // Exactly one separator makes a short date: 31/12 is one, 31/12/2024 has two and 2024 has
    // none.
    const bool has_year = std::ranges::count_if(word, [](char c) { return c == '/' || c == '-'; }) != 1;
    if (!is_warned() || has_year || word.find_first_not_of("0123456789/-") != word.npos) return;
    if (is_moment(shape.subject) || is_moment(shape.target)) return;
    const bool beside_number = level().procop != 0;
    // The word is just remembered here. Whether it was meant as a date shows when the type of the
    // whole expression is known, in check_short_date.
    if (beside_number || shape.target != column_type::none) shape.short_date = word;
}

// 31/12 - today is a number of days.
void check_short_date() {
    // Taken out and cleared before any test, so that a date which is not reported can't be blamed
    // on a later expression.
    const std::string date = std::exchange(shape.short_date, {});
    if (date.empty() || !is_moment(shape.type)) return;
    const reports_behind end;
    warn_or_refuse("This reads as a date", date);
}
