// What an XML report says of itself before its first page, for programs that list or print it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// What a head may say, also that of a text report: anybody can have written it.
namespace report_limits {
inline constexpr std::size_t longest_value = 49;
inline constexpr int largest_page = 32767, most_pages = 999'999'999;
}  // namespace report_limits

struct xml_report_head {
    // Somebody's data may be one line of any length, and a list of reports reads the start of every file.
    static constexpr std::int64_t longest = 65536;

    bool is_report = false;  // else an XML file is somebody's data
    std::string title, form_type;
    int length = 0, width = 0, pages = 0, font = 0;
    char printed = 'N';
    std::vector<std::int64_t> printed_at;  // where that stands in the file

    // Takes the next line, with the place in the file where it begins. False when no more are needed.
    bool take_line(std::string_view line, std::int64_t offset);

  private:
    int lines = 0;
};
