// Reports in the workstation's viewer and on its printer, and the functions that talk to the workstation.
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/support/expect_holds.h"
#include "tests/support/scripted_client.h"

static std::string report_of(int pages, const std::string& clauses, const std::string& before_its_end = "") {
    const auto section = [&](const std::string& path) {
        return clauses == "FULL-XML" ? " REPORT SECTION '" + path + "' " : " ";
    };
    return "FIELD n PIC 99  FIELD amount PIC 9999\nPROCEDURE main REPORT 'Ledger' " + clauses +
           " FOR n = 1 TO " + std::to_string(pages) + " IF n > 1 PAGE END-IF" + section("/detail/sheet") + R"(
      SET amount = n * 100
      PRINT concat("sheet-", str(n), ".") amount IN COLUMN 50
      IF n % 20 = 0 PRINT "Smith" IN COLUMN 60 END-IF
    )" + section("/detail") +
           "END-FOR " + before_its_end + " REPORT FINISH END-PROCEDURE";
}

// As a colleague does who has a private report of the user's at hand.
constexpr char exchange[] = R"(COMMAND "sh" PARAMETERS "-c" "echo private > x; mv x *.xml" NO-REFRESH)";

const client_options viewing = {.environment = {{"ZORXMLREPORTS", "view"}}};

static const client_message* last_of(const scripted_client& user, int function) {
    const auto found =
        std::find_if(user.messages.rbegin(), user.messages.rend(),
                     [&](const client_message& one) { return one.command == "xv" && one['F'] == function; });
    return found == user.messages.rend() ? nullptr : &*found;
}

static std::string pages(int first, int last) {
    return "r" + std::to_string(first << 16 | last) + "S";
}
static std::string search(const std::string& request) {
    return "r" + std::to_string(0x7FFF0002) + "S;" + request;
}

TEST(viewer, gets_a_running_report_and_the_pages_that_it_asks_for) {
    for (const std::string style : {"", "FULL-XML"}) {
        screen_program program(report_of(50, style));
        scripted_client user(program, "main", {.environment = {{"ZORXMLREPORTS", "both"}}});
        user.request();
        ASSERT_TRUE(last_of(user, 1) && last_of(user, 2)) << style << user.screen();
        EXPECT_EQ((*last_of(user, 1))['A'], 2) << "pages when the view began";
        EXPECT_EQ((*last_of(user, 2))['A'], 50);
        const std::int64_t document = (*last_of(user, 1))['I'];
        const std::string start = user.transfers[document].data;
        EXPECT_NE(start.find("href=\"transfer" + std::to_string(document) + ".xsl\""), start.npos) << start;
        EXPECT_TRUE(start.find("sheet-1.") != start.npos && start.find("sheet-2.") == start.npos);
        // Of the stylesheet, what can do no harm there.
        EXPECT_HOLDS(user.transfers[document + 1].data, "<xsl:template match=\"/report/");

        const struct {
            std::string request;
            int first, last;
        } cases[] = {
            {pages(3, 5), 3, 5},
            {pages(49, 70), 49, 50},
            {pages(51, 52), 0, 0},
            {search("find=next,text=SMITH"), 20, 20},
            {search("find=next,text=smith"), 40, 40},
            {search("find=prev,text=sheet-7.,or,text=sheet-9."), 9, 9},
            {search("find=first,text=smith,and,text=4000"), 40, 40},
            {search("find=next,text=sheet-40."), 0, 0},
            {search(style.empty() ? "find=first,text=1300" : "find=first,name=amount,num=1250,comp=>"), 13,
             13},
        };
        for (const auto& [request, first, last] : cases) {
            user.reply(request);
            user.request();
            const client_message& told = *last_of(user, 5);
            ASSERT_EQ(std::pair(told['A'], told['B']), (std::pair<std::int64_t, std::int64_t>(first, last)))
                << style << request;
            if (first == 0) continue;
            const std::string& data = user.transfers[told['T']].data;
            EXPECT_FALSE(data.starts_with("<page/>") || data.find("</report>") != data.npos);
            for (int page = first - 1; page <= last + 1; ++page)
                EXPECT_EQ(data.find("sheet-" + std::to_string(page) + '.') != data.npos,
                          page >= first && page <= last)
                    << request;
        }
        const bool discards = style.empty();
        user.reply(discards ? "r" + std::to_string(0x7FFF0001) + "S" : "r0S");
        EXPECT_EQ(user.wait_for_end(), 0);
        EXPECT_EQ(program.run("ls | grep -c 'x[ms]l$' || true"), discards ? "0\n" : "2\n");
        EXPECT_TRUE(
            std::ranges::all_of(user.transfers, [](const auto& one) { return one.second.abandoned; }));
    }
}

