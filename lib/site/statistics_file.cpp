/*
 * Formats the fields of statistics lines and appends finished lines to a file, whose opening is
 * left to `open_rightly_named`.
 */
#include "lib/site/statistics_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "lib/descriptor.h"
#include "lib/rightful_names.h"
#include "lib/values/dates.h"
#include "lib/values/value_format.h"

std::string date_and_time_fields(std::int64_t at) {
    return fmt_val(static_cast<double>(at / seconds_per_day + day_of_1970), desc_date, column_type::date) +
           '|' + fmt_val(static_cast<double>(at % seconds_per_day), desc_time, column_type::time);
}

// The leading number counts all parameters, even those left out. With a room of 6, "ab" and "cd"
// give "2|ab|", as the second would need 8.
std::string parameter_fields(std::span<const std::string> parameters, std::size_t room) {
    std::string fields = std::to_string(parameters.size()) + '|';
    for (const std::string& parameter : parameters) {
        if (fields.size() + parameter.size() + 1 > room) break;
        fields += parameter + '|';
    }
    return fields;
}

double seconds_of_ticks(std::clock_t ticks) {
    // `sysconf` gives -1 on failure; the lower bound keeps the divisor positive.
    return static_cast<double>(ticks) / static_cast<double>(std::max(sysconf(_SC_CLK_TCK), 1L));
}

void append_statistics(const std::string& path, std::string_view line) {
    if (const file_descriptor file(open_rightly_named(path, O_WRONLY | O_CREAT | O_APPEND)); file)
        write_all(file.get(), line);
}
