#include "mail/oldscreen/menus.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "display/character/character.h"
#include "display/widgets/menus.h"
#include "display/widgets/moves.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "mail/oldscreen/internal.h"

namespace oldscreen {

constexpr int none = -1;

static bool may_use(const menu_option& option) {
    return option.level <= security;
}

int prompt_len(std::string_view text) {
    return buttonlen(text);
}

void draw_menu_option(WINDOW* window, menu_table options, int index, option_state state, bool bar) {
    static constexpr button_state looks[] = {button_state::plain, button_state::selected,
                                             button_state::chosen};
    const menu_option& option = options[index];
    if (move_within(window, own_row(window, option.row), own_col(window, option.col)))
        draw_button_label(window, option.text, -1, looks[state], bar, state == option_normal);
}

static void place_options(const WINDOW* window, menu_table options) {
    constexpr int first_row = 22, first_col = 2;
    int row = first_row, col = first_col;
    for (menu_option& option : options) {
        const int length = prompt_len(option.text);
        if (option.row <= 0) {
            const bool fits = col + length < window->cols + window->beg_col;
            option.row = fits ? row : row + 1;
            option.col = fits ? col : first_col;
        }
        row = option.row;
        col = option.col + length + 1;
    }
}

void show_menu_options(WINDOW* window, menu_table options, int current, bool bar) {
    place_options(window, options);
    for (int index = 0; index < std::ssize(options); index++)
        if (index != current && may_use(options[index]))
            draw_menu_option(window, options, index, option_normal, bar);
}

namespace {

// One selection that is under way.
struct selection {
    WINDOW* window;
    menu_table options;
    bool bar;
    int highlighted = none;

    // The option to begin with, `none` when there is none.
    int start(int current, bool first) const {
        current = std::max(current, 0);
        while (current < std::ssize(options) && !may_use(options[current])) current++;
        if (current >= std::ssize(options)) return none;
        if (first) show_menu_options(window, options, current, bar);
        return current;
    }

    std::vector<entry_place> places() const {
        std::vector<entry_place> all;
        for (const menu_option& option : options)
            all.push_back({option.row, option.col, may_use(option), option.text});
        return all;
    }

    void show(int index, option_state state) {
        if (highlighted != none && highlighted != index)
            draw_menu_option(window, options, highlighted, option_normal, bar);
        if (index != none) draw_menu_option(window, options, index, state, bar);
        highlighted = index;
    }

    int choose(int index) {
        show(index, option_chosen);
        wrefresh(window);
        return index;
    }

    int read_key(std::string help) const {
        helpline = std::move(help);
        const scoped_value<std::uint8_t> mouse(x_mouse_allowed, 1);
        return get_char(window);
    }

    int under_mouse(int otherwise) const {
        for (int index = 0; index < std::ssize(options); index++) {
            const menu_option& option = options[index];
            if (may_use(option) && mouse_is_at(option.row, option.col, prompt_len(option.text))) return index;
        }
        return otherwise;
    }

    // Moves `current` to the next option of that hot letter. True when that chooses it.
    bool follow_hot_letter(int& current, int key) const {
        const hot_letter_match match = find_hot_letter(places(), current, key);
        if (match.count == 0) beep();
        if (match.count > 0) current = match.first;
        return match.count == 1 && _single_keystroke;
    }
};

}  // namespace

int wget_option(WINDOW* window, menu_table options, int current, bool first) {
    selection menu{window, options, false};
    if ((current = menu.start(current, first)) == none) return key_escape;
    for (int key = key_enter;;) {
        const bool with_help = current != menu.highlighted && key != key_mouse_pressed;
        menu.show(current, option_highlighted);
        switch (key = menu.read_key(with_help ? options[current].help : "")) {
            case key_enter: return menu.choose(current);
            case key_escape:
            case key_back:
            case key_finish: return key;
            case key_right:
            case ' ': current = next_in_reading_order(menu.places(), current, 1); break;
            case key_left: current = next_in_reading_order(menu.places(), current, -1); break;
            case key_down: current = next_in_column(menu.places(), current, 1); break;
            case key_up: current = next_in_column(menu.places(), current, -1); break;
            case key_mouse_pressed: current = menu.under_mouse(current); break;
            case key_mouse_released:
                if (menu.under_mouse(none) == current) return menu.choose(current);
                break;
            case key_mouse_click: break;
            default:
                if (menu.follow_hot_letter(current, key)) return menu.choose(current);
        }
    }
}

int wget_mode(WINDOW* window, menu_table options, int current, bool first) {
    selection menu{window, options, true};
    if ((current = menu.start(current, first)) == none) return key_escape;
    for (;;) {
        const bool with_help = current != menu.highlighted;
        menu.show(current, option_highlighted);
        current_menu_opt = static_cast<std::int16_t>(current);
        switch (const int key = menu.read_key(with_help ? options[current].help : "")) {
            case key_enter: return menu.choose(current);
            case key_escape:
            case key_back:
            case key_finish:
            case key_up:
            case key_down:
            case key_mouse_click: return key;
            case key_right:
            case ' ': current = next_in_table(menu.places(), current, 1); break;
            case key_left: current = next_in_table(menu.places(), current, -1); break;
            case key_mouse_pressed: current = menu.under_mouse(current); break;
            case key_mouse_released: return menu.under_mouse(none) == current ? menu.choose(current) : key;
            default:
                if (!menu.follow_hot_letter(current, key)) break;
                current_menu_opt = static_cast<std::int16_t>(current);
                return menu.choose(current);
        }
    }
}

int wget_mode_arrow(WINDOW* window, menu_table options, int current, bool first) {
    const int list_row = window->cur_row, list_col = window->cur_col;
    selection menu{window, options, true};
    if ((current = menu.start(current, first)) == none) return key_escape;
    draw_menu_option(window, options, current, option_normal, true);
    for (;;) {
        wmove(window, list_row, list_col);
        switch (const int key = menu.read_key("")) {
            case key_enter: return key_select;
            case key_escape:
            case key_back:
            case key_finish:
            case key_help:
            case key_up:
            case key_down:
            case key_right:
            case key_left:
            case key_mouse_click: return key;
            case key_mouse_pressed:
                menu.show(menu.under_mouse(none), option_highlighted);
                if (menu.highlighted == none) return key;
                break;
            case key_mouse_released:
                if (menu.highlighted == none || menu.under_mouse(none) != menu.highlighted) return key;
                return menu.choose(menu.highlighted);
            default:
                if (const int found = find_hot_letter(menu.places(), none, key).first; found != none)
                    return menu.choose(found);
                beep();
                menu.show(none, option_normal);
        }
    }
}

}  // namespace oldscreen
