// What becomes of programs and their transactions when the file server is killed.
#include <set>
#include <sstream>

#include "lib/text.h"
#include "tests/servers/clients.h"

// Kills the file server's sessions at chosen moments and checks that the files, the messages and
// the later work of a client still agree. SetUp stores the path of the daemon's pid file here,
// which has to happen before kill_sessions reads it. A client plans a death in the shared variable
// below; the replaced recv counts answers down to it and kills the sessions in the middle of a
// receive. The first test walks through the moments of a transaction this way, the other two kill
// between calls.
static std::string server_pid_file;

static void kill_sessions() {
    // stoi skips blanks before the number and stops after its digits, so padding or a line end in
    // the file does no harm.
    const std::string daemon = std::to_string(std::stoi(file_text(server_pid_file)));
    // Only the daemon's children are killed, so the daemon itself can start new sessions
    // afterwards.
    const std::string list = "/proc/" + daemon + "/task/" + daemon + "/children";
    // A killed child stays listed until the daemon has reaped it, so the list is read again each
    // millisecond until it is empty. The stream holds its own copy of the list, which is why the
    // same string can take the single pids.
    for (std::string sessions; !(sessions = file_text(list)).empty(); usleep(1000))
        for (std::istringstream each(sessions); each >> sessions;) kill(std::stoi(sessions), SIGKILL);
}

// After how many answers the server is killed, and whether the client still gets the last one.
static struct {
    // Zero means that no death is planned; recv then passes everything on uncounted.
    int answers = 0;
    bool is_heard = false;
} death;

// The clients' library receives with this one.
extern "C" ssize_t recv(int socket, void* bytes, std::size_t size, int flags) {
    // Calling recv here would call this function again.
    const ssize_t count = recvfrom(socket, bytes, size, flags, nullptr, nullptr);
    // Only receives without flags that brought bytes count. With answers at 2, the first leaves 1
    // and is passed on, the second reaches 0 and goes on to the kill. The 0 left behind also
    // switches the counting off.
    if (count <= 0 || flags != 0 || death.answers == 0 || --death.answers != 0) return count;
    kill_sessions();
    // The bytes have already left the socket. Returning 0 in their place looks like a connection
    // closed by the other side, so the client can't tell whether its request was carried out.
    return death.is_heard ? count : 0;
}

namespace {

struct lost_servers : server_clients {
    void SetUp() override {
        server_clients::SetUp();
        // A skip in the base's SetUp only returns from that function, so it has to be asked for
        // here.
        if (IsSkipped()) return;
        server_pid_file = folder / "lib/zorserver.pid";
        std::ofstream(data / ".zor_db") << "logfile=" << (folder / "log").string() << "\nlogging=yes\n";
        std::ofstream{folder / "log"};
        chmod((folder / "log").c_str(), 0666);
    }
};

constexpr double step = 10;

}  // namespace

// Adds to a record of each file. What the program is told; nothing when it has ended before the server's
// death.
static std::string add_to_all(const std::vector<std::string>& files, decltype(death) planned,
                              bool in_commit) {
    test_program program(files);
    // Done before any death is planned, so the answers to opening are not counted.
    for (auto& object : program.objects) EXPECT_EQ(open_file_ex(object, std::nullopt, 0), 0);
    if (!in_commit) death = planned;
    std::string told;
    try {
        EXPECT_EQ(begin_trans(), 0);
        for (auto& object : program.objects) {
            EXPECT_EQ(read_customer(object, "0001", get_lock), 0);
            set_amount(object, amount_of(object) + step);
            EXPECT_EQ(update(object, get_lock), 0);
        }
        // Counting from here on puts the death among the answers to the commit.
        if (in_commit) death = planned;
        // The open bracket lets the caller search this text and the messages of an ended program,
        // such as "COMMIT TRANS (committed, except perhaps", in the same way.
        told = commit_trans() == 0 ? "(committed" : "(rolled back";
    } catch (const program_ended& end) {
        rollback_trans();  // as the run time does before it reports
        told = end.text;
    }
    // A count still above zero shows that the transaction was over before the planned answer came,
    // so the caller gets the empty text. The exchange also disarms recv before the program is
    // destroyed.
    return std::exchange(death.answers, 0) == 0 ? told : "";
}

static double amount_in(const std::string& path) {
    test_program program({path});
    EXPECT_EQ(read_customer(program.objects[0], "0001"), 0) << path;
    close_file(program.objects[0], false);
    // The record stays in the object after its file is closed.
    return amount_of(program.objects[0]);
}

