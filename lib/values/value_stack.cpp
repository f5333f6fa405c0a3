/*
 * Evaluates expressions on a stack kept in three parallel arrays, with `sp` as the shared index of
 * the top. Operands are pushed first; a two-operand operator then lowers `sp`, reads the right
 * operand from the slot just above it and puts its result in place of the left one, except where a
 * comparison decides a chain. `store` ends an expression by moving its single remaining value into
 * a field. Too many or too few entries end the program through `stop`.
 */
#include "lib/values/value_stack.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "lib/character_columns.h"
#include "lib/program_hooks.h"

stack_entry stack[stack_size];
// Tells which member of the union in `stack` is valid, so the two must change together.
field_desc st_desc[stack_size];
column_type st_type[stack_size];
int sp = -1;
std::uint32_t def_cmp_collate = 0;
void (*zero_div_proc)() = nullptr;

// Empties the stack first, so that a `tidy_up` that unwinds by an exception leaves it usable.
// `tidy_up` must not return, since this function is declared noreturn.
[[noreturn]] static void stop(const char* why) {
    sp = -1;
    hooks.message(why);
    tidy_up(-1);
}

static void replace_by_truth(int entry, bool truth) {
    replace_operands(entry, truth);
}

void stackoflow() {
    stop("Internal operations stack overflow - aborting");
}

void operror() {
    stop("Internal error in operations table - aborting");
}

// A number is copied bytewise, so its address needs no alignment. A text is only pointed to and
// must outlive the entry.
void pushlit(const void* value, field_desc desc) {
    if (!is_numeric(desc)) return push_text(static_cast<const std::uint8_t*>(value), desc);
    double number;
    std::memcpy(&number, value, sizeof number);
    push_number(number);
}

// Exactly one entry may be left, and it must be of the field's kind, number or text.
void store(std::uint8_t* field, field_desc desc, column_type type) {
    if (sp != 0 || is_numeric(desc) != is_numeric(st_desc[0])) operror();
    sp = -1;
    if (is_numeric(desc)) return store_val(stack[0].number, desc, field);

    // Strings are filled with NUL bytes, other texts with blanks, and the padding at the end of the value
    // becomes the field's own.
    const char padding = type == column_type::string ? '\0' : ' ',
               foreign_padding = type == column_type::string ? ' ' : '\0';
    std::size_t length = fitting_text(stack_text(0), desc).size();
    // The text is referred to in place and may lie in the field itself, so the two ranges can
    // overlap.
    std::memmove(field, stack[0].text, length);
    while (length > 0 && field[length - 1] == foreign_padding) --length;
    // Also overwrites the foreign padding that was just cut off: "AB" and two blanks in a string
    // field of 4 shrink to length 2 and get two NUL bytes.
    std::memset(field + length, padding, desc - length);
}

// What is further from a decimal than the error of its amount is none, but perhaps a twelfth, and stays.
double small_rest(double magnitude, double rest) {
    constexpr int all_places = 15, most_places = 11;  // of 10,000 and more
    if (magnitude >= coarse_from) return nearest_amount(rest, all_places, magnitude);
    // Keeps as many places as the magnitude leaves room for below 2^50: for 1138724.2746 the loop
    // goes down from 11 to 8, as nine places would give about 1.139e15.
    int places = most_places;
    while (magnitude * powers_of_ten[places] >= 0x1p50) --places;
    // At 1.5 * 2^52 neighbouring doubles are 1 apart, so the addition rounds to a whole number and
    // the subtraction gives it back, for either sign. Compiler options that reorder floating-point
    // arithmetic would cancel the two.
    constexpr double without_fractions = 0x1.8p52;  // rounds what is added to it, sooner than std::round
    const double whole = rest * powers_of_ten[places] + without_fractions - without_fractions;
    const double decimal = whole / powers_of_ten[places];
    // The tolerance is one to two units in the last place of the magnitude.
    if (std::fabs(decimal - rest) <= magnitude * 0x1p-52) [[likely]]
        return decimal;
    return rest;
}

double exact_zero(double number) {
    // Negated so that a NaN is returned as it is, too.
    if (!(std::fabs(number) <= least_error)) return number;
    constexpr int all_places = 15;
    constexpr double error = 1e-14;  // of a product that is such a decimal
    const double decimal = nearest_amount(number, all_places);
    return std::fabs(decimal - number) <= std::fabs(decimal) * error ? number : 0;
}

