// The two lists side by side. Whenever another master element becomes current, its select function reloads
// the details, which are then drawn again.
#include "display/widgets/one_to_many_list.h"

#include "display/internal.h"

// Points at the caller's structure, which must stay alive while it is active. It has to be set by
// start_o2m_array or restore_o2m_array before the lists are used.
static o2m_rev_ctl* active;

// Any selector other than o2m_one and o2m_many means the pane with the focus.
static o2m_rev_pane& pane_of(int selector) {
    if (selector == o2m_one) return *active->one;
    return selector == o2m_many ? *active->many : *active->focused;
}

static void tell_focus(o2m_rev_pane& pane, int gained) {
    if (pane.focus) pane.focus(pane, gained);
}

static void tell_select(o2m_rev_pane& pane, int after) {
    if (pane.select) pane.select(pane, after);
}

static void draw(o2m_rev_pane& pane, int element, int row, bool current = false) {
    if (element < 0 || element >= pane.elements) element = -1;
    if (pane.line) pane.line(current, element, row, pane.col, active->window);
}

static void draw_current(o2m_rev_pane& pane, bool current) {
    if (pane.current >= 0 && pane.current < pane.elements) draw(pane, pane.current, pane.row, current);
}

// The scroll position is not stored but follows from current and row: with top_row 5, row 7 and
// current 12 the top element is 10. Changing one of the two without the other therefore scrolls
// the pane.
static int top_element(const o2m_rev_pane& pane) {
    return pane.current - (pane.row - pane.top_row);
}

static int bottom_row(const o2m_rev_pane& pane) {
    return pane.top_row + pane.rows - 1;
}

void start_o2m_array(o2m_rev_ctl& review, int element) {
    active = &review;
    if (!review.host.inform) review.host = di_list_host(review.window);
    o2m_rev_pane& one = *review.one;
    one.current = element;
    // Puts the element as far down as it can stand with the list shown from its start. With 5
    // rows, element 2 gets the third row and element 9 the bottom one; -1 gets the top row.
    one.row = one.top_row + std::max(std::min(one.rows, element + 1) - 1, 0);
    review.focused = &one;
    // Lets the caller load the details of the first master element; the drawing is left to
    // o2m_rev_refresh_scr.
    tell_select(one, 1);
}

void end_o2m_array() {
    active->focused = active->one;
    tell_select(*active->one, 0);
}

// Hands out the pointer, not a copy: the position stays in the caller's structure.
o2m_rev_ctl* save_o2m_array() {
    return active;
}

void restore_o2m_array(o2m_rev_ctl* review) {
    active = review;
}

int o2m_rev_disp_scr(o2m_rev_pane& pane, int placement) {
    int top = pane.current;
    if (placement == 1) top = top_element(pane);
    if (placement == 2) top = pane.current - pane.rows + 1;
    // No empty rows above the first element: with 5 rows, current 2 and placement 2, top would be
    // -2, so it becomes 0 and the element stands on the third row.
    top = std::max(top, 0);
    if (pane.elements <= 0) top = pane.current = 0;
    pane.row = pane.top_row + pane.current - top;
    for (int i = 0; i < pane.rows; i++) {
        const bool current = top + i == pane.current && pane.current < pane.elements;
        draw(pane, top + i, pane.top_row + i, current);
    }
    return pane.current;
}

// After the master element has changed.
static void follow_up(const o2m_rev_pane& changed) {
    if (&changed == active->one && active->many) o2m_rev_disp_scr(*active->many, 1);
}

int o2m_rev_refresh_scr() {
    o2m_rev_disp_scr(*active->one, 1);
    o2m_rev_disp_scr(*active->many, 1);
    return active->focused->current;
}

int o2m_rev_refresh_line(int selector, bool current) {
    o2m_rev_pane& pane = pane_of(selector);
    draw_current(pane, current);
    return pane.current;
}

static void draw_rows(o2m_rev_pane& pane, int first_row, int element) {
    for (int row = first_row; row <= bottom_row(pane); row++) draw(pane, element++, row);
}

