// The log on a full disk, in the operator's hands, and in those of its readers.
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include "dbaccess/log/log_writer.h"
#include "display/display.h"
#include "lib/descriptor.h"
#include "lib/scoped_value.h"
#include "tests/support/driver_file.h"
#include "tests/support/isam_testing.h"
#include "tests/support/log_model.h"
#include "tests/support/test_program.h"

using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

// Each test gets its own three driver files. The helpers do their work in child processes, so that
// a file size limit, a mount or a log set there ends with the child and leaves the test's own
// process as it was.
class log_trouble : public record_layer {
  protected:
    driver_file indexed{"indexed", 320}, fixed{"sequential", 40}, text{"text", 40};

    static stored_files contents() { return stored_files({"indexed", "sequential", "text"}); }
    void make_files() {
        // The results are joined with a bitwise or, so all three calls are made and the sum is 0
        // only if each gave 0. A failed ASSERT leaves only this function, not the test that called
        // it.
        for (driver_file* file : {&indexed, &fixed, &text})
            ASSERT_EQ(file->open(mode_create) | file->write("0001one") | file->close(), 0);
    }
    // A program of its own that begins, and commits, a transaction.
    static int run_a_program() {
        // What comes back is the wait status, not the exit code: compare it with 0 for success,
        // and use WEXITSTATUS on it to get the iserrno of the program.
        return wait_for(start_child([] {
            _trans_def = new_trans_def("log");
            return begin_work() == 0 && commit_work() == 0 ? 0 : iserrno;
        }));
    }
    static void limit_file_size(std::uintmax_t bytes) {
        // Without this the signal would kill the process at the limit. Ignored, it lets the write
        // end short at the limit, or fail with EFBIG if nothing fits.
        signal(SIGXFSZ, SIG_IGN);
        // Only the soft limit is lowered. The hard one stays infinite, so a later call can raise
        // the limit again. It holds for every file the process writes, not just for the log.
        const rlimit limit{bytes, RLIM_INFINITY};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    // Ends with its CW torn: half in the log, whole in the slot.
    static void leave_a_torn_commit() {
        ASSERT_EQ(wait_for(start_child([] {
                      _trans_def = new_trans_def("log");
                      begin_work();
                      // Set after begin_work, so the BW is whole and just 10 bytes of the next
                      // record find room in the log. The commit must still report 0, as the
                      // callers build on a transaction that counts as committed.
                      limit_file_size(fs::file_size("log") + 10);
                      return commit_work();
                  })),
                  0);
    }
    // Runs checks in a process that has a small disk of its own under the name "disk".
    void with_small_disk(const char* size, const std::function<void()>& checks) {
        fs::create_directory("disk");
        // Failures noted in the child are unknown to the parent, so they travel as exit code 1,
        // and their text is flushed before the child ends. A mount that is refused has a code of
        // its own, which skips the test instead of failing it.
        const int status = wait_for(start_child([&] {
            if (!mount_small_disk("disk", size)) return cannot_mount;
            checks();
            std::fflush(stdout);
            return HasFailure() ? 1 : 0;
        }));
        // WIFEXITED comes first because WEXITSTATUS means nothing for a child that a signal has
        // killed. Such a child then fails the check for 0 below.
        if (WIFEXITED(status) && WEXITSTATUS(status) == cannot_mount)
            GTEST_SKIP() << "needs the right to mount";
        EXPECT_EQ(status, 0);
    }
};

}  // namespace

