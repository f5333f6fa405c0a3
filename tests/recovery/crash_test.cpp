// Real programs, killed at work, and what zorroll makes of it. RECOVERY_ROUNDS makes the storm longer.
#include <fcntl.h>
#include <sys/file.h>

#include "dbaccess/dbaccess.h"
#include "lib/descriptor.h"
#include "tests/recovery/firm.h"
#include "tests/support/storm_setting.h"

namespace {

// Kills programs in the middle of their work on two ledger files and checks that zorroll brings
// files and log back into agreement. SetUp() creates the ledgers; the helpers bring programs to a
// known state, stopped inside a transaction or busy together, and end them with SIGKILL, which
// leaves them no time to tidy up. The tests then compare the ledgers' total, their contents or the
// raw bytes. The total is whole_amount as long as no transaction is left half done.
struct crash : logged_firm {
    void SetUp() override {
        if (getuid() != 0) GTEST_SKIP() << "needs the super-user";
        logged_firm::SetUp();
        ASSERT_EQ(wait_for(start_program([&] { return ledgers(data).create(); })), 0);
    }

    // A program that has closed an account and stands in its transaction.
    pid_t start_stuck_program() {
        // Stops between the removal and the end of the transaction. The account is then missing
        // from the ledgers, so the total stays wrong until somebody rolls the removal back.
        return stopped(start_program([&] {
            driver_file file = ledgers(data).left;
            if (file.open_for_changes() | begin_work() | file.lock("0003") | file.remove()) return 1;
            return raise(SIGSTOP);
        }));
    }
    static pid_t stopped(pid_t program) {
        int status = 0;
        // WUNTRACED makes waitpid return when the child stops, that is, when it has got as far as
        // raising SIGSTOP. A child that has failed before that has ended instead, and the check
        // below tells.
        waitpid(program, &status, WUNTRACED);
        EXPECT_TRUE(WIFSTOPPED(status));
        return program;
    }
    static void end(pid_t program) {
        // SIGKILL also ends a stopped process, so it needn't be woken first and can't run another
        // line.
        kill(program, SIGKILL);
        EXPECT_EQ(wait_for(program), SIGKILL);
    }

    // Programs that work until they are ended, once they have taken so many steps together.
    std::vector<pid_t> start_busy_programs(std::size_t count, long steps, std::mt19937& random) {
        const std::string said = folder.file("said");
        // The counter lies in memory that the children share with this process, so it counts the
        // steps of all of them together.
        shared<std::atomic<long>> done;
        std::vector<pid_t> programs;
        // What is still in the buffer would otherwise be copied into each child and printed again
        // by it.
        std::fflush(stdout);
        while (programs.size() < count)
            programs.push_back(start_program([&, seed = random()] {
                // Append mode lets several programs write into one file without overwriting each
                // other. It is read if one of them fails.
                dup2(fileno(std::freopen(said.c_str(), "a", stdout)), STDERR_FILENO);
                const int failed = ledgers(data).work(seed, -1, done.data);
                std::fflush(stdout);
                return failed;
            }));
        for (; *done.data < steps; usleep(200)) {
            // A program that ends by itself has failed, and the steps might then never be reached.
            // So the others are killed and reaped, and the test ends with what was said.
            if (std::ranges::none_of(programs, has_ended)) continue;
            for (const pid_t program : programs) kill(program, SIGKILL);
            for (const pid_t program : programs) wait_for(program);
            throw std::runtime_error("A program has ended at work: " + file_text(said));
        }
        return programs;
    }
    // Some of them in the middle of a roll-back, and the next ones go on with what they have left.
    void crash_programs_one_by_one(std::mt19937& random) {
        // A turn lets three programs take 20 to 79 steps together. end() waits for one death
        // before it kills the next, so the others work on meanwhile and meet what the dead one has
        // left.
        for (int turn = 0; turn < 6; ++turn)
            for (const pid_t program : start_busy_programs(3, 20 + random() % 60, random)) end(program);
    }
    void crash_eight_programs(std::mt19937& random) {
        const std::vector<pid_t> programs = start_busy_programs(8, 100 + random() % 400, random);
        // All are stopped before the first is killed. Otherwise those still running could roll
        // back for the dead, and zorroll would find less to do.
        for (const pid_t program : programs) kill(program, SIGSTOP);
        for (const pid_t program : programs) waitpid(program, nullptr, WUNTRACED);
        for (const pid_t program : programs) end(program);
    }
    // At some moment after it has begun to undo.
    void crash_recovery(std::mt19937& random) {
        // The shell prints its process number, and exec keeps that number for zorroll; popen
        // itself doesn't tell it.
        FILE* recovery = popen("echo $$; exec $TALVEN/bin/zorroll -c </dev/null", "r");
        char line[500];
        const pid_t process = std::atoi(std::fgets(line, sizeof line, recovery));
        while (std::fgets(line, sizeof line, recovery) && !std::strstr(line, "Rolling back")) continue;
        usleep(random() % 2000);
        // The process isn't reaped before pclose, so its number can't have passed to another
        // program even if zorroll has already ended.
        kill(process, SIGKILL);
        pclose(recovery);
    }
    // Raw bytes, so that a rewritten record or one more entry in the log shows, even where the
    // total stays the same.
    std::string bytes() const { return file_text("ileft.dat") + file_text("iright.dat") + file_text(log); }
};

constexpr long whole_amount = ledgers::accounts * ledgers::opening_amount;

}  // namespace

