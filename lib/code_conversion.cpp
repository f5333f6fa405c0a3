#include "lib/code_conversion.h"

#include <iconv.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "lib/letters.h"

std::optional<std::string> converted_text(std::string text, const std::string& from, const char* to) {
    const std::unique_ptr<void, int (*)(iconv_t)> converter(iconv_open(to, from.c_str()), iconv_close);
    if (converter.get() == iconv_t(-1)) return std::nullopt;
    std::string result;
    // False where the text stops being in that code. Without a text it gives the letter that a mark may still
    // follow.
    const auto convert = [&](char** next, std::size_t* left) {
        char block[4096];
        char* end = block;
        std::size_t room = sizeof block;
        const bool stopped =
            iconv(converter.get(), next, left, &end, &room) == std::size_t(-1) && errno != E2BIG;
        result.append(block, end);
        return !stopped;
    };
    char* next = text.data();
    for (std::size_t left = text.size(); left > 0;) {
        if (convert(&next, &left)) continue;
        result += '?';
        const std::size_t bad = std::min(first_utf8_letter({next, left}).bytes, left);
        next += bad;
        left -= bad;
    }
    convert(nullptr, nullptr);
    return result;
}

// The euro sign is converted as the letter which Latin-1 has at its byte.
std::string in_single_bytes(std::string_view utf_8) {
    constexpr std::string_view euro = "\u20ac", byte_80 = "\u0080";
    std::string text;
    for (std::size_t at; (at = utf_8.find(euro)) != utf_8.npos; utf_8.remove_prefix(at + euro.size()))
        text.append(utf_8.substr(0, at)) += byte_80;
    return converted_text(text.append(utf_8), "utf-8", "iso-8859-1//translit").value_or("");
}
