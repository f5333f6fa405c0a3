/*
 * Keeps the text as a list of lines and changes it by joining and splitting anew the lines that a
 * splice touches. Positions from callers are first brought into one valid form by `within`, so
 * that reading and splicing never index outside the list. `text_change` copies the global `atext`
 * when it is made and puts the copy back unless `keep` settles the matter.
 */
#include "painter/common/text/line_store.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "lib/character_columns.h"

namespace painter {

line_store atext;

// A last line without a line feed gets one: `a\nb` becomes two lines, both ended. Empty text gives
// no lines at all.
static std::vector<std::string> split_lines(std::string_view text) {
    std::vector<std::string> lines;
    while (!text.empty()) {
        const std::size_t length = std::min(text.find('\n'), text.size());
        lines.emplace_back(text.substr(0, length)) += '\n';
        text.remove_prefix(std::min(length + 1, text.size()));
    }
    return lines;
}

line_store::line_store(std::string_view text, int first_line)
    : lines(split_lines(text)), first_number(first_line) {}

std::string_view line_store::line(int index) const {
    return index >= 0 && index < size() ? std::string_view(lines[index]) : std::string_view();
}

text_position line_store::within(text_position place) const {
    if (place.line < 0) return {};
    if (place.line >= size()) return end();
    // The length includes the line feed. In `ab\n` column 2 stands before it, and column 3 becomes
    // the start of the next line.
    if (place.column >= std::ssize(lines[place.line])) return {place.line + 1, 0};
    return {place.line, std::max(place.column, 0)};
}

std::string line_store::text() const {
    return text({{}, end()});
}

std::string line_store::text(text_span span) const {
    const text_position from = within(span.start), to = within(span.end);
    if (from >= to) return {};
    std::string result;
    for (int index = from.line; index < to.line; index++) result += lines[index];
    result += line(to.line).substr(0, to.column);
    // The front is cut last, because both ends may lie in one line: columns 2 to 4 of `abcdef`
    // give first `abcd`, then `cd`.
    return result.erase(0, from.column);
}

int line_store::long_lines() const {
    return static_cast<int>(
        std::ranges::count_if(lines, [](const std::string& line) { return line.size() > longest_line + 1; }));
}

std::string_view line_store::line_end() const {
    return line(0).ends_with("\r\n") ? "\r\n" : "\n";
}

text_position line_store::splice(text_span span, std::string_view text) {
    // A span whose end lies before its start inserts at the start and removes nothing.
    const text_position from = within(span.start), to = std::max(from, within(span.end));
    std::string joined(line(from.line).substr(0, from.column));
    joined += text;
    // Must be worked out before the tail is added. Putting `X\nY` over columns 1 to 3 of `abcd`
    // joins to `aX\nY`, so the place is column 1 of the next line; then `d` follows.
    const text_position behind{from.line + static_cast<int>(std::ranges::count(text, '\n')),
                               static_cast<int>(joined.size() - (joined.rfind('\n') + 1))};
    joined += line(to.line).substr(to.column);

    std::vector<std::string> added = split_lines(joined);
    const auto at = lines.erase(lines.begin() + from.line, lines.begin() + std::min(to.line + 1, size()));
    lines.insert(at, std::make_move_iterator(added.begin()), std::make_move_iterator(added.end()));
    return behind;
}

text_change::~text_change() {
    if (!settled) atext = std::move(before);
}

// A long line that came from the editor is no reason to refuse a change elsewhere.
bool text_change::keep() {
    settled = true;
    if (atext.long_lines() <= before.long_lines()) return true;
    // Copied, not moved, so that `changed` still has the old text to compare with.
    atext = before;
    return false;
}

std::string shown_line(int index, int width, int tab_width) {
    std::string shown;
    for (const char character : atext.line(index)) {
        // With a tab width of 8, a tab behind 3 columns adds 5 blanks, and one at column 8 adds 8.
        // The width must not be 0. Other control characters, the line end among them, are left
        // out.
        if (character == '\t')
            shown.append(tab_width - text_columns(shown) % tab_width, ' ');
        else if (static_cast<unsigned char>(character) >= ' ')
            shown += character;
    }
    return std::string(text_in_columns(shown, static_cast<std::size_t>(width)));
}

}  // namespace painter
