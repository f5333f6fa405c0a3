// Shows a list of names in a grid, and lets the user move through it and mark entries. Rows and columns are
// the terminal's, from 1.
#include "mail/desk/picking/pick_list.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "lib/character_columns.h"
#include "lib/scoped_value.h"
#include "mail/desk/picking/mailing_lists.h"
#include "mail/desk/picking/pick_cursor.h"
#include "mail/desk/picking/teledex.h"
#include "mail/desk/picking/type_ahead.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/services/pick_lists.h"

using namespace oldscreen;

// Loads the entries that belong to a mode, opens a popup over the screen and turns keys and mouse
// clicks into cursor moves and marks until one of them ends the pick. The mode picks a row of
// `kinds`, which says which global list is shown, what Enter does and which texts frame it. A
// `picker` ties that row to the window, the cursor and the letters typed so far. It refers to the
// global list and holds no copy, so marks are set there directly and outlast the window. The list
// has to be loaded before the picker is built, because the cursor takes the number of entries at
// that moment.
bool list_help = false;
static const pick_entry* current_user = nullptr;  // under the cursor, while `list_help` is set

namespace {

constexpr int title_row = 4, first_row = 6, text_col = 38, detail_row = 17, host_row = 18, bottom_row = 21;
constexpr int marker_col = 69, marker_width = 10, box_left = 36, box_right = 79;
constexpr std::size_t longest_typed_name = 30;

// The name in a grid column starts at `first_col + column * column_step`, and its mark stands two
// columns before that. In the small grid names start at columns 40 and 58, marks at 38 and 56.
struct grid_shape {
    window_place place;
    int rows, columns, first_col, column_step;
};
constexpr grid_shape small_grid = {{19, 45, 2, 35}, 10, 2, 40, 18};
constexpr grid_shape telephone_grid = {{19, 80, 2, 0}, 13, 1, 3, 75};

// `toggles` flips the mark and goes on, `chooses` marks one entry and ends the pick, `edits` opens
// the entry for changes where it stands.
enum enter_action { toggles, chooses, edits };

struct pick_kind {
    std::vector<pick_entry>& entries;
    enter_action action;
    const char* title;
    int footer_row, footer_col;
    const char* footer;
};

// In the order of `pick_mode`.
const pick_kind kinds[] = {
    {user_name_list, toggles, "TALVEN user names", 19, 38, "<RETURN> select user(s) to send mail to"},
    {list_name_list, chooses, "Lists", 19, 47, "<RETURN> select list"},
    {list_name_list, chooses, "Lists", 19, 47, "<RETURN> delete list"},
    {user_name_list, toggles, "User names", 19, 38, "<RETURN> select user(s) to add to list"},
    {user_in_list, toggles, "User names", 19, 38, "<RETURN> mark for delete from list"},
    {teledex_list, edits, "", 20, 29, ""},
    {teledex_list, edits, "", 20, 29, "<RETURN> modify entry"},
    {teledex_list, toggles, "", 20, 28, "<RETURN> mark for delete"},
};

}  // namespace

// The mode's number is the index into `kinds`, so a mode added or moved in the enum needs its row
// at the same position here.
static const pick_kind& kind_of(pick_mode mode) {
    return kinds[static_cast<int>(mode)];
}

// Compares the addresses of the vectors, not their contents: whatever shows teledex_list itself
// gets the wide grid with one column.
static const grid_shape& shape_of(pick_mode mode) {
    return &kind_of(mode).entries == &teledex_list ? telephone_grid : small_grid;
}

namespace {

struct picker {
    pick_mode mode;
    WINDOW* window;
    // Members are initialised in the order of their declaration: `kind` needs `mode`, `shape`
    // needs `mode`, and `grid` needs both `kind` and `shape`. Reordering them would read members
    // that aren't set yet.
    const pick_kind& kind = kind_of(mode);
    const grid_shape& shape = shape_of(mode);
    pick_cursor grid{shape.rows, shape.columns, static_cast<int>(kind.entries.size())};
    type_ahead typed = {};
    bool changed = false;  // a telephone entry

