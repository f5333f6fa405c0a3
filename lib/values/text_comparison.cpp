// How texts compare everywhere in the system: byte by byte, without their padding, and with LIKE patterns.
#include <algorithm>
#include <cstdint>
#include <cstring>

#include "lib/character_columns.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "lib/values/value_stack.h"

namespace {

struct exact_case {
    static unsigned char fold(char c) { return static_cast<unsigned char>(c); }
};
struct no_case {
    static unsigned char fold(char c) {
        return static_cast<unsigned char>(c >= 'a' && c <= 'z' ? c & 0xDF : c);
    }
};

}  // namespace

static bool is_padding(char c) {
    return static_cast<unsigned char>(c) <= ' ';
}

// What stands behind a NUL is no part of the text, whether the other text ends by a NUL or by its length:
// otherwise two texts could equal a third one and not each other, and keys would have no order.
static bool is_blank(std::string_view text) {
    constexpr std::string_view blanks = "        ";
    while (text.starts_with(blanks)) text.remove_prefix(blanks.size());
    const auto end =
        std::find_if(text.begin(), text.end(), [](char c) { return c == '\0' || !is_padding(c); });
    return end == text.end() || *end == '\0';
}

// Whether two blocks of bytes are the same and hold no NUL.
template <class block>
static bool equal_block(const char* a, const char* b) {
    constexpr block ones = ~block{0} / 0xFF;
    block block_a, block_b;
    std::memcpy(&block_a, a, sizeof block_a);
    std::memcpy(&block_b, b, sizeof block_b);
    return block_a == block_b && ((block_a - ones) & ~block_a & 0x80 * ones) == 0;
}

// The number of leading bytes, in steps of eight and then four, that are so.
static std::size_t equal_blocks(std::string_view a, std::string_view b) {
    const std::size_t common = std::min(a.size(), b.size());
    std::size_t at = 0;
    while (at + 8 <= common && equal_block<std::uint64_t>(a.data() + at, b.data() + at)) at += 8;
    if (at + 4 <= common && equal_block<std::uint32_t>(a.data() + at, b.data() + at)) at += 4;
    return at;
}

template <class rule>
static int compare_texts(std::string_view a, std::string_view b) {
    const bool differ_at_once = !a.empty() && !b.empty() && rule::fold(a[0]) != rule::fold(b[0]);  // most do
    if (differ_at_once && a[0] != '\0' && b[0] != '\0') return rule::fold(a[0]) - rule::fold(b[0]);
    std::size_t at = equal_blocks(a, b);
    while (at < a.size() && at < b.size() && a[at] != '\0' && rule::fold(a[at]) == rule::fold(b[at])) ++at;
    if (at == a.size() && at == b.size()) return 0;
    a.remove_prefix(at);
    b.remove_prefix(at);
    if (!a.empty() && a[0] == '\0') a = {};
    if (!b.empty() && b[0] == '\0') b = {};
    if (!a.empty() && !b.empty()) return rule::fold(a[0]) - rule::fold(b[0]);
    if (!is_blank(a)) return 1;
    return is_blank(b) ? 0 : -1;
}

static constexpr std::size_t single_byte(std::string_view) {
    return 1;
}

// Only the last '%' is ever returned to: it can take over whatever an earlier one would.
// As a letter of UTF-8 has several bytes, `step` says where the next character begins.
template <class rule, std::size_t (*step)(std::string_view)>
static int match_pattern(std::string_view value, std::string_view pattern) {
    pattern = before_nul(pattern);
    constexpr std::size_t none = std::string_view::npos;
    std::size_t v = 0, p = 0, restart_value = 0, restart_pattern = none;
    for (;;) {
        while (v < value.size() && p < pattern.size()) {
            if (pattern[p] == '%') {
                if (++p == pattern.size()) return 0;
                restart_pattern = p;
                restart_value = v;
            } else if (pattern[p] == '_') {
                v += step(value.substr(v));
                ++p;
            } else if (rule::fold(value[v] ? value[v] : ' ') == rule::fold(pattern[p])) {
                ++v;
                ++p;
            } else if (restart_pattern == none) {
                return -1;
            } else {
                v = restart_value += step(value.substr(restart_value));
                p = restart_pattern;
            }
        }
        while (p < pattern.size() && pattern[p] == '%') ++p;
        if (p < pattern.size()) return -1;
        if (std::find_if_not(value.begin() + static_cast<std::ptrdiff_t>(v), value.end(), is_padding) ==
            value.end())
            return 0;
        if (restart_pattern == none) return -1;
        v = restart_value += step(value.substr(restart_value));
        p = restart_pattern;
    }
}

int cmpalpha(std::string_view a, std::string_view b) {
    return compare_texts<exact_case>(a, b);
}

int cmpalpha_nocase(std::string_view a, std::string_view b) {
    return compare_texts<no_case>(a, b);
}

int cmp_like(std::string_view value, std::string_view pattern, bool ignore_case) {
    if (_multi_byte_data == 'M')
        return ignore_case ? match_pattern<no_case, character_bytes>(value, pattern)
                           : match_pattern<exact_case, character_bytes>(value, pattern);
    return ignore_case ? match_pattern<no_case, single_byte>(value, pattern)
                       : match_pattern<exact_case, single_byte>(value, pattern);
}
