// The file server as its clients meet it: at its port, from their first byte on.
#include <random>

#include "tests/support/log_model.h"
#include "tests/support/server_fixture.h"

using namespace std::chrono_literals;

// Pads to the 20 characters with which the tests open their files. A longer text would make the
// count of blanks wrap round. The first four characters are the key.
static std::string customer(const std::string& text) {
    return text + std::string(20 - text.size(), ' ');
}

TEST_F(file_server, keeps_records_by_their_key) {
    raw_client client;
    ASSERT_EQ(client.login_status, 0);
    const int file = client.open("cust", 20, mode_create);
    ASSERT_EQ(file, 1);
    EXPECT_EQ(client.request(io_op::write, file, 0, 1, customer("0001Widget")), 0);
    std::ifstream in(data / "cust.dat", std::ios::binary);
    // On disk a record is its 20 characters and a line end.
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(in), {}), customer("0001Widget") + '\n');
    // The key is unique, so a second 0001 is refused with 0x64 and the file stays as it was.
    EXPECT_EQ(client.request(io_op::write, file, 0, 1, customer("0001Widget")), -1);
    EXPECT_EQ(client.error, 0x64);
    EXPECT_EQ(client.request(io_op::write, file, 0, 1, customer("0005Gadget")), 0);
    // No record has this key, but the search leaves a place between 0001 and 0005, from which the
    // next read delivers 0005.
    EXPECT_EQ(client.request(io_op::read, file, 0, 1, "0003"), -1);
    EXPECT_EQ(client.error, 0x6F);
    EXPECT_EQ(client.request(io_op::read, file, mode_next, 1), 0);
    EXPECT_EQ(client.reply, customer("0005Gadget"));
}

// The other end of a local connection is who the system says, and else there must be a proof.
TEST_F(file_server, lets_nobody_in_under_another_name) {
    const auto status_for = [](uid_t user) {
        // A process of its own, because setuid can't be taken back. The login's status travels as
        // the exit code, and 99 means that the user could not be changed at all.
        const pid_t child = fork();
        if (child == 0) _exit(setuid(user) == 0 ? raw_client().login_status : 99);
        int status = 0;
        waitpid(child, &status, 0);
        return WEXITSTATUS(status);
    };
    const uid_t claimed = getpwnam(session_user)->pw_uid;
    EXPECT_EQ(status_for(claimed), 0);
    // The neighbouring number is a different user who claims the session user's name, so he is
    // refused. A process of root, as in the next line, may log in for others.
    EXPECT_EQ(status_for(claimed - 1), EACCES);
    EXPECT_EQ(status_for(0), 0);

    for (const char* user : {"root", "daemon", "\033[2J"})
        EXPECT_EQ(raw_client(0, user).login_status, EACCES);
    // The client learns only EACCES; the reason stands in the server's log. There the escape
    // character of the last name appears as a question mark, so that showing the log can't control
    // a terminal.
    const std::string log = file_text(folder / "lib/error.log");
    for (const std::string& reason :
         {"'nobody' from 127.0.0.1 refused: the client's process belongs to user " +
              std::to_string(claimed - 1),
          std::string("'root' from 127.0.0.1 refused: root is never served"),
          std::string("'daemon' from 127.0.0.1 refused: he has no line in lib/zoruser"),
          std::string("'?[2J' from 127.0.0.1 refused: this machine has no such user")})
        EXPECT_NE(log.find(reason), log.npos) << reason << "\n" << log;
}

