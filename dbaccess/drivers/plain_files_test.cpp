// The drivers of files without keys, on small files in a directory of their own.
#include "dbaccess/drivers/plain_files.h"

#include <fcntl.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <random>
#include <set>

#include "dbaccess/drivers/file_rowid.h"
#include "lib/descriptor.h"
#include "tests/support/test_program.h"

namespace {

// A read lands in the one buffer, so a record read through these helpers may have at most 64
// bytes.
struct plain_files : record_layer {
    char buffer[64] = {};

    int open(io_driver driver, io_mode mode = 0, int length = 4) {
        return driver({.op = io_op::open, .mode = mode, .path = "file", .length = length});
    }
    // What a read returns, or its error.
    std::string read(io_driver driver, int handle, io_mode mode, int length = 4) {
        const int result = driver({.op = io_op::read,
                                   .mode = mode,
                                   .handle = handle,
                                   .record = reinterpret_cast<std::uint8_t*>(buffer),
                                   .length = length});
        // A negative answer turns into the number in iserrno, so "110" in a test is an error and
        // not a record. On success the text is `length` bytes of the buffer, whatever the driver
        // returned.
        return result < 0 ? std::to_string(iserrno) : std::string(buffer, length);
    }
    int write(io_driver driver, int handle, std::string text, io_op op = io_op::write, io_mode mode = 0) {
        return driver({.op = op,
                       .mode = mode,
                       .handle = handle,
                       .record = reinterpret_cast<std::uint8_t*>(text.data()),
                       .length = static_cast<int>(text.size())});
    }
    // Opening for output empties the file in place, so descriptors that are open already see the
    // new bytes. The stream is a temporary and has written them by the end of the statement.
    static void fill(const std::string& text) { std::ofstream("file", std::ios::binary) << text; }
    static std::string contents() {
        std::ifstream file("file", std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
};

struct move {
    io_op op;  // position or read
    io_mode mode;
    // Empty for position, whose answer is checked against 0 instead.
    std::string result;
};

}  // namespace

// One list of moves must give the same answers on five files. The places before the first record
// and behind the last count as stops of their own: after a 110 at either end, turning round gives
// the record at that end, not the one beyond it.
TEST_F(plain_files, reading_goes_the_same_ways_through_records_and_lines) {
    const move moves[] = {
        {io_op::read, mode_next, "one "},     {io_op::read, mode_next, "two "},
        {io_op::read, mode_current, "two "},  {io_op::read, mode_previous, "one "},
        {io_op::read, mode_previous, "110"},  {io_op::read, mode_next, "one "},
        {io_op::read, mode_last, "four"},     {io_op::read, mode_next, "110"},
        {io_op::read, mode_previous, "four"}, {io_op::read, mode_next, "110"},
        {io_op::position, mode_last, ""},     {io_op::read, mode_previous, "four"},
        {io_op::read, mode_previous, "thre"}, {io_op::position, mode_first, ""},
        {io_op::read, mode_next, "one "},     {io_op::read, mode_first, "one "},
    };
    // Records have 4 bytes here, so the line "three" comes out as "thre". The "\r\n" behind the
    // fourth record of a fixed file is taken for its end and not for a torn record.
    struct {
        io_driver driver;
        const char* contents;
    } const files[] = {{io_fix, "one two threfour"},
                       {io_fix, "one two threfour\r\n"},
                       {io_text, "one\ntwo\nthree\nfour\n"},
                       {io_text, "one\ntwo\nthree\nfour"},
                       {io_fixed_text, "one \r\ntwo \r\nthre\r\nfour\r\n"}};
    for (const auto& file : files) {
        fill(file.contents);
        const int handle = open(file.driver, mode_read_only);
        ASSERT_GE(handle, 0);
        // The moves share one handle, and each starts where the one before it stopped.
        for (const auto& move : moves) {
            SCOPED_TRACE(std::string(file.contents) + " mode " + std::to_string(move.mode));
            if (move.op == io_op::read)
                EXPECT_EQ(read(file.driver, handle, move.mode), move.result);
            else
                EXPECT_EQ(file.driver({.op = move.op, .mode = move.mode, .handle = handle, .length = 4}), 0);
        }
        file.driver({.op = io_op::close, .handle = handle});
    }
}

// Takes the same random walk twice, with and without reading ahead, and compares the text or error
// and the row identifier of each step.
TEST_F(plain_files, reading_ahead_changes_no_answer) {
    // A record is 4 digits and 55 dots, 59 bytes in all, so records straddle the borders of blocks
    // whose size is no multiple of 59.
    constexpr int length = 59;
    std::string records;
    for (int number = 0; number < 2500; ++number)
        records += std::to_string(1000 + number) + std::string(55, '.');
    // The 2500 records make 147500 bytes, and the 4 bytes behind them are a broken record for the
    // walk to meet.
    fill(records + "torn");
    const auto walk = [&](bool ahead) {
        io_reads_ahead = ahead;
        const int handle = open(io_fix, mode_read_only, length);
        const io_mode detours[] = {mode_previous, mode_current, mode_first, mode_last, mode_previous};
        // The fixed seed makes both walks ask for the same modes.
        std::mt19937 random(1);
        std::vector<std::string> answers;
        for (int step = 0; step < 20000; ++step) {
            // About one step in 500 leaves the way forward, some 40 of the 20000.
            const io_mode mode = random() % 500 == 0 ? detours[random() % std::size(detours)] : mode_next;
            answers.push_back(read(io_fix, handle, mode, length));
            answers.back().append(isrowid.begin(), isrowid.end());
        }
        io_fix({.op = io_op::close, .handle = handle});
        return answers;
    };
    const auto ahead = walk(true);
    EXPECT_TRUE(ahead == walk(false));
}

// Each fifth record is rewritten through another descriptor just before the reader comes to it. A
// block read ahead earlier would still hold its dots, but the reader must answer "new ".
TEST_F(plain_files, a_loop_reads_what_was_changed_right_in_front_of_it) {
    fill(std::string(4000, '.'));
    const int reader = open(io_fix), writer = open(io_fix);
    for (int number = 0; number < 1000; ++number) {
        const bool changes = number % 5 == 4;
        if (changes) {
            io_questions += 2;  // as the record layer counts them
            // The identifier is the offset just behind the record: for number 4 it is 4 * 4 + 4 =
            // 20, and the record has bytes 16 to 19.
            put_file_rowid(4 * number + 4);
            // Makes that record the writer's current one, which the rewrite then replaces.
            io_fix({.op = io_op::set_rowid, .handle = writer, .length = 4});
            ASSERT_EQ(write(io_fix, writer, "new ", io_op::rewrite), 0);
        }
        ++io_questions;
        ASSERT_EQ(read(io_fix, reader, mode_next), changes ? "new " : "....") << number;
    }
}

// Checks the reader against a list of what was written. `passed` counts the lines up to the one
// read last, so lines[passed] is the next, and it equals lines.size() when the reader has used
// them up.
TEST_F(plain_files, lines_come_in_their_order_while_others_are_appended) {
    constexpr int length = 60;
    const int writer = open(io_text, mode_create), reader = open(io_text, mode_read_only);
    std::mt19937 random(1);
    std::vector<std::string> lines;
    std::size_t passed = 0;
    const auto expect = [&](io_mode mode, std::size_t number) {
        // A line is cut or filled with blanks to 60 bytes: one of 30000 letters gives its first
        // 60, an empty one gives 60 blanks.
        std::string wanted = lines[number].substr(0, length);
        wanted.resize(length, ' ');
        // ASSERT_EQ leaves only the lambda, which has to return void for it. After a failure
        // `passed` stays as it was.
        ASSERT_EQ(read(io_text, reader, mode, length), wanted) << number;
        passed = number + 1;
    };
    for (int step = 0; step < 20000; ++step) {
        const std::uint32_t what = random() % 200;
        const bool was_at_end = passed == lines.size();
        // From 1 to 900 lines are added whenever the reader has used up the old ones, so
        // lines[passed] exists for the read below.
        if (was_at_end) {
            EXPECT_EQ(read(io_text, reader, mode_next, length), "110");
            for (std::uint32_t more = random() % 900 + 1; more > 0; --more) {  // some are longer than a block
                lines.emplace_back(random() % 300 == 0 ? 30000 : random() % 80, 'a' + random() % 26);
                ASSERT_EQ(write(io_text, writer, lines.back()), 0);
            }
        }
        // After a 110 the reader stands behind the last line, and going back gives that line: with
        // passed = 5, lines[4]. Otherwise it stands on lines[4], and going back gives lines[3].
        const std::size_t back = was_at_end ? 1 : 2;
        if (what == 0 && passed >= back)
            expect(mode_previous, passed - back);
        else if (what == 1 && passed > 0 && !was_at_end)
            expect(mode_current, passed - 1);
        else
            expect(mode_next, passed);
    }
}

// The end must not stick: after two answers of 110 the reader still finds what another descriptor
// appends, from its first record on.
TEST_F(plain_files, who_has_read_to_the_end_reads_on_at_the_first_record_that_comes) {
    for (const io_driver driver : {io_fix, io_text}) {
        const int reader = open(driver, mode_create), writer = open(driver);
        for (const char* word : {"one ", "two "}) {
            EXPECT_EQ(read(driver, reader, mode_next), "110");
            EXPECT_EQ(read(driver, reader, mode_next), "110");
            for (const char* text : {word, "last"}) EXPECT_EQ(write(driver, writer, text), 0);
            EXPECT_EQ(read(driver, reader, mode_next), word);
            EXPECT_EQ(read(driver, reader, mode_next), "last");
        }
    }
    // A slot has the 4 bytes of the record and one more, which is a line feed in a live slot. In
    // "goneX" it is another character, so the reader goes from "two " straight to "last".
    const auto add = [](const char* slots) { std::ofstream("file.dat", std::ios::app) << slots; };
    add("one \n");
    const int reader = open(io_cisam_dat);
    for (const char* answer : {"one ", "110", "110"})
        EXPECT_EQ(read(io_cisam_dat, reader, mode_next), answer);
    add("two \ngoneXlast\n");  // one is deleted
    for (const char* answer : {"two ", "last", "110"})
        EXPECT_EQ(read(io_cisam_dat, reader, mode_next), answer);
    EXPECT_EQ(read(io_cisam_dat, reader, mode_previous), "last");
    EXPECT_EQ(read(io_cisam_dat, reader, mode_previous), "two ");
}

// Numbers of four digits fill both a record and a line, so the two drivers must give the same
// texts.
TEST_F(plain_files, who_waits_at_the_end_misses_nothing_that_others_append) {
    for (const io_driver driver : {io_fix, io_text}) {
        const int reader = open(driver, mode_create);
        other_process other([&](other_process&) {
            const int writer = open(driver);
            for (int number = 1000; number < 10000; ++number) write(driver, writer, std::to_string(number));
        });
        other.give_turn();
        // A 110 only means that the next record isn't there yet. One that is torn, left out or
        // doubled ends the test.
        for (int number = 1000; number < 10000; ++number) {
            std::string found;
            do found = read(driver, reader, mode_next);
            while (found == "110");
            ASSERT_EQ(found, std::to_string(number));
        }
    }
}

TEST_F(plain_files, who_stands_behind_the_last_line_reads_the_next_one_whole) {
    fill("one\ntwo\n");
    const int reader = open(io_text), writer = open(io_text);
    const auto go_to = [&](io_mode mode) {
        io_text({.op = io_op::position, .mode = mode, .handle = reader});
    };
    // Position with mode_last stands behind the last line and not on it. So the next read gives
    // the line added after it, while a step back gives the last line itself.
    go_to(mode_last);
    EXPECT_EQ(write(io_text, writer, "new "), 0);
    EXPECT_EQ(read(io_text, reader, mode_next), "new ");
    go_to(mode_last);
    for (const char* line : {"new ", "two ", "one "}) EXPECT_EQ(read(io_text, reader, mode_previous), line);
    for (const char* line : {"two ", "new "}) EXPECT_EQ(read(io_text, reader, mode_next), line);
    EXPECT_EQ(read(io_text, reader, mode_previous), "two ");
}

TEST_F(plain_files, what_is_damaged_does_not_pass_for_whole) {
    // Ten bytes are two records of 4 and a torn rest of 2. The rest is reported once as 105, then
    // comes the end, and a step back from there gives the last whole record.
    fill("one two th");
    int handle = open(io_fix, mode_read_only);
    for (const char* answer : {"one ", "two ", "105", "110", "110"})
        EXPECT_EQ(read(io_fix, handle, mode_next), answer);
    EXPECT_EQ(read(io_fix, handle, mode_previous), "two ");

    std::filesystem::remove("file");
    ASSERT_EQ(mkfifo("file", 0600), 0);
    // Without O_NONBLOCK, opening a pipe for reading waits for a writer, which this same process
    // opens only afterwards.
    handle = ::open("file", O_RDONLY | O_NONBLOCK);
    const int writer = ::open("file", O_WRONLY);
    EXPECT_EQ(::write(writer, "one th", 6), 6);
    // With its only writer gone, the pipe comes to an end behind its 6 bytes, one record and a
    // rest of 2.
    close(writer);
    for (const char* answer : {"one ", "105", "110"}) EXPECT_EQ(read(io_pipe, handle, mode_next), answer);

    std::filesystem::create_symlink("/proc/self/mem", "file.dat");  // its first bytes can't be read
    handle = open(io_cisam_dat);
    // The error must come out as it is and not as the end of the file.
    EXPECT_EQ(read(io_cisam_dat, handle, mode_next), std::to_string(EIO));
}

TEST_F(plain_files, a_row_identifier_leads_back_to_its_record) {
    // These 12 bytes are three lines and also three records of 4. In a record the line feed
    // belongs to the data, hence the two texts expected below.
    fill("one\ntwo\nsix\n");
    for (const io_driver driver : {io_fix, io_text}) {
        const int handle = open(driver);
        read(driver, handle, mode_next);
        driver({.op = io_op::get_rowid, .handle = handle, .length = 4});
        // Kept aside, as the reads that follow may set isrowid anew.
        const row_id place = isrowid;
        read(driver, handle, mode_next);
        read(driver, handle, mode_next);
        isrowid = place;
        EXPECT_EQ(driver({.op = io_op::set_rowid, .handle = handle, .length = 4}), 0);
        EXPECT_EQ(read(driver, handle, mode_current), driver == io_text ? "one " : "one\n");
        driver({.op = io_op::close, .handle = handle});
    }
}

TEST_F(plain_files, writes_records_and_lines) {
    int handle = open(io_fix, mode_create);
    EXPECT_EQ(write(io_fix, handle, "1111"), 0);
    // The file now has 6 bytes. The next record goes to the next multiple of 4, offset 8, and
    // zeros fill the 2 bytes between.
    std::ofstream("file", std::ios::app) << "??";  // somebody else's broken record
    EXPECT_EQ(write(io_fix, handle, "2222"), 0);
    // This read also makes the first record current for the rewrite.
    EXPECT_EQ(read(io_fix, handle, mode_first), "1111");
    // Only bytes 1 and 2 of the record are replaced: "abcd" over "1111" gives "1bc1".
    const io_range middle{1, 2};
    std::string text = "abcd";
    EXPECT_EQ(io_fix({.op = io_op::rewrite,
                      .handle = handle,
                      .record = reinterpret_cast<std::uint8_t*>(text.data()),
                      .length = 4,
                      .fields = {&middle, 1}}),
              0);
    // The length is given because the text has zeros in it. The literal is in two parts, or the
    // second \0 would take in digits behind it as an octal number.
    EXPECT_EQ(contents(), std::string("1bc1??\0\0"
                                      "2222",
                                      12));

    handle = open(io_text, mode_create);
    // Trailing blanks are cut, leading ones stay, and a blank record becomes an empty line.
    for (const char* line : {"ab  ", "    ", " cd "}) EXPECT_EQ(write(io_text, handle, line), 0);
    EXPECT_EQ(contents(), "ab\n\n cd\n");
    // io_fixed_text keeps the blanks and ends its line with "\r\n", even on a handle that io_text
    // has opened.
    EXPECT_EQ(write(io_fixed_text, handle, "ab  "), 0);
    EXPECT_EQ(contents(), "ab\n\n cd\nab  \r\n");
}

TEST_F(plain_files, what_somebody_has_removed_takes_no_more_records) {
    const int records = open(io_fix, mode_create), lines = open(io_text);
    ASSERT_EQ(write(io_fix, records, "1111"), 0);
    ASSERT_EQ(read(io_fix, records, mode_first), "1111");
    // The handles still refer to the removed file, while a new one takes its name. Records written
    // through them would vanish with the old file, so all three calls must fail.
    std::filesystem::remove("file");
    fill("");
    for (const int result : {write(io_fix, records, "2222", io_op::rewrite), write(io_fix, records, "3333"),
                             write(io_text, lines, "4444")}) {
        EXPECT_EQ(result, -1);
        EXPECT_EQ(iserrno, ISERR_NOT_OPEN);
    }
}

// The child appends and rewrites without pause while this process empties the file 1000 times. A
// record written at an offset found before the emptying would leave a hole in front of it, which
// reads as zeros.
TEST_F(plain_files, no_record_lands_behind_the_end_of_a_file_that_another_process_empties) {
    fill(std::string(40, 'x'));
    const int handle = open(io_fix);
    const pid_t child = fork();
    // The child must not leave this block, or it would go on with the test as a second process.
    if (child == 0) {
        const int other = open(io_fix);
        for (;;)  // until it is killed
            for (const io_mode place : {mode_next, mode_first}) {
                write(io_fix, other, "xxxx");
                read(io_fix, other, place);
                write(io_fix, other, "xxxx", io_op::rewrite);
            }
    }
    int torn = 0;
    for (int round = 0; round < 1000; ++round) {
        const int emptied = open(io_fix, mode_create);
        ASSERT_GE(emptied, 0) << iserrno;
        // The child writes nothing but x, so a zero byte shows that a record landed behind the
        // end.
        torn += contents().find('\0') != std::string::npos;
        io_fix({.op = io_op::close, .handle = emptied, .length = 4});
    }
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    EXPECT_EQ(torn, 0);
    io_fix({.op = io_op::close, .handle = handle, .length = 4});
}

TEST_F(plain_files, a_last_line_without_an_end_is_ended_before_the_next) {
    fill("one\ntwo");
    // A read moves its handle, so each of the three directions tried below has a reader of its
    // own.
    const int readers[] = {open(io_text, mode_read_only), open(io_text, mode_read_only),
                           open(io_text, mode_read_only)};
    for (const int reader : readers) EXPECT_EQ(read(io_text, reader, mode_last), "two ");
    // The writer first ends the open line with a line feed and then adds its own.
    EXPECT_EQ(write(io_text, open(io_text), "new "), 0);
    EXPECT_EQ(contents(), "one\ntwo\nnew\n");
    // The new end is no line, and stands behind where the readers are.
    EXPECT_EQ(read(io_text, readers[0], mode_next), "new ");
    EXPECT_EQ(read(io_text, readers[1], mode_current), "two ");
    EXPECT_EQ(read(io_text, readers[2], mode_previous), "one ");

    const int writer = open(io_text);
    EXPECT_EQ(write(io_text, writer, "ours"), 0);
    // The writer can't rely on having ended its own last line: it has to look at the end of the
    // file again, where "theirs" now stands without a line feed.
    std::ofstream("file", std::ios::app) << "theirs";
    EXPECT_EQ(write(io_text, writer, "last"), 0);
    EXPECT_EQ(contents(), "one\ntwo\nnew\nours\ntheirs\nlast\n");
}

TEST_F(plain_files, nobody_reads_half_of_a_line_that_is_being_written) {
    fill("one\n");
    // The child holds the append lock between the two halves of its line. Reading the last line
    // has to wait for that lock, or it would give "tw".
    other_process other([&](other_process& me) {
        const int handle = open(io_text);
        io_lock(handle, append_lock, 1, SEEK_SET, io_locking::wait);
        ::write(handle, "tw", 2);
        me.turn();
        ::write(handle, "o\n", 2);
        io_lock(handle, append_lock, 1, SEEK_SET, io_locking::unlock);
    });
    other.turn();
    const int handle = open(io_text, mode_read_only);
    // The child may go on from here, and its second half comes before the read or while it waits.
    other.give_turn();
    EXPECT_EQ(read(io_text, handle, mode_last), "two ");
}

TEST_F(plain_files, whoever_keeps_a_file_locked_stops_no_program) {
    fill("one");
    other_process other([&](other_process& me) {
        io_lock(open(io_text), append_lock, 1, SEEK_SET, io_locking::wait);
        me.turn();
    });
    other.turn();
    // Bounds the wait for the lock to 20 milliseconds. `room` is made after `patience`, so it
    // takes over the value just set.
    const scoped_value patience(lock_patience, std::chrono::milliseconds(20)),
        room(tr_full_disk_wait, lock_patience);
    for (const io_driver driver : {io_text, io_fix}) {
        // Both drivers need the append lock for writing, so both give up and name the process that
        // holds it.
        EXPECT_EQ(write(driver, open(driver), "two "), -1);
        EXPECT_EQ(iserrno, ISERR_LOCKED);
        EXPECT_EQ(islockholder, other.child);
    }
    // Reading gets through while the lock is still held, and gives the last line as far as it is
    // written.
    EXPECT_EQ(read(io_text, open(io_text), mode_last), "one ");
    EXPECT_EQ(contents(), "one");
}

TEST_F(plain_files, whoever_may_only_read_one_keeps_nobody_from_adding_to_it) {
    fill("one ");
    other_process other([&](other_process& me) {
        const file_descriptor file("file", O_RDONLY);
        // Zeros mean from the start of the file to its end, however far it grows. A descriptor
        // open for reading only can get no more than a read lock.
        struct flock all {};
        all.l_type = F_RDLCK;
        // This lock belongs to the open file and ends when `file` is closed, so the child has to
        // stay in this function while the other side writes.
        fcntl(file.get(), F_OFD_SETLK, &all);
        me.turn();
    });
    other.turn();
    EXPECT_EQ(write(io_fix, open(io_fix), "two "), 0) << iserrno;
    EXPECT_EQ(write(io_text, open(io_text), "six "), 0) << iserrno;
    // The record "two " has no line feed, so io_text ends it before it writes a line of its own.
    EXPECT_EQ(contents(), "one two \nsix\n");
    EXPECT_FALSE(std::filesystem::exists("file.gate"));
}

// They may take no room on the disk.
TEST_F(plain_files, a_line_of_terabytes_is_refused) {
    fill("one\n");
    // Stretches the file to 4 TiB with a hole, which reads as zeros. With no line feed behind the
    // first line, the second is nearly as long as the file.
    std::filesystem::resize_file("file", std::uintmax_t{1} << 42);
    const int handle = open(io_text);
    EXPECT_EQ(read(io_text, handle, mode_next), "one ");
    for (const io_mode mode : {mode_next, mode_last}) {
        // The search for the line's end has to give up with EFBIG from either side, before the
        // bytes fill the memory.
        read(io_text, handle, mode);
        EXPECT_EQ(iserrno, EFBIG);
    }
}

TEST_F(plain_files, a_record_locked_by_another_process_is_passed_by) {
    fill("one two ");
    other_process other([&](other_process& me) {
        // Three handles of one process may lock the same record, and the lock must last while one
        // of them holds it. Releasing `own`, closing `first` or opening and closing the file
        // through another driver may not end it. Plain POSIX record locks would fall with the
        // first close of the file in that process.
        const int first = open(io_fix), handle = open(io_fix), own = open(io_fix);
        for (const int one : {first, handle, own})
            EXPECT_EQ(read(io_fix, one, mode_next | mode_lock), "one ");
        io_fix({.op = io_op::release, .handle = own, .length = 4});
        io_fix({.op = io_op::close, .handle = first, .length = 4});
        io_text({.op = io_op::close, .handle = open(io_text)});
        me.turn();
        io_fix({.op = io_op::release, .handle = handle, .length = 4});
        me.turn();
    });
    other.turn();
    const int handle = open(io_fix);
    // The locked record answers 107 but counts as passed, so the same call then gives the second
    // one.
    EXPECT_EQ(read(io_fix, handle, mode_next | mode_lock), "107");
    EXPECT_EQ(read(io_fix, handle, mode_next | mode_lock), "two ");
    // Lets the child release its last hold on the record.
    other.turn();
    EXPECT_EQ(read(io_fix, handle, mode_first | mode_lock), "one ");
}

TEST_F(plain_files, a_lock_without_a_descriptor_passes_no_record) {
    fill("one two ");
    const int handle = open(io_fix);
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    // Only the soft limit drops to 0. The hard one stays, so that the soft one can be raised again
    // without privileges. Descriptors already open go on working.
    const rlimit none{0, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_EQ(read(io_fix, handle, mode_next | mode_lock), std::to_string(EMFILE));
    setrlimit(RLIMIT_NOFILE, &before);
    // The failed read has moved nothing, so the same call now gives the first record.
    EXPECT_EQ(read(io_fix, handle, mode_next | mode_lock), "one ");
}

// Some file systems let a signal end it.
TEST_F(plain_files, an_interrupted_read_passes_no_record) {
    fill("one two ");
    symlink("file", "file.dat");
    // A seccomp filter can't be taken off again, so it is set in another process.
    other_process other([&](other_process&) {
        const int records = open(io_fix), slots = open(io_cisam_dat);
        // A pread64 goes on to the next instruction and fails with EINTR. Other calls skip that
        // one and are allowed.
        sock_filter interrupt[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, 0),  // the call's number
                                   BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_pread64, 0, 1),
                                   BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EINTR),
                                   BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
        const sock_fprog filter{std::size(interrupt), interrupt};
        // Without this, an unprivileged process may not set a filter.
        prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
        prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter);
        EXPECT_EQ(read(io_fix, records, mode_next | mode_lock), std::to_string(EINTR));
        EXPECT_EQ(read(io_cisam_dat, slots, mode_next), std::to_string(EINTR));
        // Neither descriptor may have moved, or the next read would miss a record.
        EXPECT_EQ(lseek(records, 0, SEEK_CUR) + lseek(slots, 0, SEEK_CUR), 0);
    });
}

