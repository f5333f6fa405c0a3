// A workstation client that a test operates: it runs a program on a pseudo-terminal, keeps the windows and
// fields that the program describes, answers its services, and leaves the input requests to the test. It
// knows the protocol only, and shares no code with the host's side.
//
//     scripted_client user(program);
//     user.wait_for("Name");
//     user.enter("Ada");
//     user.click("OK");
//
// Every action first waits for a request. Test programs that use it are made with screen_program_test(NAME).
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "tests/support/screen_program.h"

// What the client sends for its keys.
namespace client_keys {
inline const std::string enter = "\r", tab = "\t", down = "\n", up = "\v", right = "\f", left = "\26";
inline const std::string cancel = "\33T", finish = "\33K", close = "\33F", previous = "\33J";
inline const std::string first_row = "\33S", last_row = "\33E", export_grid = "\33X";
inline const std::string help = "\1@\r", command = "\1B\r", stop_all = "\1G\r", info = "\1H\r";
inline constexpr int left_upwards = 8;  // comes with the text of a field
}  // namespace client_keys

// What the client tells of the mouse, by itself or with the row and column.
namespace client_mouse {
inline constexpr char click = 'p', double_click = 'd', review_click = 'r', review_double_click = 'R';
}

struct client_message {
    std::string command;  // two letters; "vx" for a task, whose text is all that follows them
    std::map<char, double> parameters;
    std::optional<std::string> text;  // decoded
    std::string raw;                  // from the command to before the CR

    bool has(char letter) const { return parameters.contains(letter); }
    std::int64_t operator[](char letter) const;  // 0 when absent
};

struct client_field {
    enum kind { input = 1, label, button, box, review, bitmap = 7, grid = 10, column, radio, check_box };
    std::int64_t id = 0, type = label, flags = 0, grid_id = 0;
    double row = 0, col = 0, width = 0, height = 1;
    std::string text, help;
    std::map<int, std::string> cells;  // of a column, by row
    int current_row = -1, sort_order = 0;

    bool greyed() const { return flags & 0x1000000; }
    bool hidden() const { return flags & 0x400000; }
    bool checked() const { return flags & 0x800; }
};

struct client_window {
    std::int64_t id = 0, flags = 0;
    std::string title, tag;
    std::map<std::int64_t, client_field> fields;

    bool correctable() const { return flags & 0x4000; }  // by a click on a field
};

struct client_transfer {
    std::int64_t type = 0;
    std::string name, data;
    bool closed = false, abandoned = false;
};

struct client_options {
    std::string version = "6.5V8F";  // the fields of the version reply
    std::map<std::string, std::string> environment = {};
};

class scripted_client {
  public:
    explicit scripted_client(const screen_program& program, const std::string& name = "main",
                             const client_options& options = {});
    explicit scripted_client(const std::vector<std::string>& command, const client_options& options = {});
    // Two words in braces could also be meant to make a `screen_program`.
    explicit scripted_client(std::initializer_list<std::string> command, const client_options& options = {})
        : scripted_client(std::vector<std::string>(command), options) {}

    // --- waiting; what doesn't come ends the test with the last messages ---
    const client_message& request();         // for input, or the viewer's wait for the user
    void wait_for(const std::string& text);  // a request, which must find the text in its window
    void wait_until(const std::function<bool()>& condition, const std::string& what);
    int wait_for_end();
    bool is_asked() const { return open_request.has_value(); }

    // --- answering the request ---
    void press(const std::string& bytes);
    void reply(const std::string& letter_and_fields);  // reply("r5S") sends ESC n r 5 S CR
    void enter(const std::string& text,
               int left_by = 0);                        // the field's new text, and Enter or another way out
    void click(const std::string& label);               // the field that shows it
    void point(char mouse_event, int row, int column);  // at a place of the screen, from 0
    // Leaves the field with a new text by a click on another one.
    void enter_and_click(const std::string& text, const std::string& label);
    // Makes this the only filter of a grid's column.
    void filter(std::int64_t column, int operation, const std::string& values, int highlight_mode = 0,
                const std::string& colours = "");

    // --- what the user sees, once a request has come ---
    client_window& window();                       // of the request
    client_window& window_behind();                // that one, as behind a question in a box
    client_field& current_field();                 // of the request
    client_field& field(const std::string& text);  // the one that shows it, else the first that contains it
    std::string screen();                          // the window's title and texts, a line for each row
    std::vector<std::string> grid_rows();          // cells joined by '|', empty rows left out
    std::size_t open_windows() const;

    std::vector<client_message> messages;  // all so far
    std::vector<std::string> raw_since(std::size_t first) const;
    std::map<std::int64_t, std::string> status;  // the texts of "ns", by number; 7 is the message line
    std::map<std::int64_t, client_transfer> transfers;
    std::map<std::string, std::string> registry;
    std::set<std::string> files;     // that exist on the workstation; stored pictures join them
    std::vector<std::string> tasks;  // "w;directory;program arguments", without the w when not waited for
    char task_answer = '3';
    // Sees each message first. The bytes that it gives are sent in place of the usual answer.
    std::function<std::optional<std::string>(const client_message&)> answer;
    static std::string reply_bytes(const std::string& letter_and_fields);

    terminal line;  // hang_up(), process(), bytes(), and type() for bytes that answer nothing

  private:
    struct program_windows {
        std::int64_t process;
        std::map<std::int64_t, client_window> windows;
    };

    void take_messages();
    void take(const client_message& message);
    void draw(const client_message& message);
    std::optional<std::string> serve(const client_message& message);
    std::optional<std::string> transfer(const client_message& message);
    std::string picture(const client_window& window) const;
    [[noreturn]] void fail(const std::string& what) const;

    std::string version;
    std::vector<program_windows> programs;  // a child's stand behind its caller's
    std::size_t bytes_taken = 0;
    std::optional<client_message> open_request;
};
