// Editing a field of one line on a character terminal.
#include <algorithm>
#include <utility>

#include "curses/extras.h"
#include "curses/x11/x11.h"
#include "display/character/character.h"
#include "display/internal.h"
#include "lib/program_hooks.h"

bool mouse_ends_entry;
std::string typed_past_end;

namespace {

constexpr int longest_entry = 299;

// The entry so far is what stands before the cursor; what the field showed to the right of it stays visible
// and can be taken over.
struct line_editor {
    WINDOW* window;
    int row, start, maximum;
    std::string text{};
    int shown = 0;      // columns that the text takes: tabs take several
    int inserting = 0;  // 0 overwrite, 1 insert, above 1 that many less one characters overwrite first
    typed_bytes typed{};
    std::string past_end{};  // typed when the text was full, and not corrected since

    int cursor() const { return std::min(start + shown, window->cols - 1); }
    int end() const { return std::min<int>(start + maximum, window->cols); }  // behind the field
    cell& at(int col) const { return window->line[row][col]; }
    void put(int col, char character) const {
        put_cell(window, row, col, (at(col) & A_ATTRIBUTES) | static_cast<unsigned char>(character));
    }
    // Without underlining, a terminal shows blanks of a field as underscores.
    char shown_at(int col) const {
        char character = static_cast<char>(at(col) & A_CHARTEXT);
        return character == '_' && !(_avail_attrs & A_UNDERLINE) ? ' ' : character;
    }

    int read_key() {
        current_input.col = cursor();
        wmove(window, row, cursor());
        wrefresh(window);
        return get_a_chr();
    }

    // The rest of the field moves to the left over a cell, or to the right to make room for one.
    void close_cell(int col) {
        for (; col < end() - 1; col++) put_cell(window, row, col, at(col + 1));
        put(end() - 1, ' ');
    }
    void open_cell(int col) {
        for (int last = end() - 1; last > col; last--) put_cell(window, row, last, at(last - 1));
    }
    // The other cells of a character that begins before this one.
    void close_character(int col) {
        while (col < end() && continues_character(static_cast<char>(at(col)))) close_cell(col);
    }

    void delete_character() {
        if (static_cast<int>(text.size()) >= maximum) return disp_beep();
        close_cell(cursor());
        close_character(cursor());
    }

    void clear_rest() {
        for (int col = cursor(); col < end(); col++) put(col, ' ');
    }

    void take_rest() {
        for (int col = cursor(); col < end() && static_cast<int>(text.size()) < maximum; col++)
            text += shown_at(col);
        text = whole_characters(text, text.find_last_not_of(' ') + 1);
    }

    int tab_width(int column) const { return 8 - column % 8; }

    // Columns that the text takes before its last character.
    int shown_without_last() const {
        int column = 0;
        for (char character : std::string_view(text).substr(0, text.size() - 1))
            column += character == '\t' ? tab_width(column) : 1;
        return column;
    }

    void backspace() {
        past_end.clear();
        if (text.empty()) return disp_beep();
        if (inserting) inserting++;
        int more_cells = 0;
        for (; text.size() > 1 && continues_character(text.back()); text.pop_back()) more_cells++;
        int before = shown_without_last();
        text.pop_back();
        if (current_input.no_echo) return;
        for (int col = start + before; col < std::min(start + shown, end()); col++) put(col, ' ');
        while (more_cells-- > 0) close_cell(start + before);
        shown = before;
    }

    // False when the text is full.
    bool type(char character) {
        if (!typed.fit(character, text.size(), static_cast<std::size_t>(maximum))) return false;
        if (inserting == 1 || continues_character(character)) {
            open_cell(cursor());
        } else {
            if (inserting > 1) inserting--;
            close_character(cursor() + 1);
        }
        text += character;
        if (current_input.no_echo) return true;
        int columns = character == '\t' ? tab_width(shown) : 1;
        bool first = shown == 0;
        for (int i = 0; i < columns && start + shown < end(); i++, shown++)
            put(start + shown,
                character == '\t' || static_cast<unsigned char>(character) < ' ' ? ' ' : character);
        if (first && _draw_data_borders) put_cell(window, row, start, at(start) | A_LEFT_BORDER);
        return true;
    }

