/*
 * Keeps the position, font and page of a line printer and writes them as PostScript. Moves and
 * settings change the members and set bits in `requests`; print() has meet_requests() write these
 * out in the order of their bits, then adds the character to an open string. The first page setup
 * is put off until a character or a move needs it, so that paper and orientation can still change
 * before it. finish() must come last, as it ends the page and closes the program.
 */
#include "reports/convert/postscript_pages.h"

#include <unistd.h>

#include <algorithm>
#include <string>
#include <utility>

#include "lib/character_columns.h"
#include "lib/descriptor.h"

constexpr double narrow_edge = 18, wide_edge = 36;  // of the paper, where printers can't print

// By themselves fonts have only ASCII, and Latin-1 would take a minus for a hyphen.
constexpr char setup[] =
    "%! TALVEN-4GL PCL to PostScript conversion\r\n%%BeginSetup\r\nsave\r\ninitgraphics\r\n"
    "/letters ISOLatin1Encoding 256 array copy def\r\nletters 45 /hyphen put\r\nletters 128 /Euro put\r\n"
    "/latin1 { findfont dup length dict begin { 1 index /FID eq { pop pop } { def } ifelse } forall\r\n"
    "/Encoding letters def /Latin1 currentdict end definefont } def\r\n";

// The `save` in the setup is undone by the `restore` that finish() writes.
postscript_pages::postscript_pages(std::FILE* stream, int form_file) : out(stream), form(form_file) {
    std::fputs(setup, out);
}

// Setting `ended` first keeps the last requests from opening another page, drawing the form or
// moving. After a final form feed the end_page bit is already set, so there is still just one
// showpage. An underline not yet begun is dropped, and one under way is drawn before the page goes
// out.
void postscript_pages::finish() {
    ended = true;
    requests = (requests & ~start_underline) | end_page | (underlining ? draw_underline : 0u);
    meet_requests();
    std::fputs("restore\r\n%%Trailer\r\n%%EOF\r\n", out);
}

// What fonts call the letters of European languages that Latin-1 lacks.
static std::string_view glyph_name(unsigned code) {
    static constexpr unsigned first_extended = 0x100;
    // clang-format off
    static constexpr std::string_view extended[] = {
        "Amacron", "amacron", "Abreve", "abreve", "Aogonek", "aogonek", "Cacute", "cacute",
        "Ccircumflex", "ccircumflex", "Cdotaccent", "cdotaccent", "Ccaron", "ccaron", "Dcaron", "dcaron",
        "Dcroat", "dcroat", "Emacron", "emacron", "Ebreve", "ebreve", "Edotaccent", "edotaccent",
        "Eogonek", "eogonek", "Ecaron", "ecaron", "Gcircumflex", "gcircumflex", "Gbreve", "gbreve",
        "Gdotaccent", "gdotaccent", "Gcommaaccent", "gcommaaccent", "Hcircumflex", "hcircumflex", "Hbar", "hbar",
        "Itilde", "itilde", "Imacron", "imacron", "Ibreve", "ibreve", "Iogonek", "iogonek",
        "Idotaccent", "dotlessi", "IJ", "ij", "Jcircumflex", "jcircumflex", "Kcommaaccent", "kcommaaccent",
        "kgreenlandic", "Lacute", "lacute", "Lcommaaccent", "lcommaaccent", "Lcaron", "lcaron", "Ldot",
        "ldot", "Lslash", "lslash", "Nacute", "nacute", "Ncommaaccent", "ncommaaccent", "Ncaron",
        "ncaron", "napostrophe", "Eng", "eng", "Omacron", "omacron", "Obreve", "obreve",
        "Ohungarumlaut", "ohungarumlaut", "OE", "oe", "Racute", "racute", "Rcommaaccent", "rcommaaccent",
        "Rcaron", "rcaron", "Sacute", "sacute", "Scircumflex", "scircumflex", "Scedilla", "scedilla",
        "Scaron", "scaron", "Tcommaaccent", "tcommaaccent", "Tcaron", "tcaron", "Tbar", "tbar",
        "Utilde", "utilde", "Umacron", "umacron", "Ubreve", "ubreve", "Uring", "uring",
        "Uhungarumlaut", "uhungarumlaut", "Uogonek", "uogonek", "Wcircumflex", "wcircumflex",
        "Ycircumflex", "ycircumflex",
        "Ydieresis", "Zacute", "zacute", "Zdotaccent", "zdotaccent", "Zcaron", "zcaron", "longs"};
    // clang-format on
    static_assert(std::size(extended) == 0x80);
    static constexpr std::pair<unsigned, std::string_view> signs[] = {{0x2013, "endash"},
                                                                      {0x2014, "emdash"},
                                                                      {0x2018, "quoteleft"},
                                                                      {0x2019, "quoteright"},
                                                                      {0x201A, "quotesinglbase"},
                                                                      {0x201C, "quotedblleft"},
                                                                      {0x201D, "quotedblright"},
                                                                      {0x201E, "quotedblbase"},
                                                                      {0x2022, "bullet"},
                                                                      {0x2026, "ellipsis"},
                                                                      {0x20AC, "Euro"}};
    // The subtraction is unsigned, so a code below 0x100 wraps to a huge number and fails the
    // test. 0x141 gives index 65, "Lslash".
    if (code - first_extended < std::size(extended)) return extended[code - first_extended];
    const auto* const sign = std::ranges::find(signs, code, &std::pair<unsigned, std::string_view>::first);
    // An empty name makes print() write a question mark.
    return sign != std::end(signs) ? sign->second : "";
}

