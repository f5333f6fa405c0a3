// Heads, pages and patterns, on whole files and on damaged ones.
#include <sys/stat.h>

#include <random>
#include <set>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "printmgr/output/conversion.h"
#include "printmgr/reports/report_list.h"
#include "printmgr/texts.h"
#include "tests/support/installation_fixture.h"

namespace {

struct reports : installation {
    const std::string started_in = current_directory();

    void SetUp() override {
        installation::SetUp();
        hooks.texts = print_manager_texts;
        _batched = 1;
        ASSERT_TRUE(enter_report_directory(directory));
    }
    void TearDown() override {
        _batched = 0;
        // The working directory belongs to the whole process, so the tests that follow would
        // inherit it.
        std::filesystem::current_path(started_in);
        installation::TearDown();
    }
    report_file with(const std::string& name, const std::string& content) {
        write_file(name, content);
        return report_file(name);
    }
    // Gives each line as its level, its text and a bar, or "none" for a page that isn't there. The
    // first line of the next page is read too, to find the end; the goto_page at the start of each
    // call makes up for that.
    static std::string page_of(report_file& report, int page) {
        std::string text = report.goto_page(page) ? "" : "none";
        report_line line;
        while (text != "none" && report.get_next_line(line) && (text.empty() || !line.starts_page))
            text += std::to_string(line.level) + re_format(line.coded) + '|';
        return text;
    }
};

}  // namespace

// The results are state, title, length, width, pages, form, names and the kind of ending. The huge
// length is cut to 32767. In the last case the second line leaves ",3" over, so it is no head,
// though its numbers are still taken.
TEST_F(reports, a_head_may_end_early) {
    const std::pair<const char*, const char*> cases[] = {
        {"bStock\r\n66,132\r\n12\r\nINV\r\nann \r\n\fx", "2 Stock 66 132 12 INV [ann ] ff"},
        {"YStock\n66\n3\n  \n\fx", "0 Stock 66 0 3 <none> [] ff"},
        {"PStock\n,80\fx", "1 Stock 0 80 0 <none> [] ff"},
        {" Stock\n99999999999,80\n1\n\n\nx", "0 Stock 32767 80 1 <none> [] "},
        {"SStock", "3 Stock 0 0 0 <none> [] cut"},
        {"TALVEN\n\nLog : 5\n", "0 ALVEN 0 0 0 <none> [] cut"},
        {"a,b\n1,2,3\n4,5,6\n", "0 ,b 1 2 4 <none> [] cut"}};
    for (const auto& [content, read] : cases) {
        const report_facts head = with("#P1", content).facts;
        EXPECT_EQ(phrase(static_cast<int>(head.state), head.title(), head.length, head.width, head.pages,
                         head.form, '[' + head.user_access + ']',
                         !head.has_head        ? "cut"
                         : head.has_form_feeds ? "ff"
                                               : ""),
                  read);
    }
    const std::string titled =
        "<report_info><title>&#220;ber &#321;&#243;d&#378;</title><form_type>&#220;</form_type>";
    // Characters are single bytes here: Ü and ó have one, while Ł and ź become question marks.
    EXPECT_EQ(with("2.xml", titled).facts.title() + with("2.xml", titled).facts.form,
              "\xDC"
              "ber ?\xF3"
              "d?\xDC");
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    EXPECT_EQ(with("2.xml", titled).facts.title() + with("2.xml", titled).facts.form, "Über ŁódźÜ");
    // Capitals in the file ending and a small y are accepted, and &x stays as it is. The width
    // stands behind the closing tag and isn't read, so it is 0.
    const report_facts xml =
        with("1.XmL", "<report_info><printed>y</printed>\n<title>&lt;b&gt; &x</title></report_info><width>5")
            .facts;
    EXPECT_EQ(phrase(static_cast<int>(xml.state), xml.title(), xml.width), "1 <b> &x 0");
}

TEST_F(reports, pages_are_found_in_any_order_with_their_levels) {
    // The form feed after \3 belongs to that code, so c and d make one line of page 2. The \4
    // before the next form feed has no digit and is dropped, so page 3 keeps level 2.
    report_file report = with("#P1",
                              " T\n66,80\n\fa\n\4"
                              "2b\fc\3\fd\n\4\f" +
                                  std::string(5000, 'e') +
                                  "\n\f\4"
                                  "3f");
    // Asking for page 4 first makes the search note all the starts, and the later calls go back to
    // them.
    EXPECT_EQ(page_of(report, 4), "3f|");
    EXPECT_EQ(page_of(report, 2), "2c+d|");
    EXPECT_EQ(page_of(report, 5), "none");
    EXPECT_EQ(page_of(report, 0), "1a|2b|");
    EXPECT_EQ(page_of(report, 3), '2' + std::string(5000, 'e') + '|');
}

