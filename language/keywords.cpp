/*
 * Turns keywords.inc into a constant array and searches it in both directions, from word to id and
 * from id to text. One comparison serves the binary search, the public verbcmp and the order check
 * at compile time. The search relies on the strict order that this check enforces.
 */
#include "language/keywords.h"

constexpr verb_entry verbs[] = {
#define KEYWORD(name, text, id) {text, id},
#include "language/keywords.inc"
#undef KEYWORD
    {"\x7F", 0},
};

// Walks both texts and skips hyphens behind the word's first character and underscores on either
// side. An underscore skipped in the word turns a match into -1: endi_f runs through end_if to the
// end, yet is no keyword.
static constexpr int compare(std::string_view word, std::string_view keyword) {
    std::size_t w = 0, k = 0;
    bool underscore_skipped = false;
    while (k < keyword.size()) {
        const char c = w < word.size() ? word[w] : '\0';
        if (c == keyword[k]) {
            ++w;
            ++k;
        } else if (c == '-' && w > 0) {
            ++w;
        } else if (c == '_') {
            ++w;
            underscore_skipped = true;
        } else if (keyword[k] == '_') {
            ++k;
        } else {
            break;
        }
    }
    const int difference = (w < word.size() ? word[w] : 0) - (k < keyword.size() ? keyword[k] : 0);
    return difference == 0 && underscore_skipped ? -1 : difference;
}

static constexpr const char* first_out_of_order(std::span<const verb_entry> table) {
    for (std::size_t i = 1; i < table.size(); ++i)
        if (compare(table[i - 1].text, table[i].text) >= 0) return table[i].text;
    return nullptr;
}
static_assert(!first_out_of_order(verbs), "keywords.inc is not sorted");

const std::span<const verb_entry> verb_table{verbs};

int verbcmp(std::string_view word, std::string_view keyword) {
    return compare(word, keyword);
}

const char* ck_verbs(std::span<const verb_entry> table) {
    return first_out_of_order(table);
}

word_id getverb(std::string_view word) {
    int low = 0, high = static_cast<int>(std::size(verbs)) - 1;
    while (low <= high) {
        const int middle = low + (high - low) / 2;
        const int order = compare(word, verbs[middle].text);
        if (order == 0) return verbs[middle].id;
        if (order < 0)
            high = middle - 1;
        else
            low = middle + 1;
    }
    return 0;
}

const char* getwid(word_id id) {
    // The entry with id 0 is passed over, so number 0 finds nothing.
    for (const verb_entry& entry : verbs)
        if (entry.id != 0 && ((entry.id ^ id) & word_number) == 0) return entry.text;
    return nullptr;
}
