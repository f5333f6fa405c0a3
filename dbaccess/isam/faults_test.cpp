// Deaths, failing writes and damaged files, one by one: after each the file is as it was before the call or
// as it should be after it.
#include <fcntl.h>
#include <grp.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "lib/descriptor.h"
#include "lib/lock_wait.h"
#include "tests/support/isam_testing.h"

// Provokes trouble at chosen moments and compares what a file holds afterwards with what it held
// before. Most tests build a small file, copy it for each attempt, interfere with the copy and
// then read it back through its indexes as one string, to which the faults found are added. The
// global storage_test decides at which write a process dies or gets an error; it counts from its
// last reset, so where it is set relative to isopen matters. Whatever may kill or hang a process
// runs in a child, whose exit status is the result.
constexpr int record_length = 320;
// Long keys make small nodes, so that single calls split and join them.
const is_key_desc by_text = {0, 1, {{0, 300, CHARTYPE}}};
// Duplicates must be allowed here, because make_record stores only the values 0 to 6 in this
// field.
const is_key_desc by_number = {ISDUPS, 1, {{300, 4, LONGTYPE}}};
const is_key_desc by_both = {ISDUPS, 2, {{300, 4, LONGTYPE | ISDESC}, {0, 250, CHARTYPE}}};

using record_bytes = std::array<std::uint8_t, record_length>;

// Number 205 gives a record filled with 'x' (205 % 26 is 23), with "00000205" at its start and 2
// (205 % 7) at byte 300. Adding 100,000,000 and dropping the first digit keeps the leading zeros,
// so text order is number order. Texts are distinct for numbers from 0 to 99,999,999. The bytes
// from 304 on belong to no key.
static record_bytes make_record(int number) {
    record_bytes bytes;
    bytes.fill(static_cast<std::uint8_t>('a' + number % 26));
    std::string digits = std::to_string(100'000'000 + number);
    std::copy(digits.begin() + 1, digits.end(), bytes.begin());
    stlong(number % 7, &bytes[300]);
    return bytes;
}

// Record r holds the number (r - 1) * 10, which leaves gaps where tests can insert without a
// duplicate. Records 1, 10, 19 and so on are then deleted, so that the file also has free places:
// of 60 records 53 remain. A failed ASSERT leaves this function only, not the test that called it.
static void build(const std::string& path, int records) {
    int handle = isbuild(path, record_length, &by_text, ISINOUT + ISEXCLLOCK);
    ASSERT_EQ(isaddindex(handle, &by_number), 0) << iserrno;
    for (int number = 0; number < records; number++)
        ASSERT_EQ(iswrcurr(handle, make_record(number * 10).data()), 0) << iserrno;
    for (int number = 0; number < records; number += 9) ASSERT_EQ(isdelrec(handle, number + 1), 0);
    isclose(handle);
}

static void copy_files(const std::string& from, const std::string& to,
                       std::initializer_list<const char*> extensions) {
    // All three targets go, even those that aren't copied: a control file left from the last
    // attempt would otherwise be taken for that of the new copy. Besides, copy_file refuses to
    // overwrite.
    for (const char* extension : {".idx", ".dat", ".lok"}) std::filesystem::remove(to + extension);
    for (const char* extension : extensions) std::filesystem::copy_file(from + extension, to + extension);
}

// All records in the order of every key.
static std::string state_through(int handle) {
    std::string state;
    is_key_desc key;
    // Indexes are numbered from 1, and the first number without one ends the loop, so an added or
    // removed index changes the string too.
    for (int number = 1; isindexinfo(handle, &key, number) == 0; number++) {
        state += "\nkey " + std::to_string(number) + ":";
        isstart(handle, &key, 0, nullptr, ISFIRST);
        record_bytes bytes;
        while (isread(handle, bytes.data(), ISNEXT) == 0)
            state += " " + std::to_string(isrecnum) + "=" + std::string(bytes.begin(), bytes.begin() + 9);
        // Reaching the end is the normal way out; another error becomes part of the string and so
        // fails the comparison.
        if (iserrno != ISERR_END) state += " error " + std::to_string(iserrno);
    }
    return state;
}

static std::string state_of(const std::string& path) {
    int handle = isopen(path, ISINPUT + ISMANULOCK);
    // A refusal is a state like others: tests compare this text too, with the error number at its
    // end.
    if (handle < 0) return "cannot be opened: " + std::to_string(iserrno);
    std::string state = state_through(handle);
    isclose(handle);
    // For a sound file faults_of adds nothing, so two states are equal only if their faults are as
    // well.
    return state + faults_of(path);
}