TEST_F(plain_files, external_and_print_lines_hold_the_fields_of_a_record) {
    gen_object head{"lines", 'E', 0};
    gen_field fields[] = {{"name", 6, column_type::alpha}, {"text", 1000, column_type::alpha, 5}};
    object_layout layout = *gen_ob("file", head, fields, {});
    layout.separator = ';';
    std::vector<std::uint8_t> record(layout.record_size, ' '), back(layout.record_size);
    // The first field gets a comma, a quote and, in byte 5, a trailing blank, which try out
    // separators, quoting and trimming.
    std::memcpy(record.data(), "a, \"b", 5);
    std::fill(record.begin() + 6, record.end(), 'x');  // longer than a record of an indexed file
    for (const io_driver driver : {io_extern, io_prn}) {
        const int handle = open(driver, mode_create);
        // One call serves for writing and for reading back. Only the operation, the mode and the
        // record change in between.
        io_call call{.op = io_op::write,
                     .handle = handle,
                     .record = record.data(),
                     .length = layout.record_size,
                     .object = &layout};
        EXPECT_EQ(driver(call), 0);
        call.op = io_op::read;
        call.mode = mode_first;
        call.record = back.data();
        EXPECT_EQ(driver(call), 0);
        EXPECT_EQ(back, record);
        // io_extern writes the field bare with the layout's ';' behind it, while io_prn puts it in
        // quotes and doubles the one inside. Both cut the trailing blank, and reading fills it in
        // again.
        EXPECT_EQ(contents().substr(0, 8), driver == io_extern ? "a, \"b;xx" : "\"a, \"\"b\"");
    }
}

