// The keyboard: bytes from standard input, key sequences and mouse reports as key codes, typed UTF-8 as
// single bytes.
#include "curses/keyboard.h"
#include "curses/x11/x11.h"

#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <utility>

#include "curses/internal.h"
#include "curses/pass_through.h"
#include "lib/character_columns.h"
#include "lib/code_conversion.h"
#include "lib/composed_letters.h"
#include "lib/letters.h"
#include "lib/program_hooks.h"

std::vector<key_sequence> _keys;
int x_mouse_row = 0, x_mouse_col = 0;
std::uint8_t x_mouse_allowed = 0;
bool (*awaits_pause)() = nullptr;
bool user_has_paused = false;
std::chrono::steady_clock::time_point last_key_at;
bool (*is_answer)(std::string& typed) = nullptr;

using clock_type = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr milliseconds for_ever{-1};
constexpr milliseconds sequence_wait{3000};  // Escape is a key once nothing has followed it for this long
constexpr milliseconds burst_wait{50};       // between the bytes that a terminal sends for one key
constexpr milliseconds typing_pause{1500};   // longer than between two keys of somebody who is typing

// clang-format off
// In the order in which they are tried: it decides when one sequence is the start of another.
const struct { capability<string_names> name; int code; } key_capabilities[] = {
    {"kcud1", KEY_DOWN}, {"kcuu1", KEY_UP}, {"kcub1", KEY_LEFT}, {"kcuf1", KEY_RIGHT}, {"knp", KEY_NPAGE},
    {"kpp", KEY_PPAGE}, {"kcancel", KEY_CANCEL}, {"kcmnd", KEY_COMMAND}, {"krcmnd", KEY_RCOMMAND},
    {"khelp", KEY_HELP}, {"kprint", KEY_PRINT}, {"kpr1", KEY_PR1}, {"kpscr", KEY_PSCR}, {"kf0", KEY_F0},
    {"kf1", KEY_F0 + 1}, {"kf2", KEY_F0 + 2}, {"kf3", KEY_F0 + 3}, {"kf4", KEY_F0 + 4}, {"kf5", KEY_F0 + 5},
    {"kf6", KEY_F0 + 6}, {"kf7", KEY_F0 + 7}, {"kf8", KEY_F0 + 8}, {"kf9", KEY_F0 + 9}, {"kf10", KEY_F0 + 10},
    {"kf11", KEY_F0 + 11}, {"kf12", KEY_F0 + 12}, {"kf13", KEY_F0 + 13}, {"kf14", KEY_F0 + 14},
    {"kf15", KEY_F0 + 15}, {"kf16", KEY_F0 + 16}, {"kbs", KEY_BACKSPACE}, {"knhelp", KEY_NHELP},
    {"kfinish", KEY_FINISH}, {"kcopy", KEY_COPY}, {"krfr", KEY_REFRESH}, {"kfind", KEY_FIND},
    {"kmsg", KEY_MESSAGE}, {"ksend", KEY_SEND}, {"kent", KEY_ENTER}, {"kich1", KEY_IC}, {"kil1", KEY_IL},
    {"kdch1", KEY_DC}, {"kdl1", KEY_DL}, {"kel", KEY_EOL}, {"kind", KEY_SF}, {"kri", KEY_SR},
    {"khome", KEY_HOME}, {"kbt", KEY_BTAB}, {"moused1", KEY_MOUSE_DOWN}, {"mouseu1", KEY_MOUSE_UP},
    {"mousec1", KEY_MOUSE_CLICK},
};
// clang-format on

static int wake_pipe[2] = {-1, -1};
static std::string held;  // bytes of a sequence that was no key, returned one by one

// One byte from standard input; -1 at its end, after an error, a wake-up (EINTR) or when the time is over
// (ETIMEDOUT). Where no terminal says otherwise, a line ends with Enter. Bytes are taken one at a time, so
// that what is typed ahead is left for a child program.
static int _getchar(milliseconds limit = for_ever) {
    auto end = clock_type::now() + limit;
    for (;;) {
        if (limit == for_ever && !await_input(STDIN_FILENO)) return -1;
        pollfd input{STDIN_FILENO, POLLIN, 0};
        auto left = std::max(std::chrono::ceil<milliseconds>(end - clock_type::now()), milliseconds(0));
        int ready = limit == for_ever ? 1 : poll(&input, 1, static_cast<int>(left.count()));
        if (ready < 0 && errno == EINTR) continue;
        if (ready < 0) return -1;
        if (ready == 0) {
            errno = ETIMEDOUT;
            return -1;
        }
        unsigned char byte;
        errno = 0;
        ssize_t count = read(STDIN_FILENO, &byte, 1);
        if (count == 1) {
            bool was_mapped = _typed_before > 0 && _typed_before--;
            return byte == '\n' && (was_mapped || !isatty(STDIN_FILENO)) ? '\r' : byte;
        }
        if (count == 0 || errno != EAGAIN) return -1;
    }
}

