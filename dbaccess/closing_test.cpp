/*
 * Tries out the closing of files where it could do harm: when descriptors run out, inside
 * transactions and at the end of a run. The tests fill small customer files and then look at what
 * is still open, locked, readable or logged. Shortage is made real by `few_descriptors`, which
 * stands in an inner block: results are noted inside, and files are looked at again once the
 * descriptors are back. Where a second user of a file matters, another process plays that part and
 * takes turns with the test.
 */
#include "dbaccess/drivers/cisam_node.h"
#include "tests/support/log_model.h"
#include "tests/support/test_program.h"

namespace {

class closing : public record_layer {};

// Takes all descriptors but some.
struct few_descriptors {
    std::vector<int> taken;

    explicit few_descriptors(int left) {
        // Copies descriptor 0 until the system refuses, so that one must be open. Then as many as
        // asked for are given back, which can't be more than were taken.
        for (int fd = dup(0); fd >= 0; fd = dup(0)) taken.push_back(fd);
        for (; left > 0; --left, taken.pop_back()) close(taken.back());
    }
    ~few_descriptors() {
        for (const int fd : taken) close(fd);
    }
    // A copy would close the same numbers a second time, and by then they may belong to other
    // files.
    few_descriptors(const few_descriptors&) = delete;
    few_descriptors& operator=(const few_descriptors&) = delete;
};

}  // namespace

TEST_F(closing, the_file_used_longest_ago_gives_its_descriptor) {
    test_program program({"a", "b", "c", "d"});
    for (auto& object : program.objects) {
        create(object);
        fill(object, {"0001", "0002"});
        // Each read gives a newer stamp. With the later reads of a and b the order from old to new
        // is c, d, a, b.
        ASSERT_EQ(read_customer(object, "0001"), 0);
    }
    object_info &a = program.objects[0], &b = program.objects[1], &c = program.objects[2],
                &d = program.objects[3];
    ASSERT_EQ(read_customer(a, "0001", get_lock), 0);  // a lock would be lost
    ASSERT_EQ(read_customer(b, "0001"), 0);
    c.o_flags |= ob_in_trans;  // its changes must stay undoable
    bool scroll_closed = false;
    // Its stamp is newer than that of any file, and still it has to go first. Its `close` empties
    // the list it is on, as a real one may.
    spare_file scroll{spare_file::scroll, b.stamp + 1, false, [&] {
                          scroll_closed = true;
                          program.spare_files.clear();
                      }};
    program.spare_files = {&scroll};

    const auto open_files = [&] {
        std::string names;
        for (auto& object : program.objects) names += object.o_fd >= 0 ? object.layout.file : "";
        return names;
    };
    EXPECT_TRUE(close_one(0, false));  // indexed files are spared while there is something else
    EXPECT_TRUE(scroll_closed);
    EXPECT_EQ(open_files(), "abcd");
    // Now indexed files count too. The lock keeps a and the transaction keeps c, so d is the
    // oldest that may go.
    EXPECT_TRUE(close_one(0, true));
    EXPECT_EQ(open_files(), "abc");
    // Indexed files are not asked for, but nothing else is left, so b goes.
    EXPECT_TRUE(close_one(0, false));
    EXPECT_EQ(open_files(), "ac");
    // Only a and c are still open, and both are held.
    EXPECT_FALSE(close_one(0, true));
    // Success without closing: inside a transaction the file keeps its main descriptor.
    EXPECT_EQ(close_file(c, false), 0);
    EXPECT_EQ(open_files(), "ac");

    // d lost its descriptor after 0001 was read. It opens again by itself and goes on from there.
    ASSERT_EQ(nextprev(d, get_next), 0);
    EXPECT_EQ(id_of(d), "0002");
}

// Two descriptors are left for the indexes and records of four files.
TEST_F(closing, changes_and_their_undoing_get_the_descriptors_of_other_files) {
    test_program program({"a", "b", "c", "d"});
    for (auto& object : program.objects) {
        create(object);
        fill(object, {"0001", "0002"});
    }
    ASSERT_EQ(begin_trans(), 0);
    // Gives back handles that are open but not in use, so that the shortage below is a real one.
    vclose();
    int failures = 0;
    {
        const few_descriptors scarce(2);
        for (auto& object : program.objects) {
            // Failures are only counted while descriptors are short, and checked afterwards.
            failures += read_customer(object, "0001", get_lock) != 0;
            failures += delete_rec(object) != 0;
            set_customer(object, "0003");
            failures += insert(object, 0) != 0;
        }
        // The undoing has to manage with the same two descriptors as the changes.
        failures += rollback_trans() != 0;
    }
    EXPECT_EQ(failures, 0);
    // 0001 was deleted and must be back; 0003 was added and must be gone.
    for (auto& object : program.objects) {
        EXPECT_EQ(read_customer(object, "0001"), 0);
        EXPECT_EQ(read_customer(object, "0003"), -1);
    }
}

