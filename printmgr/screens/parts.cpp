/*
 * Puts the display library's windows, menus and review lists into the forms that the screens
 * share. A list_view draws its rows through a callback and leaves the row of buttons to its
 * button_bar; serve waits for one key or button and moves the cursor or runs an action. The
 * library's review functions work on one current list, so a list_view saves the state it finds
 * when it is made and puts it back when destroyed. Lists may therefore be opened on top of each
 * other, if the inner one goes first.
 */
#include "printmgr/screens/parts.h"

#include <algorithm>
#include <utility>

#include "display/text_width.h"
#include "lib/site/user_registration.h"

window_owner open_window(int rows, int columns, std::string_view title) {
    window_owner window = open_owned_window(0, rows, columns, -1, -1, title);
    if (!window) info_str(text_of(txt::no_window));
    return window;
}

void show_text(di_window* window, int row, int column, int width, std::string_view text,
               std::uint32_t flags) {
    disp_text_sz(window, flags, row, column, text, std::min(width, window->width - column));
}

void show_labels(di_window* window, const std::vector<label>& labels) {
    for (const label& each : labels)
        disp_text(window, di_fld_bold, each.row, each.column, text_of(each.text));
}

int show_figure(di_window* window, int row, int column, txt name, const std::string& value) {
    const std::string heading = phrase(name, "= ");
    // Both widths are measured with text_width, not by the length of the strings. A heading of 8
    // columns and a value of 7 that start at column 40 give back 55.
    const int heading_width = text_width(heading), value_width = text_width(value);
    show_text(window, row, column, heading_width, heading, di_fld_bold);
    show_text(window, row, column + heading_width, value_width, value);
    return column + heading_width + value_width;
}

// --- Buttons ---

menu_button menu_entry(const button& described) {
    // Row and column are left for the caller to fill in, since a bar and a question box place
    // their buttons differently.
    return {.label_number = static_cast<int>(described.label),
            .help_number = static_cast<int>(described.help),
            .security = static_cast<std::int16_t>(described.level)};
}

void button_bar::clear() {
    // A bar that has drawn nothing clears nothing, so making and destroying one leaves the last
    // row as it was.
    if (!drawn.empty()) disp_clear_area(window, window->height - 1, 0, 1, window->width, di_clear_all);
    drawn.clear();
}

int button_bar::choose(const buttons& offered) {
    std::vector<menu_button> table;
    std::vector<std::pair<txt, int>> wanted;
    int column = first_column;
    for (const button& each : offered) {
        menu_button& entry = table.emplace_back(menu_entry(each));
        entry.row = static_cast<std::int16_t>(window->height - 1);
        entry.col = static_cast<std::int16_t>(column);
        // One column is left free between buttons: after a button of length 8 at column 0, the
        // next starts at column 9.
        column = entry.col + calc_menubutton_length(entry, 0) + 1;
        wanted.emplace_back(each.label, each.level);
    }
    if (wanted != drawn) {
        // The same first button is taken to mean the same row with small changes, so the last
        // choice stays on offer unless its level is now too high. clear must run before drawn is
        // replaced, because it looks there to see whether an old row needs wiping.
        if (drawn.empty() || drawn[0] != wanted[0] || offered[current].level > security) current = 0;
        clear();
        drawn = wanted;
    }
    const int choice = di_get_mode(window, table, current, true, 0);
    // Negative values are keys, not buttons: they go back to the caller, no action runs, and the
    // last choice is kept.
    if (choice < 0) return choice;
    current = choice;
    repeat(offered);
    return choice;
}

void button_bar::repeat(const buttons& offered) const {
    if (offered[current].action) offered[current].action();
}

