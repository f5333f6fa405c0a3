/*
 * Tests where reading goes on in a customer file once something has come between two reads: a key
 * that isn't there, a close, another index, a refused lock, or a record deleted or given another
 * key. The tests create the file, fill it with a few ids and then look at what the next step
 * brings. An object keeps its place from call to call, so the order of the steps matters.
 * Competitors are a second test_program in the same process or, where locks come into play, a
 * child process.
 */
#include "dbaccess/isam/control.h"
#include "dbaccess/places.h"
#include "tests/support/test_program.h"

namespace {

class reading : public record_layer {};

}  // namespace

TEST_F(reading, a_failed_read_leaves_the_file_where_reading_goes_on) {
    test_program program({"cust"});
    object_info& customers = program.objects[0];
    create(customers);
    fill(customers, {"0001", "0003", "0005"});

    // 0002 would lie between 0001 and 0003, so the failed read leaves the file in that gap and
    // 0003 comes next.
    EXPECT_EQ(read_customer(customers, "0002"), -1);
    EXPECT_EQ(iserrno, ISERR_NOT_FOUND);
    EXPECT_EQ(nextprev(customers, get_next), 0);
    EXPECT_EQ(id_of(customers), "0003");

    EXPECT_EQ(read_customer(customers, "0009"), -1);
    EXPECT_EQ(nextprev(customers, get_next), -1);
    EXPECT_EQ(iserrno, ISERR_END);
    EXPECT_EQ(nextprev(customers, get_previous), 0);
    EXPECT_EQ(id_of(customers), "0005");

    EXPECT_EQ(readkey(customers, get_first), 0);
    // Going back from the first record leaves the file before it, without a current record: the
    // step forwards then brings 0001 and doesn't skip it.
    EXPECT_EQ(nextprev(customers, get_previous), -1);
    EXPECT_EQ(reread(customers, 0), -1);
    EXPECT_EQ(iserrno, ISERR_NO_CURRENT);
    EXPECT_EQ(nextprev(customers, get_next), 0);
    EXPECT_EQ(id_of(customers), "0001");
}

TEST_F(reading, another_index_and_another_open_keep_the_place) {
    test_program program({"cust"});
    object_info& customers = program.objects[0];
    create(customers);
    for (const char* id : {"0001", "0002", "0003", "0004"}) {
        set_customer(customers, id, id[3] == '4' ? "A" : "B");
        insert(customers, 0);
    }
    // By name: 0004, 0001, 0002, 0003.
    ASSERT_EQ(read_customer(customers, "0002"), 0);
    // The place found by id must hold in the order by name, where 0003 follows 0002. If it were
    // lost, 0004 would come, the first by name.
    ASSERT_EQ(pos_index(customers, 2), 0);
    ASSERT_EQ(nextprev(customers, get_next), 0);
    EXPECT_EQ(id_of(customers), "0003");

    close_file(customers, true);
    ASSERT_EQ(nextprev(customers, get_previous), 0);
    EXPECT_EQ(id_of(customers), "0002");

    // Positioned, nothing read yet: closing in between changes nothing.
    ASSERT_EQ(pos_index(customers, 1), 0);
    set_text(customers, id_field, "0003");
    // This only sets the place: the step that follows brings 0003 itself, not the record behind
    // it.
    ASSERT_EQ(pos_file(customers, 0), 0);
    close_file(customers, true);
    ASSERT_EQ(nextprev(customers, get_next), 0);
    EXPECT_EQ(id_of(customers), "0003");
    ASSERT_EQ(pos_file(customers, get_last), 0);
    close_file(customers, true);
    ASSERT_EQ(nextprev(customers, get_previous), 0);
    EXPECT_EQ(id_of(customers), "0004");

    // With false the place is given up, and reading starts again at the front of index 1. By name,
    // 0004 would come.
    close_file(customers, false);
    ASSERT_EQ(nextprev(customers, get_next), 0);
    EXPECT_EQ(id_of(customers), "0001");
}

TEST_F(reading, goes_on_from_the_old_place_when_another_program_has_changed_the_key) {
    test_program program({"cust"}), second({"cust"});
    object_info &customers = program.objects[0], &other = second.objects[0];
    create(customers);
    fill(customers, {"0001", "0002"});
    ASSERT_EQ(pos_index(customers, 2), 0);
    ASSERT_EQ(nextprev(customers, get_next), 0);
    ASSERT_EQ(read_customer(other, "0001"), 0);
    // Z moves 0001 behind 0002 in index 2. Reading on from the new key would find the end, so the
    // step must start from the old one.
    set_text(other, name_field, "Z");
    ASSERT_EQ(update(other, 0), 0);
    set_amount(customers, 5);
    ASSERT_EQ(update(customers, 0), 0);
    ASSERT_EQ(nextprev(customers, get_next), 0);
    EXPECT_EQ(id_of(customers), "0002");
}

