// Editing a field of one line on a character terminal.
#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "curses/extras.h"
#include "curses/keyboard.h"
#include "curses/x11/x11.h"
#include "display/character/character.h"
#include "display/internal.h"
#include "display/process/notices.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/text.h"

bool mouse_ends_entry;
di_entry_origin di_entered;

constexpr int longest_entry = 1023;

static int tab_width(int column) {
    return 8 - column % 8;
}

// What a text looks like: tabs take several columns, and other control characters a blank.
static std::string shown_form(std::string_view text) {
    std::string shown;
    for (const char character : text)
        if (character == '\t')
            shown.append(static_cast<std::size_t>(tab_width(static_cast<int>(shown.size()))), ' ');
        else
            shown += static_cast<unsigned char>(character) < ' ' ? ' ' : character;
    return shown;
}

namespace {

// The entry so far is what stands before the cursor; what the field held to the right of it stays visible and
// can be taken over. A text that is longer than its place moves to the left under the cursor.
struct line_editor {
    WINDOW* window;
    int row, start, width, maximum;  // in bytes
    int most_columns = maximum;
    std::string old;  // what stands there at first
    std::string text{}, rest = old;
    std::size_t untouched = old.size();  // so much of the end of `rest` is as it was
    std::vector<bool> copied{};          // which bytes of the text were taken over
    int inserting = 0;  // 0 overwrite, 1 insert, above 1 that many less one characters overwrite first
    // As it was before the last letter was typed.
    struct {
        std::size_t typed = 0;  // so much of the text
        std::string rest{};
        std::size_t untouched = 0;
        int inserting = 0;
    } before{};
    typed_bytes typed{};
    std::string past_end{};       // typed when the text was full, and not corrected since
    int patience = temp_timeout;  // for each key

    bool is_full() const { return static_cast<int>(text.size()) >= maximum || !has_columns(1); }
    bool has_columns(int count) const { return text_columns(text) + count <= most_columns; }
    bool has_column_for(char first_byte) const {
        const bool is_wide = _multi_byte_data == 'M' && static_cast<unsigned char>(first_byte) >= 0xE3;
        return has_columns(is_wide ? 2 : 1);  // few letters that begin so are narrow
    }

    // Puts the part around the cursor in the field's place; gives the cursor's column.
    int draw() const {
        if (current_input.no_echo) return start;
        std::vector<cell> shown = cells_of(shown_form(text));
        const int cursor = static_cast<int>(shown.size());
        std::ranges::copy(cells_of(shown_form(rest)), std::back_inserter(shown));
        const int first = std::max(cursor - width + (std::min(maximum, most_columns) > width), 0);
        shown.erase(shown.begin(), shown.begin() + first);
        shown.resize(static_cast<std::size_t>(width), BLANK);
        for (int i = 0; i < width; i++) put(start + i, shown[static_cast<std::size_t>(i)]);
        return std::min(start + cursor - first, window->cols - 1);
    }
    void show_old() {
        text.clear();
        rest = old;
        draw();
    }
    void put(int col, cell character) const {
        if (shown_at(window, row, col) == character) return;
        put_cell(window, row, col, (window->line[row][col] & A_ATTRIBUTES) | character);
    }
    // Without underlining, a terminal shows blanks of a field as underscores.
    static cell shown_at(const WINDOW* window, int row, int col) {
        const cell character = window->line[row][col] & ~A_ATTRIBUTES;
        return character == '_' && !(_avail_attrs & A_UNDERLINE) ? BLANK : character;
    }

    int read_key() {
        current_input.col = draw();
        wmove(window, row, current_input.col);
        wrefresh(window);
        temp_timeout = patience;
        const scoped_value in_entry(di_in_entry, !text.empty());
        return get_a_chr();
    }

    std::string next_character() const { return rest.empty() ? " " : std::string(first_character(rest)); }
    void drop_next() {
        if (rest.empty()) return;
        rest.erase(0, next_character().size());
        untouched = std::min(untouched, rest.size());
    }

