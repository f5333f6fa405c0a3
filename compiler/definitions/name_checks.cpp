/*
 * Decides whether a name may be defined and whether a stored description suits a type. The two
 * checks share no state and report nothing themselves; the callers turn their results into
 * messages.
 */
#include "compiler/definitions/name_checks.h"

#include "language/keywords.h"
#include "lib/values/dates.h"

int checkname(std::string& name) {
    if (name.empty()) return name_empty;
    bool has_letter = false;
    for (char& c : name) {
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
        if (c >= 'a' && c <= 'z')
            has_letter = true;
        else if (!(c >= '0' && c <= '9') && c != '_' && c != '-' && c != '$' && c != '%')
            return name_bad_character;
    }
    if (!has_letter) return name_no_letter;
    // The limits differ because a time of 0 is a valid value, midnight. Names such as "dec25" and
    // "pm" are refused here, as they would read as values.
    const bool is_value = checkdate(name) > 0 || checktime(name) >= 0;
    return is_value || getverb(name) != 0 ? name_taken : name_good;
}

bool checktype(column_type type, field_desc desc) {
    switch (type) {
        case column_type::alpha:
        case column_type::string: return !is_numeric(desc);
        // Types with one fixed form must match exactly; for the numeric ones below a storage bit
        // is enough, whatever the digits.
        case column_type::boolean: return desc == desc_boolean;
        case column_type::date: return desc == desc_date;
        case column_type::floating: return desc & fd_float;
        case column_type::date_time:
        case column_type::local_date_time:
        case column_type::time: return desc == desc_time;
        case column_type::numeric: return desc & fd_binary;
        case column_type::packed: return desc & fd_packed;
        case column_type::blob: return desc == 1;
        case column_type::zoned: return desc & fd_digits;
        case column_type::none:
        case column_type::money: break;  // never stored
    }
    return false;
}
