/*
 * Passes bytes through one UTF-8 reader and writes the code points as ASCII, keeping the reader
 * and the text direction from call to call; finish has to follow the last take, to give out a
 * character still incomplete.
 */
#include "reports/convert/html_characters.h"

constexpr unsigned no_break_space = 0xA0;

static std::string reference_to(unsigned code) {
    return code == no_break_space ? "&nbsp;" : "&#" + std::to_string(code) + ';';
}

std::string ascii_html::in_ascii(const std::u32string& codes) {
    std::string ascii;
    for (const char32_t code : codes) {
        if (texts.end_before(code)) ascii += end_of_text;
        ascii += code < 0x80 ? std::string(1, static_cast<char>(code)) : reference_to(code);
    }
    return ascii;
}

std::string ascii_html::take(std::string_view bytes) {
    std::string ascii;
    for (const char byte : bytes) ascii += in_ascii(letters.take(byte));
    return ascii;
}

std::string ascii_html::finish() {
    return in_ascii(letters.finish());
}
