// The form and the list of clerk_screens.h, drawn with ncurses.
//   clerk_ncurses form|list
#include <curses.h>

#include <string>

// Shows a customer form or a list of 16 customers with plain ncurses calls, computing each value
// from the customer's number instead of reading a file. The mode chosen in main runs a loop that
// draws the values, then the bar, and waits for a key. In the form a key other than Down starts
// the correction of the shown customer, after which the program ends; in the list it ends at once.
// Rows and columns count from 0, so the form's first value at row 2, column 11 is position 3,12 of
// the 4GL form.
constexpr int field_count = 4, list_top = 3, list_lines = 16, bar_row = 22, help_row = 23, form_column = 11;
constexpr struct {
    const char *title, *help;
    int width, list_column;
} fields[field_count] = {{"Customer", "The customer's number", 7, 2},
                         {"Firm", "The name on the invoice", 20, 11},
                         {"Street", "Street and number of the house", 20, 33},
                         {"Town", "Where the goods go", 20, 55}};

// All four texts are built and one is chosen by field. Code 2 gives 2, "Firm 5831" (15838 %
// 10007), "62 High Street" and "Northampton".
static void show_value(int row, int column, int field, int code, attr_t look = A_NORMAL) {
    const std::string values[] = {std::to_string(code), "Firm " + std::to_string(code * 7919 % 10007),
                                  std::to_string(code * 31 % 97) + " High Street",
                                  code % 2 == 0 ? "Northampton" : "Leeds"};
    attrset(look);
    // The number is aligned right and the texts left. Both are padded to the width, so a short
    // value wipes out a longer one that stood there.
    mvprintw(row, column, field == 0 ? "%*s" : "%-*s", fields[field].width, values[field].c_str());
    attrset(A_NORMAL);
}

static void show_help(const char* text) {
    mvaddstr(help_row, 0, text);
    clrtoeol();
}

// The cursor rests behind the chosen mode.
static void show_bar(bool correcting) {
    show_help("Find record by key");
    mvaddstr(bar_row, 1, "Find Correct");
    // Only the look of the cells changes: "Find" takes 4 cells from column 1, "Correct" 7 from
    // column 6.
    mvchgat(bar_row, correcting ? 6 : 1, correcting ? 7 : 4, A_REVERSE, 0, nullptr);
    move(bar_row, 5);
}

static int form_row(int field) {
    return 2 + 2 * field;
}

static void correct(int code) {
    show_bar(true);
    for (int field = 0; field < field_count; ++field) {
        show_help(fields[field].help);
        show_value(form_row(field), form_column, field, code, A_UNDERLINE);
        move(form_row(field), form_column);
        attrset(A_UNDERLINE);
        // The keys are shown but not kept. Return arrives as '\r' because main calls nonl.
        for (int key; (key = getch()) != '\r';) addch(static_cast<chtype>(key));
        attrset(A_NORMAL);
        // Takes the underline off the cells of the field that is left, without touching their
        // text.
        mvchgat(form_row(field), form_column, fields[field].width, A_NORMAL, 0, nullptr);
    }
}

static void form() {
    for (int field = 0; field < field_count; ++field)
        mvprintw(form_row(field), 2, "%8s", fields[field].title);
    for (int code = 1;; ++code) {
        for (int field = 0; field < field_count; ++field)
            show_value(form_row(field), form_column, field, code);
        show_bar(false);
        if (getch() != KEY_DOWN) return correct(code);
    }
}

static void list() {
    // The number in the bottom line: 16 at first, so the lines show 16 - 16 + 1 + 0 = 1 up to 16.
    for (int last = list_lines;;) {
        for (int line = 0; line < list_lines; ++line)
            for (int field = 0; field < field_count; ++field)
                show_value(list_top + line, fields[field].list_column, field, last - list_lines + 1 + line);
        mvaddch(list_top + list_lines - 1, 0, ACS_DIAMOND);
        show_bar(false);
        const int key = getch();
        if (key != KEY_DOWN && key != KEY_F(4)) return;
        // Down moves the list by one customer, F4 by a full page: from 16 to 32, which shows 17 to
        // 32.
        last += key == KEY_DOWN ? 1 : list_lines;
    }
}

int main(int count, char** arguments) {
    initscr();
    raw();
    noecho();
    nonl();
    // Without this, Down and F4 would arrive as several characters and not as the single codes
    // that the loops compare.
    keypad(stdscr, true);
    // Lets ncurses use the terminal's own insertion and deletion of lines, which can save output
    // when the list moves by one.
    idlok(stdscr, true);
    count > 1 && std::string(arguments[1]) == "list" ? list() : form();
    endwin();
}
