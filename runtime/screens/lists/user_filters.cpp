/*
 * Tests the row that now stands in the fields against the filters of the screen's grid. A test has
 * three outcomes: it holds, it fails, or it has none because the filter's value can't be read. A
 * filter without an outcome gets operation 0, so it is reported once and skipped for later rows.
 * The user's filters go first and can either keep a row out or colour it; the customisation's come
 * last and only keep out.
 */
#include "runtime/screens/lists/user_filters.h"

#include <algorithm>
#include <optional>

#include "display/display.h"
#include "lib/values/dates.h"
#include "lib/values/number_parts.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"

static std::optional<double> unreadable(const char* kind, const std::string& text) {
    message("Invalid %s value for filter '%s'", kind, text.c_str());
    return {};
}

// None, after a message, for a text that is no value of the field's type.
static std::optional<double> number_for(column_type type, const std::string& text) {
    double value = 0;
    field_desc desc = 0;
    switch (type) {
        case column_type::date: return (value = checkdate(text)) < 0 ? unreadable("DATE", text) : value;
        case column_type::time: return (value = checktime(text)) < 0 ? unreadable("TIME", text) : value;
        case column_type::date_time:
        case column_type::local_date_time:
            value = static_cast<double>(check_date_time(text));
            if (value < 0) return unreadable("DATE-TIME", text);
            // The user types local time, but a date_time field is compared in UTC. Zero is left
            // alone, since converting it would make another value of it.
            return type == column_type::date_time && value != 0
                       ? static_cast<double>(to_utc(std::int64_t(value)))
                       : value;
        default:
            if (get_num(text, value, desc) != 0 || has_odd_parts(text)) return unreadable("NUMERIC", text);
            return value;
    }
}

// None when the value is unreadable.
static std::optional<bool> field_compares(const user_filter& filter, std::size_t number, int outcomes) {
    std::string text = number < filter.values.size() ? filter.values[number] : "";
    if ((filter.operation & user_filter::test) == user_filter::contains) text = '%' + text + '%';
    const column_type type = type_letter(filter.field);
    const bool numeric = is_numeric(descriptor(filter.field));
    // A text field gets 0.0 merely to count as readable; the number isn't used then.
    const std::optional<double> value = numeric ? number_for(type, text) : 0.0;
    if (!value) return {};
    // The comparison needs a stack of its own: the field goes below, the filter's value on top, so
    // cmp_less means that the field is less than the value. `outcomes` is a mask of the results
    // that count as a match.
    sp = -1;
    pushfld(field_addr(nullptr, filter.field, 0, 0), descriptor(filter.field), type);
    if (numeric)
        push_number(*value, type);
    else
        push_text(reinterpret_cast<const std::uint8_t*>(text.data()), static_cast<field_desc>(text.size()));
    if (filter.operation & user_filter::ignore_case) outcomes |= cmp_ignore_case;
    const bool holds = compare(static_cast<std::uint16_t>(outcomes));
    sp = -1;
    return holds;
}

static std::optional<bool> test_field(const user_filter& filter) {
    std::optional<bool> holds = false;
    switch (filter.operation & user_filter::test) {
        case user_filter::equal: return field_compares(filter, 0, cmp_equal);
        case user_filter::less: return field_compares(filter, 0, cmp_less);
        case user_filter::greater: return field_compares(filter, 0, cmp_greater);
        case user_filter::one_of:
            // Stops at the first match, but also at an unreadable value. With the values 5 and x,
            // a field of 5 matches before x is read, while a field of 7 gets no outcome. An empty
            // list matches nothing.
            for (std::size_t number = 0; number < filter.values.size() && holds == false; ++number)
                holds = field_compares(filter, number, cmp_equal);
            return holds;
        case user_filter::between:
            // Both bounds belong to the range. The upper one is read only when the lower one
            // holds.
            holds = field_compares(filter, 0, cmp_equal | cmp_greater);
            return holds == true ? field_compares(filter, 1, cmp_equal | cmp_less) : holds;
        default: return field_compares(filter, 0, cmp_equal | cmp_is_like);
    }
}

static bool can_be_applied(const user_filter& filter) {
    const int test = filter.operation & user_filter::test;
    if (test < user_filter::equal || test > user_filter::contains) return false;
    // Relies on the order of the enum: like and contains come last, and only these two need a text
    // field.
    if (test < user_filter::like || !is_numeric(descriptor(filter.field))) return true;
    message("%s filter not valid for non-ALPHA fields", test == user_filter::like ? "LIKE" : "CONTAINS");
    ackmsg();
    return false;
}

bool user_filter_in_range(user_filter& filter) {
    const bool applies = can_be_applied(filter);
    const std::optional<bool> holds = applies ? test_field(filter) : std::nullopt;
    // Negation turns a known outcome round, never a missing one. Without an outcome the row passes
    // if the value was unreadable, and fails if the test itself can't be applied.
    if (holds) return *holds != ((filter.operation & user_filter::negate) != 0);
    filter.operation = 0;
    return applies;
}

static bool filter_list_passes(std::vector<user_filter>& filters) {
    return std::ranges::all_of(filters, [](user_filter& filter) {
        return filter.operation <= 0 || filter.highlights || user_filter_in_range(filter);
    });
}

bool scr_user_filter() {
    scr->flags &= ~frame_row_highlighted;
    if (!scr->grid) return true;
    if (!scr->grid->filters.empty()) {
        const bool passes = filter_list_passes(scr->grid->filters);
        if (!(scr->flags & frame_filter_highlight)) {
            if (!passes) return false;
        } else if (passes == ((scr->flags & frame_only_highlighted) != 0)) {
            scr->flags |= frame_row_highlighted;
        }
    }
    return filter_list_passes(scr->grid->stored_filters);
}
