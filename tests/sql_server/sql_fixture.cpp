/*
 * Builds a small installation for each test, with a database, users and a running daemon, and
 * gives the tests the means to talk to it. SetUp makes private mounts and a folder, compiles and
 * runs the program made of the two texts below, and starts the daemon on port 27040; TearDown
 * stops it, waits for its sessions and removes the folder. Shell lines run in the data directory
 * and find the installation through environment variables that SetUp sets in the test process
 * itself. A test usually calls log_in() and then ask(), which turns the rows of a request, or its
 * error, into one string to compare.
 */
#include "tests/sql_server/sql_fixture.h"

#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>

#include "lib/file_contents.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "lib/values/stored_values.h"
#include "tests/support/file_text.h"
#include "tests/support/own_etc.h"
#include "tests/support/own_network.h"

// The tests compare names, widths and key order from here. A row of wide is 12 times 250
// characters long.
const std::string firm_definitions = R"(
FIELD cu-no PIC 9999  FIELD cu-name PIC X(6)  FIELD cu-since TYPE DATE  FIELD cu-sales PIC S9(5).99 OCCURS 12
FIELD or-no PIC 9(6)  FIELD or-qty PIC 9999  FIELD ln-no PIC 99  FIELD ln-parts PIC X(2) OCCURS 3
FIELD pay-sum PIC 9(12)  FIELD wide-text PIC X(250) OCCURS 12  FIELD big-no PIC 9(7)  FIELD big-copy PIC 9(7)
OBJECT custs TYPE ISAM FILE "custs" RECORD cu-no cu-name cu-since cu-sales END-RECORD KEY cu-no UNIQUE
OBJECT orders TYPE ISAM FILE "orders" RECORD or-no cu-no or-qty END-RECORD
  KEY cu-no or-no DESC UNIQUE  KEY or-qty
OBJECT order-lines TYPE ISAM FILE "lines" RECORD cu-no or-no ln-no ln-parts END-RECORD
  KEY ln-no  KEY or-no ln-no UNIQUE
OBJECT parts-list TYPE EXTERNAL FILE "parts.txt" RECORD ln-parts ln-no END-RECORD
OBJECT wages TYPE ISAM FILE "wages" RECORD cu-no pay-sum END-RECORD KEY cu-no UNIQUE
OBJECT wide TYPE SEQUENTIAL FILE "wide" RECORD wide-text END-RECORD
OBJECT gone TYPE ISAM FILE "gone" RECORD cu-no END-RECORD KEY cu-no
OBJECT big TYPE ISAM FILE "big" RECORD big-no big-copy END-RECORD KEY big-no UNIQUE
)";

// Fields keep their values from one INSERT to the next, so both orders belong to customer 1.
// order-lines and wide are created but stay empty, and gone never gets a file.
const std::string firm_rows = R"(
PROCEDURE main
  OPEN custs CREATE  OPEN orders CREATE  OPEN order-lines CREATE  OPEN wages CREATE  OPEN wide CREATE  OPEN big CREATE
  SET cu-no = 1  SET cu-name = "Abel"  SET cu-since = {d '2024-02-29'}  SET cu-sales[3] = 12.5  INSERT custs
  SET pay-sum = 999999999999  INSERT wages
  SET or-no = 10  SET or-qty = 9999  INSERT orders
  SET or-no = 11  SET or-qty = 2  INSERT orders
  SET cu-no = 2  SET cu-name = "Baker"  SET cu-since = {d '1985-01-01'}  SET cu-sales[3] = -4  INSERT custs
  SET pay-sum = 5  INSERT wages
  FOR big-no = 1 TO 2000  SET big-copy = big-no  INSERT big  END-FOR
END-PROCEDURE
)";

// --- sessions

