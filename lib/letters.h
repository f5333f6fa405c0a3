// Letters beyond ASCII. The site's data is UTF-8 in data mode 'M', else single bytes: Latin-1, with the euro
// sign at 0x80. Terminals, mail and web pages say themselves what they take.
#pragma once

#include <span>
#include <string>
#include <string_view>

// Bytes of the UTF-8 character that starts with this one; 1 for a byte that starts none.
constexpr int utf8_length(int lead) {
    lead &= 0xFF;
    return lead >= 0xF5 ? 1 : lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : lead >= 0xC2 ? 2 : 1;
}

struct coded_letter {
    unsigned code;  // in Unicode
    std::size_t bytes;
};
// The first letter of a text that isn't empty. A byte that belongs to no letter of UTF-8 counts as Latin-1.
coded_letter first_utf8_letter(std::string_view text);
coded_letter first_data_letter(std::string_view text);
void append_utf8(std::string& text, unsigned code);
void append_data(std::string& text, unsigned code);  // '?' for a letter that the site's data can't hold

// What MAX-VALUE fills texts of UTF-8 with. It is no letter, so all that leaves the system has '~' for it.
inline constexpr unsigned char fills_range_end = 0xFF;

bool is_utf8(std::string_view text);  // throughout; so is ASCII
std::string utf8_from_data(std::string_view text);

// The letters of UTF-8 that comes byte by byte, as their codes.
class utf8_reader {
  public:
    std::u32string take(char byte);  // what this byte completes: mostly one, or none yet
    std::u32string finish();

  private:
    std::string begun;
};

// In the site's data:
bool continues_character(char byte);
std::string_view whole_characters(std::string_view text, std::size_t size);  // as many as fit

// --- Lines of columns ---

// What one column holds: a letter's bytes, the last one lowest. So ASCII, Latin-1 and control bytes are
// themselves.
using column_letter = char32_t;

// A text takes as many columns as it has bytes, fewer where they end. Each letter gets those that a terminal
// gives it, and blanks follow for its further bytes: what stands behind a field doesn't move with its
// letters.
void put_letters(std::span<column_letter> columns, std::string_view text);
int needed_columns(std::string_view text);         // for all letters there, without blanks for further bytes
std::u32string letters_of(std::string_view text);  // these alone
void append_letter(std::string& text, column_letter letter);
std::string text_in(std::span<const column_letter> columns);
