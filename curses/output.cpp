// Characters and attributes on their way to the terminal: runs of one character are sent as one repetition,
// Latin-1 becomes UTF-8 where the terminal wants it, and attributes change only when they differ.
#include <cstdio>
#include <cstring>

#include "curses/internal.h"
#include "lib/program_hooks.h"

bool _putchar_output = false;
std::uint8_t _no_output = 0;
std::int64_t di_chars_output = 0;
character_output _character_output = character_output::raw;

namespace {

constexpr int longest_run = 96;

cell pending = 0;
int pending_count = 0;

// A repetition string holds the character itself, which may need its encoding.
void put_repetition(const std::string& bytes, cell character) {
    for (unsigned char byte : bytes) {
        if (byte == (character & A_CHARTEXT)) {
            put_character(character);
        } else {
            _putchar(byte);
        }
    }
}

void write_run(cell character, int count) {
    int code = character & A_CHARTEXT;
    const char* repeat = count > 4 ? cur_term->str("mchar") : nullptr;
    const char* blanks = repeat && code == ' ' ? cur_term->str("mspaces") : nullptr;
    if (blanks) {
        put_string(tparm(blanks, {count}).c_str());
    } else if (repeat) {
        put_repetition(tparm(repeat, {count, code}), character);
    } else {
        while (count-- > 0) put_character(character);
    }
}

bool is_on(int attribute) {
    return curscr->attrs & attribute;
}

// Without `sgr` one attribute at a time can be shown.
const char* single_attribute(int attrs) {
    if ((attrs & A_ALTCHARSET) && cur_term->str("smacs")) return cur_term->str("smacs");
    if ((attrs & A_UNDERLINE) && cur_term->str("smul")) return cur_term->str("smul");
    if ((attrs & A_REVERSE) && cur_term->str("rev")) return cur_term->str("rev");
    if ((attrs & A_BLINK) && cur_term->str("blink")) return cur_term->str("blink");
    if ((attrs & A_BOLD) && cur_term->str("bold")) return cur_term->str("bold");
    return (attrs & A_DIM) ? cur_term->str("dim") : nullptr;
}

}  // namespace

int _putchar(int character) {
    if (_no_output) return character;
    multi_putchar(0);
    _putchar_output = true;
    std::fputc(character & 0xFF, stdout);
    di_chars_output++;
    return character;
}

void put_character(cell character) {
    int code = character & A_CHARTEXT;
    bool glyph = character & A_ALTCHARSET;
    if (_character_output != character_output::utf8 || glyph || code < 0x80) {
        _putchar(code);
    } else if (code < 0xA0) {
        _putchar('?');  // a control character that the terminal might obey
    } else {
        _putchar(0xC0 | code >> 6);
        _putchar(0x80 | (code & 0x3F));
    }
}

void multi_putchar(int character) {
    auto next = static_cast<cell>(character);
    if (next && next == pending && pending_count < longest_run) {
        pending_count++;
        return;
    }
    cell run = pending;
    int count = pending_count;
    pending = 0;  // what the run sends must not find it pending
    pending_count = 0;
    if (count > 0) write_run(run, count);
    pending = next;
    pending_count = next ? 1 : 0;
}

void put_string(const char* capability) {
    tputs(capability, 1, _putchar);
}

void _attron(int attrs) {
    attrs &= _avail_attrs;
    if (!attrs) return _attroff();
    if (is_on(A_ALTCHARSET) && !(attrs & A_ALTCHARSET)) _attroff();
    if (const char* sgr = cur_term->str("sgr")) {
        auto on = [attrs](int attribute) { return (attrs & attribute) != 0; };
        put_string(tparm(sgr, {0, on(A_UNDERLINE), on(A_REVERSE), on(A_BLINK), on(A_LEFT_BORDER), on(A_BOLD),
                               on(A_DIM), on(A_DATA_AREA), on(A_ALTCHARSET)})
                       .c_str());
    } else {
        put_string(single_attribute(attrs));
    }
    curscr->attrs = static_cast<std::uint16_t>(attrs);
}

void _attroff() {
    if (!curscr || !curscr->attrs) return;
    if (const char* all = cur_term->str("sgr0")) {
        put_string(all);
    } else if (is_on(A_ALTCHARSET) && cur_term->str("rmacs")) {
        put_string(cur_term->str("rmacs"));
    } else if (is_on(A_UNDERLINE) && cur_term->str("rmul")) {
        put_string(cur_term->str("rmul"));
    } else if (is_on(A_REVERSE)) {
        put_string(cur_term->str("rmso"));
    }
    curscr->attrs = 0;
}

void beep() {
    if (_batched || _no_output) return;
    const char* bell = cur_term ? cur_term->str("bel") : nullptr;
    put_string(bell ? bell : "\a");
    std::fflush(stdout);
}
