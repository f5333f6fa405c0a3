// The export of a data grid: what is in the file, and who gets it.
#include <algorithm>
#include <csignal>

#include "tests/grids/sales.h"

using namespace client_keys;

// The rows behind the headings, as xmllint reads them.
static texts exported_rows(const sales& shop, const std::string& file) {
    // The loop starts at 2 because the first row element holds the headings. Titles at screen
    // columns 3, 10 and 25 become col_2, col_9 and col_24. Joined with '|', a row looks like a
    // line from sqlite3, so the result compares directly with shop.rows(). The town is not
    // normalised, so stray blanks around it would make a comparison fail.
    return lines_of(shop.run("file=" + file + R"sh(
        for n in $(seq 2 $(xmllint --xpath 'count(/datagrid/row)' $file)); do
            xmllint --xpath "concat(normalize-space(//row[$n]/col_2), '|', //row[$n]/col_9, '|',
                                    normalize-space(//row[$n]/col_24))" $file
        done)sh"));
}

// A report program that notes its arguments, and keeps the file that is the second of them.
static void add_report(sales& shop, const std::string& name, bool with_title = true) {
    std::string fields, names;
    // The fields become $1 to $6 of the script. Without a title there are four, so $5 and $6 come
    // out empty and the noted line ends in "||".
    for (const char letter : std::string(with_title ? "abcdef" : "abcd")) {
        fields += std::string(" ") + letter + " PIC X(200)";
        names += std::string(" ") + letter;
    }
    shop.compile(name, "PROCEDURE main PARAMETERS" + fields + R"( COMMAND "sh" PARAMETERS "keep")" + names +
                           " END-PROCEDURE");
    // The copy lets a test read the export after the program has removed its own file. The octal
    // mode is noted while that file still exists.
    shop.write_file("keep",
                    R"(cp "$2" kept.xml; echo "$1|$(stat -c %a "$2")|${3##*/}|$4|$5|$6" > arguments)");
}

TEST(grid_export, sends_the_sorted_and_filtered_rows_to_the_script_of_the_workstation) {
    const sales shop(sales_grid("OCCURS 4 PRIMARY sale"));
    grid_user user(shop, "../data/main");
    user.sort({{"Town", true}, {"Nr", false}});
    user.filter("Nr", 3, "2");
    const texts shown = user.grid_rows();
    // Taken before the key is pressed, so that the search below skips any ft sent earlier.
    const std::size_t before = user.messages.size();
    user.press(export_grid);
    EXPECT_EQ(user.grid_rows(), shown);
    const auto transfer = std::ranges::find(user.messages.begin() + before, user.messages.end(), "ft",
                                            &client_message::command);
    // From the first ft up to the next gv nothing else may be sent.
    for (auto message = transfer; message->command != "gv"; ++message) EXPECT_EQ(message->command, "ft");
    shop.write_file("sent.xml", user.transfers.at(1).data);
    // The grid shows four rows at a time, but the file must hold all twelve that pass the filter,
    // nr 3 to 14, in the order the user chose.
    EXPECT_EQ(exported_rows(shop, "sent.xml"), shop.rows("WHERE nr > 2 ORDER BY town, nr DESC"));
    EXPECT_EQ(user.tasks, texts{R"(w;;C:/Util/export_xml.vbs C:\tmp\transfer1 data_main_main)"});

    // This answer to the started task stands for a failure, which the program has to report with
    // the path of the script.
    user.task_answer = '1';
    user.press(export_grid);
    user.acknowledge("Export module not found (C:/Util/export_xml.vbs)");
    // Just the ft message with F 7 gets this reply; for other messages the hook returns nothing.
    // The transfer is the third of the session, hence at(3) below.
    user.answer = [&](const client_message& message) {
        return message.command == "ft" && message['F'] == 7 ? std::optional(user.reply_bytes("r0S"))
                                                            : std::nullopt;
    };
    user.press(export_grid);
    user.acknowledge("Could not create temporary XML file");
    EXPECT_TRUE(user.transfers.at(3).abandoned);
    user.leave();
}

TEST(grid_export, has_one_escaped_element_for_each_column_with_a_heading) {
    // Row 4 has the town "A & B <C>", so its text needs escaping. "twice" shares its position with
    // town, and the last text lies outside the grid; neither gets an element. The essay has no
    // title but does get one, with an empty heading.
    const sales shop(R"(FIELD essay PIC X(600)
        SCREEN main DATA-GRID OCCURS 4 SELECT * FROM sale WHERE nr = 4 ALLOW search DETAIL
            ACCEPT town @ 3,4 TITLE "<Town>"
            DISPLAY "twice" @ 3,4
            DISPLAY concat("caf", chr(233), chr(34), "  ") @ 3,21 TITLE "Text" RIGHT
            DISPLAY due @ 3,31 TITLE "Due"
            FOR i = 1 TO 60 SET essay = concat("&&&&&&&&&&", essay) END-FOR
            DISPLAY concat(essay, essay) @ 3,44
            DISPLAY "below the grid" @ 20,4
        END-SCREEN)");
    grid_user user(shop);
    user.press(export_grid);
    user.request();
    std::string essay;
    // The field is filled with 60 times 10 ampersands and shown twice, 1200 characters. The export
    // keeps 1023 of them, and the cut comes before the escaping, so that no "&amp;" is split.
    for (int count = 0; count < 1023; ++count) essay += "&amp;";
    texts expected = {"<datagrid>",
                      "<row>",
                      R"(<col_3 name="town">&lt;Town&gt;</col_3>)",
                      R"(<col_20 justified="right">Text</col_20>)",
                      R"(<col_30 type="date" name="due">Due</col_30>)",
                      "<col_43></col_43>",
                      "</row>",
                      "<row>",
                      "<col_3>A &amp; B &lt;C&gt;</col_3>",
                      "<col_20>caf&#233;&quot;</col_20>",
                      "<col_30>21-MAR-2023</col_30>",
                      "<col_43>" + essay + "</col_43>",
                      "</row>",
                      "</datagrid>"};
    // lines_of() splits at the line feed and leaves the carriage return that ends each line of the
    // file.
    for (std::string& line : expected) line += '\r';
    EXPECT_EQ(lines_of(user.transfers.at(1).data), expected);
    user.leave();
}

TEST(grid_export, has_whole_letters_of_multi_byte_data) {
    const sales shop(R"(SCREEN main DATA-GRID OCCURS 4 SELECT * FROM sale WHERE nr = 4 ALLOW search DETAIL
            DISPLAY "Łódź" @ 3,4 TITLE "Miejscowość"
        END-SCREEN)");
    // Overwrites the single byte at offset 232; notrunc keeps the rest of the file.
    shop.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    grid_user user(shop);
    user.press(export_grid);
    user.request();
    const std::string& file = user.transfers.at(1).data;
    // One reference stands for one letter, by its code point: ś is 347. Taken byte by byte it
    // would come out as two, 197 and 155.
    EXPECT_NE(file.find(">Miejscowo&#347;&#263;<"), file.npos) << file;
    EXPECT_NE(file.find(">&#321;&#243;d&#378;<"), file.npos) << file;
    user.leave();
}

TEST(grid_export, hands_a_private_file_to_the_report_program_and_removes_it) {
    sales shop(sales_grid("OCCURS 4 PRIMARY sale TITLE \"Sales\""));
    add_report(shop, "datagrid-rpt");
    grid_user user(shop);
    // The reply to this gv turns up as the last argument of the report, "mine".
    user.answer = [&](const client_message& message) {
        return message.command == "gv" && message['F'] == 5 ? std::optional(user.reply_bytes("r;mine"))
                                                            : std::nullopt;
    };
    for (const auto& [reply, option] : {std::pair{"k7S", "-report"}, {"k8S", "-custom"}}) {
        user.reply(reply);
        EXPECT_EQ(user.grid_rows(), shop.rows("LIMIT 4"));
        // 600 is the mode of the file: its owner alone can read and write it.
        EXPECT_EQ(shop.run("cat arguments"), option + std::string("|600|main.op6|main|Sales|mine\n"));
        EXPECT_EQ(exported_rows(shop, "kept.xml"), shop.rows(""));
        // Deleting the copy keeps the second pass from reading the file of the first. The output
        // is empty if no temporary file is left either.
        EXPECT_EQ(shop.run("rm kept.xml; find ../tmp -name 'XPRT*'"), "");
    }
    user.leave();
}

TEST(grid_export, needs_the_right_except_for_a_trigger) {
    sales shop(sales_grid("OCCURS 4 PRIMARY sale"));
    add_report(shop, "own", false);
    // The rights have to be written before the user's program starts below.
    shop.withhold_rights(0x20);
    grid_user user(
        shop, "main",
        shop.customised(
            {"mode\nname = send\ntext = Send\nadd = true",
             "trigger\nname = send\ntrigger_point = confirmed\ntype = export_data_grid\nrun = own \"all\""}));
    for (const char* reply : {"k6S", "k7S"}) {
        user.reply(reply);
        user.acknowledge("Sorry, you do not have Export Columns privilege");
    }
    EXPECT_TRUE(user.transfers.empty());
    // The same export now runs through the trigger named send, although the right is still
    // withheld. The "all" of its run line arrives as the first argument.
    user.click("Send");
    EXPECT_EQ(user.grid_rows(), shop.rows("LIMIT 4"));
    EXPECT_EQ(shop.run("cat arguments"), "all|600|main.op6|main||\n");
    EXPECT_EQ(exported_rows(shop, "kept.xml"), shop.rows(""));
    user.leave();
}

TEST(grid_export, hands_on_no_file_that_could_not_be_written_whole) {
    sales shop;
    add_report(shop, "datagrid-rpt");
    // With XFSZ ignored, which exec passes on, a write beyond the limit of one block returns an
    // error instead of killing the program.
    grid_user user({"sh", "-c", "trap '' XFSZ; ulimit -f 1; cd \"$TALVEN/data\"; exec ../bin/zorspl main"},
                   {.environment = {{"TALVEN", shop.installation}, {"TMPDIR", shop.temporaries}}});
    user.reply("k7S");
    user.acknowledge("Could not write temporary XML file");
    EXPECT_EQ(user.grid_rows(), shop.rows(""));
    // No kept.xml means that the report program was never started with the incomplete file.
    EXPECT_EQ(shop.run("find .. -name 'XPRT*' -o -name kept.xml"), "");
    user.leave();
}

TEST(grid_export, leaves_no_file_when_an_error_ends_the_run) {
    // The table has nine slots. The four rows on the screen are within it, so the grid opens; the
    // export goes on through all fourteen and fails at nr 10, with its file already begun.
    const sales shop(R"(FIELD slot PIC 9 OCCURS 9
        SCREEN main DATA-GRID OCCURS 4 PRIMARY sale ALLOW search DETAIL
            DISPLAY slot[nr] @ 3,3 TITLE "Slot"
        END-SCREEN)");
    grid_user user(shop);
    user.reply("k7S");
    user.wait_for("Enter Y to acknowledge");
    user.enter("Y");
    EXPECT_EQ(user.wait_for_end(), 255);
    EXPECT_EQ(shop.run("ls ../tmp"), "");
}

TEST(grid_export, starts_nothing_once_the_run_is_told_to_end) {
    sales shop;
    add_report(shop, "datagrid-rpt");
    for (const char* reply : {"k6S", "k7S"}) {
        grid_user user(shop);
        user.request();
        // The signal arrives while the program waits for the answer to gv. The empty string is a
        // reply without bytes, unlike nullopt, which leaves the message to the client's usual
        // handling.
        user.answer = [&](const client_message& message) -> std::optional<std::string> {
            if (message.command != "gv") return std::nullopt;
            kill(user.line.process(), SIGTERM);
            return "";
        };
        user.reply(reply);
        // For a run ended by a signal the result is the signal's number, not an exit code.
        EXPECT_EQ(user.wait_for_end(), SIGTERM);
        EXPECT_EQ(user.tasks, texts{});
        EXPECT_EQ(shop.run("find .. -name 'XPRT*' -o -name kept.xml"), "");
    }
}
