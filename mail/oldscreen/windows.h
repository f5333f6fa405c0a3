// The pop-up windows that lie over the main screen, and what is run in them: boxes, forms, lists, menus.
//
// A window's place counts from 0 and is `centred` for -1. Inside it fixed texts count from 0, fields and
// options from 1. The calls that run a table move it to its place on the terminal and back again afterwards.
// Where no window can be made they say so and return `key_escape`.
#pragma once

#include "mail/oldscreen/forms.h"
#include "mail/oldscreen/menus.h"
#include "mail/oldscreen/reviews.h"

namespace oldscreen {

// --- the window list ---

constexpr int centred = -1;
enum window_border { no_border, single_border, double_border };
struct window_place {
    int rows = 0, cols = 0;
    int row = centred, col = centred;
};

int WL_create_win(window_border border, int rows, int cols, int row, int col);  // its handle, or -1
WINDOW* WL_get_win(int handle);                                                 // null for a removed one
void WL_destroy_win(int handle);                                                // and repaints
void WL_refresh_win(int handle);
void WL_refresh_all();  // `stdscr` and the open windows, oldest first
void WL_end_win();

// A window of the list for the length of a scope.
class popup_window {
  public:
    popup_window(window_border border, const window_place& place);
    ~popup_window();
    popup_window(const popup_window&) = delete;
    popup_window& operator=(const popup_window&) = delete;
    WINDOW* get() const { return WL_get_win(handle); }  // null after "Can't allocate a window"

  private:
    int handle;
};

// --- what stands in a window ---

struct form_text {
    int row = 0, col = 0;
    cell attributes = 0;
    std::string text = {};
};
using text_table = std::span<const form_text>;

void print_screen_text(WINDOW* window, text_table texts);
// From places in the window to places on the terminal, for good. `spread` centres the options as one line.
void centre_fields(WINDOW* window, field_table fields);
void adjust_menu(WINDOW* window, menu_table options, bool spread);

// --- boxes: the index of the button, or `key_escape` ---

int message_box(std::string_view text);
int yes_no_box(int current, std::string_view text);        // 0 Yes, 1 No
int retry_cancel_box(int current, std::string_view text);  // 0 Retry, 1 Cancel

// Gets what the menu returned, an index or a key code. None returns that unchanged.
using menu_handler = std::function<int(int choice)>;
constexpr int stay = -999;  // a handler's result that ends nothing

// These two run until the handler returns -1 or more.
int get_messagebox(const window_place& place, text_table texts, menu_table buttons,
                   const menu_handler& handler, int current);
int get_popup(const window_place& place, text_table texts, menu_table options, const menu_handler& handler,
              int current);
int wget_popup(WINDOW* window, menu_table options, const menu_handler& handler, int current);

// --- forms: the menu runs until the handler returns 0, `key_escape`, `key_select` or `key_finish` ---

enum form_mode {
    form_input_only = -1,  // the fields in any order, no menu; the result is `key_escape`
    form_menu_first = 0,
    form_input_first = 1,  // the fields in sequence, then the menu however that ended
};
using form_handler = std::function<int(WINDOW* window, field_table fields, int choice)>;
int default_form_proc(WINDOW* window, field_table fields, int choice);  // option 1 edits the fields again

int get_form(const window_place& place, text_table texts, field_table fields, menu_table options,
             const form_handler& handler, form_mode mode);
int wget_form(WINDOW* window, field_table fields, menu_table options, const form_handler& handler,
              form_mode mode);

// --- lists with a menu bar, which runs until the handler returns `key_escape`, or with `stop_on_select`
// also 0 or `key_select`. The handler moves the list. ---

struct review_layout {
    int first_row = 1, last_row = 1;
    int elements = 0;
    int start = 0, placement = 1;  // as for `rev_disp_scr`
};
int get_review(const window_place& place, text_table texts, menu_table options, const review_layout& layout,
               const review_line& line, const menu_handler& handler, bool stop_on_select);
int wget_review(WINDOW* window, menu_table options, const menu_handler& handler, bool stop_on_select);

// The same with `wget_mode_arrow`. `page` and `last` as for `mc_rev_disp_scr`. Nothing here calls these
// three.
int get_mc_review(const window_place& place, text_table texts, menu_table options,
                  const mc_rev_layout& layout, int page, bool last, const mc_review_line& line,
                  const menu_handler& handler, bool stop_on_select);
int get_o2m_review(const window_place& place, text_table texts, menu_table options, o2m_rev_ctl& review,
                   int element, const menu_handler& handler, bool stop_on_select);
int wget_review_arrow(WINDOW* window, menu_table options, const menu_handler& handler, bool stop_on_select);
WINDOW* top_window();  // the newest of the list, for a handler that draws; `stdscr` when there is none

// Moves a single-column list for the keys that do so everywhere: up, down, back, finish, and the mouse
// pressed or released. False for any other.
bool move_review(int key);

}  // namespace oldscreen
