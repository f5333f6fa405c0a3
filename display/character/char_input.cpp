// Editing a field of one line on a character terminal.
#include <algorithm>
#include <utility>

#include "curses/extras.h"
#include "curses/x11/x11.h"
#include "display/character/character.h"
#include "display/internal.h"
#include "lib/program_hooks.h"
#include "lib/text.h"

bool mouse_ends_entry;
di_entry_origin di_entered;

namespace {

constexpr int longest_entry = 1023;

int tab_width(int column) {
    return 8 - column % 8;
}

// What a text looks like: tabs take several columns, and other control characters a blank.
std::string shown_form(std::string_view text) {
    std::string shown;
    for (const char character : text)
        if (character == '\t')
            shown.append(static_cast<std::size_t>(tab_width(static_cast<int>(shown.size()))), ' ');
        else
            shown += static_cast<unsigned char>(character) < ' ' ? ' ' : character;
    return shown;
}

// The entry so far is what stands before the cursor; what the field held to the right of it stays visible and
// can be taken over. A text that is longer than its place moves to the left under the cursor.
struct line_editor {
    WINDOW* window;
    int row, start, width, maximum;
    std::string old;  // what stands there at first
    std::string text{}, rest = old;
    std::size_t untouched = old.size();           // so much of the end of `rest` is as it was
    std::size_t first_typed = std::string::npos;  // in the text: what is before it was copied
    int inserting = 0;  // 0 overwrite, 1 insert, above 1 that many less one characters overwrite first
    typed_bytes typed{};
    std::string past_end{};       // typed when the text was full, and not corrected since
    int patience = temp_timeout;  // for each key

    bool is_full() const { return static_cast<int>(text.size()) >= maximum; }

    // Puts the part around the cursor in the field's place; gives the cursor's column.
    int draw() const {
        if (current_input.no_echo) return start;
        std::string shown = shown_form(text);
        const int cursor = static_cast<int>(shown.size());
        shown += shown_form(rest);
        auto first = static_cast<std::size_t>(std::max(cursor - width + (maximum > width), 0));
        while (first < shown.size() && continues_character(shown[first])) first++;
        std::string view(
            whole_characters(std::string_view(shown).substr(first), static_cast<std::size_t>(width)));
        view.resize(static_cast<std::size_t>(width), ' ');
        for (int i = 0; i < width; i++) put(start + i, view[static_cast<std::size_t>(i)]);
        return std::min(start + cursor - static_cast<int>(first), window->cols - 1);
    }
    void put(int col, char character) const {
        if (shown_at(window, row, col) == character) return;
        const cell attributes = window->line[row][col] & A_ATTRIBUTES;
        put_cell(window, row, col, attributes | static_cast<unsigned char>(character));
    }
    // Without underlining, a terminal shows blanks of a field as underscores.
    static char shown_at(const WINDOW* window, int row, int col) {
        const char character = static_cast<char>(window->line[row][col] & A_CHARTEXT);
        return character == '_' && !(_avail_attrs & A_UNDERLINE) ? ' ' : character;
    }

    int read_key() {
        current_input.col = draw();
        wmove(window, row, current_input.col);
        wrefresh(window);
        temp_timeout = patience;
        return get_a_chr();
    }

    std::string next_character() const {
        std::size_t length = 1;
        while (length < rest.size() && continues_character(rest[length])) length++;
        return rest.empty() ? " " : rest.substr(0, length);
    }
    void drop_next() {
        if (rest.empty()) return;
        rest.erase(0, next_character().size());
        untouched = std::min(untouched, rest.size());
    }

    void clear_rest() {
        rest.clear();
        untouched = 0;
    }

    // False when that is longer than the field.
    bool take_rest() {
        const std::size_t size = (text + rest).find_last_not_of(' ') + 1;
        if (static_cast<int>(size) > maximum) {
            disp_beep();
            return false;
        }
        text = (text + rest).substr(0, size);
        return true;
    }

    void backspace() {
        past_end.clear();
        if (text.empty()) return disp_beep();
        if (inserting) inserting++;
        while (text.size() > 1 && continues_character(text.back())) text.pop_back();
        const std::size_t before = shown_form(text).size();
        text.pop_back();
        rest.insert(0, before - shown_form(text).size(), ' ');
        if (first_typed >= text.size()) first_typed = std::string::npos;
    }

    // False when the text is full.
    bool type(char character) {
        if (!typed.fit(character, text.size(), static_cast<std::size_t>(maximum))) return false;
        const std::size_t before = shown_form(text).size();
        text += character;
        if (inserting == 1 || continues_character(character)) return true;
        if (inserting > 1) inserting--;
        for (std::size_t i = before; i < shown_form(text).size(); i++) drop_next();
        return true;
    }

