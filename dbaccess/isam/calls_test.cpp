// What the calls answer, alone and while other processes use the same file.
#include <fcntl.h>
#include <sys/stat.h>

#include <chrono>
#include <thread>

#include "dbaccess/isam/filling.h"
#include "dbaccess/isam/handles.h"
#include "lib/descriptor.h"
#include "lib/scoped_value.h"
#include "tests/support/isam_testing.h"

// A slot in the data file has one byte more, which tells whether its record lives. So a record
// array has 41 bytes, and record number n begins at byte (n - 1) * 41.
constexpr int record_length = 40;
const is_key_desc by_name = {0, 1, {{0, 10, CHARTYPE}}};
const is_key_desc by_group = {ISDUPS, 1, {{10, 4, LONGTYPE}}};

using record = std::array<std::uint8_t, record_length + 1>;

// snprintf ends the ten digits with a zero at byte 10, so the group must be written after it. The
// leading zeros make the characters sort as the numbers do: 0000000009 comes before 0000000010.
static record make_record(int number, int group = 0) {
    record bytes = {};
    std::snprintf(reinterpret_cast<char*>(bytes.data()), 11, "%010d", number);
    stlong(group, &bytes[10]);
    return bytes;
}

namespace {

// Gives each test a new file with records 1 to 20, whose record numbers equal their keys and whose
// groups are the number modulo 4, so five in each. SetUp builds it exclusively, then opens it
// again so that neighbours can come in.
class indexed_file : public testing::Test {
  protected:
    scratch_directory directory;
    std::string path = directory.file("customers");
    int handle = -1;
    record buffer = {};

    void SetUp() override {
        handle = isbuild(path, record_length, &by_name, ISINOUT + ISEXCLLOCK);
        ASSERT_GE(handle, 0) << iserrno;
        ASSERT_EQ(isaddindex(handle, &by_group), 0);
        for (int number = 1; number <= 20; number++)
            ASSERT_EQ(iswrcurr(handle, make_record(number, number % 4).data()), 0);
        reopen();
    }
    void TearDown() override { control_patience = 5; }

    void reopen(int mode = ISINOUT + ISMANULOCK) {
        isclose(handle);
        handle = isopen(path, mode);
        ASSERT_GE(handle, 0) << iserrno;
    }
    // Answers 0 or iserrno. The key goes in through buffer, where the record read replaces it.
    // With ISFIRST or ISPREV the callers pass 0, since the place decides and not the key.
    int read(int number, int how = ISEQUAL) {
        buffer = make_record(number);
        return isread(handle, buffer.data(), how) == 0 ? 0 : iserrno;
    }
};

// Another process that does something with the file, says so, and stays until it is killed.
struct neighbour {
    shared<std::atomic<int>> answer;  // of its call: 0 or iserrno
    pid_t child;

    // Returns when the child's call has answered. The parent waits while answer is -1, and iserrno
    // is cleared first, for a call that succeeds must show 0 and not an older error.
    template <class worker>
    explicit neighbour(worker work) {
        *answer.data = -1;
        child = start_child([&] {
            iserrno = 0;
            // Afterwards the child sleeps in pause, which keeps its handles and locks in being
            // until end kills it.
            work();
            *answer.data = iserrno;
            while (true) pause();
            return 0;
        });
        while (*answer.data == -1) std::this_thread::yield();
    }
    ~neighbour() { end(); }
    // May be called early and then again by the destructor. child becomes 0 so that the second
    // call stops at the check; kill with 0 would strike the whole process group. Waiting makes
    // sure that the process is gone on return.
    void end() {
        if (child <= 0) return;
        kill(child, SIGKILL);
        wait_for(child);
        child = 0;
    }
};

}  // namespace