namespace {

// The calls are plain function pointers, so the lambdas below can't capture anything. The name
// becomes the end of the test's name.
struct one_call {
    const char* name;
    int (*call)(int handle);
};

// Each call must succeed on a fresh copy of the built file: 205 falls between 200 and 210, and
// records 5 and 6 are not among the deleted ones. SetUp relies on this when it records the state
// after the call.
const one_call calls[] = {
    {"insert", [](int handle) { return iswrcurr(handle, make_record(205).data()); }},
    {"rewrite", [](int handle) { return isrewrec(handle, 5, make_record(333).data()); }},
    {"rewrite_data",
     [](int handle) {
         // Record 5 already holds number 40, so both keys stay as they are and the change is in a
         // byte that no index covers.
         record_bytes bytes = make_record(40);
         bytes[310] = '!';
         return isrewrec(handle, 5, bytes.data());
     }},
    {"delete", [](int handle) { return isdelrec(handle, 6); }},
    {"add_index", [](int handle) { return isaddindex(handle, &by_both); }},
    {"remove_index", [](int handle) { return isdelindex(handle, &by_number); }},
};

// Holds one untouched file and the two states that a call may leave. SetUp makes the call once
// without interference to learn the state after it; the tests then repeat it on new copies and
// compare.
class every_write : public testing::TestWithParam<one_call> {
  protected:
    scratch_directory directory;
    // These are initialized from directory, so it has to be declared before them.
    std::string whole = directory.file("whole"), path = directory.file("tried");
    std::string before, after;

    void SetUp() override {
        build(whole, 60);
        copy_files(whole, path, {".idx", ".dat"});
        before = state_of(path);
        int handle = isopen(path, ISINOUT + ISMANULOCK);
        ASSERT_EQ(GetParam().call(handle), 0) << iserrno;
        isclose(handle);
        after = state_of(path);
        ASSERT_NE(before, "");
    }
    // storage_test outlives the test object. After a failed ASSERT in mid-loop it would still be
    // set and would make writes of the next test fail.
    void TearDown() override { storage_test = {}; }

    // The process that makes the call dies at this write. False when the call ended before.
    bool die_at(int write) {
        // The control file is left out, so each attempt starts without traces of the previous
        // death.
        copy_files(whole, path, {".idx", ".dat"});
        // A child that gets through the call exits normally instead of being killed by a signal;
        // that is how the loops of the callers end.
        return WIFSIGNALED(wait_for(start_child([&] {
            int handle = isopen(path, ISINOUT + ISMANULOCK);
            // Reset after the opening, so that write 1 is the first write of the call and not one
            // that isopen made.
            storage_test = {};
            storage_test.die_at = write;
            return GetParam().call(handle);
        })));
    }
};

}  // namespace

TEST_P(every_write, death_leaves_the_state_before_or_after) {
    int write = 1, done = 0;
    for (; die_at(write); write++) {
        // This looks at the files as the dead process left them, before state_of opens them as a
        // program would.
        ASSERT_EQ(faults_of(path, file_use::check), "") << "died at write " << write;
        std::string state = state_of(path);
        ASSERT_TRUE(state == before || state == after) << "died at write " << write << "\n"
                                                       << before << "\n"
                                                       << state;
        // There is one point from which the change holds. If a death at write 3 leaves the new
        // state, then deaths at 4, 5 and later must leave it too. done counts the deaths that left
        // it.
        ASSERT_TRUE(state == after || done == 0) << "a later death undid the change";
        done += state == after;
    }
    // At least three deaths must have happened, since write ends one past the last of them.
    // Without this the test would also pass if no child ever died.
    EXPECT_GE(write, 4);
    EXPECT_GE(done, 1);
}

TEST_P(every_write, death_and_loss_of_the_control_file_leave_whole_indexes) {
    for (int write = 1; die_at(write); write++) {
        // Only sound indexes are asked for here, not the state before or after, because what the
        // control file knew of the unfinished change is gone with it.
        std::filesystem::remove(path + ".lok");
        ASSERT_EQ(faults_of(path), "") << "died at write " << write;
    }
}

