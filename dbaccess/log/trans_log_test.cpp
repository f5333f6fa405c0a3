/*
 * Runs transactions on real files, some with a second process, and checks both what the files hold
 * afterwards and what the log says. The fixture reads a log back as raw bytes, so lengths, offsets
 * and chains are compared with what was really written. Tests that call use_log have a permanent
 * log named "log"; others work with a temporary one. Where two processes take part, they hand
 * turns to each other, and the order of these turns decides which locks and keys are in force at
 * each check.
 */
#include <sys/stat.h>

#include <csignal>
#include <map>

#include "dbaccess/log/log_writer.h"
#include "tests/support/driver_file.h"
#include "tests/support/test_program.h"

namespace {

class trans_log : public record_layer {
  protected:
    // What the tests compare of one head; `offset` is where the record was found, `previous` where
    // it says that its predecessor lies.
    struct seen {
        std::string type;
        int length;
        std::uint64_t offset, previous;
        int previous_length;
        std::uint32_t pid;
    };
    static std::vector<seen> read_log(const char* path) {
        std::ifstream file(path, std::ios::binary);
        const std::string bytes{std::istreambuf_iterator<char>(file), {}};
        std::vector<seen> records;
        // Steps from head to head by the stored lengths, as the log has no index. A rest shorter
        // than a head is left out.
        for (std::size_t at = 0; at + tr_rec_head::size <= bytes.size();) {
            const auto* head = reinterpret_cast<const std::uint8_t*>(bytes.data()) + at;
            const int length = get(head, tr_rec_head::length);
            // The type is stored with its first letter in front, so its two bytes can be taken as
            // text.
            records.push_back({bytes.substr(at + 2, 2), length, at, tr_prev_offset(head),
                               get(head, tr_rec_head::previous_length), tr_get_pid(head)});
            // A length below that of a head can't lead to the next record, and 0 would loop
            // forever. The bad record stays in the list as its last, where a test will see it.
            if (length < tr_rec_head::size) break;
            at += length;
        }
        return records;
    }
    static std::string summary(const char* path) {
        std::string text;
        // Gives type and length of each record, such as "BW22 ", with a space behind the last one,
        // too.
        for (const auto& record : read_log(path)) text += record.type + std::to_string(record.length) + ' ';
        return text;
    }
    // The records of a file in key order.
    static std::vector<std::string> contents(object_info& object) {
        std::vector<std::string> records;
        // Reading moves the object's current record, so a test that needs one must read it again
        // afterwards.
        for (int result = readkey(object, get_first); result == 0; result = nextprev(object, get_next))
            records.emplace_back(reinterpret_cast<const char*>(object.record()), object.layout.record_size);
        return records;
    }
};

}  // namespace

TEST_F(trans_log, holds_a_file_s_whole_history) {
    use_log("log");
    const is_key_desc key{0, 1, {{0, 4, CHARTYPE}}};
    std::uint8_t record[20] = {'0', '0', '0', '1'};
    io_call call{
        .op = io_op::open, .mode = mode_create, .path = "cust.orders", .length = 20, .keys = {&key, 1}};
    const int handle = io_cisam(call);
    ASSERT_GE(handle, 0);
    ASSERT_EQ(io_cisam({.op = io_op::begin}), 0);
    // Called by hand within the transaction, to show that an open is logged there without joining
    // the chain.
    ASSERT_EQ(tr_fopen(handle, "cust.orders", 'I'), 0);
    ASSERT_EQ(
        io_cisam(
            {.op = io_op::write, .mode = mode_in_trans, .handle = handle, .record = record, .length = 20}),
        0);
    ASSERT_EQ(io_cisam({.op = io_op::commit}), 0);
    // The lengths follow from the layouts: 32 + 6 for one key part + 11 + 1 for the path + 2 for
    // the mode = 52; 24 + 11 + 1 = 36; 28 + 20 for the record's image = 48.
    EXPECT_EQ(summary("log"), "BU52 FO36 FC24 BW22 FO36 IN48 CW22 ");
    const auto records = read_log("log");
    EXPECT_EQ(records[3].previous_length, 0);
    // The insert points to the begin, past the open that lies between them; 22 is the begin's
    // length.
    EXPECT_EQ(records[5].previous, records[3].offset);
    EXPECT_EQ(records[5].previous_length, 22);
    EXPECT_EQ(records[5].pid, static_cast<std::uint32_t>(getpid()));
    EXPECT_EQ(records[6].previous_length, 0);
}