// The control file vouches for the indexes, so nobody compares them when the file is opened.
TEST_F(indexed_file, a_damaged_one_neither_seems_shorter_nor_leads_in_circles) {
    constexpr std::size_t first_tree = page_size + meta_page::trees + meta_page::tree_size;
    const file_descriptor data(path + ".dat", O_RDWR), index(path + ".idx", O_RDWR);
    std::uint8_t root[4];
    ASSERT_EQ(pread(index.get(), root, 4, first_tree), 4);
    // The tree's entry begins with its root's page number, big-endian. With twenty records the
    // root is taken for a leaf, so its entries can be damaged directly.
    const std::size_t leaf = get_be32(root) * page_size;
    // Each case changes one byte. Byte 9 is the last digit of record 1, which becomes 0000000009;
    // byte 9 * 41 + 8 is the tens digit of record 10, which becomes 0000000000. Byte 40 is the one
    // behind record 1 that tells whether it lives.
    const struct {
        const char* damage;
        const file_descriptor& part;
        std::size_t at;
        char byte;
    } cases[] = {
        {"a higher key in a record", data, 9, '9'},
        {"a lower key in a record", data, 9 * (record_length + 1) + 8, '0'},
        {"a record taken for deleted", data, record_length, 0},
        {"an index without levels", index, first_tree + 7, 0},
        {"fewer entries", index, leaf + node_page::count + 1, 7},
        {"more entries than there are", index, leaf + node_page::count + 1, 99},
        {"an entry out of order", index, leaf + node_page::entries + 9, '9'},
        {"an entry for another record", index, leaf + node_page::entries + 13, 2},
    };
    for (const auto& [damage, part, at, byte] : cases) {
        SCOPED_TRACE(damage);
        char sound;
        ASSERT_EQ(pread(part.get(), &sound, 1, static_cast<off_t>(at)), 1);
        isclose(handle);
        ASSERT_EQ(pwrite(part.get(), &byte, 1, static_cast<off_t>(at)), 1);
        for (const bool may_only_read : {false, true}) {
            const file_descriptor control(path + ".lok", O_RDONLY);
            // Zeroed, the lock covers the whole file, as l_len 0 reaches to its end, and
            // F_OFD_SETLK demands that l_pid be 0. It belongs to the open descriptor, so leaving
            // the loop's body gives it up.
            struct flock all = {};
            all.l_type = F_RDLCK;  // makes the next one a mere reader, too
            ASSERT_EQ(may_only_read ? fcntl(control.get(), F_OFD_SETLK, &all) : 0, 0);
            reopen(ISINPUT + ISMANULOCK);
            int steps = 0;
            // Reads from both ends. More than 21 successful reads mean a circle, and the scan must
            // stop with ISERR_FORMAT, since ISERR_END would pass a shortened file off as whole.
            for (const auto& [end, way] : {std::pair{ISFIRST, ISNEXT}, {ISLAST, ISPREV}}) {
                bool reads = isstart(handle, &by_name, 0, nullptr, end) == 0;
                for (steps = 0; reads; reads = isread(handle, buffer.data(), way) == 0)
                    ASSERT_LE(steps++, 20);
                EXPECT_EQ(iserrno, ISERR_FORMAT) << way;
            }
            buffer = {};  // as programs do that come back to the file
            // Starts anew behind the buffer's key after each record. Record 10 that claims to be 0
            // would send this back to record 1 again and again, so the steps are bounded; which
            // error ends it is left open.
            for (steps = 0; isstart(handle, &by_name, 0, buffer.data(), ISGREAT) == 0 &&
                            isread(handle, buffer.data(), ISNEXT) == 0;)
                ASSERT_LE(steps++, 20);
            isclose(handle);
        }
        ASSERT_EQ(pwrite(part.get(), &sound, 1, static_cast<off_t>(at)), 1);
        reopen();
    }
}

// After running past an end, a step back must give the end's own record, so all 20 are read. From
// record 5, which isn't read again itself, 15 remain upwards (6 to 20) and 4 downwards (4 to 1).
TEST_F(indexed_file, is_sound_for_who_turns_round_at_an_end_or_goes_back_to_a_record) {
    const struct {
        int end, beyond, on, behind_5;
    } cases[] = {{ISFIRST, ISPREV, ISNEXT, 15}, {ISLAST, ISNEXT, ISPREV, 4}};
    for (const auto& [end, beyond, on, behind_5] : cases) {
        ASSERT_EQ(read(0, end), 0);
        EXPECT_EQ(read(0, beyond), ISERR_END);
        for (const int left : {20, behind_5}) {
            int steps = 0;
            while (isread(handle, buffer.data(), on) == 0) steps++;
            EXPECT_EQ(iserrno, ISERR_END);
            EXPECT_EQ(steps, left);
            ASSERT_EQ(isposition(handle, &by_name, 5, buffer.data()), 0);
        }
    }
}

TEST_F(indexed_file, a_long_scan_sees_what_changes_ahead_of_it) {
    for (int number = 21; number <= 700; number++) ASSERT_EQ(iswrcurr(handle, make_record(number).data()), 0);
    const int other = isopen(path, ISINOUT + ISMANULOCK);
    ASSERT_EQ(read(20), 0);
    for (int number = 21; number <= 700; number++) {
        ASSERT_EQ(isread(handle, buffer.data(), ISNEXT), 0);
        ASSERT_EQ(buffer, make_record(number, number == 402 ? 7 : 0));
        // At 400 the other handle changes record 402, two ahead of the scan. A reader that trusted
        // what it had fetched in advance would still show group 0 there instead of 7.
        if (number != 400) continue;
        ASSERT_EQ(isrewrec(other, 402, make_record(402, 7).data()), 0);
    }
    EXPECT_NE(isread(handle, buffer.data(), ISNEXT), 0);
    isclose(other);
}

TEST_F(indexed_file, answers_mistakes_with_their_numbers) {
    // The second part of too_long covers bytes 1 to 40, one past the record's last byte, 39. other
    // lies within the record but has no index.
    is_key_desc too_long = {0, 2, {{0, 40, CHARTYPE}, {1, 40, CHARTYPE}}}, other = {0, 1, {{1, 3, CHARTYPE}}};
    is_file_info info;
    record bytes = make_record(1);
    const struct {
        const char* what;
        std::function<int()> call;
        int error;
    } table[] = {
        {"missing file", [&] { return isopen(directory.file("none"), ISINOUT + ISMANULOCK); }, ENOENT},
        {"no mode", [&] { return isopen(path, ISMANULOCK); }, ISERR_ARGUMENT},
        {"building over a file", [&] { return isbuild(path, 40, &by_name, ISINOUT + ISEXCLLOCK); }, EEXIST},
        {"key behind the record", [&] { return isaddindex(handle, &too_long); }, ISERR_KEY},
        {"unknown key", [&] { return isstart(handle, &other, 0, bytes.data(), ISFIRST); }, ISERR_KEY},
        {"known key", [&] { return isaddindex(handle, &by_group); }, ISERR_KEY_EXISTS},
        {"first key", [&] { return isdelindex(handle, &by_name); }, ISERR_PRIMARY_KEY},
        {"third of two keys",
         [&] {
             is_key_desc key;
             return isindexinfo(handle, &key, 3);
         },
         ISERR_ARGUMENT},
        {"closed handle", [&] { return isindexinfo(handle + 1, &info); }, ISERR_NOT_OPEN},
        {"duplicate", [&] { return iswrcurr(handle, bytes.data()); }, ISERR_DUPLICATE},
        {"duplicate by rewriting", [&] { return isrewrec(handle, 2, bytes.data()); }, ISERR_DUPLICATE},
        {"no such number", [&] { return isdelrec(handle, 21); }, ISERR_NOT_FOUND},
        {"nothing current yet", [&] { return isdelcurr(handle); }, ISERR_NO_CURRENT},
    };
    for (const auto& row : table) {
        EXPECT_EQ(row.call(), -1) << row.what;
        EXPECT_EQ(iserrno, row.error) << row.what;
    }
    // A success clears iserrno, and the 20 records show that the refused calls have left nothing
    // behind.
    EXPECT_EQ(isindexinfo(handle, &info), 0);
    EXPECT_EQ(iserrno, 0);
    EXPECT_EQ(info.records, 20);
    EXPECT_EQ(faults_of(path), "");
}

