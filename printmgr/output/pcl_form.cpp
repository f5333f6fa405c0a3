#include "printmgr/output/pcl_form.h"
#include "lib/ascii.h"

#include <algorithm>

constexpr char escape = '\33';
constexpr std::string_view printer_reset = "\33E";

// The sequence "ESC & l digit H" stands at the start.
static bool chooses_paper_source(std::string_view rest) {
    return rest.size() >= 5 && rest.starts_with("\33&l") && is_digit(rest[3]) && rest[4] == 'H';
}

// Raster and font data follow "ESC * b count W" and its kind, and may hold any byte. The length of such a
// sequence at the start, with its data; 0 for another.
static std::size_t binary_sequence(std::string_view rest) {
    constexpr std::string_view groups = "()*", kinds = "sb";
    if (rest.size() < 3 || rest[0] != escape || groups.find(rest[1]) == groups.npos ||
        kinds.find(rest[2]) == kinds.npos)
        return 0;
    std::size_t end = 3, count = 0;
    for (; end < rest.size() && is_digit(rest[end]); ++end)
        count = std::min(count * 10 + (rest[end] - '0'), rest.size());
    return end < rest.size() && rest[end] == 'W' ? std::min(end + 1 + count, rest.size()) : 0;
}

std::string pcl_to_form(std::string_view rest, bool wide) {
    std::string form;
    for (int resets = 0; !rest.empty() && resets < 2;) {
        std::size_t length = 1;
        if (rest.starts_with(printer_reset)) {
            length = printer_reset.size();
            ++resets;
        } else if (chooses_paper_source(rest)) {
            length = 5;
        } else if (rest[0] != '\f') {
            length = std::max(binary_sequence(rest), length);
            form += rest.substr(0, length);
        }
        rest.remove_prefix(length);
    }
    return form + "\33*p0X\33*p0Y\33&l1E\33&a1R\33&a1C\33(s0P" +
           (wide ? "\33(s16.66H\33(s8.5V" : "\33(s12V") + "\33&k2G\33&l6D";
}