TEST_F(crash, the_books_balance_after_recovery_and_a_backup_catches_up_with_them) {
    std::mt19937 random(random_seed());
    for (int round = 0; round < setting("RECOVERY_ROUNDS", 8); ++round) {
        SCOPED_TRACE(round);
        // Empties the log just before the backup, so that it holds what happened since then and
        // nothing else. Rolling forward from the backup needs exactly that.
        std::ofstream{log};
        back_up();
        crash_eight_programs(random);
        crash_recovery(random);
        ASSERT_EQ(run("zorroll -c"), 0) << output << file_text(home + "/zorroll.log");
        ASSERT_EQ(ledgers::total(), whole_amount);
        ASSERT_EQ(run("bcheck ileft iright"), 0) << output;
        ASSERT_TRUE(record_types(log).ends_with("EN "));

        // The first run has finished the job of the one that was killed. Another must find nothing
        // to undo and leave each byte as it is.
        const std::string recovered = bytes();
        ASSERT_EQ(run("zorroll -C"), 0);
        EXPECT_HOLDS(output, "0 uncommitted transactions rolled back");
        ASSERT_TRUE(bytes() == recovered);

        const stored_files books = ledgers::contents();
        restore();
        ASSERT_EQ(run("zorroll -F"), 0) << output << file_text("zorroll.log");
        ASSERT_TRUE(ledgers::contents() == books);
    }
}

TEST_F(crash, a_backup_catches_up_also_where_others_have_built_on_what_killed_programs_left) {
    std::mt19937 random(random_seed());
    for (int round = 0; round < setting("RECOVERY_ROUNDS", 3); ++round) {
        SCOPED_TRACE(round);
        set_locked(false);
        std::ofstream{log};
        back_up();
        crash_programs_one_by_one(random);
        run("zorroll -c");  // and tells what it has to leave
        ASSERT_EQ(run("bcheck ileft iright"), 0) << output;
        // The total isn't checked here, since recovery may have to leave something. What counts is
        // that the backup, rolled forward with the log, ends up with the same contents as the
        // files in use.
        const stored_files books = ledgers::contents();
        restore();
        run("zorroll -F");
        ASSERT_TRUE(ledgers::contents() == books) << file_text("zorroll.log");
    }
}

// The backup has no control files, and the log says that the change is made: what is only half in a file
// would be lost.
TEST_F(crash, a_backup_has_the_change_in_which_a_program_was_killed) {
    fs::create_directory("../copy");
    for (const bool is_in_use : {false, true}) {
        const pid_t clerk = stopped(start_program([&] {
            driver_file file = ledgers(data).left;
            return (is_in_use && file.open() != 0) ? 1 : raise(SIGSTOP);
        }));
        // The child dies at storage step 1, 4, 7 and so on of its write, until a write needs fewer
        // steps than that and comes through, which ends the loop. Steps of three make odd and even
        // alternate, and with them the two ways of calling zorroll below.
        for (int step = 1, status = SIGKILL; status == SIGKILL; step += 3) {
            SCOPED_TRACE(text_format("step %d, %s", step, is_in_use ? "in use" : "alone"));
            status = wait_for(start_program([&] {
                driver_file file = ledgers(data).left;
                if (file.open_for_changes() != 0) return 1;
                storage_test.die_at = storage_test.steps + step;
                // The numbers begin with 101 when the file is alone and with 201 when the clerk
                // has it open, so the second pass doesn't meet accounts of the first.
                return file.write(ledgers::account(100 * (is_in_use + 1) + step, 1));
            }));
            EXPECT_EQ(run(step % 2 == 0 ? "zorroll -c" : "zorroll -e"), 0) << output;
            ASSERT_EQ(run("cp -p ileft.dat ileft.idx ../copy"), 0);
            const stored_files books({"ileft"});
            fs::current_path("../copy");
            EXPECT_TRUE(stored_files({"ileft"}) == books);
            fs::current_path(data);
        }
        end(clerk);
    }
}