TEST_F(log_trouble, a_full_log_refuses_every_change_but_takes_the_end_of_the_transaction) {
    make_files();
    const stored_files before = contents();
    with_small_disk("512k", [&] {
        use_log("disk/log");
        // The data files lie outside the small disk, so only the log runs out of room.
        ASSERT_EQ(indexed.open_for_changes() | fixed.open_for_changes() | text.open_for_changes(), 0);
        ASSERT_EQ(begin_work(), 0);
        fill_disk("disk/filler");
        tr_full_disk_wait = 10ms;
        // Some writes may still succeed after the disk is full, so it goes on to the first that
        // fails. The bound keeps the loop finite and the keys at four digits.
        for (int key = 1000; indexed.write(std::to_string(key)) == 0;) ASSERT_LT(++key, 9999);
        EXPECT_EQ(iserrno, tr_cannot_write);
        EXPECT_EQ(trans_errno, ENOSPC);
        // The write that failed has left no record of its own: the log goes from the last IN that
        // fitted straight to the RW, and the files are as they were before the transaction.
        EXPECT_TRUE(record_types("disk/log").ends_with("IN RW "));
        EXPECT_EQ(contents(), before);

        // If any of the changes below did wait, the test would hang for an hour. The loop then
        // uses up the last bytes of the log with small records, until not even one of these fits.
        tr_full_disk_wait = 1h;  // who has waited in vain does not wait again
        while (tr_fclose(99, 'T') == 0) continue;
        const std::string log = file_text("disk/log");
        // The read makes a record current, so that the rewrite has one to work on and is refused
        // because of the log.
        EXPECT_EQ(fixed.call(io_op::read, mode_first), 0);
        EXPECT_EQ(fixed.rewrite("other"), -1);
        for (driver_file* file : {&indexed, &fixed, &text}) {
            SCOPED_TRACE(file->name);
            EXPECT_EQ(file->write("0002two"), -1);
            file->close();
            EXPECT_EQ(file->open(mode_create), -1);
            EXPECT_EQ(file->erase(), -1);
            EXPECT_EQ(iserrno, tr_cannot_write);
        }
        EXPECT_EQ(contents(), before);
        // A refused change must leave neither a change in a file nor a stray byte in the log.
        EXPECT_EQ(file_text("disk/log"), log);
    });
}

TEST_F(log_trouble, a_change_that_fails_in_a_private_file_is_not_in_the_log) {
    make_files();
    fs::permissions(".", fs::perms(0755));
    // The second round closes the data file to all but its owner, while the log stays open to
    // everyone. The outcome must be the same in both.
    for (const unsigned rights : {0666U, 0600U}) {
        std::ofstream{"log"};
        fs::permissions("log", fs::perms(0666));
        fs::permissions("sequential", fs::perms(rights));
        ASSERT_EQ(wait_for(start_child([&] {
                      _trans_def = new_trans_def("log");
                      if ((fixed.open_for_changes() | begin_work()) != 0) return 1;
                      // The new record needs 40 bytes and only 10 fit, so the write to the data
                      // file can't be completed. The exit codes tell a failed preparation (1) from
                      // a write that wrongly succeeded (2).
                      limit_file_size(fs::file_size("sequential") + 10);
                      return fixed.write("0002two") == -1 ? 0 : 2;
                  })),
                  0);
        EXPECT_EQ(run_a_program(), 0);
        // The first BW has no end, because its program stopped inside the transaction. Between it
        // and the next program's BW there must be no IN, or the log would tell of a record that
        // the file lacks.
        EXPECT_EQ(record_types("log"), "SO BW BW CW ") << rights;
    }
}

TEST(log_patience, ends_with_the_program) {
    const scoped_value patience(tr_full_disk_wait, 1h);
    // The unary plus turns the lambda into a plain function pointer, the type that
    // program_is_ending can hold. With an hour of patience left and an error worth waiting for,
    // only the ending can be the reason to give up.
    const scoped_value ending(
        program_is_ending, +[] { return true; });
    EXPECT_FALSE(tr_patience().try_again(ENOSPC));
}

