// The same steps, drawn with ncurses.
#include <curses.h>

#include "bench/screen_texts.h"

static void show_value(int field, int record) {
    screen_place at = value_place(field);
    attron(A_UNDERLINE);
    // Pads the value to 20 columns, so that it covers a longer one from before and the underline
    // spans the whole field. "Blackwell" is followed by 11 spaces.
    mvprintw(at.row, at.col, "%-*s", value_width, value(field, record).c_str());
    attroff(A_UNDERLINE);
}

static void show_form() {
    attron(A_BOLD);
    mvaddstr(0, 30, "Customer accounts");
    attroff(A_BOLD);
    for (int field = 0; field < form_fields; field++) {
        mvaddstr(label_place(field).row, label_place(field).col, labels[field]);
        show_value(field, 0);
    }
}

static void edit(int field) {
    screen_place at = value_place(field);
    move(at.row, at.col);
    attron(A_UNDERLINE);
    // With echo turned off in main, addch is what shows each character. The loop ends at '\r',
    // which Return delivers because main calls nonl. The text itself isn't kept.
    for (int key; (key = getch()) != '\r';) addch(static_cast<chtype>(key));
    attroff(A_UNDERLINE);
}

static WINDOW* open_menu() {
    // The window includes its frame, hence two more rows and columns and a corner one place up and
    // left: 10 by 16 at row 5, column 25. Entries therefore start at row 1 inside it.
    WINDOW* menu = newwin(menu_entries + 2, menu_width + 2, menu_place.row - 1, menu_place.col - 1);
    box(menu, 0, 0);
    for (int entry = 0; entry < menu_entries; entry++) mvwaddstr(menu, entry + 1, 2, entries[entry]);
    wrefresh(menu);
    return menu;
}

static void show_list(int first) {
    for (int line = 0; line < list_lines; line++)
        mvaddstr(list_place.row + line, list_place.col, list_line(first + line).c_str());
}

int main() {
    initscr();
    raw();
    noecho();
    nonl();
    mvaddstr(22, 0, "ready");
    WINDOW* menu = nullptr;
    for (;;) {
        // wgetch first refreshes the window it reads from, so the steps drawn on stdscr need no
        // refresh of their own.
        switch (wgetch(menu ? menu : stdscr)) {
            case 'f': show_form(); break;
            case 'e':
                edit(0);
                edit(1);
                break;
            case 'r':
                for (int field = 0; field < record_fields; field++) show_value(field, 1);
                break;
            case 'm': menu = open_menu(); break;
            case 'c':
                delwin(menu);
                menu = nullptr;
                // delwin leaves the menu's image on the terminal. Marking all of stdscr as changed
                // makes the next wgetch draw over it.
                touchwin(stdscr);
                break;
            case 'l':
                // Unlike clear, erase doesn't force a full repaint, so only differences are sent.
                erase();
                show_list(0);
                break;
            // Writes all 16 lines again and leaves it to ncurses to find what changed.
            case 's': show_list(1); break;
            default: endwin(); return 0;
        }
    }
}
