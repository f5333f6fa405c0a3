// The characters of a report's coded line, without its attributes and its end; boxes as by `plain_character`.
#pragma once

#include <string>
#include <string_view>

#include "spool/line_code.h"

inline std::string plain_line(std::string_view coded) {
    std::string text;
    line_decoder decoder;
    for (const char byte : coded) {
        const std::optional<line_item> item = decoder.take(static_cast<std::uint8_t>(byte));
        if (!item) continue;
        switch (item->kind) {
            case line_item::character:
            case line_item::literal:
            case line_item::control:
            case line_item::tab: {
                const auto value = static_cast<std::uint8_t>(item->value);
                text.append(item->count, value < ' ' ? plain_character(value) : static_cast<char>(value));
                break;
            }
            default: break;
        }
    }
    return text;
}
