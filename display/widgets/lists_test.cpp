/*
 * Checks the list engines, for a single column, several columns and a master list with details,
 * against lists of short numbered texts. Each fixture starts its engine with a line procedure that
 * draws from `elements`; a test then moves through the list and compares the rows read back from
 * the screen with the expected page. Besides traced examples, each kind has a random walk that
 * works out the expected element before each move. The engines keep their state between calls, so
 * `start` must come before any move, and a test changes `elements` before it tells the engine of
 * an insertion or removal.
 */
#include <random>

#include "display/widgets/dialogs.h"
#include "tests/support/test_screen.h"

namespace {

// A way through a list, and the element where it leads.
struct list_move {
    // `go` is held as a function so that a table can list each move with its expected result,
    // worked out before any of them runs.
    std::function<int()> go;
    int result;
};

// Lists of the texts "e0", "e1"... in a window that starts on screen row 2.
class lists : public test_screen {
  protected:
    di_window* window = nullptr;
    std::vector<std::string> elements;

    void SetUp() override {
        test_screen::SetUp();
        window = define_window(nullptr, 0, 20, 60, 2, 0);
        activate_window(window);
    }
    void fill(int count) {
        elements.clear();
        for (int i = 0; i < count; i++) elements.push_back("e" + std::to_string(i));
    }
    // A negative subscript stands for a row without an element and gives an empty text. One beyond
    // the end throws, which fails the test.
    std::string text(int subscript) const { return subscript < 0 ? "" : elements.at(subscript); }

    // The texts on the rows, separated by blanks; an empty row gives "-".
    static std::string rows(int first, int last, int col = 0, int width = 60) {
        std::string result;
        for (int row = first; row <= last; row++) {
            const std::string shown = trimmed(lines[row + 2].substr(col, width));
            result += (result.empty() ? "" : " ") + (shown.empty() ? "-" : shown);
        }
        return result;
    }
    // The same for what rows should show: the elements from one on, and a mark behind the current one.
    std::string page_from(int first, int count, int all, int current = -1) const {
        // `first` may be negative when empty rows stand above the list: from -2, five rows of
        // three elements give "- - e0 e1 e2".
        std::string result;
        for (int i = first; i < first + count; i++) {
            result += i == first ? "" : " ";
            result += i >= 0 && i < all ? elements[i] + (i == current ? "<" : "") : "-";
        }
        return result;
    }
    std::mt19937 random{3};
    int below(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }
};

class single_list : public lists {
  protected:
    void start(int count) {
        fill(count);
        start_rev_array(window, 5, 9, count, [this](int subscript, int row, di_window* in) {
            disp_text_sz(in, 0, row, 5, text(subscript), 5);
        });
    }
};

}  // namespace

// A placement of -1 puts the element on the last row, 0 in the middle and 1 on top. In the middle,
// the list still starts on the first row when there are too few elements before the current one,
// as with e0.
TEST_F(single_list, shows_a_page_around_an_element) {
    struct {
        int count, subscript, placement;
        const char* expected;
        int row;
    } const cases[] = {
        {3, 2, -1, "- - e0 e1 e2", 9}, {3, 0, 0, "e0 e1 e2 - -", 5},     {9, 4, 0, "e2 e3 e4 e5 e6", 7},
        {9, 7, 1, "e7 e8 - - -", 5},   {9, 99, -1, "e4 e5 e6 e7 e8", 9}, {0, 0, 0, "- - - - -", 5},
    };
    for (const auto& c : cases) {
        start(c.count);
        EXPECT_EQ(rev_disp_scr(c.subscript, c.placement),
                  std::clamp(c.subscript, 0, std::max(c.count - 1, 0)));
        EXPECT_EQ(rows(5, 9, 5), c.expected);
        EXPECT_EQ(rev_row(), c.row);
    }
}