// --- The position ---

void postscript_pages::find_corner() {
    // `corner_y` is the baseline of the first line, hence one line height below the edge. Upright
    // A4 with lines of 12 points gives x = 18 and y = 840 - 12 - 36 = 792.
    corner_x = portrait ? narrow_edge : wide_edge;
    corner_y = height - line_height - (portrait ? wide_edge : narrow_edge);
}

// Before anything is counted from the position.
void postscript_pages::find_position() {
    // The setup is written now because the corner depends on the page. write_page_setup() clears
    // `in_setup`, so the call back from write_position() takes the other branch and doesn't
    // recurse further. There the margins take effect as they stand at that moment.
    if (in_setup) {
        requests &= ~set_up_page;
        write_page_setup();
        write_position();
    } else if (std::exchange(at_top_left, false)) {
        find_corner();
        x = margin_x();
        y = margin_y();
    }
}

void postscript_pages::print(unsigned code) {
    // Fonts have neither marks that combine with letters nor wide letters: what follows keeps its column.
    const int columns = columns_of_letter(code);
    // A combining mark takes no column and is left out.
    if (columns == 0) return;
    // A wide letter becomes two question marks: this one, and the one below for a code without a
    // glyph name.
    if (columns == 2) print('?');
    // With no requests the string stays open, so a run of characters shares one `show`.
    if (requests) meet_requests();
    // Codes up to 0xFF go into the string through the Latin-1 encoding of the fonts. Those above
    // can't, so the string is closed and the glyph is shown by its name.
    if (const std::string_view name = code > 0xFF ? glyph_name(code) : ""; !name.empty()) {
        end_string();
        std::fprintf(out, "/%.*s glyphshow\r\n", static_cast<int>(name.size()), name.data());
    } else {
        const char character = static_cast<char>(code > 0xFF ? '?' : code);
        if (!std::exchange(in_string, true)) std::fputc('(', out);
        // In a PostScript string these three would end it, nest or begin an escape.
        if (character == '(' || character == ')' || character == '\\') std::fputc('\\', out);
        std::fputc(character, out);
    }
    // Counts a column whatever the letter's real width in Helvetica or Times, so relative moves
    // start from the column grid.
    x += column_width();
}

void postscript_pages::carriage_return() {
    find_position();
    x = margin_x();
    requests |= move_to_position | (underlining ? draw_underline : 0u);
    // On upright A4 baselines run from 792 down to 24 in steps of 12, which makes 65 lines; the
    // next would be at 12, below the edge of 18, and goes to a new page.
    if (y < narrow_edge) form_feed();
}

void postscript_pages::line_feed() {
    find_position();
    y -= line_height;
    // Also brings x to the margin and turns the page when y is too low.
    carriage_return();
}

void postscript_pages::form_feed() {
    find_position();
    x = margin_x();
    y = margin_y();
    // The bits only gather here: nothing is written until the next character or finish().
    requests |= end_page | set_up_page | draw_form | move_to_position | (underlining ? draw_underline : 0u);
}

void postscript_pages::move_across(double points, bool relative) {
    find_position();
    x = (relative ? x : margin_x()) + points;
    requests |= move_to_position;
}

void postscript_pages::move_down(double points, bool relative) {
    find_position();
    // PostScript counts y upwards, so moving down subtracts.
    y = (relative ? y : margin_y()) - points;
    requests |= move_to_position;
}

// --- Settings ---

void postscript_pages::set_font(const postscript_font& font) {
    current_font = font;
    requests |= select_font;
}

void postscript_pages::set_underline(bool on) {
    if (!on) {
        // Cancels a start that no character has followed, and has a line under way drawn.
        requests = (requests & ~start_underline) | (underlining ? draw_underline : 0u);
    } else if (!underlining || (requests & draw_underline)) {
        // Off and on again with no character between sets both bits: the old line is drawn first
        // and the new one starts after any move. When a line is under way and not due to be drawn,
        // nothing changes.
        requests |= start_underline;
    }
}

void postscript_pages::change_size(double new_width, double new_height) {
    // Compared before the new size is stored. Only a real change sends the position back to the
    // top left; repeating the same paper in mid-page leaves it alone.
    if (new_width != width || new_height != height) at_top_left = true;
    width = new_width;
    height = new_height;
    requests |= set_up_page | move_to_position;
}

void postscript_pages::set_paper(double short_side, double long_side) {
    change_size(portrait ? short_side : long_side, portrait ? long_side : short_side);
}

