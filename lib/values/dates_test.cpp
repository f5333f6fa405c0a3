/*
 * Checks day numbers, dates, times and moments in two ways: by round trips, and by tables that
 * pair an input with its expected result. A day number is 16 bits counted from 1900/1/1, while a
 * date-time counts seconds from 1970. The functions under test depend on settings shared by the
 * whole process, such as `date_format`, `monthnames`, `_zor_year_offset` and the time zone. A test
 * that changes one of these has to put it back, or the tests that run after it read their dates
 * differently.
 */
#include "lib/values/dates.h"

#include <gtest/gtest.h>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/values/value_format.h"

// Writes year, month and day in one fixed order whatever `date_format` says, so expected texts
// stay the same while a test changes that setting.
static std::string text_of(std::uint16_t day_number) {
    const calendar_date date = convdate(day_number);
    return std::to_string(date.year) + "/" + std::to_string(date.month) + "/" + std::to_string(date.day);
}

TEST(dates, every_day_number_is_its_own_date) {
    EXPECT_EQ(text_of(0), "1900/1/1");
    EXPECT_EQ(text_of(day_of_1970), "1970/1/1");
    EXPECT_EQ(text_of(65535), "2079/6/6");
    // 1900/1/1 was a Monday, so Mondays count as 1.
    EXPECT_EQ(dow(0), 1);
    // The counter is an int because a 16-bit one would wrap from 65535 to 0 and the loop would not
    // end.
    for (int day = 0; day <= 65535; ++day) {
        const auto number = static_cast<std::uint16_t>(day);
        const calendar_date date = convdate(number);
        // An assertion ends the test at the first mismatch, where an expectation could report
        // thousands of days.
        ASSERT_EQ(julian(date.day, date.month, date.year), number) << text_of(number);
    }
}

// A result of 0 means "no date" here, although 0 is also the number of 1900/1/1. The day after
// 2079/6/6 would need number 65536, which no longer fits.
TEST(dates, months_beyond_the_year_count_on_and_dates_beyond_the_calendar_are_none) {
    EXPECT_EQ(julian(1, 13, 2000), julian(1, 1, 2001));
    EXPECT_EQ(julian(1, 0, 2000), julian(1, 12, 1999));
    EXPECT_EQ(julian(1, 1, 1899), 0);
    EXPECT_EQ(julian(7, 6, 2079), 0);
    EXPECT_EQ(add_month(65535, 1, false), 0);
}

TEST(dates, adding_months_keeps_the_day_or_the_end_of_the_month) {
    // 2001 is no leap year, so the 28th is the end of the month. With true as the last argument
    // the end stays the end, and 2/28 becomes 3/31; with false the day stays 28.
    const auto last_of_february = julian(28, 2, 2001);
    EXPECT_EQ(text_of(add_month(julian(31, 1, 2001), 1, false)), "2001/2/28");
    EXPECT_EQ(text_of(add_month(last_of_february, 1, false)), "2001/3/28");
    EXPECT_EQ(text_of(add_month(last_of_february, 1, true)), "2001/3/31");
    EXPECT_EQ(text_of(add_month(last_of_february, -12, false)), "2000/2/28");
}

