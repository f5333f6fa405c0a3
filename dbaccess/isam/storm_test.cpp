// Many processes on one file, killed at random moments: no index may break, no acknowledged change may get
// lost, no reader may see half a record, no lock may survive its holder.
#include <fcntl.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "lib/descriptor.h"
#include "lib/scoped_value.h"
#include "tests/support/isam_testing.h"

using clock_type = std::chrono::steady_clock;

constexpr int record_length = 200;  // number, version, group, text; all follow from number and version
// Each writer has its own range, number 2 for instance 800 to 1199. So a number has one writer at
// a time, and its promise can be compared without a lock.
constexpr int writers = 4, readers = 2, numbers_each = 400;

const is_key_desc by_number = {0, 1, {{0, 4, LONGTYPE}}};
const is_key_desc by_group = {ISDUPS, 1, {{8, 4, LONGTYPE}}};
const is_key_desc by_text = {ISDUPS, 1, {{12, 60, CHARTYPE}}};

using record_bytes = std::array<std::uint8_t, record_length>;

// Every byte follows from number and version, so a record pieced together from two versions does
// not match the one made from its first 8 bytes.
static record_bytes make_record(std::int32_t number, std::int32_t version) {
    record_bytes bytes;
    std::uint32_t mixed = static_cast<std::uint32_t>(number * 7919 + version) * 2654435761U;
    stlong(number, &bytes[0]);
    stlong(version, &bytes[4]);
    // Only 50 groups for up to 1600 records, so the index by group is full of duplicates.
    stlong(static_cast<std::int32_t>(mixed % 50), &bytes[8]);
    // The shift is 0, 3, 6, 9 or 12, depending on the place, so the text repeats five letters. At
    // place 12 it is 6.
    for (std::size_t at = 12; at < bytes.size(); at++)
        bytes[at] = static_cast<std::uint8_t>('a' + (mixed >> (at % 5 * 3)) % 26);
    return bytes;
}

static bool whole(const record_bytes& bytes) {
    return bytes == make_record(ldlong(&bytes[0]), ldlong(&bytes[4]));
}

namespace {

// What a writer was told about a record, and what it is about to do. Version 0: there is none.
struct promise {
    // Both lie in shared memory and outlive the writer, so that its successor and the final check
    // can judge what a killed one left behind.
    std::atomic<std::int32_t> done, doing;
};

struct storm {
    promise promises[writers * numbers_each];
    std::atomic<int> broken;  // what a process found to be wrong, as a line number
    std::atomic<long> changes, reads;
};

}  // namespace

// Callers pass their own __LINE__, so the number names the check that failed and not this
// function. 0 in `broken` means that nothing was found.
static int complain(const shared<storm>& storm, int line) {
    storm->broken = line;
    return 1;
}

// Changes its own numbers without end.
static int write_for_ever(const std::string& path, const shared<storm>& storm, int writer,
                          std::uint32_t seed) {
    std::mt19937 random(seed);
    int handle = isopen(path, ISINOUT + ISMANULOCK);
    if (handle < 0) return complain(storm, __LINE__);
    while (true) {
        int number = writer * numbers_each + static_cast<int>(random() % numbers_each);
        promise& promise = storm->promises[number];
        // Starts at 1, because version 0 stands for a missing record.
        std::int32_t version = static_cast<std::int32_t>(random() % 1000000) + 1;
        record_bytes bytes = make_record(number, version);
        // Sets the position for what follows: the read with ISCURR, the deletion and the rewrite
        // all act on the record found here.
        bool there = isstart(handle, &by_number, 0, bytes.data(), ISEQUAL) == 0;
        if (!there && iserrno != ISERR_NOT_FOUND) return complain(storm, __LINE__);
        // A third of the records found are deleted and a missing one is always written, so the
        // file neither fills up nor runs empty.
        bool remove = there && random() % 3 == 0;
        record_bytes old;
        if (there && isread(handle, old.data(), ISCURR) != 0) return complain(storm, __LINE__);
        std::int32_t found = there ? ldlong(&old[4]) : 0;
        // The process before this one may have been killed inside a change. Then the old version
        // and the intended one are both right, and anything else is a lost or broken change.
        if (found != promise.done && found != promise.doing) return complain(storm, __LINE__);
        // Must come before `doing` is set. Say done is 5, doing is 8, and the file holds 8 because
        // the writer died before noting it. If doing became 9 first and this process died too,
        // neither number would explain the 8.
        promise.done = found;
        promise.doing = remove ? 0 : version;
        int error = remove  ? isdelcurr(handle)
                    : there ? isrewcurr(handle, bytes.data())
                            : iswrcurr(handle, bytes.data());
        if (error != 0) return complain(storm, __LINE__);
        // From here on `done` and `doing` are the same, so if the acknowledged change disappears,
        // the next check of this number notices.
        promise.done = remove ? 0 : version;
        storm->changes++;
    }
}

