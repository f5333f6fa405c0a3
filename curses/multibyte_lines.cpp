// Letters of UTF-8 in cells, and the lines that have some: terminals get each letter whole.
#include <algorithm>

#include "curses/extras.h"
#include "curses/internal.h"
#include "lib/character_columns.h"
#include "lib/site/settings.h"
#include "lib/text_direction.h"

// Behind a letter's further bytes lie the codes of its marks, as many as there is room for: both marks of a
// Thai letter, which have three bytes each.
constexpr int first_further = 16, byte_bits = 8, mark_bits = 16, cell_bits = 64;

// The selectors that give a Japanese name the form of its register have longer codes, and take those in a
// cell that no letter has.
constexpr unsigned first_selector = 0xE0000, selector_in_cell = 0xD800, selectors = 0x800;

static cell mark_in_cell(unsigned code) {
    return code - first_selector < selectors ? code - first_selector + selector_in_cell : code;
}
static unsigned mark_of_cell(unsigned code) {
    return code - selector_in_cell < selectors ? code - selector_in_cell + first_selector : code;
}

static cell character_cell(std::string_view character) {
    cell result = static_cast<unsigned char>(character[0]);
    int place = first_further;
    const std::size_t letter = first_utf8_letter(character).bytes;
    for (const char byte : character.substr(1, letter - 1)) {
        result |= static_cast<cell>(static_cast<unsigned char>(byte)) << place;
        place += byte_bits;
    }
    const bool takes_marks = letter == static_cast<std::size_t>(utf8_length(character[0]));
    character.remove_prefix(takes_marks ? letter : character.size());
    while (!character.empty() && place + mark_bits <= cell_bits) {
        const coded_letter mark = first_utf8_letter(character);
        character.remove_prefix(mark.bytes);
        const cell code = mark_in_cell(mark.code);
        if (code >> mark_bits) continue;
        result |= code << place;
        place += mark_bits;
    }
    return result;
}

std::vector<cell> cells_of(std::string_view text) {
    std::vector<cell> cells;
    cells.reserve(text.size());
    while (!text.empty()) {
        const std::size_t length = character_bytes(text);
        const std::string_view character = text.substr(0, length);
        cells.push_back(character_cell(character));
        if (text_columns(character) == 2) cells.push_back(RIGHT_HALF);
        text.remove_prefix(length);
    }
    return cells;
}

void append_character(std::string& text, cell character) {
    if ((character & ~A_ATTRIBUTES) == RIGHT_HALF) return;
    text += static_cast<char>(character & A_CHARTEXT);
    int left = utf8_length(static_cast<int>(character & A_CHARTEXT)) - 1;
    for (character >>= first_further; character != 0 && left > 0; character >>= byte_bits, --left)
        text += static_cast<char>(character);
    for (; character != 0; character >>= mark_bits)
        append_utf8(text, mark_of_cell(static_cast<unsigned>(character & 0xFFFF)));
}

static bool is_glyph(cell character) {
    return (character & A_ALTCHARSET) && !(character & A_DATA_AREA);
}
static bool is_multibyte(cell character) {
    return ((character & 0x80) || character > 0xFFFF) && !is_glyph(character);
}
static bool is_right_half(cell character) {
    return (character & ~A_ATTRIBUTES) == RIGHT_HALF;
}

// As the terminal gets it.
static std::string shown_bytes(cell character) {
    std::string bytes;
    append_character(bytes, character);
    if (!is_multibyte(character)) return bytes;
    if (bytes == "\xFF") return "~";                            // fills up the end of a range
    if (bytes.size() == 1 && (character & 0x80)) return "?";    // half typed, or no UTF-8
    if (bytes >= "\xC2\x80" && bytes < "\xC2\xA0") return "?";  // terminals obey these
    const unsigned code = first_utf8_letter(bytes).code;
    if (turns_direction(code)) return "?";
    return columns_of_letter(code) == 0 ? ' ' + bytes : bytes;
}

