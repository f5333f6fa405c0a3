// Start-up: loads the terminal's description, works out what the terminal can show and puts it into screen
// mode.
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>

#include "curses/internal.h"
#include "curses/keyboard.h"
#include "curses/line_drawing.h"
#include "curses/x11/x11.h"
#include "lib/letter_case.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/terminal_text.h"

terminfo_entry* cur_term = nullptr;
std::uint16_t _avail_attrs = 0;
// The first descriptor from 0 to 9 that is a terminal, or 10 when none of them is; initscr sets
// it.
int _tty_ch = 0;
// winitscr sets this as a request for wide mode; initscr takes it back when the terminal can't
// switch or would gain no columns.
bool _can_do_wide = false;
std::uint8_t _draw_buttons = 0, _draw_data_borders = 0, _ack_window = 0, _conf_window = 0;
double _zorclient_version = 0;

// The parameters of `sgr`, in order; the first has no meaning here.
constexpr cell sgr_attributes[] = {0,      A_UNDERLINE, A_REVERSE,   A_BLINK,     A_LEFT_BORDER,
                                   A_BOLD, A_DIM,       A_DATA_AREA, A_ALTCHARSET};

static terminfo_entry loaded;

// Restores the line's modes before the message goes out. It doesn't return, so callers may use
// their result right after the check that leads here.
[[noreturn]] static void fail(const std::string& message) {
    resetty();
    std::fputs(message.c_str(), stderr);
    std::exit(1);
}

static std::string terminfo_directory() {
    if (talvendir.empty()) get_talven();
    return talvendir + "terminfo";
}

// The file lies in a subdirectory named after the type's first letter, and the type is put into
// lower case first: VT220 is looked up as v/vt220.
static terminfo_entry load(const std::string& type) {
    const std::string name = lower_case(type);
    std::string directory = terminfo_directory();
    std::ifstream file;
    // A name with a slash or a leading dot isn't opened at all, so the lookup stays inside the
    // directory; it ends in the same message as a missing file.
    if (name.find('/') == std::string::npos && name[0] != '.')
        file.open(directory + "/" + name[0] + "/" + name, std::ios::binary);
    if (!file.is_open()) fail("Can't find TERM '" + name + "' description in '" + directory + "'\n");
    // Reads at most the largest size the format allows, then cuts the buffer to what arrived.
    // read_terminfo checks its counts against that length, so leftover zeros mustn't pass for
    // contents.
    std::vector<std::uint8_t> bytes(terminfo_max_size);
    file.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    bytes.resize(static_cast<std::size_t>(file.gcount()));
    auto description = read_terminfo(bytes);
    if (!description) fail("Error in terminfo description for TERM '" + name + "' in '" + directory + "'\n");
    return description->entry;
}

// The environment's word on the size goes before the description's, that before the terminal's own.
static int screen_size(const char* variable, int described, int window_size, int usual) {
    const char* value = std::getenv(variable);
    // An unset variable, a zero and text without a leading number all give 0 and leave the choice
    // to the next source. With nothing in the environment, 24 described lines win over a window of
    // 50.
    int given = value ? static_cast<int>(std::strtol(value, nullptr, 10)) : 0;
    int size = given ? given : described > 0 ? described : window_size > 0 ? window_size : usual;
    return std::min(size, 1000);
}

// Capabilities that another one makes unnecessary count as present and send nothing.
static void normalise() {
    terminfo_entry& term = *cur_term;
    auto has = [&term](capability<string_names> name) { return term.str(name) != nullptr; };
    bool scrolls = has("csr") && has("sc") && has("rc");
    // An empty string makes str() return non-null, so later tests find the capability although
    // there is nothing to send. A scroll region with saved and restored cursor can stand in for
    // inserting and deleting lines.
    if ((has("il") || scrolls) && !has("il1")) term.text("il1") = "";
    if ((has("dl") || scrolls) && !has("dl1")) term.text("dl1") = "";
    if (has("ich1") && !has("smir")) term.text("smir") = "";
    if (has("ich1") && !has("rmir")) term.text("rmir") = "";
    if (!GT) term.text("cbt").reset();
    PC = has("pad") ? term.str("pad")[0] : '\0';
}

// Finds out what `sgr` can do by trying it: each parameter is switched on alone, and an expansion
// that differs from the plain one shows that the terminal reacts to it. With i = 5 only the sixth
// argument is 1, and a difference adds A_BOLD.
static std::uint16_t attributes_of_sgr(const char* sgr) {
    std::string plain = tparm(sgr);
    std::uint16_t available = 0;
    for (int i = 1; i < 9; i++) {
        auto on = [i](int parameter) { return int{parameter == i}; };
        if (tparm(sgr, {0, on(1), on(2), on(3), on(4), on(5), on(6), on(7), on(8)}) != plain)
            available |= sgr_attributes[i];
    }
    return available;
}

// Used when there is no `sgr`. It also changes the loaded entry, so that reverse and underline
// stand in for each other.
static std::uint16_t attributes_of_single_strings() {
    terminfo_entry& term = *cur_term;
    auto first_of = [&term](std::initializer_list<capability<string_names>> names) {
        for (auto name : names)
            if (term.text(name)) return term.text(name);
        return std::optional<std::string>();
    };
    // Any one of the three strings is enough for both attributes. With only smso described, rev
    // and smul both become smso, and A_REVERSE and A_UNDERLINE both count as available.
    term.text("rev") = first_of({"rev", "smso", "smul"});
    term.text("smul") = first_of({"smul", "smso", "rev"});
    std::uint16_t available = 0;
    if (term.str("smacs")) available |= A_ALTCHARSET;
    if (term.str("blink")) available |= A_BLINK;
    if (term.str("bold")) available |= A_BOLD;
    if (term.str("dim")) available |= A_DIM;
    if (term.str("rev")) available |= A_REVERSE;
    if (term.str("smul")) available |= A_UNDERLINE;
    return available;
}