TEST_F(indexed_file, writes_records_where_other_programs_read_them) {
    int data = open((path + ".dat").c_str(), O_RDONLY), index = open((path + ".idx").c_str(), O_RDONLY);
    record slot;
    // Record 7 lies behind six slots of 41 bytes, at byte 246. It is read with a plain descriptor,
    // past the library.
    ASSERT_EQ(pread(data, slot.data(), slot.size(), 6 * 41), 41);
    EXPECT_EQ(std::memcmp(slot.data(), make_record(7, 3).data(), record_length), 0);
    EXPECT_EQ(slot[record_length], '\n');
    ASSERT_EQ(isdelrec(handle, 7), 0);
    pread(data, slot.data(), slot.size(), 6 * 41);
    EXPECT_NE(slot[record_length], '\n');
    // A deletion doesn't shorten the file: it still has 20 slots, 820 bytes.
    EXPECT_EQ(lseek(data, 0, SEEK_END), 20 * 41);
    std::uint8_t head[16];
    pread(index, head, sizeof head, 0);
    EXPECT_EQ(get_be16(head + 6), 4095);
    EXPECT_EQ(get_be16(head + 13), record_length);
    close(data);
    close(index);
    ASSERT_EQ(iswrcurr(handle, make_record(7, 3).data()), 0);
    EXPECT_EQ(isrecnum, 7) << "the slot is used again";
}

TEST_F(indexed_file, locks_records_between_processes_until_the_holder_dies) {
    neighbour holder([&] {
        int own = isopen(path, ISINOUT + ISMANULOCK);
        buffer = make_record(5);
        isread(own, buffer.data(), ISEQUAL + ISLOCK);
    });
    ASSERT_EQ(*holder.answer.data, 0);
    ASSERT_EQ(read(4), 0);
    record before = buffer;
    // Stepping from 4 to 5 meets the neighbour's lock. A refused read must change neither the
    // buffer nor the place, or a program that tries again would skip record 5.
    EXPECT_EQ(isread(handle, buffer.data(), ISNEXT + ISLOCK), -1);
    EXPECT_EQ(iserrno, ISERR_LOCKED);
    EXPECT_EQ(buffer, before);
    EXPECT_EQ(isread(handle, buffer.data(), ISNEXT), 0);
    EXPECT_EQ(isrecnum, 5) << "the failed read moved the place";
    // Record 5 is current now, and before holds the key of record 4. ISERR_LOCKED rather than
    // ISERR_DUPLICATE shows that the lock is looked at first.
    EXPECT_EQ(isrewcurr(handle, before.data()), -1);
    EXPECT_EQ(iserrno, ISERR_LOCKED);
    EXPECT_EQ(isdelrec(handle, 5), -1);
    EXPECT_EQ(iserrno, ISERR_LOCKED);

    // What other programs do with the files drops no lock and harms nobody.
    close(open((path + ".idx").c_str(), O_RDWR));
    // Closing any descriptor of a file drops the classic fcntl locks that the process has on it.
    // Opening and closing the files here must cost no lock.
    close(open((path + ".lok").c_str(), O_RDWR));
    int index = open((path + ".idx").c_str(), O_RDWR);
    std::array<std::uint8_t, 970> zeros = {};
    // Covers bytes 54 to 1023 of the index file. Locks and records must come through this.
    pwrite(index, zeros.data(), zeros.size(), 54);
    close(index);
    EXPECT_EQ(read(5, ISEQUAL + ISLOCK), ISERR_LOCKED);
    EXPECT_EQ(read(6, ISEQUAL + ISLOCK), 0);
    holder.end();
    EXPECT_EQ(read(5, ISEQUAL + ISLOCK), 0);
    EXPECT_EQ(faults_of(path), "");
}

