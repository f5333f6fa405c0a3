#include "curses/pass_through.h"

#include <cstdio>
#include <vector>

#include "curses/client_mode.h"
#include "curses/curses.h"

std::uint8_t _slave_on = 0;

constexpr std::string_view client_printer_on = "\033d~[(ON])", client_printer_off = "\033d~[(OFF])";

// Not through `_putchar`, which is for the screen and ends the pass-through.
static int put_byte(int byte) {
    return std::fputc(byte, stdout);
}

static std::string end_of_paper;  // what the printer got last, as the terminal looks at it

// Of the line's flow control. The terminal finds its mark also with these in between.
static bool is_passed_over(char byte) {
    constexpr char go_on = 0x11, stop = 0x13;
    return byte == '\0' || byte == go_on || byte == stop;
}

// Reports come from others. What ends the pass-through would leave the rest of its text to the terminal,
// which obeys it; so its last byte is left out, also when it comes in pieces.
static std::string for_printer(std::string_view bytes) {
    std::vector<std::string> marks{std::string(client_printer_off)};
    if (!zorclient_mode) {
        marks = {cur_term->str("mc4")};
        if (marks[0].starts_with("\33[")) marks.push_back('\x9B' + marks[0].substr(2));  // the same in 8 bits
    }
    std::string text = end_of_paper, paper;
    for (const char byte : bytes) {
        paper += byte;
        if (is_passed_over(byte)) continue;
        text += byte;
        for (const std::string& mark : marks)
            if (text.ends_with(mark)) text.pop_back(), paper.pop_back();
    }
    constexpr std::size_t longest_mark = 16;
    end_of_paper = text.substr(text.size() - std::min(text.size(), longest_mark));
    return paper;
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
    end_of_paper.clear();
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
    tputs(for_printer(text).c_str(), 1, put_byte);
    flush_terminal();
    return 1;
}

int wrt_slave_sz(std::string_view bytes) {
    if (!slave_on()) return 0;
    di_puts(for_printer(bytes));
    flush_terminal();
    return 1;
}

void di_puts(std::string_view text) {
    if (!text.empty()) std::fwrite(text.data(), 1, text.size(), stdout);
}
