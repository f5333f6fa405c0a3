// The row of options under the text, which stand for keys.
#include <algorithm>
#include <string_view>

#include "curses/keyboard.h"
#include "curses/x11/x_window.h"

// Lays out and draws the options under the text, and tells which one a point belongs to. An option
// is known by its index in this table, from menu_option_at through x_term.highlighted_option to
// menu_option_key. Drawing and finding both compute places with option_start and option_width from
// the font in use, so a click always meets what is shown there. All of it uses the colours of
// slot_box.
constexpr struct {
    std::string_view label;
    int key;
    int right = 0, down = 0;  // where an arrow points, in place of a label
} menu_bar[] = {{"Y", 'Y'},
                {"N", 'N'},
                {"", KEY_UP, 0, -1},
                {"", KEY_DOWN, 0, 1},
                {"", KEY_LEFT, -1, 0},
                {"", KEY_RIGHT, 1, 0},
                {"N-Scr", KEY_NPAGE},
                {"P-Scr", KEY_PPAGE},
                {"Cmnd", KEY_COMMAND},
                {"Print", KEY_PRINT},
                {"Mail", KEY_MAIL},
                {"Help", KEY_HELP}};
constexpr int options = std::size(menu_bar);

static int option_width(int option) {
    // Short labels and arrows get the room of four letters, so "Y" is as wide as "Help". With
    // cells 9 wide and a unit of 1 that is 40, and 49 for "Print".
    return std::max(static_cast<int>(menu_bar[option].label.size()), 4) * x_term.font->cell_width +
           4 * x_term.font->unit;
}

// Shares the free room out as equal gaps, and halves what the division leaves over. With 80
// columns of 9 the options take 507 of 720: 213 are free, the gap is 16 and the first option
// starts at 18, the second at 74. If there is too little room, the gap is still one unit and the
// row runs over the edge.
static int option_start(int option) {
    int room = x_term.font->cell_width * x_term.font->columns;
    for (int other = 0; other < options; ++other) room -= option_width(other);
    const int gap = std::max(room / (options + 1), x_term.font->unit);
    int start = gap + std::max(room - gap * (options + 1), 0) / 2;
    for (int before = 0; before < option; ++before) start += option_width(before) + gap;
    return start;
}

// The point given is the middle of the arrow. One of right and down is zero: that picks the
// direction in which the shaft is long.
static void draw_arrow(int x, int y, int right, int down, unsigned long colour) {
    const int size = x_term.font->line_height / 3, unit = x_term.font->unit;
    x_fill(colour, x - (right ? size : unit / 2), y - (down ? size : unit / 2), right ? 2 * size : unit,
           down ? 2 * size : unit);
    const auto point = [&](int dx, int dy) {
        return XPoint{static_cast<short>(x + dx), static_cast<short>(y + dy)};
    };
    // The tip, then the two ends of the base, which goes through the middle. For an arrow to the
    // right of size 5: (6, 0), (0, 5) and (0, -5).
    XPoint head[] = {point(right * (size + 1), down * (size + 1)), point(down * size, right * size),
                     point(-down * size, -right * size)};
    // The pen still has the colour that x_fill has set.
    XFillPolygon(x_term.display, x_term.window, x_term.pen, head, std::size(head), Convex, CoordModeOrigin);
}

static void show_menu_option(int option) {
    const font_geometry& font = *x_term.font;
    const auto [ink, paper] = x_term.colours[slot_box];
    const bool highlighted = option == x_term.highlighted_option;
    const int left = option_start(option), width = option_width(option),
              height = font.line_height + 2 * font.unit;
    // The whole box is filled with ink, and the paper laid inside leaves a frame of one unit. A
    // highlighted option stays full, and its label is drawn in paper.
    x_fill(ink, left, font.menu_top, width, height);
    if (!highlighted)
        x_fill(paper, left + font.unit, font.menu_top + font.unit, width - 2 * font.unit, font.line_height);

    const auto& [label, key, right, down] = menu_bar[option];
    const unsigned long colour = highlighted ? paper : ink;
    if (label.empty()) return draw_arrow(left + width / 2, font.menu_top + height / 2, right, down, colour);
    const int length = static_cast<int>(label.size());
    XSetForeground(x_term.display, x_term.pen, colour);
    XDrawString(x_term.display, x_term.window, x_term.pen, left + (width - length * font.cell_width) / 2,
                font.menu_top + font.unit + font.ascent, label.data(), length);
}

void show_menu_bar() {
    const font_geometry& font = *x_term.font;
    // Zero when the screen had no room for the bar under the text.
    if (font.menu_line == 0) return;
    x_fill(x_term.colours[slot_box].foreground, 0, font.menu_line, font.width, font.unit);
    for (int option = 0; option < options; ++option) show_menu_option(option);
}

// Gives -1 for the gaps between options. The height isn't looked at; the caller has tested it.
int menu_option_at(int x) {
    for (int option = 0; option < options; ++option)
        if (x >= option_start(option) && x < option_start(option) + option_width(option)) return option;
    return -1;
}

// The option must be a valid index: the -1 of menu_option_at has to be sorted out before.
int menu_option_key(int option) {
    return menu_bar[option].key;
}
