// Reads one entry of a capability file.
#include "lib/site/capability_file.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fstream>

#include "lib/ascii.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"

cap_escape_decoder parse_cap_escape = decode_cap_escape;

static bool is_blank(char c) {
    return c == ' ' || c == '\t';
}

static void skip_blanks(std::string_view& text) {
    while (!text.empty() && is_blank(text[0])) text.remove_prefix(1);
}

static void skip_past_comma(std::string_view& text) {
    text.remove_prefix(std::min(text.find(','), text.size()));
    if (!text.empty()) text.remove_prefix(1);
}

// An entry begins in the first column; its further lines are indented.
static bool begins_entry(std::string_view line) {
    const char c = line.empty() ? ' ' : upper_letter(line[0]);
    return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

// Whether a line's names, "laser|lp1, ...", include the entry's, in letters of either case.
static bool cap_entry_match(std::string_view line, std::string_view entry) {
    line = line.substr(0, line.find(','));
    while (true) {
        std::string_view name = line.substr(0, line.find('|'));
        const bool is_last = name.size() == line.size();
        line.remove_prefix(std::min(name.size() + 1, line.size()));
        while (!name.empty() && is_blank(name.back())) name.remove_suffix(1);
        skip_blanks(name);
        if (std::equal(name.begin(), name.end(), entry.begin(), entry.end(),
                       [](char a, char b) { return upper_letter(a) == upper_letter(b); }))
            return true;
        if (is_last) return false;
    }
}

namespace {

struct cap_reader {
    std::ifstream file;
    std::string program;
    std::string line = {};
    std::string_view rest = {};  // of the line

    bool next_line() {
        if (!std::getline(file, line)) return false;
        if (!line.empty() && line.back() == '\r') line.pop_back();
        rest = line;
        return true;
    }

    bool find_entry(std::string_view entry) {
        while (next_line())
            if (begins_entry(line) && cap_entry_match(line, entry)) return true;
        return false;
    }

    // Moves to the next capability, over comments and on to further lines; false at the end of the entry.
    bool next_cap() {
        while (true) {
            skip_blanks(rest);
            if (!rest.empty() && rest[0] == ',') {
                rest.remove_prefix(1);
                skip_blanks(rest);
            }
            if (!rest.empty()) return true;
            do {
                if (!next_line()) return false;
            } while (line.empty() || line[0] == '#');
            if (!is_blank(line[0])) return false;
        }
    }

    std::string take_text(cap_kind kind);
    bool parse_cap_value(const cap_item& item);
};

}  // namespace

// Takes a quoted text, or one up to the next comma, off the line.
std::string cap_reader::take_text(cap_kind kind) {
    const char quote = rest[0] == '"' || rest[0] == '\'' ? rest[0] : '\0';
    const cap_escape_decoder decode = kind == cap_custom ? parse_cap_escape : decode_cap_escape;
    std::string value;
    std::size_t at = quote ? 1 : 0;
    for (; at < rest.size(); ++at) {
        const char c = rest[at];
        if (quote && c == quote) {
            if (at + 1 >= rest.size() || rest[at + 1] != quote) break;
            ++at;
        } else if (!quote && c == ',') {
            break;
        } else if (c == '\\' && kind != cap_raw && at + 1 < rest.size()) {
            at = decode(rest, at + 1, value);
            continue;
        }
        value += c;
    }
    rest.remove_prefix(std::min(at, rest.size()));
    return value;
}

// Stores the value behind a capability's name; false when it is not of the item's kind.
bool cap_reader::parse_cap_value(const cap_item& item) {
    skip_blanks(rest);
    const char mark = rest.empty() || rest[0] == ',' ? '\0' : rest[0];
    if (item.cap_type == cap_flag) {
        if (!mark) *std::get<std::int16_t*>(item.cap_dest) = 1;
        return !mark;
    }
    if (mark != '=' && !(mark == '#' && item.cap_type == cap_number)) return false;
    rest.remove_prefix(1);
    skip_blanks(rest);
    if (rest.empty() || rest[0] == ',') return false;
    if (item.cap_type != cap_number) {
        std::string* const* plain = std::get_if<std::string*>(&item.cap_dest);
        (plain ? **plain : std::get<std::optional<std::string>*>(item.cap_dest)->emplace()) =
            take_text(item.cap_type);
        return true;
    }
    int number = 0;
    for (; !rest.empty() && rest[0] >= '0' && rest[0] <= '9'; rest.remove_prefix(1))
        number = std::min(number * 10 + (rest[0] - '0'), int{INT16_MAX});
    *std::get<std::int16_t*>(item.cap_dest) = static_cast<std::int16_t>(number);
    skip_blanks(rest);
    return rest.empty() || rest[0] == ',';
}

std::size_t decode_cap_escape(std::string_view text, std::size_t position, std::string& value) {
    const char c = text[position];
    if (c >= '0' && c <= '7') {
        int byte = 0;
        std::size_t end = position;
        for (; end < text.size() && end < position + 3 && text[end] >= '0' && text[end] <= '7'; ++end)
            byte = byte * 8 + (text[end] - '0');
        value += static_cast<char>((byte & 0xFF) ? byte : 0x80);
        return end - 1;
    }
    constexpr std::string_view letters = "BEFLNRST";
    const std::size_t letter = letters.find(upper_letter(c));
    value += letter == letters.npos ? c : "\b\x1B\f\n\n\r \t"[letter];
    return position;
}

void parse_cap_clr(std::span<const cap_item> items) {
    for (const cap_item& item : items) std::visit([](auto* value) { *value = {}; }, item.cap_dest);
}

bool has_cap_entry(std::string_view entry, const std::string& file) {
    if (nettalvendir.empty()) get_talven();
    return cap_reader{std::ifstream(nettalvendir + file), {}}.find_entry(entry);
}

int parse_cap(std::string_view entry, const std::string& file, std::span<const cap_item> items,
              const std::string& program) {
    if (nettalvendir.empty()) get_talven();
    const std::string path = nettalvendir + file;
    cap_reader reader{std::ifstream(path), program};
    if (!reader.file) {
        format_message2("%s: can't open file '%s' (errno=%d)", program.c_str(), path.c_str(), errno);
        return -1;
    }
    parse_cap_clr(items);
    if (!reader.find_entry(entry)) {
        format_message2("%s: Can't find entry for '%s'", program.c_str(), std::string(entry).c_str());
        return -1;
    }
    skip_past_comma(reader.rest);
    while (reader.next_cap()) {
        const std::string name(reader.rest.substr(0, reader.rest.find_first_of("=#, \t")));
        const auto item =
            std::find_if(items.begin(), items.end(), [&](auto& known) { return known.cap_name == name; });
        if (item == items.end()) {
            format_message2("%s: Unknown capability '%s'", program.c_str(), name.c_str());
        } else {
            reader.rest.remove_prefix(name.size());
            if (!reader.parse_cap_value(*item))
                format_message2("%s: Invalid capability definition for '%s'", program.c_str(), name.c_str());
        }
        skip_past_comma(reader.rest);
    }
    return 0;
}
