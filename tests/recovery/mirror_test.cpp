// zorcplog on a master, which is the network of the test, and zorroll -m on a machine of its own: another
// network, installation and list of users, and other folders under the master's names.
#include <fcntl.h>
#include <pwd.h>
#include <sys/socket.h>

#include "dbaccess/remote/server_proof.h"
#include "dbutil/roll/log_shipping.h"
#include "lib/descriptor.h"
#include "tests/recovery/firm.h"

static const std::string key(64, 'k');

namespace {

constexpr char master_address[] = "10.9.0.1";

// A mirror that speaks word by word.
struct raw_mirror {
    file_descriptor socket;
    std::string record;

    explicit raw_mirror(const char* host = "127.0.0.1")
        : socket(open_server(host, ship_port, ship_service)) {}

    // -99 when the master hangs up.
    int ask(int word, const std::string& items = "") {
        write_all(socket.get(), std::string{char(word >> 8), char(word)} + items);
        std::uint8_t answer[2];
        return recv(socket.get(), answer, 2, MSG_WAITALL) == 2 ? Get_S(answer) : -99;
    }
    int open(const std::string& text) { return ask(static_cast<int>(text.size()), text); }
    int seek(char offset) { return ask(ship_seek, {0, 0, 0, offset}); }
    int next() {
        const int length = ask(ship_next);
        record.assign(std::max(length, 0), ' ');
        if (length > 0) recv(socket.get(), record.data(), record.size(), MSG_WAITALL);
        return length;
    }
    std::string login(const std::string& user) const {
        socket_ends ends;
        get_socket_ends(socket.get(), ends);
        return '\0' + user + ' ' + make_login_proof(key, user, std::time(nullptr), ends.own, ends.peer);
    }
};

}  // namespace

static std::string bare_record(const char* type, char pid = 1) {
    return std::string{0, tr_rec_head::size, type[0], type[1], 0, pid} + std::string(16, '\0');
}

namespace {

struct mirror : logged_firm {
    pid_t machine = 0;  // a process that keeps the other network alive
    const std::string other = folder.file("other"), neighbour = folder.file("neighbour");

    void SetUp() override {
        if (unshare(CLONE_NEWNET) != 0) GTEST_SKIP() << "needs the super-user";
        logged_firm::SetUp();
        machine = start_child([] { return unshare(CLONE_NEWNET) | raise(SIGSTOP); });
        waitpid(machine, nullptr, WUNTRACED);
        const std::string there = "nsenter -n -t " + std::to_string(machine);
        if (run("ip link set lo up && ip link add here type veth peer name there netns " +
                std::to_string(machine) + " && ip addr add 10.9.0.1/24 dev here && ip link set here up && " +
                there + " ip addr add 10.9.0.2/24 dev there && " + there + " ip link set there up") != 0)
            GTEST_SKIP() << output;
        std::ofstream(home + "/lib/zoruser", std::ios::app) << "nobody:5\ndaemon:9\n";
        write_secret(home + "/lib/zorserver.keys",
                     "root " + key + "\nnobody " + key + "\ndaemon " + key + '\n');
        ASSERT_EQ(run("zorcplog"), 0) << output;
    }
    void TearDown() override {
        if (machine == 0) return;
        run("zorcplog -s");
        kill(machine, SIGKILL);
        wait_for(machine);
        logged_firm::TearDown();
    }

    static void write_secret(const std::string& path, const std::string& text) {
        std::ofstream(path) << text;
        fs::permissions(path, fs::perms(0600));
    }
    void stop_daemon() {
        run("zorcplog -s");
        EXPECT_HOLDS(output, "killed");
        while (fs::exists(home + "/lib/zorcplog.pid") || run("ss -ltn | grep 6971") == 0) usleep(1000);
    }

    template <typename Work>
    int on_other_machine(Work work) const {
        return WEXITSTATUS(wait_for(start_child([&] {
            const file_descriptor network("/proc/" + std::to_string(machine) + "/ns/net", O_RDONLY);
            return setns(network.get(), CLONE_NEWNET) == 0 ? work() : -1;
        })));
    }

