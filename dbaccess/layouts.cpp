// Records as lines of text, and the key descriptions of indexed files.
#include "dbaccess/layouts.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <utility>

#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/table/table_view.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/number_parts.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"

line_fit last_line;

// The first value that makes the line no record counts, else the first that was cut.
static void note_misfit(decltype(line_fit::state) state, std::string_view field, std::string_view value) {
    if (last_line.state < state) last_line = {state, field, std::string(trimmed(value))};
}

double read_moment(std::string_view text, column_type type, bool& is_good) {
    const std::int64_t value = type == column_type::date   ? checkdate(text, date_writer::program)
                               : type == column_type::time ? checktime(text)
                                                           : check_date_time(text, date_writer::program);
    is_good = !(is_date_or_time(type) ? value < 0 : value >= -10 && value <= -1) &&
              (value != 0 || text.find_first_of("123456789") == text.npos);
    if (!is_good || value == 0) return 0;
    return static_cast<double>(type == column_type::date_time ? to_utc(value)
                                                              : value);  // lines show local time
}

// Whether a stored number is the one that was read. `written` has the latter's digits; most fit.
static bool holds(const std::uint8_t* stored, field_desc desc, double number, field_desc written) {
    if (!(written & fd_signed) && integer_digits(written) <= integer_digits(desc) &&
        decimals(written) <= decimals(desc))
        return true;
    double value = 0;
    get_val(stored, desc, value);
    constexpr double noise = 1e-15;  // of numbers written with more digits than they have
    const double place = 1 / power10(decimals(desc & fd_float ? desc : written));
    return value == number || std::fabs(value - number) < place / 2 + std::fabs(number) * noise;
}

// A double has up to 17 digits, and perhaps an exponent: more than amounts that people write.
static bool read_float(std::string_view text, double& number) {
    const std::string_view digits = trimmed(text);
    double value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    if (error != std::errc{} || end != digits.data() + digits.size() || !std::isfinite(value)) return false;
    number = value;
    return true;
}

// The decimal places that it takes to read the number again, but no fewer than its picture has.
static int kept_places(const object_field& field, double value) {
    constexpr int most_places = 17;
    int places = decimals(field.desc);
    if (!(field.desc & (fd_packed | fd_float)) || !std::isfinite(value)) return places;
    const double noise = std::fabs(value) * (field.desc & fd_float && field.size < 5 ? 1e-7 : 1e-15);
    for (; places < most_places; ++places) {
        const double scaled = value * power10(places);
        if (std::fabs(scaled - std::round(scaled)) <= noise * power10(places)) break;
    }
    return places;
}

// The text from which the same number is read. A float often needs more digits than 15, which tell amounts.
static std::string whole_number_text(const object_field& field, double value) {
    std::string text = external_number(value, kept_places(field, value));
    double again = 0;
    const bool is_short = field.size < 5;
    const auto as_stored = [&](double number) { return is_short ? static_cast<float>(number) : number; };
    if (!(field.desc & fd_float) || !std::isfinite(value) ||
        (read_float(text, again) && as_stored(again) == value))
        return text;
    std::array<char, 32> digits;
    char* const end = digits.data() + digits.size();
    const auto written = is_short ? std::to_chars(digits.data(), end, static_cast<float>(value))
                                  : std::to_chars(digits.data(), end, value);
    return {digits.data(), written.ptr};
}

// A float of four bytes is never quite what was read.
static bool gives_again(const object_field& field, const std::uint8_t* stored, std::string_view text) {
    double value = 0;
    get_val(stored, field.desc, value);
    return field.desc & fd_float && whole_number_text(field, value) == trimmed(text);
}

static void store_text(const object_field& field, std::uint8_t* to, std::string_view text) {
    double number = 0;
    field_desc written = fd_signed;  // a moment may not fit, whatever its digits
    if (!is_numeric(field.desc)) {
        if (text.size() >= field.size) {  // also one that was cut inside a letter, as older versions did
            const std::string_view whole = whole_characters(text, field.size);
            if (strip_trail(text).size() > whole.size()) note_misfit(line_fit::cut_text, field.name, text);
            text = whole;
        }
        push_text(reinterpret_cast<const std::uint8_t*>(text.data()), static_cast<field_desc>(text.size()));
        return store(to, field.desc, field.type);
    }
    bool is_good = true;
    if (is_moment(field.type))
        number = read_moment(text, field.type, is_good);
    else
        is_good = get_written_num(text, number, written) == 0 && !has_odd_parts(text);
    if (field.desc & fd_float && !is_moment(field.type)) is_good |= read_float(text, number);
    store_val(number, field.desc, to);
    if (is_good ? !holds(to, field.desc, number, written) && !gives_again(field, to, text)
                : !trimmed(text).empty())
        note_misfit(line_fit::no_record, field.name, text);
}

