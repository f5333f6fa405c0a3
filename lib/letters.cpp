/*
 * Takes letters from bytes, in UTF-8 or the site's single bytes, writes them back, and lays texts
 * out in columns that hold a letter's bytes packed into one number. Decoding rests on
 * `first_utf8_letter`, which falls back to a single byte where the form is broken, so loops over a
 * text get on by at least one byte. `take_letter` packs for the columns, and `append_letter`
 * unpacks. Both share the table of long letters, so columns can be turned back into text only in
 * the process that filled them.
 */
#include "lib/letters.h"

#include <algorithm>
#include <map>
#include <vector>

#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/site/settings.h"
#include "lib/text_direction.h"

constexpr unsigned euro_sign = 0x20AC, euro_byte = 0x80;

coded_letter first_utf8_letter(std::string_view text) {
    const auto length = static_cast<std::size_t>(utf8_length(text[0]));
    const coded_letter single = {static_cast<unsigned char>(text[0]), 1};
    if (length == 1 || text.size() < length) return single;
    // The lead byte keeps the bits below its length mark, and each further byte adds six: E2 82 AC
    // gives 2, then 0x82, then 0x20AC. Forms longer than needed pass here; `is_utf8` refuses them.
    coded_letter letter = {single.code & (0x7F >> length), length};
    for (const char byte : text.substr(1, length - 1)) {
        if ((byte & 0xC0) != 0x80) return single;
        letter.code = letter.code << 6 | (byte & 0x3F);
    }
    return letter;
}

coded_letter first_data_letter(std::string_view text) {
    const coded_letter letter = _multi_byte_data == 'M'
                                    ? first_utf8_letter(text)
                                    : coded_letter{static_cast<unsigned char>(text[0]), 1};
    // In UTF-8, too, a lone 0x80 is taken for the euro sign. The real U+0080 has two bytes there
    // and stays what it is.
    return letter.bytes == 1 && letter.code == euro_byte ? coded_letter{euro_sign, 1} : letter;
}

void append_utf8(std::string& text, unsigned code) {
    constexpr unsigned leads[] = {0, 0xC0, 0xE0, 0xF0};
    // The lead byte takes the bits that the following ones leave over: 0x20AC has two following,
    // so E2, then 82 and AC.
    const int following = code < 0x80 ? 0 : code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    text += static_cast<char>(leads[following] | code >> (6 * following));
    for (int left = following - 1; left >= 0; --left)
        text += static_cast<char>(0x80 | (code >> (6 * left) & 0x3F));
}

void append_data(std::string& text, unsigned code) {
    if (_multi_byte_data == 'M') return append_utf8(text, code);
    // The euro sign must be asked for first, as its code is above 0xFF and would end as '?'.
    text += static_cast<char>(code == euro_sign ? euro_byte : code > 0xFF ? '?' : code);
}

bool is_utf8(std::string_view text) {
    constexpr unsigned least[] = {0, 0, 0x80, 0x800, 0x10000};  // for so many bytes
    while (!text.empty()) {
        const coded_letter letter = first_utf8_letter(text);
        const bool is_half = letter.code >= 0xD800 && letter.code < 0xE000;
        // One byte of 0x80 or more is what `first_utf8_letter` gives for a broken form. The rest
        // refuses codes written with too many bytes (E0 80 80 gives 0, below 0x800), halves of
        // UTF-16 pairs and what is beyond Unicode.
        if (letter.bytes == 1 ? letter.code >= 0x80
                              : letter.code < least[letter.bytes] || letter.code >= 0x110000 || is_half)
            return false;
        text.remove_prefix(letter.bytes);
    }
    return true;
}

std::string utf8_from_data(std::string_view text) {
    if (_multi_byte_data != 'S') return std::string(text);
    std::string converted;
    for (; !text.empty(); text.remove_prefix(1)) append_utf8(converted, first_data_letter(text).code);
    return converted;
}

std::u32string utf8_reader::finish() {
    std::u32string codes;
    for (const char byte : begun) codes += static_cast<unsigned char>(byte);
    begun.clear();
    return codes;
}

std::u32string utf8_reader::take(char byte) {
    const bool goes_on = (byte & 0xC0) == 0x80;
    // A byte that starts anew ends an unfinished letter, whose bytes come out one by one as
    // Latin-1: E2, 82, 'a' give nothing twice, then three codes.
    std::u32string codes = goes_on ? U"" : finish();
    begun += byte;
    if (begun.size() < static_cast<std::size_t>(utf8_length(begun[0]))) return codes;
    const coded_letter letter = first_utf8_letter(begun);
    if (letter.bytes < begun.size()) return codes + finish();
    begun.clear();
    return codes += letter.code;
}

// --- In the site's data ---

bool continues_character(char byte) {
    return _multi_byte_data == 'M' && (byte & 0xC0) == 0x80;
}