TEST_F(crash, a_living_program_keeps_its_transaction) {
    const pid_t program = start_stuck_program();
    const std::string before = bytes();
    EXPECT_EQ(run("zorroll -cx"), 1);
    EXPECT_HOLDS(output, "active pid=" + std::to_string(program));
    // A stopped process is still alive. Its open transaction must stay as it is, in the files and
    // in the log.
    EXPECT_TRUE(bytes() == before);
    end(program);
    EXPECT_EQ(run("zorroll -C"), 0);
    EXPECT_HOLDS(output, "1 uncommitted transaction rolled back");
    EXPECT_HOLDS(file_text(home + "/zorroll.log"), "record length 40, 2 indexes");
    EXPECT_EQ(ledgers::total(), whole_amount);
}

TEST_F(crash, a_file_that_a_power_cut_has_shortened_is_not_mended_in_silence) {
    end(start_stuck_program());
    fs::resize_file("ileft.dat", fs::file_size("ileft.dat") / 2);
    EXPECT_EQ(run("bcheck ileft"), 2);
    EXPECT_HOLDS(output, "Restore the backup");
    EXPECT_EQ(run("zorroll -C"), 1) << output;
    EXPECT_HOLDS(output, " records are missing");
    EXPECT_HOLDS(output, "1 uncommitted transaction rolled back");
    EXPECT_HOLDS(file_text(home + "/lib/error.log"), "/ileft' was damaged and may lack records");
    // The second run ends with 0, so the damage can't be learned from its result any more; the
    // error log keeps it on record.
    EXPECT_EQ(run("zorroll -C"), 0) << output;
}

// Each would keep the other from the files.
TEST_F(crash, the_scan_waits_for_another_run) {
    end(start_stuck_program());
    file_descriptor other(log, O_RDONLY);
    ASSERT_EQ(flock(other.get(), LOCK_EX), 0);
    // zorroll has to wait for this lock on the log. The thread gives it up after a second, while
    // run() is still waiting for zorroll to end.
    std::thread ends([&] {
        sleep(1);
        other.close();
    });
    EXPECT_EQ(run("zorroll -c"), 0);
    ends.join();
    EXPECT_EQ(output.find("WARNING"), output.npos) << output;
    EXPECT_EQ(ledgers::total(), whole_amount);
}

TEST_F(crash, a_backup_is_told_where_the_log_ends_and_who_is_at_work) {
    // Worked out anew at each call, because a run may itself add to the log and the place has to
    // be the end after that.
    const auto place = [&] { return std::to_string(fs::file_size(log)) + ' ' + log + '\n'; };
    const pid_t program = start_stuck_program();
    EXPECT_EQ(run("zorroll -e"), 1);
    EXPECT_HOLDS(output, "A transaction is open (");
    EXPECT_HOLDS(output, "process " + std::to_string(program) + ")\n" + place());
    end(program);
    EXPECT_EQ(run("zorroll -e"), 1);
    EXPECT_HOLDS(output, "A killed program has left a transaction open, run 'zorroll -c' (");
    EXPECT_EQ(run("zorroll -c"), 0);
    std::ofstream(log, std::ios::app) << file_text(log).substr(0, 10);  // torn
    EXPECT_EQ(run("zorroll -e"), 1);
    // The run before has failed on the torn record, and the next one already succeeds. It must
    // also succeed with an empty log, and both times leave a CP record at the end.
    for (const bool is_new : {false, true}) {
        if (is_new) std::ofstream{log};
        EXPECT_EQ(run("zorroll -e"), 0);
        EXPECT_EQ(output, place());
        EXPECT_TRUE(record_types(log).ends_with("CP ")) << is_new;
    }
    EXPECT_EQ(run("zorroll -e ../other"), 255);
}

