#include "runtime/options.h"

#include <algorithm>
#include <cctype>

#include "lib/text.h"

// Takes one letter's option; `next` is the first argument not yet taken.
static bool take_option(char letter, std::span<const option> table, const std::vector<std::string>& arguments,
                        std::size_t& next) {
    const auto found =
        std::find_if(table.begin(), table.end(), [&](const option& known) { return known.letter == letter; });
    if (found == table.end()) return false;
    std::string value;
    const bool available = next < arguments.size();
    if (found->value == option_value::required) {
        if (!available) return false;
        value = arguments[next++];
    } else if (found->value == option_value::optional && available) {
        value = arguments[next++];
    } else if (found->value == option_value::digits && available) {
        const std::string& candidate = arguments[next];
        if (std::all_of(candidate.begin(), candidate.end(), [](unsigned char c) { return std::isdigit(c); }))
            value = arguments[next++];
    }
    found->take(value);
    return true;
}

bool read_options(std::vector<std::string>& arguments, std::span<const option> table, option_style style) {
    std::size_t next = 0;
    while (next < arguments.size() && arguments[next].starts_with('-')) {
        if (style == option_style::exact && arguments[next] == "-") break;
        std::string letters = arguments[next++].substr(1);
        if (style == option_style::loose) map2lower(letters);
        for (const char letter : letters)
            if (!take_option(letter, table, arguments, next)) return false;
    }
    arguments.erase(arguments.begin(), arguments.begin() + static_cast<std::ptrdiff_t>(next));
    return true;
}
