// Drawing the entries of a menu table, and how wide they are.
#include "display/widgets/menu_buttons.h"

#include <climits>

#include "display/internal.h"
#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/letters.h"
#include "lib/site/message_texts.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/small_letters.h"

bool di_may_use(const menu_button& entry) {
    return entry.security <= security;
}

std::string di_button_help(const menu_button& entry) {
    return entry.help.empty() && entry.help_number ? lang_trans(entry.help_number) : entry.help;
}

// The place of the '&' that marks a hot key, npos when there is none: "&&" is a plain '&', and so is "& ".
static std::size_t hot_key_marker(std::string_view label) {
    for (std::size_t at = 0; at + 1 < label.size(); at++) {
        if (label[at] != '&') continue;
        if (label[at + 1] == '&') {
            at++;
        } else if (label[at + 1] != ' ') {
            return at;
        }
    }
    return label.npos;
}

static std::string_view hot_letter(std::string_view label) {
    const std::size_t marker = hot_key_marker(label);
    const std::size_t at = marker != label.npos ? marker + 1 : label.find_first_not_of(' ');
    return at == label.npos ? "" : first_character(label.substr(at));
}

// In either case, also beyond ASCII. The first of two bytes is no letter by itself.
static bool is_same_letter(std::string_view a, std::string_view b) {
    const auto lower = [](std::string_view letter) {
        const unsigned code = first_data_letter(letter).code;
        return code < 0x80 || _multi_byte_data != 'D' ? small_letter(code) : code;
    };
    return !a.empty() && !b.empty() && lower(a) == lower(b);
}

bool has_hot_letter(std::string_view label, int key) {
    const std::string_view letter = hot_letter(label);
    if (key <= 0 || key > UCHAR_MAX || letter.empty()) return false;
    const char byte = static_cast<char>(key);
    const bool has_more_bytes = _multi_byte_data == 'M' && (key & 0x80);
    return is_same_letter(letter, has_more_bytes ? di_typed_letter : std::string_view(&byte, 1));
}

int buttonlen(std::string_view label) {
    int length = text_columns(label);
    for (std::size_t at = 0; at < label.size(); at++)
        if (label[at] == '&' && at + 1 < label.size() && label[at + 1] != ' ') at++, length--;
    return length;
}

static void translate_label(menu_button& entry) {
    if (entry.label.empty() && entry.label_number) entry.label = lang_trans(entry.label_number);
}

int calc_menubutton_length(menu_button& entry, int button_width) {
    if (button_width > 0) return button_width;
    if (entry.label_number) entry.label = lang_trans(entry.label_number);
    return std::max(buttonlen(entry.label), -button_width);
}

int calc_menu_length(std::span<menu_button> table, int button_width) {
    int length = std::max(static_cast<int>(table.size()) - 1, 0);
    for (menu_button& entry : table) length += calc_menubutton_length(entry, button_width);
    return length;
}

void center_menu(di_window* window, std::span<menu_button> table, int button_width) {
    if (!window && !(window = di_get_std_win())) return;
    // A row wider than the window begins at its edge: fields of a negative column would be centred.
    int col = std::max((window->width - calc_menu_length(table, button_width)) / 2, 0);
    for (menu_button& entry : table) {
        entry.col = static_cast<std::int16_t>(col);
        col += calc_menubutton_length(entry, button_width) + 1;
    }
}

// Entries without a row stand one after the other, from the last lines of a screen on.
static void place_buttons(const di_window& window, std::span<menu_button> table, int button_width) {
    int row = 21, col = 1;
    for (menu_button& entry : table) {
        translate_label(entry);
        const int width = button_width > 0 ? button_width : std::max(buttonlen(entry.label), -button_width);
        if (entry.row >= 0) {
            row = entry.row;
            col = entry.col;
        } else {
            if (col > 1 && col + width >= window.width + window.col) {
                row++;
                col = 1;
            }
            entry.row = static_cast<std::int16_t>(row);
            entry.col = static_cast<std::int16_t>(col);
        }
        col += width + 1;
    }
}

void di_draw_buttons(di_window* window, std::span<menu_button> table, int highlighted, bool mode_bar,
                     int button_width) {
    place_buttons(*window, table, button_width);
    for (int index = 0; index < static_cast<int>(table.size()); index++) {
        menu_button& entry = table[index];
        const std::size_t marker = hot_key_marker(entry.label);
        entry.hot_key = marker == std::string::npos
                            ? 0
                            : static_cast<std::uint8_t>(upper_letter(entry.label[marker + 1]));
        if (di_may_use(entry))
            di_draw_button(window, table, index,
                           index == highlighted ? di_highlighted_button : di_plain_button, mode_bar,
                           button_width);
    }
}

// Every button shows a hot key: its first character when its label marks none.
static std::string label_with_marker(const menu_button& entry) {
    std::string label = entry.label;
    if (hot_key_marker(label) != std::string::npos || label.empty()) return label;
    const std::size_t at = entry.hot_key ? label.find(static_cast<char>(entry.hot_key)) : label.npos;
    if (at != label.npos) return label.insert(at, 1, '&');
    label[0] = upper_letter(label[0]);
    return label.insert(0, 1, '&');
}

constexpr std::uint32_t state_bits[] = {0, di_fld_highlighted, di_fld_highlighted | di_fld_chosen};

void di_draw_button(di_window* window, std::span<menu_button> table, int index, menu_button_state state,
                    bool mode_bar, int button_width) {
    menu_button& entry = table[index];
    translate_label(entry);
    const std::string label = label_with_marker(entry);
    if (!entry.key) entry.key = static_cast<std::int16_t>(index + 1);
    const std::uint32_t wanted = state_bits[state];
    if (di_field* button = find_field(window, di_button_field, entry.key, -1, -1)) {
        const std::uint32_t has = button->flags & state_bits[di_chosen_button];
        if (has & ~wanted) {
            update_field(button, di_upd_clear_bits, has & ~wanted, entry.row, entry.col, label);
        } else {
            update_field(button, 0, wanted & ~has, entry.row, entry.col, label);
        }
        return;
    }
    const int width = button_width > 0 ? button_width : std::max(buttonlen(label), -button_width);
    const std::uint32_t style = mode_bar ? di_fld_centred : 0;
    activate_field(
        define_field(di_button_field, window, entry.key, style | wanted, 1, width, entry.row, entry.col),
        label);
}
