// A firm's month: all programs together, on a real installation, for three ordinary users and an operator.
#include <gtest/gtest.h>

#include <csignal>

#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/text.h"
#include "lib/values/stored_values.h"
#include "tests/month/firm.h"
#include "tests/screens/clerk.h"
#include "tests/support/odbc_client.h"

using namespace keys;

// The broker's port stands again as text in the zorapi.conf that take_orders writes.
constexpr int broker_port = 7000, sql_port = 27033;
const std::string menu = "Quit", question = "Confirm (Y/N)?", asks_for_item = "F1 lists the items";

// The state of the files as text, with blanks at line ends and empty lines removed. Taken before
// and after a repair or conversion, it shows whether something was lost.
static std::string books(const firm& site) {
    return site.as("carl", "zorspl -b 0 books > ~/books && sed -e 's/ *$//' -e '/^$/d' ~/books");
}

// Used again whenever a source has changed. The umask leaves new files writable for the group, so
// chmod takes that away from ann and bob afterwards.
static void compile_all(const firm& site) {
    site.as("carl", R"(cd ../programs && for source in *.spl; do zorcmp -ln $source || exit; done &&
                       zordict load $ZORDICT month_end.op6 && chmod -R g-w .)");
}

// Nobody is at work meanwhile.
static void take_backup_and_start_log(const firm& site) {
    // Copy, empty log, logging on, in this order: backup and log then join without a gap, and the
    // one rolled over the other must give the present files.
    site.as("carl", R"(rm -rf ~/backup && mkdir ~/backup && cp -p *.dat *.idx ~/backup && : > ../log/books &&
                       printf 'logfile=%s\nlogging=yes\n' $TALVEN/log/books > .zor_db)");
}

static void open_the_books(const firm& site) {
    site.run(R"(printf 'ann:5:::Ann Archer\nbob:5:::Bob Baker\ncarl:9:::Carl Cooper\n' >> ../lib/zoruser &&
                echo 'Open sesame' | zorpwd carl &&
                install -m 666 /dev/null ../paper && echo "lp, dev=$TALVEN/paper" > ../lib/printers)");
    // Without its FILE clause the month end's report goes to the spool, where run_the_month_end
    // looks for it. The change has to come before the compilation.
    site.as("carl",
            R"(sed -i 's/ FILE "month_end.txt"//' ../programs/month_end.spl && zordict create $ZORDICT)");
    compile_all(site);
    site.as("carl",
            "cp ../programs/*.csv . && zorspl -b 0 load_prices && zorspl -b 0 enter_orders && rm *.csv");
    // Comes after the first orders, so these are in the backup and the log holds only what
    // follows.
    take_backup_and_start_log(site);
}

// Bob's programs see no file: they work in his home, through the file server.
static terminal remote_desk(const firm& site) {
    return site.at_terminal("bob", "-C ~ ZORSERVER=localhost:$TALVEN/data zorspl desk");
}