    bool rest_is_blank() const { return rest.find_first_not_of(' ') == std::string::npos; }
    void clear_rest() {
        rest.clear();
        untouched = 0;
    }

    // False, and told, when that is longer than the field.
    bool take_rest() {
        const std::string whole(without_trailing_blanks(text + rest));
        const std::size_t size = whole.size();
        if (static_cast<int>(size) > maximum || text_columns(whole) > most_columns) {
            dispmsg("The rest is too long for this field: Delete takes letters out");
            return false;
        }
        text += rest;
        copied.resize(text.size() - untouched, false);
        copied.resize(text.size(), true);
        text.resize(size);
        copied.resize(size);
        clear_rest();
        return true;
    }

    // An entry ends at the cursor. But whoever has copied all in sight doesn't mean to drop what isn't, such
    // as a wide letter of which only half would fit. False when the field has no room for that.
    bool end_entry() {
        const bool all_in_sight_is_copied =
            !text.empty() && copied.back() &&
            text_columns(shown_form(text)) + text_columns(next_character()) > width;
        return !all_in_sight_is_copied || is_full() || rest_is_blank() || take_rest();
    }

    std::size_t last_character() const {
        std::size_t last = 0;
        for (std::size_t at = 0; at < text.size(); at += character_bytes(std::string_view(text).substr(at)))
            last = at;
        return last;
    }
    void backspace() {
        past_end.clear();
        if (text.empty()) return disp_beep();
        if (inserting) inserting++;
        text.resize(last_character() + 1);
        const std::size_t shown = shown_form(text).size();
        text.pop_back();
        copied.resize(text.size());
        rest.insert(0, shown - shown_form(text).size(), ' ');
    }

    // Nothing gives way to an accent of the letter before it. Only its last byte tells one from a letter.
    void keep_behind_accent() {
        if (last_character() >= before.typed) return;
        rest = before.rest;
        untouched = before.untouched;
        inserting = before.inserting;
    }

    // False when the text is full.
    bool type(char character, bool is_copy = false) {
        const auto room = static_cast<std::size_t>(maximum);
        if (!typed.fit(character, has_column_for(character) ? text.size() : room, room)) return false;
        const std::size_t shown = shown_form(text).size();
        text += character;
        copied.push_back(is_copy);
        if (continues_character(character)) {
            keep_behind_accent();
            return true;
        }
        before = {text.size() - 1, rest, untouched, inserting};
        if (inserting == 1) return true;
        if (inserting > 1) inserting--;
        for (std::size_t i = shown; i < shown_form(text).size(); i++) drop_next();
        return true;
    }

    bool type_key(char character) {
        const std::string pasted = is_full() ? x_drop_paste() : "";  // the beep would drop it
        if (type(character)) return true;
        past_end += character + pasted;
        return false;
    }
    bool copy_next() {
        const bool takes_over = inserting != 1;  // else the character stands there twice
        bool taken = true;
        for (const char byte : next_character()) taken = type(byte, takes_over);
        return taken;
    }

    int accept() {
        const auto typed_last = std::ranges::find(copied.rbegin(), copied.rend(), false);
        const auto differs = std::ranges::mismatch(text.rbegin(), text.rend(), old.rbegin(), old.rend()).in1;
        const auto taken = std::min(typed_last - copied.rbegin(), differs - text.rbegin());
        di_entered = {.past_end = std::move(past_end),
                      .unchanged = typed_last == copied.rend() && without_trailing_blanks(text) == old,
                      .taken = rest_is_blank() ? static_cast<std::size_t>(taken) : 0};
        return static_cast<int>(text.size());
    }
    int run(bool mandatory);
};

}  // namespace

