// Enquiries that zorsql hands on: their rows to the workstation's spreadsheet, or the whole to a batch queue.
#include <gtest/gtest.h>
#include <unistd.h>

#include <memory>

#include "tests/support/expect_holds.h"
#include "tests/support/scripted_client.h"

namespace {

// Each test gets a site of its own. The constructor fills the parts file with the compiled program
// and then loads the dictionary that zorsql reads its fields from. bins[1] is set once and stays
// 1.5 in all three rows.
struct enquiry_handover : testing::Test {
    screen_program site{R"(
FIELD part-name PIC X(12)  FIELD bins PIC S99V9 OCCURS 2
OBJECT parts TYPE INDEXED FILE "parts" RECORD part-name bins END-RECORD KEY IS part-name
PROCEDURE main
  OPEN parts CREATE
  SET part-name = "bolt"  SET bins[1] = 1.5  SET bins[2] = -20  INSERT parts
  SET part-name = concat("5' 6", '"')  SET bins[2] = 7  INSERT parts
  SET part-name = "=calc|a!b"  INSERT parts
END-PROCEDURE)"};

    enquiry_handover() { site.run("zorspl -b 0 main && zordict create firm && zordict load firm main.op6"); }

    // Runs a shell line in the data directory.
    std::vector<std::string> command(const std::string& line) const {
        // "exec" lets the program take the place of the shell, so that signals and the exit status
        // belong to the program itself.
        const std::string home = site.installation;
        return {"env",
                "-C",
                site.directory,
                "TALVEN=" + home,
                "TMPDIR=" + site.temporaries.string(),
                "ZORDICT=firm",
                "PATH=" + home + "/bin:/usr/bin:/bin",
                "sh",
                "-c",
                "exec " + line};
    }
};

}  // namespace

TEST_F(enquiry_handover, rows_go_into_the_cells_of_the_spreadsheet) {
    // The rows come in key order, not as inserted: "5" sorts before "=" and "=" before "b". The
    // text that begins with "=" gets an apostrophe in front, so that the spreadsheet shows it
    // instead of computing it.
    const std::string cells =
        "ex2[app.minimize()]|ep2r1c1\t5' "
        "6\"|ep2r1c2\t1.5|ep2r1c3\t7.0|ep2r2c1\t'=calc|a!b|ep2r2c2\t1.5|ep2r2c3\t7.0|"
        "ep2r3c1\tbolt|ep2r3c2\t1.5|ep2r3c3\t-20.0|"
        "ex2[APP.MAXIMIZE()]|et2|et1|";
    struct workstation {
        std::string sheet, answers;  // a digit for each conversation asked for and each command; then 1
        std::string calls, task = "", complaint = "";
    };
    // In the third case the first System conversation is refused with 0, so the program starts
    // Excel and asks again. Sheet1 is refused next, a new sheet is opened, and the conversation
    // numbered 2 takes the cells. In the last case even the new sheet is refused, which ends in a
    // complaint.
    const workstation cases[] = {
        {"", "112", "ei0Excel\tSystem|ex1[NEW(5)]|ei0Excel\tSheet1|" + cells},
        {"'C:\\my\\parts.xls'", "1012",
         "ei0Excel\tSystem|ex1[ACTIVATE(\"parts.xls\")]|ex1[OPEN?(\"C:\\my\\parts.xls\")]|ei0Excel\tSheet1|" +
             cells},
        {"'parts.xls'", "01012",
         "ei0Excel\tSystem|ei0Excel\tSystem|ei0Excel\tSheet1|ex1[NEW(5)]|ei0Excel\tSheet1|" + cells,
         ";;\"c:\\my office\\excel.exe\" \"parts.xls\""},
        {"", "10", "ei0Excel\tSystem|ex1[NEW(5)]|et1|", "", "Please open Excel Sheet1"},
    };
    // Each case is copied, because its answers are used up one by one.
    for (workstation one : cases) {
        site.write_file("sheet.enq", "select part-name bins from parts format is excel " + one.sheet + "\n");
        scripted_client user(command("zorsql -np sheet"));
        // The command in the registry has no quotes although its path contains a blank. The
        // expected task has the path quoted, in lower case and without the "/e".
        user.registry = {{"/hkey_classes_root/.xls", "Sheet.8"},
                         {"/hkey_classes_root/Sheet.8/shell/open/command", " C:\\My Office\\EXCEL.EXE /e"}};
        std::string calls;
        // Only messages that begin with "e" are recorded and answered here. "et" gets no answer,
        // so it must not use up a digit.
        user.answer = [&](const client_message& message) -> std::optional<std::string> {
            if (message.command[0] != 'e') return std::nullopt;
            calls += message.command + std::to_string(message['I']) + message.text.value_or("") + '|';
            if (message.command == "et") return std::nullopt;
            const char answer = one.answers.empty() ? '1' : one.answers[0];
            one.answers.erase(0, 1);
            return scripted_client::reply_bytes({'r', answer, 'S'});
        };
        if (!one.complaint.empty()) {
            user.wait_for(one.complaint);
            user.click("OK");
        }
        EXPECT_EQ(user.wait_for_end(), one.complaint.empty() ? 0 : 255);
        EXPECT_EQ(calls, one.calls);
        EXPECT_EQ(user.tasks.empty() ? "" : user.tasks[0], one.task);
    }
}

