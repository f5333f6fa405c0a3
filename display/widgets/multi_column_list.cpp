// The list in several columns. Place k of a page lies in column k / rows and row k % rows; page p holds there
// the element p * places + k.
#include "display/widgets/multi_column_list.h"

#include "display/internal.h"

// The one live list that all functions here work on. A second list replaces it, so the first must
// be saved before and restored after.
static mc_rev_array_ctl list;

// Sets the state only and draws nothing. No element is current until a page is shown or a move is
// made.
int start_mc_rev_array(list_host host, const mc_rev_layout& layout, mc_line_proc line) {
    list = {std::move(host), layout, 0, layout.first_row, layout.first_col, -1, std::move(line)};
    // These three serve as divisors in the place arithmetic, so they must not be 0.
    list.layout.rows = std::max(layout.rows, 1);
    list.layout.cols = std::max(layout.cols, 1);
    list.layout.col_width = std::max(layout.col_width, 1);
    return layout.elements;
}

int start_mc_rev_array(di_window* window, int first_row, int first_col, int col_width, int rows, int cols,
                       int elements, mc_line_proc line) {
    return start_mc_rev_array(di_list_host(window), {first_row, first_col, col_width, rows, cols, elements},
                              std::move(line));
}

// Copies the state, so the live list can still be used after the save.
std::unique_ptr<mc_rev_array_ctl> mc_rev_save() {
    return std::make_unique<mc_rev_array_ctl>(list);
}

void mc_rev_restore(std::unique_ptr<mc_rev_array_ctl> saved) {
    if (saved) list = std::move(*saved);
}

int mc_rev_page_elements() {
    return list.layout.rows * list.layout.cols;
}

static bool has_current() {
    return list.subscript >= 0 && list.subscript < list.layout.elements;
}

// Places run down a column first: with 3 rows, place 4 is the second row of the second column.
static int place_row(int place) {
    return list.layout.first_row + place % list.layout.rows;
}

static int place_col(int place) {
    return list.layout.first_col + place / list.layout.rows * list.layout.col_width;
}

// Inverts place_row and place_col, so list.row and list.col must have been set by them or still be
// the start values, which give place 0.
static int current_place() {
    return (list.col - list.layout.first_col) / list.layout.col_width * list.layout.rows + list.row -
           list.layout.first_row;
}

static void draw_place(int place, int subscript, bool current = false) {
    // Places past the last element are still drawn, as empty ones, which clears what stood there
    // before.
    if (subscript < 0 || subscript >= list.layout.elements) subscript = -1;
    if (list.line) list.line(current, subscript, place_row(place), place_col(place), list.host.window);
}

// Leaves list.page alone: the caller must already have set the page that holds the subscript.
static void make_current(int subscript) {
    const int place = subscript % mc_rev_page_elements();
    list.subscript = subscript;
    list.row = place_row(place);
    list.col = place_col(place);
}

static void draw_page() {
    const int places = mc_rev_page_elements();
    for (int place = 0; place < places; place++) draw_place(place, list.page * places + place);
}

int mc_rev_refresh_line(bool current) {
    if (has_current()) draw_place(current_place(), list.subscript, current);
    return list.subscript;
}

int mc_rev_disp_scr(int page, bool last) {
    const int elements = list.layout.elements, places = mc_rev_page_elements();
    if (elements <= 0) return -1;
    const int last_page = (elements - 1) / places;
    // A page out of range is clamped to an end of the list. With 10 elements and 4 places, page 5
    // becomes page 2 with element 9 current, and page -1 becomes page 0 with element 0. A list of
    // a single page makes its first element current whatever last says.
    if (page < 0 || last_page == 0) {
        page = 0;
        last = false;
    } else if (page > last_page) {
        page = last_page;
        last = true;
    }
    list.page = page;
    draw_page();
    make_current(last ? std::min((page + 1) * places, elements) - 1 : page * places);
    return mc_rev_refresh_line(true);
}

int mc_rev_next_scr(bool last) {
    return mc_rev_disp_scr(list.page + 1, last);
}

int mc_rev_prev_scr(bool last) {
    return mc_rev_disp_scr(list.page - 1, last);
}

// Makes an element current that may stand on the page before or after.
static int move_to(int subscript) {
    const int page = subscript / mc_rev_page_elements();
    // Across pages the subscript only selects the page: going forward lands on its first element,
    // going back on its last.
    if (page != list.page) return mc_rev_disp_scr(page, page < list.page);
    // The old mark must go before make_current overwrites the row and column it is drawn at.
    mc_rev_refresh_line(false);
    make_current(subscript);
    return mc_rev_refresh_line(true);
}

