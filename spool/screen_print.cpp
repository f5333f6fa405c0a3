/*
 * Copies what stands on the terminal into a plain text report, and separately runs the print
 * command around a saved screen. print_screen picks the width and hands an unopened report to
 * print_screen_into, which opens it, turns the lines of curscr into report columns and closes it.
 * On the way column_for changes curses attributes into report attributes and line-drawing cells
 * into box codes. The results of the single writes are not looked at, because a loss makes fin_sf
 * fail at the end.
 */
#include "spool/screen_print.h"

#include <unistd.h>

#include <algorithm>

#include "curses/extras.h"
#include "display/display.h"
#include "display/process/child_process.h"
#include "lib/file_rights.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "spool/spool.h"

// Reports know only single lines. The whole cell counts: a bold line is none.
static char map_box_char(cell drawn) {
    const struct {
        box_code code;
        std::initializer_list<cell> forms;
    } boxes[] = {
        {box_vertical, {ACS_VLINE, ACS_DVLINE}},
        {box_horizontal, {ACS_HLINE, ACS_DHLINE}},
        {box_upper_left, {ACS_ULCORNER, ACS_DULCORNER, ACS_SDULCORNER, ACS_DSULCORNER}},
        {box_upper_right, {ACS_URCORNER, ACS_DURCORNER, ACS_SDURCORNER, ACS_DSURCORNER}},
        {box_lower_left, {ACS_LLCORNER, ACS_DLLCORNER, ACS_SDLLCORNER, ACS_DSLLCORNER}},
        {box_lower_right, {ACS_LRCORNER, ACS_DLRCORNER, ACS_SDLRCORNER, ACS_DSLRCORNER}},
        {box_top_tee, {ACS_TTEE, ACS_DTTEE, ACS_SDTTEE, ACS_DSTTEE}},
        {box_bottom_tee, {ACS_BTEE, ACS_DBTEE, ACS_SDBTEE, ACS_DSBTEE}},
        {box_left_tee, {ACS_LTEE, ACS_DLTEE, ACS_SDLTEE, ACS_DSLTEE}},
        {box_right_tee, {ACS_RTEE, ACS_DRTEE, ACS_SDRTEE, ACS_DSRTEE}},
        {box_cross, {ACS_PLUS, ACS_DPLUS, ACS_SDPLUS, ACS_DSPLUS}},
        {box_diamond, {ACS_DIAMOND}},
    };
    for (const auto& box : boxes)
        if (std::ranges::find(box.forms, drawn) != box.forms.end()) return static_cast<char>(box.code);
    return ' ';
}

namespace {

struct column {
    char character;
    report_attr attributes;
};

}  // namespace

static column column_for(cell shown) {
    // With data borders the alternate character set says other things than "a line".
    constexpr cell button = A_ALTCHARSET | A_REVERSE;
    // Both bits have to go together: with the alternate set bit left in, the cell would be sent to
    // map_box_char below and a letter would come out as a blank or a line.
    if (shown & A_DATA_AREA) shown &= ~(A_DATA_AREA | A_ALTCHARSET);
    const char character = shown & A_CHARTEXT ? static_cast<char>(shown) : ' ';
    // Alternate set with reverse but no underline gives its bare character, before the rules below
    // can make it bold and italic or look for a box. Italic is kept for the case where bold is the
    // one further attribute.
    if ((shown & (button | A_UNDERLINE)) == button)
        return {character, (shown & A_ATTRIBUTES) == (button | A_BOLD) ? attr_italic : report_attr{0}};

    report_attr attributes = 0;
    if (shown & A_UNDERLINE) attributes |= attr_underline;
    // Reverse video sets both bold here and italic in the next step, so it stays distinct from a
    // cell that is just bold or just blinking.
    if (shown & (A_BOLD | A_REVERSE)) attributes |= attr_bold;
    if (shown & (A_BLINK | A_REVERSE)) attributes |= attr_italic;
    if (shown & A_DIM) attributes |= attr_dim;
    if (shown & A_ALTCHARSET) attributes |= attr_line_drawing;
    return {shown & A_ALTCHARSET ? map_box_char(shown) : character, attributes};
}

// What could not be written makes `fin_sf` fail.
static void print_screen_lines(spool_ctx& report) {
    // Keeps the print as far down the page as curscr begins on the terminal.
    skip_sf(report, curscr->beg_row);
    for (const cell* line : curscr->line) {
        const std::vector<terminal_column> columns = columns_shown(line);
        const std::size_t end = std::min(columns.size(), static_cast<std::size_t>(report.width));
        for (std::size_t at = 0; at < end; ++at) {
            const terminal_column& shown = columns[at];
            const auto first = static_cast<unsigned char>(shown.bytes.empty() ? ' ' : shown.bytes[0]);
            // The first byte is enough to work out the attributes. For a letter of several bytes
            // the character that comes back is not used.
            const column printed = column_for(shown.attributes | first);
            report.line_attr[at] = printed.attributes;
            if (shown.bytes.empty()) continue;  // it went with its left half
            // A wide letter at column 4 finds column 5 without bytes and gets both. If the report
            // ends after column 4, it gets that one column.
            const bool is_wide = at + 1 < end && columns[at + 1].bytes.empty();
            put_letters(report.line.subspan(at, is_wide ? 2 : 1),
                        shown.bytes.size() > 1 ? shown.bytes : std::string(1, printed.character));
        }
        put_sf(report);
        skip_sf(report, 1);
    }
}

int print_screen() {
    constexpr int normal_width = 80, widest = 132;
    if (zorclient_mode) {
        message("Character based screen prints are no longer supported");
        return 0;
    }
    spool_ctx report;
    report.flags = sf_plain_text;
    // A main window of 100 columns gives 100, one of 200 is cut to 132, and one of 80 or fewer
    // leaves the choice to DISP_COLS.
    report.width = std::min(main_win && main_win->width > normal_width ? main_win->width : DISP_COLS, widest);
    report.form_type = "Screen Print";
    return print_screen_into(report);
}

int print_screen_into(spool_ctx& report) {
    // The key may be pressed while a report goes to a window.
    const scoped_value<di_window*> no_window(sf_window, nullptr);
    const narrower_mask private_print(0600);  // nobody knows whose mail or wages stand there
    // Without a screen spool is not called, so no report is left open on this way out. Both guards
    // above must stand before spool makes the file.
    if (!curscr || spool(report, "TALVEN Screen Print") != 0) {
        message("Sorry, can't create spool file");
        return -1;
    }
    page_sf(report);
    print_screen_lines(report);
    const int result = fin_sf(report);
    message(result == 0 ? "SPOOLED: Screen Print - %s" : "Error writing to spool file - %s",
            report.path.c_str());
    return result;
}

void print_util() {
    if (talvendir.empty()) get_talven();
    arg_vector command = {talvendir + "bin/zorprint"};
    // Empty means that the screen is not saved; image then names no usable place, and each use of
    // it below is guarded.
    const std::string directory = zorclient_mode || hooks.x_windows() ? "" : private_tmp_dir();
    const std::string image = directory + "/Scr" + std::to_string(getpid());
    const bool dumped = !directory.empty() && dump_screen(image.c_str());
    if (dumped) command.insert(command.end(), {"-s", image});
    if (!sf_spool_file.empty()) command.push_back(sf_spool_file);
    do_childw(command);
    if (dumped) restore_screen(image.c_str());
    // Comes after restore_screen, which still needs the file, and also runs when the dump failed,
    // as a part of it may have been written.
    if (!directory.empty()) unlink(image.c_str());
}
