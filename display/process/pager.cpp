// Running a program with its output shown page by page in a window.
#include "display/process/pager.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <cstring>

#include "display/client/client_styles.h"
#include "display/internal.h"
#include "display/process/notifications.h"
#include "display/text_width.h"
#include "lib/descriptor.h"

// Called before anything asks for a key again: the child shared the terminal and may have left it
// in other modes.
static void take_terminal_back() {
    reset_prog_mode();
    nonl();
    cbreak();
    noecho();
}

// `format` holds one %d. The error is passed in, as calls on the way here could overwrite errno.
static void fail(const char* format, int error) {
    message(format, error);
    ackmsg();
}

// Rows and columns count from 0 within the window. A boxed window of 24 by 80 at the bottom is
// laid out as 23 rows: text starts at row 1, column 1, the prompt stands on row 21, the frame ends
// on row 22, and the last text column is 78. Without a frame the prompt has row 23 and the last
// column is 79.
pager::pager(int frame_kind, int height, int width, bool at_bottom) : frame(frame_kind) {
    if (frame > 0 && at_bottom) height--;
    const bool boxed = frame == frame_boxed || frame == frame_boxed_late, lined = frame == frame_lined;
    row = first_row = boxed || lined ? 1 : 0;
    first_col = boxed ? 1 : 0;
    prompt_row = boxed || lined ? height - 2 : height - 1;
    last_col = width - (boxed ? 2 : 1);
}

void pager::draw_frame() {
    if (frame != frame_lined) return draw_box(0, prompt_row + 1);
    draw_box(0, 0);
    draw_box(prompt_row + 1, prompt_row + 1);
}

// A full page is noticed with the first character that no longer fits, not with the line feed that
// filled it. So output that ends exactly there gets the final prompt, not the one for more to
// come. After a cancel the character is dropped.
void pager::take(char character) {
    if (row >= prompt_row) {
        cancelled = ask(true) == di_key_cancel;
        clear_page();
        refresh();
        row = first_row;
        text_on_page = false;
    }
    if (!cancelled) put(character);
}

void pager::show_all(int descriptor) {
    std::array<char, 512> block;
    while (!cancelled) {
        const ssize_t length = read(descriptor, block.data(), block.size());
        // An interrupted read has lost nothing: what the signal asked for is done, and the read is
        // repeated.
        if (length < 0 && errno == EINTR) {
            serve_signals();
            continue;
        }
        if (length <= 0) break;
        if (!any_output && frame == frame_boxed_late) draw_frame();
        any_output = true;
        for (ssize_t i = 0; i < length && !cancelled; i++) take(block[i]);
        refresh();
    }
    // The last line may lack its line feed. It needs no check for room, as `take` made sure of its
    // row before its first character.
    if (!cancelled) end_output();
}

// A late box that got no output was never drawn, so there is nothing to hold up or clear.
void pager::finish() {
    if (frame < 0 && !any_output) return;
    refresh();
    if (!cancelled && text_on_page) ask(false);
    clear_window();
    refresh();
}

// Runs in the forked child and never returns; `_exit` skips the exit handlers and buffers copied
// from the parent. Once both descriptors are duplicated, the message about a failed overlay goes
// into the pipe and reaches the parent as output.
[[noreturn]] static void run_with_output_to(int descriptor, const arg_vector& arguments) {
    const auto tell = [](const std::string& text) {
        [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, text.data(), text.size());
    };
    for (int standard : {STDOUT_FILENO, STDERR_FILENO}) {
        if (dup2(descriptor, standard) == standard) continue;
        tell("Can't duplicate fd " + std::to_string(standard) + "\n");
        _exit(255);
    }
    // A SIGALRM that is ignored, as `set_alarm_proc(nullptr)` leaves it, would stay ignored in the
    // new program.
    signal(SIGALRM, SIG_DFL);
    // Gives the message below a reason if `overlay` comes back without setting errno.
    errno = ENOENT;
    overlay(arguments[0], arguments);
    tell("Can't overlay to '" + arguments[0] + "' (errno=" + std::to_string(errno) + ")\n");
    _exit(255);
}

// Adds to what `output` already holds.
int run_for_output(const arg_vector& arguments, std::string& output) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return -1;
    file_descriptor from_child(ends[0]), to_parent(ends[1]);
    const ignored_interrupts for_the_child;
    std::fflush(nullptr);
    // While SIGCHLD is ignored, ended children leave no status to wait for.
    signal(SIGCHLD, SIG_DFL);
    const pid_t child = fork();
    if (child == 0) run_with_output_to(to_parent.get(), arguments);
    if (child < 0) return -1;
    // If the parent kept its own writing end, the read below would never meet the pipe's end.
    to_parent.close();
    read_blocks(from_child.get(), [&](std::string_view block) { return output += block, true; });
    // Comes after the reading: a child with more output than the pipe holds would block while the
    // parent waited for it.
    return di_wait_for_child(child);
}

