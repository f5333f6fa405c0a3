// Editing input fields of several lines: a block of word-wrapped text that scrolls inside the field.
#include <algorithm>
#include <utility>

#include "curses/keyboard.h"
#include "display/character/character.h"
#include "display/process/notices.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"

namespace {

struct text_line {
    std::size_t start, length;
};

}  // namespace

// Cuts a text into lines of at most width - 1 columns: at newlines, else before the last blank that fits;
// a word that is longer than a line is cut where the line ends. What ends a line (newline or blank) isn't
// shown.
static std::vector<text_line> wrap(std::string_view text, int width) {
    std::vector<text_line> lines;
    std::size_t longest = static_cast<std::size_t>(std::max(width - 1, 1));
    std::size_t start = 0;
    while (start < text.size()) {
        std::size_t newline = std::min(text.find('\n', start), text.size());
        std::size_t length = newline - start, next = newline + 1;
        const std::size_t fitting = text_in_columns(text.substr(start, length), longest).size();
        if (length > fitting) {
            std::size_t blank = text.rfind(' ', start + fitting);
            bool has_blank = blank != std::string_view::npos && blank > start;
            length = has_blank ? blank - start : std::max<std::size_t>(fitting, 1);
            next = start + length + (has_blank ? 1 : 0);
        }
        lines.push_back({start, length});
        start = next;
    }
    // Behind a blank or newline that ends a line, the text goes on in the next one.
    if (!lines.empty() && lines.back().start + lines.back().length < text.size())
        lines.push_back({text.size(), 0});
    return lines;
}

// The view of a text in its field, from the first visible line on.
static void draw_lines(const di_field* field, std::string_view text, std::size_t first, cell attributes,
                       bool secret) {
    auto lines = wrap(text, field->width);
    for (std::size_t row = 0; row < field->height; row++) {
        std::string shown;
        if (first + row < lines.size()) {
            text_line line = lines[first + row];
            shown =
                secret ? std::string(line.length, '*') : std::string(text.substr(line.start, line.length));
        }
        std::ranges::replace(shown, '\t', ' ');
        draw_field_line(field->window->body, static_cast<int>(field->row + row), shown_col(field),
                        shown_width(field), shown, attributes);
    }
}

namespace {

struct text_editor {
    const di_field* field;
    std::string text;
    std::size_t maximum;
    std::vector<text_line> lines{};
    int first = 0, row = 0, col = 0;  // first visible line; the cursor in the field
    bool inserting = true;
    std::string replaced{};  // by the letter typed last
    typed_bytes typed{};

    int height() const { return field->height; }
    int line_count() const { return static_cast<int>(lines.size()); }
    int line() const { return first + row; }
    int length_of(int number) const {
        return number < line_count() ? static_cast<int>(lines[static_cast<std::size_t>(number)].length) : 0;
    }
    std::size_t cursor() const {
        return line() < line_count()
                   ? lines[static_cast<std::size_t>(line())].start + static_cast<std::size_t>(col)
                   : text.size();
    }

    std::string_view before_cursor() const {  // on its line
        const auto length = static_cast<std::size_t>(col);
        return std::string_view(text).substr(cursor() - length, length);
    }

    bool starts_letter(std::size_t at) const { return !continues_character(text[at]); }
    // The marks that combine with a letter belong to its character.
    bool starts_character(std::size_t at) const {
        return starts_letter(at) &&
               columns_of_letter(first_data_letter(std::string_view(text).substr(at)).code) != 0;
    }
    // The rest of the character that starts before this place.
    std::size_t character_end(std::size_t at) const {
        while (at < text.size() && !starts_character(at)) at++;
        return at;
    }
    std::size_t character_before(std::size_t at) const {
        while (--at > 0 && !starts_character(at)) {
        }
        return at;
    }

    void layout() { lines = wrap(text, field->width); }

    // Puts the cursor on a line, scrolling as far as needed.
    void go_to_line(int number) {
        number = std::clamp(number, 0, std::max(line_count() - 1, 0));
        first = std::clamp(first, number - height() + 1, number);
        row = number - first;
        keep_column();
    }

    // On its line, and at the start of a character.
    void keep_column() {
        col = std::clamp(col, 0, length_of(line()));
        while (col > 0 && cursor() < text.size() && !starts_character(cursor())) col--;
    }

    // Puts the cursor at a place in the text. One that a wrap hides counts to the line before it.
    void go_to_offset(std::size_t offset) {
        layout();
        int number = 0;
        while (number + 1 < line_count() && lines[static_cast<std::size_t>(number + 1)].start <= offset)
            number++;
        col = lines.empty() ? 0 : static_cast<int>(offset - lines[static_cast<std::size_t>(number)].start);
        go_to_line(number);
    }

    void draw() const {
        draw_lines(field, text, static_cast<std::size_t>(first), editing_attributes(), current_input.no_echo);
    }

    int read_key() {
        WINDOW* body = field->window->body;
        current_input.row = std::min(field->row + row, body->lines - 1);
        current_input.col = std::min(shown_col(field) + text_columns(before_cursor()), body->cols - 1);
        wmove(body, current_input.row, current_input.col);
        wrefresh(body);
        const scoped_value in_entry(di_in_entry, true);
        return get_a_chr();
    }

    void right() {
        if (col < length_of(line())) {
            col += static_cast<int>(character_end(cursor() + 1) - cursor());
        } else if (line() + 1 < line_count()) {
            col = 0;
            go_to_line(line() + 1);
        } else {
            disp_beep();
        }
    }