TEST_F(plain_files, the_log_has_what_was_written_before_the_line_feed) {
    use_log("log");
    const int lines = open(io_fixed_text, mode_create);
    write(io_fixed_text, lines, "ab ");
    const int records = open(io_fix, mode_create);
    write(io_fix, records, "cdef");
    read(io_fix, records, mode_first);
    write(io_fix, records, "CDEF", io_op::rewrite);
    std::ifstream file("log", std::ios::binary);
    const std::string log{std::istreambuf_iterator<char>(file), {}};
    std::string found;
    // A log record holds its own length, which leads to the next one. Its type is the two bytes at
    // offset 2, and an image runs from tr_image_record::image to the record's end.
    for (std::size_t at = 0; at < log.size();) {
        const auto* head = reinterpret_cast<const std::uint8_t*>(log.data() + at);
        const std::size_t length = get(head, tr_rec_head::length);
        found += log.substr(at + 2, 2);
        if (log[at + 3] != 'B' && length > tr_image_record::image)
            found += log.substr(at + tr_image_record::image, length - tr_image_record::image);
        found += ' ';
        at += length;
    }
    // The line's image has the "\r" but stops before the line feed. The rewrite logs the new
    // bytes, "CDEF".
    EXPECT_EQ(found, "TB TIab \r TB TIcdef TUCDEF ");
}

