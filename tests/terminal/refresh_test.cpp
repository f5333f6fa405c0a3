// Random changes in overlapping windows, each refresh compared with what the terminal then shows. Cheap
// cursor motion, moved lines, repetitions and clearing to the line's end must never be seen.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>
#include <vterm.h>

#include <cstdlib>
#include <random>

#include "curses/internal.h"

namespace {

using screen_cells = std::vector<std::vector<cell>>;

// Standard output goes to a file, whose bytes go to the terminal model.
class shown_screen {
  public:
    shown_screen() : model(vterm_new(24, 80)), screen(vterm_obtain_screen(model)) {
        vterm_set_utf8(model, 1);
        vterm_screen_enable_altscreen(screen, 1);
        vterm_screen_reset(screen, 1);
        // Text buffered before the switch belongs to the real output and must not reach the model.
        std::fflush(stdout);
        dup2(file, STDOUT_FILENO);
    }
    ~shown_screen() {
        // What is left in the buffer has to go to the file, so it is flushed before the old output
        // is put back.
        std::fflush(stdout);
        dup2(terminal, STDOUT_FILENO);
        close(terminal);
        close(file);
        vterm_free(model);
    }
    // A copy would close the descriptors and free the model a second time.
    shown_screen(const shown_screen&) = delete;
    shown_screen& operator=(const shown_screen&) = delete;

    void take_output() {
        char bytes[4096];
        // Standard output shares its file offset with this descriptor, so a plain read would move
        // the place where the next output goes. pread leaves it alone, and taken remembers how
        // much the model has seen.
        for (ssize_t count; (count = pread(file, bytes, sizeof bytes, taken)) > 0; taken += count)
            vterm_input_write(model, bytes, static_cast<std::size_t>(count));
    }
    // The first place that doesn't show what it should.
    std::string difference(const screen_cells& wanted) const {
        // The last column of the last row is left out, as writing there can make a terminal
        // scroll.
        for (int row = 0; row < 24; row++)
            for (int col = 0; col < (row == 23 ? 79 : 80); col++) {
                VTermScreenCell now;
                vterm_screen_get_cell(screen, {.row = row, .col = col}, &now);
                cell cell = wanted[static_cast<std::size_t>(row)][static_cast<std::size_t>(col)];
                bool blank = (cell & A_CHARTEXT) == ' ';
                // The model gives 0 for a cell never written, which counts as a blank. Bold can't
                // be seen on a blank and is ignored there, but reverse and underline are compared.
                bool same = (now.chars[0] ? now.chars[0] : ' ') == (cell & A_CHARTEXT) &&
                            !!now.attrs.reverse == !!(cell & A_REVERSE) &&
                            !!now.attrs.underline == !!(cell & A_UNDERLINE) &&
                            (blank || !!now.attrs.bold == !!(cell & A_BOLD));
                if (!same) return "row " + std::to_string(row) + ", column " + std::to_string(col);
            }
        return "";
    }

  private:
    VTerm* model;
    VTermScreen* screen;
    // The real output is duplicated here, before the constructor's body redirects it. The file has
    // no name and vanishes when it is closed.
    int terminal = dup(STDOUT_FILENO), file = open("/tmp", O_RDWR | O_TMPFILE | O_CLOEXEC, 0600);
    off_t taken = 0;
};

struct random_windows {
    std::mt19937 numbers;
    std::vector<WINDOW*> windows{stdscr};

    explicit random_windows(unsigned seed) : numbers(seed) {
        for (int i = 0; i < 6; i++) {
            // Sizes run from 2 by 4 to 24 by 80, and the place is chosen so that the window fits:
            // one of 24 lines can only begin at row 0.
            int lines = 2 + below(23), cols = 4 + below(77);
            windows.push_back(newwin(lines, cols, below(25 - lines), below(81 - cols)));
        }
    }
    ~random_windows() {
        for (WINDOW* window : windows)
            if (window != stdscr) delwin(window);
    }