TEST_F(file_server, starts_a_transaction_anew_in_the_directory_of_the_first_file) {
    const std::filesystem::path first = folder / "first";
    std::filesystem::create_directory(first);
    // The session works as another user than this test, so the new folder must be open to
    // everybody.
    chmod(first.c_str(), 0777);
    raw_client client;
    // The transaction begins before any file is open, so at this point it can't be known in which
    // folder its work will be.
    EXPECT_EQ(client.request(io_op::begin, 0), 0);
    ASSERT_EQ(client.open(first / "cust", 20, mode_create), 1);
    EXPECT_EQ(client.request(io_op::write, 1, mode_in_trans, 1, customer("0001Widget")), 0);
    // The session leaves the folder between the write and the roll back, which must still find
    // what it has to undo. Names go over the line with a closing zero byte.
    EXPECT_EQ(client.request(io_op::change_dir, 0, 0, 0, data.string() + '\0'), 0);
    EXPECT_EQ(client.request(io_op::roll_back, 0), 0);
    EXPECT_EQ(client.request(io_op::read, 1, mode_first, 1), -1) << "still there";
}

// Files get the handles of others that were closed or are gone.
TEST_F(file_server, takes_changes_back_in_no_other_file) {
    raw_client client;
    const int stays = client.open("stays", 20, mode_create), gone = client.open("gone", 20, mode_create);
    EXPECT_EQ(client.request(io_op::write, stays, 0, 1, customer("0001Widget")), 0);
    EXPECT_EQ(client.request(io_op::begin, 0), 0);
    for (const int file : {gone, stays})
        EXPECT_EQ(client.request(io_op::write, file, mode_in_trans, 1, customer("0002Gadget")), 0);
    // Creating the file anew replaces the one that the transaction wrote to, so its change has
    // nowhere to be taken back.
    EXPECT_GT(client.open("gone", 20, mode_create), 0);
    for (const int file : {gone, stays}) EXPECT_EQ(client.request(io_op::close, file, mode_in_trans), 0);
    // The handles are free again by now, so this one may get the number under which the change was
    // made, and it is read only. The roll back must reach the file without relying on it.
    EXPECT_GT(client.open("stays", 20, mode_read_only), 0);
    EXPECT_EQ(client.request(io_op::roll_back, 0), 0);
    const int file = client.open("stays", 20, 0);
    // 0001 was written before the transaction and stays. 0002 must be gone, so there is no next
    // record.
    EXPECT_EQ(client.request(io_op::read, file, mode_first, 1), 0);
    EXPECT_EQ(client.reply, customer("0001Widget"));
    EXPECT_EQ(client.request(io_op::read, file, mode_next, 1), -1);
}

TEST_F(file_server, tells_its_environment_but_no_secrets) {
    raw_client client;
    // The length of 7 counts the zero behind the six letters, which a string_view made from the
    // literal alone would leave out.
    EXPECT_EQ(client.request(io_op::environment, 0, 0, 0, std::string_view("TALVEN", 7)), 0);
    EXPECT_EQ(client.reply, folder.string() + '\0');
    EXPECT_EQ(client.request(io_op::environment, 0, 0, 0, std::string_view("APP_PASSWORD", 13)), 0);
    // A withheld variable is answered like an empty one: result 0 and just the closing zero.
    EXPECT_EQ(client.reply, std::string(1, '\0'));
}

// Others may have given the client's file its name.
TEST_F(file_server, opens_a_file_under_just_its_name) {
    raw_client client;
    // Neither is a variable put in nor does a backslash part folders: both names are taken letter
    // by letter.
    for (const char* name : {"a${TALVEN}z", R"(a\..\..\z)"}) {
        EXPECT_GT(client.open(name, 20, mode_create, 'T'), 0);
        EXPECT_TRUE(std::filesystem::exists(data / name)) << name;
    }
    // There is no folder "none", so the system would refuse this path as it stands. It opens only
    // because it is shortened to z beforehand.
    EXPECT_GT(client.open("none/../z", 20, mode_create, 'T'), 0);  // the log, too, has the shortest name
    EXPECT_TRUE(std::filesystem::exists(data / "z"));
}