// Among equal keys, whoever deletes the record beside which the file was closed, before or after that.
TEST_F(reading, a_closed_file_goes_on_where_its_record_was) {
    test_program program({"cust"}), second({"cust"});
    object_info &customers = program.objects[0], &other = second.objects[0];
    create(customers);
    for (const char* id : {"0001", "0002", "0003", "0004", "0005"}) {
        // With one name for all five, the name alone can't tell index 2 where the file stood.
        set_customer(customers, id, "same");
        ASSERT_EQ(insert(customers, 0), 0);
    }
    ASSERT_EQ(pos_index(customers, 2), 0);
    const auto next = [&] { return nextprev(customers, get_next) == 0 ? id_of(customers) : "none"; };
    EXPECT_EQ(next(), "0001");
    EXPECT_EQ(next(), "0002");
    ASSERT_EQ(delete_rec(customers), 0);
    close_file(customers, true);
    EXPECT_EQ(next(), "0003");
    // Now the close comes first, at 0003, and the other program deletes that record while the file
    // is closed.
    close_file(customers, true);
    ASSERT_EQ(read_customer(other, "0003"), 0);
    ASSERT_EQ(delete_rec(other), 0);
    EXPECT_EQ(next(), "0004");
    EXPECT_EQ(next(), "0005");
    EXPECT_EQ(next(), "none");
}

