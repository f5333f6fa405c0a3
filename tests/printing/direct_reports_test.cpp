// Reports that go straight to a printer, as text and as XML, and the converters on their way.
#include <linux/landlock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "tests/printing/site.h"

namespace {

// The printer "office" is a plain cp, so what a spooler would receive lands in the file "paper" in
// the test's folder, and the tests read that file to see the finished job.
struct direct_reports : site {
    direct_reports() {
        set_printers("office, lpr=cp $1 paper, type=marks");
        // The marks stand for control codes: a word set in bold comes out as "[bold]", so
        // attributes can be compared as ordinary text.
        write_file("../lib/printcap", "marks, lf=\\n, bold=[, bold0=]\n");
    }
    // The clauses go between the report's heading and its first PRINT, so they can name a printer
    // or switch XML off. The pages carry different words, which lets a test tell from the output
    // which pages were printed. On the first page "one" takes columns 3 to 5 and "bold" starts in
    // column 10, hence two spaces before and four between them in the expected text.
    void compile_report(const std::string& clauses) {
        compile("main", "PROCEDURE main REPORT \"List\" NO-MESSAGE " + clauses + R"(
            PRINT "one" IN COLUMN 3 "bold" IN COLUMN 10 BOLD
            PAGE PRINT "two" IN COLUMN 1
            PAGE PRINT "three" IN COLUMN 1
            END-PROCEDURE)");
    }
};

}  // namespace

TEST_F(direct_reports, reach_the_spooler_and_leave_nothing_behind) {
    // The three kinds take different ways through the converters but must give the same job. Each
    // round removes "paper", so a round that prints nothing can't pass with the job of the one
    // before.
    for (const std::string kind : {"NO-XML", "", "FULL-XML"}) {
        compile_report("DIRECT \"Office\" " + kind);
        EXPECT_EQ(run_batch(), "");
        // The job begins by switching bold off; empty lines at the ends of pages depend on the stylesheet.
        EXPECT_EQ(run("tr -s '\\n' < paper; rm paper"), "]  one    [bold]\n\ftwo\n\fthree\n\f") << kind;
        EXPECT_EQ(left_over(), "");
    }
}

TEST_F(direct_reports, look_alike_as_text_and_as_xml_also_on_a_printer_without_attributes) {
    // "plain" has no codes for bold or underline, so these must be made by printing over the same
    // line again. Its font code "~" shows where the font is selected.
    write_file("../lib/printcap", "marks, lf=\\n, bold=[, bold0=]\nplain, lf=\\n, font1=~\n");
    set_printers("office, lpr=cp $1 paper, type=plain");
    for (const std::string kind : {"NO-XML", ""}) {
        compile("main",
                "PROCEDURE main REPORT \"List\" NO-MESSAGE LENGTH 3 DEFAULT FONT 1 DIRECT \"office\" " +
                    kind + R"(
            PRINT "1<br>2" "Total" UNDERLINE "x" BOLD END-PROCEDURE)");
        run_batch();
        // Carriage returns are turned into "|" to show the passes over one line. The bold "x" is
        // struck in three passes, and the underline of "Total" follows in a fourth as five
        // underscores. "1<br>2" must stay as it is, though a page of HTML lies on the way in one
        // of the rounds. The three newlines come from LENGTH 3.
        EXPECT_EQ(run("tr '\\r' '|' < paper | sed 's/|~/|/g'; rm paper"),
                  "~1<br>2 ~Total~ ~x~|       ~     ~ ~x~|       ~     ~ ~x~|       ~_____~ ~ ~\n\n\n")
            << kind;
    }
    // A letter of UTF-8 data has several bytes, but one column.
    const std::string athens = "\u0391\u03B8\u03AE\u03BD\u03B1";
    // notrunc changes the one byte in place; without it dd would cut off the file behind that
    // byte.
    run("printf M | dd of=../lib/zorctrl bs=1 seek=232 conv=notrunc 2> /dev/null");
    compile("main", "PROCEDURE main REPORT \"List\" NO-MESSAGE DIRECT \"office\" PRINT \"" + athens +
                        "\" \"due\" IN COLUMN 12 BOLD END-PROCEDURE");
    run_batch();
    // The five letters take ten bytes. Six spaces after them bring "due" to column 12, since 5 + 6
    // = 11; counting bytes would leave a single space. The later passes strike the bold word
    // alone, so they begin with eleven spaces.
    EXPECT_EQ(run("tr '\\r' '|' < paper | tr -d '~'"),
              athens + "      due|           due|           due\n\f");
}

