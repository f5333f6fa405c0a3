// Compiles pictures into edit masks. Each position of a mask is one of
//   9 z *      digit positions: leading zeros are shown, blank, or stars
//   $ -        the first one is the currency or the sign, others are digit positions over which it floats
//   . t ,      the decimal point, one that disappears with zero decimals, the thousands separator
//   ( ) c d    shown for negative values: parentheses, CR, DR
//   D M m Y y  day, month, its name, the year in two and in four digits
//   H h I S P  hours of 24 and of 12, minutes, seconds, AM or PM
// and b for a blank; other characters stand for themselves. BLANK-WHEN-ZERO has a z behind a time.
#include "lib/values/pictures.h"

#include <algorithm>

#include "lib/values/value_format.h"

constexpr std::size_t longest_mask = 49;
constexpr int most_digits = 18;
constexpr int longest_alpha = 1023;

static bool is_one_of(char c, std::string_view characters) {
    return characters.find(c) != std::string_view::npos;
}

namespace {

struct picture_reader {
    std::string_view text;
    picture_form& form;
    std::size_t at = 0;
    int integers = 0;
    int places = 0;
    int alphas = 0;
    bool has_point = false;
    bool is_number = false;  // holds digits or edit characters
    bool is_edited = false;  // some of them need the mask
    bool is_signed = false;
    bool has_date = false;
    bool has_time = false;
    bool minutes_follow = false;  // an "mm" now means minutes

    char peek(std::size_t ahead = 0) const { return at + ahead < text.size() ? text[at + ahead] : '\0'; }
    bool has(char mask) const { return form.edit_mask.find(mask) != std::string::npos; }

    void put(char mask, int count, int width) {
        form.edit_mask.append(static_cast<std::size_t>(count), mask);
        form.size += width * count;
    }
    void put_digits(char mask, int count) {
        put(mask, count, 1);
        (has_point ? places : integers) += count;
    }

    // Steps over a character and its "(count)", if any; 0 for a bad count.
    int take_repeated() {
        ++at;
        if (peek() != '(') return 1;
        int count = 0;
        for (++at; peek() >= '0' && peek() <= '9'; ++at) count = std::min(count * 10 + (peek() - '0'), 9999);
        if (peek() != ')') return 0;
        ++at;
        return count;
    }

    bool take_number_part(char c);
    bool take_point(char c);
    bool take_negative_mark(char c);
    bool take_date_part();
    bool put_field(char mask, int width, bool of_date);
    bool is_seconds() const;
    bool take_part();
    int result();
};

}  // namespace

// Digits, floating signs and insertion characters, all with a repeat count.
bool picture_reader::take_number_part(char c) {
    const int count = take_repeated();
    if (count < 1 || form.edit_mask.size() + static_cast<std::size_t>(count) > longest_mask) return false;
    is_number = true;
    is_edited |= c != '9';
    if (is_one_of(c, "9z*")) {
        put_digits(c, count);
    } else if (is_one_of(c, "$-") && !has(c) && !(c == '-' && is_signed)) {
        put(c, 1, 1);
        put_digits(c, count - 1);
        is_signed |= c == '-';
    } else if (is_one_of(c, "$-")) {
        put_digits(has(c) ? c : 'z', count);  // parentheses have given the sign already: nothing floats
    } else {
        put(c, count, 1);
    }
    return true;
}

bool picture_reader::take_point(char c) {
    if (has_point) return false;
    ++at;
    put(c == 't' ? 't' : '.', 1, 1);
    has_point = is_number = true;
    is_edited |= c == 't';
    return true;
}

bool picture_reader::take_negative_mark(char c) {
    if (has(c) || (c == '(' && at > 0) || (c == ')' && !has('('))) return false;
    at += is_one_of(c, "cd") ? 2 : 1;
    put(c, 1, is_one_of(c, "cd") ? 2 : 1);
    form.dr |= c == 'd';
    return is_number = is_edited = is_signed = true;
}

bool picture_reader::put_field(char mask, int width, bool of_date) {
    if (has(mask)) return false;
    put(mask, 1, width);
    (of_date ? has_date : has_time) = true;
    return true;
}

// "ss" can also be a floating sign with one digit.
bool picture_reader::is_seconds() const {
    if (peek() != 's' || peek(1) != 's' || peek(2) == 's' || is_number) return false;
    return has_date || has_time || text.find_first_of("9z*$") == std::string_view::npos;
}

bool picture_reader::take_date_part() {
    const char c = peek();
    std::size_t run = 1;
    while (peek(run) == c) ++run;
    if (is_one_of(c, "ap")) {
        if (peek(1) != 'm') return false;
        at += 2;
        minutes_follow = true;
        return put_field('P', 2, false);
    }
    at += run;
    switch (c) {
        case 'm':
            if (run == 2 && minutes_follow && !has('I')) return put_field('I', 2, false);
            if (has('M') || has('m')) return false;
            return run == 2 ? put_field('M', 2, true) : run == 3 && put_field('m', 3, true);
        case 'h':
        case 's': minutes_follow = true; return run == 2 && put_field(c == 'h' ? 'H' : 'S', 2, false);
        case 'd': minutes_follow = false; return run == 2 && put_field('D', 2, true);
        default:
            minutes_follow = false;
            if (has('Y') || has('y')) return false;
            return run == 2 ? put_field('Y', 2, true) : run == 4 && put_field('y', 4, true);
    }
}

bool picture_reader::take_part() {
    const char c = peek();
    if ((has_date || has_time) && is_one_of(c, " ,/:b-.")) {
        const int count = take_repeated();
        put(c, count, 1);
        return count > 0 && form.edit_mask.size() <= longest_mask;
    }
    if (c == 'x') {
        const int count = take_repeated();
        alphas += count;
        return count > 0 && alphas <= 2 * longest_alpha;
    }
    if (is_one_of(c, "cd") && peek(1) == 'r') return take_negative_mark(c);
    if (is_one_of(c, "()")) return take_negative_mark(c);
    if (is_one_of(c, ".vt")) return take_point(c);
    if (is_one_of(c, "dmyhap") || is_seconds()) return take_date_part();
    if (c == 's') return take_number_part('-');
    if (c == '\x9C' || c == '\xA3') return take_number_part('$');
    return is_one_of(c, "9z*$-, b/:%") && take_number_part(c);
}

int picture_reader::result() {
    if (alphas) {
        if (is_number || has_date || has_time || alphas > longest_alpha + 1) return -1;
        form.size = std::min(alphas, longest_alpha);
        form.desc = static_cast<field_desc>(form.size);
        return 0;
    }
    if (form.edit_mask.size() > longest_mask) return -1;
    if (has_date || has_time) {
        if (is_number) return -1;
        if (has('P')) std::replace(form.edit_mask.begin(), form.edit_mask.end(), 'H', 'h');
        // In "mm:ss" no other part of a date makes a month of the minutes.
        if (has('S') && !has('I') && form.edit_mask.find_first_of("DYy") == std::string::npos)
            std::replace(form.edit_mask.begin(), form.edit_mask.end(), 'M', 'I');
        form.desc = has_time ? desc_time : desc_date;
        return 1;
    }
    if (integers + places == 0 || integers + places > most_digits) return -1;
    form.desc = make_desc(fd_digits, integers, places);
    if (is_signed) form.desc |= fd_signed;
    return is_edited;
}

int picture(std::string_view text, picture_form& form) {
    form = {};
    picture_reader reader{text, form};
    while (reader.at < text.size())
        if (!reader.take_part()) return -1;
    return reader.result();
}
