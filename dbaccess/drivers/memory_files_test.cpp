// In-memory files: several handles that read and change one file at once, checked against a plain list.
#include "dbaccess/drivers/memory_files.h"

#include <algorithm>
#include <random>

#include "dbaccess/drivers/memory_records.h"
#include "tests/support/test_program.h"

namespace {

// Records of a group (duplicates allowed, key 1) and a unique number (key 2).
struct memory_file : testing::Test {
    // googletest builds a new fixture object for each test, so each one starts with a program of
    // its own.
    db_program program;
    object_layout layout;

    // The group takes two bytes and the number the four behind it, which is what `record` fills
    // and `call` passes as a length of 6. Another `group_bytes` gives a layout with the same names
    // that no longer fits.
    static object_layout make_layout(int group_bytes = 2) {
        gen_object head{"groups", 'M', 0};
        gen_field fields[] = {{"group", static_cast<field_desc>(group_bytes), column_type::alpha},
                              {"number", make_desc(fd_binary | fd_signed, 8, 0), column_type::numeric}};
        const gen_key keys[] = {{.parts = {{{"group"}}}, .flags = gen_key_dups}, {.parts = {{{"number"}}}}};
        return *gen_ob("groups", head, fields, keys);
    }
    void SetUp() override {
        layout = make_layout();
        db_current = &program;
    }
    void TearDown() override { db_current = nullptr; }

    int open(io_mode mode = 0) {
        return io_memfile({.op = io_op::open, .mode = mode, .path = "groups", .object = &layout});
    }
    // `record` goes both ways: it brings the key or the new contents, and a successful read
    // overwrites it. Fill it again before the next search.
    int call(int handle, io_op op, io_mode mode, std::string& record, int key = 1) {
        return io_memfile({.op = op,
                           .mode = mode,
                           .handle = handle,
                           .record = reinterpret_cast<std::uint8_t*>(record.data()),
                           .length = 6,
                           .key = key});
    }
    // Letters rise with the group, so key 1 sorts as the group numbers do: 25 gives "az", 27 gives
    // "bb". Groups up to 675 stay within small letters.
    static std::string record(int group, int number) {
        std::string text{
            static_cast<char>('a' + group / 26), static_cast<char>('a' + group % 26), 0, 0, 0, 0};
        put_be32(reinterpret_cast<std::uint8_t*>(text.data()) + 2, static_cast<std::uint32_t>(number));
        return text;
    }
};

// The file as a list in the order of key 1, and a handle as a place between two of its records.
struct model {
    std::vector<std::string> records;
    struct reader {
        int handle;
        std::size_t next = 0;  // what reading on returns
        bool on = false;       // the record before `next` is the current one
        // A reader behind a record finds what is inserted right there. One before a record does not.
        bool behind = true;
    };
    std::vector<reader> readers;

    static std::string_view group(const std::string& record) { return std::string_view(record).substr(0, 2); }
    // Goes behind all records of the same group, so duplicates stand in the order of their
    // arrival.
    std::size_t insert(const std::string& record) {
        const auto behind = [](const std::string& a, const std::string& b) { return group(a) < group(b); };
        const auto at = std::upper_bound(records.begin(), records.end(), record, behind) - records.begin();
        records.insert(records.begin() + at, record);
        // Insert at 2 with two readers whose `next` is 2: the one that has just read record 1
        // stays and gets the new record next, the one positioned before record 2 moves to 3 and
        // passes it over.
        for (auto& each : readers)
            if (each.next > static_cast<std::size_t>(at) ||
                (each.next == static_cast<std::size_t>(at) && !each.behind))
                ++each.next;
        return static_cast<std::size_t>(at);
    }
    void remove(std::size_t at) {
        records.erase(records.begin() + static_cast<std::ptrdiff_t>(at));
        for (auto& each : readers) {
            // Was the reader bound to the record that goes, from behind or from before? This has
            // to be settled while `next` still has its old value.
            const bool was_beside = each.next == at + 1 ? each.behind : each.next == at && !each.behind;
            if (each.next == at + 1) each.on = false;
            if (each.next > at) --each.next;
            // Such a reader is now bound to the record that follows, or to the end if there is
            // none. Of three records, 1 has been read and is removed: `next` falls from 2 to 1,
            // and the place is before the old record 2.
            if (was_beside) each.behind = each.next == records.size();
        }
    }
};

}  // namespace

