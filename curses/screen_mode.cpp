// Leaving screen mode for a while or for good, and the switch between normal and wide (132-column) mode.
#include <algorithm>
#include <cstdio>
#include <utility>

#include "curses/internal.h"
#include "lib/program_hooks.h"

bool _endwin = false;
bool _endmove = true;
bool _are_wide = false;

void enter_screen_mode() {
    // On the screen a refresh leaves in one write, in the shell's mode every line by itself.
    static char buffer[32768];
    std::setvbuf(stdout, buffer, _IOFBF, sizeof buffer);
    for (const char* capability : {cur_term->str("is1"), cur_term->str("cvvis"), cur_term->str("smcup"),
                                   cur_term->str("smkx"), _are_wide ? cur_term->str("swide") : nullptr})
        put_string(capability);
    _endwin = false;
    _screen_lost = true;
}

void tmp_endwin() {
    if (_batched && std::exchange(_putchar_output, false)) std::putchar('\n');
    if (_batched || _endwin || !curscr) {
        std::fflush(stdout);
        return;
    }
    def_prog_mode();
    // Drawing may be suppressed by now, but whoever uses the terminal next needs it in its own state.
    std::uint8_t suppressed = std::exchange(_no_output, 0);
    if (_endmove) {
        move_terminal_cursor(LINES - 1, 0);
        record_cursor(LINES - 1, 0);
    }
    _attroff();
    _endwin = true;
    if (_are_wide) put_string(cur_term->str("snorm"));
    for (const char* capability :
         {cur_term->str("rs1"), cur_term->str("cnorm"), cur_term->str("rmcup"), cur_term->str("rmkx")})
        put_string(capability);
    std::fflush(stdout);
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    _no_output = suppressed;
    resetty();
}

void endwin() {
    tmp_endwin();
}

int make_wide_scr() {
    if (!_can_do_wide || _are_wide) return 0;
    _are_wide = true;
    put_string(cur_term->str("swide"));
    std::fflush(stdout);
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
    put_string(cur_term->str("snorm"));
    std::fflush(stdout);
    if (cur_term->flag("sclr")) wrefresh(curscr);
    return 1;
}