TEST_F(direct_reports, are_kept_when_the_spooler_is_missing) {
    set_printers("office, lpr=no-such-lp $1");
    write_file("../lib/printcap", "dumb, sheet_feed\n");
    compile_report("DIRECT \"office\" NO-XML");
    std::string shown = run_batch();
    // The shell fills in the name of the file that was really left there. If none was kept, the
    // pattern stays as it is and the comparison fails.
    EXPECT_HOLDS(shown, "Can't run line printer spooler 'no-such-lp'\nThe report is kept in '" +
                            run("printf %s $TMPDIR/*/*"));
    // "three" stands on the last page, so finding it shows that the report was kept to its end.
    // The file is removed so that it can't be taken for one from the second half.
    EXPECT_EQ(run("grep -c three $TMPDIR/*/*; rm $TMPDIR/*/*"), "1\n");

    // Without NO-XML the report is kept as a pair in "reports", the data and its stylesheet, and
    // the message gives the full path of the data. The names are compared from their sixth
    // character on.
    compile_report("DIRECT \"office\"");
    shown = run_batch();
    EXPECT_HOLDS(
        shown,
        "Can't run line printer spooler 'no-such-lp'\nError: print_end\nError printing file (status 255)");
    EXPECT_HOLDS(shown, "The report is kept in '" + run("printf %s $(pwd -P)/reports/*.xml"));
    EXPECT_EQ(run("ls reports | cut -c6-"), ".xml\n.xsl\n");
}

TEST_F(direct_reports, fail_the_run_when_their_last_lines_cant_be_written) {
    set_printers("office, dev=paper, type=plain");
    write_file("../lib/printcap", "plain, lf=\\n\n");
    compile("main", R"(PROCEDURE main REPORT DIRECT "office" NO-XML PRINT "one" END-PROCEDURE)");
    // /dev/full can be opened like any device, but every write to it fails for lack of space. One
    // short line may stay in a buffer until the printer is closed, so the error may first appear
    // there, and it must still reach the status of the run.
    const std::string shown = status_of("ln -s /dev/full paper; zorspl -b 0 main");
    EXPECT_HOLDS(shown, "Error writing to spool file - office");
    EXPECT_HOLDS(shown, "<255>");
}

TEST_F(direct_reports, are_kept_when_their_stylesheet_is_broken) {
    stand_in("printfault", "echo the site hears of it");
    // The start tag is never closed, so the stylesheet isn't even well-formed XML. It is found by
    // the report's title, "List".
    run("mkdir custom_xsl; echo '<xsl:stylesheet xmlns:xsl=\"http://www.w3.org/1999/XSL/Transform\"' > "
        "custom_xsl/List.xsl");
    compile_report("DIRECT \"office\"");
    const std::string shown = run_batch();
    EXPECT_HOLDS(shown, "xsltpage exit(1)\nPrint status: <printed>B</printed>");
    EXPECT_HOLDS(shown, "the site hears of it\nError printing file (status 255)");
    EXPECT_EQ(run("ls reports | cut -c6-; test ! -e paper"), ".xml\n.xsl\n");
}