TEST_F(single_list, moves_by_lines_and_pages_and_marks_the_row) {
    define_field(di_review_area, window, 0, 0, 5, 10, 5, 5);
    start(12);
    rev_disp_scr(0, 1);
    // Four steps reach row 9; the fifth scrolls by one row, so e5 is current on the last row and
    // e1 on top.
    for (int i = 0; i < 5; i++) rev_next_line();
    EXPECT_EQ(rows(5, 9, 5), "e1 e2 e3 e4 e5");
    EXPECT_EQ(rows(5, 9, 4, 1), "- - - - *");
    // With true the page turns so that the next element, e6, comes on top; with false the step is
    // a page of five, from 5 to 10 and then only to the last, 11.
    EXPECT_EQ(rev_next_scr(true), 6);
    EXPECT_EQ(rows(5, 9, 5), "e6 e7 e8 e9 e10");
    EXPECT_EQ(rows(5, 9, 4, 1), "* - - - -");
    EXPECT_EQ(rev_prev_line(), 5);
    EXPECT_EQ(rows(5, 9, 5), "e5 e6 e7 e8 e9");
    EXPECT_EQ(rev_next_scr(false), 10);
    EXPECT_EQ(rev_next_scr(false), 11);
    EXPECT_EQ(rows(5, 9, 5), "e11 - - - -");
    EXPECT_EQ(rev_next_line(), 11);
    EXPECT_EQ(line(23), "At end");
    EXPECT_EQ(rev_prev_scr(false), 6);
    EXPECT_EQ(rows(5, 9, 5), "e6 e7 e8 e9 e10");
}

TEST_F(single_list, follows_insertions_removals_and_clicks) {
    start(7);
    rev_disp_scr(1, 1);
    // Row 7 is the third row of the list, and with e1 on top it holds e3.
    x_mouse_row = 2 + 7;
    EXPECT_EQ(rev_mouse(), 3);
    elements.erase(elements.begin() + 3);
    EXPECT_EQ(rev_remove(), 3);
    EXPECT_EQ(rows(5, 9, 5), "e1 e2 e4 e5 e6");
    elements.push_back("new");
    // The new element is the last, 6, and the page scrolls up by one to make room for it.
    EXPECT_EQ(rev_insert(), 6);
    rev_refresh_line();
    EXPECT_EQ(rows(5, 9, 5), "e2 e4 e5 e6 new");
    elements.pop_back();
    EXPECT_EQ(rev_remove(), 5);
    EXPECT_EQ(rows(5, 9, 5), "e2 e4 e5 e6 -");

    start(1);
    rev_disp_scr(0, 1);
    elements.clear();
    EXPECT_EQ(rev_remove(), -1);
    EXPECT_EQ(rev_elements(), 0);
    x_mouse_row = 2 + 4;
    EXPECT_EQ(rev_mouse(), -1);
}

TEST_F(single_list, shows_its_elements_after_every_way_through_them) {
    define_field(di_review_area, window, 0, 0, 5, 10, 5, 5);
    // The counts lie around the page size of five: less than a page, exactly one, one more, and
    // several.
    for (int count : {1, 4, 5, 6, 13}) {
        start(count);
        rev_disp_scr(below(count), below(3) - 1);
        for (int step = 0; step < 80; step++) {
            const int at = rev_subscript(), last = rev_elements() - 1;
            x_mouse_row = 2 + 5 + below(5);
            // The clicked element lies as far from the current one as their rows do: with 4 on row
            // 7, a click on row 9 gives 6. A click on an empty row gives the nearest element.
            const int clicked = std::clamp(at + x_mouse_row - 2 - rev_row(), 0, last);
            const list_move moves[] = {
                {rev_next_line, std::min(at + 1, last)},
                {rev_prev_line, std::max(at - 1, 0)},
                {[] { return rev_next_scr(true); }, std::min(at + 1, last)},
                {[] { return rev_next_scr(false); }, std::min(at + 5, last)},
                {[] { return rev_prev_scr(true); }, std::max(at - 1, 0)},
                {[] { return rev_prev_scr(false); }, std::max(at - 5, 0)},
                {rev_mouse, clicked},
            };
            const int move = below(7);
            ASSERT_EQ(moves[move].go(), moves[move].result) << move << " from " << at << " of " << count;
            // The current element less its distance from row 5 is the one on top, which may be
            // negative.
            ASSERT_EQ(rows(5, 9, 5), page_from(rev_subscript() - (rev_row() - 5), 5, count)) << move;
            for (int row = 5; row <= 9; row++) ASSERT_EQ(lines[row + 2][4], row == rev_row() ? '*' : ' ');
        }
    }
}