// The next byte of a sequence, NUL as 128.
static int next_byte(milliseconds limit) {
    if (!held.empty()) {
        int byte = static_cast<unsigned char>(held.front());
        held.erase(0, 1);
        return byte;
    }
    int byte = _getchar(limit);
    return byte == 0 ? 128 : byte;
}

static int read_number(int& next) {
    int value = 0;
    for (; next >= '0' && next <= '9'; next = _getchar(sequence_wait))
        value = std::min(value * 10 + next - '0', 9999);
    return value;
}

// Reads the rest of a mouse report, whose shape follows the first '%' of its capability. 0: not wanted.
static int mouse_map(int code) {
    const char* shape = code == KEY_MOUSE_DOWN    ? cur_term->str("moused1")
                        : code == KEY_MOUSE_UP    ? cur_term->str("mouseu1")
                        : code == KEY_MOUSE_CLICK ? cur_term->str("mousec1")
                                                  : nullptr;
    if (!shape) return code;
    std::string_view rest = shape;
    rest.remove_prefix(std::min(rest.find('%'), rest.size()));
    int next = -1;  // read already, not compared yet
    auto read_next = [&next] { return next >= 0 ? std::exchange(next, -1) : _getchar(sequence_wait); };
    for (std::size_t i = 0; i < rest.size(); i++) {
        int byte = read_next();
        if (rest[i] != '%') {
            if (byte != static_cast<unsigned char>(rest[i])) return 0;
            continue;
        }
        char field = ++i < rest.size() ? rest[i] : '\0';
        if (field != 'c' && field != 'r') return 0;
        next = byte;
        (field == 'c' ? x_mouse_col : x_mouse_row) = read_number(next);
    }
    return x_mouse_allowed ? code : 0;
}

// Whether these bytes are the start of a key that the description doesn't know, such as End or Ctrl-Right;
// the rest of it is taken then. Nobody types "Escape [" by hand, so over a slow line the rest may come late.
// "Escape O" can be a cancel and an option's letter, unless it comes at once.
static bool take_unknown_key(std::string& bytes, bool is_late) {
    auto at = [&](std::size_t i) {
        while (bytes.size() <= i) {
            int byte = next_byte(bytes.starts_with("\033[") ? sequence_wait : burst_wait);
            if (byte < 0) return '\0';
            bytes += static_cast<char>(byte);
        }
        return bytes[i];
    };
    if (at(0) != '\033') return false;
    if (at(1) == 'O') return !is_late && at(2) >= 'A' && at(2) <= 'Z';
    if (at(1) != '[') return false;
    std::size_t end = at(2) == '[' ? 3 : 2;  // function keys of consoles
    while (at(end) >= ' ' && at(end) < '@') end++;
    return at(end) >= '@' && at(end) <= '~';
}

// Holds what is typed in one go. False: it is no answer, or nothing came.
static bool take_answer() {
    constexpr std::size_t longest = 1000;  // a key may be stuck
    int byte = _getchar();
    if (byte < 0) return false;
    for (; byte >= 0 && held.size() < longest; byte = _getchar(typing_gap))
        held += static_cast<char>(byte == 0 ? 128 : byte);
    if (is_answer(held)) return true;
    errno = EINTR;
    return false;
}

// One key: a byte, or the code of a sequence; 0 for a key that the description lacks. Of any other sequence
// that doesn't match, the first byte is the key.
static int key_map() {
    if (is_answer && held.empty() && !take_answer()) return NO_KEY;
    int first = next_byte(for_ever);
    if (first < 0) return NO_KEY;
    std::string bytes(1, static_cast<char>(first));
    bool is_late = false;  // typed by hand, or sent over a slow line
    for (auto& key : _keys) {
        while (key.sequence.starts_with(bytes)) {
            if (key.sequence.size() == bytes.size()) return mouse_map(key.code);
            auto start = clock_type::now();
            int byte = next_byte(sequence_wait);
            is_late = is_late || clock_type::now() - start > burst_wait;
            if (byte < 0) {
                held.insert(0, bytes, 1);
                return first;
            }
            bytes += static_cast<char>(byte);
        }
    }
    if (take_unknown_key(bytes, is_late)) {
        beep();
        return 0;
    }
    held.insert(0, bytes, 1);
    return first;
}