static void take_orders(const firm& site) {
    // The test itself plays the broker, and must listen before zorapimgr is started and connects.
    const listener broker(broker_port);
    site.as("root", R"(zorserver $TALVEN/data && cat > ../lib/zorapi.conf << END && zorapimgr firm
[Dataset.firm]
data-dir="$TALVEN/data"
[Broker]
Host="127.0.0.1", Port="7000"
[Services]
program="$TALVEN/programs/web_orders", login="carl"
END
)");
    // The first connection is the manager's. The service makes the second one, and only after it
    // was asked for.
    const file_descriptor manager = broker.accept();
    ASSERT_EQ(ask(manager, "launch-service (program=\"" +
                               (site.installation / "programs/web_orders").string() + "\")"),
              "status=0");
    const file_descriptor service = broker.accept();
    // The service sends two lines for a call, its answer and "ready". Both must be read, or the
    // second would pass for the answer to the next call.
    const auto web_order = [&](const std::string& values) {
        const std::string answer = ask(service, "call take-order (" + values + ")");
        EXPECT_EQ(next_line(service), "ready");
        return answer;
    };

    terminal ann = site.at_terminal("ann", "zorspl desk"), bob = remote_desk(site);
    for (terminal* clerk : {&ann, &bob}) clerk->wait_for(menu);
    press(bob, "ce1004\rCafé Müller\rBath\r", question);
    press(bob, "y\r" + cancel + cancel, menu);
    // Both have a transaction open when the web shop calls.
    press(ann, "oe7\r24/11/2026\r1004\ry\rb-100\r3\r", question);
    press(bob, "oe8\r24/11/2026\r1001\ry\rb-100\r5\r", question);
    ann.wait_for("37.50");
    bob.wait_for("62.50");
    // B-100 costs 12.50, so 3, 5 and 2 pieces make 37.50, 62.50 and 25.
    EXPECT_EQ(web_order("new-order=9, buyer=1003, wanted=\"B-100\", pieces=2"), "status=0 (costs=\"25\")");
    // Only one D-450 is in stock, as the books show after recovery, so two are refused and nothing
    // is charged.
    EXPECT_EQ(web_order("new-order=10, buyer=1003, wanted=\"D-450\", pieces=2"), "status=1 (costs=\"0\")");
    for (terminal* clerk : {&ann, &bob}) press(*clerk, "y\r", asks_for_item);
    for (terminal* clerk : {&ann, &bob}) press(*clerk, cancel, "Remove");
    // Bob raises his 5 pieces to 6, which makes 75.00; Ann makes hers 4 below, for 50.00. With the
    // web order's 2 that is 12 pieces of B-100 in all.
    press(bob, "c6\ry\r" + cancel + cancel, menu);
    bob.type("q");
    EXPECT_EQ(bob.wait_for_end(), 0);
    press(ann, "c4\ry\r", "50.00");

    // Ann's next line is in the file, and its stock not yet booked, when her program dies.
    terminal carl = site.at_terminal("carl", "zorspl stocktaking");
    // Carl must have his item on the screen first, since it is what Ann's program then has to wait
    // for.
    carl.wait_for("Spanners on the shelf");
    press(ann, "es-005\r1\ry\r", "WAITING FOR items");
    // SIGKILL leaves the program no chance to undo its half-done work; that is left to recover.
    // The expected status is 128 + 9 = 137.
    kill(ann.process(), SIGKILL);
    EXPECT_EQ(ann.wait_for_end(), 128 + SIGKILL);
    carl.type("2\r");
    EXPECT_EQ(carl.wait_for_end(), 0);
    site.as("root", "zorapimgr -s firm && zorserver -s");
    EXPECT_EQ(site.processes_left(), "");
}

static void recover(const firm& site) {
    site.as("root", "zorroll -C");
    // Order 7 must have its first line only, without the S-005 that Ann could not finish. Stock of
    // S-005 is the 2 that Carl has counted.
    const std::string recovered = books(site);
    // The output of books is not converted, so the café's name is compared in the site's Latin-1
    // bytes.
    EXPECT_HOLDS(recovered,
                 "1004 Caf\xE9 M\xFCller         Bath\nB-100  24\nD-450   1\nN-100  26\nS-005   2\n");
    EXPECT_HOLDS(recovered,
                 "\n    7 1 B-100  4   50.00\n    8 1 B-100  6   75.00\n    9 1 B-100  2   25.00\n");
    EXPECT_HOLDS(site.run("cat ../zorroll.log"), "order_lines");
}

// Baker 298 + 75 less 5 %, Harbour 138.40 less 2.5 %, Mill Lane 25, the café 50.
const std::string all_customers = "564.29";

