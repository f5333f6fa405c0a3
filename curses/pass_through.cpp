#include "curses/pass_through.h"

#include <cstdio>

#include "curses/client_mode.h"
#include "curses/curses.h"

std::uint8_t _slave_on = 0;

static constexpr std::string_view client_printer_on = "\033d~[(ON])", client_printer_off = "\033d~[(OFF])";

// Not through `_putchar`, which is for the screen and ends the pass-through.
static int put_byte(int byte) {
    return std::fputc(byte, stdout);
}

static bool terminal_has_printer() {
    return cur_term && cur_term->str("mc5") && cur_term->str("mc4");
}

int have_slave() {
    return zorclient_mode == 1 || terminal_has_printer();
}

int slave_on() {
    if (_slave_on) return 1;
    if (!zorclient_mode && !terminal_has_printer()) return 0;
    multi_putchar(0);
    if (zorclient_mode) {
        di_puts(client_printer_on);
    } else {
        tputs(cur_term->str("mc5"), 1, put_byte);
    }
    flush_terminal();
    _slave_on = 1;
    return 1;
}

int slave_off() {
    if (!_slave_on) return 0;
    if (zorclient_mode) {
        di_puts(client_printer_off);
    } else if (cur_term) {
        tputs(cur_term->str("mc4"), 1, put_byte);
    }
    flush_terminal();
    _slave_on = 0;
    return 1;
}

int wrt_slave(const char* text) {
    if (zorclient_mode) return wrt_slave_sz(text);
    if (!slave_on()) return 0;
    tputs(text, 1, put_byte);
    flush_terminal();
    return 1;
}

int wrt_slave_sz(std::string_view bytes) {
    if (!slave_on()) return 0;
    di_puts(bytes);
    flush_terminal();
    return 1;
}

void di_puts(std::string_view text) {
    if (!text.empty()) std::fwrite(text.data(), 1, text.size(), stdout);
}
