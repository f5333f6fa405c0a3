// A window with a title, the pick grid, and below it a panel with buttons, which the help key exchanges for
// information on the current item. Whoever derives from it keeps the items and draws them.
#pragma once

#include <string_view>
#include <vector>

#include "display/widgets/menus.h"
#include "enquiry/common/picking/pick_grid.h"

constexpr int select_command = 256;  // commands lie above every key code and character

class pick_screen {
  public:
    explicit pick_screen(di_window* in) : window(in) {}
    virtual ~pick_screen() = default;

    di_window* const window;
    pick_grid grid;

    // Brings the screen up to date and serves moves and the help key. Gives a command, or another key. Enter
    // and a double click on an item are `select_command`.
    int next_command(std::string_view hint = {});
    void redraw() { drawn_page = no_page; }  // everything, before the next key

  protected:
    std::vector<menu_button> menu;
    std::string_view further_letters;  // commands without a button
    bool has_information = true;       // else the help key is the program's
    bool keeps_buttons = false;        // beside the information

    virtual int count() const = 0;
    virtual void show_title() = 0;
    virtual void show_markers() { show_page_markers(window, grid); }
    virtual void show_cell(int item, bool is_current) = 0;
    virtual void show_panel(bool informing) = 0;
    virtual void show_information(int item) = 0;
    virtual int command_of(int key) const = 0;  // the key is a button's index or one of the further letters
    virtual bool steer(int key) { return steer_grid(window, grid, key); }

  private:
    static constexpr int no_page = -1;
    void show();
    int read_key();

    bool is_informing = false;
    bool panel_is_stale = true;
    int drawn_page = no_page, drawn_item = 0;
};