TEST_F(direct_reports, zorxmlprint_prints_the_pages_asked_for) {
    // The number of copies becomes part of the file name: "-c 3" gives "paper3". With no_ff the
    // form feed after the last page is missing, while those between pages stay.
    set_printers("office, lpr=cp $1 paper$2, type=marks, no_ff");
    compile_report("");
    run_batch();
    // A last page beyond the end means up to the end, so "-f 2 -t 9" prints two and three. A first
    // page beyond the end, or behind the last one asked for, is an error and prints nothing. Zero
    // copies, or -c without a number, count as one.
    const std::pair<std::string, std::string> cases[] = {
        {"-f 2 -t 2 -c 3", "<0>\npaper3\n]two\n"},
        {"-t 1 -c 0", "<0>\npaper1\n]  one    [bold]\n"},
        {"-f 2 -t 9 -c", "<0>\npaper1\n]two\n\fthree\n"},
        {"-f 4", "<255>\n"},
        {"-f 3 -t 2", "<255>\n"},
    };
    for (const auto& [options, result] : cases) {
        const std::string status = status_of("zorxmlprint reports/*.xml office " + options);
        // The name of the file is printed before its text, so one string checks both the copies
        // and the pages. For the failing cases it also shows that no file was made, as find then
        // prints nothing.
        EXPECT_EQ(status + run("find paper* -print -exec cat {} \\; -delete 2> /dev/null | tr -s '\\n'"),
                  result)
            << options;
    }
    // The reports of an archive, in which the user writes nothing.
    EXPECT_EQ(
        status_of("chmod a-w reports; setpriv --bounding-set -dac_override "
                  "zorxmlprint reports/*.xml office -f 2 -t 2; chmod u+w reports; tr -d '\\n' < paper1"),
        "]two<0>\n");
    set_printers("office, dev=tray, type=marks, no_ff");  // a device makes no copies
    // The program itself must repeat the page here: "one" stands on a single line of it, so two
    // matching lines mean two copies.
    EXPECT_EQ(status_of("touch tray; zorxmlprint reports/*.xml office -t 1 -c 2; grep -c one tray"),
              "2\n<0>\n");
    // Whoever may write there could exchange a page for a link to the user's own files.
    stand_in("lister", "ls reports | cut -c6- > during");
    // The spooler here is a script that lists "reports" while the job is being handed over, so
    // temporary files would show that are gone again afterwards.
    set_printers("office, type=marks, lpr=" + (installation / "bin/lister").string());
    EXPECT_EQ(status_of("zorxmlprint reports/*.xml office; cat during"), ".xml\n.xsl\n<0>\n");

    // When a converter on the way fails, the failure must come through as the status, and no
    // partial work may stay beside the report.
    stand_in("pagetext", "exit 1");
    EXPECT_EQ(status_of("zorxmlprint reports/*.xml office"), "<255>\n");
    EXPECT_EQ(run("ls reports | cut -c6-"), ".xml\n.xsl\n");
}

using converters = site;

// The body is pasted in unchanged, so it may close the main template and open another, whose end
// tag is then the one added here. Naming "e" as an extension prefix makes e:document an
// instruction instead of an element to copy. The html method explains "&nbsp;" and the unclosed
// <img> in the results.
static std::string stylesheet(const std::string& body) {
    return R"(<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform"
                  xmlns:e="http://exslt.org/common" extension-element-prefixes="e">
              <xsl:output method="html"/><xsl:template match="/">)" +
           body + "</xsl:template></xsl:stylesheet>";
}

TEST_F(converters, xsltpage_makes_a_whole_page_or_none) {
    // The folder's name could be misread in several ways: as an option for its dash, as two words
    // for its space, and as part of an address for "#" and "%41". The report and the stylesheet it
    // names must be found all the same.
    run("mkdir -- '-a #%41'");
    write_file("-a #%41/r.xml", "<?xml-stylesheet type=\"text/xsl\" href=\"r.xsl\" ?><r>&#160;&#233;</r>");
    write_file("-a #%41/r.xsl", stylesheet("<xsl:value-of select='r'/>"));
    const std::string command = "xsltpage -Q -IN -a*/r.xml -OUT page 2> /dev/null";
    // The page exists already with mode 600, and the new one must not become readable by more
    // users than that.
    EXPECT_EQ(run("touch page; chmod 600 page; " + command + " && cat page; stat -c %a page"),
              "&nbsp;&#233;\n600\n");

    // e:document would write a second file. Expected is "ab": its text goes into the page and no
    // file "written" appears.
    write_file("writes.xsl", stylesheet("a<e:document href='written'>b</e:document>"));
    write_file("stops.xsl", stylesheet("a<xsl:call-template name='none'/>"));
    // After a failure this shows the page, which must still be the old one, and looks for a file
    // that the stylesheet may have written.
    const std::string or_look = " || { cat page; find . -name written; }";
    for (const std::string other : {"stops.xsl", "none.xsl"})
        EXPECT_EQ(run("echo old > page; " + command + " -XSL " + other + or_look), "old\n");
    // A program that couldn't open the report hands on none, and the name is no second way to it.
    for (const std::string opened : {"-1", "none"})
        EXPECT_EQ(run("echo old > page; " + command + " -OPEN " + opened + " < -a*/r.xml" + or_look),
                  "old\n");
    EXPECT_EQ(run(command + " -XSL writes.xsl && cat page; find . -name written"), "ab\n");
    EXPECT_EQ(run("echo old > page; rm ./-a*/r.xsl; " + command + or_look), "old\n");
}