static std::string text_of(std::string_view row, const result_column& column) {
    // The description of the column says where its bytes lie in the row. A row that is too short
    // shows up as a failed width below.
    const std::string_view bytes = row.substr(column.offset, column.width);
    EXPECT_EQ(static_cast<int>(bytes.size()), column.width);
    if (!is_numeric(column.desc)) return std::string(strip_trail(bytes));
    double number = 0;
    get_val(reinterpret_cast<const std::uint8_t*>(bytes.data()), column.desc, number);
    // Fifteen digits are enough to show the largest pay-sum, 999999999999, in full and 12.5
    // without zeros behind it.
    return text_format("%.15g", number);
}

std::vector<text_row> sql_session::rows_of(int operation, std::string_view data) {
    std::vector<text_row> rows;
    odbc_reply last = request(operation, statement, data);
    // The value of a successful reply is the number of columns, which has to agree with their
    // descriptions.
    if (last.status == 0) {
        const std::vector<result_column> all = columns(statement);
        EXPECT_EQ(static_cast<int>(all.size()), last.value);
        // Any status other than 0 ends the loop, the normal end as well as an error in the middle;
        // the rows read so far are kept.
        while ((last = request(odbc_fetch, statement)).status == 0) {
            rows.emplace_back();
            for (const result_column& column : all) rows.back().push_back(text_of(last.data, column));
        }
    }
    // Empty after a normal end, otherwise like "-1/0 ERROR ...". Each call sets it anew.
    failure = last.is_end() ? "" : text_format("%d/%d ", last.status, last.value).append(last.data);
    return rows;
}

std::string sql_session::ask(int operation, std::string_view data) {
    std::string text;
    // The address tells the first value of a row from the others, so both loops must go by
    // reference. Two rows of two values give "1|Abel; 2|Baker".
    for (const text_row& row : rows_of(operation, data))
        for (const std::string& value : row)
            text += (&value != &row[0] ? "|" : text.empty() ? "" : "; ") + value;
    // failure belongs to this request only because rows_of() has already run.
    return text + failure;
}

std::string sql_session::column_names() {
    std::string names;
    for (const result_column& column : columns(statement)) names += (names.empty() ? "" : " ") + column.name;
    return names;
}

// --- the installation

