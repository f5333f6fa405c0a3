// Programs whose data lies on a file server: the record layer here, the files there.
#include <random>

#include "dbaccess/dictionary/dictionary_files.h"
#include "dbaccess/drivers/plain_files.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "tests/servers/clients.h"

// Runs client programs in child processes against a file server and checks their results there and
// in the server's data folder. A file name decides where a call goes: a bare one to the default
// server in ZORSERVER, one with a host to that host, one with a leading colon to this machine.
// Most tests go through the record layer, some call the io functions below it or run whole
// programs from a shell. The child's exit status carries the result back, and settings changed in
// a child end with it.
TEST_F(server_clients, use_files_there_like_their_own) {
    EXPECT_EQ(client_status(start_client([&] {
                  // The first two names lead to the same file, once through the default server and
                  // once through the named one; the third stays on this machine.
                  test_program program({"customers", "localhost:customers", ":" + (data / "own").string()});
                  object_info &there = program.objects[0], &named = program.objects[1],
                              &own = program.objects[2];
                  EXPECT_EQ(open_file_ex(there, std::nullopt, open_create), 0);
                  for (const char* id : {"0001", "0002", "0003"}) {
                      set_customer(there, id, "Name", 5);
                      EXPECT_EQ(insert(there, 0), 0);
                  }
                  EXPECT_EQ(insert(there, 0), -1);
                  EXPECT_EQ(iserrno, ISERR_DUPLICATE);
                  // Both read a record without lock and change different fields of it.
                  EXPECT_EQ(read_customer(there, "0002"), 0);
                  EXPECT_EQ(read_customer(named, "0002"), 0);
                  set_amount(there, 7);
                  set_text(named, name_field, "Other");
                  // Only the amount is written here. The other object still holds the old amount 5
                  // when it is updated next, yet the 7 must survive, so its update may write no
                  // more than the changed name.
                  EXPECT_EQ(update(there, 0, nullptr, program.list({amount_field})), 0);
                  EXPECT_EQ(update(named, 0), 0);
                  EXPECT_EQ(read_customer(there, "0002"), 0);
                  // to_string gives a double six decimals, hence the zeros.
                  EXPECT_EQ(name_of(there) + std::to_string(amount_of(there)), "Other7.000000");
                  // Goes on from the record read last, 0002, and so also sets up the record that
                  // is deleted.
                  EXPECT_EQ(nextprev(there, get_next), 0);
                  EXPECT_EQ(id_of(there), "0003");
                  EXPECT_EQ(delete_rec(there), 0);
                  EXPECT_EQ(read_customer(there, "0003"), -1);
                  EXPECT_EQ(iserrno, ISERR_NOT_FOUND);
                  EXPECT_EQ(open_file_ex(own, std::nullopt, open_create), 0);
                  EXPECT_TRUE(std::filesystem::exists(data / "own.idx"));
                  return 0;
              })),
              0);
    EXPECT_TRUE(std::filesystem::exists(data / "customers.idx"));
}

TEST_F(server_clients, open_a_local_file_in_their_own_folder) {
    const std::filesystem::path own = data / "own";
    std::filesystem::create_directory(own);
    // The mode given at creation is cut by the umask; the client needs to create files here
    // whatever user it runs as.
    chmod(own.c_str(), 0777);
    EXPECT_EQ(client_status(start_client([&] {
                  test_program program({"customers"});
                  conn_server();
                  _zor_cwd = data;  // a program's is the server's
                  // Now the two folders differ: the process is in own, while the program's folder
                  // is still data. The open with open_local must land in the first, the same name
                  // without it in the second.
                  EXPECT_EQ(chdir(own.c_str()), 0);
                  EXPECT_EQ(open_file_ex(program.objects[0], std::nullopt, open_create | open_local), 0);
                  EXPECT_TRUE(std::filesystem::exists(own / "customers.idx"));
                  EXPECT_EQ(open_file_ex(program.objects[0], std::nullopt, open_create), 0);
                  return 0;
              })),
              0);
    EXPECT_TRUE(std::filesystem::exists(data / "customers.idx"));
}

TEST_F(server_clients, need_the_same_data_mode) {
    EXPECT_EQ(client_status(start_client([] {
                  _multi_byte_data = 'M';
                  EXPECT_THROW(conn_server(), program_ended);
                  // The exception only ends the program; the reason for the refusal is left in
                  // errno.
                  EXPECT_EQ(errno, net_other_letters);
                  return 0;
              })),
              0);
    const std::string log = file_text(folder / "lib/error.log");
    EXPECT_NE(log.find("refused: his machine has another data mode than 'S'"), log.npos) << log;
}

