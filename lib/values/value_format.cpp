// Plain display text of values.
#include "lib/values/value_format.h"

#include <algorithm>
#include <cmath>

#include "lib/character_columns.h"
#include "lib/letters.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/number_tables.h"

// Set before a call of fmt_val, which clears it once the text is made. plain_number and
// external_number can read it too, through format_number, but leave it as it is.
bool fmt_val_have_overflow = false;
bool is_external_field = false;

// Packed fields round the digits on either side of the point up to whole bytes and add one: 5 and
// 2 digits take 3 + 1 + 1 = 5. A descriptor of none of the four kinds is itself the length in
// bytes.
int bytesize(field_desc descriptor) {
    const int digits = integer_digits(descriptor) + decimals(descriptor);
    if (descriptor & fd_binary) return digits <= 4 ? 2 : digits <= 8 ? 4 : digits <= 13 ? 6 : 8;
    if (descriptor & fd_digits) return digits;
    if (descriptor & fd_float) return digits <= 6 ? 4 : 8;
    if (descriptor & fd_packed)
        return (integer_digits(descriptor) + 1) / 2 + (decimals(descriptor) + 1) / 2 + 1;
    return descriptor;
}

int dispsize(field_desc descriptor, column_type type) {
    switch (type) {
        case column_type::date: return 11;
        case column_type::date_time:
        case column_type::local_date_time: return 20;
        case column_type::time: return 8;
        default: break;
    }
    // format_number works out the same width by itself, so the two must change together.
    if (!is_numeric(descriptor)) return descriptor;
    return integer_digits(descriptor) + decimals(descriptor) + (decimals(descriptor) != 0) +
           (type == column_type::money) + ((descriptor & fd_signed) != 0);
}

// The table is read up to 10^31 and the loop goes on from there: 33 takes two more steps. As the
// sign of n is dropped, callers divide where they need a negative power.
double power10(int n) {
    n = std::abs(n);
    double power = powers_of_ten[static_cast<std::size_t>(std::min(n, 31))];
    for (; n > 31; --n) power *= 10;
    return power;
}

// A double beyond the range of 64 bits must not be converted to them, so large numbers go through
// "%.0f".
static std::string digits_of(double whole) {
    return whole < 1e18 ? std::to_string(static_cast<std::uint64_t>(whole)) : text_format("%.0f", whole);
}

// With more decimals than a double can hold: those that tell the number from its neighbours, and zeros.
static std::string known_digits(double magnitude, int places) {
    // Looks for the fewest places at which the rounded number, scaled back, is the same double
    // again. 1234567890123.45 at 5 places is found at 2, so three zeros follow "123456789012345".
    const auto scaled = [=](int known) { return std::round(magnitude * power10(known)); };
    int known = 0;
    while (known < places && scaled(known) / power10(known) != magnitude) ++known;
    return digits_of(scaled(known)).append(static_cast<std::size_t>(places - known), '0');
}

// No zeros stand in front: 0.05 at 2 places is "5" and 0.004 is "0", so callers pad before they
// set the point.
std::string rounded_digits(double magnitude, int places) {
    constexpr double exact_below = 0x1p53;
    const double scaled = magnitude * power10(places);
    // From 2^53 on a double has no fraction left, so the scaled number can show digits that the
    // original did not have. Without places nothing was scaled.
    if (scaled >= exact_below && places > 0) [[unlikely]]
        return known_digits(magnitude, places);
    const double whole = std::floor(scaled);
    return digits_of(whole + rounds_up(scaled, whole));
}

double nearest_amount(double value, int places, double largest) {
    constexpr int exact_digits = 15;
    constexpr double exact_below = 0x1p50;  // 15 digits, and a few numbers of 16
    const double magnitude = std::fabs(largest);
    // Written as a negation so that NaN returns here as well. Below 10^13 the loop stops at two
    // places at the latest, as 10^15 is less than 2^50.
    if (!(magnitude < powers_of_ten[exact_digits - 2])) return value;
    places = std::min(places, exact_digits);
    while (magnitude * powers_of_ten[places] >= exact_below) --places;
    return std::round(value * powers_of_ten[places]) / powers_of_ten[places];
}