// Or a colleague's report would stop whoever prints it, and all who wait behind him.
TEST_F(converters, end_in_time_and_with_the_program_that_waits_for_them) {
    write_file("r.xml", "<r/>");
    // Template "a" calls itself twice with n - 1, so starting from 100 it would take about 2 to
    // the power of 100 calls. The depth never passes about 100, so a limit on nesting wouldn't
    // stop it; time has to.
    write_file(
        "r.xsl",
        stylesheet(
            "<xsl:call-template name='a'/></xsl:template><xsl:template name='a'>"
            "<xsl:param name='n' select='100'/><xsl:if test='$n'>"
            "<xsl:call-template name='a'><xsl:with-param name='n' select='$n - 1'/></xsl:call-template>"
            "<xsl:call-template name='a'><xsl:with-param name='n' select='$n - 1'/></xsl:call-template>"
            "</xsl:if>"));
    // Its first run reads the stylesheet alone, and soon ends.
    stand_in("xsltproc",
             "ulimit -t > seconds; case $* in *r.xml) exec 9> lives;; esac; exec /usr/bin/xsltproc \"$@\"");
    // The soft limit of one second is already lower than what xsltpage would allow by itself,
    // which keeps the test short.
    EXPECT_EQ(status_of("(ulimit -St 1; xsltpage -Q -IN r.xml -XSL r.xsl -OUT page)"),
              "xsltpage: no page could be made of 'r.xml': its stylesheet needs too much time\n<1>\n");
    // As a pipe, "lives" orders the steps. Opening it for reading waits until xsltproc is at work
    // on the report, so the kill can't come too early. The read then ends with status 1 once
    // xsltproc has gone as well; if it lived on, timeout would end the wait with another status.
    run("rm lives seconds; mkfifo lives");
    set_printers("office, lpr=cp $1 paper, type=marks");
    // The pipe ends with the last process that has it open.
    EXPECT_HOLDS(status_of("zorxmlprint r.xml office & timeout 60 sh -c 'kill $0; read end' $! < lives"),
                 "<1>");
    // "seconds" was removed before this run, so the number is the limit on processor time that the
    // converter got with none set by the test.
    EXPECT_EQ(run("cat seconds"), "60\n");

    write_file("short.xsl", stylesheet("a"));
    // Writing to the pipe blocks until somebody reads it, so the converter hangs for as long as
    // the test wants. That gives the message time to appear; the later cat lets the work go on to
    // a normal end.
    stand_in("xsltproc", "case $* in *r.xml) echo > lives;; esac; exec /usr/bin/xsltproc \"$@\"");
    const std::string path = "PATH=" + (installation / "bin").string() + ":/usr/bin:/bin";
    terminal user(
        {"env", "-C", directory, path, "xsltpage", "-Q", "-IN", "r.xml", "-XSL", "short.xsl", "-OUT", "page"},
        {.environment = environment()});
    user.wait_for("still at work on 'r.xml'");
    run("cat lives");
    EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
}

