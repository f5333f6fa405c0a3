// The views of the painted text itself, and the help page.
#include <algorithm>
#include <cstdlib>
#include <string>

#include "enquiry/common/picking/answers.h"
#include "enquiry/common/picking/help_page.h"
#include "lib/site/paths.h"
#include "painter/report/canvas/canvas.h"
#include "painter/report/canvas/paint.h"
#include "painter/report/canvas/view.h"
#include "painter/report/dialogs/dialogs.h"
#include "painter/report/model/texts.h"
#include "painter/report/reading/parser.h"

namespace painter::report {

static bool wants_next_page() {
    constexpr int answer_column = 50;
    disp_text(session.window, di_fld_dim, mode_row, 0, text_of(pnt_text::continue_or_quit));
    // Two characters for an answer of one, so that room is left for the terminating zero.
    char answer[2] = {};
    const int key = di_input(session.window, 0, mode_row, answer_column, answer, 1);
    // A negative key code means stop, just like q. Every other answer, an empty one included,
    // turns the page.
    return key >= 0 && answer[0] != 'q' && answer[0] != 'Q';
}

void showtext() {
    constexpr int tab_width = 8;
    // The pages overwrite the canvas. Set before the first question, this also holds when the user
    // leaves early with q.
    session.clrs = redraw::from_scratch;
    clrmsg();
    for (int line = 0; line < atext.size(); ++line) {
        // The question comes before the first line of each page but the first, and before the
        // clearing, so the old page is still there while the user answers.
        if (line > 0 && line % view_rows == 0 && !wants_next_page()) return;
        if (line % view_rows == 0) disp_clear(session.window);
        disp_text(session.window, 0, line % view_rows, 0, shown_line(line, session.screensize, tab_width));
    }
    disp_refresh(session.window);
    press_return(nullptr);
}

void whatsect() {
    const canvas_cell object = cell_at_cursor();
    if (!object) return cmessage(pnt_text::invalid_position);
    cmessage(std::string(text_of(pnt_text::within_section)) + " '" + section_of(object) + '\'');
}

std::optional<int> whichline() {
    constexpr int rows = 12, top = 11, page_lines = 9, text_column = 6, text_width = 70;
    constexpr int question_row = 10, answer_column = 67, answer_width = 4;
    const window_owner window = open_dialog(rows, narrow_window, top, 0);
    if (!window) return std::nullopt;
    // One pass for a page: 20 lines give pages that begin at 0, 9 and 18. An empty answer leads to
    // the next page, and after the last one the result is `nullopt`, as it is for a key that
    // breaks off.
    for (int first = 0; first < atext.size(); first += page_lines) {
        disp_clear_area(window.get(), 1, 1, question_row, narrow_window - 2, di_clear_all);
        for (int line = first; line < std::min(first + page_lines, atext.size()); ++line) {
            disp_textf(window.get(), 0, line - first + 1, 2, "%d", line + 1);
            disp_text(window.get(), 0, line - first + 1, text_column, shown_line(line, text_width, 1));
        }
        disp_text(window.get(), 0, question_row, 2, text_of(pnt_text::which_line));
        std::string answer;
        const answer_series alone;
        const int key = getdanswer(window.get(), question_row, answer_column, answer_width, {}, answer);
        if (key < 0) break;
        // The number counts from 1, as listed, and is cut to the last line: with 20 lines, 35
        // gives 20.
        if (key > 0) return std::min(std::atoi(answer.c_str()), atext.size());
    }
    return std::nullopt;
}

// The result is 0 whether or not the page was found; the user learns of a missing one through the
// message alone.
int give_help() {
    const std::string path = talvenbin + "zorr_pnt.hlp";
    if (!show_help_page(path, view_rows))
        message("%s '%s' %s", text_of(pnt_text::help_file), path.c_str(), text_of(pnt_text::not_found));
    return 0;
}

}  // namespace painter::report
