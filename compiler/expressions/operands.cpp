// Numbers as operands of statements, and subscripts.
#include <cmath>

#include "compiler/clauses.h"
#include "compiler/compiler.h"
#include "compiler/expressions/expressions.h"
#include "lib/values/dates.h"
#include "lib/values/stored_values.h"

// A caller sets the first where a whole array may be named; getsub or subscript clears it when it
// is used and answers in the second.
bool allow_all_sub, have_all_sub;

// Returns the chain itself if it is one pushed literal and nothing else, otherwise 0, so it serves
// as a test too.
code_link single_literal(code_link chain) {
    if (chain == 0 || get_code(chain, op_record::code) != op_push_literal) return 0;
    return get_code(chain, op_record::next) == 0 ? chain : 0;
}

double literal_value(code_link literal) {
    double value = 0;
    i_get_val(code_at(get_code(literal, op_literal_operands::literal)),
              get_code(literal, op_literal_operands::desc), value);
    return value;
}

// Only warns, and only for a chain of one operation; calculated values pass unchecked.
void check_literal(code_link chain, field_desc target) {
    if (chain == 0 || get_code(chain, op_record::next) != 0) return;
    const int code = get_code(chain, op_record::code);
    if (code != op_push_literal && code != op_push_typed) return;
    const field_desc desc = get_code(chain, op_literal_operands::desc);
    if (!is_numeric(desc)) {
        // The descriptor of a text is its length, so 12 characters for a field of 10 give the
        // warning.
        if (desc > target) warning(ce_literal_larger_than_field);
        return;
    }
    if ((desc & fd_signed) && !(target & fd_signed)) warning(ce_literal_not_compatible);
    // Zero fits any field, however many digits it is written with. 123.45 is too large for three
    // digits and one decimal.
    if (literal_value(chain) != 0 &&
        (integer_digits(desc) > integer_digits(target) || decimals(desc) > decimals(target)))
        warning(ce_literal_larger_than_field);
}

// Days and seconds fill their storage, which holds more than the digits of their form say.
static bool holds_moment(code_link field, code_link chain) {
    const code_link literal = single_literal(chain);
    if (literal == 0) return false;
    const char type = static_cast<char>(get_code(field, field_rec::f_type));
    // The last second of the last day. Were that day day_of_1970 itself, this would be
    // seconds_per_day - 1.
    constexpr double last_second = (last_day_number - day_of_1970 + 1.0) * seconds_per_day - 1;
    // For other types the limit is -1, which no number from 0 up can meet, so they get the
    // ordinary check.
    const double last = type == 'D' ? last_day_number : type == 'J' || type == 'L' ? last_second : -1;
    const double number = literal_value(literal);
    return number >= 0 && number <= last && number == std::trunc(number);
}

void check_literal_for(code_link field, code_link chain) {
    if (!holds_moment(field, chain)) check_literal(chain, get_code(field, field_rec::f_desc));
}

// --- numeric operands ---

static int out_of_range() {
    outerr(ce_numeric_value_invalid);
    return -1;
}

// Whether the operand can hold the literal itself; otherwise it stays a chain, if the limit allows that.
static bool fits_operand(double value, field_desc desc) {
    // From numeric_is_chain on, a number would look like a tagged chain link.
    return decimals(desc) == 0 && value >= 0 && value < numeric_is_chain;
}

// Writes a literal straight into the operand if it fits, otherwise the tagged link of its chain. A
// limit above 0 is the largest literal allowed; calculated values aren't held against it here.
int put_nexpr_ex(std::uint8_t* operand, int limit, bool& literal, double& value) {
    literal = false;
    code_link chain;
    if (value_chain(chain)) return -1;
    put_be24(operand, chain | numeric_is_chain);
    if (shape.alpha()) return outerr(ce_alpha_literal_expected);
    if (single_literal(chain) == 0) return 0;

    literal = true;
    value = literal_value(chain);
    const field_desc desc = get_code(chain, op_literal_operands::desc);
    if (!fits_operand(value, desc)) {
        // A negative whole number stays a chain with chain_large or chain_fraction; one with
        // decimals needs chain_fraction.
        if (limit == chain_fraction || (limit == chain_large && decimals(desc) == 0)) return 0;
        return out_of_range();
    }
    put_be24(operand, double2long(value));
    setbss(chain);
    return limit > 0 && value > limit ? out_of_range() : 0;
}

int put_nexpr(std::uint8_t* operand, int limit) {
    bool literal;
    double value;
    return put_nexpr_ex(operand, limit, literal, value);
}

// --- subscripts ---

static bool subscript_failed;  // and that was reported

// The flag keeps subscript from also reporting that a subscript is required, since 0 is returned
// for a missing one too.
static code_link abandon_subscript() {
    subscript_failed = true;
    nextstat();
    return 0;
}

// [*]; the star is read.
static code_link whole_array() {
    have_all_sub = true;
    if (getword() != kw_right_bracket) outerr(ce_subscript_invalid);
    return 0;
}

code_link getsub() {
    subscript_failed = false;
    if (getword() != kw_left_bracket) {
        put_back();
        return 0;
    }
    if (allow_all_sub) {
        allow_all_sub = false;
        if (getword() == kw_star) return whole_array();
        put_back();
    }
    have_all_sub = false;
    // The index isn't part of the value around it, so its shape must not widen that.
    const value_shape outside = shape;
    code_link chain;
    const bool failed = value_chain(chain);
    const bool numeric = !shape.alpha();
    shape = outside;
    if (failed) return abandon_subscript();
    if (getword() == kw_right_bracket && numeric) return chain;
    outerr(ce_subscript_invalid);
    return abandon_subscript();
}

code_link subscript(int occurs) {
    // getsub leaves this alone when no bracket follows, so an old answer would remain.
    have_all_sub = false;
    code_link chain = getsub();
    if (chain == 0) {
        if (occurs <= 1 || subscript_failed) return 0;
        if (allow_all_sub) {
            allow_all_sub = false;
            have_all_sub = true;
        }
        if (!have_all_sub) outerr(ce_subscript_required);
        return 0;
    }
    if (occurs <= 1) {
        outerr(ce_subscript_not_allowed);
    } else if (single_literal(chain)) {
        // With 12 occurrences the literals 1 to 12 pass, while 0 and 13 are out of range. The
        // chain is returned even after an error.
        const field_desc desc = get_code(chain, op_literal_operands::desc);
        const double value = literal_value(chain);
        if (decimals(desc) != 0)
            outerr(ce_subscript_invalid);
        else if (value < 1 || value > occurs)
            outerr(ce_subscript_out_of_range);
    }
    return chain;
}
