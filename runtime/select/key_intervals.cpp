/*
 * Turns conditions on values into closed intervals of stored bytes for one key part, in the order
 * that the index has. `limit` empties the list, lets `add_range` append what a range comes to as a
 * number or a text, and has `tidy_intervals` sort and merge the result. `pin` does this for one
 * known value, with a plain copy where the forms agree. The constructor settles how bytes compare
 * and which numbers are stored exactly, and the later steps rest on that. An interval may be wider
 * than its condition. `interval_from` finds a value's place among the finished intervals.
 */
#include "runtime/select/key_intervals.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <string>

#include "lib/values/value_stack.h"

constexpr double endless = std::numeric_limits<double>::infinity();

// --- values

plain_value value_in(const std::uint8_t* stored, field_desc desc) {
    // A text isn't copied: it points into `stored`, which must outlive the result.
    plain_value value{.numeric = is_numeric(desc)};
    if (value.numeric)
        get_val(stored, desc, value.number);
    else
        value.text = text_view(stored, desc);
    return value;
}

int cmp_values(const plain_value& a, const plain_value& b) {
    return a.numeric ? cmp(a.number, b.number) : cmp(a.text, b.text);
}

// A bound of the other kind doesn't restrict the value. Otherwise the order picks the flag that
// decides: 5 against a bound of 7 comes out negative, so `cmp_less` must be set.
static bool satisfies(const plain_value& value, const value_bound& bound) {
    if (value.numeric != bound.value.numeric) return true;
    const bool any_case = bound.flags & cmp_ignore_case;
    if (bound.flags & cmp_is_like) return cmp_like(value.text, bound.value.text, any_case) == 0;
    const int order = any_case && !value.numeric ? cmpalpha_nocase(value.text, bound.value.text)
                                                 : cmp_values(value, bound.value);
    return bound.flags & (order < 0 ? cmp_less : order > 0 ? cmp_greater : cmp_equal);
}

// No ranges at all match nothing, while a range without bounds matches every value.
bool in_any_range(const plain_value& value, std::span<const value_range> alternatives) {
    return std::ranges::any_of(alternatives, [&](const value_range& bounds) {
        return std::ranges::all_of(bounds, [&](const value_bound& bound) { return satisfies(value, bound); });
    });
}

// Whether a comparison excludes the values above, or below, its own.
static bool closes(const value_bound& bound, bool high) {
    // An equal bound closes both sides. One that allows less and greater, thus unequal, closes
    // neither and narrows nothing.
    return (bound.flags & cmp_is_like) || !(bound.flags & (high ? cmp_greater : cmp_less));
}

// --- the order of stored values

static bool is_signed_binary(field_desc desc) {
    return (desc & fd_binary) && (desc & fd_signed);
}

// In two's complement the sign bit leads, so compared as plain bytes -1 (FF FF ...) comes after
// the positive numbers.
bool keeps_value_order(const object_field& field, char driver) {
    if (driver == 'M' || !is_numeric(field.desc) || !(field.desc & fd_signed)) return true;
    return field.desc & fd_binary ? field.size <= 4 : !(field.desc & fd_digits);
}

// The largest number that goes into the field and comes back as it was.
static double capacity(const object_field& field) {
    // A double holds every whole number up to 2^53, about 9.007e15; the cap stays just below that.
    constexpr double exact_digits = 9e15;
    const double scale = powers_of_ten[decimals(field.desc)];
    if (field.desc & fd_binary) {
        // The sign takes one bit: a signed field of 2 bytes has 15, which makes 32767, or 327.67
        // with 2 decimals.
        const int bits = 8 * field.size - (field.desc & fd_signed ? 1 : 0);
        return std::min(std::ldexp(1, bits) - 1, exact_digits) / scale;
    }
    if (field.desc & fd_float) return std::numeric_limits<float>::max();
    const int digits = std::min(integer_digits(field.desc) + decimals(field.desc), most_digits);
    return std::min(largest_of_digits[digits], exact_digits) / scale;
}

// Long signed binaries outside 'M' keep `by_bytes`, as the index there ignores the sign. Under 'M'
// a binary of 8 bytes compares as signed even if it is described as unsigned.
key_part::key_part(const object_field& of, bool is_descending, char driver)
    : field(of), descending(is_descending), order(by_bytes), in_value_order(keeps_value_order(of, driver)) {
    const field_desc desc = field.desc;
    if (!is_numeric(desc)) {
        if (driver == 'M') order = by_text;
        return;
    }
    if (desc & fd_binary) {
        if (in_value_order && ((desc & fd_signed) || (driver == 'M' && field.size == 8)))
            order = by_signed_bytes;
    } else if ((desc & fd_float) || driver == 'M') {
        order = by_number;
    }
    most = capacity(field);
    least = desc & (fd_signed | fd_float) ? -most : 0;
}