// Who may write the control file must be found out before.
TEST_F(closing, a_log_that_the_control_file_names_gets_the_descriptors_of_files) {
    test_program program({"a", "b", "c", "d"});
    for (auto& object : program.objects) {
        create(object);
        fill(object, {"0001"});
    }
    std::ofstream{"log"};
    std::ofstream(".zor_db") << "logfile=log\nlogging=yes\n";
    ASSERT_EQ(zor_db(), 0);
    int failures = 0;
    {
        // The log is not open yet, so its descriptor can only come from one of the four files.
        const few_descriptors none(0);
        for (auto& object : program.objects) {
            set_customer(object, "0002");
            failures += insert(object, 0) != 0;
        }
    }
    EXPECT_EQ(failures, 0);
    EXPECT_EQ(settle_log("log"), 0);
    // One pair for each of the four files: it is entered in the log with its first change, though
    // it was opened before logging began.
    EXPECT_EQ(record_types("log"), "FO IN FO IN FO IN FO IN ");
}

TEST_F(closing, a_locked_folder_keeps_its_files_though_no_descriptor_is_left_to_read_about_the_lock) {
    std::filesystem::create_directory("data");
    test_program program({"data/cust"});
    object_info& customers = program.objects[0];
    create(customers);
    // Closed beforehand, so that the removal has no descriptor of this file to give up for reading
    // the control file.
    close_file(customers, false);
    std::ofstream("data/.zor_db") << "locked=Recovery";
    int result;
    {
        const few_descriptors none(0);
        result = remove_file(customers);
    }
    // Not being able to read about the lock counts as a refusal, not as the absence of a lock.
    EXPECT_EQ(result, -1);
    EXPECT_EQ(iserrno, EMFILE);
    EXPECT_TRUE(std::filesystem::exists("data/cust.dat"));
}

TEST_F(closing, a_file_that_has_grown_gets_a_descriptor_to_be_read_on) {
    // Adds records with numbers from `first` on, through a program of its own, so that the objects
    // of the test know nothing of them.
    const auto work = [](int first, int records) {
        test_program program({"a"});
        for (int id = first; id < first + records; ++id) {
            set_customer(program.objects[0], std::to_string(id));
            EXPECT_EQ(insert(program.objects[0], 0), 0);
        }
    };
    other_process other([&](other_process& self) {
        work(2000, 1000);
        self.turn();
    });
    test_program program({"a", "b", "c"});
    for (auto& object : program.objects) create(object);
    work(1000, 1);
    object_info& customers = program.objects[0];
    // Stands on 1000, the only record so far. The other process then adds 2000 to 2999 while this
    // one has no descriptor free.
    ASSERT_EQ(readkey(customers, get_first), 0);
    vclose();
    int records = 0;
    {
        const few_descriptors none(0);
        other.turn();
        while (nextprev(customers, get_next) == 0) ++records;
    }
    EXPECT_EQ(records, 1000);
    // The loop must have ended at the end of the file. A lack of descriptors would stop it as
    // well, but with another error.
    EXPECT_EQ(iserrno, ISERR_END);
}

TEST_F(closing, a_file_left_inside_a_transaction_keeps_its_locks_and_few_handles) {
    other_process other([](other_process&) {
        test_program program({"cust"});
        // Makes a locked record fail at once; waiting would hold up the test, which keeps its
        // locks until this process is done.
        program.lock_wait = lock_wait_never;
        // One record from the first round and one from the last, so locks must outlive every
        // closing in between.
        for (const char* id : {"0002", "0005"}) {
            EXPECT_EQ(read_customer(program.objects[0], id, get_lock), -1);
            EXPECT_EQ(iserrno, ISERR_LOCKED);
        }
    });
    test_program program({"cust", "cust"});
    object_info &customers = program.objects[0], &twin = program.objects[1];
    create(customers);
    fill(customers, {"0001"});
    ASSERT_EQ(begin_trans(), 0);
    for (const char* id : {"0002", "0003", "0004", "0005"}) {
        fill(customers, {id});
        // 0002 becomes 1002, so the two objects add different records to the same file.
        fill(twin, {std::string(id).replace(0, 1, "1").c_str()});
        close_all_prg(program, false);
        // It belongs to the transaction again with its next change only.
        ASSERT_EQ(open_file_ex(customers, "cust", 0), 0);
        EXPECT_EQ(read_customer(customers, "0001", get_lock), 0);
        EXPECT_EQ(read_customer(customers, "0001"), 0);
    }
    // Two objects have left the file four times each, yet the handles kept for the transaction
    // must not grow with that.
    EXPECT_LE(cisam_nodes.size(), 3);
    // Has to come before the rollback, which gives up the locks that the other process tests.
    other.finish();
    ASSERT_EQ(rollback_trans(), 0);
    EXPECT_EQ(readkey(twin, get_first), 0);
    EXPECT_EQ(id_of(twin), "0001");
    // Of nine records only 0001 was there before the transaction, so nothing may follow it.
    EXPECT_EQ(nextprev(twin, get_next), -1);
}

