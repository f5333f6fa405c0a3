// What the compiler shows when a source is done.
#include <algorithm>
#include <cstdio>

#include "compiler/compiler.h"
#include "compiler/driver.h"
#include "language/compile_messages.h"
#include "language/scanner.h"
#include "lib/new_file.h"
#include "lib/text.h"

// Tells the user how a source has ended, from the counters and flags that its compilation has
// left. In line mode show_result prints one line on standard output, while show_summary sends a
// table of counts and sizes through show_report. Both take the wording for a source without errors
// from success. At one debug level the summary also writes a file of operation counts.
static const char* success() {
    return cmp_options.test_compile ? "No errors found - test compile only" : "No errors found";
}

void show_result() {
    if (errflg != 0)
        std::printf("\n*** Errors found = %d", error_cnt);
    else if (!no_informational)
        std::printf("\n%s", success());
    // The text starts with a newline and ends without one, so a line-buffered terminal would hold
    // it back.
    std::fflush(stdout);
}

static void write_statistics() {
    std::string counts;
    for (std::size_t code = 0; code < opcnt.size(); code++)
        if (opcnt[code] > 0) counts += text_format("op=%zu, cnt=%u\n", code, opcnt[code]);
    if (!write_named_output("zorcmp.out", counts)) show_report("Count not create zorcmp.out");
}

void show_summary(int seconds) {
    auto line = [](const std::string& text) { show_report("    " + text); };
    // A source done within the same second gives 0, by which the rate below would divide.
    seconds = std::max(seconds, 1);
    line("COMPILATION SUMMARY");
    line(errflg != 0 ? text_format("Errors found = %d", error_cnt) : success());
    // A zero link in the header means that there is no initial screen, and the line is left out.
    if (const code_link main = get_code(0, op_header::h_main))
        line(text_format("Initial screen = \"%s\"",
                         std::string(code_text(get_code(main, screen_rec::s_name))).c_str()));
    line(text_format("Elapsed time = %d seconds", seconds));
    // Counted in tenths to keep one decimal in whole numbers: 500 lines in 7 seconds give 300000 /
    // 7 = 42857, shown as 4285.7.
    const long tenths = line_cnt * 600L / seconds;
    line(text_format("Average lines processed per minute = %ld.%ld", tenths / 10, tenths % 10));
    std::string version = text_format("Operations table version = 6.%d", opt_version);
    if (opt_version != oldest_table_version)
        version += text_format(" (base version = 6.%d)", oldest_table_version);
    line(version);
    line("TOTAL:");
    line(text_format("Fields = %u", get_code(0, op_header::h_nfields)));
    line(text_format("Objects = %u", get_code(0, op_header::h_nobjects)));
    line(text_format("Screens = %u", get_code(0, op_header::h_nscreens)));
    line(text_format("Source Lines = %d", line_cnt));
    line(text_format("Source Words = %d", word_cnt));
    if (errflg != 0) return;
    line("SIZES:");
    line(text_format("Operations Table = %u", opsize));
    line(text_format("Data = %u", get_code(0, op_header::h_dlength)));
    if (cmp_options.cmp_debug_level == 99) write_statistics();
}