TEST_F(plain_files, a_pipe_whose_reader_has_gone_takes_no_record) {
    ASSERT_EQ(mkfifo("file", 0600), 0);
    // The reading end comes first, since opening a pipe only for writing waits for a reader.
    const int reader = ::open("file", O_RDONLY | O_NONBLOCK);
    const int handle = open(io_pipe);
    EXPECT_EQ(write(io_pipe, handle, "one "), 0);
    EXPECT_EQ(read(io_pipe, reader, mode_next), "one ");
    close(reader);
    // Writing to a pipe without a reader raises SIGPIPE, which by default ends the process. The
    // driver's caller must get an error instead.
    EXPECT_EQ(write(io_pipe, handle, "two "), -1);
    EXPECT_EQ(iserrno, EPIPE);
}

TEST_F(plain_files, an_interrupted_wait_for_the_writer_of_lines_is_not_their_end) {
    ASSERT_EQ(mkfifo("file", 0600), 0);
    const int handle = open(io_text);
    struct sigaction noted {};
    // The handler does nothing but replace the default, which would end the process. As SA_RESTART
    // isn't set, a waiting read comes back with EINTR.
    noted.sa_handler = [](int) {};
    sigaction(SIGALRM, &noted, nullptr);
    // The signal repeats every 20 milliseconds, so the test doesn't hang when the first one
    // arrives before the read has begun to wait.
    const itimerval often{{0, 20'000}, {0, 20'000}}, never{};
    setitimer(ITIMER_REAL, &often, nullptr);
    EXPECT_EQ(read(io_text, handle, mode_next), std::to_string(EINTR));
    setitimer(ITIMER_REAL, &never, nullptr);
    io_text({.op = io_op::close, .handle = handle});
}

