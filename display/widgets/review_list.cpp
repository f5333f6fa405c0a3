// The single-column list: which element is current and on which row it stands. It never touches the caller's
// data, every row is drawn by the caller's line procedure.
#include "display/widgets/review_list.h"

#include "display/internal.h"

// The functions below share this one state. While a page is shown, element i stands on row
// list.row + i - list.subscript, so row and subscript have to move together.
static rev_array_ctl list;

// The lambdas copy the window pointer, so the window has to outlive the list. A null window is
// replaced by the standard one before they are made.
list_host di_list_host(di_window* window) {
    if (!window) window = di_get_std_win();
    return {
        .window = window,
        .origin =
            [=](int& row, int& col) {
                // Read at the time of the call, so that rev_mouse reckons with where the window
                // stands by then.
                row = window->row;
                col = window->col;
            },
        .clear_rows =
            [=](int first, int last) {
                // The review area under the rows stays.
                disp_clear_area(window, first, 0, last - first + 1, window->width,
                                zorclient_mode ? di_clear_all : di_clear_scroll);
            },
        .scroll_up = [=](int first, int last) { disp_scroll(window, first, last, 1); },
        .mark_row = [=](int row) { disp_rev_curr(window, nullptr, row); },
        .set_position = [=](int percent) { disp_set_scroll_bar(window, nullptr, percent); },
        .inform = [](std::string_view text) { info_str(text); },
        .acknowledge = [] { ackmsg(); },
    };
}

int start_rev_array(list_host host, int first_row, int last_row, int elements, rev_line_proc line) {
    // Nothing is drawn here. Subscript -1 keeps has_current() false, so nothing gets marked before
    // a page is shown.
    list = {std::move(host), first_row, last_row, first_row, elements, -1, std::move(line)};
    return list.subscript;
}

int start_rev_array(di_window* window, int first_row, int last_row, int elements, rev_line_proc line) {
    return start_rev_array(di_list_host(window), first_row, last_row, elements, std::move(line));
}

// Copies the whole state, host and line procedure included, but not what stands in the rows. The
// list itself stays in use as it was.
std::unique_ptr<rev_array_ctl> rev_save() {
    return std::make_unique<rev_array_ctl>(list);
}

// Null leaves the list as it is. The rows are not drawn again here.
void rev_restore(std::unique_ptr<rev_array_ctl> saved) {
    if (saved) list = std::move(*saved);
}

static void draw(int subscript, int row) {
    if (list.line) list.line(subscript, row, list.host.window);
}

static bool has_current() {
    return list.subscript >= 0 && list.subscript < list.elements;
}

// Zero takes the mark away by passing row -1, which is why the moving functions call it with 0
// before they change the row and with 1 after.
void rev_arrow(int show) {
    if (!has_current()) return;
    // Of 8 elements, subscript 3 gives 4 * 100 / 8 = 50 and subscript 7 gives 100, while the first
    // gives 1 whatever the count. The check above also rules out a division by zero.
    list.host.set_position(list.subscript == 0 ? 1 : (list.subscript + 1) * 100 / list.elements);
    list.host.mark_row(show ? list.row : -1);
}

// A page that starts behind the current element. Keep: its first element is current, else its last.
static void next_page(bool keep) {
    const int first = list.subscript + 1;
    if (first >= list.elements) return;
    // With rows 3 to 7, 12 elements and subscript 9, elements 10 and 11 go on rows 3 and 4 and
    // rows 5 to 7 are cleared. Keep then leaves 10 on row 3, otherwise 11 on row 4.
    const int drawn = std::min(list.elements - first, list.last_row - list.first_row + 1);
    for (int i = 0; i < drawn; i++) draw(first + i, list.first_row + i);
    if (list.first_row + drawn <= list.last_row) list.host.clear_rows(list.first_row + drawn, list.last_row);
    list.subscript = keep ? first : first + drawn - 1;
    list.row = keep ? list.first_row : list.first_row + drawn - 1;
}

// A page that ends before the current element. Keep: its last element is current, else its first.
static void previous_page(bool keep) {
    const int last = list.subscript - 1;
    if (last < 0) return;
    // Filled from the bottom up: with rows 3 to 7 and subscript 3, elements 2, 1 and 0 go on rows
    // 7, 6 and 5, and rows 3 and 4 are cleared.
    const int drawn = std::min(last + 1, list.last_row - list.first_row + 1);
    for (int i = 0; i < drawn; i++) draw(last - i, list.last_row - i);
    if (list.last_row - drawn >= list.first_row) list.host.clear_rows(list.first_row, list.last_row - drawn);
    list.subscript = keep ? last : last - drawn + 1;
    list.row = keep ? list.last_row : list.last_row - drawn + 1;
}

int rev_next_scr(bool keep) {
    // Also true for an empty list, where both sides are -1.
    if (list.subscript == list.elements - 1) return list.subscript;
    rev_arrow(0);
    next_page(keep);
    rev_arrow(1);
    return list.subscript;
}

int rev_prev_scr(bool keep) {
    if (list.subscript <= 0) return list.subscript;
    rev_arrow(0);
    previous_page(keep);
    rev_arrow(1);
    return list.subscript;
}