int line_editor::run(bool mandatory) {
    for (;;) {
        int key = read_key();
        const bool finishes = key == di_key_finish && !text.empty();
        if (finishes || (key == di_key_mouse_moved && mouse_ends_entry && !text.empty())) {
            if (!end_entry()) continue;
            if (finishes) have_pending_key = 1;  // the next input call reports it
            return accept();
        }
        if (key < 0) {
            if (msgflag) clrmsg();
            return key;
        }
        typed.heed(key);
        switch (key) {
            case di_key_enter:
                if (text.empty() && mandatory)
                    message_str("Data Mandatory");
                else if (end_entry())
                    return accept();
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
                if (take_rest()) return accept();
                break;
            case di_key_backspace: backspace(); break;
            default:
                if (!(key == di_key_copy ? copy_next() : type_key(static_cast<char>(key)))) break;
                if (!return_when_full || !is_full()) break;
                draw();
                wrefresh(window);
                return accept();
        }
    }
}

// The length of what the typed text replaces: as many characters as it has.
static std::size_t replaced_length(std::string_view old, std::string_view typed) {
    std::size_t length = 0;
    for (; !typed.empty() && length < old.size(); typed.remove_prefix(character_bytes(typed)))
        length += character_bytes(old.substr(length));
    return length;
}

cell editing_attributes() {
    return _draw_data_borders ? A_UNDERLINE | A_DATA_AREA | A_ALTCHARSET : A_UNDERLINE;
}

// Lets the user edit what stands at the start of the line.
static int edit_line(line_editor& editor, std::span<char> buffer, bool mandatory, const key_rules* rules) {
    const scoped_value place(current_input,
                             {editor.window, editor.row, editor.start, current_input.no_echo, rules});
    const scoped_value<std::int16_t> tab(can_tab, can_tab ? can_tab : -1);
    forget_last_letter();
    const int result = editor.run(mandatory);
    if (result > 0) std::copy_n(editor.text.begin(), result, buffer.begin());
    return result;
}

int di_curses_get_input(WINDOW* window, int row, int col, std::span<char> buffer, int width, bool mandatory,
                        const key_rules* rules, std::string_view long_text) {
    if (_batched) must_backout = 1;
    if (row < 0) row = window->cur_row;
    if (col < 0) col = window->cur_col;
    if (row >= window->lines || col >= window->cols) return di_key_cancel;
    const int maximum = static_cast<int>(buffer.size());
    const int most_columns = long_text.empty() ? std::max(width, 0) : maximum;
    width = std::min<int>({width, maximum, window->cols - col});
    std::string shown(long_text);
    if (shown.empty() && !current_input.no_echo)
        for (int i = 0; i < width; i++) append_character(shown, line_editor::shown_at(window, row, col + i));
    shown.resize(shown.find_last_not_of(' ') + 1);
    line_editor editor{.window = window,
                       .row = row,
                       .start = col,
                       .width = width,
                       .maximum = maximum,
                       .most_columns = most_columns,
                       .old = shown};
    const int result = edit_line(editor, buffer, mandatory, rules);
    if (result <= 0 && !long_text.empty()) editor.show_old();  // which may have moved
    return result;
}

int di_curses_input(di_field* field, std::span<char> buffer, int length, int flags) {
    WINDOW* body = field->window->body;
    if (!body) return di_key_cancel;
    if (!is_in_sight(field->window, field->row, shown_col(field))) {
        // Without a word this would look as if the user had cancelled.
        message("Input field at %d,%d is outside its window of %d rows and %d columns", field->row + 1,
                field->col + 1, int{body->lines}, int{body->cols});
        return di_key_cancel;
    }
    if (field->height > 1) return edit_text_field(field, buffer, length);
    if (_batched) must_backout = 1;
    if (!field->help.empty()) info_str(field->help);
    const bool no_echo = field->flags & di_fld_no_echo;
    constexpr int longest_letter = 4;
    const bool by_columns = flags & di_in_by_columns;
    const int maximum = std::clamp(by_columns ? length * longest_letter : length, 0,
                                   std::min(longest_entry, static_cast<int>(buffer.size())));
    std::string text =
        no_echo ? "" : std::string(whole_characters(field->text, static_cast<std::size_t>(maximum)));
    draw_field_line(body, field->row, shown_col(field), shown_width(field), text, editing_attributes());
    line_editor editor{.window = body,
                       .row = field->row,
                       .start = shown_col(field),
                       .width = shown_width(field),
                       .maximum = maximum,
                       .most_columns = by_columns ? length : maximum,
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
