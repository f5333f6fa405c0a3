/*
 * Checks a value against the lists of an input, and writes a list as text for a message or a help
 * line. The program's lists are chains of table entries whose bounds are worked out at each check;
 * a customised list is one string that is parsed anew each time. passes_value_lists asks the
 * allowed list, the disallowed one and the customised one in this order and stops at the first
 * that refuses. A customised list that turns out malformed loses its flags in the shared entry, so
 * later checks and help texts pass over it.
 */
#include "runtime/screens/entry/value_lists.h"

#include <algorithm>

#include "display/display.h"
#include "lib/letters.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/screens/custom/customisation.h"

constexpr std::size_t list_message_size = 1024, custom_message_size = 100;
constexpr std::uint32_t any_custom_list = cust_allowed | cust_disallowed;

static std::string heading(bool allowed) {
    return allowed ? "Allowed: " : "Disallowed: ";
}

static bool is_between(const checked_value& value, const checked_value& low, const checked_value& high) {
    // Both ends belong to the range. One whose low end lies above its high end holds nothing.
    return value.compares(cmp_equal | cmp_greater, low) && value.compares(cmp_equal | cmp_less, high);
}

// --- a customised list: values and ranges (from#to) between commas, perhaps in quotes ---

static std::string custom_list_text(const cust_entry& custom, std::size_t size) {
    std::string text = heading(custom.flags & cust_allowed);
    char quote = 0;
    for (const char character : custom.run) {
        // The test comes before each character, so with a size of 100 the text is cut once it has
        // 95 bytes, which leaves room for the dots. whole_characters keeps the cut from splitting
        // a character of several bytes. The size must be at least 5, as the subtraction is
        // unsigned.
        if (text.size() >= size - 5) return std::string(whole_characters(text, text.size())) + " ...";
        if (character == quote)
            quote = 0;
        else if (quote == 0 && (character == '\'' || character == '"'))
            quote = character;
        // Inside quotes a # belongs to the value: 'a#b'#'c' is shown as 'a#b'->'c'.
        if (character == '#' && quote == 0)
            text += "->";
        else
            text += character;
    }
    return text;
}

// Takes blanks, and then the character if it comes next.
static bool take(std::string_view& rest, char wanted) {
    while (!rest.empty() && static_cast<unsigned char>(rest[0]) <= ' ') rest.remove_prefix(1);
    // The blanks stay removed when the character doesn't come. take_value needs that: its value
    // without quotes begins behind them.
    if (!rest.starts_with(wanted)) return false;
    rest.remove_prefix(1);
    return true;
}

static std::string take_quoted(std::string_view& rest, char quote) {
    std::string value;
    for (; !rest.empty(); rest.remove_prefix(1)) {
        if (rest[0] == quote) {
            rest.remove_prefix(1);
            // A doubled quote stands for one, and the loop then steps over the second. From
            // it''s', the value is it's, and the break leaves the comma for the caller. Without a
            // closing quote the whole rest is the value.
            if (!rest.starts_with(quote)) break;
        }
        value += rest[0];
    }
    return value;
}

static std::string take_value(std::string_view& rest) {
    constexpr std::size_t longest = 510;
    for (const char quote : {'\'', '"'})
        if (take(rest, quote)) return take_quoted(rest, quote).substr(0, longest);
    const std::string_view value = rest.substr(0, rest.find_first_of("#,"));
    rest.remove_prefix(value.size());
    // The value is cut to 510 bytes, but `rest` has moved past all of it, so the parser stays in
    // step with the list. Blanks at the end go here, while those within quotes are kept.
    return std::string(strip_trail(value.substr(0, longest)));
}

// What the field would hold; none for a text in place of a number, date or time.
static std::optional<checked_value> listed_value(op_link field, const std::string& text) {
    if (!is_numeric(descriptor(field))) return checked_value{.text = text};
    checked_value value{.numeric = true};
    std::int64_t moment = 0;
    field_desc desc;
    switch (type_letter(field)) {
        case column_type::date: moment = checkdate(text); break;
        case column_type::time: moment = checktime(text); break;
        case column_type::date_time:
            // The list names a local time, and it is compared in UTC. Zero and the negative result
            // of a failure must not be shifted, or a failure could no longer be told by its sign
            // below.
            if ((moment = check_date_time(text)) > 0) moment = to_utc(moment);
            break;
        case column_type::local_date_time: moment = check_date_time(text); break;
        default: return get_num(text, value.number, desc) == 0 ? std::optional(value) : std::nullopt;
    }
    value.number = static_cast<double>(moment);
    return moment < 0 ? std::nullopt : std::optional(value);
}

