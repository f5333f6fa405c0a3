// What a field gets when nothing is typed, and how a text is padded to the field's length.
#include <algorithm>
#include <ctime>

#include "display/display.h"
#include "lib/character_columns.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/value_format.h"
#include "runtime/field_addressing.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/entry/control_input.h"
#include "runtime/screens/entry/field_checks.h"
#include "runtime/screens/entry/field_input.h"

static bool has_fill(const accept_desc& input) {
    return input.get(accept_rec::fill) >= ' ' && !is_numeric(descriptor(input.field()));
}

void put_fill(const accept_desc& input, std::string& text) {
    if (!has_fill(input)) return;
    const std::size_t length = descriptor(input.field());
    char fill = static_cast<char>(input.get(accept_rec::fill));
    if (input.has(accept_rec::fill_left) && text.size() < length) text.insert(0, length - text.size(), fill);
    if (fill == '~' && _high_char > ' ') fill = static_cast<char>(_high_char);
    text.resize(fitting_text(text, length).size());
    text.resize(length, fill);
}

// --- defaults of customisations ---

static std::string today_text(op_link field, std::size_t size) {
    constexpr std::size_t date_width = 11, date_time_width = 20;
    constexpr field_desc date_desc = make_desc(fd_binary, 4, 0);
    const column_type type = type_letter(field);
    if (has_date_and_time(type) && size > date_time_width)
        return fmt_val(static_cast<double>(std::time(nullptr)), descriptor(field), column_type::date_time);
    if (size <= date_width) return {};
    return fmt_val(static_cast<double>(ztime() / seconds_per_day + day_of_1970), date_desc,
                   column_type::date);
}

static std::string value_of_field(const std::string& name) {
    const named_field named = find_field_by_name(name);
    if (!named) {
        message("%s %s", text_of(runtime_text::unknown_field), name.c_str());
        return {};
    }
    const std::uint8_t* const storage = named.storage();
    return storage ? fmt_fld(storage, descriptor(named.field), type_letter(named.field)) : std::string();
}

std::string put_co_default(const cust_entry& custom, std::size_t size, op_link field) {
    if (custom.triggered_default) return custom.triggered_default->substr(0, size - 1);
    if (!custom.default_text) return {};
    std::string text = *custom.default_text;
    if (custom.flags & cust_default_is_field)
        text = text == "login-id" ? user_name
               : text == "today"  ? today_text(field, size)
                                  : value_of_field(text);
    return text.substr(0, size - 1);
}

// --- defaults of the program ---

static std::string as_typed(const accept_desc& input, const checked_value& value, std::size_t size) {
    const field_desc own = descriptor(input.field());
    if (value.numeric) return fmt_val(value.number, own, type_letter(input.field()));
    std::string text = fmt_alpha(value.text, static_cast<int>(std::min<std::size_t>(own, size - 1)));
    return has_fill(input) ? strip_trail(text) : text;
}

std::string put_default(const accept_desc& input, std::size_t size) {
    if (input.custom->default_text) return put_co_default(*input.custom, size, input.field());
    if (input.is_control()) return as_typed(input, control_default(input), size);
    if (const op_link chain = input.get(accept_rec::default_value))
        return as_typed(input, chain_value(chain), size);
    if (!is_numeric(input.desc)) return {};
    return integer_digits(input.desc) > 0 ? "0" : ".0";
}

check_result store_default(const accept_desc& input) {
    input.custom->triggered_default.reset();
    std::string text = put_default(input);
    put_fill(input, text);
    std::string answer = text;
    call_accept_trigger(scr->customisation, input, trigger_before_accept, &answer);
    if (answer != text && !input.custom->triggered_default.value_or("").empty()) {
        text = strip_trail(answer);
        put_fill(input, text);
    }
    return valid_default(input, text, true);
}