// The writer of a report or a stylesheet would see what the user who converts it may read.
TEST_F(converters, xsltpage_takes_no_text_from_other_files) {
    write_file("secret", "wages");
    const std::string secret = "\"file://" + (directory / "secret").string() + "\"";
    // Both files use the entity "e", and each gets its own declaration, so the text can be brought
    // in through the report or through the stylesheet.
    const auto page = [&](const std::string& head, const std::string& style_head) {
        write_file("r.xml", head + "<r>&e;</r>");
        write_file("r.xsl", style_head + stylesheet("<xsl:value-of select='r'/>&e;"));
        return run("xsltpage -Q -IN r.xml -XSL r.xsl -OUT page 2> /dev/null && cat page || echo refused");
    };
    // This one must be accepted: "SYSTEM>" is merely the value of an entity and the first ">"
    // stands in a comment. A search for the word alone would refuse it. The value appears twice in
    // the page, once from each file.
    const std::string letter = "<!-- > --><!DOCTYPE r [<!ENTITY e 'a SYSTEM>'>]>";
    EXPECT_EQ(page(letter, letter), "a SYSTEM&gt;a SYSTEM&gt;\n");
    // The ways to name the other file are an entity, an external DTD, an entity behind a
    // misleading "]>" and a lone quote in a comment, a declaration put together from character
    // references, and a DOCTYPE hidden by the encoding.
    for (const std::string& hostile :
         {"<!DOCTYPE r [<!ENTITY e SYSTEM " + secret + ">]>",
          "<!DOCTYPE r SYSTEM " + secret + " [<!ENTITY e ''>]>",
          "<!DOCTYPE r [<!ENTITY x \"]>\"><!-- ' --><!ENTITY e PUBLIC '' " + secret + ">]>",
          "<!DOCTYPE r [<!ENTITY % x '&#60;!ENTITY e &#83;YSTEM " + secret + ">'>%x;]>",
          "<?xml version='1.0' encoding='UTF-7'?>+ADwAIQ-DOCTYPE r [<!ENTITY e SYSTEM " + secret + ">]>"}) {
        // The other file is the harmless one in both checks, so a refusal can only come from the
        // hostile one.
        EXPECT_EQ(page(hostile, letter), "refused\n") << hostile;
        EXPECT_EQ(page(letter, hostile), "refused\n") << hostile;
    }

    // What others may have written doesn't reach them through a third file either.
    if (syscall(SYS_landlock_create_ruleset, nullptr, 0, LANDLOCK_CREATE_RULESET_VERSION) < 0)
        GTEST_SKIP() << "the system can't limit a program's reading";
    write_file("../secret", "wages");
    write_file("list.xml", "<r>prices</r>");
    write_file("thief.xml", "<!DOCTYPE r [<!ENTITY e SYSTEM '../secret'>]><r>&e;</r>");
    write_file("r.xml", "<r/>");
    write_file("own.xml", "<r>wages</r>");
    write_file("board.xml", "<r>wages</r>");
    // Changing the group may fail for an ordinary user; the file then keeps its group, and mode
    // 640 still shuts out everyone else.
    run("chmod 600 own.xml; chmod 640 board.xml; chgrp 7200 board.xml 2> /dev/null; true");
    const auto page_of = [&](const std::string& others_write) {
        return run(others_write +
                   "; xsltpage -Q -IN r.xml -OUT page -XSL r.xsl 2> /dev/null && "
                   "cat page || echo refused");
    };
    run("chmod 755 ..");
    // Only "list.xml" is open to everybody, so only its text may appear. The thief may be read
    // itself, but its entity leads to a file outside the folder.
    for (const auto& [named, shown] : {std::pair("list.xml", "prices\n"),
                                       {"thief.xml", "refused\n"},
                                       {"own.xml", "refused\n"},
                                       {"board.xml", "refused\n"}}) {
        write_file("r.xsl", stylesheet("<xsl:value-of select=\"document('" + std::string(named) + "')\"/>"));
        // Others can change a stylesheet in two ways: by writing to the file, or by replacing it
        // in a folder where they may write.
        for (const char* others_write : {"chmod 666 r.xsl; chmod 755 .", "chmod 644 r.xsl; chmod 777 ."})
            EXPECT_EQ(page_of(others_write), shown) << named;
        // Even "list.xml" is refused here, though its text was shown in the two cases before:
        // others can't reach it through a folder of mode 700.
        EXPECT_EQ(page_of("chmod 666 r.xsl; chmod 700 ."), "refused\n")
            << "nothing is shared in a closed folder";
    }

    // Nor when a program has copied it into the user's own folder, for a report of his.
    run("mkdir -p custom_xsl reports; chmod 777 . custom_xsl reports; mv own.xml reports");
    // document() looks beside the stylesheet in use, which is the copy made in "reports"; that is
    // why "own.xml" was moved there.
    write_file("custom_xsl/List.xsl", stylesheet("<xsl:value-of select=\"document('own.xml')\"/>"));
    compile("main", R"(PROCEDURE main REPORT "List" NO-MESSAGE PRINT "one" END-PROCEDURE)");
    // By the time xsltpage runs, the copy is private and so are the folders around it. Its mode no
    // longer tells that others could write the original, yet the text must still be refused.
    EXPECT_EQ(run("umask 077; zorspl -b 0 main; chmod 700 . reports; xsltpage -Q -IN reports/[0-9]*.xml -OUT "
                  "page 2> /dev/null && "
                  "cat page || echo refused"),
              "refused\n");
}

