// Batch runs show their texts on standard output: each screen row's texts on one line, at their columns.
#include <unistd.h>

#include <cstdio>

#include "display/internal.h"
#include "display/text_width.h"
#include "lib/terminal_text.h"

static int line_row;    // the screen row that the open line stands for
static int line_col;    // how far it is written
static bool line_open;  // something stands on it

void di_end_batch_line() {
    if (!line_open || _no_output) return;
    std::fputc('\n', stdout);
    std::fflush(stdout);
    line_open = false;
    line_col = 0;
}

void di_batch_text(const di_window* window, double row, double col, std::string_view text) {
    if (_no_output || text.empty()) return;
    const int text_row = window->row + di_cells(row), text_col = window->col + di_cells(col);
    if (text_row != line_row || text_col < line_col) di_end_batch_line();
    line_row = text_row;
    line_open = true;
    for (; line_col < text_col; line_col++) std::fputc(' ', stdout);
    static const bool is_terminal = isatty(STDOUT_FILENO);
    const std::string shown = is_terminal ? terminal_text(text) : std::string(text);  // some of it is others'
    std::fwrite(shown.data(), 1, shown.size(), stdout);
    line_col += text_width(text);
}