TEST_F(indexed_file, keeps_freed_values_for_those_who_may_bring_them_back) {
    auto replace = [&](int number, int by) {
        return read(number) == 0 && isrewcurr(handle, make_record(by).data()) == 0 ? 0 : iserrno;
    };
    auto insert = [&](int number) { return iswrcurr(handle, make_record(number).data()) == 0 ? 0 : iserrno; };
    // Frees key 5 by deleting and key 6 by rewriting record 6 as 60, with ISLOCK both times, then
    // takes 6 again. So others find 5 held, 6 a plain duplicate and 30 free. A failing step leaves
    // its number as the answer.
    neighbour deleter([&] {
        int own = isopen(path, ISINOUT + ISMANULOCK);
        if (isread(own, make_record(5).data(), ISEQUAL) == 0 && isdelcurr(own, ISLOCK) == 0 &&
            isrewrec(own, 6, make_record(60).data(), ISLOCK) == 0)
            iswrcurr(own, make_record(6).data());  // it may use them itself
    });
    ASSERT_EQ(*deleter.answer.data, 0);
    EXPECT_EQ(insert(5), ISERR_KEY_LOCKED);
    EXPECT_EQ(replace(7, 5), ISERR_KEY_LOCKED);
    EXPECT_EQ(insert(6), ISERR_DUPLICATE);
    EXPECT_EQ(insert(30), 0) << "others are free";
    deleter.end();
    EXPECT_EQ(insert(5), 0);

    ASSERT_EQ(read(8), 0);
    ASSERT_EQ(isdelcurr(handle, ISLOCK), 0);
    // With false, isrelease leaves the freed key 8 held, as the neighbour finds next. The holder
    // itself can still bring the record back under its old number.
    ASSERT_EQ(isrelease(handle, false), 0);
    auto insert_there = [&] {
        int own = isopen(path, ISINOUT + ISMANULOCK);
        iswrcurr(own, make_record(8).data());
    };
    EXPECT_EQ(*neighbour(insert_there).answer.data, ISERR_KEY_LOCKED);
    EXPECT_EQ(iswrrec(handle, 8, make_record(8).data()), 0);
    EXPECT_EQ(isrecnum, 8);
    ASSERT_EQ(isdelrec(handle, 8), 0);
    ASSERT_EQ(isrelease(handle), 0);
    EXPECT_EQ(*neighbour(insert_there).answer.data, 0);
    EXPECT_EQ(faults_of(path), "");
}

TEST_F(indexed_file, shares_record_locks_among_the_handles_of_a_process) {
    int second = isopen(path, ISINOUT + ISMANULOCK);
    ASSERT_EQ(read(5, ISEQUAL + ISLOCK), 0);
    ASSERT_EQ(isread(second, buffer.data(), ISEQUAL + ISLOCK), 0);
    // Both handles lock record 5 within one process. Giving up the first one's lock must leave the
    // second's in force against others.
    ASSERT_EQ(isrelease(handle), 0);
    auto try_to_lock = [&] {
        int own = isopen(path, ISINOUT + ISMANULOCK);
        buffer = make_record(5);
        isread(own, buffer.data(), ISEQUAL + ISLOCK);
    };
    EXPECT_EQ(*neighbour(try_to_lock).answer.data, ISERR_LOCKED) << "the second handle still holds it";
    ASSERT_EQ(isclose(second), 0);
    EXPECT_EQ(*neighbour(try_to_lock).answer.data, 0);
}

// The clerk to whom it happens may leave her transaction open all day.
TEST_F(indexed_file, keeps_nobody_from_inserting_after_a_full_disk_has_refused_a_record) {
    int number = 100;
    storage_test.disk_full = true;
    while (iswrcurr(handle, make_record(number).data(), ISLOCK + ISROOM) == 0) ++number;
    ASSERT_EQ(iserrno, ISERR_NO_SPACE);
    // Reset before the neighbour starts, which would otherwise begin with the full disk as well.
    storage_test = {};
    auto insert_there = [&] {
        int own = isopen(path, ISINOUT + ISMANULOCK);
        iswrcurr(own, make_record(9999).data(), ISLOCK + ISROOM);
    };
    // handle is still open here, so a claim left over from its refused insert would show as an
    // error.
    EXPECT_EQ(*neighbour(insert_there).answer.data, 0);
}

// As a customer's orders do, of which the latest comes first.
TEST_F(indexed_file, fills_its_pages_also_where_records_come_downwards_into_the_middle) {
    // Inserts 2900 records from 3000 down to 101, then as many from 9000 down to 6101. The latter
    // fall between 3000 and the key inserted just before.
    for (int number = 1; number <= 20; ++number) ASSERT_EQ(isdelrec(handle, number), 0);
    for (const int latest : {3000, 9000})
        for (int number = latest; number > latest - 2900; --number)
            ASSERT_EQ(iswrcurr(handle, make_record(number).data()), 0);
    reopen();
    // Pages that stay half empty after a split under descending keys would swell the index; the
    // bound on its size is there to show it.
    EXPECT_LT(std::filesystem::file_size(path + ".idx"), 100 * page_size);
    EXPECT_EQ(faults_of(path), "");
}

// As a program does that deletes through one object and inserts through another, night after night.
TEST_F(indexed_file, does_not_grow_with_each_transaction_that_replaces_all_records) {
    const int writer = isopen(path, ISINOUT + ISMANULOCK);
    const auto size = std::filesystem::file_size(path + ".dat");
    for (int night = 0; night < 10; night++) {
        for (int number = 1; number <= 20; number++) {
            ASSERT_EQ(read(number, ISEQUAL + ISLOCK), 0);
            ASSERT_EQ(isdelcurr(handle, ISLOCK), 0);
        }
        for (int number = 1; number <= 20; number++)
            ASSERT_EQ(iswrcurr(writer, make_record(number).data()), 0);
        isrelease(handle, true);
    }
    // Room for 40 slots, 1640 bytes. While a night's deletions are held, its 20 new records may
    // need slots of their own, but those set free by isrelease must serve the next night.
    EXPECT_LE(std::filesystem::file_size(path + ".dat"), 2 * size);
    isclose(writer);
}

