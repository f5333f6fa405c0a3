/*
 * Drives the session table through its public functions and reads the raw file back to see which
 * record changed. Tests prepare a table with record(), choose a terminal name, call zor_utab and
 * look at entries by their position. The terminal name decides whether a session reuses a record,
 * takes over a live one or adds its own. The session's slot and terminal name are globals that
 * outlive a test, so a name has to be set while no record is held, and TearDown ends the session.
 */
#include "lib/site/session_table.h"

#include <pwd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>

#include "lib/descriptor.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "tests/support/installation_fixture.h"

namespace {

struct sessions : installation {
    void SetUp() override {
        installation::SetUp();
        user_name = "ann";
    }
    void TearDown() override {
        // Comes first, since it still writes to the table of this installation. It also sets the
        // slot back to -1, without which the next test would go on with this record instead of
        // searching.
        end_utab();
        set_utab_tty("");
        installation::TearDown();
    }
    std::string table() const {
        std::ifstream file(directory + "/lib/zorutab", std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    utab_entry entry(std::size_t slot) const {
        utab_record record = {};
        const std::string bytes = table();
        // The table must hold slot + 1 whole records, as the length isn't checked here. Slot 1
        // begins at byte 228.
        std::copy_n(bytes.begin() + static_cast<std::ptrdiff_t>(slot * utab_bytes), utab_bytes,
                    record.begin());
        return get_utab_entry(record);
    }
    static std::string record(std::uint32_t pid, const char* tty) {
        utab_record bytes = {};
        put_be32(bytes.data() + utab_pid, pid);
        put_be32(bytes.data() + utab_login_time, 77);
        put_text(byte_span(bytes).subspan(utab_user, utab_user_bytes), "bob");
        put_text(byte_span(bytes).subspan(utab_tty, utab_tty_bytes), tty);
        // Byte 31 (20 + 8 + 3) belongs to no named field. Records are copied whole, so it has to
        // survive a takeover and the return.
        bytes[utab_user_bytes + utab_user + 3] = 0xEE;  // a reserved byte
        return {bytes.begin(), bytes.end()};
    }
};

}  // namespace

TEST_F(sessions, a_session_records_its_program_and_frees_the_record_at_its_end) {
    set_utab_tty("/dev/tty7");
    EXPECT_EQ(zor_utab(std::string(100, 'p'), "/data"), 0);
    const utab_entry first = entry(0);
    EXPECT_EQ(first.pid, getpid());
    EXPECT_EQ(first.user, "ann");
    EXPECT_EQ(first.tty, "/dev/tty7");
    // The field has 80 bytes, so the last 20 of the 100 letters are cut off and no NUL follows.
    EXPECT_EQ(first.program, std::string(80, 'p'));
    EXPECT_EQ(first.directory, "/data");
    EXPECT_EQ(zor_utab("next", ""), 0);
    EXPECT_EQ(entry(0).program, "next");
    EXPECT_EQ(entry(0).directory, "/data");
    end_utab();
    // A free record keeps its place and its texts; only the process number becomes 0.
    EXPECT_EQ(entry(0).pid, 0);
    EXPECT_EQ(table().size(), std::size_t{utab_bytes});
}

TEST_F(sessions, a_live_record_is_taken_over_and_given_back_byte_for_byte) {
    const std::string parent = record(static_cast<std::uint32_t>(getppid()), "/dev/tty7");
    write_file("lib/zorutab", record(0, "/dev/tty1") + parent);
    set_utab_tty("/dev/tty7");
    // The parent is alive and has the same terminal, so find_slot copies its record to tab_rec and
    // old_tab_rec. make_record isn't called: user and login time stay those of the parent, not
    // "ann" and now.
    zor_utab("child", "/data");
    EXPECT_FALSE(_zorutab_initial_entry);
    EXPECT_EQ(entry(1).pid, getpid());
    EXPECT_EQ(entry(1).user, "bob");
    EXPECT_EQ(entry(1).login_time, 77u);
    end_utab();
    EXPECT_EQ(table(), record(0, "/dev/tty1") + parent);
}

TEST_F(sessions, free_records_are_reused_by_their_kind_only) {
    write_file("lib/zorutab", record(0, "/dev/tty1") + record(0, "<api>") + record(0, "<batched>"));
    _batched = 1;
    // The terminal name is empty here, which together with _batched makes the search look for
    // "<batched>". A name set before would win over _batched.
    zor_utab("job", "/");
    _batched = 0;
    EXPECT_EQ(entry(2).program, "job");
    EXPECT_EQ(entry(2).user, "ann");
    end_utab();
    set_utab_tty("<api>");
    // The leading '<' lets this session share free records of the same name; it takes the one at
    // byte 228, and the table doesn't grow.
    zor_utab("service", "/");
    EXPECT_EQ(entry(1).program, "service");
    EXPECT_EQ(table().size(), std::size_t{3 * utab_bytes});
}

// Any SQL client may give its session the name of another's, whose directory recovery would miss.
TEST_F(sessions, no_sql_client_takes_the_record_of_another) {
    const std::string other = record(static_cast<std::uint32_t>(getppid()), "<sql>desk7");
    write_file("lib/zorutab", other);
    set_utab_tty("<sql>desk7");
    // The other record is live and its name begins with '<', so the search passes over it, slot
    // stays -1 and the new record is appended as entry 1.
    zor_utab("TALVEN ODBC", "/data");
    EXPECT_EQ(table().substr(0, utab_bytes), other);
    EXPECT_EQ(entry(1).directory, "/data");
}

TEST_F(sessions, a_table_that_somebody_has_made_endless_ends_behind_its_last_record) {
    write_file("lib/zorutab", record(0, "/dev/tty1"));
    // The added part reads as NUL bytes. The record at byte 228 thus has neither process nor
    // terminal, which ends the table, and the new session writes there.
    std::filesystem::resize_file(directory + "/lib/zorutab", std::uintmax_t{1} << 40);
    set_utab_tty("/dev/tty7");
    zor_utab("prog", "/data");
    const std::vector<utab_entry> found = read_session_table().value();
    ASSERT_EQ(found.size(), 2U);
    EXPECT_EQ(found[1].tty, "/dev/tty7");
}

TEST_F(sessions, have_room_for_more_before_the_disk_is_full) {
    set_utab_tty("/dev/tty7");
    zor_utab("prog", "/data");
    struct stat file;
    ASSERT_EQ(stat((directory + "/lib/zorutab").c_str(), &file), 0);
    // append reserves room for 256 more records, 58368 bytes, without changing the file's size.
    // st_blocks counts units of 512 bytes and shows it; 200 records are 45600 bytes.
    EXPECT_GT(file.st_blocks * 512, 200 * utab_bytes);
}

TEST_F(sessions, whoever_keeps_the_lock_delays_a_program_only_once) {
    const std::string free_record = record(0, "<batched>");
    write_file("lib/zorutab", free_record);
    const file_descriptor reader(directory + "/lib/zorutab", O_RDONLY);
    // flock belongs to the open file, so this shared lock keeps out the exclusive one that
    // zor_utab wants, even within one process.
    ASSERT_EQ(flock(reader.get(), LOCK_SH), 0);
    const auto start = std::chrono::steady_clock::now();
    _batched = 1;
    // Patience shrinks to a tenth after each failure: 500, 50, 5, then 0 milliseconds. At the full
    // 500 each, 20 calls would use up the 10 seconds allowed below.
    for (int call = 0; call < 20; call++) EXPECT_EQ(zor_utab("program", "/data"), 0);
    _batched = 0;
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
    EXPECT_TRUE(table().starts_with(free_record)) << "which another program may be taking";
    EXPECT_EQ(entry(1).pid, getpid());
    // The session's own record is written in place even without the lock; only taking a free one
    // needs it.
    end_utab();
    EXPECT_EQ(entry(1).pid, 0);
}

TEST_F(sessions, remote_data_is_recorded_with_its_host) {
    hooks.use_network = [] { return 1; };
    hooks.host_name = [] { return std::string("srv"); };
    set_utab_tty("/dev/tty7");
    // With a network the relative name counts as complete, so it isn't replaced by the current
    // directory. The host goes into the table only.
    zor_utab("prog", "data");
    EXPECT_EQ(entry(0).directory, "srv:data");
    EXPECT_EQ(_zor_cwd, "data");
}

TEST_F(sessions, whoever_changes_the_table_stops_no_program) {
    const std::string others = record(1, "/dev/tty8");
    for (const std::string& changed : {std::string(), std::string(20, 'x'), others}) {
        set_utab_tty("/dev/tty7");
        zor_utab("prog", "/");
        write_file("lib/zorutab", changed);
        // The record is gone or has another terminal, so it is appended again. The 20 stray bytes
        // are cut off first, which makes it entry 0; behind the other session's record it is entry
        // 1.
        EXPECT_EQ(zor_utab("next", "/"), 0);
        EXPECT_EQ(entry(changed == others).program, "next");
        write_file("lib/zorutab", changed);
        // Ending finds the record gone too, but writes nothing, so the table stays as somebody
        // left it.
        end_utab();
        EXPECT_EQ(table(), changed);
    }
    EXPECT_TRUE(messages.empty());
}

TEST_F(sessions, a_forged_name_hides_nobody) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can start another user's process";
    const pid_t process = fork();
    if (process == 0) {
        [[maybe_unused]] const int changed = setuid(getpwnam("nobody")->pw_uid);
        pause();
        _exit(0);
    }
    // The loop below waits until setuid has worked: for a process of root the table's own name,
    // "bob", would be returned.
    struct stat owner {};
    while (stat(("/proc/" + std::to_string(process)).c_str(), &owner) == 0 && owner.st_uid == 0) usleep(1000);
    write_file("lib/zorutab", record(static_cast<std::uint32_t>(process), "/dev/tty7"));
    EXPECT_EQ(read_session_table().value().at(0).user, "nobody");
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
}

static long reads_so_far() {
    // syscr counts the read calls of this whole process, so a difference also includes the few
    // made for looking here.
    std::ifstream counts("/proc/self/io");
    long reads = 0;
    for (std::string word; counts >> word;)
        if (word == "syscr:") counts >> reads;
    return reads;
}

// Whoever waits for a lock reads the table to name its holder, with all locks that he has himself. So the
// list of users, a file or two, isn't read again for each record.
TEST_F(sessions, many_false_records_keep_nobody_waiting) {
    std::string all;
    for (int number = 0; number < 65'000; ++number) {
        std::string one = record(static_cast<std::uint32_t>(getpid()), "/dev/tty7");
        // Odd numbers give 15 + 5 = 20 letters, which fill the field and so might be the start of
        // a longer name; even ones are short and need no lookup.
        const std::string name = (number % 2 ? "twenty-letters-" : "u") + std::to_string(10'000 + number);
        all += one.replace(utab_user, name.size(), name);
    }
    write_file("lib/zorutab", all);
    const long before = reads_so_far();
    EXPECT_EQ(read_session_table().value().size(), 65'000U);
    // One read for each record, and 20000 for everything else. Looking up all 32500 long names
    // would go beyond that, but the reader stops after 1000.
    EXPECT_LT(reads_so_far() - before, 65'000 + 20'000);
}

// Runs many sessions at the same time.
static void start_and_end(int count, std::string (*terminal)(int)) {
    for (int i = 0; i < count; ++i) {
        // Each child inherits slot -1 and so begins as a session of its own. It leaves by _exit,
        // which skips TearDown, and therefore has to end its session itself.
        if (fork() == 0) {
            set_utab_tty(terminal(i));
            const bool good = zor_utab("prog", "/") == 0;
            end_utab();
            _exit(good ? 0 : 1);
        }
    }
    int status;
    while (wait(&status) > 0) EXPECT_EQ(status, 0);
}

TEST_F(sessions, many_at_once_leave_a_whole_table) {
    constexpr int count = 200;
    start_and_end(count, [](int i) { return "/dev/pts/" + std::to_string(i); });
    // Terminals reuse only records of their own name, so 200 names need exactly 200 records; a
    // smaller table would mean that one session overwrote another.
    ASSERT_EQ(table().size(), std::size_t{count * utab_bytes});
    for (std::size_t slot = 0; slot < count; ++slot) {
        EXPECT_EQ(entry(slot).pid, 0);
        EXPECT_EQ(entry(slot).program, "prog");
    }
}

TEST_F(sessions, many_on_one_terminal_leave_its_record_free) {
    start_and_end(200, [](int) { return std::string("/dev/tty7"); });
    ASSERT_EQ(table().size(), std::size_t{utab_bytes});
    // Sessions may end in any order. One that ends while another holds the record marks it, and
    // the holder then frees it instead of bringing back the ended session.
    EXPECT_EQ(entry(0).pid, 0);
}
