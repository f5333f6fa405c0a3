// The wildcard search. The pattern is taken apart once; then its elements are laid over the text from the
// last to the first, noting for every place of the text whether the rest of the pattern matches there. That
// takes one pass per element whatever the pattern, where backtracking can take exponential time.
#include <algorithm>
#include <vector>

#include "lib/text.h"

namespace {

enum element_kind : char { literal, any_character, character_set, text_start, line_end };

struct element {
    element_kind kind;
    char character;        // of a literal
    std::string_view set;  // between the brackets
    bool repeated = false;
};

}  // namespace

static bool is_anchor(char c) {
    return c == '^' || c == '~';
}

// Takes the element at the start of the pattern off it.
static element next_element(std::string_view& pattern) {
    const char c = pattern.front();
    pattern.remove_prefix(1);
    switch (c) {
        case '?': return {any_character, 0, {}};
        case '$': return {line_end, 0, {}};
        case '^':
        case '~': return {text_start, 0, {}};
        case '[': {
            const std::string_view set = pattern.substr(0, pattern.find(']'));
            pattern.remove_prefix(std::min(set.size() + 1, pattern.size()));
            return {character_set, 0, set};
        }
        case '\\':
            if (!pattern.empty()) {
                const char quoted = pattern.front();
                pattern.remove_prefix(1);
                return {literal, quoted, {}};
            }
            break;
        default: break;
    }
    return {literal, c, {}};
}

// Bytes compare as signed values. The upper bound of a range may start another one.
static bool in_set(char c, std::string_view set) {
    const bool negated = !set.empty() && set.front() == '~';
    if (negated) set.remove_prefix(1);
    const auto value = static_cast<signed char>(c);
    for (std::size_t i = 0; i < set.size(); ++i) {
        const bool is_range = set[i] == '-' && i > 0 && i + 1 < set.size();
        if (is_range ? static_cast<signed char>(set[i - 1]) <= value &&
                           value <= static_cast<signed char>(set[i + 1])
                     : set[i] == c)
            return !negated;
    }
    return negated;
}

// How many characters the element takes at a place of the text: 0 or 1, or -1 when it does not match there.
static int element_length(const element& e, std::string_view text, std::size_t at) {
    const bool at_end = at == text.size();
    switch (e.kind) {
        case line_end: return at_end || text[at] == '\n' ? 0 : -1;
        case text_start: return at == 0 && !at_end ? 0 : -1;
        case any_character: return !at_end && text[at] != '\n' ? 1 : -1;
        case character_set: return !at_end && in_set(text[at], e.set) ? 1 : -1;
        case literal: return !at_end && text[at] == e.character ? 1 : -1;
    }
    return -1;
}

static std::vector<element> elements_of(std::string_view pattern) {
    std::vector<element> elements;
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

int match(std::string_view text, std::string_view pattern) {
    if (text.empty()) return 0;
    const bool anchored = !pattern.empty() && is_anchor(pattern.front());
    if (anchored) pattern.remove_prefix(1);

    // A '*' in front of everything has nothing to repeat: the scanner of elements takes it as a character.
    const std::vector<element> elements = elements_of(pattern);
    std::vector<char> rest_matches(text.size() + 1, 1);
    for (auto e = elements.rbegin(); e != elements.rend(); ++e) {
        std::vector<char> matches(text.size() + 1, 0);
        for (std::size_t at = text.size() + 1; at-- > 0;) {
            const int length = element_length(*e, text, at);
            if (e->repeated)
                matches[at] = rest_matches[at] || (length == 1 && matches[at + 1]);
            else
                matches[at] = length >= 0 && rest_matches[at + static_cast<std::size_t>(length)];
        }
        rest_matches.swap(matches);
    }

    // A repeated character at the start of the pattern must stand there at least once: "a*" finds an 'a'.
    const bool must_stand = !elements.empty() && elements[0].repeated &&
                            (anchored || std::string_view("~^$?*[]\\").find(pattern.front()) == pattern.npos);
    for (std::size_t at = 0; at < (anchored ? 1 : text.size()); ++at)
        if (rest_matches[at] && (!must_stand || element_length(elements[0], text, at) == 1))
            return static_cast<int>(at + 1);
    return 0;
}
