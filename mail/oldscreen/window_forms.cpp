// What is run in a pop-up window: boxes with buttons, menus, forms, and lists with a menu bar.
#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "mail/oldscreen/internal.h"
#include "mail/oldscreen/windows.h"

namespace oldscreen {

// These places count from 0 inside the window and are not shifted, unlike those of fields and
// options, which become terminal positions.
void print_screen_text(WINDOW* window, text_table texts) {
    for (const form_text& text : texts) put_text(window, text.attributes, text.row, text.col, text.text);
}

// Changes the table itself: row 2 in a window whose `beg_row` is 5 becomes terminal row 7. A
// second call would shift it again, so callers that reuse a table must restore it.
void centre_fields(WINDOW* window, field_table fields) {
    for (wscreen_field& field : fields) {
        field.row += window->beg_row;
        field.col += window->beg_col;
    }
}

// With `spread` the options are centred as one line with a blank between neighbours; otherwise
// their own columns are shifted by the window's. Two texts of 8 characters give a total of -1 + 9
// + 9 = 17; in a window of 30 columns they start at (30 - 17) / 2 + 1 = 7 and at 16.
void adjust_menu(WINDOW* window, menu_table options, bool spread) {
    int total = -1;
    for (const menu_option& option : options) total += static_cast<int>(option.text.size()) + 1;
    int col = (window->cols - total) / 2 + 1;
    for (menu_option& option : options) {
        option.row += window->beg_row;
        option.col = window->beg_col + (spread ? col : option.col);
        col += static_cast<int>(option.text.size()) + 1;
    }
}

namespace {

// Gives the entries of a caller's table their places back.
template <class Entry>
class kept_places {
  public:
    explicit kept_places(std::span<Entry> entries) : table(entries) {
        for (const Entry& entry : table) places.emplace_back(entry.row, entry.col);
    }
    // Runs on each way out, exceptions included, so the same table can be shown again without
    // adding the window's origin twice. Only row and column are put back; other changes to the
    // entries stay.
    ~kept_places() {
        for (std::size_t i = 0; i < table.size(); i++) std::tie(table[i].row, table[i].col) = places[i];
    }
    kept_places(const kept_places&) = delete;
    kept_places& operator=(const kept_places&) = delete;

