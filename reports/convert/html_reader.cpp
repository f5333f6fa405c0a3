/*
 * Gives one token per call: either the text up to the next "<" or a tag up to its ">". A tag is
 * put into small letters, its name is looked up, and its style attribute is searched for lengths,
 * which become whole columns and lines. The helpers pass views of the text just read, while the
 * token holds its own values and may outlive them. Between calls nothing is kept but the position
 * in the stream.
 */
#include "reports/convert/html_reader.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "lib/text.h"
#include "reports/convert/html_characters.h"
#include "spool/xml/xml_text.h"

constexpr std::string_view blanks = " \t\r\n";

static html_name name_of(std::string_view name) {
    using enum html_name;
    static constexpr std::pair<std::string_view, html_name> names[] = {
        {"!doctype", doctype},
        {"body", body},
        {"br", br},
        {"div", div},
        {"head", head},
        {"html", html},
        {"p", p},
        {"style", style},
        {"table", table},
        {"td", td},
        {"title", title},
        {"tr", tr},
        {"a", a},
        {"pre", pre},
        {"b", b},
        {"u", u},
        {"i", i},
        {"hr", hr},
        {"sub", sup},
        {"sup", sup},
        {"center", center},
    };
    // Whatever directly follows the dashes belongs to the same word, so comments are told by their
    // beginning and not looked up in the table.
    if (name.starts_with("!--")) return comment;
    const auto* found = std::ranges::find(names, name, [](const auto& row) { return row.first; });
    return found == std::end(names) ? other : found->second;
}

static void skip_blanks(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
}

// Takes what stands before the first of the `ends` off the text, and that end.
static std::string_view take_until(std::string_view& text, std::string_view ends) {
    const std::string_view taken = text.substr(0, text.find_first_of(ends));
    // Without an end the whole text is taken, and the limit keeps the step over the end from going
    // too far.
    text.remove_prefix(std::min(taken.size() + 1, text.size()));
    return taken;
}

static std::string_view style_attribute(std::string_view attributes) {
    while (skip_blanks(attributes), !attributes.empty()) {
        std::string_view name = take_until(attributes, "=");
        // In "nowrap style=..." the word before the equals sign is "nowrap style", of which the
        // last part counts. Without a blank, npos + 1 is 0 and the name stays whole.
        name.remove_prefix(name.find_last_of(blanks) + 1);  // others before it have no value
        std::string_view ends = blanks;
        if (attributes.starts_with('"') || attributes.starts_with('\'')) {
            ends = attributes.substr(0, 1);
            attributes.remove_prefix(1);
        }
        const std::string_view value = take_until(attributes, ends);
        if (name == "style") return value;
    }
    return {};
}

// The name may be the end of a longer one: "margin-left:" counts as "left:".
static std::optional<std::string_view> property(std::string_view style, std::string_view name) {
    // The first of several counts: "left: 2.4ex; left: 2ch" gives 2.4ex.
    const std::size_t at = style.find(name);
    if (at == style.npos) return std::nullopt;
    style.remove_prefix(at + name.size());
    return take_until(style, ";");
}

// A length with a unit of two letters. It is rounded up from six tenths on.
static int cells(std::string_view length) {
    constexpr double units_per_cell = 1.2, rounding = 0.4 + 1e-9, farthest = 1e6;
    length.remove_suffix(std::min<std::size_t>(length.size(), 2));
    // 1.92 is 1.6 cells and becomes 2; 1.9 is 1.58 and becomes 1. The tiny addition lets an exact
    // six tenths round up despite inexact division. atof also accepts "nan" and "inf", which must
    // not reach the cast to int.
    const double exact = std::atof(std::string(length).c_str()) / units_per_cell;
    return std::isnan(exact)
               ? 0
               : static_cast<int>(std::floor(std::clamp(exact, -farthest, farthest) + rounding));
}

static html_place place_of(std::string_view style) {
    html_place place;
    place.left = cells(property(style, "left:").value_or(""));
    place.width = cells(property(style, "width:").value_or(""));
    // A missing or negative top stays empty, which differs from 0: the text then goes to the
    // current line instead of the first.
    if (const auto top = property(style, "top:"); top && cells(*top) >= 0) place.top = cells(*top);
    place.aligned_left = property(style, "text-align:") == "left";
    std::string_view display = property(style, "display:").value_or("");
    skip_blanks(display);
    place.hidden = display == "none";
    return place;
}

static std::string without_text_ends(std::string_view text) {
    std::string rest;
    for (std::size_t at; (at = text.find(end_of_text)) != text.npos;) {
        rest += text.substr(0, at);
        text.remove_prefix(at + end_of_text.size());
    }
    return rest += text;
}

std::optional<html_token> read_html(std::istream& input) {
    std::string read;
    if (input.peek() != '<') {
        if (!std::getline(input, read, '<')) return std::nullopt;
        // getline has taken the "<" off, and the next call needs it to recognize a tag. At the end
        // of the input there was none to put back.
        if (!input.eof()) input.unget();
        // The marks are removed before the references are decoded, while they can still be found
        // by their spelling.
        return html_token{.kind = html_token::text, .contents = decode_references(without_text_ends(read))};
    }
    // A ">" as the very last character does not set eof, so eof here means that the tag was not
    // closed.
    if (!std::getline(input.ignore(), read, '>') || input.eof()) return std::nullopt;
    map2lower(read);
    std::string_view tag = read;
    if (tag.starts_with('/')) return html_token{html_token::end_tag, name_of(tag.substr(1))};
    const html_name name = name_of(take_until(tag, blanks));
    return html_token{html_token::start_tag, name, place_of(style_attribute(tag))};
}
