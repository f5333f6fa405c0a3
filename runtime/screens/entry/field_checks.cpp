#include "runtime/screens/entry/field_checks.h"

#include <cmath>

#include "dbaccess/running_loops.h"
#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/number_parts.h"
#include "lib/values/pictures.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/program/table_access.h"
#include "runtime/screens/entry/control_input.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/entry/taken_text.h"
#include "runtime/screens/entry/value_lists.h"
#include "runtime/screens/screen_state.h"

bool look_up_wants_help;

// --- the form of a value; these give none after a message ---

static std::nullopt_t refuse(runtime_text text) {
    message_str(text_of(text));
    return std::nullopt;
}

static std::nullopt_t refuse(runtime_text text, int limit) {
    message("%s %d", text_of(text), limit);
    return std::nullopt;
}

static std::nullopt_t refuse_date(std::int64_t error, runtime_text malformed) {
    switch (error) {
        case date_bad_day: return refuse(runtime_text::bad_day);
        case date_bad_month: return refuse(runtime_text::bad_month);
        case date_bad_year: return refuse(runtime_text::bad_year);
        default: return refuse(malformed);
    }
}

static std::optional<double> typed_date(std::string_view text) {
    const std::int32_t day = checkdate(text);
    if (day >= 0) return day;
    switch (date_format) {
        case '1': return refuse_date(day, runtime_text::try_day_first);
        case '2': return refuse_date(day, runtime_text::try_month_first);
        case '3': return refuse_date(day, runtime_text::try_year_first);
        default: return refuse_date(day, runtime_text::bad_date);
    }
}

static std::optional<double> typed_time(std::string_view text) {
    const std::int32_t seconds = checktime(text);
    if (seconds < 0) return refuse(runtime_text::bad_time);
    return seconds;
}

static std::optional<double> typed_date_time(std::string_view text, bool stored_as_utc) {
    std::int64_t seconds = check_date_time(text);
    if (seconds < 0) return refuse_date(seconds, runtime_text::bad_date_time);
    if (stored_as_utc && seconds != 0) seconds = to_utc(seconds);
    return static_cast<std::uint32_t>(seconds);
}

// Who drops a digit of "12,345.50" leaves the comma where it was: that can't be the point.
static bool has_old_commas(const accept_desc& input, std::string_view text) {
    std::string rest(text);
    std::erase(rest, ',');
    const bool has_point = text.find('.', text.rfind(',')) != text.npos;
    return (has_point || (decimals(input.desc) == 0 && di_entered.taken > 0)) && !has_odd_parts(rest);
}

// Some pictures part the digits in a way of their own.
static bool is_parted_as_shown(const accept_desc& input, std::string_view text, double value) {
    return !has_odd_parts(text) || has_old_commas(input, text) ||
           (!input.edit_mask.empty() &&
            has_odd_parts(fmt_numed_ex(value, input.desc, input.edit_mask, type_letter(input.field()))));
}

static std::optional<double> typed_number(const accept_desc& input, std::string_view text) {
    const field_desc own = descriptor(input.field());
    const scoped_value sign(dr_neg, input.has(accept_rec::sign_dr));
    double value;
    field_desc typed;
    if (get_num(text, value, typed) != 0 || !is_parted_as_shown(input, text, value))
        return refuse(runtime_text::not_numeric);
    if (decimals(typed) > decimals(input.desc))
        return refuse(runtime_text::most_decimals, decimals(input.desc));
    if (std::fabs(value) >= power10(integer_digits(own)))
        return refuse(runtime_text::most_integers, integer_digits(own));
    // A picture with a sign doesn't give the field room for one.
    if (value < 0 && !(input.desc & own & fd_signed)) return refuse(runtime_text::not_negative);
    return value;
}

static std::optional<double> typed_value(const accept_desc& input, std::string_view text) {
    switch (type_letter(input.field())) {
        case column_type::date: return typed_date(text);
        case column_type::time: return typed_time(with_hours(input, text));
        case column_type::date_time: return typed_date_time(text, true);
        case column_type::local_date_time: return typed_date_time(text, false);
        default: return typed_number(input, text);
    }
}

// --- look-ups ---