std::string_view whole_characters(std::string_view text, std::size_t size) {
    text = text.substr(0, size);
    if (_multi_byte_data != 'M') return text;
    // Goes back to behind the last byte that continues nothing, where the last letter starts. For
    // 'a' E2 82 that is 2; the letter would need 1 + 3 bytes of the 3 there, so only 'a' is left.
    std::size_t last = text.size();
    while (last > 0 && continues_character(text[last - 1])) last--;
    if (last == 0) return text;
    const bool complete = last - 1 + static_cast<std::size_t>(utf8_length(text[last - 1])) <= text.size();
    return complete ? text : text.substr(0, last - 1);
}

// --- Lines of columns ---

// What gives a column back that a mark has not taken.
constexpr column_letter two_blanks = U' ' << 8 | U' ';

// Letters whose marks make them too long for a column, as in Thai: it holds their number here. No letter's
// own bytes begin so, as one of three has no room for a mark.
constexpr column_letter first_long = 0xE0000000;
// The views point to the keys of the map in `long_letter`. Its nodes stay where they are and none
// is erased, so the views hold.
static std::vector<std::string_view> long_letters;

static column_letter long_letter(std::string_view bytes) {
    static std::map<std::string, column_letter, std::less<>> numbers;
    auto known = numbers.find(bytes);
    if (known == numbers.end()) {
        known = numbers.emplace(bytes, first_long + long_letters.size()).first;
        long_letters.push_back(known->first);
    }
    return known->second;
}

// Takes the first letter, with the marks behind it; gives its columns.
static int take_letter(std::string_view& text, column_letter& letter) {
    std::size_t length = 1;
    int width = 1;
    if (_multi_byte_data == 'M') {
        const coded_letter first = first_utf8_letter(text);
        width = columns_of_letter(first.code);
        length = character_bytes(text);
    }
    // Up to four bytes fit, as C3 B3 in 0xC3B3. 0 means that the table isn't used, since its
    // numbers start at `first_long`.
    letter = length > sizeof letter ? long_letter(text.substr(0, length)) : 0;
    if (letter == 0)
        for (const char byte : text.substr(0, length))
            letter = letter << 8 | static_cast<unsigned char>(byte);
    text.remove_prefix(length);
    return width;
}

void put_letters(std::span<column_letter> columns, std::string_view text) {
    columns = columns.first(std::min(columns.size(), text.size()));
    auto column = columns.begin();
    if (_multi_byte_data != 'M' || is_ascii(text)) {  // each field of each printed line comes here
        for (const char byte : text.substr(0, columns.size())) *column++ = static_cast<unsigned char>(byte);
        return;
    }
    std::ptrdiff_t given_back = 0;
    for (text = whole_characters(text, text.size()); !text.empty() && column != columns.end();) {
        // Has to be read before `take_letter` moves the text on.
        const unsigned code = first_utf8_letter(text).code;
        const int width = take_letter(text, *column);
        if (*column == fills_range_end) *column = U'~';
        if (turns_direction(code)) *column = U'?';
        ++column;
        // A wide letter without room for its second half gives way to a blank, so that the line
        // keeps its width.
        if (width == 2 && column == columns.end())
            column[-1] = U' ';
        else if (width == 2)
            *column++ = no_bytes;
        given_back += width == 0;
    }
    // Each letter of width 0 filled a column that the terminal doesn't show; one column of two
    // blanks makes up for it, as far as columns are left.
    given_back = std::min(given_back, columns.end() - column);
    std::fill(std::fill_n(column, given_back, two_blanks), columns.end(), U' ');
}

std::u32string letters_of(std::string_view text) {
    std::u32string letters;
    while (!text.empty()) {
        column_letter letter;
        const int width = take_letter(text, letter);
        letters += letter;
        if (width == 2) letters += no_bytes;
    }
    return letters;
}

// A mark with a column of its own needs another one, which gives that back.
int needed_columns(std::string_view text) {
    const int columns = text_columns(text);
    // Letters of width 0 count twice: 5 columns filled but 4 shown make 2 * 5 - 4 = 6.
    return columns == std::ssize(text) ? columns : 2 * static_cast<int>(letters_of(text).size()) - columns;
}

void append_letter(std::string& text, column_letter letter) {
    if (letter == no_bytes) return;
    // Four-byte letters can be above `first_long`, too, but far beyond the table's size: F0 9F 8F
    // B7 is some 278 million above.
    if (letter >= first_long && letter - first_long < long_letters.size()) {
        text += long_letters[letter - first_long];
        return;
    }
    // The higher bytes go first, so the text gets them in their old order.
    if (letter > 0xFF) append_letter(text, letter >> 8);
    text += static_cast<char>(letter);
}

std::string text_in(std::span<const column_letter> columns) {
    // With nothing but blanks, npos + 1 wraps to 0, and the whole line comes from the `append`
    // below.
    const std::size_t used = std::u32string_view(columns.data(), columns.size()).find_last_not_of(U' ') + 1;
    std::string text;
    text.reserve(columns.size());  // mostly blanks, as a line may be 2048 wide
    for (const column_letter letter : columns.first(used)) {
        if (letter <= 0xFF)
            text += static_cast<char>(letter);
        else
            append_letter(text, letter);
    }
    return text.append(columns.size() - used, ' ');
}