// `digits` counts the integer digits, so the exponent is one less. 1234567 in 5 columns: "E+6"
// leaves room for 2, one is kept for a point, and "1E+6" comes out behind a blank.
std::string exponent_form(double value, int digits, int width) {
    const bool negative = value < 0;
    const int room = width - (digits > 10 ? 4 : 3) - negative;
    if (digits >= 99 || room < 1) return std::string(static_cast<std::size_t>(width), '?');
    int shown = std::min(room, digits);
    if (shown > 1) --shown;  // for the point
    std::string mantissa = rounded_digits(std::fabs(value) / power10(digits - shown), 0);
    // Rounding has added a digit, so the next power of ten is formatted instead: -99999999 in 7
    // columns gives 100 where two digits have room, and ends as "-1.0E+8". A one with zeros does
    // not round up again, but a longer exponent may leave no room and give '?'.
    if (static_cast<int>(mantissa.size()) > shown)  // 9.96 has become 10.0
        return exponent_form(std::copysign(power10(digits), value), digits + 1, width);
    if (shown > 1) mantissa.insert(1, 1, is_external_field ? '.' : dec_point);
    const std::string text = (negative ? "-" : "") + mantissa + "E+" + std::to_string(digits - 1);
    return std::string(static_cast<std::size_t>(width) - text.size(), ' ') + text;
}

// The fit is judged by the rounded digits: 9.996 with one integer digit and two places counts as
// 10.00 and goes to the exponent form.
static std::string format_number(double value, field_desc descriptor, bool with_currency) {
    const int places = decimals(descriptor);
    const int integers = integer_digits(descriptor);
    const bool is_signed = descriptor & fd_signed;
    const int width = integers + is_signed + with_currency + (places ? places + 1 : 0);
    const std::string overflow(static_cast<std::size_t>(width), '?');
    if (fmt_val_have_overflow || !std::isfinite(value)) return overflow;
    std::string digits = rounded_digits(std::fabs(value), places);
    // Has to come before zeros are inserted, since zero is recognized as just "0". So -0.001 at 2
    // places passes even in a field without a sign.
    const bool negative = shows_negative(value, digits);
    if (negative && !is_signed) return overflow;
    if (static_cast<int>(digits.size()) <= places)
        digits.insert(0, static_cast<std::size_t>(places + 1) - digits.size(), '0');
    const std::size_t whole = digits.size() - static_cast<std::size_t>(places);
    // A field without integer digits shows 0.50 as ".50", but has no place for the 1 of 1.50.
    const bool below_one = whole == 1 && digits[0] == '0';
    if (static_cast<int>(whole) > integers && !(integers == 0 && below_one))
        return exponent_form(value, static_cast<int>(whole), width);
    std::string text;
    if (is_signed) text += negative ? '-' : ' ';
    if (with_currency) text += currency;
    if (integers > 0) text.append(digits, 0, whole);
    if (places) (text += is_external_field ? '.' : dec_point).append(digits, whole);
    return std::string(static_cast<std::size_t>(width) - text.size(), ' ') + text;
}

std::string external_number(double value, int places) {
    constexpr int most_digits_shown = 18;
    const double magnitude = std::fabs(value);
    // From 18 digits on, which is 10^15 at 2 places, and for NaN, format_number takes over, with
    // its exponent form and '?'.
    if (places >= most_digits_shown || !(magnitude < powers_of_ten[most_digits_shown - 1 - places])) {
        // fmt_val is not there to clear the flag, so the scope puts the old value back.
        const scoped_value external(is_external_field, true);
        const field_desc form = signed_float_desc(most_digits_shown - places, places);
        return std::string(trimmed(format_number(value, form, false)));
    }
    std::string text = rounded_digits(magnitude, places);
    const bool negative = shows_negative(value, text);
    const auto behind = static_cast<std::size_t>(places);
    if (text.size() <= behind) text.insert(0, behind + 1 - text.size(), '0');
    if (behind > 0) text.insert(text.size() - behind, 1, '.');
    if (negative) text.insert(0, 1, '-');
    return text;
}

std::string plain_number(double value) {
    constexpr int significant = 15, most_places = 8, most_integers = 18;
    const double magnitude = std::fabs(value);
    if (!(magnitude < powers_of_ten[significant])) {
        const std::string text = format_number(value, signed_float_desc(most_integers), false);
        return text.substr(text.find_first_not_of(' '));
    }
    // The way through an integer also drops the sign of a negative zero.
    if (magnitude == std::floor(magnitude)) return std::to_string(static_cast<std::int64_t>(value));
    // Places are given up until integers and decimals make 15 digits together: 1234567890.125
    // keeps 5.
    std::size_t places = most_places;
    while (magnitude >= powers_of_ten[significant - places]) --places;
    std::string text = rounded_digits(magnitude, static_cast<int>(places));
    if (text == "0") return text;
    // Counting the places keeps the zeros in front of the point: 100.0000000001 must become "100",
    // not "1".
    for (; places > 0 && text.back() == '0'; --places) text.pop_back();
    if (text.size() <= places) text.insert(0, places + 1 - text.size(), '0');
    if (places > 0) text.insert(text.size() - places, 1, dec_point);
    return value < 0 ? '-' + text : text;
}

