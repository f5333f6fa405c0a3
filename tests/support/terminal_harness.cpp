// The pseudo-terminal and its model.
#include "tests/support/terminal_harness.h"

#include <poll.h>
#include <pty.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>
#include <vterm.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <utility>

using clock_type = std::chrono::steady_clock;

// Runs in the child after forkpty. LC_ALL and LC_CTYPE would outrank LANG, and LINES and COLUMNS
// could hide the real size of the window. The test's own variables come last and so win; an empty
// value removes one.
[[noreturn]] static void run(const std::vector<std::string>& command, const terminal_options& options) {
    for (const char* name : {"LINES", "COLUMNS", "DISPLAY", "ZORTERM", "LC_ALL", "LC_CTYPE"}) unsetenv(name);
    setenv("LANG", "C.UTF-8", 1);
    setenv("TERM", options.term.c_str(), 1);
    for (auto& [name, value] : options.environment) {
        if (value.empty()) {
            unsetenv(name.c_str());
        } else {
            setenv(name.c_str(), value.c_str(), 1);
        }
    }
    std::vector<char*> arguments;
    for (auto& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);
    // Tests that were started in the background ignore these.
    for (const int number : {SIGHUP, SIGINT, SIGQUIT}) std::signal(number, SIG_DFL);
    execvp(arguments[0], arguments.data());
    // Reached only if execvp fails; 127 is what a shell reports for a command it can't find, and
    // wait_for_end passes it on.
    _exit(127);
}

// The lead byte takes the top bits and each following byte six more: 0xE9 needs one following byte
// and becomes C3 A9.
static void append_utf8(std::string& text, std::uint32_t code) {
    constexpr std::uint32_t leads[] = {0, 0xC0, 0xE0, 0xF0};
    const int following = code < 0x80 ? 0 : code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    text += static_cast<char>(leads[following] | code >> (6 * following));
    for (int left = following - 1; left >= 0; --left)
        text += static_cast<char>(0x80 | (code >> (6 * left) & 0x3F));
}

// Whether a process of the session computes, or waits for a processor or the disk.
static bool is_at_work(pid_t session) {
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
        const pid_t process = std::atoi(entry.path().filename().c_str());
        if (process <= 0 || getsid(process) != session) continue;
        std::ostringstream status;
        status << std::ifstream(entry.path() / "stat").rdbuf();
        const std::string line = status.str();
        // The name in parentheses may hold a parenthesis itself, so the last ") " counts, and the
        // state letter stands right behind it. A process that ended meanwhile leaves an empty text
        // and counts as at work, which makes the caller look once more.
        const std::size_t name_end = line.rfind(") ");
        if (name_end == std::string::npos || line[name_end + 2] == 'R' || line[name_end + 2] == 'D')
            return true;
    }
    return false;
}

static winsize size_of_window(const terminal_options& options) {
    return {.ws_row = static_cast<unsigned short>(options.rows),
            .ws_col = static_cast<unsigned short>(options.cols),
            .ws_xpixel = 0,
            .ws_ypixel = 0};
}

terminal::terminal(const std::vector<std::string>& command, const terminal_options& given) : options(given) {
    model = vterm_new(options.rows, options.cols);
    vterm_set_utf8(model, 1);
    model_screen = vterm_obtain_screen(model);
    vterm_screen_enable_altscreen(model_screen, 1);
    vterm_screen_reset(model_screen, 1);

    const winsize size = size_of_window(options);
    // The program has the right window size from its first moment. forkpty also makes the child
    // the leader of a new session, which is why is_at_work can take its number for the session's.
    child = forkpty(&line_descriptor, nullptr, nullptr, &size);
    if (child < 0) throw std::runtime_error("no pseudo-terminal");
    if (child == 0) run(command, options);
}

terminal::~terminal() {
    // wait_for_end sets child to -1 once it has collected it; the number may belong to another
    // process by then and must not be killed.
    if (child > 0) {
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
    }
    if (line_descriptor >= 0) close(line_descriptor);
    vterm_free(model);
}