    // The generator's numbers are fixed by the standard, and a plain remainder keeps them the same
    // with each library, so a failing step can be repeated.
    int below(int limit) { return static_cast<int>(numbers() % static_cast<unsigned>(limit)); }
    WINDOW* pick() { return windows[static_cast<std::size_t>(below(7))]; }

    void change(WINDOW* window) {
        wmove(window, below(window->lines), below(window->cols));
        // Half of the changes write text, the others clear, delete or scroll. They start from the
        // cursor's random place where they depend on it.
        switch (below(6)) {
            case 0: wclrtoeol(window); break;
            case 1: wdeleteln(window); break;
            case 2:
                window->scroll_ok = true;
                scroll_down(window);
                window->scroll_ok = false;
                break;
            default: {
                const int attributes[] = {0, 0, 0, A_BOLD, A_REVERSE, A_UNDERLINE, A_REVERSE | A_BOLD};
                wattrset(window, attributes[below(7)]);
                // Runs of a single letter give the refresh a chance to use repetition. One piece
                // in four may be up to 70 long, the others up to 12, and about every seventh
                // character is a blank.
                bool one_letter = below(2);
                for (int letter = below(26), left = 1 + below(below(4) ? 12 : 70); left > 0; left--)
                    waddch(window, below(7) ? 'a' + (one_letter ? letter : below(26)) : ' ');
                wattrset(window, 0);
            }
        }
    }
};

}  // namespace

// What has changed in the window covers the screen.
static void cover(screen_cells& screen, const WINDOW* window) {
    for (int row = 0; row < window->lines; row++) {
        // -1 marks a row without changes. In other rows both ends belong to the changed part,
        // hence the + 1 below, and the window's own place is added to reach the screen's columns.
        if (window->first_changed[row] == -1) continue;
        std::copy(window->line[row] + window->first_changed[row],
                  window->line[row] + window->last_changed[row] + 1,
                  screen[static_cast<std::size_t>(window->beg_row + row)].begin() + window->beg_col +
                      window->first_changed[row]);
    }
}

namespace {

struct refresh : testing::TestWithParam<const char*> {};

}  // namespace

TEST_P(refresh, shows_every_window_as_it_is) {
    unsetenv("ZORTERM");
    // The size must agree with the model and with the cells wanted below, and is set before the
    // library starts.
    for (auto [name, value] : {std::pair{"TERM", GetParam()}, {"LINES", "24"}, {"COLUMNS", "80"}})
        setenv(name, value, 1);
    // Declared outside the block, because the result is reported only after the output is back on
    // the real terminal; inside, a failure's text would go to the file.
    std::string difference;
    int step = 0;
    {
        // The output is redirected before the library starts, so the model also gets what is sent
        // at the start.
        shown_screen terminal;
        winitscr();
        wrefresh(stdscr);
        screen_cells wanted(24, std::vector<cell>(80, BLANK));
        random_windows random(7);
        for (; step < 1000 && difference.empty(); step++) {
            WINDOW* window = random.pick();
            for (int changes = 1 + random.below(5); changes > 0; changes--) random.change(window);
            // The marks of what has changed are read before the refresh, which uses them up. Only
            // the changed parts cover other windows, so the last one refreshed lies on top just
            // there.
            cover(wanted, window);
            wrefresh(window);
            if (random.below(3) == 0) settle_cursor();
            // Repainting the whole screen must not change what is seen, so nothing is altered in
            // the cells wanted.
            if (random.below(50) == 0) wrefresh(curscr);
            terminal.take_output();
            difference = terminal.difference(wanted);
        }
        endwin();
    }
    EXPECT_EQ(difference, "") << "after step " << step;
}

// Not xterm: the model itself wraps too early after a repetition that ends beside the last column.
INSTANTIATE_TEST_SUITE_P(terminals, refresh, testing::Values("vt100", "tmux", "linux"),
                         [](auto& one) { return std::string(one.param); });
