// Functions of the clock and the calendar. Days count from 1 January 1900, date-times are seconds since 1970.
#include <algorithm>
#include <ctime>

#include "lib/site/settings.h"
#include "lib/values/value_format.h"
#include "runtime/functions/built_in.h"

// A day has 16 bits, so other numbers wrap round: 65537 is taken for day 1 and -1 for day 65535.
static std::uint16_t day_number(int entry) {
    return static_cast<std::uint16_t>(whole_number(entry));
}
static std::int16_t short_number(int entry) {
    return static_cast<std::int16_t>(whole_number(entry));
}
// The clock counts in 32 bits, like every date-time.
static std::uint32_t local_time() {
    return static_cast<std::uint32_t>(ztime());
}

// Without arguments `at` is the first free entry above the stack, and `pushfunction` makes it the
// top afterwards. The division drops the time of day: 90000 seconds are 1 day, and `tod` gives the
// 3600 that are left.
static void today(int at, int) {
    give_number(at, local_time() / seconds_per_day + day_of_1970, fd_float, column_type::date);
}
static void tod(int at, int) {
    give_number(at, local_time() % seconds_per_day, fd_float, column_type::time);
}
static void system_time(int at, int) {
    give_number(at, local_time(), fd_float, column_type::local_date_time);
}
static void gmt(int at, int) {
    give_number(at, static_cast<double>(std::time(nullptr)));
}
static void time_zone(int at, int) {
    give_number(at, -tz_offset());
}

static void day(int at, int) {
    give_number(at, convdate(day_number(at)).day);
}
static void month(int at, int) {
    give_number(at, convdate(day_number(at)).month);
}
static void year(int at, int) {
    give_number(at, convdate(day_number(at)).year);
}
static void day_of_week(int at, int) {
    // `dow` counts from 0, as the index in `day_name` shows; programs see 1 to 7.
    give_number(at, dow(day_number(at)) + 1);
}
static void day_name(int at, int) {
    give_text(at, weekdaynames[static_cast<std::size_t>(dow(day_number(at)))]);
}
static void month_name(int at, int) {
    // Months count from 1, the table from 0: month 12 is entry 11.
    give_text(at, monthnames[static_cast<std::size_t>(convdate(day_number(at)).month - 1)]);
}

static void julian_date(int at, int) {
    give_number(at, julian(short_number(at), short_number(at + 1), short_number(at + 2)), float_desc(4),
                column_type::date);
}
static void add_months(int at, int) {
    give_number(at, add_month(day_number(at), whole_number(at + 1), whole_number(at + 2) != 0), float_desc(4),
                column_type::date);
}
static void days_in_month(int at, int) {
    const int of_year = whole_number(at + 1);
    // A negative year is answered with 0 and doesn't reach `days_in_mth`.
    give_number(at, of_year < 0 ? 0 : days_in_mth(whole_number(at), of_year), float_desc(2));
}
static void is_leap_year(int at, int) {
    give_number(at, leap_year(whole_number(at)), float_desc(1));
}

static void date_to_julian(int at, int) {
    constexpr std::size_t longest_date = 39;
    // A global, cleared first so that no value from before has a say in how the text is read. A
    // negative answer of `checkdate` becomes 0.
    def_date = 0;
    give_number(at, std::max(checkdate(text_to_nul(at, longest_date)), 0), float_desc(4), column_type::date);
}
static void julian_to_date(int at, int) {
    give_copy(at, fmt_val(stack[at].number, fd_float, column_type::date));
}