// Calls `use` for every value of a record, in order. The fields of an SQL statement that name single elements
// stand behind those that fill the record.
template <typename Use>
static void for_each_value(const object_layout& object, Use use) {
    int end = 0;
    for (const auto& field : object.fields) {
        if (field.offset < end) continue;
        end = field.offset + field.width();
        for (int i = 0; i < field.occurs; ++i) use(field, field.offset + i * field.size);
    }
}

// `rest` is what is left of a line before a field. Behind the last separator it is a value, if an empty one,
// but for one field only.
static void check_rest_for(const object_field& field, std::string_view rest, bool& may_be_empty) {
    if (rest.empty() && !std::exchange(may_be_empty, false)) note_misfit(line_fit::no_record, field.name, "");
}

// `rest` is what the fields have left of a line. Other programs may end lines with empty values.
static void check_rest(std::string_view rest, std::string_view emptiness) {
    if (rest.find_first_not_of(emptiness) != rest.npos) note_misfit(line_fit::no_record, "", rest);
}

// Spreadsheets mark UTF-8 at the start of a file, also one of digits. No list in Latin-1 begins so.
static std::string_view without_mark(std::string_view line) {
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";
    return line.starts_with(byte_order_mark) ? line.substr(byte_order_mark.size()) : line;
}

// Blanks line values up. So may tabs, but where a line has no more of them than the record can use, two side
// by side have an empty value between them, as programs write it.
static bool joins_separators_of(const object_layout& object, std::string_view line) {
    if (object.separator != '\t') return object.separator == ' ';
    if (line.find("\t\t") == line.npos) return false;
    std::ptrdiff_t values = 0;
    for_each_value(object, [&](const object_field&, int) { ++values; });
    return std::ranges::count(line, '\t') - line.ends_with('\t') >= values;
}

void sep_extern(const object_layout& object, std::uint8_t* record, std::string_view line) {
    line = without_mark(line);
    const char separator = object.separator;
    const bool joins_separators = joins_separators_of(object, line);  // and so has no empty values
    bool may_be_empty = line.empty() || line.ends_with(separator);
    last_line = {};
    // A single text may be blank.
    if (line.empty() && object.record_size > object.fields[0].size) note_misfit(line_fit::no_record, "", "");
    for_each_value(object, [&](const object_field& field, int offset) {
        if (!joins_separators) check_rest_for(field, line, may_be_empty);
        const std::size_t end = std::min(line.find(separator), line.size());
        store_text(field, record + offset, line.substr(0, end));
        line.remove_prefix(std::min(end + 1, line.size()));
        if (joins_separators)
            while (line.starts_with(separator)) line.remove_prefix(1);
    });
    check_rest(line, std::string{' ', separator});
}

void pad_strings(const object_layout& object, std::uint8_t* record, char from, char to) {
    for_each_value(object, [&](const object_field& field, int offset) {
        if (field.type != column_type::string) return;
        std::uint8_t* const text = record + offset;
        for (int end = field.size; end > 0 && text[end - 1] == from;) text[--end] = to;
    });
}

void show_range_ends(const object_layout& object, std::uint8_t* record) {
    for_each_value(object, [&](const object_field& field, int offset) {
        if (!is_numeric(field.desc)) show_range_end(std::span(record + offset, field.size));
    });
}

// Takes off the quote that a value stands in, and gives it, or 0. A single one opens a value only if the next
// one ends it: many names begin with an apostrophe. So does any behind blanks, which other systems write.
static char take_opening_quote(std::string_view& line) {
    const std::size_t start = std::min(line.find_first_not_of(' '), line.size());
    const std::string_view value = line.substr(start);
    const char quote = value.empty() ? '\0' : value[0];
    const auto is_ended = [&] {
        for (std::size_t end = 0; (end = value.find(quote, end + 1)) != value.npos;) {
            const std::size_t next = value.find_first_not_of(' ', end + 1);
            if (next == value.npos || value[next] == ',') return true;
            if (value[++end] != quote) return false;  // two of them stand for one
        }
        return false;
    };
    if ((quote != '"' && quote != '\'') || ((start > 0 || quote == '\'') && !is_ended())) return 0;
    line = value.substr(1);
    return quote;
}

// Takes the next value off a print line. One with quotes inside is put together in `room`. `is_open`: its
// quotes have no end.
static std::string_view next_prn_value(std::string_view& line, std::string& room, bool& is_open) {
    const char quote = take_opening_quote(line);
    room.clear();
    for (;;) {
        const std::size_t end = std::min(line.find(quote ? quote : ','), line.size());
        is_open = quote && end == line.size();
        const std::string_view piece = line.substr(0, end);
        line.remove_prefix(std::min(end + 1, line.size()));
        if (!quote) return piece;
        const std::string_view behind = line.substr(std::min(line.find_first_not_of(' '), line.size()));
        if (behind.empty() || behind[0] == ',') {
            line = behind.substr(std::min<std::size_t>(behind.size(), 1));
            return room.empty() ? piece : room.append(piece);
        }
        if (line[0] == quote) line.remove_prefix(1);
        room.append(piece) += quote;
    }
}

