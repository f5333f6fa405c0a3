// The screen library: windows of cells, the refresh that brings the terminal up to date, the terminal's
// description, its keys and its tty modes. Everything that draws on a character terminal goes through here.
//
// Positions are row and column from 0. Functions that can fail return 0 or null; success is 1 or the object.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "curses/terminfo.h"

// One screen position: the character in the low byte, its attributes in the second. Where the data is UTF-8,
// a letter has its further bytes above these, and then those of the marks that combine with it, as far as
// there is room. Its right half, if it is a wide one, is a cell of its own.
using cell = std::uint64_t;

constexpr cell A_UNDERLINE = 0x0100;
constexpr cell A_REVERSE = 0x0200;
constexpr cell A_BLINK = 0x0400;
constexpr cell A_DIM = 0x0800;
constexpr cell A_BOLD = 0x1000;
constexpr cell A_LEFT_BORDER = 0x2000;  // a vertical border line at the left of the cell (data borders)
constexpr cell A_DATA_AREA = 0x4000;    // the cell belongs to a boxed data area (data borders)
constexpr cell A_ALTCHARSET = 0x8000;   // the low byte selects a line-drawing glyph
constexpr cell A_ATTRIBUTES = 0xFF00;
constexpr cell A_CHARTEXT = 0x00FF;
constexpr cell BLANK = 0x0020;
constexpr cell RIGHT_HALF = 0xFF0020;

// Bits of a window's flags.
constexpr std::uint16_t W_RIGHT_EDGE = 0x01;
constexpr std::uint16_t W_FULL_SCREEN = 0x02;
constexpr std::uint16_t W_BOTTOM = 0x04;
constexpr std::uint16_t W_FULL_LINE = 0x10;

// A window owns its cells; a subwindow points into its parent's cells and change ranges. Windows are made by
// newwin and subwin only and released by delwin.
struct WINDOW {
    std::int16_t cur_row = 0, cur_col = 0;  // cursor inside the window
    std::int16_t lines = 0, cols = 0;
    std::int16_t beg_row = 0, beg_col = 0;  // screen position of the top-left cell
    std::uint16_t flags = 0;
    std::uint16_t attrs = 0;                // ORed into each added character
    std::int16_t col_offset = 0;            // subwindow: its first column inside the parent's lines
    bool clear_ok = false;                  // the next refresh clears the terminal and redraws everything
    bool leave_ok = false;                  // the terminal cursor stays where a refresh leaves it
    bool scroll_ok = false;                 // adding past the bottom-right cell scrolls
    bool use_keypad = true;                 // wgetch decodes key sequences
    std::vector<cell*> line;                // each line's cells
    std::int16_t* first_changed = nullptr;  // per line, in the parent's columns; -1: unchanged
    std::int16_t* last_changed = nullptr;
    WINDOW* next_sub = nullptr;  // ring of subwindows; a window without any points to itself
    WINDOW* parent = nullptr;

    std::vector<cell> cells;                 // storage behind line, empty in a subwindow
    std::vector<std::int16_t> change_store;  // storage behind first_changed and last_changed
};

extern int LINES, COLS;    // the normal screen
extern int WLINES, WCOLS;  // the wide screen; equal to the normal one when there is no wide mode
extern WINDOW* curscr;     // what the terminal shows
extern WINDOW* stdscr;     // the full normal-size window

// --- Windows ---

WINDOW* newwin(int lines, int cols, int beg_row, int beg_col);  // 0 lines or columns: up to the screen's end
WINDOW* subwin(WINDOW* parent, int lines, int cols, int beg_row, int beg_col);
void delwin(WINDOW* window);
void _swflags_(WINDOW* window);  // recomputes flags after a change of size or place
int wmove(WINDOW* window, int row, int col);
int waddch(WINDOW* window, int character);  // the high byte counts as extra attributes
void waddstr(WINDOW* window, std::string_view text);
void wattrset(WINDOW* window, int attrs);
void wattron(WINDOW* window, int attrs);
void wattroff(WINDOW* window, int attrs);
void wclrtoeol(WINDOW* window);
void werase(WINDOW* window);
int wclear(WINDOW* window);  // werase, and the next refresh clears the terminal first
void touchline(WINDOW* window, int row, int first_col, int last_col);
void touchwin(WINDOW* window);
void touchwin23(WINDOW* window);  // leaves out the last line of a window as high as the screen
void overwrite(const WINDOW* source, WINDOW* destination);
int scroll(WINDOW* window);
int scroll_down(WINDOW* window);
int wdeleteln(WINDOW* window);
void set_ch(WINDOW* window, int row, int col, cell character);  // marks the cell changed when it will differ

// --- Bringing the terminal up to date ---
//
// A refresh sends what differs; the cursor follows when the next key is read.

