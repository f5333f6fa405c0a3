// Forms of input fields, described by a caller's table: entered in order, or with free movement
// between the fields.
#include "display/widgets/field_forms.h"

#include <algorithm>

#include "display/character/character.h"
#include "display/internal.h"
#include "display/text_width.h"
#include "display/widgets/dialogs.h"
#include "display/widgets/menu_buttons.h"
#include "display/widgets/moves.h"
#include "lib/site/message_texts.h"
#include "lib/text.h"

// While this is set, `read` gives the enter key without asking the user, so that the remaining
// editable entries are still checked one by one with the values they have. `run` clears it at the
// start, a refusal clears it, and so does the next mandatory entry.
int sc_finished;

static int height_of(const screen_field& entry) {
    return std::max(entry.height, 1);
}

// One line shows no tabs, and no more of a text than the user may type.
static std::string shown_value(const screen_field& entry) {
    if (!entry.value || height_of(entry) > 1) return entry.value ? *entry.value : "";
    std::string text = *entry.value;
    if (entry.input_length > 0) text = whole_characters(text, static_cast<std::size_t>(entry.input_length));
    std::ranges::replace(text, '\t', ' ');
    return strip_trail(text);
}

static bool is_editable(const screen_field& entry) {
    return !entry.enabled || *entry.enabled > 0;
}

// The first call for an entry defines its field, even a hidden one, so that later calls find it by
// its place. After that only a one-line field gets its text again; a taller one keeps what stands
// in it.
static void show_entry(di_window* window, const screen_field& entry) {
    const bool visible = !entry.enabled || *entry.enabled >= 0;
    di_field* field = find_field(window, di_input_field, 0, entry.row, entry.col);
    if (!field) {
        field = define_field(di_input_field, window, 0, 0, height_of(entry), entry.width - 1, entry.row,
                             entry.col);
        if (visible) activate_field(field, shown_value(entry));
    } else if (visible && height_of(entry) == 1) {
        update_field(field, 0, 0, -1, -1, shown_value(entry));
    }
}

void di_show_screen(di_window* window, std::span<screen_field> table) {
    if (!window && !(window = di_get_std_win())) return;
    for (const screen_field& entry : table) show_entry(window, entry);
}

// After an entry was left: one line shows its value again, a taller field gives its text back.
static void settle_entry(di_window* window, const screen_field& entry) {
    // For one line this drops what was typed but not stored, since the caller's value is shown
    // again. The text of a taller field is cut to `input_length`, where 0 would leave nothing.
    if (height_of(entry) == 1) {
        show_entry(window, entry);
    } else if (di_field* field = find_field(window, di_input_field, 0, entry.row, entry.col)) {
        *entry.value = di_get_field_text(field).substr(0, static_cast<std::size_t>(entry.input_length));
    }
}

// --- movement: each gives the entry to go to, the current one when there is no other ---

static int moved_by(int key, std::span<screen_field> table, int current) {
    // The places are collected for each key, because a check or lookup may have changed which
    // entries are editable. The back-tab key is neither up, down nor right, so it goes back in
    // reading order like left.
    std::vector<entry_place> places;
    for (const screen_field& entry : table) places.push_back({entry.row, entry.col, is_editable(entry)});
    if (key == di_key_up || key == di_key_down)
        return next_by_row(places, current, key == di_key_down ? 1 : -1);
    return next_in_reading_order(places, current, key == di_key_right ? 1 : -1);
}

// The mouse is given in screen positions and the entries in window positions. The entry found may
// be one that is not editable; `run` then steps on to the next that is.
static int entry_under_mouse(const di_window& window, std::span<screen_field> table, int current) {
    const int row = x_mouse_row - window.row, col = x_mouse_col - window.col;
    for (int index = 0; index < static_cast<int>(table.size()); index++) {
        const screen_field& entry = table[index];
        if (row >= entry.row && row < entry.row + height_of(entry) && col >= entry.col &&
            col < entry.col + entry.width)
            return index;
    }
    return current;
}

static int previous_editable(std::span<screen_field> table, int current) {
    for (int index = current - 1; index >= 0; index--)
        if (is_editable(table[index])) return index;
    return current;
}

// --- input ---

namespace {

// One pass through a table: `run` repeats `read` and `handle_key` until `current` is behind the
// last entry. What `read` gives is the length of a typed text when positive, otherwise a key.
struct form_input {
    di_window* window;
    std::span<screen_field> table;
    bool entry_mode;
    di_key accept_button = 0;  // none
    int current = 0;
    bool with_help = true;  // off when the same entry is read again
    std::string shown = {}, typed = {};

