/*
 * Turns report texts into what can stand in XML, XSL attributes, comments, element names and
 * addresses, and turns references back into text. Escaping rests on map_xml_char, which converts
 * one letter and tells how many bytes it took; append_xml repeats this up to the end of a text,
 * and xml_text, xsl_attribute and xml_comment build on that. Letters are read in the data's own
 * character set and can have several bytes. Functions with an `out` append to it and leave what it
 * holds.
 */
#include "spool/xml/xml_text.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <optional>
#include <span>
#include <utility>

#include "lib/letters.h"
#include "lib/site/settings.h"
#include "lib/text.h"

// The characters of XML 1.0. A numeric reference to any other is an error just like the character
// itself, so escaping can't help and map_xml_char needs a substitute.
static bool is_allowed(unsigned code) {
    if (code < ' ') return code == '\t' || code == '\n' || code == '\r';
    return code < 0xD800 || (code >= 0xE000 && code < 0xFFFE) || (code >= 0x10000 && code < 0x110000);
}

// Tabs and line ends are not among them and become references. Thus they survive in attributes,
// where a parser would make blanks of the plain characters.
static bool stands_for_itself(char c) {
    return c >= ' ' && c <= '~' && c != '<' && c != '>' && c != '&' && c != '"';
}

constexpr struct {
    report_attr attribute;
    std::string_view element;
} attribute_elements[] = {
    {attr_underline, "u"},   {attr_bold, "b"},          {attr_italic, "i"},
    {attr_subscript, "sub"}, {attr_superscript, "sup"},
};

// `text` must not be empty. The caller has to skip as many bytes as are returned, or the rest of a
// longer letter would be read as another one.
std::size_t map_xml_char(std::string& out, std::string_view text) {
    switch (text[0]) {
        case '<': out += "&lt;"; return 1;
        case '>': out += "&gt;"; return 1;
        case '&': out += "&amp;"; return 1;
        case '"': out += "&quot;"; return 1;
        default: break;
    }
    const coded_letter character = first_data_letter(text);
    // A letter with code 0xE9 becomes the reference with number 233. What XML can't hold is
    // replaced: control characters by plain_character, others, such as 0xFFFE, by '+'.
    if (stands_for_itself(text[0]))
        out += text[0];
    else if (is_allowed(character.code))
        out += "&#" + std::to_string(character.code) + ';';
    else
        out += character.code < ' ' ? plain_character(static_cast<std::uint8_t>(character.code)) : '+';
    return character.bytes;
}

void append_xml(std::string& out, std::string_view text) {
    while (!text.empty()) {
        const std::size_t plain = std::ranges::find_if_not(text, stands_for_itself) - text.begin();
        out += text.substr(0, plain);
        text.remove_prefix(plain);
        if (!text.empty()) text.remove_prefix(map_xml_char(out, text));
    }
}

std::string xml_text(std::string_view text) {
    std::string out;
    append_xml(out, text);
    return out;
}

static std::optional<unsigned> code_of(std::string_view name) {
    static constexpr std::pair<std::string_view, char> signs[] = {{"nbsp", ' '},  {"amp", '&'}, {"quot", '"'},
                                                                  {"apos", '\''}, {"lt", '<'},  {"gt", '>'}};
    // A name's place is its code less 0xC0, so the order matters and a gap would shift all names
    // behind it: eacute is at 41, and 192 + 41 is 233.
    static constexpr unsigned first_letter = 0xC0;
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
    if (name.starts_with('#')) {
        unsigned code = 0;
        const auto [end, error] = std::from_chars(name.begin() + 1, name.end(), code);
        // The digits must be decimal and fill the rest of the name: #65 is a letter, but "#", #6a
        // and #x41 are not, and decode_references leaves those as they stand.
        const bool is_letter = error == std::errc() && end == name.end() && code < 0x110000;
        return is_letter ? std::optional(code) : std::nullopt;
    }
    for (const auto& [known, sign] : signs)
        if (name == known) return sign;
    const auto* letter = std::ranges::find(letters, name);
    if (letter == std::end(letters)) return std::nullopt;
    return first_letter + static_cast<unsigned>(letter - letters);
}

std::string decode_references(std::string_view text) {
    constexpr std::size_t longest_name = 10;  // with its semicolon
    std::string decoded;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const std::size_t length = text[at] == '&' ? text.substr(at + 1, longest_name).find(';') : text.npos;
        const auto code = length != text.npos ? code_of(text.substr(at + 1, length)) : std::nullopt;
        if (!code) {
            decoded += text[at];
            continue;
        }
        append_data(decoded, *code);
        // With the loop's own step this passes the whole reference, 4 characters for that of lt.
        // Decoded text isn't looked at again, so an escaped ampersand before "lt;" yields a
        // reference and not the sign.
        at += length + 1;
        // The trade mark sign of PC fonts, where it has passed through UTF-8.
        if (_multi_byte_data != 'M' && decoded.ends_with("\xC2\x99")) decoded.erase(decoded.size() - 2, 1);
    }
    return decoded;
}