// None for a list that is malformed.
static std::optional<bool> is_in_custom_list(op_link field, const checked_value& value,
                                             std::string_view list) {
    bool found = false;
    // Goes on after a hit, because a malformed rest makes the whole list invalid. In "1#5,9" a 7
    // lies neither in 1 to 5 nor in 9 to 9, so it isn't found.
    while (!strip_trail(list).empty()) {
        const auto from = listed_value(field, take_value(list));
        const auto to = take(list, '#') ? listed_value(field, take_value(list)) : from;
        // Behind an entry a comma or the end must come: 'a' 'b' is malformed. take also removes
        // blanks, so blanks at the end do no harm.
        if (!from || !to || (!take(list, ',') && !list.empty())) return std::nullopt;
        found = found || is_between(value, *from, *to);
    }
    return found;
}

static bool check_custom_list(const accept_desc& input, const checked_value& value, bool report) {
    // input.custom is read without a test, so it must point to an entry even for an input that has
    // no customised list.
    cust_entry& custom = *input.custom;
    if (!(custom.flags & any_custom_list) || custom.run.empty()) return true;
    const std::optional<bool> listed = is_in_custom_list(input.field(), value, custom.run);
    if (!listed) {
        message_str("Invalid custom allowed/disallowed list - ignoring");
        // With its flags gone the list is skipped from now on, so the message doesn't come again
        // at each check. The value passes.
        custom.flags &= ~any_custom_list;
        return true;
    }
    // An allowed list passes what it holds, a disallowed one what it doesn't hold. With both flags
    // set the list counts as allowed.
    if (*listed == ((custom.flags & cust_allowed) != 0)) return true;
    if (report) message_str(custom_list_text(custom, custom_message_size));
    return false;
}

// --- the program's lists ---

static table_list entries_of(const accept_desc& input, bool allowed) {
    return {prg->table, input.get(allowed ? accept_rec::allow : accept_rec::disallow), value_range_rec::next};
}

// False when the value doesn't fit.
static bool add_list_value(std::string& text, std::size_t size, op_link field, op_link chain) {
    constexpr std::size_t longest = 99, kept_free = 10;
    const checked_value value = chain_value(chain);
    std::string shown = value.numeric
                            ? fmt_val(value.number, descriptor(field), type_letter(field))
                            : value.text.substr(0, std::min<std::size_t>(descriptor(field), longest));
    strip_trail(shown);
    if (value.numeric)
        shown.erase(0, shown.find_first_not_of(' '));
    else
        shown = "'" + (shown.empty() ? " " : shown) + "'";
    // The free bytes are for what value_list_text appends without a test. Of 1024 a text may reach
    // 1013 here; " -> " makes it 1017, and " ..." after a high end that doesn't fit 1021.
    if (text.size() + shown.size() + kept_free >= size) return false;
    text += shown;
    return true;
}

static std::string value_list_text(const accept_desc& input, std::size_t size, bool allowed) {
    std::string text = heading(allowed);
    for (const op_link entry : entries_of(input, allowed)) {
        bool fits = add_list_value(text, size, input.field(), table_get(entry, value_range_rec::low));
        // A high end of 0 means a single value. The arrow is appended before the high end is
        // tried, so it stays in front of the dots.
        if (const op_link high = table_get(entry, value_range_rec::high); fits && high != 0)
            fits = add_list_value(text += " -> ", size, input.field(), high);
        if (!fits) return text + " ...";
        if (table_get(entry, value_range_rec::next) != 0) text += ", ";
    }
    return text;
}

static bool is_listed(const accept_desc& input, bool allowed, const checked_value& value) {
    for (const op_link entry : entries_of(input, allowed)) {
        const checked_value low = chain_value(table_get(entry, value_range_rec::low));
        const op_link high = table_get(entry, value_range_rec::high);
        if (high != 0 ? is_between(value, low, chain_value(high)) : value.compares(cmp_equal, low))
            return true;
    }
    return false;
}

static bool check_value_list(const accept_desc& input, bool allowed, const checked_value& value,
                             bool report) {
    // No list passes everything. Taken as an empty allowed list, it would refuse each value.
    if (input.get(allowed ? accept_rec::allow : accept_rec::disallow) == 0) return true;
    if (is_listed(input, allowed, value) == allowed) return true;
    if (!report) return false;
    const bool customised = allowed && (input.custom->flags & cust_allowed);
    message_str(customised ? custom_list_text(*input.custom, custom_message_size)
                           : value_list_text(input, list_message_size, allowed));
    return false;
}

bool passes_value_lists(const accept_desc& input, const checked_value& value, bool report) {
    return check_value_list(input, true, value, report) && check_value_list(input, false, value, report) &&
           check_custom_list(input, value, report);
}

std::string value_list_help(const accept_desc& input, std::size_t size) {
    if (input.custom->flags & any_custom_list) return custom_list_text(*input.custom, size);
    if (input.get(accept_rec::allow) != 0) return value_list_text(input, size, true);
    if (input.get(accept_rec::disallow) != 0) return value_list_text(input, size, false);
    return {};
}