    void set_up_other_machine() {
        ASSERT_EQ(run("mkdir -p ../other/logs; cp -a . ../other/data; chmod 1640 ../other/data/.zor_db"), 0);
        make_installation(other + "/talven");
        for (const std::string& place : {neighbour, other + "/neighbour"}) {  // it has a log of its own
            fs::create_directory(place);
            std::ofstream(place + "/.zor_db") << "logfile=" << place << "/log\nlogging=yes\n";
            std::ofstream(place + "/log");
        }
        std::ofstream(other + "/passwd") << "root:x:0:0::" << other << ":/bin/sh\n";
        write_secret(other + user_key_file, master_address + (' ' + key) + '\n');
    }
    // `start` and `end` are for the shell, in the folder that has the other machine's.
    std::vector<std::string> mirror_command(const std::string& start = "cd ../data && exec ",
                                            const std::string& end = "") const {
        return {
            "nsenter",
            "-n",
            "-t",
            std::to_string(machine),
            "unshare",
            "-m",
            "sh",
            "-c",
            "cd " + other + " && for f in data neighbour logs talven; do mount --bind $f ../$f; done && " +
                "mount --bind passwd /etc/passwd && " + start + zorroll_path " -m " + master_address + end};
    }
    void work(long count) {
        const pid_t one = start_program([&] { return ledgers(data).work(count, count); });
        const pid_t two = start_program([&] { return ledgers(data).work(count + 1, count); });
        ASSERT_EQ(wait_for(one) | wait_for(two), 0);
    }
    void wait_until_caught_up(terminal& user) const {
        const std::string copy = other + "/logs/log";
        user.wait_until(
            [&] { return fs::exists(copy) && std::system(("cmp -s " + log + ' ' + copy).c_str()) == 0; },
            "the same log");
    }
    // Its master goes away, and its user doesn't wait for that.
    int end_caught_up(terminal& user) {
        wait_until_caught_up(user);
        stop_daemon();
        user.wait_for("Enter Y to re-connect, or N to abort");
        user.type("n\r");
        return acknowledge_last(user, "Mirroring finished!");
    }
    bool has_same_files() const {
        fs::current_path(other + "/data");
        const stored_files copy = ledgers::contents();
        fs::current_path(data);
        return copy == ledgers::contents();
    }
};

}  // namespace

TEST_F(mirror, follows_its_master_through_resets_and_restarts) {
    set_up_other_machine();
    terminal user(mirror_command());
    confirm(user);
    user.wait_for("Catching Up");
    const auto begin_books = [&] {
        int result = ledgers(data).create();
        fs::create_directories(data + "/2027/may");
        for (const std::string& place : {neighbour, data + "/2027/may"}) {
            driver_file file{place + "/text", 9};
            result |= file.open(mode_create) | file.open_for_changes() | file.write("new");
        }
        return result;
    };
    ASSERT_EQ(wait_for(start_program(begin_books)), 0);
    work(200);
    wait_until_caught_up(user);
    std::ofstream{log};
    work(50);
    wait_until_caught_up(user);

    stop_daemon();
    user.wait_for("Enter Y to re-connect, or N to abort");
    std::ofstream{log};  // unseen, and it grows past the mirror's position
    work(300);
    ASSERT_EQ(run("zorcplog"), 0);
    user.type("\r");
    user.wait_for("Connection reestablished");
    ASSERT_EQ(run("zorroll -c"), 0);
    EXPECT_EQ(acknowledge_last(user, "Mirroring finished! - zorroll.log created"), 0);
    EXPECT_TRUE(has_same_files());
    for (const char* place : {"/neighbour", "/data/2027/may"})
        EXPECT_EQ(file_text(other + place + "/text"), "new\n") << place;
    EXPECT_HOLDS(file_text(other + "/data/zorroll.log"),
                 "emptied while there was no connection: if it had more");
    EXPECT_HOLDS(file_text(other + "/data/.zor_db"),
                 "logging=yes\nlocked=Locked by database mirroring process\n");
    EXPECT_EQ(fs::status(other + "/data/.zor_db").permissions(), fs::perms(0640));  // no mark of a batch job

    fs::remove(other + "/data/2027/may/text");
    const auto write_more = [&] {
        driver_file file{data + "/2027/may/text", 9};
        return file.open_for_changes() | file.write("more");
    };
    ASSERT_EQ(wait_for(start_program(write_more)), 0);
    work(20);
    terminal again(mirror_command());
    confirm(again);
    again.wait_for("will continue on from the end of this log file");
    confirm(again);
    EXPECT_EQ(end_caught_up(again), 1);
    EXPECT_TRUE(has_same_files());
    EXPECT_HOLDS(file_text(other + "/talven/lib/error.log"),
                 "lacks a change of '" + data + "/2027/may/text'");
}

