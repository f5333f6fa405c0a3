// The shared key reader and line editor under this layer's rules: its keys, its help line, its time-outs.
#include "mail/oldscreen/input.h"

#include <algorithm>
#include <utility>

#include "curses/keyboard.h"
#include "display/character/character.h"
#include "display/process/notices.h"
#include "display/process/notifications.h"
#include "lib/character_columns.h"
#include "lib/scoped_value.h"
#include "lib/site/user_registration.h"
#include "mail/oldscreen/internal.h"
#include "mail/oldscreen/message_line.h"

namespace oldscreen {

bool no_echo, have_pending_f4, pass_thru_pending_f4;

constexpr int control_a = 1, control_b = 2;
constexpr key_meaning own_keys[] = {
    {control_a, key_back},
    {KEY_F0 + 1, key_back},
    {control_b, key_help},
    {KEY_F0 + 2, key_help},
};
constexpr key_rules rules = {own_keys, serve_hot_key, &msgwin};

// The help line is shown unless a message stands there.
static void begin_input(WINDOW* window) {
    const int row = window->cur_row, col = window->cur_col;
    std::string help = std::exchange(helpline, {});
    serve_signals();
    if (!expert && !help.empty() && msgflag == 0) {
        info_str(help);
        oldhelpline = std::exchange(help, {});
    }
    helpline = std::move(help);
    wmove(window, row, col);
}

static int end_input(int result) {
    if (msgflag && !leave_helpline) clrmsg();
    di_reset_timeout();
    return result;
}

int get_char(WINDOW* window) {
    begin_input(window);
    return end_input(di_curses_get_char(window, &rules));
}

int get_char_all(WINDOW* window) {
    begin_input(window);
    const scoped_value in_entry(di_in_entry, true);  // a letter is written
    return end_input(di_curses_get_char_all(window, &rules));
}

int get_input(WINDOW* window, int row, int col, std::string& text, int width, bool mandatory) {
    constexpr int widest = 299;
    const bool passes_finish = std::exchange(pass_thru_pending_f4, false);
    if (std::exchange(have_pending_f4, false) && passes_finish) return key_finish;
    begin_input(window);
    if (width < 0 || width > widest) width = widest;
    const bool at_cursor = row == 0 || col == 0;
    const int at_row = at_cursor ? window->cur_row : own_row(window, row),
              at_col = at_cursor ? window->cur_col : own_col(window, col);
    // A text may be longer than its field, in which it then moves.
    const auto room = static_cast<std::size_t>(width);
    const bool goes_on = text_columns(text) > width && at_row >= 0 && at_col >= 0 &&
                         text_on_screen(window, at_row, at_col, width) == fitted_columns(text, room);
    constexpr std::size_t longest_letter = 4;
    std::string typed(goes_on ? text.size() : room * longest_letter, ' ');
    const scoped_value<bool> echo(current_input.no_echo, no_echo);
    const int result = di_curses_get_input(window, at_row, at_col, typed, width, mandatory, &rules,
                                           goes_on ? text : std::string_view());
    have_pending_f4 = std::exchange(have_pending_key, 0) != 0;
    if (result > 0) text = typed.substr(0, static_cast<std::size_t>(result));
    wrefresh(window);
    return end_input(result);
}

int count_tab(std::string_view text) {
    constexpr int tab_stop = 8;
    int column = 0;
    for (const char character : text) column += character == '\t' ? tab_stop - column % tab_stop : 1;
    return column;
}

}  // namespace oldscreen
