// Writers of one permanent log, killed at random moments: after every round the log leads from the files as
// they were to the files as they are. LOG_STORM_KILLS makes the storm longer.
#include <atomic>
#include <thread>

#include "tests/support/driver_file.h"
#include "tests/support/isam_testing.h"
#include "tests/support/log_model.h"
#include "tests/support/storm_setting.h"
#include "tests/support/test_program.h"

namespace {

constexpr int writers = 3, accounts = 40, kills_in_a_round = 10;

// Lies in memory shared with the writers, so what they noted outlives them.
struct progress {
    std::atomic<bool> undoing[writers];
    std::atomic<long> transfers[writers];
    std::atomic<int> error;
};

struct books {
    driver_file from, to, journal;
    explicit books(int length) : from{"ifrom", length}, to{"ito", length}, journal{"text", 2 * length} {}
};

}  // namespace

// Changes, opens or closes an account. False when another writer is in the way.
static bool book(driver_file& file, std::mt19937& random, const shared<progress>& storm) {
    const std::string key = std::to_string(1000 + random() % accounts);
    // The letters alone fill `length`, so the record is long enough however many digits the random
    // number has.
    const std::string record = key + std::to_string(random()) + std::string(file.length, 'a' + random() % 26);
    int result = file.lock(key);
    if (result == 0)
        result = random() % 4 == 0 ? file.remove() : file.rewrite(record);
    else if (iserrno == ISERR_NOT_FOUND)
        result = file.write(record);
    // Another writer may hold the record, or insert the same key between the failed lock and the
    // write. Anything else is an error, which the test process finds in `storm`.
    if (result != 0 && !is_locked_error() && iserrno != ISERR_DUPLICATE) storm->error = iserrno;
    return result == 0;
}

static int transfer_for_ever(int length, int writer, std::uint32_t seed, const shared<progress>& storm) {
    std::mt19937 random(seed);
    _trans_def = new_trans_def("log");
    books files(length);
    int result =
        files.from.open_for_changes() | files.to.open_for_changes() | files.journal.open_for_changes();
    // Left only on an error, for which -1 is noted if `iserrno` has none; otherwise the writer
    // goes on until he is killed.
    while (result == 0) {
        const bool in_trans = random() % 5 != 0;
        if (in_trans) result |= begin_work();
        const bool booked = book(files.from, random, storm) && book(files.to, random, storm);
        result |= files.journal.write(std::to_string(random()) + std::string(random() % (2 * length), '.'));
        // Set before the rollback begins and cleared after it ends: whoever is killed in between
        // may have left it half done, and the model has to know.
        storm->undoing[writer] = in_trans && (!booked || random() % 5 == 0);
        if (in_trans) result |= storm->undoing[writer] ? roll_back_work() : commit_work();
        storm->undoing[writer] = false;
        files.from.call(io_op::release);
        files.to.call(io_op::release);
        ++storm->transfers[writer];
    }
    return storm->error = iserrno != 0 ? iserrno : -1;
}

namespace {

class log_storm : public record_layer, public testing::WithParamInterface<int> {
  protected:
    std::mt19937 random{random_seed()};
    shared<progress> storm;
    pid_t children[writers] = {};
    std::set<std::uint32_t> undoing;

    void start(int writer) {
        // Drawn here and not in the child: there it would come from a copy of the generator, and
        // the next writer could get the same.
        const std::uint32_t seed = random();
        // Without this, the count of the predecessor would make `kill_one` take the new writer to
        // be at work already.
        storm->transfers[writer] = 0;
        children[writer] = start_child([&] { return transfer_for_ever(GetParam(), writer, seed, storm); });
    }
    // Mostly when he is at work: on a busy machine he would hardly ever get there.
    void kill_one(int writer) {
        const bool at_work = random() % 8 != 0;
        // Stops for an error too, since a writer who has given up will never count a transfer.
        while (at_work && storm->transfers[writer] == 0 && storm->error == 0)
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 1000));
        kill(children[writer], SIGKILL);
        EXPECT_EQ(wait_for(children[writer]), SIGKILL);
        // Read and cleared in one, as the next writer in this place uses the same flag.
        if (storm->undoing[writer].exchange(false))
            undoing.insert(static_cast<std::uint32_t>(children[writer]));
    }
    static stored_files contents() { return stored_files({"ifrom", "ito", "text"}); }
};

}  // namespace

TEST_P(log_storm, the_log_has_what_the_files_have) {
    const int kills = setting("LOG_STORM_KILLS", 60);
    books files(GetParam());
    for (driver_file* file : {&files.from, &files.to}) ASSERT_EQ(file->open(mode_create) | file->close(), 0);
    for (int round = 0; round * kills_in_a_round < kills; ++round) {
        // While no writer runs, log and journal begin anew, so that `before` is the state to which
        // an empty log belongs. The indexed files go on from round to round.
        for (const char* emptied : {"log", "text"}) std::ofstream{emptied};
        const stored_files before = contents();
        undoing.clear();
        for (int writer = 0; writer < writers; ++writer) start(writer);
        // Seven writers are killed and replaced here, and the last three killed below make it ten.
        for (int killed = writers; killed < kills_in_a_round; ++killed) {
            const int victim = static_cast<int>(random() % writers);
            kill_one(victim);
            start(victim);
        }
        for (int writer = 0; writer < writers; ++writer) kill_one(writer);
        ASSERT_EQ(storm->error, 0);
        // Settles what a dead writer may have left staged; before that the log could lack a change
        // that a file already has.
        ASSERT_EQ(settle_log("log"), 0);
        ASSERT_EQ(log_model(before, "log", undoing).differences(contents()), "") << "in round " << round;
    }
    for (const char* name : {"ifrom", "ito"}) EXPECT_EQ(faults_of(std::filesystem::absolute(name)), "");
}

INSTANTIATE_TEST_SUITE_P(with, log_storm, testing::Values(40, 2000), [](const auto& length) {
    return length.param < 100 ? "short_records" : "long_records";
});
