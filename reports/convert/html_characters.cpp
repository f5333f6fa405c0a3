#include "reports/convert/html_characters.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <utility>

#include "curses/curses.h"

static constexpr unsigned no_break_space = 0xA0, euro_sign = 8364;

static std::string reference_to(unsigned code) {
    return code == no_break_space ? "&nbsp;" : "&#" + std::to_string(code) + ';';
}

static unsigned code_of(std::string_view character) {
    unsigned code = static_cast<unsigned char>(character[0]) & (0x7F >> character.size());
    for (const unsigned char byte : character.substr(1)) code = code << 6 | (byte & 0x3F);
    return code;
}

std::string ascii_html::take(std::string_view bytes) {
    std::string ascii;
    for (const unsigned char byte : bytes) {
        if (!begun.empty() && (byte & 0xC0) != 0x80) ascii += finish();
        if (byte < 0x80) {
            ascii += static_cast<char>(byte);
            continue;
        }
        begun += static_cast<char>(byte);
        if (std::ssize(begun) < utf8_length(begun[0])) continue;
        ascii += begun.size() == 1 ? finish() : reference_to(code_of(std::exchange(begun, {})));
    }
    return ascii;
}

std::string ascii_html::finish() {
    std::string ascii;
    for (const unsigned char byte : std::exchange(begun, {})) ascii += reference_to(byte);
    return ascii;
}

static std::optional<char> numbered_character(std::string_view digits) {
    unsigned code = 0;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), code);
    if (error != std::errc() || end != digits.end()) return std::nullopt;
    return static_cast<char>(code == euro_sign ? 0x80 : code > 0xFF ? '?' : code);
}

static std::optional<char> named_character(std::string_view name) {
    static constexpr std::pair<std::string_view, char> signs[] = {{"nbsp", ' '},  {"amp", '&'}, {"quot", '"'},
                                                                  {"apos", '\''}, {"lt", '<'},  {"gt", '>'}};
    static constexpr int first_letter = 0xC0;
    // clang-format off
    static constexpr std::string_view letters[0x100 - first_letter] = {
        "Agrave", "Aacute", "Acirc",  "Atilde", "Auml",   "Aring",  "AElig",  "Ccedil",
        "Egrave", "Eacute", "Ecirc",  "Euml",   "Igrave", "Iacute", "Icirc",  "Iuml",
        "ETH",    "Ntilde", "Ograve", "Oacute", "Ocirc",  "Otilde", "Ouml",   "times",
        "Oslash", "Ugrave", "Uacute", "Ucirc",  "Uuml",   "Yacute", "THORN",  "szlig",
        "agrave", "aacute", "acirc",  "atilde", "auml",   "aring",  "aelig",  "ccedil",
        "egrave", "eacute", "ecirc",  "euml",   "igrave", "iacute", "icirc",  "iuml",
        "eth",    "ntilde", "ograve", "oacute", "ocirc",  "otilde", "ouml",   "divide",
        "oslash", "ugrave", "uacute", "ucirc",  "uuml",   "yacute", "thorn",  "yuml"};
    // clang-format on
    if (name.starts_with('#')) return numbered_character(name.substr(1));
    for (const auto& [known, sign] : signs)
        if (name == known) return sign;
    const auto* letter = std::ranges::find(letters, name);
    if (letter == std::end(letters)) return std::nullopt;
    return static_cast<char>(first_letter + (letter - letters));
}

std::string decode_references(std::string_view text) {
    constexpr std::size_t longest_name = 10;  // with its semicolon
    std::string decoded;
    for (std::size_t at = 0; at < text.size(); ++at) {
        char character = text[at];
        const std::size_t length = character == '&' ? text.substr(at + 1, longest_name).find(';') : text.npos;
        if (const auto named =
                length != text.npos ? named_character(text.substr(at + 1, length)) : std::nullopt) {
            character = *named;
            at += length + 1;
        }
        // The trade mark sign of PC fonts, where it has passed through UTF-8.
        if (character == '\x99' && decoded.ends_with('\xC2')) decoded.pop_back();
        decoded += character;
    }
    return decoded;
}