TEST_F(mirror, leaves_its_databases_by_no_folder_that_is_yet_to_come) {
    const std::string written = data + "/sub/longer/text", forged = data + "/s/../../made.tx";
    fs::create_directories("sub/longer");
    std::ofstream(written) << "old\n";
    std::ofstream(folder.file("made.tx")) << "old\n";
    set_up_other_machine();
    fs::permissions(other + "/data", fs::perms(0770));  // who writes the log isn't its owner alone
    const auto write_lines = [&] {
        driver_file first{written, 9}, second{data + "/s/text", 9};
        fs::create_directory("s");
        return first.open_for_changes() | second.open(mode_create) | second.open_for_changes() |
               second.write("new") | first.write("new");
    };
    ASSERT_EQ(wait_for(start_program(write_lines)), 0);
    std::string text = file_text(log);
    for (std::size_t at; (at = text.find(written)) != text.npos;) text.replace(at, forged.size(), forged);
    std::ofstream(log) << text;  // as a clerk can
    terminal user(mirror_command());
    confirm(user);
    end_caught_up(user);
    EXPECT_EQ(file_text(other + "/data/s/text"), "new\n");
    EXPECT_EQ(file_text(folder.file("made.tx")), "old\n");
}

TEST_F(mirror, judges_a_folder_that_has_come_after_the_log_had_named_it) {
    set_up_other_machine();
    fs::permissions(other + "/data", fs::perms(0770));  // who writes the log isn't its owner alone
    const std::string late = neighbour + "/late", there = other + "/neighbour/late";
    fs::create_directory(late);
    for (const char* name : {"/text", "/told"}) std::ofstream(late + name);
    terminal user(mirror_command());
    confirm(user);
    const pid_t writer = start_program([&] {
        driver_file written{late + "/text", 9}, removed{late + "/told", 9};
        const int result = removed.open_for_changes() | written.open_for_changes();
        while (!fs::exists(there)) usleep(1000);
        return result | written.write("new") | removed.close() | removed.erase();
    });
    user.wait_until([&] { return file_text(log).find(late + "/text") != std::string::npos; }, "the name in the log");
    wait_until_caught_up(user);
    fs::create_directory(other + "/late");
    for (const char* name : {"/text", "/told"}) std::ofstream(other + "/late" + name) << "old\n";
    fs::rename(other + "/late", there);
    ASSERT_EQ(wait_for(writer), 0);
    end_caught_up(user);
    for (const char* name : {"/text", "/told"}) EXPECT_EQ(file_text(there + name), "old\n") << name;
}

