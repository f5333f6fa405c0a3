/*
 * Checks inserts, updates and deletes against what others do to the same file meanwhile. The
 * others are a second test_program, a second object of one program, another process that takes
 * turns with the test, or a lock put directly on cust.lok. Most tests create and fill cust, let
 * the other side act, and then look at the result, iserrno and what a new read finds. The order
 * matters: a read made before the other's change gives a program the old copy that its update is
 * compared with.
 */
#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "dbaccess/isam/control.h"
#include "lib/descriptor.h"
#include "lib/lock_wait.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "tests/support/test_program.h"

namespace {

class writing : public record_layer {};

}  // namespace

// Two programs read a record without lock and change it one after the other.
TEST_F(writing, changes_of_two_programs_are_merged_field_by_field) {
    struct change_case {
        const char* first_name;
        double first_amount;
        const char* second_name;
        double second_amount;
        std::uint32_t options;
        int error;
        const char* name;
        double amount;
    };
    // Each case starts from old, 1, which both have read. In the first, the second program leaves
    // the name as it read it, so new stays and its amount 2 is written. In the second, it wants
    // other where old has become new: 10011, and nothing is written. In the third, its value is in
    // the file already, which passes without update_strict.
    const change_case cases[] = {
        {"new", 1, "old", 2, 0, 0, "new", 2},        // different fields
        {"new", 1, "other", 1, 0, 10011, "new", 1},  // one field, different values
        {"new", 1, "new", 1, 0, 0, "new", 1},        // the same change
        {"new", 1, "new", 1, update_strict, 10011, "new", 1},
    };
    test_program one({"cust"}), two({"cust"});
    object_info &first = one.objects[0], &second = two.objects[0];
    create(first);
    set_customer(first, "0001");
    ASSERT_EQ(insert(first, 0), 0);
    for (const auto& change : cases) {
        SCOPED_TRACE(&change - cases);
        ASSERT_EQ(read_customer(first, "0001"), 0);
        set_customer(first, "0001", "old", 1);
        ASSERT_EQ(update(first, 0), 0);

        ASSERT_EQ(read_customer(first, "0001"), 0);
        // The second program has to read before the first one updates: this copy is the old side
        // of its comparison.
        ASSERT_EQ(read_customer(second, "0001"), 0);
        set_customer(first, "0001", change.first_name, change.first_amount);
        ASSERT_EQ(update(first, 0), 0);
        set_customer(second, "0001", change.second_name, change.second_amount);
        EXPECT_EQ(update(second, change.options), change.error ? -1 : 0);
        if (change.error) {
            EXPECT_EQ(iserrno, change.error);
        }
        EXPECT_EQ(second.lock_state & lock_record, 0);

        ASSERT_EQ(read_customer(first, "0001"), 0);
        EXPECT_EQ(name_of(first), change.name);
        EXPECT_EQ(amount_of(first), change.amount);
    }
}

// What others have changed since then survives the second update, the second try and a closed file.
TEST_F(writing, an_update_is_compared_with_what_its_program_knows) {
    test_program one({"cust"}), two({"cust"});
    object_info &first = one.objects[0], &second = two.objects[0];
    create(first);
    fill(first, {"0001", "0002"});
    const auto change_elsewhere = [&](const char* name, double amount) {
        ASSERT_EQ(read_customer(second, "0001"), 0);
        set_customer(second, "0001", name, amount);
        ASSERT_EQ(update(second, 0), 0);
    };
    const auto expect_record = [&](const char* name, double amount) {
        ASSERT_EQ(read_customer(second, "0001"), 0);
        EXPECT_EQ(name_of(second), name);
        EXPECT_EQ(amount_of(second), amount);
    };
    // The first program reads just this once; from here on its updates are compared with what it
    // read or last wrote itself.
    ASSERT_EQ(read_customer(first, "0001"), 0);
    change_elsewhere("theirs", 0);
    for (const int amount : {1, 2}) {
        // The second update comes with the file closed. The program knows amount 1 from its first
        // update, finds 1 in the file and writes 2; the name, which it has not changed, stays
        // theirs.
        if (amount == 2) close_one(0, true);
        set_amount(first, amount);
        ASSERT_EQ(update(first, 0), 0) << err_desc(-1);
        expect_record("theirs", amount);
    }
    change_elsewhere("again", 3);
    set_amount(first, 4);
    // The program knows 2, the file has 3 and it wants 4. A refusal must leave the known copy as
    // it was, or the next try would pass and overwrite the 3.
    for (const std::uint32_t options : {std::uint32_t{0}, std::uint32_t{get_lock}, std::uint32_t{0}}) {
        EXPECT_EQ(update(first, options), -1);
        EXPECT_EQ(iserrno, 10011);
    }
    expect_record("again", 3);

    // The record is gone, and another one has its number.
    ASSERT_EQ(delete_rec(second), 0);
    fill(second, {"0007"});
    set_text(first, name_field, "again");
    for (const int result : {update(first, 0), delete_rec(first)}) {
        EXPECT_EQ(result, -1);
        EXPECT_EQ(iserrno, 10011);
    }
    ASSERT_EQ(read_customer(second, "0007"), 0);
    EXPECT_EQ(name_of(second), "N0007");
}

