/*
 * A picture comes from one of three sources: the item's own text, the usual one of its type, or
 * its description. `expandpic` chooses among them, `descriptor_picture` builds the last from digit
 * counts, and `get_display_pic` writes out the repeat counts of an item's own.
 */
#include "painter/common/picture_text.h"

#include <algorithm>
#include <charconv>

#include "lib/letter_case.h"
#include "lib/values/pictures.h"

static std::string run_of(char character, int count, picture_style style) {
    if (style == picture_style::spelled_out) return std::string(count, character);
    return std::string{character, '('} + std::to_string(count) + ')';
}

std::string descriptor_picture(field_desc desc, picture_style style) {
    // A description that isn't numeric is itself the length: 4 gives x(4).
    if (!is_numeric(desc)) return desc == 0 ? "" : run_of('x', desc, style);
    std::string text = desc & fd_signed ? "S" : "";
    if (integer_digits(desc) > 0) text += run_of('9', integer_digits(desc), style);
    if (decimals(desc) > 0) {
        text += style == picture_style::spelled_out ? '.' : 'V';
        text += run_of('9', decimals(desc), style);
    }
    return text;
}

// Null for the types whose picture follows from their size.
static const char* picture_of_type(column_type type) {
    switch (type) {
        case column_type::date: return "DD-MMM-YYYY";
        case column_type::time:
        case column_type::date_time: return "HH:MM:SS";
        case column_type::boolean: return "9";
        case column_type::blob: return "x";
        default: return nullptr;
    }
}

std::string expandpic(field_desc desc, column_type type, std::string_view own_picture, picture_style style) {
    const std::string own = lower_case(own_picture);
    // The check comes before the choice by type, so a faulty picture shows as "?" for dates too.
    if (picture_form form; !own.empty() && picture(own, form) < 0) return "?";
    if (const char* usual = picture_of_type(type)) return own.empty() ? usual : own;
    // In short form a numeric or alpha item shows its description even if it has a picture:
    // Z(2)9V9(2) on 5 digits gives 9(5), and zz9.99 only when spelled out.
    if (style == picture_style::spelled_out && !own.empty()) return get_display_pic(own);
    return descriptor_picture(desc, style);
}

static std::string spell_out(std::string_view part) {
    constexpr int longest_run = 0x7FF;  // of a description
    std::string text;
    for (std::size_t open; (open = part.find('(')) != part.npos;) {
        text += part.substr(0, open);
        // Stays 1 when no number can be read behind the bracket.
        int count = 1;
        std::from_chars(part.data() + open + 1, part.data() + part.size(), count);
        // The character itself is already in `text`, so 9(3) adds two more. A bracket with nothing
        // before it is dropped.
        if (!text.empty()) text.append(std::clamp(count, 1, longest_run) - 1, text.back());
        const std::size_t close = part.find(')', open);
        // Without a closing bracket the rest is dropped, which also ends the loop.
        part.remove_prefix(close == part.npos ? part.size() : close + 1);
    }
    return text += part;
}

std::string get_display_pic(std::string_view picture) {
    if (picture.find('(') == picture.npos) return std::string(picture);
    // Each side is spelled out alone, so a count right behind the separator can't repeat it.
    for (const char separator : {'.', 'v', 'V'})
        if (const std::size_t at = picture.find(separator); at != picture.npos)
            return spell_out(picture.substr(0, at)) + '.' + spell_out(picture.substr(at + 1));
    return spell_out(picture);
}