std::string xsl_attribute(std::string_view text) {
    std::string doubled;
    // In XSLT's attribute value templates braces enclose an expression, and doubled ones stand for
    // themselves: {a} becomes {{a}}.
    for (const char c : text) doubled.append(c == '{' || c == '}' ? 2 : 1, c);
    return xml_text(doubled);
}

std::string xml_comment(std::string_view text) {
    std::string out = xml_text(text);
    // XML forbids two hyphens in a row within a comment. The search resumes at the blank just
    // inserted, so "---" becomes "- - -". The blank before the end mark separates a last hyphen.
    for (std::size_t at = 0; (at = out.find("--", at)) != out.npos;) out.insert(++at, 1, ' ');
    return "<!-- " + out + " -->";
}

using code_ranges = std::span<const std::pair<unsigned, unsigned>>;

static bool is_in(code_ranges ranges, unsigned code) {
    return std::ranges::any_of(ranges,
                               [&](auto range) { return code >= range.first && code <= range.second; });
}

// Of the letters beyond ASCII those of living alphabets that stylesheets take, too: their names follow the
// first editions of XML.
static bool can_begin_name(unsigned code) {
    static constexpr std::pair<unsigned, unsigned> letters[] = {
        {'A', 'Z'},       {'_', '_'},       {'a', 'z'},       {0xC0, 0xD6},     {0xD8, 0xF6},
        {0xF8, 0x131},    {0x134, 0x13E},   {0x141, 0x148},   {0x14A, 0x17E},   {0x386, 0x386},
        {0x388, 0x38A},   {0x38C, 0x38C},   {0x38E, 0x3A1},   {0x3A3, 0x3CE},   {0x401, 0x40C},
        {0x40E, 0x44F},   {0x451, 0x45C},   {0x45E, 0x481},   {0x490, 0x4C4},   {0x531, 0x556},
        {0x561, 0x586},   {0x5D0, 0x5EA},   {0x621, 0x63A},   {0x641, 0x64A},   {0x671, 0x6B7},
        {0x6BA, 0x6BE},   {0x6C0, 0x6CE},   {0x905, 0x939},   {0xE01, 0xE2E},   {0xE30, 0xE30},
        {0xE32, 0xE33},   {0xE40, 0xE45},   {0x10D0, 0x10F6}, {0x1EA0, 0x1EF9}, {0x3041, 0x3094},
        {0x30A1, 0x30FA}, {0x4E00, 0x9FA5}, {0xAC00, 0xD7A3}};
    return is_in(letters, code);
}

static bool can_go_on_in_name(unsigned code) {
    static constexpr std::pair<unsigned, unsigned> marks[] = {
        {'-', '.'},     {'0', '9'},     {0x300, 0x345},   {0x93E, 0x94D},  {0xE31, 0xE31},
        {0xE34, 0xE3A}, {0xE46, 0xE4E}, {0x3005, 0x3005}, {0x30FC, 0x30FE}};
    return can_begin_name(code) || is_in(marks, code);
}

// Letters of Latin-1 have always been '_', and stylesheets know them so.
std::string xml_name(std::string_view text) {
    // "order no" becomes order_no, and 2nd becomes _2nd, as a digit can't begin a name. A colon
    // becomes '_', too, since it would mark a namespace prefix. Different texts can get the same
    // name.
    std::string name;
    while (!text.empty()) {
        const coded_letter letter = first_data_letter(text);
        const bool is_latin_1 = letter.bytes == 1 && letter.code >= 0x80;
        if (can_go_on_in_name(letter.code) && !is_latin_1)
            name += text.substr(0, letter.bytes);
        else
            name.append(letter.bytes, '_');
        text.remove_prefix(letter.bytes);
    }
    return name.empty() || !can_begin_name(first_data_letter(name).code) ? '_' + name : name;
}

std::string url_path(std::string_view path) {
    constexpr std::string_view plain_signs = "/._-";
    std::string address;
    for (const char c : path) {
        // Unsigned, because isalnum is undefined for negative values. The path must not be encoded
        // yet: its percent signs are encoded as well, and %20 would become %2520.
        const auto byte = static_cast<std::uint8_t>(c);
        const bool plain = (byte < 0x80 && std::isalnum(byte)) || plain_signs.find(c) != plain_signs.npos;
        address += plain ? std::string(1, c) : text_format("%%%02X", byte);
    }
    return address;
}

void open_attribute_tags(std::string& out, report_attr attributes) {
    for (const auto& row : attribute_elements)
        if (attributes & row.attribute) ((out += '<') += row.element) += '>';
}

void close_attribute_tags(std::string& out, report_attr attributes) {
    // Backwards through the table, so that the elements nest: bold with subscript opens b, then
    // sub, and closes sub first. This needs the same attributes as the opening.
    for (auto row = std::rbegin(attribute_elements); row != std::rend(attribute_elements); ++row)
        if (attributes & row->attribute) ((out += "</") += row->element) += '>';
}

std::uint32_t sf_rgb15_to_rgb24(std::uint32_t colour) {
    const auto part = [&](int shift) {
        const std::uint32_t level = colour >> shift & 31;
        // Level 16 gives 128, but 31 would give only 248 and make white a light grey, so the
        // highest level is raised to 255.
        return level == 31 ? 255 : level * 8;
    };
    return part(10) << 16 | part(5) << 8 | part(0);
}
