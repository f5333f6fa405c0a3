// Configuration files of named entries with text, number and flag capabilities: printers, printcap and their
// kind.
//
//     laser|lp1, dev=/dev/lp1, security#5,
//         no_ff, def_length=66
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

enum cap_kind {
    cap_text,    // escapes decoded
    cap_number,  // NAME#5 or NAME=5
    cap_flag,    // the name alone
    cap_custom,  // escapes decoded through `parse_cap_escape`
    cap_raw      // taken as written
};

// One capability that the caller knows, and where its value goes.
struct cap_item {
    const char* cap_name;
    // A text, a text for which "" differs from none, or a number or flag.
    std::variant<std::string*, std::optional<std::string>*, std::int16_t*> cap_dest;
    cap_kind cap_type;
};

// Stores the capabilities of an entry; what the entry lacks is cleared. `file` lies below the installation.
// Rejected capabilities are reported under the program's name. 0, or -1 when there is no such file or entry.
int parse_cap(std::string_view entry, const std::string& file, std::span<const cap_item> items,
              const std::string& program);
bool has_cap_entry(std::string_view entry, const std::string& file);  // without a message
void parse_cap_clr(std::span<const cap_item> items);

// Decodes the escape whose first character behind the backslash stands at `position`: appends one byte to
// `value` and returns the position of the last character used.
using cap_escape_decoder = std::size_t (*)(std::string_view text, std::size_t position, std::string& value);
std::size_t decode_cap_escape(std::string_view text, std::size_t position, std::string& value);

// The decoder for `cap_custom`; a program whose files have their own escapes replaces it.
extern cap_escape_decoder parse_cap_escape;