TEST_F(trans_log, offsets_have_forty_bits_and_process_ids_thirty_two) {
    std::uint8_t head[tr_rec_head::size] = {};
    put(head, tr_rec_head::pid_high, 0x0012);
    put(head, tr_rec_head::pid, 0x3456);
    // The high byte 0xAB goes to byte 15 and the low 32 bits to bytes 16 to 19.
    tr_put_offset(head, 0xAB'8765'4321);
    EXPECT_EQ(tr_prev_offset(head), 0xAB'8765'4321u);
    EXPECT_EQ(tr_get_pid(head), 0x0012'3456u);
    // Byte 12 has other uses, and neither the process id from byte 13 on nor the offset may spill
    // into it.
    EXPECT_EQ(head[12], 0);
    EXPECT_EQ(head[15], 0xAB);
}

TEST_F(trans_log, shows_when_a_power_cut_has_torn_the_end_of_a_roll_back) {
    constexpr std::size_t sector = 512;
    // As 16 bits, 255 ends in 0xFF and 256 in a zero byte, so zeros of the record's own can stand
    // right before the cut.
    for (const int last_length : {255, 256}) {
        const auto whole = tr_roll_back_records(1, last_length, {}, {}).front().bytes;
        for (std::size_t cut = 1; cut <= whole.size(); ++cut) {
            auto found = whole;
            std::fill(found.begin() + static_cast<std::ptrdiff_t>(cut), found.end(), 0);
            // The offset puts the cut exactly on the sector's end: with cut = 10 the record starts
            // at 502 and its zeros at 512. With nothing cut off, the last byte of 1 must show it
            // as whole.
            EXPECT_EQ(tr_is_torn(found, sector - cut), cut < whole.size()) << last_length << ' ' << cut;
        }
    }
}

TEST_F(trans_log, a_rolled_back_transaction_leaves_every_file_as_it_was) {
    // The temporary log comes first, since use_log sets up the permanent one for the second pass.
    for (const bool permanent : {false, true}) {
        SCOPED_TRACE(permanent);
        if (permanent) use_log("log");
        test_program program({"a", "b", "c"});
        std::vector<std::vector<std::string>> before;
        for (auto& object : program.objects) {
            create(object);
            for (int i = 0; i < 100; ++i) {
                // The keys are 1000, 1003 and so on up to 1297, so about a third of the ids drawn
                // below exist at first.
                set_customer(object, std::to_string(1000 + 3 * i), "old", i);
                ASSERT_EQ(insert(object, 0), 0);
            }
            before.push_back(contents(object));
        }
        ASSERT_EQ(begin_trans(), 0);
        // A fixed seed repeats the same changes in each run with the same library.
        srand(17);
        int changes[3] = {};
        for (int i = 0; i < 500; ++i) {
            object_info& object = program.objects[rand() % 3];
            const std::string id = std::to_string(1000 + rand() % 300);
            const bool found = read_customer(object, id, get_lock) == 0;
            // 0 inserts an id that is missing; 1 updates and 2 deletes one that was found and is
            // locked.
            const int what = !found ? 0 : 1 + rand() % 2;
            ++changes[what];
            // An update moves the record to key 2000 + i. That differs for each i and lies above
            // the ids drawn, so it can't meet a duplicate.
            set_customer(object, what == 1 ? std::to_string(2000 + i) : id, "new", i);
            const int result = what == 0   ? insert(object, 0)
                               : what == 1 ? update(object, 0)
                                           : delete_rec(object);
            ASSERT_EQ(result, 0) << what << ' ' << id << ' ' << err_desc(-1);
        }
        // Guards the test itself: a rollback proves little if one kind of change hardly occurred.
        EXPECT_GT(std::min({changes[0], changes[1], changes[2]}), 50);
        ASSERT_EQ(rollback_trans(), 0) << err_desc(-1);
        for (int i = 0; i < 3; ++i) {
            // After the rollback no object may have a current record, as it could be one that is
            // gone or has moved.
            EXPECT_EQ(reread(program.objects[i], 0), -1);
            EXPECT_EQ(contents(program.objects[i]), before[i]);
        }
        const auto records = permanent ? read_log("log") : std::vector<seen>{};
        // Searches from the end, past the MR records that may follow the one that closes the
        // rollback.
        const auto last = std::find_if(records.rbegin(), records.rend(), [](const auto& record) {
            return record.type != "MR";  // where deleted records are now
        });
        if (permanent)
            EXPECT_EQ(last->type, "RW");
        else
            EXPECT_FALSE(std::filesystem::exists(_trans_def->path));
    }
}

TEST_F(trans_log, a_temporary_one_serves_the_next_transaction_too) {
    driver_file file{"ifile", 20};
    ASSERT_EQ(file.open(mode_create), 0);
    const auto insert = [&](int from, int to) {
        for (int number = from; number < to; ++number) ASSERT_EQ(file.write(std::to_string(number)), 0);
    };
    ASSERT_EQ(begin_work(), 0);
    insert(1000, 1050);
    ASSERT_EQ(commit_work(), 0);
    const int log = _trans_def->fd;
    struct stat status;
    ASSERT_EQ(fstat(log, &status), 0);
    // No name leads to the file any more; it lives as long as its descriptor is open.
    EXPECT_EQ(status.st_nlink, 0u) << "others can find it";

    for (const bool is_closed : {false, true}) {
        // In the first pass `&&` skips the call and the log stays open; in the second its
        // descriptor is given up.
        EXPECT_EQ(is_closed && tr_close_unused(), is_closed);
        ASSERT_EQ(begin_work(), 0);
        // After a close this holds as well, since the system hands out the lowest free descriptor.
        EXPECT_EQ(_trans_def->fd, log);
        // An open transaction still needs the log for its rollback, so this must refuse.
        EXPECT_FALSE(tr_close_unused());
        insert(2000, 2003);
        ASSERT_EQ(file.lock("1000"), 0);
        ASSERT_EQ(file.remove(), 0);
        ASSERT_EQ(roll_back_work(), 0);
        // The deleted 1000 is back, 1049 from the committed transaction is untouched, and the
        // inserted 2000 is gone.
        EXPECT_EQ(file.lock("1000"), 0);
        EXPECT_EQ(file.lock("1049"), 0);
        EXPECT_NE(file.lock("2000"), 0);
    }
}

TEST_F(trans_log, records_of_two_processes_stay_whole_and_chained) {
    // The log must exist before either process names it.
    std::ofstream{"log"};
    const auto work = [](const char* file) {
        // Each process sets up its own definition, so the two share nothing but the log file.
        _trans_def = new_trans_def("log");
        test_program program({file});
        object_info& object = program.objects[0];
        create(object);
        for (int i = 0; i < 50; ++i) {
            ASSERT_EQ(begin_trans(), 0);
            set_customer(object, std::to_string(1000 + i));
            ASSERT_EQ(insert(object, 0), 0) << err_desc(-1);
            // Odd numbers are committed and even ones rolled back, which leaves 25 of 50 records.
            ASSERT_EQ(i % 2 ? commit_trans() : rollback_trans(), 0) << err_desc(-1);
        }
        EXPECT_EQ(contents(object).size(), 25u);
    };
    {
        other_process other([&](other_process&) { work("b"); });
        other.give_turn();
        work("a");
    }
    // The newest chained record of each process, by process id.
    std::map<std::uint32_t, std::uint64_t> newest;
    std::map<std::uint64_t, std::uint32_t> writer;
    int inserts = 0;
    for (const auto& record : read_log("log")) {
        writer[record.offset] = record.pid;
        if (record.previous_length != 0) {
            // Records of the other process may lie in between, but the chain must skip them.
            EXPECT_EQ(record.previous, newest[record.pid]);
        }
        // A begin starts a chain though it has no predecessor itself; other records without one
        // are passed over.
        if (record.type == "BW" || record.previous_length != 0) newest[record.pid] = record.offset;
        inserts += record.type == "IN";
    }
    EXPECT_EQ(newest.size(), 2u);
    // Two processes with 50 inserts each: those rolled back stay in the log, and undoing them adds
    // no further insert.
    EXPECT_EQ(inserts, 100);
}

// Deletes a record and gives another a new key; meanwhile another program wants both keys.
TEST_F(trans_log, keys_freed_in_a_transaction_stay_with_it) {
    enum ending { rolled_back, committed, killed };
    test_program program({"cust"});
    program.lock_wait = 1;
    object_info& customers = program.objects[0];
    for (const ending end : {rolled_back, committed, killed}) {
        SCOPED_TRACE(end);
        create(customers);
        fill(customers, {"0001", "0002", "0003"});
        close_file(customers, true);
        other_process other([&](other_process& self) {
            EXPECT_EQ(begin_trans({}, true), 0);  // its locks on records go with the next read
            EXPECT_EQ(read_customer(customers, "0001", get_lock), 0);
            EXPECT_EQ(delete_rec(customers), 0);
            EXPECT_EQ(read_customer(customers, "0002", get_lock), 0);
            set_text(customers, id_field, "0009");
            EXPECT_EQ(update(customers, 0), 0);
            // Gives up the record locks, so that what still keeps others off the two keys is the
            // transaction's hold on them.
            EXPECT_EQ(read_customer(customers, "0003"), 0);
            self.turn();
            EXPECT_EQ(end == committed ? commit_trans() : rollback_trans(), 0) << err_desc(-1);
            self.turn();
        });
        other.turn();
        const auto try_both = [&] {
            std::string errors;
            for (const char* id : {"0001", "0002"}) {
                set_customer(customers, id, "new");
                errors += insert(customers, 0) == 0 ? "0 " : std::to_string(iserrno) + ' ';
            }
            return errors;
        };
        // Both keys are free in the index, one by a delete and one by an update, but a rollback
        // may need them again.
        EXPECT_EQ(try_both(), "144 144 ");
        if (end == killed) {
            // The process gets no chance to roll back, so its changes stay in the file while its
            // locks vanish.
            kill(other.child, SIGKILL);
            waitpid(std::exchange(other.child, -1), nullptr, 0);
        } else {
            other.turn();
        }
        // After a rollback both keys are back, and the inserts fail as duplicates with 100.
        // Otherwise both inserts succeed.
        EXPECT_EQ(try_both(), end == rolled_back ? "100 100 " : "0 0 ");
        EXPECT_EQ(read_customer(customers, "0001"), 0);
        // "N0001" is the old record with its old name; "new" is the one that try_both has just
        // inserted.
        EXPECT_EQ(name_of(customers), end == rolled_back ? "N0001" : "new");
        // A killed process has no turn left to finish.
        if (end != killed) other.finish();
        close_file(customers, true);
    }
}

// A transaction that frees its locks as it goes: others may take the number of a record that it has deleted.
TEST_F(trans_log, a_record_is_followed_to_the_number_under_which_it_comes_back) {
    use_log("log");
    test_program program({"cust"});
    object_info& customers = program.objects[0];
    other_process other([&](other_process&) {
        set_customer(customers, "0009", "new");
        EXPECT_EQ(insert(customers, 0), 0) << err_desc(-1);
    });
    create(customers);
    fill(customers, {"0001", "0002", "0003"});
    const auto before = contents(customers);
    ASSERT_EQ(begin_trans({}, true), 0);
    // Two updates put two records into the log that name the number of 0002 before it is deleted.
    for (const char* name : {"once", "twice"}) {
        ASSERT_EQ(read_customer(customers, "0002", get_lock), 0);
        set_text(customers, name_field, name);
        ASSERT_EQ(update(customers, 0), 0) << err_desc(-1);
    }
    ASSERT_EQ(read_customer(customers, "0002", get_lock), 0);
    ASSERT_EQ(delete_rec(customers), 0);
    // Frees the lock on the deleted record, so the other process can take its number for 0009.
    ASSERT_EQ(read_customer(customers, "0003"), 0);
    other.finish();
    // The delete is undone first and may bring 0002 back under a new number; the two older updates
    // must then be undone there, not in 0009.
    ASSERT_EQ(rollback_trans(), 0) << err_desc(-1);
    EXPECT_EQ(read_customer(customers, "0009"), 0);
    EXPECT_EQ(name_of(customers), "new");
    ASSERT_EQ(delete_rec(customers), 0);
    // Once 0009 is gone the files must be equal; the order is by key, so a changed number doesn't
    // matter.
    EXPECT_EQ(contents(customers), before);
}

TEST_F(trans_log, locks_are_kept_until_the_transaction_ends) {
    other_process other([](other_process& self) {
        test_program program({"cust"});
        program.lock_wait = 1;
        object_info& customers = program.objects[0];
        const auto can_lock = [&](const char* id) {
            const bool locked = read_customer(customers, id, get_lock) == 0;
            // Lets go at once, so that one check doesn't influence the next or hold up the other
            // process.
            unlock(customers);
            return locked;
        };
        EXPECT_FALSE(can_lock("0001"));  // read before the record that is current now
        EXPECT_FALSE(can_lock("0009"));  // inserted
        self.turn();
        EXPECT_TRUE(can_lock("0001"));
        EXPECT_TRUE(can_lock("0009"));
        EXPECT_TRUE(can_lock("0004"));
    });
    test_program program({"cust"});
    object_info& customers = program.objects[0];
    create(customers);
    fill(customers, {"0001", "0002", "0003"});
    object_info* const members[] = {&customers};
    ASSERT_EQ(begin_trans({.objects = members, .listed = true}), 0);
    ASSERT_EQ(read_customer(customers, "0001", get_lock), 0);
    ASSERT_EQ(read_customer(customers, "0002", get_lock), 0);
    fill(customers, {"0009"});
    // The other process makes its first checks now, with 0001, 0002 and 0009 held by the open
    // transaction.
    other.turn();
    // Whether the current record is locked counts, not what the transaction keeps locked besides.
    for (const auto& read : {read_customer(customers, "0003"), reread(customers, 0)}) {
        ASSERT_EQ(read, 0);
        set_amount(customers, amount_of(customers) + 1);
        EXPECT_EQ(update(customers, 0), 0) << err_desc(-1);
    }
    ASSERT_EQ(commit_trans(), 0);
    // 0002 was locked in the transaction. A lock kept on its number past the commit would show on
    // 0004, which the other process then tries.
    ASSERT_EQ(read_customer(customers, "0002", get_lock), 0);
    ASSERT_EQ(delete_rec(customers), 0);
    fill(customers, {"0004"});  // in its place
    other.give_turn();
    other.finish();

    ASSERT_EQ(begin_trans(), 0);
    // The second begin fails and rolls the first transaction back, so none is open afterwards.
    EXPECT_EQ(begin_trans(), -1);
    EXPECT_EQ(iserrno, 10006);
    EXPECT_FALSE(in_a_trans());
    EXPECT_EQ(commit_trans(), -1);  // whoever ends the first one must learn that it was rolled back
    EXPECT_EQ(iserrno, 122);
    // The error is told once; from then on, ending a transaction that isn't there succeeds.
    EXPECT_EQ(commit_trans(), 0);
    EXPECT_EQ(rollback_trans(), 0);
}