    void left() {
        if (col > 0) {
            col--;
            keep_column();
        } else if (line() > 0) {
            col = field->width;
            go_to_line(line() - 1);
        } else {
            disp_beep();
        }
    }

    void vertical(int by) {
        bool possible = line() + by >= 0 && line() + by < line_count();
        if (!possible) return disp_beep();
        go_to_line(line() + by);
    }

    void page_down() {
        int remaining = line_count() - first;
        if (remaining <= 1) return disp_beep();
        first += std::min(height(), remaining - 1);
        keep_cursor_in_view();
    }

    void page_up() {
        first -= height();
        if (first < 0) first = row = 0;
        keep_cursor_in_view();
    }

    void keep_cursor_in_view() {
        row = std::clamp(row, 0, std::max(line_count() - 1 - first, 0));
        keep_column();
    }

    void click() {
        int clicked_row = x_mouse_row - field->window->row - field->row;
        int clicked_col = x_mouse_col - field->window->col - shown_col(field);
        if (clicked_row < 0 || clicked_row >= height() || clicked_col < 0 || clicked_col >= field->width)
            return;
        row = clicked_row;
        col = 0;
        keep_cursor_in_view();
        const auto length = static_cast<std::size_t>(length_of(line()));
        col = static_cast<int>(text_in_columns(std::string_view(text).substr(cursor(), length),
                                               static_cast<std::size_t>(clicked_col))
                                   .size());
    }

    void insert(char character) {
        if (!typed.fit(character, text.size(), maximum)) return;
        std::size_t at = cursor();
        text.insert(at, 1, character);
        go_to_offset(at + 1);
    }

    void type(char character) {
        std::size_t at = cursor(), size = text.size();
        insert(character);
        if (inserting || text.size() == size) return;
        forget_last_letter();  // with an accent it would take the next one's place, too
        const std::size_t next = at + 1;
        if (starts_letter(at)) {
            replaced = next < text.size() ? text.substr(next, character_end(next + 1) - next) : "";
            text.erase(next, replaced.size());
        } else {
            // Nothing gives way to an accent of the letter before it. Only its last byte tells one from a
            // letter.
            while (!starts_letter(at)) at--;
            if (!starts_character(at)) text.insert(next, std::exchange(replaced, {}));
        }
        go_to_offset(next);
    }

    void delete_character() {
        std::size_t at = cursor();
        if (at + 1 > maximum) return disp_beep();
        if (text.empty()) return;
        if (at >= text.size()) at = character_before(text.size());
        text.erase(at, character_end(at + 1) - at);
        go_to_offset(at);
    }

    void backspace() {
        std::size_t at = cursor();
        if (at == 0) return disp_beep();
        std::size_t start = character_before(at);
        text.erase(start, at - start);
        go_to_offset(start);
    }

    int length() const { return static_cast<int>(text.size()); }
    int run();
};

}  // namespace

int text_editor::run() {
    layout();
    for (;;) {
        draw();
        int key = read_key();
        typed.heed(key);
        switch (key) {
            case di_key_right:
            case di_key_copy: right(); break;
            case di_key_left: left(); break;
            case di_key_down: vertical(1); break;
            case di_key_up: vertical(-1); break;
            case di_key_finish: page_down(); break;
            case di_key_previous: page_up(); break;
            case di_key_mouse_moved:
            case di_key_mouse_select: click(); break;
            case di_key_enter: insert('\n'); break;
            case di_key_insert: inserting = !inserting; break;
            case di_key_delete: delete_character(); break;
            case di_key_backspace: backspace(); break;
            case di_key_clear_rest: break;
            case di_key_cancel:
                if (must_backout) return key;
                [[fallthrough]];
            case di_key_accept_rest: return length();
            default:
                if (key < 0) {
                    if (msgflag) clrmsg();
                    return key;
                }
                type(static_cast<char>(key));
                if (!return_when_full || text.size() < maximum) break;
                draw();
                wrefresh(field->window->body);
                return length();
        }
    }
}

void draw_text_field(const di_field* field, std::string_view text) {
    draw_lines(field, text, 0, map_curses_attr(field->flags, field->type),
               (field->flags & di_fld_no_echo) != 0);
}

int edit_text_field(di_field* field, std::span<char> buffer, int length) {
    if (!field->window->body) return di_key_cancel;
    if (_batched) must_backout = 1;
    std::size_t maximum = std::min<std::size_t>(std::max(length, 0), buffer.empty() ? 0 : buffer.size() - 1);
    bool no_echo = field->flags & di_fld_no_echo;
    input_place before =
        std::exchange(current_input, {field->window->body, field->row, shown_col(field), no_echo});
    std::int16_t tab_before = can_tab;
    if (!can_tab) can_tab = -1;

    text_editor editor{
        .field = field, .text = std::string(whole_characters(field->text, maximum)), .maximum = maximum};
    forget_last_letter();
    int result = editor.run();
    if (!buffer.empty()) *std::ranges::copy(editor.text, buffer.begin()).out = '\0';
    can_tab = tab_before;
    current_input = before;

    if (no_echo) {
        field->text.clear();
    } else if (result >= 0) {
        field->text = editor.text;
    }
    draw_text_field(field, field->text);
    wrefresh(field->window->body);
    return result;
}