TEST_F(log_trouble, a_change_waits_for_room_and_lets_others_use_its_file) {
    make_files();
    with_small_disk("512k", [&] {
        use_log("disk/log");
        ASSERT_EQ(indexed.open_for_changes(), 0);
        fill_disk("disk/filler");
        // The counter lies in memory that both processes see. It goes up before each write, so it
        // counts attempts, the one that is stuck included.
        const shared<std::atomic<int>> written;
        other_process operator_([&](other_process&) {
            // The operator's own write must not go to the log, or it would wait for the same full
            // disk that it is about to clear.
            _trans_def.reset();
            // Looks every 100 ms until two looks in a row find the same count, which means that
            // the writer is stuck. The start at -1 forces at least one pause.
            for (int seen = -1; std::exchange(seen, written->load()) != written->load();) usleep(100'000);
            driver_file same{"indexed", 320};
            // This succeeds only if the waiting writer holds no lock on the file. Key 0002 can't
            // clash with the writer's keys, which start at 1001.
            EXPECT_EQ(same.open() | same.write("0002two"), 0);
            fs::remove("disk/filler");
        });
        // The loop ends when the operator has removed the filler, so every write has to succeed,
        // the one that had to wait for room too.
        operator_.give_turn();
        while (fs::exists("disk/filler")) ASSERT_EQ(indexed.write(std::to_string(1000 + ++*written.data)), 0);
    });
}

// Keys in order fill their nodes to the brim; brought back from the last to the first they need far more.
TEST_F(log_trouble, a_rollback_on_a_full_disk_brings_every_record_back) {
    std::ofstream{"log"};
    with_small_disk("8m", [&] {
        // Made absolute before the change of directory: the log stays on the roomy disk and only
        // the data file is on the one that fills up.
        const std::string log = fs::absolute("log");
        fs::current_path("disk");
        // Four digits of key and five of data: number 5 gives 1005 and 10005. Numbers up to 8499
        // keep the key at four digits, and the fifth character is a 1 throughout.
        const auto record = [](int number) {
            return std::to_string(1000 + number) + std::to_string(10000 + number);
        };
        ASSERT_EQ(indexed.open(mode_create), 0);
        for (int number = 0; number < 4000; ++number) ASSERT_EQ(indexed.write(record(number)), 0);
        indexed.close();
        // The log is set only after the 4000 records are in, so they are not part of what it
        // holds.
        _trans_def = new_trans_def(log);
        const auto before = stored_files({"indexed"}).records["indexed"];
        ASSERT_EQ(indexed.open_for_changes() | begin_work(), 0);
        // Of these 2400 records 1800 are removed and 600 get a new key: number 1000 moves from key
        // 2000 to key 6000. The rollback has to put all of them back where they were.
        for (int number = 1000; number < 3400; ++number) {
            ASSERT_EQ(indexed.lock(record(number)), 0);
            ASSERT_EQ(number % 4 != 0 ? indexed.remove() : indexed.rewrite(record(number + 4000)), 0);
        }
        for (int number = 8000; number < 8500; ++number) ASSERT_EQ(indexed.write(record(number)), 0);
        fill_disk("filler");
        // Another program takes all the room that it can get.
        EXPECT_EQ(wait_for(start_child([&] {
                      driver_file same{"indexed", 320};
                      if (same.open() != 0) return 1;
                      for (std::int32_t key = 1;; ++key) {
                          // The key in the first four bytes is a binary count and the rest is
                          // filled with exclamation marks. The fifth byte therefore tells these
                          // records from the test's own when they are dropped from the comparison
                          // below.
                          same.record.assign(12, '!');
                          stlong(key, same.record.data());
                          // Running out of space is the aim here and counts as success. Any other
                          // error ends with 2.
                          if (same.call(io_op::write) != 0) return iserrno == ISERR_NO_SPACE ? 0 : 2;
                      }
                  })),
                  0);
        ASSERT_EQ(roll_back_work(), 0) << iserrno;
        auto after = stored_files({"indexed"}).records["indexed"];
        std::erase_if(after, [](const auto& entry) { return entry.second[4] == '!'; });
        EXPECT_TRUE(after == before);
        EXPECT_TRUE(record_types(log).ends_with("RW "));
    });
}

TEST_F(log_trouble, a_rollback_that_fails_in_a_step_leaves_the_transaction_open_in_the_log) {
    make_files();
    use_log("log");
    ASSERT_EQ(indexed.open_for_changes() | begin_work() | indexed.write("0002two"), 0);
    // Removes the new record without a word to the log. The rollback then has an IN to undo and
    // finds nothing to delete.
    ASSERT_EQ(isdelrec(indexed.handle, isrecnum), 0);  // behind the transaction's back
    EXPECT_EQ(roll_back_work(), -1);
    EXPECT_TRUE(tr_half_undone);
    // The next begin_work clears the flag and starts afresh. The log below shows the first BW and
    // its IN with no RW, so the failed rollback isn't passed off as a finished one.
    EXPECT_EQ(begin_work() | commit_work(), 0);
    EXPECT_FALSE(tr_half_undone);
    EXPECT_EQ(record_types("log"), "FO BW IN BW CW ");
}

TEST_F(log_trouble, a_transaction_whose_log_stops_taking_records_is_undone_and_says_so_later) {
    make_files();
    const stored_files before = contents();
    use_log("log");
    // At 1 MiB the log is far larger than the data files, so a limit just above its size stops the
    // log and leaves them room to grow.
    fs::resize_file("log", 1 << 20);  // the limit is for all files
    EXPECT_EQ(WEXITSTATUS(run_a_program()), tr_cannot_open) << "zeros are no log";
    std::uint8_t mark[tr_rec_head::size];
    tr_fill_head(mark, tr_rec_type::end, sizeof mark);
    // One valid record at the start is enough for the file to pass as a log. Opened for reading
    // and writing, the stream keeps the other bytes, and new records follow from 1 MiB on, where
    // the check below starts to read.
    std::fstream("log", std::ios::in | std::ios::out).write(reinterpret_cast<const char*>(mark), sizeof mark);
    ASSERT_EQ(indexed.open_for_changes() | begin_work(), 0);
    // Comes after the open and the begin, so that FO and BW are already in the log in full.
    limit_file_size(fs::file_size("log") + 10);
    EXPECT_EQ(indexed.write("0002two"), 0);  // its room was set aside, and so it stands in the slot
    EXPECT_EQ(indexed.write("0003three"), -1);
    EXPECT_EQ(iserrno, tr_cannot_write);
    EXPECT_EQ(trans_errno, EFBIG);
    // The room is back, yet the change and the commit below must still fail: the transaction is
    // already undone, and a commit that gave 0 would promise records that are gone.
    limit_file_size(RLIM_INFINITY);
    // Nothing is done outside the transaction that the program believes in.
    EXPECT_EQ(indexed.call(io_op::write, mode_in_trans), -1);
    EXPECT_EQ(commit_work(), -1);
    EXPECT_EQ(contents(), before);
    EXPECT_EQ(run_a_program(), 0);
    const std::string records = file_text("log").substr(1 << 20);
    std::ofstream("records") << records;
    // IN is the first write, which stood in the slot, and RW tells that it was undone. The second
    // write has left nothing.
    EXPECT_EQ(record_types("records"), "FO BW IN RW BW CW ");
}

TEST_F(log_trouble, the_operator_may_do_this_between_runs) {
    // Each case starts from BW CW BW and 10 bytes of a CW, and ends with one more program's BW CW.
    // Where the slot survives and still fits the log, the torn CW is completed from it. Without
    // the control file a CP covers the torn bytes.
    const struct {
        const char* what;
        void (*act)();
        const char* records;
    } cases[] = {
        {"nothing", [] {}, "BW CW BW CW BW CW "},
        {"empty the log", [] { std::ofstream{"log"}; }, "BW CW "},
        {"make a new log", [] { fs::rename("log", "old"), std::ofstream{"log"}; }, "BW CW "},
        {"put a longer log in its place",
         [] {
             // With heads of 22 bytes the torn log has 3 * 22 + 10 = 76 bytes, so this record
             // makes the new log one byte longer. Its size alone would pass for growth, but
             // nothing from the slot may be added to it.
             std::uint8_t record[77] = {};
             tr_fill_head(record, tr_rec_type::erase, sizeof record);
             std::ofstream("log").write(reinterpret_cast<const char*>(record), sizeof record);
         },
         "ER BW CW "},
        {"delete the control file", [] { fs::remove("log.lok"); }, "BW CW BW CP BW CW "},
        {"empty the control file", [] { std::ofstream{"log.lok"}; }, "BW CW BW CP BW CW "},
        {"have a power cut: zeros for the last blocks, which began in the second BW",
         [] {
             fs::remove("log.lok");
             // Keeps the first BW and CW and 10 bytes of the second BW. A filler in front brings
             // the total to 512, so that the zeros up to 9000 begin with a block, as after a power
             // cut. The torn BW and these zeros end up under three CP records.
             const std::string left = file_text("log").substr(0, 2 * tr_rec_head::size + 10);
             std::string start(512 - left.size(), '\0');
             tr_fill_head(reinterpret_cast<std::uint8_t*>(start.data()), tr_rec_type::filler, start.size());
             std::ofstream("log") << start << left;
             fs::resize_file("log", 9000);
         },
         "CP BW CW CP CP CP BW CW "},
        {"have one that has kept the control file, which knows of more records",
         [] {
             // Overwrites the boot mark in place, so the control file seems to come from another
             // start of the machine and its slot no longer counts.
             std::fstream("log.lok", std::ios::in | std::ios::out).seekp(offsetof(control_block, boot))
                 << "earlier";
             // Cuts the log back to the first BW and CW and then adds one head's length of zeros,
             // which is what the CP in the result covers.
             fs::resize_file("log", 2 * tr_rec_head::size);
             fs::resize_file("log", 3 * tr_rec_head::size);
         },
         "BW CW CP BW CW "},
    };
    for (const auto& operator_ : cases) {
        SCOPED_TRACE(operator_.what);
        // The control file of the case before is still there, so each round also begins with an
        // emptied log beside an older control file.
        std::ofstream{"log"};
        ASSERT_EQ(run_a_program(), 0);
        leave_a_torn_commit();
        operator_.act();
        EXPECT_EQ(run_a_program(), 0);
        EXPECT_EQ(record_types("log"), operator_.records);
    }
}

// They begin with a page of the disk, so the records are pushed to where one begins at each of their bytes.
TEST_F(log_trouble, the_zeros_of_a_power_cut_cost_only_the_record_in_which_they_begin) {
    driver_file numbers{"inumbers", 20};  // whose records end in zeros
    ASSERT_EQ(numbers.open(mode_create) | numbers.close() | fixed.open(mode_create) | fixed.close(), 0);
    use_log("log");
    const std::string one = "0001one" + std::string(13, '\0'), two = "0001second" + std::string(10, '\0');
    ASSERT_EQ(numbers.open_for_changes() | numbers.write(one) | numbers.lock("0001") | numbers.rewrite(two),
              0);
    ASSERT_EQ(begin_work() | numbers.lock("0001") | numbers.rewrite(one) | commit_work(), 0);
    ASSERT_EQ(begin_work() | numbers.lock("0001") | numbers.remove() | roll_back_work(), 0);
    ASSERT_EQ(fixed.open_for_changes() | fixed.write(one), 0);
    _trans_def.reset();
    const std::string records = file_text("log");
    ASSERT_EQ(record_types("log"), "FO IN UR BW UP CW BW DE RW SO TI ");

    // The loops below write and open a log for every single byte, so this is done in memory.
    const scratch_directory fast{"/dev/shm"};
    fs::current_path(fast.path);
    std::uint8_t next[tr_rec_head::size];
    tr_fill_head(next, tr_rec_type::end, sizeof next);
    const auto length_at = [&](std::size_t at) {
        return get(reinterpret_cast<const std::uint8_t*>(&records[at]), tr_rec_head::length);
    };
    // Builds a log that ends with the record at last, turns everything from cut on into zeros and
    // checks where the log is found to end. With is_old, one byte in each head is cleared first,
    // as in logs without such notes.
    const auto look = [&](std::size_t before_last, std::size_t last, std::size_t cut, bool is_old) {
        const std::size_t size = last + length_at(last);
        std::string found = records.substr(0, size);
        if (is_old)  // it has no notes of zeros
            for (std::size_t at = 0; at < size; at += length_at(at))
                found[at + (found[at + 2] == 'T' && found[at + 3] == 'I' ? 15 : 12)] = '\0';
        const std::string whole = found;
        found.replace(cut, size - cut, size - cut, '\0');
        // Finds the first record that the zeros have really changed. One whose lost bytes were
        // zeros anyway is still whole and must be kept. The later record is looked at first, so
        // that the earlier one wins if both are damaged.
        std::size_t kept = size;
        for (const std::size_t at : {last, before_last})
            if (found.compare(at, length_at(at), whole, at, length_at(at)) != 0) kept = at;
        // The filler's length puts the cut on a multiple of 512: a cut at 600 gives 1024 - 88 =
        // 936, and 936 + 600 = 1536.
        std::vector<std::uint8_t> start(1024 - cut % 512);
        tr_fill_head(start.data(), tr_rec_type::filler, start.size());
        fs::remove("log.lok");
        std::ofstream("log") << std::string(start.begin(), start.end()) << found;
        // The first opening has no control file and judges by the bytes alone. The second finds
        // the one that the first has left, must come to the same end, and then appends.
        for (int opening = 0; opening < 2; ++opening) {
            shared_log log;
            std::uint64_t end = 0;
            ASSERT_EQ(log.open("log") | log.settle(end), 0);
            // Without the notes, zeros that belong to a record can't be told from those of a power
            // cut. An old log may therefore lose more than the damaged record, but must never keep
            // it.
            if (is_old && cut < size)
                EXPECT_LE(end, start.size() + kept);
            else
                EXPECT_EQ(end, start.size() + kept);
            if (opening == 0) continue;
            ASSERT_EQ(log.own() | log.append(next), 0);
            log.disown();
        }
        EXPECT_TRUE(record_types("log").ends_with("EN ")) << record_types("log");
    };
    // Walks over neighbouring pairs of records. New logs are cut at each byte of both, old ones
    // only within the last. The final cut lies at the very end, where nothing is lost.
    for (std::size_t before = 0, last = length_at(0); last < records.size() && !HasFailure();
         before = std::exchange(last, last + length_at(last)))
        for (const bool is_old : {false, true})
            for (std::size_t cut = (is_old ? last : before) + 1; cut <= last + length_at(last); ++cut) {
                SCOPED_TRACE(record_types("log") + std::to_string(cut - before) + (is_old ? " old" : ""));
                look(before, last, cut, is_old);
            }
}

TEST_F(log_trouble, a_mirror_empties_its_log_and_goes_on_within_one_tick_of_the_clock) {
    const scoped_value pace(storage_test.tick_pace, 0);
    std::ofstream{"log"};
    std::uint8_t record[tr_rec_head::size];
    tr_fill_head(record, tr_rec_type::end, sizeof record);
    shared_log log;
    ASSERT_EQ(log.open("log"), 0);
    for (int turn = 0; turn < 2; ++turn) {
        ASSERT_EQ(log.own() | log.append(record) | log.append(record), 0);
        log.disown();
        // After the emptying the end must be 0 and not a remembered one, or the next record would
        // land behind a gap. Both turns leave a log of one record, so its size can't show that it
        // was emptied in between.
        ASSERT_EQ(log.own() | log.empty(), 0);
        log.disown();
        ASSERT_EQ(log.own(), 0);
        EXPECT_EQ(log.end(), 0u);
        EXPECT_EQ(log.append(record), 0);
        log.disown();
        EXPECT_EQ(fs::file_size("log"), sizeof record);
    }
}

TEST_F(log_trouble, a_change_that_was_only_announced_is_judged_also_within_one_tick_of_the_clock) {
    const scoped_value pace(storage_test.tick_pace, 0);
    std::ofstream{"log"};
    std::ofstream("lines") << "one\n";
    const std::string lines = fs::absolute("lines");
    const std::uint8_t line[] = {'t', 'w', 'o', '\n'};
    shared_log log, lost;
    ASSERT_EQ(log.open("log") | lost.open("log"), 0);
    for (int turn = 0; turn < 2; ++turn) {  // then it takes the log for settled
        ASSERT_EQ(log.own(), 0);
        log.disown();
    }
    ASSERT_EQ(lost.own() | lost.make_room(sizeof line), 0);
    // Announces four more bytes for a file of four and then closes without writing them, like a
    // program that stops in between. The next owner finds the file at 4 bytes, not 8, and must
    // drop the record.
    ASSERT_EQ(lost.stage(line, {{log_sign::bytes_added, sizeof line, 4, 4}, lines}), 0);
    lost.close();
    ASSERT_EQ(log.own(), 0);
    EXPECT_EQ(log.end(), 0u) << "the log would tell of a line that the file hasn't got";
    log.disown();
}

TEST_F(log_trouble, a_second_control_file_is_for_another_log_only) {
    use_log("log");
    ASSERT_EQ(begin_work(), 0);
    // The transaction goes on in the log that it began in, now called old, while the other program
    // starts with the new file under the usual name. Each must get its own BW and CW.
    fs::rename("log", "old");
    std::ofstream{"log"};
    EXPECT_EQ(run_a_program(), 0);
    EXPECT_EQ(commit_work(), 0);
    EXPECT_EQ(record_types("old"), "BW CW ");
    EXPECT_EQ(record_types("log"), "BW CW ");

    tr_log_close();
    ASSERT_EQ(begin_work(), 0);
    // Now the log stays and only its control file goes. The other program must refuse: with a
    // control file of its own it would write to the same log without regard to the first.
    fs::remove("log.lok");
    EXPECT_EQ(WEXITSTATUS(run_a_program()), tr_cannot_open);
}

// Whoever may write the control file can tell of a change that was never begun, in a file that is closed to
// him.
TEST_F(log_trouble, a_writer_of_the_log_changes_no_file_through_its_next_user_that_he_may_not_write) {
    const std::string wanted = "aliaZ", before = "EVILs";
    const auto bytes = [](const std::string& from) {
        return const_bytes{reinterpret_cast<const std::uint8_t*>(from.data()), from.size()};
    };
    std::ofstream{"log"};
    fs::permissions("log", fs::perms(0666));
    fs::permissions(".", fs::perms(0755));
    // The profile agrees with the announced bytes in all but the last letter, so the change looks
    // half made, and taking it back would write the bytes given as the former ones. This may
    // happen only in the second round, where everyone may write the profile as well as the log.
    for (const auto& [mode, left] : {std::pair{0644, "alias"}, {0666, "EVILs"}}) {
        std::ofstream("profile") << "alias";
        fs::permissions("profile", fs::perms(mode));
        const std::string path = fs::absolute("profile");
        shared_log forger, next;
        ASSERT_EQ(forger.open("log") | forger.own() | forger.make_room(wanted.size()), 0);
        ASSERT_EQ(forger.stage(bytes(wanted), {{log_sign::bytes_replaced, 5, 0, 5}, path, bytes(before)}), 0);
        forger.close();
        ASSERT_EQ(next.open("log") | next.own(), 0);
        next.withdraw();
        next.disown();
        EXPECT_EQ(file_text("profile"), left);
        std::ofstream{"log"};
    }
}

// The slot tells of it, and others write there whatever they like while it is under way.
TEST_F(log_trouble, a_change_that_fails_is_taken_back_in_its_own_file_only) {
    const auto bytes = [](std::string_view from) {
        return const_bytes{reinterpret_cast<const std::uint8_t*>(from.data()), from.size()};
    };
    std::ofstream{"log"};
    // The file holds the first three of the five bytes that are announced from offset 4, so the
    // change counts as failed and the file has to go back to 4 bytes.
    std::ofstream("lines") << "one two";
    std::ofstream("profile") << "alias";
    const std::string lines = fs::absolute("lines"), profile = fs::absolute("profile");
    const file_descriptor file(lines, O_RDWR);
    log_evidence evidence{{log_sign::bytes_added, 5, 4, 4}, lines};
    evidence.file = file.get();
    shared_log log, forger;
    ASSERT_EQ(log.open("log") | forger.open("log") | log.own() | log.make_room(5), 0);
    ASSERT_EQ(log.stage(bytes("two\n\n"), evidence), 0);
    // Replaces what the slot says with a change to the profile. The judgement must rest on the
    // evidence in the caller's own memory.
    ASSERT_EQ(forger.stage(bytes("aliaZ"), {{log_sign::bytes_replaced, 5, 0, 5}, profile, bytes("EVILs")}),
              0);
    // The path now leads to another file, and only the open descriptor still leads to the one that
    // was changed. That one is cut back to its first four bytes, and the copy under its old name
    // stays whole.
    fs::rename("lines", "moved");
    fs::copy("profile", "lines");
    EXPECT_EQ(log.judge(bytes("two\n\n"), evidence), 0);
    log.disown();
    EXPECT_EQ(file_text("profile") + ' ' + file_text("lines") + ' ' + file_text("moved"), "alias alias one ");
    EXPECT_EQ(fs::file_size("log"), 0u);
}

// The log would tell them by which change it has, and a file that can't be opened would stop it for good.
TEST_F(log_trouble, a_writer_of_the_log_learns_nothing_of_what_is_closed_to_him) {
    std::ofstream{"log"};
    fs::permissions("log", fs::perms(0666));
    fs::permissions(".", fs::perms(0755));
    const std::string there = "0001earns 99", guess = "0001earns 98";
    for (const char* folder : {"open", "home"}) {
        fs::create_directory(folder);
        driver_file file{folder + std::string("/indexed"), 12};
        ASSERT_EQ(file.open(mode_create) | file.write(there) | file.close(), 0);
        // The files themselves have the same rights in both folders, so only the rights of the
        // folder home make the difference.
        for (const char* ending : {".idx", ".dat"}) fs::permissions(file.name + ending, fs::perms(0644));
    }
    fs::permissions("home", fs::perms(0700));
    ASSERT_EQ(mknod("open/socket", S_IFSOCK | 0777, 0), 0);
    // In the open folder the answer follows the facts. In the closed one the right record and the
    // wrong guess both count as made, so the growth of the log gives nothing away. The socket
    // can't be opened like a file and must not hold up the log.
    struct {
        log_sign sign;
        const char* path;
        std::string bytes;
        bool counts_as_made;
    } cases[] = {{log_sign::record_is, "open/indexed", there, true},
                 {log_sign::record_is, "open/indexed", guess, false},
                 {log_sign::record_is, "home/indexed", there, true},
                 {log_sign::record_is, "home/indexed", guess, true},
                 {log_sign::index_gone, "open/indexed", guess, false},
                 {log_sign::index_gone, "home/indexed", guess, true},
                 {log_sign::file_gone, "home/none", guess, true},
                 {log_sign::file_empty, "home/none", guess, true},
                 {log_sign::bytes_added, "open/socket", guess, true}};
    for (const auto& [sign, path, bytes, counts_as_made] : cases) {
        shared_log forger, next;
        ASSERT_EQ(forger.open("log") | forger.own() | forger.make_room(bytes.size()), 0);
        const const_bytes staged{reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()};
        const std::string full_path = fs::absolute(path);
        ASSERT_EQ(forger.stage(staged, {{sign, 12, 1, 0}, full_path, {}}), 0);
        forger.close();
        ASSERT_EQ(next.open("log") | next.own(), 0) << path;
        // An end above 0 means that the announced record was taken into the log, which is how a
        // change counts as made.
        EXPECT_EQ(next.end() > 0, counts_as_made) << path << ' ' << bytes << ' ' << static_cast<int>(sign);
        next.disown();
        std::ofstream{"log"};
    }
}

TEST_F(log_trouble, a_log_in_use_takes_others_in_when_its_rights_become_narrower) {
    std::ofstream{"log"};
    fs::permissions("log", fs::perms(0666));
    use_log("log");
    ASSERT_EQ(begin_work() | commit_work(), 0);
    const std::uintmax_t one = fs::file_size("log");
    fs::permissions("log", fs::perms(0600));
    EXPECT_EQ(run_a_program(), 0);
    EXPECT_EQ(begin_work() | commit_work(), 0);
    // Three transactions of equal size: the other program has joined the same log, and the first
    // one has carried on behind it.
    EXPECT_EQ(fs::file_size("log"), 3 * one);
}

// Not all who may write the log may write all the files that a program has open.
TEST_F(log_trouble, a_rollback_believes_only_what_its_process_has_written) {
    make_files();
    driver_file closed{"indexed_too", 320};
    ASSERT_EQ(closed.open(mode_create) | closed.write("0001mine") | closed.close(), 0);
    use_log("log");
    ASSERT_EQ(indexed.open_for_changes() | closed.open_for_changes(), 0);
    const stored_files before({"indexed_too"});
    ASSERT_EQ(begin_work() | indexed.lock("0001") | indexed.rewrite("0001two"), 0);
    std::fstream log("log", std::ios::in | std::ios::out);
    std::uint8_t handle[2];
    // Puts the other file's handle into the transaction's last record, that of the rewrite. A
    // rollback that trusted it would write the old record of one file into the other.
    put(handle, be16_at{0}, static_cast<unsigned>(closed.handle));
    log.seekp(static_cast<std::streamoff>(_trans_def->last_offset) + tr_update_record::handle.at);
    // The flush matters: the altered bytes have to be in the log before the rollback reads it.
    log.write(reinterpret_cast<const char*>(handle), sizeof handle).flush();
    EXPECT_EQ(roll_back_work(), -1);
    EXPECT_EQ(iserrno, tr_bad_record);
    EXPECT_TRUE(tr_half_undone);
    EXPECT_EQ(stored_files({"indexed_too"}), before);
}

TEST_F(log_trouble, recovery_holds_writers_off_covers_a_torn_end_and_appends) {
    make_files();
    std::ofstream{"log"};
    leave_a_torn_commit();
    fs::remove("log.lok");
    shared_log log;
    std::uint64_t end = 0;
    ASSERT_EQ(log.open("log"), 0);
    ASSERT_EQ(log.settle(end), 0);
    // Only the BW counts, with its 22 bytes. Settling finds the end but leaves the 10 torn bytes
    // in place, which is why the log still shows them as an unknown record.
    EXPECT_EQ(end, 22u);
    EXPECT_EQ(record_types("log"), "BW ??");

    ASSERT_EQ(log.own(), 0);
    // While this process owns the log, others may open their files but not change them. The short
    // patience makes the refusal come quickly.
    EXPECT_EQ(wait_for(start_child([&] {
                  control_patience = 0.01;
                  _trans_def = new_trans_def("log");
                  return indexed.open() == 0 && indexed.write("0002two") != 0 && iserrno == ISERR_LOCKED ? 0
                                                                                                         : 1;
              })),
              0);
    // Nobody keeps the others waiting for good.
    EXPECT_EQ(wait_for(start_child([&] {
                  control_patience = 0.01;
                  tr_full_disk_wait = 20ms;
                  _trans_def = new_trans_def("log");
                  tr_records records;
                  records.add(tr_rec_type::end, tr_rec_head::size);
                  return wr_tr_head(records) != 0 && iserrno == tr_cannot_write ? 0 : 1;
              })),
              0);
    std::uint8_t record[tr_rec_head::size];
    tr_fill_head(record, tr_rec_type::end, sizeof record);
    // Must come before the append, so that the new record doesn't start amid torn bytes. They are
    // not removed but covered by a CP, and the EN follows it.
    EXPECT_EQ(log.cut_torn_end(), 0);
    EXPECT_EQ(log.append(record), 0);
    log.disown();
    EXPECT_EQ(run_a_program(), 0);
    EXPECT_EQ(record_types("log"), "BW CP EN BW CW ");
}

TEST_F(log_trouble, a_read_only_database_keeps_its_files) {
    test_program program({"cust"});
    // The file is made before the database is declared read-only, so that there is something whose
    // removal can be refused.
    create(program.objects[0]);
    std::ofstream(".zor_db") << "readonly=backup\n";
    ASSERT_EQ(zor_db(), 0);
    EXPECT_EQ(remove_file(program.objects[0]), -1);
    EXPECT_EQ(iserrno, 101);
    EXPECT_TRUE(fs::exists("cust.idx"));
}