TEST_F(indexed_file, excludes_other_processes_on_request) {
    {
        neighbour user([&] { isopen(path, ISINPUT + ISMANULOCK); });
        EXPECT_EQ(isopen(path, ISINOUT + ISEXCLLOCK), -1);
        EXPECT_EQ(iserrno, ISERR_LOCKED);
        EXPECT_EQ(isdelindex(handle, &by_group), -1);
        EXPECT_EQ(iserrno, ISERR_LOCKED);
        isclose(handle);
        // Asked twice, since a refused call must leave the files so that the next one is refused
        // in the same way. isbuild has to answer ISERR_LOCKED although the file exists, too.
        for (int repeat = 0; repeat < 2; repeat++) {
            EXPECT_EQ(iserase(path), -1);
            EXPECT_EQ(iserrno, ISERR_LOCKED);
            EXPECT_EQ(isbuild(path, 40, &by_name, ISINOUT + ISEXCLLOCK), -1);
            EXPECT_EQ(iserrno, ISERR_LOCKED);
        }
    }
    handle = isopen(path, ISINOUT + ISEXCLLOCK);
    ASSERT_GE(handle, 0) << "the other process is gone";
    EXPECT_EQ(*neighbour([&] { isopen(path, ISINPUT + ISMANULOCK); }).answer.data, ISERR_LOCKED);
    isclose(handle);
    EXPECT_EQ(*neighbour([&] { isopen(path, ISINOUT + ISMANULOCK); }).answer.data, 0);
    EXPECT_EQ(iserase(path), 0);
    EXPECT_EQ(isopen(path, ISINOUT + ISMANULOCK), -1);
    EXPECT_EQ(iserrno, ENOENT);
}

TEST_F(indexed_file, lets_readers_pass_a_stopped_writer_and_tells_writers) {
    control_patience = 0.1;
    // It stops in the middle of an insert, when part of the pages are written.
    pid_t writer = start_child([&] {
        int own = isopen(path, ISINOUT + ISMANULOCK);
        storage_test.stop_at = storage_test.steps + 7;
        return iswrcurr(own, make_record(100, 2).data());
    });
    int status;
    // WUNTRACED makes waitpid return for a stopped child as well; without it the test would wait
    // here for ever, as the writer doesn't end.
    waitpid(writer, &status, WUNTRACED);
    ASSERT_TRUE(WIFSTOPPED(status));
    EXPECT_EQ(read(100), 0) << "the change is valid already";
    int records = 0;
    for (isstart(handle, &by_group, 0, nullptr, ISFIRST); isread(handle, buffer.data(), ISNEXT) == 0;)
        records++;
    // The 20 and the new one: the second index must show it, too, while the writer stands still.
    EXPECT_EQ(records, 21);
    EXPECT_EQ(iswrcurr(handle, make_record(101).data()), -1);
    EXPECT_EQ(iserrno, ISERR_LOCKED);
    kill(writer, SIGKILL);
    wait_for(writer);
    EXPECT_EQ(iswrcurr(handle, make_record(101).data()), 0);
    EXPECT_EQ(faults_of(path), "");
}

// The first one who waits looks after the owner for all others.
TEST_F(indexed_file, lets_writers_pass_one_that_was_stopped_while_he_waited) {
    control_patience = 60;
    isam_file* file = nullptr;
    ASSERT_EQ(open_file(path, file_use::change, false, file), 0);
    // The test watches this word of the shared control block to know when a child has begun to
    // wait; that's why it opens the file without a handle.
    const std::atomic<std::uint32_t>& next = file->control.block->next;
    // Signal 0 sends nothing, so stop(owner, 0) just waits until the owner has stopped itself at
    // its seventh step.
    const auto stop = [](pid_t child, int signal) {
        kill(child, signal);
        int status;
        waitpid(child, &status, WUNTRACED);
        return WIFSTOPPED(status);
    };
    int number = 100;
    // In the first round the owner goes on and ends its insert, in the second it is killed amid
    // it. The keys run from 101 to 106.
    for (const int end : {SIGCONT, SIGKILL}) {
        const auto insert = [&](int stop_after) {
            // The record is made in the capture, thus in the parent. Were ++number run in the
            // child, the parent's number would stay and the children would insert the same key.
            return start_child([&, record = make_record(++number, 2)] {
                const int own = isopen(path, ISINOUT + ISMANULOCK);
                if (stop_after > 0) storage_test.stop_at = storage_test.steps + stop_after;
                return iswrcurr(own, record.data());
            });
        };
        const pid_t owner = insert(7);
        ASSERT_TRUE(stop(owner, 0));
        // first registers in next and is stopped there; second then queues up, which has_waiters
        // shows. Once the owner goes on or dies, second must get through although the one before
        // it stands still.
        const pid_t first = insert(0);
        while (next == 0) usleep(1000);
        ASSERT_TRUE(stop(first, SIGSTOP));
        const pid_t second = insert(0);
        while ((next & has_waiters) == 0) usleep(1000);
        kill(owner, end);
        EXPECT_EQ(wait_for(second), 0);
        kill(first, SIGCONT);
        EXPECT_EQ(wait_for(first), 0);
        wait_for(owner);
    }
    close_file(*file, false);
    EXPECT_EQ(faults_of(path), "");
}