namespace {

// Three rows and two columns make pages of six, filled downwards column by column. Each column is
// ten wide and starts at column 1 or 11.
class column_list : public lists {
  protected:
    void start(int count) {
        fill(count);
        start_mc_rev_array(window, 2, 1, 10, 3, 2, count,
                           [this](bool current, int subscript, int row, int col, di_window* in) {
                               disp_text_sz(in, 0, row, col, text(subscript) + (current ? "<" : ""), 9);
                           });
    }
    std::string page() const { return rows(2, 4, 1, 9) + " | " + rows(2, 4, 11, 9); }
};

}  // namespace

TEST_F(column_list, shows_pages_of_places) {
    struct {
        int count, page;
        bool last;
        const char* expected;
    } const cases[] = {
        {14, 0, false, "e0< e1 e2 | e3 e4 e5"},   {14, 7, false, "e12 e13< - | - - -"},
        {12, 9, false, "e6 e7 e8 | e9 e10 e11<"}, {4, 1, true, "e0< e1 e2 | e3 - -"},
        {14, 1, true, "e6 e7 e8 | e9 e10 e11<"},
    };
    for (const auto& c : cases) {
        start(c.count);
        mc_rev_disp_scr(c.page, c.last);
        EXPECT_EQ(page(), c.expected);
    }
    start(0);
    EXPECT_EQ(mc_rev_disp_scr(0, false), -1);
}

TEST_F(column_list, moves_between_places_and_pages) {
    start(14);
    mc_rev_disp_scr(0, false);
    // Right goes from 0 to 3 in the next column, then from the last column to the first place of
    // the next page, 6. Left from there goes to the last place of the page before, 5.
    EXPECT_EQ(mc_rev_right_line(), 3);
    EXPECT_EQ(mc_rev_right_line(), 6);
    EXPECT_EQ(mc_rev_left_line(), 5);
    EXPECT_EQ(mc_rev_next_line(), 6);
    EXPECT_EQ(mc_rev_prev_line(), 5);
    EXPECT_EQ(page(), "e0 e1 e2 | e3 e4 e5<");
    EXPECT_EQ(mc_rev_show_subscript(13), 13);
    EXPECT_EQ(mc_rev_next_line(), 13);
    EXPECT_EQ(line(23), "At end");
    x_mouse_row = 2 + 2;
    x_mouse_col = 1 + 9;  // the last cell of the first column
    EXPECT_EQ(mc_rev_mouse(), 12);
    EXPECT_EQ(page(), "e12< e13 - | - - -");
    x_mouse_row = 2 + 4;
    EXPECT_EQ(mc_rev_mouse(), -1);
}

TEST_F(column_list, follows_insertions_and_removals) {
    start(5);
    mc_rev_show_subscript(1);
    elements.insert(elements.begin() + 1, "new");
    EXPECT_EQ(mc_rev_insert(), 1);
    // The new place is drawn without its text, just with the mark, until `mc_rev_refresh_line`
    // writes it.
    EXPECT_EQ(page(), "e0 < e1 | e2 e3 e4");
    mc_rev_refresh_line(true);
    elements.erase(elements.begin() + 1);
    EXPECT_EQ(mc_rev_remove(), 1);
    EXPECT_EQ(page(), "e0 e1< e2 | e3 e4 -");
    mc_rev_show_subscript(4);
    elements.pop_back();
    EXPECT_EQ(mc_rev_remove(), 3);
    EXPECT_EQ(page(), "e0 e1 e2 | e3< - -");
}