void o2m_rev_scroll_up(int selector, int mode) {
    o2m_rev_pane& pane = pane_of(selector);
    active->host.acknowledge();
    if (pane.current == pane.elements - 1) return;
    // Mode 0 moves the whole pane up by a row. Neither current nor row changes here; move_by
    // advances current afterwards, which makes top_element agree with the screen.
    if (mode == 0) {
        draw_rows(pane, pane.top_row, top_element(pane) + 1);
    } else if (mode == 2) {
        draw(pane, top_element(pane) + pane.rows, bottom_row(pane));
    } else {
        draw_rows(pane, pane.row, pane.current + 1);
    }
}

void o2m_rev_scroll_down(int selector, int mode) {
    o2m_rev_pane& pane = pane_of(selector);
    active->host.acknowledge();
    if (pane.current < 0 || mode == 2) return;
    if (mode == 0) {
        draw_rows(pane, pane.top_row, top_element(pane) - 1);
    } else {
        draw_rows(pane, pane.row, pane.current - 1);
    }
}

// Makes the element beside the current one current, on the row beside it while there is one.
static int move_by(int selector, int step) {
    o2m_rev_pane& pane = pane_of(selector);
    if (pane.elements <= 0) return -1;
    const int next = pane.current + step;
    if (next < 0 || next >= pane.elements) {
        active->host.inform(step > 0 ? "At end" : "At start");
        return pane.current;
    }
    draw_current(pane, false);
    // Beyond an edge the row stays and the contents scroll instead. This must happen while current
    // is still the old one, because the scroll functions work out the new top from it.
    const int row = pane.row + step;
    if (row > bottom_row(pane)) {
        o2m_rev_scroll_up(selector, 0);
    } else if (row < pane.top_row) {
        o2m_rev_scroll_down(selector, 0);
    } else {
        pane.row = row;
    }
    // The select function hears 0 while current still names the element being left, and 1 once it
    // names the new one.
    tell_select(pane, 0);
    pane.current = next;
    draw_current(pane, true);
    tell_select(pane, 1);
    follow_up(pane);
    return pane.current;
}

int o2m_rev_next_line(int selector) {
    return move_by(selector, 1);
}

int o2m_rev_prev_line(int selector) {
    return move_by(selector, -1);
}

int o2m_rev_next_scr(int selector, int placement) {
    o2m_rev_pane& pane = pane_of(selector);
    if (pane.elements <= 0 || pane.current >= pane.elements - 1) return -1;
    // Taken before current changes, since top_element depends on it.
    const int rest = pane.elements - top_element(pane);
    tell_select(pane, 0);
    pane.current += std::min(pane.rows, pane.elements);
    // Past the end, the last element becomes current. With 12 elements, 5 rows and current 9 on
    // the bottom row, 14 becomes 11 on the bottom row, so elements 7 to 11 show. Placement 1 keeps
    // the row chosen here.
    if (pane.current >= pane.elements) {
        pane.current = pane.elements - 1;
        pane.row = pane.top_row + std::min(pane.rows, rest) - 1;
        placement = 1;
    }
    tell_select(pane, 1);
    o2m_rev_disp_scr(pane, placement);
    follow_up(pane);
    return pane.current;
}

int o2m_rev_prev_scr(int selector, int placement) {
    o2m_rev_pane& pane = pane_of(selector);
    if (pane.elements <= 0) return -1;
    tell_select(pane, 0);
    pane.current -= std::min(pane.rows, pane.elements);
    // With less than a full page up to the new element, the list goes to its start. With 5 rows, 8
    // would give 3 and becomes 0, while 9 gives 4 and stays.
    if (pane.current <= 0 || pane.current < pane.rows - 1) {
        pane.current = 0;
        pane.row = pane.top_row;
        placement = 1;
    }
    tell_select(pane, 1);
    o2m_rev_disp_scr(pane, placement);
    follow_up(pane);
    return pane.current;
}

// Each pane is told at a moment when focused names it: the old one before the switch, the new one
// after.
static void move_focus(o2m_rev_pane& pane) {
    tell_focus(*active->focused, 0);
    active->focused = &pane;
    tell_focus(pane, 1);
}

