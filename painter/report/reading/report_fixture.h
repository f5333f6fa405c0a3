// For tests: a report in memory, on a display that is lines of text. There is no dictionary.
#pragma once

#include <string>

#include "language/compile_messages.h"
#include "lib/program_hooks.h"
#include "painter/common/text/directives.h"
#include "painter/common/text/reader.h"
#include "painter/report/canvas/canvas.h"
#include "painter/report/model/texts.h"
#include "painter/report/reading/parser.h"
#include "tests/support/test_screen.h"

namespace painter::report {

// The helpers share global state: `load` or `read_outline` sets it up, and the others look at the
// text loaded last.
struct report_test : test_screen {
    // Gathers the messages until `read_outline` or `errors_of_range` empties it.
    static inline std::string reports;

    void SetUp() override {
        test_screen::SetUp();
        hooks.texts = pnt_texts;
        err_print = [](std::string_view text) { reports += text; };
        // Undoes settings such as `mm` that an earlier test has made.
        session = {};
    }

    static source_state read_outline(const std::string& source, bool is_enquiry) {
        // Comes before `init_parse`, which reads by the chosen language.
        use_language(report_painter_dialect, is_enquiry ? report_classes : spl_classes);
        collect_structure_macros("test.spl");
        reports.clear();
        script.assign(3, 0);  // for the warnings
        const source_state state = init_parse(source);
        script.clear();
        return state;
    }

    // The statements of a procedure, or of an enquiry's command group.
    static void load(const std::string& statements, bool is_enquiry = false, int margin = 0) {
        // The outline makes these fields known; `atext` then gets only the statements and their
        // frame.
        const std::string fields = "field a pic x(5)  n pic 9(3)  m pic s9(3)v99  d type date\n";
        read_outline(is_enquiry ? "select x from y format is rpt\n" + fields : fields, is_enquiry);
        options.margin = margin;
        head = is_enquiry ? "detail\n" : "procedure main\n";
        tail = is_enquiry ? "" : "end-procedure\n";
        // Gives the heading the same line end as the statements.
        if (statements.ends_with("\r\n")) head.insert(head.size() - 1, "\r");
        atext = line_store(head + statements + (statements.ends_with('\n') ? "" : "\n") + tail);
        // Holds for faulty statements too, since a quiet parse fails only at a limit;
        // `errors_of_range` tells the errors.
        ASSERT_TRUE(parse(error_reports::none));
    }
    static std::string statements() {
        const std::string text = atext.text();
        // A line end that `load` has added stays in the result.
        return text.substr(head.size(), text.size() - head.size() - tail.size());
    }

    static std::string errors_of_range() {
        reports.clear();
        script.assign(3, 0);
        parse(error_reports::acknowledged);
        script.clear();
        return reports;
    }

    // The rows in use, with | between them and ~ for one of a skip.
    static std::string picture_of_canvas() {
        std::string rows;
        for (int row = 0; row < canvas_rows; ++row) {
            std::string cells;
            for (int column = 0; column < canvas_columns; ++column)
                append_letter(cells, letter_at(row, column) ? letter_at(row, column) : U' ');
            // A row without items that isn't empty belongs to a skip.
            rows += (items_on(row).empty() && !row_is_empty(row) ? "~" : trimmed(cells)) + '|';
        }
        // Unused rows at the end are dropped. With a margin they still hold its > mark, so this
        // and blanks are cut as well. An empty canvas gives an empty string, as npos + 1 is 0.
        return rows.substr(0, rows.find_last_not_of(options.margin > 0 ? "|> " : "|") + 1);
    }

  private:
    static inline std::string head, tail;
};

}  // namespace painter::report
