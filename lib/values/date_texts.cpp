// Dates and times as users type them.
#include <algorithm>
#include <array>
#include <string>

#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/site/settings.h"
#include "lib/small_letters.h"
#include "lib/values/dates.h"

constexpr int unset = -1;

// Month names of other languages hold letters outside ASCII.
static bool is_letter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c & 0x80);
}

namespace {

struct text_reader {
    std::string_view text;
    date_writer writer = date_writer::user;
    std::size_t at = 0;

    char peek() const { return at < text.size() ? text[at] : '\0'; }
    void skip_blanks() {
        while (peek() == ' ') ++at;
    }
    // A run of digits, `unset` when there is none; numbers beyond all dates stay beyond them.
    int number(int* digits = nullptr) {
        const std::size_t start = at;
        int value = 0;
        for (; is_digit(peek()); ++at) value = std::min(value * 10 + (peek() - '0'), 100000000);
        if (digits) *digits = static_cast<int>(at - start);
        return at == start ? unset : value;
    }
    bool separator(bool blank_counts) {
        const char c = peek();
        const bool found = c && (c == '/' || c == '-' || c == ',' || c == '.' || c == date_sep ||
                                 (blank_counts && c == ' '));
        if (!found) return false;
        ++at;
        skip_blanks();
        return true;
    }
};

struct typed_date {
    int day = unset;
    int month = unset;
    int year = unset;
    int digits = 0;  // of the first number
};

}  // namespace

// Reads the slots in the order of the date format; a month name may stand in either of the first two places.
// 0 or an error.
static int read_slots(text_reader& reader, bool blank_separates, typed_date& date) {
    bool named = false;
    reader.skip_blanks();
    if (is_letter(reader.peek())) {
        date.month = get_mmm(reader.text, reader.at, reader.writer);
        if (date.month < 0) return date_malformed;
        named = true;
    } else {
        const int first = reader.number(&date.digits);
        if (date_format == '3' && date.digits == 4)
            date.year = first;
        else
            (date_format == '1' ? date.day : date.month) = first;
    }
    reader.separator(blank_separates);

    if (date.year != unset) {  // year, month, day
        if (is_letter(reader.peek())) {
            date.month = get_mmm(reader.text, reader.at, reader.writer);
            if (date.month < 0) return date_bad_month;
        } else {
            date.month = reader.number();
        }
        reader.separator(blank_separates);
        date.day = reader.number();
        return 0;
    }
    if (is_letter(reader.peek()) && !named) {
        if (date.day == unset) date.day = date.month;
        date.month = get_mmm(reader.text, reader.at, reader.writer);
        if (date.month < 0) return date_bad_month;
        named = true;
    } else {
        (date.month == unset ? date.month : date.day) = reader.number();
    }
    reader.separator(blank_separates);
    date.year = reader.number();

    if (!named && date.month > 0 && date.day == unset && date.year == unset) std::swap(date.day, date.month);
    return named && date.day == unset && date.year == unset ? date_malformed : 0;
}

// One run of more than four digits holds a whole date.
static void unpack(typed_date& date) {
    if (date.digits < 5 || date.digits > 8 || date.month != unset || date.year != unset) return;
    const int year_part = date.digits > 6 ? 10000 : 100;
    const int packed = date.day;
    date.year = packed % year_part;
    date.month = packed / year_part % 100;
    date.day = packed / year_part / 100;
    if (date_format != '1') std::swap(date.day, date.month);
}

// Fills in what was left out and checks the whole: the day number or an error.
static std::int32_t day_number_of(typed_date date) {
    int year;
    if (date.year == unset) {
        const auto today = static_cast<std::uint16_t>(ztime() / seconds_per_day + day_of_1970);
        const calendar_date base = convdate(def_date ? def_date : today);
        year = base.year;
        if (date.month == unset) date.month = base.month;
    } else {
        year = date.year < 100 ? real_year(date.year) : date.year - _zor_year_offset;
    }
    if (date.day <= 0) return date_bad_day;
    if (date.month == unset) return date_malformed;
    if (date.month < 1 || date.month > 12) return date_bad_month;
    if (year < 1900 || year > 2079 || (year == 2079 && date.month * 100 + date.day > 606))
        return date_bad_year;
    if (date.day > days_in_mth(date.month, year)) return date_bad_day;
    def_date = 0;
    return julian(date.day, date.month, year);
}

// The hours come first in a time behind a date. What begins otherwise was cut in the wrong place: of "14:30",
// which has no date, the 14 would be the day.
static bool can_follow_date(std::string_view time) {
    return time.find_first_not_of(":;., ") == time.npos || is_digit(time[0]);
}

// Without `rest` the text must end with the date.
static std::int32_t read_date(std::string_view text, date_writer writer, std::size_t* rest) {
    text_reader reader{text, writer};
    typed_date date;
    if (const int error = read_slots(reader, rest == nullptr, date)) return error;
    reader.skip_blanks();
    if (rest) *rest = reader.at;
    if (rest ? !can_follow_date(text.substr(reader.at)) : reader.at < text.size()) return date_malformed;
    if (date.day <= 0 && date.month <= 0 && date.year <= 0) return 0;
    unpack(date);
    return day_number_of(date);
}

