#include "enquiry/common/picking/help_page.h"

#include <fstream>

#include "display/text_width.h"
#include "display/widgets/owned_window.h"

bool show_help_page(const std::string& path, int page_lines) {
    constexpr int window_lines = 23, longest_line = 79;
    std::ifstream file(path);
    if (!file) return false;
    // On a terminal the OK button stands on the message line, elsewhere on the window's last row.
    const window_owner window =
        open_owned_window(0, window_lines + (zorclient_mode ? 1 : 0), DISP_COLS, 0, 0, {});
    if (!window) return true;
    int row = 0;
    for (std::string line; std::getline(file, line); row++) {
        if (row == page_lines) {
            if (press_return(nullptr) == di_key_cancel) return true;
            disp_clear(window.get());
            row = 0;
        }
        disp_text(window.get(), 0, row, 0, text_of_width(line, longest_line));
    }
    press_return(nullptr);
    return true;
}