TEST_F(reports, a_pattern_fits_whole_names_of_reports) {
    for (const char* name :
         {"12.xml", "112.xml", "12.xsl", "13.XML", "#P12", "#P12.gate", "#P123", "x#P12", "[~1].xml"})
        write_file(name, "");
    // A pipe without a writer can hold up a plain open or read for ever, and the listing opens
    // what it finds. The test ends only if it gets past this one.
    mkfifo("#P9", 0666);
    const std::pair<const char*, const char*> cases[] = {
        {"12", "12.xml "},
        {"1?", "12.xml "},
        {"#P12", "#P12 "},
        {"#P", "#P12 #P123 #P9 "},
        {"*2.xml", "112.xml 12.xml "},
        {"13*", "13.XML "},
        {"[~1]", "[~1].xml "},
        {"../*", ""},
        {"", "#P12 #P123 #P9 112.xml 12.xml 13.XML [~1].xml "}};
    for (const auto& [pattern, expected] : cases) {
        // A set, because the list goes by time first, and these files are made at nearly the same
        // moment.
        std::set<std::string> names;
        for (const auto& entry : create_report_list(search_pattern(pattern), "").entries)
            names.insert(entry->facts.name);
        std::string found;
        for (const std::string& name : names) found += name + ' ';
        EXPECT_EQ(found, expected) << pattern;
    }
}

TEST_F(reports, a_listed_report_is_opened_as_it_has_become) {
    write_file("#P1", " Stock\n66,80\n1\n");
    const report_list list = create_report_list(search_pattern(""), "");
    write_file("#P1", "PPaid\n66,80\n1\n");
    report_list_entry& entry = *list.entries.at(0);
    // Options of 0 ask for no comparison of identities, so whatever has the name is accepted.
    EXPECT_TRUE(open_entry(entry, 0));
    EXPECT_EQ(entry.facts.title() + std::to_string(static_cast<int>(entry.facts.state)), "Paid1");
    std::filesystem::remove("#P1");
    EXPECT_FALSE(open_entry(entry, 0));
    // A failed opening leaves the facts of the last good one.
    EXPECT_EQ(entry.facts.title(), "Paid");
}

TEST(report_owners, a_name_that_a_server_has_cut_fits_its_whole_one) {
    EXPECT_FALSE(file_status{.owner = "frederic"}.belongs_to("frederick"));
    // Only the first 14 characters of the user's name are compared, as many as the server has
    // told.
    EXPECT_TRUE((file_status{.owner = "administration", .owner_cut = true}.belongs_to("administration2")));
}

// Reading page by page, backwards, gives what reading straight through gives.
TEST_F(reports, a_damaged_file_is_listed_viewed_and_converted) {
    // The fixed seed makes a failing round come again in the next run.
    std::mt19937 random(20);
    std::string text = " Stock\n66,80\n3\nINV\n" + std::string(80, ' ') + '\n';
    for (int line = 0; line < 300; ++line)
        text += line % 40 ? "\1\x81"
                            "bold\1\x80 \x85\x1a \4"
                            "2 \3\n\x81\xe9\n"
                          : "\f";
    const std::string xml =
        "<report_info>\n<printed>N</printed><title>a &amp; "
        "b</title>\n<page_count>3</page_count></report_info>";
    for (int round = 0; round < 300; ++round) {
        std::string damaged = round % 4 ? text : xml;
        // Changes with an even number fall into the first 60 bytes, to hit the head. About half of
        // the new bytes are below 14, which takes in line ends, form feeds and the codes \1 to \4.
        for (int change = random() % 40; change > 0; --change)
            damaged[random() % (change % 2 ? damaged.size() : 60)] =
                static_cast<char>(random() % 2 ? random() : random() % 14);
        if (round % 3 == 0) damaged.resize(random() % damaged.size());
        report_file report = with(round % 4 ? "#P1" : "1.xml", damaged);
        ASSERT_GT(create_report_list("?*", "").size(), 0);
        if (report.facts.is_xml || !report.facts.has_head) continue;
        std::string straight, by_pages, html;
        for (report_line line; report.get_next_line(line);)
            straight += std::to_string(line.level) + re_format(line.coded) + '|';
        // The straight reading has noted all page starts. Going back through them tries each noted
        // offset and level, and each page is put in front of those behind it.
        for (int page = report.pages_seen(); page > 0; --page) by_pages.insert(0, page_of(report, page));
        ASSERT_EQ(by_pages, straight) << round;
        ASSERT_TRUE(convert_report(report, converted_form::html, page_breaks::nothing, html));
    }
}
