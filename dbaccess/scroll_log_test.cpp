/*
 * Checks scroll logs at two levels: plain numbered records that are replayed and move into a file,
 * then row identifiers of a small customers table whose rows get deleted. The second fixture
 * builds on the first, so each test also ends with the check that no log file is left behind.
 */
#include "dbaccess/scroll_log.h"

#include "dbaccess/record_layer.h"
#include "lib/site/paths.h"
#include "tests/support/test_program.h"

namespace {

struct scroll_logs : record_layer {
    test_program program{{"customers"}};
    object_info& customers = program.objects[0];
    scroll_log* log = nullptr;

    void TearDown() override {
        close_scroll_logs(program);
        EXPECT_EQ(files(), 0);
        record_layer::TearDown();
    }
    void add(std::uint32_t number) {
        // Larger than any record length used here, so that one helper serves logs of 18 and of 20
        // bytes.
        std::array<std::uint8_t, 40> record{};
        put_be32(record.data(), number);
        ASSERT_EQ(add_scroll_rec(*log, record.data(), scroll_append), 0);
    }
    // The record in that direction, or 0 less the result.
    int read(int direction) {
        std::array<std::uint8_t, 40> record{};
        const int result = get_scroll_rec(*log, record.data(), direction);
        // The end of the log gives -1 and an error gives 1, which is why the replay test numbers
        // its records from 11.
        return result == 0 ? static_cast<int>(get_be32(record.data())) : -result;
    }
    static int files() {
        int count = 0;
        for (const auto& file : std::filesystem::directory_iterator(private_tmp_dir()))
            count += file.path().filename().string().starts_with("SL");
        return count;
    }
};

}  // namespace

TEST_F(scroll_logs, replay_records_both_ways) {
    log = open_scroll_log(18);
    EXPECT_EQ(read(0), 1);
    EXPECT_EQ(iserrno, 112);
    for (std::uint32_t number : {11, 12, 13}) add(number);
    EXPECT_EQ(read(1), -1);
    // The step past the end left the position at 3, so one step back is the last record again.
    EXPECT_EQ(read(-1), 13);
    EXPECT_EQ(read(-1), 12);
    EXPECT_EQ(read(0), 12);
    EXPECT_EQ(read(-1), 11);
    EXPECT_EQ(read(-1), 1);
    EXPECT_EQ(iserrno, 10004);
    EXPECT_EQ(read(1), 11);
    log->reverse = true;
    // The position is 0 here; swapped, previous counts up to the second record.
    EXPECT_EQ(read(-1), 12);
    reset_scroll_log(log, false);
    EXPECT_EQ(read(1), -1);
}

TEST_F(scroll_logs, go_on_in_a_file_when_they_grow) {
    log = open_scroll_log(18);
    for (std::uint32_t number = 1; number <= 120; ++number) add(number);
    EXPECT_EQ(files(), 0);
    add(121);
    EXPECT_EQ(files(), 1);
    close_all_scroll_fds();
    // The read has to reopen the file by itself and find both the records and the position
    // unchanged.
    EXPECT_EQ(read(-1), 120);
    EXPECT_EQ(log->fd >= 0, true);
    EXPECT_TRUE(close_one(0, false));  // descriptors have run out
    EXPECT_LT(log->fd, 0);
    for (int number = 119; number > 0; --number) ASSERT_EQ(read(-1), number);
    close_scroll_log(log);
    EXPECT_EQ(files(), 0);

    // Two bytes over the limit for memory: the very first record creates a file.
    log = open_scroll_log(20);
    add(1);
    EXPECT_EQ(files(), 1);
}

namespace {

struct object_scroll : scroll_logs {
    void SetUp() override {
        record_layer::SetUp();
        create(customers);
        fill(customers, {"A", "B", "C"});
        // The fixture and the object share one log, so tests can set the position directly. After
        // the loop it is 2, on C.
        customers.scroll = log = open_scroll_log(18);
        for (const char* id : {"A", "B", "C"}) {
            read_customer(customers, id);
            add_scroll_rec(*log, customers.rowid.data(), scroll_append);
        }
    }
    void remove(const char* id) {
        // The log is taken off the object meanwhile, so that reading and deleting the row can't
        // alter it and it keeps the identifier of a row that is gone.
        scroll_log* const kept = std::exchange(customers.scroll, nullptr);
        read_customer(customers, id);
        ASSERT_EQ(delete_rec(customers), 0);
        customers.scroll = kept;
    }
    std::string scroll(std::uint32_t direction) {
        return get_object_scroll(customers, customers.record(), direction) == 0 ? id_of(customers) : "none";
    }
};

}  // namespace

TEST_F(object_scroll, passes_over_deleted_rows) {
    remove("B");
    // From position 2 this meets B at 1, marks it as deleted and goes on to A at 0. The next call
    // skips the mark and reaches C.
    EXPECT_EQ(scroll(get_previous), "A   ");
    EXPECT_EQ(scroll(get_next), "C   ");
    remove("C");
    log->position = 1;
    EXPECT_EQ(scroll(get_next), "A   ");  // nothing is left ahead
    remove("A");
    log->position = 0;
    EXPECT_EQ(scroll(get_next), "none");
}

TEST_F(object_scroll, leaves_the_object_on_its_record_when_all_rows_are_gone) {
    read_customer(customers, "B");
    const row_id gone = customers.rowid;
    remove("B");
    sync_scroll_log(*log, row_id{1});  // none is like that: the log is empty again
    add_scroll_rec(*log, gone.data(), scroll_append);
    // Behind the only entry, so that the step back meets it. It is gone, the turn finds nothing
    // either, and the object has to return to A.
    log->position = log->count;
    read_customer(customers, "A");
    EXPECT_EQ(scroll(get_previous), "none");
    EXPECT_EQ(reread(customers, 0), 0);
    EXPECT_EQ(id_of(customers), "A   ");
}

TEST_F(object_scroll, is_cut_behind_a_row) {
    read_customer(customers, "B");
    const row_id b = customers.rowid;
    EXPECT_EQ(sync_scroll_log(*log, b), 0);
    EXPECT_EQ(log->count, 2);
    EXPECT_EQ(log->position, 1);
    EXPECT_EQ(sync_scroll_log(*log, row_id{1}), -1);
    EXPECT_EQ(log->count, 0);
    // The log was emptied just above, so B can only be found by its identifier.
    EXPECT_EQ(set_scroll_rowid(customers, b), 0);
    EXPECT_EQ(id_of(customers), "B   ");
}
