// What a column, a field or a value holds, beside its form in `field_desc`. Compiled programs, dictionaries
// and services hold the letters, so they never change.
#pragma once

#include "lib/records.h"

enum class column_type : char {
    none = 0,       // not known yet, or the type of whatever stands beside it
    alpha = 'A',    // padded with blanks
    string = 'S',   // ends with its text
    numeric = 'N',  // a binary number as a field, any number as a value
    money = '1',    // only of shown values: a number with the currency sign
    zoned = 'Z',
    packed = 'P',
    floating = 'F',
    boolean = 'B',
    date = 'D',
    time = 'T',
    date_time = 'J',        // stored as UTC, shown in local time
    local_date_time = 'L',  // shown as stored
    blob = 'X',
};

constexpr bool is_text_type(column_type type) {
    return type == column_type::alpha || type == column_type::string;
}
constexpr bool is_amount(column_type type) {  // as it is stored
    return type == column_type::numeric || type == column_type::zoned || type == column_type::packed ||
           type == column_type::floating;
}
constexpr bool is_date_or_time(column_type type) {
    return type == column_type::date || type == column_type::time;
}
constexpr bool has_date_and_time(column_type type) {
    return type == column_type::date_time || type == column_type::local_date_time;
}
constexpr bool is_moment(column_type type) {  // all four
    return is_date_or_time(type) || has_date_and_time(type);
}

// The place of a type in a record.
struct column_type_at {
    std::uint16_t at;
};
constexpr int width_of(column_type_at) {
    return 1;
}
inline column_type get(const std::uint8_t* record, column_type_at field) {
    return static_cast<column_type>(record[field.at]);
}
inline void put(std::uint8_t* record, column_type_at field, column_type type) {
    record[field.at] = static_cast<std::uint8_t>(type);
}
