// Typing, word wrap and reflow. A word is a run of anything but blanks; no operation loses a character that
// the user didn't overwrite or delete.
#include "mail/desk/editor/text_buffer.h"

#include <algorithm>
#include <utility>

constexpr int last_column = editor_columns - 1;

int mail_screen_line::length() const {
    return static_cast<int>(text.find_last_not_of(U' ') + 1);
}

mail_screen_line finished_line(std::u32string text) {
    mail_screen_line line{std::move(text), true};
    line.text.resize(editor_columns, U' ');
    std::ranges::replace(line.text, U'\0', U' ');
    return line;
}

bool mail_screen_line::is_one_word() const {
    return trimmed().find(U' ') == text.npos;
}

static int last_word_start(const mail_screen_line& line) {
    return static_cast<int>(line.trimmed().rfind(U' ') + 1);
}

static bool is_indented(const mail_screen_line& line) {
    return line.text[0] == U' ' || line.text[0] == U'\t';
}

void text_buffer::insert_line(int before) {
    lines.emplace(lines.begin() + before);
}

// A new line after this one, which takes over its hard end.
void text_buffer::continue_paragraph(int at) {
    insert_line(at + 1);
    std::swap(lines[at].hard_end, lines[at + 1].hard_end);
}

// The line's last word goes to the start of the next line, which exists.
void text_buffer::wrap_word(int from, bool with_blank) {
    const int start = last_word_start(lines[from]);
    const std::u32string word(lines[from].trimmed().substr(start));
    const int length = static_cast<int>(word.size());
    make_room(from + 1, std::min(length + with_blank, editor_columns));
    lines[from + 1].text.replace(0, length, word);
    lines[from].text.replace(start, length, length, U' ');
}

void text_buffer::make_room(int at, int width) {
    while (lines[at].length() + width > editor_columns) {
        if (lines[at].hard_end || at + 1 == size()) continue_paragraph(at);
        wrap_word(at, true);
    }
    lines[at].text.insert(0, width, U' ').resize(editor_columns);
}

bool text_buffer::ins_a_space() {
    while (lines[row].length() == editor_columns) {
        if (lines[row].is_one_word()) return false;
        const int start = last_word_start(lines[row]);
        const bool cursor_follows = col >= start;
        if (lines[row].hard_end || row + 1 == size() ||
            (cursor_follows && (!is_indented(lines[row + 1]) || lines[row + 1].hard_end)))
            continue_paragraph(row);
        wrap_word(row, true);
        if (cursor_follows) {
            row++;
            col -= start;
        }
    }
    lines[row].text.insert(col, 1, U' ').resize(editor_columns);
    return true;
}

// East Asian texts have no blanks to break at: a full line of one gives its last letters to the next.
void text_buffer::make_room_in_word(int at, int from, int width) {
    const bool is_wide = width > 1 || lines[at].text.find(no_bytes) != std::u32string::npos;
    while (is_wide && from < lines[at].length() && lines[at].length() + width > editor_columns &&
           lines[at].is_one_word()) {
        if (lines[at].hard_end || at + 1 == size()) continue_paragraph(at);
        const int end = lines[at].length(), start = lines[at].text[end - 1] == no_bytes ? end - 2 : end - 1;
        const std::u32string letter = lines[at].text.substr(start, end - start);
        make_room_in_word(at + 1, 0, end - start);
        make_room(at + 1, end - start);
        lines[at + 1].text.replace(0, letter.size(), letter);
        lines[at].text.replace(start, letter.size(), letter.size(), U' ');
    }
}

// The word that is being typed has crossed the margin: its beginning comes down to the cursor's line.
void text_buffer::follow_word_down() {
    const mail_screen_line& above = lines[row - 1];
    if (above.length() < last_column || above.is_one_word())
        return;  // a wide letter leaves the last one free
    col = above.length() - last_word_start(above);
    if (insert_mode && !is_indented(lines[row])) continue_paragraph(row - 1);
    wrap_word(row - 1, false);
}

// The paragraph goes on in a line of its own, not in the next paragraph.
void text_buffer::go_on_below() {
    if (row + 1 == size() || (insert_mode && (lines[row].hard_end || lines[row + 1].is_gap())))
        continue_paragraph(row);
    col = 0;
    down();
}