    bool shows_numbers() const { return &kind.entries == &teledex_list; }
    bool shows_addressees() const { return &kind.entries == &user_name_list; }
    // In this case press_enter refuses to mark a private entry. One that is marked already can
    // still be unmarked.
    bool fills_public_list() const { return mode == pick_mode::add_members && !current_list.is_private; }
    // Gives a changeable entry even from a const picker, since `kind.entries` is a reference to
    // the global list. The index isn't checked.
    pick_entry& entry(int index) const { return kind.entries[static_cast<std::size_t>(index)]; }
    int screen_col(int column) const { return shape.first_col + column * shape.column_step; }
};

}  // namespace

// `keep_marks` matters only where load_names is called. For `add_members` the names have to be
// there before select_users can mark the list's members among them. The default branch serves the
// three telephone modes.
static bool load_entries(pick_mode mode, bool keep_marks) {
    switch (mode) {
        case pick_mode::addressees: return load_names(keep_marks);
        case pick_mode::select_list:
        case pick_mode::delete_list: return load_topics(list_topics, true);
        case pick_mode::add_members: return load_names(keep_marks) && select_users(current_list.path());
        case pick_mode::remove_members: return load_list(current_list.path());
        default: return load_tel(use_company);
    }
}

static void draw_frame(const picker& pick) {
    if (pick.shows_numbers()) {
        draw_box(pick.window, bottom_row, bottom_row, 1, pick.shape.place.cols);
        tel_heading(pick.window);
    } else {
        draw_box(pick.window, title_row - 1, bottom_row, box_left, box_right);
    }
    wdisplay(pick.window, A_REVERSE, title_row, text_col, pick.kind.title);
    if (pick.shows_addressees()) {
        wdisplay(pick.window, A_DIM, detail_row, text_col, "Description :");
        wdisplay(pick.window, A_DIM, host_row, text_col, "Host Machine:");
    }
    wdisplay(pick.window, A_DIM, pick.kind.footer_row, pick.kind.footer_col, pick.kind.footer);
}

// The name is limited to 16 columns before the suffix is added. Lists among the addressees are
// told apart by "(L)" and "(L Pub)"; where one entry is chosen, a public one gets "(Pub)".
static std::string label_of(const picker& pick, const pick_entry& entry) {
    constexpr std::size_t name_width = 16;
    if (pick.shows_numbers()) return tel_line(entry);
    const std::string name(text_in_columns(entry.name, name_width));
    if (pick.shows_addressees() && entry.is_list()) return name + (entry.is_private ? " (L)" : " (L Pub)");
    return pick.kind.action == chooses && !entry.is_private ? name + " (Pub)" : name;
}

// With its mark, two columns before the name.
static void draw_place(const picker& pick, int row, int column) {
    const int index = pick.grid.entry_at(row, column), col = pick.screen_col(column) - 2;
    // A column ends where the mark of the next one begins, the last one at the window's or the
    // box's edge. In the small grid that makes 56 - 38 = 18 columns on the left and 79 - 56 = 23
    // on the right; a telephone line gets 80 - 1 = 79.
    const int end = column + 1 < pick.shape.columns ? col + pick.shape.column_step
                    : pick.shows_numbers()          ? pick.shape.place.cols
                                                    : box_right;
    std::string text;
    // A place behind the last entry has a negative index and keeps the empty text, which is still
    // written over the full width so that nothing of the previous page stays.
    if (index >= 0) text = (pick.entry(index).selected ? "* " : "  ") + label_of(pick, pick.entry(index));
    wsdisplay(pick.window, 0, first_row + row, col, text, end - col);
}

static void draw_page(const picker& pick) {
    const bool precedes = pick.grid.page_precedes(), follows = pick.grid.page_follows();
    wsdisplay(pick.window, 0, title_row, marker_col, "", marker_width);
    if (precedes) wdisplay(pick.window, A_REVERSE, title_row, marker_col, follows ? "<- more ->" : "<- more");
    // Starts 3 columns further right, so that the arrow falls on the same two columns as in "<-
    // more ->", where click_marker looks for it.
    if (follows && !precedes) wdisplay(pick.window, A_REVERSE, title_row, marker_col + 3, "more ->");
    for (int column = 0; column < pick.shape.columns; column++)
        for (int row = 0; row < pick.shape.rows; row++) draw_place(pick, row, column);
}