TEST_F(server_clients, find_the_installation_of_the_server) {
    EXPECT_EQ(
        client_status(start_client([&] {
            const std::string users = "/opt/clients/lib/zoruser";
            // Names below the client's own installation must be looked up in the server's. The
            // folder need not exist here, so a file found under it can only come from the server.
            talvendir = "/opt/clients/";  // ours is elsewhere
            std::string text(200, ' ');
            io_call call{.op = io_op::open, .mode = mode_read_only, .path = users, .length = 200};
            call.handle = io_binary(call);
            call.record = reinterpret_cast<std::uint8_t*>(text.data());
            call.op = io_op::read;
            call.mode = mode_next;
            // A read returns the number of bytes or a negative value, which must not reach resize
            // as a huge size.
            text.resize(std::max(io_binary(call), 0));
            EXPECT_NE(text.find(session_user), text.npos);
            io_answer answer;
            EXPECT_EQ(
                io_binary(
                    {.op = io_op::info, .handle = call.handle, .length = 200, .key = -1, .answer = &answer}),
                0);
            // The read asked for 200 bytes and must have got the whole file, so its size is the
            // length of the text.
            EXPECT_EQ(answer.status.size, static_cast<int>(text.size()));
            EXPECT_STREQ(answer.status.owner.data(), "root");
            // An absent file must bring back the server's error number as well as the -1.
            EXPECT_EQ(io_binary({.op = io_op::exists, .path = users + "x"}), -1);
            EXPECT_EQ(iserrno, ENOENT);

            // The last part is a pattern: "^zoruse" must find the entry "zoruser".
            call = {.op = io_op::open, .path = "/opt/clients/lib/^zoruse", .length = 200};
            call.handle = io_dir(call);
            call.op = io_op::read;
            // The text was cut to the length of the file and the call was built anew, so both the
            // room and the pointer to it have to be set again.
            text.assign(200, ' ');
            call.record = reinterpret_cast<std::uint8_t*>(text.data());
            EXPECT_EQ(io_dir(call), 0);
            EXPECT_STREQ(text.c_str(), "zoruser");
            return 0;
        })),
        0);
}

// Commits and takes back inserts into files in several places, of which none is connected at first.
static int change_in_one_transaction(const std::vector<std::string>& files) {
    test_program program(files);
    for (const bool commits : {false, true}) {
        EXPECT_EQ(begin_trans(), 0);
        for (auto& object : program.objects) {
            EXPECT_EQ(commits ? 0 : open_file_ex(object, std::nullopt, open_create), 0);
            set_customer(object, "0001");
            EXPECT_EQ(insert(object, 0), 0) << iserrno;
        }
        EXPECT_EQ(commits ? commit_trans() : rollback_trans(), 0);
        for (auto& object : program.objects) EXPECT_EQ(read_customer(object, "0001"), commits ? 0 : -1);
    }
    return use_network;
}

TEST_F(server_clients, have_one_transaction_over_all_places) {
    const std::string own = data / "own";
    EXPECT_EQ(client_status(start_client([&] {
                  // Both server names reach the same machine, but each counts as a place of its
                  // own, which makes three with the local file.
                  return change_in_one_transaction({"first", "127.0.0.1:second", ":" + own});
              })),
              1);
    // Without a default server the first file has to name its host, and a plain path is local
    // without a colon.
    unsetenv("ZORSERVER");
    EXPECT_EQ(client_status(start_client([&] {
                  return change_in_one_transaction({"localhost:first", "127.0.0.1:second", own});
              })),
              0);
}

TEST_F(server_clients, tell_a_dictionary_there_from_one_here) {
    const std::string path = data / "dictionary";
    EXPECT_EQ(client_status(start_client([&] {
                  for (auto& file : dictionary_files) {
                      const int handle = open_dictionary_file(file, file.path(path), mode_create);
                      io_gen_ob({.op = io_op::close, .handle = handle}, file.layout);
                  }
                  // The server runs on this machine, so both names lead to the same files. They
                  // must still count as two dictionaries, and the third open must find the first
                  // one again.
                  for (const auto& name : {path, ':' + path, path}) EXPECT_EQ(dict_open(name, true), 0);
                  EXPECT_EQ(num_dicts, 2);
                  return 0;
              })),
              0);
}