bool text_buffer::put(column_letter letter, bool continues_word) {
    if (col == 0 && row > 0 && continues_word) {
        if (letter == U' ') return true;  // the line end stands for it
        follow_word_down();
    }
    if (insert_mode && !ins_a_space()) return false;
    std::u32string& text = lines[row].text;
    text[col] = letter;
    if (col < last_column && text[col + 1] == no_bytes)
        text[col + 1] = U' ';  // half of a wide letter is gone
    if (++col == editor_columns) go_on_below();
    return true;
}

// A mark that combines with the letter before the cursor shares its column.
bool text_buffer::join_mark(std::string_view mark) {
    if (columns_of_letter(first_data_letter(mark).code) > 0 || (col == 0 && row == 0)) return false;
    std::u32string& text = lines[col > 0 ? row : row - 1].text;
    int at = col > 0 ? col - 1 : last_column;
    if (col == 0 && text[at] == U' ') return false;  // a new paragraph begins here
    if (text[at] == no_bytes) at--;
    std::string joined;
    append_letter(joined, text[at]);
    const std::u32string letters = letters_of(joined.append(mark));
    const bool is_wide = letters.size() == 2 && letters[1] == no_bytes;
    if (letters.size() != 1 && !is_wide) return false;  // a column holds four bytes
    text[at] = letters[0];
    return true;
}

bool text_buffer::type(std::string_view letter, bool continues_word) {
    if (join_mark(letter)) return true;
    const std::u32string columns = letters_of(letter);
    const int width = static_cast<int>(columns.size());
    if (insert_mode) make_room_in_word(row, col, width);
    if (width > 1 && col == last_column) {
        go_on_below();
        if (insert_mode) make_room_in_word(row, col, width);
    }
    bool had_room = true;
    for (const column_letter column : columns) {
        had_room = put(column, continues_word) && had_room;
        continues_word = true;
    }
    return had_room;
}

void text_buffer::enter() {
    if (insert_mode) {
        continue_paragraph(row);
        const int rest = editor_columns - col;
        lines[row + 1].text.replace(0, rest, lines[row].text, col);
        lines[row].text.replace(col, rest, rest, U' ');
    }
    lines[row].hard_end = true;
    col = 0;
    down();
}

void text_buffer::close_up() {
    std::u32string& text = lines[row].text;
    text.erase(col, col < last_column && text[col + 1] == no_bytes ? 2 : 1).resize(editor_columns, U' ');
}

void text_buffer::backspace() {
    if (left()) close_up();
}

void text_buffer::delete_character() {
    if (lines[row].is_blank()) {
        lines.erase(lines.begin() + row);
        if (lines.empty()) insert_line(0);
        row = std::min(row, size() - 1);
        return;
    }
    if (col >= lines[row].length() && row + 1 < size() && !lines[row + 1].is_blank())
        lines[row].hard_end = false;  // joins the next paragraph to this one
    close_up();
    pull_words_up(row);
}

// Each line of the paragraph takes the first word of the next, for as long as that fits.
void text_buffer::pull_words_up(int at) {
    for (; at + 1 < size() && !lines[at].hard_end; at++) {
        mail_screen_line &line = lines[at], &next = lines[at + 1];
        if (next.is_blank()) return;
        const std::size_t start = next.text.find_first_not_of(U' ');
        const std::size_t end = std::min(next.text.find(U' ', start), next.text.size());
        const std::size_t place = line.is_blank() ? 0 : line.length() + 1;
        if (place + end - start > editor_columns) return;
        line.text.replace(place, end - start, next.text, start, end - start);
        next.text.erase(0, next.text.find_first_not_of(U' ', end)).resize(editor_columns, U' ');
        if (insert_mode && next.is_gap()) {
            line.hard_end = true;
            lines.erase(lines.begin() + at + 1);
        }
    }
}

void text_buffer::leave_second_column() {
    if (col > 0 && lines[row].text[col] == no_bytes) col--;
}

void text_buffer::right() {
    const bool is_wide = col < last_column && lines[row].text[col + 1] == no_bytes;
    col += is_wide ? 2 : 1;
    if (col < editor_columns) return;
    col = 0;
    down();
}

bool text_buffer::left() {
    if (col == 0 && !up()) return false;
    col = col == 0 ? last_column : col - 1;
    leave_second_column();
    return true;
}

void text_buffer::down() {
    if (++row == size()) insert_line(row);
    leave_second_column();
}

bool text_buffer::up() {
    if (row == 0) return false;
    row--;
    leave_second_column();
    return true;
}

void text_buffer::move_rows(int count) {
    row = std::clamp(row + count, 0, size() - 1);
    leave_second_column();
}
