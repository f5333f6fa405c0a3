// What the files of the X11 window share: its geometry, its colours and what it shows.
#pragma once

#include <X11/Xlib.h>

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "curses/curses.h"

// Where things stand in the window with one font, in pixels.
struct font_geometry {
    Font font = 0;
    int columns = 0, lines = 0;
    int cell_width = 0, line_height = 0, ascent = 0, left_bearing = 0;
    int middle = 0;  // of a cell, from its top: where horizontal lines run
    int width = 0, height = 0;
    int margin = 0;
    int unit = 1;                                      // a thin line's thickness
    int menu_line = 0, menu_top = 0, menu_bottom = 0;  // all 0 without a menu bar
};

enum colour_slot {
    slot_normal,
    slot_background,
    slot_bold,
    slot_dim,
    slot_underline,
    slot_reverse,
    slot_blinking,
    slot_box,
    slot_count
};
struct colour_pair {
    unsigned long foreground, background;
    friend bool operator==(const colour_pair&, const colour_pair&) = default;
};

struct cell_place {
    int row, col;
    friend bool operator==(const cell_place&, const cell_place&) = default;
};
struct cell_rectangle {
    cell_place first, last;
    bool holds(cell_place place) const {
        return place.row >= first.row && place.row <= last.row && place.col >= first.col &&
               place.col <= last.col;
    }
};

struct x_terminal {
    Display* display = nullptr;
    int screen = 0;
    Window window = 0;
    GC pen = nullptr;
    bool is_lost = false;  // the connection, or the window
    font_geometry font0, font1;
    const font_geometry* font = &font0;
    std::array<colour_pair, slot_count> colours{};

    std::optional<cell_place> cursor;  // shown while a key is read
    std::optional<cell_rectangle> selection;
    int highlighted_option = -1;
};
extern x_terminal x_term;

void x_lose_window();

// --- colours.cpp
void x_choose_colours();
colour_pair colours_of(cell character);
char latin_letter(cell character);  // the fonts and selections have no others

// --- drawing.cpp
void x_draw_changes();
void x_draw_all();  // what the window has is gone
void x_fill(unsigned long colour, int x, int y, int width, int height);

// --- menu_bar.cpp
void show_menu_bar();
int menu_option_at(int x);  // -1 between the options
int menu_option_key(int option);

// --- events.cpp
void x_check_events();  // all but the user's, which wait for `x_getchar`

// --- selection.cpp
void cut_text();  // the selection
void cut_word(cell_place place);
void paste_text();
int next_pasted_key();  // 0 when there is none
void answer_selection_request(const XSelectionRequestEvent& request);