void postscript_pages::set_page_height(double points) {
    change_size(width, points);
}

void postscript_pages::set_portrait(bool upright) {
    // Width and height swap only when the page really turns: 594 by 840 becomes 840 by 594. The
    // line height and margins are reset even if it doesn't.
    const bool turns = std::exchange(portrait, upright) != upright;
    change_size(turns ? height : width, turns ? width : height);
    line_height = standard_line;
    top_margin = left_margin = 0;
}

// --- Requests as PostScript ---

void postscript_pages::end_string() {
    // Must come before any other output, or that would land inside the string.
    if (std::exchange(in_string, false)) std::fputs(") show\r\n", out);
}

void postscript_pages::meet_requests() {
    end_string();
    // The order matters: an underline belongs to the old page and position, the form needs the new
    // page's matrix, and a new underline starts from where the move ended.
    for (unsigned wanted = draw_underline; wanted <= start_underline; wanted <<= 1)
        if (requests & wanted) meet(static_cast<request>(wanted));
    requests = 0;
}

void postscript_pages::meet(request wanted) {
    switch (wanted) {
        case draw_underline: return write_underline();
        case select_font: return write_font();
        case set_up_page: return write_page_setup();
        case draw_form: return write_form();
        case move_to_position: return write_position();
        case end_page:
            std::fputs("showpage\r\n%%PageTrailer\r\n", out);
            if (!ended) std::fputs("%%Page:\r\n", out);
            // showpage resets the matrix, so a landscape page has to be turned again.
            turned_height = 0;
            return;
        case start_underline:
            // The start is kept in variables of the PostScript program because only the
            // interpreter knows how wide the letters come out.
            std::fputs("/ux currentpoint pop def\r\n/uy currentpoint exch pop def\r\n", out);
            underlining = true;
            return;
    }
}

void postscript_pages::write_underline() {
    // At size 12 the line is 0.6 points thick and 1.2 below the baseline. Stroking clears the
    // path, so the text position is set again afterwards.
    const double thickness = std::max(current_font.size / 20, 0.25), below = 2 * thickness;
    std::fprintf(out,
                 "/x currentpoint pop def\r\n/y currentpoint exch pop def\r\nnewpath\r\n"
                 "ux uy %g sub moveto\r\nx y %g sub lineto\r\n%g setlinewidth\r\nstroke\r\nx y moveto\r\n",
                 below, below, thickness);
    underlining = false;
}

void postscript_pages::write_font() {
    constexpr int helvetica = 4, times = 5;
    const bool is_times = current_font.typeface == times;
    // Builds names such as Courier-BoldOblique or Times-Italic. Plain Times needs "Roman", while
    // the other two have no suffix when plain.
    std::string look = current_font.weight ? "Bold" : "";
    if (current_font.style) look += is_times ? "Italic" : "Oblique";
    if (is_times && look.empty()) look = "Roman";
    const char* family = is_times ? "Times" : current_font.typeface == helvetica ? "Helvetica" : "Courier";
    // Courier's letters are six tenths of its size wide.
    const double width_scale =
        is_times || current_font.typeface == helvetica ? current_font.size : column_width() / 0.6;
    std::fprintf(out, "/%s%s%s latin1 [%g 0 0 %g 0 0] makefont setfont\r\n", family, look.empty() ? "" : "-",
                 look.c_str(), width_scale, current_font.size);
}

void postscript_pages::write_page_setup() {
    if (portrait) {
        if (!was_portrait) std::fputs("initmatrix\r\n", out);
        turned_height = 0;
    } else if (!ended && turned_height != height) {
        if (turned_height == 0) std::fputs("90 rotate\r\n", out);
        // After the rotation the page lies beyond the origin, so it is shifted by its height: 0
        // -594 for landscape A4. If the height then becomes 500 on the same page, only the
        // difference of 94 is added.
        std::fprintf(out, "0 %g translate\r\n", turned_height - height);
        turned_height = height;
    }
    was_portrait = portrait;
    // The paper or line height may have changed since the corner was last found.
    find_corner();
    if (std::exchange(in_setup, false)) std::fputs("%%EndSetup\r\n%%Page:\r\n", out);
}

void postscript_pages::write_form() {
    if (form < 0 || ended) return;
    std::fputs("gsave\r\n", out);
    // The same descriptor is read again for each page, so the form has to be a file that can seek.
    lseek(form, 0, SEEK_SET);
    char last = '\n';
    read_blocks(form, [&](std::string_view block) {
        // back() and the comparison with 1 both rely on blocks never being empty.
        last = block.back();
        return std::fwrite(block.data(), block.size(), 1, out) == 1;
    });
    if (last != '\n' && last != '\r') std::fputs("\r\n", out);  // or its last word would run into the next
    std::fputs("grestore\r\n", out);
}

void postscript_pages::write_position() {
    // Settles a position still waiting at the top left, with the margins set since.
    find_position();
    if (!ended) std::fprintf(out, "%g %g moveto\r\n", x, y);
}