TEST_F(column_list, shows_its_elements_after_every_way_through_them) {
    for (int count : {1, 3, 4, 6, 7, 14}) {
        start(count);
        mc_rev_disp_scr(0, false);
        for (int step = 0; step < 80; step++) {
            const int at = mc_rev_subscript(), last = count - 1, page_start = at / 6 * 6;
            x_mouse_row = 2 + 2 + below(3);
            x_mouse_col = 1 + below(20);
            // With 6 as the page's start, a click on screen row 5 and column 14 gives 6 + 1 * 3 +
            // 1 = 10. Beyond the last element the expected result is -1, not the nearest as in a
            // single list.
            const int clicked = page_start + (x_mouse_col - 1) / 10 * 3 + x_mouse_row - 4;
            // To the right, 4 of 14 leads to 6 and not to 7, as a page is entered at its first
            // place. To the left, 7 leads to 5, the last place of the page before.
            const list_move moves[] = {
                {mc_rev_next_line, std::min(at + 1, last)},
                {mc_rev_prev_line, std::max(at - 1, 0)},
                {mc_rev_right_line, at + 3 > last ? at : std::min(at + 3, page_start + 6)},
                {mc_rev_left_line, at < 3                ? at
                                   : at - 3 < page_start ? page_start - 1
                                                         : at - 3},
                {mc_rev_mouse, clicked > last ? -1 : clicked},
            };
            const int move = below(5);
            ASSERT_EQ(moves[move].go(), moves[move].result) << move << " from " << at << " of " << count;
            const int now = mc_rev_subscript(), first = now / 6 * 6;
            ASSERT_EQ(page(), page_from(first, 3, count, now) + " | " + page_from(first + 3, 3, count, now))
                << move;
        }
    }
}

namespace {

// Two panes side by side: the current element of `one` decides how many elements `many` has.
class pane_lists : public lists {
  protected:
    o2m_rev_pane one, many;
    o2m_rev_ctl review;
    // Collects the calls in order: - before and + after another master becomes current, and the
    // name of a pane that gains the focus.
    std::string events;

    void start(int masters, int element) {
        fill(50);
        one = {.top_row = 1,
               .col = 1,
               .rows = 4,
               .width = 8,
               .elements = masters,
               .line = drawn(),
               .focus = {},
               .select = {}};
        many = {.top_row = 1,
                .col = 20,
                .rows = 3,
                .width = 8,
                .row = 1,
                .elements = 3,
                .line = drawn(),
                .focus = {},
                .select = {}};
        one.select = [this](o2m_rev_pane&, int after) {
            events += after ? "+" : "-";
            // Masters 1, 2 and 3 have as many details, master 4 has none.
            if (after) many.elements = one.current % 4;
        };
        one.focus = [this](o2m_rev_pane&, int gained) { events += gained ? "one" : ""; };
        many.focus = [this](o2m_rev_pane&, int gained) { events += gained ? "many" : ""; };
        review.window = window;
        review.one = &one;
        review.many = &many;
        start_o2m_array(review, element);
        o2m_rev_refresh_scr();
        events.clear();
    }
    o2m_line_proc drawn() {
        return [this](bool current, int element, int row, int col, di_window* in) {
            disp_text_sz(in, 0, row, col, text(element) + (current ? "<" : ""), 8);
        };
    }
    std::string masters() const { return rows(1, 4, 1, 8); }
    std::string details() const { return rows(1, 3, 20, 8); }
};

}  // namespace

TEST_F(pane_lists, start_on_the_element_s_row_or_the_last) {
    start(30, 2);
    EXPECT_EQ(masters(), "e0 e1 e2< e3");
    start(30, 25);
    EXPECT_EQ(masters(), "e22 e23 e24 e25<");
}

TEST_F(pane_lists, reload_the_details_when_another_master_is_current) {
    start(10, 2);
    EXPECT_EQ(details(), "e0< e1 -");
    EXPECT_EQ(o2m_rev_next_line(o2m_focused), 3);
    EXPECT_EQ(events, "-+");
    EXPECT_EQ(details(), "e0< e1 e2");
    EXPECT_EQ(o2m_rev_next_line(o2m_one), 4);
    EXPECT_EQ(masters(), "e1 e2 e3 e4<");
    EXPECT_EQ(details(), "- - -");
    EXPECT_EQ(o2m_rev_right_line(), -1);  // nothing there to go to
    EXPECT_EQ(o2m_rev_current(), 0);
    EXPECT_EQ(o2m_rev_prev_line(o2m_one), 3);
    EXPECT_EQ(o2m_rev_right_line(), 0);
    // Three changes of the master gave three pairs of - and +; the last move to the right gave the
    // rest, and the one that found no details gave nothing.
    EXPECT_EQ(events, "-+-+-+many");
}

