#include "lib/site/given_names.h"

#include <algorithm>
#include <cctype>

std::string part_as_it_stands(std::string_view value, bool is_folder) {
    std::string text;
    const bool has_variable =
        is_folder && value.size() > 1 && value[0] == '$' && value[1] != '$' && value[1] != '\\';
    if (has_variable) {
        text = '$';
        value.remove_prefix(1);
    }
    for (const char c : value) {
        if (c == '\\' || c == '$') text += '$';
        text += c;
    }
    return text;
}

std::string as_it_stands(std::string_view name) {
    return part_as_it_stands(name, name.find('/') != name.npos);
}

std::string as_given(std::string_view text) {
    std::string name;
    while (!text.empty()) {
        if (text.starts_with("$$") || text.starts_with("$\\")) text.remove_prefix(1);
        name += text[0];
        text.remove_prefix(1);
    }
    return name;
}

bool is_in_plain_name(char c) {
    return c == '_' || std::isalnum(static_cast<unsigned char>(c));
}

std::string with_closed_variable(std::string_view beginning) {
    std::string text(beginning);
    const std::size_t mark = text.rfind('$');
    if (mark == text.npos || mark + 1 == text.size()) return text;
    const bool is_escaped = (mark - (text.find_last_not_of('$', mark) + 1)) % 2 != 0;
    const auto name = text.begin() + static_cast<std::ptrdiff_t>(mark) + 1;
    if (is_escaped || !std::all_of(name, text.end(), is_in_plain_name)) return text;
    return text.insert(mark + 1, 1, '{') += '}';
}