static unsigned last_letter;        // 0 behind other keys
static std::size_t rest_of_letter;  // bytes that follow the one returned last

void forget_last_letter() {
    last_letter = 0;
}

// The bytes of a typed UTF-8 character, or as many as come.
static std::string take_character(int lead) {
    std::string bytes(1, static_cast<char>(lead));
    while (static_cast<int>(bytes.size()) < utf8_length(lead)) {
        const int byte = next_byte(sequence_wait);
        if (byte >= 0 && (byte & 0xC0) != 0x80) held.insert(held.begin(), static_cast<char>(byte));
        if (byte < 0 || (byte & 0xC0) != 0x80) break;
        bytes += static_cast<char>(byte);
    }
    return bytes;
}

// The first byte that stands for it, or for a letter near to it, in the data; 0 for a mark that has none, or
// when the terminal sends no UTF-8. A letter that some systems paste in two parts becomes one, which comes in
// place of the first part.
static int typed_character(int lead) {
    std::string bytes = take_character(lead);
    const bool in_utf8 = output_encoding() == character_output::data_is_utf8;
    const unsigned longest = in_utf8 ? 0x10FFFF : 0xFF;
    const unsigned code = is_utf8(bytes) ? typed_letter(first_utf8_letter(bytes).code) : 0;
    if (code != 0) append_utf8(bytes = "", code);
    if (code == ' ') {
        last_letter = code;
        return ' ';
    }
    if (const unsigned whole = composed_letter(last_letter, code); whole && whole <= longest) {
        std::string letter;
        append_utf8(letter, whole);
        held.insert(0, letter);
        last_letter = 0;
        return KEY_BACKSPACE;
    }
    const bool is_refused_mark = !in_utf8 && columns_of_letter(code) == 0;
    if (!is_refused_mark) last_letter = code;
    if (!in_utf8) {
        if (code < 0xA0 || is_refused_mark) return 0;
        std::string letters;
        append_data(letters, code);
        if (letters == "?") letters = in_single_bytes(bytes);
        if (letters.empty()) return 0;
        if (letters == "?") beep();
        held.insert(0, utf8_from_data(letters.substr(1)));
        return static_cast<unsigned char>(letters[0]);
    }
    if (code == 0) return 0;
    held.insert(0, bytes, 1);
    rest_of_letter = bytes.size() - 1;
    return static_cast<unsigned char>(bytes[0]);
}

static bool begins_character(int key, const WINDOW* window) {
    if (key < 0x80 || key > 0xFF) return false;
    if (output_encoding() != character_output::data_is_utf8)
        return output_encoding() == character_output::utf8;
    if (!window->use_keypad) return false;
    const bool goes_on = key < 0xC0 && rest_of_letter > 0;
    rest_of_letter -= goes_on;
    return !goes_on;
}

static int read_key(const WINDOW* window) {
    for (;;) {
        int key = window->use_keypad ? key_map() : _getchar();
        if (key < 0) key = NO_KEY;
        if (begins_character(key, window)) {
            key = typed_character(key);
            if (!key) beep();
        } else if (key < 0x80 || key > 0xFF) {
            last_letter = key < 0x80 ? static_cast<unsigned>(key) : 0;
        }
        if (key) return key;
    }
}

bool await_input(int file) {
    static clock_type::duration idle{};  // since the last key; the time that the program works doesn't count
    pollfd inputs[] = {{file, POLLIN, 0}, {wake_pipe[0], POLLIN, 0}};
    const auto start = clock_type::now();
    const auto rest =
        std::chrono::ceil<milliseconds>(std::max(typing_pause - idle, clock_type::duration::zero()));
    user_has_paused = false;
    const int ready = poll(inputs, 2, awaits_pause && awaits_pause() ? static_cast<int>(rest.count()) : -1);
    idle += clock_type::now() - start;
    if (ready < 0) return false;
    if (ready == 0) {
        idle = {};
        user_has_paused = true;
        errno = EINTR;
        return false;
    }
    if (!inputs[1].revents) {
        last_key_at = clock_type::now();
        idle = {};
        return true;
    }
    char drained[64];
    while (read(wake_pipe[0], drained, sizeof drained) > 0) continue;
    errno = EINTR;
    return false;
}

