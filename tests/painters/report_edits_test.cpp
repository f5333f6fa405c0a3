// Random edits of a layout. Each must leave the other rows alone, and the run time must print what the canvas
// shows in the end.
#include <random>

#include "painter/report/editing/literals.h"
#include "painter/report/editing/rows.h"
#include "painter/report/reading/report_fixture.h"
#include "tests/support/screen_program.h"

namespace painter::report {

using random_edits = report_test;
using page = std::vector<std::string>;

// The comparison covers these forty rows. Each layout ends with "skip to 41", so the run time
// prints rows 1 to 40, blank ones too, before the "." on the next row.
constexpr int rows_shown = 40;

// Reads the canvas cell by cell. A cell without a letter becomes a blank and blanks at the end of
// a row are cut, so a painted blank there and an empty cell compare as equal.
static page canvas_page() {
    page rows(rows_shown);
    for (int row = 0; row < rows_shown; ++row) {
        for (int column = 0; column < canvas_columns; ++column)
            append_letter(rows[row], letter_at(row, column) ? letter_at(row, column) : U' ');
        // On a blank row find_last_not_of gives npos, and npos + 1 wraps round to 0, so the whole
        // row is erased.
        rows[row].erase(rows[row].find_last_not_of(' ') + 1);
    }
    return rows;
}

// Where items overlap, the run time prints the newer one and the canvas shows the older.
static bool items_overlap() {
    // An item counts as overlapped when it is marked as overlaid, or when the run of cells found
    // at its place differs from its width.
    for (const canvas_cell object : all_items())
        if (const placed_item& at = placed(object);
            is_overlaid(object) || run_length(at.row, at.column) != at.width)
            return true;
    return false;
}

// Makes one edit. `expected` is the page before it, and becomes the page after it.
static void edit_somewhere(std::mt19937& random, page& expected) {
    // Rows 0 to 11, columns 0 to 23, one or two pieces, ten kinds of edit. The draws are made in
    // this order, so a seed gives the same edits again.
    const int row = random() % 12, column = random() % 24, count = 1 + random() % 2, choice = random() % 10;
    const std::vector<canvas_cell> items = items_on(row);
    const canvas_cell object = items.empty() ? canvas_cell{} : items[random() % items.size()];
    // A choice that needs an item or a filled row falls through when there is none. Choice 2 on a
    // row without items ends in put_char with the letter 'c'.
    if (choice == 0 && !row_is_empty(row)) {
        remline(row);
        expected.erase(expected.begin() + row);
    } else if (choice == 1 && !row_is_empty(row)) {
        const side where = column % 2 ? side::above : side::below;
        ins_line(row, where, count);
        // The comparison adds 1 for below: with row 3, below and count 2, the new blank rows are 4
        // and 5; above, they are 3 and 4.
        expected.insert(expected.begin() + row + (where == side::below), count, "");
    } else {
        if (choice < 4 && object)
            delete_item(object);
        else if (choice == 4 && object)
            put_swap(object, items.front());
        else if (choice == 5 && object)
            rep_attr(object, count == 1 ? attr_underline : 0), rep_coord(object, column);
        else if (choice == 6)
            rep_cols(row, column, count == 1 ? 1 : -1);
        else
            put_char(row, column, std::string(1, static_cast<char>('a' + choice)), count);
        // The edited row is taken from the canvas itself, so the comparison after this edit tests
        // the other rows. Whether the edited row is right is settled by the print at the end.
        expected[row] = canvas_page()[row];
    }
    // A removed line leaves 39 rows and inserted ones make 41 or 42, while canvas_page() gives
    // forty.
    expected.resize(rows_shown);
    // This makes the edit a refused one, which the test skips. The page may be half changed by
    // then, but the test builds it anew for each step.
    if (items_overlap()) give_up();
}

TEST_F(random_edits, keep_the_other_rows_and_print_as_painted) {
    std::string calls, procedures, painted_pages;
    int made = 0;
    for (int seed = 0; seed < 12; ++seed) {
        std::mt19937 random(seed);
        load(
            "  PRINT 'ab', 'c' IN COL 9 NO NEW-LINE // open\n  print 3'-' skip 2 print 'd' no-new-line 'e' "
            "italic\n"
            "  skip\n  print 'f' col 12 no-new-line SKIP 2 /* down */ skip to 9 print 'g'\n  'h' col 7\n");
        for (int step = 0; step < 40; ++step) {
            const std::string before = statements();
            page expected = canvas_page();
            if (refusal_of([&] { edit_somewhere(random, expected); })) continue;
            ++made;
            ASSERT_EQ(canvas_page(), expected) << before << "became\n" << statements();
        }
        // The names run from layout0 to layout11. The two patterns of cat below put the one-digit
        // names first, which is the order of painted_pages; a single layout* would put layout10
        // before layout2.
        const std::string name = "layout" + std::to_string(seed);
        calls += "report file '" + name + "' no-xml no-message width 180 do " + name +
                 " skip to 41 print '.' report finished\n";
        procedures += "procedure " + name + '\n' + statements() + "end-procedure\n";
        for (const std::string& row : canvas_page()) painted_pages += row + '\n';
        painted_pages += ".\n";
    }
    // Of 480 tries more than 100 must have been accepted, or the comparisons above would have
    // shown little.
    EXPECT_GT(made, 100);
    const screen_program book("procedure main\n" + calls + "end-procedure\n" + procedures);
    EXPECT_EQ(book.run("zorspl -b main && cat layout? layout??"), painted_pages) << procedures;
}

}  // namespace painter::report