TEST_F(memory_file, readers_keep_their_places_while_others_insert_and_delete) {
    model model;
    for (int i = 0; i < 3; ++i) model.readers.push_back({.handle = open(i == 0 ? mode_create : 0)});
    // The fixed seed and plain remainders repeat the same steps in each run, so the step named in
    // a failure can be reached again.
    std::mt19937 random(7);
    int number = 0;
    for (int step = 0; step < 30'000; ++step) {
        auto& reader = model.readers[random() % 3];
        const unsigned what = random() % 10;
        // Numbers never repeat, so key 2 accepts each write, while 600 groups give key 1 plenty of
        // duplicates.
        std::string buffer = record(static_cast<int>(random() % 600), ++number);
        SCOPED_TRACE(step);
        if (what < (step < 15'000 ? 4u : 2u)) {
            ASSERT_EQ(call(reader.handle, io_op::write, 0, buffer), 0);
            // The insertion has shifted this reader like the others; the writer's own place is set
            // anew, right behind its record.
            reader.next = model.insert(buffer) + 1;
            reader.on = reader.behind = true;
        } else if (what < 7) {  // on
            const bool more = reader.next < model.records.size();
            ASSERT_EQ(call(reader.handle, io_op::read, mode_next, buffer), more ? 0 : -1);
            reader.on = more;
            reader.behind = true;
            if (more) {
                ASSERT_EQ(buffer, model.records[reader.next++]);
            }
        } else if (what == 7) {  // back
            // A current record must be stepped over first. With `next` 3 and record 2 current,
            // going back gives record 1 and `next` 2; without a current one it gives record 2 and
            // `next` stays 3.
            const std::size_t steps = reader.on ? 2 : 1;
            const bool more = reader.next >= steps;
            ASSERT_EQ(call(reader.handle, io_op::read, mode_previous, buffer), more ? 0 : -1);
            reader.next = more ? reader.next - steps + 1 : 0;
            reader.on = more;
            reader.behind = more || model.records.empty();
            if (more) {
                ASSERT_EQ(buffer, model.records[reader.next - 1]);
            }
        } else if (what == 8) {
            ASSERT_EQ(call(reader.handle, io_op::remove, 0, buffer), reader.on ? 0 : -1);
            // This also ends the reader's current record, so a second removal in a row has to
            // fail.
            if (reader.on) model.remove(reader.next - 1);
        } else {
            const bool behind = random() % 2;
            const auto place =
                std::find_if(model.records.begin(), model.records.end(), [&](const auto& each) {
                    // `model::group` still means the type's function, since a name before `::` is
                    // looked up without regard to variables.
                    const auto group = model::group(each), wanted = model::group(buffer);
                    return behind ? group > wanted : group >= wanted;
                });
            // The result is not compared; a wrong place shows up in the handle's later reads.
            call(reader.handle, io_op::position, behind ? mode_after : 0, buffer);
            reader.next = static_cast<std::size_t>(place - model.records.begin());
            reader.on = false;
            reader.behind = reader.next == model.records.size();
        }
    }
    EXPECT_GT(model.records.size(), 1000u);
}

TEST_F(memory_file, an_update_that_a_unique_key_refuses_changes_nothing) {
    const int handle = open(mode_create);
    for (int i = 1; i <= 3; ++i) {
        std::string text = record(i, i);
        ASSERT_EQ(call(handle, io_op::write, 0, text), 0);
    }
    std::string text = record(9, 2);  // record 3 gets a new group and the number of another one
    // The current record is the last one written, number 3. Key 1 would take the new group, and
    // only key 2 refuses; a group changed too early would show in the read of the last record.
    EXPECT_EQ(call(handle, io_op::rewrite, 0, text), -1);
    EXPECT_EQ(iserrno, ISERR_DUPLICATE);
    EXPECT_EQ(call(handle, io_op::read, mode_last, text), 0);
    EXPECT_EQ(text, record(3, 3));

    text = record(0, 3);  // now the first of its key: reading on must not find it again
    EXPECT_EQ(call(handle, io_op::rewrite, 0, text), 0);
    // The handle keeps the place at the end that the record left. Had it gone to the front with
    // the record, record(1, 1) would come now.
    EXPECT_EQ(call(handle, io_op::read, mode_next, text), -1);
    EXPECT_EQ(call(handle, io_op::read, mode_first, text), 0);
    EXPECT_EQ(text, record(0, 3));
    text = record(0, 2);
    EXPECT_EQ(call(handle, io_op::read, 0, text, 2), 0);
    EXPECT_EQ(text, record(2, 2));
    EXPECT_EQ(call(handle, io_op::read, 0, text = record(0, 7), 2), -1);
    EXPECT_EQ(iserrno, ISERR_NOT_FOUND);
}

TEST(memory_records, go_on_in_temporary_files_when_they_take_much_room) {
    constexpr int length = 4096, count = 20 * 256;  // 20 MB
    mem_records records(length);
    std::vector<std::uint8_t> record(length);
    for (int i = 1; i <= count; ++i) {
        put_be32(record.data(), static_cast<std::uint32_t>(i));
        ASSERT_EQ(records.add(record.data()), i) << iserrno;
    }
    // Reads back only after the last addition, so early records must have outlived the move to
    // files.
    for (int i = 1; i <= count; ++i) ASSERT_EQ(get_be32(records.at(i)), static_cast<std::uint32_t>(i));
    records.remove(7);
    // A number set free is given out again before new ones.
    EXPECT_EQ(records.add(record.data()), 7);
}

TEST_F(memory_file, belongs_to_its_program_and_to_one_layout) {
    EXPECT_EQ(open(), -1);
    EXPECT_EQ(iserrno, ENOENT);
    const int handle = open(mode_create);
    std::string text = record(1, 1);
    ASSERT_EQ(call(handle, io_op::write, 0, text), 0);
    const int second = open();
    EXPECT_EQ(second, handle + 1);

    const object_layout other = make_layout(5);
    io_call wrong{.op = io_op::open, .path = "groups", .object = &other};
    EXPECT_EQ(io_memfile(wrong), -1);
    EXPECT_EQ(iserrno, ISERR_FORMAT);
    wrong.mode = mode_create;
    EXPECT_EQ(io_memfile(wrong), -1);
    EXPECT_EQ(iserrno, EEXIST);
    // Names and sizes of the fields agree here, so only the offset and the record size can give
    // the difference away.
    object_layout shorter = layout;  // the same fields, one over the other
    shorter.fields[1].offset = 0;
    shorter.record_size = 4;
    EXPECT_EQ(io_memfile({.op = io_op::open, .path = "groups", .object = &shorter}), -1);

    EXPECT_EQ(open(mode_create), second + 1);  // empties the file, also for the others
    EXPECT_EQ(call(second, io_op::read, mode_first, text), -1);
    EXPECT_EQ(iserrno, ISERR_END);

    db_program another;
    db_current = &another;
    EXPECT_FALSE(mem_file_exists("groups"));
    EXPECT_EQ(call(handle, io_op::read, mode_first, text), -1);
    EXPECT_EQ(iserrno, ISERR_NOT_OPEN);
    // Must be set back before `mem_close_all`, which works on the current program, and before
    // `another` goes out of scope.
    db_current = &program;
    EXPECT_TRUE(mem_file_exists("groups"));
    mem_close_all(true);
    EXPECT_FALSE(mem_file_exists("groups"));
}