// What a stylesheet of others makes of <r a="x">7&lt;b></r> in a page of the user's.
TEST_F(converters, xsltpage_takes_from_others_what_a_page_shows_and_nothing_that_it_does) {
    // The parts of the report serve different cases: the attribute to put a bracket into a value,
    // the escaped "<b>" to show that escaping can't be turned off, and the script to be copied by
    // the stylesheet.
    write_file("r.xml", "<r a='x)'>7&lt;b><script>z</script></r>");
    // Pictures may come from this folder, but not from a path that leaves it again by "../" or its
    // encoded form "%2e%2e".
    const std::string images = "file://" + (installation / "images/").string();
    // Plain markup passes unchanged. In styles a bracket that could call something is replaced by
    // a space, so "url(a)" becomes "url a)", while "rgb(1,2,3)" stays. A web link loses its
    // address when part of it comes from the report; a "talven:" link may carry such a part. Names
    // and addresses are judged by their final value, so "on" joined to "load" or "java" to
    // "script:b" doesn't get through. Of an element that isn't allowed, the text inside remains.
    const std::pair<std::string, std::string> cases[] = {
        {"<TABLE border='1'><tr><td class='{r/@a}'>a</td></tr></TABLE>",
         "<TABLE border=\"1\"><tr><td class=\"x)\">a</td></tr></TABLE>"},
        {"<p style='color: rgb(1,2,3)'>a</p>", "<p style=\"color: rgb(1,2,3)\">a</p>"},
        {"<p style='background: url(a)'>a</p>", "<p style=\"background: url a)\">a</p>"},
        {"<p style='{r}'>a</p>", "<p>a</p>"},
        {"<style>p { x: U\\rl(a); y: expression(a) } &lt;/style></style>",
         "<style>p { x: U rl a); y: expression a) }  /style></style>"},
        {"<style>@im<!-- -->PORT 'a';</style>", "<style></style>"},
        {"<a href='http://b/'>a</a>", "<a href=\"http://b/\">a</a>"},
        {"<a href='http://b/{r/@a}'>a</a>", "<a>a</a>"},
        {"<a href=' javascript:b'>a</a>", "<a>a</a>"},
        {"<a><xsl:attribute name='href'>talven:<xsl:value-of select='r/@a'/></xsl:attribute>a</a>",
         "<a href=\"talven:x)\">a</a>"},
        {"<a><xsl:attribute name='href'><xsl:text/>java<xsl:text>script:b</xsl:text></xsl:attribute>a</a>",
         "<a>a</a>"},
        {"<a><xsl:attribute name='{concat(\"on\", \"load\")}'>b</xsl:attribute>a</a>", "<a>a</a>"},
        {"<img src='a.gif'/><img src='//b/a.gif'/><img src='\\\\b\\a'/><img src='http:b'/>",
         "<img src=\"a.gif\"><img><img><img>"},
        {"<img src='" + images + "a.gif'/><img src='" + images + "../../b'/><img src='" + images +
             "%2e%2e/b'/>",
         "<img src=\"" + images + "a.gif\"><img><img>"},
        {"<form action='b'><input name='c'/>a</form><iframe src='b'/><base href='b'/>", "a"},
        {"<svg xmlns='http://www.w3.org/2000/svg' onload='b'><title>a</title></svg>", "<title>a</title>"},
        {"<xsl:element name='{concat(\"scr\", \"ipt\")}'>a</xsl:element>", "a"},
        {"<xsl:copy-of select='r/script'/><xsl:for-each "
         "select='r/script'><xsl:copy>a</xsl:copy></xsl:for-each>",
         "za"},
        {"<xsl:value-of select='r/text()' disable-output-escaping='yes'/>", "7&lt;b&gt;"},
        {"<xsl:comment>&gt;&lt;script>b&lt;/script></xsl:comment>a", "a"},
    };
    for (const auto& [given, shown] : cases) {
        write_file("r.xsl", stylesheet(given));
        EXPECT_EQ(run("chmod 666 r.xsl; xsltpage -Q -IN r.xml -XSL r.xsl -OUT page && cat page"),
                  shown + '\n')
            << given;
    }
    // Nor from one in the user's own folder, which may have come in an archive; the site's own is trusted.
    write_file("r.xsl", stylesheet("<p onload='b'><xsl:value-of select=\"document('.key/own.xml')\"/>a</p>"));
    // Unlike the refusals in the test before, a page is still made: the handler and the text of
    // the other file are just missing from it.
    const std::string page = "xsltpage -Q -IN r.xml -XSL r.xsl -OUT page 2> /dev/null && cat page";
    EXPECT_EQ(run("mkdir .key; echo '<k>secret</k>' > .key/own.xml; chmod 644 r.xsl; chmod 700 .; " + page +
                  "; true"),
              "<p>a</p>\n");
}

