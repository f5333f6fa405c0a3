// Which plain words are literals: numbers, dates, times, repeated characters, parameters and named constants.
#include <charconv>

#include "language/compile_messages.h"
#include "language/scanner_state.h"
#include "lib/letters.h"
#include "lib/values/dates.h"
#include "lib/values/field_desc.h"

constexpr int most_digits_of_desc = 31;  // what the type word's fields hold

// Digits too many for an int give INT_MAX, which the callers then compare with their limits; no
// digits give 0.
static int count_of(std::string_view digits) {
    int count = 0;
    const auto result = std::from_chars(digits.data(), digits.data() + digits.size(), count);
    return result.ec == std::errc::result_out_of_range ? INT_MAX : count;
}

// Counts the digits on each side of the point for word_desc and collects the text of the value on
// the way. Unless plain_digits is set, 007.50 counts as one integer and one decimal: the leading
// zeros aren't counted, and last_decimal stops at the 5.
bool word_is_number() {
    const bool negative = word[0] == '-';
    const std::string_view number = std::string_view(word).substr(negative || word[0] == '+');
    if (number.find_first_not_of("0123456789.") != std::string_view::npos) return false;

    // With leading and trailing zeros left out unless the dialect keeps them.
    int integers = 0, decimals = 0, points = 0, last_decimal = 0, digits = 0;
    std::string value;
    for (const char c : number) {
        if (c == '.') {
            // The first point alone goes into the value. With whole_numbers not even that does,
            // and 1.5 becomes 15.
            if (++points == 1 && !gw_dialect->whole_numbers) value += c;
            continue;
        }
        ++digits;
        value += c;
        if (points > 0) {
            ++decimals;
            if (c != '0') last_decimal = decimals;
        } else if (integers > 0 || c != '0' || gw_dialect->plain_digits) {
            ++integers;
        }
    }
    // A sign or points without a digit are no number.
    if (digits == 0) return false;
    if (!gw_dialect->plain_digits) {
        decimals = last_decimal;
        if (points > 1) gw_outerr(ce_numeric_value_invalid);
        // Zero, as 0 or 0.00, still takes one place.
        if (integers + decimals == 0) integers = 1;
    }
    if (integers > most_digits_of_desc || decimals > most_digits_of_desc) {
        gw_outerr(ce_numeric_value_invalid);
        integers = std::min(integers, most_digits_of_desc);
        decimals = std::min(decimals, most_digits_of_desc);
    }
    // from_chars leaves its target alone when it fails, and then this 0 stands.
    word_num = 0;
    std::from_chars(value.data(), value.data() + value.size(), word_num);
    if (negative) word_num = -word_num;
    word_type = column_type::numeric;
    word_desc = make_desc(fd_float | (negative ? fd_signed : 0), integers, decimals);
    return true;
}

bool word_is_date() {
    const std::int32_t day = checkdate(word);
    const bool may_be_name = word.find_first_of("0123456789") == word.npos;
    // With date_errors a word that checkdate refuses for more than its form still counts as a
    // date, with a message and the value 0. A word without a digit is left to be a name.
    if (day < 0 && (day == date_malformed || !gw_dialect->date_errors || may_be_name)) return false;
    if (day < 0) gw_outerr(ce_date_invalid);
    word_num = day < 0 ? 0 : day;
    word_type = column_type::date;
    word_desc = gw_dialect->date_desc;
    return true;
}

bool word_is_time() {
    const std::int32_t seconds = checktime(word);
    // Of the negative results, -1 means no time at all; under date_errors any other is a time with
    // a message and the value 0.
    if (seconds < 0 && (seconds == -1 || !gw_dialect->date_errors)) return false;
    if (seconds < 0) gw_outerr(ce_time_invalid);
    word_num = seconds < 0 ? 0 : seconds;
    word_type = column_type::time;
    word_desc = make_desc(fd_float, 8, 0);
    return true;
}

// A count, a quote, one character and the same quote: 10'-' is a line of ten hyphens.
bool word_is_repeat() {
    if (!is_digit(word[0]) || word.size() < 4) return false;
    const std::size_t digits = word.find_first_not_of("0123456789");
    if (digits == word.npos || digits + 3 > word.size()) return false;
    const char quote = word[digits];
    // For 10'-' the quote is at 2 and the letter is the one byte at 3. One letter of several UTF-8
    // bytes passes as well, two letters don't.
    const std::string letter = word.substr(digits + 1, word.size() - digits - 2);
    if (!is_quote(quote) || word.back() != quote || first_utf8_letter(letter).bytes != letter.size())
        return false;
    const int count = count_of(std::string_view(word).substr(0, digits));
    if (count == 0) return false;
    // The limit and word_desc go by bytes: 10 letters of two bytes need 20.
    const auto bytes = static_cast<std::size_t>(count) * letter.size();
    if (bytes >= static_cast<std::size_t>(gw_dialect->repeat_limit)) {
        gw_outerr(ce_alpha_literal_invalid);
        word_desc = static_cast<std::uint16_t>(word.size());
        return true;
    }
    word_desc = static_cast<std::uint16_t>(bytes);
    if (gw_dialect->expand_repeats) {
        word.clear();
        while (word.size() < bytes) word += letter;
        if (put_quote) word = quote + word + quote;
    }
    return true;
}

// Puts gw_argv[n] in the place of $n; a lone $ counts as $0. gw_used_parameters keeps the highest
// number met, also when there is no such parameter.
bool word_is_parameter() {
    if (word[0] != '$' || word.find_first_not_of("0123456789", 1) != std::string::npos) return false;
    const int number = count_of(std::string_view(word).substr(1));
    gw_used_parameters = std::max(gw_used_parameters, number);
    word_desc = 0;
    if (number <= gw_argc && static_cast<std::size_t>(number) < gw_argv.size()) {
        word = gw_argv[static_cast<std::size_t>(number)];
        if (word.size() > longest_word) {
            gw_outerr(ce_alpha_literal_invalid);
            word.resize(longest_word);
        }
        word_desc = static_cast<std::uint16_t>(word.size());
    } else if (gw_argc == gw_refuse_parameters) {
        err_msg("Parameter substitution not allowed", word);
    } else if (gw_argc >= 0) {
        // A negative gw_argc other than gw_refuse_parameters leaves the word as it is, without a
        // message.
        err_msg("Parameter number invalid or not in range", word);
    }
    return true;
}

// Goes by wordid, which must have been looked up before, and changes it to w_string or w_number.
// Yes, no and space become texts of one character.
bool word_is_constant() {
    const char* text = nullptr;
    switch (wordid) {
        case kw_yes: text = "Y"; break;
        case kw_no: text = "N"; break;
        case kw_space: text = " "; break;
        case kw_true:
        case kw_false:
        case kw_zero:
            wordid = w_number;
            word_num = word == "true" ? 1 : 0;
            word_type = column_type::numeric;
            word_desc = make_desc(fd_float, 1, 0);
            return true;
        default: return false;
    }
    word = text;
    wordid = w_string;
    word_desc = 1;
    return true;
}
