/*
 * Works out what a field is to hold when its picture shows less than is stored. with_hidden_parts
 * starts from the value stored now, so it has to run before the typed text replaces that. A text
 * gets its end back from storage. A date or time under an edit mask is parsed, takes its century
 * and hidden seconds from the old reading, and is written out as text again. Other numbers keep
 * the typed text, and so does a date that can't be parsed.
 */
#include "runtime/screens/entry/taken_text.h"

#include <algorithm>

#include "curses/client_mode.h"
#include "lib/ascii.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/value_format.h"
#include "runtime/field_addressing.h"
#include "runtime/program/table_access.h"

// Blanks and zero bytes behind the stored text are cut first, so that its end is made of real
// characters. With "Smith-Jones" stored and 3 taken, the last three bytes of the text become
// "nes". `taken` must not exceed the text's length, as the subtraction is unsigned.
static std::string with_end_of(std::string_view stored, std::string text, std::size_t taken) {
    stored = stored.substr(0, stored.find_last_not_of(std::string_view(" \0", 2)) + 1);
    taken = std::min(taken, stored.size());
    return text.replace(text.size() - taken, taken, stored.substr(stored.size() - taken));
}

static bool has(std::string_view text, std::string_view any_of) {
    return text.find_first_of(any_of) != text.npos;
}

static std::string text_of(const clock_reading& value, column_type type) {
    if (type == column_type::date_time) type = column_type::local_date_time;
    return fmt_val(to_moment(value, type), fd_float, type);
}

// A year that is typed with two digits, and had these before, keeps its century.
static std::int32_t in_old_century(std::int32_t day, std::int32_t old, const std::string& text) {
    const calendar_date date = convdate(static_cast<std::uint16_t>(day)),
                        before = convdate(static_cast<std::uint16_t>(old));
    const bool is_whole = text.find(std::to_string(date.year + _zor_year_offset)) != text.npos;
    // If 35 was read as 2035 and the old year is 1935, both leave the same rest and the old year
    // wins. 29 February 2000 isn't moved to 1900, which has no such day.
    if (is_whole || date.year % 100 != before.year % 100 || date.day > days_in_mth(date.month, before.year))
        return day;
    return julian(date.day, date.month, before.year);
}

// Hours, minutes and seconds that a text has.
static std::size_t parts_of_time(std::string_view text) {
    std::size_t parts = 0;
    // A digit counts where none stands before it: "12:30" has two parts, "1230" has one.
    for (std::size_t i = 0; i < text.size(); ++i)
        parts += is_digit(text[i]) && (i == 0 || !is_digit(text[i - 1]));
    return parts;
}

std::string with_hours(const accept_desc& input, std::string_view text) {
    const bool begins_with_minutes = input.edit_mask.starts_with('I') && !has(input.edit_mask, "HhP");
    // Three parts have their hours already. "90:15" becomes "1:30:15", since 90 minutes are 1 hour
    // and 30 minutes.
    if (!begins_with_minutes || parts_of_time(text) != 2) return std::string(text);
    text = trimmed(text);
    const std::size_t end = std::min(text.find_first_not_of("0123456789"), text.size());
    const int minutes = leading_number(text.substr(0, end));
    return text_format("%d:%02d", minutes / 60, minutes % 60) + std::string(text.substr(end));
}

// A time that reads as before, or has taken over its last part, keeps what follows that.
static std::int32_t with_old_seconds(std::int32_t time, std::int32_t old, std::string_view mask,
                                     std::string_view text, std::size_t taken) {
    constexpr std::int32_t seconds_in_last_part[] = {seconds_per_day, 3600, 60, 1};
    const std::size_t shown = has(mask, "S") ? 3 : has(mask, "I") ? 2 : has(mask, "Hh") ? 1 : 0;
    // Under a mask with hours and minutes an old 10:20:45 is 37245, of which 37245 % 60 = 45
    // seconds are hidden. A typed 10:20 equals 37200, so it gets the 45 back.
    const std::int32_t hidden = old % seconds_in_last_part[shown];
    // Without a separator find_last_of gives npos, and npos + 1 is 0: the whole text is the last
    // part.
    const std::size_t last_part = text.size() - (text.find_last_of(":;.,") + 1);
    const bool stays = time == old - hidden || (taken > 0 && taken >= last_part);
    // More parts than the mask shows mean that the user has typed the hidden ones himself, so
    // nothing is added.
    return stays && parts_of_time(text) <= shown ? time + hidden : time;
}

static std::string with_parts_of(const clock_reading& old, const accept_desc& input, const std::string& text,
                                 std::size_t taken) {
    const column_type type = type_letter(input.field());
    std::size_t time_at = type == column_type::date ? text.size() : 0;
    clock_reading typed;
    if (type != column_type::time &&
        (typed.day = type == column_type::date ? checkdate(text) : parse_date(text, time_at)) <= 0)
        return text;
    const std::string_view time = std::string_view(text).substr(time_at);
    typed.time = type == column_type::time ? checktime(time) : time_behind_date(time);
    if (typed.time < 0 || typed.time >= seconds_per_day) return text;  // or the next day's beginning
    if (type != column_type::time && !has(input.edit_mask, "y"))
        typed.day = in_old_century(typed.day, old.day, text);
    if (type != column_type::date)
        typed.time = with_old_seconds(typed.time, old.time, input.edit_mask, time, taken);
    return text_of(typed, type);
}

std::string with_hidden_parts(const accept_desc& input, std::string text, std::size_t taken) {
    const checked_value value = stored_value(input);
    if (!value.numeric) return taken == 0 ? text : with_end_of(value.text, std::move(text), taken);
    const column_type type = type_letter(input.field());
    if (!is_moment(type) || input.edit_mask.empty() || value.number == 0) return text;
    // The workstation client sends the whole field back, so nobody knows what was typed again.
    if (type == column_type::time) text = with_hours(input, text);
    return with_parts_of(read_clock(value.number, type), input, text, zorclient_mode ? 0 : taken);
}
