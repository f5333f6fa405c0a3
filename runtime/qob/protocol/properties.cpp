/*
 * Reads and writes lists of keys and values. The small take and skip functions shorten the
 * caller's view from the front, so each step of a parser goes on where the last one stopped.
 * Reading finds the key, then a quoted or bare value, reduces doubled quotes and appends the pair.
 * Writing doubles them again, so that a value with quotes inside can be read back.
 */
#include "runtime/qob/protocol/properties.h"

#include <algorithm>
#include <utility>

#include "lib/text.h"

// --- words

bool same_word(std::string_view a, std::string_view b) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::string in_double_quotes(std::string_view value) {
    std::string text = "\"";
    for (const char c : value) text.append(c == '"' ? 2 : 1, c);
    text += '"';
    return text;
}

void skip_blanks(std::string_view& text) {
    // Text of blanks alone has no other character to find, and the minimum then removes all of it.
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
}

bool take_character(std::string_view& text, char wanted) {
    if (!text.starts_with(wanted)) return false;
    text.remove_prefix(1);
    return true;
}

std::string_view take_until(std::string_view& text, std::string_view stops) {
    // The stop character itself stays in the text for the caller to test. If there is none,
    // everything is taken.
    const std::string_view taken = text.substr(0, text.find_first_of(stops));
    text.remove_prefix(taken.size());
    return taken;
}

// Counts nested brackets: "(a(b)c) d" gives "a(b)c". Brackets within quotes are counted like
// others.
std::optional<std::string_view> embraced(std::string_view text, char open, char close) {
    if (!text.starts_with(open)) return std::nullopt;
    int depth = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == open) ++depth;
        if (text[at] == close && --depth == 0) return text.substr(1, at - 1);
    }
    return std::nullopt;
}

// --- reading

// A quoted text goes on over further quoted pieces with only blanks between them, which is how a doubled
// quote stays inside. Gives what the outermost quotes enclose; nothing when the last one is missing.
static std::string_view take_quoted(std::string_view& text) {
    const char quote = text[0];
    // For 'it''s',x the quote at 3 is followed by one at 4, so the search goes on to the quote at
    // 6. What is returned still has both inner quotes, and ",x" remains in the text. If the last
    // quote is missing, the text is emptied too, which ends the list.
    for (std::size_t open = 0;;) {
        const std::size_t close = text.find(quote, open + 1);
        if (close == text.npos) return text = {};
        open = text.find_first_not_of(" \t", close + 1);
        if (open == text.npos || text[open] != quote)
            return std::exchange(text, text.substr(close + 1)).substr(1, close - 1);
    }
}

// In a run of quotes every second one of each kind goes.
static std::string with_single_quotes(std::string_view value) {
    // The two kinds are tracked apart: it''s becomes it's, and four equal quotes in a row become
    // two. Any other character, a blank included, ends the run.
    std::string text;
    bool after_double = false, after_single = false;
    for (const char c : value) {
        bool is_second = false;
        if (c == '"')
            is_second = std::exchange(after_double, !after_double);
        else if (c == '\'')
            is_second = std::exchange(after_single, !after_single);
        else
            after_double = after_single = false;
        if (!is_second) text += c;
    }
    return text;
}

void ZorAPIProperties_AddElementsFromString(ZorAPIProperties& list, std::string_view text) {
    do {
        const std::string_view key = trimmed(take_until(text, "="));
        // A piece without an equals sign ends the reading, but the items before it are kept.
        if (!take_character(text, '=')) return;
        skip_blanks(text);
        const bool is_quoted = text.starts_with('"') || text.starts_with('\'');
        const std::string_view value = is_quoted ? take_quoted(text) : trimmed(take_until(text, ","));
        ZorAPIProperties_AddElementByKeyValue(list, key, with_single_quotes(value));
        // Whatever stands between a closing quote and the next comma is skipped.
        take_until(text, ",");
    } while (take_character(text, ','));
}

// --- lists

void ZorAPIProperties_AddElementByKeyValue(ZorAPIProperties& list, std::string_view key,
                                           std::string_view value) {
    // As empty values are not stored, a="" looks to ZorAPIProperties_GetPropertyValue just like a
    // missing key.
    if (!key.empty() && !value.empty()) list.push_back({std::string(key), std::string(value)});
}

std::string ZorAPIProperties_GetPropertyValue(const ZorAPIProperties& list, std::string_view key) {
    for (const ZorAPIProperty& property : list)
        if (same_word(property.key, key)) return property.value;
    return {};
}

std::string ZorAPIProperties_ToString(const ZorAPIProperties& list, std::string_view separator) {
    std::string text;
    for (const ZorAPIProperty& property : list) {
        if (!text.empty()) text += separator;
        text += property.key + '=' + in_double_quotes(property.value);
    }
    return text;
}

std::string ZorAPIProperty_SetIndexOfKey(std::string_view name, std::size_t index) {
    return std::string(name) + '[' + std::to_string(index) + ']';
}

std::string_view ZorAPIProperty_NormalizeKey(std::string_view key) {
    // Shortens only this function's copy of the view: "api[0]" gives "api", and a key without a
    // bracket is returned whole.
    return take_until(key, "[");
}
