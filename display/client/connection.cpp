// Messages to the workstation client, and the life of the connection: start, announcement, suspension, end.
#include <unistd.h>

#include <algorithm>

#include "curses/keyboard.h"
#include "curses/pass_through.h"
#include "display/client/protocol.h"
#include "display/client/services.h"
#include "display/internal.h"
#include "lib/base64.h"
#include "lib/site/paths.h"
#include "lib/site/release.h"
#include "lib/text.h"

// Composes messages to the client and keeps the state of the connection in di_serv. A message is
// an escape, 'm', a command, numbers each followed by a letter, perhaps a text, and a CR.
// di_serv_begin is the usual way in: it first takes back a suspended line and announces the
// program if need_init is set, and only then starts the message. Suspending or ending sets both
// flags again, so the next di_serv_begin reopens the line by itself.
di_serv_connection di_serv;

// --- messages ---

di_serv_message::di_serv_message(std::string_view command) : bytes{di_escape, 'm'} {
    bytes += command;
}

// put_int(9, 'F') adds "9F".
di_serv_message& di_serv_message::put_int(std::uint32_t value, char letter) {
    bytes += std::to_string(value);
    bytes += letter;
    return *this;
}

di_serv_message& di_serv_message::put_int_if(bool wanted, std::uint32_t value, char letter) {
    return wanted ? put_int(value, letter) : *this;
}

di_serv_message& di_serv_message::put_nonzero(std::uint32_t value, char letter) {
    return put_int_if(value != 0, value, letter);
}

di_serv_message& di_serv_message::put_real(double value, char letter) {
    // %g turns to an exponent below 0.0001, as in 5e-05 for 0.00005, so such values go out as 0.
    bytes += value >= 0.0001 ? text_format("%g", value) : "0";  // the client reads no sign and no exponent
    bytes += letter;
    return *this;
}

static bool needs_base64(char byte) {
    return static_cast<unsigned char>(byte) < ' ' && byte != '\n' && byte != '\t';
}

// The byte after the numbers tells the client how to read the text: ';' for plain, ':' for base64.
// With no text given, the CR follows directly.
void di_serv_message::end_msg(di_text given) {
    if (!given.given()) return di_serv_write(bytes + '\r');
    const std::string_view text = without_trailing_blanks(before_nul(given));
    if (!di_serv.b64_ok || std::ranges::none_of(text, needs_base64)) return end_msg_as_is(text);
    di_serv_write(bytes + ':' + base64_encode(text) + '\r');
}

void di_serv_message::end_msg_as_is(std::string_view text) {
    bytes += ';';
    // A CR would end the message early and an escape would begin another, so both are dropped.
    for (const char byte : before_nul(text))
        if (byte != '\r' && byte != di_escape) bytes += byte;
    bytes += '\r';
    di_serv_write(bytes);
}

void di_serv_write(std::string_view bytes) {
    if (!di_serv.started || di_serv.lost || _batched) return;
    slave_off();
    put_terminal_bytes(bytes);
}

void di_serv_flush() {
    flush_terminal();
}

// --- the connection ---

bool di_serv_connected() {
    return di_serv.started && di_client_mode();
}

void di_serv_start() {
    constexpr int no_terminal = 4, largest_screen = 255;
    DISP_WLINES = DISP_WCOLS = largest_screen;
    // Takes the first of descriptors 0 to 3 that is a terminal; 4 means that none is.
    for (_tty_ch = 0; _tty_ch < no_terminal && !isatty(_tty_ch);) _tty_ch++;
    // The shell's modes must be saved before the changes below, and the program's after them.
    def_shell_mode();
    gettmode();
    _ack_window = _conf_window = 1;
    nonl();
    cbreak();
    noecho();
    def_prog_mode();
    prepare_key_wake();
    hold_terminal_output(true);
    di_serv.started = true;
    di_serv.suspended = false;
}

static std::string_view release_text() {
    constexpr std::string_view text = release, word = "Release ";
    return trimmed(text.substr(text.find(word) + word.size()));
}

static void di_serv_init() {
    constexpr int protocol_level = 4;
    // Cleared first, because what runs during the wait below may call di_serv_begin, which would
    // announce again.
    di_serv.need_init = false;
    if (!di_serv.process_id) {
        di_serv.process_id = static_cast<std::uint32_t>(getpid());
        di_serv.echo_input = !isatty(STDOUT_FILENO);
    }
    di_serv_message("pi")
        .put_int(protocol_level, 'F')
        .put_int_if(!environment_text("ZORDEFDATAGRID").empty(), 1, 'D')
        .put_int(di_serv.process_id, 'P')
        .put_int(1, 'A')
        .end_msg(release_text());
    // Only the first announcement waits for the client's version; later ones return here.
    if (di_serv.version_known) return;
    while (!di_serv.version_known && !must_backout && di_serv_connected()) di_serv_reply();
    if (di_serv.version_known) check_version();
}

void di_serv_resume() {
    if (!di_serv_connected()) return;
    // The line's modes are put back before the announcement, which must not go out in the shell's
    // modes.
    if (di_serv.suspended) {
        di_serv.suspended = false;
        reset_prog_mode();
        hold_terminal_output(true);
    }
    if (di_serv.need_init) di_serv_init();
}

di_serv_message di_serv_begin(std::string_view command) {
    di_serv_resume();
    return di_serv_message(command);
}

double di_serv_version() {
    if (!di_serv.version_known) di_serv_resume();
    return _zorclient_version;
}

static void give_line_back() {
    hold_terminal_output(false);
    resetty();
    di_serv.need_init = di_serv.suspended = true;
}

void di_serv_tmp_end() {
    // A second call would save the shell's modes as the program's.
    if (di_serv.suspended) return;
    def_prog_mode();
    di_serv_begin("pi0P").end_msg();
    give_line_back();
}

void di_serv_end() {
    if (di_serv.suspended) {
        reset_prog_mode();  // in the shell's modes the line may change the message's CR
    } else {
        def_prog_mode();
    }
    // Made without di_serv_begin, which would announce a suspended program again just to end it.
    di_serv_message("pd").put_int(di_serv.process_id, 'P').end_msg();
    give_line_back();
}
