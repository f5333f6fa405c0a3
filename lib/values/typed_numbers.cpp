// Numbers as users type them: "-1,234.50", "$12", "12.50CR".
#include <cstdint>

#include "lib/site/settings.h"
#include "lib/values/value_format.h"

bool dr_neg = false;

namespace {

struct typed_number {
    std::uint64_t value = 0;
    int digits = 0;
    // Decimal points of the configured kind, and full stops where those are not it: counted with the digits
    // behind.
    int points = 0;
    int point_decimals = 0;
    int stops = 0;
    int stop_decimals = 0;
    bool stop_came_first = false;
    int group = 0;  // digits since the last full stop
    bool stops_part_thousands = true;
    int signs = 0;
    bool negative = false;
    bool ended = false;  // by a sign behind the digits
};

}  // namespace

static bool is_currency(char c) {
    return c == '$' || c == currency;
}

// Reads what may stand in front of the digits and takes it off the text.
static void take_prefix(std::string_view& text, typed_number& number) {
    auto skip = [&](auto test) {
        const bool found = !text.empty() && test(text[0]);
        if (found) text.remove_prefix(1);
        return found;
    };
    while (skip([](char c) { return c == ' '; })) {
    }
    skip(is_currency);
    if (skip([](char c) { return c == '-'; }))
        ++number.signs;
    else
        skip([](char c) { return c == '+'; });
    skip(is_currency);
    number.negative = number.signs > 0;
}

// CR or DR behind the number; which of them means below zero is the caller's choice. C or D alone belongs to
// the number of a house or an article: "12C".
static bool take_credit_mark(std::string_view text, std::size_t& at, typed_number& number) {
    const char letter = static_cast<char>(text[at] & ~0x20);
    if ((letter != 'C' && letter != 'D') || number.signs || number.ended) return false;
    if (++at >= text.size() || (text[at] & ~0x20) != 'R') return false;
    number.negative = letter == (dr_neg ? 'D' : 'C');
    number.ended = true;
    ++number.signs;
    return true;
}

static bool take_character(std::string_view text, std::size_t& at, typed_number& number) {
    const char c = text[at];
    if (c == ' ') return true;
    if (c == '-') {
        ++number.signs;
        return number.negative = number.ended = true;
    }
    if (number.ended) return false;
    if (c == dec_point) {
        ++number.points;
        return true;
    }
    if (c == '.') {
        if (number.points == 0) number.stop_came_first = true;
        number.stops_part_thousands &=
            number.stops > 0 ? number.group == 3 : number.value > 0 && number.digits <= 3;
        number.group = 0;
        ++number.stops;
        return true;
    }
    if (c == punctuation) return true;
    if (c < '0' || c > '9') return take_credit_mark(text, at, number);
    number.value = number.value * 10 + static_cast<std::uint64_t>(c - '0');
    ++number.digits;
    ++number.group;
    number.point_decimals += number.points > 0;
    number.stop_decimals += number.stops > 0;
    return number.digits < 19;
}

// Digits with a full stop at most, as nearly all numbers in files are.
static bool get_plain(std::string_view text, double& value, field_desc& descriptor) {
    std::uint64_t number = 0;
    std::size_t stop = text.size();
    for (std::size_t at = 0; at < text.size(); ++at) {
        const unsigned digit = static_cast<unsigned char>(text[at]) - unsigned{'0'};
        if (digit < 10)
            number = number * 10 + digit;
        else if (text[at] == '.' && stop == text.size())
            stop = at;
        else
            return false;
    }
    const int digits = static_cast<int>(text.size() - (stop < text.size()));
    if (digits < 1 || digits > 18) return false;
    const int places = digits - static_cast<int>(stop);
    value = static_cast<double>(number);
    if (places > 0) value /= power10(places);
    descriptor = make_desc(fd_float, digits - places, places);
    return true;
}

static int read_number(std::string_view text, double& value, field_desc& descriptor, bool by_user) {
    const bool may_part = by_user && dec_point != '.' && text.find('.') != text.npos;
    if (!may_part && get_plain(text, value, descriptor)) return 0;
    typed_number number;
    take_prefix(text, number);
    for (std::size_t at = 0; at < text.size(); ++at)
        if (!take_character(text, at, number)) return -1;

    // Where the point is a comma, a full stop may separate thousands or be the point: it is the point when it
    // came after a comma, or alone and without three digits behind. Programs write none but as the point.
    const bool parts_alone = number.stops_part_thousands && number.group == 3 && number.stops > !by_user;
    const bool stop_is_point =
        number.stops > 0 && (number.points == 0 ? !parts_alone : !number.stop_came_first);
    const int points = stop_is_point ? number.stops : number.points;
    const int places = stop_is_point ? number.stop_decimals : number.point_decimals;
    if (points > 1 || number.signs > 1 || number.digits == 0) return -1;

    value = static_cast<double>(number.value) / power10(places);
    if (number.negative) value = -value;
    descriptor = make_desc(fd_float, number.digits - places, places);
    if (number.negative) descriptor |= fd_signed;
    return 0;
}

int get_num(std::string_view text, double& value, field_desc& descriptor) {
    return read_number(text, value, descriptor, true);
}

int get_written_num(std::string_view text, double& value, field_desc& descriptor) {
    return read_number(text, value, descriptor, false);
}
