#include "lib/site/profile.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <sstream>
#include <utility>
#include <vector>

#include "lib/file_contents.h"
#include "lib/new_file.h"
#include "lib/site/paths.h"

using profile_lines = std::vector<std::string>;  // without their line ends
static std::optional<profile_lines> cache;

static std::string_view after_blanks(std::string_view text) {
    return text.substr(std::min(text.find_first_not_of(" \t"), text.size()));
}

static std::string_view before_control(std::string_view text) {
    return {text.begin(), std::ranges::find_if(text, [](unsigned char byte) { return byte < ' '; })};
}

static bool is_empty_line(std::string_view line) {
    return after_blanks(line).empty();
}

std::string profile_path() {
    if (const char* named = std::getenv("TALVENPROFILE")) return named;
    const std::string home = environment_text("HOME");
    return home.empty() ? home : home + "/.talven";
}

bool find_profile_string(std::string_view section, std::string_view line) {
    line = after_blanks(line);
    const std::size_t end = line.find(']');
    return line.starts_with('[') && end != std::string_view::npos && line.substr(1, end - 1) == section;
}

profile_text find_profile_entry(std::string_view key, std::string_view line) {
    line = after_blanks(line);
    const std::size_t equals = line.find('=');
    if (equals == std::string_view::npos || !std::isalnum(static_cast<unsigned char>(line[0])) ||
        line.substr(0, equals) != key)
        return std::nullopt;
    return before_control(line.substr(equals + 1));
}

void read_profile_cache(const std::string& path) {
    cache.emplace();
    std::istringstream file(settled_contents(path).value_or(""));
    for (std::string line; std::getline(file, line);) cache->push_back(std::move(line));
}

void flush_profile_cache() {
    cache.reset();
}

bool write_profile_cache(const std::string& path) {
    if (!cache) return false;
    std::string content;
    for (const std::string& line : *cache) content += line + '\n';
    flush_profile_cache();
    return !path.empty() && replace_or_overwrite_file(path, content);
}

namespace {

// Where a section stands in the kept lines. The header is their end when there is none.
struct section_place {
    profile_lines::iterator header, end;

    explicit section_place(std::string_view section)
        : header(
              std::ranges::find_if(*cache, [&](auto& line) { return find_profile_string(section, line); })),
          end(std::find_if(header, cache->end(), is_empty_line)) {}

    profile_lines::iterator entry(std::string_view key) const {
        return std::find_if(header, end,
                            [&](auto& line) { return find_profile_entry(key, line).has_value(); });
    }
};

}  // namespace

std::string get_private_profile_string(std::string_view section, std::string_view key,
                                       std::string_view otherwise, const std::string& path) {
    if (!cache) read_profile_cache(path);
    const section_place place(section);
    const auto entry = place.entry(key);
    return std::string(entry == place.end ? otherwise : *find_profile_entry(key, *entry));
}

static void set_entry(std::string_view section, std::string_view key, std::string_view value) {
    const std::string line = std::string(key) + '=' + std::string(before_control(value));
    const section_place place(section);
    if (place.header == cache->end()) {
        if (!cache->empty()) cache->emplace_back();
        cache->insert(cache->end(), {'[' + std::string(section) + ']', line});
    } else if (const auto entry = place.entry(key); entry != place.end) {
        *entry = line;
    } else {
        cache->insert(place.end, line);
    }
}

void write_private_profile_string(std::string_view section, profile_text key, profile_text value,
                                  const std::string& path) {
    if (!cache) read_profile_cache(path);
    const section_place place(section);
    if (!key)
        cache->erase(place.header, place.end == cache->end() ? place.end : place.end + 1);
    else if (value)
        set_entry(section, *key, *value);
    else if (const auto entry = place.entry(*key); entry != place.end)
        cache->erase(entry);
    while (!cache->empty() && is_empty_line(cache->back())) cache->pop_back();
}

std::string get_profile_string(std::string_view section, std::string_view key, std::string_view otherwise) {
    return get_private_profile_string(section, key, otherwise, profile_path());
}

void write_profile_string(std::string_view section, profile_text key, profile_text value) {
    write_private_profile_string(section, key, value, profile_path());
}

std::string get_token_string(std::string_view text, char separator, int number) {
    std::string token;
    char quote = 0;
    int current = 0;
    for (const char byte : before_control(after_blanks(text))) {
        if (byte == quote)
            quote = 0;
        else if (!quote && (byte == '"' || byte == '\''))
            quote = byte;
        else if (!quote && byte == separator)
            ++current;
        else if (current == number)
            token += byte;
    }
    return token;
}
