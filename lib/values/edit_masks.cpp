// Shows values under the edit masks that lib/values/pictures.cpp compiles.
#include <algorithm>
#include <cmath>

#include "lib/site/settings.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/pictures.h"
#include "lib/values/value_format.h"

static bool holds(std::string_view mask, std::string_view fields) {
    return mask.find_first_of(fields) != std::string_view::npos;
}

// CR and DR stand as one character in the mask and take two in the text, so "999c" is five wide.
static std::size_t number_width(std::string_view mask) {
    return mask.size() + static_cast<std::size_t>(std::count_if(mask.begin(), mask.end(),
                                                                [](char c) { return c == 'c' || c == 'd'; }));
}

namespace {

// A currency sign or sign that moves right over leading zeros.
struct floating_sign {
    // The place of the sign in the text, or npos until it is first written.
    std::size_t at = std::string::npos;
    char sign;

    // Blanks the old place and writes the sign anew at the end, so the text grows by one character
    // as it would for a digit. Under "$$$9" a 5 passes through "$", " $" and "  $" to "  $5".
    void move_to_end(std::string& text) {
        if (at < text.size()) text[at] = ' ';
        at = text.size();
        text += sign;
    }
};

// Lays the digits of a number under a mask.
struct mask_writer {
    // Digits without a decimal point, used up from the front. This is only a view, so the string
    // behind it must outlive the writer.
    std::string_view digits;
    bool negative;
    floating_sign currency_sign;
    floating_sign minus;
    std::string text = {};
    bool significant = false;  // past the leading zeros
    std::size_t vanishing_point = std::string::npos;
    std::size_t vanishing_digits = 0;
    bool has_decimals = false;  // behind the vanishing point, other than zero

    void put_digit(char mask, floating_sign* floating) {
        const char digit = digits.empty() ? '0' : digits[0];
        digits.remove_prefix(std::min<std::size_t>(1, digits.size()));
        // A '9' ends the suppression of zeros even if its own digit is 0, and the digits behind it
        // are shown too.
        significant |= digit != '0' || mask == '9';
        if (vanishing_point != std::string::npos) {
            ++vanishing_digits;
            has_decimals |= digit != '0';
        }
        if (significant)
            text += digit;
        else if (floating)
            floating->move_to_end(text);
        else
            text += mask == '*' ? '*' : ' ';
    }

    // The first position of a floating sign holds just the sign and uses up no digit; the further
    // ones are digit positions. `put_digits` in the picture compiler counts them the same way.
    void put_sign(char mask, floating_sign& floating) {
        if (floating.at == std::string::npos)
            floating.move_to_end(text);
        else
            put_digit(mask, &floating);
    }

    void put_separator(char next_mask) {
        if (significant) {
            text += punctuation;
            return;
        }
        // A sign right before the separator takes its place, next to the digit that may follow.
        for (floating_sign* floating : {&currency_sign, &minus}) {
            const char own_mask = floating == &minus ? '-' : '$';
            // While a sign is unplaced, `at` is npos and `at + 1` wraps to 0, which would match an
            // empty text; hence the last condition. Under "$,999" a 5 becomes " $005", with the
            // sign in the place of the separator.
            if ((next_mask == '9' || next_mask == own_mask) && floating->at + 1 == text.size() &&
                !text.empty())
                return floating->move_to_end(text);
        }
        text += ' ';
    }

    void put(char mask, char next_mask) {
        switch (mask) {
            case '9':
            case 'z':
            case '*': put_digit(mask, nullptr); break;
            case '$': put_sign(mask, currency_sign); break;
            case '-': put_sign(mask, minus); break;
            case ',': put_separator(next_mask); break;
            // Remembers where the point will stand, then goes on as for a normal point. Whether it
            // disappears is known only after the last digit.
            case 't': vanishing_point = text.size(); [[fallthrough]];
            case '.':
                text += dec_point;
                // Zeros behind the point are no leading zeros: 0.05 needs both of its decimals.
                significant = true;
                break;
            case '(':
            // Values that aren't negative get blanks of the same width, here and for CR and DR, so
            // that columns stay aligned.
            case ')': text += negative ? mask : ' '; break;
            case 'c': text += negative ? "CR" : "  "; break;
            case 'd': text += negative ? "DR" : "  "; break;
            case 'b': text += ' '; break;
            default:
                // Control characters are dropped. Without the cast, bytes from 0x80 on would be
                // negative where char is signed, and would be dropped as well.
                if (static_cast<std::uint8_t>(mask) >= ' ') text += mask;
        }
    }
};

}  // namespace