int ask(std::string_view title, const std::vector<std::string>& lines, const buttons& answers, int offered,
        int least_width) {
    constexpr int widest = 78;
    std::vector<screen_text> prompts;
    // Lines take every second row from row 1. Two lines stand in rows 1 and 3, the buttons in row
    // 5, and the box is 6 rows high.
    int row = 1, width = least_width;
    for (const std::string& line : lines) {
        const std::string shown(strip_trail(text_of_width(line, widest)));
        prompts.push_back({.row = std::exchange(row, row + 2), .col = 1, .text = shown});
        width = std::max(width, text_width(shown) + 2);
    }
    std::vector<menu_button> table;
    for (const button& answer : answers)
        table.emplace_back(menu_entry(answer)).row = static_cast<std::int16_t>(row);
    width = std::max(width, calc_menu_length(table, 0) + 2);
    return get_messagebox(row + 1, width, -1, -1, title, prompts, table, 0, message_proc, offered);
}

// --- Lists ---

list_view::list_view(di_window* in, list_layout described, int buttons_from)
    : bar(in, buttons_from), window(in), layout(std::move(described)), outer(rev_save()) {
    const int rows = layout.last_row - layout.first_row + 1;
    di_field* const area =
        define_field(di_review_area, window, 0, 0, rows, window->width, layout.first_row, 0);
    if (!area) return;
    // The marks of an earlier list are cleared before this one's columns are set, and only then is
    // the collection stored with the field.
    clear_rev_marks();
    for (const list_layout::column& column : layout.columns) set_rev_mark(column.start, column.width);
    store_rev_marks(area);
    activate_field(area, {});
}

list_view::~list_view() {
    rev_restore(std::move(outer));
}

void list_view::show_from(int top, int wanted) {
    rev_disp_scr(top, 1);
    for (int index = top; index < wanted; ++index) rev_next_line();
}

void list_view::show(int count, int wanted) {
    // The callback uses this object whenever a row is drawn, not just during this call. An index
    // below zero stands for a row without an entry, which is left alone.
    start_rev_array(window, layout.first_row, layout.last_row, count, [this](int index, int row, di_window*) {
        if (index < 0) return;
        const std::vector<std::string> cells = layout.cells(index);
        for (std::size_t at = 0; at < cells.size(); ++at)
            show_text(window, row, layout.columns[at].start, layout.columns[at].width, cells[at]);
    });
    // The wanted entry is brought into range, and 0 is used for an empty list. It then appears as
    // low as possible: with rows 4 to 20, entry 99 of 100 gives a top of 83 and lands on the last
    // row.
    wanted = std::max(std::min(wanted, count - 1), 0);
    show_from(std::max(wanted - (layout.last_row - layout.first_row), 0), wanted);
}

void list_view::redraw() {
    // The current entry keeps its row on the screen: entry 30 on row 10, in a list that starts at
    // row 4, gives a top of 24.
    show_from(std::max(current() - (rev_row() - layout.first_row), 0), current());
}

int list_view::current() const {
    return rev_elements() > 0 ? rev_subscript() : -1;
}

bool list_view::has_current(txt otherwise) const {
    if (current() < 0) mess(otherwise);
    return current() >= 0;
}

button list_view::next_screen(txt help) {
    return {txt::next_screen, help, [] { rev_next_scr(false); }};
}

button list_view::previous_screen(txt help) {
    return {txt::previous_screen, help, [] { rev_prev_scr(false); }};
}

bool list_view::serve(const buttons& offered) {
    // choose has already run the action of a chosen button, so an index needs nothing more and
    // falls to the default. A double click first moves to the row under the mouse, and repeats the
    // last chosen button only if there is one.
    switch (bar.choose(offered)) {
        case di_key_cancel: return false;
        case di_key_down: rev_next_line(); break;
        case di_key_up: rev_prev_line(); break;
        case di_key_finish: rev_next_scr(false); break;
        case di_key_previous: rev_prev_scr(false); break;
        case di_key_mouse_select: rev_mouse(); break;
        case di_key_lookup:
            if (rev_mouse() >= 0) bar.repeat(offered);
            break;
        default: break;
    }
    return true;
}