TEST(viewer, a_report_of_one_page_is_shown_at_its_end_and_only_shown) {
    screen_program program(report_of(1, "", exchange));
    scripted_client user(program, "main", viewing);
    user.request();
    EXPECT_EQ((*last_of(user, 1))['A'], 1);
    EXPECT_HOLDS(user.transfers[(*last_of(user, 1))['I']].data, "sheet-1.");
    user.reply("r0S");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(program.run("ls | grep -c 'x[ms]l$' || true"), "0\n");
}

TEST(viewer, the_workstations_printer_gets_document_and_stylesheet) {
    screen_program program(report_of(60, "DIRECT \"zorclient\"", exchange));
    scripted_client user(program);
    EXPECT_EQ(user.wait_for_end(), 0);
    ASSERT_TRUE(last_of(user, 4));
    const std::int64_t document = (*last_of(user, 4))['I'];
    program.write_file("sent.xml", user.transfers[document].data);
    program.write_file("transfer" + std::to_string(document) + ".xsl", user.transfers[document + 1].data);
    EXPECT_EQ(program.run("xsltproc sent.xml | grep -c sheet-"), "60\n");
}

TEST(workstation_functions, reach_the_client_and_give_nothing_without_one) {
    screen_program program(R"(FIELD seen PIC X(60)
PROCEDURE main
  SET seen = concat(str(set_registry_value("k ", "v")), get_registry_value("k"), str(delete_registry_value("gone")),
                    str(can_dde), str(have_mouse), str(set_module_code("AR")))
  DISPLAY seen @ 1, 1
  DISPLAY concat(str(rgb_to_color(255)), ole_get_string(1, 2, 3), "/", str(colour_picker(7))) @ 2, 1
  EXIT wait_for_input % 256
END-PROCEDURE)");
    scripted_client user(program);
    user.wait_for("1v0110");
    EXPECT_TRUE(std::ranges::any_of(user.status, [](const auto& field) { return field.second == "AR"; }));
    user.press(client_keys::cancel);
    EXPECT_EQ(user.wait_for_end(), 255);

    terminal clerk = program.start();
    clerk.wait_for("00000");
    clerk.wait_for("64512/-1");
    clerk.type("A");
    EXPECT_EQ(clerk.wait_for_end(), 'A');
    EXPECT_NE(program.run_batch().find("SET-REG-VAL() in batched program"), std::string::npos);
}

TEST(workstation_functions, hold_a_conversation_with_another_program) {
    screen_program program(R"(FIELD talk PIC 99  FIELD got PIC X(5)  FIELD seen PIC X(30)
PROCEDURE main
  SET talk = dde_initiate("calc  ", "sheet")
  SET got = dde_request(talk, "A1")
  SET seen = concat(str(talk), got, str(dde_poke(talk, "A2", "5")), str(dde_execute(talk, "save")),
                    str(dde_error_status), str(dde_terminate(talk)))
  DISPLAY seen @ 1, 1
  PAUSE
END-PROCEDURE)");
    const std::map<std::string, std::string> replies = {
        {"ei", "r7S"}, {"er", "r3S;abc"}, {"ep", "r2S"}, {"ex", "r3S"}, {"es", "r4S"}};
    std::string asked;
    scripted_client user(program);
    user.answer = [&](const client_message& message) -> std::optional<std::string> {
        if (!replies.contains(message.command)) return std::nullopt;
        asked += message.command + std::to_string(message['I']) + message.text.value_or("") + '|';
        return scripted_client::reply_bytes(replies.at(message.command));
    };
    user.wait_for("7abc  2341");
    EXPECT_EQ(asked, "ei0calc\tsheet|er7A1|ep7A2\t5|ex7save|es0|");
    EXPECT_EQ(std::ranges::count(user.raw_since(0), "et7I"), 1);
    EXPECT_NE(program.run_batch().find("DDE-INIT() in batched program"), std::string::npos);
}
