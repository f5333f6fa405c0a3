#include "spool/xml/xml_text.h"

#include <algorithm>
#include <cctype>

#include "lib/site/settings.h"
#include "lib/text.h"

namespace {

struct coded_character {
    unsigned code;
    std::size_t bytes;
};

coded_character first_character(std::string_view text) {
    constexpr unsigned euro_byte = 0x80, euro = 8364;
    const auto byte = [&](std::size_t at) -> unsigned { return static_cast<std::uint8_t>(text[at]); };
    const auto continues = [&](std::size_t at) { return at < text.size() && (byte(at) & 0xC0) == 0x80; };
    if (_multi_byte_data == 'M' && continues(1)) {
        if ((byte(0) & 0xF0) == 0xE0 && continues(2))
            return {(byte(0) & 0x0F) << 12 | (byte(1) & 0x3F) << 6 | (byte(2) & 0x3F), 3};
        if ((byte(0) & 0xE0) == 0xC0) return {(byte(0) & 0x1F) << 6 | (byte(1) & 0x3F), 2};
    }
    return {byte(0) == euro_byte ? euro : byte(0), 1};
}

bool is_allowed(unsigned code) {
    if (code < ' ') return code == '\t' || code == '\n' || code == '\r';
    return code < 0xD800 || (code >= 0xE000 && code < 0xFFFE);
}

bool stands_for_itself(char c) {
    return c >= ' ' && c <= '~' && c != '<' && c != '>' && c != '&' && c != '"';
}

constexpr struct {
    report_attr attribute;
    std::string_view element;
} attribute_elements[] = {
    {attr_underline, "u"},   {attr_bold, "b"},          {attr_italic, "i"},
    {attr_subscript, "sub"}, {attr_superscript, "sup"},
};

}  // namespace

std::size_t map_xml_char(std::string& out, std::string_view text) {
    switch (text[0]) {
        case '<': out += "&lt;"; return 1;
        case '>': out += "&gt;"; return 1;
        case '&': out += "&amp;"; return 1;
        case '"': out += "&quot;"; return 1;
        default: break;
    }
    const coded_character character = first_character(text);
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

std::string xsl_attribute(std::string_view text) {
    std::string doubled;
    for (const char c : text) doubled.append(c == '{' || c == '}' ? 2 : 1, c);
    return xml_text(doubled);
}

std::string xml_comment(std::string_view text) {
    std::string out = xml_text(text);
    for (std::size_t at = 0; (at = out.find("--", at)) != out.npos;) out.insert(++at, 1, ' ');
    return "<!-- " + out + " -->";
}

std::string xml_name(std::string_view text) {
    const auto can_begin = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
    };
    std::string name(text);
    for (char& c : name)
        if (!can_begin(c) && !(c >= '0' && c <= '9') && c != '-' && c != '.') c = '_';
    return name.empty() || !can_begin(name[0]) ? '_' + name : name;
}

std::string url_path(std::string_view path) {
    constexpr std::string_view plain_signs = "/._-";
    std::string address;
    for (const char c : path) {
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
    for (auto row = std::rbegin(attribute_elements); row != std::rend(attribute_elements); ++row)
        if (attributes & row->attribute) ((out += "</") += row->element) += '>';
}

std::uint32_t sf_rgb15_to_rgb24(std::uint32_t colour) {
    const auto part = [&](int shift) {
        const std::uint32_t level = colour >> shift & 31;
        return level == 31 ? 255 : level * 8;
    };
    return part(10) << 16 | part(5) << 8 | part(0);
}
