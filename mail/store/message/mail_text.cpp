/*
 * Compares and searches texts by folding letters to one case first, either in whole copies or pair
 * by pair without copying.
 */
#include "mail/store/message/mail_text.h"

#include <algorithm>

#include "lib/ascii.h"
#include "lib/small_letters.h"

static bool same_letter(char a, char b) {
    return lower_letter(a) == lower_letter(b);
}

int strcmp_cis(std::string_view a, std::string_view b) {
    return lower_case(a).compare(lower_case(b));
}

bool equal_cis(std::string_view a, std::string_view b) {
    return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin(), same_letter);
}

bool begins_cis(std::string_view text, std::string_view start) {
    // A text shorter than `start` is cut to its own size, so the sizes differ and the answer is
    // false.
    return equal_cis(text.substr(0, start.size()), start);
}

bool find_string(std::string_view text, std::string_view pattern) {
    // Letters beyond ASCII may take several bytes, which same_letter cannot fold one by one.
    if (!is_ascii(pattern)) return small_letters(text).find(small_letters(pattern)) != text.npos;
    return pattern.empty() ||
           std::search(text.begin(), text.end(), pattern.begin(), pattern.end(), same_letter) != text.end();
}