    bool type_key(char character) {
        // The beep would drop what else is pasted.
        if (is_full()) past_end += character + x_drop_paste();
        if (!type(character)) return false;
        first_typed = std::min(first_typed, text.size() - 1);
        return true;
    }
    bool copy_next() {
        bool taken = true;
        for (const char byte : next_character()) taken = type(byte);
        return taken;
    }

    int accept(std::size_t taken) {
        di_entered = {.past_end = std::move(past_end),
                      .unchanged = first_typed == std::string::npos && without_trailing_blanks(text) == old,
                      .taken = std::min(taken, text.size())};
        return static_cast<int>(text.size());
    }
    int run(bool mandatory);
};

int line_editor::run(bool mandatory) {
    for (;;) {
        int key = read_key();
        if (key == di_key_finish && !text.empty()) {
            have_pending_key = 1;  // the next input call reports it
            return accept(0);
        }
        if (key == di_key_mouse_moved && mouse_ends_entry && !text.empty()) return accept(0);
        if (key < 0) {
            if (msgflag) clrmsg();
            return key;
        }
        switch (key) {
            case di_key_enter:
                if (!text.empty() || !mandatory) return accept(0);
                message_str("Data Mandatory");
                break;
            case di_key_insert: inserting = inserting == 0; break;
            case di_key_delete:
                if (is_full())
                    disp_beep();
                else
                    drop_next();
                break;
            case di_key_clear_rest: clear_rest(); break;
            case di_key_accept_rest:
                if (take_rest()) return accept(untouched);
                break;
            case di_key_backspace: backspace(); break;
            default:
                if (!(key == di_key_copy ? copy_next() : type_key(static_cast<char>(key)))) break;
                if (!return_when_full || !is_full()) break;
                draw();
                wrefresh(window);
                return accept(0);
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

// Lets the user edit what stands at the start of the line.
static int edit_line(line_editor& editor, std::span<char> buffer, bool mandatory, const key_rules* rules) {
    const scoped_value place(current_input,
                             {editor.window, editor.row, editor.start, current_input.no_echo, rules});
    const scoped_value<std::int16_t> tab(can_tab, can_tab ? can_tab : -1);
    const int result = editor.run(mandatory);
    if (result > 0) std::copy_n(editor.text.begin(), result, buffer.begin());
    return result;
}

int di_curses_get_input(WINDOW* window, int row, int col, std::span<char> buffer, int maximum, bool mandatory,
                        const key_rules* rules) {
    if (_batched) must_backout = 1;
    if (row < 0) row = window->cur_row;
    if (col < 0) col = window->cur_col;
    if (row >= window->lines || col >= window->cols) return di_key_cancel;
    maximum = std::clamp(maximum, 0, std::min(longest_entry, static_cast<int>(buffer.size())));
    const int width = std::min<int>(maximum, window->cols - col);
    std::string shown;
    if (!current_input.no_echo)
        for (int i = 0; i < width; i++) shown += line_editor::shown_at(window, row, col + i);
    shown.resize(shown.find_last_not_of(' ') + 1);
    line_editor editor{
        .window = window, .row = row, .start = col, .width = width, .maximum = maximum, .old = shown};
    return edit_line(editor, buffer, mandatory, rules);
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
    if (_batched) must_backout = 1;
    if (!field->help.empty()) info_str(field->help);
    const bool no_echo = field->flags & di_fld_no_echo;
    const int maximum = std::clamp(length, 0, std::min(longest_entry, static_cast<int>(buffer.size())));
    std::string text =
        no_echo ? "" : std::string(whole_characters(field->text, static_cast<std::size_t>(maximum)));
    draw_field_line(body, field->row, shown_col(field), shown_width(field), text, editing_attributes());
    line_editor editor{.window = body,
                       .row = field->row,
                       .start = shown_col(field),
                       .width = shown_width(field),
                       .maximum = maximum,
                       .old = text};
    const scoped_value secret(current_input.no_echo, no_echo);
    const int result = edit_line(editor, buffer, false, nullptr);

    if (result > 0) {
        text.replace(0, replaced_length(text, editor.text), editor.text);
        text = whole_characters(text, static_cast<std::size_t>(maximum));
    }
    std::copy(text.begin(), text.end(), buffer.begin());
    if (text.size() < buffer.size()) buffer[text.size()] = '\0';
    if (no_echo)
        field->text.clear();
    else if (result > 0)
        field->text = text;
    draw_field_line(body, field->row, shown_col(field), shown_width(field), field->text,
                    map_curses_attr(field->flags, field->type));
    wrefresh(body);
    clrmsg();
    return result;
}