int o2m_rev_right_line() {
    o2m_rev_pane& many = *active->many;
    if (active->focused != &many) {
        // The focus cannot enter empty details.
        if (many.elements <= 0) return -1;
        move_focus(many);
        draw_current(many, true);
    }
    return many.current;
}

int o2m_rev_left_line() {
    if (active->focused != active->one) {
        move_focus(*active->one);
        draw_current(*active->one, true);
    }
    return active->one->current;
}

int o2m_rev_insert(int selector) {
    o2m_rev_pane& pane = pane_of(selector);
    if (pane.elements <= 0) return -1;
    active->host.acknowledge();
    pane.elements++;
    pane.current = std::max(pane.current, 0);
    // The former current element and those after it move down a row; the count is already raised,
    // so the last one is drawn too.
    draw_rows(pane, pane.row + 1, pane.current + 1);
    tell_select(pane, 1);
    draw(pane, -1, pane.row, true);
    return pane.current;
}

int o2m_rev_remove(int selector) {
    o2m_rev_pane& pane = pane_of(selector);
    if (pane.elements <= 0) return -1;
    if (pane.current < 0 || pane.current >= pane.elements) return pane.current;
    active->host.acknowledge();
    pane.elements--;
    draw_rows(pane, pane.row, pane.current);
    if (pane.elements == 0) {
        pane.current = 0;
        // Emptied details cannot keep the focus, so the result here is the master's current
        // element.
        if (&pane == active->many) return o2m_rev_left_line();
        tell_select(pane, 1);
        follow_up(pane);
        return pane.current;
    }
    // The removed element was the last, and current is one past the end; stepping back makes the
    // new last element current and tells the select function.
    if (pane.current == pane.elements) return move_by(selector, -1);
    tell_select(pane, 1);
    follow_up(pane);
    draw_current(pane, true);
    return pane.current;
}

// The pane's row under the mouse, -1 when it shows no element there.
static int clicked_row(const o2m_rev_pane& pane) {
    int window_row = 0, window_col = 0;
    active->host.origin(window_row, window_col);
    const int row = x_mouse_row - window_row, col = x_mouse_col - window_col;
    // Rows below the last element do not count: 7 elements with top element 5 leave 2 rows to
    // click.
    const int shown = std::min(pane.rows, pane.elements - top_element(pane));
    const bool hit = row >= pane.top_row && row < pane.top_row + shown && col >= pane.col - 1 &&
                     col <= pane.col + pane.width;
    return hit ? row : -1;
}

int o2m_rev_mouse() {
    o2m_rev_pane* pane = active->one;
    int row = clicked_row(*pane);
    if (row < 0) row = clicked_row(*(pane = active->many));
    if (row < 0) return -1;
    const bool focus_moves = pane != active->focused;
    // A click on the current element of the focused pane changes nothing, so nothing is redrawn.
    if (!focus_moves && row == pane->row) return pane->current;
    if (focus_moves) {
        tell_focus(*active->focused, 0);
        active->focused = pane;
    }
    if (row != pane->row) {
        tell_select(*pane, 0);
        // current and row move by the same amount, so the top element stays and the pane does not
        // scroll.
        pane->current += row - pane->row;
        pane->row = row;
        tell_select(*pane, 1);
    }
    // Told last, so that the focus function already finds the clicked element current.
    if (focus_moves) tell_focus(*pane, 1);
    return o2m_rev_refresh_scr();
}

int o2m_rev_row(int selector) {
    return pane_of(selector).row;
}

int o2m_rev_col(int selector) {
    return pane_of(selector).col;
}

int o2m_rev_subscript(int selector) {
    return pane_of(selector).current;
}

int o2m_rev_elements(int selector) {
    return pane_of(selector).elements;
}

int o2m_rev_top_row(int selector) {
    return pane_of(selector).top_row;
}

int o2m_rev_top_column(int selector) {
    return pane_of(selector).col;
}

int o2m_rev_rows(int selector) {
    return pane_of(selector).rows;
}

int o2m_rev_width(int selector) {
    return pane_of(selector).width;
}

// The result matches the selectors: 0 is o2m_one and 1 is o2m_many.
int o2m_rev_current() {
    return active->focused == active->many;
}
