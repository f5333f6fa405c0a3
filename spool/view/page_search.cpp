/*
 * Reads a search request into one or two terms and tells whether a page of an XML report meets it.
 * xml_parse_search cuts the request from the front, each helper taking its part off the same
 * string_view, and refuses it if anything is left over. xml_search_buf then walks the page's text
 * pieces once for each term it needs. A comparison yields an outcome bit, which counts if the
 * term's comp contains it. The direction is parsed but not acted on here: the caller chooses which
 * page to test next.
 */
#include "spool/view/page_search.h"

#include <algorithm>

#include "lib/small_letters.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "spool/xml/xml_text.h"

// --- requests

// Up to the next comma, which is taken too.
static std::string_view take_word(std::string_view& text) {
    const std::string_view word = text.substr(0, text.find(','));
    // The last word has no comma after it, and remove_prefix must not go beyond the end.
    text.remove_prefix(std::min(word.size() + 1, text.size()));
    return word;
}

// Quotes let a value contain commas: from 'a,b',and it takes a,b and leaves the word and. The
// first quote of the same kind closes the value, and a comma or the end must follow, so 'x'y is
// refused.
static std::optional<std::string_view> take_value(std::string_view& text) {
    if (!text.starts_with('\'') && !text.starts_with('"')) return take_word(text);
    const std::size_t close = text.find(text[0], 1);
    if (close == text.npos || (close + 1 < text.size() && text[close + 1] != ',')) return std::nullopt;
    const std::string_view value = text.substr(1, close - 1);
    text.remove_prefix(std::min(close + 2, text.size()));
    return value;
}

constexpr std::pair<std::string_view, int> comparisons[] = {{"=", cmp_equal},
                                                            {">", cmp_greater},
                                                            {"<", cmp_less},
                                                            {">=", cmp_greater | cmp_equal},
                                                            {"<=", cmp_less | cmp_equal},
                                                            {"<>", cmp_less | cmp_greater},
                                                            {"!=", cmp_less | cmp_greater}};

// Keys are matched by their beginnings. Text and number share one place, so the later of the two
// wins: a text item clears an earlier number, and a number also leaves its digits in term.text.
static bool take_item(xml_search_term_def& term, std::string_view key, std::string_view value) {
    if (key.starts_with("name")) {
        term.elem = value;
    } else if (key.starts_with("comp")) {
        const auto* const known =
            std::ranges::find(comparisons, value, &std::pair<std::string_view, int>::first);
        if (known == std::end(comparisons)) return false;
        term.comp = known->second;
    } else {
        term.text = value;
        term.number.reset();
        field_desc form;
        if (key.starts_with("num")) return get_num(value, term.number.emplace(), form) == 0;
    }
    return true;
}

// The term ends before the first item that is none of its own.
static bool xml_parse_search_text(xml_search_term_def& term, std::string_view& text) {
    // Holds when the request has no comp item. A later one replaces it.
    term.comp = cmp_equal;
    const auto is_next = [&](const char* key) { return text.starts_with(key); };
    while (is_next("name") || is_next("text") || is_next("num") || is_next("comp")) {
        const std::string_view key = text.substr(0, text.find_first_of("=,"));
        text.remove_prefix(key.size());
        text.remove_prefix(text.starts_with('='));
        const std::optional<std::string_view> value = take_value(text);
        if (!value || !take_item(term, key, *value)) return false;
    }
    // A name or comparison alone is no term. Number items pass this test because take_item stores
    // their text too.
    return !term.text.empty();
}

// --- pages

static std::string plain_text(std::string_view piece) {
    std::string text;
    // Hard blanks become ordinary ones before the references are decoded, so that a typed blank
    // finds them. The piece is shortened past each one, which keeps the work in proportion to its
    // length.
    for (std::size_t at; (at = piece.find(xml_hard_blank)) != piece.npos;) {
        text.append(piece.substr(0, at)) += ' ';
        piece.remove_prefix(at + xml_hard_blank.size());
    }
    return decode_references(text.append(piece));
}

static int outcome_of(int order) {
    return order < 0 ? cmp_less : order > 0 ? cmp_greater : cmp_equal;
}

