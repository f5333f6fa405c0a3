// The key reader of character terminals: turns the terminal's keys into those that all input calls return,
// serves the keys that work everywhere, and notices when the terminal is gone.
#include <sys/types.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <utility>

#include "curses/keyboard.h"
#include "curses/x11/x11.h"
#include "display/character/character.h"
#include "display/internal.h"
#include "display/process/notifications.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"

// Gives the input calls one key at a time. get_a_chr loops over read_piped_key or
// read_terminal_key until one has a key, logs it, and lets the active rules or disp_proc_fn serve
// it; a result of 0 means it was used up, and the wait goes on. The readers find their window,
// cursor place and rules in current_input, so a caller has to fill that first and put the old
// value back. Once must_backout is set, as lost_terminal does, get_a_chr answers with cancel and
// reads nothing more.
input_place current_input;
std::int16_t can_tab = 0, return_when_full = 0;
std::uint8_t not_tty = 0;
int log_file = -1;

// Keeps the low five bits, as the Control key does: 'A' is 0x41 and becomes 1, 'M' is 0x4D and
// becomes 13.
static constexpr int control(char letter) {
    return letter & 0x1F;
}

// Both must differ from the di_key codes in use, since translate compares its result with them.
constexpr int redraw_key = 1000, tab_key = 1001;  // served here

// clang-format off
const key_meaning key_table[] = {
    {control('A'), di_key_help}, {KEY_F0 + 1, di_key_help}, {KEY_HELP, di_key_help},
    {control('B'), di_key_help2}, {KEY_F0 + 2, di_key_help2},
    {control('C'), di_key_command}, {KEY_F0 + 3, di_key_command}, {KEY_COMMAND, di_key_command},
    {control('D'), di_key_finish}, {KEY_F0 + 4, di_key_finish}, {KEY_NPAGE, di_key_finish},
    {KEY_FINISH, di_key_finish},
    {control('E'), di_key_print_util}, {KEY_F0 + 5, di_key_print_util}, {KEY_PRINT, di_key_print_util},
    {control('F'), di_key_print_screen}, {KEY_F0 + 6, di_key_print_screen}, {KEY_PSCR, di_key_print_screen},
    {control('G'), di_key_copy}, {KEY_F0 + 7, di_key_copy}, {KEY_COPY, di_key_copy},
    {control('H'), di_key_backspace}, {KEY_BACKSPACE, di_key_backspace},
    {control('I'), tab_key},
    {control('J'), di_key_down}, {KEY_DOWN, di_key_down},
    {control('K'), di_key_stop_all}, {KEY_F0 + 8, di_key_stop_all},
    {control('L'), redraw_key}, {control('R'), redraw_key}, {KEY_REFRESH, redraw_key},
    {control('M'), di_key_enter}, {KEY_SEND, di_key_enter},
    {control('W'), di_key_ctrl_w},
    {control('X'), di_key_info}, {KEY_F0 + 9, di_key_info}, {KEY_MESSAGE, di_key_info},
    {27, di_key_cancel}, {127, di_key_cancel}, {KEY_HOME, di_key_cancel}, {KEY_F0, di_key_cancel},
    {KEY_CANCEL, di_key_cancel},
    {KEY_UP, di_key_up}, {KEY_RIGHT, di_key_right}, {KEY_LEFT, di_key_left}, {KEY_BTAB, di_key_left},
    {KEY_F0 + 10, di_key_help3}, {KEY_NHELP, di_key_help3},
    {KEY_F0 + 11, di_key_accept_rest}, {KEY_ENTER, di_key_accept_rest},
    {KEY_F0 + 12, di_key_mail}, {KEY_MAIL, di_key_mail},
    {KEY_DL, di_key_clear_rest}, {KEY_EOL, di_key_clear_rest},
    {KEY_IL, di_key_insert}, {KEY_IC, di_key_insert}, {KEY_DC, di_key_delete},
    {KEY_PPAGE, di_key_previous}, {KEY_FIND, di_key_find},
    {KEY_MOUSE_DOWN, di_key_mouse_moved}, {KEY_MOUSE_UP, di_key_mouse_select},
    {KEY_MOUSE_CLICK, di_key_lookup}, {KEY_RCOMMAND, di_key_run_command},
};
// clang-format on

