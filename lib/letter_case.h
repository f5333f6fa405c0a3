// Copies of a text in one case, by the rules of `map2lower` and `map2upper`.
#pragma once

#include <string>
#include <string_view>

#include "lib/text.h"

inline std::string lower_case(std::string_view text) {
    std::string copy(text);
    map2lower(copy);
    return copy;
}

inline std::string upper_case(std::string_view text) {
    std::string copy(text);
    map2upper(copy);
    return copy;
}