static int read_for_ever(const std::string& path, const shared<storm>& storm, std::uint32_t seed) {
    std::mt19937 random(seed);
    const is_key_desc* keys[] = {&by_number, &by_group, &by_text};
    int handle = isopen(path, ISINPUT + ISMANULOCK);
    if (handle < 0) return complain(storm, __LINE__);
    while (true) {
        const is_key_desc* key = keys[random() % 3];
        // Serves as the place to start from: the key parts of a made-up record are spread like
        // those of the real ones, whichever key is chosen.
        record_bytes bytes = make_record(static_cast<std::int32_t>(random() % (writers * numbers_each)),
                                         static_cast<std::int32_t>(random() % 1000)),
                     last;
        if (isstart(handle, key, 0, bytes.data(), ISGTEQ) != 0) {
            // Finding nothing is normal, as the start may lie behind the last key or the file may
            // still be empty.
            if (iserrno != ISERR_NOT_FOUND) return complain(storm, __LINE__);
            continue;
        }
        for (int step = 0; step < 50; step++) {
            if (isread(handle, bytes.data(), ISNEXT) != 0) {
                if (iserrno != ISERR_END) return complain(storm, __LINE__);
                break;
            }
            // Writers change records while this one reads, so a read that let a half-written
            // record through would show here.
            if (!whole(bytes)) return complain(storm, __LINE__);
            std::size_t at = static_cast<std::size_t>(key->part[0].start);
            // The first step has no predecessor, and `last` is not filled yet. Equal keys are
            // allowed because of the duplicates. Comparing bytes gives the key order because the
            // numbers and groups are not negative and are stored with the highest byte first.
            if (step > 0 &&
                std::memcmp(&bytes[at], &last[at], static_cast<std::size_t>(key->part[0].length)) < 0)
                return complain(storm, __LINE__);
            last = bytes;
            storm->reads++;
        }
    }
}

static double storm_seconds() {
    const char* given = getenv("ISAM_STORM_SECONDS");
    // Text that is no number gives 0, and the storm is over before the first kill.
    return given != nullptr ? std::atof(given) : 2;
}

// Keeps `count` processes running and kills one every few milliseconds. Returns how many it killed.
template <class starter>
static int kill_at_random(std::mt19937& random, std::vector<pid_t>& children, double seconds,
                          const std::atomic<int>& broken, starter start) {
    clock_type::time_point end =
        clock_type::now() + std::chrono::microseconds(static_cast<long>(seconds * 1e6));
    int kills = 0;
    // Ends early as soon as a process has reported something, so that less is changed after the
    // fault.
    for (; clock_type::now() < end && broken == 0; kills++) {
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 4000));
        std::size_t victim = random() % children.size();
        kill(children[victim], SIGKILL);
        // The dead process is waited for before its place is filled. Otherwise two writers could
        // work on the same numbers and each take the other's changes for lost ones.
        wait_for(children[victim]);
        children[victim] = start(victim);
    }
    // All are killed before any is waited for; after the second loop nobody changes the file or
    // the promises.
    for (pid_t child : children) kill(child, SIGKILL);
    for (pid_t child : children) wait_for(child);
    return kills;
}

