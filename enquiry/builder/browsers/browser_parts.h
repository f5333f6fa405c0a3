// What the object browser and the field browser share: one window with a grid above a panel.
#pragma once

#include <functional>
#include <set>
#include <span>
#include <string>

#include "enquiry/builder/browsers/browsers.h"
#include "enquiry/builder/model/model.h"
#include "enquiry/builder/program/windows.h"
#include "enquiry/common/picking/pick_grid.h"

namespace zorenq {

// The dictionary that is browsed. The others stay open beside it.
struct browsed_dictionary {
    bool local = false;  // the user's own

    const std::string& path() const;
    int number() const;  // among the open ones
};

enum class browsed { objects, fields };

// Above every key code and character.
enum browser_command {
    select_command = 256,
    find_command,
    calculation_command,
    next_dictionary_command,
    keys_command,
    doc_command,
    validations_command,
};
constexpr int skip_field_key = ' ';

struct browser_item {
    std::string name;  // in the dictionary
    std::string text;  // of its cell
    bool is_key = false;
};

class browser_screen {
  public:
    browser_screen(di_window* in, browsed what, const browsed_dictionary& source);

    di_window* const window;
    const browsed_dictionary& dictionary;
    std::string subject;  // follows the title
    std::vector<browser_item> items;
    std::function<bool(int item)> is_marked;
    pick_grid grid;

    // Brings the screen up to date and serves moves and the help key. Gives a `browser_command`, or another
    // key. Enter and a double click on an item are `select_command`.
    int next_command(std::string_view hint = {});
    void redraw() { drawn_page = no_page; }  // everything, before the next key
    const browser_item* current() const;     // null when there are none

  private:
    static constexpr int no_page = -1;
    void show_frame();
    void show_cell(int item, bool is_current);
    void show();
    int read_key();

    browsed kind;
    std::vector<menu_button> menu;
    bool informing = false;  // the information panel stands in place of the command panel
    bool panel_is_stale = true;
    int drawn_page = no_page, drawn_item = 0;
};

// The field of an insert's target that gets its value next. The walk is over when it has passed the last.
struct insert_walk {
    field_list::iterator next = enq.fields.end();
    std::set<const enq_field*> read_from_target{};  // whose values need the target in the from list

    void start();
    void go_to(const enq_field& field);
    void skip();
    bool is_over() const;
};

// Runs the field browser in the object browser's window. True when a field of the object is selected
// afterwards.
bool show_object(di_window* window, const browsed_dictionary& dictionary, const std::string& object,
                 insert_walk& walk);

// The panels of the rows below the grid, and the keys in a window over them.
void clear_panel(di_window* window);
void s_comm(di_window* window, browsed kind, const browsed_dictionary& dictionary);
void s_help(di_window* window, browsed kind);
void help_o(di_window* window, browsed kind, int dictionary, std::string_view name);
void show_keys(int dictionary, std::string_view object);

std::string cant_access(browsed kind, std::string_view name);

}  // namespace zorenq
