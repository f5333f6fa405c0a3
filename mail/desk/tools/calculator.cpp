// The desk calculator and its keypad.
#include "mail/desk/tools/calculator.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <string_view>

#include "lib/text.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/panes/desk_screen.h"
#include "mail/desk/tools/tools.h"

using namespace oldscreen;

// Works out sums key by key and draws the keypad for them. calculate passes each key found on the
// keypad to press, which collects digits in entry and, on an operator, lets apply_pending join the
// entry to the accumulator with the operator pressed before. So it reckons strictly from left to
// right: 2 + 3 * 4 = gives 20.
static bool is_a_num(char key) {
    return (key >= '0' && key <= '9') || key == '.';
}

static bool is_op(char key) {
    return std::string_view("*+-/=").find(key) != std::string_view::npos;
}

static std::string number_text(long double value) {
    constexpr int most_decimals = 8;
    std::string text = text_format("%.*Lf", most_decimals, value);
    // Infinity and NaN have no point; npos exceeds the width, so they leave by the same exit as
    // numbers that are too long.
    const std::size_t point = text.find('.');
    // Cut to the display, it would read as a far smaller number.
    if (point > calculator::display_width) return text_format("%.12Le", value);
    // Further digits than the value is good for would show cents as 55999999.
    const int good = std::numeric_limits<long double>::digits10 - static_cast<int>(point);
    // At least one decimal stays, so that stripping the zeros stops at the point: 100 is printed
    // as 100.0 and cut to 100, not to 1.
    if (good < most_decimals) text = text_format("%.*Lf", std::max(good, 1), value);
    text.resize(text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.pop_back();
    return text == "-0" ? "0" : text;
}

void calculator::enter(char key) {
    if (new_entry && pending == '=') accumulator = 0;
    new_entry = false;
    if (entry.size() < display_width) entry += key;
    shown = entry;
}

void calculator::apply_pending() {
    const long double value = std::strtold(entry.c_str(), nullptr);
    switch (pending) {
        case '+': accumulator += value; break;
        case '-': accumulator -= value; break;
        case '*': accumulator *= value; break;
        // Division by 0 divides by 1 and so leaves the accumulator as it was.
        case '/': accumulator /= value == 0 ? 1 : value; break;
        default: accumulator = value;
    }
    shown = number_text(accumulator);
    entry.clear();
    new_entry = true;
}

void calculator::press(char key) {
    // Right after another operator '-' is a sign, so 5 * - 3 = gives -15; after '=' it subtracts
    // from the result.
    if (is_a_num(key) || (key == '-' && new_entry && pending != '=')) return enter(key);
    if (!is_op(key)) return;
    // With nothing entered since the last operator, the new one only replaces it: 5 * + 3 = gives
    // 8.
    if (!new_entry) apply_pending();
    pending = key;
}

void calculator::rub_out() {
    if (!entry.empty()) entry.pop_back();
    shown = entry;
}

constexpr std::string_view keypad_labels = "789*456/123+0.-=";  // row by row

static void draw_keypad(WINDOW* window, char pressed) {
    constexpr int first_row = 5, first_col = 6, in_a_row = 4;
    // The label 6 is at place 6, so it goes to row 5 + 6 / 4 * 2 = 7 and column 6 + 6 % 4 * 3 =
    // 12.
    for (int place = 0; const char label : keypad_labels) {
        wdisplay(window, label == pressed ? A_REVERSE : 0, first_row + place / in_a_row * 2,
                 first_col + place % in_a_row * 3, {&label, 1});
        place++;
    }
}

void calculate() {
    const popup_window popup(no_border, full_screen);
    WINDOW* const window = popup.get();
    if (!window) return;
    display_heading(window);
    draw_box(window, 4, 12, 4, 17);
    draw_keypad(window, 0);
    wdisplay(window, A_REVERSE, 5, 20, "CALCULATOR");
    for (calculator machine;;) {
        wsdisplay(window, 0, 7, 20, machine.display(), calculator::display_width);
        wdisplay(window, 0, 5, 30, "");
        const int key = get_char(window);
        const char label = key == key_enter ? '=' : static_cast<char>(key);
        if (key == key_left) {
            machine.rub_out();
        } else if (key < 0) {
            return;
        } else if (keypad_labels.find(label) != keypad_labels.npos) {
            draw_keypad(window, label);
            machine.press(label);
        }
    }
}
