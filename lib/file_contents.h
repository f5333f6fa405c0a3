// Small files, read at once.
#pragma once

#include <fstream>
#include <optional>
#include <sstream>
#include <string>

// None when the file can't be opened.
inline std::optional<std::string> file_contents(const std::string& path) {
    const std::ifstream file(path, std::ios::binary);
    if (!file) return std::nullopt;
    std::ostringstream text;
    text << file.rdbuf();
    return std::move(text).str();
}