int key_part::compare_otherwise(const std::uint8_t* a, const std::uint8_t* b) const {
    if (order == by_text) return cmpalpha(text_view(a, field.size), text_view(b, field.size));
    const double left = value_in(a, field.desc).number, right = value_in(b, field.desc).number;
    return left < right ? -1 : left > right;
}

// For 2 bytes, FF FF with its top bit flipped is 7F FF, or 32767, and 00 00 becomes 80 00, or
// -32768.
static void put_signed_extreme(std::uint8_t* to, int size, bool highest) {
    std::memset(to, highest ? 0xFF : 0, size);
    to[0] ^= 0x80;
}

// Every pair of digits 99, behind the largest exponent: a field may hold more than its picture says.
static void put_packed_extreme(std::uint8_t* to, int size, bool highest) {
    std::memset(to, highest ? 99 : 0, size);
    to[0] = highest ? 0xFF : 1;  // an exponent byte of 0 reads as zero
}

void key_part::put_extreme(std::uint8_t* to, bool highest) const {
    if (order == by_signed_bytes)
        put_signed_extreme(to, field.size, highest);
    else if (order != by_number)
        std::memset(to, highest ? 0xFF : 0, field.size);
    else if (field.desc & fd_float)
        store_val(highest ? endless : -endless, field.desc, to);
    else if (!(field.desc & fd_digits))
        put_packed_extreme(to, field.size, highest);
    else
        (highest ? high_val : low_val)(to, field.desc, column_type::numeric);
}

// --- intervals

// A new one, of all values.
std::uint8_t* key_part::add_interval() {
    // The low end comes first, then the high one. Resizing may move `ends`, so a pointer from an
    // earlier call is invalid after this.
    const std::size_t at = 2 * static_cast<std::size_t>(count++) * field.size;
    ends.resize(at + 2 * field.size);
    put_extreme(&ends[at], false);
    put_extreme(&ends[at + field.size], true);
    return &ends[at];
}

// A number beyond which the field holds no value that satisfies the bound. Storing never changes the order of
// two numbers, so it may be stored as it is.
double key_part::storable_bound(const value_bound& bound, bool high) const {
    const double outwards = high ? 1 : -1;
    // The slack goes outwards, so that a stored number that differs from the bound by rounding
    // alone isn't shut out.
    const double value = bound.value.number + outwards * 2 * decimal_error(std::fabs(bound.value.number));
    const auto fits = [&](double number) { return number >= least && number <= most; };
    const auto as_stored = [&](double number) {
        std::uint8_t stored[64];
        store_val(number, field.desc, stored);
        return value_in(stored, field.desc);
    };
    if (!(field.desc & (fd_binary | fd_digits)) || !fits(value)) return value;
    const plain_value nearest = as_stored(value);
    const int side = cmp_values(nearest, bound.value) * (high ? 1 : -1);
    if (side < 0 || (side == 0 && (bound.flags & cmp_equal))) return nearest.number;
    // One unit of the last decimal inwards. Where the nearest stored number is 5 and there are no
    // decimals, `< 5` gives side 0 without `cmp_equal`, so the high end becomes 4.
    const double inner = nearest.number - outwards / powers_of_ten[decimals(field.desc)];
    return fits(inner) ? as_stored(inner).number : nearest.number;
}

// An end beyond the exact numbers becomes an extreme, because a field may hold more than `most`,
// as 8 bytes can. An end past the opposite limit is clamped, which widens the interval: a low end
// above `most` comes down to `most`.
void key_part::put_number(std::uint8_t* to, double value, bool high) const {
    if (high ? value <= most : value >= least)
        store_val(std::clamp(value, least, most), field.desc, to);
    else if (is_signed_binary(field.desc))
        put_signed_extreme(to, field.size, high);
    else
        put_extreme(to, high);
}

void key_part::add_number_interval(double low, double high) {
    if (low > high) return;
    std::uint8_t* const interval = add_interval();
    put_number(interval, low, false);
    put_number(interval + field.size, high, true);
}

void key_part::add_numbers(std::span<const value_bound> bounds) {
    double low = -endless, high = endless;
    for (const value_bound& bound : bounds) {
        if (!bound.value.numeric) continue;
        if (closes(bound, false)) low = std::max(low, storable_bound(bound, false));
        if (closes(bound, true)) high = std::min(high, storable_bound(bound, true));
    }
    // A single number is one point in either order, so it needs no split.
    if (in_value_order || low >= high) return add_number_interval(low, high);
    // Signed digits out of value order get the whole range; the bounds don't narrow it.
    if (!is_signed_binary(field.desc)) return void(add_interval());
    // Without decimals, -5 to 10 becomes 0 to 10 and -5 to -1. An empty half drops out: for 3 to
    // 10 the second would run from 3 to -1.
    add_number_interval(std::max(low, 0.0), high);  // in the index the negative ones follow these
    add_number_interval(low, std::min(high, -1 / powers_of_ten[decimals(field.desc)]));
}