std::vector<terminal_column> columns_shown(const cell* line) {
    std::vector<terminal_column> columns;
    const bool is_utf8 = output_encoding() == character_output::data_is_utf8;
    bool is_wide = false;  // the letter before
    for (int at = 0; at < curscr->cols; ++at) {
        terminal_column next{{static_cast<char>(line[at])}, line[at] & A_ATTRIBUTES};
        // Others may have written over one half of a wide letter.
        if (is_utf8 && is_right_half(line[at])) {
            next.bytes = is_wide ? "" : " ";
            is_wide = false;
        } else if (is_utf8) {
            next.bytes = shown_bytes(line[at]);
            is_wide = is_multibyte(line[at]) && text_columns(next.bytes) == 2;
            const bool is_whole = at + 1 < curscr->cols && is_right_half(line[at + 1]);
            if (is_wide && !is_whole) next.bytes = " ";
            is_wide = is_wide && is_whole;
        }
        columns.push_back(std::move(next));
    }
    return columns;
}

// Each ends where two blanks follow, a line, or what looks different.
static void end_right_to_left_texts(std::vector<terminal_column>& columns) {
    const terminal_column blank{" ", 0};
    std::string* letter = nullptr;  // the last one, which may have two columns
    bool in_text = false;
    for (std::size_t at = 0; at + 1 < columns.size(); ++at) {
        terminal_column& column = columns[at];
        if (column.bytes == " ") continue;
        if (!column.bytes.empty()) letter = &column.bytes;
        if (column.bytes.size() > 1) in_text |= runs_right_to_left(first_utf8_letter(column.bytes).code);
        const terminal_column &next = columns[at + 1],
                              &behind = at + 2 < columns.size() ? columns[at + 2] : blank;
        const bool goes_on = next.bytes == " " ? behind.bytes != " " && behind.attributes == column.attributes
                                               : !(next.attributes & A_ALTCHARSET);
        if (!in_text || goes_on) continue;
        *letter += left_to_right_mark;
        in_text = false;
    }
}

bool has_multibyte_text(const cell* line) {
    return std::any_of(line, line + curscr->cols, is_multibyte);
}

// Terminals disagree on the columns of signs and emoji, most of all of those that are made of several.
static bool has_disputed_width(std::string_view bytes) {
    while (!bytes.empty()) {
        const coded_letter letter = first_utf8_letter(bytes);
        const unsigned code = letter.code;
        if ((code >= 0x2000 && code < 0x2E80) || (code >= 0xFE00 && code < 0xFE10) || code >= 0x1F000)
            return true;
        bytes.remove_prefix(letter.bytes);
    }
    return false;
}

// Wherever the terminal thinks that it is.
static void place_cursor_anew() {
    if (const char* const address = cur_term->str("cup"))
        put_string(tparm(address, {_terminal_row, _terminal_col}).c_str());
}

void update_multibyte_line(int row, const cell* wanted, bool redraw) {
    auto now = columns_shown(wanted);
    auto before =
        redraw ? std::vector<terminal_column>(now.size(), {" ", 0}) : columns_shown(curscr->line[row]);
    end_right_to_left_texts(now);
    end_right_to_left_texts(before);
    const auto is_same = [&](int col) {
        const auto at = static_cast<std::size_t>(col);
        return now[at].bytes == before[at].bytes && now[at].attributes == before[at].attributes;
    };
    const auto is_wide = [&](int col) {
        return col + 1 < static_cast<int>(now.size()) && now[static_cast<std::size_t>(col + 1)].bytes.empty();
    };
    std::copy_n(wanted, curscr->cols, curscr->line[row]);
    const int end = screen_cols() - (row == screen_lines() - 1 ? 1 : 0);  // the corner would scroll
    bool is_covered = false;  // by the end of a text, to which some terminals give a column
    for (int col = 0; col < end; col++) {
        const terminal_column& next = now[static_cast<std::size_t>(col)];
        if (next.bytes.empty() || (is_same(col) && !is_covered)) continue;
        is_covered = next.bytes.ends_with(left_to_right_mark);
        move_terminal_cursor(row, col);
        if ((next.attributes & _avail_attrs) != curscr->attrs) _attron(static_cast<int>(next.attributes));
        for (const unsigned char byte : next.bytes) _putchar(byte);
        _terminal_col += is_wide(col) ? 2 : 1;
        leave_last_column();
        if (has_disputed_width(next.bytes)) place_cursor_anew();
    }
}