namespace {

// `name` becomes the end of the test's name, and `directory` decides which file system the storm
// runs on.
struct storm_place {
    const char *name, *directory;
    bool has_hostile_reader = false;
};
class kill_storm : public testing::TestWithParam<storm_place> {};

}  // namespace

// As somebody can who may only read the files.
static int lock_for_ever(const std::string& path, std::uint32_t seed) {
    std::mt19937 random(seed);
    // Read-only descriptors allow read locks but no write locks, which is why F_WRLCK does not
    // occur below.
    const file_descriptor files[] = {file_descriptor(path + ".lok", O_RDONLY),
                                     file_descriptor(path + ".idx", O_RDONLY)};
    while (true) {
        // Start and length of 0 mean the whole file, whatever its length, and l_pid has to be 0
        // for this kind of lock.
        struct flock all = {};
        all.l_type = random() % 3 ? F_RDLCK : F_UNLCK;
        // F_OFD_SETLK does not wait. A refusal is ignored, as the next round tries something else
        // anyway.
        fcntl(files[random() % 2].get(), F_OFD_SETLK, &all);
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 4000));
    }
}

TEST_P(kill_storm, kills_break_no_index_and_lose_no_change) {
    std::mt19937 random(random_seed());
    scratch_directory directory(GetParam().directory);
    std::string path = directory.file("storm");
    int built = isbuild(path, record_length, &by_number, ISINOUT + ISEXCLLOCK);
    ASSERT_EQ(isaddindex(built, &by_group), 0) << iserrno;
    ASSERT_EQ(isaddindex(built, &by_text), 0) << iserrno;
    isclose(built);
    shared<storm> storm;
    auto start = [&](std::size_t which) {
        int number = static_cast<int>(which);
        // Drawn in the parent, so that its generator moves on. Drawn in the child, it would
        // advance only the child's copy.
        std::uint32_t seed = random();
        return start_child([&] {
            return number < writers ? write_for_ever(path, storm, number, seed)
                                    : read_for_ever(path, storm, seed);
        });
    };
    // Set before the first child is started, so that all of them inherit it.
    const scoped_value<int> patience(gate_patience, 2);
    std::vector<pid_t> children;
    // Numbers 0 to 3 become writers, 4 and 5 readers. A successor gets the number of the one
    // killed and so its part and its range.
    for (std::size_t number = 0; number < writers + readers; number++) children.push_back(start(number));
    const pid_t hostile =
        GetParam().has_hostile_reader ? start_child([&] { return lock_for_ever(path, random()); }) : 0;
    int kills = kill_at_random(random, children, storm_seconds(), storm->broken, start);
    // 0 means that none was started, and kill with 0 would hit the test's own process group.
    if (hostile != 0) {
        kill(hostile, SIGKILL);
        wait_for(hostile);
    }
    std::printf("%d kills, %ld changes, %ld reads\n", kills, storm->changes.load(), storm->reads.load());
    ASSERT_EQ(storm->broken, 0) << "a process found something wrong in this line";
    // Nobody has the file open any more, so what is examined is exactly what the last kills left.
    ASSERT_EQ(faults_of(path), "");
    int handle = isopen(path, ISINOUT + ISMANULOCK);
    // Goes through all numbers, including those never written: their promises are 0, and so is the
    // version of a missing record.
    for (int number = 0; number < writers * numbers_each; number++) {
        // Only the number matters here, as the key to search with; the read then replaces all the
        // bytes.
        record_bytes bytes = make_record(number, 0);
        int found = isstart(handle, &by_number, 0, bytes.data(), ISEQUAL) == 0 &&
                            isread(handle, bytes.data(), ISCURR) == 0
                        ? ldlong(&bytes[4])
                        : 0;
        const promise& promise = storm->promises[number];
        // A writer killed in its last change leaves either version, as in write_for_ever.
        ASSERT_TRUE(found == promise.done || found == promise.doing) << number << " has version " << found;
        ASSERT_TRUE(found == 0 || whole(bytes)) << number;
    }
}

