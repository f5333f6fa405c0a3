// The calendar: day numbers to dates and back, months, years, the clock, and the rounding that goes with
// them.
#include "lib/values/dates.h"

#include <algorithm>
#include <cmath>
#include <ctime>

#include "lib/site/settings.h"
#include "lib/values/number_tables.h"

std::uint16_t def_date = 0;

constexpr int first_year = 1900;

static bool is_leap(int year) {
    return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
}

// The month indexes the table, so callers must have brought it into 1 to 12.
static int month_length(int month, int year) {
    static constexpr int lengths[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    return month == 2 && is_leap(year) ? 29 : lengths[month - 1];
}

// Days from the start of 1900 to the first of January of a year.
static int days_before_year(int year) {
    // Counts the leap years from year 1 on, so only the difference of two counts matters. For 1970
    // it is 477 - 460 = 17, and 70 * 365 + 17 gives 25567.
    auto leap_years_before = [](int y) { return (y - 1) / 4 - (y - 1) / 100 + (y - 1) / 400; };
    return (year - first_year) * 365 + leap_years_before(year) - leap_years_before(first_year);
}

calendar_date convdate(std::uint16_t day_number) {
    // No year is longer than 366 days, so this guess can be too early but never too late, and the
    // loop only has to go forward. Day 25567 gives 1969 at first, then 1970 with a rest of 0, the
    // first of January.
    int year = first_year + day_number / 366;
    while (days_before_year(year + 1) <= day_number) ++year;
    int rest = day_number - days_before_year(year);
    int month = 1;
    for (; rest >= month_length(month, year); ++month) rest -= month_length(month, year);
    return {rest + 1, month, year};
}

static int current_year() {
    return convdate(static_cast<std::uint16_t>(ztime() / seconds_per_day + day_of_1970)).year;
}

int get_century(bool with_year_offset) {
    const int year = current_year() + (with_year_offset ? _zor_year_offset : 0);
    return year - year % 100;
}

// The real year that a year of up to two digits means without a year offset: at most ten years ahead.
static int windowed_year(int year) {
    // Years 0 to 9 skip the window: in 1995 a 5 would otherwise become 1905.
    if (year < 10) return 2000 + year;
    const int now = current_year();
    const int in_century = now - now % 100 + year;
    // In 2024 a 34 means 2034, but 35 would be eleven years ahead and becomes 1935.
    return in_century > now + 10 ? first_year + year : in_century;
}

int real_year(int year) {
    if (year < 0 || year > 99) return year;
    // With an offset the short year belongs to the shifted century, and the ten-year window plays
    // no part. With an offset of 543, 67 in 2024 gives 2500 + 67 - 543 = 2024.
    return _zor_year_offset ? get_century(true) + year - _zor_year_offset : windowed_year(year);
}

bool leap_year(int year) {
    return is_leap(year >= 0 && year < 100 ? windowed_year(year) : year);
}

int days_in_mth(int month, int year) {
    if (month < 1 || month > 12 || year < 0) return 0;
    return month_length(month, year < 100 ? windowed_year(year) : year);
}

std::uint16_t julian(int day, int month, int year) {
    // One running count of months carries months into years: month 14 of 2023 is 24289, which
    // splits into 2024 and February. Month 0 is December of the year before. The 64 bits keep
    // large arguments from overflowing.
    const std::int64_t months = std::int64_t{real_year(year)} * 12 + month - 1;
    if (months < first_year * 12 || months >= 2080 * 12) return 0;
    year = static_cast<int>(months / 12);
    month = static_cast<int>(months % 12) + 1;
    int day_number = days_before_year(year) + day - 1;
    for (int m = 1; m < month; ++m) day_number += month_length(m, year);
    // The check of months lets all of 2079 pass, so days behind 6 June are caught here. The result
    // 0 is also the number of 1 January 1900, so callers can't tell the two apart.
    return day_number < 0 || day_number > last_day_number ? 0 : static_cast<std::uint16_t>(day_number);
}

std::uint16_t add_month(std::uint16_t day_number, int months, bool end_of_month) {
    const calendar_date from = convdate(day_number);
    const std::int64_t target = std::int64_t{from.year} * 12 + from.month - 1 + months;
    if (target < first_year * 12 || target >= 2080 * 12) return 0;
    const int year = static_cast<int>(target / 12);
    const int month = static_cast<int>(target % 12) + 1;
    const int length = month_length(month, year);
    const bool was_last = from.day == month_length(from.month, from.year);
    // From 28 February 2023 one month leads to 31 March with `end_of_month`, and to 28 March
    // without. 31 January is cut to 28 February either way.
    const int day = end_of_month && was_last ? length : std::min(from.day, length);
    return julian(day, month, year);
}

int dow(std::uint16_t day_number) {
    // Day 0, 1 January 1900, was a Monday, hence the 1.
    return (day_number + 1) % 7;
}

// Local time minus UTC at a moment.
static std::int32_t offset_at(std::time_t moment) {
    std::tm local = {};
    const long offset = localtime_r(&moment, &local) ? local.tm_gmtoff : 0;
    return std::abs(offset) > seconds_per_day ? 0 : static_cast<std::int32_t>(offset);
}

// Taken anew each hour, because daylight-saving time may begin or end while the program runs.
std::int32_t tz_offset() {
    static std::time_t known_hour = -1;
    static std::int32_t offset = 0;
    const std::time_t now = std::time(nullptr);
    if (now / 3600 != known_hour) {
        // `localtime_r` need not read the time zone setting again by itself, so a changed one is
        // picked up here.
        tzset();
        offset = offset_at(now);
        known_hour = now / 3600;
    }
    return offset;
}

std::int64_t to_local_time(std::int64_t moment) {
    return moment + offset_at(moment);
}

std::int64_t to_utc(std::int64_t local) {
    // The offsets a day earlier and a day later lie on either side of a clock change. The later
    // one is taken only if it alone leads back to the local time. When clocks go from +1 to +2
    // hours at 2:00, the missing 2:30 fits neither, and the earlier offset makes it 1:30 UTC,
    // shown as 3:30.
    const std::int64_t as_before = local - offset_at(local - seconds_per_day);
    const std::int64_t as_after = local - offset_at(local + seconds_per_day);
    return to_local_time(as_before) != local && to_local_time(as_after) == local ? as_after : as_before;
}

bool comes_again(std::int64_t moment) {
    // `to_utc` picks the first of two equal local times, so only the second fails to come back as
    // itself.
    return to_utc(to_local_time(moment)) != moment;
}

clock_reading read_clock(double value, column_type type) {
    const std::int64_t number = double2ulong(value);
    if (type == column_type::date) return {.day = static_cast<std::int32_t>(number)};
    if (type == column_type::time) return {.time = static_cast<std::int32_t>(number)};
    // 0 means no date-time and must stay 0; an offset east of UTC would turn it into a time on 1
    // January 1970.
    const std::int64_t local = type == column_type::date_time && number != 0 ? to_local_time(number) : number;
    if (local <= 0) return {};
    return {.day = static_cast<std::int32_t>(local / seconds_per_day) + day_of_1970,
            .time = static_cast<std::int32_t>(local % seconds_per_day)};
}

double to_moment(const clock_reading& clock, column_type type) {
    if (type == column_type::time) return clock.time;
    if (type == column_type::date) return clock.day > last_day_number ? 0 : clock.day;
    // A reading without a day lands far below zero here and so ends as 0.
    const std::int64_t local = (std::int64_t{clock.day} - day_of_1970) * seconds_per_day + clock.time;
    const std::int64_t seconds = local > 0 && type == column_type::date_time ? to_utc(local) : local;
    return seconds <= 0 || seconds > UINT32_MAX ? 0 : static_cast<double>(seconds);
}

// The offset is already in it, so it must not go through `to_local_time` as well.
std::int64_t ztime() {
    return std::time(nullptr) + tz_offset();
}

// A magnitude rounded to the nearest integer; 0 when it exceeds the limit or is no number.
static double rounded_within(double magnitude, double limit) {
    // Written as a negation so that NaN, which fails every comparison, gives 0 too.
    if (!(magnitude <= limit)) return 0;
    const double whole = std::floor(magnitude);
    return rounds_up(magnitude, whole) ? whole + 1 : whole;
}

std::int32_t double2long(double value) {
    // The limit is the same for both signs, so the negation can't overflow, and -2147483648 gives
    // 0.
    const auto magnitude = static_cast<std::int32_t>(rounded_within(std::fabs(value), 2147483647.0));
    return value < 0 ? -magnitude : magnitude;
}

std::uint32_t double2ulong(double value) {
    const auto magnitude = static_cast<std::uint32_t>(rounded_within(std::fabs(value), 4294967295.0));
    // Negative values wrap around modulo 2 to the 32nd: -1 gives 4294967295.
    return value < 0 ? 0 - magnitude : magnitude;
}
