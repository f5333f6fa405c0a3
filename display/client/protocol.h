// The line to the workstation client, for the files of this folder: messages go out on standard output, keys
// and replies come in on standard input.
//
// 1. A message is ESC 'm', a command, numbers that each end in a letter, perhaps a text, and CR.
// 2. No text can end its message or begin another: CR and ESC go out in base64 or not at all.
// 3. A message is written in one piece. Output is flushed before every wait, and otherwise seldom.
// 4. di_getchar is the only reader, and takes no byte too many: the rest may be for a child program.
// 5. Notices are served between messages and between replies, never inside one.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "display/display.h"

constexpr char di_escape = '\033';

// --- to the client ---

class di_serv_message {
  public:
    explicit di_serv_message(std::string_view command);
    di_serv_message& put_int(std::uint32_t value, char letter);
    di_serv_message& put_int_if(bool wanted, std::uint32_t value, char letter);
    di_serv_message& put_nonzero(std::uint32_t value, char letter);
    di_serv_message& put_real(double value, char letter);
    // These send it. The text loses its trailing blanks, and goes in base64 when it must and can.
    void end_msg(di_text text = {});
    void end_msg_as_is(std::string_view text);  // with its blanks, never in base64

  private:
    std::string bytes;
};

// Takes the line back after a child and announces the program, when that is due.
[[nodiscard]] di_serv_message di_serv_begin(std::string_view command);
void di_serv_resume();                       // that alone
void di_serv_write(std::string_view bytes);  // unframed
void di_serv_flush();

void di_serv_start();
void di_serv_tmp_end();
void di_serv_end();

// Whether the user sits at the client. Nothing is sent otherwise, and every wait gives di_key_cancel.
bool di_serv_connected();

struct di_serv_connection {
    bool started = false, suspended = false, lost = false;
    bool need_init = true;  // the next message must announce the program first
    bool version_known = false;
    bool b64_ok = false;
    bool echo_input = false;  // standard output is no terminal
    std::uint32_t process_id = 0;
};
extern di_serv_connection di_serv;

// Ends the program, with an explanation on a character screen, when the client is too old.
void check_version();

// --- from the client ---

constexpr int di_key_none = -9997;  // nothing to return: an input request is repeated

// What a wait is for, and the text that it got.
struct di_serv_wait {
    enum kind { key, button, text_input, service };  // only a button wait tells TAB from Enter
    kind purpose = service;
    di_window* window = nullptr;
    std::size_t room = 0;  // for the text
    std::string text = {};

    void give_text(std::span<char> buffer) const;  // a NUL follows where there is room
};

// Flushes, and reads keys and replies until one has a result.
int di_serv_reply(di_serv_wait& wait);
int di_serv_reply();  // of a service whose answer has no text

// A byte; di_key_cancel in a back-out, di_key_timeout, or di_key_none after another signal. A lost line is a
// hang-up.
int di_getchar();
// The same inside a sequence, which a notice must not cut in two: never di_key_none.
int di_getchar_of_sequence();

// What follows ESC 'n'.
struct di_client_reply {
    int letter = 0, mouse_event = 0;
    int field_id = 0, window_id = 0, flags = 0;                              // I, P, F
    int code = -1, column = -1, row = -1, foreground = -1, background = -1;  // S, X, Y, C, B
    double version = 0;
    std::optional<std::string> text;
};
// Does what the reply asks for; without a result the wait goes on.
std::optional<int> di_serv_act_on(const di_client_reply& reply, di_serv_wait& wait);

extern int x_scroll_bar_thumb;

// Runs the installation's launcher with the words of a request that the user has made on the client.
void LaunchApp(std::string_view request);

// --- operations of the back end ---

int di_serv_act_win(di_window* window, std::string_view title);

di_field* di_serv_act_fld(di_field* field, di_text text, int focus);
di_field* di_serv_upd_fld(di_field* field, int mode, std::uint32_t bits, double row, double col,
                          std::uint16_t foreground, std::uint16_t background, di_text text);
void di_serv_dest_fld(di_field* field, int flag);
int di_serv_fld_hlp(di_field* field, di_text text);
void di_serv_col_sort_order(di_field* column, int order);
[[nodiscard]] di_serv_message di_serv_begin_for(std::string_view command, const di_field& field);  // I and P
void di_serv_keep_text(di_field* field, std::string_view text, int row);  // the client shows it now

void di_serv_rev_curr(di_field* review, int row);
void di_serv_rev_hilite_row(di_field* grid, int row, int flag);
void di_serv_rev_scroll(di_window* window, di_field* review, int first_row, int last_row, int up);
void di_serv_rev_clear(di_window* window, di_field* review, int first_row, int last_row);
void di_serv_set_scroll_bar(di_window* window, di_field* review, int position);

int di_serv_input(di_field* field, std::span<char> buffer, int length, int flags);
int di_serv_input_col(di_field* column, int row, std::span<char> buffer, int length, int flags);
int di_serv_button(di_window* window, di_key current);
int di_serv_check_box(di_field* field);
int di_serv_input_char(di_window* window);
int di_serv_get_fld_text(di_field* field, std::span<char> buffer);