TEST_F(indexed_file, waits_for_no_owner_who_only_feigns_progress) {
    control_patience = 0.02;
    neighbour busy([&] {
        shared_control& control = find_handle(isopen(path, ISINOUT + ISMANULOCK))->file->control;
        lock_byte(control, control_byte::setup, byte_mode::alone);
        control_own(control);
        // The thread is detached, since a joinable one ends the process when its object dies; it
        // goes on while the child sleeps in pause.
        std::thread([&control] {
            while (true) control_show_progress(control);
        }).detach();
    });
    // Patience must run out however lively the owner seems, and the caller learns from
    // islockholder who it is.
    EXPECT_EQ(iswrcurr(handle, make_record(101).data()), -1);
    EXPECT_EQ(iserrno, ISERR_LOCKED);
    EXPECT_EQ(islockholder, busy.child);
    EXPECT_EQ(*neighbour([&] { isopen(path, ISINOUT + ISMANULOCK); }).answer.data, ISERR_LOCKED);
}

// Who may only read the file can do no more than that.
TEST_F(indexed_file, can_be_read_whatever_a_reader_keeps_locked) {
    control_patience = 60;
    isclose(handle);
    for (const char* extension : {".lok", ".idx"}) {
        const file_descriptor reader(path + extension, O_RDONLY);
        struct flock all = {};
        all.l_type = F_RDLCK;
        ASSERT_EQ(fcntl(reader.get(), F_OFD_SETLK, &all), 0);
        const auto start = std::chrono::steady_clock::now();
        handle = isopen(path, ISINPUT + ISMANULOCK);
        EXPECT_EQ(read(7), 0) << extension;
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30)) << extension;
        all.l_type = F_UNLCK;
        ASSERT_EQ(fcntl(reader.get(), F_OFD_SETLK, &all), 0);
        const int writing = isopen(path, ISINOUT + ISMANULOCK);
        EXPECT_GE(writing, 0) << extension << ' ' << iserrno;
        isclose(writing);
        isclose(handle);
    }
}

TEST_F(indexed_file, can_be_changed_whatever_a_reader_keeps_locked) {
    control_patience = 60;
    const scoped_value<int> patience(gate_patience, 5);
    // A reader's lock on the whole control file bars write locks on it, so writers go by way of
    // the .lok.gate file. The second round also puts text over the boot field, so that the control
    // file doesn't seem to belong to the running system.
    for (const bool was_rebooted : {false, true}) {
        SCOPED_TRACE(was_rebooted);
        isclose(handle);
        if (was_rebooted)
            std::fstream(path + ".lok", std::ios::in | std::ios::out).seekp(offsetof(control_block, boot))
                << "an earlier one";
        const file_descriptor control(path + ".lok", O_RDONLY), index(path + ".idx", O_RDONLY);
        struct flock all = {};
        all.l_type = F_RDLCK;
        for (const file_descriptor* file : {&control, &index})
            ASSERT_EQ(fcntl(file->get(), F_OFD_SETLK, &all), 0);

        handle = isopen(path, ISINOUT + ISMANULOCK);
        ASSERT_GE(handle, 0) << iserrno;
        // The file is kept between the rounds, so the keys must differ: 40, 50 and 60 first, then
        // 41, 51 and 61.
        EXPECT_EQ(iswrcurr(handle, make_record(40 + was_rebooted).data()), 0) << iserrno;
        const auto lock_5 = [&] {
            int own = isopen(path, ISINOUT + ISMANULOCK);
            buffer = make_record(5);
            isread(own, buffer.data(), ISEQUAL + ISLOCK);
        };
        neighbour holder(lock_5);
        ASSERT_EQ(*holder.answer.data, 0);
        EXPECT_EQ(read(5, ISEQUAL + ISLOCK), ISERR_LOCKED);
        holder.end();
        EXPECT_EQ(read(5, ISEQUAL + ISLOCK), 0);
        // Without the gate a newcomer can't find those who came in through it; it must be refused
        // rather than go in beside them.
        std::filesystem::rename(path + ".lok.gate", path + ".lost");  // it looks like a leftover
        EXPECT_EQ(*neighbour([&] { isopen(path, ISINOUT + ISMANULOCK); }).answer.data, ISERR_LOCKED);
        std::filesystem::rename(path + ".lost", path + ".lok.gate");
        wait_for(start_child([&] {  // dies as the owner, in the middle of a change
            int own = isopen(path, ISINOUT + ISMANULOCK);
            storage_test.die_at = storage_test.steps + 7;
            return iswrcurr(own, make_record(50 + was_rebooted).data());
        }));
        // The child broke off its insert as the owner, yet the next change through handle must go
        // through.
        EXPECT_EQ(iswrcurr(handle, make_record(60 + was_rebooted).data()), 0) << iserrno;
        control_patience = 0.05;
        EXPECT_EQ(isopen(path, ISINOUT + ISEXCLLOCK), -1);
        control_patience = 60;

        all.l_type = F_UNLCK;
        ASSERT_EQ(fcntl(control.get(), F_OFD_SETLK, &all), 0);
        // The control file can be locked again, so newcomer takes the usual way, yet must see the
        // lock on record 5 that handle took by the other.
        neighbour newcomer(lock_5);
        EXPECT_EQ(*newcomer.answer.data, ISERR_LOCKED) << "who sees those that came in otherwise";
        newcomer.end();
        ASSERT_EQ(fcntl(index.get(), F_OFD_SETLK, &all), 0);
        isclose(handle);
        EXPECT_EQ(faults_of(path), "");
        EXPECT_FALSE(std::filesystem::exists(path + ".lok.gate"));
        handle = isopen(path, ISINOUT + ISMANULOCK);
    }
    isclose(handle);
    std::ofstream(path + ".lok.gate");  // of a killed process
    EXPECT_EQ(isrename(path, path + "2", false), 0);
    EXPECT_FALSE(std::filesystem::exists(path + ".lok.gate"));
}