static void run_the_month_end(const firm& site) {
    site.as("carl", "zorbatch -q s month_end 11 2026");
    // The job is already waiting when the daemon starts, and the mail tells that it has ended
    // before the daemon is stopped.
    site.as("root", "zorbatch -d");
    site.wait_until_true("grep -q '^Subject: ' /var/mail/carl");
    site.as("root", "zorbatch -s");

    terminal carl = site.at_terminal("carl", "zorprint");
    carl.wait_for("Enter a spool file name");
    press(carl, "\r\r", "Print Show Remove");
    press(carl, "s", "Café Müller          Bath");
    press(carl, "n", "End of Report");
    // 373 less 5 % is 354.35 and 138.40 less 2.5 % is 134.94; with 25 and 50 that makes 564.29.
    EXPECT_HOLDS(carl.screen(), "All customers                             " + all_customers);
    press(carl, cancel, "Remove the report ?");
    carl.type("n");
    // The same question is expected again on the next line. While the old one was still on the
    // screen it would be taken for the new one.
    carl.wait_until_gone("Remove the report ?");
    press(carl, "p", "Remove the report ?");
    // He hangs up with the question open, which must not lose what was printed.
    carl.hang_up();
    carl.wait_for_end();
    EXPECT_HOLDS(site.run("cat ../paper"), all_customers);

    // The quotes matter: the shell would take a bare #P for the start of a comment.
    site.as("carl", R"(zorprint -t -h -q '#P' ~/november.html &&
                       printf 'Month end\nThe figures of November.\n' | zorsendmail -a ~/november.html ann)");
    terminal ann = site.at_terminal("ann", "-C ~ zormail -r");
    ann.wait_for("The figures of November.");
    press(ann, "x", "Email Address");
    press(ann, "a", "Extract Attachments");
    press(ann, "e", "Attachments processed");
    press(ann, enter, "Appointments");
    leave(ann);
    // cmp compares the files byte for byte, after a journey through zorsendmail and Ann's mailbox.
    EXPECT_HOLDS(site.as("ann", "cmp ~/november.html ~carl/november.html && cat ~/november.html"),
                 all_customers);
}

static void ask_for_the_totals(const firm& site) {
    const std::string owed = site.as("bob", R"(zorsql -b ../programs/owed > /dev/null && cd reports &&
                                               zorprint -t -q $(ls *.xml) ~/owed && cat ~/owed)");
    EXPECT_HOLDS(owed, all_customers);
    // What was ordered before the discount, so 1001 has its full 298 + 75 = 373 here and not
    // 354.35. The enquiry and the SQL statement must both give this text.
    const std::string ordered = "1001,373.000000\n1002,138.400000\n1003,25.000000\n1004,50.000000\n";
    site.write_file("../home/bob/ordered.enq", R"(
        SELECT cust-no sum(amount) FROM orders, order-lines
        WHERE month(ordered-on) = 11 AND orders.order-no = order-lines.order-no GROUP BY cust-no
    )");
    EXPECT_EQ(site.as("bob", "zorsql -l ~/ordered | tr -d '\\r'"), ordered);

    site.as("root", "zordbc");
    odbc_client client(sql_port);
    ASSERT_EQ(client.log_in("DSN=firm;UID=carl;DIR=" + site.directory.string(), "Open sesame").status, 0);
    const int statement = client.new_statement();
    ASSERT_EQ(client
                  .request(odbc_execute, statement,
                           "select o.cust_no, sum(l.amount) from orders o, order_lines l where o.order_no = "
                           "l.order_no and month(o.ordered_on) = 11 group by o.cust_no")
                  .status,
              0);
    const std::vector<result_column> columns = client.columns(statement);
    std::string rows;
    for (odbc_reply row; (row = client.request(odbc_fetch, statement)).status == 0;) {
        double values[2] = {};
        for (const int i : {0, 1})
            get_val(reinterpret_cast<const std::uint8_t*>(&row.data[columns.at(i).offset]), columns[i].desc,
                    values[i]);
        // Written the way zorsql prints its numbers, 1001,373.000000, so that one expected string
        // serves for both.
        rows += text_format("%.0f,%f\n", values[0], values[1]);
    }
    EXPECT_EQ(rows, ordered);
    site.as("root", "zordbc -s");
}