// A lock keeps others away, but not a second object of the same program.
TEST_F(writing, a_program_doesnt_undo_its_own_changes_of_a_locked_record) {
    test_program program({"cust", "cust"});
    object_info &first = program.objects[0], &second = program.objects[1];
    create(first);
    fill(first, {"0001"});
    // Both objects get the lock, as they belong to one program. The first reads before the second
    // writes, so its copy is out of date in spite of the lock.
    const auto change_meanwhile = [&](double amount) {
        ASSERT_EQ(read_customer(first, "0001", get_lock), 0);
        ASSERT_EQ(read_customer(second, "0001", get_lock), 0);
        set_amount(second, amount);
        ASSERT_EQ(update(second, 0), 0);
    };
    change_meanwhile(5);
    set_text(first, name_field, "new");
    ASSERT_EQ(update(first, update_strict), 0);
    ASSERT_EQ(read_customer(second, "0001"), 0);
    EXPECT_EQ(name_of(second), "new");
    EXPECT_EQ(amount_of(second), 5);

    change_meanwhile(6);
    set_amount(first, 7);
    // The first object has read 5, finds 6 and wants 7. Between two programs this is refused; here
    // update_own makes merge_element take the 7 before it looks at update_strict.
    ASSERT_EQ(update(first, update_strict), 0);
    ASSERT_EQ(read_customer(second, "0001"), 0);
    EXPECT_EQ(amount_of(second), 7) << "the last one counts";

    change_meanwhile(8);
    EXPECT_EQ(delete_rec(first), 0);
    EXPECT_EQ(read_customer(second, "0001"), -1);
}