    int run();
    int read();
    bool is_accept_click(int key) const;
    bool take_text(int length);
    bool validate();
    bool handle_key(int key);
    void move_to(int index) {
        settle_entry(window, table[current]);
        with_help = index != current;
        current = index;
    }
};

}  // namespace

int form_input::read() {
    screen_field& entry = table[current];
    const bool mandatory = entry_mode && !entry.validate;
    // A mandatory entry takes back an earlier finish: otherwise the form would pass over it
    // without a text.
    if (mandatory) sc_finished = 0;
    if (sc_finished) return di_key_enter;
    if (entry.help.empty() && entry.help_number > 0) entry.help = lang_trans(entry.help_number);
    helpline = with_help ? entry.help : std::string();
    const bool one_line = height_of(entry) == 1;
    scoped_value<std::uint8_t> mouse(x_mouse_allowed, 1);
    // Help keys come back to the form only for an entry with a lookup, which `handle_key` then
    // calls.
    scoped_value<std::int16_t> help_key(return_help_key, entry.lookup ? 1 : 0);
    shown = shown_value(entry);
    if (one_line) activate_field(find_field(window, di_input_field, 0, entry.row, entry.col), shown, 1);
    constexpr std::size_t longest_letter = 4;
    const bool by_columns = entry.input_length < 1;
    // Without an input length the limit is in columns: a width of 10 gives 9, and a stored text of
    // 12 columns raises it to 12. Room is then kept for 4 bytes a column, so 9 columns need 36
    // bytes and 37 with the NUL.
    const int length = by_columns ? std::max(entry.width - 1, text_width(shown)) : entry.input_length;
    const std::size_t room = static_cast<std::size_t>(length) * (by_columns ? longest_letter : 1);
    typed = shown;
    typed.resize(std::max(room, shown.size()) + 1);  // with a NUL behind the text
    return di_input_ex(window, 0, entry.row, entry.col, typed, length,
                       (mandatory ? di_in_mandatory : di_in_keep_text) | (by_columns ? di_in_by_columns : 0),
                       height_of(entry), entry.width - 1);
}

// The workstation client names the button, after a typed text as a pending key; a terminal gives a place.
bool form_input::is_accept_click(int key) const {
    const di_field* const button =
        accept_button ? find_field(window, di_button_field, accept_button, -1, -1) : nullptr;
    if (!button) return false;
    if (key == di_key_field_clicked || (key >= 0 && (have_pending_key & di_pending_clicked)))
        return x_field_id == accept_button;
    const int col = x_mouse_col - window->col - button->col;
    return key == di_key_mouse_select && x_mouse_row == window->row + button->row && col >= 0 &&
           col < button->width;
}

// Stores a typed text without trailing blanks.
bool form_input::take_text(int length) {
    while (length > 0 && static_cast<unsigned char>(typed[length - 1]) <= ' ') length--;
    // "Ann  " comes as length 5 and is cut to 3, which also drops the unused rest of the buffer.
    typed.resize(length);
    // An unchanged text is not stored, because `shown` may have lost tabs, trailing blanks or a
    // cut end that the caller's value still has.
    if (typed != shown) *table[current].value = typed;
    if (have_pending_key & di_pending_close) sc_finished = 1;
    return validate();
}

// Asks the caller whether the entry is right and goes on, or stays in it. True to go on with the form.
bool form_input::validate() {
    const screen_field& entry = table[current];
    const field_verdict verdict = entry.validate ? entry.validate(*entry.value) : field_verdict::accepted;
    // A refusal must clear `sc_finished`: with it set, `read` would give enter again at once and
    // the same check would refuse forever.
    if (is_refusal(verdict)) {
        if (verdict == field_verdict::missing && !sc_finished) message_str("Data Mandatory");
        sc_finished = 0;
        move_to(current);
        return true;
    }
    if (verdict == field_verdict::complete) sc_finished = 1;
    if (verdict == field_verdict::changed_others) di_show_screen(window, table);
    move_to(current);
    current++;
    with_help = true;
    return true;
}

