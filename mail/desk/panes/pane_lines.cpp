// What the desk looks like: its heading, the panes' headings and their lines.
#include <unistd.h>

#include <algorithm>
#include <ctime>

#include "curses/extras.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "mail/desk/panes/panes.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/message/mail_text.h"

using namespace oldscreen;

// From 0, as the screen library counts.
constexpr int upper_line = 1, heading_row = 2, lower_line = 20, divider_column = 16;

// Cut or padded to the width. Subjects come from strangers: no control character reaches the terminal.
static void put_field(WINDOW* window, int row, int column, int attributes, std::string_view text, int width) {
    width = std::min(width, window->cols - column);
    wmove(window, row, column);
    wattrset(window, attributes);
    std::string shown(text);
    std::ranges::replace_if(shown, is_control, ' ');
    waddstr(window, fitted_columns(shown, static_cast<std::size_t>(std::max(width, 0))));
    wattrset(window, 0);
}

static void put_marker(WINDOW* window, int row, int column, bool current) {
    put_cell(window, row - 1, column - 1, current ? ACS_DIAMOND : BLANK);
}

static std::string user_and_terminal() {
    const char* const path = hooks.x_windows() ? nullptr : ttyname(STDERR_FILENO);
    const std::string_view device = "/dev/";
    if (!path || !std::string_view(path).starts_with(device)) return user_name;
    return user_name + " on " + (path + device.size());
}

void display_heading(WINDOW* window) {
    const std::time_t now = std::time(nullptr);
    put_field(window, 0, 0, A_REVERSE, "ZORDESK", 7);
    put_field(window, 0, 8, 0, user_and_terminal(), 40);
    put_field(window, 0, 56, 0, std::ctime(&now), 24);
    for (const int row : {upper_line, lower_line}) draw_box(window, row + 1, row + 1, 1, COLS);
}

static int heading_attributes(int on) {
    return on ? A_UNDERLINE : A_DIM;
}

void focus_folder_horiz(o2m_rev_pane& pane, int on) {
    put_field(stdscr, heading_row, pane.col, heading_attributes(on), "Folders", pane.width - 1);
}

void focus_topic_horiz(o2m_rev_pane& pane, int on) {
    std::size_t total = 0;
    for (const topic_entry& topic : topic_list) total += topic.message->text().size();
    const std::string heading = text_format("Date  Time  %-9sSize   Subject(s) - %-4d Total - %s",
                                            current_folder().kind == kind_sent_mail ? "To" : "From",
                                            pane.elements, size_text(total, !topic_list.empty()).c_str());
    put_field(stdscr, heading_row, pane.col, heading_attributes(on), heading, pane.width - 1);
}

void show_folder_name(WINDOW* window, int row, int column, bool current, std::string_view name,
                      bool special) {
    put_marker(window, row, column, current);
    const int attributes = norm_attr() | (special && !current ? A_BOLD : 0);
    put_field(window, row - 1, column, attributes, name, static_cast<int>(longest_folder_name));
}

void show_folder_line(bool current, int element, int row, int column, di_window*) {
    const folder_entry entry = element < 0 ? folder_entry{} : folder_list[element];
    show_folder_name(stdscr, row, column, current, entry.name, entry.kind != kind_other);
}

void show_topic_line(bool current, int element, int row, int column, di_window*) {
    put_marker(stdscr, row, column, current);
    if (element < 0) {
        put_field(stdscr, row - 1, column, norm_attr(), "", topic_pane.width - 1);
        return;
    }
    const topic_entry& topic = topic_list[element];
    int attributes =
        current || check_if_read(mailfile, *topic.message) ? norm_attr() : A_REVERSE | A_DATA_AREA;
    if (topic.tag) attributes = und_attr();
    put_field(stdscr, row - 1, column, attributes,
              topic_line(*topic.message, current_folder().kind == kind_sent_mail), topic_pane.width - 1);
    if (!_draw_data_borders) return;
    for (const int field : {0, 6, 12, 21, 28})
        put_cell(stdscr, row - 1, column + field, stdscr->line[row - 1][column + field] | A_LEFT_BORDER);
}

void refresh_mail() {
    put_cell(stdscr, upper_line, divider_column, ACS_TTEE);
    for (int row = heading_row; row < lower_line; row++) put_cell(stdscr, row, divider_column, ACS_VLINE);
    put_cell(stdscr, lower_line, divider_column, ACS_BTEE);
    focus_folder_horiz(folder_pane, !subjects_have_focus());
    focus_topic_horiz(topic_pane, subjects_have_focus());
    o2m_rev_refresh_scr();
}

void clear_information() {
    if (msgflag < 0) clrmsg();
}
