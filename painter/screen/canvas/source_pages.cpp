// Shows the text of the painted unit page by page.
#include <string>

#include "display/display.h"
#include "painter/common/text/line_store.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/model/screen_texts.h"

namespace zorpaint {

static constexpr int page_rows = 22, first_column = 1, tab_width = 8;

// 0 for Enter, else the character, or a key code below 0.
static int ask_to_continue() {
    disp_text(full_win, 0, last_row + 2, 0, text_of(screen_text::continue_or_quit));
    char answer[2] = {};
    const int result = di_input(full_win, 0, last_row + 1, 0, answer, 1);
    return result > 0 ? static_cast<unsigned char>(answer[0]) : result;
}

void showtext() {
    disp_clear(full_win);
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

}  // namespace zorpaint
