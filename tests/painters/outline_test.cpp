// The walker beside the compiler: a statement can be put wherever the walker says that one starts or ends.
#include <filesystem>

#include "painter/common/source_file.h"
#include "painter/common/text/reader.h"
#include "painter/common/text/splicing.h"
#include "painter/common/text/walker.h"
#include "tests/painters/painter_fixture.h"

using namespace painter;

// From the end of the text, so that the places still to come stay where they are.
static void surround_statements(const outline& text) {
    std::map<text_position, bool, std::greater<>> places;  // true for the start of a word
    for (const statement& entry : text.statements) {
        if (entry.role != statement_role::statement || entry.unit == no_statement) continue;
        places[entry.span.start] = true;
        places.try_emplace(entry.span.end, false);
    }
    for (const auto& [place, is_start] : places)
        (is_start ? insert_lines_before : insert_lines_after)(place, "SET probe = 1\n");
}

TEST_F(painter_test, the_walker_agrees_with_the_compiler_on_every_source) {
    book.run("cp " examples_folder "/*.spl " examples_folder "/*.inc " project_folder
             "/tests/4gl/*.spl " project_folder "/tests/painters/rare_statements.spl .");
    use_language(painter_dialect, spl_classes);
    std::string names;
    for (const auto& entry : std::filesystem::directory_iterator(book.directory)) {
        const std::string source = read_source(entry.path())->text;
        if (entry.path().extension() != ".spl" || source.find("expect: ERROR") != source.npos) continue;
        SCOPED_TRACE(entry.path().filename());
        collect_macros(entry.path(), false);
        atext = line_store(source);
        const outline text = walk_text();
        EXPECT_NE(text.first_unit(), no_statement);
        for (int index = 0; index < text.size(); index++) {
            SCOPED_TRACE(atext.line(text[index].span.start.line));
            EXPECT_NE(text[index].role, statement_role::stray_end);
            EXPECT_TRUE(!text[index].opens_block || text.end_word(index) != no_statement);
        }
        surround_statements(text);
        book.write_file(entry.path().filename(), "FIELD probe PIC 9\n" + atext.text());
        names += ' ' + entry.path().stem().string();
    }
    EXPECT_EQ(
        book.run("for name in" + names + "; do zorcmp -ln $name 2>&1 | grep 'ERROR\\|FATAL'; done; true"),
        "");
}
