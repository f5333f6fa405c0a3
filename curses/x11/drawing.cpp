// Draws the cells of curscr that differ from what the window has.
#include <algorithm>
#include <string_view>
#include <utility>

#include "curses/extras.h"
#include "curses/x11/x11.h"
#include "curses/x11/x_window.h"
#include "lib/letters.h"

namespace {

// Paints the window from curscr, cell by cell, and remembers in drawn what each cell shows.
// x_draw_changes compares the two and has x_putchar repaint the cells that differ, either as a
// letter or, through x_draw_box, as lines. x_draw_all clears the window and the memory together
// and then draws through the same path. It must run after every change of font, since drawn has
// the size and row length of x_term.font.
struct drawn_cell {
    cell character = BLANK;
    bool exchanged = false;  // its colours: under the cursor, or selected
    friend bool operator==(const drawn_cell&, const drawn_cell&) = default;
};

}  // namespace

// Row after row, with font->columns cells in each, whatever the width of curscr.
static std::vector<drawn_cell> drawn;

// Cells up to 0xFFFF hold their letter in the A_CHARTEXT bits; larger ones are turned into UTF-8
// and decoded. The result is one Latin-1 byte: a letter above 0xFF becomes '?', and a cell without
// text a space.
char latin_letter(cell character) {
    if (character <= 0xFFFF) return static_cast<char>(character & A_CHARTEXT);
    std::string bytes;
    append_character(bytes, character);
    const unsigned code = bytes.empty() ? U' ' : first_utf8_letter(bytes).code;
    return static_cast<char>(code <= 0xFF ? code : U'?');
}

// The half-lines from a cell's centre: up, left, right, down; capitals are double.
static const struct {
    const cell& character;
    std::string_view halves;
} line_table[] = {
    {ACS_HLINE, "lr"},      {ACS_VLINE, "ud"},      {ACS_PLUS, "udlr"},     {ACS_ULCORNER, "rd"},
    {ACS_LLCORNER, "ur"},   {ACS_URCORNER, "ld"},   {ACS_LRCORNER, "ul"},   {ACS_RTEE, "uld"},
    {ACS_LTEE, "urd"},      {ACS_BTEE, "ulr"},      {ACS_TTEE, "lrd"},      {ACS_DHLINE, "LR"},
    {ACS_DVLINE, "UD"},     {ACS_DPLUS, "UDLR"},    {ACS_DULCORNER, "RD"},  {ACS_DLLCORNER, "UR"},
    {ACS_DURCORNER, "LD"},  {ACS_DLRCORNER, "UL"},  {ACS_DRTEE, "ULD"},     {ACS_DLTEE, "URD"},
    {ACS_DBTEE, "ULR"},     {ACS_DTTEE, "LRD"},     {ACS_SDPLUS, "udLR"},   {ACS_SDLTEE, "udR"},
    {ACS_SDRTEE, "udL"},    {ACS_SDBTEE, "uLR"},    {ACS_SDTTEE, "dLR"},    {ACS_SDLRCORNER, "uL"},
    {ACS_SDURCORNER, "dL"}, {ACS_SDULCORNER, "uR"}, {ACS_SDLLCORNER, "dR"}, {ACS_DSPLUS, "UDlr"},
    {ACS_DSLTEE, "UDr"},    {ACS_DSRTEE, "UDl"},    {ACS_DSBTEE, "Ulr"},    {ACS_DSTTEE, "Dlr"},
    {ACS_DSLRCORNER, "Ul"}, {ACS_DSURCORNER, "Dl"}, {ACS_DSULCORNER, "Ur"}, {ACS_DSLLCORNER, "Dr"},
};

