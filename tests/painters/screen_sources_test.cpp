// The screen painter on all the sources that the project has: those of the sample and of the language tests.
#include "painter/common/text/items.h"
#include "painter/screen/reading/unit_fixture.h"
#include "painter/screen/rewriting/rewriter.h"
#include "tests/painters/project_sources.h"

namespace painter::screen {

using project_sources = unit_test;

// Picks the objects that can be moved there and back with an exact result: a position made of an
// expression, or one that the source doesn't give, has no plain number to count up and down.
static bool has_numbers_as_position(canvas_cell object) {
    const painter::text_position start = place_of(object);
    if (object.kind == confirm_object) return painted.sconf.has_position;
    if (object.kind == box_object) return !painted.sbox[object.number].of_window;
    const painter::outline text = painter::walk_text();
    // A statement can hold several items. Those that end at or before the object's start belong to
    // earlier objects, so the first one left is the object's own.
    for (const painter::item& item : painter::items_of(text, text.statement_at(start))) {
        if (item.span.end <= start) continue;
        return std::ranges::all_of(item.find(kw_at_sign)->values, [&](painter::text_span value) {
            return text.words_in(value).size() == 1 && text.words_in(value)[0].id == w_number;
        });
    }
    return false;
}

static bool shift(canvas_cell object, int by) {
    const auto moved = [by](position place) { return position{place.row + by, place.column + by}; };
    return rewrite([&] {
        // A box keeps its first corner and gets a new second one, so it changes size; any other
        // object is moved as a whole, by the same step in rows and columns.
        if (object.kind != box_object) return move_object(object, moved(object_position(object)));
        const pnt_box& box = painted.sbox[object.number];
        rep_box(place_of(object), curr_scr->on_canvas(box.first), moved(curr_scr->on_canvas(box.second)));
    });
}

// Returns how many objects it has moved.
static int move_everything_and_back(const std::string& text) {
    int moves = 0;
    // The loop goes over a copy, since each move rewrites the text and the list of painted objects
    // may be filled again meanwhile.
    for (const canvas_cell object : std::vector(painted.in_text_order)) {
        if (!has_numbers_as_position(object)) continue;
        const int step = object.kind == box_object ? -1 : 1;  // a box must stay on the canvas
        EXPECT_TRUE(shift(object, step));
        // A move that did nothing would also pass the check after the way back, so the text must
        // differ in between.
        EXPECT_NE(painter::atext.text(), text);
        EXPECT_TRUE(shift(object, -step));
        EXPECT_EQ(painter::atext.text(), text);
        ++moves;
    }
    return moves;
}

TEST_F(project_sources, open_without_errors_and_moves_can_be_taken_back) {
    int moves = 0;
    for (const painter::source_file& source : compiling_sources()) {
        SCOPED_TRACE(source.path);
        reports.clear();
        painter::collect_macros(source.path, false);
        script = {0};
        EXPECT_TRUE(init_parse(source.text)) << reports;
        script.clear();
        EXPECT_FALSE(sscr.empty());
        for (auto unit = sscr.begin(); unit != sscr.end(); ++unit) {
            SCOPED_TRACE(unit->name);
            // A unit reaches to the line where the next one starts, the last one to the end of the
            // source.
            const int end = std::next(unit) == sscr.end() ? painter::to_the_end : std::next(unit)->line;
            // The store is told the unit's first line, so that line numbers in it stay those of
            // the whole source.
            painter::atext =
                painter::line_store(painter::cut_range(source.text, unit->line, end)->text, unit->line);
            curr_scr = &*unit;
            EXPECT_EQ(errors_of_unit(), "");
            EXPECT_EQ(painter::parse_errors, 0);
            moves += move_everything_and_back(painter::atext.text());
        }
    }
    // Guards against a run that passes because no object was found fit to be moved.
    EXPECT_GT(moves, 0);
}

}  // namespace painter::screen
