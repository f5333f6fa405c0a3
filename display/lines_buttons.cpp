// Lines that join where they meet, and buttons.
//
// A line-drawing character stands for the directions in which it has a line: up, left, right and down in the
// low four bits for single lines, in the next four for double ones. Drawing over an old line joins both
// codes.
#include <algorithm>
#include <tuple>
#include <utility>

#include "display/character/character.h"
#include "display/client/client_styles.h"
#include "display/internal.h"
#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/site/settings.h"

// Nonzero makes a free line that starts or ends on another line add only the stroke pointing into
// itself, so the two meet in a tee. Boxes with both height and width ignore it, as their cells are
// put without a mask.
std::int16_t box_no_cross = 0;

namespace {

enum direction { up = 1, left = 2, right = 4, down = 8 };

}  // namespace

// left | right is 6 and its double 0x60, so both kinds fit in one code: 0x60 | up | down is 0x69,
// the code of ACS_SDPLUS.
static constexpr int doubled(int directions) {
    return directions << 4;
}

namespace {

struct line_character {
    // A reference, because set_line_drawing changes these cells at run time; a copy would keep the
    // characters from before.
    const cell& character;
    int code;
};

// The single lines must come first. Where a terminal shows double lines with the single glyphs,
// line_code takes the first match, so they join as single ones.
const line_character line_characters[] = {
    {ACS_HLINE, left | right},
    {ACS_VLINE, up | down},
    {ACS_PLUS, up | left | right | down},
    {ACS_ULCORNER, right | down},
    {ACS_LLCORNER, up | right},
    {ACS_URCORNER, left | down},
    {ACS_LRCORNER, up | left},
    {ACS_RTEE, up | left | down},
    {ACS_LTEE, up | right | down},
    {ACS_BTEE, up | left | right},
    {ACS_TTEE, left | right | down},

    {ACS_DHLINE, doubled(left | right)},
    {ACS_DVLINE, doubled(up | down)},
    {ACS_DPLUS, doubled(up | left | right | down)},
    {ACS_DULCORNER, doubled(right | down)},
    {ACS_DLLCORNER, doubled(up | right)},
    {ACS_DURCORNER, doubled(left | down)},
    {ACS_DLRCORNER, doubled(up | left)},
    {ACS_DRTEE, doubled(up | left | down)},
    {ACS_DLTEE, doubled(up | right | down)},
    {ACS_DBTEE, doubled(up | left | right)},
    {ACS_DTTEE, doubled(left | right | down)},

    {ACS_SDPLUS, doubled(left | right) | up | down},
    {ACS_SDULCORNER, doubled(right) | down},
    {ACS_SDLLCORNER, doubled(right) | up},
    {ACS_SDURCORNER, doubled(left) | down},
    {ACS_SDLRCORNER, doubled(left) | up},
    {ACS_SDRTEE, doubled(left) | up | down},
    {ACS_SDLTEE, doubled(right) | up | down},
    {ACS_SDBTEE, doubled(left | right) | up},
    {ACS_SDTTEE, doubled(left | right) | down},

    {ACS_DSPLUS, doubled(up | down) | left | right},
    {ACS_DSULCORNER, doubled(down) | right},
    {ACS_DSLLCORNER, doubled(up) | right},
    {ACS_DSURCORNER, doubled(down) | left},
    {ACS_DSLRCORNER, doubled(up) | left},
    {ACS_DSRTEE, doubled(up | down) | left},
    {ACS_DSLTEE, doubled(up | down) | right},
    {ACS_DSBTEE, doubled(up) | left | right},
    {ACS_DSTTEE, doubled(down) | left | right},
};

}  // namespace

// Compares the whole cell, attributes included; anything not in the table gives 0 and adds no
// strokes to a join.
static int line_code(cell character) {
    for (auto& entry : line_characters)
        if (entry.character == character) return entry.code;
    return 0;
}

// 0 when nothing has these directions, or the terminal no glyph for it.
static cell line_with_code(int code) {
    // An entry without A_ALTCHARSET is only an ordinary character and counts as no glyph; put_line
    // then draws the character it was given, unjoined.
    for (auto& entry : line_characters)
        if (entry.code == code) return entry.character & A_ALTCHARSET ? entry.character : 0;
    return 0;
}

