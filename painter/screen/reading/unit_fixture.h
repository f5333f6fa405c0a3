// For tests: a unit of a source in memory, on a display that is lines of text. There is no dictionary.
#pragma once

#include <string>

#include "language/compile_messages.h"
#include "lib/program_hooks.h"
#include "painter/common/text/reader.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/model/screen_texts.h"
#include "painter/screen/reading/parser.h"
#include "tests/support/test_screen.h"

namespace painter::screen {

struct unit_test : test_screen {
    static inline std::string reports;

    void SetUp() override {
        test_screen::SetUp();
        hooks.texts = screen_texts;
        err_print = [](std::string_view text) { reports += text; };
        painter::use_language(painter_dialect, spl_classes);
        full_win = di_get_std_win();
        attr_on = show_pic = length_on = second = false;
        clear_background();
    }

    // The source's first unit, with all of the source as its text. Errors are not shown.
    static void load(const std::string& source) {
        painter::collect_macros("test.spl", true);
        script = {0};  // for the warning about errors
        init_parse(source);
        script.clear();
        ASSERT_FALSE(sscr.empty());
        curr_scr = &sscr.front();
        painter::atext = painter::line_store(source);
        ASSERT_TRUE(parse(error_reports::none));
    }

    static std::string errors_of_unit() {
        reports.clear();
        script.assign(3, 0);
        parse(error_reports::acknowledged);
        script.clear();
        return reports;
    }

    // A letter for the kind in each cell.
    static std::string cells(int row) {
        std::string kinds;
        for (int column = 0; column < canvas_columns; ++column)
            kinds += " pobetfc"[cell_at(row - 1, column).kind];
        return trimmed(kinds);
    }
};

}  // namespace painter::screen