static void check_divisor(double divisor) {
    if (divisor == 0.0 && zero_div_proc) zero_div_proc();
}

// The divisor passes `exact_zero` before the check, so 5 / (45.3 - 45.1 - 0.2) counts as a
// division by zero. The dividend is read after `zero_div_proc` has run, which therefore must leave
// its entry alone.
void divide() {
    const int left = pop_right_operand();
    const double divisor = exact_zero(stack[left + 1].number);
    check_divisor(divisor);
    replace_operands(left, divisor == 0.0 ? stack[left].number : stack[left].number / divisor);
}

void rem() {
    const int left = pop_right_operand();
    const double dividend = stack[left].number, divisor = std::fabs(exact_zero(stack[left + 1].number));
    check_divisor(divisor);
    // The sign of the divisor was dropped because `fmod` follows the dividend alone; by zero it
    // would give NaN, hence the separate case.
    double rest = divisor == 0.0 ? dividend : without_error_of(dividend, std::fmod(dividend, divisor));
    // A rest that equals the divisor but for rounding is none: 0.3 holds 0.1 three times.
    if (rest == 0 || std::fabs(divisor - std::fabs(rest)) < decimal_error(std::fabs(dividend))) rest = 0;
    replace_operands(left, rest);
}

int stack_and() {
    const int left = pop_right_operand();
    const bool truth = stack[left].number != 0 && stack[left + 1].number != 0;
    replace_by_truth(left, truth);
    return truth;
}

int stack_or() {
    const int left = pop_right_operand();
    const bool truth = stack[left].number != 0 || stack[left + 1].number != 0;
    replace_by_truth(left, truth);
    return truth;
}

int stack_not() {
    if (sp < 0) operror();
    const bool truth = stack[sp].number == 0;
    replace_by_truth(sp, truth);
    return truth;
}

int cmp(std::string_view a, std::string_view b, std::uint16_t flags) {
    const bool ignore_case = flags & cmp_ignore_case;
    if (flags & cmp_is_like) return cmp_like(a, b, ignore_case);
    if (ignore_case) return cmpalpha_nocase(a, b);
    // The default order is added only when the caller has chosen none, so `cmp_bytes` keeps it
    // out.
    const std::uint32_t choice = flags & (cmp_collating | cmp_bytes) ? flags : flags | def_cmp_collate;
    return choice & cmp_collating ? hooks.io_sort_cmp_str(a, b) : cmpalpha(a, b);
}

[[gnu::noinline]] static int compare_texts(int left, std::uint16_t flags) {
    if (is_numeric(st_desc[left]) || is_numeric(st_desc[left + 1])) operror();
    return cmp(stack_text(left), stack_text(left + 1), flags);
}

int compare(std::uint16_t flags) {
    const int left = pop_right_operand();
    const bool numbers = !(flags & cmp_is_like) && is_numeric(st_desc[left]);
    const int order = numbers ? cmp(stack[left].number, stack[left + 1].number) : compare_texts(left, flags);
    const bool truth = counts_as_true(order, flags);
    // When the chain is decided, `sp` already stands on the left operand, which stays for the
    // caller.
    if (flags & cmp_decides && truth == !(flags & cmp_false_decides)) return truth;

    if (!(flags & cmp_keep_stack)) sp = 0;
    replace_by_truth(sp, truth);
    return truth;
}

int cmp(std::string_view a, std::string_view b) {
    return hooks.io_sort_cmp_str(a, b);
}

// `desc_a` alone chooses the kind of comparison, so both entries must be of the same kind.
int cmp(const stack_entry& a, const stack_entry& b, field_desc desc_a, field_desc desc_b) {
    if (is_numeric(desc_a)) return cmp(a.number, b.number);
    return cmp(text_view(a.text, desc_a), text_view(b.text, desc_b));
}

// Goes in steps of 38 to stay within the indexes used on the table: 45 places multiply by 10^38,
// then by 10^7. Negative places divide, because powers such as 10^-2 have no exact double.
void scale(double& value, int places) {
    for (; places > 38; places -= 38) value *= powers_of_ten[38];
    for (; places < -38; places += 38) value /= powers_of_ten[38];
    if (places >= 0)
        value *= powers_of_ten[places];
    else
        value /= powers_of_ten[-places];
}