static int read_key(const picker& pick) {
    constexpr int value_col = 52, value_width = 26;
    const pick_entry& entry = pick.entry(pick.grid.current());
    if (pick.shows_addressees()) {
        wsdisplay(pick.window, 0, detail_row, value_col,
                  entry.is_list() ? "LIST (HELP for contents)" : entry.detail, value_width);
        wsdisplay(pick.window, 0, host_row, value_col, entry.address, value_width);
    }
    // wmove counts from 0 within the window, the constants from 1 on the screen. Subtracting 2
    // from the column thus takes off one for the base and one more to put the cursor on the blank
    // between mark and name: column 39 for a name at 40.
    wmove(pick.window, first_row + pick.grid.row() - 1 - pick.window->beg_row,
          pick.screen_col(pick.grid.column()) - 2 - pick.window->beg_col);
    wrefresh(pick.window);
    // These values hold just for the wait in get_char. give_list_help, called during the wait,
    // finds the entry through `current_user`; the pointer goes back before the list can be loaded
    // anew.
    const scoped_value help(list_help, pick.mode == pick_mode::addressees);
    const scoped_value under_cursor(current_user, &entry);
    const scoped_value mouse(x_mouse_allowed, 1);
    return get_char(pick.window);
}

// Moves to the entry that fits the typed letters best. Beyond 30 columns further letters are
// dropped, but the search is still made.
static void pos_on_curr(picker& pick, int character) {
    if (pick.typed.size() < longest_typed_name) pick.typed.add(character);
    const auto name_of = [&](int index) -> const std::string& {
        return pick.shows_numbers() && use_company ? pick.entry(index).detail : pick.entry(index).name;
    };
    const int found = pick.typed.find(static_cast<int>(pick.kind.entries.size()), name_of);
    // A single letter always moves the cursor, if need be to the nearest name behind it. From two
    // letters on the name must really begin with them. With "adams", "baker" and "clark", "b" goes
    // to "baker"; a following "x" finds only "clark", which doesn't begin with "bx", so it beeps,
    // forgets the letters and stays on "baker".
    if (pick.typed.size() < 2 || pick.typed.compare(name_of(found)) == 0) return pick.grid.show_entry(found);
    beep();
    pick.typed.clear();
}

// Moves the cursor to the place under the mouse. The result tells act_on whether a click hit
// something that Enter may then act on.
static bool mouse_o(picker& pick) {
    const int across = x_mouse_col + 1 - pick.shape.first_col;
    if (across < 0 || across > 2 * pick.shape.column_step) return false;
    // The limit keeps the right edge in the last column: in the small grid 36 / 18 would give
    // column 2, and in the telephone grid 76 / 75 would give column 1 where there is only column
    // 0.
    return pick.grid.move_to(x_mouse_row + 1 - first_row,
                             std::min(across / pick.shape.column_step, pick.shape.columns - 1));
}

// The arrows at the ends of the page marker.
static void click_marker(picker& pick) {
    // The marker is 10 columns wide, so the left arrow is at 0 and 1 and the right one at 8 and 9,
    // that is, screen columns 69, 70, 77 and 78.
    const int across = x_mouse_col + 1 - marker_col;
    if (x_mouse_row + 1 != title_row) return;
    if (across == 0 || across == 1) pick.grid.previous_page();
    if (across == marker_width - 2 || across == marker_width - 1) pick.grid.next_page();
}

// True when that ends the pick.
static bool press_enter(picker& pick) {
    pick_entry& entry = pick.entry(pick.grid.current());
    const int row = pick.grid.row(), column = pick.grid.column();
    // The mark is what tells the caller which entry was chosen; the assignment's value, true, ends
    // the pick.
    if (pick.kind.action == chooses) return entry.selected = true;
    if (pick.kind.action == edits)
        pick.changed |= mod_tel(pick.window, first_row + row, pick.screen_col(column), entry);
    else if (pick.fills_public_list() && entry.is_private && !entry.selected)
        message_str("You cannot add a private name/list to a public list");
    else
        entry.selected = !entry.selected;
    // Only this place is drawn again. If moving down turns the page, run() notices the new first
    // entry and draws everything.
    draw_place(pick, row, column);
    pick.grid.down();
    return false;
}

