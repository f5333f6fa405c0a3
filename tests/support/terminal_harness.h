// Runs a program on a pseudo-terminal as a user would, with a terminal model that knows what the screen
// shows. Tests wait for texts, never for a time; what doesn't come within the patience ends the test with a
// picture of the screen. The awaited text is seldom the last that a program draws, so the first look at the
// screen after a wait lets it finish.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <functional>
#include <map>
#include <string>
#include <vector>

struct VTerm;
struct VTermScreen;

struct terminal_options {
    std::string term = "xterm";
    int rows = 24, cols = 80;
    // Set in the program's environment, besides TERM and a UTF-8 locale; an empty value unsets.
    std::map<std::string, std::string> environment = {};
    std::chrono::seconds patience{120};  // only a test that fails waits so long
};

struct terminal_cell {
    std::string character;  // UTF-8; a line-drawing glyph is the Unicode character; " " when empty
    bool bold = false, underline = false, reverse = false, blink = false;
    friend bool operator==(const terminal_cell&, const terminal_cell&) = default;
};

bool has_ended(pid_t child);  // without taking its status from those that wait for it

class terminal {
  public:
    explicit terminal(const std::vector<std::string>& command, const terminal_options& options = {});
    ~terminal();
    terminal(const terminal&) = delete;
    terminal& operator=(const terminal&) = delete;

    void type(std::string_view keys);
    void resize(int rows, int cols);
    void hang_up();                          // the line is gone, as when the terminal's window is closed
    void spoil(std::string_view bytes);      // shows what another program writes on the same terminal
    void wait_for(const std::string& text);  // anywhere on one line of the screen
    void wait_until_gone(const std::string& text);
    void wait_until(const std::function<bool()>& condition, const std::string& what);
    void wait_for_silence();  // for measurements: nothing has come for a quarter of a second
    bool has_ended() const;
    int wait_for_end();  // the exit status, or 128 + the signal

    std::string line(int row) const;  // without trailing blanks
    std::string text(int row, int col, int width) const;
    std::string screen() const;  // all lines
    terminal_cell at(int row, int col) const;
    struct position {
        int row, col;
        friend bool operator==(const position&, const position&) = default;
    };
    position cursor() const;
    position find(const std::string& text) const;  // row -1 when it isn't there

    bool echoes() const;  // whether the line is in a shell's state: echo on, lines edited
    const std::string& bytes() const { return received; }  // everything the program has sent
    pid_t process() const { return child; }

  private:
    bool read_some(std::chrono::milliseconds limit) const;  // false: nothing came, or the program has ended
    void let_drawing_end() const;

    int line_descriptor = -1;
    pid_t child = -1;
    VTerm* model = nullptr;
    VTermScreen* model_screen = nullptr;
    mutable std::string received;
    mutable bool may_be_drawing = false;
    terminal_options options;
};

// The turns of a dialogue.
void press(terminal& user, const std::string& typed, const std::string& awaited);
void answer(terminal& user, const std::string& question, const std::string& typed);
void acknowledge(terminal& user, const std::string& message);  // of a message box
// Until the program has read all that was typed. Many keys leave the screen as it is.
void wait_until_idle(terminal& user);
