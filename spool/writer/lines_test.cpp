/*
 * Checks text reports by reading back what they leave on disk: coded lines, the head, plain files,
 * names and rights, what remains after a full disk, and the recorded form types. The fixture's
 * open() starts a report in plain text mode, the tests fill lines with place() or print(), and
 * body() finishes the report and returns what follows the head. Two tests feed the bytes to a
 * decoder instead of comparing codes, so they hold for whatever coding the writer and the reader
 * share.
 */
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <filesystem>
#include <random>

#include "dbaccess/remote/server_link.h"
#include "lib/file_rights.h"
#include "lib/scoped_value.h"
#include "lib/site/processes.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "spool/form_types.h"
#include "tests/support/plain_line.h"
#include "tests/support/report_fixture.h"

using namespace std::string_literals;

namespace {

struct text_report : report_fixture {
    void open(int width = 200) {
        report.flags |= sf_plain_text;
        report.width = width;
        ASSERT_EQ(spool(report, "t"), 0);
    }
    std::string body() {
        // The report must be finished first, as its last lines may still be in the buffer. The
        // head ends in a form feed, which parts it from the lines.
        EXPECT_EQ(fin_sf(report), 0);
        return behind("\f");
    }
};

}  // namespace

// Each case gives a margin, a text for column 0 and the bytes expected. Counts stand before what
// they repeat, 0x03 before a control byte, and box characters under attr_line_drawing stand bare.
// The blank after the bold "a" is kept because of its attributes.
TEST_F(text_report, codes_runs_and_special_bytes) {
    const struct {
        int margin;
        std::string text;
        report_attr attributes;
        std::string coded;
    } cases[] = {
        {5, "", 0, "\x85 "},
        {2, " a", 0, "\x83 a"},
        {0, std::string(130, '='), 0, "\xFF=\x83="},
        {0, "\xE9x\a-\a\a\a", 0, "\x81\xE9x\x03\a-\x83\x03\a"},
        {0, "a ", attr_bold | 3,
         "\x02\x43\x01\x82"
         "a \x02\x40\x01\x80"},
        {0, "\x10\x1C\x1C", attr_line_drawing, "\x01\xC0\x10\x1C\x1C\x01\x80"},
    };
    for (const auto& test : cases) {
        report.path.clear();
        report.margin = test.margin;
        open();
        place(0, test.text, test.attributes);
        end_line();
        EXPECT_EQ(body(), test.coded + '\n');
    }
}

TEST_F(text_report, lies_on_this_machine_where_the_data_is_on_another) {
    const scoped_value<std::int16_t> on_a_server(use_network, 1);
    const scoped_value<std::string> data(_zor_cwd, "/srv/firm/data");
    const char* const given = getenv("REPORTDIR");
    // A copy, since unsetenv may take away the text that getenv points to.
    const std::string before = given ? given : "";
    unsetenv("REPORTDIR");
    EXPECT_TRUE(report_directory().starts_with(current_directory())) << report_directory();
    if (given) setenv("REPORTDIR", before.c_str(), 1);
}

TEST_F(text_report, where_no_number_is_left_the_message_names_who_has_taken_them) {
    // Empty files take all the four-digit numbers from #P0000 to #P9999; each is closed as soon as
    // it is made.
    for (int number = 0; number < 10000; ++number) std::ofstream(directory + text_format("/#P%04d", number));
    testing::internal::CaptureStdout();
    report.flags |= sf_plain_text | sf_short_number;
    EXPECT_EQ(spool(report, "t"), -1);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "*** Too many reports in directory (" + login_name(geteuid()) + " has 10001 files there)\n");
}

TEST_F(text_report, a_letter_of_several_bytes_takes_one_column) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    open();
    // Four letters in seven bytes take columns 0 to 3, so three blanks stand before the 5 in
    // column 7. Counted in bytes, there would be none.
    place(0, "\xC5\x81\xC3\xB3\x64\xC5\xBA");
    place(7, "5");
    end_line();
    EXPECT_EQ(plain_line(body()), "\xC5\x81\xC3\xB3\x64\xC5\xBA   5");
}

