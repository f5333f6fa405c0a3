// Running a program with its output shown page by page in a window.
#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>
#include <cstring>

#include "display/internal.h"
#include "display/process/child_process.h"
#include "display/process/notifications.h"

static constexpr std::uint32_t prompt_flags = di_fld_reverse, output_flags = 0x2000000;
static constexpr std::size_t longest_line = 78;

static void take_terminal_back() {
    reset_prog_mode();
    nonl();
    cbreak();
    noecho();
}

static void fail(const char* format, int error) {
    message(format, error);
    ackmsg();
}

// The part of a window that the output fills, and where it has got to.
struct pager {
    di_window* window;
    int frame;
    int first_row = 0, first_col = 0, prompt_row = 0, last_col = 0;
    int row = 0;
    std::string line;
    bool text_on_page = false, cancelled = false, any_output = false;

    pager(di_window* shown_in, int frame_mode) : window(shown_in), frame(frame_mode) {
        int height = window->height;
        if (frame > 0 && window->row + window->height >= DISP_LINES) height--;
        const bool boxed = frame == 1 || frame == -2, lined = frame == 2;
        first_row = boxed || lined ? 1 : 0;
        first_col = boxed ? 1 : 0;
        prompt_row = boxed || lined ? height - 2 : height - 1;
        last_col = window->width - (boxed ? 2 : 1);
        row = first_row;
    }

    void draw_frame() const {
        if (frame == 2) {
            disp_box(window, 0, 0, 0, 1, window->width);
            disp_box(window, 0, prompt_row + 1, 0, 1, window->width);
        } else {
            disp_box(window, 0, 0, 0, prompt_row + 2, window->width);
        }
    }

    void clear_page() {
        disp_clear_area(window, first_row, first_col, prompt_row - first_row + 1, last_col - first_col + 1,
                        di_clear_scroll);
        disp_refresh(window);
        row = first_row;
        text_on_page = false;
    }

    int ask(const char* prompt, int from_right) {
        disp_text(window, prompt_flags, prompt_row, std::max(last_col - from_right, first_col), prompt);
        disp_refresh(window);
        int key;
        do {
            key = di_input_char(window);
        } while (key > 0);
        return key;
    }

    void show_line() {
        disp_text(window, output_flags, row++, first_col, line);
        line.clear();
        text_on_page = true;
    }

    void take(char c) {
        if (row >= prompt_row) {
            cancelled = ask("PRESS <ENTER> - More to come", 29) == di_key_cancel;
            clear_page();
            if (cancelled) return;
        }
        if (c == '\n') {
            show_line();
        } else if (static_cast<unsigned char>(c) >= 32 && line.size() < longest_line) {
            line += c;
        }
    }

    void show_all(int descriptor);
    void finish();
};

void pager::show_all(int descriptor) {
    std::array<char, 512> block;
    while (!cancelled) {
        const ssize_t length = read(descriptor, block.data(), block.size());
        if (length < 0 && errno == EINTR) {
            serve_signals();
            continue;
        }
        if (length <= 0) break;
        if (!any_output && frame == -2) draw_frame();
        any_output = true;
        for (ssize_t i = 0; i < length && !cancelled; i++) take(block[i]);
        disp_refresh(window);
    }
    if (!line.empty() && !cancelled) show_line();
}

void pager::finish() {
    if (frame < 0 && !any_output) return;
    disp_refresh(window);
    if (!cancelled && text_on_page) ask("PRESS <ENTER>", 14);
    disp_clear(window);
    disp_refresh(window);
}

[[noreturn]] static void run_with_output_to(int descriptor, const arg_vector& arguments) {
    const auto tell = [](const std::string& text) {
        [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, text.data(), text.size());
    };
    for (int standard : {STDOUT_FILENO, STDERR_FILENO}) {
        if (dup2(descriptor, standard) == standard) continue;
        tell("Can't duplicate fd " + std::to_string(standard) + "\n");
        _exit(255);
    }
    signal(SIGALRM, SIG_DFL);
    errno = ENOENT;
    overlay(arguments[0], arguments);
    tell("Can't overlay to '" + arguments[0] + "' (errno=" + std::to_string(errno) + ")\n");
    _exit(255);
}

int wrun_child(const arg_vector& arguments, di_window* window, int frame) {
    if (arguments.empty()) return -1;
    if (_batched) return do_child(arguments);
    if (!window && !(window = di_get_std_win())) return -1;
    scoped_value<std::uint8_t> no_mouse(x_mouse_allowed, 0);
    if (window == std_win) disp_clear_ok(1);
    disp_clear(window);
    pager output(window, frame);
    if (frame == 1 || frame == 2) output.draw_frame();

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
    const int error = errno;
    close(ends[1]);
    if (child < 0) {
        close(ends[0]);
        take_terminal_back();
        fail("Could not fork child (errno=%d)", error);
        return -1;
    }
    output.show_all(ends[0]);
    close(ends[0]);
    take_terminal_back();
    output.finish();
    return di_wait_for_child(child);
}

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