int rev_next_line() {
    if (list.subscript >= list.elements - 1) {
        list.host.inform("At end");
        return list.subscript;
    }
    rev_arrow(0);
    list.subscript++;
    if (++list.row > list.last_row) {
        // The row stays at the bottom and the whole page is drawn again one element further on,
        // from the last row up. With rows 3 to 7 and new subscript 10, elements 10 to 6 go on rows
        // 7 to 3.
        list.row = list.last_row;
        for (int row = list.last_row, i = list.subscript; row >= list.first_row && i >= 0; row--, i--)
            draw(i, row);
    } else {
        draw(list.subscript, list.row);
    }
    rev_arrow(1);
    return list.subscript;
}

static int previous_line(int show) {
    if (list.subscript <= 0) {
        list.host.inform("At start");
        return list.subscript;
    }
    rev_arrow(0);
    list.subscript--;
    if (--list.row < list.first_row) {
        list.row = list.first_row;
        for (int row = list.first_row, i = list.subscript; row <= list.last_row && i < list.elements;
             row++, i++)
            draw(i, row);
    } else if (has_current()) {
        draw(list.subscript, list.row);
    }
    if (show) rev_arrow(1);
    return list.subscript;
}

int rev_prev_line() {
    return previous_line(1);
}

int rev_prev_line_ex() {
    return previous_line(0);
}

int rev_refresh_line() {
    if (has_current()) draw(list.subscript, list.row);
    return list.subscript;
}

// Clears the rows, then borrows the page functions, which draw beside list.subscript, by setting
// it just outside the page that is wanted.
int rev_disp_scr(int subscript, int placement) {
    rev_arrow(0);
    list.host.clear_rows(list.first_row, list.last_row);
    if (list.elements <= 0) {
        for (int row = list.first_row; row <= list.last_row; row++) draw(-1, row);
        return 0;
    }
    // Needs the check for an empty list above it, since clamp must not get an upper bound below
    // the lower one.
    subscript = std::clamp(subscript, 0, list.elements - 1);
    int row = list.first_row;
    if (placement < 0) {
        row = list.last_row;
        list.subscript = subscript + 1;
        previous_page(false);
    } else {
        // With rows 3 to 7, subscript 6 in the middle has 2 elements above it and stands on row 5.
        // Subscript 1 has just one above it and stands on row 4, so the page never starts before
        // element 0.
        const int above = placement > 0 ? 0 : std::min((list.last_row - list.first_row) / 2, subscript);
        row += above;
        list.subscript = subscript - above - 1;
        next_page(false);
    }
    // The page functions left the far end of the page as current, so both values are set again.
    // The element is then drawn once more, now that rev_subscript() names it.
    list.subscript = subscript;
    list.row = row;
    rev_refresh_line();
    rev_arrow(1);
    return subscript;
}

void rev_scroll_up(int first_row, int last_row) {
    list.host.acknowledge();
    list.host.scroll_up(first_row, last_row);
}

// Rows and elements stay in step if the last element stood on the last row before. The new row is
// neither drawn nor marked here.
int rev_insert() {
    rev_arrow(0);
    rev_scroll_up(list.first_row, list.last_row);
    list.row = list.last_row;
    list.subscript = list.elements++;
    return list.subscript;
}

int rev_remove() {
    if (!has_current()) return list.subscript;
    rev_arrow(0);
    // The rows above the current one keep their elements, so the scroll starts at the current row.
    rev_scroll_up(list.row, list.last_row);
    list.elements--;
    if (list.subscript >= list.elements && list.row > list.first_row) {
        list.subscript--;
        list.row--;
    } else if (has_current()) {
        // The following elements have moved up by one, so the bottom row needs a new one. With
        // rows 3 to 7 and subscript 4 on row 5, that is 4 + 7 - 5 = 6, drawn if at least 7
        // elements are left.
        const int entering = list.subscript + list.last_row - list.row;
        if (entering < list.elements) draw(entering, list.last_row);
    } else {
        list.subscript = list.elements - 1;  // the elements above the page are left
        rev_refresh_line();
    }
    rev_arrow(1);
    return list.subscript;
}

int rev_mouse() {
    int window_row = 0, window_col = 0;
    // The mouse position counts from the screen, the rows of the list from the window.
    list.host.origin(window_row, window_col);
    const int clicked = x_mouse_row - window_row;
    if (clicked < list.first_row || clicked > list.last_row) return -1;
    if (clicked == list.row) return list.subscript;
    rev_arrow(0);
    const int step = clicked > list.row ? 1 : -1;
    // Walks one element at a time so that row and subscript keep in step. A click below the last
    // element of a short page stops on that element.
    while (list.row != clicked) {
        const int next = list.subscript + step;
        if (next < 0 || next >= list.elements) {
            list.host.inform(step > 0 ? "At end" : "At start");
            break;
        }
        list.subscript = next;
        list.row += step;
    }
    rev_refresh_line();
    rev_arrow(1);
    return list.subscript;
}

int rev_row() {
    return list.row;
}

int rev_subscript() {
    return list.subscript;
}

int rev_elements() {
    return list.elements;
}