TEST_F(text_report, half_a_covered_letter_gives_way_to_a_blank) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    open();
    place(0, "\u65E5\u672C\u65E5");
    // Covers the second half of the letter in columns 2 and 3 and the first half of the one in 4
    // and 5, so columns 2 and 5 must turn blank.
    place(3, "xy");
    place(7, "5");
    end_line();
    EXPECT_EQ(plain_line(body()), "\u65E5 xy  5");
}

TEST_F(text_report, any_line_is_decoded_as_it_was_printed) {
    using cell = std::pair<char, report_attr>;
    std::mt19937 random(1);
    std::vector<cell> printed, decoded;
    open(300);
    for (int line = 0; line < 300; ++line) {
        for (int column = 0; column < 299;) {
            // One draw in twenty asks for a run of 140, more than the 127 that one count can hold.
            const int count = std::min<int>(299 - column, random() % 20 ? 1 + random() % 3 : 140);
            auto attributes = static_cast<report_attr>(random() % 2 ? random() & 0x7FF : 0);
            char c = static_cast<char>(random());
            // A line feed or form feed isn't coded but ends the line, which would upset the
            // columns.
            if (c == '\n' || c == '\f' || c == '\r') c = 0;
            place(column, std::string(count, c), attributes);
            printed.insert(printed.end(), count, {c, attributes});
            column += count;
        }
        // This letter keeps used_columns from cutting off random blanks at the line's end, which
        // `printed` holds.
        place(299, "$");
        printed.insert(printed.end(), {{'$', 0}, {'\n', 0}});
        end_line();
    }
    line_decoder decoder;
    report_attr now = 0;
    for (const char byte : body()) {
        const auto item = decoder.take(byte);
        if (!item) continue;
        if (item->kind == line_item::attributes)
            now = (now & attr_font) | item->value;
        else if (item->kind == line_item::font)
            now = item->value;
        else
            decoded.insert(decoded.end(), item->count, {static_cast<char>(item->value), now});
    }
    EXPECT_TRUE(decoded == printed);
    // The literal is split because the 3 would join the hex number before it. 0x04 and 0x01 print
    // nothing, nor do the bytes after them; 0x83 0x1C gives three '-', and 0x82 0x03 0x19 gives
    // two '|'.
    EXPECT_EQ(plain_line("\f\x04"
                         "3\x01\x82\x83\x1C\x81\xE9\x82\x03\x19\x10\r\n"),
              "---\xE9||+");
}

TEST_F(text_report, head_keeps_its_lines_and_counts_no_empty_pages) {
    report.flags = sf_plain_text;
    report.length = 4;
    report.form_type = "a\n4";
    ASSERT_EQ(spool(report, "two\nlines"), 0);
    EXPECT_EQ(report.depth, 4);
    EXPECT_EQ(contents(report.path)[0], 'S');
    page_sf(report);
    // The loop ends 39,999 pages, and the one then begun makes 40,000. The calls of page_sf before
    // and after the loop meet a fresh page and count nothing.
    for (int page = 1; page < 40000; ++page) {
        skip_sf(report, 1);
        page_sf(report);
    }
    page_sf(report);
    _batched = 0;
    fin_sf(report);
    // The 35 bytes reach three blanks into the access list. Line ends in the title and form type
    // have become blanks.
    EXPECT_EQ(contents(report.path).substr(0, 35), " two lines\n4,132\n0000040000\na 4\n   ");
}

TEST_F(text_report, plain_file_has_no_codes_and_goes_on_from_another_directory) {
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(directory);
    report.flags = sf_to_file;
    report.path = "out";
    open();
    place(0, "\x10\x1C\x19\x1B\0aaa"s, attr_bold);
    end_line();
    EXPECT_EQ(contents("out"), "+-|* aaa\n");
    set_aside_sf(report);
    std::ofstream("out", std::ios::app) << "from an editor\n";
    std::filesystem::current_path(before);
    // The name was relative to the other directory; the report must still find that file and go on
    // behind the line added meanwhile.
    ASSERT_EQ(spool(report, {}), 0);
    print("more");
    fin_sf(report);
    EXPECT_EQ(contents(directory + "/out"), "+-|* aaa\nfrom an editor\nmore\n");
}