    int run(bool mandatory);
};

int line_editor::run(bool mandatory) {
    for (;;) {
        int key = read_key();
        if (key == di_key_finish && !text.empty()) {
            have_pending_key = 1;  // the next input call reports it
            return static_cast<int>(text.size());
        }
        if (key == di_key_mouse_moved && mouse_ends_entry && !text.empty())
            return static_cast<int>(text.size());
        if (key < 0) {
            if (msgflag) clrmsg();
            return key;
        }
        switch (key) {
            case di_key_enter:
                if (!text.empty() || !mandatory) return static_cast<int>(text.size());
                message_str("Data Mandatory");
                break;
            case di_key_insert: inserting = inserting == 0; break;
            case di_key_delete: delete_character(); break;
            case di_key_clear_rest: clear_rest(); break;
            case di_key_accept_rest: take_rest(); return static_cast<int>(text.size());
            case di_key_backspace: backspace(); break;
            default:
                if (key != di_key_copy && static_cast<int>(text.size()) >= maximum)
                    past_end += static_cast<char>(key) + x_drop_paste();  // the beep would drop it
                if (!type(key == di_key_copy ? shown_at(cursor()) : static_cast<char>(key))) break;
                if (!return_when_full || static_cast<int>(text.size()) < maximum) break;
                wrefresh(window);
                return static_cast<int>(text.size());
        }
    }
}

// The length of what the typed text replaces: as many characters as it has.
std::size_t replaced_length(std::string_view old, std::string_view typed) {
    std::size_t length = 0;
    for (char byte : typed) {
        if (continues_character(byte)) continue;
        while (++length < old.size() && continues_character(old[length])) {
        }
    }
    return std::min(length, old.size());
}

}  // namespace

cell editing_attributes() {
    return _draw_data_borders ? A_UNDERLINE | A_DATA_AREA | A_ALTCHARSET : A_UNDERLINE;
}

int di_curses_get_input(WINDOW* window, int row, int col, std::span<char> buffer, int maximum, bool mandatory,
                        const key_rules* rules) {
    if (_batched) must_backout = 1;
    if (row < 0) row = window->cur_row;
    if (col < 0) col = window->cur_col;
    if (row >= window->lines || col >= window->cols) return di_key_cancel;
    maximum = std::clamp(maximum, 0, std::min(longest_entry, static_cast<int>(buffer.size())));
    input_place before = current_input;
    current_input = {window, row, col, current_input.no_echo, rules};
    std::int16_t tab_before = can_tab;
    if (!can_tab) can_tab = -1;

    line_editor editor{.window = window, .row = row, .start = col, .maximum = maximum};
    int result = editor.run(mandatory);
    if (result > 0) std::copy_n(editor.text.begin(), result, buffer.begin());
    typed_past_end = std::move(editor.past_end);
    can_tab = tab_before;
    current_input = before;
    return result;
}

int di_curses_input(di_field* field, std::span<char> buffer, int length) {
    WINDOW* body = field->window->body;
    if (!body) return di_key_cancel;
    if (field->row >= body->lines || shown_col(field) >= body->cols) {
        // Without a word this would look as if the user had cancelled.
        message("Input field at %d,%d is outside its window of %d rows and %d columns", field->row + 1,
                field->col + 1, int{body->lines}, int{body->cols});
        return di_key_cancel;
    }
    if (field->height > 1) return edit_text_field(field, buffer, length);
    if (!field->help.empty()) info_str(field->help);
    bool no_echo_before = std::exchange(current_input.no_echo, (field->flags & di_fld_no_echo) != 0);
    bool no_echo = current_input.no_echo;

    int maximum = std::min({length, shown_width(field), static_cast<int>(buffer.size())});
    std::string text(whole_characters(field->text, static_cast<std::size_t>(std::max(maximum, 0))));
    draw_field_line(body, field->row, shown_col(field), shown_width(field), no_echo ? "" : text,
                    editing_attributes());
    int result = di_curses_get_input(body, field->row, shown_col(field), buffer, maximum, false);
    current_input.no_echo = no_echo_before;

    if (result > 0) {
        std::string_view typed(buffer.data(), static_cast<std::size_t>(result));
        text.replace(0, replaced_length(text, typed), typed);
        text = whole_characters(text, static_cast<std::size_t>(maximum));
    }
    std::copy(text.begin(), text.end(), buffer.begin());
    if (text.size() < buffer.size()) buffer[text.size()] = '\0';
    if (no_echo) {
        field->text.clear();
    } else if (result > 0) {
        di_serv_fld_data(field, text, field->row);
    }
    draw_field_line(body, field->row, shown_col(field), shown_width(field), field->text,
                    map_curses_attr(field->flags, field->type));
    wrefresh(body);
    clrmsg();
    return result;
}
