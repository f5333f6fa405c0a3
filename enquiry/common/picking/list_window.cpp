// Moving through a scrolling list, and drawing no more of it than has changed.
#include "enquiry/common/picking/list_window.h"

#include <algorithm>

#include "curses/curses.h"
#include "display/widgets/review_list.h"
#include "lib/site/message_texts.h"

namespace {

enum scroll_bar_button { row_up = 1, row_down, page_up, page_down };

}  // namespace

// Also brings a cursor from below 0 back to 0, which is why the list is not const here.
static bool at_start(list_window& list) {
    if (list.current > 0) return false;
    list.current = 0;
    info_str(lang_trans(common_text::at_start));
    return true;
}

// An empty list is at its end as well, since 0 is not below -1, so `next_row` can't leave it.
static bool at_end(const list_window& list, int count) {
    if (list.current < count - 1) return false;
    info_str(lang_trans(common_text::at_end));
    return true;
}

// The inner `min` scrolls back to a cursor above the window, the `max` scrolls on to one below it.
// With 3 lines, top 1 and cursor 5 the top becomes 3, which shows 3 to 5.
static void keep_current_in_view(list_window& list) {
    list.top = std::max(std::min(list.top, list.current), list.current - list.lines + 1);
}

bool prev_row(list_window& list) {
    if (at_start(list)) return false;
    --list.current;
    keep_current_in_view(list);
    return true;
}

bool next_row(list_window& list, int count) {
    if (at_end(list, count)) return false;
    ++list.current;
    keep_current_in_view(list);
    return true;
}

bool prev_scr(list_window& list) {
    if (at_start(list)) return false;
    // The cursor goes to the top line of the new page. On the first page it goes to item 0.
    list.current = list.top = std::max(list.top - list.lines, 0);
    return true;
}

bool next_scr(list_window& list, int count) {
    if (at_end(list, count)) return false;
    // Pages on only when items remain below the window, else goes to the last item without
    // scrolling. With 7 items and 3 lines, top 3 leads to 6, and from there nothing scrolls any
    // more.
    if (count - list.top > list.lines)
        list.current = list.top += list.lines;
    else
        list.current = count - 1;
    return true;
}

bool scroll_list(list_window& list, int count, int key) {
    const auto is = [&](int plain_key, scroll_bar_button button) {
        return key == plain_key || (key == di_key_scroll_bar && x_scroll_bar_button == button);
    };
    if (is(di_key_up, row_up))
        prev_row(list);
    else if (is(di_key_down, row_down))
        next_row(list, count);
    else if (is(di_key_previous, page_up))
        prev_scr(list);
    else if (is(di_key_finish, page_down))
        next_scr(list, count);
    else
        return key == di_key_scroll_bar;
    // The result tells that the key was served, not that the cursor moved: it is true at either
    // end too. A scroll bar event with any other button also counts as served.
    return true;
}

bool mouse_select(const di_window* window, list_window& list, int count, int width) {
    // The mouse position is on the screen, so the window's place and the list's place within it
    // are both taken off.
    const int line = x_mouse_row - window->row - list.row, column = x_mouse_col - window->col - list.column;
    if (column < 0 || column > width || line < 0 || line >= list.lines || list.top + line >= count)
        return false;
    list.current = list.top + line;
    return true;
}

void disp_listw(list_window& list, int count, bool force, const list_line_proc& draw) {
    // The `max` comes last, so that an empty list gives 0 and not -1.
    list.current = std::max(std::min(list.current, count - 1), 0);
    keep_current_in_view(list);
    // `drawn_top` begins at -1, so the first call draws everything. An empty list is drawn whole
    // each time, since it has no items to tell a changed line by.
    const bool all = force || count == 0 || list.top != list.drawn_top;
    for (int line = 0, item = list.top; line < list.lines; ++line, ++item)
        if (all || item == list.drawn_current || item == list.current)
            draw(list.row + line, item < count ? item : no_item);
    // These must describe what is on the screen, for the next call decides by them which lines to
    // leave alone.
    list.drawn_top = list.top;
    list.drawn_current = list.current;
}

static di_field* review_area(di_window* window, const list_review& list) {
    // The area begins one column before the text and is two wider, which leaves a column free on
    // either side.
    const int row = list.view.row, column = list.view.column - 1;
    if (di_field* area = find_field(window, di_review_area, list.id, row, column)) return area;
    return activate_field(
        define_field(di_review_area, window, list.id, 0, list.view.lines, list.width + 2, row, column), {});
}

void rev_listw(di_window* window, list_review& list, bool full) {
    review_area(window, list);
    disp_listw(list.view, list.count, full, list.line);
    di_field* area = review_area(window, list);  // a line may have cleared it away
    if (!area) return;
    disp_rev_curr(window, area, -1);
    // Without items there is no row to mark, and the percentage below would divide by 0.
    if (list.count == 0) return;
    const int current = list.view.current;
    // The position is a percentage: the second of 7 gives 28 and the last 100. The first is set to
    // 1, since the division would give 0 in a list of more than 100.
    disp_set_scroll_bar(window, area, current == 0 ? 1 : (current + 1) * 100 / list.count);
    disp_rev_curr(window, area, list.view.row + current - list.view.top);
}

void show_review_text(di_window* window, const list_review& list, int row, std::string_view text) {
    disp_text_sz(window, di_fld_permanent, row, list.view.column, text, list.width);
}