// In Greenwich, as a DATE-TIME has it, or as clocks here show it.
static column_type zone_type(int flag) {
    return whole_number(flag) != 0 ? column_type::date_time : column_type::local_date_time;
}
static void date_time(int at, int) {
    // The last day that 32 bits of seconds can reach: 4294967295 / 86400 is 49710 days after the
    // first of 1970.
    constexpr int last_day = day_of_1970 + static_cast<int>(UINT32_MAX / seconds_per_day);
    const clock_reading clock{.day = whole_number(at), .time = whole_number(at + 1)};
    // A time of 86400 isn't carried into the next day but refused. So is the first day of 1970,
    // which leaves room for a time zone's hours before a moment would fall below 0. What is
    // refused gives 0, the empty moment.
    const bool fits =
        clock.time >= 0 && clock.time < seconds_per_day && clock.day > day_of_1970 && clock.day <= last_day;
    const column_type type = zone_type(at + 2);
    give_number(at, fits ? to_moment(clock, type) : 0, desc_time, type);
}
// An empty moment, less some hours, is none.
static clock_reading clock_at(int at) {
    return read_clock(std::max(stack[at].number, 0.0), zone_type(at + 1));
}
static void date_from_date_time(int at, int) {
    give_number(at, clock_at(at).day, desc_date, column_type::date);
}
static void time_from_date_time(int at, int) {
    give_number(at, clock_at(at).time, desc_time, column_type::time);
}

// Of a time of day or a date-time, which may need all of 32 bits.
static std::int64_t seconds_of(int entry) {
    const double value = stack[entry].number;
    // A date-time such as 3000000000 is beyond an `int`, so it goes through the unsigned
    // conversion; values below 0 can't, and take `whole_number`.
    return value < 0 ? std::int64_t{whole_number(entry)} : std::int64_t{double2ulong(value)};
}
// For 90061, a day and 3661 seconds, `hour`, `minute` and `second` all give 1. The remainder keeps
// the sign, so -3700 gives -1, -1 and -40.
static void hour(int at, int) {
    give_number(at, static_cast<double>(seconds_of(at) % seconds_per_day / 3600));
}
static void minute(int at, int) {
    give_number(at, static_cast<double>(seconds_of(at) % 3600 / 60));
}
static void second(int at, int) {
    give_number(at, static_cast<double>(seconds_of(at) % 60));
}

// True when so many seconds have passed since it was last true. Loops ask it for each record; the clock is
// read every `count` calls only.
static void time_elapsed(int at, int) {
    // One state for the whole process: calls from different loops share it, whatever their `count`
    // and `seconds`.
    static std::time_t last = 0;
    static int calls = 0;
    const int count = whole_number(at), seconds = whole_number(at + 1);
    if (count > 0 && last != 0) {
        // With a count of 100, 99 calls are answered 0 from here and the hundredth reads the
        // clock. While `last` is 0 this is passed over, so a first call isn't held back.
        if (++calls < count) return give_number(at, 0, binary_desc(1));
        calls = 0;
    }
    const std::time_t now = seconds > 0 ? std::time(nullptr) : 0;
    // More than `seconds` must have passed: with 10, a difference of 10 is still false. With 0 or
    // less the answer is true and `last` goes back to 0, so the next call starts afresh.
    const bool elapsed = seconds <= 0 || now - last > seconds;
    if (elapsed) {
        last = now;
        calls = 0;
    }
    give_number(at, elapsed, binary_desc(1));
}

// A function runs only if its code has a line here and an entry in `func_table` that isn't marked
// as compiled.
constexpr built_in list[] = {
    {fn_today, today},
    {fn_tod, tod},
    {fn_system_time, system_time},
    {fn_gmt, gmt},
    {fn_time_zone, time_zone},
    {fn_day, day},
    {fn_month, month},
    {fn_year, year},
    {fn_dow, day_of_week},
    {fn_day_name, day_name},
    {fn_month_name, month_name},
    {fn_julian, julian_date},
    {fn_add_month, add_months},
    {fn_days_in_month, days_in_month},
    {fn_leap_year, is_leap_year},
    {fn_date2julian, date_to_julian},
    {fn_julian2date, julian_to_date},
    {fn_date_time, date_time},
    {fn_date_from_date_time, date_from_date_time},
    {fn_time_from_date_time, time_from_date_time},
    {fn_hour, hour},
    {fn_minute, minute},
    {fn_second, second},
    {fn_time_elapsed, time_elapsed},
};

constinit const std::span<const built_in> date_functions = list;
