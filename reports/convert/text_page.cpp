/*
 * Keeps each line as a string of 32-bit codes, in which marks stand between the letters as codes
 * far above Unicode. Columns count letters only, so every change first turns columns into
 * positions. Marks become bytes only when the page is taken, and letters that would look like a
 * mark are parted then.
 */
#include "reports/convert/text_page.h"

#include <algorithm>
#include <utility>

// Each of `page_marks` has two codes, on and off.
constexpr column_letter first_mark = 0xFF000000, break_code = first_mark + 2 * std::size(page_marks);

static bool is_mark(column_letter code) {
    return code >= first_mark;
}
// On codes are even steps from the first mark and off codes odd ones. The break is step 6, so it
// counts as a mark but never as an off mark.
static bool is_off_mark(column_letter code) {
    return is_mark(code) && (code - first_mark) % 2 == 1;
}

// Behind so many columns, and behind the marks that end there.
static std::size_t position_of(const marked_text& line, int column) {
    // In bold "ab" followed by "c", column 2 gives 4: behind on, a, b and off, so that what is put
    // there isn't bold. A line that is too short gives its end.
    std::size_t at = 0;
    for (; at < line.size() && (column > 0 || is_off_mark(line[at])); ++at) column -= !is_mark(line[at]);
    return at;
}

// The marks of a text that is taken away, without those that it both opens and closes.
static marked_text unpaired_marks(std::u32string_view text) {
    marked_text marks;
    for (const column_letter code : text) {
        const std::size_t opened = is_off_mark(code) ? marks.rfind(code - 1) : marks.npos;
        if (opened != marks.npos) {
            marks.erase(opened, 1);
        } else if (is_mark(code)) {
            // An off mark that lands here closes what began before the text, and must outlive it.
            marks += code;
        }
    }
    return marks;
}

static std::string_view spelling(column_letter mark, bool plain) {
    // Asked first, since the break has no entry in the table: its index would be 3, one past the
    // end.
    if (mark == break_code) return plain ? "\f" : page_break_mark;
    if (plain) return {};
    const page_mark& pair = page_marks[(mark - first_mark) / 2];
    return is_off_mark(mark) ? pair.off : pair.on;
}

// Letters that spell a mark get one between them that changes nothing.
static void part_false_mark(std::string& bytes, std::u32string_view line_so_far) {
    std::size_t length = bytes.ends_with(page_break_mark) ? page_break_mark.size() : 0;
    for (const page_mark& mark : page_marks)
        if (bytes.ends_with(mark.on) || bytes.ends_with(mark.off)) length = mark.on.size();
    if (length == 0) return;
    const std::size_t last = line_so_far.find_last_of(std::u32string{first_mark, first_mark + 1});
    const bool is_on = last != line_so_far.npos && line_so_far[last] == first_mark;
    // Bold is set once more to what it already is: where it is off, the letters <B> become <<b>B>.
    bytes.insert(bytes.size() - length + 1, is_on ? page_marks[0].on : page_marks[0].off);
}

static std::string file_line(const marked_text& line, bool plain) {
    constexpr std::string_view no_break_space = "&nbsp;";  // where a stylesheet has escaped it once more
    std::string bytes;
    for (std::size_t at = 0; at < line.size(); ++at) {
        if (is_mark(line[at])) {
            bytes += spelling(line[at], plain);
            continue;
        }
        append_letter(bytes, line[at]);
        if (bytes.ends_with(no_break_space))
            bytes.replace(bytes.size() - no_break_space.size(), bytes.npos, " ");
        if (!plain && line[at] == U'>') part_false_mark(bytes, std::u32string_view(line).substr(0, at));
    }
    // The form feed ends a plain line by itself; a newline behind it would begin the next page
    // with an empty line.
    return plain && bytes.ends_with('\f') ? bytes : bytes + '\n';
}

marked_text with_marks(std::string_view text, report_attr attributes) {
    marked_text marked, ends;
    for (std::size_t mark = 0; mark < std::size(page_marks); ++mark) {
        if (!(attributes & page_marks[mark].attribute)) continue;
        marked += static_cast<column_letter>(first_mark + 2 * mark);
        // The ends come in the order of the beginnings, not nested: each kind is switched by
        // itself.
        ends += static_cast<column_letter>(first_mark + 2 * mark + 1);
    }
    return marked + letters_of(text) + ends;
}

int visible_length(std::u32string_view text) {
    return static_cast<int>(text.size() - std::ranges::count_if(text, is_mark));
}

marked_text& text_page::line_at(int line) {
    // Lines count from 0 and must not be negative. Growing may move all lines, so a reference from
    // an earlier call doesn't outlast it.
    if (line >= std::ssize(lines)) lines.resize(line + 1);
    return lines[line];
}

void text_page::put(int line, int column, std::u32string_view text) {
    if (text.empty()) return;
    marked_text& old = line_at(line);
    column = std::max(column, 0);
    // With 3 letters on the line and column 5, two blanks are added.
    old.append(std::max(column - visible_length(old), 0), U' ');
    const std::size_t from = position_of(old, column), to = position_of(old, column + visible_length(text));
    const marked_text marks = unpaired_marks(std::u32string_view(old).substr(from, to - from));
    // At the line's end the kept marks go first, so that bold from further left ends before the
    // new text. Otherwise they go behind it, so that bold which began in the replaced piece begins
    // with the rest that stays.
    old.replace(from, to - from, to == old.size() ? marks + marked_text(text) : marked_text(text) + marks);
}

void text_page::replace(int line, std::u32string_view text) {
    line_at(line) = text;
}

void text_page::put_break(int line) {
    // A line of marks alone takes the break, or it would print as an empty one.
    const bool last_is_blank = !lines.empty() && visible_length(lines.back()) == 0;
    line_at(std::max(line, static_cast<int>(lines.size()) - last_is_blank)) += break_code;
}

std::string text_page::take(bool plain) {
    std::string bytes;
    for (const marked_text& line : std::exchange(lines, {})) bytes += file_line(line, plain);
    return bytes;
}
