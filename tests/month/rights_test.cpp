// A clerk who owns files among those of others tries to act with their rights. Each test does what he would
// do.
#include <csignal>
#include <memory>

#include "lib/file_contents.h"
#include "tests/month/firm.h"

namespace {

// Carl looks after the data, and ann is a clerk.
struct rights : testing::Test {
    static inline std::unique_ptr<firm> shared_site;

    static void SetUpTestSuite() {
        if (!firm::can_have_own_machine()) return;
        shared_site = std::make_unique<firm>();
        shared_site->run("printf 'ann:5\\nbob:5\\ncarl:9\\n' >> ../lib/zoruser");
        shared_site->as("carl", R"(touch ../log/books
            printf 'logfile=%s\nlogging=yes\n' $TALVEN/log/books > .zor_db)");
    }
    static void TearDownTestSuite() { shared_site.reset(); }
    void SetUp() override {
        if (!shared_site) GTEST_SKIP() << "needs the super-user";
    }

    static const firm& site() { return *shared_site; }
    static std::string text_of(const std::string& path) { return file_contents(path).value_or("none"); }
};

constexpr char first_line[] = "root:x:0:0::/:/bin/sh", open_door[] = "root::0:0:x:/:/bin/sh";

}  // namespace

TEST_F(rights, recovery_changes_only_what_the_owner_of_the_database_may_change) {
    const std::string before = text_of("/etc/passwd");
    ASSERT_TRUE(before.starts_with(first_line));
    const std::string notes = R"(
        FIELD words PIC X(21)
        OBJECT notes TYPE ISAM FILE "notes" RECORD words END-RECORD KEY words
        PROCEDURE main )";
    site().write_file("../programs/noted.spl", notes + "SET words = \"" + open_door +
                                                   R"(" OPEN notes CREATE INSERT notes END-PROCEDURE)");
    site().write_file("../programs/undone.spl", notes + R"(
          TRANSACTION BEGIN
          GET notes FIRST LOCK
          SET words = ")" + first_line + R"("
          UPDATE notes
          ACCEPT words @ 3,10 TITLE "Waiting"
        END-PROCEDURE)");
    site().as("carl", "cd ../programs && zorcmp -ln noted && zorcmp -ln undone");
    site().as("ann", "zorspl -b 0 noted");
    site().as("carl", ": > ../log/books");
    terminal ann = site().at_terminal("ann", "zorspl undone");
    ann.wait_for("Waiting");
    kill(ann.process(), SIGKILL);
    ann.wait_for_end();
    site().as("ann", "rm notes.lok && mv notes.dat kept && ln -s /etc/passwd notes.dat");
    for (const char* recovery : {"zorroll -c", "echo locked=Repair >> .zor_db && zorroll -F"}) {
        EXPECT_THROW(site().run(recovery), std::runtime_error);
        EXPECT_EQ(text_of("/etc/passwd"), before) << recovery;
    }

    site().as("carl", "sed -i /locked/d .zor_db && mv kept notes.dat");
    EXPECT_HOLDS(site().run("zorroll -c"), "1 uncommitted transaction rolled back");
    EXPECT_HOLDS(text_of(site().directory / "notes.dat"), open_door);
}