constexpr int patience = 50;      // reads during a back-out before the program is ended
constexpr int failed_reads = 20;  // of a pipe, before it counts as gone

static int back_outs = 0;

// The 51st cancel in a row while must_backout is above 0 calls tidy_up; with a negative
// must_backout nothing is counted.
static int back_out_key() {
    if (must_backout > 0 && ++back_outs > patience) {
        back_outs = 0;
        tidy_up(-1);
    }
    return di_key_cancel;
}

// Later reads cancel at once because of must_backout, and the count starts at 0 so that the
// program has its full patience for backing out.
static int lost_terminal() {
    must_backout = 1;
    back_outs = 0;
    kill(getpid(), SIGHUP);
    return di_key_cancel;
}

// Keys from a pipe or a file: each byte is a signed key code. Nothing while there is none yet.
static bool read_piped_key(int& key) {
    static int failures = 0;
    signed char byte;
    ssize_t count = read(STDIN_FILENO, &byte, 1);
    if (count == 1) {
        failures = 0;
        key = byte;
        return true;
    }
    if (count < 0 && errno == EINTR) serve_signals_in_wait();
    // End of file and interrupted reads count too. Twenty failures in a row let the caller try
    // again, the 21st reports the terminal as lost.
    if (++failures <= failed_reads) return false;
    failures = 0;
    key = lost_terminal();
    return true;
}

static void restore_cursor() {
    // di_curses_dest_win clears the window when it destroys the one being read.
    if (!current_input.window) return;
    wmove(current_input.window, current_input.row, current_input.col);
    wrefresh(current_input.window);
}

// What woke the reader may have drawn elsewhere.
static void refresh_after_interruption() {
    touchwin23(current_input.window);
    wrefresh23(current_input.window);
    const key_rules* rules = current_input.rules;
    WINDOW* message_window = rules ? *rules->message_window : _msg_win ? _msg_win->body : nullptr;
    if (message_window && message_window != current_input.window) wrefresh(message_window);
    restore_cursor();
}

static const key_meaning* find_meaning(std::span<const key_meaning> table, int code) {
    const auto found = std::ranges::find(table, code, &key_meaning::terminal_key);
    return found == table.end() ? nullptr : &*found;
}

// The key that a terminal's code stands for. False: it was served or refused.
static bool translate(int code, int& key) {
    // The layer's own table goes first, so it can give a code another meaning than key_table does.
    const key_meaning* entry =
        current_input.rules ? find_meaning(current_input.rules->own_keys, code) : nullptr;
    if (!entry) entry = find_meaning(key_table, code);
    key = entry ? entry->key : code;
    // edit_line turns a nonzero can_tab into -1, so there Tab acts as Enter; with 0 it moves
    // right.
    if (key == tab_key) key = can_tab < 0 ? di_key_enter : can_tab > 0 ? di_key_tab : di_key_right;
    if (key == redraw_key) {
        wrefresh(curscr);
        return false;
    }
    // A code without an entry passes as itself from 32 to 255, which lets the bytes of a UTF-8
    // letter through. Control-N, 14, is not in key_table and beeps unless the rules name it.
    bool known = entry || (code >= ' ' && code <= 255);
    if (!known) disp_beep();
    return known;
}

// The log can be fed back in: one byte per key. What is typed unseen stays unseen.
static void log_key(int key) {
    if (log_file < 0) return;
    bool secret = current_input.no_echo && key >= ' ';
    if (key == di_key_stop_all) key = di_key_cancel;
    auto byte = static_cast<char>(secret ? '*' : key);
    [[maybe_unused]] ssize_t count = write(log_file, &byte, 1);
}