TEST_F(writing, a_locked_record_is_waited_for_or_refused) {
    other_process other([](other_process& self) {
        test_program program({"cust"});
        object_info& customers = program.objects[0];
        EXPECT_EQ(read_customer(customers, "0001", get_lock), 0);
        self.turn();
        usleep(200'000);  // the test waits for the lock meanwhile
        unlock(customers);
        self.wait_turn();
    });
    test_program program({"cust"});
    object_info& customers = program.objects[0];
    create(customers);
    fill(customers, {"0001", "0002", "0003"});
    // When this returns, the other process holds the lock on 0001, and keeps it until it gets the
    // next turn.
    other.turn();

    program.lock_wait = 1;
    EXPECT_EQ(read_customer(customers, "0001", get_lock), -1);
    EXPECT_EQ(iserrno, ISERR_LOCKED);
    EXPECT_EQ(read_customer(customers, "0001"), 0);
    EXPECT_EQ(update(customers, 0), -1);
    EXPECT_EQ(iserrno, ISERR_LOCKED);
    // This puts the file before 0001, so that the next record is the locked one.
    set_text(customers, id_field, "0001");
    ASSERT_EQ(pos_file(customers, 0), 0);

    // The wait has to outlast the 200 milliseconds that the other process sleeps before it
    // unlocks. give_turn doesn't wait for an answer, so both run on.
    program.lock_wait = 2;
    other.give_turn();
    ASSERT_EQ(nextprev(customers, get_next | get_lock),
              0);  // the locked record itself, not the one behind it
    EXPECT_EQ(id_of(customers), "0001");
}

TEST_F(writing, a_file_that_others_use_is_not_left_for_a_new_one) {
    other_process other([](other_process& self) {
        test_program program({"cust"});
        EXPECT_EQ(read_customer(program.objects[0], "0001"), 0);
        self.turn();
    });
    test_program program({"cust", "cust"});
    program.lock_wait = 1;
    object_info& customers = program.objects[0];
    create(customers);
    fill(customers, {"0001"});
    other.turn();
    for (object_info& replaced : program.objects)
        for (const bool removed : {false, true}) {
            SCOPED_TRACE(removed);
            ASSERT_EQ(begin_trans(), 0);
            ASSERT_EQ(read_customer(customers, "0001", get_lock), 0);
            set_amount(customers, 7);
            ASSERT_EQ(update(customers, 0), 0);
            // Both ways are refused while the other process has the file open. The rollback then
            // still finds the file in which the change was made, so the amount is 0 again, as
            // filled.
            EXPECT_EQ(
                removed ? remove_file(replaced) : open_file_ex(replaced, std::nullopt, open_create, 0, true),
                -1);
            EXPECT_EQ(iserrno, ISERR_LOCKED);
            ASSERT_EQ(rollback_trans(), 0);
            ASSERT_EQ(read_customer(customers, "0001"), 0);
            EXPECT_EQ(amount_of(customers), 0);
        }
    ASSERT_EQ(read_customer(customers, "0001", get_lock), 0);
    EXPECT_EQ(open_file_ex(customers, std::nullopt, open_create | open_exclusive, 0, true), -1);
    EXPECT_EQ(customers.lock_state, lock_record);  // the program goes on with its record
    set_amount(customers, 8);
    EXPECT_EQ(update(customers, 0), 0);
}

TEST_F(writing, a_locked_database_can_only_be_read) {
    test_program program({"cust"});
    object_info& customers = program.objects[0];
    create(customers);
    fill(customers, {"0001"});
    close_file(customers, false);
    // Set after the file is made and filled, since that would be refused as well.
    _db_locked = 1;
    ASSERT_EQ(read_customer(customers, "0001"), 0);
    for (const int result : {insert(customers, 0), update(customers, 0), delete_rec(customers)}) {
        EXPECT_EQ(result, -1);
        EXPECT_EQ(iserrno, 101);
    }
    EXPECT_EQ(open_file_ex(customers, std::nullopt, open_create, 0, true), -1);
    EXPECT_EQ(iserrno, 113);
}

// It follows the control file of its own folder only, and hears of another's when it opens a file there.
TEST_F(writing, a_folder_speaks_for_its_files_also_to_programs_that_work_elsewhere) {
    const scoped_value<std::string> own_name(user_name, "otto"), folder(talvendir, current_directory() + '/'),
        lib(talvenlib, current_directory() + '/');
    std::filesystem::create_directory("data");
    // The settings go into data/.zor_db, while the program works in the folder above. A locked= or
    // readonly= refuses changes, but not to the user named by lockuser: anna shuts otto out, otto
    // lets him in. is_told says whether error.log is expected.
    const struct {
        const char* settings;
        bool may_change, is_told;
    } cases[] = {{"locked=Recovery", false, false},
                 {"readonly=archive\nlockuser=anna", false, false},
                 {"locked=Recovery\nlockuser=otto", true, false},
                 {"logfile=log\nlogging=no", true, false},
                 {"logfile=log\nlogging=yes", true, true}};
    for (const auto& [settings, may_change, is_told] : cases)
        for (const std::string name : {"link", "data/cust"}) {
            SCOPED_TRACE(name + ": " + settings);
            // What the round before has set could refuse the creation and filling that follow.
            std::filesystem::remove("data/.zor_db");
            test_program program({"cust"});
            object_info& customers = program.objects[0];
            ASSERT_EQ(open_file_ex(customers, "data/cust", open_create), 0);
            fill(customers, {"0001", "0002"});
            for (const std::string end : {".idx", ".dat", ".lok"})
                if (!std::filesystem::exists("link" + end))
                    std::filesystem::create_symlink("data/cust" + end, "link" + end);
            // The stream is a temporary, closed at the end of the statement, so the settings are
            // in the file before the next line opens cust.
            std::ofstream("data/.zor_db") << settings;
            ASSERT_EQ(open_file_ex(customers, name, 0), 0);
            const auto expect = [&](int result, int error) {
                EXPECT_EQ(result, may_change ? 0 : -1);
                EXPECT_TRUE(may_change || iserrno == error) << iserrno;
            };
            ASSERT_EQ(read_customer(customers, "0001"), 0);
            expect(update(customers, 0), 101);
            ASSERT_EQ(read_customer(customers, "0002"), 0);
            expect(delete_rec(customers), 101);
            set_customer(customers, "0003");
            expect(insert(customers, 0), 101);
            if (name == "link") continue;
            expect(open_file_ex(customers, std::nullopt, open_create, 0, true), 113);
            close_file(customers, false);
            expect(remove_file(customers), 101);
            // error.log is not removed between rounds, so the one case that brings it has to stand
            // last.
            EXPECT_EQ(std::filesystem::exists("error.log"), is_told);
            open_file_ex(customers, "data/missing", open_create_missing, 0, true);
            // The result of the open isn't looked at: remove tells whether the part was made, and
            // clears it away for the next case.
            for (const std::string end : {".idx", ".dat", ".lok"})
                EXPECT_EQ(std::filesystem::remove("data/missing" + end), may_change) << end;
        }
    // Of the program's own folder it knows what it has read.
    std::ofstream(".zor_db") << "locked=later";
    test_program program({"cust"});
    EXPECT_EQ(open_file_ex(program.objects[0], current_directory() + "/cust", open_create), 0);
}

// Both find no file. Whoever comes second must not empty what the first has written.
TEST_F(writing, two_programs_that_create_one_file_keep_both_records) {
    const auto open_and_insert = [](const char* id) {
        test_program program({"cust"});
        object_info& customers = program.objects[0];
        set_customer(customers, id);
        EXPECT_EQ(open_file_ex(customers, std::nullopt, open_create_missing, 0, true), 0) << err_desc(-1);
        EXPECT_EQ(insert(customers, 0), 0) << err_desc(-1);
        close_file(customers, false);
    };
    // Which program comes first is up to timing, so there are several rounds, and each removes the
    // file at its end so that both find none again.
    for (int round = 0; round < 8; ++round) {
        {
            other_process other([&](other_process&) { open_and_insert("0002"); });
            // Unlike turn, this doesn't wait for the other side, so both programs can open at the
            // same time.
            other.give_turn();
            open_and_insert("0001");
        }
        test_program program({"cust"});
        object_info& customers = program.objects[0];
        EXPECT_EQ(read_customer(customers, "0001"), 0);
        EXPECT_EQ(read_customer(customers, "0002"), 0);
        ASSERT_EQ(remove_file(customers), 0);
    }
}

TEST_F(writing, a_file_kept_by_a_stopped_program_is_given_up_when_this_one_is_to_end) {
    test_program program({"cust"});
    create(program.objects[0]);
    close_file(program.objects[0], false);
    const file_descriptor stopped("cust.lok", O_RDWR);
    struct flock whole = {};
    whole.l_type = F_WRLCK;
    // F_OFD_SETLK binds the lock to this open file, not to the process, so it also stands against
    // the program's own opening of cust.lok below. The zeroed flock, with start 0 and length 0,
    // covers the whole file.
    ASSERT_EQ(fcntl(stopped.get(), F_OFD_SETLK, &whole), 0);

    const scoped_value<double> patience(control_patience, 0.01);
    static int questions = 0;
    // Says yes from the first question on. The + makes a plain function pointer of the lambda,
    // which works only without captures; so the counter is static.
    const scoped_value<bool (*)()> ends(
        program_is_ending, +[] { return ++questions > 0; });
    EXPECT_EQ(open_file_ex(program.objects[0], std::nullopt, open_create_missing, 0, true), -1);
    EXPECT_EQ(iserrno, ISERR_LOCKED);
    EXPECT_LT(questions, 1000) << "as for a single try";
}

TEST_F(writing, a_file_that_appears_while_this_program_waits_to_make_it_is_opened) {
    test_program program({"cust"});
    create(program.objects[0]);
    close_file(program.objects[0], false);
    // cust.lok stays, but without these two the open finds no file and turns to making one.
    for (const char* part : {".idx", ".dat"})
        std::filesystem::rename("cust" + std::string(part), "made" + std::string(part));
    std::thread other;
    {
        const file_descriptor names("cust.lok", O_RDWR);
        struct flock whole = {};
        whole.l_type = F_WRLCK;
        ASSERT_EQ(fcntl(names.get(), F_OFD_SETLK, &whole), 0);
        // dup shares the lock: it outlives names, which is closed at the end of this block, and
        // ends when the thread closes kept after the two renames.
        other = std::thread([kept = dup(names.get())] {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            for (const char* part : {".dat", ".idx"})
                std::filesystem::rename("made" + std::string(part), "cust" + std::string(part));
            close(kept);
        });
    }
    const scoped_value<bool (*)()> ends(
        program_is_ending, +[] { return true; });  // so that there is time for one try only
    EXPECT_GE(open_file_ex(program.objects[0], std::nullopt, open_create_missing, 0, true), 0) << iserrno;
    other.join();
}
