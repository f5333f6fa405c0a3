// Moves the terminal's cursor with the fewest bytes: by its address, or by steps from where it is, which
// include sending the characters that it passes once more.
#include <algorithm>
#include <cstring>

#include "curses/internal.h"

namespace {

int tty_row, tty_col;    // where the terminal's cursor is
int dest_row, dest_col;  // where it must go
bool plod_counting;
int plod_budget;

int plodput(int character) {
    if (plod_counting) {
        plod_budget--;
        return character;
    }
    return _putchar(character);
}

// Sends a capability or, while counting, takes its length from the budget.
void step(const char* capability) {
    tputs(capability, 1, plodput);
}

void newline() {
    const char* nel = cur_term->str("nel");
    if (nel) {
        step(nel);
    } else {
        plodput('\n');
    }
    if (nel || newline_returns()) tty_col = 0;
}

void carriage_return() {
    const char* cr = cur_term->str("cr");
    step(cr ? cr : "\r");
    tty_col = 0;
}

// Chooses the corner to start from when a corner is nearer than the cursor. False: there is no way up.
bool start_from_corner() {
    const char* up = cur_term->str("cuu1");
    const char* home = cur_term->str("home");
    if (!home) return dest_row >= tty_row || up;
    int from_left = dest_col, from_cursor;
    if (dest_col >= tty_col) {
        from_cursor = dest_col - tty_col;
    } else if (tty_col - dest_col <= from_left) {
        from_cursor = from_left = tty_col - dest_col;
    } else {
        from_cursor = from_left + 1;
    }
    from_cursor += std::abs(tty_row - dest_row);
    const char* lower_left = cur_term->str("ll");
    int above_last = LINES - 1 - dest_row;
    if (from_left + dest_row < from_cursor || (dest_row < tty_row && !up)) {
        step(home);
        tty_row = tty_col = 0;
    } else if (lower_left && from_left + above_last + 2 < from_cursor && (above_last <= 0 || up)) {
        step(lower_left);
        tty_row = LINES - 1;
        tty_col = 0;
    }
    return true;
}

bool within_budget() {
    return !plod_counting || plod_budget > 0;
}

void move_down() {
    const char* down = cur_term->str("cud");
    if (down && dest_row - tty_row > 4) {
        step(tparm(down, {dest_row - tty_row}).c_str());
        tty_row = dest_row;
    }
    for (; tty_row < dest_row && within_budget(); tty_row++) newline();
}

void move_up() {
    const char* up = cur_term->str("cuu");
    if (up && tty_row - dest_row > 1) {
        step(tparm(up, {tty_row - dest_row}).c_str());
        tty_row = dest_row;
    }
    for (; tty_row > dest_row && within_budget(); tty_row--) step(cur_term->str("cuu1"));
}

// True when sending the character under the cursor again leaves the screen as it is.
bool can_resend(cell character) {
    if (_character_output != character_output::raw && (character & 0x80)) return false;
    return _win && (character & _avail_attrs & A_ATTRIBUTES) == curscr->attrs;
}

void move_right() {
    const char* right = cur_term->str("cuf");
    if (right && dest_col - tty_col > 1) {
        std::string steps = tparm(right, {dest_col - tty_col});
        const cell* line = curscr->line[tty_row];
        bool resend = dest_col - tty_col <= static_cast<int>(steps.size()) && dest_col <= curscr->cols &&
                      std::all_of(line + tty_col, line + dest_col, can_resend);
        if (!resend) {
            step(steps.c_str());
            tty_col = dest_col;
        }
    }
    for (; tty_col < dest_col && within_budget(); tty_col++) {
        cell under =
            tty_row < curscr->lines && tty_col < curscr->cols ? curscr->line[tty_row][tty_col] : BLANK;
        const char* one = cur_term->str("cuf1");
        if (one && !can_resend(under)) {
            step(one);
        } else if (plod_counting) {
            plod_budget--;
        } else {
            put_character(under);
        }
    }
}

// Moves by steps. With a budget above 0 it only counts and gives what the steps leave of it; 0 sends them.
// -1: the destination can't be reached.
int plod(int budget) {
    int start_row = tty_row, start_col = tty_col;
    plod_counting = budget > 0;
    plod_budget = budget;
    if (!start_from_corner()) {
        plod_counting = false;
        return -1;
    }
    if (tty_col - dest_col > dest_col + 1 && (newline_returns() || dest_row <= tty_row)) carriage_return();
    move_down();
    for (; tty_col > dest_col && within_budget(); tty_col--) plodput('\b');
    move_up();
    move_right();
    if (plod_counting) {
        tty_row = start_row;
        tty_col = start_col;
    }
    plod_counting = false;
    return plod_budget;
}

// The cursor stands behind the last column: the terminal has wrapped, or is made to.
void leave_margin(int cols, int lines) {
    int wrapped = (tty_col + 1) / cols;
    tty_row += wrapped;
    tty_col %= cols;
    if (!cur_term->flag("am")) {
        while (wrapped-- > 0) {
            if (!newline_returns()) carriage_return();
            newline();
        }
        tty_col = 0;
    }
    if (tty_row > lines - 1) {
        dest_row -= tty_row - (lines - 1);
        tty_row = lines - 1;
    }
}

void fgoto();

// A destination below the last line: newlines on the last line scroll the screen.
void scroll_to_destination(int lines) {
    int wanted = dest_row;
    dest_row = lines - 1;
    if (tty_row < lines - 1) {
        int col = dest_col;
        if (newline_returns() && !cur_term->str("cup")) dest_col = 0;
        fgoto();
        dest_col = col;
    }
    for (; wanted >= lines; wanted--) newline();
}

void fgoto() {
    int cols = screen_cols(), lines = screen_lines();
    if (dest_col >= cols) {
        dest_row += dest_col / cols;
        dest_col %= cols;
    }
    plod_counting = false;
    if (tty_col >= cols) leave_margin(cols, lines);
    if (dest_row >= lines) scroll_to_destination(lines);
    const char* address = cur_term->str("cup");
    if (dest_row < tty_row && !address && !cur_term->str("cuu1") && !cur_term->str("home"))
        dest_row = tty_row;
    if (address) {
        std::string bytes = tparm(address, {dest_row, dest_col});
        if (plod(static_cast<int>(bytes.size())) > 0) {
            plod(0);
        } else {
            tputs(bytes.c_str(), 1, _putchar);
        }
    } else {
        plod(0);
    }
    tty_row = dest_row;
    tty_col = dest_col;
}

}  // namespace

void mvcur(int from_row, int from_col, int to_row, int to_col) {
    if (!cur_term || to_row < 0 || to_col < 0) return;
    tty_row = from_row;
    tty_col = from_col;
    dest_row = to_row;
    dest_col = to_col;
    fgoto();
}
