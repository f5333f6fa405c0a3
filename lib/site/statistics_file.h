// What programs, enquiries and menus write about their runs: lines of fields, each followed by '|'.
#pragma once

#include <cstdint>
#include <ctime>
#include <span>
#include <string>

// Two fields, without a '|' behind the second. `at` is a local time as `ztime` gives it.
std::string date_and_time_fields(std::int64_t at);
// The number of parameters, and as many of them as `room` characters hold.
std::string parameter_fields(std::span<const std::string> parameters, std::size_t room);
double seconds_of_ticks(std::clock_t ticks);

// In one write, so that the lines of several processes don't mix. Statistics never stop a run: a failure is
// passed over.
void append_statistics(const std::string& path, std::string_view line);
