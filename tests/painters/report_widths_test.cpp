// An item without a picture must be painted as wide as it is printed, or those behind it are misplaced.
#include <sstream>

#include "tests/painters/painter_fixture.h"

namespace {

// Each test prints a report with one row for each value and a bar behind it, then opens the same
// source in the report painter and compares the columns of the two bars. The values and fields
// declared here are shared; a test adds those that need its own kind of program.
struct report_widths : painter_test {
    // One row for each value, with a bar behind it.
    static std::string rows_of(const std::vector<std::string>& values) {
        // For the value "-m" the row is: print -m '|'.
        std::string rows;
        for (const std::string& value : values) rows += "print " + value + " '|'\n";
        // The closing literal has no bar of its own. It comes behind the rows, so its appearance
        // tells expect_bars that they can be read.
        return rows + "  'last'\n";
    }

    static void expect_bars(terminal& painter, const std::string& printed,
                            const std::vector<std::string>& values) {
        // Without this wait the screen could be read while it is still half painted.
        painter.wait_for("last");
        std::istringstream lines(printed);
        std::string line;
        // The index of a value is also its row on the canvas, so a value must take up exactly one
        // row. On the printed side, lines without a bar are skipped, which keeps headings and
        // blank lines from shifting the pairs.
        for (int row = 0; row < std::ssize(values); ++row) {
            while (std::getline(lines, line) && line.find('|') == line.npos) continue;
            EXPECT_EQ(painter.line(row).find('|'), line.find('|')) << values[row] << '\n' << line;
        }
    }

    // Names, constants, sums and functions, none with a print picture of its own.
    const std::vector<std::string> values = {"a",
                                             "(n)",
                                             "-m",
                                             "10:30",
                                             "-12.50",
                                             "zero",
                                             "space",
                                             "n / 7",
                                             "abs(n / 7) + m",
                                             "01-jan-2020",
                                             "concat(a, '-', upper-case(a))",
                                             "sub-string(a, 2, 4)",
                                             "justify(a, 12)",
                                             "zstr(n, 5, 2)",
                                             "format-pic(n, 'ZZ,ZZ9')"};
    const std::string fields = "field a pic x(5)  n pic 9(3)  m pic s9(3)v99  d type date\n";
};

}  // namespace

TEST_F(report_widths, in_a_program) {
    std::vector<std::string> all = values;
    // The condition compares with a text of 11 characters while both results have 2, so a width
    // taken from the longest text in the call would put the bar too far right.
    all.insert(all.end(), {"1-1-2020", "cash", "if-then-else(n in {1, 2}, m, 1)",
                           "if-then-else(a = 'long enough', 'ab', 'cd')"});
    book.compile("test", fields +
                             "field cash pic 9(3)v99 type money\n"
                             "procedure main\nset a = 'abcde' set n = 12 set d = today\n"
                             "report file 'printed' no-xml no-message\n" +
                             rows_of(all) + "end-procedure\n");
    // The run writes the file that is compared with the canvas below.
    book.run("zorspl -b test");
    terminal painter = start_report_painter("test.spl");
    expect_bars(painter, file("printed"), all);
}

TEST_F(report_widths, in_an_enquiry) {
    const std::string object =
        fields + "object one type indexed file 'one' record a n m d end-record key a unique\n";
    // The enquiry finds the object in the dictionary, while the program that fills it carries the
    // same text, so both agree on the record.
    define(object);
    book.compile("fill", object +
                             "procedure main open one create set a = 'abcde' set n = 12 set d = today\n"
                             "insert one end-procedure\n");
    std::vector<std::string> all = values;
    // The first three are names computed in the select below; the others are totals, which is why
    // the rows stand in the report footer.
    all.insert(all.end(), {"half", "twice", "one-more", "sum(m)", "avg(n)", "count(*)", "max(a)"});
    book.write_file("test.enq",
                    "select a n m d half = n / 2 twice = concat(a, a) one-more = n + 1 from one\n"
                    "format is rpt\nreport footer\n" +
                        rows_of(all));
    book.run("zorspl -b fill");
    // The printed side is read from this screen and not from a file, so the 22 rows have to fit on
    // it together.
    terminal report = start_tool("zorsql", {"test"}, {.rows = 30});
    report.wait_for("View or Spool?");
    press(report, "v", "last");
    terminal painter = start_report_painter("test.enq");
    expect_bars(painter, report.screen(), all);
}