// The first or last stored text that can equal the bound, or match it as a pattern.
void key_part::put_text(std::uint8_t* to, const value_bound& bound, bool high) const {
    const bool pattern = bound.flags & cmp_is_like;
    // In a field of 4 bytes, = 'ab' runs from 'ab' with two zero bytes to 'ab' with two blanks,
    // which covers both ways to pad it. LIKE 'ab%c' keeps 'ab' and ends in FF FF.
    std::string_view text = bound.value.text.substr(0, bound.value.text.find('\0'));
    if (pattern) text = text.substr(0, text.find_first_of("%_"));
    while (!text.empty() && static_cast<unsigned char>(text.back()) <= ' ') text.remove_suffix(1);
    std::memset(to, !high ? 0 : pattern ? 0xFF : ' ', field.size);
    std::copy_n(text.begin(), std::min<std::size_t>(text.size(), field.size), to);
}

// Narrows one interval in place. Bounds that ignore case are skipped, as their matches don't lie
// together in byte order. A strict bound counts as closed: `< 'm'` still lets 'm' in.
void key_part::add_texts(std::span<const value_bound> bounds) {
    std::uint8_t* const low = add_interval();
    std::uint8_t* const high = low + field.size;
    std::uint8_t end[io_max_record];
    for (const value_bound& bound : bounds) {
        if (bound.value.numeric || (bound.flags & cmp_ignore_case)) continue;
        for (const bool upper : {false, true}) {
            if (!closes(bound, upper)) continue;
            put_text(end, bound, upper);
            const int side = std::memcmp(end, upper ? high : low, field.size);
            if (upper ? side < 0 : side > 0) std::memcpy(upper ? high : low, end, field.size);
        }
    }
    // One value: the field has one way to pad it.
    if (cmpalpha(text_view(low, field.size), text_view(high, field.size)) == 0)
        std::memcpy(field.type == column_type::string ? high : low,
                    field.type == column_type::string ? low : high, field.size);
    // Bounds that contradict each other leave the low end above the high one, so the interval is
    // taken back.
    if (compare(low, high) > 0) --count;
}

void key_part::add_range(std::span<const value_bound> bounds) {
    is_numeric(field.desc) ? add_numbers(bounds) : add_texts(bounds);
}

// Sorts the intervals and makes one of those that overlap.
void key_part::tidy_intervals() {
    if (count < 2) return;
    const std::size_t size = field.size;
    // The sorted pointers lead into this copy, because `ends` is overwritten during the merge.
    const std::vector<std::uint8_t> untidy = ends;
    std::vector<const std::uint8_t*> starts;
    for (int i = 0; i < count; ++i) starts.push_back(&untidy[2 * size * i]);
    std::ranges::sort(starts, [&](auto* a, auto* b) { return compare(a, b) < 0; });
    count = 0;
    std::uint8_t* last_end = nullptr;
    for (const std::uint8_t* const start : starts) {
        // 1 to 5, 3 to 9 and 12 to 12 become 1 to 9 and 12 to 12. Intervals that share an end
        // merge as well.
        if (!last_end || compare(start, last_end) > 0) {
            last_end = &ends[2 * size * count++ + size];
            std::memcpy(last_end - size, start, 2 * size);
        } else if (compare(start + size, last_end) > 0) {
            std::memcpy(last_end, start + size, size);
        }
    }
}

void key_part::limit(std::span<const value_range> alternatives) {
    count = 0;
    for (const value_range& bounds : alternatives) add_range(bounds);
    tidy_intervals();
}

// In another form the value is treated as an equal bound, and one that the field can't hold leaves
// no interval: 5.5 without decimals gives a low end of 6 and a high end of 5.
void key_part::pin(const std::uint8_t* value, const object_field& form) {
    if (same_form(form, field)) {
        count = 1;
        ends.resize(2 * field.size);
        std::memcpy(&ends[0], value, field.size);
        std::memcpy(&ends[field.size], value, field.size);
        return;
    }
    count = 0;
    const value_bound equal{value_in(value, form.desc), cmp_equal};
    add_range({&equal, 1});
    tidy_intervals();
}

// A binary search, so the intervals must be tidy. With 1 to 3 and 7 to 9, the value 5 gives the
// second going up and the first going down.
int key_part::interval_from(const std::uint8_t* value, bool rising) const {
    int first = 0, last = count;  // those before `first` lie below the value, or going down, not above it
    while (first < last) {
        const int middle = (first + last) / 2, side = compare(end_of(middle, rising), value);
        if (rising ? side < 0 : side <= 0)
            first = middle + 1;
        else
            last = middle;
    }
    if (!rising) return first - 1;
    return first < count ? first : -1;
}