// True when the key ends the pick.
static bool act_on(picker& pick, int key) {
    switch (key) {
        case key_enter: return press_enter(pick);
        case key_up: pick.grid.up(); break;
        case key_down: pick.grid.down(); break;
        case key_left: pick.grid.left(); break;
        case key_right: pick.grid.right(); break;
        case key_mouse_pressed: mouse_o(pick); break;
        case key_mouse_released: click_marker(pick); break;
        case key_mouse_click: return mouse_o(pick) && press_enter(pick);
        // These two keys leave a list of names, but turn the pages of the telephone directory,
        // where Escape is the key that ends the pick.
        case key_back:
        case key_finish:
            if (!pick.shows_numbers()) return true;
            key == key_back ? pick.grid.previous_page() : pick.grid.next_page();
            break;
        default: return key == key_escape;
    }
    return false;
}

// Each marked list gives way to its members.
static void expand_marked_lists() {
    // The lists are collected first, because select_users sets marks in the same vector: done
    // within the loop, it could mark entries the loop has yet to visit. Taking the mark off a list
    // keeps the list itself from counting as an addressee.
    std::vector<mailing_list> marked;
    for (pick_entry& entry : user_name_list)
        if (entry.is_list() && std::exchange(entry.selected, false))
            marked.push_back({entry.name, entry.is_private});
    for (const mailing_list& list : marked) select_users(list.path());
}

static void run(picker& pick) {
    draw_frame(pick);
    draw_page(pick);
    info_str(pick.shows_numbers() ? "Type in name to position on entry. <F1> prev screen <F4> next screen"
                                  : "Type in name to position on entry.");
    for (;;) {
        // The first entry shown is noted before the key is handled. If it is the same afterwards,
        // the page needn't be drawn again and the next read_key just places the cursor.
        const int page = pick.grid.first(), key = read_key(pick);
        // Codes from the blank upwards are letters of a name; lower ones are control keys, and
        // each of those starts the typed name afresh, even when it does nothing else.
        if (key >= ' ') {
            pos_on_curr(pick, key);
        } else {
            pick.typed.clear();
            if (act_on(pick, key)) return;
        }
        if (pick.grid.first() != page) draw_page(pick);
    }
}

bool show(pick_mode mode, bool keep_marks) {
    if (!load_entries(mode, keep_marks)) return false;
    const popup_window window(no_border, shape_of(mode).place);
    if (!window.get()) return false;
    picker pick{mode, window.get()};
    run(pick);
    // A back-out looks like the Escape that confirms the marks, but nobody has confirmed them.
    if (must_backout) return pick.changed;
    // Comes before the marks are counted, so that a list whose expansion marks nobody doesn't
    // count as a pick on its own.
    if (pick.shows_addressees()) expand_marked_lists();
    return pick.changed || std::ranges::any_of(pick.kind.entries, &pick_entry::selected);
}

// Works from `current_user`, which is null except while read_key waits for a key, so a call at
// another time ends in the message.
void give_list_help() {
    constexpr int row = 3, col = 3, name_col = 8;
    if (!current_user || !current_user->is_list()) {
        message_str("User name is not a list");
        return;
    }
    const mailing_list list = {current_user->name, current_user->is_private};
    const popup_window window(single_border, {19, 75, 2, 1});
    if (!window.get()) return;
    wdisplay(window.get(), A_REVERSE, row, col, "List");
    wdisplay(window.get(), 0, row, name_col, list.name + (list.is_private ? "" : " (Pub)"));
    display_list(window.get(), list);
    if (msgflag <= 0) msgflag = 1;  // nothing to say, but the user is to confirm it
    // Has to wait here, since the popup closes when the function returns.
    ackmsg();
}
