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
    return getverb(name) != 0 || checkdate(name) > 0 ? name_taken : name_good;
}

bool checktype(char type, field_desc desc) {
    switch (type) {
        case 'A':
        case 'S': return !is_numeric(desc);
        case 'B': return desc == desc_boolean;
        case 'D': return desc == desc_date;
        case 'F': return desc & fd_float;
        case 'J':
        case 'L':
        case 'T': return desc == desc_time;
        case 'N': return desc & fd_binary;
        case 'P': return desc & fd_packed;
        case 'X': return desc == 1;
        case 'Z': return desc & fd_digits;
        default: return false;
    }
}