TEST_P(every_write, failure_is_reported_and_changes_nothing) {
    // One failure that passes, and one that lasts longer than the call: with the second, undoing
    // the change has to manage without successful writes too.
    for (long failing : {1L, 1000000L}) {
        for (int error : {ENOSPC, EIO}) {
            for (int write = 1;; write++) {
                copy_files(whole, path, {".idx", ".dat"});
                int handle = isopen(path, ISINOUT + ISMANULOCK);
                ASSERT_GE(handle, 0) << iserrno;
                // Set after isopen, so the failure hits the call itself and not the opening.
                storage_test = {};
                storage_test.fail_at = write;
                storage_test.error = error;
                storage_test.fail_for = failing;
                storage_test.no_maps = true;
                int result = GetParam().call(handle);
                // Both values are saved at once, since the reads and resets below would overwrite
                // them.
                int seen = iserrno;
                long steps = storage_test.steps;
                if (result != 0) {
                    // A full disk has an error number of its own in the interface; EIO is passed
                    // on as the system gave it.
                    EXPECT_EQ(seen, error == ENOSPC ? ISERR_NO_SPACE : EIO);
                    // Read through the same handle, and while storage_test still makes writes
                    // fail: the handle itself must show the old state, not just a file opened
                    // anew.
                    ASSERT_EQ(state_through(handle), before) << "write " << write << " of " << failing;
                    storage_test = {};
                    // The failed call must leave nothing behind that hinders its repetition on the
                    // same handle. Therefore the state at the end is the one after the call in
                    // either case.
                    ASSERT_EQ(GetParam().call(handle), 0) << iserrno << " after write " << write;
                }
                storage_test = {};
                isclose(handle);
                ASSERT_EQ(state_of(path), after) << "write " << write << " of " << failing;
                // Success alone doesn't end the loop, since a call may succeed in spite of a
                // failed write. With a call of 5 steps, write 5 is still reached and the loop goes
                // on; at write 6 the failure never came, and it ends.
                if (result == 0 && steps < write) break;
            }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(of, every_write, testing::ValuesIn(calls),
                         [](const auto& call) { return std::string(call.param.name); });

// Odd numbers can't collide with the multiples of ten from build, so the first refusal can come
// from the lack of space alone. After the deletions the very number that was refused must go in.
TEST(full_disk, refuses_inserts_but_neither_deletes_nor_what_fits_after_them) {
    scratch_directory directory;
    std::string path = directory.file("full");
    build(path, 100);
    int handle = isopen(path, ISINOUT + ISMANULOCK), number = 1;
    storage_test.disk_full = true;
    while (iswrcurr(handle, make_record(number).data()) == 0) number += 2;
    EXPECT_EQ(iserrno, ISERR_NO_SPACE);
    for (int record = 20; record < 46; record++) {
        // Those that build deleted, here 28 and 37, are passed over. The other 24 must be
        // deletable although the disk is still full.
        int deleted = record % 9 == 1 ? 0 : isdelrec(handle, record);
        ASSERT_EQ(deleted, 0) << iserrno;
    }
    EXPECT_EQ(iswrcurr(handle, make_record(number).data()), 0) << iserrno;
    isclose(handle);
    // Opening has to work on a full disk as well, so storage_test is reset only afterwards, but
    // before the ASSERT that might leave the test.
    handle = isopen(path, ISINOUT + ISMANULOCK);
    storage_test = {};
    ASSERT_GE(handle, 0) << iserrno;
    EXPECT_EQ(faults_of(path), "");
}

// Writing to a hole through a memory map needs a new disk block; if there is none, the system
// sends SIGBUS. The child must get an error from the call instead, and its exit status tells which
// check failed.
TEST(full_disk, kills_nobody_who_changes_a_copied_file) {
    scratch_directory directory;
    int status = wait_for(start_child([&] {
        if (!mount_small_disk(directory.path, "2m")) return cannot_mount;
        std::string copied = directory.file("copied"), path = directory.file("full");
        build(copied, 600);
        int handle = isopen(copied, ISINOUT + ISMANULOCK), refused = 0;
        // Some of these are deleted already; their errors don't matter here.
        for (int record = 100; record < 500; record++) isdelrec(handle, record);
        isclose(handle);
        std::string copy = "cp --sparse=always " + copied;  // deleted records become holes
        if (system((copy + ".dat " + path + ".dat && " + copy + ".idx " + path + ".idx").c_str()) != 0)
            return 2;
        // Opened and closed once while there is still room, so that the control file, which wasn't
        // copied, is there before the disk fills up.
        isclose(isopen(path, ISINOUT + ISMANULOCK));
        fill_disk(directory.file("filler"));
        handle = isopen(path, ISINOUT + ISMANULOCK);
        for (int number = 0; number < 1000; number++) {
            // Numbers ending in 5 are new to the file, so a refusal can't be a duplicate.
            if (iswrcurr(handle, make_record(number * 10 + 5).data()) == 0) continue;
            if (iserrno != ISERR_NO_SPACE) return 3;
            refused++;
        }
        isclose(handle);
        // Without a single refusal the disk wasn't full and the run proves nothing, so that counts
        // as a failure.
        return refused > 0 && faults_of(path).empty() ? 0 : 4;
    }));
    // WEXITSTATUS has a meaning only for a child that exited, hence the order of the two
    // conditions.
    if (WIFEXITED(status) && WEXITSTATUS(status) == cannot_mount) GTEST_SKIP() << "needs the right to mount";
    EXPECT_EQ(status, 0);
}

TEST(build_and_erase, can_be_repeated_after_a_death_at_any_write) {
    scratch_directory directory;
    std::string path = directory.file("new");
    for (int write = 1;; write++) {
        int status = wait_for(start_child([&] {
            storage_test.die_at = write;
            return isclose(isbuild(path, record_length, &by_text, ISINOUT + ISEXCLLOCK));
        }));
        // Clears away whatever the death left. The result is ignored, because after an early death
        // there may be nothing to erase.
        iserase(path);
        int handle = isbuild(path, record_length, &by_text, ISINOUT + ISEXCLLOCK);
        ASSERT_GE(handle, 0) << iserrno << " after write " << write;
        isclose(handle);
        ASSERT_EQ(iserase(path), 0);
        // The child got through building and closing before this write came, so there is no later
        // moment to try.
        if (WIFEXITED(status)) break;
    }
}

// Cuts the file short in one of four cases, down to nothing at the extreme, or else overwrites 1
// to 30 bytes. The file must not be empty, since its size serves as a divisor. The same random
// state gives the same damage.
static void damage(const std::string& name, std::mt19937& random) {
    std::size_t size = std::filesystem::file_size(name);
    if (random() % 4 == 0) return std::filesystem::resize_file(name, random() % (size + 1));
    std::fstream file(name, std::ios::in | std::ios::out | std::ios::binary);
    bool early = random() % 2;  // the first pages hold what matters most
    for (std::uint32_t flips = random() % 30 + 1; flips > 0; flips--) {
        std::size_t at = random() % (early ? std::min<std::size_t>(size, 12000) : size);
        file.seekp(static_cast<std::streamoff>(at));
        file.put(static_cast<char>(random()));
    }
}

// Uses a file of which anything may be wrong. Every call may fail; none may crash, hang or eat up the memory.
static int use_damaged(const std::string& path) {
    // SIGALRM ends the child, which then has a status other than 0 and fails the turn.
    alarm(300);  // for a hang: the machine may be busy
    control_patience = 1;
    int handle = isopen(path, ISINOUT + ISMANULOCK);
    record_bytes bytes = make_record(100);
    is_key_desc key;
    // If the file was refused, this loop is skipped, but the calls below are still made with the
    // negative handle and must bear it.
    for (int number = 1; handle >= 0 && isindexinfo(handle, &key, number) == 0; number++) {
        for (int way : {ISNEXT, ISPREV}) {
            isstart(handle, &key, 0, bytes.data(), way == ISNEXT ? ISFIRST : ISLAST);
            // Damaged links between pages could lead round in a circle. The undamaged file has 88
            // records, so the limit is never met by honest reading.
            int reads = 0;
            while (isread(handle, bytes.data(), way) == 0 && reads < 5000) reads++;
        }
    }
    // The results are ignored on purpose, as each call may fail. The record numbers begin at 0,
    // which build never gives to a record.
    for (int number = 0; number < 300; number += 7) {
        iswrcurr(handle, make_record(number).data());
        isrewrec(handle, number, make_record(number + 2000).data());
        isread(handle, bytes.data(), ISEQUAL + ISLOCK);
        isdelrec(handle, number / 2);
    }
    isaddindex(handle, &by_both);
    isclose(handle);
    faults_of(path);
    struct rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    // Linux counts ru_maxrss in kilobytes, so the limit is about 500 MB. A size read from a
    // damaged file and used for an allocation would show here.
    return usage.ru_maxrss < 500'000 ? 0 : 1;
}

TEST(damaged_files, are_refused_or_work) {
    std::mt19937 random(random_seed());
    scratch_directory directory;
    std::string whole = directory.file("whole"), path = directory.file("damaged");
    build(whole, 100);
    // One more with a change that a dead process left in the control file.
    std::string pending = directory.file("pending");
    copy_files(whole, pending, {".idx", ".dat"});
    wait_for(start_child([&] {
        int handle = isopen(pending, ISINOUT + ISMANULOCK);
        // The opening has made steps of its own, so the seventh after it is counted from the
        // present number.
        storage_test.die_at = storage_test.steps + 7;
        return iswrcurr(handle, make_record(205).data());
    }));
    for (int turn = 0; turn < 150; turn++) {
        // Here the control file is copied too: it carries the unfinished change of pending and is
        // itself one of the three files that may be damaged.
        copy_files(turn % 2 ? whole : pending, path, {".idx", ".dat", ".lok"});
        const char* extensions[] = {".idx", ".dat", ".lok"};
        damage(path + extensions[random() % 3], random);
        int status = wait_for(start_child([&] { return use_damaged(path); }));
        ASSERT_EQ(status, 0) << "turn " << turn;
    }
}

// As somebody can who may change the data: any number, anywhere, while others are at work.
static void forge_live_files(const std::string& path, std::mt19937& random) {
    // Values at the edges: none, the first, all bits set, and some far outside the file. The small
    // random one often hits a page that exists.
    const unsigned long numbers[] = {0, 1, 3, 0xFFFFFFFF, 0x41414141, 0x7FFF0009, random() % 64, random()};
    // Opening with in and out keeps the contents, so these are the same files that the handle is
    // using. Both streams close when the function returns, so by then the numbers are in the
    // files.
    std::fstream control(path + ".lok", std::ios::in | std::ios::out),
        index(path + ".idx", std::ios::in | std::ios::out);
    const auto put = [&](std::fstream& file, std::size_t at) {
        const unsigned long number = numbers[random() % std::size(numbers)];
        file.seekp(static_cast<std::streamoff>(at)).write(reinterpret_cast<const char*>(&number), 4);
    };
    // Makes one to six changes, as the count runs down to 0 inclusive.
    for (int count = random() % 6; count >= 0; count--) {
        const std::size_t blocks[] = {0, journal_block, journal_block + 1, slots_block, data_block};
        const std::size_t block = blocks[random() % std::size(blocks)];
        // Aims at the first 128 bytes of block 0 or the first 48 of another block, in steps of
        // four, so that whole numbers are replaced.
        put(control, block * page_size + random() % (block == 0 ? 32 : 12) * 4);
        if (random() % 4 == 0) put(index, random() % std::filesystem::file_size(path + ".idx"));
    }
    if (random() % 2) {  // makes a journal valid
        // The lower two bits, which select a journal, are drawn apart from the rest, so that each
        // of their four values comes up.
        const std::uint64_t state = random() * 4ULL + random() % 4;
        control.seekp(offsetof(control_block, state)).write(reinterpret_cast<const char*>(&state), 8);
    }
}

TEST(damaged_files, crash_nobody_who_has_them_open) {
    std::mt19937 random(random_seed());
    scratch_directory directory;
    const int status = wait_for(start_child([&] {
        // On a disk of its own, a forged size that makes the file grow can fill 20 MB at most.
        if (!mount_small_disk(directory.path, "20m")) return cannot_mount;
        const std::string whole = directory.file("whole"), path = directory.file("live");
        control_patience = 0.001;
        build(whole, 100);
        for (int turn = 0; turn < 400; turn++) {
            // New copies in each turn, so that damage doesn't pile up until nothing but refusals
            // is left.
            copy_files(whole, path, {".idx", ".dat"});
            const int handle = isopen(path, ISINOUT + ISMANULOCK);
            if (handle < 0) return 1;
            record_bytes bytes = make_record(10 * (random() % 100));
            for (int step = 0; step < 6; step++) {
                // Forged before each round of calls on a handle that is already open, so what was
                // checked at the opening may no longer hold. The results don't matter, only that
                // the child lives to return 0.
                forge_live_files(path, random);
                // The sum binds closer than the choice: the lock is asked for with ISNEXT only.
                isread(handle, bytes.data(), random() % 2 ? ISEQUAL : ISNEXT + ISLOCK);
                iswrcurr(handle, make_record(random() % 1000).data());
                isdelrec(handle, 1 + random() % 100);
                isrewrec(handle, 1 + random() % 100, make_record(random() % 1000).data());
            }
            isclose(handle);
        }
        return 0;
    }));
    if (WEXITSTATUS(status) == cannot_mount) GTEST_SKIP() << "can't mount";
    EXPECT_EQ(status, 0);
}

// Numbers of somebody who may change the data: they lead nowhere, to a page of zeros or to a free page.
TEST(damaged_files, pass_for_no_files_without_records) {
    scratch_directory directory;
    const std::string path = directory.file("live");
    build(path, 100);
    // The lowest size bytes of number, written at offset at of the control file.
    struct forgery {
        std::size_t at;
        std::uint64_t number;
        int size;
    };
    const auto journal_1 = journal_block * page_size;
    constexpr std::size_t state = offsetof(control_block, state), slots = slots_block * page_size;
    // On a little-endian machine these eight bytes are two 32-bit numbers, both 1: the count, then
    // the page.
    const forgery meta_in_journal{journal_1 + 12, 1 | std::uint64_t{1} << 32, 8};  // one page, page 1
    // In the first two cases the state comes last, as it makes the forged journal the valid one:
    // 0x1001 ends in the bits 01. 0x1003 ends in 11, for which there is no journal.
    for (const std::vector<forgery>& forgeries : std::initializer_list<std::vector<forgery>>{
             {meta_in_journal, {slots, 0x41414141, 4}, {state, 0x1001, 8}},
             {meta_in_journal, {slots, rows_block + 1, 4}, {state, 0x1001, 8}},
             {{state, 0x1003, 8}},
             {{offsetof(control_block, lock_table), 0x4141414109, 8}}}) {
        SCOPED_TRACE(testing::Message() << forgeries.back().at << ' ' << forgeries[0].number);
        const int handle = isopen(path, ISINOUT + ISMANULOCK);
        ASSERT_GE(handle, 0) << iserrno;
        std::fstream control(path + ".lok", std::ios::in | std::ios::out);
        for (const forgery& forged : forgeries)
            control.seekp(static_cast<std::streamoff>(forged.at))
                .write(reinterpret_cast<const char*>(&forged.number), forged.size);
        // Without this the numbers could stay in the buffer of the stream, which is still open
        // during the reads.
        control.flush();
        record_bytes bytes;
        // A description without parts stands for the order of the record numbers, so reading
        // without an index is tried too.
        for (const is_key_desc& key : {is_key_desc{}, by_text, by_number}) {
            isstart(handle, &key, 0, nullptr, ISFIRST);
            // The lock table matters only to a read that locks, so that case has to ask for a
            // lock.
            const bool locks = forgeries.back().at == offsetof(control_block, lock_table);
            EXPECT_EQ(isread(handle, bytes.data(), ISFIRST + (locks ? ISLOCK : 0)), -1);
            // An end of file here would make a damaged file look like an empty one, and a program
            // could take its records for gone.
            EXPECT_EQ(iserrno, ISERR_FORMAT);
        }
        isclose(handle);
        // The forgeries touched the control file alone; index and data are still whole.
        EXPECT_EQ(faults_of(path), "") << "the next one makes it anew";
    }
}

// Room is reserved for pages and records ahead of their use: by such numbers, all that the disk has.
TEST(damaged_files, take_no_room_for_what_is_not_there) {
    scratch_directory directory;
    const std::string path = directory.file("live");
    build(path, 100);
    const int handle = isopen(path, ISINOUT + ISMANULOCK);
    ASSERT_GE(handle, 0) << iserrno;
    // Each of the two counts in the index is replaced in turn, and the true one is put back before
    // the next.
    for (const std::size_t count : {meta_page::pages, meta_page::slots}) {
        std::fstream index(path + ".idx", std::ios::in | std::ios::out);
        char whole[4];
        index.seekg(static_cast<std::streamoff>(page_size + count)).read(whole, sizeof whole);
        // The length is given because the text contains zero bytes. The seek is also needed for
        // the stream to change from reading to writing.
        index.seekp(static_cast<std::streamoff>(page_size + count)).write("\0\1\0\0", sizeof whole).flush();
        EXPECT_EQ(iswrcurr(handle, make_record(1000).data()), -1);
        EXPECT_EQ(iserrno, ISERR_FORMAT) << count;
        index.seekp(static_cast<std::streamoff>(page_size + count)).write(whole, sizeof whole).flush();
    }
    // The same insert succeeds once the counts are right, so the refusals have left nothing
    // behind. Number 1000 is new: build stopped at 990.
    EXPECT_EQ(iswrcurr(handle, make_record(1000).data()), 0) << iserrno;
    isclose(handle);
    EXPECT_EQ(faults_of(path), "");
}

// Its state names a journal that doesn't exist, while somebody looks at the indexes.
TEST(damaged_files, end_no_program_by_their_live_control_file) {
    scratch_directory directory;
    const std::string path = directory.file("live");
    build(path, 60);
    const int handle = isopen(path, ISINOUT + ISMANULOCK);
    // Reaches past the call interface to the open file, as the functions under test take that.
    // They run in this very process, so a crash would end the whole test program.
    isam_file& file = *find_handle(handle)->file;
    const std::uint64_t state = file.control.block->state;
    // Setting both lower bits selects journal 3 whatever the state was. The old value is put back
    // before isclose, which works with the same block.
    file.control.block->state = state | 3;
    EXPECT_FALSE(verify_indexes(file, {}));
    EXPECT_GT(count_lost_records(file), 1U);
    EXPECT_FALSE(head_is_sound(file, 0));
    file.control.block->state = state;
    isclose(handle);
    EXPECT_EQ(faults_of(path), "");
}

// Whoever may write a file can give it terabytes that take little room on the disk.
TEST(damaged_files, keep_nobody_for_as_long_as_they_are) {
    scratch_directory directory;
    const std::string path = directory.file("long");
    build(path, 60);
    // Without the control file, opening has to look through the data itself, and that is what
    // could take so long.
    std::filesystem::remove(path + ".lok");
    // Writes one byte at each multiple of step up to size. The rest stays a hole, so the length
    // grows far more than the space used.
    const auto lengthen = [&](std::size_t size, std::size_t step) {
        std::fstream data(path + ".dat", std::ios::in | std::ios::out);
        for (std::size_t at = step; at <= size; at += step)
            data.seekp(static_cast<std::streamoff>(at)).write("x", 1);
    };
    // First 256 bytes spread over 64 GiB, then 8192 more within the first 128 MiB: a file that is
    // very long, and one part of it with data scattered closely.
    lengthen(std::size_t{1} << 36, std::size_t{1} << 28);
    lengthen(std::size_t{1} << 27, std::size_t{1} << 14);
    EXPECT_EQ(state_of(path), "cannot be opened: 105");

    // What isn't too long is looked through, but not by a program that is to end.
    std::filesystem::resize_file(path + ".dat", std::size_t{1} << 25);
    const auto open_while_ending = [&] {
        // Set in the child only, so the parent can open the same file normally below.
        program_is_ending = [] { return true; };
        control_patience = 0;
        return isopen(path, ISINOUT + ISMANULOCK) < 0 ? iserrno : 0;
    };
    EXPECT_EQ(WEXITSTATUS(wait_for(start_child(open_while_ending))), EINTR);
    EXPECT_EQ(faults_of(path), "");
}

// Unlike the tests above, the death here comes while isopen repairs. The copies lack the control
// file, so the repair has to start from index and data alone.
TEST(damaged_files, are_mended_by_the_next_process_when_one_dies_mending_them) {
    scratch_directory directory;
    std::string broken = directory.file("broken"), path = directory.file("mended");
    build(broken, 60);
    wait_for(start_child([&] {
        int handle = isopen(broken, ISINOUT + ISMANULOCK);
        storage_test.die_at = storage_test.steps + 7;
        return iswrcurr(handle, make_record(205).data());
    }));
    for (int write = 1;; write++) {
        copy_files(broken, path, {".idx", ".dat"});
        int status = wait_for(start_child([&] {
            storage_test.die_at = write;
            return isopen(path, ISINOUT + ISMANULOCK) < 0;
        }));
        ASSERT_EQ(faults_of(path), "") << "died at write " << write;
        // The child finished opening before this write, so each write of the repair has been
        // tried.
        if (WIFEXITED(status)) break;
    }
}

TEST(damaged_files, lost_records_are_not_forgotten_silently) {
    scratch_directory directory;
    std::string whole = directory.file("whole"), path = directory.file("cut");
    build(whole, 90);  // every ninth is deleted
    enum { nothing, zeros, deleted_records };
    // The bytes of an ordinary record; the zero written after each of them below is what marks it
    // as deleted.
    const std::string deleted(reinterpret_cast<const char*>(make_record(7).data()), record_length);
    struct {
        bool with_control;
        int instead;
        // Of 90 records 10 were deleted, which leaves 80. The cut keeps places 1 to 36; of the 54
        // behind them, 6 were deleted (37, 46, 55, 64, 73 and 82), so 48 are missing.
        const char* message;
    } const cases[] = {{false, nothing, "The data file is too short: 48 of 80 records are missing"},
                       {true, nothing, "The data file is too short: 48 of 80 records are missing"},
                       {false, zeros, "The data file has holes: 48 of 80 records are missing"},
                       {false, deleted_records, "The data file has holes: 48 of 80 records are missing"}};
    for (const auto& [with_control, instead, message] : cases) {
        copy_files(whole, path, {".idx", ".dat", ".lok"});
        if (!with_control) std::filesystem::remove(path + ".lok");
        // Each place takes the record and one byte more, so the file is cut exactly between two
        // records.
        std::filesystem::resize_file(path + ".dat", 36 * (record_length + 1));
        std::ofstream data(path + ".dat", std::ios::app);
        // Fills the file up to its old length again, so that the loss can't be seen from the size.
        for (int slot = 36; slot < 90 && instead != nothing; slot++)
            data << (instead == zeros ? std::string(record_length, '\0') : deleted) << '\0';
        data.close();
        // Twice, because the first refusal must not leave anything that lets the second attempt
        // in.
        for (int tries = 0; tries < 2; tries++) EXPECT_EQ(state_of(path), "cannot be opened: 105");
        isam_file* file = nullptr;
        std::string said;
        // Opening for repair gets in where isopen refuses. The loss is reported first, and only
        // the explicit rebuilding accepts it, after which the file is sound without the lost
        // records.
        ASSERT_EQ(open_file(path, file_use::repair, true, file), 0);
        EXPECT_FALSE(verify_indexes(*file, [&](const std::string& line) { said += line; }));
        EXPECT_NE(said.find(message), said.npos) << said;
        EXPECT_EQ(rebuild_indexes(*file), 0);
        close_file(*file, true);
        EXPECT_EQ(faults_of(path), "");
    }
}

// Their values may change while they are sorted.
TEST(damaged_files, get_their_indexes_back_whatever_others_write_meanwhile) {
    // Covers the bytes behind the digits, among them the one that the thread below changes.
    constexpr is_key_desc by_rest = {ISDUPS, 1, {{8, 292, CHARTYPE}}};
    scratch_directory directory;
    const std::string path = directory.file("busy");
    build(path, 2000);
    const int handle = isopen(path, ISINOUT + ISEXCLLOCK);
    ASSERT_EQ(isaddindex(handle, &by_rest), 0) << iserrno;
    isclose(handle);
    isam_file* file = nullptr;
    ASSERT_EQ(open_file(path, file_use::repair, true, file), 0);
    std::atomic<bool> ends = false;
    std::thread other([&] {
        const file_descriptor data(path + ".dat", O_RDWR);
        // Writes past all locks, straight to byte 20 of 286 records, with 'z' and 'a' by turns so
        // that their place in the order keeps changing. The digits at the start stay as they are,
        // so the unique key never gets a duplicate.
        for (int turn = 0; !ends; turn++)
            for (int record = 1; record < 2000; record += 7)
                pwrite(data.get(), turn % 2 ? "a" : "z", 1, record * (record_length + 1) + 20);
    });
    for (int turn = 0; turn < 20; turn++) EXPECT_EQ(rebuild_indexes(*file), 0);
    ends = true;
    other.join();
    // An index built during the writes may hold values that have changed since. Only this
    // rebuilding, after the thread has ended, can be expected to match the data.
    EXPECT_EQ(rebuild_indexes(*file), 0);
    close_file(*file, true);
    EXPECT_EQ(faults_of(path), "");
}

TEST(build_and_erase, records_without_their_index_are_not_overwritten) {
    scratch_directory directory;
    std::string path = directory.file("orphan");
    build(path, 10);
    std::filesystem::remove(path + ".idx");
    // Building must refuse although only the data file is there, and must leave its 10 * 321 bytes
    // alone.
    EXPECT_EQ(isbuild(path, record_length, &by_text, ISINOUT + ISEXCLLOCK), -1);
    EXPECT_EQ(iserrno, EEXIST);
    EXPECT_EQ(std::filesystem::file_size(path + ".dat"), 10u * (record_length + 1));
    EXPECT_EQ(iserase(path), 0);
    // Nothing remains, so iserase managed without the index and took the control file along.
    EXPECT_TRUE(std::filesystem::is_empty(directory.path));
}

TEST(control_files, let_in_whoever_may_use_the_data) {
    if (geteuid() != 0) GTEST_SKIP() << "needs the super-user";
    constexpr uid_t owner = 60001, guest = 60002, stranger = 60003;  // each with a group of his own number
    scratch_directory directory;
    std::string path = directory.file("shared");
    // The control file is created by whichever user opens first, so each of them needs to be able
    // to write to the directory.
    chmod(directory.path.c_str(), 0777);
    build(path, 10);
    std::filesystem::remove(path + ".lok");
    auto give = [&](gid_t group, mode_t mode) {
        for (const char* extension : {".idx", ".dat"})
            ASSERT_EQ(
                chown((path + extension).c_str(), owner, group) | chmod((path + extension).c_str(), mode), 0);
    };
    auto as_user = [&](uid_t user, const std::function<int()>& work) {
        return wait_for(start_child([&] {
            // The user is changed last: after that the process no longer has the right to change
            // its groups.
            return setgroups(0, nullptr) == 0 && setgid(user) == 0 && setuid(user) == 0 ? work() : 1;
        }));
    };
    auto use = [&] { return isopen(path, ISINOUT + ISMANULOCK) < 0 ? iserrno : 0; };
    give(guest, 0660);
    EXPECT_EQ(as_user(guest, use), 0);
    // The guest's opening created the control file, yet the owner of the data must be able to read
    // and write it.
    EXPECT_EQ(as_user(owner, [&] { return access((path + ".lok").c_str(), R_OK | W_OK); }), 0);
    EXPECT_EQ(as_user(owner, use), 0);
    EXPECT_NE(as_user(stranger, [&] { return access((path + ".lok").c_str(), R_OK); }), 0);
    // The control file still exists from the time of the narrower rights, and now the stranger has
    // to get in all the same.
    give(guest, 0666);
    EXPECT_EQ(as_user(stranger, use), 0);
}

namespace {

// What somebody does to the control file while it is in use.
class lost_control : public testing::TestWithParam<void (*)(const std::string& name)> {};

}  // namespace

TEST_P(lost_control, lets_nobody_else_in) {
    scratch_directory directory;
    std::string path = directory.file("open");
    build(path, 60);
    int handle = isopen(path, ISINOUT + ISMANULOCK);
    // Happens while the handle is open, so the next program finds no control file or a strange one
    // and must still notice that the file is in use.
    GetParam()(path + ".lok");
    ASSERT_GT(vclose(), 0);  // which gives no lock up
    EXPECT_EQ(wait_for(start_child([&] {
                  // Returns 0 only if erasing, opening for writing and opening for reading are all
                  // refused, each because of the lock and not for another reason.
                  return iserase(path) == 0 || iserrno != ISERR_LOCKED ||
                         isopen(path, ISINOUT + ISMANULOCK) >= 0 || iserrno != ISERR_LOCKED ||
                         isopen(path, ISINPUT + ISMANULOCK) >= 0 || iserrno != ISERR_LOCKED;
              })),
              0);
    // The handle that was open all along goes on working without its control file.
    EXPECT_EQ(iswrcurr(handle, make_record(205).data()), 0) << iserrno;
    isclose(handle);
    EXPECT_EQ(faults_of(path), "");
}

INSTANTIATE_TEST_SUITE_P(when, lost_control,
                         testing::Values([](const std::string& name) { std::filesystem::remove(name); },
                                         [](const std::string& name) {  // another machine, on a shared disk
                                             std::fstream file(name, std::ios::in | std::ios::out);
                                             file.seekp(offsetof(control_block, boot)) << "elsewhere";
                                         }));

TEST(damaged_files, a_control_file_of_a_newer_copy_or_of_another_file_is_not_believed) {
    scratch_directory directory;
    std::string old = directory.file("old"), other = directory.file("other"), path = directory.file("newer");
    build(old, 60);
    build(other, 60);
    int changed = isopen(other, ISINOUT + ISMANULOCK);
    // Three inserts, as many as the child below tries on its own copy but with other numbers: the
    // two files have a like history and different contents.
    for (int number : {1002, 1004, 1006}) ASSERT_EQ(iswrcurr(changed, make_record(number).data()), 0);
    isclose(changed);
    for (const std::string& brought : {old, other}) {
        const std::string wanted = state_of(brought);
        for (int write = 1; write < 12; write++) {
            copy_files(old, path, {".idx", ".dat"});
            // The third insert is cut short at a varying write, which can leave its change pending
            // in the control file.
            wait_for(start_child([&] {
                int handle = isopen(path, ISINOUT + ISMANULOCK);
                iswrcurr(handle, make_record(1001).data());
                iswrcurr(handle, make_record(1003).data());
                storage_test.die_at = storage_test.steps + write;
                return iswrcurr(handle, make_record(1005).data());
            }));
            // Only index and data are replaced, as when somebody restores a backup; the control
            // file of the dead process stays beside them.
            for (const char* extension : {".idx", ".dat"})
                std::filesystem::copy_file(brought + extension, path + extension,
                                           std::filesystem::copy_options::overwrite_existing);
            // The pending change belongs to files that are gone. Applied to these, it would bring
            // in 1005 or pages that don't fit the rest.
            ASSERT_EQ(state_of(path), wanted) << write;
        }
    }
}
