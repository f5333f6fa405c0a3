// A text that an input field edits in place. It holds more than any field lets the user type, so a name or a
// path that came from elsewhere is not cut to the field's width.
#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <string>
#include <string_view>

#include "lib/text.h"

class field_text {
  public:
    field_text() = default;
    explicit field_text(std::string_view text) { *this = text; }
    field_text& operator=(std::string_view text) {
        const std::string copy(text.substr(0, bytes.size() - 1));
        *std::ranges::copy(copy, bytes.begin()).out = '\0';
        return *this;
    }

    operator std::string_view() const { return bytes.data(); }
    std::string str() const { return bytes.data(); }
    bool operator==(std::string_view other) const { return bytes.data() == other; }
    bool empty() const { return bytes[0] == '\0'; }
    char letter() const { return bytes[0]; }
    int number() const { return leading_number(bytes.data()); }
    std::span<char> room() { return bytes; }

  private:
    std::array<char, 1024> bytes{};
};
