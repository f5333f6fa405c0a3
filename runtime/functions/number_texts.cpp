// Functions that turn numbers into texts and texts into numbers.
#include <charconv>
#include <cmath>
#include <cstring>

#include "lib/character_columns.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "lib/values/number_parts.h"
#include "lib/values/number_tables.h"
#include "lib/values/pictures.h"
#include "lib/values/value_format.h"
#include "runtime/functions/built_in.h"

namespace {

// Eighteen decimal digits fit into 64 unsigned bits, which write_number relies on.
constexpr int most_shown_digits = 18;
constexpr int number_room = 30;

// The text points into room or long_form of the same object. A copy would still point into the
// original, so the object is filled in place and passed by reference.
struct number_text {
    std::array<char, number_room> room;
    std::string long_form;  // for numbers that the plain form can't show
    std::string_view text;
};

}  // namespace

// What fmt_val writes for a magnitude, without its leading blanks and without an allocation for numbers of
// ordinary size.
static void write_number(double value, field_desc desc, number_text& result) {
    const int places = decimals(desc);
    const double scaled = value * powers_of_ten[static_cast<std::size_t>(places)];
    const double limit = powers_of_ten[static_cast<std::size_t>(std::min(integer_digits(desc) + places, 18))];
    // Written as a negated comparison, so that a value that is not a number takes the long way
    // too. The 1 leaves space for rounding up: with three digits and no decimals, 998.7 may become
    // 999 here, but values from 999 go to fmt_val.
    if (!(scaled < limit - 1) || integer_digits(desc) == 0) {
        result.long_form = fmt_val(value, desc, column_type::numeric);
        result.text = result.long_form;
        // If there are only blanks the search finds no position, and the minimum then removes the
        // whole text and no more.
        result.text.remove_prefix(std::min(result.text.find_first_not_of(' '), result.text.size()));
        return;
    }
    double whole = std::floor(scaled);
    if (rounds_up(scaled, whole)) whole += 1;
    auto digits = static_cast<std::uint64_t>(whole);

    char* const end = result.room.data() + result.room.size();
    char* first = end;
    // Writes from the back, and goes on past the last digit until one stands before the point: 5
    // with two places becomes "5", "05" and then "0.05".
    for (int digit = 0; digits != 0 || digit <= places; ++digit) {
        if (digit == places && places > 0) *--first = dec_point;
        *--first = static_cast<char>('0' + digits % 10);
        digits /= 10;
    }
    result.text = {first, end};
}

static void str(int at, int) {
    give_copy(at, plain_number(stack[at].number));
}

// Right-aligned over so many digits and decimals, with a minus sign behind.
static void fixed_layout(int at, char fill) {
    const int integers = std::clamp(whole_number(at + 1), 0, most_shown_digits);
    // Integer digits are served first and decimals get what remains of eighteen: 20 and 4 become
    // 18 and 0.
    const int places = std::clamp(whole_number(at + 2), 0, most_shown_digits - integers);
    const double value = stack[at].number;
    const std::size_t width = static_cast<std::size_t>(integers + (places ? places + 1 : 0));

    number_text number;
    write_number(std::fabs(value), make_desc(fd_float, integers, places), number);
    char text[number_room];
    // The minimum keeps the unsigned difference from wrapping when the number is longer than its
    // width.
    const std::size_t blanks = width - std::min(width, number.text.size());
    std::memset(text, fill, blanks);
    std::memcpy(text + blanks, number.text.data(), number.text.size());
    std::size_t length = blanks + number.text.size();
    // The sign depends on the digits left after rounding, and it goes behind the width, making the
    // text one longer.
    if (value < 0 && shows_negative(value, rounded_digits(-value, places))) text[length++] = '-';
    give_copy(at, {text, length});
}
static void fstr(int at, int) {
    fixed_layout(at, ' ');
}
static void zstr(int at, int) {
    fixed_layout(at, '0');
}

namespace {

// Programs format column after column under the same few pictures, so the last one stays compiled.
struct compiled_picture {
    std::string text;
    picture_form form;
    bool valid = false;
};

}  // namespace

// Returns the single shared entry, so the reference describes this picture only until the next
// call with another one. Texts are compared as written, so "XXX" after "xxx" is compiled anew.
static const compiled_picture& compile_picture(std::string_view text) {
    static compiled_picture last;
    if (last.text != text) {
        last.text = text;
        std::string lower(text);
        map2lower(lower);
        last.valid = picture(lower, last.form) >= 0;
    }
    return last;
}

// The compiler adds an argument for a DATE-TIME.
static void format_picture(int at, int count) {
    constexpr std::size_t longest_picture = 299;
    const compiled_picture& picture = compile_picture(strip_trail(text_to_nul(at + 1, longest_picture)));
    const bool is_text = is_text_entry(at), for_text = !is_numeric(picture.form.desc);
    // A text needs a text picture and a number a numeric one; a mismatch gives the same "?" as a
    // picture that can't be compiled.
    if (!picture.valid || is_text != for_text) return give_text(at, "?");
    if (is_text) return give_text(at, fitting_text(text_at(at), picture.form.desc));
    const column_type type = count > 2 ? column_type::date_time : st_type[at];
    give_copy(at, fmt_numed_ex(stack[at].number, picture.form.desc, picture.form.edit_mask, type));
}

constexpr std::size_t longest_number = 99;
static void num(int at, int) {
    double value = 0;
    field_desc desc = fd_float;
    // The status is ignored: "abc" gives 0 just as a real zero does, and only fn_valid_num tells
    // them apart.
    get_num(text_to_nul(at, longest_number), value, desc);
    give_number(at, value, desc);
}
static void valid_num(int at, int) {
    double value = 0;
    field_desc desc = fd_float;
    const std::string text(text_to_nul(at, longest_number));
    give_number(at, get_num(text, value, desc) == 0 && !has_odd_parts(text));
}

constexpr built_in list[] = {
    {fn_str, str}, {fn_fstr, fstr},           {fn_zstr, zstr}, {fn_format_pic, format_picture},
    {fn_num, num}, {fn_valid_num, valid_num},
};

constinit const std::span<const built_in> number_text_functions = list;
