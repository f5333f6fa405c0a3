/*
 * Translates names by exchanging single characters: order-no becomes order_no, and map_to_hyphens
 * turns it back after map_to_underscores has shortened and unescaped it.
 */
#include "sqlengine/sql_names.h"

#include <algorithm>

#include "dbaccess/dictionary/dictionary_records.h"
#include "lib/text.h"

std::string map_to_sql_name(std::string_view name) {
    std::string mapped(name);
    std::ranges::replace(mapped, '-', '_');
    std::ranges::replace(mapped, '%', '^');
    return mapped;
}

std::string map_to_hyphens(std::string_view name) {
    std::string mapped = map_to_underscores(name);
    std::ranges::replace(mapped, '_', '-');
    return mapped;
}

std::string map_to_underscores(std::string_view name) {
    std::string mapped(name.substr(0, dict_field::fld_name.length));
    std::ranges::replace(mapped, '^', '%');
    std::erase(mapped, '\\');
    return mapped;
}

// The count of elements sets the width: element 3 is "#3" of five, "#003" of 120.
std::string sub_suffix(int element, int elements) {
    return text_format("#%0*d", elements < 10 ? 1 : elements < 100 ? 2 : elements < 1000 ? 3 : 4, element);
}
