/*
 * Lowers text letter by letter through the C library's Unicode tables, with a short cut for plain
 * ASCII.
 */
#include "lib/small_letters.h"

#include <wctype.h>

#include <algorithm>

#include "lib/ascii.h"
#include "lib/letters.h"

unsigned small_letter(unsigned code) {
    // Made once, at the first call, and kept. Without this locale letters stay as they are.
    static const locale_t letters = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return letters ? towlower_l(code, letters) : code;
}

std::string small_letters(std::string_view text) {
    std::string small;
    if (is_ascii(text)) {  // as most lines are: this is far faster
        small = text;
        std::ranges::transform(small, small.begin(), lower_letter);
        return small;
    }
    while (!text.empty()) {
        const coded_letter letter = first_data_letter(text);
        append_data(small, small_letter(letter.code));
        text.remove_prefix(letter.bytes);
    }
    return small;
}

int compare_beginning(std::string_view name, std::string_view letters) {
    const std::string wanted = small_letters(letters);
    // Only as many bytes as `wanted` has are compared: "Abc" with "AB" gives 0, "a" with "AB"
    // less.
    return small_letters(name).compare(0, wanted.size(), wanted);
}