TEST_F(file_server, neither_makes_nor_removes_files_of_a_read_only_database) {
    raw_client maker;
    ASSERT_EQ(maker.open("cust", 20, mode_create), 1);
    maker.request(io_op::close, 1);
    // The file had to be made before the setting forbids it, and the client that meets the setting
    // logs in afterwards.
    std::ofstream(data / ".zor_db") << "readonly=backup\n";
    raw_client client;
    EXPECT_EQ(client.open("cust", 20, mode_create), -1);
    EXPECT_EQ(client.error, 101);
    EXPECT_EQ(client.request(io_op::erase, 0, 'I', 0, (data / "cust").string() + '\0'), -1);
    EXPECT_EQ(client.error, 101);
    // Reading is still allowed, so the same file opens when nothing but that is asked for.
    EXPECT_EQ(client.open("cust", 20, mode_read_only), 1);
}

TEST_F(file_server, changes_nothing_in_another_folder_that_is_read_only) {
    const std::string archive = (data / "archive" / "cust").string();
    std::filesystem::create_directory(data / "archive");
    std::filesystem::permissions(data / "archive", std::filesystem::perms::all);
    raw_client client;
    ASSERT_EQ(client.open("cust", 20, mode_create), 1);
    ASSERT_EQ(client.open(archive, 20, mode_create), 2);
    client.request(io_op::close, 2);
    // The session is already running when the archive becomes read only. File 2 was closed before
    // and is opened again, so that it meets the setting.
    std::ofstream(data / "archive" / ".zor_db") << "readonly=archive\n";
    ASSERT_EQ(client.open(archive, 20, 0), 2);
    // Each refusal must be the error 101 and not some other failure, such as a missing file.
    const auto expect_refusal = [&](int result) {
        EXPECT_EQ(result, -1);
        EXPECT_EQ(client.error, 101);
    };
    expect_refusal(client.request(io_op::write, 2, 0, 1, customer("0001Widget")));
    expect_refusal(client.open(archive, 20, mode_create));
    expect_refusal(client.request(io_op::erase, 0, 'I', 0, archive + '\0'));
    // File 1 lies in the data folder, which has no such setting: what counts is the folder of the
    // file, not the session.
    EXPECT_EQ(client.request(io_op::write, 1, 0, 1, customer("0001Widget")), 0);
}

// A client can't tell that two names lead to one file. What it wrote to the old one would be lost.
TEST_F(file_server, refuses_to_go_on_with_a_file_that_its_client_has_removed_under_another_name) {
    raw_client client;
    ASSERT_EQ(client.open("cust", 20, mode_create), 1);
    // The links name their targets without a folder, so they lead to the files beside them:
    // link.dat to cust.dat.
    for (const std::string end : {".idx", ".dat"})
        std::filesystem::create_symlink("cust" + end, data / ("link" + end));
    ASSERT_EQ(client.open("link", 20, 0), 2);
    EXPECT_EQ(client.request(io_op::write, 2, 0, 1, customer("0001Widget")), 0);
    // This replaces the files that handle 2 has open through the links. The new handle is 3, since
    // 1 and 2 are still taken.
    const int made = client.open("cust", 20, mode_create);
    EXPECT_EQ(made, 3);
    // An error tells the client at once. A success would have put the record into a file that no
    // longer has a name.
    EXPECT_EQ(client.request(io_op::write, 2, 0, 1, customer("0002Gadget")), -1);
    EXPECT_EQ(client.error, ISERR_NOT_OPEN);
    EXPECT_EQ(client.request(io_op::write, made, 0, 1, customer("0002Gadget")), 0);
    // The dead handle can still be closed, so a client that tidies up gets no second error.
    EXPECT_EQ(client.request(io_op::close, 2), 0);
}

TEST_F(file_server, opens_nothing_that_could_keep_a_session_for_ever) {
    raw_client client;
    // Opening a pipe waits until somebody opens its other end, and /dev/zero never comes to an
    // end. The pipe exists with and without .dat, so that a type which adds the ending meets one
    // too.
    for (const char* name : {"pipe", "pipe.dat"}) ASSERT_EQ(mkfifo((data / name).c_str(), 0644), 0);
    for (const char type : std::string_view("TSEBC"))
        for (const char* name : {"pipe", "/dev/zero"})
            EXPECT_EQ(client.open(name, 20, mode_read_only, type), -1) << type << ' ' << name;
    // Not every device is refused: /dev/null ends at once.
    EXPECT_EQ(client.open("/dev/null", 20, 0, 'T'), 1);
}