TEST(dates, are_read_in_the_configured_order) {
    // "5/3" names no year and takes the current one, so the expected year is worked out when the
    // test runs.
    const int this_year = convdate(static_cast<std::uint16_t>(ztime() / seconds_per_day + day_of_1970)).year;
    const std::string year = std::to_string(this_year);
    const struct {
        // With '1' the day comes first, with '2' the month. With '3' a text may begin with a
        // four-digit year, but "3/4/05" is still read with the month first.
        char format;
        const char* text;
        std::string date;  // or the error
    } cases[] = {
        {'1', "3/4/05", "2005/4/3"},
        {'2', "3/4/05", "2005/3/4"},
        {'3', "3/4/05", "2005/3/4"},
        {'3', "2005-4-3", "2005/4/3"},
        {'1', "311299", "1999/12/31"},
        {'1', "31122001", "2001/12/31"},
        {'2', "12312001", "2001/12/31"},
        {'1', "50301", "2001/3/5"},
        {'1', "21 jun 2001", "2001/6/21"},
        {'2', "21-JUNE-2001", "2001/6/21"},
        {'1', "June 21 2001", "2001/6/21"},
        {'1', "5/3", year + "/3/5"},
        {'1', "30/2/2001", "-2"},
        {'1', "1/13/2001", "-3"},
        {'1', "1/1/1899", "-4"},
        {'1', "7/6/2079", "-4"},
        {'1', "6/6/2079", "2079/6/6"},
        {'1', "1/1/2001x", "-1"},
        {'1', "June", "-1"},
        {'1', "1 abc 2001", "-3"},
        {'1', " ", "1900/1/1"},
        {'1', "00/00/00", "1900/1/1"},
    };
    for (const auto& c : cases) {
        date_format = c.format;
        // The result is wider than a day number because errors are negative: -1 for a malformed
        // text, -2 for a bad day, -3 for a bad month, -4 for a date outside the calendar.
        const std::int32_t day = checkdate(c.text);
        EXPECT_EQ(day < 0 ? std::to_string(day) : text_of(static_cast<std::uint16_t>(day)), c.date)
            << c.format << " " << c.text;
    }
    // Later tests write their dates with the day first and depend on this.
    date_format = '1';
}

// Each office has its own names. Whatever another one reads is the date that was written, or none.
TEST(dates, come_back_from_files_as_they_were_and_from_screens_too) {
    using names = std::array<std::string, 12>;
    const scoped_value<char> data(_multi_byte_data, 'M');
    // Some names are hard to tell apart once shortened: juin and juillet share three letters, and
    // the Chinese names of October, November and December begin with the same character.
    const names offices[] = {
        eng_months,
        {"janvier", "février", "mars", "avril", "mai", "juin", "juillet", "août", "septembre", "octobre",
         "novembre", "décembre"},
        {"tammikuu", "helmikuu", "maaliskuu", "huhtikuu", "toukokuu", "kesäkuu", "heinäkuu", "elokuu",
         "syyskuu", "lokakuu", "marraskuu", "joulukuu"},
        {"Январь", "Февраль", "Март", "Апрель", "Май", "Июнь", "Июль", "Август", "Сентябрь", "Октябрь",
         "Ноябрь", "Декабрь"},
        {"一月", "二月", "三月", "四月", "五月", "六月", "七月", "八月", "九月", "十月", "十一月", "十二月"}};
    for (int month = 1; month <= 12; ++month) {
        const std::uint16_t day = julian(5, month, 2026);
        for (const names& writer : offices) {
            monthnames = writer;
            is_external_field = true;
            // The flag is set once for two calls, so their order matters: the first text is the
            // one for files, the second the one for screens.
            const std::string in_file = fmt_val(day, fd_float, column_type::date);
            const std::string shown = fmt_val(day, fd_float, column_type::date);
            EXPECT_EQ(checkdate(shown), day) << shown;
            // The size is in bytes: two for the day, three for the month, four for the year and
            // two separators, also where the letters of a name take several bytes.
            EXPECT_EQ(shown.size(), 11U);
            // Without its `date_writer`, this is how older versions read.
            EXPECT_EQ(checkdate(in_file), day) << in_file;
            for (const names& reader : offices) {
                monthnames = reader;
                // The third name of the reading office, its March, tells in a failure message
                // which office it was.
                EXPECT_EQ(checkdate(in_file, date_writer::program), day) << in_file << " by " << reader[2];
            }
        }
    }
    monthnames = offices[1];
    // "jui" fits both juin and juillet, so the result is an error and not a guess; "juil" below is
    // long enough to decide.
    EXPECT_EQ(checkdate("5-jui-2026", date_writer::program), date_bad_month);  // cut by older versions
    EXPECT_EQ(checkdate("5 juil 2026"), julian(5, 7, 2026));
    EXPECT_EQ(checkdate("5 FÉVRIER 2026"), julian(5, 2, 2026));
    // These three bytes are août cut in the middle of its û, which is C3 BB in UTF-8.
    EXPECT_EQ(checkdate("05-ao\xC3-2026", date_writer::program), julian(5, 8, 2026));
    monthnames[8] = "Σεπτεμβρίου";
    EXPECT_EQ(checkdate("5 Σεπτεμβρίου 2026"), julian(5, 9, 2026));
    monthnames[10] = "MARRASKUU";
    // With this name set, "MAR" begins both mars and MARRASKUU, so the month is refused.
    EXPECT_EQ(checkdate("5-MAR-2026", date_writer::program), date_bad_month);
    monthnames = eng_months;
}