// Adds a line character, joined with the one that stands there; a mask keeps only some of its directions.
static void put_line(WINDOW* window, int row, int col, cell character, int mask = 0) {
    // A position that wmove refuses is skipped before row and col index the window's cells.
    if (!wmove(window, row, col)) return;
    cell old = window->line[row][col];
    // A blank never joins, it replaces what stands there; that is how box_blank erases a box.
    if (character != BLANK && (old & A_ALTCHARSET)) {
        // A single vertical line (9) over a double horizontal one (0x60) gives 0x69, a mixed
        // cross. A single horizontal line (6) over a double cross (0xF0) first reduces that to
        // 0x90, then gives 0x96.
        int added = line_code(character), there = line_code(old);
        // With the mask right, a single horizontal line keeps 4 of its 6; on a vertical line (9)
        // that makes 13, ACS_LTEE. Where no line stands, the mask has no effect and the whole
        // character is drawn.
        if (mask) added &= mask | doubled(mask);
        // Of a single and a double line in one direction the new one stays.
        there &= ~(added >> 4) & ~doubled(added & 0xF);
        if (cell joined = line_with_code(added | there)) character = joined;
    }
    waddch(window, character);
}

namespace {

struct box_characters {
    cell upper_left, upper_right, lower_left, lower_right, horizontal, vertical;
};

}  // namespace

static box_characters characters_of(int style) {
    if (style & box_double)
        return {ACS_DULCORNER, ACS_DURCORNER, ACS_DLLCORNER, ACS_DLRCORNER, ACS_DHLINE, ACS_DVLINE};
    if (style & box_blank) return {BLANK, BLANK, BLANK, BLANK, BLANK, BLANK};
    return {ACS_ULCORNER, ACS_URCORNER, ACS_LLCORNER, ACS_LRCORNER, ACS_HLINE, ACS_VLINE};
}

static void horizontal_line(WINDOW* window, int row, int from, int to, cell character) {
    for (int col = from; col <= to; col++) {
        // Only the two end cells are masked, so a crossing in between still becomes a full cross.
        // A line of one cell has no inner side and gets no mask.
        int mask = !box_no_cross || from == to ? 0 : col == from ? right : col == to ? left : 0;
        put_line(window, row, col, character, mask);
    }
}

static void vertical_line(WINDOW* window, int col, int from, int to, cell character) {
    for (int row = from; row <= to; row++) {
        int mask = !box_no_cross || from == to ? 0 : row == from ? down : row == to ? up : 0;
        put_line(window, row, col, character, mask);
    }
}

// When the rows or the columns coincide, the box is a free line: the sides in the style don't
// count then, and box_no_cross does.
void di_curses_draw_box(WINDOW* window, int top, int bottom, int first_col, int last_col, int style) {
    // Four values of 0 or less mean the whole window: with 5 lines and 7 columns, rows 0 to 4 and
    // columns 0 to 6.
    if (top <= 0 && bottom <= 0 && first_col <= 0 && last_col <= 0) {
        bottom = window->lines - 1;
        last_col = window->cols - 1;
    }
    // Negative positions become 0, then the two are put in order. The braces choose the minmax
    // that returns values; with references, 4 and 1 would end as 1 and 1.
    std::tie(top, bottom) = std::minmax({std::max(top, 0), std::max(bottom, 0)});
    std::tie(first_col, last_col) = std::minmax({std::max(first_col, 0), std::max(last_col, 0)});
    box_characters line = characters_of(style);
    if (top == bottom) return horizontal_line(window, top, first_col, last_col, line.horizontal);
    if (first_col == last_col) return vertical_line(window, first_col, top, bottom, line.vertical);

    // A style that names no side has all four.
    int sides = style & 0xF ? style & 0xF : 0xF;
    // Where only one of the two sides is drawn, its line runs on through the corner cell; where
    // neither is, the cell stays as it was.
    auto corner = [&](int row, int col, int horizontal_side, int vertical_side, cell character) {
        bool across = sides & horizontal_side, along = sides & vertical_side;
        if (across && along) {
            put_line(window, row, col, character);
        } else if (across || along) {
            put_line(window, row, col, across ? line.horizontal : line.vertical);
        }
    };
    corner(top, first_col, box_top, box_left, line.upper_left);
    corner(bottom, first_col, box_bottom, box_left, line.lower_left);
    corner(top, last_col, box_top, box_right, line.upper_right);
    corner(bottom, last_col, box_bottom, box_right, line.lower_right);
    // The corner cells are left out: a horizontal line over an upper left corner would join it
    // into a tee, 12 | 6 = 14.
    for (int col = first_col + 1; col < last_col; col++) {
        if (sides & box_top) put_line(window, top, col, line.horizontal);
        if (sides & box_bottom) put_line(window, bottom, col, line.horizontal);
    }
    for (int row = top + 1; row < bottom; row++) {
        if (sides & box_left) put_line(window, row, first_col, line.vertical);
        if (sides & box_right) put_line(window, row, last_col, line.vertical);
    }
}