TEST_F(file_server, hangs_up_on_those_only_who_do_not_log_in) {
    raw_client client;
    // Connects and sends a single byte, which is no complete login, and then keeps silent.
    const int silent = open_server("127.0.0.1", net_port, net_service);
    char byte = 0;
    ASSERT_EQ(send(silent, &byte, 1, 0), 1);
    // Waits until the server gives up: 0 is an orderly end, a negative result a broken connection.
    // The client above has been idle for as long but has logged in, so it must still be served.
    EXPECT_LE(recv(silent, &byte, 1, 0), 0);
    close(silent);
    EXPECT_EQ(client.open("cust", 20, mode_create), 1);
}

TEST_F(file_server, keeps_no_temporary_files_of_a_lost_client) {
    raw_client client;
    ASSERT_EQ(client.request(io_op::temp_name, 0, 'S'), 0);
    // The reply ends with a zero byte, which c_str drops.
    const std::string name = client.reply.c_str();
    EXPECT_EQ(client.open(name, 20, mode_create, 'S'), 1);
    EXPECT_TRUE(std::filesystem::exists(name));
    client.hang_up();
    // The server notices the loss in its own time, so the test looks again every 10 ms, for 30
    // seconds at most.
    for (int looks = 0; looks < 3000 && std::filesystem::exists(name); ++looks)
        std::this_thread::sleep_for(10ms);
    EXPECT_FALSE(std::filesystem::exists(name));
}

// Both ends of the connection, as the system lists them: its timer 2 asks after the other machine.
TEST_F(file_server, notices_within_minutes_that_a_client_has_vanished_and_a_client_the_same) {
    const raw_client client;
    // The list gives the remaining time in hundredths of a second, so 6000 is a minute and each
    // end must ask within two.
    constexpr unsigned established = 1, asks_after_peer = 2, minute = 6000;
    std::size_t asking = 0;
    for (int tries = 0; asking != 2 && tries < 1000; ++tries) {
        std::this_thread::sleep_for(10ms);  // until all is acknowledged
        std::ifstream sockets("/proc/net/tcp");
        // Counted afresh in each round. A local connection has a line for each end, so both server
        // and client are watched when the count is 2.
        asking = 0;
        for (std::string line; std::getline(sockets, line);) {
            unsigned state = 0, timer = 0, wait = 0;
            // Skips the number and the two addresses, then reads the state, passes over the queues
            // and takes the timer and its time. The heading has no number in the place of the
            // state, so it leaves 0 and isn't counted.
            std::sscanf(line.c_str(), "%*s %*s %*s %x %*x:%*x %x:%x", &state, &timer, &wait);
            asking += state == established && timer == asks_after_peer && wait <= 2 * minute;
        }
    }
    EXPECT_EQ(asking, 2U);
}

