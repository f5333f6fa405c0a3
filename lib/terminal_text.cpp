#include "lib/terminal_text.h"

#include "lib/letter_case.h"
#include "lib/site/paths.h"

bool terminal_is_utf8() {
    for (const char* name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
        const std::string locale = lower_case(environment_text(name));
        if (!locale.empty()) return locale.find("utf-8") != locale.npos || locale.find("utf8") != locale.npos;
    }
    return false;
}

std::string terminal_text(std::string_view text) {
    const auto is_high_control = [](unsigned char byte) { return byte >= 0x80 && byte < 0xA0; };
    const bool is_utf8 = terminal_is_utf8();
    std::string shown;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const auto byte = static_cast<unsigned char>(text[at]);
        const bool begins_control = byte == 0xC2 && at + 1 < text.size() && is_high_control(text[at + 1]);
        const bool is_obeyed =
            byte < ' ' || byte == 0x7F || (is_utf8 ? begins_control : is_high_control(byte));
        shown += is_obeyed ? '?' : text[at];
        at += is_utf8 && begins_control;
    }
    return shown;
}
