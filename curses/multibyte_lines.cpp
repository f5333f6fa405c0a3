// Lines whose cells hold UTF-8: the bytes of a character take a cell each, on the terminal they share its
// columns.
//
// What follows such a character would move left. The missing columns are made up for with blanks where the
// text ends: at two blanks, at a change of attributes or at a line-drawing character. So fields and frames
// keep their places.
#include <algorithm>

#include "curses/extras.h"
#include "curses/internal.h"
#include "lib/character_columns.h"

static bool is_same(const terminal_column& a, const terminal_column& b) {
    return a.bytes == b.bytes && a.attributes == b.attributes;
}

static bool is_glyph(cell character) {
    return character & A_ALTCHARSET;
}
static bool is_multibyte(cell character) {
    return (character & 0x80) && !is_glyph(character);
}

// Bytes of the character that starts at a cell; 1 for a byte that starts none.
static int character_length(const cell* line, int left) {
    int length = utf8_length(line[0]);
    if (length > left) return 1;
    for (int i = 1; i < length; i++)
        if ((line[i] & 0xC0) != 0x80 || (line[i] & A_ATTRIBUTES) != (line[0] & A_ATTRIBUTES)) return 1;
    return length;
}

static bool text_ends(const cell* line, int at) {
    if (is_glyph(line[at]) || (line[at] & A_ATTRIBUTES) != (line[at - 1] & A_ATTRIBUTES)) return true;
    return (line[at] & A_CHARTEXT) == ' ' && at + 1 < curscr->cols && (line[at + 1] & A_CHARTEXT) == ' ';
}

// A combining mark belongs to the letter before it, which may be a wide one.
static bool add_to_last(std::vector<terminal_column>& columns, const terminal_column& mark) {
    const auto letter =
        std::find_if(columns.rbegin(), columns.rend(), [](auto& one) { return !one.bytes.empty(); });
    if (letter == columns.rend() || letter->attributes != mark.attributes) return false;
    letter->bytes += mark.bytes;
    return true;
}

static std::vector<terminal_column> lay_out(const cell* line) {
    std::vector<terminal_column> columns;
    int cols = screen_cols();
    for (int at = 0; at < cols;) {
        // Columns that characters of several bytes have left free.
        if (static_cast<int>(columns.size()) < at && text_ends(line, at)) {
            cell attributes = line[at - 1] & A_ATTRIBUTES;
            while (static_cast<int>(columns.size()) < at) columns.push_back({" ", attributes, at});
        }
        int length = character_length(line + at, cols - at);
        terminal_column next{{}, static_cast<cell>(line[at] & A_ATTRIBUTES), at};
        for (int i = 0; i < length; i++) next.bytes += static_cast<char>(line[at + i] & A_CHARTEXT);
        if (length == 1 && is_multibyte(line[at])) next.bytes = "?";                // half typed, or no UTF-8
        if (next.bytes >= "\xC2\x80" && next.bytes < "\xC2\xA0") next.bytes = "?";  // terminals obey these
        const int width = length == 1 ? 1 : columns_of_letter(first_utf8_letter(next.bytes).code);
        if (width > 0 || !add_to_last(columns, next)) columns.push_back(next);
        if (width == 2) columns.push_back({{}, next.attributes, at});
        at += length;
    }
    columns.resize(static_cast<std::size_t>(cols), {" ", 0, cols});
    return columns;
}

std::vector<terminal_column> columns_shown(const cell* line) {
    if (output_encoding() == character_output::data_is_utf8) return lay_out(line);
    std::vector<terminal_column> columns;
    for (int at = 0; at < curscr->cols; ++at)
        columns.push_back({{static_cast<char>(line[at])}, static_cast<cell>(line[at] & A_ATTRIBUTES), at});
    return columns;
}

bool has_multibyte_text(const cell* line) {
    return std::any_of(line, line + curscr->cols, is_multibyte);
}

int column_of_cell(int row, int cell_index) {
    if (output_encoding() != character_output::data_is_utf8 || !has_multibyte_text(curscr->line[row]))
        return cell_index;
    auto columns = lay_out(curscr->line[row]);
    auto found =
        std::ranges::find_if(columns, [cell_index](auto& one) { return one.cell_index >= cell_index; });
    return std::min(static_cast<int>(found - columns.begin()), screen_cols() - 1);
}

void update_multibyte_line(int row, const cell* wanted, bool redraw) {
    auto now = lay_out(wanted);
    auto before = redraw ? std::vector<terminal_column>(now.size(), {" ", 0, 0}) : lay_out(curscr->line[row]);
    std::copy_n(wanted, curscr->cols, curscr->line[row]);
    int end = screen_cols() - (row == screen_lines() - 1 ? 1 : 0);  // the corner would scroll
    for (int col = 0; col < end; col++) {
        const terminal_column& next = now[static_cast<std::size_t>(col)];
        if (is_same(next, before[static_cast<std::size_t>(col)]) || next.bytes.empty()) continue;
        move_terminal_cursor(row, col);
        if ((next.attributes & _avail_attrs) != curscr->attrs) _attron(next.attributes);
        for (unsigned char byte : next.bytes) _putchar(byte);
        bool wide = col + 1 < end && now[static_cast<std::size_t>(col + 1)].bytes.empty();
        _terminal_col += wide ? 2 : 1;
        leave_last_column();
    }
}
