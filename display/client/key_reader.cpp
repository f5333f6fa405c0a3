// What the workstation client sends: plain keys, function keys, escape keys, and the grammar of its replies.
// What a reply means is in replies.cpp.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <csignal>
#include <limits>
#include <utility>

#include "curses/keyboard.h"
#include "display/client/protocol.h"
#include "display/internal.h"
#include "display/process/notices.h"
#include "display/process/notifications.h"
#include "lib/base64.h"

// Results that stay inside this file.
constexpr int read_on = -9999, escape_seen = -9998, interrupted = -9996;

static int lost_client() {
    // The flags are set before the signal, whose handler may run before kill returns. From here on
    // di_serv_write drops its bytes and next_byte gives di_key_cancel without reading.
    di_serv.lost = true;
    must_backout = 1;
    _no_output = 1;
    kill(getpid(), SIGHUP);  // the program must not go on to complete its transaction
    return di_key_cancel;
}

// Does what signals have asked for: the key that ends the wait, if they do.
static int after_signal() {
    serve_signals_in_wait();
    if (backout_eintr || must_backout > 0) return di_key_cancel;
    // di_key_none means that nothing has ended the wait.
    return temp_timeout && have_timeout ? di_key_timeout : di_key_none;
}

static int next_byte() {
    if (di_serv.lost || must_backout > 0 || _batched) return di_key_cancel;
    // A leftover EINTR would make the end of input look like a signal.
    errno = 0;
    const int byte = read_input_byte();
    return byte >= 0 ? byte : errno == EINTR ? interrupted : lost_client();
}

// --- keys ---

static int di_fn_key() {
    // clang-format off
    static constexpr int keys[] = {
        di_key_help, di_key_help2, di_key_command, di_key_finish, di_key_print_util, di_key_print_screen,
        di_key_customise, di_key_stop_all, di_key_info, di_key_help3, di_key_none, di_key_mail, di_key_none,
        di_key_none};
    // clang-format on
    const int letter = di_getchar_of_sequence();
    // A new escape breaks off the sequence. Its byte is already read, so escape_seen tells
    // di_serv_reply to go on with escape_key.
    if (letter == di_escape) return escape_seen;
    // A negative value is not a byte but a key from di_getchar, such as a cancel, and is handed
    // on.
    if (letter < '@' || letter >= '@' + std::ssize(keys)) return letter < 0 ? letter : read_on;
    const int end = di_getchar_of_sequence();
    if (end == di_escape) return escape_seen;
    if (end != '\r') return end < 0 ? end : di_key_none;
    // The letter is an index counted from '@': 'D' is 4, di_key_print_util. The CR must have come
    // first, or the key is dropped.
    const int key = keys[letter - '@'];
    const int left = key == di_key_none ? 0 : disp_proc_fn(key);
    // With di_key_none the asking function sends its request again, as the key's work may have
    // redrawn the window.
    return left ? left : di_key_none;
}

static int plain_key(int byte, const di_serv_wait& wait) {
    // While a field is current its text comes in a reply, so single printable characters are
    // ignored; with a window but no field they are keys.
    const bool in_field = wait.window && wait.window->current_field;
    switch (byte) {
        case '\r': return di_key_enter;
        // Tab moves on among buttons; elsewhere it completes the entry like Enter.
        case '\t': return wait.purpose == di_serv_wait::button ? di_key_tab : di_key_enter;
        case '\n': return di_key_down;
        case '\v': return di_key_up;
        case '\f': return di_key_right;
        case '\b': return in_field ? di_key_left : di_key_backspace;
        case 'V' & 0x1F: return di_key_left;
        case '^' & 0x1F: return di_key_cancel;
        case 'A' & 0x1F: return di_fn_key();
        case di_escape: return escape_seen;
        default: return byte >= ' ' && wait.window && !in_field ? byte : read_on;
    }
}

// --- replies ---

// The rest of a line, of which at most `room` bytes are kept: 0, or what has cut it short.
static int read_line(std::string& text, std::size_t room, bool with_blanks) {
    // Bytes beyond the room are still read up to the CR, so that they aren't taken for keys. A
    // room of 0 thus skips a line.
    for (;;) {
        const int byte = di_getchar_of_sequence();
        if (byte == '\r') return 0;
        if (byte < 0 || byte == di_escape) return byte < 0 ? byte : escape_seen;
        if (text.size() < room && (with_blanks || byte != ' ')) text += static_cast<char>(byte);
    }
}

