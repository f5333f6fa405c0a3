// Moves the terminal's cursor with the fewest bytes: by its address, or by steps from where it is or from a
// corner. Sending the characters that the cursor passes once more is a step like any other.
#include <algorithm>

#include "curses/internal.h"
#include "curses/x11/x11.h"

namespace {

struct position {
    int row, col;
};

// Bytes that move the cursor, and where they leave it.
struct path {
    std::string bytes;
    position at;
    bool possible = true;
};

}  // namespace

// The bytes of a capability as they are sent, padding included.
static std::string sent(const char* capability) {
    static std::string bytes;
    bytes.clear();
    tputs(capability, 1, [](int character) {
        bytes += static_cast<char>(character);
        return character;
    });
    return bytes;
}

namespace {

// The shortest of the ways that the terminal offers.
struct shortest {
    std::string bytes;
    bool found = false;

    void offer(const std::string& way) {
        if (!found || way.size() < bytes.size()) bytes = way;
        found = true;
    }
    void offer(const char* capability, std::initializer_list<int> parameters) {
        if (capability) offer(sent(tparm(capability, parameters).c_str()));
    }
    void offer_repeated(const char* capability, int count) {
        if (!capability) return;
        std::string one = sent(capability), all;
        for (; count > 0; count--) all += one;
        offer(all);
    }
};

}  // namespace

static bool can_resend(cell character) {
    if (output_encoding() != character_output::raw && (character & 0x80)) return false;
    return looks_same(character);
}

static std::string characters(int row, int from, int to) {
    std::string text;
    for (int col = from; col < to; col++) text += static_cast<char>(curscr->line[row][col] & A_CHARTEXT);
    return text;
}

static void move_down(path& way, int row) {
    int distance = row - way.at.row;
    shortest down;
    down.offer(cur_term->str("cud"), {distance});
    down.offer(cur_term->str("vpa"), {row});
    bool newlines_return = newline_returns() && way.at.col > 0;
    if (!newlines_return || !down.found) {
        down.offer_repeated("\n", distance);
        if (newlines_return) way.at.col = 0;
    }
    way.bytes += down.bytes;
    way.at.row = row;
}

static void move_up(path& way, int row) {
    shortest up;
    up.offer_repeated(cur_term->str("cuu1"), way.at.row - row);
    up.offer(cur_term->str("cuu"), {way.at.row - row});
    up.offer(cur_term->str("vpa"), {row});
    way.possible = up.found;
    way.bytes += up.bytes;
    way.at.row = row;
}

static void move_left(path& way, int col) {
    shortest left;
    left.offer_repeated("\b", way.at.col - col);
    left.offer(cur_term->str("cub"), {way.at.col - col});
    left.offer(cur_term->str("hpa"), {col});
    way.bytes += left.bytes;
    way.at.col = col;
}

static void move_right(path& way, int col) {
    int distance = col - way.at.col;
    shortest right;
    right.offer_repeated(cur_term->str("cuf1"), distance);
    right.offer(cur_term->str("cuf"), {distance});
    right.offer(cur_term->str("hpa"), {col});
    // Outside a refresh others may have written on the screen. A terminal that only prints has no other way.
    const cell* line = curscr->line[way.at.row];
    bool single_bytes = output_encoding() != character_output::data_is_utf8 || !has_multibyte_text(line);
    bool same_look = _win && single_bytes && std::all_of(line + way.at.col, line + col, can_resend);
    if (same_look || !right.found) right.offer(characters(way.at.row, way.at.col, col));
    way.bytes += right.bytes;
    way.at.col = col;
}

static path steps(path way, position to) {
    if (way.at.row < to.row) move_down(way, to.row);
    if (way.at.row > to.row) move_up(way, to.row);
    if (way.at.col > to.col) move_left(way, to.col);
    if (way.at.col < to.col) move_right(way, to.col);
    return way;
}

// The cheapest way. Nothing is found only when the terminal can't move up.
static shortest way_to(position from, position to) {
    const char* cr = cur_term->str("cr");
    std::vector<path> starts{{"", from}, {sent(cr ? cr : "\r"), {from.row, 0}}};
    if (const char* home = cur_term->str("home")) starts.push_back({sent(home), {0, 0}});
    if (const char* lower_left = cur_term->str("ll")) starts.push_back({sent(lower_left), {LINES - 1, 0}});
    shortest best;
    best.offer(cur_term->str("cup"), {to.row, to.col});
    for (const path& start : starts) {
        path way = steps(start, to);
        if (way.possible) best.offer(way.bytes);
    }
    return best;
}

static void send(std::string_view bytes) {
    for (unsigned char byte : bytes) _putchar(byte);
}

// The cursor stands behind the last column: the terminal has wrapped, or is made to.
static void leave_margin(position& from, position& to, int cols, int lines) {
    int wrapped = (from.col + 1) / cols;
    from.row += wrapped;
    from.col %= cols;
    if (!cur_term->flag("am")) {
        for (; wrapped > 0; wrapped--) send("\r\n");
        from.col = 0;
    }
    if (from.row > lines - 1) {
        to.row -= from.row - (lines - 1);
        from.row = lines - 1;
    }
}

static void fgoto(position from, position to) {
    int cols = screen_cols(), lines = screen_lines();
    to.row += to.col / cols;
    to.col %= cols;
    if (from.col >= cols) leave_margin(from, to, cols, lines);
    if (to.row >= lines) {
        // Below the last line: newlines there scroll the screen.
        fgoto(from, {lines - 1, 0});
        for (; to.row >= lines; to.row--) send("\n");
        from = {lines - 1, 0};
    }
    shortest way = way_to(from, to);
    if (!way.found) way = way_to(from, {from.row, to.col});
    send(way.bytes);
}

void mvcur(int from_row, int from_col, int to_row, int to_col) {
    if (x_windows || !cur_term || !curscr || to_row < 0 || to_col < 0) return;
    fgoto({from_row, from_col}, {to_row, to_col});
}