void sep_prn(const object_layout& object, std::uint8_t* record, std::string_view line) {
    line = without_mark(line);
    bool may_be_empty = line.empty() || line.ends_with(',');
    std::string room;
    last_line = {};
    if (line.find_first_not_of(" ,") == line.npos) note_misfit(line_fit::no_record, "", "");
    for_each_value(object, [&](const object_field& field, int offset) {
        bool is_open = false;
        check_rest_for(field, line, may_be_empty);
        const std::string_view value = next_prn_value(line, room, is_open);
        store_text(field, record + offset, value);
        if (is_open) note_misfit(line_fit::no_record, field.name, '"' + std::string(value));
    });
    check_rest(line, " ,\"'");
}

static bool is_number(const object_field& field) {
    return is_numeric(field.desc) && !is_moment(field.type);
}

// Numbers have the decimal places of their pictures, or all, and no leading blanks; nothing has trailing
// blanks. What is not stored as text is made in `room`.
static std::string_view value_text(const object_field& field, const std::uint8_t* at, std::string& room,
                                   bool all_places = false) {
    std::string_view text = text_view(at, field.size);
    if (is_numeric(field.desc)) {
        double value = 0;
        get_val(at, field.desc, value);
        if (is_number(field))
            return room = all_places ? whole_number_text(field, value)
                                     : external_number(value, decimals(field.desc));
        is_external_field = true;
        text = room = fmt_val(value, field.desc, field.type);
    }
    text = text.substr(0, text.find('\0'));
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

std::string gen_extern(const object_layout& object, const std::uint8_t* record) {
    std::string line, room;
    for_each_value(object, [&](const object_field& field, int offset) {
        const std::size_t start = line.size();
        line.append(value_text(field, record + offset, room));
        if (!is_numeric(field.desc)) make_fit_for_line(std::span(line).subspan(start), object.separator);
        line += object.separator;
    });
    if (!line.empty()) line.pop_back();
    return line;
}

static void add_quoted(std::string& line, std::string_view text) {
    const std::size_t start = line.size();
    line += '"';
    for (std::size_t quote; (quote = text.find('"')) != text.npos; text.remove_prefix(quote + 1))
        line.append(text.substr(0, quote + 1)) += '"';
    line.append(text) += '"';
    make_fit_for_line(std::span(line).subspan(start), '\0');
}

static std::string print_line(const object_layout& object, const std::uint8_t* record, bool all_places) {
    std::string line, room;
    line.reserve(2 * static_cast<std::size_t>(object.record_size));
    for_each_value(object, [&](const object_field& field, int offset) {
        const std::string_view text = value_text(field, record + offset, room, all_places);
        if (is_number(field))
            line += text;
        else
            add_quoted(line, text.substr(0, text.find_last_not_of(" \r\n") + 1));  // a tab counts
        line += ',';
    });
    if (!line.empty()) line.pop_back();
    return line;
}

std::string gen_prn(const object_layout& object, const std::uint8_t* record) {
    return print_line(object, record, false);
}

std::string gen_whole_prn(const object_layout& object, const std::uint8_t* record) {
    return print_line(object, record, true);
}

int ci_type(field_desc desc, int size) {
    if (desc & fd_float) return size < 5 ? FLOATTYPE : DOUBLETYPE;
    if ((desc & fd_binary) && (desc & fd_signed))
        return size <= 2 ? INTTYPE : size <= 4 ? LONGTYPE : CHARTYPE;
    return CHARTYPE;
}

bool fill_key(const object_layout& object, const object_key& from, is_key_desc& to, std::uint32_t& missing) {
    to = {};
    to.flags = from.flags & key_rec::unique ? 0 : ISDUPS;
    for (const auto& part : from.parts) {
        const object_field* field = object.find(part.field);
        missing = part.field;
        if (!field || to.parts == is_max_parts) return false;
        const int type = ci_type(field->desc, field->size) | (part.descending ? ISDESC : 0);
        to.part[to.parts++] = {static_cast<std::int16_t>(field->offset),
                               static_cast<std::int16_t>(field->size), static_cast<std::int16_t>(type)};
    }
    return true;
}

static std::string field_name(const object_info& object, std::uint32_t field) {
    const table_view& table = *object.program->table;
    return std::string(table.text(table.get(field, field_rec::f_name)));
}

std::vector<is_key_desc> make_kdesc(const object_info& object) {
    const object_layout& layout = object.layout;
    std::vector<is_key_desc> keys;
    for (const auto& key : layout.keys) {
        if (!(object.o_flags & ob_all_keys) && (key.flags & key_rec::database_only)) break;
        if (keys.size() == is_max_keys) miscerror("Too may indices for object '%s'", layout.name.c_str());
        std::uint32_t missing = 0;
        if (!fill_key(layout, key, keys.emplace_back(), missing))
            miscerror("Key field '%s' not in object '%s'", field_name(object, missing).c_str(),
                      layout.name.c_str());
    }
    if (keys.empty()) miscerror("No key descriptions for object '%s'", layout.name.c_str());
    return keys;
}