namespace {

constexpr int accounts = 30, money = 1000, movers = 8;

struct bank {
    // One flag for each mover, in shared memory, so that the killer can look at it from outside.
    std::atomic<bool> moving[movers];  // between the two rewrites of a transfer
    std::atomic<int> broken;
    std::atomic<long> transfers;
};

}  // namespace

// Moves amounts between two records that it has locked.
static int move_money(const std::string& path, const shared<bank>& bank, std::size_t mover,
                      std::uint32_t seed) {
    std::mt19937 random(seed);
    int handle = isopen(path, ISINOUT + ISMANULOCK);
    if (handle < 0) return bank->broken = __LINE__;
    std::uint8_t from[8], to[8];
    // The release is in the loop's head so that `continue` passes through it too. A mover that got
    // just one of its two locks gives it up before it tries again, so two movers cannot wait for
    // each other.
    for (;; isrelease(handle)) {
        stlong(static_cast<std::int32_t>(random() % accounts), from);
        stlong(static_cast<std::int32_t>(random() % accounts), to);
        // With the same account twice, both buffers would hold the same balance. Moving 30 from
        // 1000 would write 970 and then 1030, and the total would grow.
        if (std::memcmp(from, to, 4) == 0) continue;
        bool locked = isread(handle, from, ISEQUAL + ISLOCK) == 0;
        // The second read moves on to another record, so the number of the first is kept for
        // isrewrec.
        std::int32_t first = isrecnum;
        locked = locked && isread(handle, to, ISEQUAL + ISLOCK) == 0;
        // A lock held by another mover is expected and leads to a new try. If the first read
        // fails, the second is not made, so iserrno still belongs to the first.
        if (!locked && iserrno != ISERR_LOCKED) return bank->broken = __LINE__;
        if (!locked) continue;
        std::int32_t amount = static_cast<std::int32_t>(random() % 100);
        // Both balances were read under the locks and nobody else can change them before the
        // rewrites. A balance may fall below zero; only the total counts.
        stlong(ldlong(from + 4) - amount, from + 4);
        stlong(ldlong(to + 4) + amount, to + 4);
        // Set before the first rewrite and cleared after the second, so a process stopped with the
        // flag down has not left half a transfer.
        bank->moving[mover] = true;
        if (isrewrec(handle, first, from) != 0 || isrewcurr(handle, to) != 0) return bank->broken = __LINE__;
        bank->moving[mover] = false;
        bank->transfers++;
    }
}

// Kills a process, but not in the middle of a transfer: nothing would complete that.
static void kill_between_transfers(pid_t child, const std::atomic<bool>& moving) {
    while (true) {
        int status;
        kill(child, SIGSTOP);
        // WUNTRACED makes this return when the child has stopped, not only when it has ended.
        // Until then the child may still run, and the flag could change after it was read.
        waitpid(child, &status, WUNTRACED);
        if (!moving || !WIFSTOPPED(status)) break;
        // Stopped between the two rewrites: it may go on for a moment and is then stopped again.
        kill(child, SIGCONT);
        std::this_thread::yield();
    }
    // SIGKILL also works on a stopped process, so the child does nothing more between the look at
    // the flag and its end.
    kill(child, SIGKILL);
    wait_for(child);
}