static int read_text(di_client_reply& reply, std::size_t room, bool in_base64) {
    constexpr std::size_t longest_filter = 4 * 80, longest_launch = 511, longest_address = 29;
    // These three kinds of reply have limits of their own, whatever room the waiting call has.
    if (reply.letter == 'f') room = longest_filter;
    if (reply.letter == 'l') room = longest_launch;
    if (reply.letter == 'v') room = longest_address;
    std::string& text = reply.text.emplace();
    if (!in_base64) return read_line(text, room, true);
    // Base64 takes four characters for three bytes. A room of 40 allows 14 * 4 = 56 characters,
    // which decode to at most 42 bytes, cut to 40 below.
    const int end = read_line(text, (room + 2) / 3 * 4, false);
    text = base64_decode(text.c_str()).substr(0, room);
    return end;
}

namespace {

// The number that stands before a field's letter.
struct reply_number {
    // Wider than int, so that the first digit too many can be seen: 2147483647 passes and
    // 2147483648 is refused. The reader stops there, so this can't overflow either.
    std::int64_t whole = 0;
    double fraction = 0, place = 0;
    bool has_fraction = false;  // stays until a V takes it

    bool add_digit(int digit) {
        if (has_fraction) {
            // Each digit counts a tenth of the one before: for 6.4 the place goes from 1 to 0.1
            // and the fraction becomes 0.4.
            fraction += digit * (place /= 10);
        } else {
            whole = whole * 10 + digit;
        }
        return whole <= std::numeric_limits<int>::max();
    }
};

}  // namespace

// V is missing here because the version is a real number, which read_fields stores itself.
static int di_client_reply::*field_of(int letter) {
    switch (letter) {
        case 'I': return &di_client_reply::field_id;
        case 'P': return &di_client_reply::window_id;
        case 'F': return &di_client_reply::flags;
        case 'S': return &di_client_reply::code;
        case 'X': return &di_client_reply::column;
        case 'Y': return &di_client_reply::row;
        case 'C': return &di_client_reply::foreground;
        case 'B': return &di_client_reply::background;
        default: return nullptr;
    }
}

// 0 for a whole reply.
static int read_fields(di_client_reply& reply, std::size_t room) {
    // Numbers come before their letters and a text comes last: 5I2Y;abc gives field 5, row 2 and
    // the text abc. A letter without a number stores 0.
    for (reply_number number;;) {
        const int byte = di_getchar_of_sequence();
        if (byte == '\r') return 0;
        if (byte == ';' || byte == ':') return read_text(reply, room, byte == ':');
        if (byte >= '0' && byte <= '9') {
            if (number.add_digit(byte - '0')) continue;
            std::string dropped;  // its rest would be taken for keys, and its CR for Enter
            const int end = read_line(dropped, 0, true);
            return end ? end : read_on;
        }
        if (byte == '.') {
            number = {.whole = number.whole, .fraction = 0, .place = 1, .has_fraction = true};
        } else if (byte == 'V') {
            // In millionths, so that 6.4 is the same number as the 6.4 of a comparison.
            reply.version = std::round((static_cast<double>(number.whole) + number.fraction) * 1e6) / 1e6;
            number = {};
        } else if (const auto field = field_of(byte)) {
            // A number with a fraction is not stored under these letters. The mark stays, so after
            // 1.5X the number in 3Y is not stored either.
            if (!number.has_fraction) reply.*field = static_cast<int>(number.whole);
            number = {.has_fraction = number.has_fraction};
        } else {
            return byte < 0 ? byte : byte == di_escape ? escape_seen : read_on;
        }
    }
}

// A notice that is shown while a service is awaited has waits of its own, and the answer may come to them.
static std::optional<di_client_reply>* late_answer;
// Used in place of the room of the notice's wait, which says nothing about the size of the
// service's answer.
constexpr std::size_t longest_late_text = 0x10000;

static int act_on(const di_client_reply& reply, di_serv_wait& wait) {
    // No value means that the reply doesn't end the wait.
    return di_serv_act_on(reply, wait).value_or(read_on);
}