TEST(dates, missing_parts_come_from_the_default_date_once) {
    // Month and year of this date complete the "15" below. Reading uses the default up, so it is 0
    // afterwards and can't slip into the next date.
    def_date = julian(9, 5, 1990);
    EXPECT_EQ(checkdate("15"), julian(15, 5, 1990));
    EXPECT_EQ(def_date, 0);
}

TEST(dates, an_offset_calendar_is_typed_with_its_own_years) {
    // Typed years are 543 ahead: 2544 means 2001. A year of two digits gets its century in the
    // same calendar before the offset comes off, so with a century of 2500, 60 would be 2560 and
    // then 2017.
    _zor_year_offset = 543;
    EXPECT_EQ(checkdate("1/2/2544"), julian(1, 2, 2001));
    const int century = get_century(true);
    EXPECT_EQ(checkdate("1/2/60"), julian(1, 2, century + 60 - 543));
    _zor_year_offset = 0;
}

TEST(dates, times_are_seconds_since_midnight) {
    // Minutes and seconds of 60 carry over, so "10:60:60" is 36000 + 3600 + 60 = 39660. "23:60"
    // would carry past the end of the day and is -2, yet "24:00" is accepted as 0. "7.5" is five
    // past seven, not half past.
    const struct {
        const char* text;
        int seconds;
    } cases[] = {{"12:30 PM", 45000}, {"12 AM", 0},        {"24:00", 0},    {"13 AM", -1},     {"25:00", -2},
                 {"7.5", 25500},      {"10:60:60", 39660}, {"1:2:3", 3723}, {"12:30 PM ", -1}, {"", 0},
                 {"noon", -1},        {"23:60", -2},       {"23:59:60", -2}};
    for (const auto& c : cases) EXPECT_EQ(checktime(c.text), c.seconds) << c.text;
}

TEST(dates, date_times_count_from_1970) {
    EXPECT_EQ(check_date_time("2/1/1970 0:01"), 86460);
    // The last second of the calendar is beyond a signed 32-bit number but still fits an unsigned
    // one.
    EXPECT_EQ(check_date_time("6/6/2079 23:59:59"), 3453321599);
    EXPECT_EQ(check_date_time("31/12/2016 23:59:60"), 1483228800);  // a leap second: the next day begins
    EXPECT_EQ(check_date_time("31/12/2016 24:00"), 1483228800);     // as meters write the end of a day
    EXPECT_EQ(check_date_time(""), 0);
    EXPECT_EQ(check_date_time("2/1/1970 25:00"), -1);
    // This is a valid day number but lies before 1970, so it counts as out of range. In the next
    // line the bad month is reported ahead of the early year.
    EXPECT_EQ(check_date_time("31/12/1969"), -4);
    EXPECT_EQ(check_date_time("31/13/1969"), -3);
    for (const char* const no_date : {"14:30", "2:30pm", "1.3. 9:30", "2/1/1970,0:01"})
        EXPECT_EQ(check_date_time(no_date), date_malformed) << no_date;
}

