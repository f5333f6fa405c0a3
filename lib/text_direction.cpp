/*
 * Copies a page letter by letter and adds a left-to-right mark where a right-to-left text ends, in
 * front of the second of two blanks behind it.
 */
#include "lib/text_direction.h"

#include "lib/ascii.h"
#include "lib/letters.h"
#include "lib/site/settings.h"

bool right_to_left_texts::end_before(unsigned code) {
    constexpr unsigned no_break_space = 0xA0;
    // Tags leave the other two flags alone, so blanks on both sides of a tag still count as two in
    // a row.
    if (in_tag || code == '<') {
        in_tag = code != '>';
        return false;
    }
    const bool is_blank = code == ' ' || code == no_break_space;
    const bool ends = in_text && behind_blank && is_blank;
    in_text = runs_right_to_left(code) || (in_text && !ends && code != '\n');
    behind_blank = is_blank;
    return ends;
}

std::string with_texts_ended(std::string_view html) {
    if (_multi_byte_data != 'M' || is_ascii(html)) return std::string(html);
    std::string ended;
    for (right_to_left_texts texts; !html.empty();) {
        const coded_letter letter = first_utf8_letter(html);
        if (texts.end_before(letter.code)) ended += left_to_right_mark;
        ended += html.substr(0, letter.bytes);
        html.remove_prefix(letter.bytes);
    }
    return ended;
}
