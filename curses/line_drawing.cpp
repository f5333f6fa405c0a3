// The line-drawing characters: plain ASCII at first, the terminal's glyphs where its description has them.
#include "curses/line_drawing.h"

#include "curses/curses.h"

// The list is included twice: here it defines the cells, below it fills the table that refers to
// them.
#define LINE_DRAWING_CHARACTER(name, letter, plain) cell name = plain;
#include "curses/line_drawing.inc"
#undef LINE_DRAWING_CHARACTER

namespace {

struct line_character {
    cell& character;
    char letter;
    cell plain;
};

// Entries hold references, so assigning to `character` changes the ACS_ cell itself though the
// table is const.
const line_character line_characters[] = {
#define LINE_DRAWING_CHARACTER(name, letter, plain) {name, letter, plain},
#include "curses/line_drawing.inc"
#undef LINE_DRAWING_CHARACTER
};

}  // namespace

static bool has_glyph(cell character) {
    return character & A_ALTCHARSET;
}

static void take_single_lines_for_double() {
    ACS_DLRCORNER = ACS_LRCORNER;
    ACS_DURCORNER = ACS_URCORNER;
    ACS_DULCORNER = ACS_ULCORNER;
    ACS_DLLCORNER = ACS_LLCORNER;
    ACS_DHLINE = ACS_HLINE;
    ACS_DVLINE = ACS_VLINE;
    ACS_DLTEE = ACS_LTEE;
    ACS_DRTEE = ACS_RTEE;
    ACS_DBTEE = ACS_BTEE;
    ACS_DTTEE = ACS_TTEE;
}

static void take_pure_lines_for_mixed() {
    ACS_SDPLUS = ACS_DSPLUS = ACS_DPLUS;
    ACS_DSLTEE = ACS_DLTEE;
    ACS_DSRTEE = ACS_DRTEE;
    ACS_SDBTEE = ACS_DBTEE;
    ACS_SDTTEE = ACS_DTTEE;
    ACS_DSBTEE = ACS_BTEE;
    ACS_DSTTEE = ACS_TTEE;
    ACS_SDLTEE = ACS_LTEE;
    ACS_SDRTEE = ACS_RTEE;
    ACS_SDLRCORNER = ACS_DSLRCORNER = ACS_DLRCORNER;
    ACS_SDURCORNER = ACS_DSURCORNER = ACS_DURCORNER;
    ACS_SDULCORNER = ACS_DSULCORNER = ACS_DULCORNER;
    ACS_SDLLCORNER = ACS_DSLLCORNER = ACS_DLLCORNER;
}

// Starting from the plain characters keeps no glyph of an earlier call. `cur_term` and `COLS` must
// be set before.
void set_line_drawing() {
    for (auto& entry : line_characters) entry.character = entry.plain;
    const char* pairs = cur_term->str("acs");
    if (!pairs) return;
    // Each pair is a letter and the terminal's byte for it: "qD" gives entries with letter q 'D'
    // plus A_ALTCHARSET. A later pair for the same letter wins, and an odd last byte is ignored.
    // Without the unsigned cast, a byte such as 0xC4 could spill into the attribute bits.
    for (; pairs[0] && pairs[1]; pairs += 2)
        for (auto& entry : line_characters)
            if (entry.letter == pairs[0])
                entry.character = static_cast<cell>(A_ALTCHARSET | static_cast<unsigned char>(pairs[1]));
    // One character decides for the whole set. This comes first, as the mixed lines copy the
    // double ones.
    if (!has_glyph(ACS_DHLINE)) take_single_lines_for_double();
    if (!has_glyph(ACS_DSLTEE)) take_pure_lines_for_mixed();
    if (COLS == 20) ACS_DIAMOND = '*';
}
