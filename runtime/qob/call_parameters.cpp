// The parameter list of a call. Unlike other lists it is strict: a call that is understood only in part must
// not run.
#include <algorithm>
#include <optional>
#include <utility>

#include "lib/text.h"
#include "runtime/field_addressing.h"
#include "runtime/program/command_words.h"
#include "runtime/qob/protocol/properties.h"
#include "runtime/qob/service.h"

namespace {

struct passed_value {
    std::string name, value;
    int subscript = 0;
};

// The place of one parameter among the arguments. An array takes element_count places in a row
// from `first`, and subscript n is at first + n.
struct parameter_slots {
    op_link field;
    std::size_t first;  // among the program's arguments
};

}  // namespace

// A longer name is cut to longest_api_name, but the text is still consumed up to the stop
// character. The blanks after the name go too, so the next character can be tested directly.
std::string take_api_name(std::string_view& text, std::string_view stops) {
    skip_blanks(text);
    std::string name(take_until(text, stops).substr(0, longest_api_name));
    map2lower(name);
    skip_blanks(text);
    return name;
}

// Without a bracket this succeeds and leaves the subscript at 0. Blanks among the digits are
// dropped, so "[ 1 2 ]" means 12. A minus sign is refused here, because qob_set_params checks only
// the upper bound.
static bool take_subscript(std::string_view& text, int& subscript) {
    if (!take_character(text, '[')) return true;
    std::string digits(take_until(text, "]"));
    std::erase(digits, ' ');
    if (!take_character(text, ']') || digits.find_first_not_of("0123456789") != digits.npos) return false;
    subscript = leading_number(digits);
    skip_blanks(text);
    return true;
}

static bool take_value(std::string_view& text, std::string& value) {
    skip_blanks(text);
    if (!text.starts_with('"') && !text.starts_with('\'')) {
        value = take_until(text, ",)");
        return true;
    }
    const char quote = text[0];
    // A quote followed by another one stands for itself: 'it''s' first gives "it", the second
    // quote makes the loop add one quote, and "s" follows. A text that ends before its closing
    // quote is refused.
    for (text.remove_prefix(1);; value += quote) {
        value += take_until(text, {&quote, 1});
        if (!take_character(text, quote)) return false;
        if (!take_character(text, quote)) break;
    }
    skip_blanks(text);
    return text.starts_with(',') || text.starts_with(')');
}

static std::optional<passed_value> take_item(std::string_view& text) {
    passed_value item;
    item.name = take_api_name(text, " [=");
    if (!take_subscript(text, item.subscript) || !take_character(text, '=') || !take_value(text, item.value))
        return std::nullopt;
    take_character(text, ',');
    return item;
}

static std::string_view name_of(op_link field, be24_at which_name) {
    return table_text(table_get(field, which_name)).substr(0, longest_api_name);
}

// All f_dbname are tried before any f_name, so a match by f_dbname wins even over an earlier
// parameter that matches by f_name. An empty name is refused first, since it would match a field
// whose name is empty.
static const parameter_slots* find_parameter(const std::vector<parameter_slots>& parameters,
                                             std::string_view name) {
    if (name.empty()) return nullptr;
    for (const be24_at which_name : {field_rec::f_dbname, field_rec::f_name})
        for (const parameter_slots& parameter : parameters)
            if (same_word(name_of(parameter.field, which_name), name)) return &parameter;
    return nullptr;
}

// Keeps arguments[0] and makes the rest anew as empty texts. Parameters with 1, 3 and 1 elements
// begin at 1, 2 and 5, and the arguments are then 6 in number.
static std::vector<parameter_slots> make_slots(op_link procedure, std::vector<std::string>& arguments) {
    std::vector<parameter_slots> parameters;
    arguments.resize(1);
    for (const auto entry :
         table_list(prg->table, table_get(procedure, screen_rec::s_params), param_rec::next)) {
        const op_link field = table_get(entry, param_rec::field);
        parameters.push_back({field, arguments.size()});
        arguments.resize(arguments.size() + element_count(field));
    }
    return parameters;
}

// Gives an empty text on success, otherwise the message for the caller. Values are stored as they
// are read, so after a failure the arguments may be partly filled. Parameters that are not passed
// stay empty, and of two values for the same element the later one stays.
std::string qob_set_params(op_link procedure, std::string_view text, std::vector<std::string>& arguments) {
    constexpr char incorrect[] = "Incorrect parameters list passed";
    const std::vector<parameter_slots> parameters = make_slots(procedure, arguments);
    skip_blanks(text);
    if (!text.empty() && !take_character(text, '(')) return incorrect;
    for (skip_blanks(text); !text.empty() && !take_character(text, ')'); skip_blanks(text)) {
        std::optional<passed_value> item = take_item(text);
        if (!item) return incorrect;
        const parameter_slots* const parameter = find_parameter(parameters, item->name);
        if (!parameter) return "Unknown parameter field: " + item->name;
        if (item->subscript >= element_count(parameter->field))
            return "Subscript out of range for field: " + item->name;
        if (!fits_field(item->value, parameter->field)) return "Value out of range for field: " + item->name;
        arguments[parameter->first + item->subscript] = std::move(item->value);
    }
    // Text after the closing bracket makes the whole call incorrect.
    skip_blanks(text);
    return text.empty() ? "" : incorrect;
}
