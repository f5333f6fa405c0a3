// The report painter on all the sources that the project has: those of the sample and of the language tests.
#include "painter/report/editing/rewriter.h"
#include "painter/report/reading/report_fixture.h"
#include "tests/painters/project_sources.h"

namespace painter::report {

using project_sources = report_test;

// Returns how many items it has moved.
static int move_everything_and_back() {
    // Kept to compare with: after each pair of moves the whole text must be the same again, letter
    // for letter.
    const std::string text = atext.text();
    int moves = 0;
    for (const canvas_cell object : all_items()) {
        // Items without COL among their words are passed over and not counted.
        if (!words_of(placed(object)).find(kw_col)) continue;
        const int column = placed(object).column;
        EXPECT_EQ(refusal_of([&] { rep_coord(object, column + 7); }), std::nullopt);
        // Without this check a move that did nothing would pass the comparison below as well.
        EXPECT_NE(atext.text(), text);
        EXPECT_EQ(refusal_of([&] { rep_coord(object, column); }), std::nullopt);
        EXPECT_EQ(atext.text(), text);
        ++moves;
    }
    return moves;
}

TEST_F(project_sources, open_without_errors_and_moves_can_be_taken_back) {
    std::vector<source_file> sources = compiling_sources();
    sources.push_back(read_source(examples_folder "/owed.enq").value());
    int moves = 0;
    for (const source_file& source : sources) {
        SCOPED_TRACE(source.path);
        EXPECT_EQ(read_outline(source.text, source.path.ends_with(".enq")), source_state::sound) << reports;
        EXPECT_FALSE(ssect.empty());
        for (auto section = ssect.begin(); section != ssect.end(); ++section) {
            SCOPED_TRACE(section->heading);
            // A section ends where the next one begins, and the last one runs to the end of the
            // file.
            const int end = section + 1 == ssect.end() ? to_the_end : section[1].line;
            // The store starts at the section's own line number, so its lines are numbered as in
            // the file.
            atext = line_store(cut_range(source.text, section->line, end)->text, section->line);
            EXPECT_EQ(errors_of_range(), "");
            moves += move_everything_and_back();
        }
    }
    // Guards against a run that finds hardly anything to move and therefore passes.
    EXPECT_GT(moves, 10);
}

}  // namespace painter::report