// How a text of the page compares with the term; 0 when they can't be compared.
static int outcome(const xml_search_term_def& term, const std::string& text) {
    if (term.number) {
        double value;
        field_desc form;
        // Blank text is no number, and gives 0, which meets no comparison, not even "<>".
        const bool is_number =
            text.find_first_not_of(' ') != text.npos && get_num(text.substr(0, 29), value, form) == 0;
        return is_number ? outcome_of(cmp(value, *term.number)) : 0;
    }
    const std::string wanted = small_letters(term.text), found = small_letters(text);
    // Without an element the term may stand anywhere in the text. There is no less or greater
    // then, so a comparison that leaves out equality finds nothing.
    if (!term.elem) return found.find(wanted) != found.npos ? cmp_equal : 0;
    // Blanks at the end of the page's text don't count: "A,B  " equals a,b. Against "A,B  C" the
    // same text is the shorter one and compares as less.
    const bool only_blanks_follow =
        found.starts_with(wanted) && found.find_first_not_of(' ', wanted.size()) == found.npos;
    return only_blanks_follow ? cmp_equal : outcome_of(found.compare(wanted));
}

static bool xml_search_term(const xml_search_term_def& term, std::string_view element,
                            std::string_view piece) {
    return (!term.elem || *term.elem == element) && (outcome(term, plain_text(piece)) & term.comp);
}

// A piece ends at a tag or a line end, so a term can't match across either. The element is the one
// opened last; a closing or empty tag clears it, and text after that belongs to none until the
// next opening tag. A line end leaves it as it is.
static bool has_match(const xml_search_term_def& term, std::string_view page) {
    std::string_view element;
    while (!page.empty()) {
        const std::size_t end = std::min(page.find_first_of("<\r\n"), page.size());
        if (end > 0 && xml_search_term(term, element, page.substr(0, end))) return true;
        page.remove_prefix(end);
        if (page.starts_with('<')) {
            // For a tag cut off before its '>' this takes the rest of the page, and the loop ends.
            const std::string_view tag = page.substr(1, page.find('>') - 1);
            element = tag.starts_with('/') || tag.ends_with('/') ? std::string_view()
                                                                 : tag.substr(0, tag.find(' '));
            page.remove_prefix(tag.size() + 1);
        }
        // Drops the '>' that the tag left behind, or the line end that stopped the piece.
        page.remove_prefix(!page.empty());
    }
    return false;
}

std::optional<xml_search_req> xml_parse_search(std::string_view text) {
    constexpr std::string_view start = "find=";
    if (!text.starts_with(start)) return std::nullopt;
    text.remove_prefix(start.size());
    // The empty braces already mean the first direction and a single term, so neither is set
    // below.
    xml_search_req request{};
    const std::string_view direction = take_word(text);
    if (direction == "next" || direction == "\"next\"")
        request.direction = xml_search_req::next;
    else if (direction.starts_with("prev") || direction == "\"prev\"")
        request.direction = xml_search_req::previous;
    else if (direction != "first" && direction != "\"first\"")
        return std::nullopt;
    if (!xml_parse_search_text(request.term1, text)) return std::nullopt;
    if (text.empty()) return request;

    const std::string_view word = take_word(text);
    request.combine = word == "and" ? xml_search_req::both_terms : xml_search_req::either_term;
    // Any other word than these two is refused here, although combine is already set. So is a
    // third term: after text=x,and,text=y a remaining or,text=z leaves text filled.
    const bool is_whole =
        (word == "and" || word == "or") && xml_parse_search_text(request.term2, text) && text.empty();
    return is_whole ? std::optional(request) : std::nullopt;
}

bool xml_search_buf(const xml_search_req& request, std::string_view page) {
    const bool first_matches = has_match(request.term1, page);
    switch (request.combine) {
        // The two terms may be met by different texts of the page.
        case xml_search_req::both_terms: return first_matches && has_match(request.term2, page);
        case xml_search_req::either_term: return first_matches || has_match(request.term2, page);
        default: return first_matches;
    }
}
