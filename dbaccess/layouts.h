// Records as text lines, and the key descriptions that the indexed-file kit needs.
#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "dbaccess/object_info.h"
#include "lib/letters.h"
#include "lib/site/settings.h"

// Whoever may write a file can make its last line terabytes long, which take no room on the disk: EFBIG.
inline constexpr std::size_t longest_line = 1 << 28;

// How the line that was separated last fits its object.
struct line_fit {
    enum { whole, cut_text, no_record } state;  // in the last, a value is lost or a wrong one
    std::string_view field;                     // the one that can't hold the value; none has room for it
    std::string value;                          // empty when the line has none for it, or none at all
};
extern line_fit last_line;

// External lines separate their values by the object's separator; print lines are comma-separated with
// texts in double quotes. Fields without a value in the line become empty.
void sep_extern(const object_layout& object, std::uint8_t* record, std::string_view line);
void sep_prn(const object_layout& object, std::uint8_t* record, std::string_view line);
std::string gen_extern(const object_layout& object, const std::uint8_t* record);
std::string gen_prn(const object_layout& object, const std::uint8_t* record);
// The same to be loaded again: packed and floating numbers with all decimals, also those that their pictures
// don't show.
std::string gen_whole_prn(const object_layout& object, const std::uint8_t* record);

// A written date or time. One that is not what its type asks for becomes the empty value, and so does the
// very first moment.
double read_moment(std::string_view text, column_type type, bool& is_good);

// In a line, what fills the upper end of a range is shown as on the screen.
template <class Text>
void show_range_end(Text&& text) {
    if (_multi_byte_data == 'M')
        std::ranges::replace_if(
            text, [](auto c) { return static_cast<unsigned char>(c) == fills_range_end; }, '~');
}

// What must not stand inside a text of a line, as it would shift the values behind it: line ends, and the
// separator where no quotes protect it. Another character takes its place. True when there was any.
template <class Text>
bool make_fit_for_line(Text&& text, char separator_or_0, char in_its_place = ' ') {
    const auto is_unfit = [&](auto c) {
        return c == '\n' || c == '\r' || (separator_or_0 && static_cast<char>(c) == separator_or_0);
    };
    show_range_end(text);
    if (std::ranges::none_of(text, is_unfit)) return false;
    std::ranges::replace_if(text, is_unfit, in_its_place);
    return true;
}
inline char bare_separator(const object_layout& object) {
    return object.file_type == 'E' ? object.separator : '\0';
}
// Fills up the record's strings with another character than before.
void pad_strings(const object_layout& object, std::uint8_t* record, char from, char to);
void show_range_ends(const object_layout& object, std::uint8_t* record);

// The object's keys, up to the first that only a database keeps. A layout without sound keys ends the
// program.
std::vector<is_key_desc> make_kdesc(const object_info& object);
// One key for the kit. False when a part's field isn't in the record; `missing` names it.
bool fill_key(const object_layout& object, const object_key& from, is_key_desc& to, std::uint32_t& missing);
int ci_type(field_desc desc, int size);
