// Shared by the files of the character back end.
#pragma once

#include <span>

#include "curses/curses.h"
#include "display/backend.h"
#include "lib/letters.h"

struct key_meaning {
    int terminal_key;
    int key;
};

// What a screen layer other than the display interface tells the key reader.
struct key_rules {
    std::span<const key_meaning> own_keys;  // those that mean something else there
    int (*serve)(int key);                  // as disp_proc_fn; it gets replayed keys too
    WINDOW* const* message_window;
};

// The window and the place where keys are being read. Input calls nest: a key may open another input.
struct input_place {
    WINDOW* window = nullptr;
    int row = 0, col = 0;
    bool no_echo = false;
    const key_rules* rules = nullptr;
};
extern input_place current_input;

// False where the terminal is too small for that place of the window.
bool is_in_sight(const di_window* window, int row, int col);

cell map_curses_attr(std::uint32_t field_flags, di_field_type type);
int shown_col(const di_field* field);    // where the field starts, after its alignment
int shown_width(const di_field* field);  // the part of its width that the window has room for

// Draws a line of a field: the text, cut and filled up to the width. With data borders the terminal draws the
// field's borders from the cells' attributes, which this sets too.
void draw_field_line(WINDOW* body, int row, int col, int width, std::string_view text, cell attributes);

std::string text_on_screen(const WINDOW* window, int row, int col, int width);

// Boxes: the sides in the low bits, 0 for all four.
enum box_style {
    box_top = 1,
    box_left = 2,
    box_right = 4,
    box_bottom = 8,
    box_blank = 0x4000,
    box_double = 0x8000
};
extern std::int16_t box_no_cross;  // the ends of a free line only join inward
void di_curses_draw_box(WINDOW* window, int top, int bottom, int left, int right, int style);
// One cell of lines, given by its strokes: up 1, left 2, right 4, down 8, and these times 16 for double ones.
void di_curses_box_char(WINDOW* window, int row, int col, int strokes);

enum class button_state { plain, selected, chosen };
void draw_button(di_field* button, di_text text);
// At the cursor, with its hot letter marked. A width below 0 is the label's own.
void draw_button_label(WINDOW* window, std::string_view text, int width, button_state state, bool in_bar,
                       bool marks_hot_key);
cell editing_attributes();  // a field's look while it is edited

// Where the data is UTF-8, a character has several bytes, and each comes as a key of its own.
struct typed_bytes {
    bool taken = false;
    bool had_no_room = false;  // for a long letter: a shorter one behind it doesn't take its place
    bool fit(char byte, std::size_t size, std::size_t maximum);  // all of a character or none; beeps
    void heed(int key);                                          // each one: those that edit make a new start
};

int get_a_chr();  // the next key, as a di_key_code
int di_curses_get_char(WINDOW* window, const key_rules* rules = nullptr);
int di_curses_get_char_all(WINDOW* window, const key_rules* rules = nullptr);
// Edits what stands there, in so many columns, or the start of a text that is longer than its field and fills
// the buffer.
int di_curses_get_input(WINDOW* window, int row, int col, std::span<char> buffer, int width, bool mandatory,
                        const key_rules* rules = nullptr, std::string_view long_text = {});

// Input fields of several lines: word-wrapped text.
int edit_text_field(di_field* field, std::span<char> buffer, int length);
void draw_text_field(const di_field* field, std::string_view text);