TEST_F(server_clients, read_lines_as_far_as_a_reply_carries_them) {
    // The line is far longer than the record of 5.
    std::ofstream(data / "lines") << std::string(40'000, 'x') << "\nnext\n";
    EXPECT_EQ(
        client_status(start_client([] {
            gen_object head{"lines", 'E', 0};
            gen_field fields[] = {{"text", 5, column_type::alpha}};
            const object_layout layout = *gen_ob("lines", head, fields, {});
            std::string text(5, ' ');
            io_call call{
                .op = io_op::open, .mode = mode_read_only, .path = "lines", .length = 5, .object = &layout};
            call.handle = io_extern(call);
            call.op = io_op::read;
            call.mode = mode_next;
            call.record = reinterpret_cast<std::uint8_t*>(text.data());
            // The first read gives the first 5 letters and must drop the other 39,995, so that the
            // second starts at the next line. That one is shorter and is filled with a blank.
            for (const char* line : {"xxxxx", "next "}) {
                EXPECT_EQ(io_extern(call), 0);
                EXPECT_EQ(text, line);
            }
            return 0;
        })),
        0);
}

// The programs that show what the language does must do the same with their files on a server.
TEST_F(server_clients, run_the_language_programs) {
    std::filesystem::remove_all(folder / "bin");
    std::filesystem::create_directory_symlink(program_folder, folder / "bin");
    constexpr int unreachable = 77;
    const pid_t child = start_client([] {
        if (access(language_programs, X_OK) != 0) return unreachable;
        execl(language_programs, language_programs, nullptr);
        // Reached only when execl fails, since otherwise the program has taken the place of this
        // process.
        return 99;
    });
    const int status = client_status(child);
    if (status == unreachable) GTEST_SKIP() << "other users can't read the sources";
    EXPECT_EQ(status, 0);
    // Shows that the programs really worked in the server's folder.
    EXPECT_TRUE(std::filesystem::exists(data / "cust.idx"));
    // With exec the shell is replaced, so the status is that of the program itself.
    constexpr const char* random = "ZORSERVER=localhost exec " random_programs " 2";
    EXPECT_EQ(client_status(start_client([] { return execl("/bin/sh", "sh", "-c", random, nullptr); })), 0);
    // The status of a pipe is that of its last command, so this passes when the report names a
    // folder on the server, whatever zorspl returns.
    constexpr const char* failing = "$TALVEN/bin/zorspl -b no_program | grep -q '^CURRENT.*: localhost:/'";
    EXPECT_EQ(client_status(start_client([] { return execl("/bin/sh", "sh", "-c", failing, nullptr); })), 0);
}

TEST_F(server_clients, find_their_files_after_changing_the_folder_there) {
    std::filesystem::remove_all(folder / "bin");
    std::filesystem::create_directory_symlink(program_folder, folder / "bin");
    std::filesystem::create_directory(data / "deeper");
    std::filesystem::permissions(data / "deeper", std::filesystem::perms::all);
    // The sources lie in a temporary folder here, while cd moves the folder on the server. "found
    // 1" needs the file written in deeper to be found after leaving and coming back. The folder is
    // then printed three times from within deeper and twice through HOME, which makes the 5 that
    // grep counts. The last call has no HOME and must print the folder above.
    constexpr const char* command = R"sh(
        work=$(mktemp -d) && trap 'rm -r "$work"' EXIT && cd "$work" && cat > there.spl << 'END'
            FIELD a PIC 9
            OBJECT i TYPE INDEXED FILE "main" RECORD a END-RECORD KEY IS a
            PROCEDURE main
                IF cd("deeper") SET a = 1 OPEN i CREATE INSERT i CLOSE i END-IF
                IF cd("..") AND cd("deeper") SET a = 0 GET i FIRST MESSAGE "found " str(a) END-IF
                CALL "where" CALL "where" EXTERNAL COMMAND "sh" PARAMETERS "-c" "$TALVEN/bin/zorspl -b where"
                IF cd("..") CALL "where" HOME "deeper" CALL "where" HOME "deeper" EXTERNAL CALL "where" END-IF
                OPEN i FILE "localhost:main" CREATE IF cd-without-close-all("deeper") CLOSE i REMOVE END-IF
            END-PROCEDURE
END
        echo 'PROCEDURE main MESSAGE dir END-PROCEDURE' > where.spl
        "$TALVEN/bin/zorcmp" -ln there where && "$TALVEN/bin/zorspl" -b there > told && cat told >&2
        grep -q '^found 1' told && [ $(grep -c '/deeper$' told) = 5 ] && tail -n 1 told | grep -vq deeper)sh";
    EXPECT_EQ(client_status(start_client([] { return execl("/bin/sh", "sh", "-c", command, nullptr); })), 0);
    EXPECT_TRUE(std::filesystem::exists(data / "deeper/main.idx"));
    // This file was created in the upper folder and removed after a change to deeper. The removal
    // must follow the place where it was opened, and the file of the same name in deeper must
    // stay.
    EXPECT_FALSE(std::filesystem::exists(data / "main.idx"));
}

