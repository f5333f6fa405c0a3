// What the print manager's screens are put together from: windows, rows of buttons, boxes with a question,
// and lists.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "display/widgets/dialogs.h"
#include "display/widgets/owned_window.h"
#include "printmgr/texts.h"

// Centred; null after a message.
window_owner open_window(int rows, int columns, std::string_view title);
// Filled with blanks, and cut at the window's edge.
void show_text(di_window* window, int row, int column, int width, std::string_view text,
               std::uint32_t flags = 0);

struct label {
    txt text;
    int row, column;
};
void show_labels(di_window* window, const std::vector<label>& labels);
// "NAME = " in bold and the value behind it; gives the next free column.
int show_figure(di_window* window, int row, int column, txt name, const std::string& value);

inline constexpr int administrator_level = 7, nobodys_level = 999;

struct button {
    txt label, help = {};
    std::function<void()> action = {};
    int level = 0;  // the lowest that is offered it
};
using buttons = std::vector<button>;
menu_button menu_entry(const button& described);

// The last row of a window, for as long as this exists. The choice made last is offered next.
class button_bar {
  public:
    explicit button_bar(di_window* in, int from_column = 0) : window(in), first_column(from_column) {}
    button_bar(const button_bar&) = delete;
    button_bar& operator=(const button_bar&) = delete;
    ~button_bar() { clear(); }

    int choose(
        const buttons& offered);  // runs the button's action and gives its index, or gives a key's code
    void repeat(const buttons& offered) const;
    void clear();

  private:
    di_window* window;
    int first_column;
    int current = 0;
    std::vector<std::pair<txt, int>> drawn;  // labels and levels
};

// Lines with an empty row between each two, over buttons: the index of the chosen one, or -1.
int ask(std::string_view title, const std::vector<std::string>& lines, const buttons& answers, int offered,
        int least_width = 50);

struct list_layout {
    struct column {
        int start, width;
    };
    int first_row, last_row;
    std::vector<column> columns;
    std::function<std::vector<std::string>(int index)> cells;
};

// Rows of a window in which the user moves, with buttons under them.
class list_view {
  public:
    list_view(di_window* in, list_layout described, int buttons_from = 0);
    ~list_view();

    void show(int count, int current);
    void redraw();
    int current() const;  // -1 without rows
    bool has_current(txt otherwise) const;
    bool serve(const buttons& offered);  // one key or button; false for Escape
    static button next_screen(txt help);
    static button previous_screen(txt help);

    button_bar bar;

  private:
    void show_from(int top, int wanted);

    di_window* window;
    list_layout layout;
    std::unique_ptr<rev_array_ctl> outer;
};
