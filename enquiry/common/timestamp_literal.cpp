/*
 * Splits the seconds into a day number and a time of day: 90061 is one day and 3661 seconds, so it
 * ends in 01:01:01.
 */
#include "enquiry/common/timestamp_literal.h"

#include "lib/text.h"
#include "lib/values/dates.h"

std::string timestamp_literal(std::int64_t moment) {
    const calendar_date date = convdate(static_cast<std::uint16_t>(moment / seconds_per_day + day_of_1970));
    const int second = static_cast<int>(moment % seconds_per_day);
    return text_format("{ts '%04d-%02d-%02d %02d:%02d:%02d'}", date.year, date.month, date.day, second / 3600,
                       second / 60 % 60, second % 60);
}
