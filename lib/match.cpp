// The wildcard search. The pattern is taken apart once; then its elements are laid over the text from the
// last to the first, noting for every place of the text whether the rest of the pattern matches there. That
// takes one pass per element whatever the pattern, where backtracking can take exponential time. Where a
// letter has several bytes, both texts are taken apart into letters first.
#include <algorithm>
#include <vector>

#include "lib/ascii.h"
#include "lib/letters.h"
#include "lib/site/settings.h"
#include "lib/text.h"

namespace {

enum element_kind : char { literal, any_character, character_set, text_start, line_end };

template <class letter>
struct element {
    element_kind kind;
    letter character;                    // of a literal
    std::basic_string_view<letter> set;  // between the brackets
    bool repeated = false;
};

}  // namespace

template <class letter>
static bool is_anchor(letter c) {
    return c == '^' || c == '~';
}

// Takes the element at the start of the pattern off it.
template <class letter>
static element<letter> next_element(std::basic_string_view<letter>& pattern) {
    const letter c = pattern.front();
    pattern.remove_prefix(1);
    switch (c) {
        case '?': return {any_character, 0, {}};
        case '$': return {line_end, 0, {}};
        case '^':
        case '~': return {text_start, 0, {}};
        case '[': {
            const auto set = pattern.substr(0, pattern.find(']'));
            pattern.remove_prefix(std::min(set.size() + 1, pattern.size()));
            return {character_set, 0, set};
        }
        case '\\':
            if (!pattern.empty()) {
                const letter quoted = pattern.front();
                pattern.remove_prefix(1);
                return {literal, quoted, {}};
            }
            break;
        default: break;
    }
    return {literal, c, {}};
}

// Single bytes compare as signed values.
static int value_of(char c) {
    return static_cast<signed char>(c);
}
static int value_of(char32_t c) {
    return static_cast<int>(c);
}

// The upper bound of a range may start another one.
template <class letter>
static bool in_set(letter c, std::basic_string_view<letter> set) {
    const bool negated = !set.empty() && set.front() == '~';
    if (negated) set.remove_prefix(1);
    const int value = value_of(c);
    for (std::size_t i = 0; i < set.size(); ++i) {
        const bool is_range = set[i] == '-' && i > 0 && i + 1 < set.size();
        if (is_range ? value_of(set[i - 1]) <= value && value <= value_of(set[i + 1]) : set[i] == c)
            return !negated;
    }
    return negated;
}

// How many characters the element takes at a place of the text: 0 or 1, or -1 when it does not match there.
template <class letter>
static int element_length(const element<letter>& e, std::basic_string_view<letter> text, std::size_t at) {
    const bool at_end = at == text.size();
    switch (e.kind) {
        case line_end: return at_end || text[at] == '\n' ? 0 : -1;
        case text_start: return at == 0 && !at_end ? 0 : -1;
        case any_character: return !at_end && text[at] != '\n' ? 1 : -1;
        case character_set: {
            const bool is_last_end =
                at + 1 == text.size() && text[at] == '\n';  // of the line, no character of it
            return !at_end && !is_last_end && in_set(text[at], e.set) ? 1 : -1;
        }
        case literal: return !at_end && text[at] == e.character ? 1 : -1;
    }
    return -1;
}

template <class letter>
static std::vector<element<letter>> elements_of(std::basic_string_view<letter> pattern) {
    std::vector<element<letter>> elements;
    while (!pattern.empty()) {
        elements.push_back(next_element(pattern));
        if (elements.back().kind == line_end) break;  // nothing behind it is looked at
        if (!pattern.empty() && pattern.front() == '*') {
            elements.back().repeated = true;
            pattern.remove_prefix(1);
        }
    }
    return elements;
}

// Where the match begins, from 1.
template <class letter>
static std::size_t find(std::basic_string_view<letter> text, std::basic_string_view<letter> pattern) {
    if (text.empty()) return 0;
    const bool anchored = !pattern.empty() && is_anchor(pattern.front());
    if (anchored) pattern.remove_prefix(1);

    // A '*' in front of everything has nothing to repeat: the scanner of elements takes it as a character.
    const auto elements = elements_of(pattern);
    constexpr char empty = 1, taking = 2;  // how the rest of the pattern matches at best
    std::vector<char> rest_matches(text.size() + 1, empty);
    for (auto e = elements.rbegin(); e != elements.rend(); ++e) {
        std::vector<char> matches(text.size() + 1, 0);
        for (std::size_t at = text.size() + 1; at-- > 0;) {
            const int length = element_length(*e, text, at);
            if (length == 1)
                matches[at] = (e->repeated ? matches : rest_matches)[at + 1] ? taking : 0;
            else if (length == 0)
                matches[at] = rest_matches[at];
            if (e->repeated) matches[at] = std::max(matches[at], rest_matches[at]);
        }
        rest_matches.swap(matches);
    }

    // A pattern that begins with a repeated character finds one at least: "a*" finds an 'a'.
    const bool must_take = !elements.empty() && elements[0].repeated &&
                           (anchored || std::ranges::count("~^$?*[]\\", pattern.front()) == 0);
    for (std::size_t at = 0; at < (anchored ? 1 : text.size()); ++at)
        if (rest_matches[at] >= (must_take ? taking : empty)) return at + 1;
    return 0;
}

static std::u32string codes_of(std::string_view text) {
    std::u32string codes;
    for (; !text.empty(); text.remove_prefix(first_utf8_letter(text).bytes))
        codes += first_utf8_letter(text).code;
    return codes;
}

int match(std::string_view text, std::string_view pattern) {
    if (_multi_byte_data != 'M' || (is_ascii(text) && is_ascii(pattern)))
        return static_cast<int>(find(text, pattern));
    const std::u32string letters = codes_of(text), wanted = codes_of(pattern);
    const std::size_t found = find(std::u32string_view(letters), std::u32string_view(wanted));
    if (found == 0) return 0;
    std::size_t at = 0;
    for (std::size_t passed = 1; passed < found; ++passed) at += first_utf8_letter(text.substr(at)).bytes;
    return static_cast<int>(at + 1);
}