// Compares the text bits alone, so bold or reverse lines find their row as well. A character that
// isn't in the table leaves the bare background.
static void x_draw_box(cell character, unsigned long colour, int left, int top) {
    const auto* const row = std::ranges::find_if(line_table, [&](const auto& one) {
        return (one.character & A_CHARTEXT) == (character & A_CHARTEXT);
    });
    if (row == std::end(line_table)) return;
    const font_geometry& font = *x_term.font;
    const auto has = [&](std::string_view halves) {
        return row->halves.find_first_of(halves) != halves.npos;
    };
    // A double line is drawn as one stroke, three units thick.
    const int across = (has("LR") ? 3 : 1) * font.unit,
              down = (has("UD") ? 3 : 1) * font.unit;  // thicknesses
    // Each half runs through the thickness of those that it meets, so that corners close.
    const int x = left + font.cell_width / 2 - down / 2, y = top + font.middle - across / 2;
    // With a cell of 9 by 15, a middle of 7 and a unit of 1, the corner "rd" has x = left + 4 and
    // y = top + 7. Its right half is 5 wide and its lower half 8 high, and both cover the pixel
    // where they meet.
    if (has("lL")) x_fill(colour, left, y, x + down - left, across);
    if (has("rR")) x_fill(colour, x, y, left + font.cell_width - x, across);
    if (has("uU")) x_fill(colour, x, top, down, y + across - top);
    if (has("dD")) x_fill(colour, x, y, down, top + font.line_height - y);
}

static void x_putchar(cell_place place, drawn_cell shown) {
    const font_geometry& font = *x_term.font;
    const int left = place.col * font.cell_width + font.margin,
              top = place.row * font.line_height + font.margin;
    colour_pair colours = colours_of(shown.character);
    // Swapped after the lookup, so the cell under the cursor still shows the colours of its
    // attributes.
    if (shown.exchanged) std::swap(colours.foreground, colours.background);
    // This also wipes out the former letter, so it has to come before the drawing.
    x_fill(colours.background, left, top, font.cell_width, font.line_height);

    char letter = latin_letter(shown.character);
    if (shown.character & A_ALTCHARSET) {
        // The diamond has no row in line_table and is shown as a star. Everything else returns
        // here, without an underline.
        if (letter != static_cast<char>(ACS_DIAMOND))
            return x_draw_box(shown.character, colours.foreground, left, top);
        letter = '*';
    }
    if (letter != ' ') {
        XSetForeground(x_term.display, x_term.pen, colours.foreground);
        XDrawString(x_term.display, x_term.window, x_term.pen, left + font.left_bearing, top + font.ascent,
                    &letter, 1);
    }
    // Where the underline slot has colours of its own, they are enough. The line lies just below
    // the baseline, but is held inside the cell so that repainting the cell removes it: an ascent
    // of 12, a unit of 1 and a height of 15 put it at 13.
    if ((shown.character & A_UNDERLINE) && x_term.colours[slot_underline] == x_term.colours[slot_normal])
        x_fill(colours.foreground, left,
               top + std::min(font.ascent + (font.unit + 1) / 2, font.line_height - font.unit),
               font.cell_width, font.unit);
}

// Leaves the colour in the pen, which draw_arrow counts on. Width and height must not be negative,
// as they would become huge when unsigned.
void x_fill(unsigned long colour, int x, int y, int width, int height) {
    XSetForeground(x_term.display, x_term.pen, colour);
    XFillRectangle(x_term.display, x_term.window, x_term.pen, x, y, static_cast<unsigned>(width),
                   static_cast<unsigned>(height));
}

void x_draw_changes() {
    if (x_term.is_lost || !curscr) return;
    const font_geometry& font = *x_term.font;
    // The window and curscr may differ in size; what both have is drawn.
    for (int row = 0; row < std::min<int>(font.lines, curscr->lines); ++row) {
        for (int col = 0; col < std::min<int>(font.columns, curscr->cols); ++col) {
            const cell_place place{row, col};
            const drawn_cell wanted{
                curscr->line[row][col],
                x_term.cursor == place || (x_term.selection && x_term.selection->holds(place))};
            // Records the new state and compares the old one in a single step. A moved cursor
            // changes the exchanged flag of two cells, so just these are repainted.
            if (std::exchange(drawn[row * font.columns + col], wanted) != wanted) x_putchar(place, wanted);
        }
    }
    // Requests wait in the library's buffer; without this they could stay there while the program
    // computes.
    XFlush(x_term.display);
}

void x_draw_all() {
    if (x_term.is_lost) return;
    // Blank cells are what the cleared window shows, so the pass below draws just the others.
    drawn.assign(static_cast<std::size_t>(x_term.font->lines * x_term.font->columns), {});
    XClearWindow(x_term.display, x_term.window);
    show_menu_bar();
    x_draw_changes();
}

void x_refresh() {
    if (!x_windows) return;
    // The cursor is shown while a key is awaited; wait_for_key sets it again.
    x_term.cursor.reset();
    x_draw_changes();
    x_check_events();
}