// Makes at most one read and gives the bytes both to received and to the model. False means
// silence within the limit, the end of the output or an error.
bool terminal::read_some(std::chrono::milliseconds limit) const {
    pollfd input{line_descriptor, POLLIN, 0};
    if (poll(&input, 1, static_cast<int>(limit.count())) <= 0) return false;
    char bytes[4096];
    ssize_t count = read(line_descriptor, bytes, sizeof bytes);
    if (count <= 0) return false;
    received.append(bytes, static_cast<std::size_t>(count));
    vterm_input_write(model, bytes, static_cast<std::size_t>(count));
    return true;
}

// Does its work once after each successful wait_until, whose flag it clears, so a test that reads
// many cells waits only at the first. It is done when no process of the session works and nothing
// is left to read.
void terminal::let_drawing_end() const {
    if (!std::exchange(may_be_drawing, false) || child < 0) return;
    const auto end = clock_type::now() + std::chrono::seconds(5);  // some programs are meant to be busy
    while (clock_type::now() < end) {
        const bool at_work = is_at_work(child);  // asked first, so that all its output is there to be read
        if (!read_some(std::chrono::milliseconds(at_work ? 5 : 0)) && !at_work) return;
    }
}

void terminal::type(std::string_view keys) {
    may_be_drawing = false;
    if (write(line_descriptor, keys.data(), keys.size()) != static_cast<ssize_t>(keys.size()))
        throw std::runtime_error("the program reads no keys");
}

void terminal::resize(int rows, int cols) {
    options.rows = rows;
    options.cols = cols;
    vterm_set_size(model, rows, cols);
    const winsize size = size_of_window(options);
    ioctl(line_descriptor, TIOCSWINSZ, &size);
}

// The session learns of this by SIGHUP. poll passes over a descriptor of -1, so wait_for_end can
// still be called, and the destructor doesn't close it again.
void terminal::hang_up() {
    close(line_descriptor);
    line_descriptor = -1;
}

// Reaches only the model: neither the program nor received learns of these bytes, so the damage
// stays until something is drawn over it.
void terminal::spoil(std::string_view bytes) {
    vterm_input_write(model, bytes.data(), bytes.size());
}

bool has_ended(pid_t child) {
    // WNOWAIT leaves the status for wait_for_end to collect. While the child still runs, waitid
    // succeeds too, but si_pid stays 0.
    siginfo_t info{};
    return waitid(P_PID, static_cast<id_t>(child), &info, WEXITED | WNOHANG | WNOWAIT) == 0 &&
           info.si_pid != 0;
}

bool terminal::has_ended() const {
    return ::has_ended(child);
}

void terminal::wait_until(const std::function<bool()>& condition, const std::string& what) {
    auto end = clock_type::now() + options.patience;
    // Cleared so that conditions that look at the screen don't start let_drawing_end on each
    // round; only success sets it again.
    may_be_drawing = false;
    while (!condition()) {
        const bool ended = has_ended();  // asked first, so that its last output is there to be read
        auto left = std::chrono::ceil<std::chrono::milliseconds>(end - clock_type::now());
        // A condition may hold without any output, so look again now and then.
        bool any = left.count() > 0 && read_some(std::min(left, std::chrono::milliseconds(50)));
        // The end of the program cuts the waiting short, but only when no output came any more and
        // the condition, tried once again, still fails.
        if (left.count() <= 0 || (!any && ended && !condition()))
            throw std::runtime_error("waited in vain for " + what + " on this screen:\n" + screen());
    }
    may_be_drawing = true;
}

void terminal::wait_for(const std::string& text) {
    wait_until([&] { return find(text).row >= 0; }, "\"" + text + "\"");
}

void terminal::wait_until_gone(const std::string& text) {
    wait_until([&] { return find(text).row < 0; }, "\"" + text + "\" to go");
}

void terminal::wait_for_silence() {
    while (read_some(std::chrono::milliseconds(250))) {
    }
}