TEST_F(mirror, changes_elsewhere_only_what_all_may_who_write_the_log) {
    set_up_other_machine();
    fs::permissions(other + "/data", fs::perms(0770));
    fs::permissions(folder.file("."), fs::perms(0755));
    const std::pair<std::string, int> places[] = {
        {"/open", 0777}, {"/open/closed", 0755}, {"/sticky", 01777}, {"/closed", 0755}};
    for (const std::string& side : {neighbour, other + "/neighbour"})
        for (const auto& [place, mode] : places) {
            fs::create_directory(side + place);
            fs::permissions(side + place, fs::perms(mode));
            std::ofstream(side + place + "/text") << "old\n";
        }
    const auto write_lines = [&] {
        driver_file settings{neighbour + "/open/.zor_db", PATH_MAX};  // it would make a database of that
        int result = settings.open(mode_create) | settings.open_for_changes() |
                     settings.write("logfile=" + log) | settings.write("logging=yes");
        for (const auto& [place, mode] : places) {
            driver_file file{neighbour + place + "/text", 9};
            result |= file.open_for_changes() | file.write("new");
        }
        return result;
    };
    ASSERT_EQ(wait_for(start_program(write_lines)), 0);
    terminal user(mirror_command());
    confirm(user);
    end_caught_up(user);
    for (const auto& [place, mode] : places)
        EXPECT_EQ(file_text(other + "/neighbour" + place + "/text"), mode == 0777 ? "old\nnew\n" : "old\n")
            << place;
}

TEST_F(mirror, waits_while_its_disk_is_full) {
    set_up_other_machine();
    terminal user(mirror_command(R"(
        mount -t tmpfs -o size=20m none ../data && cp -a data/. ../data
        (until [ -e fill ]; do sleep 0.1; done; dd if=/dev/zero of=../data/filler; touch filled
         until [ -e clear ]; do sleep 0.1; done; rm ../data/filler) 2> /dev/null &
        cd ../data; )",
                                 "; cp -a . " + other + "/data"));
    const auto tell = [&](const char* what) { std::ofstream(other + '/' + what); };
    confirm(user);
    user.wait_for("Catching Up");
    ASSERT_EQ(wait_for(start_program([&] { return ledgers(data).create(); })), 0);
    work(20);
    wait_until_caught_up(user);
    tell("fill");
    user.wait_until([&] { return fs::exists(other + "/filled"); }, "a full disk");
    work(200);
    user.wait_for("Disk full");
    tell("clear");
    end_caught_up(user);
    EXPECT_TRUE(has_same_files());
    EXPECT_HOLDS(file_text(other + "/talven/lib/error.log"), "The disk is full: mirroring waits for room");
}

TEST_F(mirror, does_not_go_on_from_a_log_that_is_not_the_masters) {
    set_up_other_machine();
    std::ofstream(log) << bare_record("BW") << bare_record("CW");
    for (const auto& [type, notice] :
         {std::pair{"CW", "not stopped correctly"}, {"EN", "does not correspond"}}) {
        std::ofstream(other + "/logs/log") << bare_record("BW") << bare_record(type);
        terminal user(mirror_command());
        confirm(user);
        user.wait_for(notice);
        EXPECT_EQ(acknowledge_last(user, "Database mirroring aborted!"), 1);
    }
}

TEST_F(mirror, only_root_and_level_nine_get_a_log_and_nothing_else) {
    const auto from_afar = [&](const std::string& path, const std::string& user, bool copied = false) {
        return on_other_machine([&] {
            raw_mirror first(master_address), second(master_address);
            return second.open(path + (user.empty() ? "" : (copied ? first : second).login(user)));
        });
    };
    EXPECT_EQ(from_afar(log, "root"), 0);
    EXPECT_EQ(from_afar(log, "daemon"), 0);
    EXPECT_EQ(from_afar(log, ""), EACCES);
    EXPECT_EQ(from_afar(log, "root", true), EACCES);
    EXPECT_EQ(from_afar(log, "nobody"), EACCES);
    EXPECT_EQ(from_afar(home + "/lib/zoruser", "root"), EACCES);
    EXPECT_EQ(from_afar("/dev/null", "root"), EACCES);
    EXPECT_EQ(from_afar(log + "s", "root"), ENOENT);
    for (const auto& [user, answer] : {std::pair{"nobody", EACCES}, {"daemon", 0}}) {
        const auto nearby = [&] { return setuid(getpwnam(user)->pw_uid) == 0 ? raw_mirror().open(log) : -1; };
        EXPECT_EQ(WEXITSTATUS(wait_for(start_child(nearby))), answer) << user;
    }
    EXPECT_EQ(raw_mirror().ask(ship_longest_path + 1), -99);
    EXPECT_HOLDS(file_text(home + "/lib/error.log"),
                 "bad log file name from slave\nAborting connection to backup machine!\n");
}

