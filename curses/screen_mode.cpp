// Leaving screen mode for a while or for good, the switch between normal and wide (132-column) mode, and what
// happens when the user changes the size of his window.
#include <poll.h>
#include <stdio_ext.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <utility>

#include "curses/internal.h"
#include "curses/pass_through.h"
#include "curses/x11/x11.h"
#include "lib/program_hooks.h"

bool _endwin = false;
bool _endmove = true;
bool _are_wide = false;

// On the screen a refresh leaves in one write, in the shell's mode every line by itself.
static char screen_buffer[65536];
static bool buffers_screen = false;

void flush_terminal() {
    if (!buffers_screen) {
        std::fflush(stdout);
        return;
    }
    // fflush drops what a slow line hasn't taken yet when a signal comes.
    std::size_t sent = 0, pending = __fpending(stdout);
    while (sent < pending) {
        ssize_t count = write(STDOUT_FILENO, screen_buffer + sent, pending - sent);
        if (count > 0) sent += static_cast<std::size_t>(count);
        if (count >= 0) continue;
        // Another program on the terminal may have made it refuse what a slow line can't take at once.
        pollfd line{STDOUT_FILENO, POLLOUT, 0};
        if (errno == EAGAIN) poll(&line, 1, -1);
        if ((errno != EINTR && errno != EAGAIN) || _no_output) break;
    }
    __fpurge(stdout);
}

void hold_terminal_output(bool on) {
    flush_terminal();
    if (on) {
        std::setvbuf(stdout, screen_buffer, _IOFBF, sizeof screen_buffer);
    } else {
        std::setvbuf(stdout, nullptr, _IOLBF, 0);
    }
    buffers_screen = on;
}

void put_terminal_bytes(std::string_view bytes) {
    constexpr std::size_t half = sizeof screen_buffer / 2;  // so the stream never writes by itself
    for (std::size_t at = 0; at < bytes.size(); at += half) {
        if (__fpending(stdout) >= half) flush_terminal();
        di_puts(bytes.substr(at, half));
    }
    di_chars_output += std::ssize(bytes);
}

void enter_screen_mode() {
    hold_terminal_output(true);
    for (const char* capability : {cur_term->str("is1"), cur_term->str("cvvis"), cur_term->str("smcup"),
                                   cur_term->str("smkx"), _are_wide ? cur_term->str("swide") : nullptr})
        put_string(capability);
    _endwin = false;
    _screen_lost = true;
}

void tmp_endwin() {
    slave_off();
    if (_batched && std::exchange(_putchar_output, false)) std::putchar('\n');
    if (_batched || _endwin || !curscr) {
        flush_terminal();
        return;
    }
    def_prog_mode();
    // Drawing may be suppressed by now, but whoever uses the terminal next needs it in its own state.
    std::uint8_t suppressed = std::exchange(_no_output, 0);
    if (_endmove) {
        move_terminal_cursor(LINES - 1, 0);
        record_cursor(LINES - 1, 0);
    } else {
        settle_cursor();
    }
    _attroff();
    _endwin = true;
    if (_are_wide) put_string(cur_term->str("snorm"));
    for (const char* capability :
         {cur_term->str("rs1"), cur_term->str("cnorm"), cur_term->str("rmcup"), cur_term->str("rmkx")})
        put_string(capability);
    hold_terminal_output(false);
    _no_output = suppressed;
    resetty();
}

void endwin() {
    tmp_endwin();
    x_endwin();
}

int make_wide_scr() {
    if (!_can_do_wide || _are_wide) return 0;
    _are_wide = true;
    x_make_wide();
    put_string(cur_term->str("swide"));
    flush_terminal();
    if (cur_term->flag("sclr")) wrefresh(curscr);
    return 1;
}

int make_norm_scr() {
    if (!_are_wide) return 0;
    _are_wide = false;
    for (int row = 0; row < curscr->lines; row++) {
        cell* line = curscr->line[row];
        std::fill(line + (row < LINES ? COLS : 0), line + curscr->cols, BLANK);
    }
    x_make_norm();
    put_string(cur_term->str("snorm"));
    flush_terminal();
    if (cur_term->flag("sclr")) wrefresh(curscr);
    return 1;
}

static volatile std::sig_atomic_t window_changed = 0;

static void note_change(int) {
    window_changed = 1;
    wake_key_read();
}

void watch_window_size() {
    struct sigaction action {};
    action.sa_handler = note_change;
    action.sa_flags = SA_RESTART;
    sigaction(SIGWINCH, &action, nullptr);
}

void redraw_resized_window() {
    if (!window_changed) return;
    const int before = errno;
    window_changed = 0;
    winsize window{};
    const bool has_room = ioctl(_tty_ch, TIOCGWINSZ, &window) == 0 && window.ws_row >= screen_lines() &&
                          window.ws_col >= screen_cols();
    if (has_room) wrefresh(curscr);
    errno = before;
}