void prepare_key_wake() {
    if (wake_pipe[0] < 0 && pipe2(wake_pipe, O_NONBLOCK | O_CLOEXEC) != 0) wake_pipe[0] = wake_pipe[1] = -1;
}

int read_input_byte() {
    return _getchar();
}

void flushinp() {
    x_drop_keys();
    if (!_batched && !x_windows) tcflush(_tty_ch, TCIFLUSH);
    held.clear();
    _typed_before = 0;
}

void drop_keys_until_pause() {
    constexpr milliseconds longest{5000};  // a key that is stuck doesn't stop the program
    constexpr milliseconds next_key{200};  // who types without looking at the screen has pressed it by then
    const int file = x_windows ? x_descriptor() : STDIN_FILENO;
    if (_batched || (!x_windows && !isatty(file)))
        return;  // what somebody has written down isn't typed ahead
    pollfd input{file, POLLIN, 0};
    const auto start = clock_type::now();
    auto pause_ends = last_key_at + next_key;
    if (!held.empty() || poll(&input, 1, 0) > 0) pause_ends = start + typing_gap;
    flushinp();
    for (auto now = start; now < start + longest; now = clock_type::now()) {
        const auto left = std::max(std::chrono::ceil<milliseconds>(pause_ends - now), milliseconds(0));
        if (poll(&input, 1, static_cast<int>(left.count())) <= 0 || input.revents != POLLIN) break;
        flushinp();
        pause_ends = clock_type::now() + typing_gap;
    }
}

void register_keys() {
    prepare_key_wake();
    _keys.clear();
    for (auto& [name, code] : key_capabilities) {
        std::string sequence = cur_term->text(name).value_or("");
        if (code == KEY_MOUSE_DOWN || code == KEY_MOUSE_UP || code == KEY_MOUSE_CLICK)
            sequence.resize(std::min(sequence.find('%'), sequence.size()));
        if (!sequence.empty()) _keys.push_back({sequence, code});
    }
}

void wake_key_read() {
    int before = errno;
    // A full pipe wakes just as well.
    [[maybe_unused]] ssize_t count = write(wake_pipe[1], "", 1);
    errno = before;
}

void keypad(WINDOW* window, bool on) {
    window->use_keypad = on;
}

int wgetch(WINDOW* window) {
    if (_batched) return 0;
    slave_off();
    settle_cursor();
    bool set_raw = _echoit && !_rawmode;
    if (set_raw) raw();
    int key = x_windows ? x_getchar() : read_key(window);
    if (key == NO_KEY) redraw_resized_window();
    if (_echoit && key < 128) {
        wmove(curscr, window->cur_row + window->beg_row, window->cur_col + window->beg_col);
        waddch(curscr, key);
        waddch(window, key);
    }
    if (set_raw) noraw();
    return key;
}

double emulator_version(std::string_view text) {
    int major = 0;
    std::size_t i = 0;
    for (; i < text.size() && text[i] >= '0' && text[i] <= '9'; i++)
        major = std::min(major * 10 + text[i] - '0', 1000);
    std::size_t dot = text.find('.', i);
    int minor =
        dot < text.size() - 1 && text[dot + 1] >= '0' && text[dot + 1] <= '9' ? text[dot + 1] - '0' : 0;
    return (major * 10 + minor) / 10.0;
}

double zorclient_version() {
    static bool asked = false;
    if (std::exchange(asked, true) || _zorclient_version < 2.1) return _zorclient_version;
    flushinp();
    put_string("\033 ");
    flush_terminal();
    std::string reply;
    auto end = clock_type::now() + milliseconds(10000);
    for (;;) {
        int byte =
            _getchar(std::max(std::chrono::ceil<milliseconds>(end - clock_type::now()), milliseconds(0)));
        if (byte < 32) break;
        if (reply.size() < 19) reply += static_cast<char>(byte);
    }
    if (reply.starts_with('P'))
        _zorclient_version = std::max(_zorclient_version, emulator_version(reply.substr(1)));
    return _zorclient_version;
}