// Must run after normalise and before emulator_features, which decides by the result. A terminal
// with xhp gets no attributes and loses its standout strings too.
static std::uint16_t available_attributes() {
    terminfo_entry& term = *cur_term;
    if (term.flag("xhp")) {
        term.text("smso").reset();
        term.text("rmso").reset();
        return 0;
    }
    const char* sgr = term.str("sgr");
    std::uint16_t available = sgr ? attributes_of_sgr(sgr) : attributes_of_single_strings();
    // In terminfo, xmc counts the blanks that a change of attributes leaves on the screen. Above 0
    // only the alternate character set is kept; an absent number is -1 and, like 0, restricts
    // nothing.
    return term.number("xmc") > 0 ? available & A_ALTCHARSET : available;
}

// What the system's own terminal emulator draws by itself.
static void emulator_features() {
    terminfo_entry& term = *cur_term;
    // A reference into the loaded entry, so the reset below removes the capability for later
    // readers as well. The version then becomes 0, which turns all the emulator's features off.
    auto& version = term.text("zorterm");
    if (!(_avail_attrs & A_LEFT_BORDER) || !(_avail_attrs & A_ALTCHARSET) || (version && version->size() < 3))
        version.reset();
    _zorclient_version = version ? emulator_version(*version) : 0;
    bool draws = _zorclient_version >= 2.1;
    _draw_buttons = draws;
    _draw_data_borders = draws && (_avail_attrs & A_DATA_AREA);
    _ack_window = draws && term.flag("ackw");
    _conf_window = draws && term.flag("confw");
}

static character_output terminal_encoding() {
    return terminal_is_utf8() ? character_output::utf8 : character_output::raw;
}

// Fills the entry and the screen sizes. Under X it returns at once and touches neither these nor
// `result`.
void setupterm(const char* name, int descriptor, int* result) {
    if (x_windows) return;
    winsize window{};
    // A batched run has no terminal to ask: the entry stays empty and the window size zero, so the
    // size is the environment's or 24 by 80.
    if (_batched) {
        loaded = {};
    } else {
        std::string type = name ? name : environment_text("TERM");
        if (type.empty()) fail("Terminal type not known - set TERM environment\n");
        loaded = load(type);
        ioctl(descriptor, TIOCGWINSZ, &window);
    }
    cur_term = &loaded;
    LINES = screen_size("LINES", loaded.number("lines"), window.ws_row, 24);
    COLS = screen_size("COLUMNS", loaded.number("cols"), window.ws_col, 80);
    if (LINES < 4 || COLS < 20) fail("Screen size is too small\n");
    // The wide size is never below the normal one; an absent wlines or wcols is -1 and yields the
    // normal size.
    WLINES = std::max<int>(loaded.number("wlines"), LINES);
    WCOLS = std::max<int>(loaded.number("wcols"), COLS);
    if (result) *result = 1;
}

// The order matters: the display is opened first because setupterm depends on x_windows, and the
// shell's modes are saved before enter_screen_mode changes them. The entry has to be loaded and
// normalised before attributes, line drawing and keys are derived from it.
WINDOW* initscr() {
    _are_wide = false;
    x_open_display();
    for (_tty_ch = 0; _tty_ch < 10 && !isatty(_tty_ch);) _tty_ch++;
    gettmode();
    def_shell_mode();
    setupterm(_batched ? nullptr : terminal_type().c_str(), _tty_ch, nullptr);
    normalise();
    _avail_attrs = x_windows ? A_ATTRIBUTES : available_attributes();
    emulator_features();
    // With a real underline attribute the string that underlines single characters isn't needed.
    if (_avail_attrs & A_UNDERLINE) cur_term->text("uc").reset();
    set_line_drawing();
    register_keys();
    _locale_output = terminal_encoding();
    // Wide mode needs both switching strings and more columns than the normal mode. For 80 columns
    // and wcols 132 it stays possible after winitscr; otherwise the wide size falls back to the
    // normal one.
    const bool can_switch = x_windows || (cur_term->str("swide") && cur_term->str("snorm"));
    if (!can_switch || WCOLS <= COLS) _can_do_wide = false;
    if (!_can_do_wide) {
        WCOLS = COLS;
        WLINES = LINES;
    }
    if (!_batched) enter_screen_mode();
    if (!_batched && !x_windows) watch_window_size();

    // A repeated call replaces the windows of the earlier one. curscr gets the wide size so that
    // it covers the screen in either mode, while stdscr starts with the normal size.
    if (curscr) delwin(curscr);
    curscr = newwin(WLINES, WCOLS, 0, 0);
    if (!curscr) return nullptr;
    curscr->flags &= ~W_FULL_LINE;
    if (stdscr) delwin(stdscr);
    stdscr = newwin(LINES, COLS, 0, 0);
    // Comes last, so that the modes saved for the program are those of the finished set-up.
    def_prog_mode();
    return stdscr;
}

// The request has to be made before initscr, which can withdraw it but doesn't set it.
WINDOW* winitscr() {
    _can_do_wide = true;
    return initscr();
}