TEST_F(file_server, has_started_only_when_it_has_its_port) {
    const pid_t starter = fork();
    // The fixture's server holds the port, so this second one can't have it yet. The command has
    // to wait instead of reporting success.
    if (starter == 0) _exit(run({server_program, data.c_str()}) != 0);
    const std::string failure = "server connection error (98): port ";  // with the name of who has it
    std::string text;
    // Looks for the message a second time, from just behind the first. With none so far, npos + 1
    // wraps round to 0 and the search starts at the front. Two messages show that the server tries
    // again.
    while ((text = file_text(messages())).find(failure, text.find(failure) + 1) == text.npos)
        std::this_thread::sleep_for(10ms);
    int status = 0;
    EXPECT_EQ(waitpid(starter, &status, WNOHANG), 0) << "the first server still has the port";
    // Stopping the first server frees the port. Only then may the waiting command end, and with
    // success.
    EXPECT_EQ(run({server_program, "-s"}), 0);
    waitpid(starter, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(raw_client().login_status, 0);
}

TEST_F(file_server, stops_nobody_who_has_got_the_number_in_an_old_pid_file) {
    raw_client client;  // now the daemon has written its file
    const auto pid_file = folder / "lib/zorserver.pid";
    // The real file is kept aside, and a stranger's process number takes its place, as if the
    // system had given the number out again.
    std::filesystem::rename(pid_file, folder / "kept");
    const pid_t bystander = fork();
    if (bystander == 0) _exit(pause());
    std::ofstream(pid_file) << bystander << '\n';
    // The result is a wait status, in which the exit code stands in the upper byte: the command
    // ended with 255.
    EXPECT_EQ(run({server_program, "-s"}), 255 << 8);
    int status = 0;
    kill(bystander, SIGVTALRM);  // a higher number: SIGTERM would come first
    waitpid(bystander, &status, 0);
    // Had the server sent SIGTERM, that would be the signal in this status.
    EXPECT_EQ(status, SIGVTALRM);

    std::filesystem::rename(folder / "kept", pid_file);
    EXPECT_EQ(run({server_program, "-s"}), 0);
    // Returns when the connection breaks, which shows that the daemon is really gone and took its
    // sessions with it.
    client.read_word();
    EXPECT_TRUE(client.lost);
    EXPECT_EQ(run({server_program, data.c_str()}), 0);
}

TEST_F(file_server, logs_changes_when_the_data_directory_says_so) {
    // The two settings are written differently on purpose: capitals and blanks around the sign
    // must make no difference.
    std::ofstream(data / ".zor_db") << "logfile=" << (data / "log").string() << "\nLOGGING = On\n";
    std::ofstream{data / "log"};
    // The log has to exist already and be writable for the session's user, who is not the one who
    // made it here.
    chmod((data / "log").c_str(), 0666);
    raw_client client;
    ASSERT_EQ(client.open("cust", 20, mode_create), 1);
    EXPECT_EQ(client.request(io_op::begin, 0), 0);
    EXPECT_EQ(client.request(io_op::write, 1, mode_in_trans, 1, customer("0001Widget")), 0);
    EXPECT_EQ(client.request(io_op::commit, 0), 0);
    client.request(io_op::close, 1);
    ASSERT_EQ(client.open("list", 20, mode_create, 'T'), 1);
    client.request(io_op::close, 1);
    for (const auto& [type, name] : {std::pair('I', "cust"), std::pair('T', "./list")})
        EXPECT_EQ(client.request(io_op::erase, 0, type, 0, name + std::string(1, '\0')), 0) << name;

    const std::string log = file_text(data / "log");
    // The length of the whole name with its closing zero. "cust" and "list" are equally long, so
    // one number serves for both files, and "./list" must be logged without its "./".
    const std::size_t path = (data / "cust").string().size() + 1;
    const std::pair<const char*, std::size_t> records[] = {
        {"BU", 38 + path + 2}, {"FO", 24 + path}, {"FC", 24},       {"BW", 22},
        {"FO", 24 + path},     {"IN", 48},        {"CW", 22},       {"FC", 24},
        {"TB", 22 + path + 2}, {"ER", 22 + path}, {"TE", 22 + path}};  // whole names, for recovery
    std::size_t at = 0;
    for (const auto& [type, length] : records) {
        ASSERT_LE(at + length, log.size());
        // Each record begins with its own length in two bytes, the high one first, followed by two
        // letters for its type. Adding the length leads to the next record.
        EXPECT_EQ(get_be16(reinterpret_cast<const std::uint8_t*>(&log[at])), length);
        EXPECT_EQ(log.substr(at + 2, 2), type);
        at += length;
    }
    // The lengths add up to the whole log, so nothing unexpected stands behind the last record.
    EXPECT_EQ(at, log.size());
}

// Each log has what was done while the session worked in its folder, with the names of the files; for the
// rest it has a mark (CP).
TEST_F(file_server, writes_into_the_log_of_the_folder_to_which_a_session_has_gone) {
    const std::filesystem::path other = folder / "other";
    std::filesystem::create_directory(other);
    chmod(other.c_str(), 0777);
    for (const auto& place : {data, other}) {
        // The name of the log has no folder, so each of the two folders gets a log of its own.
        std::ofstream(place / ".zor_db") << "logfile=log\nlogging=yes\n";
        std::ofstream{place / "log"};
        chmod((place / "log").c_str(), 0666);
    }
    raw_client client;
    const auto write = [&](int file, int mode, const char* text) {
        EXPECT_EQ(client.request(io_op::write, file, mode, 1, customer(text)), 0) << text;
    };
    const auto go_to = [&](const std::filesystem::path& place) {
        EXPECT_EQ(client.request(io_op::change_dir, 0, 0, 0, place.string() + '\0'), 0);
    };
    ASSERT_EQ(client.open("cust", 20, mode_create), 1);
    write(1, 0, "0001Widget");
    go_to(other);
    ASSERT_EQ(client.open("cust", 20, mode_create), 2);
    write(2, 0, "0001Widget");
    write(1, 0, "0002Gadget");
    EXPECT_EQ(record_types(data / "log"), "BU FO FC FO IN FC CP ");
    // The last FO IN is the write to file 1. That file lies in data, but the session was working
    // in other, so the change is logged here, and the log of data ends with its mark.
    EXPECT_EQ(record_types(other / "log"), "BU FO FC FO IN FO IN ");

    EXPECT_EQ(client.request(io_op::begin, 0), 0);
    write(2, mode_in_trans, "0002Gadget");
    // The session changes folders in the middle of its transaction. The write that follows must
    // still go to the log where the transaction began, or neither log would have it whole.
    go_to(data);
    write(1, mode_in_trans, "0003Gizmo");
    EXPECT_EQ(client.request(io_op::commit, 0), 0);
    write(1, 0, "0004Doodad");
    // Nothing of the transaction is found here. The new FO IN belongs to 0004, written after the
    // commit.
    EXPECT_EQ(record_types(data / "log"), "BU FO FC FO IN FC CP FO IN ");
    EXPECT_EQ(record_types(other / "log"), "BU FO FC FO IN FO IN BW IN IN CW FC FC ");
}

TEST_F(file_server, tells_the_operator_when_it_cannot_undo_the_work_of_a_lost_client) {
    std::ofstream(data / ".zor_db") << "logfile=" << (data / "log").string() << "\nlogging=yes\n";
    std::ofstream{data / "log"};
    chmod((data / "log").c_str(), 0666);
    raw_client client;
    ASSERT_EQ(client.open("cust", 20, mode_create), 1);
    ASSERT_EQ(client.request(io_op::begin, 0), 0);
    ASSERT_EQ(client.request(io_op::write, 1, mode_in_trans, 1, customer("0001Widget")), 0);
    // With the log emptied, the server has lost what it needs to take the open transaction back.
    std::filesystem::resize_file(data / "log", 0);
    // Closes only the sending side: the server sees the client's end, while the client can still
    // wait for the server's. So the report is complete when the log is read.
    shutdown(client.fd, SHUT_WR);
    client.read_word();  // until the session has ended
    const std::string reports = file_text(folder / "lib/error.log");
    EXPECT_NE(reports.find("stands half undone"), reports.npos) << reports;
}

TEST_F(file_server, gives_a_lock_on_when_its_holder_lets_go_or_is_gone) {
    raw_client maker, holder, other;
    maker.open("cust", 20, mode_create);
    maker.request(io_op::write, 1, 0, 1, customer("0001Widget"));
    ASSERT_EQ(holder.open("cust", 20, 0), 1);
    ASSERT_EQ(other.open("cust", 20, 0), 1);
    // Gives 0 or the error number, so that one comparison tells "locked", 0x6B, from any other
    // failure.
    const auto read = [&](raw_client& client, int mode) {
        return client.request(io_op::read, 1, mode, 1, "0001") == 0 ? 0 : client.error;
    };
    EXPECT_EQ(read(holder, mode_lock), 0);
    EXPECT_EQ(read(other, mode_lock), 0x6B);
    // A lock holds off only those who want one themselves; plain reading goes on.
    EXPECT_EQ(read(other, 0), 0);
    holder.request(io_op::release, 1);
    EXPECT_EQ(read(other, mode_lock), 0);
    EXPECT_EQ(read(holder, mode_lock), 0x6B);
    other.hang_up();
    int status;
    while ((status = read(holder, mode_lock)) == 0x6B) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(status, 0);
}

// Small numbers, as requests have them, reach further than noise.
static std::string random_payload(std::mt19937& random) {
    // Seven of eight payloads stay below 64 bytes; the rest may have up to 8999.
    std::string payload(random() % 8 ? random() % 64 : random() % 9000, '\0');
    for (std::size_t i = 0; i < payload.size(); ++i)
        if (i % 2 || random() % 16 == 0)
            payload[i] = static_cast<char>(random() % 8 ? random() % 12 : random());
    return payload;
}

static std::string random_open(std::mt19937& random) {
    net_bytes open;
    const int length = static_cast<int>(random() % 40), start = static_cast<int>(random() % 9);
    net_bytes key;
    // The key is 4 wide and starts at 0 to 8, while the record may have any length from 0 to 39.
    // So a key can lie outside its record: start 8 ends at 12, even if the length is 5.
    net_put_key(key, {.flags = 0, .parts = 1, .part = {{static_cast<std::int16_t>(start), 4, 0}}});
    for (const int value : {int{"ISTEXBPCtD"[random() % 10]}, length, static_cast<int>(key.size()), 4})
        net_put_word(open, value);
    // With only six names, many requests meet the same file, often with another type or length.
    return bytes_of(open) + bytes_of(key) + "fil" + static_cast<char>('a' + random() % 6);
}

static int random_mode(std::mt19937& random) {
    // Mostly a single bit, from 1 to 0x8000, so that each flag turns up alone; one time in eight
    // any mixture.
    return random() % 8 ? 1 << random() % 16 : static_cast<int>(random() % 0x10000);
}

TEST_F(file_server, survives_whatever_it_is_sent) {
    constexpr io_op record_operations[] = {io_op::position,   io_op::read,      io_op::write,
                                           io_op::rewrite,    io_op::remove,    io_op::get_rowid,
                                           io_op::read_rowid, io_op::saved_copy};
    // The seed is fixed, so the requests come in the same order every time, but how many fit into
    // the three seconds depends on the machine.
    std::mt19937 random(20'260'101);
    const auto end = std::chrono::steady_clock::now() + 3s;
    while (std::chrono::steady_clock::now() < end) {
        raw_client client(static_cast<int>(random() % 4));
        // Every round is also a check that the server has outlived the one before.
        ASSERT_EQ(client.login_status, 0);
        // Opens a few files first, so that the record operations below have something to work on.
        for (int i = 0; i < 4; ++i) client.request(io_op::open, 0, mode_create, 1, random_open(random));
        for (int i = 0; i < 300; ++i) {
            const auto op =
                random() % 2 ? record_operations[random() % 8] : static_cast<io_op>(random() % 32);
            // An orderly goodbye would end the session and look like a lost connection.
            if (op == io_op::disconnect) continue;
            const std::string payload =
                op == io_op::open && random() % 4 ? random_open(random) : random_payload(random);
            // Handles from -1 to 5 cover open files as well as numbers that no file has.
            client.request(op, static_cast<int>(random() % 7) - 1, random_mode(random),
                           static_cast<int>(random() % 4) - 1, payload);
            ASSERT_FALSE(client.lost) << "by operation " << static_cast<int>(op);
        }
        // Up to 39 bytes of noise, after which the client goes away, perhaps in the middle of what
        // the server takes for a request.
        net_bytes cut(random() % 40);
        for (auto& byte : cut) byte = static_cast<std::uint8_t>(random());
        client.send_bytes(cut);
    }
    raw_client next;
    EXPECT_EQ(next.open("cust", 20, mode_create), 1);
}
