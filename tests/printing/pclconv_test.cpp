// pclconv's pages as Ghostscript draws them.
#include "tests/printing/site.h"

namespace {

// Turns pclconv's output into plain text that a test can compare. drawn() converts the report and
// has Ghostscript run the pages under redefined operators that print what they are asked to draw.
// watch.ps has to come before report.ps, or the ordinary operators would draw the pages. Places
// are in whole points from the paper's lower left corner.
struct pclconv : site {
    // Every text with its font and its place on the paper, each line that is drawn, and "page" for each page.
    std::string drawn(const std::string& report, const std::string& options = "") const {
        write_file("report", report);
        // place sends a point through the current matrix and back through the default one, so the
        // numbers don't depend on how a page has turned its coordinates. show still calls the real
        // operator, which moves the current point on.
        write_file("watch.ps", R"(
            /tell { 40 string cvs print ( ) print } def
            /place { transform matrix defaultmatrix itransform exch round cvi tell round cvi tell } def
            /show { currentpoint place currentfont /FontName get tell dup print (\n) print
                    systemdict /show get exec } def
            /stroke { (line ) print { place } { place } {} {} pathforall (\n) print newpath } def
            /showpage { (page\n) print systemdict /showpage get exec } def)");
        return run(
            "pclconv " + options +
            " report > report.ps && gs -q -dBATCH -dNOPAUSE -r72 -sDEVICE=nullpage watch.ps report.ps");
    }
};

}  // namespace

TEST_F(pclconv, texts_are_where_the_moves_put_them) {
    // At ten characters to the inch a column is 7.2 points. After abcde the place is 18 + 36, and
    // +5C adds 36 more, so f is at 90; 5C without a sign counts from the left edge, 18 + 36 = 54.
    const std::pair<std::string, std::string> cases[] = {
        {"", "page\n"},
        {"a(\\)\r\nb\fc\f", "18 792 Courier a(\\)\n18 780 Courier b\npage\n18 792 Courier c\npage\n"},
        {"abcde\33&a+5Cf\33&a5Cg\33&a-72h120Vh",
         "18 792 Courier abcde\n90 792 Courier f\n54 792 Courier g\n54 780 Courier h\npage\n"},
        {"\33&l8d2e0E\33&a10L\33(s14.4H\na\0339\33&a+1R\rb", "68 768 Courier a\n18 759 Courier b\npage\n"},
        {"\33&a63Ra\nb\nc", "18 36 Courier a\n18 24 Courier b\npage\n18 792 Courier c\npage\n"},
        {"\33E\33(8U\33)s3B\33(s3b1s4Ta\33(s5t0b0Sb",
         "18 792 Helvetica-BoldOblique a\n25 792 Times-Roman b\npage\n"},
        // Landscape: lines run up the paper, and the first is at its left edge.
        {"\33&l1Oa\nb\fc", "30 36 Courier a\n42 36 Courier b\npage\n30 36 Courier c\npage\n"},
        {"\33&l1Oa\33&l2A\nb\f\33&l0Oc", "30 36 Courier a\n42 36 Courier b\npage\n18 744 Courier c\npage\n"},
        {"a\33&dDbcdef\33&d@\33&dDg",
         "18 792 Courier a\n25 792 Courier bcdef\nline 25 791 61 791 \n61 792 Courier g\nline 61 791 68 791 "
         "\npage\n"},
        {"a\33&dD", "18 792 Courier a\npage\n"},
        // Compressed print, of which 132 columns fit on the paper.
        {"\33&k2S\33&dD" + std::string(132, 'a') + "\33&d@\33(s10H\33&dDb",
         "18 792 Courier " + std::string(132, 'a') +
             "\nline 18 791 588 791 \n588 792 Courier b\nline 588 791 595 791 \npage\n"},
    };
    for (const auto& [report, pages] : cases)
        EXPECT_EQ(drawn(report), pages) << testing::PrintToString(report);
}

TEST_F(pclconv, letters_are_those_of_the_data) {
    for (const auto& [mode, report] :
         {std::pair("S", "K\xf6ln-\x80"), {"M", "Łódź-Köln-€-\xf6-日|e\u0301|"}}) {
        write_file("report", report);
        // One byte of zorctrl chooses the reading, and notrunc keeps the rest of that file. With M
        // the report is UTF-8, but a stray \xf6 still gives ö.
        EXPECT_HOLDS(run("printf " + std::string(mode) +
                         " | dd of=../lib/zorctrl bs=1 seek=232 conv=notrunc 2> /dev/null; "
                         "pclconv report | gs -q -dBATCH -dNOPAUSE -sDEVICE=txtwrite -sOutputFile=- -"),
                     *mode == 'S' ? "Köln-€" : "Łódź-Köln-€-ö-??|e|");
    }
}

TEST_F(pclconv, the_form_is_on_every_page) {
    write_file("form", "1 2 moveto 3 4 lineto stroke");
    EXPECT_EQ(drawn("a\fb", "-f form"),
              "line 1 2 3 4 \n18 792 Courier a\npage\nline 1 2 3 4 \n18 792 Courier b\npage\n");
}