TEST_F(closing, leaves_no_record_in_memory_locked) {
    test_program program({"list"});
    object_info& list = program.objects[0];
    ASSERT_EQ(open_file_ex(list, std::nullopt, open_create | open_temporary), 0);
    fill(list, {"0001"});
    ASSERT_EQ(read_customer(list, "0001", get_lock), 0);
    EXPECT_NE(list.lock_state, 0);
    close_all_prg(program, false);
    // The object stays open, as it lives in memory, so the lock has to be dropped without a close.
    EXPECT_EQ(list.lock_state, 0);
}

TEST_F(closing, a_file_that_the_transaction_has_made_and_left_gives_its_descriptors) {
    test_program program({"old", "made"});
    object_info &old = program.objects[0], &made = program.objects[1];
    create(old);
    fill(old, {"0001"});
    ASSERT_EQ(begin_trans(), 0);
    fill(old, {"0002"});
    // The object moves on to another file while its change to "old" can still be taken back.
    ASSERT_EQ(open_file_ex(old, "other", open_create), 0);
    for (const char* name : {"a", "b"}) {
        ASSERT_EQ(open_file_ex(made, name, open_create), 0);
        fill(made, {"0001"});
    }
    // Goes on until nothing more can be closed, which includes what the transaction kept of "a".
    while (close_one(0, true)) {
    }
    EXPECT_EQ(rollback_trans(), -1);  // it can't take back the record there
    EXPECT_EQ(iserrno, EMFILE);
    EXPECT_TRUE(tr_half_undone);
    // "old" has lost its 0002 again and "b", still in use, its only record. "a" was made and left,
    // its descriptors are gone, and so its record stays.
    const std::pair<const char*, int> records[] = {{"old", 1}, {"a", 1}, {"b", 0}};
    for (const auto& [name, count] : records) {
        ASSERT_EQ(open_file_ex(made, name, 0), 0);
        int found = 0;
        while (nextprev(made, get_next) == 0) ++found;
        EXPECT_EQ(found, count) << name;
    }
}

TEST_F(closing, a_roll_back_that_gets_no_descriptor_is_no_success) {
    use_log("log");
    test_program program({"cust"});
    create(program.objects[0]);
    fill(program.objects[0], {"0001"});
    ASSERT_EQ(begin_trans(), 0);
    fill(program.objects[0], {"0002"});
    // Without this a handle still open could let the rollback succeed.
    vclose();
    int result, error;
    {
        const few_descriptors none(0);
        result = rollback_trans();
        // Noted at once, before a later call can set another error.
        error = iserrno;
    }
    EXPECT_EQ(result, -1);
    EXPECT_EQ(error, EMFILE);
    EXPECT_TRUE(tr_half_undone);
    EXPECT_FALSE(record_types("log").ends_with("RW ")) << "recovery would leave it half undone";
}

TEST_F(closing, the_end_of_a_run_undoes_an_open_transaction) {
    test_program program({"cust"});
    object_info& customers = program.objects[0];
    create(customers);
    fill(customers, {"0001"});
    ASSERT_EQ(begin_trans(), 0);
    fill(customers, {"0002"});
    // The rollback and the closing come first and the error last, so the checks below find the
    // work done although the call did not return.
    EXPECT_THROW(close_all(true), program_ended);
    EXPECT_LT(customers.o_fd, 0);
    // The file was closed by the call, so this read opens it again and sees what is on disk.
    EXPECT_EQ(read_customer(customers, "0001"), 0);
    EXPECT_EQ(read_customer(customers, "0002"), -1);
}