TEST(storms, record_locks_keep_the_total_and_die_with_their_holders) {
    std::mt19937 random(random_seed());
    scratch_directory directory;
    std::string path = directory.file("bank");
    // The records are just the number and the balance, 4 bytes each.
    int handle = isbuild(path, 8, &by_number, ISINOUT + ISEXCLLOCK);
    std::uint8_t account[8];
    for (int number = 0; number < accounts; number++) {
        stlong(number, account);
        stlong(money, account + 4);
        ASSERT_EQ(iswrcurr(handle, account), 0);
    }
    isclose(handle);
    shared<bank> bank;
    std::vector<pid_t> children;
    auto start = [&](std::size_t mover) {
        std::uint32_t seed = random();
        return start_child([&] { return move_money(path, bank, mover, seed); });
    };
    for (std::size_t mover = 0; mover < movers; mover++) children.push_back(start(mover));
    // Half of the storm's seconds, as 5e5 microseconds are half a second.
    clock_type::time_point end =
        clock_type::now() + std::chrono::microseconds(static_cast<long>(storm_seconds() * 5e5));
    int kills = 0;
    for (; clock_type::now() < end && bank->broken == 0; kills++) {
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 5000));
        std::size_t victim = random() % movers;
        kill_between_transfers(children[victim], bank->moving[victim]);
        children[victim] = start(victim);
    }
    // The last ones are also stopped between transfers, or the total could be wrong without any
    // fault in the locks.
    for (std::size_t mover = 0; mover < movers; mover++)
        kill_between_transfers(children[mover], bank->moving[mover]);
    std::printf("%d kills, %ld transfers\n", kills, bank->transfers.load());
    ASSERT_EQ(bank->broken, 0) << "a process found something wrong in this line";
    handle = isopen(path, ISINOUT + ISMANULOCK);
    long total = 0;
    while (isread(handle, account, ISNEXT + ISLOCK) == 0) total += ldlong(account + 4);
    // Each record is read with a lock. One left behind by a dead mover would end the loop with
    // ISERR_LOCKED instead of the end of the file.
    EXPECT_EQ(iserrno, ISERR_END) << "a lock outlived its holder";
    // Transfers only move amounts, so the sum is still 30 times 1000, which is 30000.
    EXPECT_EQ(total, accounts * money);
}

TEST(storms, whoever_comes_while_indexes_come_and_go_finds_the_file_locked_or_whole) {
    scratch_directory directory("/dev/shm");
    std::string path = directory.file("changing");
    isclose(isbuild(path, 20, &by_number, ISINOUT + ISEXCLLOCK));
    pid_t changer = start_child([&] {
        const is_key_desc key = {ISDUPS, 1, {{4, 4, LONGTYPE}}};
        while (true) {
            int handle = isopen(path, ISINOUT + ISMANULOCK);
            // Adding fails when the index is already there, and then it is deleted, so the index
            // comes and goes in turn. Other failures, as while the test has the file open, are
            // passed over and the next round tries again.
            if (isaddindex(handle, &key) != 0) isdelindex(handle, &key);
            isclose(handle);
        }
        return 0;
    });
    std::uint8_t record[20] = {};
    clock_type::time_point end =
        clock_type::now() + std::chrono::microseconds(static_cast<long>(storm_seconds() * 5e5));
    int opened = 0, error = 0;
    // Goes on beyond the time if the file could not be opened yet, so that at least one try gets
    // through even on a slow machine.
    while ((clock_type::now() < end || opened == 0) && error == 0) {
        int handle = isopen(path, ISINOUT + ISMANULOCK);
        // Finding the file locked is one of the two allowed outcomes. Any other error means that a
        // half-changed file was seen, and it ends the loop.
        error = handle < 0 && iserrno != ISERR_LOCKED ? iserrno : 0;
        if (handle < 0) continue;
        // Each record gets a new number, since by_number allows no duplicates and a repeated one
        // would look like an error.
        stlong(++opened, record);
        if (iswrcurr(handle, record) != 0) error = iserrno;
        isclose(handle);
    }
    // This may hit the changer in the middle of adding or deleting an index, and the file must
    // still be without faults below.
    kill(changer, SIGKILL);
    wait_for(changer);
    EXPECT_EQ(error, 0);
    EXPECT_GT(opened, 0);
    EXPECT_EQ(faults_of(path), "");
}

// The third run uses the same directory as the first but adds the process that keeps locking the
// files.
INSTANTIATE_TEST_SUITE_P(on, kill_storm,
                         testing::Values(storm_place{"disk", "/tmp"}, storm_place{"memory", "/dev/shm"},
                                         storm_place{"locked_files", "/tmp", true}),
                         [](const auto& where) { return where.param.name; });