// Twelve accounts of 100 make 1200 in total, a sum that no finished transfer changes. So few
// accounts also make the clients meet at the same records often.
constexpr int accounts = 12, first_balance = 100;

static std::string account_id(unsigned number) {
    // Any number will do: 13 becomes "0001".
    return text_format("%04u", number % accounts);
}

// False means that the record was not read and locked or not written. An earlier change of the
// same transaction may stand by then, so the caller has to roll back.
static bool change_balance(object_info& object, const std::string& id, double by) {
    if (read_customer(object, id, get_lock) != 0) return false;
    set_amount(object, amount_of(object) + by);
    return update(object, get_lock) == 0;
}

// Moves amounts between accounts until it is killed or the time is over; at least one, however slowly.
static int move_amounts(unsigned seed, std::chrono::steady_clock::time_point end) {
    test_program program({"accounts"});
    program.lock_wait = 1;  // give up at once, and with it the transaction
    object_info& object = program.objects[0];
    object_info* const members[] = {&object};
    std::mt19937 random(seed);
    int moved = 0;
    // Transfers that were rolled back don't count, so a client that keeps meeting locks goes on
    // past the end until one succeeds.
    while (moved == 0 || std::chrono::steady_clock::now() < end) {
        if (begin_trans({.objects = members, .listed = true}) != 0) return 1;
        const double amount = random() % 10;
        // When the first change fails the second is not tried. Two clients that each hold the
        // account the other wants don't wait forever, as one gives up and its rollback frees the
        // record. Both ids may also be equal; then the second change has to see the first.
        const bool good = change_balance(object, account_id(random()), -amount) &&
                          change_balance(object, account_id(random()), amount);
        // The results 1 and 2 become the exit status and tell a failed begin from a failed end.
        if ((good ? commit_trans() : rollback_trans()) != 0) return 2;
        moved += good;
    }
    return 0;
}

TEST_F(server_clients, lose_no_amount_when_some_are_killed) {
    const auto make_accounts = [] {
        test_program program({"accounts"});
        EXPECT_EQ(open_file_ex(program.objects[0], std::nullopt, open_create), 0);
        for (unsigned i = 0; i < accounts; ++i) {
            set_customer(program.objects[0], account_id(i), "", first_balance);
            EXPECT_EQ(insert(program.objects[0], 0), 0);
        }
        return 0;
    };
    // The accounts are made in a client too, so that the test process has no connection of its own
    // when it starts the others.
    ASSERT_EQ(client_status(start_client(make_accounts)), 0);

    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(3);
    std::vector<pid_t> clients;
    const auto start_one = [&](unsigned seed) {
        clients.push_back(start_client([=] { return move_amounts(seed, end); }));
    };
    for (unsigned seed = 0; seed < 8; ++seed) start_one(seed);
    std::mt19937 random(1);
    // The killing stops a second before the end, so the last clients started have time to work.
    // The seeds go on from 8, which gives each new client moves of its own.
    for (unsigned seed = 8; std::chrono::steady_clock::now() < end - std::chrono::seconds(1); ++seed) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100 + random() % 100));
        pid_t& victim = clients[random() % clients.size()];
        kill(victim, SIGKILL);
        // Waits for the client and gives the negative signal number or its exit status.
        const int status = client_status(victim);
        EXPECT_TRUE(status == -SIGKILL || status == 0) << status;  // a late kill finds him finished
        // The last client takes the place of the victim, and the vector is then shortened. When
        // the victim is the last one it is copied to itself and dropped. The reference must not be
        // used after start_one, because push_back may move the elements.
        victim = clients.back();
        clients.pop_back();
        start_one(seed);
    }
    for (const pid_t client : clients) EXPECT_EQ(client_status(client), 0);

    const auto count_balances = [] {
        test_program program({"accounts"});
        double total = 0;
        for (unsigned i = 0; i < accounts; ++i) {
            // Reading with a lock also proves that the killed clients left none behind.
            EXPECT_EQ(read_customer(program.objects[0], account_id(i), get_lock), 0) << "still locked";
            total += amount_of(program.objects[0]);
        }
        // Whole amounts are exact in a double, so the comparison needs no tolerance. Half a
        // transfer of 7 would leave 1193 or 1207.
        EXPECT_EQ(total, accounts * first_balance);
        return 0;
    };
    EXPECT_EQ(client_status(start_client(count_balances)), 0);
}