extern WINDOW* _win;                  // the window being refreshed
extern bool _endwin;                  // screen mode has been left; the next refresh enters it again
extern bool _endmove;                 // on leaving, the cursor goes to the last line
extern bool _are_wide;                // the terminal is in wide mode
extern bool _putchar_output;          // something was written
extern std::uint8_t _no_output;       // suppresses all drawing
extern std::int64_t di_chars_output;  // bytes written to the terminal
extern int _curscr_offset;            // column offset of the visible part of curscr
extern WINDOW* restwin;               // the background image restored from a screen dump

int wrefresh(WINDOW* window);    // 0 when it had to leave out the bottom-right cell
void settle_cursor();            // sends the cursor where the last refresh has left it
int wrefresh23(WINDOW* window);  // leaves out the terminal's last line
void crefresh(int row, int col);
void record_cursor(int row, int col);  // something else has moved the terminal's cursor there
void domvcur(int from_row, int from_col, int to_row, int to_col);
void mvcur(int from_row, int from_col, int to_row, int to_col);
int _putchar(int character);
void multi_putchar(int character);  // 0 writes the pending run
void _attron(int attrs);
void _attroff();
void tmp_endwin();  // before a child program takes the terminal; the next refresh comes back
void endwin();
int make_wide_scr();
int make_norm_scr();
int dump_screen(const char* path);
int restore_screen(const char* path);
int erase_restore_screen(const char* path);

// --- The terminal ---

extern std::uint16_t _avail_attrs;  // the cell attributes that the terminal can show
extern int _tty_ch;                 // descriptor of the terminal
extern bool _can_do_wide;
extern std::uint8_t _draw_buttons, _draw_data_borders, _ack_window, _conf_window;  // emulator features
extern double _zorclient_version;

void setupterm(const char* name, int descriptor, int* result);
WINDOW* initscr();
WINDOW* winitscr();  // initscr with wide mode allowed
double zorclient_version();
void beep();

// Line-drawing characters: plain ASCII unless the terminal has glyphs. SD: single vertical with double
// horizontal lines, DS: double vertical with single horizontal lines.
extern cell ACS_LRCORNER, ACS_URCORNER, ACS_ULCORNER, ACS_LLCORNER, ACS_PLUS, ACS_S1, ACS_S9;
extern cell ACS_HLINE, ACS_VLINE, ACS_LTEE, ACS_RTEE, ACS_BTEE, ACS_TTEE, ACS_DIAMOND, ACS_BULLET;
extern cell ACS_DLRCORNER, ACS_DURCORNER, ACS_DULCORNER, ACS_DLLCORNER, ACS_DPLUS;
extern cell ACS_DHLINE, ACS_DVLINE, ACS_DLTEE, ACS_DRTEE, ACS_DBTEE, ACS_DTTEE;
extern cell ACS_SDPLUS, ACS_SDLTEE, ACS_SDRTEE, ACS_SDBTEE, ACS_SDTTEE;
extern cell ACS_SDLRCORNER, ACS_SDURCORNER, ACS_SDULCORNER, ACS_SDLLCORNER;
extern cell ACS_DSPLUS, ACS_DSLTEE, ACS_DSRTEE, ACS_DSBTEE, ACS_DSTTEE;
extern cell ACS_DSLRCORNER, ACS_DSURCORNER, ACS_DSULCORNER, ACS_DSLLCORNER;
extern cell ACS_CKBOARD, ACS_DEGREE, ACS_PLMINUS, ACS_LARROW, ACS_RARROW, ACS_DARROW, ACS_UARROW;
extern cell ACS_BOARD, ACS_LANTERN, ACS_BLOCK;

// --- Keys ---

constexpr int NO_KEY = 65535;  // end of input, a read error (errno) or a wake-up (errno EINTR)

extern int x_mouse_row, x_mouse_col;  // position of the last mouse report
extern std::uint8_t x_mouse_allowed;  // mouse reports are delivered

void keypad(WINDOW* window, bool on);
int wgetch(WINDOW* window);  // a byte, a key code of curses/keyboard.h, or NO_KEY

// Ends a waiting wgetch, or the next one, with NO_KEY and errno EINTR. For signal handlers: they set their
// flag and call this; the work is done by whoever reads keys.
void wake_key_read();

// --- tty modes ---

extern bool _rawmode, _pfast, _echoit, GT;

void gettmode();
void savetty();
void resetty();
void def_prog_mode();
void reset_prog_mode();
void def_shell_mode();  // the modes of the shell are those that savetty kept
inline void saveterm() {
    def_prog_mode();
}
inline void fixterm() {
    reset_prog_mode();
}
int cbreak();
int nocbreak();
int raw();
int noraw();
int echo();
int noecho();
int nl();
int nonl();
void flushinp();
void flush_terminal();   // sends what waits on standard output
bool newline_returns();  // the line discipline turns a newline into carriage return and newline