TEST_F(mirror, the_server_hangs_up_on_those_only_who_ask_for_no_log) {
    std::ofstream(log) << bare_record("EN");
    raw_mirror client;
    ASSERT_EQ(client.open(log), 0);
    EXPECT_EQ(raw_mirror().ask(static_cast<int>(log.size())), -99);
    EXPECT_EQ(client.ask(ship_check_end), ship_ok);
}

TEST_F(mirror, the_server_sends_whole_records_and_notices_a_new_log) {
    std::ofstream(log) << bare_record("EN") << bare_record("BW").substr(0, 10);
    raw_mirror client;
    ASSERT_EQ(client.open(log), 0);
    EXPECT_EQ(client.ask(ship_check_end), ship_ok);
    std::jthread writer([&] { std::fstream(log).seekp(tr_rec_head::size) << bare_record("CP"); });
    EXPECT_EQ(client.next(), tr_rec_head::size);
    EXPECT_EQ(client.record, bare_record("CP"));
    writer.join();
    EXPECT_EQ(client.ask(ship_check_end), ship_failed);
    EXPECT_EQ(client.seek(1), ship_ok);
    EXPECT_EQ(client.next(), ship_failed);

    std::ofstream(log) << bare_record("BW", 2) << bare_record("CW", 2) << bare_record("EN");
    EXPECT_EQ(client.next(), ship_reset);
    EXPECT_EQ(client.seek(2 * tr_rec_head::size), ship_ok);
    fs::rename(log, log + ".old");
    std::ofstream(log) << bare_record("BW", 3);
    EXPECT_EQ(client.next(), tr_rec_head::size);
    EXPECT_EQ(client.next(), ship_reset);
    EXPECT_EQ(client.next(), tr_rec_head::size);
    EXPECT_EQ(client.record, bare_record("BW", 3));
    EXPECT_EQ(client.ask(ship_quit), -99);
}

TEST_F(mirror, there_is_one_daemon) {
    EXPECT_EQ(run("zorcplog"), 255);
    EXPECT_HOLDS(output, "program already running - ABORTING");
    stop_daemon();
    EXPECT_EQ(run("zorcplog -s"), 255);
    EXPECT_HOLDS(output, "don't know pid of server daemon");
}

// Any user of the master's machine can take the port while the master is away.
TEST_F(mirror, believes_nobody_who_only_answers_at_its_masters_port) {
    set_up_other_machine();
    stop_daemon();
    ASSERT_TRUE(listen_for_clients(ship_port, nullptr));
    terminal user(mirror_command());
    confirm(user);
    const file_descriptor stranger(open_client(ship_port, nullptr));
    std::uint8_t word[2];
    const auto take_word = [&] {
        return recv(stranger.get(), word, 2, MSG_WAITALL) == 2 ? Get_S(word) : -99;
    };
    std::string opening(static_cast<std::size_t>(std::max(take_word(), 0)), ' ');
    recv(stranger.get(), opening.data(), opening.size(), MSG_WAITALL);
    write_all(stranger.get(), {"\0\0", 2});
    EXPECT_EQ(take_word(), ship_prove);
    const std::string copied = opening.substr(opening.rfind("root ") + 5);
    write_all(stranger.get(), std::string{0, static_cast<char>(copied.size())} + copied);
    answer(user, "has not proved to be the master", "\r");
    close_socket();
    EXPECT_EQ(acknowledge_last(user, "Mirroring finished!"), 1);
}