// Builds the key in `altrec`, with the value in the place of the field, which doesn't hold it yet.
// False when no record can have it.
static bool build_key(const accept_desc& input, const checked_value& value, const key_spec& spec) {
    const scoped_value field(lu_fld, input.field());
    lu_ob = input.get(accept_rec::object);
    lu_addr = value.numeric ? static_cast<const void*>(&value.number) : value.text.data();
    lu_desc = value.numeric ? fd_float : static_cast<field_desc>(value.text.size());
    return !movekeys(spec).exists();
}

// A file that can't be read doesn't count as one without the value.
static bool is_present(object_info& object, const key_spec& spec) {
    const lookup_key key{
        .number = spec.index, .approximate = spec.has(index_spec::partial_key), .parts = spec.key_fields};
    if (lookup(object, key, spec.fields) == 0) return true;
    if (iserrno != ISERR_NOT_FOUND && iserrno != ISERR_END) ioerror("LOOKUP", &object, -1, true);
    return false;
}

static bool passes_look_up(const accept_desc& input, const checked_value& value, bool report) {
    const key_spec spec(input.get(accept_rec::look_up));
    object_info& object = object_at(spec.object);
    const bool must_be_absent = input.has(accept_rec::look_up_not);
    const bool can_be_there = build_key(input, value, spec);
    if ((is_present(object, spec) && can_be_there) != must_be_absent) return true;
    if (!report) return false;
    const std::string name(table_text(table_get(spec.object, object_rec::o_name)));
    message("%s - %s", text_of(must_be_absent ? runtime_text::already_present : runtime_text::not_present),
            name.c_str());
    if (input.get(accept_rec::help_screen) == 0 && !on_key_listed(input, di_key_help)) return false;
    look_up_wants_help = true;
    leave_loop(object);
    if (spec.index != 0) object.o_index = static_cast<std::int16_t>(spec.index);
    build_key(input, value, spec);
    pos_file(object, static_cast<std::uint32_t>(spec.flags), altrec.data(), 0);
    ackmsg();
    return false;
}

// --- all checks ---

static bool passes_control(const accept_desc& input, const checked_value& value, bool report) {
    if (control_value_ok(input, value)) return true;
    const std::string name(field_name(input.field()));
    if (report) message("%s: Invalid %s value", name.c_str(), input.check_box ? "Check Box" : "Radio Button");
    return false;
}

bool edits(const accept_desc& input, const checked_value& value, bool report) {
    if (!scr->has_modes()) return true;
    if (!passes_value_lists(input, value, report)) return false;
    if (input.is_control()) return passes_control(input, value, report);
    return input.get(accept_rec::look_up) == 0 || passes_look_up(input, value, report);
}

static check_result check_and_store(const accept_desc& input, const checked_value& value, bool store_anyway) {
    const bool passed = edits(input, value, !store_anyway);
    if (!passed && !store_anyway) return check_refused;
    store_input(input, value);
    return passed ? check_passed : check_overruled;
}

check_result valid(const accept_desc& input, std::string text, bool store_anyway) {
    if (input.has(accept_rec::upper_case))
        map2upper(text);
    else if (input.has(accept_rec::lower_case))
        map2lower(text);
    if (!is_numeric(descriptor(input.field()))) return check_and_store(input, {.text = text}, store_anyway);
    const std::optional<double> number = typed_value(input, text);
    return number ? check_and_store(input, {.numeric = true, .number = *number}, store_anyway)
                  : check_refused;
}

check_result valid_default(accept_desc input, const std::string& text, bool store_anyway) {
    const field_desc own = descriptor(input.field());
    if (is_numeric(own)) input.desc = static_cast<field_desc>((input.desc & ~fd_decimals) | decimals(own));
    return valid(input, text, store_anyway);
}

check_result valid_as_stored(const accept_desc& input, bool store_anyway) {
    checked_value value = stored_value(input);
    if (!value.numeric) {
        put_fill(input, strip_trail(value.text));
        return valid(input, value.text, store_anyway);
    }
    if (edits(input, value, !store_anyway)) return check_passed;
    return store_anyway ? check_overruled : check_refused;
}
