// Arithmetic functions. Bits are those of 32-bit integers.
#include <cmath>

#include "runtime/functions/built_in.h"

// A fraction that lacks no more than this is a whole one that rounding has spoilt.
static double error_of_whole(double number) {
    const double magnitude = std::fabs(number);
    // Small numbers may lack 1e-8, so 7.99999999 counts as 8 while 2.9999 doesn't count as 3. For
    // larger ones the tolerance follows their size, since their decimals are less exact.
    return magnitude < coarse_from ? 1e-8 : decimal_error(magnitude);
}

// Changes only the number, so the result keeps the description and type of the first argument;
// give_number describes the entry anew.
static void keep_shape(int at, double value) {
    stack[at].number = value;
}
// Shifting 32 bits by 32 or more is undefined in C++, so the count wraps: 33 shifts by 1.
static int shift_of(int at) {
    return whole_number(at + 1) & 31;
}

static void a_and(int at, int) {
    keep_shape(at, whole_number(at) & whole_number(at + 1));
}
static void a_or(int at, int) {
    keep_shape(at, whole_number(at) | whole_number(at + 1));
}
static void a_not(int at, int) {
    keep_shape(at, ~whole_number(at));
}
static void l_shift(int at, int) {
    // Shifts without a sign and converts afterwards, so 1 shifted by 31 becomes -2147483648.
    const auto bits = static_cast<std::uint32_t>(whole_number(at));
    keep_shape(at, static_cast<std::int32_t>(bits << shift_of(at)));
}
static void r_shift(int at, int) {
    // Zeros come in from the left, even for negative numbers: -1 shifted by 28 is 15.
    keep_shape(at, static_cast<std::uint32_t>(whole_number(at)) >> shift_of(at));
}

static void absolute(int at, int) {
    keep_shape(at, std::fabs(stack[at].number));
}
static void sign_of(int at, int) {
    give_number(at, cmp(stack[at].number, 0.0), signed_float_desc(1));
}
static void square_root(int at, int) {
    // A negative number gives 0 instead of a value that is not a number.
    keep_shape(at, stack[at].number < 0 ? 0 : std::sqrt(stack[at].number));
}
static void power_of(int at, int) {
    const double base = stack[at].number, exponent = stack[at + 1].number, whole = std::round(exponent);
    // Zero to the power of zero or less gives 0, where std::pow would give 1 or infinity.
    if (exponent <= 0 && exact_zero(base) == 0) return keep_shape(at, 0);
    if (base >= 0) return keep_shape(at, std::pow(base, exponent));
    // A negative base has a real power only for whole exponents. One that is nearly whole is
    // replaced by its rounded value first, as std::pow would otherwise fail.
    keep_shape(at, cmp(exponent, whole) == 0 ? std::pow(base, whole) : 0);
}
static void integer(int at, int) {
    double whole;
    const double fraction = std::modf(stack[at].number, &whole),
                 nearly_one = 1 - error_of_whole(stack[at].number);
    // modf cuts towards zero, and the comparisons add or subtract 1 when the fraction is almost
    // whole: -2.999999995 is -2 - 1 = -3.
    keep_shape(at, whole + (fraction >= nearly_one) - (fraction <= -nearly_one));
}
static void fraction(int at, int) {
    double whole;
    const double fraction = std::modf(stack[at].number, &whole);
    const bool is_whole = std::fabs(fraction) > 1 - error_of_whole(stack[at].number);
    keep_shape(at, is_whole ? 0 : difference_of(stack[at].number, whole));
}
static void sine(int at, int) {
    keep_shape(at, std::sin(stack[at].number));
}
static void cosine(int at, int) {
    keep_shape(at, std::cos(stack[at].number));
}
static void tangent(int at, int) {
    keep_shape(at, std::tan(stack[at].number));
}

// A linear congruence, of which the upper half is random enough.
static void random_number(int at, int) {
    static std::uint32_t state = 1;
    const auto seed = static_cast<std::uint16_t>(whole_number(at));
    // Only the lower 16 bits seed, and 0 goes on with the sequence. Without a seed each run gives
    // the same numbers.
    if (seed != 0) state = seed;
    state = state * 1103515245 + 12345;
    give_number(at, state >> 16 & 0x7FFF);
}

// The value that the index names; beyond the ends, the first or last one.
static void idx(int at, int count) {
    const double index = stack[at].number;
    const int last = count - 1;
    if (last < 1) return operror();
    // The bounds are tested before rounding, so a huge index is never converted. The clamp below
    // also catches an index that is not a number.
    const int chosen = index < 1 ? 1 : index >= last ? last : whole_number(at);
    const int from = at + std::clamp(chosen, 1, last);
    // An entry is spread over four parallel arrays, which must be copied together, or the value
    // would keep the description or long text of the index.
    stack[at] = stack[from];
    st_desc[at] = st_desc[from];
    st_type[at] = st_type[from];
    long_texts[at] = long_texts[from];
}

constexpr built_in list[] = {
    {fn_a_and, a_and},       {fn_a_or, a_or},       {fn_a_not, a_not},          {fn_l_shift, l_shift},
    {fn_r_shift, r_shift},   {fn_abs, absolute},    {fn_sign_of, sign_of},      {fn_square_root, square_root},
    {fn_power_of, power_of}, {fn_integer, integer}, {fn_fraction, fraction},    {fn_sin, sine},
    {fn_cos, cosine},        {fn_tan, tangent},     {fn_random, random_number}, {fn_idx, idx},
};

constinit const std::span<const built_in> number_functions = list;