// Takes a code as in line_characters, so up alone (1) becomes up | down (9). For 0, or a
// combination without an entry such as a double up with a single down, nothing is drawn.
void di_curses_box_char(WINDOW* window, int row, int col, int strokes) {
    // No character has a single stroke: the whole line stands for it.
    for (const int line : {up | down, left | right, doubled(up | down), doubled(left | right)})
        if (strokes != 0 && (strokes & ~line) == 0) strokes = line;
    const auto found = std::ranges::find(line_characters, strokes, &line_character::code);
    if (found != std::end(line_characters)) put_line(window, row, col, found->character);
}

constexpr std::uint32_t button_marks = di_fld_focused | di_fld_chosen | di_fld_highlighted;

static button_state state_of(const di_field* button) {
    const di_window* window = button->window;
    if (button != window->current_field && !(button->flags & button_marks)) return button_state::plain;
    if (button->flags & di_fld_chosen) return button_state::chosen;
    // A screen button that is merely the current field stays plain until it is focused or
    // highlighted.
    bool only_a_mode =
        (button->flags & di_fld_screen_button) && !(button->flags & (di_fld_focused | di_fld_highlighted));
    if (only_a_mode || (window->style & di_win_arrow_options)) return button_state::plain;
    return button_state::selected;
}

static cell attributes_of(button_state state, bool in_bar) {
    if (_draw_buttons) {
        constexpr cell face = A_ALTCHARSET | A_DIM | A_REVERSE;  // which the emulator draws as a button
        cell attributes = state == button_state::selected ? face | A_BOLD
                          : state == button_state::chosen ? face | A_BLINK
                                                          : face;
        return in_bar ? attributes | A_LEFT_BORDER : attributes;
    }
    if (state == button_state::selected) return A_REVERSE;
    return state == button_state::chosen ? A_UNDERLINE : A_DIM;
}

namespace {

struct button_label {
    std::string text;
    // Counted in bytes of the text without its marks; npos when the label is blank.
    std::size_t hot_key = std::string::npos;
};

}  // namespace

// "&Print" and "Print" both have the hot key P; "&&" is an ampersand.
static button_label read_label(std::string_view text) {
    button_label label;
    for (std::size_t i = 0; i < text.size(); i++) {
        // An ampersand before a blank or at the end is ordinary text, as in "A & B". The cast lets
        // the first byte of a multi-byte letter, negative where char is signed, pass as a letter.
        char next = i + 1 < text.size() ? text[i + 1] : '\0';
        if (text[i] == '&' && next == '&') {
            i++;
        } else if (text[i] == '&' && static_cast<unsigned char>(next) > ' ' &&
                   label.hot_key == std::string::npos) {
            label.hot_key = label.text.size();
            continue;
        }
        label.text += text[i];
    }
    // A marked label keeps its case; only an unmarked one gets a capital, so "  save" becomes "
    // Save" with hot key 2.
    if (label.hot_key != std::string::npos) return label;
    label.hot_key = label.text.find_first_not_of(' ');
    if (label.hot_key == std::string::npos) return label;
    label.text[label.hot_key] = upper_letter(label.text[label.hot_key]);
    return label;
}