  private:
    std::span<Entry> table;
    std::vector<std::pair<int, int>> places;
};

using menu_loop = int (*)(WINDOW* window, menu_table options, int current, bool first);

}  // namespace

// Offers the menu, each time at the option that the handler named last, until its result ends that.
template <class Ends>
static int run_menu(WINDOW* window, menu_table options, bool spread, menu_loop choose,
                    const menu_handler& handler, int current, Ends ends) {
    // Must be taken before `adjust_menu` shifts the table.
    const kept_places kept(options);
    adjust_menu(window, options, spread);
    for (;;) {
        // Passing true places and draws the table anew on each turn, whatever the handler did to
        // the window.
        const int choice = choose(window, options, current, true);
        const int result = handler ? handler(choice) : choice;
        if (ends(result)) return result;
        // Looks at the choice, not the result: a handler that answers escape with something else
        // would otherwise keep the loop going.
        if (must_backout && choice == key_escape) return key_escape;  // nobody is left to answer
        // A result that is an index moves the highlight there; key codes and indexes past the end
        // leave it where it was.
        if (result >= 0 && result < std::ssize(options)) current = result;
    }
}

// Indexes and the codes from `key_escape` up end the menu, while lower codes keep it open.
static bool is_answer(int result) {
    return result >= key_escape;
}

// Runs something in a new window that shows the texts.
template <class Run>
static int in_window(window_border border, const window_place& place, text_table texts, Run run) {
    // The window lasts until `run` has returned. If it cannot be opened, the caller sees the same
    // result as when the user leaves with Escape.
    const popup_window window(border, place);
    if (!window.get()) return key_escape;
    print_screen_text(window.get(), texts);
    return run(window.get());
}

// --- boxes and pop-up menus ---

int get_messagebox(const window_place& place, text_table texts, menu_table buttons,
                   const menu_handler& handler, int current) {
    return in_window(single_border, place, texts, [&](WINDOW* window) {
        return run_menu(window, buttons, true, wget_mode, handler, current, is_answer);
    });
}

static int standard_box(std::string_view text, std::initializer_list<const char*> labels, int current) {
    constexpr int rows = 6, button_row = 5, margins = 4, narrowest = 6, longest = 80;
    // Has to come before `COLS` is used, which is set when the screen starts.
    need_screen();
    std::string shown(text_in_columns(text, static_cast<std::size_t>(std::min(longest, COLS - margins))));
    std::ranges::replace_if(shown, is_below_blank, ' ');
    std::vector<menu_option> buttons;
    int row_of_buttons = -1;
    for (const char* label : labels) {
        buttons.push_back({.row = button_row, .text = label});
        row_of_buttons += prompt_len(label) + 1;
    }
    const form_text texts[] = {{2, 2, A_DIM, shown}};
    // The widest need wins. On an 80-column terminal a long text is cut to 76 columns and the box
    // takes all 80. For the text "Go?" with Yes and No, the text needs 3 + 4 = 7 columns and the
    // buttons -1 + 6 + 6 = 11, so the box is 11 wide.
    const int cols = std::max({text_columns(shown) + margins, narrowest, row_of_buttons});
    return get_messagebox({rows, cols}, texts, buttons, {}, current);
}

int message_box(std::string_view text) {
    beep();
    return standard_box(text, {" Ok "}, 0);
}

// Yes is 0 and No is 1, so the result must not be tested as a truth value. Leaving the box by a
// key gives that key's code instead.
int yes_no_box(int current, std::string_view text) {
    return standard_box(text, {" Yes ", "  No "}, current);
}

int retry_cancel_box(int current, std::string_view text) {
    return standard_box(text, {" Retry  ", " Cancel "}, current);
}

int wget_popup(WINDOW* window, menu_table options, const menu_handler& handler, int current) {
    return run_menu(window, options, false, wget_option, handler, current, is_answer);
}

int get_popup(const window_place& place, text_table texts, menu_table options, const menu_handler& handler,
              int current) {
    return in_window(double_border, place, texts,
                     [&](WINDOW* window) { return wget_popup(window, options, handler, current); });
}

// --- forms ---

int default_form_proc(WINDOW* window, field_table fields, int choice) {
    // Option 1 leads back into the fields, and the key that ends the input becomes the result;
    // other choices pass through unchanged.
    return choice == 1 ? wget_screen(window, fields, false) : choice;
}

// Shows or reads the fields first, as the mode says, and then offers the options until the result
// is 0, escape, select or finish. Other results, such as further indexes, bring the menu back. The
// fields hold terminal positions meanwhile, also for the handler, and get their own back on
// return.
int wget_form(WINDOW* window, field_table fields, menu_table options, const form_handler& handler,
              form_mode mode) {
    const kept_places kept(fields);
    centre_fields(window, fields);
    if (mode == form_menu_first) {
        wshow_screen(window, fields);
    } else {
        wget_screen(window, fields, mode == form_input_first);
    }
    // The result is the same however the input ended.
    if (mode == form_input_only) return key_escape;
    // Ignores the option that `run_menu` remembers, so a form's bar starts at its first option
    // after each handled choice.
    const menu_loop from_the_first = [](WINDOW* in, menu_table table, int, bool first) {
        return wget_mode(in, table, 0, first);
    };
    const auto handle = [&](int choice) { return handler ? handler(window, fields, choice) : choice; };
    return run_menu(window, options, true, from_the_first, handle, 0, [](int result) {
        return result == 0 || result == key_escape || result == key_select || result == key_finish;
    });
}

int get_form(const window_place& place, text_table texts, field_table fields, menu_table options,
             const form_handler& handler, form_mode mode) {
    return in_window(double_border, place, texts,
                     [&](WINDOW* window) { return wget_form(window, fields, options, handler, mode); });
}

// --- lists ---

static int run_review(WINDOW* window, menu_table options, menu_loop choose, const menu_handler& handler,
                      bool stop_on_select) {
    // Unlike a form, a list is not left by `key_finish`. Without `stop_on_select` only a result of
    // `key_escape` ends it, so a handler has to return that to close the list.
    return run_menu(window, options, false, choose, handler, 0, [=](int result) {
        return result == key_escape || (stop_on_select && (result == 0 || result == key_select));
    });
}

int wget_review(WINDOW* window, menu_table options, const menu_handler& handler, bool stop_on_select) {
    return run_review(window, options, wget_mode, handler, stop_on_select);
}

int wget_review_arrow(WINDOW* window, menu_table options, const menu_handler& handler, bool stop_on_select) {
    return run_review(window, options, wget_mode_arrow, handler, stop_on_select);
}

int get_review(const window_place& place, text_table texts, menu_table options, const review_layout& layout,
               const review_line& line, const menu_handler& handler, bool stop_on_select) {
    return in_window(double_border, place, texts, [&](WINDOW* window) {
        // The engine's calls work on one current list. Saving it here and restoring it after the
        // loop lets a handler of one list open another and find its own unchanged afterwards.
        auto outer = rev_save();
        start_rev_array(window, layout.first_row, layout.last_row, layout.elements, line);
        rev_disp_scr(layout.start, layout.placement);
        const int result = wget_review(window, options, handler, stop_on_select);
        rev_restore(std::move(outer));
        return result;
    });
}

int get_mc_review(const window_place& place, text_table texts, menu_table options,
                  const mc_rev_layout& layout, int page, bool last, const mc_review_line& line,
                  const menu_handler& handler, bool stop_on_select) {
    return in_window(double_border, place, texts, [&](WINDOW* window) {
        auto outer = mc_rev_save();
        // The line procedure is captured by reference, which holds because the outer list is put
        // back before this function returns.
        start_mc_rev_array(window_list_host(window), layout,
                           [&](bool current, int subscript, int row, int col, di_window*) {
                               line(current, subscript, row, col, window);
                           });
        mc_rev_disp_scr(page, last);
        const int result = wget_review_arrow(window, options, handler, stop_on_select);
        mc_rev_restore(std::move(outer));
        return result;
    });
}

int get_o2m_review(const window_place& place, text_table texts, menu_table options, o2m_rev_ctl& review,
                   int element, const menu_handler& handler, bool stop_on_select) {
    return in_window(double_border, place, texts, [&](WINDOW* window) {
        // Only a pointer is kept, so the outer control must still exist when it is restored.
        o2m_rev_ctl* outer = save_o2m_array();
        review.host = window_list_host(window);
        start_o2m_array(review, element);
        const int result = wget_review_arrow(window, options, handler, stop_on_select);
        restore_o2m_array(outer);
        return result;
    });
}

// For handlers of single-column lists. False means that the key moves nothing here and is left to
// the caller. `key_finish` and `key_back` turn pages, so a handler that passes them on here should
// not also return them as its result if they are meant to end the list.
bool move_review(int key) {
    switch (key) {
        case key_down: rev_next_line(); break;
        case key_up: rev_prev_line(); break;
        case key_finish: rev_next_scr(false); break;
        case key_back: rev_prev_scr(false); break;
        case key_mouse_pressed:
        case key_mouse_released: rev_mouse(); break;
        default: return false;
    }
    return true;
}

}  // namespace oldscreen