int pager::run(const arg_vector& arguments) {
    const scoped_value<std::uint8_t> no_mouse(x_mouse_allowed, 0);
    clear_window();
    if (frame == frame_boxed || frame == frame_lined) draw_frame();

    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) {
        fail("Pipe open error %d", errno);
        return -1;
    }
    const ignored_interrupts for_the_child;
    tmp_end_disp_int();
    std::fflush(nullptr);
    signal(SIGCHLD, SIG_DFL);
    const pid_t child = fork();
    if (child == 0) run_with_output_to(ends[1], arguments);
    // Kept, as `close` may change errno before it is reported.
    const int error = errno;
    close(ends[1]);
    if (child < 0) {
        close(ends[0]);
        take_terminal_back();
        fail("Could not fork child (errno=%d)", error);
        return -1;
    }
    show_all(ends[0]);
    // After a cancel the child may still be writing. With no reader left its writes fail, where
    // they could otherwise block and hold up the wait below.
    close(ends[0]);
    take_terminal_back();
    finish();
    return di_wait_for_child(child);
}

namespace {

// In a window of the display interface every line is a text field.
class window_pager final : public pager {
  public:
    window_pager(di_window* shown_in, int frame_kind)
        : pager(frame_kind, shown_in->height, shown_in->width,
                shown_in->row + shown_in->height >= DISP_LINES),
          window(shown_in) {}

  private:
    static constexpr std::uint32_t prompt_flags = di_fld_reverse, output_flags = di_fld_fixed_pitch;
    static constexpr std::size_t longest_line = 78, longest_letter = 4;  // columns, bytes

    void draw_box(int top, int bottom) override {
        disp_box(window, 0, top, 0, bottom - top + 1, window->width);
    }

    // Collects bytes until a line feed, then draws them as one field cut to 78 columns. Control
    // characters, tabs among them, are dropped, and so is what exceeds 312 bytes. The cast keeps
    // bytes from 0x80 up, which a signed char would make negative.
    void put(char character) override {
        if (character == '\n') {
            disp_text(window, output_flags, row++, first_col, text_of_width(line, longest_line));
            line.clear();
            text_on_page = true;
        } else if (static_cast<unsigned char>(character) >= ' ' &&
                   line.size() < longest_letter * longest_line) {
            line += character;
        }
    }

    void end_output() override {
        if (!line.empty()) put('\n');
    }

    int ask(bool more_to_come) override {
        const std::string_view prompt = more_to_come ? "PRESS <ENTER> - More to come" : "PRESS <ENTER>";
        // Right-aligned with one column to spare: with `last_col` 78 the 13 characters of the
        // short prompt start at column 64. A narrow window starts it at `first_col`.
        const int col = last_col - static_cast<int>(prompt.size()) - 1;
        disp_text(window, prompt_flags, prompt_row, std::max(col, first_col), prompt);
        refresh();
        int key;
        // A character such as 'x' comes back positive and is passed over; zero or a negative key
        // ends the pause.
        do {
            key = di_input_char(window);
        } while (key > 0);
        return key;
    }

    // Includes the prompt's row, but leaves the frame standing.
    void clear_page() override {
        disp_clear_area(window, first_row, first_col, prompt_row - first_row + 1, last_col - first_col + 1,
                        di_clear_scroll);
    }
    void clear_window() override { disp_clear(window); }
    void refresh() override { disp_refresh(window); }

    di_window* window;
    std::string line;
};

}  // namespace

int wrun_child(const arg_vector& arguments, di_window* window, int frame) {
    if (arguments.empty()) return -1;
    if (_batched) return do_child(arguments);
    if (!window && !(window = di_get_std_win())) return -1;
    if (window == std_win) disp_clear_ok(1);
    return window_pager(window, frame).run(arguments);
}

// The window has no frame of its own, as the pager draws one inside it. It lasts until the last
// page has been acknowledged.
int run_child(const arg_vector& arguments, int rows, int cols, int row, int col, int frame) {
    if (_batched) return do_child(arguments);
    di_window* window = define_window(di_get_std_win(), di_win_frameless, rows, cols, row, col);
    if (!window) {
        fail("Could not open new window (errno=%d)", errno);
        return -1;
    }
    const int status = wrun_child(arguments, window, frame);
    destroy_window(window);
    return status;
}
