#include "lib/values/number_parts.h"

#include <algorithm>

#include "lib/ascii.h"
#include "lib/site/settings.h"

// A comma that parts no thousands was the decimal point where the text comes from. Some countries part the
// digits before these by twos. With a comma for the point, `get_num` tells them apart.
static bool has_odd_commas(std::string_view text) {
    if (dec_point != '.' || text.find(',') == text.npos) return false;
    const std::size_t point = std::min(text.find('.'), text.size());
    int digits = 0;
    bool is_parted = false;
    for (const char c : text.substr(0, point)) {
        if (c != ',') {
            digits += is_digit(c);
            continue;
        }
        if (digits < (is_parted ? 2 : 1) || digits > 3) return true;
        is_parted = true;
        digits = 0;
    }
    return (is_parted && digits != 3) || text.find(',', point) != text.npos;
}

// Others stand between two numbers, or for the point.
static bool has_odd_blanks(std::string_view text) {
    constexpr std::string_view all_digits = "0123456789";
    for (std::size_t at = 0; (at = text.find(' ', at)) != text.npos; ++at) {
        if (at == 0 || !is_digit(text[at - 1])) continue;
        const std::string_view behind = text.substr(at + 1);
        const std::size_t digits = std::min(behind.find_first_not_of(all_digits), behind.size());
        if (digits != 3 && behind.find_first_of(all_digits) != behind.npos) return true;
    }
    return false;
}

bool has_odd_parts(std::string_view number) {
    return has_odd_commas(number) || has_odd_blanks(number);
}