// The cursor must already stand where the label begins, since the room is counted from there. A
// negative width means the label's own length.
void draw_button_label(WINDOW* window, std::string_view text, int width, button_state state, bool in_bar,
                       bool marks_hot_key) {
    const cell attributes = attributes_of(state, in_bar);
    button_label label = read_label(text);
    const auto room = static_cast<std::size_t>(window->cols - window->cur_col);
    label.text = width >= 0 ? fitted_columns(label.text, std::min(static_cast<std::size_t>(width), room))
                            : std::string(text_in_columns(label.text, room));
    const std::string_view shown = label.text;
    // Goes by whole characters, so that a change of attributes can't split a multi-byte one.
    for (std::size_t at = 0, length; at < shown.size(); at += length) {
        length = character_bytes(shown.substr(at));
        const bool marked = at == label.hot_key && (marks_hot_key || _draw_buttons);
        // Flipping A_DIM sets the letter apart either way: it turns normal in a dim label and dim
        // in an underlined one.
        wattrset(window, marked ? attributes ^ A_DIM : attributes);
        waddstr(window, shown.substr(at, length));
    }
    wattrset(window, 0);
}

void draw_button(di_field* button, di_text text) {
    WINDOW* body = button->window->body;
    int row = button->row, col = shown_col(button), width = shown_width(button);
    if (!body || row >= body->lines) return;
    // Kept for drawing the button in another state: the screen doesn't tell which letter is marked.
    if (text.given()) button->text = std::string(text);
    button_state state = state_of(button);
    wmove(body, row, col);
    draw_button_label(body, button->text, std::max(width, 0), state, button->flags & di_fld_centred,
                      state != button_state::selected);
}

// One button is current: the others lose their marks.
static void settle_buttons(di_window* window) {
    if (!window->current_field && !(window->style & di_win_arrow_options)) return;
    for (auto& field : window->fields) {
        if (field->type != di_button_field) continue;
        // The current button loses only the chosen mark. With arrow options and no current field,
        // no button matches and all marks go.
        std::uint32_t lost =
            field.get() == window->current_field ? std::uint32_t{di_fld_chosen} : button_marks;
        if (!(field->flags & lost)) continue;
        // The flags must change before the drawing, because state_of reads them.
        field->flags &= ~lost;
        draw_button(field.get(), {});
    }
}

// The mouse position is the screen's, so the origins of window and field are both taken off. A
// height of 0 counts as one row.
static bool mouse_is_on(const di_field* field) {
    int row = x_mouse_row - field->window->row - field->row;
    int col = x_mouse_col - field->window->col - field->col;
    return row >= 0 && row < std::max<int>(field->height, 1) && col >= 0 && col < field->width;
}

std::string di_typed_letter;

static void take_letter(int key, WINDOW* window) {
    di_typed_letter.clear();
    if (key <= ' ' || key > 0xFF) return;
    di_typed_letter += static_cast<char>(key);
    const int length = _multi_byte_data == 'M' ? utf8_length(key) : 1;
    // The key is only the first byte of a UTF-8 letter. Unless the rest is read here, the next
    // input call would get it as keys of its own.
    for (int more = 1; more < length; more++)
        di_typed_letter += static_cast<char>(di_curses_get_char_all(window));
}

int di_curses_button(di_window* window, di_key current) {
    if (!window->body) di_curses_act_win(window, {});
    if (!window->body) return di_key_cancel;
    settle_buttons(window);
    // Shows the help of the current button, then puts the cursor back to where the caller left it.
    for (auto& field : window->fields) {
        if (field->type != di_button_field || field->key != current || field->help.empty()) continue;
        if (msgflag) break;  // a text such as "At end" must stay to be read
        int row = window->body->cur_row, col = window->body->cur_col;
        info_str(field->help);
        wmove(window->body, row, col);
    }
    // Clicks are allowed just for this read, and the caller's setting comes back afterwards.
    std::uint8_t mouse_before = std::exchange(x_mouse_allowed, 1);
    int key = di_curses_get_char(window->body);
    take_letter(key, window->body);
    x_mouse_allowed = mouse_before;
    if (key == di_key_mouse_select) {
        key = di_key_field_clicked;
        x_field_id = 0;  // or a click beside the buttons would press the one that was clicked last
        for (auto& field : window->fields)
            if (field->type == di_button_field && mouse_is_on(field.get())) x_field_id = field->key;
    }
    // After a move through the records the same help comes back, and needn't be sent again.
    const bool moves =
        key == di_key_up || key == di_key_down || key == di_key_previous || key == di_key_finish;
    moves ? di_erase_message() : clrmsg();
    return key;
}
