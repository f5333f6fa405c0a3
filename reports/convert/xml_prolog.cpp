/*
 * Walks through what precedes the first element, cutting each piece it has understood off the
 * front of the view. Only on reaching an element does it say that the text stands alone. Every
 * earlier return leaves that false, though a stylesheet may already have been found.
 */
#include "reports/convert/xml_prolog.h"

#include <algorithm>
#include <array>

#include "lib/letter_case.h"

constexpr std::string_view blanks = " \t\r\n";

// Takes what stands before the mark, and the mark. False when there is none.
static bool take_until(std::string_view& rest, std::string_view mark, std::string_view& taken) {
    const std::size_t end = rest.find(mark);
    // Without the mark, neither view changes.
    if (end == rest.npos) return false;
    taken = rest.substr(0, end);
    rest.remove_prefix(end + mark.size());
    return true;
}

static bool take(std::string_view& rest, std::string_view start) {
    if (!rest.starts_with(start)) return false;
    rest.remove_prefix(start.size());
    return true;
}

// The value behind NAME= in a processing instruction.
static std::string_view value_of(std::string_view instruction, std::string_view name) {
    std::size_t at = instruction.find(name);
    if (at == instruction.npos) return {};
    at = instruction.find_first_of("\"'", at + name.size());
    if (at == instruction.npos) return {};
    // The value ends at the same kind of quote that began it, so the other kind may stand inside.
    const std::size_t end = instruction.find(instruction[at], at + 1);
    return end == instruction.npos ? std::string_view() : instruction.substr(at + 1, end - at - 1);
}

// In these every byte of ASCII means itself, wherever it stands.
static bool is_like_ascii(std::string_view encoding) {
    static constexpr std::array<std::string_view, 7> known{"utf-8",       "us-ascii", "ascii",    "iso-8859-",
                                                           "windows-125", "cp125",    "iso_8859-"};
    const std::string name = lower_case(encoding);
    // No name at all is accepted. The others are compared by their beginnings: "windows-125" lets
    // in windows-1252.
    return name.empty() || std::ranges::any_of(known, [&](auto start) { return name.starts_with(start); });
}

// Entities for letters are common in stylesheets, and may stay. '%' begins a parameter entity, which could
// hide any declaration.
static bool take_document_type(std::string_view& rest) {
    std::string_view skipped;
    for (bool in_subset = false; !rest.empty();) {
        // Looked for at every place outside quotes, comments and instructions, even within a
        // longer name: this refuses too much rather than too little.
        if (rest.starts_with("SYSTEM") || rest.starts_with("PUBLIC") || rest.starts_with('%')) return false;
        if (take(rest, "<!--")) {
            if (!take_until(rest, "-->", skipped)) return false;
            continue;
        }
        if (take(rest, "<?")) {
            if (!take_until(rest, "?>", skipped)) return false;
            continue;
        }
        const char sign = rest[0];
        rest.remove_prefix(1);
        // Skips the whole quoted value, so that a '>', ']' or '%' in it means nothing.
        if ((sign == '"' || sign == '\'') && !take_until(rest, {&sign, 1}, skipped)) return false;
        if (sign == '[') in_subset = true;
        if (sign == ']') in_subset = false;
        // In [<!ENTITY a "b">]> the first '>' only ends the entity; the one behind the bracket
        // ends the document type.
        if (sign == '>' && !in_subset) return true;
    }
    // The text ended within the document type, perhaps because only the file's start was given.
    return false;
}

xml_prolog read_xml_prolog(std::string_view rest) {
    xml_prolog prolog;
    take(rest, "\xef\xbb\xbf");
    // In UTF-16 or UTF-32 a '<' has zero bytes beside it, and the searches below, which go by
    // single bytes, would miss what is there.
    if (rest.substr(0, 4).find('\0') != rest.npos) return prolog;
    for (std::string_view taken;;) {
        // When only blanks are left the search gives npos, and the smaller number removes just
        // those. The empty rest then ends in the last branch, as not standing alone.
        rest.remove_prefix(std::min(rest.find_first_not_of(blanks), rest.size()));
        if (take(rest, "<?")) {
            if (!take_until(rest, "?>", taken)) return prolog;
            // Must be asked before "xml", with which it begins, too.
            if (taken.starts_with("xml-stylesheet")) {
                if (prolog.stylesheet.empty()) prolog.stylesheet = value_of(taken, "href");
            } else if (taken.starts_with("xml") && (taken.find("encoding") != taken.rfind("encoding") ||
                                                    !is_like_ascii(value_of(taken, "encoding")))) {
                // value_of() looks at the first "encoding" only, so a second one makes the answer
                // doubtful. With none, both searches give npos and the empty name passes.
                return prolog;
            }
        } else if (take(rest, "<!--")) {
            if (!take_until(rest, "-->", taken)) return prolog;
        } else if (take(rest, "<!DOCTYPE")) {
            if (!take_document_type(rest)) return prolog;
        } else {
            // Another declaration, plain text or nothing at all is no element.
            prolog.stands_alone = rest.starts_with('<') && !rest.starts_with("<!");
            return prolog;
        }
    }
}
