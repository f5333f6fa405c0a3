// The key codes that wgetch returns besides bytes, each with the capability that holds its sequence.
#pragma once

#include <chrono>
#include <string>

#include "curses/terminfo.h"

// clang-format off
enum key_code {
    KEY_DOWN = 258, KEY_UP = 259, KEY_LEFT = 260, KEY_RIGHT = 261, KEY_HOME = 262, KEY_BACKSPACE = 263,
    KEY_F0 = 264,  // KEY_F0 + n is function key n, up to 16
    KEY_DL = 328, KEY_IL = 329, KEY_DC = 330, KEY_IC = 331, KEY_EOL = 335, KEY_SF = 336, KEY_SR = 337,
    KEY_NPAGE = 338, KEY_PPAGE = 339, KEY_ENTER = 343, KEY_PRINT = 346, KEY_PR1 = 347, KEY_PSCR = 348,
    KEY_HELP = 349, KEY_COMMAND = 350, KEY_CANCEL = 351, KEY_COPY = 358, KEY_FIND = 362, KEY_MESSAGE = 365,
    KEY_MOUSE_DOWN = 366, KEY_MAIL = 368, KEY_MOUSE_UP = 369, KEY_REFRESH = 373, KEY_SEND = 386,
    KEY_FINISH = 409, KEY_NHELP = 410, KEY_MOUSE_CLICK = 411, KEY_RCOMMAND = 412, KEY_BTAB = 413,
};
// clang-format on

// The registered keys, in the order in which they are tried.
struct key_sequence {
    std::string sequence;
    int code;
};
extern std::vector<key_sequence> _keys;

void register_keys();  // from cur_term

// What shows up by itself must not take keys that are meant for something else. As long as this says that
// something waits for a pause, a read of keys is also woken when none has come for a while, with
// `user_has_paused` set.
extern bool (*awaits_pause)();
extern bool user_has_paused;
extern std::chrono::steady_clock::time_point last_key_at;
// While this is set, what is typed in one go has to be an answer, which may be shortened. If it isn't, the
// read ends as after a signal, and the next one begins with the same keys.
extern bool (*is_answer)(std::string& typed);
inline constexpr std::chrono::milliseconds typing_gap{400};  // at most between two keys typed in one go
void forget_last_letter();     // a field begins: an accent there belongs to none typed before
void drop_keys_until_pause();  // as flushinp, with those that follow without one

// For a reader without a terminal description: one byte of standard input; -1 at its end, after an error, or
// with errno EINTR after a signal or wake_key_read.
int read_input_byte();
void prepare_key_wake();  // before the first read