void sql_server::SetUp() {
    // Made once for the whole test process, while mounts and folder are made again for each test.
    static const own_network network;
    // The mounts become private at once, or those made below would also appear outside this
    // namespace.
    if (!network.ready || unshare(CLONE_NEWNS) != 0 ||
        mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
        GTEST_SKIP() << "needs the super-user";
    // mkdtemp writes the final name over the X's, so it needs a string that can be changed.
    std::string name = "/var/tmp/sqltest.XXXXXX";  // one test covers /tmp
    folder = mkdtemp(name.data());
    data = folder + "/data";
    // What is created from here on can be read by all users, as sessions run as ann and not as
    // root.
    umask(022);
    std::filesystem::create_directory(data);
    setenv("TALVEN", folder.c_str(), 1);
    get_talven();
    setenv("ZORDICT", (data + "/firm").c_str(), 1);
    setenv("TMPDIR", (folder + "/tmp").c_str(), 1);
    // Two variables for the daemon to inherit; a test looks for them in a session.
    setenv("APP_PASSWORD", "secret", 1);
    setenv("APP_COLOUR", "green", 1);
    // ann, bob and eve share the main group 7001; only ann is also in books.
    write_file("../passwd",
               "root:x:0:0::/:\nann:x:7001:7001::/:\nbob:x:7002:7001::/:\neve:x:7003:7001::/:\n");
    write_file("../group", "root:x:0:\nstaff:x:7001:\nbooks:x:7010:ann\n");
    ASSERT_EQ(shell(making_own_etc), 0);
    for (const std::string list : {"/passwd", "/group"})
        ASSERT_EQ(mount((folder + list).c_str(), ("/etc" + list).c_str(), nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(shell("cd .. && chmod 755 . && mkdir -m 1777 tmp && " configuration_script " $TALVEN && "
                    "ln -s " built_installation
                    "/bin/zor* bin && printf 'ann:8\\nbob:5\\n' >> lib/zoruser && echo '" +
                    std::string(ann_password) + "' | zorpwd ann"),
              0);
    // Creates and loads the dictionary that ZORDICT names, which the daemon needs when it starts.
    run_4gl(firm_definitions + firm_rows, "firm");
    // The daemon is started from the folder with TALVEN as a relative path, and what it writes
    // goes to "messages" for TearDown to look through.
    ASSERT_EQ(shell("chmod go-w * && ZORUSRDICT=$PWD/own zordict create own && "
                    "cd .. && ZORUSRDICT=$PWD/data/own TALVEN=. zordbc -p 27040 >> messages 2>&1"),
              0);
}

void sql_server::TearDown() {
    // Nothing was set up if SetUp skipped the test.
    if (folder.empty()) return;
    shell("zordbc -s -p 27040 2> /dev/null");
    // Sessions go on after the daemon has stopped, and they may still write messages or use the
    // folder.
    wait_until([&] { return sessions().empty(); });
    const std::string messages = read_file("../messages");
    EXPECT_EQ(messages.find("Sanitizer"), messages.npos) << messages;
    // The two files are mounted on top of /etc, so they go first.
    for (const char* mounted : {"/etc/passwd", "/etc/group", "/etc"}) umount2(mounted, MNT_DETACH);
    std::filesystem::remove_all(folder);
}

int sql_server::shell(const std::string& line) const {
    // Each line starts anew in the data directory, so a cd or a variable set in one doesn't last
    // until the next.
    const int status = std::system(("cd " + data + " && PATH=$TALVEN/bin:$PATH && " + line).c_str());
    return WEXITSTATUS(status);
}

std::string sql_server::output_of(const std::string& line) const {
    // The braces make the redirections hold for all commands of the line. With empty input no
    // program waits for a key.
    const int status = shell("{ " + line + "; } < /dev/null > $TALVEN/output 2>&1");
    return read_file("../output") + '=' + std::to_string(status);
}

void sql_server::write_file(const std::string& path, const std::string& text) const {
    // The stream is closed at the end of the statement, so the next command finds the whole text.
    std::ofstream(data + '/' + path) << text;
}

std::string sql_server::read_file(const std::string& path) const {
    return file_text(data + '/' + path);
}

void sql_server::run_4gl(const std::string& source, const std::string& dictionary) const {
    write_file("program.spl", source);
    std::string line = "zorcmp -lnw program && zorspl -b 0 program";
    // The old dictionary goes with all files that begin with its name, so a test can load other
    // definitions under the same one.
    if (!dictionary.empty())
        line += " && rm -f " + dictionary + "* && zordict create $PWD/" + dictionary +
                " && zordict load $PWD/" + dictionary + " program.op6";
    const std::string output = output_of(line);
    ASSERT_TRUE(output.ends_with("=0")) << output;
}

std::unique_ptr<sql_session> sql_server::log_in(const std::string& more_settings) const {
    auto session = std::make_unique<sql_session>();
    // A failed log-in is noted, but the session is returned all the same. More settings have to
    // start with a semicolon, as they are put right behind the directory.
    EXPECT_EQ(session->log_in("DSN=firm;UID=ann;DIR=" + data + more_settings, ann_password).status, 0);
    session->statement = session->new_statement();
    return session;
}

std::vector<utab_entry> sql_server::sessions() {
    std::vector<utab_entry> all = read_session_table().value();
    // The table also has free entries, with pid 0, and those of other programs.
    std::erase_if(all,
                  [](const utab_entry& entry) { return entry.pid == 0 || entry.program != "TALVEN ODBC"; });
    return all;
}

void sql_server::wait_until(const std::function<bool()>& has_happened) {
    // Looks at once and then every 20 milliseconds, for about two minutes. After that the test is
    // marked as failed but goes on.
    for (int tries = 0; tries < 6000; ++tries, usleep(20'000))
        if (has_happened()) return;
    ADD_FAILURE() << "waited in vain";
}
