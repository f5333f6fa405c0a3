// Characters and attributes on their way to the terminal: runs of one character are sent as one repetition,
// Latin-1 becomes UTF-8 where the terminal wants it, and attributes change only when they differ.
#include <cstdio>
#include <cstring>

#include "curses/internal.h"
#include "curses/pass_through.h"
#include "curses/x11/x11.h"
#include "lib/letters.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"

bool _putchar_output = false;
std::uint8_t _no_output = 0;
std::int64_t di_chars_output = 0;
character_output _locale_output = character_output::raw;

constexpr int longest_run = 96;

static cell pending = 0;
static int pending_count = 0;

// As single bytes, terminals might obey these. Double bytes may begin with them. Only UTF-8 has the euro
// sign, which is the first of them in the data.
static cell without_control(cell character) {
    const int code = character & A_CHARTEXT;
    const bool glyph = (character & A_ALTCHARSET) && !(character & A_DATA_AREA);
    const int first_control = output_encoding() == character_output::utf8 ? 0x81 : 0x80;
    const bool is_control = !glyph && code >= first_control && code < 0xA0 && _multi_byte_data != 'D' &&
                            output_encoding() != character_output::data_is_utf8;
    return is_control ? static_cast<cell>((character & ~A_CHARTEXT) | '?') : character;
}

static void write_run(cell character, int count) {
    character = without_control(character);
    int code = character & A_CHARTEXT;
    // Terminals repeat only a character of one byte.
    const bool one_byte = code < 0x80 || output_encoding() == character_output::raw;
    const char* repeat = count > 4 && one_byte ? cur_term->str("mchar") : nullptr;
    const char* blanks = repeat && code == ' ' ? cur_term->str("mspaces") : nullptr;
    if (blanks) {
        put_string(tparm(blanks, {count}).c_str());
    } else if (repeat) {
        for (const unsigned char byte : tparm(repeat, {count, code})) _putchar(byte);
    } else {
        while (count-- > 0) put_character(character);
    }
}

static bool is_on(int attribute) {
    return curscr->attrs & attribute;
}

namespace {

struct attribute_string {
    cell attribute;
    capability<string_names> on;
};

// In the order in which they are taken where only one can be shown.
constexpr attribute_string attribute_strings[] = {
    {A_ALTCHARSET, "smacs"}, {A_UNDERLINE, "smul"}, {A_REVERSE, "rev"},
    {A_BLINK, "blink"},      {A_BOLD, "bold"},      {A_DIM, "dim"},
};

}  // namespace

// Sends the first string that turns one of the attributes on.
static bool put_single_attribute(int attrs) {
    for (auto& entry : attribute_strings) {
        if (!(attrs & entry.attribute) || !cur_term->str(entry.on)) continue;
        put_string(cur_term->str(entry.on));
        return true;
    }
    return false;
}

// One attribute more than now has a shorter string than `sgr`.
static bool put_one_more(int attrs) {
    int changed = attrs ^ curscr->attrs;
    return (attrs & changed) == changed && (changed & (changed - 1)) == 0 && put_single_attribute(changed);
}

static void put_sgr(const char* sgr, int attrs) {
    auto on = [attrs](int attribute) { return (attrs & attribute) != 0; };
    put_string(tparm(sgr, {0, on(A_UNDERLINE), on(A_REVERSE), on(A_BLINK), on(A_LEFT_BORDER), on(A_BOLD),
                           on(A_DIM), on(A_DATA_AREA), on(A_ALTCHARSET)})
                   .c_str());
}

// Back to letters; other attributes stay where the terminal can do that.
static void leave_line_drawing() {
    if (!cur_term->str("sgr") || !cur_term->str("rmacs")) return _attroff();
    put_string(cur_term->str("rmacs"));
    curscr->attrs &= ~A_ALTCHARSET;
}

character_output output_encoding() {
    return _multi_byte_data == 'M' ? character_output::data_is_utf8 : _locale_output;
}

int _putchar(int character) {
    if (_no_output || x_windows) return character;
    if (_slave_on) slave_off();
    multi_putchar(0);
    _putchar_output = true;
    std::fputc(character & 0xFF, stdout);
    di_chars_output++;
    return character;
}

void put_character(cell character) {
    character = without_control(character);
    int code = character & A_CHARTEXT;
    bool glyph = (character & A_ALTCHARSET) && !(character & A_DATA_AREA);
    if (output_encoding() != character_output::utf8 || glyph || code < 0x80) {
        _putchar(code);
    } else {
        const char byte = static_cast<char>(code);
        std::string letter;
        append_utf8(letter, first_data_letter({&byte, 1}).code);
        for (const char one : letter) _putchar(one);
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

bool looks_same(cell character) {
    int different = (character & _avail_attrs & A_ATTRIBUTES) ^ curscr->attrs;
    bool blank = (character & A_CHARTEXT) == ' ' && !_draw_data_borders;
    return !(blank ? different & ~unseen_on_blanks : different);
}

void put_string(const char* capability) {
    tputs(capability, 1, _putchar);
}

void _attron(int attrs) {
    attrs &= _avail_attrs;
    if (attrs == curscr->attrs) return;
    if (!attrs) return _attroff();
    // The shorter strings know nothing of borders.
    const char* sgr = cur_term->str("sgr");
    bool all_at_once = sgr && _draw_data_borders;
    if (!all_at_once && is_on(A_ALTCHARSET) && !(attrs & A_ALTCHARSET)) leave_line_drawing();
    if (!all_at_once && (!sgr || put_one_more(attrs))) {
        if (!sgr) put_single_attribute(attrs);
    } else if (attrs != curscr->attrs) {
        put_sgr(sgr, attrs);
    }
    curscr->attrs = static_cast<std::uint16_t>(attrs);
}

void _attroff() {
    if (!curscr || !curscr->attrs) return;
    const char* sgr0 = cur_term->str("sgr0");
    if (is_on(A_ALTCHARSET) && cur_term->str("rmacs") && (!sgr0 || curscr->attrs == A_ALTCHARSET)) {
        put_string(cur_term->str("rmacs"));
    } else if (sgr0) {
        put_string(sgr0);
    } else if (is_on(A_UNDERLINE) && cur_term->str("rmul")) {
        put_string(cur_term->str("rmul"));
    } else if (is_on(A_REVERSE)) {
        put_string(cur_term->str("rmso"));
    }
    curscr->attrs = 0;
}

void beep() {
    if (_batched || _no_output) return;
    if (x_windows) return x_beep();
    const char* bell = cur_term ? cur_term->str("bel") : nullptr;
    if (!bell && cur_term) bell = cur_term->str("flash");
    put_string(bell ? bell : "\a");
    flush_terminal();
}