TEST_F(text_report, goes_on_in_no_other_file_that_has_its_name) {
    report.flags = sf_to_file;
    report.path = directory + "/out";
    open();
    set_aside_sf(report);
    std::filesystem::remove(report.path);  // its number is free for the next file, if nobody holds it
    write_file("out", "his");
    EXPECT_EQ(spool(report, {}), -1);
    EXPECT_EQ(errno, ESTALE);
    EXPECT_EQ(fin_sf(report), -1);
    EXPECT_EQ(contents(report.path), "his");
}

// A colleague can put one of his in the place of the file by which an enquiry has taken a number.
TEST_F(text_report, private_records_go_into_no_file_that_others_can_read) {
    const std::string path = directory + "/#P0001";
    const narrower_mask mask(0600);
    const file_descriptor his(path, O_RDWR | O_CREAT);
    // The process's mask doesn't narrow fchmod, so others can read this file whatever the mask
    // says.
    ASSERT_EQ(fchmod(his.get(), 0666), 0);
    report.path = path;
    open();
    print("carl earns 4711");
    fin_sf(report);
    struct stat status {};
    // The sum is 0 when fstat succeeds and the file he holds open is still empty; the name now
    // leads to another one.
    EXPECT_EQ(fstat(his.get(), &status) + static_cast<int>(status.st_size), 0);
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    EXPECT_GT(status.st_size, 0);
}

TEST_F(text_report, stays_failed_and_unfinished_after_a_full_disk) {
    open();
    rlimit usual{};
    getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit is lowered, so it can be raised again. With SIGXFSZ ignored, a write
    // beyond it fails with EFBIG instead of ending the process.
    const rlimit small{120, usual.rlim_max};
    std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    print("more than the twenty bytes for which there is room");
    const int result = page_sf(report);
    // The usual limit is back before the checks, so the later failures come from the error that
    // the report remembers.
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_EQ(result, -1);
    EXPECT_EQ(print("would stand behind a gap"), -1);
    EXPECT_EQ(fin_sf(report), -1);
    EXPECT_EQ(errno, EFBIG);
    EXPECT_EQ(contents(report.path).size(), 120u);
    EXPECT_EQ(contents(report.path)[0], 'S');
}

TEST_F(text_report, only_listed_printers_are_allowed) {
    setenv("ZORPRINTERS", "laser:Line1, x", 1);
    for (const auto& [name, allowed] :
         {std::pair{"LINE1", true}, {"x", true}, {"line", false}, {"", false}}) {
        report.path = name;
        EXPECT_EQ(allowed_printer(report), allowed) << name;
    }
    unsetenv("ZORPRINTERS");
}

TEST_F(text_report, form_types_are_kept_for_each_printer) {
    EXPECT_EQ(read_form_type("lp").status, form_type_status::no_file);
    EXPECT_FALSE(read_form_type("lp", true).form_type);
    write_form_type("lp", "invoices");
    write_form_type("lp2", std::string(60, 'x'));
    write_form_type("lp", "a4");
    EXPECT_EQ(read_form_type("lp").form_type, "a4");
    EXPECT_EQ(read_form_type("lp2").form_type, recorded_form_type(std::string(60, 'x')));
    // Two records of 80 bytes: the second text for lp has replaced the first.
    EXPECT_EQ(contents(form_types_path()).size(), 160u);

    // Anybody may write to the file, and make it endless.
    std::filesystem::resize_file(form_types_path(), std::uintmax_t{1} << 40);
    EXPECT_FALSE(read_form_type("lp3").form_type);
    write_form_type("lp3", "labels");
    EXPECT_EQ(read_form_type("lp3").form_type, "labels");
    EXPECT_EQ(read_form_type("lp").form_type, "a4");
}
