// Reports, the screen print, and a program's output in a window.
#include "mail/oldscreen/services.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "display/process/pager.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "mail/oldscreen/input.h"
#include "mail/oldscreen/internal.h"
#include "mail/oldscreen/output.h"
#include "spool/screen_print.h"
#include "spool/spool.h"
#include "spool/writer/report_screen.h"

namespace oldscreen {

constexpr std::uint32_t report_flags = sf_plain_text | sf_short_number;

WINDOW* sf_window;

namespace {

// Shows a report in a window. `go_to_row` only records the row, and `put` draws there from column
// 0. The window is not owned, so it must exist for as long as the report writes to it.
class cell_screen final : public report_screen {
  public:
    explicit cell_screen(WINDOW* shown_in) : window(shown_in) {}

    int height() const override { return window->lines; }
    int width() const override { return window->cols; }
    int row() const override { return cursor_row; }

    void clear() override {
        wclear(window);
        go_to_row(0);
    }
    void go_to_row(int row) override { cursor_row = row; }
    void put(std::string_view text) override {
        put_text(window, 0, cursor_row, 0, text);
        wrefresh(window);
    }
    bool user_goes_on() override {
        // A positive flag makes `ackmsg` show its prompt and wait; Escape and F1 then give -1, and
        // so false here.
        msgflag = 1;  // as if a message stood there
        return ackmsg() >= 0;
    }

  private:
    WINDOW* window;
    int cursor_row = 0;
};

}  // namespace

// `sf_window` is read once, here: changing it later does not move a report that is already open.
// The flags are added only to a report that is not shown in a window.
int open_report(spool_ctx& report, std::string_view title) {
    if (sf_window) return spool_to_screen(report, std::make_shared<cell_screen>(sf_window));
    report.flags |= report_flags;
    return spool(report, title);
}

int print_screen(WINDOW*) {
    spool_ctx report;
    report.flags = report_flags;
    report.width = _are_wide ? WCOLS : COLS;
    report.form_type = _are_wide ? "Screen Print (Wide)" : "Screen Print";
    return print_screen_into(report);
}

namespace {

// Letters go into the cells as they come, and long lines continue on the next row.
class cell_pager final : public pager {
  public:
    // The last argument for the base tells whether the window reaches the terminal's bottom row:
    // 10 lines from row 14 on a 24-line terminal do, since 14 + 10 >= 24.
    cell_pager(WINDOW* shown_in, int frame_kind)
        : pager(frame_kind, shown_in->lines, shown_in->cols, shown_in->beg_row + shown_in->lines >= LINES),
          window(shown_in) {}

  private:
    // The pager counts rows from 0 inside the window, the drawing call from 1 on the terminal. Its
    // name must stay qualified, or the call would find this member.
    void draw_box(int top, int bottom) override {
        oldscreen::draw_box(window, window->beg_row + top + 1, window->beg_row + bottom + 1,
                            window->beg_col + 1, window->beg_col + window->cols);
    }

    // `written` holds the current row's text, which is drawn again from `first_col` with each
    // addition. A text that fills the row moves on at once and sets `wrapped` for the next
    // character: with a width of 10, a line of exactly 10 letters followed by a newline takes one
    // row and leaves no empty one behind it.
    void put(char character) override {
        const bool after_wrap = std::exchange(wrapped, false);
        if (character == '\r') {
            // Later letters start again at `first_col` and overwrite the row.
            written.clear();
        } else if (character == '\n') {
            if (!after_wrap) next_row();
        } else if (static_cast<unsigned char>(character) >= ' ') {
            const int width = last_col - first_col + 1;
            const std::string letter = completed_letters(letters, character);
            // Checked before drawing as well, since a letter may be two columns wide: with a
            // single column free it starts the next row.
            if (text_columns(written + letter) > width) next_row();
            put_text(window, 0, row, first_col, written += letter);
            text_on_page = true;
            wrapped = text_columns(written) == width;
            if (wrapped) next_row();
        }
    }

    void next_row() {
        row++;
        written.clear();
        text_on_page = true;
    }

    int ask(bool more_to_come) override {
        const std::string_view prompt = more_to_come ? "PRESS <RETURN> - MORE TO COME" : "PRESS <RETURN>";
        // Set near the right edge but never left of `first_col`: with `last_col` 78 the 14 letters
        // of the short prompt start at 78 - 14 - 1 = 63.
        put_text(window, A_REVERSE, prompt_row,
                 std::max(last_col - static_cast<int>(prompt.size()) - 1, first_col), prompt);
        int key;
        // Positive values are typed characters and do not end the wait.
        do {
            key = get_char(window);
        } while (key > 0);
        return key;
    }

    // Blanks are written row by row because `wclear` would remove the frame too. The loop includes
    // `prompt_row`, so the prompt disappears with the page.
    void clear_page() override {
        const std::string blanks(static_cast<std::size_t>(std::max(last_col - first_col + 1, 0)), ' ');
        for (int line = first_row; line <= prompt_row; line++) put_text(window, 0, line, first_col, blanks);
    }
    void clear_window() override { wclear(window); }
    void refresh() override { wrefresh(window); }

    WINDOW* window;
    utf8_reader letters;
    std::string written;   // to this row, since its start
    bool wrapped = false;  // the last character filled it
};

}  // namespace

int wrun_child(const arg_vector& arguments, WINDOW* window, int frame) {
    if (arguments.empty()) return -1;
    if (_batched) return do_child(arguments);
    // Makes the next refresh paint the terminal completely instead of sending differences.
    if (window == stdscr) curscr->clear_ok = true;
    return cell_pager(window, frame).run(arguments);
}

// Opens the window for this one run; `owned_window` gives it up on return. In batch mode none is
// opened. If opening fails, the user confirms the message before the caller gets -1.
int run_child(const arg_vector& arguments, int rows, int cols, int row, int col, int frame) {
    if (_batched) return do_child(arguments);
    const owned_window window(newwin(rows, cols, row, col));
    if (window) return wrun_child(arguments, window.get(), frame);
    message("Could not open new window (errno=%d)", errno);
    ackmsg();
    return -1;
}

}  // namespace oldscreen