TEST_F(crash, the_scan_comes_back_to_what_it_has_left_though_others_have_taken_the_dead_ones_places) {
    const pid_t dead = start_stuck_program(),
                clerk = stopped(start_program([&] {
                    driver_file file = ledgers(data).left;  // closed to recovery meanwhile
                    return file.open_for_changes() != 0 ? 1 : raise(SIGSTOP);
                }));
    end(dead);
    // The clerk still has the file open, so the transaction of the dead program can't be rolled
    // back yet.
    EXPECT_EQ(run("zorroll -c"), 1) << output;
    EXPECT_HOLDS(output, "0 uncommitted transactions rolled back");
    end(clerk);
    std::vector<pid_t> others;
    // Two sessions for the two that have died. They take over the places in the session table, so
    // the table alone no longer leads to the open transaction, and the scan has to know of it in
    // another way.
    while (others.size() < 2)
        others.push_back(
            stopped(start_child([&] { return zor_utab("books", home) != 0 ? 1 : raise(SIGSTOP); })));
    for (const pid_t other : others) end(other);
    EXPECT_EQ(run("zorroll -c"), 0) << output;
    EXPECT_HOLDS(output, "1 uncommitted transaction rolled back");
    EXPECT_EQ(ledgers::total(), whole_amount);
    EXPECT_EQ(run("zorroll -c"), 0);
    EXPECT_HOLDS(output, "nothing searched");
}