// While one program waits for the lock of the next record, its holder deletes it or gives it another key.
TEST_F(reading, a_record_that_goes_away_while_it_is_waited_for_is_not_the_end) {
    struct way {
        bool deleted, closed;
    };
    for (const auto& [deleted, closed] :
         {way{true, false}, way{false, false}, way{true, true}, way{false, true}}) {
        SCOPED_TRACE(deleted * 2 + closed);
        // The child must hold the lock of 0002 before the parent reads on, hence the turns between
        // them.
        other_process other([&](other_process& self) {
            test_program program({"cust"});
            object_info& customers = program.objects[0];
            EXPECT_EQ(read_customer(customers, "0002", get_lock), 0);
            self.turn();
            // Time for the parent to begin waiting. Without it 0002 could be gone before it is
            // asked for, and no wait would be tested.
            usleep(200'000);
            set_text(customers, id_field, "0009");
            EXPECT_EQ(deleted ? delete_rec(customers) : update(customers, 0), 0);
            self.wait_turn();
        });
        test_program program({"cust"});
        program.lock_wait = 2;
        object_info& customers = program.objects[0];
        create(customers);
        fill(customers, {"0001", "0002", "0003"});
        other.turn();
        ASSERT_EQ(read_customer(customers, "0001"), 0);
        if (closed) {  // between two records
            // Without 0001 the file stands in the gap before 0002, and the next step has to find
            // this gap again before it waits.
            ASSERT_EQ(delete_rec(customers), 0);
            close_file(customers, true);
        }
        other.give_turn();
        ASSERT_EQ(nextprev(customers, get_next | get_lock), 0) << err_desc(-1);
        EXPECT_EQ(id_of(customers), "0003");
        // If 0002 was deleted, the end follows 0003; otherwise the record comes again as 0009.
        EXPECT_EQ(nextprev(customers, get_next), deleted ? -1 : 0);
        other.finish();
        ASSERT_EQ(remove_file(customers), 0);
    }
}

// Whatever the file's place was before, and whether it is closed in between.
TEST_F(reading, goes_on_behind_a_record_that_was_refused) {
    other_process other([](other_process& self) {
        test_program program({"cust"});
        EXPECT_EQ(read_customer(program.objects[0], "0003", get_lock), 0);
        self.turn();
    });
    test_program program({"cust"});
    program.lock_wait = 1;
    object_info& customers = program.objects[0];
    create(customers);
    fill(customers, {"0001", "0002", "0003", "0004"});
    other.turn();
    for (const bool closed : {false, true}) {
        SCOPED_TRACE(closed);
        // The refused read counts as a step to 0003, so 0004 comes next, whatever the place was
        // before.
        const auto expect_next = [&](const char* id) {
            EXPECT_EQ(read_customer(customers, "0003", get_lock), -1);
            EXPECT_EQ(iserrno, ISERR_LOCKED);
            if (closed) close_file(customers, true);
            EXPECT_EQ(nextprev(customers, get_next), 0);
            EXPECT_EQ(id_of(customers), id);
        };
        ASSERT_EQ(pos_file(customers, get_first), 0);
        expect_next("0004");
        // The first round deletes 0001, so the second needs another record.
        ASSERT_EQ(read_customer(customers, closed ? "0002" : "0001"), 0);
        ASSERT_EQ(delete_rec(customers), 0);
        noted_place noted = note_place(customers);
        // Leads the file out of the gap, so that give_back_place has something to undo. In the
        // second round this reads 0003, which works without asking for its lock.
        ASSERT_EQ(nextprev(customers, get_next), 0);
        give_back_place(customers, std::move(noted), false);
        expect_next("0004");
    }
    other.finish();
}

// It has stopped in the middle of an insert. What isn't there needs no lock.
TEST_F(reading, beside_a_stopped_writer_the_end_of_a_file_is_still_found) {
    const scoped_value<double> patience(control_patience, 0.1);
    other_process other([](other_process&) {
        test_program program({"cust"});
        set_customer(program.objects[0], "0005");
        // Opened beforehand, because the process is to stop at the next storage step, and that has
        // to belong to the insert.
        ASSERT_EQ(open_file_ex(program.objects[0], std::nullopt, 0), 0);
        storage_test.stop_at = storage_test.steps + 1;
        insert(program.objects[0], 0);
    });
    test_program program({"cust"});
    program.lock_wait = 1;
    object_info& customers = program.objects[0];
    create(customers);
    fill(customers, {"0001"});
    ASSERT_EQ(read_customer(customers, "0001"), 0);
    other.give_turn();
    int status = 0;
    waitpid(other.child, &status, WUNTRACED);
    ASSERT_TRUE(WIFSTOPPED(status));
    EXPECT_EQ(nextprev(customers, get_next | get_lock), -1);
    EXPECT_EQ(iserrno, ISERR_END);
    EXPECT_EQ(read_customer(customers, "0009", get_lock), -1);
    EXPECT_EQ(iserrno, ISERR_NOT_FOUND);
    EXPECT_EQ(read_customer(customers, "0001", get_lock), -1);
    EXPECT_EQ(iserrno, ISERR_LOCKED);
    kill(other.child, SIGKILL);
    // The child is reaped here, so its number leaves `other`: it may soon belong to another
    // process.
    waitpid(std::exchange(other.child, -1), &status, 0);
}

TEST_F(reading, a_field_list_limits_what_is_read_and_updated) {
    test_program program({"cust"});
    object_info& customers = program.objects[0];
    create(customers);
    fill(customers, {"0001", "0002"});
    const std::uint32_t names = program.list({name_field}), amounts = program.list({amount_field});

    set_customer(customers, "0001", "mine", 7);
    // Only the name comes from the file; the 7 stays in the buffer as the program has set it.
    ASSERT_EQ(readkey(customers, 0, nullptr, names), 0);
    EXPECT_EQ(name_of(customers), "N0001");
    EXPECT_EQ(amount_of(customers), 7);

    EXPECT_EQ(update(customers, 0, nullptr, amounts), -1);
    EXPECT_EQ(iserrno, 10007);
    // Without a list this step would read more fields than the keyed read has chosen, so it is
    // refused like the update.
    EXPECT_EQ(nextprev(customers, get_next), -1);
    EXPECT_EQ(iserrno, 10007);
    ASSERT_EQ(update(customers, 0, nullptr, names), 0);
    ASSERT_EQ(nextprev(customers, get_next, nullptr, names), 0);
    ASSERT_EQ(read_customer(customers, "0001"), 0);  // forgets the list
    // The update by `names` has left the amount alone: the file has 0, not the 7 of the buffer.
    EXPECT_EQ(amount_of(customers), 0);
    EXPECT_EQ(nextprev(customers, get_next), 0);
}

TEST_F(reading, a_look_up_finds_by_leading_key_parts_and_leaves_the_object_alone) {
    test_program program({"cust"});
    object_info& customers = program.objects[0];
    create(customers);
    fill(customers, {"0001", "0003"});
    ASSERT_EQ(read_customer(customers, "0001"), 0);

    const auto look_up = [&](const char* id, bool approximate) {
        // altrec takes the key, with the id in its first four bytes, and afterwards holds the
        // record that was found.
        std::memcpy(altrec.data(), id, 4);
        return lookup(customers, {.number = 1, .approximate = approximate});
    };
    EXPECT_EQ(look_up("0003", false), 0);
    EXPECT_EQ(std::memcmp(altrec.data(), "0003N0003", 9), 0);
    for (const char* missing :
         {"0002", "0004"}) {  // the next greater one has another value, or there is none
        EXPECT_EQ(look_up(missing, true), -1);
        EXPECT_EQ(iserrno, ISERR_NOT_FOUND) << missing;
    }
    std::memcpy(altrec.data() + 4, "N0003     ", 10);
    EXPECT_EQ(lookup(customers, {.number = 2, .approximate = true}), 0);

    // Still from 0001: had the look-ups moved the file to 0003, this would be the end.
    ASSERT_EQ(nextprev(customers, get_next), 0);
    EXPECT_EQ(id_of(customers), "0003");
}
