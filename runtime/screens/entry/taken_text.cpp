#include "runtime/screens/entry/taken_text.h"

#include <algorithm>

#include "lib/text.h"
#include "lib/values/value_format.h"
#include "runtime/field_addressing.h"
#include "runtime/program/table_access.h"

static std::string with_end_of(std::string_view stored, std::string text, std::size_t taken) {
    stored = stored.substr(0, stored.find_last_not_of(std::string_view(" \0", 2)) + 1);
    taken = std::min(taken, stored.size());
    return text.replace(text.size() - taken, taken, stored.substr(stored.size() - taken));
}

// Columns of a part of an edit mask.
static std::size_t width_of(char part) {
    return part == 'y'                                                         ? 4
           : part == 'm'                                                       ? 3
           : std::string_view("DMYHhISP").find(part) != std::string_view::npos ? 2
                                                                               : 1;
}

// `whole` is the value as "21-JUN-2000", "13:05:30" or both.
static std::string with_parts_of(std::string_view whole, std::string_view mask, std::string text,
                                 std::size_t taken) {
    const std::string_view century = whole.substr(whole.find_last_of('-') + 1, 2);
    const std::string_view time = whole.substr(whole.size() - std::min<std::size_t>(whole.size(), 8));
    const std::size_t last_of_time = mask.find_last_of("HhIS");
    std::size_t behind = 0, added = 0;  // columns
    const auto insert = [&](std::string_view part) {
        text.insert(text.size() - behind - added, part);
        added += part.size();
    };
    if (whole.size() > 11 && last_of_time == mask.npos) insert(' ' + std::string(time));
    for (std::size_t i = mask.find_last_not_of(" b") + 1; i-- > 0 && behind <= taken;) {
        if (i == last_of_time && mask[i] != 'S') insert(time.substr(mask[i] == 'I' ? 5 : 2));
        behind += width_of(mask[i]);
        if (mask[i] == 'Y' && behind <= taken) insert(century);
    }
    return text;
}

std::string with_hidden_parts(const accept_desc& input, std::string text, std::size_t taken) {
    if (taken == 0) return text;
    const checked_value value = stored_value(input);
    if (!value.numeric) return with_end_of(value.text, std::move(text), taken);
    const char type = type_letter(input.field());
    const bool is_moment = type == 'D' || type == 'T' || type == 'J' || type == 'L';
    if (!is_moment || input.edit_mask.empty()) return text;
    return with_parts_of(fmt_val(value.number, descriptor(input.field()), type), input.edit_mask,
                         std::move(text), taken);
}