// The program goes on and ends in order, and the next session takes its place.
TEST_F(crash, the_scan_finds_a_transaction_whose_end_the_log_has_refused) {
    for (const auto end_work : {commit_work, roll_back_work}) {
        EXPECT_EQ(
            wait_for(start_program([&] {
                driver_file file = ledgers(data).left;
                if (zor_db() | file.open_for_changes() | begin_work() | file.lock("0003") | file.remove())
                    return 1;
                const auto size = fs::file_size(log);
                std::ofstream(log, std::ios::app)
                    << file_text(log).substr(0, 10);  // is covered before more is written
                usleep(20'000);                       // until the log is looked at again
                // Puts a descriptor that can only read in the place of the log's, so the record
                // that ends the transaction can't be written. The torn bytes are cut off again
                // afterwards.
                dup2(open(log.c_str(), O_RDONLY), _trans_def->fd);
                const int result = end_work();
                fs::resize_file(log, size);
                file.close();
                end_utab();
                // The refused end must be reported: a commit or roll-back that claims success
                // makes the child return 2.
                return result == 0 ? 2 : 0;
            })),
            0);
        wait_for(start_child([&] { return zor_utab("books", home); }));
        // The total is right before zorroll runs, so the removal has already been undone in the
        // file, also where a commit was refused. Only the log still shows an open transaction, and
        // closing it must not change the total.
        EXPECT_EQ(ledgers::total(), whole_amount);
        EXPECT_EQ(run("zorroll -c"), 0) << output;
        EXPECT_HOLDS(output, "1 uncommitted transaction rolled back");
        EXPECT_EQ(ledgers::total(), whole_amount);
        EXPECT_EQ(run("zorroll -c"), 0);
        EXPECT_HOLDS(output, "nothing searched");
    }
}

TEST_F(crash, the_scan_tells_of_each_database_that_it_leaves) {
    end(start_stuck_program());
    // Both are moved away in turn, and the run must name the missing one and not pass over it. It
    // keeps the transaction for later, as the checks further down show.
    for (const std::string& missing : {log, data}) {  // on a disk that isn't mounted yet
        fs::rename(missing, missing + ".kept");
        EXPECT_EQ(run("zorroll -c"), 1) << output;
        EXPECT_HOLDS(output, "'" + missing + "'");
        fs::rename(missing + ".kept", missing);
    }
    ASSERT_EQ(run("chown -R nobody . ../logs"), 0);  // whose rights must do
    EXPECT_EQ(run("zorroll -c"), 1);
    EXPECT_HOLDS(output, data + "/.zor_db' belongs neither");
    EXPECT_HOLDS(file_text(home + "/lib/error.log"), data + "/.zor_db' belongs neither");
    EXPECT_HOLDS(output, "nothing searched");
    EXPECT_NE(ledgers::total(), whole_amount);
    std::ofstream(home + "/lib/zoruser", std::ios::app) << "nobody:9\n";
    // The same directory under a host's name. The owner is a known user now, so the transaction
    // that was left several times is rolled back at last.
    wait_for(start_child([&] { return zor_utab("books", "localhost:" + data); }));
    EXPECT_EQ(run("zorroll -c"), 0) << output;
    EXPECT_EQ(ledgers::total(), whole_amount);
    // Leaves the directory before it is removed, as the commands that follow need one that exists.
    fs::current_path("/");
    fs::remove_all(data);
    EXPECT_EQ(run("zorroll -c"), 1);
    // The vanished database is complained of as long as the session table names it; with an empty
    // table there is nothing to miss.
    EXPECT_EQ(run(": > $TALVEN/lib/zorutab; zorroll -c"), 0);
    wait_for(start_child([&] { return zor_utab("books", "/srv/" + std::string(90, 'x')); }));
    EXPECT_EQ(run("zorroll -c"), 1);
    EXPECT_HOLDS(output, "is named up to '/srv/xxx");
}

// Programs go on then, though the table doesn't know them.
TEST_F(crash, the_scan_tells_that_the_session_tables_disk_is_full) {
    if (run("unshare -m mount -t tmpfs none /mnt") != 0) GTEST_SKIP() << "can't mount";
    // The small disk is mounted in a name space of its own and vanishes with the shell. It hides
    // the real lib directory, so that is copied aside first and then back onto the disk.
    const std::string scan =
        "unshare -m sh -c 'cp -a $TALVEN/lib ../lib && mount -t tmpfs -o size=1M none $TALVEN/lib && "
        "cp -a ../lib/. $TALVEN/lib && : > $TALVEN/lib/zorutab && ";
    EXPECT_EQ(run(scan + "zorroll -c'"), 0) << output;
    // Two megabytes don't fit on a disk of one, so head fails after filling it, and the
    // exclamation mark turns that into success. The old copy has to go, or cp would put the new
    // one inside it.
    EXPECT_EQ(run("rm -r ../lib; " + scan + "! head -c 2M /dev/zero > $TALVEN/lib/rest && zorroll -c'"), 1);
    EXPECT_HOLDS(output, "lib/zorutab' is full, so sessions may be missing there");
    EXPECT_HOLDS(output, "nothing searched");
    // The disk is full only during the first run and has room again when the scan comes. The scan
    // must still tell, so the knowledge has to outlive the lack of space.
    EXPECT_EQ(
        run("rm -r ../lib; " + scan +
            "! head -c 2M /dev/zero > $TALVEN/lib/rest && zorroll -b; rm $TALVEN/lib/rest; zorroll -c'"),
        1);
    EXPECT_HOLDS(output, "lib/zorutab' was full, so sessions may be missing there");
}

TEST_F(crash, a_roll_back_on_a_terminal_wants_the_database_locked) {
    end(start_stuck_program());
    const std::string before = bytes();
    terminal first({zorroll_path, "-b"});
    first.wait_for("Log file name : " + log);
    first.wait_for("Continue? [Y/N]");
    first.type("x\r");
    acknowledge(first, "Enter 'Y' or 'N' only");
    confirm(first);
    acknowledge(first, "not locked - IGNORING!!");
    // Confirmed, but the database isn't locked: the run leaves it out, ends with 1 and changes
    // nothing.
    EXPECT_EQ(acknowledge_last(first, "Rollback finished! - zorroll.log created"), 1);
    EXPECT_TRUE(bytes() == before);

    set_locked(true);
    terminal unwilling({zorroll_path, "-b"});
    // Acknowledging the question without a Y counts as a refusal.
    acknowledge(unwilling, "Continue? [Y/N]");
    EXPECT_EQ(acknowledge_last(unwilling, "Rollback aborted!"), 255);

    terminal second({zorroll_path, "-b"});
    confirm(second);
    EXPECT_EQ(acknowledge_last(second, "Rollback finished!"), 0);
    EXPECT_EQ(ledgers::total(), whole_amount);
    EXPECT_TRUE(record_types(log).ends_with("BW DE RW EN "));
    EXPECT_HOLDS(file_text("zorroll.log"), "Roll Backs     = 1\n");
    // The messages of the first run are in zorroll.log1, so a later run keeps the former log under
    // another name.
    EXPECT_HOLDS(file_text("zorroll.log1"), "not locked - IGNORING!!");
}

TEST_F(crash, a_signal_ends_the_run_in_order) {
    terminal user({zorroll_path, "-f"});
    // The signal is sent once the question is on the screen, so it surely meets a run that has
    // begun and is waiting for an answer.
    user.wait_for("Continue? [Y/N]");
    kill(user.process(), SIGTERM);
    EXPECT_EQ(user.wait_for_end(), SIGTERM);
    EXPECT_HOLDS(file_text(home + "/lib/error.log"),
                 "Aborted due to receipt of signal 15\n** Aborting! **\n");
}
