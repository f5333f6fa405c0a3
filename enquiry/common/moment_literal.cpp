#include "enquiry/common/moment_literal.h"

#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/value_format.h"

static std::string timestamp_literal(std::int64_t moment) {
    const calendar_date date = convdate(static_cast<std::uint16_t>(moment / seconds_per_day + day_of_1970));
    const int second = static_cast<int>(moment % seconds_per_day);
    return text_format("{ts '%04d-%02d-%02d %02d:%02d:%02d'}", date.year, date.month, date.day, second / 3600,
                       second / 60 % 60, second % 60);
}

std::string moment_literal(std::int64_t value, column_type type) {
    // No date is a date still: what is calculated with a plain 0 would be one, and not the days between two.
    if (value == 0 && type == column_type::date) return "00/00/00";
    if (has_date_and_time(type)) return timestamp_literal(value);
    is_external_field = true;
    const field_desc desc = type == column_type::date ? desc_date : desc_time;
    return std::string(trimmed(fmt_val(static_cast<double>(value), desc, type)));
}