TEST_F(enquiry_handover, the_queue_and_the_time_are_asked_until_they_are_right) {
    site.run("mkdir -p ../batch; touch ../batch/LOCK_A");
    site.write_file("parts.enq", "select part-name from parts where part-name = $1\n");
    // With echo in place of the batch program, the arguments that it would get appear on the
    // terminal.
    terminal user(command("env ZORBATCH=/bin/echo zorsql parts bolt"));
    // The complaint has to vanish before the next try, since the hour is refused twice with the
    // same words and the old text would satisfy the second wait.
    const auto refused = [&](const std::string& keys, const std::string& complaint) {
        user.type(keys);
        answer(user, complaint, keys::enter);
        user.wait_until_gone(complaint);
    };
    user.wait_for("Batch queue to place enquiry in (0-3)?");
    refused("4\r", "Enter 0, 1, 2 or 3 only");
    // The 2 is accepted as the queue, and only the hour 24 is refused. Later 7 stands while the
    // minute 60 is refused, so 7 and 5 end up as 0705.
    refused("2\r24\r", "please enter hour (00 -- 23)");
    refused("\r", "please enter hour (00 -- 23)");
    refused("7 \r60\r", "please enter minute (00 -- 59)");
    user.type("5 \r");
    user.wait_for("-q q -t 0705 -b 2 ");
    user.wait_for("parts.enq /");
    user.wait_for(".enq bolt");
}

// The days since no date are a number; a date less 0 would be a date.
TEST_F(enquiry_handover, a_date_or_time_left_empty_is_still_one_in_the_queue) {
    site.run("mkdir -p ../batch; touch ../batch/LOCK_A");
    site.write_file("since.enq",
                    "select since = 5-jan-2020 - input date \"Since\" due = input date \"Due\"\n"
                    "opens = input time \"Opens\" from parts where part-name = 'bolt'\n");
    terminal user(command("env ZORBATCH=/bin/echo zorsql since"));
    answer(user, "Since?", " \r");
    answer(user, "Due?", " \r");
    answer(user, "Opens?", "0:00\r");
    answer(user, "Batch queue to place", "\r\r\r");
    user.wait_for("-q q -b 0");
    // The enquiry that was to be queued is run from its file. An empty due date gives an empty
    // column, and the midnight that was typed stays a time.
    EXPECT_EQ(site.run("ZORDICT=firm zorsql -e ../tmp/*.enq"), "43833||00:00:00\r\n");
}

static std::string signal_daemon(const std::string& name) {
    // tr strips blanks and minus signs from the process number, because kill takes a negative
    // number for a process group.
    return "kill -" + name + " $(tr -d ' -' < ../batch/LOCK_A)";
}

TEST_F(enquiry_handover, a_queued_enquiry_lists_the_rows_of_the_typed_value) {
    if (getuid() != 0) GTEST_SKIP() << "the batch daemon is root's";
    site.write_file("parts.enq",
                    "select part-name bins [ 1 ] * input numeric prompt is \"Rate\" from parts\n"
                    "where part-name = input prompt is \"Which part\" and part-name != $1\n");
    // The letter gets its final name only once it is complete, so whoever waits for "mailed" never
    // reads half of it.
    site.write_file("mailer", "#!/bin/sh\ncd $TALVEN/data && cat > letter && mv letter mailed\n");
    site.run("cd ..; mv bin built; mkdir bin; cp built/zorsql built/zorlst built/zorpp built/zorbatch bin");
    site.run(
        "cd ..; cp -rL terminfo copy; rm terminfo; mv copy terminfo; install data/mailer bin/zorsendmail");
    site.run(
        "cd ..; echo nobody:5 >> lib/zoruser; chmod a+rx .; chmod -R a+rwX data tmp; zorbatch -d 0 > log "
        "2>&1");
    // A shared_ptr runs its deleter even for a null pointer, so the daemon is stopped however the
    // test ends.
    const std::shared_ptr<void> stop_daemon(nullptr, [&](void*) { site.run(signal_daemon("TERM")); });

    const std::string as_nobody =
        "env ZORXMLREPORTS=no ZORDECPT=, setpriv --reuid nobody --regid nogroup --clear-groups zorsql ";
    // The daemon is prodded every tenth of a second, for about two minutes at most, until the mail
    // has come. The lists and the mail are then removed, so that the next call waits for its own.
    const auto run_queue = [&] {
        site.run("for turn in $(seq 1200); do [ -e mailed ] && break; " + signal_daemon("USR1") +
                 "; sleep 0.1; done");
        return site.run("cat ?P[0-9]*; rm ?P[0-9]* mailed");
    };
    terminal user(command(as_nobody + "parts bolt"));
    answer(user, "Rate?", "2,5\r");
    answer(user, "Which part?", "5' 6\"\r");
    answer(user, "Batch queue to place", "\r\r\r");
    user.wait_for("on batch queue 0");
    const std::string list = run_queue();
    EXPECT_HOLDS(list, "5' 6\"");
    // The rate of 2,5 times 1.5 is 3.75, shown with one decimal and the decimal comma of ZORDECPT.
    EXPECT_HOLDS(list, "3,8");

    // What others write into the file until then isn't run.
    site.write_file("names.enq", "select part-name from parts\n");
    terminal later(command(as_nobody + "names"));
    answer(later, "Batch queue to place", "\r\r\r");
    later.wait_for("on batch queue 0");
    // The file is changed between queueing and running. The list must still hold names, so the
    // queue works from what was read when the enquiry was placed.
    site.write_file("names.enq", "select bins from parts\n");
    const std::string names = run_queue();
    EXPECT_NE(names.find("5' 6\""), std::string::npos) << names;
    EXPECT_EQ(site.run("ls ../tmp | grep -c enq || true"), "0\n");
}