static int di_serv_read_reply(di_serv_wait& wait) {
    di_client_reply reply;
    int letter = reply.letter = di_getchar_of_sequence();
    // For a mouse reply a second letter names the event, and the fields follow that.
    if (letter == 'm') letter = reply.mouse_event = di_getchar_of_sequence();
    if (letter < 0 || letter == di_escape) return letter < 0 ? letter : escape_seen;
    // Only a wait that isn't for a service puts an 'r' reply aside; a service asked for during the
    // notice takes it as its own answer.
    const bool is_late = reply.letter == 'r' && late_answer && wait.purpose != di_serv_wait::service;
    if (const int end = read_fields(reply, is_late ? longest_late_text : wait.room)) return end;
    if (!is_late) return act_on(reply, wait);
    *late_answer = reply;
    // The notice goes on waiting for its own key; interrupted_wait acts on the stored answer once
    // the notice is done.
    return read_on;
}

static int escape_key(di_serv_wait& wait) {
    const int letter = di_getchar_of_sequence();
    switch (letter) {
        case 'E': return di_key_last_row;
        case 'F': return di_key_close;
        case 'I': return di_key_back_tab;
        case 'J': return di_key_previous;
        case 'K': return di_key_finish;
        // The result of the function is not used here: di_key_none has the request repeated.
        case 'M': disp_proc_fn(di_key_shortcut_menu); return di_key_none;
        case 'N': disp_proc_fn(di_key_favourites); return di_key_none;
        case 'S': return di_key_first_row;
        case 'T': return di_key_cancel;
        case 'X': return di_key_export;
        case 'n': return di_serv_read_reply(wait);
        default:
            if (letter < 0) return letter;
            disp_beep();
            return di_key_none;
    }
}

// An input request is repeated after a signal. A service can't be asked twice: its answer is still to come.
static int interrupted_wait(di_serv_wait& wait) {
    const scoped_value in_entry(di_in_entry, wait.purpose == di_serv_wait::text_input);
    if (wait.purpose != di_serv_wait::service) return after_signal();
    std::optional<di_client_reply> answer;
    int key;
    {
        // The address is in place only while signals are served. Outside this block a reply is
        // acted on directly.
        const scoped_value expecting(late_answer, &answer);
        key = after_signal();
    }
    // di_serv_reply flushes only before its loop, so what a notice has written must be sent here
    // before reading goes on.
    di_serv_flush();
    // An answer that has arrived counts before a key that would end the wait.
    if (answer) return act_on(*answer, wait);
    // di_key_none would make the caller ask again, so a service reads on instead.
    return key == di_key_none ? read_on : key;
}

int di_getchar() {
    const int byte = next_byte();
    // After a signal that ends nothing this gives di_key_none, which is not a byte of input.
    return byte == interrupted ? after_signal() : byte;
}

int di_getchar_of_sequence() {
    // Holds notices off in the middle of a sequence, where their own reading would take its
    // remaining bytes.
    const scoped_value<std::int16_t> no_notices(is_safe, 0);
    // A signal that ends nothing doesn't break the sequence: di_key_none is skipped and the next
    // byte awaited.
    for (;;)
        if (const int byte = di_getchar(); byte != di_key_none) return byte;
}

int di_serv_reply(di_serv_wait& wait) {
    if (!di_serv_connected()) return di_key_cancel;
    // The request may still be in the held output; unsent, it would leave both sides waiting.
    di_serv_flush();
    int key = read_on;
    // Goes on past bytes and replies that mean nothing to this wait. An escape that cuts a
    // sequence short is followed up at once, since its letter is the next byte.
    while (key == read_on) {
        const int byte = next_byte();
        key = byte == interrupted ? interrupted_wait(wait) : byte < 0 ? byte : plain_key(byte, wait);
        while (key == escape_seen) key = escape_key(wait);
    }
    return key;
}

int di_serv_reply() {
    // A text that arrives in this wait is dropped with it; only the key is returned.
    di_serv_wait wait;
    return di_serv_reply(wait);
}

void di_serv_wait::give_text(std::span<char> buffer) const {
    // The end mark is written only if there is room: a text of 5 bytes in a buffer of 5 has none,
    // so callers need the length.
    const std::size_t length = text.copy(buffer.data(), buffer.size());
    if (length < buffer.size()) buffer[length] = '\0';
}