TEST_F(pane_lists, turn_pages) {
    start(25, 21);
    one.row = 2;  // e20 on top
    o2m_rev_refresh_scr();
    EXPECT_EQ(o2m_rev_next_scr(o2m_one, 1), 24);
    EXPECT_EQ(masters(), "e21 e22 e23 e24<");
    EXPECT_EQ(o2m_rev_next_scr(o2m_one, 0), -1);
    EXPECT_EQ(o2m_rev_prev_scr(o2m_one, 0), 20);
    EXPECT_EQ(masters(), "e20< e21 e22 e23");
    start(25, 5);
    EXPECT_EQ(o2m_rev_prev_scr(o2m_one, 1), 0);
    EXPECT_EQ(masters(), "e0< e1 e2 e3");
}

TEST_F(pane_lists, follow_removals_insertions_and_clicks) {
    start(6, 1);
    EXPECT_EQ(o2m_rev_right_line(), 0);
    EXPECT_EQ(o2m_rev_remove(o2m_many), 1);  // the only detail: the focus goes back to the master
    EXPECT_EQ(o2m_rev_current(), 0);
    EXPECT_EQ(o2m_rev_insert(o2m_many), -1);
    elements.erase(elements.begin() + 1);
    EXPECT_EQ(o2m_rev_remove(o2m_one), 1);
    EXPECT_EQ(masters(), "e0 e2< e3 e4");

    start(3, 1);
    x_mouse_row = 2 + 3;
    x_mouse_col = 3;
    EXPECT_EQ(o2m_rev_mouse(), 2);
    EXPECT_EQ(masters(), "e0 e1 e2< -");
    x_mouse_row = 2 + 4;
    EXPECT_EQ(o2m_rev_mouse(), -1);
    x_mouse_row = 2 + 2;
    x_mouse_col = 21;
    events.clear();
    EXPECT_EQ(o2m_rev_mouse(), 1);
    EXPECT_EQ(events, "many");
}

TEST_F(pane_lists, show_their_elements_after_every_way_through_them) {
    for (int count : {1, 3, 4, 5, 17}) {
        start(count, below(count));
        const auto load_details = [&] {
            // Up to five details for a pane of three rows, so that it has to scroll. Position and
            // row are reset, as the old ones may lie beyond the new count.
            many.elements = one.current % 6;
            many.current = 0;
            many.row = many.top_row;
        };
        one.select = [&](o2m_rev_pane&, int after) {
            if (after) load_details();
        };
        load_details();
        o2m_rev_refresh_scr();
        for (int step = 0; step < 100; step++) {
            o2m_rev_pane& pane = *review.focused;
            const int at = pane.current, last = pane.elements - 1;
            const bool in_details = &pane == &many;
            // A page down adds the pane's rows but stops at the last element: in four rows, 2 of
            // 17 leads to 6 and 15 to 16. From the last element it gives -1.
            const list_move moves[] = {
                {[] { return o2m_rev_next_line(o2m_focused); }, std::min(at + 1, last)},
                {[] { return o2m_rev_prev_line(o2m_focused); }, std::max(at - 1, 0)},
                {[] { return o2m_rev_next_scr(o2m_focused, 0); },
                 at == last ? -1 : std::min(at + std::min(pane.rows, last + 1), last)},
                {o2m_rev_right_line, many.elements ? many.current : -1},
                {o2m_rev_left_line, one.current},
            };
            const int move = below(5);
            ASSERT_EQ(moves[move].go(), moves[move].result) << move << " from " << at << " of " << last + 1;
            // Right gives the focus to the details if there are some, left to the master, and the
            // other moves leave it where it was.
            ASSERT_EQ(review.focused == &many, move == 3 ? many.elements > 0 : move != 4 && in_details);
            ASSERT_EQ(masters(), page_from(one.current - (one.row - 1), 4, count, one.current)) << move;
            ASSERT_EQ(details(), page_from(many.current - (many.row - 1), 3, many.elements, many.current))
                << move;
        }
    }
}