int mc_rev_next_line() {
    if (list.layout.elements <= 0) return -1;
    // From -1 this leads to element 0.
    if (list.subscript < list.layout.elements - 1) return move_to(list.subscript + 1);
    list.host.inform("At end");
    return mc_rev_refresh_line(true);
}

int mc_rev_prev_line() {
    if (list.layout.elements <= 0) return -1;
    if (list.subscript > 0) return move_to(list.subscript - 1);
    list.host.inform("At start");
    return mc_rev_refresh_line(true);
}

int mc_rev_right_line() {
    if (list.layout.elements <= 0) return -1;
    // The same row one column on is rows elements further. With 3 rows and 2 columns, 1 leads to
    // 4, but 4 would give 7 on the next page, so the move goes to that page's first element, 6.
    const int beside = list.subscript + list.layout.rows;
    if (list.layout.cols == 1 || beside >= list.layout.elements) return list.subscript;
    return move_to(beside / mc_rev_page_elements() == list.page ? beside
                                                                : (list.page + 1) * mc_rev_page_elements());
}

int mc_rev_left_line() {
    if (list.layout.elements <= 0) return -1;
    // Subscripts below rows fill the first column of the first page, with nothing to their left.
    if (list.layout.cols == 1 || list.subscript < list.layout.rows) return list.subscript;
    return move_to(list.subscript - list.layout.rows);
}

// Makes exactly this element current on any page, where move_to would land on a page's first or
// last element.
int mc_rev_show_subscript(int subscript) {
    if (subscript < 0 || subscript >= list.layout.elements) return -1;
    mc_rev_refresh_line(false);
    list.page = subscript / mc_rev_page_elements();
    draw_page();
    make_current(subscript);
    return mc_rev_refresh_line(true);
}

int mc_rev_refresh_scr() {
    if (list.layout.elements <= 0) return -1;
    draw_page();
    return mc_rev_refresh_line(true);
}

// Draws the places from the current one on with the elements from a subscript on.
static void draw_rest(int subscript) {
    list.host.acknowledge();
    for (int place = current_place(); place < mc_rev_page_elements(); place++) draw_place(place, subscript++);
}

// Closes the gap at the current place on the screen; neither the count nor the subscript changes.
void mc_rev_scroll_up() {
    draw_rest(list.subscript + 1);
}

void mc_rev_scroll_down() {
    draw_rest(std::max(list.subscript, 0));
}

int mc_rev_insert() {
    // Counted first, or draw_rest would draw the element pushed to the end as an empty place.
    list.layout.elements++;
    list.subscript = std::max(list.subscript, 0);
    draw_rest(list.subscript);
    draw_place(current_place(), -1, true);
    return list.subscript;
}

int mc_rev_remove() {
    if (!has_current()) return list.subscript;
    list.layout.elements--;
    // The subscript now names the element that followed the removed one, so drawing from it closes
    // the gap.
    draw_rest(list.subscript);
    if (has_current()) return mc_rev_refresh_line(true);
    if (list.layout.elements == 0) return list.subscript = -1;
    // The last element was removed and the subscript is one past the end, so the one before
    // becomes current, if need be on the previous page.
    return mc_rev_prev_line();
}

int mc_rev_mouse() {
    int window_row = 0, window_col = 0;
    list.host.origin(window_row, window_col);
    const int row = x_mouse_row - window_row - list.layout.first_row;
    const int col = x_mouse_col - window_col - list.layout.first_col;
    // Checked before dividing, since a small negative col would round to column 0.
    if (row < 0 || row >= list.layout.rows || col < 0 || col >= list.layout.col_width * list.layout.cols)
        return -1;
    // With 3 rows and columns 10 wide, row 1 and col 12 give place 4; on page 2 of 6 places each
    // that is element 16.
    const int place = col / list.layout.col_width * list.layout.rows + row;
    const int clicked = list.page * mc_rev_page_elements() + place;
    if (clicked >= list.layout.elements) return -1;
    return clicked == list.subscript ? clicked : move_to(clicked);
}

int mc_rev_page() {
    return list.page;
}

int mc_rev_row() {
    return list.row;
}

int mc_rev_col() {
    return list.col;
}

int mc_rev_subscript() {
    return list.subscript;
}

int mc_rev_elements() {
    return list.layout.elements;
}

int mc_rev_width() {
    return list.layout.col_width;
}
