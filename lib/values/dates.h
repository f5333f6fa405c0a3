// Dates are day numbers: 16-bit counts of days since 1 January 1900, the last one being 6 June 2079. Times
// are seconds since midnight, date-times seconds since 1 January 1970.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "lib/values/column_type.h"

struct calendar_date {
    int day;
    int month;  // 1 to 12
    int year;
};

inline constexpr int day_of_1970 = 25567;
inline constexpr int last_day_number = 65535;
inline constexpr int seconds_per_day = 86400;

calendar_date convdate(std::uint16_t day_number);

// The day number of a date; months beyond a year's end count on into other years, and so do days beyond a
// month's. Years of up to two digits go through the year window. Dates that no day number can hold give 0.
std::uint16_t julian(int day, int month, int year);

// The same day `months` later, or the month's last day; with `end_of_month` last days stay last days.
std::uint16_t add_month(std::uint16_t day_number, int months, bool end_of_month);

int dow(std::uint16_t day_number);     // 0 Sunday to 6 Saturday
int days_in_mth(int month, int year);  // 0 for a month outside 1 to 12
bool leap_year(int year);

// The real year that is meant: years of up to two digits go through the year window, others stay.
int real_year(int year);
int get_century(bool with_year_offset);  // the first year of the current century

// A day number that stands in for today where a typed date leaves parts out; 0 none. A successful parse
// clears it.
extern std::uint16_t def_date;

enum date_error { date_malformed = -1, date_bad_day = -2, date_bad_month = -3, date_bad_year = -4 };

// Who has written a date. Users name months as the site does, or in English. Files for programs have the
// English names in capitals, which can be the start of another month's name here: "MAR" of "marraskuu".
enum class date_writer { user, program };

// The day number of a date in the configured order, 0 for an empty text, or a `date_error`.
std::int32_t checkdate(std::string_view text, date_writer writer = date_writer::user);
// The same, but the text may go on: `rest` becomes the position of the first character behind the date.
std::int32_t parse_date(std::string_view text, std::size_t& rest);
// The month, 1 to 12, whose name or start of name stands at `position`, which moves behind it; -1 when none
// does, or the start of several.
int get_mmm(std::string_view text, std::size_t& position, date_writer writer = date_writer::user);
// Whether other months than this one have a name here that begins so.
bool begins_other_month(std::string_view start, int month);
// For dates that programs have written, as in mail: 1 to 12 by the first three letters, 0 for no month.
int english_month(std::string_view name);

// Seconds since midnight; -1 for a malformed text, -2 for a value out of range.
std::int32_t checktime(std::string_view text);
// The same of a time behind a date. 24:00 ends that day, and so does what counts on to there: 86400 or more.
std::int32_t time_behind_date(std::string_view text);
// A date and perhaps a time, in seconds since 1970; 0 for an empty text, or an error as above.
std::int64_t check_date_time(std::string_view text, date_writer writer = date_writer::user);

std::int64_t ztime();      // now, local time
std::int32_t tz_offset();  // local time minus UTC in seconds, now

// Date-times, each by the offset of its own day. Of a local time that comes twice the first is meant; one
// that the clocks leave out counts on from before.
std::int64_t to_local_time(std::int64_t moment);
std::int64_t to_utc(std::int64_t local);
// Whether its local time, to which the clocks have gone back, means another one.
bool comes_again(std::int64_t moment);

// What clocks and calendars here show at a date, time or date-time. 0 stands for a part that it lacks.
struct clock_reading {
    std::int32_t day = 0;   // its number
    std::int32_t time = 0;  // of day, in seconds
};
clock_reading read_clock(double value, column_type type);
// As a value of the type; 0 when it has none.
double to_moment(const clock_reading& clock, column_type type);

// The nearest integer, halves away from zero, where a fraction from 0.49999998 counts as a half. 0 beyond 32
// bits.
std::int32_t double2long(double value);
std::uint32_t double2ulong(double value);
