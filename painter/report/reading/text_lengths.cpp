// The lengths of texts that functions make of their arguments. The table of functions only guesses them, but
// an item without a picture is printed as long as its text is, and the next one follows it. Where the length
// depends on the data, these are the longest that it can be.
#include <algorithm>
#include <cmath>

#include "language/function_table.h"
#include "lib/letter_case.h"
#include "lib/values/pictures.h"
#include "painter/report/reading/reading.h"

namespace painter::report {

using argument_list = std::span<const known_argument>;

static int total_length(argument_list arguments) {
    int length = 0;
    for (const known_argument& each : arguments) length += each.length;
    return length;
}

static std::optional<int> number_at(argument_list arguments, std::size_t index) {
    if (index >= arguments.size() || !arguments[index].number) return std::nullopt;
    return static_cast<int>(std::lround(std::clamp<double>(*arguments[index].number, 0, fd_packed)));
}

static std::optional<int> picture_size(argument_list arguments) {
    picture_form form;
    if (arguments.size() < 2 || arguments[1].text.empty()) return std::nullopt;
    if (picture(lower_case(arguments[1].text), form) < 0) return std::nullopt;
    return is_numeric(form.desc) ? form.size : std::min<int>(form.desc, arguments[0].length);
}

std::optional<int> printed_length(word_id function, argument_list arguments) {
    const int length = total_length(arguments);
    const std::optional<int> second = number_at(arguments, 1), third = number_at(arguments, 2);
    switch (function) {
        case kw_concat:
        case kw_str_concat:
        case kw_left_justify:
        case kw_lower_case:
        case kw_upper_case: return length > 0 ? std::optional(length) : std::nullopt;
        case kw_sub_string:
            if (length == 0) return std::nullopt;
            return std::min(third.value_or(length), length) - std::max(second.value_or(1), 1) + 1;
        case kw_justify: return second;
        case kw_fstr:
        case kw_zstr:  // a minus sign would come behind
            if (!second || !third) return std::nullopt;
            return *second + (*third > 0 ? *third + 1 : 0);
        case kw_format_pic: return picture_size(arguments);
        default: return std::nullopt;
    }
}

// A column has room for all texts that go into it, and at least for the table's guess.
std::optional<int> column_length(word_id function, argument_list arguments) {
    constexpr word_id of_texts[] = {kw_concat,       kw_str_concat, kw_upper_case, kw_lower_case,
                                    kw_left_justify, kw_justify,    kw_sub_string};
    if (std::ranges::count(of_texts, function) == 0) return std::nullopt;
    return std::max<int>(total_length(arguments), find_function(function)->result);
}

}  // namespace painter::report