// False when the user cancels the form.
bool form_input::handle_key(int key) {
    const screen_field& entry = table[current];
    if (is_accept_click(key)) {
        sc_finished = 1;
        // A negative key brings no text, so the stored value is checked right away. A positive one
        // has a text that `take_text` must store first.
        if (key < 0) return validate();
    }
    if (key > 0) return take_text(key);
    const bool back = key == di_key_left || key == di_key_up || key == di_key_back_tab;
    // Going back in entry mode skips the check of the entry that is left. On the first entry it
    // falls through to the beep.
    if (entry_mode && back && current > 0) {
        move_to(previous_editable(table, current));
        return true;
    }
    const bool free = !entry_mode;
    switch (key) {
        case di_key_enter: return validate();
        case di_key_cancel:
        case di_key_previous: settle_entry(window, entry); return false;
        case di_key_close:
        case di_key_finish: sc_finished = 1; return validate();
        case di_key_help:
        case di_key_lookup:
            if (entry.lookup) {
                const bool has_chosen = entry.lookup();
                // A lookup may fill other entries too, so all are shown again. A chosen value goes
                // through the same check as a typed one; without a choice the entry is read again.
                di_show_screen(window, table);
                if (has_chosen) return validate();
                move_to(current);
                return true;
            }
            break;
        case di_key_mouse_moved:
        case di_key_mouse_select:
            move_to(free ? entry_under_mouse(*window, table, current) : current);
            return true;
        default: break;
    }
    if (free && (back || key == di_key_down || key == di_key_right)) {
        move_to(moved_by(key, table, current));
        return true;
    }
    disp_beep();
    with_help = false;
    return true;
}

int form_input::run() {
    if (!window && !(window = di_get_std_win())) return -1;
    di_show_screen(window, table);
    sc_finished = 0;
    while (current < static_cast<int>(table.size())) {
        const screen_field& entry = table[current];
        if (!is_editable(entry) || !entry.value) {
            current++;
            with_help = true;
        } else if (!handle_key(read())) {
            return -1;
        }
    }
    // The close key ends here as finish too, since both just set the flag. An empty table gives 0
    // at once.
    return sc_finished ? di_key_finish : 0;
}

int di_get_screen(di_window* window, std::span<screen_field> table, bool entry_mode) {
    return form_input{window, table, entry_mode}.run();
}

// --- forms with buttons ---

int di_get_form(di_window* window, std::span<screen_field> fields, std::span<menu_button> buttons,
                int button_width, const form_proc& proc, int input_mode) {
    center_menu(window, buttons, button_width);
    if (input_mode == -1) return di_get_screen(window, fields, false);
    // Mode 1 asks for all fields first and ends right away when the user finishes early. After the
    // last field, and also after a cancel, the buttons follow.
    if (input_mode == 1) {
        const int entered = di_get_screen(window, fields, true);
        if (entered == di_key_close || entered == di_key_finish) return entered;
    } else {
        di_show_screen(window, fields);
    }
    for (;;) {
        const int choice = di_get_mode(window, buttons, 0, true, button_width);
        const int result = proc(window, fields, choice);
        if (result == 0 || result == -1 || result == di_key_close || result == di_key_finish) return result;
    }
}

// Choice 1 lets the user edit the fields, and each result of that ends the loop in `di_get_form`.
int default_form_proc(di_window* window, std::span<screen_field> fields, int choice) {
    return choice == 1 ? di_get_screen(window, fields, false) : choice;
}

int di_get_screen_or_accept(di_window* window, std::span<screen_field> table) {
    constexpr di_key accept_button = 1;
    constexpr int correct = 1;
    const auto row = static_cast<std::int16_t>(window->height - 1);
    menu_button buttons[] = {
        {.row = row, .label_number = common_text::accept, .help_number = common_text::accept_help},
        {.row = row, .label_number = common_text::correct, .help_number = common_text::correct_help}};
    // The key must differ from 0, which stands for no accept button in `form_input`.
    buttons[0].key = accept_button;
    center_menu(window, buttons, 0);
    di_draw_buttons(window, buttons, -1, true, 0);
    const scoped_value keeps_typed(mouse_ends_entry, true);
    for (;;) {
        if (const int result = form_input{window, table, false, accept_button}.run()) return result;
        int choice;
        do choice = di_get_mode(window, buttons, 0, true, 0);
        while (choice < 0 && choice != di_key_cancel && choice != di_key_finish && choice != di_key_timeout);
        // Correct starts a new form from the first field; Accept gives 0, which `is_accepted`
        // takes.
        if (choice != correct) return choice;
    }
}
