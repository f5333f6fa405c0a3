// Shows the text of the painted unit page by page.
#include <string>

#include "display/display.h"
#include "painter/common/text/line_store.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/model/screen_texts.h"

namespace painter::screen {

constexpr int page_rows = 22, first_column = 1, tab_width = 8;

// 0 for Enter, else the character, or a key code below 0.
static int ask_to_continue() {
    const std::string question = text_of(screen_text::continue_or_quit);
    disp_text(full_win, 0, hint_row(), 0, question);
    disp_refresh(_msg_win);
    char answer[2] = {};
    // When both lines share one row, the answer is typed right behind the question instead of over
    // it.
    const int column = status_row() == hint_row() ? static_cast<int>(question.size()) : 0;
    const int result = di_input(full_win, 0, status_row(), column, answer, 1);
    clrmsg();
    // Going through unsigned char keeps a character above 127 from turning negative and passing
    // for a key code.
    return result > 0 ? static_cast<unsigned char>(answer[0]) : result;
}

void showtext() {
    disp_clear(full_win);
    // Set before the loop, so that the canvas is redrawn even when the user quits halfway.
    clrs = true;
    for (int line = 0; line < painter::atext.size(); ++line) {
        if (line > 0 && line % page_rows == 0) {
            const int answer = ask_to_continue();
            if (answer < 0 || answer == 'q' || answer == 'Q') return;
            disp_clear(full_win);
        }
        disp_text(full_win, 0, line % page_rows, first_column,
                  painter::shown_line(line, display_width() - first_column, tab_width));
    }
    disp_refresh(full_win);
    msgflag = 1;
    ackmsg();
}

}  // namespace painter::screen