static bool begins_with(std::string_view name, std::string_view start) {
    const bool has_its_bytes =  // older versions cut a name also within a letter
        name.size() >= start.size() &&
        std::ranges::equal(name.substr(0, start.size()), start, {}, lower_letter, lower_letter);
    return has_its_bytes || (!is_ascii(start) && compare_beginning(name, start) == 0);
}

bool begins_other_month(std::string_view start, int month) {
    for (int other = 1; other <= 12; ++other)
        if (other != month && begins_with(monthnames[static_cast<std::size_t>(other - 1)], start))
            return true;
    return false;
}

// The month of a whole name, or of the start of one name alone. 0 for none, -1 for several.
static int month_named(const std::array<std::string, 12>& names, std::string_view word) {
    int found = 0;
    for (int month = 1; month <= 12; ++month) {
        const std::string& name = names[static_cast<std::size_t>(month - 1)];
        if (!begins_with(name, word)) continue;
        if (name.size() == word.size()) return month;
        found = found ? -1 : month;
    }
    return found;
}

// What a program has written in English. The same capitals can be the cut name of another month here, as
// files had them once: then it is anybody's guess.
static int month_of_program(std::string_view word) {
    const auto is_capital = [](char c) { return c >= 'A' && c <= 'Z'; };
    const int month = word.size() == 3 && std::ranges::all_of(word, is_capital) ? english_month(word) : 0;
    const auto is_cut_name = [&](const std::string& name) {
        return name.starts_with(word) && &name != &monthnames[static_cast<std::size_t>(month - 1)];
    };
    return month && std::ranges::any_of(monthnames, is_cut_name) ? -1 : month;
}

int get_mmm(std::string_view text, std::size_t& position, date_writer writer) {
    constexpr std::size_t most_letters = 19;
    const std::size_t start = position;
    while (position < text.size() && is_letter(text[position])) ++position;
    const std::string_view word = fitting_text(text.substr(start, position - start), most_letters);
    if (word.size() < 3) return -1;
    int month = writer == date_writer::program ? month_of_program(word) : 0;
    if (month == 0) month = month_named(monthnames, word);
    if (month == 0) month = month_named(eng_months, word);
    return month == 0 ? -1 : month;
}

int english_month(std::string_view name) {
    for (std::size_t month = 0; month < eng_months.size(); ++month)
        if (std::ranges::equal(name.substr(0, 3), eng_months[month].substr(0, 3), {}, lower_letter,
                               lower_letter))
            return static_cast<int>(month) + 1;
    return 0;
}

std::int32_t checkdate(std::string_view text, date_writer writer) {
    return read_date(text, writer, nullptr);
}

std::int32_t parse_date(std::string_view text, std::size_t& rest) {
    return read_date(text, date_writer::user, &rest);
}

// A minute or a second may be the 60th, so the last of a day can end behind it. 24:00 gives `midnight`.
static std::int32_t read_time(std::string_view text, std::int32_t midnight) {
    text_reader reader{text};
    auto at_separator = [&] {
        return reader.peek() && std::string_view(":;.,").find(reader.peek()) != std::string_view::npos;
    };
    reader.skip_blanks();
    int hours = std::max(reader.number(), 0);
    int minutes = 0;
    int seconds = 0;
    if (at_separator()) {
        ++reader.at;
        minutes = std::max(reader.number(), 0);
        if (at_separator() && reader.at + 1 < text.size() && is_digit(text[reader.at + 1])) {
            ++reader.at;
            seconds = reader.number();
        }
    }
    reader.skip_blanks();
    if (const char half = lower_letter(reader.peek()); half == 'a' || half == 'p') {
        ++reader.at;
        if (lower_letter(reader.peek()) != 'm') return -1;
        ++reader.at;
        if (half == 'a' && hours > 12) return -1;
        if (hours == 12) hours = 0;
        if (half == 'p') hours += 12;
    }
    if (reader.at < text.size()) return -1;
    if (hours == 24 && minutes == 0 && seconds == 0) return midnight;
    if (hours > 23 || minutes > 60 || seconds > 60) return -2;
    return hours * 3600 + minutes * 60 + seconds;
}

std::int32_t checktime(std::string_view text) {
    const std::int32_t time = read_time(text, 0);
    return time < seconds_per_day ? time : -2;
}

std::int32_t time_behind_date(std::string_view text) {
    return read_time(text, seconds_per_day);
}

std::int64_t check_date_time(std::string_view text, date_writer writer) {
    std::size_t rest = 0;
    const std::int32_t date = read_date(text, writer, &rest);
    if (date < 0) return date;
    text.remove_prefix(std::min(rest, text.size()));
    if (date == 0 && text.empty()) return 0;
    const std::int32_t time = time_behind_date(text);
    if (time < 0) return -1;
    if (date < day_of_1970) return date_bad_year;
    return std::int64_t{date - day_of_1970} * seconds_per_day + time;
}