TEST_F(plain_files, a_private_file_is_not_written_into_one_that_others_may_read) {
    for (const mode_t old_mode : {0644, 0600}) {
        fill("old");
        chmod("file", old_mode);
        // Stays with the old file, whatever comes to stand under its name. With 0644 it still
        // reads the 3 bytes "old", as the private text went into a new file. With 0600 the file is
        // written again in place, and it reads the 4 bytes "new\n".
        const int reader = ::open("file", O_RDONLY);
        write(io_text, open(io_text, mode_create | mode_private), "new ");
        struct stat status;
        EXPECT_EQ(contents(), "new\n");
        EXPECT_EQ(stat("file", &status) | (status.st_mode & 0777), 0600);
        EXPECT_EQ(::read(reader, buffer, sizeof buffer), old_mode == 0644 ? 3 : 4);
    }
}

TEST_F(plain_files, blocks_and_directories) {
    fill("0123456789");
    const int handle = open(io_binary);
    // io_binary returns the count of bytes it has read, and an error gives an empty text here.
    const auto block = [&](io_mode mode) {
        const int count = io_binary({.op = io_op::read,
                                     .mode = mode,
                                     .handle = handle,
                                     .record = reinterpret_cast<std::uint8_t*>(buffer),
                                     .length = 4});
        return std::string(buffer, std::max(count, 0));
    };
    EXPECT_EQ(block(mode_next), "0123");
    // A step back from the first block gives that block again and leaves it current, so the one
    // after it is "4567".
    EXPECT_EQ(block(mode_previous), "0123");
    EXPECT_EQ(block(mode_next) + block(mode_previous) + block(mode_current), "456701230123");
    io_answer answer;
    io_call info{.op = io_op::info, .handle = handle, .length = 4, .key = -1, .answer = &answer};
    EXPECT_EQ(io_binary(info), 0);
    EXPECT_EQ(answer.status.size, 10);

    EXPECT_GE(open(io_binary, mode_lock), 0);
    // The lock has to be taken before the file is emptied. Two opens in one process count against
    // each other here.
    EXPECT_EQ(open(io_binary, mode_create | mode_lock), -1);
    EXPECT_EQ(contents(), "0123456789") << "emptied under another's lock";

    for (const char* name : {"report1", "report2", "other"}) std::ofstream{name};
    // The name ends with a zero, and "report1" with it takes up just the 8 bytes.
    const auto next = [&] {
        const int result =
            io_dir({.op = io_op::read, .record = reinterpret_cast<std::uint8_t*>(buffer), .length = 8});
        return std::string(result == 0 ? buffer : "");
    };
    // What follows the directory picks names that begin with report, so "other" and "file" are
    // left out.
    const std::string wanted = std::filesystem::current_path().string() + "/^report";
    ASSERT_EQ(io_dir({.op = io_op::open, .path = wanted}), 0);
    const std::string first = next();
    // Asking for a place and going back to it must not disturb the listing.
    EXPECT_EQ(io_dir({.op = io_op::get_rowid}), 0);
    EXPECT_EQ(io_dir({.op = io_op::set_rowid}), 0);
    // A directory lists its names in no fixed order, so they are compared as a set.
    EXPECT_EQ((std::set<std::string>{first, next()}), (std::set<std::string>{"report1", "report2"}));
    EXPECT_EQ(next(), "");
}
