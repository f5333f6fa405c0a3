/*
 * Writes one text at a time on the bottom line and keeps in `msgflag` what stands there: 0 for
 * nothing, a positive value for an error still to be confirmed, a negative one for information. A
 * new text first passes through `acknowledge`, which opens the window on first use, waits if an
 * error is pending and blanks the line. Only then is the text drawn and the flag set.
 */
#include "mail/oldscreen/message_line.h"

#include <algorithm>
#include <string>
#include <utility>

#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "mail/oldscreen/input.h"
#include "mail/oldscreen/internal.h"

namespace oldscreen {

WINDOW* msgwin;
static bool acknowledging;

constexpr std::int16_t message_waits = 1, information_shown = -1;

static void write_line(std::string text, std::int16_t state) {
    constexpr int longest = 199;
    acknowledge();
    // An 80-column line takes 79 columns of text; from 200 columns on, the limit of 199 decides.
    text = text_in_columns(text, static_cast<std::size_t>(std::min(msgwin->cols - 1, longest)));
    std::ranges::replace_if(text, is_below_blank, ' ');
    put_text(msgwin, 0, msgwin->lines - 1, 0, text);
    wrefresh(msgwin);
    msgflag = state;
}

void show_message(std::string_view text, bool bell) {
    write_line(std::string(text), message_waits);
    if (bell) beep();
}

void show_info(std::string_view text) {
    write_line(std::string(text), information_shown);
}

void clear_message() {
    msgflag = 0;
    if (!msgwin) return;
    wmove(msgwin, msgwin->lines - 1, 0);
    wclrtoeol(msgwin);
    wrefresh(msgwin);
}

static int wait_for_enter() {
    constexpr int narrow = 20;
    const scoped_value<bool> waiting(acknowledging, true);
    // Reset before the wait, so that an `acknowledge` reached from inside `get_char` returns at
    // once and does not wait a second time.
    msgflag = 0;
    const bool has_room = COLS > narrow;
    put_text(msgwin, A_REVERSE, msgwin->lines - 1, msgwin->cols - (has_room ? 15 : 6),
             has_room ? "PRESS <ENTER>" : "<ENT>");
    helpline.clear();
    int key;
    do {
        key = get_char(msgwin);
    } while (key > 0);
    return key;
}

int acknowledge() {
    need_screen();
    if (!msgwin) msgwin = newwin(1, COLS, LINES - 1, 0);
    if (!msgwin) msgwin = stdscr;
    if (_batched || must_backout) {
        if (msgflag && !_batched) clear_message();  // or its end would stand behind a shorter one
        msgflag = 0;
        return -1;
    }
    if (msgflag == 0) return 0;
    // Information needs no key: `key_enter` stands in for one, and the result is 0.
    const int key = msgflag > 0 ? wait_for_enter() : key_enter;
    clear_message();
    return key == key_escape || key == key_back ? -1 : 0;
}

bool is_acknowledging() {
    return acknowledging || msgflag > 0;  // or will be, as soon as something else wants the line
}

}  // namespace oldscreen
