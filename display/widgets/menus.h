// Rows of buttons, blocks of options and the loops that let the user choose one.
#pragma once

#include <span>

#include "display/display.h"

// One entry of a caller's table. A '&' in the label marks its hot key, "&&" is a plain '&'.
struct menu_button {
    std::int16_t row = -1;  // below 0: placed after the entry before it
    std::int16_t col = 0;
    int label_number = 0;  // message text of the label, used when the label is empty
    int help_number = 0;
    std::int16_t security = 0;  // lowest user level that sees the entry
    std::int16_t key = 0;       // of its button field; 0 becomes index + 1
    std::uint8_t hot_key = 0;
    std::string label = {};
    std::string help = {};
};

extern std::int16_t current_menu_opt;  // the entry highlighted or chosen last

// Each returns the index of the chosen entry or a key code. A button width above 0 is every button's width,
// below 0 the least width, 0 the label's length.
int di_get_mode(di_window* window, std::span<menu_button> table, int current, bool draw, int button_width);
int di_get_option(di_window* window, std::span<menu_button> table, int current, bool draw, int button_width);
int di_get_mode_arrow(di_window* window, std::span<menu_button> table, int current, bool draw,
                      int button_width);

int buttonlen(std::string_view label);  // the characters that are shown
// Whether the key is the label's marked letter, or without a mark its first one, in either case.
bool has_hot_letter(std::string_view label, int key);

int calc_menubutton_length(menu_button& entry, int button_width);
int calc_menu_length(std::span<menu_button> table, int button_width);
void center_menu(di_window* window, std::span<menu_button> table, int button_width);