TEST_F(indexed_file, needs_no_old_control_file_to_be_changed_beside_a_reader_who_keeps_it_locked) {
    control_patience = 60;
    const scoped_value<int> patience(gate_patience, 5);
    // First there is no control file at all, then an empty one.
    for (const bool is_just_made : {false, true}) {
        SCOPED_TRACE(is_just_made);
        isclose(handle);
        const auto lose_control = [&] { std::filesystem::remove(path + ".lok"); };
        lose_control();
        if (is_just_made) std::ofstream(path + ".lok");
        const file_descriptor control(path + ".lok", O_RDONLY), index(path + ".idx", O_RDONLY);
        struct flock all = {};
        all.l_type = F_RDLCK;
        // Not asserted, since in the first round the open has failed and there is nothing to lock.
        fcntl(control.get(), F_OFD_SETLK, &all);
        ASSERT_EQ(fcntl(index.get(), F_OFD_SETLK, &all), 0);

        handle = isopen(path, ISINOUT + ISMANULOCK);
        ASSERT_GE(handle, 0) << iserrno;
        EXPECT_EQ(iswrcurr(handle, make_record(40 + is_just_made).data()), 0) << iserrno;
        // Newcomers must not take the missing file for a sign that nobody is there; when handle
        // has closed, they may come in.
        lose_control();  // it looks like a leftover
        EXPECT_EQ(*neighbour([&] { isopen(path, ISINOUT + ISMANULOCK); }).answer.data, ISERR_LOCKED);
        isclose(handle);
        EXPECT_EQ(*neighbour([&] { isopen(path, ISINOUT + ISMANULOCK); }).answer.data, 0);
        EXPECT_EQ(faults_of(path), "");
    }
}

TEST_F(indexed_file, is_changed_by_nobody_while_somebody_checks_it) {
    isclose(handle);
    isam_file* checked = nullptr;
    ASSERT_EQ(open_file(path, file_use::check, false, checked), 0);
    // Opening for a check shuts writers out, so that the comparison sees one state, but lets
    // readers in.
    EXPECT_EQ(*neighbour([&] { isopen(path, ISINOUT + ISMANULOCK); }).answer.data, ISERR_LOCKED);
    EXPECT_EQ(*neighbour([&] { isopen(path, ISINPUT + ISMANULOCK); }).answer.data, 0);
    close_file(*checked, false);
    reopen();
}

TEST_F(indexed_file, uses_the_room_of_deleted_records_again) {
    std::uintmax_t sizes[2] = {};
    for (int turn = 0; turn < 10; turn++) {
        std::mt19937 random(static_cast<std::uint32_t>(turn));
        std::vector<int> numbers;
        for (int number = 100; number < 3100; number++) numbers.push_back(number);
        std::shuffle(numbers.begin(), numbers.end(), random);
        for (int number : numbers) ASSERT_EQ(iswrcurr(handle, make_record(number, number % 3).data()), 0);
        std::shuffle(numbers.begin(), numbers.end(), random);
        for (int number : numbers) {
            ASSERT_EQ(read(number), 0);
            ASSERT_EQ(isdelcurr(handle), 0);
        }
        std::uintmax_t size =
            std::filesystem::file_size(path + ".dat") + std::filesystem::file_size(path + ".idx");
        // The first two turns may still grow the files. From the third on the size must equal the
        // second's to the byte, although the order of inserting and deleting differs.
        if (turn < 2)
            sizes[turn] = size;
        else
            EXPECT_EQ(size, sizes[1]) << "turn " << turn;
    }
    EXPECT_EQ(faults_of(path), "");
}

TEST_F(indexed_file, is_lost_to_a_child_process_but_not_to_its_parent) {
    ASSERT_EQ(read(5, ISEQUAL + ISLOCK), 0);
    // The child inherits handle but may not use it, and the lock on record 5 counts as another's
    // there. Its attempts must cost the parent neither the lock nor its place.
    int status = wait_for(start_child([&] {
        bool lost = isread(handle, buffer.data(), ISNEXT) == -1 && iserrno == ISERR_NOT_OPEN;
        int own = isopen(path, ISINOUT + ISMANULOCK);
        bool locked = isdelrec(own, 5) == -1 && iserrno == ISERR_LOCKED;
        return lost && locked ? 0 : 1;
    }));
    EXPECT_EQ(status, 0);
    EXPECT_EQ(isdelcurr(handle), 0);
}

TEST_F(indexed_file, gives_descriptors_back_and_goes_on) {
    ASSERT_EQ(read(5), 0);
    // Gives up open descriptors for the time being; the next calls must still find the place
    // behind record 5 and be able to write.
    EXPECT_GT(vclose(), 0);
    EXPECT_EQ(isread(handle, buffer.data(), ISNEXT), 0);
    EXPECT_EQ(iswrcurr(handle, make_record(50).data()), 0);
    EXPECT_EQ(faults_of(path), "");
}

