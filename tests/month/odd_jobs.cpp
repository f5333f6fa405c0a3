// The programs that a month can do without. Each has tests of its own; here it shows that it works as
// installed.
#include <gtest/gtest.h>
#include <sys/socket.h>

#include "tests/month/firm.h"
#include "tests/screens/clerk.h"

using namespace keys;

static void use_the_small_tools(const firm& site) {
    const std::pair<const char*, const char*> cases[] = {
        {"opinfo -a ../programs/web_orders", "take-order"},
        {"opstat ../programs/month_end", "Total objects = 4"},
        {"cp items.idx ~ && idxstamp -v 4 ~/items && od -An -j11 -N1 -tu1 ~/items.idx", " 4\n"},
        {"termcomp -o ~/terminals ../programs/xterm.ti && termdump ~/terminals/x/xterm", "kf1=\\EOP"},
        {"cd ../programs && ZORLANGDIR=~ ZORLANGUAGE=fr zorcmpnls -x desk", "'Order book'"},
        {"printf %s 'a\\tb' | escfilter", "a\tb"},
        {"pclconv ../paper", "All customers"},
        {"zorsql -H ~/sales.html ../programs/sales && cat ~/sales.html", "Harbour Garage"},
        {"cd reports && zorxmlprint *.xml lp && cat ../../paper", "Less %"},
        {"cp reports/*.xml ~/bare.xml && zorxmlprint ~/bare.xml lp; echo \"<$?>\"",
         "<255>"},  // to printfault
    };
    for (const auto& [line, answer] : cases) EXPECT_HOLDS(site.as("carl", line), answer) << line;

    terminal carl = site.at_terminal("carl", "zorexec objfiles -o items");
    carl.wait_for("total records = 4");
    press(carl, cancel, "Press RETURN to continue");
    carl.type(enter);
    EXPECT_EQ(carl.wait_for_end(), 0);
}

static void send_to_a_print_server(const firm& site) {
    const listener server(4000);
    terminal carl = site.at_terminal("carl", "zorxmlspool localhost reports/*.xml");
    const file_descriptor connection = server.accept();
    write_all(connection.get(), std::string(10, '\0'));  // it agrees to everything
    std::string received;
    read_blocks(connection.get(), [&](std::string_view bytes) { return received += bytes, true; });
    EXPECT_HOLDS(received, "Harbour Garage");
    EXPECT_EQ(carl.wait_for_end(), 0);
}

static void serve_on_a_port(const firm& site) {
    site.as("root", "(umask 077; echo 6801,prices,carl,,web_shop > ../ports); zorapiports ../ports");
    site.wait_until_true(R"sh(bash -c 'exec 3<> /dev/tcp/127.0.0.1/6801 &&
                            echo "call ask-price (wanted=S-005)" >&3 && head -n 1 <&3' | grep Spanner)sh");
    site.as("root", "zorapiports -s");
}

static void tell_everybody(const firm& site) {
    terminal ann = site.at_terminal("ann", "zorspl desk");
    ann.wait_for("Quit");
    terminal bob = site.at_terminal("bob", "zorwrite -a");
    bob.wait_for("Notice:");
    bob.type("Backup at six\r");
    ann.wait_for("Backup at six");
    EXPECT_EQ(bob.wait_for_end(), 0);
    ann.hang_up();
    ann.wait_for_end();
}

// It has the last backup under the master's names, and gets the correction that was made since.
static void keep_a_mirror(const firm& site) {
    site.as("root",
            "cp -a ~carl/backup ../mirror && cp -p .zor_db ../mirror && "
            "install -d -o carl -g books ../mirror_log && zorcplog");
    terminal root = site.at_terminal("root", R"(unshare -m sh -c 'mount --bind ../mirror ../data &&
        mount --bind ../mirror_log ../log && cd ../data && exec zorroll -m localhost')");
    root.wait_for("Continue? [Y/N]");
    press(root, "y\r", "Catching Up");
    site.wait_until_true("cmp ../log/books ../mirror_log/books");
    site.as("root", "zorcplog -s");
    root.wait_for("Enter Y to re-connect, or N to abort");
    root.type("n\r");
    root.wait_for("zorroll.log created");
    root.type(enter);
    root.wait_for_end();
    site.run("grep -q Otley ../mirror/customersa.dat");
}

static void build_an_enquiry(const firm& site) {
    site.as("bob",
            "mkdir ~/kept && echo 'select town from customers' > ~/kept/towns.enq && chmod a-w ~/kept");
    terminal bob = site.at_terminal("bob", "zorenq ~/kept/towns.enq");
    bob.wait_for("Comment ");
    press(bob, "w", "WHERE CONDITION");
    press(bob, "ccust-no = 1003" + finish + "a", "Comment ");
    press(bob, cancel, "Save changes ?");
    bob.type("y");
    EXPECT_EQ(bob.wait_for_end(), 0);
    EXPECT_EQ(site.as("bob", "zorsql -l ~/kept/towns"), "\"York\"\r\n");
}

// Only an ordinary user may.
static void queue_an_enquiry(const firm& site) {
    site.write_file("../home/bob/cheap.enq",
                    "SELECT item-no price FROM items WHERE price < INPUT \"Below\"\n");
    site.run("> /var/mail/bob");
    site.as("root", "zorbatch -d");
    terminal bob = site.at_terminal("bob", "zorsql ~/cheap");
    bob.wait_for("Below?");
    press(bob, "9.95\r", "Batch queue to place enquiry in");
    expect_message(bob, "7\r", "Enter 0, 1, 2 or 3 only");
    press(bob, "0\r\r\r", "PRESS <ENTER>");
    press(bob, enter, "OK");
    bob.type(enter);
    EXPECT_EQ(bob.wait_for_end(), 0);
    site.wait_until_true("grep -q '^Subject: ' /var/mail/bob");
    site.as("root", "zorbatch -s");
    const char* const print =
        "zorprint -t -q $(ls -t *.xml | head -n 1) ~/cheap && grep '[.]..$' ~/cheap | tr -s ' '";
    EXPECT_EQ(site.as("bob", "cd reports && " + std::string(print)), "N-100 7.25\nS-005 9.90\n");
}

static void paint(const firm& site) {
    site.as(
        "carl",
        R"(cp ../programs/owed.enq ~ && printf 'screen main\n  display "Stock" @2,2\nend_screen\n' > ~/new.spl &&
                       printf '#!/bin/sh\nsed -i s/Stock/Items/ $1\n' > ~/editor && chmod +x ~/editor &&
                       VISUAL=~/editor zorwp ~/new.spl)");
    terminal screen = site.at_terminal("carl", "-C ~ zorpaint -I new");
    screen.wait_for("Items");
    screen.type("ntjtZZ");
    EXPECT_EQ(screen.wait_for_end(), 0);
    EXPECT_HOLDS(site.as("carl", "cat ~/new.spl"), "display \"Items\" @3,2");

    terminal report = site.at_terminal("carl", "-C ~ zorr_pnt owed.enq");
    report.wait_for("whole report");
    press(report, down + enter, "Less %");
    press(report, "oj9r-\rZZ", "whole report");
    leave(report);
    EXPECT_HOLDS(site.as("carl", "cat ~/owed.enq"), "9\"-\"");
}

void do_odd_jobs(const firm& site) {
    for (const auto job : {use_the_small_tools, send_to_a_print_server, serve_on_a_port, tell_everybody,
                           keep_a_mirror, build_an_enquiry, queue_an_enquiry, paint})
        EXPECT_NO_THROW(job(site));
}
