// The terminal line's modes: the changes that screens need, and the saved copies to go back to.
//
// The copies hold every setting of the line, so the shell gets back exactly what it had.
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>

#include "curses/extras.h"
#include "curses/internal.h"
#include "curses/x11/x11.h"
#include "lib/program_hooks.h"

// Set by cbreak and raw and cleared by nocbreak; nl copies it into _pfast.
bool _rawmode = false;
bool _pfast = false;
bool _echoit = true;
bool GT = false;
// Bytes already waiting when the mapping of return to newline was switched off. The driver maps on
// arrival, so their returns have become newlines.
int _typed_before = 0;

static termios _tty{};  // the working copy
static termios start_modes{}, program_modes{};

static int apply() {
    if (_batched || x_windows) return 1;
    termios before;
    // Asked before the change, because afterwards the old input mapping can't be read any more.
    const bool was_mapped = tcgetattr(_tty_ch, &before) == 0 && (before.c_iflag & ICRNL);
    // A signal ends the wait for a slow line without a change. A program that is ending doesn't wait again.
    int when = TCSADRAIN;
    while (tcsetattr(_tty_ch, when, &_tty) != 0 && errno == EINTR)
        if (_no_output) when = TCSANOW;
    if (was_mapped && !(_tty.c_iflag & ICRNL) && ioctl(_tty_ch, FIONREAD, &_typed_before) != 0)
        _typed_before = 0;
    return 1;
}

static void read_modes() {
    termios now;
    // If the line can't be read, the working copy keeps its last contents.
    if (tcgetattr(_tty_ch, &now) == 0) _tty = now;
}

static void save(termios& copy) {
    read_modes();
    copy = _tty;
}

// Bits are cleared before others are set, so a bit in both masks ends up on.
static void change(tcflag_t& flags, tcflag_t on, tcflag_t off) {
    flags = (flags & ~off) | on;
}

void gettmode() {
    if (_batched || tcgetattr(_tty_ch, &_tty) != 0) return;
    // Must come before the changes below, so that start_modes holds the settings found at the
    // start.
    savetty();
    ospeed = static_cast<int>(cfgetospeed(&_tty));
    change(_tty.c_iflag, IGNPAR | ICRNL, INLCR | IGNCR | IUCLC | IMAXBEL);
    change(_tty.c_oflag, OPOST | ONLCR, OCRNL | ONOCR | ONLRET | TABDLY);
    change(_tty.c_lflag, ISIG | ICANON | ECHO | ECHOE | ECHOK, XCASE);
    _tty.c_cc[VINTR] = 0x10;  // Ctrl-P: Ctrl-C is a key of the display
    _tty.c_cc[VERASE] = 0x08;
    for (int character : {VQUIT, VKILL, VSUSP, VLNEXT}) _tty.c_cc[character] = _POSIX_VDISABLE;
    GT = false;
    apply();
}

void savetty() {
    save(start_modes);
}
void def_prog_mode() {
    save(program_modes);
}
// Refreshes the working copy alone; resetty goes back to what savetty stored.
void def_shell_mode() {
    read_modes();
}

void resetty() {
    if (_batched) return;
    _tty = start_modes;
    apply();
}

// Attributes and pending output go first, while the line is still in the modes they were made for.
void reset_shell_mode() {
    if (_batched) return;
    _attroff();
    flush_terminal();
    resetty();
}

int baudrate() {
    constexpr int speeds[] = {0,   50,   75,   110,  134,  150,  200,   300,
                              600, 1200, 1800, 2400, 4800, 9600, 19200, 38400};
    // The four low bits of the flags are the speed code: 13 gives 9600. Codes marked with CBAUDEX
    // lie beyond the table and are reported as 38400.
    return speeds[_tty.c_cflag & CBAUDEX ? B38400 : _tty.c_cflag & B38400];
}

void reset_prog_mode() {
    if (_batched) return;
    _tty = program_modes;
    apply();
}

int cbreak() {
    if (_batched) return 1;
    _rawmode = true;
    change(_tty.c_iflag, 0, ICRNL | INLCR | IGNCR);
    change(_tty.c_oflag, 0, OPOST);
    change(_tty.c_lflag, ISIG, ICANON);
    // A read returns as soon as one byte is there, with no time limit.
    _tty.c_cc[VMIN] = 1;
    _tty.c_cc[VTIME] = 0;
    return apply();
}

int nocbreak() {
    if (_batched) return 1;
    _rawmode = false;
    change(_tty.c_iflag, ICRNL, 0);
    change(_tty.c_oflag, OPOST, 0);
    change(_tty.c_lflag, ISIG | ICANON, 0);
    // POSIX lets VMIN share a slot with VEOF. Where it does, cbreak's 1 has replaced the
    // end-of-file character, so the saved one is put back.
    _tty.c_cc[VEOF] = start_modes.c_cc[VEOF];
    return apply();
}

// Unlike cbreak, this also turns ISIG off, so the interrupt key arrives as an ordinary byte.
int raw() {
    if (_batched) return 1;
    _rawmode = _pfast = true;
    change(_tty.c_iflag, 0, ICRNL | INLCR | IGNCR);
    change(_tty.c_oflag, 0, OPOST);
    change(_tty.c_lflag, 0, ISIG | ICANON);
    _tty.c_cc[VMIN] = 1;
    _tty.c_cc[VTIME] = 0;
    return apply();
}

int noraw() {
    if (_batched) return 1;
    // nocbreak turns OPOST back on but leaves ONLCR as it is, so that flag decides whether
    // newlines will be mapped again.
    _pfast = !(_tty.c_oflag & ONLCR);
    return nocbreak();
}

int noecho() {
    if (_batched) return 1;
    change(_tty.c_lflag, 0, ECHO | ECHOE | ECHOK | ECHONL);
    _echoit = false;
    return apply();
}

int echo() {
    if (_batched) return 1;
    change(_tty.c_lflag, ECHO | ECHOE, 0);
    _echoit = true;
    return apply();
}

int nonl() {
    if (_batched) return 1;
    change(_tty.c_iflag, 0, ICRNL | INLCR | IGNCR);
    change(_tty.c_oflag, 0, ONLCR | OCRNL);
    _pfast = true;
    return apply();
}

int nl() {
    if (_batched) return 1;
    change(_tty.c_iflag, ICRNL, 0);
    change(_tty.c_oflag, ONLCR, 0);
    // While cbreak or raw holds OPOST off, ONLCR has no effect, so _pfast has to stay set.
    _pfast = _rawmode;
    return apply();
}

// The driver adds a return to a newline only when both flags are on.
bool newline_returns() {
    return (_tty.c_oflag & OPOST) && (_tty.c_oflag & ONLCR);
}