TEST_F(indexed_file, gives_its_control_file_the_rights_of_the_index_file) {
    auto rights = [&](const char* extension) {
        struct stat status;
        return stat((path + extension).c_str(), &status) == 0 ? status.st_mode & 0777 : 0;
    };
    isclose(handle);
    const file_descriptor kept(path + ".lok", O_RDWR);  // by somebody who could open it until now
    chmod((path + ".idx").c_str(), 0600);
    handle = isopen(path, ISINOUT + ISMANULOCK);
    EXPECT_EQ(rights(".lok"), 0600U) << "it would show records to all";
    // Narrower rights don't reach a descriptor that is open already, such as kept. So the control
    // file must be replaced and not just changed, which the differing identities show.
    EXPECT_NE(file_identity(kept.get()), file_identity(file_descriptor(path + ".lok", O_RDONLY).get()));
    isclose(handle);
    chmod((path + ".idx").c_str(), 0660);
    std::filesystem::remove(path + ".lok");
    // With this mask a new file would get 0600 at most, so 0660 shows that the rights are set
    // explicitly. The mask holds for the whole process and is put back at once.
    mode_t old = umask(077);
    handle = isopen(path, ISINOUT + ISMANULOCK);
    umask(old);
    EXPECT_EQ(rights(".lok"), 0660U) << "it would shut the group out";
    isclose(handle);
    chmod((path + ".dat").c_str(), 0640);
    ASSERT_EQ(iscreate(path, record_length, {&by_name, 1}, {.replaces = true}), 0);
    EXPECT_EQ(rights(".idx"), 0660U) << "an emptied file is as open as before";
    EXPECT_EQ(rights(".dat"), 0640U);
    ASSERT_EQ(iscreate(path, record_length, {&by_name, 1}, {.replaces = true, .is_private = true}), 0);
    EXPECT_EQ(rights(".idx") | rights(".dat"), 0600U) << "a colleague may have put the old one there";
}

TEST_F(indexed_file, lets_others_in_when_its_rights_become_narrower_while_it_is_used) {
    for (const char* ending : {".idx", ".dat"}) chmod((path + ending).c_str(), 0600);
    EXPECT_EQ(wait_for(start_child([&] { return isopen(path, ISINOUT + ISMANULOCK) >= 0 ? 0 : iserrno; })),
              0);
}

TEST_F(indexed_file, can_be_read_without_the_right_to_write) {
    if (geteuid() != 0) GTEST_SKIP() << "needs to change the user";
    isclose(handle);
    chmod(directory.path.c_str(), 0755);
    for (const char* extension : {".idx", ".dat", ".lok"}) chmod((path + extension).c_str(), 0644);
    for (bool with_control : {true, false}) {
        if (!with_control) std::filesystem::remove(path + ".lok");
        int status = wait_for(start_child([&] {
            // seteuid rather than setuid, since the child has to become root again for the insert
            // below. Exit codes 1 to 4 tell which step failed.
            if (seteuid(65534) != 0) return 1;
            int own = isopen(path, ISINPUT + ISMANULOCK), records = 0;
            while (records < 5 && isread(own, buffer.data(), ISNEXT) == 0) records++;
            if (seteuid(0) != 0) return 1;
            wait_for(start_child([&] {  // which moves the others in their page
                // Inserts 0 in the first round and -1 in the second. Both sort before 0000000001,
                // as -000000001 begins with a minus sign, so the reader has passed their spot
                // already.
                return iswrcurr(isopen(path, ISINOUT + ISMANULOCK), make_record(with_control - 1).data());
            }));
            if (seteuid(65534) != 0) return 1;
            while (isread(own, buffer.data(), ISNEXT) == 0) records++;
            // The new record isn't seen: the first round reads 5 and 15. The second finds the 0 of
            // the first already there and reads 5 and 16.
            if (iserrno != ISERR_END || records != (with_control ? 20 : 21)) return 2;
            if (isread(own, buffer.data(), ISFIRST + ISLOCK) != -1 || iserrno != EACCES) return 3;
            return isopen(path, ISINOUT + ISMANULOCK) == -1 && iserrno == EACCES ? 0 : 4;
        }));
        EXPECT_EQ(WEXITSTATUS(status), 0) << with_control;
    }
}

// He can have come before its control file, or keep one that was deleted.
TEST_F(indexed_file, is_read_to_its_end_by_who_sees_no_changes) {
    if (geteuid() != 0) GTEST_SKIP() << "needs to change the user";
    chmod(directory.path.c_str(), 0755);
    for (const bool has_control : {false, true}) {
        isclose(handle);
        for (const char* extension : {".idx", ".dat", ".lok"}) chmod((path + extension).c_str(), 0644);
        if (!has_control) std::filesystem::remove(path + ".lok");
        // Makes the processes take turns: 1 says that the reader has read five records, 2 that the
        // file has been changed and it may go on.
        const shared<std::atomic<int>> step;
        const pid_t child = start_child([&] {
            if (seteuid(65534) != 0) return *step.data = 1;  // which the parent waits for
            const int own = isopen(path, ISINPUT + ISMANULOCK);
            int records = 0;
            const auto count = [&] { return isread(own, buffer.data(), ISNEXT) == 0 && ++records > 0; };
            while (records < 5 && count()) continue;
            for (*step.data = 1; *step.data == 1;) std::this_thread::yield();
            while (count()) continue;
            return iserrno == ISERR_END ? records : iserrno;
        });
        while (*step.data == 0) std::this_thread::yield();
        std::filesystem::remove(path + ".lok");
        handle = isopen(path, ISINOUT + ISMANULOCK);
        // The first round inserts 0, before the reader's place, so it reads the old 20. The second
        // deletes it again after the reader has read 0 to 4, and with 5 to 20 that makes 21.
        EXPECT_EQ(has_control ? read(0) + isdelcurr(handle) : iswrcurr(handle, make_record(0).data()), 0);
        *step.data = 2;
        EXPECT_EQ(WEXITSTATUS(wait_for(child)), has_control ? 21 : 20);
    }
}