std::string fmt_letters(std::string_view text, int columns) {
    const auto width = static_cast<std::size_t>(columns);
    if (_multi_byte_data != 'M' || text.size() <= width) return fmt_alpha(text, columns);
    const std::string_view shown = text_in_columns(text, width);
    // The result can have more bytes than `columns`, so its size is no measure of its width.
    return fmt_alpha(shown, static_cast<int>(std::max(shown.size(), width)));
}

std::string fmt_alpha(std::string_view text, int width) {
    std::string shown(whole_characters(text, static_cast<std::size_t>(width)));
    for (char& c : shown) {
        if (c == '\0')
            c = ' ';
        else if (static_cast<std::uint8_t>(c) < ' ')
            c = '?';
    }
    shown.resize(static_cast<std::size_t>(width), ' ');
    return shown;
}

static std::string english_capitals(int month, std::size_t letters = 3) {
    std::string name = eng_months[static_cast<std::size_t>(month - 1)].substr(0, letters);
    map2upper(name);
    return name;
}

std::string short_month(int month) {
    const std::string english = english_capitals(month);
    if (monthnames == eng_months) return english;
    if (is_external_field)
        return begins_other_month(english, month) ? english_capitals(month, english.npos) : english;
    const std::string& name = monthnames[static_cast<std::size_t>(month - 1)];
    const std::string start = name.substr(0, english.size());
    // Looks one byte beyond the three that are taken: if that one continues a character, the third
    // byte would cut it in two.
    const bool has_room = std::ranges::none_of(name.substr(0, english.size() + 1), continues_character);
    return has_room && !start.empty() && !begins_other_month(start, month) ? start : english;
}

// "21-JUN-2000"
static std::string format_date(std::int64_t day_number) {
    // Checked before the cast to 16 bits, which would wrap a day outside the range into some other
    // date.
    if (day_number < 0 || day_number > last_day_number) return std::string(11, '?');
    const calendar_date date = convdate(static_cast<std::uint16_t>(day_number));
    std::string text =
        text_format("%02d-%s-%04d", date.day, short_month(date.month).c_str(), date.year + _zor_year_offset);
    text.resize(std::max<std::size_t>(text.size(), 11), ' ');
    return text;
}

static std::string format_time(std::int64_t seconds) {
    if (fmt_val_have_overflow || seconds >= seconds_per_day) return "????????";
    const int time = static_cast<int>(seconds);
    return text_format("%02d:%02d:%02d", time / 3600, time / 60 % 60, time % 60);
}

static std::string format_date_time(std::int64_t seconds) {
    // One second before 1970 is day -1 and second 86399, "23:59:59". Plain division would give day
    // 0 and a negative time.
    const std::int64_t days =
        (seconds + seconds_per_day) / seconds_per_day - 1;  // rounds down from a day before 1970
    return format_date(days + day_of_1970) + " " + format_time(seconds - days * seconds_per_day);
}

static std::string format_value(double value, field_desc descriptor, column_type type) {
    if (std::isnan(value)) return std::string(static_cast<std::size_t>(dispsize(descriptor, type)), '?');
    switch (type) {
        // Zero is no date and stays blank, here and in the two kinds with a time; a time of zero
        // is midnight and shows as "00:00:00".
        case column_type::date: return value == 0 ? std::string(11, ' ') : format_date(double2long(value));
        case column_type::date_time:
            if (value != 0) return format_date_time(to_local_time(double2ulong(value)));
            return std::string(20, ' ');
        case column_type::local_date_time:
            return value == 0 ? std::string(20, ' ') : format_date_time(double2ulong(value));
        case column_type::time: return format_time(double2ulong(value));
        default: return format_number(value, descriptor, type == column_type::money);
    }
}

std::string fmt_val(double value, field_desc descriptor, column_type type) {
    // The flags are read while the text is made, so they can be cleared only after it.
    std::string text = format_value(value, descriptor, type);
    fmt_val_have_overflow = false;
    is_external_field = false;
    return text;
}