TEST_F(lost_servers, leave_whole_transactions_and_tell_what_became_of_them) {
    struct place {
        std::string named, file, label;  // as messages call it
    };
    const std::string own = data / "own";
    // The first case names the server in front of the path; the second has a default server, so a
    // bare name goes there and a leading colon means this machine. The doubts are the messages
    // with "perhaps" that must turn up, no more and no fewer.
    const struct {
        std::string default_server;
        std::vector<place> places;
        std::set<std::string> doubts;
    } cases[] = {
        {"",
         {{"localhost:first", data / "first", "SERVER localhost"}, {own, own, "this machine"}},
         {"COMMIT TRANS (rolled back, except perhaps on SERVER localhost)"}},
        {"localhost:" + data.string(),
         {{"first", data / "first", "SERVER localhost"},
          {"127.0.0.1:" + (data / "second").string(), data / "second", "SERVER 127.0.0.1"},
          {":" + own, own, "this machine"}},
         {"COMMIT TRANS (rolled back, except perhaps on SERVER localhost)",
          "COMMIT TRANS (committed, except perhaps on SERVER 127.0.0.1)"}},
    };
    use_network = 0;
    for (const char* name : {"first", "second", "own"}) {
        test_program program({data / name});
        EXPECT_EQ(open_file_ex(program.objects[0], std::nullopt, open_create), 0);
        set_customer(program.objects[0], "0001");
        EXPECT_EQ(insert(program.objects[0], 0), 0);
        close_file(program.objects[0], false);
    }
    ASSERT_EQ(std::system(("chmod 666 " + data.string() + "/*").c_str()), 0);
    for (const auto& [default_server, places, doubts] : cases) {
        setenv("ZORSERVER", default_server.c_str(), 1);
        std::vector<std::string> files;
        for (const auto& place : places) files.push_back(place.named);
        std::set<std::string> doubted;
        // Each answer is tried twice, first unheard and then heard: moment 0 is answer 1 unheard,
        // moment 1 is answer 1 heard, moment 5 is answer 3 heard. The loop ends when the planned
        // answer lies beyond the transaction.
        for (int moment = 0;; ++moment) {
            std::vector<double> before;
            for (const auto& place : places) before.push_back(amount_in(place.file));
            EXPECT_EQ(client_status(start_client([&] {
                          std::ofstream(data / "told")
                              << add_to_all(files, {1 + moment / 2, moment % 2 != 0}, places.size() > 2);
                          return 0;
                      })),
                      0);
            ASSERT_FALSE(HasFailure());  // the next child would inherit it
            const std::string told = file_text(data / "told");
            SCOPED_TRACE("moment " + std::to_string(moment) + ": " + told);
            if (told.empty()) break;
            if (told.find("perhaps") != told.npos) doubted.insert(told);
            EXPECT_EQ(run({recovery_program, "-c"}), 0);
            const bool committed = told.find("(committed") != told.npos;
            for (std::size_t i = 0; i < places.size(); ++i) {
                if (told.find(places[i].label) != told.npos) continue;
                EXPECT_EQ(amount_in(places[i].file) - before[i], committed ? step : 0) << files[i];
            }
        }
        EXPECT_EQ(doubted, doubts);
    }
}

TEST_F(lost_servers, let_a_program_repeat_its_transaction) {
    std::filesystem::remove_all(folder / "bin");
    std::filesystem::create_directory_symlink(program_folder, folder / "bin");
    // The sessions die before the commit of id 2, which must fail in both files while the loop
    // goes on to 3. The second kill waits until no session is left, and the transaction with 4
    // must open its connection anew.
    std::ofstream(data / "main.spl") << R"spl(
        FIELD id PIC 9
        OBJECT here TYPE ISAM FILE "here" RECORD id END-RECORD KEY id UNIQUE
        OBJECT there LIKE here FILE "localhost:there"
        PROCEDURE main
          OPEN here CREATE  OPEN there CREATE
          WHILE id < 3
            TRANSACTION BEGIN
            SET id += 1  INSERT here  INSERT there
            IF id = 2 COMMAND "sh" PARAMETERS "-c" "kill -9 $(cat $SESSIONS)" END-IF
            TRANSACTION COMMIT ON ERROR MESSAGE "not " str(id) END-ON
          END-WHILE
          CLOSE there  // what is lost now is missed by nobody
          COMMAND "sh" PARAMETERS "-c" "kill -9 $(cat $SESSIONS); while grep -q . $SESSIONS; do sleep 0.01; done"
          TRANSACTION BEGIN SET id = 4 INSERT here INSERT there TRANSACTION COMMIT
          EXTRACT here MESSAGE str(id) END-EXTRACT
        END-PROCEDURE)spl";
    constexpr const char* commands = R"(PATH=$TALVEN/bin:$PATH; which zorspl || exit 77
        daemon=$(tr -d ' ' < $TALVEN/lib/zorserver.pid); export SESSIONS=/proc/$daemon/task/$daemon/children; zorcmp -ln main && zorspl -b main > told)";
    // Without a default server the file "here" is a local one, and only "there" depends on the
    // sessions.
    unsetenv("ZORSERVER");
    const int status = client_status(start_client([&] {
        std::filesystem::current_path(data);
        return execl("/bin/sh", "sh", "-c", commands, nullptr);
    }));
    if (status == 77) GTEST_SKIP() << "other users can't reach the programs";
    EXPECT_EQ(status, 0);
    // The refused commit reports first; then the local file lists its records, among which 2 must
    // be missing.
    EXPECT_EQ(file_text(data / "told"), "not 2\n1\n3\n4\n");
}

// As many as a long day sees. What follows a death is what the run time does after its report.
TEST_F(lost_servers, are_found_again) {
    const std::string full_name = "localhost:" + (data / "customers").string();
    // The default has to come first, because unsetenv is not undone for a further round.
    for (const bool is_default : {true, false}) {
        if (!is_default) unsetenv("ZORSERVER");
        EXPECT_EQ(client_status(start_client([&] {
                      test_program program({is_default ? "customers" : full_name});
                      object_info& object = program.objects[0];
                      EXPECT_EQ(open_file_ex(object, std::nullopt, open_create), 0);
                      set_customer(object, "0001");
                      EXPECT_EQ(insert(object, 0), 0);
                      // There are more deaths than slots, so a client that used up one slot with
                      // each death would not reach the end.
                      for (int deaths = 0; deaths < 2 * server_slots; ++deaths) {
                          kill_sessions();
                          EXPECT_THROW(read_customer(object, "0001"), program_ended);
                          close_all(true);
                          leave_lost_files();
                          // The object is not opened again by hand; the read itself has to find
                          // the server and the file.
                          EXPECT_EQ(read_customer(object, "0001"), 0);
                      }
                      return 0;
                  })),
                  0);
    }
}
