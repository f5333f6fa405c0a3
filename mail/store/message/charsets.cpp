#include "mail/store/message/charsets.h"

#include <algorithm>
#include <optional>

#include "lib/ascii.h"
#include "lib/base64.h"
#include "lib/code_conversion.h"
#include "lib/letters.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "mail/store/message/encodings.h"
#include "mail/store/message/mail_text.h"

// The name that the converter knows: Hebrew and Arabic say behind theirs in which direction they come.
static std::string code_of(std::string_view charset) {
    const std::string name = lower_case(charset);
    const bool says_direction =
        name.starts_with("iso-8859-") && (name.ends_with("-i") || name.ends_with("-e"));
    return says_direction ? name.substr(0, name.size() - 2) : name;
}

namespace {

// Takes "=?CHARSET?B or Q?TEXT?=" off the text's start.
struct encoded_word {
    std::string charset, bytes;
};

}  // namespace

static std::optional<encoded_word> take_encoded_word(std::string_view& text) {
    if (!text.starts_with("=?")) return std::nullopt;
    const std::size_t method = text.find('?', 2);
    if (method == text.npos || method + 2 >= text.size() || text[method + 2] != '?' ||
        std::string_view("BbQq").find(text[method + 1]) == std::string_view::npos)
        return std::nullopt;
    constexpr std::size_t longest = 1000;  // else many that never end would take minutes
    const std::size_t start = method + 3, end = text.substr(0, longest).find("?=", start);
    if (end == text.npos || text.substr(0, end).find(' ') != text.npos) return std::nullopt;
    std::string content(text.substr(start, end - start));
    const bool is_base64 = equal_cis(text.substr(method + 1, 1), "b");
    if (!is_base64) std::ranges::replace(content, '_', ' ');
    const std::string_view charset = text.substr(2, method - 2);
    text.remove_prefix(end + 2);
    return encoded_word{lower_case(charset.substr(0, charset.find('*'))),
                        is_base64 ? decode_base64_lines(content) : decode_quoted_printable(content)};
}

// A program or a tool may have cut one letter in half: the others must stay readable.
static bool is_mostly_utf8(std::string_view text) {
    std::ptrdiff_t more_letters = 0;
    for (std::size_t bytes; !text.empty(); text.remove_prefix(bytes)) {
        bytes = first_utf8_letter(text).bytes;
        more_letters += bytes > 1 ? 1 : text[0] & 0x80 ? -1 : 0;
    }
    return more_letters > 0;
}

// In Latin-1 the data's euro sign would be an invisible character.
const char* charset_of(std::string_view text) {
    if (is_utf8(text) || (_multi_byte_data == 'M' && is_mostly_utf8(text))) return "utf-8";
    return text.find('\x80') == text.npos ? "iso-8859-1" : "windows-1252";
}

static std::string encoded(std::string_view words) {
    constexpr std::size_t longest = 39;  // a word's line has at most 76 characters
    const char* const charset = charset_of(words);
    std::string text;
    while (!words.empty()) {
        std::size_t length = std::min(words.size(), longest);
        while (length < words.size() && length > 1 && (words[length] & 0xC0) == 0x80) --length;
        text += (text.empty() ? "=?" : "\n =?") + std::string(charset) + "?b?" +
                base64_encode(words.substr(0, length)) + "?=";
        words.remove_prefix(length);
    }
    return text;
}

std::string data_from_mail(std::string_view text, std::string_view charset) {
    std::string from = code_of(charset);
    const bool has_letters = !is_ascii(text) || from.starts_with("iso-2022-");  // those are 7-bit codes
    if (!has_letters || _multi_byte_data == 'D') return std::string(text);
    const bool has_utf8 = _multi_byte_data == 'M';
    // Also a text that claims to be Latin-1 is UTF-8 if it can be.
    if (from.empty() || from == "us-ascii" || from == "iso-8859-1") {
        const bool is_claimed = from == "iso-8859-1";
        from = is_utf8(text) || (has_utf8 && !is_claimed && is_mostly_utf8(text)) ? "utf-8" : "iso-8859-1";
    }
    if (from == (has_utf8 ? "utf-8" : "iso-8859-1")) return std::string(text);
    const std::optional<std::string> known = converted_text(std::string(text), from, "utf-8");
    if (!known) return charset.empty() ? std::string(text) : data_from_mail(text);
    return has_utf8 ? *known : in_single_bytes(*known);
}

std::string decode_mail_words(std::string_view field) {
    std::string text;
    while (!field.empty()) {
        std::optional<encoded_word> word = take_encoded_word(field);
        if (!word) {
            const std::size_t next = std::min(field.find("=?", 1), field.size());
            text += data_from_mail(field.substr(0, next));
            field.remove_prefix(next);
            continue;
        }
        // A letter may be cut between words, and the blanks there belong to neither.
        for (std::string_view rest = field;;) {
            rest.remove_prefix(std::min(rest.find_first_not_of(" \t\r\n"), rest.size()));
            const std::optional<encoded_word> more = take_encoded_word(rest);
            if (!more) break;
            if (more->charset != word->charset) {
                text += data_from_mail(word->bytes, word->charset);
                *word = {more->charset, {}};
            }
            word->bytes += more->bytes;
            field = rest;
        }
        std::string letters = data_from_mail(word->bytes, word->charset);
        std::ranges::replace_if(letters, is_control, ' ');  // or it could add fields
        text += letters;
    }
    return text;
}

std::string encode_mail_words(std::string_view field) {
    std::string text;
    while (!field.empty()) {
        // From one blank to the next; neighbours go together, with the blanks between them.
        const auto word_end = [&](std::size_t from) {
            return std::min(field.find_first_of(" \t\n", from), field.size());
        };
        const std::size_t start = std::min(field.find_first_not_of(" \t\n"), field.size());
        std::size_t end = word_end(start);
        text += field.substr(0, start);
        if (is_ascii(field.substr(start, end - start))) {
            text += field.substr(start, end - start);
        } else {
            while (end < field.size() && field[end] == ' ' &&
                   !is_ascii(field.substr(end, word_end(end + 1) - end)))
                end = word_end(end + 1);
            text += encoded(field.substr(start, end - start));
        }
        field.remove_prefix(end);
    }
    return text;
}