int terminal::wait_for_end() {
    auto end = clock_type::now() + options.patience;
    int status = 0;
    // Reading goes on meanwhile, because a program that has filled the pseudo-terminal's buffer
    // would block and never end.
    while (child > 0 && waitpid(child, &status, WNOHANG) == 0) {
        read_some(std::chrono::milliseconds(20));
        if (clock_type::now() > end)
            throw std::runtime_error("the program doesn't end, its screen is:\n" + screen());
    }
    child = -1;
    while (read_some(std::chrono::milliseconds(0))) {
    }
    // A death by signal is told as shells do: SIGKILL, which is 9, gives 137.
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

terminal_cell terminal::at(int row, int col) const {
    let_drawing_end();
    VTermScreenCell from;
    terminal_cell cell;
    vterm_screen_get_cell(model_screen, {.row = row, .col = col}, &from);
    // UINT32_MAX marks the right half of a wide character. Such a cell shows as a space, like an
    // empty one, so that a wide character still takes two places in a line.
    for (int i = 0; i < VTERM_MAX_CHARS_PER_CELL && from.chars[i] && from.chars[i] != UINT32_MAX; i++)
        append_utf8(cell.character, from.chars[i]);
    if (cell.character.empty()) cell.character = " ";
    cell.bold = from.attrs.bold;
    cell.underline = from.attrs.underline != 0;
    cell.reverse = from.attrs.reverse;
    cell.blink = from.attrs.blink;
    return cell;
}

std::string terminal::text(int row, int col, int width) const {
    std::string characters;
    for (int end = col + width; col < end; col++) characters += at(row, col).character;
    return characters;
}

std::string terminal::line(int row) const {
    std::string all = text(row, 0, options.cols);
    // In a blank row nothing is found, and npos + 1 is 0, which leaves an empty line.
    return all.substr(0, all.find_last_not_of(' ') + 1);
}

std::string terminal::screen() const {
    std::string lines;
    for (int row = 0; row < options.rows; row++) lines += line(row) + "\n";
    return lines;
}

terminal::position terminal::cursor() const {
    let_drawing_end();
    VTermPos at;
    vterm_state_get_cursorpos(vterm_obtain_state(model), &at);
    return {at.row, at.col};
}

// Looks at one row at a time, without its trailing blanks, so a text that runs on into the next
// row is not found, nor one whose last blanks were cut off.
terminal::position terminal::find(const std::string& wanted) const {
    for (int row = 0; row < options.rows; row++) {
        std::string all = line(row);
        std::size_t at = all.find(wanted);
        if (at == std::string::npos) continue;
        int col = 0;  // columns are characters, not bytes
        // Bytes of the form 10xxxxxx continue a character and don't count: a colon behind "é" is
        // at byte 2 but in column 1.
        for (std::size_t i = 0; i < at; i++) col += (all[i] & 0xC0) != 0x80;
        return {row, col};
    }
    return {-1, -1};
}

bool terminal::echoes() const {
    termios modes;
    if (tcgetattr(line_descriptor, &modes) != 0) return false;
    return (modes.c_lflag & ECHO) && (modes.c_lflag & ICANON) && (modes.c_oflag & OPOST);
}

// The awaited text must not be on the screen already, or the wait ends before the keys have had
// any effect.
void press(terminal& user, const std::string& typed, const std::string& awaited) {
    user.type(typed);
    user.wait_for(awaited);
}

void answer(terminal& user, const std::string& question, const std::string& typed) {
    user.wait_for(question);
    user.type(typed);
}

// Waiting for the message to go keeps a later wait for the same words from being met by the old
// one.
void acknowledge(terminal& user, const std::string& message) {
    answer(user, message, "\r");
    user.wait_until_gone(message);
}

// The key that draws the screen anew is answered wherever a program waits, and changes nothing. Where
// something is refused it is dropped like all that was typed ahead, and so is one that comes soon behind it.
void wait_until_idle(terminal& user) {
    constexpr std::chrono::milliseconds longer_than_typing{500};
    const std::string redraw = "\f", cleared = "\33[H\33[2J";
    // Only output from here on counts, since an earlier clearing of the screen would look just the
    // same.
    const std::size_t before = user.bytes().size();
    auto asked_at = clock_type::now();
    bool asked_again = false;
    user.type(redraw);
    user.wait_until(
        [&] {
            if (user.has_ended() || user.bytes().find(cleared, before) != std::string::npos) return true;
            // The first key may have been dropped, so another is sent after each 500 ms without a
            // cleared screen.
            if (clock_type::now() - asked_at < longer_than_typing) return false;
            user.type(redraw);
            asked_at = clock_type::now();
            asked_again = true;
            return false;
        },
        "the program to read keys again");
    if (asked_again) user.wait_for_silence();  // it may answer twice
}