// `digits` are those of the mask, and more than it has room for. A whole number may still find room between
// the mask's other characters; of any other, the last digits would be missed.
static std::string format_too_large(double value, std::string_view digits, int places,
                                    std::string_view mask) {
    const std::size_t width = number_width(mask);
    const int room = static_cast<int>(std::min<std::size_t>(width, 18));
    // The caller has found more digits than the mask has positions, so there are more of them than
    // decimal places and this can't fall below zero.
    const std::size_t whole = digits.size() - static_cast<std::size_t>(places);
    const field_desc descriptor =
        value < 0 ? make_desc(fd_float | fd_signed, room - 1, 0) : make_desc(fd_float, room, 0);
    // Under "zz9.99", 12345.00 has only zeros behind its five whole digits and is shown as "
    // 12345". 12345.67 would lose its decimals that way and takes the exponent form.
    const std::string text = digits.find_first_not_of('0', whole) == std::string_view::npos
                                 ? fmt_val(value, descriptor, column_type::numeric)
                                 : exponent_form(value, static_cast<int>(whole), room);
    // The text must not be longer than the width, because the difference is unsigned.
    return std::string(width - text.size(), ' ') + text;
}

static std::string format_number(double value, field_desc descriptor, std::string_view mask) {
    const std::string overflow(number_width(mask), '?');
    // The flag tells of an overflow from before this call; `fmt_numed_ex` clears it once the value
    // is shown.
    if (fmt_val_have_overflow || !std::isfinite(value)) return overflow;
    std::string digits = rounded_digits(std::fabs(value), decimals(descriptor));
    const bool negative = shows_negative(value, digits);
    if (negative && !(descriptor & fd_signed) && _zor_trap_errors) return overflow;
    const auto width = static_cast<std::size_t>(integer_digits(descriptor) + decimals(descriptor));
    // From here on an empty string means zero, which the lines below tell from other values.
    if (digits == "0") digits.clear();
    if (digits.size() > width) return format_too_large(value, digits, decimals(descriptor), mask);
    // Without a '9' a zero leaves the whole field blank, including currency sign, stars and point.
    if (digits.empty() && !holds(mask, "9")) return std::string(number_width(mask), ' ');
    // Leading zeros bring the digits up to the positions of the mask: 1.5 with three integers and
    // two decimals is "150" and becomes "00150".
    digits.insert(0, width - digits.size(), '0');

    mask_writer writer{.digits = digits,
                       .negative = negative,
                       .currency_sign = {.sign = currency},
                       .minus = {.sign = negative ? '-' : ' '}};
    for (std::size_t i = 0; i < mask.size(); ++i)
        writer.put(mask[i], i + 1 < mask.size() ? mask[i + 1] : '\0');
    // Blanks the point and the digits behind it if they are all zero: under "zz9t99", 12.00 is "
    // 12" and three blanks, while 12.50 is " 12.50".
    if (writer.vanishing_point != std::string::npos && !writer.has_decimals)
        std::fill_n(writer.text.begin() + static_cast<std::ptrdiff_t>(writer.vanishing_point),
                    std::min(writer.vanishing_digits + 1, writer.text.size() - writer.vanishing_point), ' ');
    return writer.text;
}

namespace {

// Day number 0 stands for no date. The seconds can go beyond one day when hours are added up.
struct moment {
    std::uint16_t day_number;
    int seconds;
};

}  // namespace

constexpr int seconds_of_two_digits = 100 * 3600;  // of hours

// Without hours, as in "mm:ss", the minutes of a length of time go on behind the 59th.
static bool adds_up_minutes(std::string_view mask, column_type type) {
    return !has_date_and_time(type) && mask.starts_with('I') && !holds(mask, "HhP");
}

static bool is_beyond(double value, std::string_view mask, column_type type) {
    constexpr double late_moment = 1e9;  // in 2001: a number as large is a moment, and no length of time
    if (has_date_and_time(type)) return false;
    const double whole = std::round(value);
    if (whole < 0) return true;
    if (type == column_type::date) return whole > last_day_number;
    // Two digits of minutes reach up to 99:59, which is 5999 seconds.
    if (adds_up_minutes(mask, type) && whole < late_moment) return whole >= 100 * 60;
    const bool is_length = holds(mask, "H") && !holds(mask, "DMmYy") && whole < late_moment;
    return (is_length || type == column_type::time) && whole >= seconds_of_two_digits;
}