static void expect_backup_and_log_to_give_the_files(const firm& site) {
    const std::string before = books(site);
    site.as("carl", "rm *.dat *.idx *.lok && cp -p ~/backup/* .");
    // The backup alone must differ from the present files. If it did not, the log would have
    // nothing to add and the comparison at the end would prove nothing.
    EXPECT_NE(books(site), before);
    // The line with `locked` stands in .zor_db only while zorroll rolls the log forward. After
    // that bcheck goes over the indexes that were rebuilt.
    site.as("carl",
            "echo locked=Restoring >> .zor_db && zorroll -F && sed -i /^locked/d .zor_db && bcheck *.idx");
    EXPECT_EQ(books(site), before);
}

static void give_customers_a_telephone(const firm& site) {
    const std::string before = books(site);
    // Phone goes in front of town, so the town moves within the record and the existing files no
    // longer fit. VERSION "a" marks the new layout.
    site.as("carl",
            R"(sed -i -e 's/^FIELD town .*/&\nFIELD phone PIC X(12)/' -e 's/FILE "customers"/& VERSION "a"/' \
                           -e 's/cust-name town END/cust-name phone town END/' ../programs/files.inc &&
                       sed -i 's/^  CONFIRM$/  ACCEPT phone @ 11,30 TITLE "Phone"\n&/' ../programs/customer_form.spl)");
    compile_all(site);
    // Logging is switched off for the conversion. The ls must find nothing, which shows that the
    // files under the old name are gone.
    site.as("carl", "sed -i s/=yes/=no/ .zor_db && zorcopy -b -y && ! ls customers.* 2> /dev/null");
    // The report knows nothing of telephones, so it must read as it did before.
    EXPECT_EQ(books(site), before);
    take_backup_and_start_log(site);

    terminal ann = site.at_terminal("ann", "zorspl customer_form");
    ann.wait_for("Baker & Sons");
    // This change is the only entry in the new log. Without it the second check of backup and log
    // would find no difference between the backup and the files, and fail.
    press(ann, "c\rOtley\r0113 4960\ry\r", "Otley");
    ann.wait_until_gone(question);
    leave(ann);
}

static void expect_nothing_left(const firm& site) {
    EXPECT_EQ(site.processes_left(), "");
    // The test reads the session table itself through the library, which needs to be told in its
    // own environment where the installation is.
    setenv("TALVEN", site.installation.c_str(), 1);
    get_talven();
    const std::vector<utab_entry> sessions = read_session_table().value();
    for (const utab_entry& session : sessions)
        EXPECT_EQ(session.pid, 0) << session.user << ' ' << session.program;
    // Only the SQL server keeps its pid file.
    EXPECT_EQ(site.run(R"(cd .. && find /tmp tmp batch -mindepth 1 ! -name error.log ! -path 'batch/KEY_*' &&
                          find . /var/mail -name '*.pid' ! -name zordbc.pid -o -name '*.lock' -o -name '*.tmp' -o -name '*~' &&
                          tail -n +2 /proc/sysvipc/msg && { grep -v '^zorapimgr: ' lib/error.log; cat batch/error.log; })"),
              "");
}

TEST(a_firm, keeps_its_books_for_a_month) {
    if (!firm::can_have_own_machine()) GTEST_SKIP() << "needs the super-user";
    // Not const, because programs_never_started uses up the recorded events.
    firm site;
    open_the_books(site);
    // An ASSERT ends only the function it stands in. This wrapper ends the month as well, since
    // all later figures rest on these orders.
    ASSERT_NO_FATAL_FAILURE(take_orders(site));
    recover(site);
    run_the_month_end(site);
    ASSERT_NO_FATAL_FAILURE(ask_for_the_totals(site));
    // A conversion is not logged: it ends one log, and the next begins with a new backup.
    expect_backup_and_log_to_give_the_files(site);
    give_customers_a_telephone(site);
    // The second round covers the files in their new layout, with the backup and log begun after
    // the conversion.
    expect_backup_and_log_to_give_the_files(site);
    expect_nothing_left(site);

    do_odd_jobs(site);
    EXPECT_EQ(site.processes_left(), "");
    // Comes last, since the watch on bin has collected openings ever since the installation; a
    // name left over is a program that neither the month nor the odd jobs have used.
    EXPECT_EQ(site.programs_never_started(), std::set<std::string>{});
}