// One key from the terminal; false: none yet.
static bool read_terminal_key(int& key) {
    di_set_timeout();
    // An EINTR left from an earlier call would otherwise pass for a signal during this read.
    errno = 0;
    int code = wgetch(current_input.window);
    if (code != NO_KEY) {
        int timeout = temp_timeout;
        di_reset_timeout();
        temp_timeout = timeout;  // starts anew where the key doesn't end the wait
        return translate(code, key);
    }
    bool woken = errno == EINTR;
    if (woken)
        serve_signals_in_wait();
    else
        serve_signals();  // a hang-up may have come with the lost line
    if (!woken) {
        key = lost_terminal();
        return true;
    }
    if (backout_eintr) {
        key = di_key_cancel;
        return true;
    }
    if (must_backout || !current_input.window) return false;
    refresh_after_interruption();
    // The key counts only if the result is true; without a running timeout the wait simply goes
    // on.
    key = di_key_timeout;
    return have_timeout && temp_timeout > 0;
}

int get_a_chr() {
    if (std::exchange(di_message_erased, false) && _msg_win && msgflag == 0) {  // and no other has come
        di_curses_refresh(_msg_win);
        restore_cursor();
    }
    for (;;) {
        if (must_backout) return back_out_key();
        int key;
        if (!(not_tty ? read_piped_key(key) : read_terminal_key(key))) continue;
        // Timeouts are neither logged nor served. Piped keys without rules go straight to the
        // caller; with rules they are logged and served like typed ones.
        if (key == di_key_timeout || (not_tty && !current_input.rules)) return key;
        log_key(key);
        if (key == di_key_enter) {
            temp_timeout = 0;
            return key;
        }
        key = current_input.rules ? current_input.rules->serve(key) : disp_proc_fn(key);
        if (key != di_key_cancel) back_outs = 0;
        if (key) return key;
        // Serving the key may have moved the cursor away from the input.
        restore_cursor();
    }
}

// The first byte decides for the whole character, and the bytes after it get the same answer. With
// 1022 of 1023 bytes used, a letter of two bytes is refused, and so is a plain 'a' behind it,
// although that would fit, until heed clears the refusal.
bool typed_bytes::fit(char byte, std::size_t size, std::size_t maximum) {
    if (continues_character(byte)) return taken;
    int length = _multi_byte_data == 'M' ? utf8_length(byte) : 1;
    taken = !had_no_room && size + static_cast<std::size_t>(length) <= maximum;
    had_no_room = !taken;
    if (!taken) {
        forget_last_letter();
        disp_beep();
    }
    return taken;
}

void typed_bytes::heed(int key) {
    if (key < di_key_tab && key != di_key_enter) had_no_room = false;
}

int di_curses_get_char_all(WINDOW* window, const key_rules* rules) {
    if (_batched) must_backout = 1;
    // Kept because a key served in an outer input may have led here; that input goes on with its
    // own place afterwards.
    input_place before = current_input;
    current_input = {window, window->cur_row, window->cur_col, false, rules};
    wrefresh(window);
    int key = get_a_chr();
    current_input = before;
    return key;
}

int di_curses_get_char(WINDOW* window, const key_rules* rules) {
    x_drop_paste();
    for (;;) {
        int key = di_curses_get_char_all(window, rules);
        if (key == di_key_backspace) return di_key_left;
        if (key == di_key_accept_rest) return di_key_enter;
        // The other codes from 1 to 31 mean nothing outside a field: they beep, and the wait
        // starts again.
        if (key <= 0 || key >= ' ' || key == di_key_tab) return key;
        disp_beep();
    }
}

int di_curses_input_char(di_window* window) {
    if (!window->body) di_curses_act_win(window, {});
    return window->body ? di_curses_get_char(window->body) : di_key_cancel;
}