// Splits a value into day and seconds. A plain number carries no type, so mask and size decide: up
// to 65535 under a mask without parts of a time it is a day number, otherwise seconds.
static moment moment_of(double value, std::string_view mask, column_type type) {
    const std::uint32_t number = double2ulong(value);
    const bool is_date =
        type == column_type::date || (!is_moment(type) && !holds(mask, "HhISP") && number <= 65535);
    if (is_date) return {static_cast<std::uint16_t>(number), 0};
    std::int64_t seconds = number;
    // A `date_time` is kept in UTC and shown in local time. Zero is left alone because it means
    // empty, and a result before 1970 is held at 0.
    if (type == column_type::date_time && seconds > 0)
        seconds = std::max<std::int64_t>(to_local_time(seconds), 0);
    // Hours that were added up go on behind the 24th.
    if (seconds < seconds_of_two_digits && !has_date_and_time(type) && !holds(mask, "DMmYyP"))
        return {0, static_cast<int>(seconds)};
    // 86460 seconds are one day and 60 seconds, so 2/1/1970 0:01. Less than a whole day leaves day
    // number 0, a time without a date.
    const std::int64_t days = seconds / seconds_per_day;
    return {static_cast<std::uint16_t>(days ? days + day_of_1970 : 0),
            static_cast<int>(seconds % seconds_per_day)};
}

static std::string format_date_time(double value, std::string_view mask, column_type type) {
    const moment when = moment_of(value, mask, type);
    calendar_date date = convdate(when.day_number);
    // Taken before day and month may change places below, because a month name needs the real
    // month.
    const int month = date.month;
    const bool begins_with_year = mask.find_first_of("Yy") < mask.find_first_of("DM");  // everywhere the same
    // One mask serves both orders: 5 March under "D/M/y" begins with 05/03 or, where the month
    // comes first, with 03/05.
    if (date_format != '1' && !begins_with_year && holds(mask, "D") && holds(mask, "M"))
        std::swap(date.day, date.month);
    const int year = date.year + _zor_year_offset;
    const int hour = when.seconds / 3600;
    // Under "I:S" a length of 4500 seconds is 75:00, so the minutes must not start again at 60.
    const int end_of_minutes = when.day_number == 0 && adds_up_minutes(mask, type) ? 100 : 60;

    std::string text;
    std::size_t missing = 0;  // characters of a short month name, made up at the end
    auto two_digits = [&](int number) { text += text_format("%02d", number % 100); };
    for (char c : mask) {
        switch (c) {
            case 'D': two_digits(date.day); break;
            case 'M': two_digits(date.month); break;
            case 'm':
                text += short_month(month);
                // A short name must have no more than three bytes, or the unsigned difference
                // below wraps.
                missing = 3 - short_month(month).size();
                break;
            case 'Y': two_digits(year); break;
            case 'y': text += text_format("%04d", year); break;
            case 'H': two_digits(hour); break;
            case 'h': two_digits(hour == 0 ? 12 : hour > 12 ? hour - 12 : hour); break;
            case 'I': two_digits(when.seconds / 60 % end_of_minutes); break;
            case 'S': two_digits(when.seconds % 60); break;
            case 'P': text += hour >= 12 ? "PM" : "AM"; break;
            case 'b': text += ' '; break;
            // Takes no room in the text; it makes a zero time blank further down.
            case 'z': break;
            default: text += c;
        }
    }
    text.append(missing, ' ');
    // Checked after the text is built, because the question marks take its width.
    if (std::isnan(value) || is_beyond(value, mask, type)) return std::string(text.size(), '?');
    // Midnight without a date is blank under a mask with parts of a date or a 'z'; a plain "H:I"
    // shows 00:00.
    const bool is_empty = when.day_number == 0 && when.seconds == 0 && holds(mask, "DMmYyz");
    return is_empty ? std::string(text.size(), ' ') : text;
}

std::string fmt_numed_ex(double value, field_desc descriptor, std::string_view edit_mask, column_type type) {
    if (edit_mask.empty()) return fmt_val(value, descriptor, type);
    // The first character decides for the whole mask, and case matters: 'd' is the DR of a number,
    // 'D' a day.
    const bool is_moment = std::string_view("DMYmyHSIhP").find(edit_mask[0]) != std::string_view::npos;
    std::string text =
        is_moment ? format_date_time(value, edit_mask, type) : format_number(value, descriptor, edit_mask);
    // Both flags apply to one value and would otherwise affect the next one that is formatted.
    fmt_val_have_overflow = false;
    is_external_field = false;
    return text;
}

// Masks for dates and times work here too; `moment_of` then judges the number by its size.
std::string fmt_numed(double value, field_desc descriptor, std::string_view edit_mask) {
    return fmt_numed_ex(value, descriptor, edit_mask, column_type::numeric);
}