TEST(dates, each_moment_has_the_offset_of_its_own_day) {
    // In the first zone, clocks go from 2:00 to 3:00 on 29/3/2026 and from 3:00 back to 2:00 on
    // 25/10/2026. So 2:30 occurs twice that October day, and `to_utc` takes the earlier one: 1:30
    // UTC becomes 2:30 and comes back as 0:30.
    const struct {
        const char* zone;
        const char* utc;
        const char* local;
        const char* back;  // when that isn't `utc`
    } cases[] = {
        {"CET-1CEST,M3.5.0,M10.5.0/3", "15/1/2026 11:00", "15/1/2026 12:00", nullptr},
        {"CET-1CEST,M3.5.0,M10.5.0/3", "9/7/2026 22:30", "10/7/2026 0:30", nullptr},
        {"CET-1CEST,M3.5.0,M10.5.0/3", "29/3/2026 0:59", "29/3/2026 1:59", nullptr},
        {"CET-1CEST,M3.5.0,M10.5.0/3", "29/3/2026 1:00", "29/3/2026 3:00", nullptr},
        {"CET-1CEST,M3.5.0,M10.5.0/3", "25/10/2026 0:30", "25/10/2026 2:30", nullptr},
        {"CET-1CEST,M3.5.0,M10.5.0/3", "25/10/2026 1:30", "25/10/2026 2:30", "25/10/2026 0:30"},
        {"CET-1CEST,M3.5.0,M10.5.0/3", "25/10/2026 2:00", "25/10/2026 3:00", nullptr},
        {"EST5EDT,M3.2.0,M11.1.0", "1/11/2026 6:00", "1/11/2026 1:00", "1/11/2026 5:00"},
        {"EST5EDT,M3.2.0,M11.1.0", "1/11/2026 7:00", "1/11/2026 2:00", nullptr},
        {"EST5EDT,M3.2.0,M11.1.0", "4/7/2026 3:00", "3/7/2026 23:00", nullptr},
    };
    for (const auto& c : cases) {
        setenv("TZ", c.zone, 1);
        // The C library takes over a changed TZ here.
        tzset();
        // Both texts are read without regard to the zone, so their difference is the offset that
        // the conversions must find.
        const std::int64_t moment = check_date_time(c.utc), local = check_date_time(c.local);
        EXPECT_EQ(to_local_time(moment), local) << c.zone << " " << c.utc;
        EXPECT_EQ(to_utc(local), c.back ? check_date_time(c.back) : moment) << c.zone << " " << c.local;
    }
    unsetenv("TZ");
    tzset();
}

TEST(dates, a_moment_becomes_one_of_another_type) {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    using enum column_type;
    const double day = checkdate("9/7/2026"), midnight = check_date_time("9/7/2026"), hour = 3600;
    // In July this zone is two hours ahead, so local midnight is 22:00 UTC of the day before. What
    // can't be expressed becomes 0: a time has no day, day 5 lies before 1970, and UINT32_MAX
    // seconds end after 2079.
    const struct {
        column_type from;
        double value;
        column_type to;
        double becomes;
    } cases[] = {
        {date, day, date_time, midnight - 2 * hour},
        {date, day, local_date_time, midnight},
        {date, day, column_type::time, 0},
        {date_time, midnight - 1 * hour, date, day},
        {date_time, midnight - 1 * hour, column_type::time, hour},
        {date_time, midnight, local_date_time, midnight + 2 * hour},
        {local_date_time, midnight + hour, date_time, midnight - hour},
        {local_date_time, UINT32_MAX, date, 0},
        {column_type::time, hour, date, 0},
        {column_type::time, hour, date_time, 0},
        {date, 5, date_time, 0},
        {date_time, 0, local_date_time, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(to_moment(read_clock(c.value, c.from), c.to), c.becomes)
            << static_cast<char>(c.from) << c.value << static_cast<char>(c.to);
    unsetenv("TZ");
    tzset();
}

TEST(dates, almost_a_half_rounds_away_from_zero) {
    EXPECT_EQ(double2long(2.5), 3);
    EXPECT_EQ(double2long(-2.5), -3);
    // This misses the half by 0.00000001, which passes for an error of calculation; 2.4999 misses
    // it by far more and is rounded down.
    EXPECT_EQ(double2long(2.49999999), 3);
    EXPECT_EQ(double2long(2.4999), 2);
    // Three billion is too large for a signed 32-bit result, which gives 0, but fits the unsigned
    // one.
    EXPECT_EQ(double2long(3e9), 0);
    EXPECT_EQ(double2ulong(3e9), 3000000000u);
}