TEST_F(converters, pagetext_leaves_no_half_text) {
    // "text" is a link to "old", so the checks show both whether the former text survives and
    // whether the link is followed.
    run("seq -f '<br>%g<br>' 9999 > page; sed -i '1i<body>' page; echo old > old; ln -s old text; chmod 600 "
        "old");
    // Ignoring XFSZ makes the write beyond the limit fail with an error; otherwise the signal
    // would end the program before it could report anything. The text of 9999 lines is far larger
    // than the one block allowed.
    EXPECT_EQ(run("(ulimit -f 1; trap '' XFSZ; pagetext page text); cat text"), "Write failed.old\n");
    EXPECT_EQ(status_of("pagetext page /dev/full"), "Write failed.<255>\n");
    // The new text must arrive in the file behind the link, which keeps its mode 600.
    EXPECT_EQ(run("pagetext -t page text; tail -n 1 old; stat -c %a old"), "9999\n600\n");
}

TEST_F(converters, say_what_is_wrong_with_their_command_line) {
    // In the second case of pagetext the input can be read, so the error must be about the output,
    // whose folder is missing. The errno of 2 from pclconv means that there is no such file.
    const std::pair<std::string, std::string> cases[] = {
        {"pagetext -x a b", "Usage:\npagetext html-file text-file\npagetext -t html-file text-file\n<255>\n"},
        {"pagetext a b", "Can't open a to read.<255>\n"},
        {"pagetext /dev/null no/b", "Can't open no/b to write.<255>\n"},
        {"pclconv a b", "Usage: pclconv [-f <form-file>] [ <HP-LaserJet-report> ]\r\n<255>\n"},
        {"pclconv -f a", "pclconv: Can't open 'a' (errno=2)\r\n<255>\n"},
        {"pclconv > /dev/full", "Error writing to standard output\n<255>\n"},
        {"escfilter a", "Usage: escfilter <infile >outfile\n<1>\n"},
        {"zorxmlspool host r.xml", "Cannot open the XML file 'r.xml', aborting !!!\n<255>\n"},
    };
    for (const auto& [command, result] : cases) EXPECT_EQ(status_of(command), result);
}

TEST_F(converters, escfilter_makes_control_characters) {
    // A doubled backslash gives one and the "n" after it stays a letter. The unknown "\x" loses
    // its backslash, and a single one at the very end of the input is kept.
    write_file("in", R"(a\tb\\n\x\b\r\n\)");
    EXPECT_EQ(run("escfilter < in"), "a\tb\\nx\b\r\n\\");
}
